#pragma once
#include "platform/threads/Sync.h"
#include <QString>

namespace platform {

struct HostLookup
{
    int error = 0;   // 11001 unknown host, 11002 name server silent, 11004 no address
    QString address; // the first
};
HostLookup lookUpHost(const QString &host, Timeout = {}); // serves messages while it waits
bool isPublicAddress(const QString &number);              // of IPv4 or IPv6; else of this computer, its network or nobody

} // namespace platform

#pragma once
#include <QDeadlineTimer>
#include <QStringList>
#include <functional>

namespace platform {

constexpr int SilentNameServer = 11002;
struct HostLookup
{
    int error = 0;   // 11001 unknown host, SilentNameServer, 11004 no address
    QStringList addresses{}; // all, the preferred one first
};
constexpr bool isUnknownHost(int error) { return error >= 11001 && error <= 11004; }
QString unknownHostText(const QString &host); // the same words wherever it matters
// Serves messages while it waits.
HostLookup lookUpHost(const QString &host, QDeadlineTimer end = QDeadlineTimer::Forever, const std::function<bool()> &stopped = {});
// Whether the name server gives this address for hosts that don't exist, as some providers' do. Known soon after the first call.
bool leadsNowhere(const QString &number);
bool isPublicAddress(const QString &number); // of IPv4 or IPv6; else of this computer, its network or nobody
bool isNearby(const QString &host); // on this computer or in its network, for whoever reads the name
bool isInNetwork(const QString &number, const QString &network, int bits); // of IPv4: "10.0.0.0", 8

} // namespace platform

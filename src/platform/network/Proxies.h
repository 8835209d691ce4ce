#pragma once
// The proxies of an address, in the order in which they are tried; an empty one means direct.
#include "platform/network/Connection.h"
#include <QByteArray>

namespace platform {

QList<QByteArray> proxiesFor(const QString &url, const Connection &connection);

} // namespace platform

#pragma once
// The proxies of an address, in the order in which they are tried; an empty one means direct.
#include "platform/network/Connection.h"
#include <QByteArray>
#include <functional>

namespace platform {

// May wait for a proxy script, and then asks ten times a second whether it is stopped.
QList<QByteArray> proxiesFor(const QString &url, const Connection &connection, const std::function<bool()> &stopped = {},
    bool askLogin = true); // may open the password window of the script's server

// The proxies that a browser uses, by its name or "Default".
void readBrowser(Connection &connection, const QString &browser);
bool followsDesktop(const QString &browser); // has no settings of its own

} // namespace platform

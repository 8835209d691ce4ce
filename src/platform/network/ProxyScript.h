#pragma once
#include "platform/network/Connection.h"
#include <optional>

namespace platform {

// What the proxy script of the connection says about an address: "PROXY a:8080; DIRECT". None: no script was found, or it was stopped.
std::optional<QString> askProxyScript(const Connection &connection, const QString &url, const QString &host,
    const std::function<bool()> &stopped, bool askLogin);

} // namespace platform

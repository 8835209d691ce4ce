#pragma once
// Certificates that servers leave out between their own and that of an authority. Browsers load them from where the server's own says.
#include <QByteArrayList>
#include <functional>

struct ssl_ctx_st;

namespace platform {

struct Connection;

// Checks with those that are known. `missing` gets the address of the next one, and has to outlive the connections.
void completeChains(ssl_ctx_st *context, QByteArray &missing);
// Loads that one, which proves nothing by itself: an authority of the system's still has to stand behind it. True: check again. `asked` tells what
// was loaded for this server, which `sentBy` names.
bool loadIssuer(const QByteArray &address, QByteArrayList &asked, const Connection &connection, const QString &sentBy, const std::function<bool()> &stopped);

} // namespace platform

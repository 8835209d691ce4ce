#pragma once
// Certificates that servers leave out between their own and that of an authority. Browsers load them from where the server's own says.
#include <QByteArray>

struct ssl_ctx_st;

namespace platform {

constexpr int MostIssuers = 3; // that a server may leave out; some would name one after the other without end

// Checks with those that are known. `missing` gets the address of the next one, and has to outlive the connections.
void completeChains(ssl_ctx_st *context, QByteArray &missing);
bool addIssuer(const QByteArray &address, const QByteArray &certificate); // proves nothing by itself: an authority of the system's still has to stand behind it

} // namespace platform

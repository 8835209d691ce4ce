#include "platform/network/HostLookup.h"
#include <arpa/inet.h>
#include <netdb.h>
#include <thread>

namespace platform {

static HostLookup lookUp(const QByteArray &host)
{
    // Always this machine (RFC 6761), also where no hosts file says so or one names the IPv6 address first.
    if (qstricmp(host.constData(), "localhost") == 0)
        return {0, QStringLiteral("127.0.0.1")};
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_socktype = SOCK_STREAM;
    const int result = getaddrinfo(host.constData(), nullptr, &wanted, &found);
    if (result)
        return {result == EAI_AGAIN ? 11002 : result == EAI_NODATA ? 11004 : 11001, {}};
    char text[NI_MAXHOST] = "";
    getnameinfo(found->ai_addr, found->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    freeaddrinfo(found);
    return {0, QString::fromLatin1(text)};
}

HostLookup lookUpHost(const QString &host, Timeout timeout)
{
    // The system's look-up can't be ended: a thread of its own may go on after us.
    struct Shared
    {
        HostLookup result{11002, {}};
        Event done{Event::Manual};
    };
    const auto shared = std::make_shared<Shared>();
    std::thread([shared, name = host.toUtf8()] {
        shared->result = lookUp(name);
        shared->done.set();
    }).detach();
    return waitFor(shared->done, timeout) ? shared->result : HostLookup{11002, {}};
}

} // namespace platform

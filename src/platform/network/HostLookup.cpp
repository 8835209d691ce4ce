/*
 * Finds a host's addresses and judges whether an address or a name is public, nearby or in a given
 * network. The system's look-up blocks, so lookUpHost() gives it a detached thread and waits for
 * its event until the time is up or the caller stops it. leadsNowhere() looks up in the background
 * too, but answers at once from what it knows so far. Numbers are judged by Range, which compares
 * leading bits.
 */
#include "platform/network/HostLookup.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/threads/StoppableWait.h"
#include <QRegularExpression>
#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <mutex>
#include <netdb.h>
#include <thread>

namespace platform {

namespace {

struct Range
{
    const char *first;
    int bits;

    bool contains(int family, const std::array<uchar, 16> &address) const
    {
        std::array<uchar, 16> begin{};
        // The text of one family can't be read as the other, so an IPv4 range holds no IPv6
        // address and the reverse.
        if (inet_pton(family, first, begin.data()) != 1)
            return false;
        for (int bit = 0; bit < bits; ++bit) {
            if ((begin[bit / 8] ^ address[bit / 8]) & 0x80 >> bit % 8)
                return false;
        }
        return true;
    }
};

} // namespace

QString unknownHostText(const QString &host)
{
    return tr("%1 was not found. Is this computer online?").arg(host);
}

bool isPublicAddress(const QString &number)
{
    // With no bits to compare, the first range holds every IPv4 address; the special ranges then
    // take out the exceptions.
    static constexpr Range global[] = {{"0.0.0.0", 0}, {"2000::", 3}, {"64:ff9b::", 96}}; // the last: public IPv4, seen from a network without
    static constexpr Range special[] = {{"0.0.0.0", 8}, {"10.0.0.0", 8}, {"100.64.0.0", 10}, {"127.0.0.0", 8}, {"169.254.0.0", 16},
        {"172.16.0.0", 12}, {"192.0.0.0", 24}, {"192.168.0.0", 16}, {"198.18.0.0", 15}, {"224.0.0.0", 3},
        {"2001::", 32}, {"2002::", 16}}; // tunnels to IPv4
    const int family = number.contains(u':') ? AF_INET6 : AF_INET;
    std::array<uchar, 16> address{};
    const auto holdsIt = [&](const Range &range) { return range.contains(family, address); };
    return inet_pton(family, number.toLatin1().constData(), address.data()) == 1 && std::ranges::any_of(global, holdsIt)
        && std::ranges::none_of(special, holdsIt);
}

bool isNearby(const QString &host)
{
    static const QRegularExpression names(QStringLiteral("^[^.]+$|\\.(localhost|local|lan|internal|home|test)$"));
    // The || binds before the ?, so numbers of both families are judged by their address and only
    // names by the pattern.
    return isIpv4(host) || host.contains(u':') ? !isPublicAddress(host) : names.match(host).hasMatch();
}

bool isInNetwork(const QString &number, const QString &network, int bits)
{
    std::array<uchar, 16> address{};
    const QByteArray first = network.toLatin1();
    // The cap keeps the comparison within the four bytes that an IPv4 address fills.
    return inet_pton(AF_INET, number.toLatin1().constData(), address.data()) == 1 && Range{first.constData(), std::min(bits, 32)}.contains(AF_INET, address);
}

static HostLookup lookUp(const QByteArray &host)
{
    // Always this machine (RFC 6761), also where no hosts file says so or one names the IPv6 address first.
    if (('.' + host.toLower()).endsWith(".localhost"))
        return {0, {QStringLiteral("127.0.0.1")}};
    addrinfo wanted{}, *found = nullptr;
    // Without a type, getaddrinfo() would list an address once for each type of socket.
    wanted.ai_socktype = SOCK_STREAM;
    const int result = getaddrinfo(host.constData(), nullptr, &wanted, &found);
    if (result)
        return {result == EAI_AGAIN ? SilentNameServer : result == EAI_NODATA ? 11004 : 11001};
    HostLookup answer;
    for (const addrinfo *one = found; one; one = one->ai_next) {
        char text[NI_MAXHOST] = "";
        getnameinfo(one->ai_addr, one->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
        answer.addresses += QString::fromLatin1(text);
    }
    freeaddrinfo(found);
    return answer;
}

bool leadsNowhere(const QString &number)
{
    struct Known
    {
        std::mutex mutex;
        QStringList addresses;
        QDeadlineTimer end{0};
    };
    static Known &known = *new Known; // the look-up may outlive us
    const std::lock_guard lock(known.mutex);
    // Expired from the start, so the first call begins a look-up and answers from an empty list.
    // The new end is set under the lock before the thread starts, so other calls don't start a
    // second one.
    if (known.end.hasExpired()) {
        known.end.setRemainingTime(std::chrono::minutes(5)); // a laptop changes its network
        std::thread([] {
            // A network's log-in page has a private address. With the last dot no domain of this network is added.
            QStringList addresses = lookUp("www.no-such-site.example.com.").addresses;
            addresses.removeIf([](const QString &address) { return !isPublicAddress(address); });
            // Locked only after the look-up, so that callers needn't wait for the name server.
            const std::lock_guard lock(known.mutex);
            known.addresses = addresses;
        }).detach();
    }
    return known.addresses.contains(number);
}

HostLookup lookUpHost(const QString &host, QDeadlineTimer end, const std::function<bool()> &stopped)
{
    // The system's look-up can't be ended: a thread of its own may go on after us.
    struct Shared
    {
        HostLookup result;
        Event done{Event::Manual};
    };
    // Owned by both threads, so it lasts until the slower one is done. The result is written
    // before the event is set and read only after it.
    const auto shared = std::make_shared<Shared>();
    std::thread([shared, name = host.toUtf8()] {
        shared->result = lookUp(name);
        shared->done.set();
    }).detach();
    return waitUnlessStopped(shared->done, stopped, end) ? shared->result : HostLookup{SilentNameServer};
}

} // namespace platform

// Runs a proxy auto-configuration script, which is code from outside, with little memory and nothing to write to.
// On its standard input, a socket: the script's length in a line, the script, then address and host of each question in a line
// each. A line with the proxies answers.
#include "platform/script/Script.h"
#include <arpa/inet.h>
#include <cstdio>
#include <netdb.h>
#include <sys/resource.h>
#include <unistd.h>

// Gives the first IPv4 address as text, or an empty text when the look-up fails; isResolvable() in
// the script functions relies on that.
static QString resolve(const QByteArray &host)
{
    if (qstricmp(host.constData(), "localhost") == 0) // also where no hosts file says so
        return QStringLiteral("127.0.0.1");
    addrinfo wanted{}, *found = nullptr;
    // Only IPv4 is asked for, which also makes the cast to sockaddr_in below valid.
    wanted.ai_family = AF_INET;
    if (getaddrinfo(host.constData(), nullptr, &wanted, &found))
        return {};
    char text[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &reinterpret_cast<sockaddr_in *>(found->ai_addr)->sin_addr, text, sizeof text);
    freeaddrinfo(found);
    return QString::fromLatin1(text);
}

// The one with which this computer goes out: by its name it often finds only itself, at 127.0.1.1. Nothing is sent.
static QString ownAddress()
{
    const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    socklen_t size = sizeof address;
    // Remains the answer if there is no socket or no route to one of the addresses below.
    char text[INET_ADDRSTRLEN] = "127.0.0.1";
    for (const char *other : {"8.8.8.8", "10.0.0.1", "172.16.0.1", "192.168.0.1"}) { // an office may know no way into the internet
        address.sin_family = AF_INET;
        address.sin_port = htons(53);
        inet_pton(AF_INET, other, &address.sin_addr);
        // To connect a datagram socket only chooses a route and with it the local address, which
        // getsockname() then writes over the target in the same variable. That is why the loop
        // fills in all the fields each time.
        if (!connect(probe, reinterpret_cast<sockaddr *>(&address), size) && !getsockname(probe, reinterpret_cast<sockaddr *>(&address), &size)) {
            inet_ntop(AF_INET, &address.sin_addr, text, sizeof text);
            break;
        }
    }
    close(probe);
    return QString::fromLatin1(text);
}

static const char functions[] = R"js(
function text(value) {
    if (typeof value != 'string')
        throw new TypeError('A text is expected');
    return value;
}
function dnsResolve(host) { return resolve(text(host)); }
function isResolvable(host) { return dnsResolve(host) != ''; }
function isPlainHostName(host) { return !text(host).includes('.'); }
function dnsDomainIs(host, domain) { return text(host).toLowerCase().endsWith(text(domain).toLowerCase()); }
function localHostOrDomainIs(host, name) { return text(host).includes('.') ? host == text(name) : text(name).startsWith(host); }
function dnsDomainLevels(host) { return text(host).split('.').length - 1; }
function isInNet(host, pattern, mask) {
    const number = address => {
        const parts = /^\d{1,3}(\.\d{1,3}){3}$/.test(address) ? address.split('.').map(Number) : [256];
        return parts.every(part => part < 256) ? parts.reduce((sum, part) => sum * 256 + part) : -1;
    };
    const address = number(dnsResolve(host) || host), net = number(text(pattern));
    return address >= 0 && net >= 0 && (address & number(text(mask))) >>> 0 == net;
}
function shExpMatch(string, mask) {
    const source = text(mask).replace(/\[!?[^\]]+\]|[^]/g, part =>
        part == '*' ? '[^]*' : part == '?' ? '[^]' : part == '[' ? part
        : part.length > 1 ? '[' + part.slice(1, -1).replace(/\\/g, '\\\\').replace(/^!/, '^') + ']'
        : part.replace(/[\\^$.|+(){}\]]/, '\\$&'));
    return new RegExp('^' + source + '$', 'i').test(text(string));
}

// Takes a last "GMT" away; the local fields of the result are then those of UTC.
function now(values) {
    const date = new Date(), isGmt = values[values.length - 1] === 'GMT';
    if (isGmt)
        values.pop();
    if (!values.length)
        throw new TypeError('A value is missing');
    return isGmt ? new Date(date.getTime() + date.getTimezoneOffset() * 60000) : date;
}
function weekdayRange(...values) {
    const today = now(values).getDay(), days = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT'];
    const first = days.indexOf(values[0]), last = days.indexOf(values.length == 2 ? values[1] : values[0]);
    if (first < 0 || last < 0)
        return false;
    return last >= first ? first <= today && today <= last : today >= first || today <= last;
}
function dateRange(...values) {
    const time = now(values), year = time.getFullYear(), month = time.getMonth(), day = time.getDate(), count = values.length;
    const months = ['JAN', 'FEB', 'MAR', 'APR', 'MAY', 'JUN', 'JUL', 'AUG', 'SEP', 'OCT', 'NOV', 'DEC'];
    const parts = values.map(value => typeof value == 'string' ? {month: months.indexOf(value)}
        : value >= 32 ? {year: Math.min(Math.trunc(value), 9999)} : {day: Math.trunc(value)});
    if (parts.some(part => part.month < 0 || part.day < 1 || isNaN(Object.values(part)[0])))
        return false;
    const isNow = part => (part.year ?? year) == year && (part.month ?? month) == month && (part.day ?? day) == day;
    const kinds = part => Object.keys(part).sort().join();
    const all = Object.assign({}, ...parts);
    if (count == 1 || (count == 3 && kinds(all) == 'day,month,year'))
        return isNow(all);
    if (count != 2 && count != 4 && count != 6)
        return false;
    const from = Object.assign({}, ...parts.slice(0, count / 2)), to = Object.assign({}, ...parts.slice(count / 2));
    if (kinds(from) != kinds(to))
        return count == 2 && ['day month', 'month year'].includes(kinds(from) + ' ' + kinds(to)) && isNow(all);
    if (count == 2 && from.day) // "1, 31" is each month
        return from.day <= day && day <= to.day;
    const start = new Date(from.year ?? year, from.month ?? 0, from.day ?? 1);
    const end = new Date(to.year ?? year, (to.month ?? 11) + (to.day ? 0 : 1), to.day ?? 0, 23, 59, 59, 999);
    const exist = (!from.day || start.getDate() == from.day) && (!to.day || end.getDate() == to.day);
    return exist && start <= time && time <= end;
}
function timeRange(...values) {
    const time = now(values), half = values.length / 2, limits = [24, 60, 60];
    if (values.length == 1)
        return values[0] === time.getHours();
    const isValid = (value, i) => typeof value == 'number' && value >= 0 && value < limits[i % half];
    if (![1, 2, 3].includes(half) || !values.every(isValid))
        return false;
    const seconds = ([hour, minute = 0, second = 0]) => (hour * 60 + minute) * 60 + second;
    const current = seconds([time.getHours(), time.getMinutes(), time.getSeconds()]);
    return seconds(values.slice(0, half)) <= current && current < seconds(values.slice(half));
}
)js";

// Gives the next line without its line break. At the end of the input it doesn't return: that is
// how this process ends in the ordinary case.
static QByteArray readLine()
{
    char *line = nullptr;
    size_t room = 0;
    const ssize_t length = getline(&line, &room, stdin);
    if (length <= 0)
        exit(0);
    // A copy, since getline() has allocated the buffer and it is freed here.
    const QByteArray text(line, length - 1);
    free(line);
    return text;
}

int main()
{
    // Soft and hard limit are the same, so that an ordinary process can't raise them again. 256 <<
    // 20 bytes are 256 MB.
    [[maybe_unused]] const rlimit memory{256 << 20, 256 << 20}, none{0, 0};
#if !__has_feature(address_sanitizer) // which needs more than that
    setrlimit(RLIMIT_DATA, &memory);
#endif
    // Holds for files only; the answers go to a socket and still pass.
    setrlimit(RLIMIT_FSIZE, &none);
    setrlimit(RLIMIT_CORE, &none);

    // A first line that is no number counts as 0 and gives an empty script. The script is read
    // through stdin like the lines, because getline() may already have part of it in the buffer.
    QByteArray code(readLine().toLongLong(), 0);
    // The input ended before the announced length.
    if (fread(code.data(), 1, code.size(), stdin) != size_t(code.size()))
        return 1;
    platform::Script script;
    // Counts anew for each evaluate() and each call(), so a slow question takes nothing from the
    // next one.
    script.timeLimit = std::chrono::seconds(10);
    // Called without an argument, value(0) is an empty variant and the host an empty text.
    script.setFunction(QStringLiteral("resolve"), [](const QVariantList &values) {
        return resolve(values.value(0).toString().toUtf8());
    });
    script.setFunction(QStringLiteral("myIpAddress"), [](const QVariantList &) { return ownAddress(); });
    bool works = true;
    try {
        // Comes first, so that the script can call these functions while it is evaluated, and can
        // put its own in their place.
        script.evaluate(QString::fromLatin1(functions));
        script.evaluate(QString::fromUtf8(code));
    } catch (const platform::Exception &) {
        // The process goes on all the same and answers each question with "DIRECT", as the other
        // side waits for a line.
        works = false;
    }
    for (;;) {
        // Both lines are read even if the script doesn't work, or questions and answers would get
        // out of step. The address comes before the host.
        const QString url = QString::fromUtf8(readLine()), host = QString::fromUtf8(readLine());
        QByteArray answer = "DIRECT";
        try {
            // simplified() turns line breaks into blanks, since an answer must be one line: "PROXY
            // a:1;\nDIRECT" becomes "PROXY a:1; DIRECT".
            if (works)
                answer = script.call(QStringLiteral("FindProxyForURL"), {url, host}).toString().simplified().toUtf8();
        } catch (const platform::Exception &) {
            // A script that fails means a direct connection.
        }
        answer += '\n';
        // The socket works both ways, so the answer goes out through the descriptor of the
        // standard input. One that can't be written whole ends the process.
        if (write(STDIN_FILENO, answer.constData(), answer.size()) != answer.size())
            return 1;
    }
}

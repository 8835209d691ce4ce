/*
 * Takes addresses apart, puts them together again, resolves links against a page and handles HTTP
 * dates and digests. splitUrl() finds the scheme and leaves log-in, host and port to
 * splitServer(). resolveUrl() builds on it: it takes server and folder from the page or from the
 * link and writes the result through a Writer, which resolves dots on the way. canonicalUrl() adds
 * the encoding. The calls share no state, but parts are views, so the text behind them has to live
 * as long as they do.
 */
#include "platform/network/Urls.h"
#include <QCryptographicHash>
#include <QLocale>
#include <QStringBuilder>
#include <QUrl>

namespace platform {
namespace {

// The schemes whose addresses browsers read with care: any slashes, host in lower case, dots resolved.
struct WebScheme
{
    QStringView name;
    int port;
};
// Port 0 marks the scheme that may lack a host; isHost(), behindSlashes() and splitUrl() test for
// it.
const WebScheme webSchemes[] = {{u"http", 80}, {u"https", 443}, {u"ftp", 21}, {u"file", 0}};

char16_t lower(char16_t c)
{
    return c >= u'A' && c <= u'Z' ? char16_t(c + 32) : c < 128 ? c : QChar::toLower(c);
}

bool isLetter(char16_t c)
{
    // Setting this bit folds upper case onto lower; "@" and "[" land just outside the range.
    return (c | 32) >= u'a' && (c | 32) <= u'z';
}

bool isDigit(char16_t c)
{
    return c >= u'0' && c <= u'9';
}

bool isSlash(QChar c)
{
    return c == u'/' || c == u'\\';
}

// Null also for an empty name, which splitUrl() leaves when an address has no scheme.
const WebScheme *webScheme(QStringView name)
{
    for (const WebScheme &scheme : webSchemes) {
        if (scheme.name.size() == name.size() && scheme.name.compare(name, Qt::CaseInsensitive) == 0)
            return &scheme;
    }
    return nullptr;
}

QStringView trimmed(QStringView text)
{
    while (!text.isEmpty() && text.front().unicode() <= u' ')
        text = text.sliced(1);
    while (!text.isEmpty() && text.back().unicode() <= u' ')
        text.chop(1);
    return text;
}

// 0: no scheme.
qsizetype schemeLength(QStringView url)
{
    for (qsizetype i = 0; i < url.size(); ++i) {
        const char16_t c = url[i].unicode();
        if (c == u':')
            return i;
        // Digits, "+", "-" and "." may follow the first letter, but not begin a scheme. A slash or
        // question mark ends the search, so a colon further back is not taken for its end.
        if (!isLetter(c) && (i == 0 || (!isDigit(c) && c != u'+' && c != u'-' && c != u'.')))
            return 0;
    }
    return 0;
}

// People leave out "http://": "localhost:8080/x" has no scheme, "tel:112" has one.
bool isHostWithPort(QStringView name, QStringView rest)
{
    // A dot decides at once: "a.test:x" is a host, and readPort() then gives -1 for its port.
    if (name.contains(u'.'))
        return true;
    qsizetype digits = 0;
    while (digits < rest.size() && isDigit(rest[digits].unicode()))
        ++digits;
    // One to five digits up to the end, a path, query or fragment make a port; "mailto:me" has
    // none and keeps its scheme.
    return digits > 0 && digits <= 5 && (digits == rest.size() || QStringView(u"/?#").contains(rest[digits]))
        && name.compare(u"tel", Qt::CaseInsensitive) != 0 && name.compare(u"sms", Qt::CaseInsensitive) != 0;
}

int readPort(QStringView text, int missing)
{
    if (text.isEmpty())
        return missing;
    int port = 0;
    for (const QChar c : text) {
        // Checked at each digit, so a long row can't overflow: 70000 ends with -1.
        if (!isDigit(c.unicode()) || (port = port * 10 + c.unicode() - u'0') > 65535)
            return -1;
    }
    return port;
}

void splitExtra(UrlParts &parts, QStringView path)
{
    qsizetype end = 0;
    while (end < path.size() && path[end] != u'?' && path[end] != u'#')
        ++end;
    parts.path = path.first(end);
    parts.extra = path.sliced(end);
}

// What follows "http://".
void splitServer(UrlParts &parts, QStringView rest, const WebScheme *scheme)
{
    qsizetype end = 0, at = -1;
    for (; end < rest.size(); ++end) {
        const char16_t c = rest[end].unicode();
        if (c == u'/' || c == u'?' || c == u'#' || (c == u'\\' && scheme))
            break;
        if (c == u'@')
            at = end;
    }
    splitExtra(parts, rest.sliced(end));
    if (at >= 0) {
        const QStringView login = rest.first(at);
        const qsizetype colon = login.indexOf(u':');
        parts.user = colon < 0 ? login : login.first(colon);
        parts.password = colon < 0 ? QStringView() : login.sliced(colon + 1);
    }
    parts.host = rest.sliced(at + 1, end - at - 1);
    parts.port = scheme ? scheme->port : 0;
    const qsizetype colon = parts.host.lastIndexOf(u':');
    // Colons within brackets belong to an IPv6 address: "[::1]" has no port, "[::1]:8080" has
    // 8080. With nothing behind the colon the scheme's port stays.
    if (colon >= 0 && colon > parts.host.lastIndexOf(u']')) {
        parts.port = readPort(parts.host.sliced(colon + 1), parts.port);
        parts.host.truncate(colon);
    }
}

// "." and "..", for browsers also as "%2e".
int dots(QStringView segment)
{
    int count = 0;
    for (qsizetype i = 0; i < segment.size(); ++i, ++count) {
        if (segment[i] == u'.')
            continue;
        // Each dot takes one character or three; anything else makes an ordinary name. "%2e."
        // gives 2, "..." gives 0.
        if (segment.size() - i < 3 || segment[i] != u'%' || segment[i + 1] != u'2' || (segment[i + 2].unicode() | 32) != u'e')
            return 0;
        i += 2;
    }
    return count <= 2 ? count : 0;
}

// Grows an address in room that was made once.
class Writer
{
public:
    // Nothing checks the end while writing, so the room must hold the longest result. Of the 20
    // that absolute() adds, scheme, "://" and first slash take at most 9.
    explicit Writer(qsizetype room) : m_text(room, Qt::Uninitialized), m_start(m_text.data()), m_end(m_start) {}

    void append(QStringView text) { m_end = std::copy(text.begin(), text.end(), m_end); }
    void appendLower(QStringView text)
    {
        for (const QChar c : text)
            *m_end++ = QChar(lower(c.unicode()));
    }
    void startPath()
    {
        *m_end++ = u'/';
        // appendPath() doesn't step back beyond this point, so ".." can't remove the host.
        m_path = m_end;
    }
    // Continues behind a slash.
    void appendPath(QStringView path)
    {
        while (!path.isEmpty()) {
            qsizetype length = 0;
            while (length < path.size() && !isSlash(path[length]))
                ++length;
            const QStringView segment = path.first(length);
            const bool last = length == path.size();
            const int up = segment.isEmpty() || (segment[0] != u'.' && segment[0] != u'%') ? 0 : dots(segment);
            if (up == 0) {
                append(segment);
                if (!last)
                    *m_end++ = u'/';
            } else if (up == 2 && m_end > m_path) {
                // Drops the slash behind the last folder, then its name: after "a/b/" a ".."
                // leaves "a/". At the root it does nothing.
                --m_end;
                while (m_end > m_path && m_end[-1] != u'/')
                    --m_end;
            }
            path = path.sliced(last ? length : length + 1);
        }
    }
    QString text()
    {
        // The text is moved out, so the writer is of no use afterwards.
        m_text.truncate(m_end - m_start);
        return std::move(m_text);
    }

private:
    // Has to stay in front of the pointers, which are initialized from its data.
    QString m_text;
    QChar *m_start, *m_end, *m_path = nullptr;
};

void appendServer(Writer &writer, const UrlParts &parts, const WebScheme &scheme)
{
    writer.append(scheme.name);
    writer.append(u"://");
    if (!parts.user.isEmpty() || !parts.password.isEmpty()) {
        writer.append(parts.user);
        if (!parts.password.isEmpty()) {
            writer.append(u":");
            writer.append(parts.password);
        }
        writer.append(u"@");
    }
    writer.appendLower(parts.host);
    if (parts.port != scheme.port) {
        writer.append(u":");
        writer.append(QString::number(parts.port));
    }
}

// The port is already cut off, so a colon still here is one too many: "a:b:80" arrives as "a:b"
// and is refused.
bool isHost(QStringView host, const WebScheme &scheme)
{
    if (host.isEmpty())
        return !scheme.port;
    for (const QChar c : host) {
        if (c.unicode() <= u' ' || c == u'\x7f' || QStringView(u"<>^|").contains(c))
            return false;
    }
    return host.front() == u'[' ? host.back() == u']' : !host.contains(u'[') && !host.contains(u']') && !host.contains(u':');
}

// For files a third slash begins the path; everywhere else any number of them leads to the host.
QStringView behindSlashes(QStringView rest, const WebScheme &scheme)
{
    for (int slashes = 0; !rest.isEmpty() && isSlash(rest.front()) && (scheme.port || slashes < 2); ++slashes)
        rest = rest.sliced(1);
    return rest;
}

std::optional<QString> absolute(const WebScheme &scheme, QStringView rest)
{
    UrlParts parts;
    splitServer(parts, behindSlashes(rest, scheme), &scheme);
    if (parts.port < 0 || !isHost(parts.host, scheme))
        return {};
    Writer writer(rest.size() + 20);
    appendServer(writer, parts, scheme);
    writer.startPath();
    // startPath() has written the first slash, so the path's own slash or backslash is skipped.
    writer.appendPath(parts.path.isEmpty() ? parts.path : parts.path.sliced(1));
    writer.append(parts.extra);
    return writer.text();
}

bool hasLineBreaks(QStringView text)
{
    return std::any_of(text.begin(), text.end(), [](QChar c) { return c == u'\n' || c == u'\r' || c == u'\t'; });
}

// "%" counts as safe, which is why canonicalUrl() leaves existing escapes alone.
bool isSafe(char16_t c)
{
    return c > u' ' && c < 127 && c != u'"' && c != u'<' && c != u'>' && c != u'\\' && c != u'^' && c != u'`' && c != u'{'
        && c != u'|' && c != u'}';
}

} // namespace

QStringView withoutFragment(QStringView url)
{
    const qsizetype mark = url.indexOf(u'#');
    return mark < 0 ? url : url.first(mark);
}

std::optional<UrlParts> splitUrl(QStringView url)
{
    url = trimmed(url);
    if (url.isEmpty())
        return {};
    UrlParts parts;
    qsizetype length = schemeLength(url);
    QStringView rest = length ? url.sliced(length + 1) : url;
    const bool slashes = rest.startsWith(u"//");
    // For "localhost:8080/x" the supposed scheme is given back, and the whole text is read as a
    // server.
    if (length && !slashes && isHostWithPort(url.first(length), rest)) {
        length = 0;
        rest = url;
    }
    parts.scheme = url.first(length);
    const WebScheme *scheme = webScheme(parts.scheme);
    if (length && !slashes && !scheme) {
        splitExtra(parts, rest);
        return parts;
    }
    splitServer(parts, scheme ? behindSlashes(rest, *scheme) : rest.sliced(slashes ? 2 : 0), scheme);
    if (scheme && scheme->port && parts.host.isEmpty())
        return {};
    return parts;
}

bool isWebUrl(QStringView url)
{
    return url.startsWith(u"http://", Qt::CaseInsensitive) || url.startsWith(u"https://", Qt::CaseInsensitive);
}

QStringView withoutWww(QStringView host)
{
    return host.startsWith(u"www.", Qt::CaseInsensitive) ? host.sliced(4) : host;
}

QString joinUrl(const UrlParts &parts)
{
    const WebScheme *scheme = webScheme(parts.scheme);
    QString url;
    // The 12 are the marks at their longest: "://", ":", "@", ":65535" and a slash.
    url.reserve(parts.scheme.size() + parts.user.size() + parts.password.size() + parts.host.size() + parts.path.size()
        + parts.extra.size() + 12);
    url += parts.scheme;
    if (!parts.scheme.isEmpty())
        url += parts.host.isEmpty() && !scheme ? QStringView(u":") : QStringView(u"://");
    url += parts.user;
    if (!parts.password.isEmpty())
        url += u':' % parts.password;
    if (!parts.user.isEmpty() || !parts.password.isEmpty())
        url += u'@';
    url += parts.host;
    if (parts.port > 0 && !(scheme && scheme->port == parts.port))
        url += u':' + QString::number(parts.port);
    if (!parts.host.isEmpty() && !parts.path.isEmpty() && !parts.path.startsWith(u'/'))
        url += u'/';
    return url % parts.path % parts.extra;
}

std::optional<QString> resolveUrl(QStringView base, QStringView link)
{
    link = trimmed(link);
    if (hasLineBreaks(link)) {
        QString joined = link.toString();
        joined.removeIf([](QChar c) { return c == u'\n' || c == u'\r' || c == u'\t'; });
        // The result is a string of its own, so it may outlive the joined text.
        return resolveUrl(base, joined);
    }
    const qsizetype length = schemeLength(link);
    const WebScheme *linkScheme = length ? webScheme(link.first(length)) : nullptr;
    if (length && !linkScheme)
        return link.first(length).toString().toLower() % link.sliced(length);

    base = trimmed(base);
    std::optional<UrlParts> parts = splitUrl(base);
    const WebScheme *scheme = parts ? webScheme(parts->scheme.isEmpty() ? u"http" : parts->scheme) : nullptr;
    if (linkScheme) {
        const QStringView rest = link.sliced(length + 1);
        // A scheme other than the page's makes the link absolute even without slashes:
        // "https:b.test" on an http page leads to the host b.test.
        if (linkScheme != scheme)
            return absolute(*linkScheme, rest);
        link = rest; // "http:page" and "http:/page" are relative
    }
    if (!scheme) {
        // Where the page's scheme isn't listed, only a fragment can be resolved.
        if (parts && link.startsWith(u'#'))
            return withoutFragment(base) % link;
        return {};
    }
    if (link.size() > 1 && isSlash(link[0]) && isSlash(link[1]))
        return absolute(*scheme, link);
    if (parts->port < 0 || !isHost(parts->host, *scheme))
        return {};
    // Still 0 if the base had neither scheme nor port; appendServer() would write ":0".
    if (!parts->port)
        parts->port = scheme->port;

    UrlParts target;
    splitExtra(target, link);
    Writer writer(base.size() + link.size() + 20);
    appendServer(writer, *parts, *scheme);
    writer.startPath();
    if (target.path.isEmpty()) {
        writer.appendPath(parts->path.sliced(parts->path.isEmpty() ? 0 : 1));
        // "?q" replaces the page's query; "#f" or an empty link keeps it, without the old
        // fragment.
        if (!target.extra.startsWith(u'?'))
            writer.append(withoutFragment(parts->extra));
    } else if (isSlash(target.path.front())) {
        writer.appendPath(target.path.sliced(1));
    } else {
        QStringView folder = parts->path;
        // "/d/page" leaves "/d/", and the link continues there: "../x" ends as "/x".
        while (!folder.isEmpty() && !isSlash(folder.back()))
            folder.chop(1);
        writer.appendPath(folder.sliced(folder.isEmpty() ? 0 : 1));
        writer.appendPath(target.path);
    }
    writer.append(target.extra);
    return writer.text();
}

QString canonicalUrl(QStringView url)
{
    url = trimmed(url);
    const std::optional<UrlParts> given = splitUrl(url);
    const bool noScheme = given && given->scheme.isEmpty() && !given->host.isEmpty();
    const QString address = resolveUrl({}, noScheme ? u"http://" % url : url.toString()).value_or(url.toString());
    if (std::all_of(address.cbegin(), address.cend(), [](QChar c) { return isSafe(c.unicode()); }))
        return address;
    UrlParts parts = splitUrl(address).value_or(UrlParts{.path = address});
    const QString host = QString::fromLatin1(QUrl::toAce(parts.host.toString()));
    // toAce() gives nothing for a host that it can't convert; that one stays and is encoded below.
    // The parts only refer to this string, so it must live until joinUrl() has run.
    if (!host.isEmpty())
        parts.host = host;
    QByteArray encoded;
    for (const char byte : joinUrl(parts).toUtf8()) {
        // Goes by UTF-8 bytes: "ü" becomes "%C3%BC".
        if (isSafe(uchar(byte)))
            encoded += byte;
        else
            encoded += '%' + QByteArray(1, byte).toHex().toUpper();
    }
    return QString::fromLatin1(encoded);
}

QString serverUrl(QStringView url)
{
    UrlParts parts = splitUrl(url).value_or(UrlParts());
    if (parts.scheme.isEmpty())
        parts.scheme = u"http";
    parts.path = parts.extra = {};
    return joinUrl(parts);
}

QString readableHost(QStringView host)
{
    const QString lower = host.toString().toLower();
    const QString readable = lower.contains(u"xn--") ? QUrl::fromAce(lower.toLatin1(), QUrl::IgnoreIDNWhitelist) : QString();
    return readable.isEmpty() ? lower : readable;
}

QString readableUrl(const QString &url)
{
    const QStringView host = splitUrl(url).value_or(UrlParts()).host;
    // The host is a view into url, so the distance between the pointers is its position.
    return host.isEmpty() ? url : QString(url).replace(host.data() - url.data(), host.size(), readableHost(host));
}

QString withTimestamp(const QString &url)
{
    const QStringView page = withoutFragment(url);
    const QString parameter = QStringLiteral("ts=%1").arg(QDateTime::currentMSecsSinceEpoch());
    // The parameter belongs before the fragment: "p?a#b" becomes "p?a&ts=1#b" at time 1.
    return page % (page.contains(u'?') ? u'&' : u'?') % parameter % QStringView(url).sliced(page.size());
}

bool isIpv4(QStringView text)
{
    int numbers = 0;
    for (const QStringView number : QStringTokenizer(text, u'.')) {
        // An empty number gives -1, which refuses "1..2.3".
        const int value = number.size() <= 3 ? readPort(number, -1) : -1;
        if (value < 0 || value > 255)
            return false;
        ++numbers;
    }
    return numbers == 4;
}

// Servers write dates in many ways; a time, a day, a month's name and a year are enough.
std::optional<QDateTime> readHttpDate(QByteArrayView text)
{
    static const char *const months[] = {"jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"};
    const auto isWord = [](char c) { return isalnum(uchar(c)) || c == ':'; };
    QTime time;
    int day = 0, month = 0, year = 0;
    for (auto end = text.begin(); end != text.end();) {
        const auto start = std::find_if(end, text.end(), isWord);
        end = std::find_if_not(start, text.end(), isWord);
        const QByteArrayView word(start, end);
        const int number = word.toInt();
        const auto isMonth = [&](const char *name) { return word.size() >= 3 && qstrnicmp(word.data(), name, 3) == 0; };
        // The order decides: the first number from 1 to 31 is the day, the next one the year.
        // "Sunday, 06-Nov-94 08:49:37 GMT" gives day 6, month 11 and 1994; words that fit nothing
        // are passed over.
        if (word.contains(':'))
            time = QTime::fromString(QString::fromLatin1(word), u"h:m:s");
        else if (number > 0 && number < 32 && word.size() <= 2 && !day)
            day = number;
        else if (!word.isEmpty() && isdigit(uchar(word[0])) && !year)
            year = word.size() > 2 ? number : number < 70 ? number + 2000 : number + 1900;
        else if (const auto name = std::ranges::find_if(months, isMonth); name != std::end(months) && !month)
            month = int(name - months) + 1;
    }
    // Whatever wasn't found is still 0 or a null time, and both are invalid.
    const QDate date(year, month, day);
    if (!date.isValid() || !time.isValid())
        return {};
    return QDateTime(date, time, Qt::UTC);
}

QByteArray httpDate(const QDateTime &time)
{
    // The C locale keeps the names English on any system.
    return QLocale::c().toString(time.toUTC(), u"ddd, dd MMM yyyy hh:mm:ss 'GMT'").toLatin1();
}

QString md5Text(QByteArrayView bytes)
{
    return QString::fromLatin1(QCryptographicHash::hash(bytes, QCryptographicHash::Md5).toHex().toUpper());
}

QString md5Text(QStringView text)
{
    // Two bytes for each unit, in the machine's byte order.
    return md5Text(QByteArrayView(reinterpret_cast<const char *>(text.utf16()), text.size() * 2));
}

} // namespace platform

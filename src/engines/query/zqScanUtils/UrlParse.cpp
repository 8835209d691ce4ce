/*
 * Splits addresses into the fields of TUrlParse, writes such records as text again and compares
 * them with patterns. UrlParse() cuts off scheme, server and page in turn, and decodes page and
 * log-in only after the cutting; UrlToUnicode() and UrlToAnsi() go back through rebuilt().
 * Decoding leaves the escapes whose character would act as a separator or mask, and both the split
 * into segments and the encoder rely on this. UrlEntry() compares Labels and Segments, so both
 * records need options that suit each other.
 */
#include "zqScanUtils/UrlParse.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"
#include "zqScanUtils/Punycode.h"
#include <QRegularExpression>
#include <QStringBuilder>
#include <QUrlQuery>

namespace zqScanUtils {
namespace {

// Characters that would mean something else if they stood there without their escape.
constexpr QStringView pathSigns = u"%/?#", querySigns = u"%&=+;#", loginSigns = u"%/?#:@", maskSigns = u"*?";

// Setting bit 32 turns capitals into small letters, so "%C3" and "%c3" read alike. Anything but a
// hex digit gives -1.
int hexDigit(QChar c)
{
    const char16_t digit = c.unicode(), small = digit | 32;
    return digit >= u'0' && digit <= u'9' ? digit - u'0' : small >= u'a' && small <= u'f' ? small - u'a' + 10 : -1;
}

// The byte of the escape at `place`, or -1.
int escapedByte(QStringView text, qsizetype place)
{
    if (place + 2 >= text.size() || text[place] != u'%' || hexDigit(text[place + 1]) < 0 || hexDigit(text[place + 2]) < 0)
        return -1;
    return hexDigit(text[place + 1]) * 16 + hexDigit(text[place + 2]);
}

// The UTF-8 character whose escapes begin at `place`; empty when they are none.
QString escapedCharacter(QStringView text, qsizetype place)
{
    const int lead = escapedByte(text, place);
    // The first byte tells how many escapes belong together: 0xC3 in "%C3%A9" asks for two. No
    // escape at all, -1, gives length 1 and fails in the loop.
    const int length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    QByteArray bytes;
    for (int i = 0; i < length; ++i) {
        const int byte = escapedByte(text, place + 3 * i);
        if (byte < 0)
            return {};
        bytes += char(byte);
    }
    const QString character = QString::fromUtf8(bytes);
    // Malformed bytes decode to a replacement character, whose bytes differ from those read. The
    // way back thus shows them up, and their escapes stay.
    return character.toUtf8() == bytes ? character : QString();
}

QString decoded(const QString &text, const QString &keep)
{
    if (!text.contains(u'%'))
        return text;
    QString result;
    for (qsizetype i = 0; i < text.size();) {
        const QString character = escapedCharacter(text, i);
        const qsizetype length = character.isEmpty() ? 1 : 3 * character.toUtf8().size();
        // Control characters stay escaped, and so do the signs in keep. As "%" is among the signs
        // of every part, "%2541" stays whole instead of turning into "%41", which a second
        // decoding would read as "A".
        const bool stays = character.isEmpty() || character[0].category() == QChar::Other_Control || keep.contains(character);
        result += stays ? text.mid(i, length) : character;
        i += length;
    }
    return result;
}

bool isLabelCharacter(uint c, bool masks)
{
    return QChar::isLetterOrNumber(c) || QChar::isMark(c) || c == u'-' || c == u'_' || (masks && (c == u'*' || c == u'?'));
}

bool isLabel(const QString &label, bool masks)
{
    const QList<uint> codes = label.toUcs4();
    // An empty label is none, so "a..b", a dot at the end and an empty host all count as bad.
    return !codes.isEmpty() && std::ranges::all_of(codes, [&](uint c) { return isLabelCharacter(c, masks); });
}

qsizetype schemeLength(const QString &url)
{
    const qsizetype length = std::max<qsizetype>(url.indexOf(u"://"), 0);
    const auto belongs = [](QChar c) {
        return c.unicode() < 128 && (c.isLetterOrNumber() || c == u'+' || c == u'-' || c == u'.');
    };
    return std::all_of(url.begin(), url.begin() + length, belongs) ? length : 0;
}

qsizetype hostLength(QStringView rest, bool masks)
{
    const auto end = [&](QStringView signs) {
        return qsizetype(std::ranges::find_if(rest, [&](QChar c) { return signs.contains(c); }) - rest.begin());
    };
    const qsizetype slash = end(u"/#"), question = end(u"?");
    // Without masks the first of the three signs ends the host. With masks a "?" is in doubt only
    // if a "/" follows it.
    if (!masks || question > slash || slash == rest.size() || rest[slash] != u'/')
        return std::min(slash, question);
    // A "?" within the host is a mask.
    const QString behind = rest.sliced(question, slash - question).toString().remove(u'.');
    // In "ex?mple.com/a" the text from "?" to "/" could be part of a host, so the host is
    // "ex?mple.com". In "example.com?u=b/c" the "=" couldn't, so the query starts at the "?".
    return isLabel(behind, true) ? slash : question;
}

QString withoutWww(const QString &host)
{
    return host.startsWith(u"www.", Qt::CaseInsensitive) && host.count(u'.') > 1 ? host.sliced(4) : host;
}

bool isAscii(const QString &text)
{
    return std::ranges::all_of(text, [](QChar c) { return c.unicode() < 128; });
}

QString readableHost(const QString &host)
{
    QStringList labels = host.toLower().split(u'.');
    for (QString &label : labels) {
        QString readable;
        // "xn--example-" is no other way to write "example".
        if (label.startsWith(u"xn--") && PunycodeDecode(QStringView(label).sliced(4), readable) == pcSuccess && !isAscii(readable))
            label = readable;
    }
    // Decoded labels may hold capitals, hence lower case once more.
    return labels.join(u'.').toLower();
}

QString asciiHost(const QString &host)
{
    QStringList labels = host.split(u'.');
    for (QString &label : labels) {
        QString encoded;
        // Composed and lower-case first, so that different spellings of "Bücher" all give
        // "xn--bcher-kva". A label that can't be encoded stays as it is.
        if (!isAscii(label) && PunycodeEncode(label.normalized(QString::NormalizationForm_KC).toLower(), encoded) == pcSuccess)
            label = u"xn--" % encoded;
    }
    return labels.join(u'.');
}

void readServer(TUrlParse &record, const QString &server, int options)
{
    // The last "@" separates the log-in, so a password may contain others. Only the first ":"
    // separates the password, for the same reason.
    const qsizetype at = server.lastIndexOf(u'@');
    if (at >= 0) {
        record.User = server.first(at).section(u':', 0, 0);
        record.Password = server.first(at).section(u':', 1);
    }
    record.Host = server.mid(at + 1).section(u':', 0, 0);
    record.Port = server.mid(at + 1).section(u':', 1);
    if (options & uoHost)
        record.Host = readableHost(record.Host);
    if (options & uoDropWww)
        record.Host = withoutWww(record.Host);
    record.Labels = record.Host.split(u'.');
    // From the right, "shop.example.com" is com, example, shop. A domain is then the beginning of
    // its subdomains' lists, just as a folder is of its pages' segments.
    std::ranges::reverse(record.Labels);
    if (!std::ranges::all_of(record.Labels, [&](const QString &label) { return isLabel(label, record.Masks); }))
        record.Flags |= ufBadHost;
    bool isNumber = false;
    const uint port = record.Port.toUInt(&isNumber);
    if (options & uoCheckPort && !record.Port.isEmpty() && !(isNumber && port > 0 && port < 65536))
        record.Flags |= ufBadPort;
}

void readPage(TUrlParse &record, const QString &rest)
{
    // The fragment goes first, since a "?" behind the "#" belongs to it and starts no query.
    const qsizetype hash = rest.indexOf(u'#');
    if (hash >= 0)
        record.Fragment = rest.sliced(hash + 1);
    record.Path = hash >= 0 ? rest.first(hash) : rest;
    const qsizetype question = record.Path.indexOf(u'?');
    if (question >= 0) {
        record.Query = record.Path.sliced(question + 1);
        record.Path.truncate(question);
    }
    // "example.com" and "example.com/" become the same page. Without a host an empty path stays
    // empty.
    if (record.Path.isEmpty() && !record.Host.isEmpty())
        record.Path = u"/"_qs;
}

void decodeParts(TUrlParse &record, int options)
{
    // The entries refer to the record's own fields, so that the loop changes the record.
    const struct { int option; QString &part; QStringView signs; } parts[] = {{uoPath, record.Path, pathSigns},
        {uoQuery, record.Query, querySigns}, {uoFragment, record.Fragment, pathSigns}, {uoUser, record.User, loginSigns},
        {uoPassword, record.Password, loginSigns}};
    for (const auto &[option, part, signs] : parts) {
        // With masks "%2A" and "%3F" stay escaped as well, or they would turn into masks.
        if (options & option)
            part = decoded(part, record.Masks ? signs % maskSigns : signs.toString());
    }
    if (options & uoScheme)
        record.Scheme = record.Scheme.toLower();
}

// "*" takes one or more characters. An escaped mask character in the pattern is only itself.
bool matchesMask(QStringView text, QStringView pattern)
{
    // Star is the place of the last "*" in the pattern, taken the end of the text it covers so
    // far.
    qsizetype t = 0, p = 0, star = -1, taken = 0;
    while (t < text.size()) {
        const QChar c = p < pattern.size() ? pattern[p] : QChar();
        const int escaped = escapedByte(pattern, p);
        if (c == u'*') {
            star = p++;
            // Takes the one character that "*" needs at least: "shop*" matches "shops" but not
            // "shop".
            taken = ++t;
        } else if (p < pattern.size() && (c == u'?' || c == text[t])) {
            ++p;
            // An escape that the text has as well is matched here, character by character; the
            // next branch is for a text that has it decoded.
            ++t;
        } else if ((escaped == '*' || escaped == '?') && text[t] == QChar(escaped)) {
            p += 3;
            ++t;
        } else if (star >= 0) {
            p = star + 1;
            // Back to the last "*", which takes one character more. With "a*cd" and "abcbcd" it
            // first takes "b", fails at the second "b", and ends with "bcb".
            t = ++taken;
        } else
            return false;
    }
    // The whole pattern must be used up, not only the text.
    return p == pattern.size();
}

bool beginsWith(const QStringList &texts, const TUrlParse &pattern, const QStringList &patterns)
{
    const auto matches = [&](const QString &mask, const QString &text) {
        return pattern.Masks ? matchesMask(text, mask) : text == mask;
    };
    // The sizes are compared first, because std::equal would otherwise read past the end of texts.
    // An empty pattern list matches anything.
    return texts.size() >= patterns.size() && std::equal(patterns.begin(), patterns.end(), texts.begin(), matches);
}

template<class Encode>
QString rebuilt(const TUrlParse &record, int parts, const QString &host, const Encode &encode)
{
    QString url;
    if (parts & upScheme && !record.Scheme.isEmpty())
        url += record.Scheme % u"://";
    if (parts & upUser && !record.User.isEmpty()) {
        url += encode(record.User);
        if (parts & upPassword && !record.Password.isEmpty())
            url += u':' % encode(record.Password);
        url += u'@';
    }
    if (parts & upHost)
        url += parts & upNoWww ? withoutWww(host) : host;
    if (parts & upPort && !record.Port.isEmpty())
        url += u':' % record.Port;
    // Null means that there was no "?", empty that nothing followed it; an empty query keeps its
    // "?".
    const bool query = parts & upQuery && !record.Query.isNull();
    if (parts & upPath)
        url += encode(record.Path);
    // Before a query the slash stays: only "example.com/a/" is shortened, not
    // "example.com/a/?b=1".
    if (parts & upPath && parts & upNoLastSlash && !query && url.endsWith(u'/'))
        url.chop(1);
    if (query)
        url += u'?' % encode(record.Query);
    if (parts & upFragment && !record.Fragment.isNull())
        url += u'#' % encode(record.Fragment);
    return url;
}

} // namespace

bool UrlParse(TUrlParse &record, const QString &text, int options)
{
    record = {};
    record.Masks = options & uoMasks;
    const QString url = text.trimmed();
    // Empty text leaves the record at its defaults and fails.
    if (url.isEmpty())
        return false;
    record.Flags = 0;
    const qsizetype length = schemeLength(url);
    record.Scheme = url.first(length);
    QString rest = url.sliced(length ? length + 3 : url.startsWith(u"//") ? 2 : 0);
    // Equal sizes mean that neither a scheme nor "//" was cut off. So "/a" has no host, while
    // "//example.com/a" has one.
    if (rest.size() == url.size() && QStringView(u"/?#").contains(url[0]))
        record.Flags = ufNoHost;
    else {
        const qsizetype host = hostLength(rest, record.Masks);
        readServer(record, rest.first(host), options);
        rest = rest.sliced(host);
    }
    readPage(record, rest);
    decodeParts(record, options);
    // After decoding, which has left "%2F" alone: "/a%2Fb//c/" gives "a%2Fb" and "c".
    record.Segments = record.Path.split(u'/', Qt::SkipEmptyParts);
    return record.Flags == 0;
}

QString UrlToUnicode(const TUrlParse &record, int parts)
{
    return rebuilt(record, parts, record.Host, [](const QString &part) { return part; });
}

QString UrlToAnsi(const TUrlParse &record, int parts)
{
    return rebuilt(record, parts, asciiHost(record.Host), [](const QString &part) {
        QByteArray encoded;
        for (qsizetype i = 0; i < part.size();) {
            const bool isEscape = escapedByte(part, i) >= 0; // stays as it is
            // Pieces are split only before a "%". A "%" that begins no escape starts a piece of
            // its own and becomes "%25": "100%/é" gives "100%25/%C3%A9".
            const qsizetype next = isEscape ? i + 3 : part.indexOf(u'%', i + 1);
            const QByteArray piece = part.sliced(i, (next < 0 ? part.size() : next) - i).toUtf8();
            // Separators stay as they are here, because inside a part they were left escaped by
            // the parser if they meant themselves.
            encoded += isEscape ? piece : piece.toPercentEncoding("/?:@!$&'()*+,;=");
            i = next < 0 ? part.size() : next;
        }
        return QString::fromLatin1(encoded);
    });
}

QString UrlNormW(const QString &url, int options, int parts)
{
    TUrlParse record;
    // The result isn't asked: an address with a bad host or port is written out as well.
    UrlParse(record, url, options);
    return UrlToUnicode(record, parts);
}

QString UrlNormA(const QString &url, int options, int parts)
{
    TUrlParse record;
    UrlParse(record, url, options);
    return UrlToAnsi(record, parts);
}

bool UrlEntry(const TUrlParse &url, const TUrlParse &pattern, int flags)
{
    // Whole segments are compared, so "/shop" takes "/shop/a" but not "/shopping". Scheme and port
    // don't matter.
    if (url.Flags || pattern.Host.isEmpty() || !beginsWith(url.Labels, pattern, pattern.Labels)
        || !beginsWith(url.Segments, pattern, pattern.Segments))
        return false;
    // The labels matched from the right; equal numbers then mean the same host and no subdomain.
    if (!(flags & ueSubdomains) && url.Labels.size() != pattern.Labels.size())
        return false;
    // A pattern with a query stands for one page and not for a folder, so the number of segments
    // must agree too.
    return pattern.Query.isEmpty()
        || (url.Segments.size() == pattern.Segments.size() && beginsWith({url.Query}, pattern, {pattern.Query}));
}

void UrlSkipBase(TUrlParse &url, const TUrlParse &base)
{
    const QString folder = base.Path.endsWith(u'/') ? base.Path.chopped(1) : base.Path;
    // Below "/shop" lie "/shop" itself and "/shop/a", which become "/" and "/a". The sign behind
    // the folder's name rules out "/shopping".
    const bool below = url.Path.startsWith(folder) && (url.Path.size() == folder.size() || url.Path[folder.size()] == u'/');
    if (!below || url.Port != base.Port || withoutWww(url.Host).compare(withoutWww(base.Host), Qt::CaseInsensitive) != 0)
        return;
    url.Scheme = url.User = url.Password = url.Host = url.Port = {};
    // Labels and Segments must follow Host and Path, as UrlEntry() reads only them.
    url.Labels.clear();
    url.Path = url.Path.size() == folder.size() ? u"/"_qs : url.Path.sliced(folder.size());
    url.Segments = url.Path.split(u'/', Qt::SkipEmptyParts);
}

QList<std::pair<QString, QString>> UrlStrToParams(const QString &query)
{
    // A "+" stays a plus sign here and doesn't become a space.
    return QUrlQuery(query).queryItems(QUrl::FullyDecoded);
}

QString GetSiteDomain(const QString &url)
{
    TUrlParse record;
    return UrlParse(record, url, uoHost | uoDropWww) ? record.Host : QString();
}

QString GetSiteUrlAfterDomain(const QString &url)
{
    const qsizetype length = schemeLength(url);
    const auto end = std::find_if(url.begin() + (length ? length + 3 : 0), url.end(), [](QChar c) { return c == u'/' || c == u'?' || c == u'#'; });
    const QString rest = url.sliced(end - url.begin());
    return rest.startsWith(u'/') ? rest : QString(u'/').append(rest);
}

QString RemoveHttpSlash(const QString &url)
{
    const qsizetype length = schemeLength(url);
    const QString rest = length ? url.sliced(length + 3) : url;
    return rest.endsWith(u'/') ? rest.chopped(1) : rest;
}

QString WithoutSource(QString url)
{
    // Shops name a product by its number: "?ref=A12".
    static const QRegularExpression sources(uR"(([?&])(?:(?:(?:utm_\w+|srsltid|gclid|gad_\w+|[gw]braid|fbclid|msclkid|yclid|mc_[ce]id|(?:pk|mtm)_\w+)=[^&#]*)"
                                            uR"(|ref=(?:[^&#\d]*|[^&#]*\.[^&#]*))(?:&|(?=#|$)))+)"_qs);
    static const QRegularExpression empty(u"[?&](?=#|$)"_qs);
    // A run of such parameters is replaced by the sign before it: "?gclid=x&id=5" becomes "?id=5".
    // At the end that sign is left over, as in "?id=5&", and the second pattern takes it away.
    return url.replace(sources, u"\\1"_qs).remove(empty);
}

QString WithoutStartPage(QString address)
{
    static const QRegularExpression startPage(u"(?<!/)/index\\.\\w+$"_qs, QRegularExpression::CaseInsensitiveOption);
    return address.remove(startPage);
}

bool CheckURLsLeftRight(const QString &first, const QString &second)
{
    TUrlParse pattern, url;
    UrlParse(pattern, first, uoResult);
    UrlParse(url, second, uoResult);
    // The first address is the pattern: the second must lie in its folder, on its host or a
    // subdomain. Swapping them changes the answer.
    return UrlEntry(url, pattern, ueSubdomains);
}

QHash<QString, QString> FindMovedPages(const QStringList &pages, const QStringList &others)
{
    const auto placeOf = [](const QString &url) {
        const QString page = platform::withPlainEscapes(platform::canonicalUrl(url)); // WordPress writes "%c3%a9" where others have "%C3%A9"
        const auto parts = platform::splitUrl(page);
        if (!parts)
            return url;
        const QString host = platform::withoutWww(parts->host).toString().toLower(), port = QString::number(parts->port == 443 ? 80 : parts->port);
        return QString(host % u':' % port % (parts->path.isEmpty() ? QStringView(u"/") : parts->path) % parts->extra);
    };
    QHash<QString, QString> places, moved;
    // If several of the others share a place, the last one stands. With one of the lists empty
    // nothing is parsed in vain.
    for (const QString &other : pages.isEmpty() ? QStringList() : others)
        places.insert(placeOf(other), other);
    for (const QString &page : places.isEmpty() ? QStringList() : pages) {
        // Taken out of the hash, so that each of the others is given to one page at most, the
        // first in the list.
        if (const QString other = places.take(placeOf(page)); !other.isEmpty())
            moved.insert(page, other);
    }
    return moved;
}

} // namespace zqScanUtils

#include "scanner/CrawlSettings.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/network/Connection.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqUTF/Converting.h"
#include <QStringBuilder>
#include <algorithm>

namespace scanner {

using namespace Crawlcommon;

namespace {

// A site that is entered at a page lies in the folder of that page.
QString folderOf(QStringView path)
{
    const qsizetype slash = path.lastIndexOf(u'/');
    return (path.sliced(slash + 1).contains(u'.') ? path.first(slash + 1) : path).toString();
}

bool isSessionName(QStringView name)
{
    static const QStringView names[] = {u"phpsessid", u"jsessionid", u"oscsid", u"zenid", u"xtcsid"}; // that mean nothing else
    return std::any_of(std::begin(names), std::end(names), [&](QStringView known) { return name.compare(known, Qt::CaseInsensitive) == 0; });
}

// A number that a server made up for one visitor. Without this every visit of a page shows the site under new addresses.
bool isSession(QStringView parameter)
{
    const qsizetype equals = parameter.indexOf(u'=');
    const QStringView name = parameter.first(std::max<qsizetype>(equals, 0));
    // WordPress: the same page, with its form below the comment that gets an answer, or once more for each product that it sells.
    if (!isSessionName(name))
        return name == u"replytocom" || name == u"add-to-cart";
    const QStringView value = parameter.sliced(equals + 1);
    return value.size() >= 16 && std::any_of(value.begin(), value.end(), [](QChar c) { return c.isDigit(); });
}

QString withoutSession(const QString &url)
{
    const qsizetype mark = url.indexOf(u'#');
    const QStringView page = QStringView(url).first(mark < 0 ? url.size() : mark);
    QString result;
    qsizetype copied = 0;
    for (qsizetype start = 0; start < page.size(); ++start) {
        const char16_t before = page[start].unicode();
        if (before != u'?' && before != u'&' && before != u';')
            continue;
        qsizetype end = start + 1;
        while (end < page.size() && !QStringView(before == u';' ? u"/;?&" : u"&;").contains(page[end]))
            ++end;
        if (!isSession(page.sliced(start + 1, end - start - 1)))
            continue;
        // "?sid=1&x=2" keeps its question mark, all others go with the parameter.
        const bool keepsMark = before == u'?' && end < page.size();
        result += page.sliced(copied, start + keepsMark - copied);
        copied = end + keepsMark;
        start = end - 1;
    }
    return copied ? result + QStringView(url).sliced(copied).toString() : url;
}

// "#place:~:text=words" also has the browser mark these words, which no page names as a place.
QStringView withoutMarkedWords(QStringView link)
{
    const qsizetype mark = link.indexOf(u'#'), words = mark < 0 ? -1 : link.indexOf(u":~:", mark);
    return words < 0 ? link : link.first(words == mark + 1 ? mark : words);
}

// Relative links on a server that has a page for every address: /a/b/a/b/a/b/…
bool goesInCircles(QStringView path)
{
    constexpr int most = 8;
    if (path.count(u'/') <= most)
        return false;
    QHash<QStringView, int> seen;
    for (const QStringView folder : path.tokenize(u'/', Qt::SkipEmptyParts)) {
        if (++seen[folder] > most)
            return true;
    }
    return false;
}

bool needsEncoding(QStringView url)
{
    return std::any_of(url.begin(), url.end(), [](QChar c) {
        return c <= u' ' || (c >= u'{' && c != u'~') || c == u'"' || c == u'<' || c == u'>' || c == u'\\' || c == u'^' || c == u'`';
    });
}

// Browsers send a path in UTF-8, but a query in the character set of its page; what that lacks goes as "&#1078;".
QString withEncodedQuery(const QString &url, quint16 codePage)
{
    const qsizetype end = CutAnchor(url).size(), start = QStringView(url).first(end).indexOf(u'?');
    codePage = codePage == 28591 || codePage == 20127 ? 1252 : codePage;
    const bool isUnicode = codePage == 65001 || codePage == 1200 || codePage == 1201;
    if (start < 0 || isUnicode || !url.startsWith(u"http") || !zqUTF::ValidateCodePage(codePage))
        return url;
    QByteArray query;
    for (const char32_t code : QStringView(url).sliced(start, end - start).toUcs4()) {
        if (code < 128) {
            query += char(code);
            continue;
        }
        const QString letter = QString::fromUcs4(&code, 1);
        const QByteArray bytes = zqUTF::UnicodeToString(letter, codePage);
        query += (zqUTF::StringToUnicode(bytes, codePage) == letter ? bytes : "&#" + QByteArray::number(uint(code)) + ';').toPercentEncoding();
    }
    return url.first(start) % QLatin1StringView(query) % url.sliced(end);
}

// "*.a.test", or "https://shop.a.test:8443/de/" copied from the address bar, stands for all that lies there. Ports don't tell sites apart.
QStringList asSiteMasks(QStringList masks)
{
    static const QRegularExpression scheme(QStringLiteral("^https?://"), QRegularExpression::CaseInsensitiveOption),
        port(QStringLiteral("^([^/]*):\\d+(?=/|$)")), all(QStringLiteral("^(.*[^/*])/?$"));
    const QString first = QStringLiteral("\\1");
    return masks.replaceInStrings(scheme, QString()).replaceInStrings(port, first).replaceInStrings(all, first + "/*");
}

// What links of a back office do, in the words of many languages.
const QRegularExpression acts(QStringLiteral("delete|remove|trash|destroy|uninstall|activate|cancel|(?<!pas|tau)send|setflag|loesch|stornier|supprim|"
                                             "annul|elimin|borrar|excluir|apagar|verwijder|usun|hapus"), QRegularExpression::CaseInsensitiveOption);

class Reader
{
public:
    explicit Reader(const Crawlcfg::ILinkedParams &options) : m_options(options) {}

    template<class T>
    T read(const char *name, const T &missing) const
    {
        const QVariant value = m_options.GetValue(QLatin1StringView(name));
        return value.isValid() && value.canConvert<T>() ? value.value<T>() : missing;
    }
    QStringList list(const char *name) const { return SplitCommaText(read(name, QString())); }

private:
    const Crawlcfg::ILinkedParams &m_options;
};

std::vector<QRegularExpression> scriptPatterns(const QStringList &masks, bool literal)
{
    std::vector<QRegularExpression> patterns;
    for (const QString &mask : masks) {
        const QString text = literal ? QStringLiteral("[^'\"]*%1[^'\"]*").arg(QRegularExpression::escape(mask)) : mask;
        patterns.emplace_back(text);
        if (!patterns.back().isValid())
            throw Exception(tr("The pattern for addresses in scripts is invalid: %1").arg(mask));
    }
    return patterns;
}

} // namespace

CrawlSettings::CrawlSettings(const Crawlcfg::ILinkedParams &options)
{
    const Reader reader(options);
    const bool caseSensitive = reader.read("CaseSens", true);
    caseSensitivity = caseSensitive ? Qt::CaseSensitive : Qt::CaseInsensitive;
    exclude = ReadUrlMasks(reader.list("Exclude"), caseSensitive);
    include = ReadUrlMasks(reader.list("Include"), caseSensitive);
    includedActs = ReadUrlMasks(reader.list("Include").filter(acts), caseSensitive);
    equalList = std::make_shared<Crawlobjects::TEquivalentList>(reader.list("EqualList"), caseSensitivity);
    parse.onlyPageLinks = reader.read("AllowOnlyLinksToHTML", false);
    parse.scanScripts = reader.read("AllowScanScript", false);
    parse.scriptPatterns = scriptPatterns(reader.list("ScriptSearchMask"), reader.read("ScriptAdvanced", false));
    parse.webPagesExt = reader.list("WebPagesExt");
    ignoreWww = reader.read("IgnoreWWW", false);
    scanAnchors = reader.read("ScanAnch", false);
    checkExternal = reader.read("ScanCheckExt", true);
    selectedOnly = reader.read("ScanSelectedOnly", false);
    scanChildren = reader.read("ScanChildren", true);
    localScan = reader.read("IsLocalScan", false);
    isLoggedIn = reader.read("IsLoggedIn", false);
    limit = reader.read("ScanLimit", 0);
    limitDeep = limit == 1 ? reader.read("ScanDeep", -1) : -1;
    limitLinks = limit == 2 ? reader.read("ScanLinks", -1) : -1;
    const qint64 size = reader.read("StopNeedSize", qint64(-1));
    stopNotPages = size >= 0 || reader.read("StopNeed", false);
    stopNotPagesSize = std::max(size, qint64(0)) * 1024;
    keepsCopy = reader.read("LocalCopyNeeded", false);
    if (keepsCopy && reader.read("LocalCopyDeleteBeforeScan", false))
        localCopyDir = reader.read("LocalCopyDir", QString());

    const QString initial = reader.read("InitialURL", QString());
    if (!initial.isEmpty())
        siteUrl = platform::canonicalUrl(initial);
    if (const auto parts = platform::splitUrl(siteUrl)) {
        siteHost = (ignoreWww ? platform::withoutWww(parts->host) : parts->host).toString();
        sitePath = platform::withPlainEscapes(folderOf(parts->path));
    }
    domains = ReadMasks(asSiteMasks(reader.list("Domains").replaceInStrings(QRegularExpression("^/"), siteHost + u'/')), false);
    cookies = reader.read("CookManager", std::shared_ptr<platform::CookieJar>());
}

bool CrawlSettings::isSiteUrl(const platform::UrlParts &parts) const
{
    const QStringView host = ignoreWww ? platform::withoutWww(parts.host) : parts.host;
    const QString path = parts.path % u'/'; // many servers answer "/de/" with "/de"
    // Windows' servers know "/shop/" as "/Shop/", and WordPress links to "/%c3%a9t%c3%a9/", where browsers write "/%C3%A9t%C3%A9/".
    if (host.compare(siteHost, Qt::CaseInsensitive) == 0 && SchemeNumber(parts.scheme) != scMailto
        && (path.startsWith(sitePath, Qt::CaseInsensitive) || platform::withPlainEscapes(path).startsWith(sitePath, Qt::CaseInsensitive)))
        return true;
    if (domains.empty())
        return false;
    const QString url = host % path;
    return MatchesAny(url, domains) || (ignoreWww && MatchesAny("www." + url, domains));
}

bool CrawlSettings::isSiteUrl(QStringView url) const
{
    const auto parts = platform::splitUrl(url);
    return parts && isSiteUrl(*parts);
}

bool CrawlSettings::isWebPageExt(QStringView url) const
{
    return std::any_of(parse.webPagesExt.begin(), parse.webPagesExt.end(),
        [&](const QString &ending) { return !ending.isEmpty() && url.endsWith(ending, caseSensitivity); });
}

bool CrawlSettings::isUrlAllowed(QStringView url) const
{
    return !MatchesAny(url, exclude) || MatchesAny(url, include);
}

bool CrawlSettings::isLocal(const QString &url) const
{
    return localScan && isSiteUrl(url) && !url.contains(u'#') && (GetScheme(url) == scHttp || GetScheme(url) == scHttps);
}

bool CrawlSettings::isOnlyRead(const QString &url) const
{
    constexpr auto anyCase = QRegularExpression::CaseInsensitiveOption;
    static const QRegularExpression deletes(QStringLiteral(
        R"([?&;](_wpnonce=|(delete|remove_item)(_?id)?=|del=\d+(&|$)|(action|act|do|task|cmd|op|mode|method)=([\w-]+[./:])*(delete|remove|trash|destroy)))"
        R"(|/(delete|remove|trash|destroy)(\.\w+\?|/\d)|/\d+/(delete|remove|trash|destroy)/?(\?|$))"), anyCase);
    // Behind a log-in each site has names of its own for this, such as "deleteUser.php?id=7" or "/kunden/7/loeschen": a word and a number. Some
    // pages that are only read have both; they stay unchecked, unless the user means them.
    static const QRegularExpression names(R"([=/](\d|[\da-f-]{20}))", anyCase);
    static const QRegularExpression logsOut(QStringLiteral(
        R"([/?&=._:-](\w*(log|sign)[-_]?(out|off)|abmelden|ausloggen|deconnexion|cerrar[-_]?sesion|uitloggen|wyloguj)(?![a-z]))"
        R"(|/(exit|salir|sair)(\.\w+)?/?(\?|$))"), anyCase);
    // The log-in also holds beside the folder that a site may be, and on hosts such as "accounts.a.test".
    const auto parts = platform::splitUrl(url);
    const bool isOfServer = parts && QString(u'.' % parts->host).endsWith(u'.' % platform::withoutWww(siteHost), Qt::CaseInsensitive);
    const QString path = u'/' + platform::withPlainEscapes(url).section(u'/', 3); // a visitor's link may hide "del%65te"
    const bool isOfStaff = path.contains(logsOut) || (path.contains(acts) && path.contains(names));
    const bool isActing = path.contains(deletes) || (isOfStaff && (isLoggedIn || platform::hasLogin(url)));
    return !(isOfServer || isSiteUrl(url)) || MatchesAny(url, includedActs) || !isActing;
}

std::optional<QString> CrawlSettings::pageUrl(QStringView base, QStringView link, quint16 codePage) const
{
    constexpr qsizetype longest = 8000; // servers take no longer request line
    if (link.size() > longest)
        return {};
    std::optional<QString> url = platform::resolveUrl(base, withoutMarkedWords(link));
    if (!url && platform::isWebUrl(link.trimmed()))
        url = platform::canonicalUrl(link); // "http:// www.a.test/": no server has that name, which loading it tells
    if (!url)
        return {};
    if (needsEncoding(*url))
        url = platform::canonicalUrl(withEncodedQuery(*url, codePage));
    auto parts = platform::splitUrl(*url);
    if (!parts || url->size() > longest)
        return {};
    if (parts->host.isEmpty())
        return url;
    if (goesInCircles(parts->path))
        return {};
    if (!parts->user.isEmpty() && platform::isWebUrl(*url) && isSiteUrl(*parts)) { // lists and reports would tell it, and all links below repeat it
        parts->user = parts->password = {};
        url = platform::joinUrl(*parts);
        parts = platform::splitUrl(*url);
    }
    if (parts->path.contains(u"//")) {
        static const QRegularExpression slashes(QStringLiteral("(?<!:)/{2,}")); // "/resized/https://a.test/b.png" holds another address
        const QString path = parts->path.toString().replace(slashes, QStringLiteral("/"));
        parts->path = path;
        if (isSiteUrl(*parts)) // stores of files and signed addresses elsewhere know only the one name
            url = platform::joinUrl(*parts);
    }
    static const QRegularExpression otherOrder(QStringLiteral("\\?C=[NMSD];O=[AD]$")); // of the files that Apache lists for a folder
    QString bare = withoutSession(*url);
    if (bare.contains(u'?'))
        bare.remove(otherOrder);
    return bare == *url || isSiteUrl(*url) ? bare : url; // of other sites only the link's own address is known
}

} // namespace scanner

/*
 * Decides which files of a site count as orphaned, and whether the scan is good enough to say so.
 * TOrphanedEnv judges one address at a time by well-known names, by links, by names found in forms
 * and scripts, and by the user's exclusions, and it collects the rest in Result.
 * WhyNoOrphanedSearch gives the reason to skip a search, and DoubtOfOrphans a caution about its
 * result. FilesNamedIn gathers addresses that a text mentions without linking to them.
 */
#include "radovoz/scan/Orphans.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "radovoz/Configurator.h"
#include <QRegularExpression>
#include <QUrl>

namespace radovoz {

using namespace Crawlcommon;

// Exclude and Include are those of the scan, ExclMissOrphaned is for this search alone. All three
// follow the same setting for upper and lower case.
TOrphanedEnv::TOrphanedEnv(const IRadovozStorage &storage, const TAuditOptions &options, const QSet<QString> &named)
    : m_index(storage), m_named(named), m_exclusions(ReadUrlMasks(options.ExclMissOrphaned, options.CaseSens)),
      m_unscanned(ReadUrlMasks(options.Exclude, options.CaseSens)), m_scanned(ReadUrlMasks(options.Include, options.CaseSens)),
      m_indexPage(options.locStartFile)
{
}

// One reason is enough: a well-known name, a link, or a mention in a form or script. The pattern
// is tied to the end of the address, so it looks at the file's name and, for .well-known, at
// whatever lies below that folder.
bool TOrphanedEnv::IsInUse(const QString &url) const
{
    // Servers, hosts, browsers, phones and search engines look for these by their names, or, of the sizes 192 and 512, by the site's manifest.
    static const QRegularExpression wellKnown(R"(/(\.ht[^/]+|\.user\.ini|php\.ini|web\.config|wp-config\.php|\.well-known/.*|favicon\.ico)"
                                              R"(|(robots|(app-)?ads|llms|humans|security)\.txt)"
                                              R"(|(apple-touch-icon|android-chrome|mstile)[^/]*\.png|[^/]*(?<!\d)(192|512)(x\d+)?\.png)"
                                              R"(|browserconfig\.xml|(sitemap[^/]*|ror)\.xml(\.gz)?)"
                                              R"(|urllist\d*\.txt(\.gz)?|indexnow\.txt)"
                                              R"(|(google|yandex_|pinterest-)[0-9a-f]+\.html|BingSiteAuth\.xml|(200|40\d|50[\dx])\.(s?html?|php)|CNAME|\.nojekyll|_(redirects|headers))$)",
                                              QRegularExpression::CaseInsensitiveOption);
    return wellKnown.match(url).hasMatch() || IsLinked(url) || m_named.Contains(url);
}

bool TOrphanedEnv::IsLinked(const QString &url) const
{
    // An index page is linked as its folder, and "about.php" often as /about or /about/. Which file the server takes for that can't be seen, and
    // may differ from folder to folder.
    static const QRegularExpression pageName(R"(^(.+)\.([sxp]?html?|php\d?|aspx?|jsp|cfm|cgi|pl)$)", QRegularExpression::CaseInsensitiveOption),
        usualIndex(QStringLiteral("^(index|default)$"), QRegularExpression::CaseInsensitiveOption);
    const QString folder = url.first(url.lastIndexOf(u'/') + 1), name = QUrl::fromPercentEncoding(url.sliced(folder.size()).toUtf8());
    const QString page = pageName.match(name).captured(1), shortUrl = url.first(page.isEmpty() ? 0 : url.lastIndexOf(u'.'));
    // Either the file name set in the options, whatever its ending, or index and default with one
    // of the page endings. Such a file is also in use when its folder is linked.
    const bool isIndex = name.compare(m_indexPage, Qt::CaseInsensitive) == 0 || usualIndex.match(page).hasMatch();
    return m_index.Contains(url) || (isIndex && m_index.Contains(folder))
        || (!page.isEmpty() && (m_index.Contains(shortUrl) || m_index.Contains(shortUrl + u'/')));
}

// True for pages, scripts and style sheets that are only mentioned. They count as in use, but what
// they use themselves is unknown to the scan, which is why the walk adds a note on them.
bool TOrphanedEnv::IsUnread(const QString &url) const
{
    static const QRegularExpression text(QStringLiteral(R"(\.(\w?html?|php\d?|aspx?|jsp|cfm|m?js|css)$)"), QRegularExpression::CaseInsensitiveOption);
    return url.contains(text) && m_named.Contains(url) && !IsLinked(url);
}

// By the user's wish, or because the scan passes over links to it and so can't tell whether there are any.
bool TOrphanedEnv::isLeftOut(const QString &url) const
{
    // Include lifts only the exclusions of the scan. What the user has excluded from this search
    // stays out.
    return MatchesAny(url, m_exclusions) || (MatchesAny(url, m_unscanned) && !MatchesAny(url, m_scanned));
}

// Returns true if the file needs no mention, and otherwise adds it to Result. Masks are tried on
// the encoded and the decoded address, so that one written with a space also matches "%20".
bool TOrphanedEnv::CheckFile(const QString &url, qint64 size)
{
    if (IsInUse(url) || isLeftOut(url) || isLeftOut(QUrl::fromPercentEncoding(url.toUtf8())))
        return true;
    Result.Files += {url, size};
    return false;
}

// An empty text means that the search may run. Each test looks for a state in which files in use
// would be reported as orphaned.
QString WhyNoOrphanedSearch(const IRadovozStorage &storage, bool isWhole)
{
    const auto start = storage.Page(storage.GetChildren(-1).value(0, -1));
    if (!start || !IsChecked(*start) || start->QP & qpBroken)
        return tr("The search for orphaned files was skipped: the initial page could not be loaded.");
    if (Crawlopsintf::IsFilledByScript(*start))
        return tr("The search for orphaned files was skipped: a script fills the site in the visitor's browser, so files in use would be listed.");
    // Pages that the scan could still have read. Addresses that aren't HTTP or HTTPS, such as
    // mail, don't count, or a single one would prevent the search.
    const auto isLeft = [](const TPage &page) {
        return !IsChecked(page) && !IsRefused(page) && page.ErrorSource != Crawlopsintf::esApplication
            && (GetScheme(page.URL) == scHttp || GetScheme(page.URL) == scHttps);
    };
    // A log-in that lets only browsers in, or a page that fails, stays unread in each scan, and has hardly any files of its own.
    const int read = storage.GetCount({.all = qpSitePage, .none = qpBroken | qpRedirect, .checked = true});
    // Whole-number division: with 95 pages read up to 9 may be incomplete, and with fewer than 10
    // not even one.
    if (storage.GetCount({.all = qpSitePage, .checked = true, .condition = Crawlopsintf::IsCompletedByServer}) > read / 10)
        return tr("The search for orphaned files was skipped: the local copy lacks what the server's code adds to its pages, so files in use "
                  "would be listed. Scan the site on its server to find them.");
    const int unread = storage.GetCount({.all = qpInternal, .condition = [](const TPage &page) {
        return IsRefused(page) || (page.QP & qpBroken && (page.ErrorSource == Crawlopsintf::esLoader || page.RespCode >= 500));
    }});
    // Some failures are tolerated: 1 with 5 pages read, 6 with 50. A page that was merely not
    // reached isn't, and a single one is enough to skip.
    if (!isWhole || unread > 1 + read / 10 || storage.GetCount({.all = qpInternal, .condition = isLeft}))
        return tr("The search for orphaned files was skipped: the scan did not reach the whole site, so files in use would be listed. "
                  "Scan the entire site to find them.");
    return {};
}

QString DoubtOfOrphans(const IRadovozStorage &storage, const TAuditOptions &options)
{
    const QStringList usual = DefaultExclusions();
    // True once a mask goes beyond the default exclusions, which alone are no reason for a
    // caution.
    const bool isLimited = !std::ranges::all_of(options.Exclude, [&](const QString &mask) { return usual.contains(mask); });
    const int closed = storage.GetCount({.all = qpInternal, .condition = [](const TPage &page) {
        return IsRefused(page) || (page.QP & qpBroken && (page.RespCode == 401 || platform::MayBeThere(page.RespCode)));
    }});
    // Unread pages take precedence, so at most one caution is given.
    return closed ? tr("Pages or files of the site that could not be read: %1. Files that are used only there are listed, too.").arg(closed)
        : isLimited ? tr("The scan left out what the options exclude. Files that are used only there are listed, too.") : QString();
}

QSet<QString> FilesNamedIn(const QByteArray &body, const QString &url, const QString &start)
{
    static const QString sign = QStringLiteral(R"re([^\s"'`<>(){}[\],;=&?#|*])re");
    // Takes either an address with "//", or a run of characters that ends before a quote, "&", "?"
    // or "#". The possessive "++" and the test for a preceding character allow only whole runs, so
    // "img/tea.jpg" in quotes is found in full and never as "tea.jpg".
    static const QRegularExpression name(QStringLiteral(R"re((?<!%1)(?:(?:https?:)?//%1++|%1++(?=["'`&?#])))re").arg(sign));
    // The ending must start with a letter and have two to five characters, so "1.5" is no file; 7z
    // needs its own mention because it starts with a digit.
    static const QRegularExpression ending(QStringLiteral(R"(\.([a-z]\w{1,4}|7z)$)"), QRegularExpression::CaseInsensitiveOption);
    QSet<QString> files;
    if (body.first(std::min<qsizetype>(body.size(), 1000)).contains('\0')) // a picture
        return files;
    // As in scripts, and where a program shows the picture in another size: "image?url=%2Ftea.jpg".
    const QString text = QString::fromUtf8(body).replace("\\/", "/").replace("%2F", "/", Qt::CaseInsensitive).replace("%3A", ":", Qt::CaseInsensitive);
    for (const QRegularExpressionMatch &found : name.globalMatch(text)) {
        const QString file = found.captured();
        if (file.size() > 300 || !file.contains(ending))
            continue;
        for (const QString &base : {url, start}) // a script's addresses may count from the page
            files += platform::resolveUrl(base, file).value_or(QString());
    }
    return files;
}

} // namespace radovoz

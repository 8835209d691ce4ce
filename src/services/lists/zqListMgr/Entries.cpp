/*
 * Brings typed or imported lines into the single spelling a list keeps, refuses those that don't
 * fit its kind, and shortens entries for display. WholeLines looks at a batch together and has to
 * run before NormalizeEntry, which handles one line and would place a leading slash below the
 * root. Files and web addresses part ways early in NormalizeEntry, and URLIsChild decides what
 * belongs to a site.
 */
#include "zqListMgr/Entries.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"
#include "zqUTF/EncodingUtils.h"
#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>
#include <QStringBuilder>

using namespace Qt::StringLiterals;

namespace zqListMgr {

static bool isWeb(QStringView scheme)
{
    return !scheme.compare(u"http", Qt::CaseInsensitive) || !scheme.compare(u"https", Qt::CaseInsensitive);
}

static QString hostOf(const platform::UrlParts &url)
{
    const QString host = platform::withoutWww(url.host).toString().toLower();
    const int usual = url.scheme.compare(u"https", Qt::CaseInsensitive) ? 80 : 443;
    return url.port == usual ? host : host + u':' + QString::number(url.port);
}

// Leaves out scheme and port, so it also suits typed text that has no scheme yet.
static bool isSameHost(const platform::UrlParts &one, const platform::UrlParts &other)
{
    return platform::withoutWww(platform::readableHost(one.host)) == platform::withoutWww(platform::readableHost(other.host));
}

bool URLIsChild(QStringView site, QStringView url)
{
    const QString plainSite = platform::withPlainEscapes(site.toString()), plainUrl = platform::withPlainEscapes(url.toString());
    const auto parent = platform::splitUrl(plainSite), child = platform::splitUrl(plainUrl);
    // The site's path is cut behind its last slash: "/shop/index.html" becomes "/shop/", which
    // takes in "/shop/tea" but not "/shopping".
    return parent && child && hostOf(*parent) == hostOf(*child)
        && QString(child->path % u'/').startsWith(parent->path.first(parent->path.lastIndexOf(u'/') + 1), Qt::CaseInsensitive); // "/de" is "/de/", too
}

static QString withoutSlashes(QString path)
{
    while (path.startsWith(u'/'))
        path.remove(0, 1);
    return path;
}

static std::optional<QString> normalizedFile(const QString &root, QString path)
{
    path.replace(u'\\', u'/');
    // With the root "C:/site/", "\blog\a.html" becomes "C:/site/blog/a.html".
    if (!root.isEmpty() && !path.startsWith(root))
        path = root + withoutSlashes(path);
    // Cleaning comes before the second test of the root: "C:/site/../b.html" turns into
    // "C:/b.html" and is refused. With an empty root, any absolute path of an existing file
    // passes.
    path = QDir::cleanPath(path);
    if (QDir::isRelativePath(path) || !path.startsWith(root) || !QFileInfo(path).isFile())
        return {};
    return path;
}

std::optional<QString> TEntries::NormalizeEntry(const QString &typed) const
{
    QString entry = typed.trimmed();
    if (entry.isEmpty())
        return {};
    if (kind == Files)
        return normalizedFile(root, entry);
    // Google Analytics lists pages as "blog.a.test/x".
    static const QRegularExpression otherHost(uR"(^[^/]+\.(?!(php|aspx?|html?)/)\p{L}{2,}/)"_s);
    if (const auto typedParts = platform::splitUrl(entry); !typedParts || typedParts->scheme.isEmpty()) {
        if (const auto site = platform::splitUrl(root); site && typedParts && isSameHost(*site, *typedParts))
            entry.prepend(site->scheme % u"://"); // as the site itself may be typed, so it's no folder of that name
        else if (!resolves || entry.startsWith(u"www.", Qt::CaseInsensitive) || entry.contains(otherHost))
            entry.prepend(u"http://"_s);
        else if (!root.isEmpty())
            entry = platform::resolveUrl(root, "./" + withoutSlashes(entry)).value_or(QString()); // a wiki's "/Category:Tea" names no scheme
    }
    auto parts = platform::splitUrl(entry);
    const bool isMarkup = entry.contains(u'<'); // as of a sitemap.xml
    if (!parts || isMarkup || !isWeb(parts->scheme) || parts->host.isEmpty() || parts->host.contains(u' ') || parts->port < 0)
        return {};
    parts->user = parts->password = {}; // clients would read them in reports; sites that want a log-in ask for it
    entry = platform::canonicalUrl(platform::withoutFragment(platform::joinUrl(*parts)).toString()); // a place in a page is no page
    // Measured on the final spelling, since that is what the list keeps; exactly 4000 characters
    // still pass.
    constexpr qsizetype longest = 4000; // one more letter, and a tool could store nothing of the whole list
    if (entry.size() > longest || (kind == SitePages && !URLIsChild(root, entry)))
        return {};
    return entry;
}

QStringList TEntries::WholeLines(QStringList lines) const
{
    const auto ofServer = [this](const QString &line) {
        const bool isPath = line.startsWith(u'/') && !line.startsWith(u"//");
        return isPath ? platform::resolveUrl(root, line).value_or(line) : line;
    };
    const auto isBelow = [&](const QString &line) { return line.startsWith(u'/') && URLIsChild(root, ofServer(line)); };
    if (kind != Files && resolves && std::ranges::any_of(lines, isBelow))
        std::ranges::transform(lines, lines.begin(), ofServer);
    return lines;
}

QString TEntries::Relative(const QString &entry) const
{
    const auto plain = [this](const QString &text) { return kind == Files ? text : platform::withPlainEscapes(text); };
    const QString address = plain(entry), start = plain(root);
    if (!shortened || start.isEmpty() || !address.startsWith(start))
        return entry;
    return kind == Files ? address.mid(start.size()) : address.mid(start.size() - 1); // the home page is "/"
}

QString TEntries::Shown(const QString &entry) const
{
    return kind == Files ? Relative(entry) : zqUTF::ReadableUrl(Relative(entry));
}

} // namespace zqListMgr

#pragma once
// Addresses taken apart to be compared, shown and stored. platform/network/Urls.h reads links as browsers do; here the text counts,
// also of what is only a pattern or has no scheme.
#include <QHash>
#include <QList>
#include <QStringList>

namespace zqScanUtils {

enum TUrlOption { // of UrlParse
    uoHost = 0x1, // lower case, "xn--" labels decoded
    uoPath = 0x2, // these decode percent escapes
    uoQuery = 0x4,
    uoFragment = 0x8,
    uoScheme = 0x10, // lower case
    uoUser = 0x20,
    uoPassword = 0x40,
    uoDropWww = 0x1000,
    uoMasks = 0x2000, // "?" stands for one character, "*" for one or more
    uoCheckPort = 0x4000,

    uoPattern = 0x3343, // own, mirror and competitor addresses that results are held against
    uoResult = 0x1343,  // result addresses
    uoAddress = 0x407F  // addresses to be shown and stored
};

enum TUrlPart { // of the address that is rebuilt
    upScheme = 0x1,
    upUser = 0x2,
    upPassword = 0x4,
    upHost = 0x8,
    upPort = 0x10,
    upPath = 0x20,
    upQuery = 0x40,
    upFragment = 0x80,
    upNoWww = 0x100,
    upNoLastSlash = 0x200,

    upAll = 0xFF,
    upPage = 0x68 // host, path, query
};

enum TUrlFlag { ufBadHost = 1, ufBadPort = 2, ufNoHost = 4 }; // the last: it begins with "/", "?" or "#"

struct TUrlParse
{
    QString Scheme, User, Password, Host, Port, Path, Query, Fragment; // the last two null when there is none
    QStringList Labels;   // of the host, top-level label first
    QStringList Segments; // of the path, without empty ones
    int Flags = ufBadHost;
    bool Masks = false;
};

bool UrlParse(TUrlParse &record, const QString &url, int options); // true: no flag
QString UrlToUnicode(const TUrlParse &record, int parts);
QString UrlToAnsi(const TUrlParse &record, int parts); // as requests need it
QString UrlNormW(const QString &url, int options, int parts);
QString UrlNormA(const QString &url, int options, int parts);

// Whether the address falls under the pattern. Subdomains: those of the pattern's host count as well.
enum TUrlEntryFlag { ueSameHost = 0, ueSubdomains = 1 };
bool UrlEntry(const TUrlParse &url, const TUrlParse &pattern, int flags);

// Makes the address relative when it lies under the base; else its host stays.
void UrlSkipBase(TUrlParse &url, const TUrlParse &base);

QList<std::pair<QString, QString>> UrlStrToParams(const QString &query); // decoded

QString GetSiteDomain(const QString &url); // in lower case, decoded, without "www."; empty when it can't be parsed
QString GetSiteUrlAfterDomain(const QString &url); // as it is written; at least "/"
QString RemoveHttpSlash(const QString &url); // without scheme, "://" and one last "/"
QString WithoutSource(QString url); // without the marks by which blogs, search engines and advertisements tell where a visitor comes from
QString WithoutStartPage(QString address); // "shop.test/teas/index.html" is "shop.test/teas"
bool CheckURLsLeftRight(const QString &first, const QString &second); // does the second lie under the first?

// When a site moves to https, or to its name with or without "www.", its pages stay the same ones. Gives, by the address of a page, the one
// that it has in the other list.
QHash<QString, QString> FindMovedPages(const QStringList &pages, const QStringList &others);

} // namespace zqScanUtils

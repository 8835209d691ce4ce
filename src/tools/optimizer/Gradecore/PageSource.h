#pragma once
// What a run knows of one page. It has no lock: in each phase of a run one job works on a page.
#include "Gradecore/Density.h"
#include <QDateTime>
#include <QMap>
#include <optional>

namespace Gradecore {

// Values of ErrorText that are no number.
inline const QString MAD_LOCAL_PAGE_ERROR = QStringLiteral("MAD_LOCAL_PAGE_ERROR");
inline const QString NoWebPageError = QStringLiteral("type"), TooLargeError = QStringLiteral("size");
inline const QString OtherError = QStringLiteral("other");

struct TLinkedPage
{
    QString URL, Title, Description, Body;
    QString LinkTexts; // of its links to the page that it is read for
};
using TLinkedPages = std::vector<TLinkedPage>;

struct TPageSource
{
    QString URL;        // or the path of a local file
    bool Local = false;
    QString LoadedURL{}; // after redirects
    QString ErrorText{}; // the status, from 1000 up a failure of the connection, or one of the above
    QString ErrorDetail{}; // the same in words
    bool HasError() const { return !ErrorText.isEmpty(); }

    bool SourceFromCache = false; // these and LoadedURL are there already
    QString Source{};
    QString Unread{}; // why visitors see more than it has
    QString Canonical{}; // the page that search engines show in its place
    QString RobotsHeader{}; // the server's X-Robots-Tag, a line for each
    double SourceSizeKB = 0;
    QDateTime ModifiedDate{};

    bool RobotsCSSFromCache = false;
    std::optional<QString> RobotsTxt{}; // empty: the site has none. None: it couldn't be read
    QMap<QString, QString> ExternalCSS{}; // by address, the imported ones too; those that couldn't be read are missing
    bool KeepRobotsCSS = true; // for the next days

    // The pages of its own site that it links to, and pages that name it.
    bool ThemeInCache = false, BLThemeFromCache = false, ExtLinksFromCache = false;
    TLinkedPages ThemePages{}, BackLinkPages{};
    bool KeepTheme = false, KeepBackLinks = false; // for the next days
    QString ExtLinksCount{}; // a number, "TIT_NOTFND" or "TIT_NOTSUP"; empty: not asked

    TPageDensity Density{};

    bool IsAt(const QString &address) const; // before or after its redirects, in any spelling and letter case
};

} // namespace Gradecore

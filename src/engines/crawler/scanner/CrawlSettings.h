#pragma once
// The options of a crawl, read once for all its pages.
#include "Crawlcommon/MasksAdv.h"
#include "Crawlobjects/uEquivalentList.h"
#include "Crawlopsintf/uContentBehaviors.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"

namespace Crawlcfg {
class ILinkedParams;
}

namespace scanner {

struct CrawlSettings
{
    explicit CrawlSettings(const Crawlcfg::ILinkedParams &options); // throws for an invalid mask

    bool isSiteUrl(QStringView url) const;
    bool isSiteUrl(const platform::UrlParts &parts) const;
    bool isWebPageExt(QStringView url) const;
    bool isUrlAllowed(QStringView url) const;
    bool isLocal(const QString &url) const; // loaded from the local copy
    // Not a link of the site that does something: it deletes what it names, or ends the log-in with which the crawl goes on.
    bool isOnlyRead(const QString &url) const;

    // The address under which the crawler knows a page: absolute, encoded, without session. None for what can't be followed.
    // The code page is that of the page that holds the link.
    std::optional<QString> pageUrl(QStringView base, QStringView link, quint16 codePage = 65001) const;

    Qt::CaseSensitivity caseSensitivity;
    QString siteUrl, siteHost, sitePath;
    std::vector<Crawlcommon::TMaskAdv> domains, exclude, include, includedActs; // the last: not "a.test/shop/*", which only says where to scan
    std::shared_ptr<const Crawlobjects::TEquivalentList> equalList;
    Crawlopsintf::TParseSettings parse;
    bool ignoreWww, scanAnchors, checkExternal, selectedOnly, scanChildren, localScan, isLoggedIn;
    int limit, limitDeep, limitLinks;
    bool stopNotPages;
    qint64 stopNotPagesSize; // bytes that may come before
    bool keepsCopy;       // of the pages, in a local folder
    QString localCopyDir; // to be emptied before a crawl
    std::shared_ptr<platform::CookieJar> cookies;
};

} // namespace scanner

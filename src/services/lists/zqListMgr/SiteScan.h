#pragma once
// The pages of a site, found by following its links.
#include "zqListMgr/ListMgr.h"
#include <QStringList>
#include <atomic>

namespace zqListMgr {

struct TScanSettings
{
    QString url{};
    int level = 0;           // of links to follow; 0: the whole site
    bool obeyRobots = false; // leaves out what robots.txt or a page's own tag forbids
    bool ignoreWww = true;
};

struct TScanCounts
{
    int found = 0;
    int disallowed = 0; // by robots.txt or a tag
    int unread = 0;     // pages that may be there: the server was busy, or out of reach
    int filledByScript = 0; // pages whose links can't be seen
    bool isStopped = false; // by the user
    bool isTooLarge = false; // stopped before it takes the last memory
    QString failure{};  // of the first of them, else of the first that isn't there
    QString robotsFailure{}; // why the site's robots.txt is unknown

    QString warning() const; // when the list may lack pages, or name too many
};

// Many sites answer with and without "www." or "https", and have links to both. The first page's server counts, unless most pages are elsewhere.
QStringList WithoutTwins(const QStringList &found);

class TSiteList
{
public:
    // Returns when all is done; windows stay alive meanwhile. Only pages that are there, one at a time, on the crawl's threads.
    TScanCounts RunSiteScan(const TScanSettings &settings, const TListMgrSiteScanAddPage &addPage);
    void Stop() { *m_stopped = true; }

private:
    const std::shared_ptr<std::atomic<bool>> m_stopped = std::make_shared<std::atomic<bool>>(false); // a running scan's too
};

} // namespace zqListMgr

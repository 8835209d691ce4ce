#include "zqListMgr/SiteScan.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlvstore/uVStorage.h"
#include "Graderobots/RobotsRules.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "core/Jobs.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Memory.h"
#include "platform/threads/Messages.h"
#include "scanner/CrawlSettings.h"
#include "scanner/uScanner.h"
#include "zqBase/BaseThread.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqScanUtils/UrlParse.h"

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace zqListMgr {

namespace {

class TListMgrScannerHandler : public scanner::TBaseScannerHandler, public scanner::TBaseAnalyseContextHandler
{
public:
    TListMgrScannerHandler(const TScanSettings &settings, const TListMgrSiteScanAddPage &addPage)
        : m_settings(settings), m_addPage(addPage)
    {
    }

    void OnControlJobBeforeRun(IScanner &scanner, zqBase::TBaseThread &thread) override
    {
        if (!m_settings.obeyRobots)
            return;
        m_spelling = std::make_unique<scanner::CrawlSettings>(*scanner.GetOptions());
        const auto file = Fetchmgr::LoadManager()->Load({.url = platform::serverUrl(m_settings.url) + u"/robots.txt"_s, .thread = &thread, .sentBy = m_settings.url});
        if (file.ok())
            m_robots = Graderobots::TRobotsRules(file.body);
        else if (file.code != 403 && mayBeThere(file)) // some stores answer 403 for a file that they lack
            m_counts.robotsFailure = file.text;
    }

    // Wikis and shops have hundreds of tools and filters behind each page, told apart by several parameters, whose links no robot should
    // follow. A single parameter may be a page's name.
    void OnProcessBody(IScanner &scanner, int id, const Fetchmgr::TLoadResult &result, Crawlopsintf::TPageContent &content) override
    {
        const auto page = scanner.GetStorage()->Page(id);
        if (m_settings.obeyRobots && page && page->URL.contains(u'&')
            && ordersOf(content.Meta, result.head).contains(u"nofollow"))
            content.Links.clear();
        if (!m_settings.obeyRobots || !page)
            return;
        const QString named = content.Canonical.isEmpty() ? zqScanUtils::WithoutSource(page->URL) : content.Canonical; // a banner's "?utm_source=home"
        const QString own = m_spelling->pageUrl(result.location, named).value_or(QString()); // as links to it are read
        if (named == page->URL || !scanner.IsSiteURL(own))
            return;
        const int target = scanner.GetStorage()->InvokeUrlToScan(platform::withoutFragment(own).toString());
        if (target == id)
            return;
        if (isLinked(scanner, id)) {
            QList<int> found;
            scanner.AddLink({.Parent = id, .URL = own, .OrgURL = named, .Source = Canonical}, true, true, &found);
            scanner.AddPagesToScan(found, nullptr);
        }
        const std::lock_guard lock(m_guard);
        m_twins[id] = target;
    }

    void OnFinishAnalysingContent(IScanner &scanner, int id, scanner::TExcode excode, const Fetchmgr::TLoadResult &result) override
    {
        const auto page = scanner.GetStorage()->Page(id);
        const QString next = result.ok() && page ? nextOf(*page) : result.head.location(); // the site may have moved there
        if (!result.ok() || !next.isEmpty()) {
            const bool isUnread = mayBeThere(result);
            const std::lock_guard lock(m_guard);
            if (m_counts.failure.isEmpty() || (isUnread && !m_counts.unread))
                m_counts.failure = result.ok() ? tr("It leads to %1").arg(next) : (result.text + u' ' + next).trimmed();
            m_counts.unread += isUnread;
            m_turnedAway += isForNow(result.code) || result.code == 401;
            return;
        }
        if (!page || page->RespCode >= 400 || excode == scanner::exRepeat || !scanner.IsSiteURL(page->URL) || !isHtml(*page)
            || page->URL.contains(u"aspxerrorpath="_s)) // where ASP.NET tells that a page is gone
            return;
        const auto from = onlyFrom(scanner, id);
        const auto asksFirst = [&](const Crawlopsintf::TPage &each) { return !zqScanUtils::WhatIsAskedFirst({.Url = each.URL, .FinalUrl = page->URL}).isEmpty(); };
        if (!from.empty() && std::ranges::all_of(from, asksFirst)) // for a log-in, or for the password of a shop that isn't open yet
            return;
        const std::lock_guard lock(m_guard);
        const bool isFirst = m_home.isEmpty(); // perhaps after "https" and "/en/"
        if (isFirst) {
            m_home = page->URL;
            m_turnedAway = 0;
        }
        if (!isAllowed(*page, result.head)) {
            ++m_counts.disallowed;
            return;
        }
        m_counts.filledByScript += IsFilledByScript(*page);
        m_allowed += id;
        if (m_settings.obeyRobots && page->URL.contains(m_index))
            m_indexes += id;
        else if (!isFirst && !from.empty() && isForNow(from[0].RespCode))
            m_targets += id;
        else if (!m_twins.contains(id))
            add(*page);
    }

    // A shop can have a page for each combination of its filters.
    void OnControlJobTimeCount(IScanner &scanner, zqBase::TBaseThread &) override
    {
        if (!platform::takesLastMemory())
            return;
        m_counts.isTooLarge = true;
        scanner.Stop();
    }

    // Shops show a product in each of its collections, and a list in each order, as pages that name the one to be listed. Some sites name
    // a wrong one, often the home page for all, and some have even its title on each.
    void OnControlJobEnded(IScanner &scanner, zqBase::TBaseThread &thread) override
    {
        const std::lock_guard lock(m_guard);
        const bool hasClosed = m_turnedAway && !m_home.isEmpty() && !thread.GetStopped() && leadsToNotice(thread);
        for (const int id : m_targets) {
            if (hasClosed && !onlyFrom(scanner, id).empty())
                m_allowed.remove(id);
            else if (!m_twins.contains(id))
                add(*scanner.GetStorage()->Page(id));
        }
        for (const auto &[id, target] : m_twins.asKeyValueRange()) {
            const auto page = scanner.GetStorage()->Page(id), own = scanner.GetStorage()->Page(target);
            const bool isListed = m_allowed.contains(target) && !m_twins.contains(target) && own->Title == page->Title && (isHome(*page) || !isHome(*own));
            if (m_allowed.contains(id) && !isListed && isLinked(scanner, id))
                add(*page);
        }
        for (const int id : m_indexes) { // links lead to "/" and to "/index.html"
            const auto page = scanner.GetStorage()->Page(id);
            const int folder = scanner.GetStorage()->InvokeUrlToScan(QString(page->URL).remove(m_index));
            const bool isListed = m_allowed.contains(folder) && !m_twins.contains(folder) && scanner.GetStorage()->Page(folder)->Title == page->Title;
            if (!m_twins.contains(id) && !isListed)
                add(*page);
        }
    }

    TScanCounts counts() const { return m_counts; } // after the crawl

private:
    static constexpr const char *Canonical = "LINK.CANONICAL"; // source of a link
    static inline const QString SearchEngine = u"googlebot"_s; // many sites shut out all robots but those of search engines

    static bool mayBeThere(const Fetchmgr::TLoadResult &result)
    {
        return result.state == Fetchmgr::rsFailed || (result.state == Fetchmgr::rsAnswered && platform::MayBeThere(result.code));
    }

    // Where a page sends its visitors at once, by a tag; empty: it stays.
    static QString nextOf(const Crawlopsintf::TPage &page)
    {
        const auto refresh = JXHtmlLib::ReadRefresh(Crawlcommon::CommaTextValue(page.Meta, u"refresh"));
        return page.QP & Crawlopsintf::qpRedirects && refresh.seconds.toDouble() <= 1 ? refresh.address : QString();
    }

    void add(const Crawlopsintf::TPage &page)
    {
        ++m_counts.found;
        m_addPage(page.URL);
    }

    // Else it was only named for search engines, as "/shop.test/tea" by a page that forgets the "http://". Where a server has a page for any
    // address, that one names the next, and so on.
    static bool isLinked(IScanner &scanner, int page)
    {
        const auto store = scanner.GetStorage();
        return std::ranges::any_of(store->GetRecord(page)->GetInLinkIDs(),
                                   [&](int id) { return store->Link(id).value_or(Crawlopsintf::TLink()).Source != Canonical; });
    }

    static bool isForNow(int code) { return code == 302 || code == 303 || code == 307; } // a redirect

    // The pages whose redirects lead here; none when a link does as well.
    static std::vector<Crawlopsintf::TPage> onlyFrom(IScanner &scanner, int page)
    {
        const auto store = scanner.GetStorage();
        std::vector<Crawlopsintf::TPage> pages;
        for (const int id : store->GetRecord(page)->GetInLinkIDs()) {
            const auto link = store->Link(id).value_or(Crawlopsintf::TLink());
            if (link.Parent == page)
                continue;
            const auto from = link.Source.isEmpty() ? store->Page(link.Parent) : std::nullopt;
            if (!from)
                return {};
            pages.push_back(*from);
        }
        return pages;
    }

    // A shop that has closed while its pages were read leads from all to a notice, by now also from its home page.
    bool leadsToNotice(zqBase::TBaseThread &thread)
    {
        const auto now = Fetchmgr::LoadManager()->Load({.url = m_home, .thread = &thread, .sentBy = m_home});
        const bool leadsAway = platform::canonicalUrl(now.location) != platform::canonicalUrl(m_home);
        if (leadsAway || now.code == 401) {
            m_counts.unread += m_turnedAway;
            m_counts.failure = leadsAway ? tr("It leads to %1").arg(now.location) : now.text;
        }
        return leadsAway;
    }

    static bool isHtml(const Crawlopsintf::TPage &page)
    {
        return page.ContentTypeS.isEmpty() || page.ContentTypeS.contains(u"html", Qt::CaseInsensitive);
    }

    static bool isHome(const Crawlopsintf::TPage &page)
    {
        static const QRegularExpression home(u"^/?(index\\.\\w+)?$"_s);
        return home.match(platform::splitUrl(page.URL).value_or(platform::UrlParts()).path).hasMatch();
    }

    static QStringList ordersOf(const QStringList &metas, const platform::HttpHead &answer)
    {
        return JXHtmlLib::ReadRobotsHeader(JXHtmlLib::RobotsHeader(answer), SearchEngine) + JXHtmlLib::ReadRobotsTags(metas, SearchEngine);
    }

    bool isAllowed(const Crawlopsintf::TPage &page, const platform::HttpHead &answer) const
    {
        if (!m_settings.obeyRobots)
            return true;
        const QStringList orders = ordersOf(Crawlcommon::SplitCommaText(page.Meta), answer);
        return m_robots.Allows(page.URL, SearchEngine) && !orders.contains(u"noindex") && !orders.contains(u"nofollow") && !orders.contains(u"none");
    }

    const TScanSettings m_settings;
    const TListMgrSiteScanAddPage m_addPage;
    const QRegularExpression m_index{u"(?<=[^/]/)(index|default)\\.\\w+$"_s, QRegularExpression::CaseInsensitiveOption};
    Graderobots::TRobotsRules m_robots; // before the first page
    std::unique_ptr<const scanner::CrawlSettings> m_spelling;
    std::mutex m_guard;                 // one call at a time
    TScanCounts m_counts;
    QString m_home;       // once it was read
    int m_turnedAway = 0; // pages that led elsewhere for now, or wanted a log-in
    QList<int> m_targets; // to which only such led when they were read
    QSet<int> m_allowed;
    QList<int> m_indexes;   // "index.html" of a folder
    QMap<int, int> m_twins; // pages that name another to be listed in their place
};

} // namespace

QString TScanCounts::warning() const
{
    QStringList warnings;
    if (isTooLarge)
        warnings += tr("The list may lack pages: the scan was stopped, since this computer has no memory left for more. Perhaps the site is a shop "
                       "with a page for each combination of its filters: then scan fewer levels of links.");
    else if (found && isStopped)
        warnings += tr("The list may lack pages: the scan was cancelled.");
    else if (found && unread)
        warnings += tr("The list may lack pages: %1 of the site's could not be read. %2").arg(unread).arg(failure);
    else if (filledByScript)
        warnings += tr("The list may lack pages: a script fills %1 of the site's, and where their links lead is unknown.").arg(filledByScript);
    if (found && !robotsFailure.isEmpty())
        warnings += tr("The list may name pages that search engines may not read: the site's robots.txt could not be read. %1").arg(robotsFailure);
    return warnings.join(u'\n');
}

QStringList WithoutTwins(const QStringList &found)
{
    QMap<QString, QStringList> servers;
    for (const QString &url : found)
        servers[platform::serverUrl(url)] += url;
    std::vector<QStringList> groups(servers.begin(), servers.end());
    std::ranges::sort(groups, std::greater(), [&](const QStringList &group) { return group.size() * (group.front() == found.front() ? 2 : 1); });
    QStringList pages;
    for (const QStringList &group : groups) {
        const auto twins = zqScanUtils::FindMovedPages(pages, group);
        const QSet<QString> left(twins.begin(), twins.end());
        std::ranges::copy_if(group, std::back_inserter(pages), [&](const QString &url) { return !left.contains(url); });
    }
    return pages;
}

TScanCounts TSiteList::RunSiteScan(const TScanSettings &settings, const TListMgrSiteScanAddPage &addPage)
{
    const auto stopped = m_stopped; // this may go while it waits
    *stopped = false;
    const auto crawler = scanner::CreateScanner(Crawlcfg::ConfigManager()->GetRoot());
    const QVariantMap options{
        {u"InitialURL"_s, settings.url}, {u"Storage"_s, toVariant(Crawlvstore::CreateVPageStorage(crawler))},
        {u"ScanCheckExt"_s, false}, {u"StopNeed"_s, true}, {u"AllowScanScript"_s, false}, {u"AllowOnlyLinksToHTML"_s, true},
        {u"ScanLimit"_s, settings.level > 0 ? 1 : 0}, {u"ScanDeep"_s, settings.level}, {u"IgnoreWWW"_s, settings.ignoreWww},
        {u"DownLoadCache"_s, u"default"_s}};
    for (auto option = options.begin(); option != options.end(); ++option)
        crawler->GetOptions()->SetValue(option.key(), option.value());
    const auto collector = std::make_shared<TListMgrScannerHandler>(settings, addPage);
    crawler->RegisterHandler(u"ListMgrScannerHandler"_s, collector);
    crawler->RegisterHandler(u"Visitor"_s, std::make_shared<scanner::TVisitorHandler>());
    crawler->SwitchHandler(u"Visitor"_s, settings.obeyRobots);
    for (const QString &handler : {u"ListMgrScannerHandler"_s, u"DontLoadAnchor"_s, u"SiteScannerAnalyse"_s, u"SwitchOnStopNotPageHandler"_s})
        crawler->SwitchHandler(handler, true);

    const core::JobGroup group = qintptr(crawler.get());
    crawler->SetJobID(group);
    crawler->Start();
    const auto queue = core::manager<core::IJobManager>(u"jobqueue"_s);
    bool told = false;
    while (queue->Counts(group).total) {
        platform::waitFor({}, 20ms);
        if (*stopped && !std::exchange(told, true))
            crawler->Stop();
    }
    crawler->ReleaseStorage();
    TScanCounts counts = collector->counts();
    counts.isStopped = told;
    return counts;
}

} // namespace zqListMgr

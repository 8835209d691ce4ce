#include "zqSitemaps/uSitemapScan.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlvstore/uVStorage.h"
#include "Fetchmgr/uFetchmgrIntf.h"
#include "Graderobots/RobotsRules.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "platform/network/Urls.h"
#include "scanner/uScanner.h"
#include "zqBase/BaseThread.h"
#include "zqScanUtils/PageFetcher.h"
#include <QRegularExpression>

using namespace std::chrono_literals;

namespace zqSitemaps {

namespace {

void takeOver(TPage &page, const Crawlopsintf::TPage &found)
{
    if (page.modifiedMode == FromServer)
        page.modified = found.LastModified.toLocalTime(); // many sites tell none
    page.title = found.Title;
    page.description = Crawlcommon::CommaTextValue(found.Meta, u"Description");
}

// The server's own "noindex", as test servers have it for all pages, is read like the page's tag.
struct RobotsHeader : scanner::TBaseAnalyseContextHandler
{
    void OnProcessBody(Crawlopsintf::IScanner &, int, const Fetchmgr::TLoadResult &result, Crawlopsintf::TPageContent &content) override
    {
        content.Meta += "robots=" + JXHtmlLib::ReadRobotsHeader(JXHtmlLib::RobotsHeader(result.head), "googlebot").join(u',');
    }
};

bool isClosed(const Crawlopsintf::TPage &found)
{
    const QStringList orders = JXHtmlLib::ReadRobotsTags(Crawlcommon::SplitCommaText(found.Meta), "googlebot");
    return orders.contains(u"noindex") || orders.contains(u"none");
}

} // namespace

TDoubts ReadPages(std::vector<TPage> &pages, const QString &siteUrl, qintptr jobGroup, zqBase::TBaseThread &thread)
{
    const auto scanner = scanner::CreateScanner(Crawlcfg::ConfigManager()->GetRoot());
    const auto store = Crawlvstore::CreateVPageStorage(scanner);
    scanner->RegisterHandler("RobotsHeader", std::make_shared<RobotsHeader>());
    for (const char *handler : {"RobotsHeader", "SwitchOnStopNotPageHandler"})
        scanner->SwitchHandler(handler, true);
    const std::pair<const char *, QVariant> options[] = {
        {"Storage", toVariant(store)}, {"InitialURL", siteUrl}, {"ScanAnch", false}, {"ScanCheckExt", false},
        {"WebPagesExt", ".js,.css"}, {"StopNeed", true}, {"ScanChildren", false}, {"DownLoadCache", "default"},
    };
    for (const auto &[name, value] : options)
        scanner->GetOptions()->SetValue(name, value);
    scanner->SetJobID(jobGroup);
    for (const TPage &page : pages)
        scanner->AddStartResource(page.url);

    const auto release = qScopeGuard([&] { scanner->ReleaseStorage(); });
    scanner->Start();
    // Not until the crawl tells its end: one that is stopped before its turn in the queue never does.
    const auto queue = core::manager<core::IJobManager>("jobqueue");
    const auto place = queue->LendPlace();
    while (queue->Counts(jobGroup).total) {
        platform::waitFor({}, 20ms, platform::Serve::Calls);
        if (thread.GetStopped())
            scanner->Stop();
    }
    const QList<int> ids = scanner->GetStartPages(); // one for each address, in their order
    const auto robots = Fetchmgr::LoadManager()->Load({.url = platform::serverUrl(siteUrl) + "/robots.txt", .thread = &thread, .sentBy = siteUrl});
    const Graderobots::TRobotsRules rules(robots.ok() ? robots.body : QByteArray());
    // A hotel's network sends everybody to its log-in page, which often can't be read itself, as with a certificate of its own. A site that
    // has moved to another domain has that file there.
    const bool isSentAway = !scanner->IsSiteURL(robots.location) && !QUrl(robots.location).path().endsWith(u"/robots.txt");
    // A shop that isn't open yet, or closed for a while, leads from all its pages to one: "302 Found --> /password?from=/teas".
    const auto answer = [&](int id) { return store->Page(id).value_or(Crawlopsintf::TPage()).CondPhrase.section(u'?', 0, 0); };
    static const QRegularExpression forNow("^30[237] ");
    const QString first = answer(ids.value(0));
    const bool leadsToOne = ids.size() > 1 && first.contains(forNow) && std::ranges::all_of(ids, [&](int id) { return answer(id) == first; });
    // If it was closed while its pages were read, only the later ones do, and its home page by now.
    const auto hasClosed = [&] {
        const auto home = Fetchmgr::LoadManager()->Load({.url = siteUrl, .thread = &thread, .sentBy = siteUrl});
        const auto listed = std::ranges::find(pages, siteUrl, &TPage::url);
        const auto before = listed == pages.end() ? std::nullopt : store->Page(ids.value(listed - pages.begin()));
        const bool wasOpen = before && before->RespCode / 100 == 2;
        return (wasOpen && platform::canonicalUrl(home.location) != siteUrl)
            || !zqScanUtils::WhatIsAskedFirst({.Url = siteUrl, .FinalUrl = home.location}).isEmpty();
    };
    const bool isShut = leadsToOne || (std::ranges::any_of(ids, [&](int id) { return answer(id).startsWith(u'3'); }) && hasClosed());
    TDoubts doubts;
    for (size_t i = 0; i < pages.size(); ++i) {
        const auto found = store->Page(ids.value(qsizetype(i)));
        if (!found || found->CheckState != Crawlopsintf::csChecked)
            continue;
        if (found->RespCode / 100 != 2) {
            const bool isGone = (found->RespCode / 100 == 3 && !isSentAway && !isShut) || found->RespCode == 404 || found->RespCode == 410;
            (isGone ? doubts.gone : doubts.missing) += pages[i].url + " (" + found->CondPhrase + ')';
            continue;
        }
        takeOver(pages[i], *found);
        if (isClosed(*found) || !rules.Allows(found->URL, u"googlebot"))
            doubts.closed += pages[i].url;
    }
    return doubts;
}

} // namespace zqSitemaps

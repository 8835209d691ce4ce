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
#include "zqUTF/EncodingHTML.h"
#include <QCryptographicHash>
#include <QStringBuilder>

using namespace std::chrono_literals;

namespace zqSitemaps {

namespace {

constexpr QStringView Notice = u"sorvane-notice"; // the text's checksum, and why it tells nothing of the page
constexpr int ChecksumLength = 32;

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
    void OnProcessBody(Crawlopsintf::IScanner &scanner, int, const Fetchmgr::TLoadResult &result, Crawlopsintf::TPageContent &content) override
    {
        content.Meta += "robots=" + JXHtmlLib::ReadRobotsHeader(JXHtmlLib::RobotsHeader(result.head), "googlebot").join(u',');
        // While its database is down, or before it opens, a site may answer each address with one text and status 200.
        const QString html = zqUTF::PageToUnicode(result.body, result.head.charset());
        const auto isOther = [&](const QString &url) { return scanner.IsSiteURL(url) && url != scanner.GetSiteURL(); };
        const QString reason = content.IsFilledByScript ? QString()
                                                        : zqScanUtils::WhyNotice({.Url = result.location, .FinalUrl = result.location, .Html = html}, isOther);
        if (!reason.isEmpty())
            content.Meta += Notice % u'=' % QString::fromLatin1(QCryptographicHash::hash(result.body, QCryptographicHash::Md5).toHex()) % reason;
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
    scanner->RegisterHandler("Visitor", std::make_shared<scanner::TVisitorHandler>());
    for (const char *handler : {"RobotsHeader", "Visitor", "SwitchOnStopNotPageHandler"})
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
    const auto noticeOf = [](const Crawlopsintf::TPage &found) { return Crawlcommon::CommaTextValue(found.Meta, Notice); };
    // The titles that each notice would replace. "/" and "/index.html" have the same, as have all pages that scripts fill.
    QHash<QString, QSet<QString>> replaced;
    for (size_t i = 0; i < pages.size(); ++i) {
        const auto found = store->Page(ids.value(qsizetype(i)));
        if (found && !pages[i].title.isEmpty() && pages[i].title != found->Title)
            replaced[noticeOf(*found)] += pages[i].title;
    }
    TDoubts doubts;
    for (size_t i = 0; i < pages.size(); ++i) {
        const auto found = store->Page(ids.value(qsizetype(i)));
        if (!found || found->CheckState != Crawlopsintf::csChecked)
            continue;
        if (found->RespCode / 100 != 2) {
            // Not one that leads elsewhere for now, as all do while a shop is closed, or a hotel's network wants a log-in.
            const bool isGone = QList{301, 308, 404, 410}.contains(found->RespCode);
            (isGone ? doubts.gone : doubts.missing) += pages[i].url + " (" + found->CondPhrase + ')';
            continue;
        }
        if (const QString notice = noticeOf(*found); !notice.isEmpty() && replaced.value(notice).size() > 1) {
            doubts.missing += pages[i].url + " (" + notice.mid(ChecksumLength) + ')';
            continue;
        }
        takeOver(pages[i], *found);
        if (isClosed(*found) || !rules.Allows(found->URL, u"googlebot"))
            doubts.closed += pages[i].url;
    }
    return doubts;
}

} // namespace zqSitemaps

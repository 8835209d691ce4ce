#include "zqListMgr/SiteScan.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlvstore/uVStorage.h"
#include "core/Jobs.h"
#include "platform/network/Urls.h"
#include "platform/threads/Messages.h"
#include "scanner/uScanner.h"
#include <QRegularExpression>
#include <QStringBuilder>
#include <algorithm>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace zqListMgr {

QStringList DisallowedPaths(const QString &robotsTxt)
{
    static const QRegularExpression rule(u"^\\s*Disallow\\s*:[ \\t]*/+([^#\\r\\n]+)"_s,
                                         QRegularExpression::CaseInsensitiveOption | QRegularExpression::MultilineOption);
    QStringList paths;
    for (const QRegularExpressionMatch &match : rule.globalMatch(robotsTxt)) {
        if (const QString path = match.captured(1).trimmed(); !path.isEmpty())
            paths << path;
    }
    return paths;
}

bool RobotsAllows(const QStringList &disallowed, QStringView url)
{
    const auto parts = platform::splitUrl(url);
    if (!parts)
        return true;
    QString path = parts->path % parts->extra;
    path.remove(0, std::find_if(path.begin(), path.end(), [](QChar c) { return c != u'/'; }) - path.begin());
    return std::none_of(disallowed.begin(), disallowed.end(), [&](const QString &start) { return path.startsWith(start); });
}

namespace {

class TListMgrScannerHandler : public scanner::TBaseScannerHandler, public scanner::TBaseAnalyseContextHandler
{
public:
    TListMgrScannerHandler(const TScanSettings &settings, const TListMgrSiteScanAddPage &addPage)
        : m_settings(settings), m_addPage(addPage)
    {
    }

    void OnControlJobBeforeRun(IScanner &, zqBase::TBaseThread &thread) override
    {
        if (!m_settings.obeyRobots)
            return;
        const auto file = Fetchmgr::LoadManager()->Load({.url = platform::serverUrl(m_settings.url) + u"/robots.txt"_s, .thread = &thread});
        if (file.ok())
            m_disallowed = DisallowedPaths(QString::fromUtf8(file.body));
    }

    void OnFinishAnalysingContent(IScanner &scanner, int id, scanner::TExcode, const Fetchmgr::TLoadResult &result) override
    {
        const auto page = scanner.GetStorage()->Page(id);
        if (!page || !result.ok() || !scanner.IsSiteURL(page->URL) || !isHtml(*page) || !isAllowed(*page))
            return;
        const std::lock_guard lock(m_guard);
        m_addPage(page->URL);
    }

private:
    static bool isHtml(const Crawlopsintf::TPage &page)
    {
        return page.ContentTypeS.isEmpty() || page.ContentTypeS.contains(u"text/html", Qt::CaseInsensitive);
    }

    bool isAllowed(const Crawlopsintf::TPage &page) const
    {
        if (!m_settings.obeyRobots)
            return true;
        static const QRegularExpression forbids(u"\\b(noindex|nofollow|none)\\b"_s, QRegularExpression::CaseInsensitiveOption);
        return RobotsAllows(m_disallowed, page.URL) && !Crawlcommon::CommaTextValue(page.Meta, u"robots").contains(forbids)
            && !Crawlcommon::CommaTextValue(page.Meta, u"googlebot").contains(forbids);
    }

    const TScanSettings m_settings;
    const TListMgrSiteScanAddPage m_addPage;
    QStringList m_disallowed; // before the first page
    std::mutex m_guard;       // one call at a time
};

} // namespace

void TSiteList::RunSiteScan(const TScanSettings &settings, const TListMgrSiteScanAddPage &addPage)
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
    crawler->RegisterHandler(u"ListMgrScannerHandler"_s, std::make_shared<TListMgrScannerHandler>(settings, addPage));
    for (const QString &handler : {u"ListMgrScannerHandler"_s, u"DontLoadAnchor"_s, u"SiteScannerAnalyse"_s, u"SwitchOnStopNotPageHandler"_s})
        crawler->SwitchHandler(handler, true);

    const core::JobGroup group = qintptr(crawler.get());
    crawler->SetJobID(group);
    crawler->Start();
    const auto queue = core::manager<core::IJobManager>(u"jobqueue"_s);
    for (bool told = false; queue->Counts(group).total;) {
        platform::waitFor({}, 20ms);
        if (*stopped && !std::exchange(told, true))
            crawler->Stop();
    }
    crawler->ReleaseStorage();
}

} // namespace zqListMgr

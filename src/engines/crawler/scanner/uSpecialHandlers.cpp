// The handlers that tools find on every engine.
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawlcommon/ScannerConsts.h"
#include "scanner/SiteScanner.h"
#include "zqBase/BaseThread.h"

namespace scanner {

using namespace Crawlcommon;
using namespace Crawlopsintf;

namespace {

// The pages that are not checked, those of a program that was killed among them, are read anew with their links.
struct TStdContinueHandler : TBaseScannerHandler
{
    // Called from begin(), so the start pages are set before Continue() queues the control job.
    // The states are reset first: pages still marked as queued by a crawl that broke off then
    // count as unchecked in the two calls after it.
    void OnContinue(IScanner &scanner) override
    {
        const auto storage = scanner.GetStorage();
        storage->ResetCheckStates();
        storage->DeleteLinksOfUncheckedPages();
        scanner.SetStartPages(storage->GetUncheckedPageIDs());
    }
};

struct TClearCheckState : TBaseScannerHandler
{
    // The same reset with which StandardContinue begins, but done at the end of the control job.
    void OnControlJobAfterRun(IScanner &scanner, TBaseThread &) override { scanner.GetStorage()->ResetCheckStates(); }
};

struct TDeleteChildrenUnchecked : TBaseScannerHandler
{
    void OnControlJobAfterRun(IScanner &scanner, TBaseThread &) override
    {
        // Bits 0 to 26 without qpPageOfSite. Clearing them takes back what was found out about a
        // page, while its site flag and the bits from 27 up stay.
        constexpr quint64 verdicts = ((quint64(1) << 27) - 1) & ~qpPageOfSite;
        const auto storage = scanner.GetStorage();
        for (const int id : storage->GetUncheckedPageIDs())
            storage->ChangePage(id, [](TPage &page) { page.QP &= ~verdicts; });
        storage->DeleteLinksOfUncheckedPages();
    }
};

struct TDontLoadAnchorHandler : TBaseScannerHandler
{
    void OnBeforeLoadExecute(IScanner &scanner, TLoadRequest &request, bool &load) override
    {
        // load() then returns an empty result without asking the server. With "ScanAnch" off,
        // addresses with a fragment are loaded like others.
        if (IsAnchored(request.url) && scanner.GetOptions()->GetValue(QStringLiteral("ScanAnch")).toBool())
            load = false;
    }
};

struct TSiteScannerAnalyseHandler : TBaseScannerHandler
{
    void OnDispatchProcess(IScanner &scanner, const QString &url, int &scheme) override
    {
        // checkPage() has already turned https into scHttp, so one comparison covers both. The new
        // scheme sends the page to checkAnchor() instead of PageAnalysis.
        if (scheme == scHttp && IsAnchored(url) && scanner.GetOptions()->GetValue(QStringLiteral("ScanAnch")).toBool())
            scheme = scAnchor;
    }
};

class TStopLoadNotPageHandler : public Fetchmgr::TBaseLoadContextHandler
{
public:
    explicit TStopLoadNotPageHandler(const std::shared_ptr<const CrawlSettings> &settings) : m_settings(settings) {}
    // No data has come yet, hence 0: loading ends here only if the limit itself is 0 or less.
    bool OnHeaderEnd(const TLoadRequest &request, const TLoadResult &soFar) override { return goesOn(request, soFar, 0); }
    bool OnDocData(const TLoadRequest &request, const TLoadResult &soFar, qint64 received) override { return goesOn(request, soFar, received); }

private:
    bool goesOn(const TLoadRequest &request, const TLoadResult &soFar, qint64 received) const
    {
        const int status = soFar.head.status();
        const bool hasSize = !soFar.head.value("Content-Length").isEmpty(); // else only its end tells it
        // With a limit of 100000, an image of known size is broken off once that many bytes are
        // in. load() in the scanner then treats it as answered.
        if (received < m_settings->stopNotPagesSize || !hasSize || status < 200 || status > 299)
            return true;
        const QByteArray type = soFar.head.value("Content-Type").toLower();
        // Types that can contain links are read to the end. For any other type the extension
        // decides, taken from the address after redirects if there is one.
        return type.contains("html") || type.startsWith("text/css") || type.contains("javascript") || type.contains("vbscript")
            || m_settings->isWebPageExt(soFar.location.isEmpty() ? request.url : soFar.location);
    }

    // A snapshot, so the limits stay the same for the whole load even if options change.
    const std::shared_ptr<const CrawlSettings> m_settings;
};

struct TSwitchOnStopNotPageHandler : TBaseScannerHandler
{
    void OnBeforeLoadExecute(IScanner &scanner, TLoadRequest &request, bool &) override
    {
        // settings() isn't part of IScanner, so the cast is needed; for another kind of scanner it
        // would throw std::bad_cast.
        const auto settings = dynamic_cast<TSiteScanner &>(scanner).settings();
        if (settings->stopNotPages)
            request.handlers.push_back(std::make_shared<TStopLoadNotPageHandler>(settings));
    }
};

class TAutoDomainsLoaderHandler : public Fetchmgr::TBaseLoadContextHandler
{
public:
    explicit TAutoDomainsLoaderHandler(const Ref<IScanner> &scanner) : m_scanner(scanner) {}
    // Returns true in each case and leaves the target as it is, so the redirect itself goes on
    // unchanged.
    bool OnLocationChange(const TLoadRequest &, const QString &from, QString &to) override
    {
        const auto scanner = m_scanner.lock();
        const auto parts = platform::splitUrl(to);
        if (!scanner || !parts || !(scanner->IsSiteURL(from) || scanner->IsSiteURL(to)))
            return true;
        const QString folder = parts->path.first(parts->path.lastIndexOf(u'/') + 1).toString();
        const QString mask = parts->host.toString() + (folder.isEmpty() ? QStringLiteral("/") : folder) + u'*';
        // Reading, adding and writing back must be one step, else two loads could each overwrite
        // the other's mask.
        const std::lock_guard lock(m_guard);
        const auto options = scanner->GetOptions();
        QStringList domains = SplitCommaText(options->GetValue(QStringLiteral("Domains")).toString());
        // A known mask isn't written again, which also spares the settings a needless rebuild.
        if (!domains.contains(mask))
            options->SetValue(QStringLiteral("Domains"), CommaText(domains << mask));
        return true;
    }

private:
    const std::weak_ptr<IScanner> m_scanner; // which keeps its handlers
    std::mutex m_guard;
};

} // namespace

// Called from the constructor of TSiteScanner, so nothing here may use shared_from_this(). All
// handlers are registered, but only StandardContinue is switched on; the others wait until a tool
// asks for them by name.
void registerStandardHandlers(TSiteScanner &scanner)
{
    scanner.RegisterHandler(QStringLiteral("StandardContinue"), std::make_shared<TStdContinueHandler>());
    scanner.RegisterHandler(QStringLiteral("ClearCheckState"), std::make_shared<TClearCheckState>());
    scanner.RegisterHandler(QStringLiteral("DeleteChildrenUnchecked"), std::make_shared<TDeleteChildrenUnchecked>());
    scanner.RegisterHandler(QStringLiteral("DontLoadAnchor"), std::make_shared<TDontLoadAnchorHandler>());
    scanner.RegisterHandler(QStringLiteral("SiteScannerAnalyse"), std::make_shared<TSiteScannerAnalyseHandler>());
    scanner.RegisterHandler(QStringLiteral("SwitchOnStopNotPageHandler"), std::make_shared<TSwitchOnStopNotPageHandler>());
    scanner.SwitchHandler(QStringLiteral("StandardContinue"), true);
}

Ref<Fetchmgr::TBaseLoadContextHandler> CreateAutoDomainsHandler(const Ref<IScanner> &scanner)
{
    return std::make_shared<TAutoDomainsLoaderHandler>(scanner);
}

} // namespace scanner

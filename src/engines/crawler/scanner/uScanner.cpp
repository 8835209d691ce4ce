/*
 * Runs a crawl: start addresses become pages in a store, jobs read them, and the links found there
 * bring in further pages. Start() and Continue() both go through begin(), which takes up options,
 * store, queue and loader, and then add a control job. That job queues scan jobs for the start
 * pages and waits until no other job of its group is left. The scan jobs share the store, the
 * cookies and the pace at which the site is asked; other hosts get a limited number of visits at
 * once. Handlers are told of the stages and may change requests or take over the analysis.
 */
#include "scanner/uScanner.h"
#include "Crawlcfg/uConfObjs.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/network/Escapes.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "scanner/PageAnalysis.h"
#include "scanner/SiteScanner.h"
#include "zqBase/BaseThread.h"
#include <QDir>
#include <QUrl>
#include <QVarLengthArray>

namespace scanner {

using namespace Crawlcommon;
using namespace Crawlopsintf;
using Crawlobjects::ILinkedParams;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// Options that count their changes. The counter is shared with the scanner, whose settings()
// compares it with the count of its last snapshot and so needn't build CrawlSettings anew on every
// call.
class TControlledOptions : public Crawlcfg::TBaseLinkedParams
{
public:
    TControlledOptions(const Ref<ILinkedParams> &parent, std::shared_ptr<std::atomic<int>> revision)
        : TBaseLinkedParams(parent), m_revision(std::move(revision))
    {
    }

protected:
    void SafeSetValue(const QString &name, const QVariant &value) override
    {
        // The value is stored before the count goes up. The other way round, settings() could see
        // the new count with the old value still in place and keep that snapshot as current.
        TBaseLinkedParams::SafeSetValue(name, value);
        ++*m_revision;
    }

private:
    const std::shared_ptr<std::atomic<int>> m_revision;
};

// Counts itself in m_pages from construction to destruction, so waitForPages() knows of pages that
// still wait in the queue as well as of those being read.
class TScanJob : public Object<core::IJob>
{
public:
    TScanJob(const Ref<TSiteScanner> &scanner, int page) : m_scanner(scanner), m_page(page) { m_scanner->countPage(1); }
    ~TScanJob() override { m_scanner->countPage(-1); } // also when it was cancelled and never ran
    void DoRun(TBaseThread &thread, const QVariant &) override { m_scanner->checkPage(m_page, thread); }

private:
    const Ref<TSiteScanner> m_scanner;
    const int m_page;
};

// Belongs to the same group as the scan jobs, which is why waitForPages() leaves one job out of
// its count. Its reference keeps the scanner alive while the job exists.
class TScannerControlJob : public Object<core::IJob>
{
public:
    explicit TScannerControlJob(const Ref<TSiteScanner> &scanner) : m_scanner(scanner) {}
    void DoBeforeRun(TBaseThread &thread, const QVariant &) override { m_scanner->queueStartPages(thread); }
    void DoRun(TBaseThread &thread, const QVariant &) override { m_scanner->waitForPages(thread); }
    void DoAfterRun(TBaseThread &thread, const QVariant &) override
    {
        m_scanner->Fire(&TBaseScannerHandler::OnControlJobAfterRun, *m_scanner, thread);
    }

private:
    const Ref<TSiteScanner> m_scanner;
};

} // namespace

// Delegates so that one and the same counter can be handed to the options in the base class and to
// m_revision.
TSiteScanner::TSiteScanner(const Ref<ILinkedParams> &parentOptions)
    : TSiteScanner(parentOptions, std::make_shared<std::atomic<int>>(0))
{
}

// Base classes are initialised before members, so the options get their copy of the pointer before
// the move empties it.
TSiteScanner::TSiteScanner(const Ref<ILinkedParams> &parentOptions, std::shared_ptr<std::atomic<int>> revision)
    : Extend(std::make_shared<TControlledOptions>(parentOptions, revision)), m_revision(std::move(revision))
{
    GetOptions()->SetValue(QStringLiteral("CaseSens"), true);
    registerStandardHandlers(*this);
}

std::shared_ptr<const CrawlSettings> TSiteScanner::settings() const
{
    // Read before the options are. If one changes while the snapshot is built, the snapshot is
    // filed under the older count, and the next call builds another.
    const int revision = *m_revision;
    {
        const std::lock_guard lock(m_guard);
        if (m_settings && m_settingsRevision == revision)
            return m_settings;
    }
    // Built without holding m_guard. Two threads may do this at the same time; each gets a usable
    // snapshot, and the last one stored stays.
    const auto fresh = std::make_shared<const CrawlSettings>(*const_cast<TSiteScanner *>(this)->GetOptions());
    const std::lock_guard lock(m_guard);
    m_settings = fresh;
    m_settingsRevision = revision;
    return fresh;
}

Ref<IPageStorage> TSiteScanner::GetStorage() const
{
    // The store taken up by begin() comes first, so a crawl keeps its store even if the option
    // changes meanwhile. Without it the option decides, and the result may be null.
    return m_storage ? m_storage : fromVariant<IPageStorage>(const_cast<TSiteScanner *>(this)->GetOptions()->GetValue(QStringLiteral("Storage")));
}

void TSiteScanner::ReleaseStorage()
{
    // Both references have to go, else GetStorage() would find the store again through the option.
    m_storage = {};
    GetOptions()->SetValue(QStringLiteral("Storage"), {});
}

const QStringList &TSiteScanner::GetResourceTags() const
{
    static const QStringList tags{"BGSOUND.SRC", "BODY.BACKGROUND", "EMBED.CODE", "EMBED.PLUGINSPACE", "EMBED.PLUGINURL",
        "EMBED.SRC", "FRAME.SRC", "IFRAME.SRC", "ILAYER.BACKGROUND", "ILAYER.SRC", "IMG.DYNSRC", "IMG.LOWSRC", "IMG.SRC",
        "INPUT.DYNSRC", "INPUT.LOWSRC", "INPUT.SRC", "LAYER.BACKGROUND", "LAYER.SRC", "LINK.PRELOAD", "LINK.STYLESHEET", "OBJECT.CLASSID",
        "OBJECT.DATA", "SCRIPT.SRC", "STYLE.IMPORT", "STYLE.URL", "TABLE.BACKGROUND", "TD.BACKGROUND", "TH.BACKGROUND",
        "TR.BACKGROUND", "VIDEO.POSTER", "IMAGE.HREF", "USE.HREF"};
    return tags;
}

// The common first part of Start() and Continue(). Whatever is missing is reported by an exception
// before a handler is told. The events come last because handlers already use the store, as
// StandardContinue does to find the start pages.
void TSiteScanner::begin(void (TBaseScannerHandler::*event)(IScanner &))
{
    ++*m_revision; // what the parents hold may have changed
    const auto settings = this->settings();
    if (settings->siteUrl.isEmpty())
        throw Exception(tr("SiteURL is not assigned"));
    if (!m_group)
        throw Exception(tr("JobID is not assigned"));
    // Emptied first: GetStorage() prefers m_storage and would return the last crawl's store
    // instead of the one now in the options.
    m_storage = {};
    m_storage = GetStorage();
    if (!m_storage)
        throw Exception(tr("The crawl has no page store"));
    m_queue = core::manager<core::IJobManager>(QStringLiteral("jobqueue"));
    m_loader = Fetchmgr::LoadManager();
    if (!m_queue || !m_loader)
        throw Exception(tr("The crawl can't start: the job queue or the load manager is missing"));
    // The time limit set below is never shorter than the connection's timeout: with a timeout of
    // 90 s it is 90 s without a copy and 5 min with one.
    auto load = std::make_shared<Fetchmgr::TLoadOptions>(m_loader->ReadOptions(*GetOptions()));
    // Otherwise the pages behind redirects would be read once for each of their names.
    if (!GetOptions()->GetValue(QStringLiteral("http_AutoRedirect")).toBool())
        load->redirects = 0;
    // Some answers never end. What came until then is read.
    load->longest = std::max<std::chrono::milliseconds>(settings->keepsCopy ? 5min : 1min, load->connection.timeout);
    // 16 << 20 is 16,777,216 bytes. A crawl that keeps a copy gets no such limit here, since its
    // files must be whole.
    if (!settings->keepsCopy)
        load->stopSize = 16 << 20;
    // Shared by the loads of this crawl from here on; load() makes a copy where it needs other
    // values.
    m_loadOptions = load;
    m_cookies = settings->cookies ? settings->cookies : std::make_shared<platform::CookieJar>();
    m_leftUnchecked.clear();
    m_redirects.clear();
    m_repeats.clear();
    m_pause = {};
    m_step = 0ms;
    m_refusals = m_failedRefusals = m_failures = 0;
    Fire(&TBaseScannerHandler::OnScan, *this);
    Fire(event, *this);
}

void TSiteScanner::Start()
{
    begin(&TBaseScannerHandler::OnStart);
    const auto settings = this->settings();
    // Comes after begin(), so handlers of OnScan and OnStart still find the pages of the last
    // crawl.
    m_storage->ClearPages();
    m_startPages.clear();
    const auto resources = m_startResources.empty() ? decltype(m_startResources){{settings->siteUrl, {}}} : m_startResources;
    for (const auto &[url, body] : resources) {
        // An address that pageUrl() can't turn into a page's is taken as it stands.
        const QString address = settings->pageUrl(settings->siteUrl, url).value_or(url);
        // "/x#b" brings in "/x" in either case, and "/x#b" itself as a second page only where
        // anchors are scanned.
        if (IsAnchored(address))
            m_startPages += addStartPage(*m_storage, CutAnchor(address), {});
        if (!IsAnchored(address) || settings->scanAnchors)
            m_startPages += addStartPage(*m_storage, address, body);
    }
    // Deletes everything in this folder, not just files of an earlier crawl. Continue() leaves it
    // alone.
    if (!settings->localCopyDir.isEmpty()) {
        QDir(settings->localCopyDir).removeRecursively();
        QDir().mkpath(settings->localCopyDir);
    }
    queueControlJob();
}

int TSiteScanner::addStartPage(IPageStorage &store, const QString &url, const QByteArray &body)
{
    TLink link{.URL = url, .OrgURL = url, .Body = body};
    const int page = store.AddLinkToScan(link);
    // Depth 0 makes load() read the page by default, whatever its address. Being csQueued from the
    // start keeps reach() from listing it again when another page links to it.
    store.ChangePage(page, [&](TPage &p) {
        p.Deep = 0;
        p.QP = IsSiteURL(url) ? p.QP | qpPageOfSite : p.QP & ~qpPageOfSite;
        p.CheckState = csQueued;
        p.CondPhrase = m_queuedPhrase;
    });
    return page;
}

void TSiteScanner::Continue()
{
    // m_startPages isn't cleared here, because handlers of OnContinue set it inside begin(). If
    // none does, the list of the last run is used again.
    begin(&TBaseScannerHandler::OnContinue);
    queueControlJob();
}

void TSiteScanner::queueControlJob()
{
    // The list is passed by reference, so handlers can add or drop start pages before the control
    // job exists.
    Fire(&TBaseScannerHandler::OnAddPagesToScan, *this, m_startPages, -1);
    const auto job = std::make_shared<TScannerControlJob>(Ref<TSiteScanner>(shared_from_this(), this));
    // A crawl tells that it was stopped a moment before the queue has taken leave of its jobs.
    platform::Event never(platform::Event::Manual);
    // An empty answer from AddJob() means that the job wasn't taken. It is offered again about
    // every 2 ms, for ten seconds at most; nobody sets the event, so it just measures the time.
    for (const auto patience = Clock::now() + 10s; m_queue->AddJob(m_group, job).isEmpty();) {
        if (Clock::now() > patience)
            throw Exception(tr("The last crawl is still ending"));
        platform::waitFor(never, 2ms, platform::Serve::Calls);
    }
}

void TSiteScanner::Stop()
{
    // Before the first crawl there is no queue, and nothing happens.
    if (m_queue && m_group)
        m_queue->Cancel(m_group);
}

void TSiteScanner::countPage(int change)
{
    // The job that brings the count to zero wakes waitForPages(), which would otherwise sleep
    // until its next one-second mark.
    if ((m_pages += change) == 0)
        m_idle.set();
}

void TSiteScanner::queueStartPages(TBaseThread &thread)
{
    Fire(&TBaseScannerHandler::OnControlJobBeforeRun, *this, thread);
    // Marked first: the pages that they link to may be among them.
    for (const int id : std::as_const(m_startPages)) {
        // Start() has marked its pages already, so this matters for those of a continued crawl.
        // reach() lists only pages that are csNotChecked; without the mark a start page found
        // through a link would be queued twice.
        m_storage->ChangePage(id, [this](TPage &p) {
            if (p.CheckState != csNotChecked)
                return;
            p.CheckState = csQueued;
            p.CondPhrase = m_queuedPhrase;
        });
    }
    AddPagesToScan(m_startPages, &thread);
}

void TSiteScanner::waitForPages(TBaseThread &thread)
{
    Fire(&TBaseScannerHandler::OnControlJobRun, *this, thread);
    // The returned object lives to the end of the function, thus also while the handlers of
    // OnControlJobEnded work.
    const auto place = m_queue->LendPlace();
    Clock::time_point nextCount = Clock::now() + 1s;
    bool mayBeginAnew = true;
    // The control job is itself one of the group, so a total of 1 means that the pages are done.
    // std::exchange lets beginsAnew() be asked once per crawl; a site that leads back every time
    // would otherwise never come to an end.
    while (m_queue->Counts(m_group).total > 1 || (std::exchange(mayBeginAnew, false) && beginsAnew(thread))) {
        // The last page tells that it is done a moment before the queue knows.
        const auto rest = std::max(std::chrono::ceil<std::chrono::milliseconds>(nextCount - Clock::now()), 0ms);
        // With 400 ms left to the next mark this waits up to 400 ms while pages are counted, but 2
        // ms once there are none and just the queue lags behind. The rest is rounded up, since a
        // fraction of a millisecond cut to 0 would make the loop spin.
        platform::waitFor(m_idle, m_pages ? rest : std::min(rest, 2ms), platform::Serve::Calls);
        if (Clock::now() >= nextCount) {
            Fire(&TBaseScannerHandler::OnControlJobTimeCount, *this, thread);
            // Added to the mark, not to the present time, so delays don't pile up. After a handler
            // that took 3 s the missed counts follow at once.
            nextCount += 1s;
        }
    }
    const auto tellHow = [&] { GetOptions()->SetValue(QStringLiteral("ScanStopped"), thread.GetStopped()); };
    // Set before the event, because handlers read the option there.
    tellHow();
    Fire(&TBaseScannerHandler::OnControlJobEnded, *this, thread);
    tellHow(); // what tools do at the end can be stopped too
}

// Some sites first ask their visitors for an age or a country. The answer leads back to the start page, which was asked too early.
bool TSiteScanner::beginsAnew(TBaseThread &thread)
{
    QList<int> pages = m_startPages;
    // Keeps the start pages that redirected and to which another page redirects in turn; a link
    // with an empty Source is a redirect, as in reach(). If "/" led to "/age" and "/age" back to
    // "/", then "/" stays in the list.
    pages.removeIf([this](int id) {
        const auto page = m_storage->Page(id);
        const QList<int> links = page && page->Deep == 0 && page->QP & qpRedirects ? m_storage->GetRecord(id)->GetInLinkIDs() : QList<int>();
        return std::ranges::none_of(links, [&](int link) {
            const TLink found = m_storage->Link(link).value_or(TLink());
            return found.Parent >= 0 && found.Parent != id && found.Source.isEmpty();
        });
    });
    if (pages.isEmpty() || thread.GetStopped())
        return false;
    for (const int id : std::as_const(pages)) {
        m_storage->ChangePage(id, [this](TPage &p) {
            // Fields that aren't named fall back to their defaults, so the findings of the first
            // reading vanish, while address, form body and the site flag stay. The new value is
            // complete before p is overwritten.
            p = {.ID = p.ID, .URL = p.URL, .Body = p.Body, .CheckState = csQueued, .Deep = 0, .CondPhrase = m_queuedPhrase, .QP = p.QP & qpPageOfSite};
        });
    }
    m_storage->DeleteLinksOfUncheckedPages();
    Fire(&TBaseScannerHandler::OnAddPagesToScan, *this, pages, -1);
    return AddPagesToScan(pages, &thread);
}

bool TSiteScanner::AddPagesToScan(const QList<int> &pages, TBaseThread *thread)
{
    const auto scanner = Ref<TSiteScanner>(shared_from_this(), this);
    const bool anchors = settings()->scanAnchors;
    for (const int id : pages) {
        // Jobs queued before the stop stay in the queue; the remaining pages get none.
        if (thread && thread->GetStopped())
            return false;
        // An address with a fragment gets no job while its plain page is still to be read; it is
        // noted at that page instead.
        if (anchors) {
            const auto page = m_storage->Page(id);
            if (!page || (IsAnchored(page->URL) && waitsForItsPage(*m_storage, *page)))
                continue;
        }
        m_queue->AddJob(m_group, std::make_shared<TScanJob>(scanner, id));
    }
    return true;
}

// What an address with a fragment needs to know is found when its page is read.
bool TSiteScanner::waitsForItsPage(IPageStorage &store, const TPage &anchored)
{
    // Held over both the test and the entry. Otherwise the page could be finished in between, and
    // the anchor would wait for something that has already happened.
    const auto lock = store.Lock();
    const int id = store.InvokeUrlToScan(CutAnchor(anchored.URL));
    const auto page = store.Page(id);
    // A page that has been read can answer at once, and one left unchecked may never be read, so
    // waiting for either would be in vain.
    if (!page || page->CheckState == csChecked || m_leftUnchecked.contains(id))
        return false;
    store.GetRecord(id)->AddWaitedAnchor(anchored.ID);
    return true;
}

int TSiteScanner::AddLink(const TLink &link, bool ofSite, bool sameLevel, QList<int> *pagesToScan)
{
    // Not m_storage, so that links can be added outside a crawl too.
    const auto storage = GetStorage();
    FoundLinks found;
    found.add(*settings(), link, {ofSite, sameLevel});
    QList<int> pages;
    // New pages are only marked and listed. The caller has to hand them to AddPagesToScan(), as no
    // job is made here.
    storage->AddLinks(found.links, [&](const auto &targets) { reachTargets(*storage, link.Parent, found, targets, pages); });
    if (pagesToScan)
        *pagesToScan += pages;
    // The last link is the one with the fragment if there are two: for "/a#b" with scanned anchors
    // the ID is that of "/a#b", not of "/a".
    return found.links.back().ID;
}

void FoundLinks::add(const CrawlSettings &settings, TLink link, Kind kind)
{
    // "/a#b" becomes a link to "/a" and, where anchors are scanned, a second one to "/a#b". Both
    // lists grow together, since reachTargets() pairs them by index.
    const QString url = link.URL;
    link.URL = CutAnchor(url);
    const bool hasAnchor = link.URL.size() < url.size();
    links.push_back(std::move(link));
    kinds.push_back(kind);
    if (!hasAnchor || !settings.scanAnchors)
        return;
    links.push_back(links.back());
    links.back().URL = url;
    kinds.push_back(kind);
}

void TSiteScanner::reachTargets(IPageStorage &store, int page, const FoundLinks &found, std::span<const TPage *const> targets,
                                QList<int> &pagesToScan)
{
    const TPage *parent = store.Find(page);
    // An unknown parent counts as -1. An ordinary link from it then lands on depth 0, while a
    // redirect keeps -1, which reach() doesn't take for a depth.
    const int deep = parent ? parent->Deep : -1;
    for (size_t i = 0; i < found.links.size(); ++i) {
        const FoundLinks::Kind kind = found.kinds[i];
        // reach() stands first because it must run for ordinary links too. A redirect costs no
        // depth but is counted for a new page: if A leads to B and B to C, then B gets 1 and C
        // gets 2.
        if (reach(store, targets[i], kind.isRedirect ? deep : deep + 1, kind.ofSite, pagesToScan) && kind.isRedirect)
            m_redirects[targets[i]->ID] = redirectsBefore(page) + 1;
    }
}

// Pages are read by many threads, so a page may be found on a long way first and on a shorter one later. Then all that was
// found on it comes nearer as well. True: the page is new.
bool TSiteScanner::reach(IPageStorage &store, const TPage *page, int deep, bool ofSite, QList<int> &pagesToScan)
{
    struct Step
    {
        const TPage *page;
        int deep;
    };
    // A stack of its own instead of recursion, so long chains of links can't exhaust the thread's.
    // Circles of links end as well, since a page is followed up only if its depth falls or it
    // turns from csNotChecked to csQueued.
    QVarLengthArray<Step, 64> steps{{page, deep}};
    const qsizetype before = pagesToScan.size();
    while (!steps.empty()) {
        const Step step = steps.back();
        steps.pop_back();
        const int id = step.page->ID;
        // A negative depth means that none is known: in a step it brings nothing nearer, on a page
        // it gives way to any known one.
        const bool nearer = step.deep >= 0 && (step.page->Deep < 0 || step.page->Deep > step.deep);
        const bool isRead = step.page->CheckState == csChecked;
        const bool isLeft = m_leftUnchecked.contains(id);
        // A page that was left unchecked gets another chance only on a shorter way. Left at depth
        // 5, it is passed over when found at 5 again, but queued when found at 3.
        const bool isWanted = step.page->CheckState == csNotChecked && (nearer || !isLeft);
        if (!nearer && !isWanted)
            continue;
        store.ChangePage(id, [&](TPage &p) {
            if (nearer)
                p.Deep = step.deep;
            if (!isWanted)
                return;
            p.CheckState = csQueued;
            p.CondPhrase = m_queuedPhrase;
            // A page left earlier keeps the flag it got when it was first found.
            if (!isLeft)
                p.QP = ofSite ? p.QP | qpPageOfSite : p.QP & ~qpPageOfSite;
        });
        if (isWanted) {
            m_leftUnchecked.erase(id);
            pagesToScan += id;
        }
        // Only a page that has been read has links to pass its new depth on to. If it moves from 4
        // to 2, its links offer 3 to their targets and a redirect offers 2.
        for (const TLink &link : isRead ? store.LinksFrom(id) : std::vector<TLink>()) {
            if (const TPage *target = store.Find(link.Target))
                steps.push_back({target, step.deep + !link.Source.isEmpty()});
        }
    }
    return pagesToScan.size() > before;
}

void TSiteScanner::leaveUnchecked(int page)
{
    // Pages in this set are queued again only when found nearer, and no anchor waits for them.
    m_leftUnchecked.insert(page);
}

int TSiteScanner::redirectsBefore(int page) const
{
    const auto found = m_redirects.find(page);
    return found == m_redirects.end() ? 0 : found->second;
}

// Has the site had too many requests? Then the whole crawl waits, goes on more slowly, and this page is asked for again. As long as that
// does, it gets faster. But some sites answer so at any pace. A page may have an error of its own, for which the others needn't wait; where
// one after the other fails, a small server can't open so many databases at once, or takes no more connections.
bool TSiteScanner::goesOnLater(const Fetchmgr::TLoadResult &result, int attempt, int before)
{
    constexpr int mostAttempts = 3, mostRefusals = 5, mostFailures = 2;
    const auto isFailure = [](int code) { return code == 500 || code == 502 || code == 10053 || code == 10054 || code == 10061; };
    const std::lock_guard lock(m_paceGuard);
    const bool hasFailed = isFailure(result.code);
    // Counts failures in a row over all threads; any other answer sets it back to 0.
    m_failures = hasFailed ? m_failures + 1 : 0;
    int &refusals = hasFailed ? m_failedRefusals : m_refusals;
    // These answers don't slow the crawl: ordinary ones, the first two failures in a row, and
    // failures once five refusals were counted for them. A third failure in a row is treated like
    // a refusal.
    if (hasFailed ? m_failures <= mostFailures || refusals >= mostRefusals : !platform::IsTooMuch(result.head)) {
        // A sixteenth less each time, so 1000 ms become 938. At 15 ms the integer division gives
        // 0, and the step stays.
        m_step -= m_step / 16; // down to 15 ms
        // A proper answer after a wait shows that waiting helps, so the counter for whatever made
        // this page wait starts anew.
        if (!hasFailed && attempt)
            (isFailure(before) ? m_failedRefusals : m_refusals) = 0;
        // A single failure gets one more try, and only while the crawl is slowed anyway; at full
        // pace the error stands.
        return hasFailed && !attempt && m_step > 0ms;
    }
    if (attempt == mostAttempts || refusals >= mostRefusals)
        return false;
    // Several threads may be refused at the same moment. The first finds no pause running and
    // counts; the others just wait out its pause and ask again.
    if (m_pause.hasExpired()) {
        m_pause = QDeadlineTimer(platform::PauseAskedBy(result.head));
        // Without quicker answers in between, the step goes 100, 200, 400, 800 ms. The fifth
        // refusal sets it to 0: slowing down hasn't helped, and later refusals are taken as the
        // answer.
        m_step = ++refusals < mostRefusals ? std::clamp(m_step * 2, 100ms, 1000ms) : 0ms;
    }
    return true;
}

// Many servers take dozens of connections from one visitor for an attack, and shut him out. But a host that is slow or silent must not
// hold up the crawl for long.
Fetchmgr::TLoadResult TSiteScanner::loadElsewhere(const TLoadRequest &request, const TBaseThread &thread)
{
    constexpr int mostAtOnce = 8;
    const QString host = QUrl(request.url).host();
    const QDeadlineTimer patience(3s);
    // Test and entry happen under one lock, so two threads can't take the last place together.
    // After 3 s, or when the crawl is stopped, a thread goes in even if eight are there.
    const auto enters = [&] {
        const std::lock_guard lock(m_paceGuard);
        int &visits = m_visits[host];
        const bool isFree = visits < mostAtOnce || patience.hasExpired() || thread.GetStopped();
        visits += isFree;
        return isFree;
    };
    while (!enters())
        platform::waitFor(std::span<platform::Waitable *const>(), 10ms, platform::Serve::Calls);
    // Gives the place back even if Load() throws; otherwise the host would seem busier for the
    // rest of the crawl.
    const auto leave = qScopeGuard([&] {
        const std::lock_guard lock(m_paceGuard);
        --m_visits[host];
    });
    return m_loader->Load(request);
}

Fetchmgr::TLoadResult TSiteScanner::loadAtItsPace(const TLoadRequest &request, TBaseThread &thread)
{
    if (!IsSiteURL(request.url))
        return loadElsewhere(request, thread);
    // Returns the time still to wait. A thread that gets 0 has taken its turn and moves the next
    // one m_step ahead: with 200 ms, three waiting threads start at about 0, 200 and 400 ms.
    const auto rest = [this] {
        const std::lock_guard lock(m_paceGuard);
        const QDeadlineTimer &next = m_pause.hasExpired() ? m_turn : m_pause;
        const std::chrono::milliseconds left(next.remainingTime());
        if (left == 0ms)
            m_turn = QDeadlineTimer(m_step);
        return left;
    };
    for (int attempt = 0, before = 0;; ++attempt) {
        // Sleeps 50 ms at most at a time, so that a stop or a pause set by another thread is
        // noticed soon.
        for (auto left = rest(); left > 0ms && !thread.GetStopped(); left = rest())
            platform::waitFor(std::span<platform::Waitable *const>(), std::min(left, 50ms), platform::Serve::Calls);
        const Fetchmgr::TLoadResult result = m_loader->Load(request);
        if (thread.GetStopped() || !goesOnLater(result, attempt, before))
            return result;
        before = result.code;
    }
}

Fetchmgr::TLoadResult TSiteScanner::load(const TPage &page, TBaseThread &thread)
{
    if (const QString obstacle = WhyNobodyOpens(page.URL); !obstacle.isEmpty())
        return {.scheme = GetScheme(page.URL), .state = Fetchmgr::rsFailed, .text = obstacle, .location = page.URL};
    TLoadRequest request{.url = page.URL, .cookies = m_cookies, .thread = &thread, .options = m_loadOptions, .page = page.ID};
    // Null means that there is no form. A body that is empty but not null still counts as one.
    if (!page.Body.isNull())
        request.body = page.Body;
    request.sentBy = IsSiteURL(page.URL) ? page.URL : GetSiteURL(); // the site itself may lead on to another one of the user's
    if (m_loadOptions->redirects)
        request.handlers.push_back(std::make_shared<TOnlyReadingHandler>(*this));
    // A page with a file address of its own was turned away above, so what is read from disk here
    // has another address that the settings map to it.
    if (settings()->isLocal(page.URL))
        request.scheme = scFile;
    // Just the default: handlers get it by reference and may decide otherwise, as DontLoadAnchor
    // does. Without loading, the result stays empty.
    bool load = page.Deep == 0 || !page.Body.isNull() || settings()->isOnlyRead(page.URL);
    Fire(&TBaseScannerHandler::OnBeforeLoadExecute, *this, request, load);
    if (!load)
        return {};
    // Only a handler can have made the two addresses differ. For "/login?a=1" this is "a=1",
    // everything after the first question mark.
    const QString secret = request.url == page.URL ? QString() : request.url.section(u'?', 1); // a form's password
    TLoadResult result = loadAtItsPace(request, thread);
    // Some servers insist on their spelling of an address or on a session in it, which is the same page here; others first want to
    // see a cookie come back.
    if (const QString location = result.head.location(); result.code >= 301 && result.code <= 308 && !location.isEmpty() && !request.body) {
        const QString target = CutAnchor(platform::resolveUrl(request.url, location).value_or(QString()));
        const QString same = settings()->pageUrl(request.url, location).value_or(QString());
        // The same address without a new cookie would bring the same answer, so asking again would
        // be useless.
        const bool isNews = target != request.url || !result.head.value("Set-Cookie").isEmpty();
        const bool repeatsForm = !secret.isEmpty() && target.endsWith(u'?' + secret) && IsSiteURL(target); // "/login/" for "/login"
        if (repeatsForm || (isNews && platform::withPlainEscapes(CutAnchor(same)) == platform::withPlainEscapes(request.url))) {
            request.url = target;
            result = m_loader->Load(request);
        } else if (page.Deep == 0) { // a cookie may also come by way of another page; then it is there for all that follow
            // Follows up to 20 redirects on a copy of the options. The answer counts only if the
            // way ends at the address asked for; any cookies met on it are in the crawl's jar.
            const auto options = std::make_shared<Fetchmgr::TLoadOptions>(*m_loadOptions);
            options->redirects = 20;
            const TLoadResult passed = m_loader->Load({.url = request.url, .cookies = m_cookies, .thread = &thread, .options = options, .sentBy = request.sentBy});
            if (passed.ok() && passed.location == request.url)
                result = passed;
        }
    }
    // Puts the page's own query back where the handler's stood.
    if (!secret.isEmpty()) // the page's links to itself would repeat it
        result.location.replace(secret, page.URL.section(u'?', 1));
    // Cut short by a handler or a limit: what came counts.
    if (result.state == Fetchmgr::rsAborted && result.head.status() && !thread.GetStopped()) {
        result.state = Fetchmgr::rsAnswered;
        result.code = result.head.status();
    }
    return result;
}

void TSiteScanner::checkPage(int id, TBaseThread &thread)
{
    const auto page = m_storage->Page(id);
    if (!page)
        return;
    // Called on both ways out, so each OnStartJob is followed by its OnFinishJob even when the
    // analysis throws.
    const auto finish = [&] { Fire(&TBaseScannerHandler::OnFinishJob, *this, id, thread); };
    try {
        Fire(&TBaseScannerHandler::OnStartJob, *this, page->URL, thread);
        int scheme = GetScheme(page->URL);
        // Handlers and the choice below thus need to know only one scheme for web pages.
        scheme = scheme == scHttps ? int(scHttp) : scheme;
        Fire(&TBaseScannerHandler::OnDispatchProcess, *this, page->URL, scheme);
        bool done = false;
        Fire(&TBaseScannerHandler::OnAnalyse, *this, id, scheme, done);
        if (done)
            m_storage->ChangePage(id, [](TPage &p) { p.CheckState = csChecked; });
        else if (scheme == scAnchor)
            checkAnchor(*this, *m_storage, *page);
        else if (scheme == scMailto)
            checkMailto(*this, *m_storage, *page);
        else if (scheme == scFtp)
            checkFtp(*this, *m_storage, *page);
        else if (scheme == scHttp || scheme == scFile)
            PageAnalysis(*this, *m_storage, *page, thread).run();
        else
            m_storage->ChangePage(id, [this](TPage &p) {
                // No analysis fits this scheme. Without the entry by leaveUnchecked(), the next
                // link to the page would have it queued again.
                p.CheckState = csNotChecked;
                p.CondPhrase = TPage().CondPhrase;
                leaveUnchecked(p.ID);
            });
    } catch (...) {
        finish();
        throw;
    }
    finish();
}

void TSiteScanner::RecountDownloadSizes()
{
    // Works between crawls too, but needs a store in the option "Storage" then. The event follows
    // each page's recount, so handlers see the new size.
    const auto storage = GetStorage();
    const QList<int> pages = storage->GetFlaggedPageIDs();
    for (auto page = pages.rbegin(); page != pages.rend(); ++page) {
        storage->GetRecord(*page)->RecountDownloadSize();
        Fire(&TBaseScannerHandler::OnRecountDownLoadSize, *this, *page);
    }
}

QString WhyNobodyOpens(const QString &url)
{
    if (GetScheme(url) == scFile) // no browser follows such a link from the web, and a stranger's page has no business on this disk
        return tr("Visitors cannot open a link to a local file");
    if (platform::splitUrl(url).value_or(platform::UrlParts()).port < 0) // "http://tel:+49301234567", as some editors complete a number
        return tr("Visitors cannot open this address, since its port is not valid");
    return {};
}

Ref<IScanner> CreateScanner(const Ref<ILinkedParams> &options)
{
    // The scanner must be owned by a shared pointer, because it calls shared_from_this() for the
    // jobs it makes.
    return std::make_shared<TSiteScanner>(options);
}

} // namespace scanner

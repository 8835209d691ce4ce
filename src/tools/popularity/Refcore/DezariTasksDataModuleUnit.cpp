/*
 * Carries out a scan in up to two phases and stores what comes in. run() splits the open items of
 * a phase into parts: a job for search engines and ranks, worker threads for back-link sources, or
 * one thread that reads linking pages. Answers go through receive(), taskChanged(), askSource() or
 * readPages() into the store and change an item's state in m_progress. The first phase also
 * collects what the second needs, m_urlMap for texts and m_foundDomains for ranks. Each part ends
 * in finishPart(), and the last one reports the end on the main thread.
 */
#include "Refcore/DezariTasksDataModuleUnit.h"
#include "JXSEPars/PageRank.h"
#include "core/Log.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqScanUtils/UrlApi.h"
#include "zqScanUtils/UrlParse.h"
#include "zqVaxoUtils/uzqTools.h"

using namespace JXSEJobCmn;
using zqScanUtils::GetSiteDomain;

namespace Refcore {
namespace {

constexpr auto Query = TScanItem::Query, Rank = TScanItem::Rank, Page = TScanItem::Page;
// A result list that reaches this length is taken as cut off, see taskChanged().
constexpr int mostResults = 1000;
// The code given to failures that are noticed here, by an exception, and bring no HTTP status of
// their own.
constexpr int noServersFault = 200;

QHash<int, QString> engineNames(const TDezariScanRecord &record)
{
    QHash<int, QString> names;
    for (const JXSECmn::TJXSEDescription &engine : record.SeDescriptions)
        names[engine.Id] = engine.Name;
    return names;
}

qint64 figureOf(const TSEDataRecord &page)
{
    if (page.SeId != sePageRank)
        return page.Total;
    // This rank arrives as text in the address of the first result. The digits in it are put
    // together; without a result or a digit the rank is 0.
    QString digits = page.Results.value(0).Url;
    return digits.removeIf([](QChar c) { return c < u'0' || c > u'9'; }).toLongLong();
}

void rewriteRankRequest(int engine, const QString &phrase, THTTPReqRecord &request)
{
    const QString before("url=http://");
    if (engine == sePageRank) {
        if (const QString url = JXSEPars::getPageRankUrl(phrase); !url.isEmpty())
            request.Url = url;
        request.Referer.clear();
        request.UserAgent = "Mozilla/5.0 (Windows; U; Windows NT 5.1; ru; rv:1.9.1.9) Gecko/20100315 Firefox/3.5.9 GTB7.1 "
                            "GoogleToolbarFF 7.1.20100830 GTBA";
    } else if (const qsizetype place = request.Url.indexOf(before); engine == seTrafficRank && place >= 0) {
        request.Url = request.Url.first(place + before.size()).append(GetSiteDomain(phrase));
    }
}

bool hasNoDomain(const QString &url)
{
    return GetSiteDomain(url).isEmpty();
}

QStringList urlsOf(const QList<TStoredLink> &links)
{
    QStringList urls;
    for (const TStoredLink &link : links)
        urls += link.Url;
    return urls;
}

} // namespace

TDezariTasksDataModule::TDezariTasksDataModule(const TDezariScanRecord &record, const JXSEIntf::TJXSEScanTaskConnectorCmp &connector,
                                               int hostProjectId, bool hasWindow)
    : m_record(record), m_connector(connector), m_hostProjectId(hostProjectId), m_hasWindow(hasWindow),
      m_ignored(Crawlcommon::ReadSiteMasks(record.DomainFilter)), m_progress(connector, engineNames(record))
{
    connectJob(m_queryJob, Query);
    connectJob(m_rankJob, Rank);
}

TDezariTasksDataModule::~TDezariTasksDataModule()
{
    Stop(true);
}

// ---- phases

void TDezariTasksDataModule::Start()
{
    const bool counts = IsCountScan(m_record.ReportCode);
    m_start.ToolId = toolLinks;
    m_start.Mode = counts ? 1 : 2;
    m_start.ByPages = counts;
    m_start.Results = mostResults;
    m_start.NaturalOnly = !counts;
    m_start.Interactive = m_hasWindow;
    // Ranks have a figure to store in a count scan, but they name no linking pages, so the other
    // scans leave them out here.
    m_start.SeIds = counts ? m_record.SeIds : m_record.LinkSourceIds();
    QList<TScanItem> items;
    for (int i = 0; i < m_record.PhraseIds.size(); ++i) {
        m_start.Phrases += m_record.PhraseText(i);
        for (const int engine : std::as_const(m_start.SeIds))
            items.append({.Key = {engine, m_record.PhraseIds[i]}, .Text = m_start.Phrases[i]});
    }
    // After the items are made, as the back-link sources need items too. Just the job mustn't ask
    // them, because run() gives them to threads.
    m_start.SeIds.removeIf(IsUrlApi);
    m_progress.BeginPhase(Query, items);
    run(m_progress.Reopen());
}

bool TDezariTasksDataModule::HasNextPhase() const
{
    if (m_progress.Phase() != Query || IsCountScan(m_record.ReportCode))
        return false;
    if (m_record.ReportCode == scanLinkTexts) // the index knows the texts by itself
        return !m_start.SeIds.isEmpty() || m_record.SeIds.contains(seWebmasterTools);
    return std::ranges::any_of(m_record.SeIds, SeIsRank) && HasFoundPages();
}

bool TDezariTasksDataModule::HasFoundPages() const
{
    const std::lock_guard lock(m_guard);
    return m_urlMap.Count() > 0 || !m_foundDomains.empty();
}

void TDezariTasksDataModule::StartNextPhase()
{
    QList<TScanItem> items;
    if (m_record.ReportCode == scanLinkTexts) {
        m_pages.emplace(m_urlMap);
        // An item's place is its page's index in m_pages; readPages() uses one for the other.
        for (int page = 0; page < m_pages->Count(); ++page)
            items.append({.Kind = Page, .Text = m_pages->Url(page)});
        m_progress.BeginPhase(Page, items);
    } else {
        // Nothing of the first phase's request may remain, such as its phrases or its retry list.
        m_start = {};
        m_start.ToolId = toolRanks;
        m_start.NormalizeUrls = true;
        m_start.Interactive = m_hasWindow;
        // Must be ascending, as startJob() finds a domain by binary search.
        m_start.Phrases = {m_foundDomains.begin(), m_foundDomains.end()};
        std::ranges::copy_if(m_record.SeIds, std::back_inserter(m_start.SeIds), SeIsRank);
        for (const QString &domain : m_foundDomains) {
            for (const int engine : std::as_const(m_start.SeIds))
                items.append({.Kind = Rank, .Key = {engine}, .Text = domain});
        }
        m_progress.BeginPhase(Rank, items);
    }
    run(m_progress.Reopen());
}

void TDezariTasksDataModule::RescanErrors()
{
    m_connector.DoRescanErrors();
    run(m_progress.Reopen());
}

void TDezariTasksDataModule::run(const QList<int> &places)
{
    m_threads.clear();
    // A stop that was requested can't be taken back, so each run has a new source.
    m_stop = {};
    // A new flag rather than a reset one: a finish posted by an earlier run keeps its own, which
    // Stop(true) may have set to false.
    m_isHeard = std::make_shared<bool>(true);
    m_parts = 1; // until all are started
    // With a thread and a job the count goes 1, 2, 3 and, as they and this guard end, down to 0
    // once. Without the first 1 a quick thread could end the run before the job is started. With
    // no work at all the finish is still posted.
    const auto started = qScopeGuard([this] { finishPart(); });
    m_connector.DoStart();

    const TScanItem::TKind kind = m_progress.Phase();
    if (kind == Page) {
        startThread([this, places](const TSources &sources) { readPages(sources, places); });
    } else {
        QList<int> ofJob;
        std::set<int> asked;
        // A source is asked for all phrases in one go, so it is enough to know that one of its
        // places is open; its other queries are asked again with it.
        for (const int place : places) {
            if (const int engine = m_progress.Item(kind, place).Key.SeId; IsUrlApi(engine))
                asked.insert(engine);
            else
                ofJob += place;
        }
        if (asked.erase(seWebmasterTools))
            startThread([this](const TSources &sources) { askSource(sources, seWebmasterTools); });
        if (!asked.empty()) { // the two indexes are one service
            startThread([this, asked](const TSources &sources) {
                for (auto source = asked.rbegin(); source != asked.rend(); ++source)
                    askSource(sources, *source);
            });
        }
        if (!ofJob.isEmpty())
            startJob(kind, ofJob);
    }
    m_connector.DoStartScan();
}

void TDezariTasksDataModule::startThread(const std::function<void(const TSources &)> &work)
{
    // Counted before the thread exists, as it may be over at once.
    ++m_parts;
    m_threads.push_back(std::make_unique<platform::Worker>([this, work](platform::Worker &) {
        const auto end = qScopeGuard([this] { finishPart(); });
        work(TSources(m_record, m_hostProjectId, m_hasWindow, m_stop.get_token()));
    }));
}

void TDezariTasksDataModule::finishPart()
{
    const std::shared_ptr<bool> isHeard = m_isHeard; // the next run may begin as soon as the count is 0
    if (--m_parts == 0) {
        // The flag is read on the main thread at delivery, so Stop(true) there also silences a
        // finish already on its way. The object itself isn't captured, since it may be gone by
        // then.
        platform::postMain([isHeard, &connector = m_connector] {
            if (*isHeard)
                connector.DoFinish();
        });
    }
}

void TDezariTasksDataModule::SetSuspended(bool on)
{
    {
        // Changed under the lock, or a thread between its test and its sleep could miss the
        // notification.
        const std::lock_guard lock(m_guard);
        m_isSuspended = on;
    }
    m_progress.EstimateAnew();
    m_resumed.notify_all();
    for (TJXSEJobCmp *job : {&m_queryJob, &m_rankJob})
        on ? job->Suspend() : job->Resume();
}

void TDezariTasksDataModule::waitWhileSuspended()
{
    std::unique_lock lock(m_guard);
    // A stop request ends the wait as well, so a suspended scan can be stopped; callers can't take
    // the return as a sign that work goes on.
    m_resumed.wait(lock, m_stop.get_token(), [this] { return !m_isSuspended; });
}

void TDezariTasksDataModule::Stop(bool wait)
{
    // Comes first, so that no part that ends from here on is heard. Without wait the flag stays
    // and the finish is reported as usual.
    if (wait && m_isHeard)
        *m_isHeard = false;
    m_stop.request_stop();
    m_queryJob.Stop(wait);
    m_rankJob.Stop(wait);
    // After the stop request, which also wakes a suspended thread; the other way round this could
    // wait forever.
    for (size_t i = 0; wait && i < m_threads.size(); ++i)
        m_threads[i]->wait();
}

// ---- search engines and ranks

void TDezariTasksDataModule::connectJob(TJXSEJobCmp &job, TScanItem::TKind kind)
{
    job.OnShowMsg = [this](qintptr, const QString &text) { m_connector.DoShowMsg(text); };
    // Also set for the query job, as a count scan may have ranks among its engines.
    job.OnBeforeReqPage = [](qintptr, int task, const TSEWorkProgressRecord &progress, THTTPReqRecord &request, bool &) {
        rewriteRankRequest(progress.Details[task].SeId, progress.Phrases[progress.Details[task].PhraseIndex], request);
    };
    job.OnReceivePage = [this, kind](qintptr, int task, const TSEWorkProgressRecord &progress, const TSEDataRecord &page, bool &) {
        receive(kind, placeOf(kind, progress, task), page);
    };
    job.OnProgress = [this, kind](qintptr, int task, const TSEWorkProgressRecord &progress) {
        taskChanged(kind, placeOf(kind, progress, task), progress.Details[task]);
    };
    job.OnTimeProgress = [this](qintptr, const TSEWorkProgressRecord &progress) {
        m_progress.SetTraffic(progress.BytesCache, progress.BytesInternet);
        m_progress.TellTime();
    };
    job.OnFinish = [this](qintptr) { finishPart(); };
}

void TDezariTasksDataModule::startJob(TScanItem::TKind kind, const QList<int> &places)
{
    const auto phraseIndex = [&](const TScanItem &item) {
        // For a rank the phrase is a domain in m_start.Phrases. Otherwise it is the phrase's
        // position in the record, which is its position in m_start.Phrases as well.
        return kind == Rank ? int(std::ranges::lower_bound(std::as_const(m_start.Phrases), item.Text) - m_start.Phrases.cbegin())
                            : JXSECmn::FindIndexInIdsArray(m_record.PhraseIds, item.Key.PhraseId);
    };
    m_start.Retry.clear();
    for (const int place : places) {
        const TScanItem item = m_progress.Item(kind, place);
        m_start.Retry.append({item.Key.SeId, phraseIndex(item)});
    }
    TJXSEJobCmp &job = kind == Rank ? m_rankJob : m_queryJob;
    job.Start(m_start, true);
    ++m_parts;
    // A job begun during a suspension stays put until SetSuspended(false) resumes it.
    if (!m_isSuspended)
        job.Resume();
}

int TDezariTasksDataModule::placeOf(TScanItem::TKind kind, const TSEWorkProgressRecord &progress, int task) const
{
    const TSEWorkProgressDetailRecord &detail = progress.Details[task];
    return kind == Rank ? m_progress.PlaceOf(detail.SeId, progress.Phrases[detail.PhraseIndex])
                        : m_progress.PlaceOf({detail.SeId, m_record.PhraseIds[detail.PhraseIndex]});
}

// What this throws fails the query.
void TDezariTasksDataModule::receive(TScanItem::TKind kind, int place, const TSEDataRecord &page)
{
    const TScanItem item = m_progress.Item(kind, place);
    if (kind == Rank)
        return storeRank(item, figureOf(page));
    if (IsCountScan(m_record.ReportCode)) {
        // An empty entry notes that a number came; taskChanged() takes its absence as a count that
        // wasn't told.
        m_arrived.insert(place, {});
        return m_store.StoreCount(item.Key, figureOf(page));
    }
    // Page 1 starts a new list, so a repeated attempt doesn't add to what an earlier one brought;
    // later pages append.
    QStringList urls = page.Page == 1 ? QStringList() : m_arrived.value(place);
    for (const TSEResult &result : page.Results) {
        if (result.SiteOnly || result.Url.isEmpty()) // the page would count as removed
            throw Exception(tr("The search engine hides the addresses of the pages that it has found."));
        urls += result.Url;
    }
    m_arrived[place] = urls;
}

void TDezariTasksDataModule::taskChanged(TScanItem::TKind kind, int place, const TSEWorkProgressDetailRecord &task)
{
    if (task.State == tsFailed)
        return m_progress.Fail(kind, place, task.ErrorCode, task.ErrorMessage, task.ErrorDetail);
    try {
        // The pages are handled before the state becomes tsDone, so an exception on the way turns
        // the query into a failed one instead of a done one without result.
        if (task.State == tsDone && kind == Query && !IsCountScan(m_record.ReportCode)) {
            const QStringList urls = m_arrived.take(place);
            takePages(m_progress.Item(kind, place).Key, urls, urls.size() >= mostResults);
        }
    } catch (const Exception &error) {
        return m_progress.Fail(kind, place, noServersFault, error.text());
    }
    // remove() tells whether receive() got a number and clears the note for the next run. The
    // query is done in either case, but with a message when nothing was stored.
    const bool isUntold = task.State == tsDone && kind == Query && IsCountScan(m_record.ReportCode) && !m_arrived.remove(place);
    m_progress.SetState(kind, place, task.State, isUntold ? tr("The search engine doesn't tell how many pages it has found.") : QString());
}

void TDezariTasksDataModule::storeRank(const TScanItem &item, qint64 rank)
{
    m_store.StoreDomainRank(item.Key.SeId, item.Text, rank);
    if (item.Key.SeId != seTrafficRank && m_foundUrls.contains(item.Text))
        m_store.StoreUrlRank(item.Key.SeId, item.Text, rank);
}

// All pages that a query has named. Profiles share its result, so what this one leaves out is stored too; TLinks doesn't show it.
void TDezariTasksDataModule::takePages(TQueryKey query, QStringList urls, bool isCut)
{
    urls.removeIf(hasNoDomain);
    if (m_record.ReportCode != scanLinkTexts) {
        m_store.StorePages(m_record.ReportCode, query, urls, isCut);
        const std::lock_guard lock(m_guard);
        for (const QString &url : std::as_const(urls)) {
            const QString domain = GetSiteDomain(url);
            if (Crawlcommon::MatchesAny(domain, m_ignored))
                continue;
            m_foundUrls.insert(url);
            m_foundDomains.insert(domain);
        }
        return;
    }
    // Engines name other pages each time. Whether those of the last scan still link shows only when they are read.
    QStringList earlier;
    for (const int phrase : isCut ? QList<int>() : phrasesOf(query))
        earlier += m_store.EarlierLinkingPages({query.SeId, phrase});
    const QHash<QString, QString> moved = zqScanUtils::FindMovedPages(earlier, urls);
    earlier.removeIf([&](const QString &url) { return moved.contains(url); });
    std::unique_lock lock(m_guard);
    if (isCut)
        m_cut.insert(query);
    bool hasPages = false;
    for (const auto &[pages, source] : {std::pair(moved.values(), TUrlMap::NamedAgain), {urls, TUrlMap::Named}, {earlier, TUrlMap::Earlier}}) {
        for (const QString &url : pages)
            hasPages |= m_urlMap.Add(url, query, source);
    }
    lock.unlock();
    // With no page to read nothing would complete this query later, so its empty result is stored
    // now.
    for (const int phrase : hasPages ? QList<int>() : phrasesOf(query))
        m_store.StoreLinks({query.SeId, phrase}, {});
}

// ---- sources of back-links

void TDezariTasksDataModule::askSource(const TSources &sources, int source)
{
    const auto eachQuery = [&](const auto &work) {
        for (const int phrase : m_record.PhraseIds)
            work(m_progress.PlaceOf({source, phrase}));
    };
    waitWhileSuspended();
    try {
        eachQuery([this](int place) { m_progress.SetState(Query, place, tsScanning); });
        if (IsCountScan(m_record.ReportCode)) {
            const QMap<int, qint64> counts = sources.Counts(source);
            // A phrase that the source doesn't mention is stored as 0.
            for (const int phrase : m_record.PhraseIds)
                m_store.StoreCount({source, phrase}, counts.value(phrase));
        } else if (source == seWebmasterTools) {
            askWebmasterTools(sources);
        } else {
            askIndex(sources, source);
        }
        eachQuery([this](int place) { m_progress.SetState(Query, place, tsDone); });
    } catch (const Exception &error) {
        // An error after a stop isn't noted as a failure: the states stay as they are.
        if (m_stop.stop_requested())
            return;
        const auto failure = dynamic_cast<const ESourceFailed *>(&error);
        if (m_hasWindow && !(failure && failure->Result == zqScanUtils::urCancelled))
            zqVaxoUtils::MessageToMeX("Dezari", -1, error.text(), core::LogError);
        eachQuery([&](int place) { m_progress.Fail(Query, place, noServersFault, error.text()); });
    }
}

void TDezariTasksDataModule::askIndex(const TSources &sources, int source)
{
    QMap<int, QList<TStoredLink>> links = sources.IndexLinks(source);
    for (const int phrase : m_record.PhraseIds) {
        // The operator[] makes an empty list for a phrase without links, so that result is stored
        // as well.
        links[phrase].removeIf([](const TStoredLink &link) { return hasNoDomain(link.Url); });
        if (m_record.ReportCode == scanLinkTexts)
            m_store.StoreLinks({source, phrase}, links[phrase]);
        else
            takePages({source, phrase}, urlsOf(links[phrase]));
    }
}

void TDezariTasksDataModule::askWebmasterTools(const TSources &sources)
{
    const QStringList urls = sources.WebmasterPages();
    // The service's list isn't divided by phrase, so it goes in under phrase 0, and the second
    // phase finds out what each page links to.
    if (m_record.ReportCode == scanLinkTexts)
        return takePages({seWebmasterTools, 0}, urls);
    QMap<int, QStringList> linking;
    QSet<QString> unread;
    // These scans have no later phase that reads pages, so they are read here to learn which
    // phrases each one links to.
    sources.ReadPages(urls, [&](int index, const TReadPage &page) {
        if (!page.Error.isEmpty())
            unread += urls[index];
        for (const int phrase : page.Links.keys())
            linking[phrase] += urls[index];
        m_progress.TellTime();
        waitWhileSuspended();
    });
    for (const int phrase : m_record.PhraseIds) {
        const TQueryKey query{seWebmasterTools, phrase};
        // The service still names them, so they link to where they did.
        std::ranges::copy_if(m_store.LastPages(m_record.ReportCode, query), std::back_inserter(linking[phrase]),
                             [&](const QString &url) { return unread.contains(url); });
        takePages(query, linking[phrase]);
    }
}

// ---- the linking pages

void TDezariTasksDataModule::readPages(const TSources &sources, const QList<int> &places)
{
    QStringList urls;
    for (const int place : places)
        urls += m_pages->Url(place);
    m_pages->Reopen(places);
    storeCompleteTexts();
    waitWhileSuspended();
    try {
        sources.ReadPages(urls, [&](int index, const TReadPage &page) {
            m_pages->Take(places[index], page);
            // Before the page's own state changes, so that a query completed by this page has been
            // dealt with when the page shows as done.
            storeCompleteTexts();
            if (page.Error.isEmpty())
                m_progress.SetState(Page, places[index], tsDone);
            else
                m_progress.Fail(Page, places[index], page.Code, page.Error, page.Detail);
            waitWhileSuspended();
        });
    } catch (const Exception &error) {
        if (!m_stop.stop_requested())
            m_connector.DoShowMsg(error.text());
    }
    // Pages that weren't reached get this reason, which lets their queries complete. That happens
    // after a stop too, so what was read is stored.
    m_pages->GiveUp(tr("The scan ended before this page was read."));
    storeCompleteTexts();
}

void TDezariTasksDataModule::storeCompleteTexts()
{
    for (const TQueryKey query : m_pages->TakeComplete()) {
        for (const int phrase : phrasesOf(query)) {
            const int place = m_progress.PlaceOf({query.SeId, phrase});
            try {
                m_store.StoreLinks({query.SeId, phrase}, m_pages->Links(query, phrase), m_cut.contains(query));
                // For a query that the first phase finished this is the second tsDone, and the one
                // that means stored.
                m_progress.SetState(Query, place, tsDone);
            } catch (const Exception &error) {
                // Put back so that a later call can try to store it again, for instance in a
                // rescan.
                m_pages->GiveBack(query);
                m_progress.Fail(Query, place, noServersFault, error.text());
            }
        }
    }
}

} // namespace Refcore

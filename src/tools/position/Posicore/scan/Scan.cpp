#include "Posicore/scan/Scan.h"
#include "JXSEBaseDlg/ScanTask.h"
#include "JXSECmn/Common.h"
#include "JXSECmn/ThreadPool.h"
#include "Posicore/listings/ListingStore.h"
#include "Posicore/scan/ResultReader.h"
#include "Posicore/scan/uZaraziCheckLocation.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/network/HostLookup.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <future>
#include <set>

using namespace JXSEJobCmn;
using namespace std::chrono_literals;

namespace Posicore {
namespace {

constexpr auto savingInterval = 60s, listingsSavingInterval = 10s; // ranks are saved as a whole day

} // namespace

// A thread of its own drives the scan: it starts the job round after round, and saves while the job's thread reads pages.
class TScaner::Private
{
public:
    Private(TScaner &scan, TProjectStore store, TSelection selection, QDate day);

    void begin(const QList<int> &queries);
    QList<int> failedQueries() const;

    TScaner &scan;
    const TProjectStore store;
    const TSelection selection;
    const QDate day;

    mutable std::mutex guard; // of what follows, down to the job
    bool isRunning = false, isPaused = false, hasFailed = false, hasRemarks = false;
    std::stop_source stop;
    QList<std::function<void(std::stop_token)>> sideWork;
    QList<TSETaskState> states;
    std::map<int, TPartialQuery> partial;
    std::map<int, TQueryError> errors;
    QList<TQueryResult> results;
    qsizetype saved = 0; // of the results
    TScanProgress progress;
    std::shared_ptr<platform::Event> finished = std::make_shared<platform::Event>(platform::Event::Manual, true);
    TJXSEJobCmp job;
    std::thread driver;

private:
    void drive(QList<int> queries, std::vector<std::future<void>> besides);
    void ask(const QList<int> &queries);
    void keepPartialResults();
    bool isOffline(const QList<int> &asked) const;
    bool save();
    void markLocations(const QList<TQueryResult> &stored) const;
    void fail(const QString &text);
    void remark(const QString &text);
    void tell(const QString &text) const;
    std::future<void> runBeside(std::function<void(std::stop_token)> work);

    bool receive(const TSEDataRecord &page);
    void changeState(const TSEWorkProgressDetailRecord &task);
    void showProgress(const TSEWorkProgressRecord &record);
    int queryOf(int seId, int phrase, int location) const;
    const TEngine &engineOf(int query) const { return selection.Engines[query / selection.Phrases().size()]; }
    const TPhrase &keywordOf(int query) const { return selection.Phrases()[query % selection.Phrases().size()]; }

    const TResultReader m_reader;
    TSEWorkStartData m_start;
    QString m_again; // what it says of this round, unless that is the first; only changes between two
    QList<int> m_located; // ids of the engines with a location, as the job counts them
    std::set<std::pair<int, TSELocationState>> m_locationStates; // that pages of those have had; of the job's thread
    platform::Event m_roundOver{platform::Event::Automatic};
};

TScaner::Private::Private(TScaner &scan, TProjectStore givenStore, TSelection givenSelection, QDate day)
    : scan(scan), store(std::move(givenStore)), selection(std::move(givenSelection)), day(day),
      states(selection.QueryCount(), tsDone), m_reader(store.SiteUrl(), selection)
{
    SetDataStartSes(m_start, selection);
    m_start.Project = this->store.Id();
    for (const TPhrase &phrase : selection.Phrases()) {
        const QString text = selection.Report == repIndexed ? this->store.SiteUrl() : phrase.Text;
        m_start.Phrases += m_start.ToolId == toolIndexation ? zqScanUtils::WithoutStartPage(zqScanUtils::RemoveHttpSlash(text)) : text;
    }
    for (const TEngine &engine : selection.Engines) {
        if (engine.HasLocation())
            m_located += engine.Id;
    }
    job.OnReceivePage = [this](qintptr, int, const auto &, const TSEDataRecord &page, bool &enough) { enough = receive(page); };
    job.OnProgress = [this](qintptr, int task, const TSEWorkProgressRecord &record) { changeState(record.Details[task]); };
    job.OnTimeProgress = [this](qintptr, const TSEWorkProgressRecord &record) { showProgress(record); };
    job.OnShowMsg = [this](qintptr, const QString &text) { fail(text); };
    job.OnFinish = [this](qintptr) { m_roundOver.set(); };
}

int TScaner::Private::queryOf(int seId, int phrase, int location) const
{
    return selection.EngineIndex(m_located.value(location, seId)) * int(selection.Phrases().size()) + phrase;
}

void TScaner::Private::begin(const QList<int> &queries)
{
    const std::lock_guard lock(guard);
    if (isRunning)
        throw Exception(tr("The search engines are still being asked."));
    if (std::ranges::any_of(queries, [&](int query) { return query < 0 || query >= states.size(); }))
        throw Exception(tr("The profile has no such query."));
    isRunning = true;
    isPaused = hasFailed = hasRemarks = false;
    stop = {};
    finished = std::make_shared<platform::Event>(platform::Event::Manual);
    progress = {.Tasks = int(queries.size()), .Status = {}};
    for (const int query : queries)
        states[query] = tsWaiting;
    std::vector<std::future<void>> besides;
    for (auto &work : std::exchange(sideWork, {}))
        besides.push_back(runBeside(std::move(work)));
    // The former driver may still be in OnFinish, which may be where this call comes from.
    driver = std::thread([this, queries, besides = std::move(besides), former = std::move(driver), over = finished]() mutable {
        if (former.joinable())
            former.join();
        drive(queries, std::move(besides));
        over->set();
    });
}

// The future is ready when the work has ended or the pool has dropped it.
std::future<void> TScaner::Private::runBeside(std::function<void(std::stop_token)> work)
{
    const auto ended = std::make_shared<std::promise<void>>();
    JXSECmn::ThrdPool().Async([this, work = std::move(work), token = stop.get_token(), ended] {
        try {
            if (!token.stop_requested())
                work(token);
        } catch (const Abort &) {
        } catch (...) {
            if (!token.stop_requested())
                remark(platform::currentExceptionText());
        }
    });
    return ended->get_future();
}

void TScaner::Private::drive(QList<int> queries, std::vector<std::future<void>> besides)
{
    try {
        const int rounds = std::max(1, JXSECmn::GetRetryConnect());
        for (int round = 1; round <= rounds && !queries.isEmpty(); ++round) {
            m_again = round > 1 ? tr("Asking again what failed (%1 of %2).").arg(round).arg(rounds) + u' ' : QString();
            ask(queries);
            queries = stop.stop_requested() || isOffline(queries) ? QList<int>() : failedQueries();
        }
    } catch (...) {
        fail(platform::currentExceptionText());
    }
    keepPartialResults();
    const bool isSaved = save();
    for (const auto &work : besides)
        work.wait();
    {
        const std::lock_guard lock(guard);
        hasFailed |= !isSaved;
        for (TSETaskState &state : states)
            state = state == tsFailed ? tsFailed : tsDone; // nothing more is to come for those that were left
        isRunning = isPaused = false;
    }
    try {
        if (scan.OnStopped && scan.Outcome() == soStopped)
            scan.OnStopped();
        if (scan.OnFinish)
            scan.OnFinish();
    } catch (...) {
        JXSECmn::MexUnError(platform::currentExceptionText());
    }
}

// Not one host was found.
bool TScaner::Private::isOffline(const QList<int> &asked) const
{
    const std::lock_guard lock(guard);
    return std::ranges::all_of(asked, [this](int query) {
        const auto error = errors.find(query);
        return error != errors.end() && platform::isUnknownHost(error->second.Code);
    });
}

void TScaner::Private::ask(const QList<int> &queries)
{
    m_start.Interactive = scan.Interactive;
    m_start.Retry.clear();
    for (const int query : queries) {
        const TEngine &engine = engineOf(query);
        m_start.Retry.append({engine.SeId, int(query % selection.Phrases().size()), int(m_located.indexOf(engine.Id))});
    }
    {
        const std::lock_guard lock(guard);
        if (stop.stop_requested())
            return;
        for (const int query : queries)
            states[query] = tsWaiting;
        progress.Done = progress.Tasks - int(queries.size());
        job.Start(m_start, isPaused);
    }
    while (!platform::waitFor(m_roundOver, selection.HasListings() ? listingsSavingInterval : savingInterval, platform::Serve::Calls))
        save();
    job.Stop(true);
    // What a stop or the job's own trouble has kept from being tried again still stands as failed.
    const std::lock_guard lock(guard);
    for (const auto &[query, error] : errors)
        states[query] = tsFailed;
}

void TScaner::Private::keepPartialResults()
{
    const std::lock_guard lock(guard);
    for (const auto &[query, error] : errors) {
        const auto read = partial.find(query); // stays: a rescan goes on from there
        if (const auto known = read == partial.end() ? std::nullopt : m_reader.SoFar(read->second))
            results += *known;
    }
}

QList<int> TScaner::Private::failedQueries() const
{
    const std::lock_guard lock(guard);
    QList<int> queries;
    for (const auto &[query, error] : errors)
        queries += query;
    return queries;
}

// What can't be saved now is tried again the next time.
bool TScaner::Private::save()
{
    const QList<TQueryResult> unsaved = scan.Results(int(saved));
    try {
        if (selection.HasListings())
            StoreListings(store, selection.Report, day, unsaved);
        else
            store.StoreResults(selection.Report, day, unsaved);
        saved += unsaved.size();
        markLocations(unsaved);
        return true;
    } catch (...) {
        tell(tr("The results could not be saved: %1").arg(platform::currentExceptionText()));
        return false;
    }
}

void TScaner::Private::markLocations(const QList<TQueryResult> &stored) const
{
    std::set<int> used;
    for (const TQueryResult &result : stored) {
        if (result.Engine > 0)
            used.insert(result.Engine);
    }
    if (used.empty())
        return;
    store.ProfileChange([&](TProfileDocument &document) {
        for (TLocation location : document.Locations()) {
            if (used.contains(location.Id) && !std::exchange(location.HasResults, true))
                document.PutLocation(location);
        }
    });
}

void TScaner::Private::fail(const QString &text)
{
    {
        const std::lock_guard lock(guard);
        hasFailed = true;
    }
    tell(text);
}

void TScaner::Private::remark(const QString &text)
{
    {
        const std::lock_guard lock(guard);
        hasRemarks = true;
    }
    if (scan.OnRemark)
        scan.OnRemark(text);
    else
        tell(text);
}

void TScaner::Private::tell(const QString &text) const
{
    if (scan.OnMessage)
        scan.OnMessage(text);
    else
        JXSECmn::MexError(text);
}

bool TScaner::Private::receive(const TSEDataRecord &page)
{
    const int query = queryOf(page.SeId, page.PhraseIndex, page.LocationIndex);
    const TEngine &engine = engineOf(query);
    if (engine.HasLocation() && m_locationStates.insert({engine.Id, page.LocationState}).second
        && SeLocationInfo()->getState(engine.SeId, engine.Location) != page.LocationState)
        MexLocationSetMode({store.Id(), selection.Report, selection.Profile.Id}, engine.SeId, page.LocationState, engine.Location);
    const std::lock_guard lock(guard);
    if (page.Page == 1 || !partial.contains(query))
        partial[query] = m_reader.Begin(engine.Id, keywordOf(query).Id);
    return m_reader.Read(partial[query], page);
}

void TScaner::Private::changeState(const TSEWorkProgressDetailRecord &task)
{
    const int query = queryOf(task.SeId, task.PhraseIndex, task.LocationIndex);
    std::unique_lock lock(guard);
    states[query] = task.State;
    progress.Done += task.State == tsDone || task.State == tsFailed;
    if (task.State == tsDone) {
        errors.erase(query);
        if (const auto complete = partial.extract(query))
            results += std::move(complete.mapped().Result);
        else if (selection.Report == repCompetitorsIndexed) // an answer of an engine that doesn't tell the number
            results += TQueryResult{.Engine = engineOf(query).Id, .Keyword = keywordOf(query).Id, .Total = -1};
    } else if (task.State == tsFailed) {
        const TQueryError error{engineOf(query), keywordOf(query).Id, m_start.Phrases[task.PhraseIndex], task.ErrorCode, task.ErrorMessage, task.ErrorDetail};
        errors[query] = error;
        lock.unlock();
        if (scan.OnQueryFailed)
            scan.OnQueryFailed(error);
    }
}

void TScaner::Private::showProgress(const TSEWorkProgressRecord &record)
{
    std::unique_lock lock(guard);
    const TScanProgress now = progress = {progress.Tasks, progress.Done, record.BytesCache, record.BytesInternet, m_again + record.StatusText};
    lock.unlock();
    if (scan.OnProgress)
        scan.OnProgress(now);
}

TScaner::TScaner(TProjectStore store, TSelection selection, QDate day)
    : d(std::make_unique<Private>(*this, std::move(store), std::move(selection), day))
{
}

TScaner::~TScaner()
{
    Stop(true);
    if (d->driver.joinable())
        d->driver.join();
}

void TScaner::AddSideWork(std::function<void(std::stop_token)> work)
{
    const std::lock_guard lock(d->guard);
    d->sideWork += std::move(work);
}

void TScaner::Start(const QList<int> &queries)
{
    if (d->selection.EmptyProfile())
        throw Exception(tr("There is nothing to scan: the profile lacks search engines, keywords or competitors."));
    QList<int> all(d->selection.QueryCount());
    std::iota(all.begin(), all.end(), 0);
    d->begin(queries.isEmpty() ? all : queries);
}

void TScaner::RescanErrors()
{
    d->begin(d->failedQueries());
}

void TScaner::Stop(bool wait)
{
    std::unique_lock lock(d->guard);
    std::stop_source stop = d->isRunning ? d->stop : std::stop_source();
    lock.unlock();
    stop.request_stop(); // calls whatever side work has attached to it
    lock.lock();
    d->job.Stop(false);
    lock.unlock();
    if (wait)
        Wait();
}

void TScaner::Pause()
{
    const std::lock_guard lock(d->guard);
    d->isPaused = d->isRunning;
    d->job.Suspend();
}

void TScaner::Resume()
{
    const std::lock_guard lock(d->guard);
    d->isPaused = false;
    d->job.Resume();
}

bool TScaner::Wait(platform::Timeout limit)
{
    std::unique_lock lock(d->guard);
    const auto finished = d->finished;
    lock.unlock();
    return platform::waitFor(*finished, limit, platform::Serve::Calls);
}

bool TScaner::IsScan() const
{
    const std::lock_guard lock(d->guard);
    return d->isRunning;
}

bool TScaner::HasStored() const
{
    return d->saved > 0 && d->saved == Results().size();
}

QDate TScaner::Day() const
{
    return d->day;
}

const TProjectStore &TScaner::Store() const
{
    return d->store;
}

const TSelection &TScaner::Selection() const
{
    return d->selection;
}

TScanProgress TScaner::Progress() const
{
    const std::lock_guard lock(d->guard);
    return d->progress;
}

QList<TSETaskState> TScaner::States() const
{
    const std::lock_guard lock(d->guard);
    return d->states;
}

QList<TQueryResult> TScaner::Results(int from) const
{
    const std::lock_guard lock(d->guard);
    return d->results.mid(from);
}

QList<TQueryError> TScaner::Errors() const
{
    const std::lock_guard lock(d->guard);
    QList<TQueryError> errors;
    for (const auto &[query, error] : d->errors)
        errors += error;
    return errors;
}

Ref<IJXSEJob> TScaner::Job() const
{
    return d->job.GetJXSEJobInterface();
}

TScanOutcome TScaner::Outcome() const
{
    const std::lock_guard lock(d->guard);
    return d->stop.stop_requested() ? soStopped : d->hasFailed ? soFailed : d->errors.empty() && !d->hasRemarks ? soDone : soQueriesFailed;
}

QString TQueryError::Text() const
{
    return tr("Search engine: %1 (%2), Query: %3, Error code: %4, Error message: %5.")
        .arg(Engine.Name, QString::number(Engine.Id), Keyword, QString::number(Code), Message.endsWith(u'.') ? Message.chopped(1) : Message);
}

QString TScanProgress::Text() const
{
    const QLocale locale;
    return tr("Tasks: %1, completed: %2 (%3%).\nData read from cache: %4 bytes. Data requested from Internet: %5 bytes.")
        .arg(locale.toString(Tasks), locale.toString(Done), locale.toString(Tasks ? 100.0 * Done / Tasks : 0.0, 'f', 2),
             locale.toString(BytesCache), locale.toString(BytesInternet));
}

void ReportToTask(TScaner &scan, const Ref<IInterface> &task)
{
    const std::weak_ptr<IInterface> owner = task; // of the scan
    scan.OnMessage = [owner](const QString &text) { jxplugincommon::TellTask(owner.lock(), text, core::LogError); };
    scan.OnRemark = [owner](const QString &text) { jxplugincommon::TellTask(owner.lock(), text, core::LogInformation); };
    scan.OnStopped = [owner] { jxplugincommon::TellTask(owner.lock(), jxplugincommon::StoppedText(), core::LogInformation); };
    scan.OnProgress = [owner](const TScanProgress &progress) {
        const int percent = progress.Tasks ? progress.Done * 100 / progress.Tasks : 0;
        jxplugincommon::EventChannelNotify(u"task::process"_qs, owner.lock(), percent, progress.Status);
    };
    scan.OnQueryFailed = [owner, told = 0](const TQueryError &error) mutable {
        JXSEBaseDlg::TellTaskFailure(owner.lock(), ++told, error.Text(), error.Detail);
    };
}

} // namespace Posicore

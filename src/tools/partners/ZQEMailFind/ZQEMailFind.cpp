// The engine: a thread that keeps a few sites' jobs on the host's queue, and tells how they end.
#include "ZQEMailFind/SiteScanner.h"
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include <condition_variable>
#include <deque>
#include <thread>

using namespace std::chrono_literals;
using namespace Qt::StringLiterals;

namespace ZQEMailFind {
namespace {

using Status = TZQEMailFindSiteStatus;
using Clock = std::chrono::steady_clock;

QStringList sitesOf(const TZQEMailFindConfig &config)
{
    if (config.SelectedSites.isEmpty())
        return config.Sites;
    QStringList sites = config.SelectedSites;
    sites.removeIf([&](const QString &site) {
        return config.SkippedSites.contains(site, Qt::CaseInsensitive) || !config.Sites.contains(site, Qt::CaseInsensitive);
    });
    return sites;
}

// What a run's thread, its jobs and the caller share.
struct Run
{
    Run(const TZQEMailFindConfig &settings, const TZQEMailFindEvents &handlers) : config(settings), events(handlers) {}

    const TZQEMiniMailFindConfig config;
    const TZQEMailFindEvents events;
    std::stop_source stop;
    platform::Event ended{platform::Event::Manual};

    std::mutex guard; // of what follows
    std::condition_variable changed;
    bool suspended = false;
    std::deque<std::pair<int, TZQEMailFindSiteRecord>> finished; // not yet told
    TZQEMailFindProgressRecord progress;                         // only the run's thread changes it

    void change(const std::function<void()> &how)
    {
        const std::lock_guard lock(guard);
        how();
        changed.notify_all();
    }
};

// Reports when the queue lets go of it, so that also a job that never ran has an end.
class TDoHTTPJob : public Object<core::IJob>
{
public:
    TDoHTTPJob(const std::shared_ptr<Run> &run, int site) : m_run(run), m_site(site), m_url(run->progress.SiteUrls.at(site)) {}
    ~TDoHTTPJob() override
    {
        m_run->change([this] { m_run->finished.emplace_back(m_site, m_result); });
    }
    void DoRun(zqBase::TBaseThread &, const QVariant &) override
    {
        try {
            m_result = TMyScanner(m_url, m_run->config, m_run->stop.get_token()).Start();
        } catch (...) {
            m_result = {.Error = {-1, platform::currentExceptionText()}, .Status = Status::Failed};
        }
    }

private:
    const std::shared_ptr<Run> m_run;
    const int m_site;
    const QString m_url;
    TZQEMailFindSiteRecord m_result{.Status = Status::Stopped};
};

class TZQEMailFindMainThread
{
public:
    explicit TZQEMailFindMainThread(const std::shared_ptr<Run> &run) : m_run(run), m_events(run->events), m_progress(run->progress) {}
    void Execute();

private:
    template<class Event, class... Arguments>
    void raise(const Event &event, const Arguments &...arguments);
    bool canBegin() const;
    void go();
    void beginHttpTask(int site);
    void endSite(int site, TZQEMailFindSiteRecord result);
    void recalcProgress();
    core::JobGroup group() const { return core::JobGroup(m_run.get()); }

    const std::shared_ptr<Run> m_run;
    const TZQEMailFindEvents &m_events;
    TZQEMailFindProgressRecord &m_progress;
    const Ref<core::IJobManager> m_queue = core::manager<core::IJobManager>(u"jobqueue"_s);
    int m_next = 0, m_running = 0;
    std::deque<Clock::time_point> m_finishTimes; // of the last sites
    QString m_failure;                           // of a handler
};

template<class Event, class... Arguments>
void TZQEMailFindMainThread::raise(const Event &event, const Arguments &...arguments)
{
    try {
        if (event && m_run->config.Options.SyncEvents)
            platform::callMain([&] { event(arguments...); });
        else if (event)
            event(arguments...);
    } catch (...) {
        if (m_failure.isEmpty())
            m_failure = platform::currentExceptionText();
        m_run->stop.request_stop();
    }
}

void TZQEMailFindMainThread::Execute()
{
    raise(m_events.OnStartEvent);
    m_run->change([this] { recalcProgress(); });
    raise(m_events.OnTimeProgressEvent, m_progress);
    go();
    m_run->change([this] {
        m_progress.DoneCount = m_progress.SiteCount;
        m_progress.Percent = 100;
        m_progress.RemainingTime = {};
        m_progress.StatusText.clear();
    });
    if (const QString failure = m_failure; !failure.isEmpty())
        raise(m_events.OnShowMsgEvent, failure);
    raise(m_events.OnFinishEvent);
}

bool TZQEMailFindMainThread::canBegin() const
{
    return !m_run->stop.stop_requested() && !m_run->suspended && m_next < m_progress.SiteCount
        && m_running < std::max(1, m_run->config.Options.MaxParallelSites);
}

void TZQEMailFindMainThread::go()
{
    const std::stop_callback cancel(m_run->stop.get_token(), [this] {
        m_queue->Cancel(group());
        m_run->change([] {});
    });
    const auto isOver = [this] { return !m_running && (m_run->stop.stop_requested() || m_next == m_progress.SiteCount); };
    for (;;) {
        std::unique_lock lock(m_run->guard);
        const auto before = Clock::now();
        const bool isPaused = m_run->suspended && !m_running;
        const bool hasWork = m_run->changed.wait_for(lock, 4s, [&] { return !m_run->finished.empty() || canBegin() || isOver(); });
        for (Clock::time_point &time : m_finishTimes) // a pause says nothing of the time that is left
            time += isPaused ? Clock::now() - before : Clock::duration();
        if (isOver())
            return;
        if (!hasWork) {
            recalcProgress();
            lock.unlock();
            raise(m_events.OnTimeProgressEvent, m_progress);
        } else if (m_run->finished.empty()) {
            lock.unlock();
            beginHttpTask(m_next++);
        } else {
            const auto [site, result] = m_run->finished.front();
            m_run->finished.pop_front();
            lock.unlock();
            endSite(site, result);
        }
    }
}

void TZQEMailFindMainThread::beginHttpTask(int site)
{
    ++m_running;
    m_run->change([&] { m_progress.SiteData[site] = {.Status = Status::Running, .StartTime = QDateTime::currentDateTime()}; });
    m_queue->AddJob(group(), std::make_shared<TDoHTTPJob>(m_run, site));
    raise(m_events.OnProgressEvent, site, m_progress);
}

void TZQEMailFindMainThread::endSite(int site, TZQEMailFindSiteRecord result)
{
    --m_running;
    m_finishTimes.push_back(Clock::now());
    if (m_finishTimes.size() > 15)
        m_finishTimes.pop_front();
    result.StartTime = m_progress.SiteData.at(site).StartTime;
    result.FinishTime = QDateTime::currentDateTime();
    m_run->change([&] {
        m_progress.SiteData[site] = result;
        m_progress.ReceivedBytes += result.Status == Status::Found ? result.ReceivedBytes : 0;
        ++m_progress.DoneCount;
        recalcProgress();
    });
    if (result.Status == Status::Found)
        raise(m_events.OnReceiveEmailsEvent, site, m_progress);
    raise(m_events.OnTimeProgressEvent, m_progress);
    raise(m_events.OnProgressEvent, site, m_progress);
}

void TZQEMailFindMainThread::recalcProgress()
{
    using std::chrono::duration_cast;
    m_progress.Percent = float(m_progress.DoneCount) * 100 / float(m_progress.SiteCount);
    QString left = tr("calculating...");
    if (!m_finishTimes.empty()) {
        const auto forEach = (Clock::now() - m_finishTimes.front()) / m_finishTimes.size();
        m_progress.RemainingTime = duration_cast<std::chrono::milliseconds>(forEach * (m_progress.SiteCount - m_progress.DoneCount));
        const qint64 minutes = duration_cast<std::chrono::minutes>(m_progress.RemainingTime).count();
        left = minutes ? tr("%1 h %2 min").arg(minutes / 60).arg(minutes % 60) : tr("less than a minute");
    }
    m_progress.StatusText = tr("Searching for addresses since %1. Time left: %2").arg(m_progress.StartTime.toString(u"h:mm"), left);
}

class TZQEMailFind : public Object<IZQEMailFindScanner>
{
public:
    ~TZQEMailFind() override { Stop(true); }

    void Start(const TZQEMailFindConfig &config, const TZQEMailFindEvents &events, bool startSuspended) override
    {
        const std::lock_guard lock(m_guard);
        if (m_run && !m_run->ended.isSet())
            throw Exception(tr("The search for e-mail addresses is running already."));
        const QStringList sites = sitesOf(config);
        if (sites.isEmpty())
            throw Exception(tr("There is no site to search for e-mail addresses."));
        m_run = std::make_shared<Run>(config, events);
        m_run->suspended = startSuspended;
        m_run->progress = {.SiteCount = int(sites.size()), .SiteData = QList<TZQEMailFindSiteRecord>(sites.size()),
                           .StartTime = QDateTime::currentDateTime(), .SiteUrls = sites};
        m_thread = std::jthread([run = m_run] {
            TZQEMailFindMainThread(run).Execute();
            run->ended.set();
        });
    }
    void Suspend() override
    {
        withRun([](Run &run) { run.suspended = true; });
    }
    void Resume() override
    {
        withRun([](Run &run) { run.suspended = false; });
    }
    void Stop(bool wait) override
    {
        if (const auto run = lastRun())
            run->stop.request_stop();
        if (wait)
            Wait();
    }
    void Wait() override
    {
        if (const auto run = lastRun())
            platform::waitFor(run->ended, {}, platform::Serve::Calls);
    }
    bool IsSuspended() const override
    {
        bool suspended = false;
        withRun([&](Run &run) { suspended = run.suspended; });
        return suspended;
    }
    TZQEMailFindCurrentStatus GetCurrentStatus() const override
    {
        using enum TZQEMailFindCurrentStatus;
        const auto run = lastRun();
        return !run || run->ended.isSet() ? Idle : run->stop.stop_requested() ? Stopping : Running;
    }
    TZQEMailFindProgressRecord ReadProgressData() const override
    {
        TZQEMailFindProgressRecord progress;
        withRun([&](Run &run) { progress = run.progress; });
        return progress;
    }
    void ClearProgressData() override
    {
        const std::lock_guard lock(m_guard);
        if (m_run && !m_run->ended.isSet())
            throw Exception(tr("The results can't be cleared while the search is running."));
        m_run.reset();
    }
    TLookups Lookups() const override
    {
        const TLookupHosts hosts = TLookupHosts::Read();
        return {!hosts.SiteDetails.isEmpty(), !hosts.Ripe.isEmpty() || !hosts.Apnic.isEmpty()};
    }

private:
    std::shared_ptr<Run> lastRun() const
    {
        const std::lock_guard lock(m_guard);
        return m_run;
    }
    void withRun(const std::function<void(Run &)> &use) const
    {
        if (const auto run = lastRun())
            run->change([&] { use(*run); });
    }

    mutable std::mutex m_guard; // of what follows
    std::shared_ptr<Run> m_run;
    std::jthread m_thread;
};

} // namespace
} // namespace ZQEMailFind

Ref<IInterface> GetTZQEObject()
{
    return std::make_shared<ZQEMailFind::TZQEMailFind>();
}

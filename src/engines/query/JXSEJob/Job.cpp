#include "JXSEJobCmn/Job.h"
#include "framework/contracts/Hubcfg.h"
#include "JXSEJob/Run.h"
#include "platform/objects/Text.h"

using namespace JXSEJobCmn;
using platform::Serve;

namespace JXSEJob {

namespace {

constexpr qint64 longestCache = 512 << 20;

class Job : public TJXSEObject
{
public:
    explicit Job(const TSEJobEvents &events) : m_handlers(events) {}
    ~Job() override
    {
        Stop(true);
        if (m_thread.joinable())
            m_thread.join();
    }
    void Start(const TSEWorkStartData &start, bool suspended) override;
    void Stop(bool wait) override;
    void Suspend() override { setSuspended(true); }
    void Resume() override { setSuspended(false); }
    bool IsSuspended() const override
    {
        const std::lock_guard lock(m_guard);
        return m_status == jsQuerying && m_context->suspended;
    }
    TSEJobStatus GetCurrentStatus() const override
    {
        const std::lock_guard lock(m_guard);
        return m_status;
    }
    Ref<IJXSEJob> GetJXSEJobInterface() const override { return m_scan.progress; }

private:
    void waitForFinish(std::unique_lock<std::mutex> &lock);
    void setSuspended(bool on);
    void run(const QList<int> &tasks);
    void ask(const QList<int> &tasks);
    void connect();

    mutable std::mutex m_guard; // of the next three
    TSEJobStatus m_status = jsIdle;
    std::shared_ptr<RunContext> m_context;
    std::thread m_thread;
    std::shared_ptr<PageCache> m_cache; // opening it takes longer than reading a page
    Scan m_scan;
    Handlers m_handlers;
};

void Job::Start(const TSEWorkStartData &start, bool suspended)
{
    std::unique_lock lock(m_guard);
    while (m_status != jsIdle) {
        if (m_status == jsQuerying || m_handlers.isInside())
            throw Exception(tr("The search engines are still being asked."));
        waitForFinish(lock);
    }
    if (m_thread.joinable())
        m_thread.join(); // it needs the lock no more
    m_context = std::make_shared<RunContext>();
    m_context->suspended = suspended;
    m_handlers.tag = start.Tag;
    m_handlers.onMainThread = start.MainThreadEvents;
    m_thread = std::thread([this, tasks = m_scan.plan(start)] { run(tasks); });
    m_status = jsQuerying;
}

void Job::Stop(bool wait)
{
    std::unique_lock lock(m_guard);
    if (m_status == jsIdle)
        return;
    m_status = jsStopping;
    m_context->stopped = true;
    m_context->changed.set();
    if (wait)
        waitForFinish(lock);
}

// Waits for the end of this run; when it returns another one may have begun.
void Job::waitForFinish(std::unique_lock<std::mutex> &lock)
{
    const auto context = m_context;
    lock.unlock();
    platform::waitFor(context->finished, {}, Serve::Calls);
    lock.lock();
}

void Job::setSuspended(bool on)
{
    const std::lock_guard lock(m_guard);
    if (m_status != jsQuerying)
        return;
    m_context->suspended = on;
    m_context->changed.set();
}

void Job::run(const QList<int> &tasks)
{
    const TSEJobEvents &events = m_handlers.events;
    while (m_context->suspended && !m_context->stopped)
        platform::waitFor(m_context->changed, {}, Serve::Calls);
    static const std::atomic<bool> never = false;
    m_handlers.notify(never, events.OnStart);
    try {
        ask(tasks);
    } catch (...) {
        m_handlers.notify(m_context->stopped, events.OnShowMsg, platform::currentExceptionText());
    }
    {
        const std::lock_guard lock(m_guard);
        m_status = jsStopping;
    }
    m_handlers.notify(never, events.OnFinish);
    const std::lock_guard lock(m_guard);
    m_status = jsIdle;
    m_context->finished.set();
}

void Job::ask(const QList<int> &tasks)
{
    const TSEWorkStartData &start = m_scan.start;
    if (start.SeIds.isEmpty() && start.Locations.isEmpty())
        throw Exception(tr("No search engines specified."));
    if (start.ByPages && start.Pages < 1)
        throw Exception(tr("Invalid number of search engine results pages to scan: %1.").arg(start.Pages));
    connect();
    askEngines(m_scan, tasks, m_handlers, m_context);
    try {
        if (m_context->cache && !m_context->stopped)
            m_context->cache->trim(longestCache);
    } catch (const Exception &error) { // the results are there all the same
        qWarning("%s", error.what());
    }
}

void Job::connect()
{
    m_context->connection = Hubcfg::UserConnection();
    m_context->askLogin = m_scan.start.Interactive;
    try {
        if (!m_cache)
            m_cache = PageCache::open();
        m_context->cache = m_cache;
    } catch (const Exception &error) { // the engines answer without it
        qWarning("%s", error.what());
    }
}

} // namespace
} // namespace JXSEJob

extern "C" std::unique_ptr<JXSEJobCmn::TJXSEObject> GetTJXSEObject(const JXSEJobCmn::TSEJobEvents &events)
{
    return std::make_unique<JXSEJob::Job>(events);
}

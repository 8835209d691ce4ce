/*
 * Runs the jobs of numbered groups on worker threads that are made on demand, up to a limit of
 * busy ones. AddJob queues a job in its group and calls startWorkers, which makes or wakes a
 * worker; the worker asks nextGroup whose turn it is, takes that group's first unpaused job and
 * runs its steps with the lock released. One mutex guards the groups, the turn and the counters.
 * m_waiting must be corrected with each change of a queue or flag, since workers start and sleep
 * by it.
 */
#include "jobqueue/Queue.h"
#include "core/Corebase.h"
#include "platform/objects/Exception.h"
#include "zqBase/BaseThread.h"
#include <algorithm>
#include <deque>
#include <set>

namespace jobqueue {

using core::JobCounts;
using core::JobGroup;
using zqBase::TBaseThread;

namespace {

struct TJob
{
    // Counted up from 1 across the groups, and not empty: an empty id means "no particular job" in
    // a call and "refused" as a result.
    QString id;
    Ref<core::IJob> job;
    QVariant beforeRunData, runData, afterRunData;
    bool paused = false;
};

struct TGroup
{
    JobGroup number;
    QByteArray name; // decimal: the groups take turns in the order of these texts
    std::deque<TJob> queued;
    // Borrowed from m_workers, which keeps its threads until the queue ends.
    std::vector<TBaseThread *> running;
    bool cancelled = false; // takes no job and starts none until it is empty

    auto firstWaiting()
    {
        return cancelled ? queued.end() : std::find_if(queued.begin(), queued.end(), [](const TJob &job) { return !job.paused; });
    }
    int waiting() const
    {
        return cancelled ? 0 : int(std::count_if(queued.begin(), queued.end(), [](const TJob &job) { return !job.paused; }));
    }
};

class TJobQueue : public core::TBaseManager<core::IJobManager>
{
public:
    explicit TJobQueue(int capacity) : m_capacity(size_t(std::max(capacity, 1))) {}
    ~TJobQueue() override;

    QString AddJob(JobGroup group, const Ref<core::IJob> &job, const QVariant &beforeRunData, const QVariant &runData,
                   const QVariant &afterRunData) override;
    void Pause(JobGroup group, const QString &job) override;
    void Resume(JobGroup group, const QString &job) override;
    void Cancel(JobGroup group, const QString &job) override;
    JobCounts Counts(JobGroup group) const override;
    std::shared_ptr<void> LendPlace() override;

private:
    using Groups = std::vector<std::unique_ptr<TGroup>>;
    Groups::const_iterator place(const QByteArray &name) const;
    TGroup &groupFor(JobGroup number);
    void removeIfEmpty(const TGroup &group);
    size_t places() const { return m_capacity + m_lent; }
    TGroup *nextGroup();
    void startWorkers();
    void work(TBaseThread &thread);

    const size_t m_capacity;
    mutable std::mutex m_guard; // of all that follows; no job's code runs under it
    std::condition_variable m_changed;
    Groups m_groups; // by name
    size_t m_current = 0;
    int m_waiting = 0; // jobs that could start now
    std::set<JobGroup> m_pausedGroups;
    std::vector<std::unique_ptr<TBaseThread>> m_workers;
    // A worker counts as idle from its creation, before it first gets the lock. Each lent place
    // raises the limit of busy workers by one.
    size_t m_idle = 0, m_lent = 0;
    quint64 m_lastId = 0;
    bool m_closing = false;
};

// DoRun is skipped when DoBeforeRun threw, but DoAfterRun comes in either case. Abort ends a step
// without a warning.
void run(TBaseThread &thread, const TJob &job)
{
    const auto done = [&](auto step, const QVariant &data) {
        try {
            ((*job.job).*step)(thread, data);
            return true;
        } catch (const Abort &) {
        } catch (...) {
            qWarning("A job failed: %s", qPrintable(platform::currentExceptionText()));
        }
        return false;
    };
    if (thread.GetStopped())
        return; // cancelled before it began
    if (done(&core::IJob::DoBeforeRun, job.beforeRunData))
        done(&core::IJob::DoRun, job.runData);
    done(&core::IJob::DoAfterRun, job.afterRunData);
}

TJobQueue::~TJobQueue()
{
    Cancel(0, {});
    {
        // Since Cancel let go of the lock, a running job may have added one to a fresh group, so
        // each worker is stopped here. Setting m_closing under the lock keeps a worker from
        // missing it just before it waits.
        const std::lock_guard lock(m_guard);
        m_closing = true;
        for (const auto &worker : m_workers)
            worker->Stop();
    }
    m_changed.notify_all();
    // Needs the lock to be free, because the workers take it to leave work().
    m_workers.clear();
}

// Lower bound in text order, so "10" < "1911" < "9". It may give the next group or the end, so
// whoever isn't sure that the group exists must compare the number.
TJobQueue::Groups::const_iterator TJobQueue::place(const QByteArray &name) const
{
    return std::lower_bound(m_groups.begin(), m_groups.end(), name, [](const auto &group, const auto &n) { return group->name < n; });
}

// With group 9 alone and m_current 0, adding 10 inserts at index 0 and moves m_current to 1: it is
// still 9's turn.
TGroup &TJobQueue::groupFor(JobGroup number)
{
    const QByteArray name = QByteArray::number(qulonglong(number));
    auto found = place(name);
    if (found == m_groups.end() || (*found)->number != number) {
        // The turn stays with the group that has it.
        if (!m_groups.empty() && size_t(found - m_groups.begin()) <= m_current)
            ++m_current;
        found = m_groups.insert(found, std::make_unique<TGroup>(TGroup{number, name, {}, {}}));
    }
    return **found;
}

// Ends the cancelled state too, as a later job gets a fresh group. Erasing before m_current shifts
// the rest down; without the decrement a group would miss its turn.
void TJobQueue::removeIfEmpty(const TGroup &group)
{
    if (!group.queued.empty() || !group.running.empty())
        return;
    const auto found = place(group.name);
    if (size_t(found - m_groups.begin()) < m_current)
        --m_current;
    m_groups.erase(found);
}

// The groups take turns, whether they have something to start or not.
TGroup *TJobQueue::nextGroup()
{
    // A positive m_waiting means that some group has a job to start, so the search ends. Were the
    // count too high, this would spin under the lock.
    while (m_waiting && m_workers.size() - m_idle < places()) {
        if (m_current >= m_groups.size())
            m_current = 0;
        TGroup &group = *m_groups[m_current++];
        if (group.firstWaiting() != group.queued.end())
            return &group;
    }
    return nullptr;
}

void TJobQueue::startWorkers()
{
    // With 3 jobs waiting, 1 idle worker, 2 workers and 4 places, two more threads are made.
    while (size_t(m_waiting) > m_idle && m_workers.size() < places()) {
        auto &worker = m_workers.emplace_back(std::make_unique<TBaseThread>());
        worker->StopMode = zqBase::smSuspend;
        worker->OnRun = [this](TBaseThread &thread) {
            work(thread);
            thread.Terminate();
        };
        ++m_idle;
        worker->Start();
    }
    // One wake-up is enough: the worker that takes a job calls this again and wakes the next.
    if (m_waiting && m_idle)
        m_changed.notify_one();
}

void TJobQueue::work(TBaseThread &thread)
{
    std::unique_lock lock(m_guard);
    while (!m_closing) {
        TGroup *group = nextGroup();
        if (!group) {
            m_changed.wait(lock);
            continue;
        }
        const auto first = group->firstWaiting();
        TJob job = std::move(*first);
        group->queued.erase(first);
        // This entry keeps the group from being removed while the lock is off; the pointer stays
        // good because m_groups holds the groups by unique_ptr.
        group->running.push_back(&thread);
        thread.Start(); // it may still be stopped from its last job
        --m_waiting;
        --m_idle;
        startWorkers();
        lock.unlock();
        run(thread, job);
        job = {}; // who sees the group empty may count on its jobs being gone
        lock.lock();
        ++m_idle;
        std::erase(group->running, &thread);
        removeIfEmpty(*group);
    }
}

QString TJobQueue::AddJob(JobGroup number, const Ref<core::IJob> &job, const QVariant &beforeRunData, const QVariant &runData,
                          const QVariant &afterRunData)
{
    const std::lock_guard lock(m_guard);
    TGroup &group = groupFor(number);
    if (group.cancelled || m_closing)
        return {};
    const bool paused = m_pausedGroups.contains(number);
    group.queued.push_back({QString::number(++m_lastId), job, beforeRunData, runData, afterRunData, paused});
    if (!paused) {
        ++m_waiting;
        startWorkers();
    }
    return group.queued.back().id;
}

// The number is remembered even if the group has no jobs yet or one job is named, so jobs added to
// it later start paused. Running jobs go on.
void TJobQueue::Pause(JobGroup number, const QString &id)
{
    const std::lock_guard lock(m_guard);
    m_pausedGroups.insert(number);
    for (const auto &group : m_groups) {
        if (number && group->number != number)
            continue;
        // Taken out before the flags change and put back after, which keeps m_waiting the sum over
        // the groups.
        m_waiting -= group->waiting();
        for (TJob &job : group->queued)
            job.paused |= id.isEmpty() || job.id == id;
        m_waiting += group->waiting();
    }
}

void TJobQueue::Resume(JobGroup number, const QString &id)
{
    const std::lock_guard lock(m_guard);
    size_t seen = 0;
    for (const auto &group : m_groups) {
        if (number && group->number != number)
            continue;
        m_waiting -= group->waiting();
        for (TJob &job : group->queued)
            job.paused &= !id.isEmpty() && job.id != id;
        m_waiting += group->waiting();
        seen += group->queued.size() + group->running.size();
    }
    // If the group has a single job, resuming by id counts as resuming the group. With one of
    // three resumed, the remembered pauses of all groups are dropped, while the other two jobs
    // keep their own flag.
    if (number && (id.isEmpty() || seen == 1))
        m_pausedGroups.erase(number);
    else
        m_pausedGroups.clear();
    startWorkers();
}

void TJobQueue::Cancel(JobGroup number, const QString &id)
{
    std::vector<TJob> removed; // their destructors run when the lock is free
    const std::lock_guard lock(m_guard);
    // Backwards, because removeIfEmpty may erase entry i and shift those behind it.
    for (size_t i = m_groups.size(); i--;) {
        TGroup &group = *m_groups[i];
        if (number && group.number != number)
            continue;
        m_waiting -= group.waiting();
        // Set even when an id picks one job: the others stay queued but don't start. From here
        // waiting() gives 0, so nothing is added back to m_waiting.
        group.cancelled = true;
        const auto matches = [&](const TJob &job) { return id.isEmpty() || job.id == id; };
        const auto gone = std::stable_partition(group.queued.begin(), group.queued.end(), std::not_fn(matches));
        std::move(gone, group.queued.end(), std::back_inserter(removed));
        group.queued.erase(gone, group.queued.end());
        for (TBaseThread *thread : group.running)
            thread->Stop();
        removeIfEmpty(group);
    }
}

JobCounts TJobQueue::Counts(JobGroup number) const
{
    const std::lock_guard lock(m_guard);
    const auto found = place(QByteArray::number(qulonglong(number)));
    if (found == m_groups.end() || (*found)->number != number)
        return {};
    const int running = int((*found)->running.size());
    return {int((*found)->queued.size()) + running, running};
}

// For a job that blocks on others. Releasing the result ends no thread; if too many are busy then,
// nextGroup hands out nothing until enough have finished. The result holds a bare `this`, so it
// must go before the queue does.
std::shared_ptr<void> TJobQueue::LendPlace()
{
    const std::lock_guard lock(m_guard);
    ++m_lent;
    startWorkers();
    return {this, [this](void *) {
                const std::lock_guard back(m_guard);
                --m_lent;
            }};
}

} // namespace

Ref<core::IJobManager> CreateQueue(int capacity)
{
    // A job may hold the last reference, and can't wait for itself.
    return Ref<TJobQueue>(new TJobQueue(capacity), [](TJobQueue *queue) {
        // Here the release blocks until the workers are done; from another thread it returns at
        // once, and the queue lives until the main thread gets to the posted call.
        if (platform::isMainThread())
            delete queue;
        else
            platform::postMain([queue] { delete queue; });
    });
}

} // namespace jobqueue

// Makes a new queue with the default capacity at each call; sharing one by name is up to the
// caller. C linkage keeps the function's name plain for a lookup by name.
extern "C" Ref<IInterface> CreateManager()
{
    return jobqueue::CreateQueue();
}

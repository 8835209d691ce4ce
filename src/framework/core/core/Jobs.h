#pragma once
// Background work: one queue for all, served in turn by group, on a bounded pool of threads.
#include "core/Corethreads.h"
#include "platform/objects/Interface.h"
#include <functional>
#include <memory>
#include <optional>

namespace zqBase {
class TBaseThread;
}

namespace core {

// Each step is called once, in this order, on the worker; the last one also when DoRun() threw. A long one watches its thread.
class IJob : public virtual IInterface
{
public:
    static constexpr Iid<IJob> iid{"{5E34398B-18A5-496D-A7F5-A8156F48F53E}"};
    virtual void DoBeforeRun(zqBase::TBaseThread &, const QVariant &) {}
    virtual void DoRun(zqBase::TBaseThread &thread, const QVariant &data) = 0;
    virtual void DoAfterRun(zqBase::TBaseThread &, const QVariant &) {}
};

using JobGroup = qintptr; // chosen by the caller, as a tool its window's handle; 0: all groups
// One of its own, below zero, where no window's handle or object's address lies. A group that was cancelled takes no job for a while, so who
// cancels has a new one each time.
JobGroup newJobGroup();

struct JobCounts
{
    int total = 0, running = 0;
};

// Any thread may call it. An empty job id means all jobs of the group.
class IJobManager : public virtual IInterface
{
public:
    static constexpr Iid<IJobManager> iid{"{FE88ADA5-5F11-4989-A00F-BA821E1364B2}"};
    // The job's id; empty while the group is being cancelled: then there is no job.
    virtual QString AddJob(JobGroup group, const Ref<IJob> &job, const QVariant &beforeRunData = {}, const QVariant &runData = {},
                           const QVariant &afterRunData = {}) = 0;
    virtual void Pause(JobGroup group, const QString &job = {}) = 0;
    virtual void Resume(JobGroup group, const QString &job = {}) = 0;
    virtual void Cancel(JobGroup group, const QString &job = {}) = 0;
    virtual JobCounts Counts(JobGroup group) const = 0;
    // For a job that waits for others of this queue: one more may run meanwhile, until the result goes. Else such jobs could take all
    // places, and wait for ever.
    [[nodiscard]] virtual std::shared_ptr<void> LendPlace() = 0;
};

// Runs the work on the shared queue. False: the group is being cancelled, so there is no job.
//     core::runJob(group, [address](zqBase::TBaseThread &thread) { … thread.AsyncPost([] { shown on the main thread }); });
bool runJob(JobGroup group, std::function<void(zqBase::TBaseThread &thread)> work);

// The same for work with a result. The main thread always hears of its end; without a result when the queue has dropped the job before its
// turn, or when the work has thrown.
//     core::runJob(group, [](zqBase::TBaseThread &) { return count(); }, [](const std::optional<int> &count) { … });
template<class Work, class Done>
void runJob(JobGroup group, Work work, Done done)
{
    using Result = std::optional<std::invoke_result_t<Work, zqBase::TBaseThread &>>;
    const std::shared_ptr<Result> result(new Result, [done = std::move(done)](Result *ended) {
        AsyncPost([done, result = std::shared_ptr<Result>(ended)] { done(*result); });
    });
    runJob(group, [result, work = std::move(work)](zqBase::TBaseThread &thread) { result->emplace(work(thread)); });
}

} // namespace core

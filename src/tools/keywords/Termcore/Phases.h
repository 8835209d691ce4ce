#pragma once
// Jobs on other threads, in phases: the next one begins when the jobs of the last have ended. All but the jobs' own work happens on
// the main thread, and only from the event loop.
#include "JXSEJobCmn/Job.h"
#include <deque>
#include <stop_token>

namespace Termcore {

struct TQueryResult // of one phrase, when all its pages have come
{
    std::optional<qint64> Total{};
    QList<JXSEJobCmn::TSEDataRecord> Pages{};
};

class TPhases
{
public:
    using Step = std::function<void()>;

    TPhases();
    ~TPhases(); // stops the jobs and waits; nothing is called any more

    void Begin(const QList<Step> &phases); // each starts its jobs, or none
    bool HasJobs() const { return !m_jobs.empty(); }
    void StopJobs();                       // of the running phase
    void DropPhases() { m_phases.clear(); } // those that haven't begun

    // What `work` returns is done afterwards; `always` after that, whatever has happened.
    void Work(std::function<Step(std::stop_token)> work, Step always = {});

    struct TQuery
    {
        JXSEJobCmn::TSEWorkStartData Start;
        std::function<bool(const TQueryResult &soFar)> IsEnough{}; // on the query's thread; throwing fails the phrase
        std::function<void(int phrase, JXSEJobCmn::TSETaskState)> OnState{};
        std::function<void(int phrase, const TQueryResult &)> OnResult{};
        Step Always{};
    };
    void Query(const TQuery &query);
    QList<Ref<JXSEJobCmn::IJXSEJob>> QueryJobs() const { return m_queryJobs; } // since Begin()

    void Post(Step step); // from a job

    std::function<void(std::exception_ptr)> OnError; // of any step, and of work that wasn't stopped
    Step OnEnd;

private:
    struct TJob;
    void attempt(const Step &step);
    void end(const TJob *job, const Step &result, const Step &always);
    void goOn();

    const std::shared_ptr<bool> m_isAlive = std::make_shared<bool>(true);
    std::deque<Step> m_phases;
    std::vector<std::unique_ptr<TJob>> m_jobs;
    QList<Ref<JXSEJobCmn::IJXSEJob>> m_queryJobs;
};

} // namespace Termcore

#pragma once
// What a component keeps from run to run, so that a rescan goes on where tasks have stopped.
#include "JXSEJobCmn/Job.h"
#include "JXSEPars/Rules.h"
#include <mutex>

namespace JXSEJob {

class Progress : public Object<JXSEJobCmn::IJXSEJob>
{
public:
    JXSEJobCmn::TSEWorkProgressRecord ReadProgress() const override;

    // Only the run's thread changes it, so that one may look without the lock.
    const JXSEJobCmn::TSEWorkProgressRecord &record() const { return m_record; }
    template<class Change>
    void change(Change change)
    {
        const std::lock_guard lock(m_guard);
        change(m_record);
    }

private:
    mutable std::mutex m_guard;
    JXSEJobCmn::TSEWorkProgressRecord m_record;
};

struct Task // beside its detail in the progress record
{
    int page = 1;    // the next one
    int results = 0; // that came so far
    int depth = 1;   // pages it may take
    bool isRefused = false; // by the last answer
    JXSEPars::TSENextPage next;
    QList<JXSEJobCmn::TSEResult> before; // what the last page held, while there is a further one
};

struct Scan
{
    JXSEJobCmn::TSEWorkStartData start;
    QList<Task> tasks;
    const std::shared_ptr<Progress> progress = std::make_shared<Progress>();

    QList<int> plan(const JXSEJobCmn::TSEWorkStartData &wanted); // the tasks of this run
    void count(); // the totals, from the tasks
};

} // namespace JXSEJob

#pragma once
// Operations that are posted to a list and started later, each on a thread of its own while the windows stay usable. Main thread.
#include "zqSTFilesCommon/uShareFilesClasses.h"

namespace zqSTFilesJobs {

using namespace zqSTFilesCommon;

class TBaseFilesJob : public TBaseVNode
{
public:
    TBaseFilesJob(TVNode *list, TJobsMethod method, TFWVirtualTree &VT, const TPlace &dest, TFilterScanFiles filter);

    TFWVirtualTree &VT; // the poster's, who keeps it for as long as the job; a root that is a server's is the job's own connection
    const TPlace dest;

    void Start(); // not while it runs
    void Cancel();
    bool IsRunning() const { return m_running; }

private:
    void onCloseJob();

    const TJobsMethod m_method;
    const TFilterScanFiles m_filter;
    bool m_running = false, m_cancelled = false;
    QObject m_context;
    std::unique_ptr<TFilesJobsThread> m_thread;
};

// The list; its children are the jobs in the order of posting.
class TRootFilesJob : public TBaseVNode
{
public:
    using TBaseVNode::TBaseVNode;

    TBaseFilesJob *AddJob(TJobsMethod method, TFWVirtualTree &VT, const TVNode *dest, TFilterScanFiles filter = {}); // it gets the focus
    TBaseFilesJob *FindJobFromVT(const TVirtualTree *VT) const;

    std::function<void(const QStringList &lines)> OnLog; // of the jobs' connections, and what has failed
    std::function<void()> OnStartOrEnd;
};

} // namespace zqSTFilesJobs

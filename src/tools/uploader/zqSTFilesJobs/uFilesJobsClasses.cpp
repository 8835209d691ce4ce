/*
 * Runs file operations as nodes of a list. AddJob creates the node; Start clears the tree's
 * remembered answers, connects if the tree's root is an FTP one, and hands the method to a thread.
 * When the method ends, onCloseJob is queued to the job's context object, disconnects and reports
 * the failures. A failed or cancelled connection takes the same closing path without a thread.
 */
#include "zqSTFilesJobs/uFilesJobsClasses.h"
#include "zqSTFilesCommon/uFTPFilesClasses.h"
#include "zqStSkinBaseControl/uVTree.h"

namespace zqSTFilesJobs {

static TRootFilesJob &listOf(const TBaseFilesJob &job)
{
    // The cast relies on a job's parent being a TRootFilesJob, as AddJob makes it.
    return *static_cast<TRootFilesJob *>(job.GetParent());
}

static void log(const TBaseFilesJob &job, const QStringList &lines)
{
    if (listOf(job).OnLog && !lines.isEmpty())
        listOf(job).OnLog(lines);
}

TBaseFilesJob::TBaseFilesJob(TVNode *list, TJobsMethod method, TFWVirtualTree &VT, const TPlace &dest, TFilterScanFiles filter)
    : TBaseVNode(list), VT(VT), dest(dest), m_method(std::move(method)), m_filter(std::move(filter))
{
    SetName(dest.Path);
}

void TBaseFilesJob::Start()
{
    if (std::exchange(m_running, true))
        return;
    m_cancelled = false;
    VT.ErrorAnswer = {};
    VT.OverwriteAnswer = VT.ResumeAnswer = VT.ReadOnlyAnswer = VT.ChangedAnswer = {};
    VT.Form = GetOwner()->GetSTTree();
    if (listOf(*this).OnStartOrEnd)
        listOf(*this).OnStartOrEnd();
    if (TRootFTPFiles *connection = FTPRootOf(VT.GetRoot())) {
        // m_context dies with the job, so this pointer tells, once Connect has returned, whether
        // the members may still be touched.
        const QPointer<QObject> alive = &m_context;
        connection->FTPLogs.OnLines = [this, alive](const QStringList &lines) {
            if (alive)
                log(*this, lines);
        };
        const bool isConnected = connection->Connect(false);
        if (!alive)
            return;
        if (!isConnected || m_cancelled) {
            VT.Completed = false;
            VT.Failed = isConnected ? QStringList() : QStringList{connection->GetError_string()};
            return onCloseJob();
        }
    }
    m_thread = std::make_unique<TFilesJobsThread>(VT, [this] {
        // The guard posts the closing however m_method is left. Queued, it runs in m_context's
        // thread and not in the worker, whose thread object it destroys.
        const auto close = qScopeGuard([this] { QMetaObject::invokeMethod(&m_context, [this] { onCloseJob(); }, Qt::QueuedConnection); });
        m_method(VT, dest, m_filter);
    });
}

void TBaseFilesJob::Cancel()
{
    if (!m_running)
        return;
    // Start reads this flag after Connect, so a cancel during connecting keeps the thread from
    // being made.
    m_cancelled = true;
    VT.CancelEvent.set();
    if (TRootFTPFiles *connection = FTPRootOf(VT.GetRoot()))
        connection->Cancel();
}

void TBaseFilesJob::onCloseJob()
{
    m_thread.reset();
    const QPointer<QObject> alive = &m_context;
    if (TRootFTPFiles *connection = FTPRootOf(VT.GetRoot()))
        connection->Disconnect();
    if (!alive)
        return;
    // Cleared before OnStartOrEnd, so that a handler sees the job as ended and may start it again.
    m_running = false;
    log(*this, VT.Failures());
    if (listOf(*this).OnStartOrEnd)
        listOf(*this).OnStartOrEnd();
}

TBaseFilesJob *TRootFilesJob::AddJob(TJobsMethod method, TFWVirtualTree &VT, const TVNode *dest, TFilterScanFiles filter)
{
    GetOwner()->BeginUpdate();
    const auto job = new TBaseFilesJob(this, std::move(method), VT, PlaceOf(dest), std::move(filter));
    GetOwner()->EndUpdate();
    GetOwner()->Expand(this, zqStSkinBaseControl::emExpand);
    GetOwner()->SetFocusedNode(job);
    return job;
}

TBaseFilesJob *TRootFilesJob::FindJobFromVT(const TVirtualTree *VT) const
{
    for (TVNode *child = GetFirstChild(); child; child = child->GetNextSibling()) {
        if (const auto job = static_cast<TBaseFilesJob *>(child); &job->VT == VT)
            return job;
    }
    return nullptr;
}

} // namespace zqSTFilesJobs

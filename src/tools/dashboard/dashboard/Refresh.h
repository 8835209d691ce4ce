#pragma once
// Has a block's tool measure anew, through a transient job of the scheduler. Blocks that want the same of a tool share one job.
// Main thread; nothing waits.
//
//     m_refresh = TRefresh::Start(block, TRescan::Smart, {.OnEnd = [](const TRefreshEnd &end) { … }});
//
// Each refresh ends with one OnEnd, and never before Start() has returned. One that is dropped says nothing more.
#include "dashboard/BlockData.h"

namespace dashboard {

struct TRefreshEnd
{
    int ExitCode = core::Fine;
    QString Reason = {}; // plain text, when it went wrong
};

class TRefreshJob;

class TRefresh : public std::enable_shared_from_this<TRefresh>
{
public:
    using Block = std::shared_ptr<TDashboardBlockData>;
    struct TEvents
    {
        std::function<void()> OnChange = {}; // of state or progress
        std::function<void()> OnToolBusy = {}; // it has to wait for the tool's window or task
        std::function<void(const TRefreshEnd &)> OnEnd = {};
    };
    static std::shared_ptr<TRefresh> Start(const Block &block, TRescan mode, TEvents events, const Ref<core::ITask> &parent = {});
    // Only watches the job that somebody else has started for this block; none without one. Each block that gets a job is told on the
    // channel, with its project: a scheduled retrieval looks at its blocks one by one, and may begin while a page is open.
    inline static const QString Channel = QStringLiteral("dashboard::refresh");
    static std::shared_ptr<TRefresh> Follow(const Block &block, TEvents events);

    const Block &GetBlock() const { return m_block; }
    bool IsEnded() const { return m_ended; }
    int Progress() const;
    int State() const; // of the tool's task, a core::TaskState; Stopped also while that has yet to start

    void Cancel(); // stops the job unless somebody else wants it
    void Pause();
    void Continue();

private:
    friend class TRefreshJob;
    TRefresh(const Block &block, TEvents events, bool wantsIt) : m_block(block), m_events(std::move(events)), m_wantsIt(wantsIt) {}
    void run(const QByteArray &settings, const Ref<core::ITask> &parent);
    void end(const TRefreshEnd &how);

    const Block m_block;
    const TEvents m_events;
    bool m_wantsIt, m_ended = false, m_paused = false;
    std::shared_ptr<TRefreshJob> m_job;
};

// Runs it as a job of the shared queue.
void RunOnWorker(std::function<void()> work);

} // namespace dashboard

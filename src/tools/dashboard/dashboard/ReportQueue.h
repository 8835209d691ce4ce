#pragma once
// The blocks of a profile, and the work that is done for them: their data is read one block after the other, refreshes run side by
// side. What a tool's own scheduled task has brought is read at its end, what its window may have when the dashboard comes forward
// again. Main thread. Blocks count row by row: report * projects + project.
#include "core/Events.h"
#include "core/Forms.h"
#include "dashboard/BlockContent.h"
#include "dashboard/Refresh.h"
#include <set>

namespace dashboard {

struct TBlockReport
{
    TReportProfile Report;
    int Project;

    TBlockContent Content = {}; // stays while the next one is on its way
    enum { Idle, Queued, Started, WaitsForTool, Cancelled } State = Idle;
    int Progress = 0;
    TRefreshEnd LastRefresh = {};

    QString Trouble() const; // of the last refresh, plain; empty when it went well
};

class TReportQueue
{
public:
    explicit TReportQueue(const TDashboardProfile &profile);
    ~TReportQueue();

    std::function<void(int block)> OnState, OnContent;
    std::function<void()> OnBusyChanged;

    const QList<TBlockReport> &Blocks() const { return m_blocks; }
    bool IsBusy() const { return m_isBusy; }

    void RequestAll(); // also follows the refreshes that the scheduler is running
    void RequestData(int block);
    void RequestRescan(int block, TRescan mode);
    void CancelAll(); // the queue is empty at once; a tool may take longer to stop

private:
    std::shared_ptr<TDashboardBlockData> dataOf(int block) const;
    TRefresh::TEvents eventsOf(int block);
    void follow(int block); // what somebody else refreshes, if anybody does
    void scheduledTaskEnded(const Timetabstub::ITaskDefinition &job, int exitCode);
    void cameForward(const core::IPluginForm &window);
    void startNext(const std::shared_ptr<TDashboardBlockData> &before = {});
    void finished(int block, const TBlockContent &content);
    void setState(int block, decltype(TBlockReport::State) state);
    void tellBusy();

    QList<TBlockReport> m_blocks;
    QList<int> m_waiting;
    struct TReading
    {
        int block;
        std::shared_ptr<TDashboardBlockData> data;
    };
    std::shared_ptr<TReading> m_reading; // its job has only a weak hold of it
    QMap<int, std::shared_ptr<TRefresh>> m_refreshes, m_followed;
    bool m_isBusy = false;
    std::set<std::pair<Ref<core::IPluginHelper>, int>> m_used; // windows that may have brought something: tool and project
    core::Subscription m_toolTasks, m_windows, m_joined;
};

} // namespace dashboard

/*
 * Keeps the state and content of each report for each project, and fills them by reading one block
 * at a time on a worker while rescans run beside it. A block is known by its index in m_blocks,
 * which is also the key of the waiting list and of the maps of own and followed refreshes. The end
 * of a rescan, the end of a scheduled task and a return to the dashboard window all queue a block
 * for reading. A block with a refresh of its own stays in the waiting list until that has ended.
 * The owner hears of everything through OnState, OnContent and OnBusyChanged.
 */
#include "dashboard/ReportQueue.h"
#include "core/Coreinst.h"
#include "dashboard/Catalogue.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uzqTools.h"

namespace dashboard {

QString TBlockReport::Trouble() const
{
    if (LastRefresh.ExitCode <= core::Fine)
        return {};
    // When the content already shows the reason, only the short text is returned, so that the
    // reason isn't told twice.
    const bool isTold = LastRefresh.Reason == Content.Message;
    if (isTold && Content.Kind == TBlockContent::NotConfigured)
        return {}; // nothing was tried
    const QString what = BlockText(LastRefresh.ExitCode == core::WithRemarks ? "remarks" : "failed");
    return LastRefresh.Reason.isEmpty() || isTold ? what : what + u' ' + LastRefresh.Reason;
}

TReportQueue::TReportQueue(const TDashboardProfile &profile)
{
    const auto projects = profile.Sites();
    for (const TReportProfile &report : profile.Reports()) {
        // The order is report by report: with 2 reports and 3 projects there are 6 blocks, and the
        // second report begins at index 3.
        for (const auto &project : projects)
            m_blocks.append({report, project->GetId()});
    }
    m_toolTasks = core::Subscription("task::status", [this](const auto &sender, int state, const QVariant &) {
        const auto task = query<core::ITask>(sender);
        const auto scheduler = query<Timetabstub::IScheduler>(core::SchedulerManager());
        if (!task || !scheduler || state != core::Stopped)
            return;
        const auto jobs = scheduler->ScheduleManager();
        if (const auto job = jobs->ByIndex(jobs->IndexOfTask(task)); job && job->Site() && !job->IsTransient()) // else it is a refresh
            scheduledTaskEnded(*job, task->GetExitCode());
    });
    m_windows = core::Subscription(core::CHANNEL_CTX_PLUGIN_FORM_UI, [this](const auto &sender, int event, const QVariant &) {
        const auto window = query<core::IPluginFormHelper>(sender);
        if (window && (event == core::FormBringForward || event == core::FormProjectChanged))
            cameForward(*window->GetForm());
    });
    m_joined = core::Subscription(TRefresh::Channel, [this](const auto &, int project, const QVariant &) {
        for (int block = 0; block < m_blocks.size(); ++block) {
            // The message names only the project; follow() itself passes over blocks for which no
            // job runs.
            if (m_blocks[block].Project == project)
                follow(block);
        }
    });
}

TReportQueue::~TReportQueue()
{
    // CancelAll() tells states and content, and the owner may be half gone by now, so the
    // callbacks are emptied first.
    OnState = OnContent = [](int) {};
    OnBusyChanged = [] {};
    CancelAll();
}

std::shared_ptr<TDashboardBlockData> TReportQueue::dataOf(int block) const
{
    return std::make_shared<TDashboardBlockData>(m_blocks[block].Report, m_blocks[block].Project);
}

void TReportQueue::setState(int block, decltype(TBlockReport::State) state)
{
    m_blocks[block].State = state;
    if (state != TBlockReport::Started)
        m_blocks[block].Progress = 0;
    // Told even if the state is the same, since new progress comes this way too.
    OnState(block);
}

void TReportQueue::tellBusy()
{
    // A followed task doesn't count as busy, only reads and refreshes begun here.
    const bool isBusy = m_reading || !m_waiting.isEmpty() || !m_refreshes.isEmpty();
    if (std::exchange(m_isBusy, isBusy) != isBusy)
        OnBusyChanged();
}

void TReportQueue::RequestAll()
{
    for (int block = 0; block < m_blocks.size(); ++block) {
        // Followed before the read, so that finished() shows the block as started while a job
        // still runs for it.
        follow(block);
        RequestData(block);
    }
}

void TReportQueue::follow(int block)
{
    if (m_refreshes.contains(block) || m_followed.contains(block))
        return;
    if (const auto running = TRefresh::Follow(dataOf(block), eventsOf(block)))
        m_followed[block] = running;
}

void TReportQueue::scheduledTaskEnded(const Timetabstub::ITaskDefinition &job, int exitCode)
{
    for (int block = 0; block < m_blocks.size(); ++block) {
        TBlockReport &each = m_blocks[block];
        // A block with its own refresh is left out, as the end of that queues a read anyway.
        if (each.Project != job.Site()->GetId() || m_refreshes.contains(block) || ToolOf(each.Report.Place().Report.Id) != job.PluginHelper())
            continue;
        // Only a good end clears an earlier failure, but the data is read again in either case.
        if (exitCode <= core::Fine)
            each.LastRefresh = {};
        RequestData(block);
    }
}

// Windows with a project are noted in m_used. When the dashboard's window without a project comes
// forward, the blocks they concern are read again.
void TReportQueue::cameForward(const core::IPluginForm &window)
{
    const auto tool = window.GetPluginHelper();
    if (const auto project = window.GetSite()) {
        m_used.insert({tool, project->GetId()});
        return;
    }
    if (tool != core::PluginManager()->ByName("DashBoard"))
        return;
    for (int block = 0; block < m_blocks.size(); ++block) {
        TBlockReport &each = m_blocks[block];
        // The window in which an online report's service is activated isn't that of its own tool.
        const auto concerns = [&](const auto &used) {
            return used.second == each.Project && (each.Content.Kind == TBlockContent::NotConfigured || used.first == ToolOf(each.Report.Place().Report.Id));
        };
        if (m_refreshes.contains(block) || std::ranges::none_of(m_used, concerns))
            continue;
        each.LastRefresh = {}; // its failure may be mended
        RequestData(block);
    }
    // A pair stays as long as its window is found, so each later return reads its blocks again.
    std::erase_if(m_used, [](const auto &used) { return !core::PluginFormManager()->FindByProjectAndPlugin(used.second, used.first); });
}

void TReportQueue::RequestData(int block)
{
    // A block waits only once however often it is asked for. One that is being read has left the
    // list, so it can be queued for another read.
    if (!m_waiting.contains(block))
        m_waiting += block;
    setState(block, TBlockReport::Queued);
    startNext();
}

// The block before lives until this one is read, and so does its tool's connection.
void TReportQueue::startNext(const std::shared_ptr<TDashboardBlockData> &before)
{
    // With 4, 2, 7 waiting and 4 being refreshed, 2 is read next, and 4 and 7 keep their order.
    const auto next = std::ranges::find_if(m_waiting, [this](int block) { return !m_refreshes.contains(block); });
    if (!m_reading && next != m_waiting.end()) {
        const int block = *next;
        m_waiting.erase(next);
        m_reading = std::make_shared<TReading>(TReading{block, dataOf(block)});
        setState(block, TBlockReport::Started);
        try {
            RunOnWorker([this, block, before, data = m_reading->data, wanted = std::weak_ptr(m_reading)] {
                // LoadContent() runs on the worker, as the capture is made there; only its result
                // goes to the main thread. Once m_reading has been dropped, by CancelAll() or with
                // the queue, `wanted` is expired and the result is discarded without touching
                // `this`.
                platform::postMain([this, block, wanted, content = LoadContent(*data)] {
                    if (!wanted.expired())
                        finished(block, content);
                });
            });
        } catch (const Exception &error) {
            finished(block, {.Kind = TBlockContent::Error, .Message = error.text()});
        }
    }
    tellBusy();
}

void TReportQueue::finished(int block, const TBlockContent &content)
{
    // m_reading has to be empty before startNext(), which starts nothing while a read is under
    // way.
    const auto data = std::exchange(m_reading, {})->data;
    m_blocks[block].Content = content;
    startNext(data); // the worker reads the next one while this one is shown
    // startNext() may have taken this very block again. The state then belongs to the newer read
    // or refresh and must not fall back to idle.
    if (!m_refreshes.contains(block) && !m_waiting.contains(block) && (!m_reading || m_reading->block != block))
        setState(block, m_followed.contains(block) ? TBlockReport::Started : TBlockReport::Idle);
    OnContent(block);
}

TRefresh::TEvents TReportQueue::eventsOf(int block)
{
    const auto changed = [this, block] {
        // Empty when the refresh was taken out of both maps, as by CancelAll(); a late change is
        // then ignored.
        const auto refresh = m_refreshes.value(block, m_followed.value(block));
        if (!refresh || refresh->State() == core::Stopped)
            return;
        m_blocks[block].Progress = refresh->Progress();
        setState(block, TBlockReport::Started);
    };
    // Comes only from a refresh that RequestRescan() started, never from a followed one, so
    // m_refreshes has the block.
    const auto toolIsBusy = [this, block] {
        const auto project = core::SiteManager()->ById(m_blocks[block].Project);
        const QString name = project->GetDescription().isEmpty() ? platform::readableUrl(project->GetUrl()) : project->GetDescription();
        const QString text = tr("Cannot retrieve data for %1 as the %2 tool / scheduled task is running. Please close the %2 tool / cancel "
                                "the task to refresh report data.").arg(name, m_refreshes[block]->GetBlock()->Tool->Info().shortCaption);
        zqVaxoUtils::MessageToMeX("Dashboard", project->GetId(), text, core::LogInformation | core::HidesByItself); // the block tells it until its data comes
        setState(block, TBlockReport::WaitsForTool);
    };
    const auto ended = [this, block](const TRefreshEnd &end) {
        // This may drop the map's last reference to the refresh whose event is running; those who
        // call end() hold one of their own meanwhile.
        if (!m_refreshes.remove(block) && !m_followed.remove(block))
            return; // it was cancelled here
        m_blocks[block].LastRefresh = end;
        follow(block); // it may have had nothing to do, while the scheduler's goes on
        RequestData(block);
    };
    return {changed, toolIsBusy, ended};
}

void TReportQueue::RequestRescan(int block, TRescan mode)
{
    if (m_refreshes.contains(block))
        return;
    m_followed.remove(block);
    const bool isMissing = m_blocks[block].LastRefresh.ExitCode > core::Fine; // even if what the tool had before is recent
    // The events come later through the main thread's queue, so the entry is in the map before a
    // handler looks for it.
    m_refreshes[block] = TRefresh::Start(dataOf(block), isMissing ? TRescan::Always : mode, eventsOf(block));
    setState(block, TBlockReport::Started);
    tellBusy();
}

void TReportQueue::CancelAll()
{
    // The members are emptied before anything is cancelled: the ends that follow find no entry and
    // queue no new reads. A block can be both waiting and refreshing and is then listed twice.
    QList<int> blocks = std::exchange(m_waiting, {}) + m_refreshes.keys();
    if (const auto reading = std::exchange(m_reading, {})) {
        blocks += reading->block;
        reading->data->CancelData();
    }
    for (auto refreshes = std::exchange(m_refreshes, {}); !refreshes.isEmpty();)
        refreshes.take(refreshes.firstKey())->Cancel();
    for (const int block : std::as_const(blocks)) {
        // Content from an earlier read stays. For a block listed twice the second pass finds
        // NoData, so OnContent is called once.
        if (m_blocks[block].Content.Kind == TBlockContent::Waiting) {
            m_blocks[block].Content = {.Kind = TBlockContent::NoData, .Message = tr("This report was not loaded.")};
            OnContent(block);
        }
        setState(block, TBlockReport::Cancelled);
        follow(block); // the scheduler may still want it
    }
    tellBusy();
}

} // namespace dashboard

/*
 * Turns a block's wish for new data into a scheduler task and reports its course to those who
 * wait. A TRefresh has its settings prepared on a worker, comes back to the main thread and there
 * joins a job with the same tool, project and settings, or starts one. The list of jobs is what
 * separate requesters share: a job enters it once started and leaves it when its task stops, which
 * ends its listeners. A refresh owns its job but the job knows it weakly, so dropping a refresh
 * silences it without stopping the task.
 */
#include "dashboard/Refresh.h"
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include <QTextDocumentFragment>

namespace dashboard {

using Timetabstub::IScheduler;

static TRefreshEnd cancelled()
{
    return {core::FailedOrCancelled, tr("Cancelled by user")};
}

// A tool's task for a project, from its way into the scheduler's queue to its end. It keeps itself until then.
class TRefreshJob : public std::enable_shared_from_this<TRefreshJob>
{
public:
    TRefreshJob(const TDashboardBlockData &block, const QByteArray &settings) : m_tool(block.Tool), m_project(block.Project), m_settings(settings) {}

    static QList<std::shared_ptr<TRefreshJob>> &All()
    {
        static auto *const jobs = new QList<std::shared_ptr<TRefreshJob>>; // what is left at the program's end has lost its scheduler
        return *jobs;
    }
    // A stopping job matches nothing: a request that joined it would end as cancelled, so it gets
    // a job of its own.
    bool Does(const TDashboardBlockData &block, const QByteArray &settings) const
    {
        return !m_stopping && m_tool == block.Tool && m_project == block.Project && m_settings == settings;
    }
    // Compares no settings, since a follower takes whatever rescan is under way for its block.
    bool Refreshes(const TDashboardBlockData &block) const
    {
        return !m_stopping && std::ranges::any_of(m_blocks, [&](const auto &one) { return one->Guid == block.Guid && one->Project == block.Project; });
    }

    void Start(const Ref<core::ITask> &parent);
    void Join(const std::shared_ptr<TRefresh> &refresh);
    void StopUnlessWanted();
    bool WaitsForTool() const { return m_definition->IsQueued() && core::SiteManager()->Locks()->Held(m_definition->Site(), m_tool); }

    Ref<core::ITask> Task;
    int Progress = 0;

private:
    QList<std::shared_ptr<TRefresh>> listeners() const;
    void changed();
    void finish();

    const Ref<core::IPluginHelper> m_tool;
    const int m_project;
    const QByteArray m_settings;
    Ref<IScheduler> m_scheduler;
    Ref<Timetabstub::ITaskDefinition> m_definition;
    QList<TRefresh::Block> m_blocks;
    // Weak, because each listener holds the job: strong references both ways would keep both
    // alive.
    QList<std::weak_ptr<TRefresh>> m_listeners;
    core::Subscription m_states, m_progress, m_messages;
    QString m_error; // the gravest that the task has told
    // A lower kind is graver. Starting at 4 lets only kinds 1 to 3 be kept.
    int m_errorKind = 4;
    bool m_hasStarted = false, m_stopping = false;
};

// Throws when the scheduler or the project is missing; run() turns that into the refresh's end.
void TRefreshJob::Start(const Ref<core::ITask> &parent)
{
    m_scheduler = query<IScheduler>(core::SchedulerManager());
    const auto project = core::SiteManager()->ById(m_project);
    if (!m_scheduler || !project)
        throw Exception(project ? tr("The scheduler is not available.") : tr("The project has been deleted."));
    m_definition = m_scheduler->ScheduleManager()->NewTaskDefinition(m_tool, project);
    // TReportQueue passes over transient tasks when it looks for ended scheduled ones.
    m_definition->SetTransient(true);
    Task = m_definition->Task();
    Task->SetMultiParentTask(parent);
    if (const auto config = query<core::ITaskConfig>(Task); config && !m_settings.isEmpty())
        config->Load(m_settings);

    // The subscriptions come before Add() and RunNow(), so that no early state or message is
    // missed.
    m_states = core::Subscription("task::status", [this](const auto &, int state, const QVariant &) {
        m_hasStarted |= state > core::Stopped;
        state == core::Stopped ? finish() : changed();
    }, core::MainThread, Task);
    m_progress = core::Subscription("task::process", [this](const auto &, int percent, const QVariant &) {
        // Progress never falls: 40 followed by 10 stays 40.
        Progress = std::max(Progress, percent);
        changed();
    }, core::MainThread, Task);
    m_messages = core::Subscription("task::message", [this](const auto &, int, const QVariant &value) {
        const auto item = fromVariant<core::ILogItem>(value);
        // The kind is in the low 16 bits. Of the kinds 3, 1, 2 in this order, 3 is stored, 1
        // replaces it and 2 is passed over; among equals the first stays.
        if (const int kind = item ? item->Record().kind & 0xFFFF : 0; kind > 0 && kind < m_errorKind) {
            m_errorKind = kind;
            m_error = QTextDocumentFragment::fromHtml(item->Record().text).toPlainText();
        }
    }, core::MainThread, Task);
    m_scheduler->ScheduleManager()->Add(m_definition);
    m_scheduler->RunNow(m_definition, false);
    // Listed last, so that a start that throws leaves no job for others to join.
    All() += shared_from_this();
}

void TRefreshJob::Join(const std::shared_ptr<TRefresh> &refresh)
{
    refresh->m_job = shared_from_this();
    m_listeners += refresh;
    // Kept even if the refresh is dropped, since finish() has to clear the block's cache all the
    // same.
    m_blocks += refresh->m_block;
    // A follower isn't announced: it often joins in answer to this very message and would set off
    // another round.
    if (refresh->m_wantsIt)
        core::EventManager()->Channel(TRefresh::Channel)->Post({}, m_project);
}

// Returns strong references in a list of its own, so a callback may drop a refresh or add a
// listener during the loop.
QList<std::shared_ptr<TRefresh>> TRefreshJob::listeners() const
{
    QList<std::shared_ptr<TRefresh>> living;
    for (const auto &listener : m_listeners) {
        if (const auto refresh = listener.lock(); refresh && !refresh->m_ended)
            living += refresh;
    }
    return living;
}

void TRefreshJob::StopUnlessWanted()
{
    // m_stopping is set only once nobody wants the job. If two share it and one cancels, the
    // other's wish returns first and the task goes on. Followers don't count.
    if (std::ranges::any_of(listeners(), [](const auto &refresh) { return refresh->m_wantsIt; }) || std::exchange(m_stopping, true))
        return;
    const auto self = shared_from_this(); // it may end here
    if (m_scheduler->Dequeue(m_definition))
        return;
    Task->SetNeedToStop(true);
    Task->Stop();
}

void TRefreshJob::changed()
{
    for (const auto &refresh : listeners()) {
        // Pause() can't pause a queued task, so the wish is carried out once it runs. The posted
        // step looks at m_paused again, as Continue() may have come in between.
        if (refresh->m_paused && Task->Status() == core::Running) // it was still in the queue then
            platform::postMain([refresh] { refresh->m_paused ? refresh->Pause() : void(); });
        if (refresh->m_events.OnChange)
            refresh->m_events.OnChange();
    }
}

// Being in the list is what makes this happen once; a second call finds the job gone and returns.
void TRefreshJob::finish()
{
    const auto self = shared_from_this();
    if (!All().removeOne(self))
        return;
    // Posted, because this runs inside the handler of m_states, which must not be taken away under
    // itself.
    platform::postMain([self] { self->m_states.end(); self->m_progress.end(); self->m_messages.end(); });
    m_definition->Delete();
    const int code = std::max(Task->GetExitCode(), int(core::Fine));
    // Once a stop was asked for, the end counts as cancelled whatever the exit code.
    const TRefreshEnd how = !m_hasStarted || m_stopping ? cancelled() : TRefreshEnd{code, code > core::Fine ? m_error : QString()};
    // The caches go before the listeners are told, for they may read the data at once.
    for (const auto &block : m_hasStarted ? m_blocks : QList<TRefresh::Block>())
        block->DropCached();
    for (const auto &refresh : listeners())
        refresh->end(how);
}

void RunOnWorker(std::function<void()> work)
{
    static const char group = 0;
    if (!core::runJob(core::JobGroup(&group), [work](zqBase::TBaseThread &) { work(); }))
        throw Exception(tr("The program is ending."));
}

std::shared_ptr<TRefresh> TRefresh::Start(const Block &block, TRescan mode, TEvents events, const Ref<core::ITask> &parent)
{
    const std::shared_ptr<TRefresh> refresh(new TRefresh(block, std::move(events), true));
    // Pending steps hold the refresh weakly: the caller has to keep what Start() returns. Posting
    // even a failure keeps OnEnd from coming too early.
    const auto onMain = [weak = std::weak_ptr(refresh)](std::function<void(TRefresh &)> step) {
        platform::postMain([weak, step] {
            if (const auto self = weak.lock(); self && !self->m_ended)
                step(*self);
        });
    };
    // Call it only inside a catch block: the text is taken there, before the step is posted.
    const auto fail = [onMain](int exitCode = core::FailedOrCancelled) {
        onMain([=, reason = platform::currentExceptionText()](TRefresh &self) { self.end({exitCode, reason}); });
    };
    try {
        RunOnWorker([=, parent = std::weak_ptr(parent)] {
            try {
                // No settings means nothing to do and ends as fine; settings that are present but
                // empty still run a task.
                onMain([settings = block->PrepareRescan(mode), parent](TRefresh &self) { settings ? self.run(*settings, parent.lock()) : self.end({}); });
            } catch (const core::EProfileDeleted &) {
                fail();
            } catch (const core::ENotConfigured &) { // nothing was tried, each day again
                fail(core::WithRemarks);
            } catch (...) {
                fail();
            }
        });
    } catch (const Exception &) {
        fail();
    }
    return refresh;
}

std::shared_ptr<TRefresh> TRefresh::Follow(const Block &block, TEvents events)
{
    for (const auto &job : std::as_const(TRefreshJob::All())) {
        if (job->Refreshes(*block)) {
            const std::shared_ptr<TRefresh> refresh(new TRefresh(block, std::move(events), false));
            job->Join(refresh);
            return refresh;
        }
    }
    return {};
}

void TRefresh::run(const QByteArray &settings, const Ref<core::ITask> &parent)
{
    // A copy from before Start(), so a job made here isn't counted as an older one below.
    const auto jobs = TRefreshJob::All();
    const auto same = std::ranges::find_if(jobs, [&](const auto &job) { return job->Does(*m_block, settings); });
    const auto job = same == jobs.end() ? std::make_shared<TRefreshJob>(*m_block, settings) : *same;
    try {
        if (same == jobs.end())
            job->Start(parent);
    } catch (...) {
        return end({core::FailedOrCancelled, platform::currentExceptionText()});
    }
    job->Join(shared_from_this());
    // Another block's job for this tool and project is no reason to complain.
    const bool isOurs = std::ranges::any_of(jobs, [&](const auto &other) {
        return other->Task->Status() != core::Stopped && other->Task->GetPluginHelper() == m_block->Tool && other->Task->GetSite()->GetId() == m_block->Project;
    });
    if (!isOurs && job->WaitsForTool() && m_events.OnToolBusy)
        m_events.OnToolBusy();
}

void TRefresh::end(const TRefreshEnd &how)
{
    // Marked as ended before the call, so that a handler that calls Cancel() does no harm to the
    // single OnEnd.
    if (!std::exchange(m_ended, true) && m_events.OnEnd)
        m_events.OnEnd(how);
}

int TRefresh::Progress() const
{
    return m_ended ? 100 : m_job ? m_job->Progress : 0;
}

int TRefresh::State() const
{
    return m_job && !m_ended ? m_job->Task->Status() : core::Stopped;
}

void TRefresh::Cancel()
{
    // A follower never wanted the job, so cancelling it does nothing.
    if (m_ended || !std::exchange(m_wantsIt, false))
        return;
    const auto self = shared_from_this();
    m_block->CancelData();
    if (m_job)
        m_job->StopUnlessWanted();
    // A task that is still stopping ends this refresh through finish(). Without a job, out of the
    // queue or with others still wanting it, it ends here.
    if (State() != core::StopPending)
        end(cancelled());
}

void TRefresh::Pause()
{
    m_paused = true;
    if (State() == core::Running)
        m_job->Task->Pause();
}

void TRefresh::Continue()
{
    m_paused = false;
    if (State() == core::Paused || State() == core::PausePending)
        m_job->Task->Continue();
}

} // namespace dashboard

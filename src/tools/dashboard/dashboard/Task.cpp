/*
 * Runs a dashboard profile as one scheduler task for one project, and keeps the scheduler's jobs
 * in step with the projects of a profile. The task starts a refresh per report; what they report
 * comes back through changed(), which folds their states and progress into its own and ends the
 * task once they have ended. A job finds its profile by the id in its config, so each run loads it
 * anew. The job functions change the profile object they are given and leave saving to the caller.
 */
#include "dashboard/Task.h"
#include "Coreforms/Tasksbase.h"
#include "core/Coreinst.h"
#include "dashboard/Refresh.h"
#include "platform/objects/Text.h"
#include "framework/contracts/XmlStorage.h"
#include "jxplugincommon/jxplugincommon.h"

namespace dashboard {

using Timetabstub::IScheduler;

namespace {

// Refreshes all reports of a profile for one project. Its exit code is the worst of theirs.
class TDashboardTask : public Coreforms::TTask<TDashboardTaskConfig>
{
public:
    using TTask::TTask;

    QString GetShortDescription() override
    {
        const auto profile = TDataBase().LoadProfile(TaskConfig().ProfileID);
        if (!profile)
            return {};
        QStringList tools;
        for (const auto &refresh : std::as_const(m_refreshes)) {
            if (refresh->State() != core::Stopped)
                tools += refresh->GetBlock()->Tool->Info().shortCaption;
        }
        tools.removeDuplicates();
        const QString doing = tools.isEmpty() ? tr("Multi-task") : tr("Multi-task: %1 in progress").arg(tools.join(", "));
        // Quotes in the name become apostrophes, as the value itself stands in quotes. Both
        // arguments go in at once, so a %2 in the name stays text.
        return QString(R"(profile="%1";multitask="%2")").arg(profile->Name().replace(u'"', u'\''), doing);
    }

private:
    void TaskStart() override
    {
        const auto profile = TDataBase().LoadProfile(TaskConfig().ProfileID);
        if (!profile || !GetSite())
            throw Exception(tr("The dashboard profile of this task no longer exists."));
        m_refreshes.clear();
        for (const TReportProfile &report : profile->Reports()) {
            const auto ended = [this, title = report.Title()](const TRefreshEnd &end) {
                // The higher number counts as the worse: WithRemarks from one report stays when
                // the next one ends with Fine.
                SetExitCode(std::max(GetExitCode(), end.ExitCode));
                if (end.ExitCode > core::Fine && Status() != core::StopPending)
                    say(end.ExitCode > core::WithRemarks ? 1 : 3, title + ": " + (end.Reason.isEmpty() ? tr("The tool's task ended with errors.") : end.Reason));
                changed();
            };
            m_refreshes += TRefresh::Start(std::make_shared<TDashboardBlockData>(report, GetSite()->GetId()), TRescan::Scheduled,
                                           {.OnChange = [this] { changed(); }, .OnEnd = ended}, self<core::ITask>());
        }
        // Running comes before changed(), which may go on to Stopped at once, as it does for a
        // profile without reports.
        StateChanged(core::Running);
        changed();
    }
    void TaskStop() override
    {
        say(1, jxplugincommon::StoppedText());
        // Set before the cancelling: when the last refresh ends, changed() announces Stopped with
        // the code that is there by then.
        SetExitCode(core::FailedOrCancelled);
        forAll(&TRefresh::Cancel);
    }
    void TaskPause() override { forAll(&TRefresh::Pause); }
    void TaskContinue() override { forAll(&TRefresh::Continue); }
    void TaskInterrogate() override { core::EventManager()->Channel("task::process")->Post(self<core::ITask>(), Progress(), QString()); }
    void TaskTerminated() override { m_refreshes.clear(); }

    void forAll(void (TRefresh::*action)())
    {
        // Goes over a copy, which keeps the refreshes alive meanwhile: an action may end them, and
        // TaskTerminated() clears the list.
        for (const auto &refresh : QList(m_refreshes))
            ((*refresh).*action)();
        changed();
    }

    void changed()
    {
        // True for an empty list as well, so the division below has at least one refresh to divide
        // by.
        if (std::ranges::all_of(m_refreshes, &TRefresh::IsEnded)) {
            SetExitCode(std::max(GetExitCode(), int(core::Fine)));
            return StateChanged(core::Stopped);
        }
        int sum = 0;
        for (const auto &refresh : std::as_const(m_refreshes))
            sum += refresh->Progress();
        // The mean, posted only when it has changed: 40 and 75 make 57.5, rounded to 58.
        if (const int progress = qRound(double(sum) / double(m_refreshes.size())); progress != Progress()) {
            SetProgress(progress);
            TaskInterrogate();
        }
        const auto hasState = [this](std::initializer_list<int> states) {
            return std::ranges::any_of(m_refreshes, [&](const auto &refresh) { return std::ranges::count(states, refresh->State()); });
        };
        // Paused has to wait for refreshes that are at work or on their way; one that has ended
        // doesn't hold it up.
        if (Status() == core::PausePending && !hasState({core::StartPending, core::Running, core::ContinuePending, core::PausePending}))
            StateChanged(core::Paused);
        else if (Status() == core::ContinuePending && !hasState({core::Paused, core::ContinuePending}))
            StateChanged(core::Running);
    }

    void say(int kind, const QString &text)
    {
        jxplugincommon::TellTask(self<core::ITask>(), text, kind);
    }

    QList<std::shared_ptr<TRefresh>> m_refreshes;
};

class TCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override
    {
        TDataBase store;
        for (const auto &stored : store.GetProfileList()) {
            if (auto profile = store.LoadProfile(stored.Id)) {
                profile->RemoveSite(project.toInt());
                store.SaveProfile(*profile);
            }
        }
        // Without a cleaner the profiles are still put right; only the cached copies stay.
        if (const auto cache = core::manager<xmlStorage::IXmlStorageCleaner>("xmlStorage"))
            cache->Clean(project.toInt());
    }
};

// Throws rather than returning null, so its callers use the result unchecked.
Ref<IScheduler> scheduler()
{
    if (const auto found = query<IScheduler>(core::SchedulerManager()))
        return found;
    throw Exception(tr("The scheduler is not available."));
}

// Null when the project has no job, also when an id is still noted but its job is gone.
Ref<Timetabstub::ITaskDefinition> jobOf(const TDashboardProfile &profile, int project)
{
    for (const int id : profile.TaskIds()) {
        if (const auto job = scheduler()->ScheduleManager()->ByJobId(id); job && job->Site() && job->Site()->GetId() == project)
            return job;
    }
    return {};
}

} // namespace

void AddProfileJobs(TDashboardProfile &profile, bool reschedules)
{
    const auto jobs = scheduler()->ScheduleManager();
    for (const auto &project : profile.Sites()) {
        auto job = jobOf(profile, project->GetId());
        // With reschedules off, a job that exists keeps its schedule and stays disabled if it was;
        // a new one gets the profile's schedule either way.
        if (!job || reschedules) {
            if (!job)
                job = jobs->NewTaskDefinition(core::PluginManager()->ByName("DashBoard"), project);
            job->SetSchedule(profile.GetSchedule());
            job->SetEnabled(true);
        }
        core::taskConfig<TDashboardTaskConfig>(job->Task()).ProfileID = profile.Id();
        jobs->Add(job);
        profile.AddTask(job->JobId());
    }
}

void CheckJobsAtRest(const TDashboardProfile &profile)
{
    // Paused counts as running here, as whatever isn't Stopped throws. Ids without a job are
    // passed over.
    for (const int id : profile.TaskIds()) {
        if (const auto job = scheduler()->ScheduleManager()->ByJobId(id); job && job->TaskStatus() != core::Stopped)
            throw Exception(tr("The operation cannot be performed, as there are tasks running for the current profile in Scheduler. "
                               "Please wait until the scheduled tasks are completed."));
    }
}

void RemoveProfileJobs(TDashboardProfile &profile, const QList<int> &staying)
{
    // Checked for the whole list before the first change, so a refusal leaves jobs and profile as
    // they were.
    CheckJobsAtRest(profile);
    for (const int id : profile.TaskIds()) {
        const auto job = scheduler()->ScheduleManager()->ByJobId(id);
        if (job)
            scheduler()->Dequeue(job); // one that is due waits there for the dashboard's window
        if (job && job->Site() && staying.contains(job->Site()->GetId()))
            continue;
        if (job)
            job->Delete();
        // Also for an id whose job is gone, or the profile would carry it on.
        profile.RemoveTask(id);
    }
}

} // namespace dashboard

extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::makeOnMain<dashboard::TDashboardTask>(helper, query<core::ISiteGeneric>(context));
}

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<dashboard::TCollector>(helper);
}

// The audit without a window: it scans, builds the reports, puts them into the history and hands them to the scheduler.
#include "Coreforms/Tasksbase.h"
#include "Inspectcfg/Editors.h"
#include "jxFactory/Data.h"
#include "framework/contracts/SeveralReports.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Text.h"
#include "radovoz/reports/Reports.h"
#include "zqBase/BaseThread.h"
#include <QScopeGuard>

namespace radovoz {

using namespace std::chrono_literals;

namespace {

// The settings of one scheduled audit, as the task reads them through TaskConfig() and the form
// below edits them.
struct TRadovozSchedCfg
{
    bool ContinueAfterPause = false; // a scan that was stopped goes on, in place of a new one

    // The visitor gets the member itself along with its name, so one list of fields can serve both
    // reading and writing.
    void fields(auto &&field) { field("ContinueAfterPause", ContinueAfterPause); }
};

// A run is a chain of asynchronous steps: open the site, scan, report, finish. No method waits for
// a step. The callbacks of TRun note what happened and call proceed(), which works out the next
// step from the state noted so far.
class TRadovozTask : public Extend<Coreforms::TTask<TRadovozSchedCfg>, core::IReportableTask, core::ISeveralReports>
{
public:
    using Extend::Extend;

    QString GetShortDescription() override { return {}; }
    QString getAvailReports() override;
    int ReportCount() override;
    bool FillReport(const Ref<IInterface> &report, int index) override;

private:
    // Everything that lasts for one run, and the receiver of its site's events. TaskStart makes it
    // and TaskTerminated destroys it, so a null m_run means that no run is there.
    struct TRun : TScheduledBehavior
    {
        explicit TRun(TRadovozTask &owner) : TScheduledBehavior(owner.self<core::ITask>()), task(owner) {}
        void SessionLoaded(bool isOpen) override
        {
            // Noted at loading, because the scan that follows changes what the site holds.
            // isLost() and TaskStop need to know whether there was a complete earlier scan.
            hasWholeScan = isOpen && site.Storage().Store().GetPageCount() && !site.IsPartial();
            task.proceed();
        }
        void Recounted() override { task.proceed(); }
        void ScanEnded(const TScanOutcome &ended) override
        {
            // A scan that was merely stopped leaves the outcome empty, so after a pause proceed()
            // comes to scan() again. One that grew too large counts as ended even if it was
            // stopped.
            if (!ended.stopped || ended.tooLarge)
                outcome = ended;
            task.proceed();
        }

        TRadovozTask &task;
        // Members are initialised in the order of declaration: task has to stand before this line,
        // which reads its settings, and before site, which takes both it and this object.
        bool resumes = task.TaskConfig().ContinueAfterPause, hasWholeScan = false;
        std::optional<TScanOutcome> outcome; // once the scan has reached its end
        std::optional<bool> reported;        // once that was tried to its end: whether all went well
        TSite site{*this, TPropertyContainer::Of(*task.GetSite())};
    };

    void TaskStart() override;
    void TaskStop() override;
    void TaskPause() override;
    void TaskContinue() override;
    void TaskInterrogate() override;
    void TaskTerminated() override;

    // A scan that a full disk kept from being saved, or from its end: its reports would replace those of the saved one. Without memory there
    // are none.
    bool isLost() const
    {
        // Needs an outcome. A failed scan still gets its reports in one case: no whole scan was
        // there before, and the site now holds a part.
        return m_run->outcome->tooLarge || (m_run->outcome->failed && (m_run->hasWholeScan || !m_run->site.IsPartial()));
    }
    void proceed(); // to the next step, whenever the site has become idle
    void scan();
    void report();
    void finish(int exitCode);

    std::unique_ptr<TRun> m_run;
    QList<TReportEntry> m_catalogue;
};

void TRadovozTask::TaskStart()
{
    if (!GetSite())
        throw Exception(tr("The project of this task no longer exists."));
    // Read once for the run, so the IDs that getAvailReports offers and the entries that
    // FillReport looks up come from the same list.
    m_catalogue = LoadReportCatalogue();
    m_run = std::make_unique<TRun>(*this);
    m_run->site.Open();
    StateChanged(core::Running);
}

// May be called at any time and more than once: while the site is busy it does nothing, and the
// callback at the end of that work calls it again. In a smooth run it passes here with no outcome
// and scans, then with an outcome and reports, then with both and finishes.
void TRadovozTask::proceed()
{
    if (!m_run || m_run->site.Activity() != TActivity::Idle)
        return;
    // A pause is confirmed only here, once the site is idle. Neither outcome nor reported is
    // touched, so the run later goes on at the step it was in.
    if (Status() == core::PausePending) {
        m_run->ShowMessage(tr("Task paused"), core::LogInformation);
        SetExitCode(core::WithRemarks);
        StateChanged(core::Paused);
    } else if (Status() != core::Running) {
        return;
    } else if (!m_run->site.IsOpen()) {
        finish(core::FailedOrCancelled);
    } else if (!m_run->outcome) {
        scan();
    } else if (!m_run->reported && !m_run->outcome->unreachable && !isLost()) {
        report();
    } else {
        if (m_run->outcome->unreachable)
            m_run->ShowMessage(tr("Probably, site is unreachable"), core::LogError);
        // Fine takes both a scan that succeeded and reports that all went well. With a scan that
        // did not succeed, the result of its reports no longer counts.
        finish(!m_run->outcome->Succeeded() ? core::FailedOrCancelled : *m_run->reported ? core::Fine : core::Failed);
    }
}

void TRadovozTask::scan()
{
    try {
        // Only the first scan of a run follows the setting. The exchange leaves resumes true, so
        // with ContinueAfterPause off the first call starts a new scan, and a call after a pause
        // continues it.
        m_run->site.StartScan(std::exchange(m_run->resumes, true) ? TScanMode::Continue : TScanMode::New);
    } catch (const Exception &error) {
        // Caught here because scan() is reached from the site's callbacks by way of proceed(). The
        // run ends with the message instead.
        m_run->ShowMessage(error.text(), core::LogError);
        finish(core::FailedOrCancelled);
    }
}

void TRadovozTask::report()
{
    // Shared, because the job and its completion both use them after report() has returned.
    const auto areWhole = std::make_shared<bool>(false), wasStopped = std::make_shared<bool>(true); // also a job that never ran
    const auto work = [&site = m_run->site, areWhole, wasStopped](TBaseThread &thread) {
        // Runs on every way out, an exception included. If building throws without a stop,
        // areWhole stays false and wasStopped becomes false, so the reports count as failed and
        // are not tried again.
        const auto note = qScopeGuard([&] { *wasStopped = thread.GetStopped(); });
        // Kept in a variable so that archiving takes place even when some report could not be
        // built. Put first in the condition below, a false here would skip it.
        const bool areBuilt = BuildReports(site, thread);
        *areWhole = ArchiveReports(site) && areBuilt;
    };
    m_run->site.Run(TActivity::Reporting, work, [this, areWhole, wasStopped](bool) {
        // After a stop reported stays empty, and proceed() builds the reports again when the task
        // is continued.
        if (!*wasStopped)
            m_run->reported = *areWhole;
        proceed();
    });
}

void TRadovozTask::finish(int exitCode)
{
    // Set before the state changes, so that whoever reacts to Stopped already finds the exit code.
    SetExitCode(exitCode);
    StateChanged(core::Stopped);
    if (m_run && m_run->reported) // mailing them may take hours, and reads only their files
        m_run->site.Release([] {});
}

// The task does not count as stopped on return: finish() is called from the callback of Close.
void TRadovozTask::TaskStop()
{
    // A part that the next run won't go on with doesn't replace a whole scan.
    m_run->site.Close(TaskConfig().ContinueAfterPause || !m_run->hasWholeScan, [this](bool) {
        m_run->ShowMessage(jxplugincommon::StoppedText(), core::LogWarning);
        finish(core::FailedOrCancelled);
    });
}

void TRadovozTask::TaskPause()
{
    // If the site was already idle, no callback would follow to confirm the pause, hence the
    // direct call. If it is busy, that call returns at once and a later callback confirms.
    m_run->site.Stop();
    proceed();
}

void TRadovozTask::TaskContinue()
{
    // Has to come before proceed(), which does nothing in a state other than Running or
    // PausePending.
    StateChanged(core::Running);
    proceed();
}

void TRadovozTask::TaskInterrogate()
{
    if (m_run)
        m_run->SignalProgress(Progress());
}

void TRadovozTask::TaskTerminated()
{
    // When the program ends, what was scanned is still being saved.
    while (m_run && m_run->site.Activity() != TActivity::Idle)
        platform::waitFor(std::span<platform::Waitable *const>(), 2ms);
    // Destroys the site along with the run, and so must wait for the loop above to see it idle.
    m_run.reset();
}

QStringList mailedReports(const QList<TReportEntry> &catalogue)
{
    QStringList ids;
    for (const TReportEntry &report : catalogue) {
        // An entry with level 0 is left out, and so is the scan configuration. An entry with ID 12
        // and level 1 becomes "A12".
        if (report.Level && report.ID != ScanConfigurationReport)
            ids += QStringLiteral("A%1").arg(report.ID);
    }
    return ids;
}

QString TRadovozTask::getAvailReports()
{
    return m_run ? mailedReports(m_catalogue).join(u',') : QStringLiteral("A10");
}

int TRadovozTask::ReportCount()
{
    // Reads the catalogue afresh, since m_catalogue is empty until a run has started.
    return int(mailedReports(LoadReportCatalogue()).size());
}

bool TRadovozTask::FillReport(const Ref<IInterface> &object, int)
{
    const auto report = query<jxReport::IjxReport>(object);
    if (!report || !m_run)
        return false;
    // Undoes the form given by mailedReports: "A12" loses its first character and becomes 12. Text
    // that is no number gives 0.
    const int id = report->GetData()->Params()->GetValue("report::id").toString().mid(1).toInt();
    const auto entry = std::ranges::find(m_catalogue, id, &TReportEntry::ID);
    if (entry == m_catalogue.end() || !entry->Level)
        return false;
    // Reads the file from the report folder of the site, so the run must still be there, although
    // finish() may have released the site's data.
    LoadReport(*report, ReportFolderOf(m_run->site.SiteID) + u'/' + entry->Template);
    return true;
}

class TfrmAuditSchedCfg : public Coreforms::TTaskConfigForm
{
public:
    explicit TfrmAuditSchedCfg(const Ref<core::ITask> &task) : TTaskConfigForm(task)
    {
        using namespace zqStSkinCtrls;
        auto *resume = named("cbContinueAfterPause",
                             editor(GetTaskConfig<TRadovozSchedCfg>().ContinueAfterPause, tr("&Continue stopped sessions from breakpoint")));
        setProperty("helpContext", 5035);
        // Without this the form would not announce a changed check box as a modification.
        connect(resume, &QCheckBox::toggled, this, &TfrmAuditSchedCfg::DataModified);
        setLayout(column({grow(group(tr("Task parameters"), column({
            resume,
            text(tr("If Radovoz was stopped in the middle of the process while running a scheduled scan, check this box to make it "
                    "continue the interrupted scan next time. Leave unchecked to start a new scan instead."), "gray_text"),
            stretch,
        })))}));
    }
};

} // namespace
} // namespace radovoz

// With C linkage both factories keep their plain names for lookup. The context is asked for a site
// here, and for a task in CreateTaskForm.
extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::makeOnMain<radovoz::TRadovozTask>(helper, query<core::ISiteGeneric>(context));
}

extern "C" Ref<core::IPluginExtension> CreateTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreateTaskFormBase<radovoz::TfrmAuditSchedCfg>(helper, query<core::ITask>(context));
}

/*
 * Runs a link scan as a background task and turns its end into log entries, an exit code and a
 * mailed report. TaskStart reads the profile into m_run and starts a TDezariScan that answers
 * through m_connector. Its callbacks pass on progress and messages, and at the end of a phase
 * phaseEnded asks goOn whether to rescan errors, start the next phase or finish. m_run and m_scan
 * stay until TaskTerminated, because the report and the list of failures are still made from them.
 */
#include "Refcore/Task.h"
#include "JXSECmn/Common.h"
#include "JXSEIntf/Connector.h"
#include "Refcore/DezariScanUnit.h"
#include "core/Log.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Text.h"

using namespace JXSEBaseDlg;
using JXSECmn::TJXSEDescription, JXSECmn::TTextProfile, jxplugincommon::TellTask;

namespace Refcore {
namespace {

QList<TTaskKind> taskKinds()
{
    // FormCodes pairs with Forms by position. 404 is skipped, so "By page", the fourth form, is
    // 405 and cannot be counted up from 401.
    QList<TTaskKind> kinds{{.Code = scanMySite, .Name = tr("Inbound links"), .ProfileField = "MySiteActiveProfileId"},
        {.Code = scanCompetitors, .Name = tr("Competition"), .ProfileField = "CompetitionActiveProfileId"},
        {.Code = scanLinkingPages, .Name = tr("Linking pages"), .ProfileField = "AdvAnActiveProfileId"},
        {.Code = scanLinkTexts, .Name = tr("Link text analysis"), .ProfileField = "TextAnActiveProfileId",
         .Forms = {tr("Summary by phrase"), tr("Words usage"), tr("By referrer"), tr("By page"), tr("By phrase")},
         .FormCodes = {401, 402, 403, 405, 406}},
        {.Code = scanLinkingSites, .Name = tr("Linking sites overview"), .ProfileField = "CompAdvAnActiveProfileId", .FirstForm = 501,
         .Forms = {tr("Summary"), tr("Detail")}}};
    for (TTaskKind &kind : kinds) {
        // Derived from the code, so a new kind needs no report id of its own in the list above.
        kind.ReportId = ReportIdOf(TScanCode(kind.Code));
        kind.Best = IsCountScan(TScanCode(kind.Code));
    }
    return kinds;
}

QStringList namesOf(const QList<TJXSEDescription> &descriptions)
{
    QStringList names;
    for (const TJXSEDescription &each : descriptions)
        names += each.DisplayName.isEmpty() ? each.Name : each.DisplayName;
    return names;
}

class TDezariTaskScan : public TScanTask
{
public:
    TDezariTaskScan(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project, TFillReport fill);

    QList<std::pair<QString, int>> Profiles(int code) override;
    int ProfileMark(int code, int id) override;
    TProfileInfo GetProfileDescriptions() override;

private:
    QList<TTextProfile> profiles(TScanCode scan) const;
    TReportRequest request();

    QString AbsentDataText() const override { return Refcore::AbsentDataText(); }
    void TaskStart() override;
    void TaskStop() override;
    void TaskPause() override;
    void TaskContinue() override;
    void TaskInterrogate() override { tellProgress(); }
    void TaskTerminated() override;
    // After a run the report uses the record that was scanned, even if the profile was edited
    // meanwhile. Without a run the settings are read afresh.
    void DoFillReport(jxReport::IjxReport &report) override { m_fill(report, m_run ? *m_run : request()); }
    QStringList Failures() const override;

    void tellProgress();
    void phaseEnded();
    bool goOn();
    QString nameOf(const TScanItem &item) const; // of its engine
    void tellErrors();

    const TFillReport m_fill;
    JXSEIntf::TJXSEScanTaskConnectorCmp m_connector;
    std::optional<TReportRequest> m_run; // from a run's start until its reports are made
    std::weak_ptr<IInterface> m_owner;   // this, for the scan's threads
    // Guards m_status alone.
    std::mutex m_guard;
    QString m_status;
    // Set in a connector callback and read in phaseEnded, so it must not need the mutex.
    std::atomic<bool> m_hasTrouble = false;
    // The first is set by TaskStop, the second when an exception from goOn ends the run. Either
    // makes the exit code FailedOrCancelled.
    bool m_isStopped = false, m_isRefused = false;
    // Of the current phase; goOn refills it before the next one.
    int m_retriesLeft = 0;
    std::shared_ptr<TDezariScan> m_scan;
};

TDezariTaskScan::TDezariTaskScan(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project, TFillReport fill)
    : TScanTask(helper, project, taskKinds()), m_fill(std::move(fill))
{
    // Dereferences m_run, so it may be called only between TaskStart and TaskTerminated.
    m_connector.OnGetProjectData = [this](JXSEIntf::TScanProjectData &data) {
        data = {GetSite()->GetId(), m_run->Record.ProjectId, m_run->Record.ReportCode, m_run->Record.ProjectUrl, {}};
    };
    m_connector.OnShowMsg = [this](const QString &text) {
        m_hasTrouble = true;
        TellTask(m_owner.lock(), text, core::LogError);
    };
    m_connector.OnTimeProgress = [this](bool, const QString &status, int total, int done, const QString &) {
        SetProgress(done * 100 / total);
        {
            // The lock ends with this block, because tellProgress takes the same mutex, which is
            // not recursive.
            const std::lock_guard lock(m_guard);
            m_status = status;
        }
        tellProgress();
    };
    m_connector.OnFinish = [this] { phaseEnded(); };
}

QList<TTextProfile> TDezariTaskScan::profiles(TScanCode scan) const
{
    // Without a site the list is empty, which also keeps request() from dereferencing the site in
    // its loop.
    if (!GetSite())
        return {};
    JXSECmn::TFib fib("SEDATA");
    return db_GetProfiles(fib, ProfileGroupOf(DezariProjectId(GetSite()->GetUrl()), scan));
}

QList<std::pair<QString, int>> TDezariTaskScan::Profiles(int code)
{
    QList<std::pair<QString, int>> names;
    for (const TTextProfile &profile : profiles(TScanCode(code)))
        names.append({profile.Name, profile.Id});
    return names;
}

int TDezariTaskScan::ProfileMark(int code, int id)
{
    const QList<TTextProfile> all = profiles(TScanCode(code));
    const auto profile = std::ranges::find(all, id, &TTextProfile::Id);
    // -1 tells that the profile no longer exists.
    return profile == all.end() ? -1 : profile->Image;
}

// A task that never had a profile chosen runs the first; one whose profile was deleted runs none.
TReportRequest TDezariTaskScan::request()
{
    const TScanTaskConfig &config = TaskConfig();
    const auto scan = TScanCode(config.Kind().Code);
    // If no profile matches, the record keeps nothing but its scan code, and the profile name
    // stays empty.
    TReportRequest wanted{.Record = {.ReportCode = scan}, .Comparison = config.Comparison(), .View = config.View()};
    for (const TTextProfile &profile : profiles(scan)) {
        // With profiles 7 and 9, a stored id of 0 takes 7, 9 takes 9, and 8 takes neither.
        if (profile.Id == config.ProfileId() || !config.ProfileId()) {
            wanted.Record = ReadScanRecord(scan, DezariProjectId(GetSite()->GetUrl()), GetSite()->GetUrl(), profile.Lines);
            wanted.ProfileName = profile.Name;
            break;
        }
    }
    return wanted;
}

TProfileInfo TDezariTaskScan::GetProfileDescriptions()
{
    const TReportRequest wanted = request();
    const TDezariScanRecord &record = wanted.Record;
    TProfileInfo info{wanted.ProfileName, tr("SEs: %1, URLs: %2.").arg(record.SeIds.size()).arg(record.PhraseIds.size()),
        {{tr("Search engines:"), namesOf(record.SeDescriptions)}, {tr("URLs:"), namesOf(record.PhraseDescriptions)}}, record.IsDataPresent()};
    if (record.ReportCode == scanLinkingPages || record.ReportCode == scanLinkTexts)
        info.Sections.append({tr("Exclude domains:"), record.DomainFilter});
    return info;
}

void TDezariTaskScan::TaskStart()
{
    // m_run and m_owner must be set before the scan starts, since the connector's callbacks use
    // both. The flags are reset because the same task can run again.
    m_run = request();
    m_owner = self();
    m_hasTrouble = m_isStopped = m_isRefused = false;
    m_retriesLeft = JXSECmn::GetRetryConnect();
    m_scan = std::make_shared<TDezariScan>(false);
    m_scan->Init(&m_connector);
    m_scan->SetRecord(m_run->Record);
    m_scan->Start();
    StateChanged(core::Running);
}

void TDezariTaskScan::TaskStop()
{
    // Set before the scan is told to stop, so that phaseEnded finds it and starts nothing more.
    // The state changes to Stopped there, not here.
    m_isStopped = true;
    m_scan->Stop(false);
}

void TDezariTaskScan::TaskPause()
{
    m_scan->Suspend();
    StateChanged(core::Paused);
}

void TDezariTaskScan::TaskContinue()
{
    m_scan->Resume();
    StateChanged(core::Running);
}

void TDezariTaskScan::TaskTerminated()
{
    // The scan goes before m_run, which the connector's callback for project data dereferences.
    m_scan.reset();
    m_run.reset();
}

void TDezariTaskScan::tellProgress()
{
    std::unique_lock lock(m_guard);
    const QString status = m_status;
    // Unlocked before the notification, so that a listener that leads back here does not wait for
    // itself.
    lock.unlock();
    jxplugincommon::EventChannelNotify("task::process", m_owner.lock(), Progress(), status);
}

// Called whenever the scan runs out of work, so also after a rescan. The early return leaves the
// task running; below it the run is over.
void TDezariTaskScan::phaseEnded()
{
    const Ref<IInterface> alive = m_owner.lock(); // the end of the run may drop the last reference
    try {
        if (!m_isStopped && goOn())
            return;
    } catch (const Exception &error) {
        TellTask(alive, error.text(), core::LogError);
        m_isRefused = true;
    }
    tellErrors();
    if (m_isStopped)
        TellTask(alive, jxplugincommon::StoppedText(), core::LogInformation);
    // Without any answer the report would be an earlier day's, so none is mailed.
    const bool isAnswered = std::ranges::count(m_scan->Items(TScanItem::Query), JXSEJobCmn::tsDone, &TScanItem::State) > 0;
    // The worst outcome wins. If 9 of 10 queries are done, one failed and no message came, the
    // result is WithRemarks; if all 10 failed, it is FailedOrCancelled.
    SetExitCode(m_isStopped || m_isRefused || !isAnswered ? core::FailedOrCancelled
        : m_hasTrouble ? core::Failed : m_scan->Errors().isEmpty() ? core::Fine : core::WithRemarks);
    // Must come last: listeners may end the task's life here, and everything above still needs
    // m_scan and the exit code.
    StateChanged(core::Stopped);
}

// False: the scan is over.
bool TDezariTaskScan::goOn()
{
    const QList<TScanItem> errors = m_scan->Errors();
    const bool isSecond = m_scan->IsSecondPhase();
    // Queries belong to the first phase and all other items to the second. Query errors left over
    // from the first phase therefore cause no rescans in the second.
    const auto isOfPhase = [&](const TScanItem &item) { return (item.Kind != TScanItem::Query) == isSecond; };
    // The order of the conditions matters: a retry is used up only if this phase has errors. With
    // 2 retries, the first and second failed passes are rescanned and the third is not.
    if (std::ranges::any_of(errors, isOfPhase) && m_retriesLeft-- > 0 && m_scan->MayRescanHelp()) {
        m_scan->RescanErrors();
        return true;
    }
    if (!m_scan->HasNextPhase())
        return false;
    // A second phase that cannot start is a failure only if errors may be the cause. The exception
    // is caught in phaseEnded, which logs the reason and ends the run.
    if (QString reason; !m_scan->CanStartNextPhase(reason)) {
        if (errors.isEmpty())
            return false; // nobody links here: a result like any other
        throw Exception(reason);
    }
    m_retriesLeft = JXSECmn::GetRetryConnect();
    m_scan->StartNextPhase();
    return true;
}

QStringList TDezariTaskScan::Failures() const
{
    QStringList reasons;
    // Without a scan, before a run or after TaskTerminated, there is nothing to list.
    for (const TScanItem &item : m_scan ? m_scan->Errors() : QList<TScanItem>()) {
        if (item.Kind != TScanItem::Page) // the report itself tells of these
            reasons += QString("%1: %2").arg(nameOf(item), item.ErrorMessage);
    }
    return reasons;
}

QString TDezariTaskScan::nameOf(const TScanItem &item) const
{
    const TDezariScanRecord &record = m_scan->Record();
    // Relies on SeDescriptions having the same order as SeIds. For an unknown engine indexOf gives
    // -1, and value() then returns an empty description, so the name is empty.
    return record.SeDescriptions.value(record.SeIds.indexOf(item.Key.SeId)).Name;
}

void TDezariTaskScan::tellErrors()
{
    QSet<int> sources; // one fails for all its queries at once
    // Counts the entries written, not the items, so skipped repeats leave no gaps in the numbers.
    for (int number = 0; const TScanItem &item : m_scan->Errors()) {
        const int engine = item.Key.SeId;
        if (sources.contains(engine))
            continue;
        const QString name = nameOf(item), code = QString::number(item.ErrorCode);
        QString text;
        // Only these engines enter the set. Three failed queries of one such engine give one
        // entry, while three of another engine give three.
        if (IsUrlApi(engine)) {
            sources += engine;
            text = QString("%1: %2").arg(name, item.ErrorMessage);
        } else if (item.Kind == TScanItem::Page) {
            text = tr("Query: %1, Error code: %2, Error message: %3.").arg(item.Text, code, item.ErrorMessage);
        } else {
            text = tr("Search engine: %1 (%2), Query: %3, Error code: %4, Error message: %5.")
                       .arg(name, QString::number(engine), item.Text, code, item.ErrorMessage);
        }
        // The texts above end with a full stop and so may the message: "Timed out." would come out
        // as "Timed out..", so one is cut off.
        TellTaskFailure(self(), ++number, text.endsWith(u"..") ? text.chopped(1) : text, item.ErrorDetail);
    }
}

} // namespace

Ref<TScanTask> CreateDezariTask(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project, TFillReport fill)
{
    return Coreforms::makeOnMain<TDezariTaskScan>(helper, project, std::move(fill));
}

Ref<core::IPluginExtension> CreateDezariTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task)
{
    return CreateScanTaskForm(helper, task, TTaskFormTexts{tr("Run link analysis for:"),
        tr("Information necessary to start this task is missing. Run the Links tool and configure the profile, or choose another "
           "report/profile."),
        tr("The Links tool will run with the following parameters")});
}

TScanTaskConfig DezariTaskConfig(TScanCode scan, int profileId)
{
    // Built from the same kinds as the task itself, so the code and the profile land in the fields
    // that the task reads. The profile is set for one scan, as each kind has its own profile
    // field.
    TScanTaskConfig config(taskKinds());
    config.SetReportCode(scan);
    config.SetProfileId(scan, profileId);
    return config;
}

} // namespace Refcore

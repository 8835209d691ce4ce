/*
 * Runs one project's submission as a task and answers what is asked around it. IsValid reads the
 * project afresh and leaves the obstacle it finds in m_invalidationMessage. TaskStart creates the
 * job, to which stop, pause, continue and interrogate are then passed on. The report is made from
 * the stored history and not from the job, so it can be filled when nothing is running.
 */
#include "Announcetask/Sub_task.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Text.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUtils/ValueFormat.h"
#include "zqVaxoUtils/uStorage.h"

namespace Announcetask {

void TSubmissionHead::AddTo(jxFactory::IjxData &data) const
{
    const auto table = data.Table("submission_head");
    // The total is added up here and not stored, so it can't disagree with its parts: 3 successful
    // and 1 failed give 4 submissions.
    const std::pair<const char *, int> figures[] = {
        {"Search Engines", Engines}, {"Submissions", Successful + Failed}, {"- successful", Successful}, {"- failed", Failed}};
    for (const auto &[name, value] : figures) {
        const auto row = table->AddRow();
        row->SetValue("name", name);
        row->SetValue("value", value);
    }
}

bool AreReportsLocalized()
{
    return zqVaxoUtils::TZQStorage().ReadVariant("KERNEL", "reports.localization", false).toBool();
}

QString TSubTask::GetShortDescription()
{
    return tr("Submission task ") + TaskConfig().ConfigStr;
}

bool TSubTask::IsValid()
{
    // An Exception while the engines or the project are read becomes the message, so the caller
    // gets false with a reason.
    try {
        const TEngineData engines;
        // A task without a site is checked with a default TSite, which leaves the reason to
        // Obstacle as well. An empty text means valid.
        m_invalidationMessage = TProjectData(GetSite() ? TSite(*GetSite()) : TSite()).Obstacle(engines);
    } catch (const Exception &error) {
        m_invalidationMessage = error.text();
    }
    return m_invalidationMessage.isEmpty();
}

bool TSubTask::FillReport(const QString &id, const Ref<IInterface> &report, int)
{
    // A report of another id is left untouched, and that isn't a failure.
    if (id != getAvailReports())
        return true;
    const TProjectData project{TSite(*GetSite())};
    const auto data = query<jxReport::IjxReport>(report)->GetData();
    const auto table = data->Table("submission");
    TSubmissionHead head;
    for (const auto &[engine, records] : project.History().All().asKeyValueRange()) {
        // The engines chosen now decide: records of one that is no longer chosen stay in the
        // history but not in the report.
        if (!project.Settings().CheckedEngine.contains(engine, Qt::CaseInsensitive))
            continue;
        QStringList urls = records.keys();
        urls.removeIf([&records = records](const QString &url) { return !records[url].ADate; }); // a note, and nothing sent
        urls.sort();
        // Adds 1 or 0, so an engine that has nothing but notes isn't counted.
        head.Engines += !urls.isEmpty();
        for (const QString &url : std::as_const(urls)) {
            const TStatistic record = records[url];
            const auto row = table->AddRow();
            row->SetValue("SE", engine);
            row->SetValue("URL", zqUTF::ReadableUrl(url));
            row->SetValue("Res", int(record.Result));
            row->SetValue("Date", zqUtils::FromDays(record.ADate));
            head.Count(record.Result);
        }
    }
    head.AddTo(*data);
    return true;
}

bool TSubTask::FillReportParams(const Ref<core::InamedValues> &values)
{
    values->SetValue("report::localize", AreReportsLocalized());
    return true;
}

void TSubTask::TaskStart()
{
    // This comes before the change of state, so a task without a site never shows as running.
    if (!GetSite())
        throw Exception(GeneralFieldsNotFilled());
    StateChanged(core::Running);
    m_job = std::make_unique<TSubJob>(self<core::ITask>(), TaskConfig());
}

void TSubTask::TaskStop()
{
    jxplugincommon::TellTask(self(), jxplugincommon::StoppedText(), core::LogInformation);
    // A stop can come when there is no job, because TaskStart threw or TaskTerminated has already
    // dropped it.
    if (m_job)
        m_job->Stop();
}

void TSubTask::TaskPause()
{
    m_job->SetPaused(true);
    StateChanged(core::Paused);
}

void TSubTask::TaskContinue()
{
    m_job->SetPaused(false);
    StateChanged(core::Running);
}

void TSubTask::TaskInterrogate()
{
    if (m_job)
        m_job->TellProgress();
}

} // namespace Announcetask

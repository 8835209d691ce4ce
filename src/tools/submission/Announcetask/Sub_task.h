/*
 * Declares the task that submits a project, and the figures that head its report. The base class
 * calls the private Task methods as the state changes. The job exists from TaskStart to
 * TaskTerminated, and pausing or continuing needs it.
 */
#pragma once
// The automatic submission of a project, for the scheduler and for the tool's window.
#include "Announcetask/SubJob.h"
#include "Coreforms/Tasksbase.h"

namespace jxFactory {
class IjxData;
}

namespace Announcetask {

// The figures at the top of a report.
struct TSubmissionHead
{
    int Engines = 0, Successful = 0, Failed = 0;

    // The condition picks the member to add to: Count(false, 2) raises Failed by 2 and leaves
    // Successful.
    void Count(bool success, int pages = 1) { (success ? Successful : Failed) += pages; }
    void AddTo(jxFactory::IjxData &data) const;
};
bool AreReportsLocalized();

class TSubTask : public Extend<Coreforms::TTask<TSubTaskConfig>, core::IReportable, core::IReportable2, core::ITaskValidation>
{
public:
    using Extend::Extend;

    QString GetShortDescription() override;
    bool IsValid() override;
    QString GetInvalidationMessage() override { return m_invalidationMessage; }
    QString getAvailReports() override { return "SM01"; }
    bool FillReport(const QString &id, const Ref<IInterface> &report, int index) override;
    bool FillReportParams(const Ref<core::InamedValues> &values) override;

private:
    void TaskStart() override;
    void TaskStop() override;
    void TaskPause() override;
    void TaskContinue() override;
    void TaskInterrogate() override;
    void TaskTerminated() override { m_job.reset(); }

    std::unique_ptr<TSubJob> m_job;
    // The reason from the last IsValid, empty before the first call and after a check that found
    // no obstacle.
    QString m_invalidationMessage;
};

} // namespace Announcetask

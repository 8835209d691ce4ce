#pragma once
// What the scheduler runs: a search with the evaluation of what it finds, a cycle of letters, or a review of the agreements.
#include "Allycore/Worker.h"
#include "Coreforms/Tasksbase.h"

namespace Allycore {

enum TPartnerTaskType { ttSearch, ttContact, ttLinksCheck, ttTest };

struct TPartnerTaskConfig
{
    bool Checked = false;
    TPartnerTaskType TaskType = ttSearch;
    QString ActiveProfile{}, ProfileName{}; // id and name; the id finds it after a renaming

    void fields(auto &&field)
    {
        field("Checked", Checked);
        field("TaskType", TaskType);
        field("ActiveProfile", ActiveProfile);
        field("ProfileName", ProfileName);
    }
};

int ProjectOfTask(const core::ITask &task); // the tool's id; 0: it has never worked on it

class TPartnerTask : public Extend<Coreforms::TTask<TPartnerTaskConfig>, core::ITaskValidation>
{
public:
    using Extend::Extend;
    QString GetShortDescription() override;
    QString GetInvalidationMessage() override; // as things stand now
    bool IsValid() override { return GetInvalidationMessage().isEmpty(); }

private:
    void TaskStart() override;
    void TaskStop() override;
    void TaskPause() override;
    void TaskContinue() override;
    void TaskInterrogate() override;
    void TaskTerminated() override { m_worker.reset(); }

    QString profileName();
    void search(int project);
    void contact(int project);
    void checkLinks(int project);
    // Its progress is that part of the task's.
    void run(const std::shared_ptr<TPartnerWorker> &worker, int from, int to, const std::function<void(TFinishCode)> &finished);
    void refuse(const QString &missing = {});
    void finish(TFinishCode code);
    void tell(int code, int kind, const QString &text);
    void notify(const QString &text); // also whoever doesn't open the scheduler's history

    std::shared_ptr<TPartnerWorker> m_worker;
    QString m_lastError;
};

} // namespace Allycore

#pragma once
#include "Timetabler/JobStore.h"
#include <atomic>

namespace Timetabler {

class TaskDefinition : public Object<Timetabstub::ITaskDefinition, Timetabstub::ITransactableObject>
{
public:
    TaskDefinition(const std::shared_ptr<JobStore> &store, const Ref<core::IPluginHelper> &helper,
                   const Ref<core::ISiteGeneric> &site, const Job &job)
        : m_store(store), m_helper(helper), m_site(site), m_job(job)
    {
    }

    int JobId() const override { return job().id; }
    Ref<core::IPluginHelper> PluginHelper() const override { return m_helper; }
    Ref<core::ISiteGeneric> Site() const override { return m_site; }
    Ref<core::ITask> Task() override;
    int TaskStatus() const override;
    QString Comments() const override { return job().comments; }
    void SetComments(const QString &comments) override;
    Timetabstub::Schedule GetSchedule() const override { return job().schedule; }
    void SetSchedule(const Timetabstub::Schedule &schedule) override;
    bool Enabled() const override { return job().enabled; }
    void SetEnabled(bool enabled) override;
    TimeStamp NextRunDateTime() const override { return job().nextRun; }
    void SetNextRunDateTime(const TimeStamp &next) override;
    int LastExitCode() const override { return job().lastExitCode; }
    bool IsQueued() const override { return queued; }
    int SessionId() const override { return session; }
    bool Publishing() const override { return job().publishing; }
    void SetPublishing(bool publishing) override;
    bool IsTransient() const override { return m_transient; }
    void SetTransient(bool transient) override { m_transient = transient; }
    void Save() override;
    void Delete() override;

    void BeginTransaction() override;
    void Commit() override;
    void Rollback() override;
    bool isEdited() const;

    Ref<core::ITask> madeTask() const; // none when nobody has asked for it
    void setLastExitCode(int code);
    void passNextRun(); // when it has come: on to the one after it, saved
    bool stayDue(); // takes that back, unless the user has changed it since

    std::atomic<bool> queued = false;
    bool toldHeld = false; // the user knows that an open window keeps it in the queue; of the scheduler's mutex
    std::atomic<bool> deleted = false; // or its project is
    std::atomic<int> session = 0;

private:
    Job job() const;
    Job withSettings() const; // those that its task has now

    const std::shared_ptr<JobStore> m_store;
    const Ref<core::IPluginHelper> m_helper;
    const Ref<core::ISiteGeneric> m_site;
    std::mutex m_saving; // before m_mutex
    mutable std::mutex m_mutex;
    Job m_job;
    std::pair<TimeStamp, TimeStamp> m_passed; // the run that has come, and the one after it
    std::optional<Job> m_snapshot;
    std::atomic<bool> m_transient = false;
    Ref<core::ITask> m_task;
};

} // namespace Timetabler

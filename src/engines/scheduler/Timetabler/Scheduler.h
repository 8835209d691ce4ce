#pragma once
#include "Timetabler/TaskDefinition.h"
#include "core/Corebase.h"
#include "core/Events.h"
#include <QThreadPool>
#include <QTimer>

namespace Timetabler {

using Timetabstub::ITaskDefinition;

class Delivery;

// One run of a task, from its start until everything about it is stored.
struct Run
{
    enum Phase { Starting, Working, Ending, Sending }; // while its reports are sent it counts as queued
    Ref<TaskDefinition> definition;
    Ref<core::ITask> task;
    Ref<core::ICapturedSiteLock> lock; // none without a project
    int session = 0;
    Phase phase = Starting;
    QStringList lastMessages{}; // two at most, HTML; after a failure the reason
    std::stop_source sending{};
};

// Made on the main thread. Tools may serve messages while they start or stop, so anything may happen during a call of theirs.
class Scheduler : public core::TBaseManager<Timetabstub::IScheduler, Timetabstub::ISchedulerEx, Timetabstub::IScheduleManager>
{
public:
    Scheduler();

    bool GetActive() const override;
    void SetActive(bool active) override;
    Ref<Timetabstub::IScheduleManager> ScheduleManager() override { return self<Timetabstub::IScheduleManager>(); }
    int RunNow(const Ref<ITaskDefinition> &definition, bool immediately) override;
    bool Dequeue(const Ref<ITaskDefinition> &definition) override;
    void StopRunningTasks(bool programEnds) override;
    void StopSending() override { m_sending.request_stop(); }
    int State() const override;
    void Shutdown() override;
    void PostStatus() override { postStatus(true); }

    int Count() const override;
    Ref<ITaskDefinition> ByIndex(int index) const override;
    Ref<ITaskDefinition> ByJobId(int id) const override;
    int IndexOfTask(const Ref<core::ITask> &task) const override;
    Ref<ITaskDefinition> NewTaskDefinition(const Ref<core::IPluginHelper> &helper,
                                           const Ref<core::ISiteGeneric> &project) override;
    int Add(const Ref<ITaskDefinition> &definition) override;

private:
    using Definitions = QList<Ref<TaskDefinition>>;
    using RunRef = std::shared_ptr<Run>;

    void load();
    void readConfig();
    void dropProjects(const core::ProjectChanges &changes);
    void checkDue();
    void enqueue(const Ref<TaskDefinition> &definition); // any thread
    Definitions dequeue(const std::function<bool(const TaskDefinition &)> &which);
    void giveUp(TaskDefinition &definition); // after it left the queue; any thread
    void startQueued();
    void tellHeld();
    void tellBrokenOff(const QList<int> &jobs);
    int start(const RunRef &run); // the session
    void finishEnded();
    void deliver(const RunRef &run);
    void addSenders(int count); // any thread
    void release(const RunRef &run);
    void finish(const RunRef &run, const Delivery *delivery);
    void drop(const RunRef &run);
    bool makeTask(TaskDefinition &definition); // or counts that as a run which failed
    void fail(TaskDefinition &definition, const QString &reason);
    void record(const Ref<IInterface> &task, const core::TLogItemRecord &message);
    void later(void (Scheduler::*step)()); // from the event loop; any thread
    void postStatus(bool always = false);
    void postChangedStatus() { postStatus(); }
    QList<RunRef> runs() const;

    // With m_mutex held:
    bool isBusy(const TaskDefinition &definition) const; // queued or at work, or deleted
    bool isRunning(const TaskDefinition &definition) const;
    bool hasPlace(const TaskDefinition &definition) const;
    RunRef capture(const Ref<TaskDefinition> &definition); // none: a window or another task has the project
    RunRef takeStartable();

    const std::shared_ptr<JobStore> m_store;
    mutable std::mutex m_mutex; // of what follows
    Timetabstub::SchedulerConfig m_config;
    bool m_active = false;
    Definitions m_definitions; // in place of deleted ones: none
    Definitions m_queue;
    QList<RunRef> m_runs;

    QList<int> m_posted; // the last status; of the main thread
    QObject m_loop; // of the main thread: what it has to do dies with it
    QTimer m_dueTimer, m_queueTimer, m_nextStart;
    core::Subscription m_states, m_messages, m_configChanges, m_projectChanges, m_links;
    std::stop_source m_sending;
    QThreadPool m_sender; // one thread, and one for each task that waits; last, since its work posts to m_loop
};

} // namespace Timetabler

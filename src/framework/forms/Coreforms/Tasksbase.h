#pragma once
// Base of the tasks that tools give the scheduler.
//
//     class ScanTask : public Coreforms::TTask<ScanSettings>          ScanSettings: a struct with fields(), see core/Fields.h
//     {
//     public:
//         using TTask::TTask;
//         void TaskStart() override { …; StateChanged(core::Running); }
//         …
//     };
//     extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
//     { return Coreforms::makeOnMain<ScanTask>(helper, query<core::ISiteGeneric>(context)); }
#include "core/Corebase.h"
#include "core/Fields.h"
#include "core/Tasks.h"
#include "platform/threads/Messages.h"
#include <QWidget>
#include <atomic>

namespace Coreforms {

class TTaskBase : public Object<core::ITask, core::IPluginExtension, core::ITaskStateNotify>
{
public:
    TTaskBase(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project);

    Guid GetIID() const override { return core::ITask::iid; }
    Ref<core::IPluginHelper> GetPluginHelper() const override { return m_helper; }
    Ref<core::ISiteGeneric> GetSite() const override { return m_project; }
    void Start() override;
    void Stop() override;
    void Pause() override;
    void Continue() override;
    void Interrogate() override;
    void Shutdown() override;
    int Status() const override { return m_state; }
    int Progress() const override { return m_progress; }
    void SetProgress(int percent) override { m_progress = percent; }
    int GetExitCode() const override { return m_exitCode; }
    void SetExitCode(int code) override { m_exitCode = code; }
    Ref<core::ITask> GetMultiParentTask() const override { return m_parent.load().lock(); }
    void SetMultiParentTask(const Ref<core::ITask> &task) override { m_parent = task; }
    bool GetNeedToStop() const override { return m_needToStop; }
    void SetNeedToStop(bool stop) override { m_needToStop = stop; }
    bool GetCanPublish() const override { return m_canPublish; }
    void SetCanPublish(bool can) override { m_canPublish = can; }

    // The tool reports: running, paused, or stopped (its exit code before). Nothing is heard of a run that has ended.
    void StateChanged(int state) override;

    static void release(TTaskBase *task); // the deleter of makeOnMain()

protected:
    virtual void TaskStart() = 0;
    virtual void TaskStop() = 0;
    virtual void TaskPause() {}
    virtual void TaskContinue() {}
    virtual void TaskInterrogate() {}
    virtual void TaskTerminated() {} // once for each run, after its reports: frees what they read

private:
    bool change(int state); // false: the run has ended
    void notify(int state);
    void terminate();

    const Ref<core::IPluginHelper> m_helper;
    const Ref<core::ISiteGeneric> m_project;
    std::atomic<int> m_state = core::Stopped, m_progress = 0, m_exitCode = 0;
    std::atomic<bool> m_needToStop = false, m_canPublish = true;
    std::atomic<std::weak_ptr<core::ITask>> m_parent;
    // Only the main thread uses these:
    bool m_hasRun = false; // and TaskTerminated() is still to come
    bool m_stopping = false, m_shutDown = false;
};

template<class Settings>
class TTask : public Extend<TTaskBase, core::ITaskConfig>
{
public:
    using Extend::Extend;
    Settings &TaskConfig() { return m_settings; }
    QByteArray Save() const override { return core::toBytes(m_settings); }
    void Load(const QByteArray &saved) override { core::fromBytes(m_settings, saved); }
    void *Object(const std::type_info &type) override { return type == typeid(Settings) ? &m_settings : nullptr; }

private:
    Settings m_settings;
};

// A task ends on the main thread, whoever drops the last reference, and not without its TaskTerminated().
template<class Task, class... Arguments>
Ref<Task> makeOnMain(Arguments &&...arguments)
{
    return Ref<Task>(new Task(std::forward<Arguments>(arguments)...), TTaskBase::release);
}

constexpr int WM_TASKCONFIGCHANGED = 2026; // to the scheduler's window, from such a page:

// A page of settings that the scheduler's window shows. It edits the settings of the task itself.
class TTaskConfigForm : public QWidget
{
public:
    explicit TTaskConfigForm(const Ref<core::ITask> &task) : m_task(task) {}
    const Ref<core::ITask> &GetTask() const { return m_task; }
    template<class Settings>
    Settings &GetTaskConfig() const
    {
        return core::taskConfig<Settings>(m_task);
    }
    void DataModified(); // after each change

private:
    friend class TaskForm;
    const Ref<core::ITask> m_task;
    platform::Handle m_owner = 0;
};

using TaskConfigFormDef = std::function<TTaskConfigForm *(const Ref<core::ITask> &)>;
template<class Page>
TaskConfigFormDef NewTaskConfigFormDef()
{
    return [](const Ref<core::ITask> &task) { return new Page(task); };
}
Ref<core::IPluginExtension> CreateTaskFormBaseEx(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task,
                                                 const QList<TaskConfigFormDef> &pages);
template<class Page>
Ref<core::IPluginExtension> CreateTaskFormBase(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task)
{
    return CreateTaskFormBaseEx(helper, task, {NewTaskConfigFormDef<Page>()});
}

} // namespace Coreforms

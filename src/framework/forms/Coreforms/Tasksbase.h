#pragma once
// Base of the tasks that tools give the scheduler.
//
//     class ScanTask : public Coreforms::TTask<ScanSettings>          ScanSettings: a struct with fields(), see core/Fields.h
//     {
//     public:
//         using TTask::TTask;
//         void TaskStart() override { …; StateChanged({}, core::Running); }
//         …
//     };
//     extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
//     { return Coreforms::makeOnMain<ScanTask>(helper, query<core::ISiteGeneric>(context)); }
#include "core/Corebase.h"
#include "core/Fields.h"
#include "core/Tasks.h"
#include "platform/Messages.h"
#include <QWidget>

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
    int Status() const override;
    int Progress() const override;
    void SetProgress(int percent) override;
    int GetExitCode() const override;
    void SetExitCode(int code) override;
    Ref<core::ITask> GetMultiParentTask() const override;
    void SetMultiParentTask(const Ref<core::ITask> &task) override;
    bool GetNeedToStop() const override;
    void SetNeedToStop(bool stop) override;
    bool GetCanPublish() const override;
    void SetCanPublish(bool can) override;

    // The new state: 3 running, 6 paused, 0 ended (set the exit code before).
    void StateChanged(const Ref<IInterface> &sender, int state, const QVariant &data = {}) override;
    void Notify(const Ref<IInterface> &sender, int state, const QVariant &data = {}) { StateChanged(sender, state, data); }

    void lastReference(); // for makeOnMain()

protected:
    virtual void TaskStart() = 0;
    virtual void TaskStop() = 0;
    virtual void TaskPause() {}
    virtual void TaskContinue() {}
    virtual void TaskInterrogate() {}
    virtual void TaskTerminated() {} // once for each run, after its reports: frees what they read

private:
    void terminated();

    const Ref<core::IPluginHelper> m_helper;
    const Ref<core::ISiteGeneric> m_project;
    mutable std::mutex m_mutex;
    int m_state = core::Stopped, m_progress = 0, m_exitCode = 0;
    bool m_stopping = false, m_needToStop = false, m_canPublish = true, m_hasRun = false;
    std::weak_ptr<core::ITask> m_parent;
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

// Tasks end on the main thread, whoever drops the last reference.
template<class Task, class... Arguments>
Ref<Task> makeOnMain(Arguments &&...arguments)
{
    return Ref<Task>(new Task(std::forward<Arguments>(arguments)...), [](Task *task) {
        auto end = [task] { Ref<Task>(task)->lastReference(); };
        if (platform::isMainThread())
            end();
        else
            platform::postMain(end);
    });
}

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
    QWidget *m_owner = nullptr;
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

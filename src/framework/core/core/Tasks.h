#pragma once
// Tasks that the scheduler runs. Their base class is in Coreforms/Tasksbase.h.
#include "core/NamedValues.h"
#include "core/Sites.h"
#include <typeinfo>

class QWidget;

namespace core {

enum TaskState { Stopped, StartPending, StopPending, Running, ContinuePending, PausePending, Paused };
enum TaskExitCode { Fine = 1, WithRemarks = 2, Failed = 3, FailedOrCancelled = 4 };

// The main thread runs it; status, progress and exit code are read and set from any thread.
class ITask : public virtual IPluginExtension
{
public:
    static constexpr Iid<ITask> iid{"{94DD1980-B95E-416A-B30B-8B04AFE7C1F5}"};
    virtual void Start() = 0;
    virtual void Stop() = 0;
    virtual void Pause() = 0;
    virtual void Continue() = 0;
    virtual void Interrogate() = 0; // it posts "task::process"
    virtual void Shutdown() = 0;    // ends the run for good
    virtual int Status() const = 0; // a TaskState
    virtual Ref<ISiteGeneric> GetSite() const = 0;
    virtual int Progress() const = 0;
    virtual void SetProgress(int percent) = 0;
    virtual QString GetShortDescription() = 0; // name=value items, ";" between them, '"' as quote
    virtual int GetExitCode() const = 0;
    virtual void SetExitCode(int code) = 0;
    virtual Ref<ITask> GetMultiParentTask() const = 0; // held weakly
    virtual void SetMultiParentTask(const Ref<ITask> &task) = 0;
    virtual bool GetNeedToStop() const = 0;
    virtual void SetNeedToStop(bool stop) = 0;
    virtual bool GetCanPublish() const = 0;
    virtual void SetCanPublish(bool can) = 0;
};

// The settings of a task. Its own tool reads and writes them as the struct that they are, others only store them.
class ITaskConfig : public virtual IInterface
{
public:
    static constexpr Iid<ITaskConfig> iid{"{FA18A374-EFC0-46AD-9F40-715B515A9A0B}"};
    virtual QByteArray Save() const = 0;
    virtual void Load(const QByteArray &saved) = 0; // unknown values are skipped, absent ones stay
    virtual void *Object(const std::type_info &type) = 0; // none when the settings are of another type
};
template<class Settings, class T>
Settings &taskConfig(const Ref<T> &task)
{
    const auto config = query<ITaskConfig>(task);
    auto *settings = config ? static_cast<Settings *>(config->Object(typeid(Settings))) : nullptr;
    if (!settings)
        throw std::bad_cast();
    return *settings;
}

// Jobs tell it how the task goes on, from any thread.
class ITaskStateNotify : public virtual IInterface
{
public:
    static constexpr Iid<ITaskStateNotify> iid{"{EF6B4106-BD9C-483B-92B0-15C68DBA6F24}"};
    virtual void StateChanged(int state) = 0; // a TaskState
};

class ITaskForm : public virtual IPluginExtension
{
public:
    static constexpr Iid<ITaskForm> iid{"{92A74F8E-61F7-4F6A-B94D-2B5F467716ED}"};
    enum Page { Parameters = 0, Mail = 1 };
    virtual void ShowConfigPage(QWidget *parent, int page, QWidget *owner) = 0; // no parent takes the page out
};

// What tools implement and the scheduler calls. Reports are those of the report engine.
class ITaskValidation : public virtual IInterface
{
public:
    static constexpr Iid<ITaskValidation> iid{"{4994BABF-C2C5-4293-BFE1-5EDDF8ACEAF4}"};
    virtual QString GetInvalidationMessage() = 0;
    virtual bool IsValid() = 0;
};
class IReportableTask : public virtual IInterface
{
public:
    static constexpr Iid<IReportableTask> iid{"{D017B400-B483-452C-9E02-47634059B21C}"};
    virtual bool FillReport(const Ref<IInterface> &report, int index) = 0;
    virtual QString getAvailReports() = 0; // ids, comma-separated
};
class IReportable : public virtual IInterface
{
public:
    static constexpr Iid<IReportable> iid{"{D017B423-B483-452C-9E02-47634059B21C}"};
    virtual bool FillReport(const QString &id, const Ref<IInterface> &report, int index) = 0;
    virtual QString getAvailReports() = 0;
};
class IReportable2 : public virtual IInterface
{
public:
    static constexpr Iid<IReportable2> iid{"{C168D1CF-CA4B-40E1-AF7A-4B95E97D032D}"};
    virtual bool FillReportParams(const Ref<InamedValues> &values) = 0; // after each fill
};
// Declared by the descriptor alone.
class IMultiTask : public virtual IInterface
{
public:
    static constexpr Iid<IMultiTask> iid{"{24C8C2FB-56DA-462F-BCBF-F4192E60C479}"};
};

} // namespace core

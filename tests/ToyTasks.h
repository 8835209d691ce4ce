/*
 * A plugin manager whose tools differ only by their names, so that a test can drive a task by hand
 * and read back what was called. Plugins makes a Helper for each name, the Helper makes a task or
 * its settings form, and addJob() puts such a task on the scheduler. The name in the settings
 * decides how the task behaves; once started it stays Running until it is paused, stopped or ended
 * from outside. A manager that knows the tool has to be registered before addJob() looks it up.
 */
#pragma once
// Tools with a task that does what the test tells it, for the scheduler and its window.
//
//     core::Core()->Register("plugmgr", std::make_shared<toys::Plugins>(QStringList{"Toy", "Multi", "Missing"}));
//
// "Multi" offers a multi-task; the task of "Missing" can't be made.
#include "Coreforms/Tasksbase.h"
#include "Timetabstub/Schedulerutils.h"
#include "core/Coreinst.h"
#include "core/Logmessages.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/SeveralReports.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Exception.h"
#include "platform/threads/Messages.h"
#include "plugin.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace toys {

// One list for the whole process, in the order of the calls. Nothing here empties it, so entries
// of an earlier test stay until a test clears them.
inline QStringList calls;
inline int descriptions = 0, validations = 0; // how often they were asked for

struct Settings
{
    QString name = "task"; // "broken" doesn't start, and can't be set up; none isn't valid
    QString reports = "RK12";
    // Hands over each setting by reference together with its key, so one list of fields can serve
    // both reading and writing.
    void fields(auto &&field)
    {
        field("Name", name);
        field("Reports", reports);
    }
};

class Task : public Extend<Coreforms::TTask<Settings>, core::IReportableTask, core::ITaskValidation>
{
public:
    using Extend::Extend;
    void TaskStart() override
    {
        // Noted before the throw, so a failed start leaves "start broken" in the list although the
        // task never gets to Running.
        calls.append("start " + TaskConfig().name);
        if (TaskConfig().name == "broken")
            throw Exception("no way");
        StateChanged(core::Running);
    }
    void TaskStop() override { end(core::FailedOrCancelled); }
    void TaskPause() override { StateChanged(core::Paused); }
    void TaskContinue() override { StateChanged(core::Running); }
    void TaskTerminated() override { calls.append("end " + TaskConfig().name); }
    QString GetShortDescription() override
    {
        ++descriptions;
        return "report=Toys;profile=" + TaskConfig().name;
    }
    bool IsValid() override
    {
        ++validations;
        return !TaskConfig().name.isEmpty();
    }
    // Asking for the message raises the count of validations too.
    QString GetInvalidationMessage() override { return IsValid() ? "" : "Toys need a name."; }

    QString getAvailReports() override { return TaskConfig().reports; }
    bool FillReport(const Ref<IInterface> &report, int) override
    {
        const auto data = query<jxReport::IjxReport>(report)->GetData();
        // A test picks this id to get a report that can't be filled.
        if (data->Params()->GetValue("report::id") == "nothing")
            return false;
        zqStSkinTree::TTree tree;
        tree.setColumns({{.caption = "Toy"}, {.caption = "Sold"}});
        tree.add({"Teddy bear", 4711});
        const auto source = core::manager<jxReport::IreportManager>("jxReport")->DataSource<jxReportTree::IreportDataSourceTree>();
        source->SetTree(tree);
        source->Fill(data);
        return true;
    }

    void say(int kind, const QString &html)
    {
        core::EventManager()->Channel("task::message")->Post(self(), kind, toVariant(core::CreateLogMessage(kind, core::withLinks(html))));
    }
    void end(int exitCode = 0)
    {
        // Set before the state changes, so that whoever hears of Stopped can already read the exit
        // code.
        SetExitCode(exitCode);
        StateChanged(core::Stopped);
    }
};

// The task of the tool "Long".
class LongTask : public Extend<Task, core::ISeveralReports>
{
public:
    using Extend::Extend;
    int ReportCount() override { return 2; }
    bool FillReport(const Ref<IInterface> &report, int index) override
    {
        // Tells the test on which thread the filling was asked for: "fill in the way" means that
        // it would block the main thread.
        calls.append(platform::isMainThread() ? "fill in the way" : "fill");
        bool filled = false;
        // The result comes back through a reference, so this counts on callMain() returning only
        // after the function has run.
        platform::callMain([&] { filled = Task::FillReport(report, index); }); // its tree is a widget
        return filled;
    }
};

class Page : public Coreforms::TTaskConfigForm
{
public:
    explicit Page(const Ref<core::ITask> &task) : TTaskConfigForm(task)
    {
        using namespace zqStSkinCtrls;
        if (GetTaskConfig<Settings>().name == "broken")
            throw Exception("no database");
        QLineEdit *name = named("edToyName", editor(GetTaskConfig<Settings>().name));
        connect(name, &QLineEdit::textChanged, this, &Page::DataModified);
        setLayout(form({{"Name:", name}}));
    }
};

class Helper : public TestPlugin
{
public:
    using TestPlugin::TestPlugin;
    bool HasExtension(const Guid &extension) const override
    {
        // "Multi" has ITask and IMultiTask but no form; any other name has ITask and ITaskForm.
        return extension == core::ITask::iid || extension == (Info().name == "Multi" ? Guid(core::IMultiTask::iid) : Guid(core::ITaskForm::iid));
    }
    Ref<core::IPluginExtension> CreateExtension(const Guid &extension, const Ref<IInterface> &context) override
    {
        // Comes first, so that neither a task nor a form can be made. Below, the context is a task
        // if a form is wanted, else the project; whatever isn't a form, IMultiTask too, gets a
        // task.
        if (Info().name == "Missing")
            throw Exception("the tool is gone");
        if (extension == core::ITaskForm::iid)
            return Coreforms::CreateTaskFormBase<Page>(self<core::IPluginHelper>(), query<core::ITask>(context));
        if (Info().name == "Long")
            return Coreforms::makeOnMain<LongTask>(self<core::IPluginHelper>(), query<core::ISiteGeneric>(context));
        return Coreforms::makeOnMain<Task>(self<core::IPluginHelper>(), query<core::ISiteGeneric>(context));
    }
};

class Plugins : public Object<core::IPluginManager>
{
public:
    explicit Plugins(const QStringList &names)
    {
        for (const QString &name : names)
            m_helpers << std::make_shared<Helper>(name);
    }
    int Count() const override { return int(m_helpers.size()); }
    // An index out of range gives null.
    Ref<core::IPluginHelper> ByIndex(int index) const override { return m_helpers.value(index); }
    Ref<core::IPluginHelper> ByName(const QString &name) const override
    {
        const auto found = std::ranges::find(m_helpers, name, [](const auto &helper) { return helper->Info().name; });
        return found == m_helpers.end() ? nullptr : *found;
    }
    // The wanted extension isn't looked at: all tools come back, in the order of their names in
    // the constructor.
    QList<Ref<core::IPluginHelper>> Extensions(const Guid &, const core::PluginOrder &) const override { return m_helpers; }

private:
    QList<Ref<core::IPluginHelper>> m_helpers;
};

// Null if the job's task isn't one of these; a LongTask is one as well.
inline Ref<Task> taskOf(const Ref<Timetabstub::ITaskDefinition> &job)
{
    return std::dynamic_pointer_cast<Task>(job->Task());
}

// Daily since yesterday.
inline Ref<Timetabstub::ITaskDefinition> addJob(const QString &name, const QString &tool, const Ref<core::ISiteGeneric> &project)
{
    const auto jobs = query<Timetabstub::IScheduler>(core::SchedulerManager())->ScheduleManager();
    const auto job = jobs->NewTaskDefinition(core::PluginManager()->ByName(tool), project);
    if (tool != "Missing")
        taskOf(job)->TaskConfig().name = name;
    // The daily time was an hour ago: at 15:00 on the 10th, the schedule starts on the 9th at
    // 14:00. Date and time come from the same shifted moment, so at 00:30 on the 10th it is the
    // 8th at 23:30.
    const QDateTime start = QDateTime::currentDateTime().addSecs(-3600);
    job->SetSchedule({.freqType = Timetabstub::Daily, .activeStart = {start.date().addDays(-1), start.time()}});
    job->SetEnabled(true);
    jobs->Add(job);
    return job;
}

} // namespace toys

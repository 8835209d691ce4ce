/*
 * Turns menu items, shortcuts and signals of the map tree into calls on task definitions and on
 * the engine. The constructor hangs the actions on the tree, and updateStates decides which of
 * them can be used whenever the selection changes or the menu opens. A command reads the selection
 * again when it runs, except that Start All and Stop All go by the schedule manager's whole list.
 * Commands that change which tasks exist, or their settings, reread the map afterwards. Questions
 * go through confirmed and notices through tell.
 */
#include "scheduler/TaskActions.h"
#include "platform/objects/Text.h"
#include "scheduler/History.h"
#include "scheduler/MapTree.h"
#include "scheduler/SchedulerTaskForm.h"
#include "framework/contracts/Host.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/TypedText.h"
#include <QMenu>
#include <QMessageBox>

namespace scheduler {

using namespace Timetabstub;

// Project -1 marks a notice about no single project, as when run reports the limit once for the
// whole selection.
static void tell(const core::LogText &text, int kind, int project = -1)
{
    zqVaxoUtils::MessageToMeX("Scheduler", project, text, kind);
}

// The states in which a task may be started, edited or deleted. Queued, running and paused are not
// among them, so run, remove and updateStates all leave such tasks alone in the same way.
static bool isIdle(int status)
{
    return status == StatusWaiting || status == StatusDisabled || status == StatusExpired;
}

// Explains a NotNow answer of RunNow. The site is read for the message's project, so the task must
// belong to one.
static void tellLocked(ITaskDefinition &definition)
{
    const QString description = definition.Task()->GetShortDescription();
    QStringList names{projectName(definition), definition.PluginHelper()->Info().shortCaption, descriptionValue(description, "report"),
                      descriptionValue(description, "profile")};
    // A null QString equals an empty one, so this drops both. A task with neither report nor
    // profile is called "Project :: Tool", without separators trailing behind.
    names.removeAll(QString());
    tell(core::withLinks("%1<br><br>"
             + tr("Unable to start this task now. Possible reasons are:<br>"
                  "- required data is missing. Please properly configure the appropriate tool before starting the task.<br>"
                  "- task might be locked by another tool or scheduled task (possibly the Dashboard task). Please either "
                  "close this tool or stop the scheduled task in order to run this one.<br>")
             + goToTask(definition), names.join(" :: ")),
         core::LogWarning | core::GoesWhenClicked, definition.Site()->GetId());
}

TaskActions::TaskActions(MapTree &tree) : QObject(&tree), m_tree(tree)
{
    cmEnabled = add("cmEnabled", tr("Enabled"), &TaskActions::toggleEnabled);
    cmEnabled->setCheckable(true);
    cmSyncHistory = add("cmSyncHistory", tr("Show in history"), &TaskActions::showHistory);
    cmEdit = add("cmEdit", tr("Properties"), &TaskActions::edit);
    cmRun = add("cmRun", tr("Start"), &TaskActions::run);
    cmStop = add("cmStop", tr("Stop"), &TaskActions::stop);
    cmPause = add("cmPause", tr("Pause"), &TaskActions::pause);
    cmResume = add("cmResume", tr("Resume"), &TaskActions::resume);
    cmDelete = add("cmDelete", tr("Delete"), &TaskActions::remove, QKeySequence::Delete);
    // These three are not put into the task menu, so their keys are the way to reach them.
    add("cmStartAll", tr("Start All"), &TaskActions::startAll, Qt::CTRL | Qt::SHIFT | Qt::Key_R);
    add("cmStopAll", tr("Stop All"), &TaskActions::stopAll, Qt::CTRL | Qt::SHIFT | Qt::Key_S);
    add("cmOpenPlugin", tr("OpenPlugin"), &TaskActions::openTool, Qt::CTRL | Qt::SHIFT | Qt::Key_O);

    auto *menu = tree.taskMenu = new QMenu(&tree);
    for (const QList<QAction *> &section : {QList{cmEnabled, cmSyncHistory, cmEdit}, {cmRun, cmStop, cmPause, cmResume}, QList<QAction *>{cmDelete}}) {
        menu->addActions(section);
        menu->addSeparator();
    }
    menu->addAction(add("cmSelectAll", tr("Select all tasks"), &TaskActions::selectAll));
    // A task may start or end while the selection stays as it is, so the states are worked out
    // again just before the menu is seen.
    connect(menu, &QMenu::aboutToShow, this, &TaskActions::updateStates);
    connect(&tree, &MapTree::OnNodeSelected, this, &TaskActions::updateStates);
    // Both callbacks capture this without a guard. That holds because the tree is this object's
    // parent and deletes it along with itself.
    tree.OnAddTask = [this](const auto &tool, const auto &project) { addTask(tool, project); };
    tree.OnOpenTask = [this] { edit(); };
    updateStates();
}

// The object name is the key for finding an action from outside. Commands take no arguments, so
// each has to fetch the selected tasks itself.
QAction *TaskActions::add(const char *name, const QString &text, void (TaskActions::*command)(), const QKeySequence &keys)
{
    QAction *action = m_tree.addAction(text, keys, this, command);
    action->setObjectName(name);
    // The keys work only while the tree itself has the focus. With a wider context, Delete pressed
    // in another field of the window could remove tasks.
    action->setShortcutContext(Qt::WidgetShortcut);
    return action;
}

// Null both for an empty selection and for several tasks, so commands built on it do nothing in
// either case.
Definition TaskActions::single() const
{
    const QList<Definition> selected = m_tree.selectedTasks();
    return selected.size() == 1 ? selected.first() : nullptr;
}

// With several tasks selected, single gives null and the status falls back to StatusQueued. That
// switches off whatever needs one task, while Start, Stop and Delete stay usable through the
// several flag and change their captions.
void TaskActions::updateStates()
{
    const bool several = m_tree.selectedTasks().size() > 1;
    const Definition task = single();
    const int status = task ? DecodeTaskStatus(*task) : StatusQueued; // in which nothing can be done
    // A multi-task can be started, stopped and edited here, but not deleted or switched on and
    // off: its owner decides about that.
    const bool own = task && !isMultiTask(*task->PluginHelper());
    cmRun->setText(several ? tr("Start selected") : tr("Start"));
    cmStop->setText(several ? tr("Stop selected") : tr("Stop"));
    cmDelete->setText(several ? tr("Delete selected") : tr("Delete"));
    cmRun->setEnabled(several || isIdle(status));
    // A queued task isn't running yet, but Stop also takes tasks out of the queue, so it is
    // offered for them.
    cmStop->setEnabled(several || status == core::Running || status == core::Paused || (task && task->IsQueued()));
    cmDelete->setEnabled(several || (own && isIdle(status)));
    cmPause->setEnabled(status == core::Running);
    cmResume->setEnabled(status == core::Paused);
    cmEdit->setEnabled(isIdle(status));
    cmEnabled->setEnabled(own && (status == StatusWaiting || status == StatusDisabled));
    // setChecked emits toggled, not triggered, so bringing the mark up to date doesn't run the
    // command.
    cmEnabled->setChecked(task && task->Enabled());
    cmSyncHistory->setEnabled(task && latestSession(task->JobId()));
}

void TaskActions::addTask(const Ref<core::IPluginHelper> &tool, const Ref<core::ISiteGeneric> &project)
{
    if (isMultiTask(*tool)) {
        QMessageBox::information(&m_tree, tr("Message"),
            tr("You cannot add tasks to Dashboard using Scheduler. In order to set Dashboard to retrieve data automatically, please go to "
               "Maintenance > Dashboard, select 'Edit profile...' or 'New profile...' from the drop-down menu, add project(s) and reports you "
               "want to be run automatically and configure the report schedule."));
        return;
    }
    const auto jobs = engine()->ScheduleManager();
    const Definition definition = jobs->NewTaskDefinition(tool, project);
    if (!EditTask(definition))
        return definition->Delete(); // an OK that failed halfway has left rows
    // The definition joins the schedule only after the dialog ended with OK. The map must then be
    // read before showTask, which otherwise would find no entry for the new job.
    jobs->Add(definition);
    m_tree.readMap();
    m_tree.showTask(definition->JobId());
}

void TaskActions::edit()
{
    const Definition task = single();
    if (!task)
        return;
    // OnOpenTask calls edit directly, past the enabled state of cmEdit, so a running or queued
    // task has to be turned away here as well.
    if (task->TaskStatus() != core::Stopped || task->IsQueued())
        QMessageBox::information(&m_tree, tr("Info"), tr("You can't configure a running task"));
    else if (EditTask(task))
        m_tree.readMap();
}

void TaskActions::toggleEnabled()
{
    if (const Definition task = single()) {
        // Taken from the definition and not from the action, whose check mark the click has
        // already flipped.
        const bool wanted = !task->Enabled();
        task->SetEnabled(wanted);
        task->Save();
        m_tree.arrange();
        // Enabled is asked again after saving, since the definition may not have kept the wanted
        // value. In that case the user is told why.
        if (task->Enabled() != wanted)
            QMessageBox::information(&m_tree, tr("Info"), tr("The task has been scheduled for an unavailable period of time."));
    }
    // Sets the check mark back to what the definition really holds, which matters when the change
    // did not last.
    updateStates();
}

// OnShowHistory must be set before this can run, as calling an empty std::function throws.
void TaskActions::showHistory()
{
    if (const Definition task = single())
        OnShowHistory(task);
}

// Lists each task as "Project :: Tool", so two tasks of one tool in one project give two equal
// entries.
bool TaskActions::confirmed(const QString &question, const QList<Definition> &tasks)
{
    QStringList names;
    for (const Definition &task : tasks)
        names += projectName(*task) + " :: " + task->PluginHelper()->Info().shortCaption;
    return zqdlgs::MayLose(&m_tree, tr("Confirm"), question, names);
}

bool TaskActions::mayStart(const QList<Definition> &tasks)
{
    return confirmed(tr("Do you really want to start these tasks now? Those that mail or publish reports send them to your clients."), tasks);
}

// What finds no place waits for one: else only the first ten of forty would ever be started.
void TaskActions::run()
{
    const QList<Definition> selected = m_tree.selectedTasks();
    if (selected.size() > 1 && !mayStart(selected)) // all may still be selected when one is meant
        return;
    // With a limit of 0 no place can ever come free, so queueing would be pointless and the notice
    // says that the tasks could not be started.
    const bool anyPlace = SchedulerConfig::read().concurrent_activities > 0;
    bool limited = false;
    for (const Definition &task : selected) {
        const int status = DecodeTaskStatus(*task);
        if (status == core::Paused)
            task->Task()->Continue();
        // Paused tasks were continued above; they, like running and queued ones, get 0 here and
        // cause no notice. Only idle tasks are handed to the engine.
        const int answer = isIdle(status) ? engine()->RunNow(task, true) : 0;
        // Collected over the loop so that one notice covers all. If five tasks are selected and
        // two meet the limit, those two are queued and the user reads a single message.
        limited |= answer == IScheduler::LimitReached;
        if (answer == IScheduler::LimitReached && anyPlace)
            engine()->RunNow(task, false);
        if (answer == IScheduler::NotNow)
            tellLocked(*task);
    }
    if (limited) {
        tell(core::withLinks((anyPlace ? tr("Some scheduled tasks wait until others end") : tr("Some scheduled tasks could not be started"))
                + tr(", since the maximum allowed number of simultaneous tasks is reached. To change this setting, please "
                     "<a href=\"settings://scheduler/general\">click here</a>")), core::LogInformation | core::GoesWhenClicked);
    }
}

void TaskActions::stop()
{
    const QList<Definition> selected = m_tree.selectedTasks();
    for (const Definition &task : selected) // first, or they would take the places of those that end
        engine()->Dequeue(task);
    for (const Definition &task : selected) {
        // Tasks that were only queued are done with after the first loop. The flag is set before
        // Stop so that it is already there when the run ends.
        if (task->TaskStatus() == core::Running || task->TaskStatus() == core::Paused) {
            task->Task()->SetNeedToStop(true); // so it sends no report, whichever exit code it gives
            task->Task()->Stop();
        }
    }
}

void TaskActions::pause()
{
    if (const Definition task = single())
        task->Task()->Pause();
}

void TaskActions::resume()
{
    if (const Definition task = single())
        task->Task()->Continue();
}

void TaskActions::remove()
{
    const QList<Definition> selected = m_tree.selectedTasks();
    if (selected.isEmpty()) // a filter has just hidden them
        return;
    if (!confirmed(tr("Do you really want to delete all selected tasks?") + u' ' + tr("The history of their runs goes with them."), selected))
        return;
    bool running = false, dashboard = false, removed = false;
    for (const Definition &task : selected) {
        // The state is read after the question, since a task may have started while the dialog
        // stood open. A running multi-task counts as running, not as dashboard, because this test
        // comes first.
        if (!isIdle(DecodeTaskStatus(*task))) {
            running = true;
        } else if (isMultiTask(*task->PluginHelper())) {
            dashboard = true;
        } else {
            task->Delete();
            removed = true;
        }
    }
    if (running)
        tell(tr("Unable to delete the running tasks. Please first cancel the tasks and then delete them."), core::LogInformation);
    if (dashboard) {
        tell(tr("You cannot delete Dashboard tasks using Scheduler. In order to cancel automatic data retrieving for Dashboard, please go "
                "to Maintenance > Dashboard, select 'Edit profile...' from the drop-down menu, switch to the Report scheduling tab and uncheck "
                "the 'Automatically retrieve data...' box."), core::LogInformation);
    }
    // If every task was refused, the map and the history still hold true and need no refresh.
    if (!removed)
        return;
    m_tree.readMap();
    OnDeleted();
    query<ISchedulerEx>(engine())->PostStatus();
}

void TaskActions::selectAll()
{
    m_tree.selectAll();
}

// Elsewhere these keys load a page anew, and save it under another name.
void TaskActions::startAll()
{
    // Goes by all definitions and not by the map, so tasks hidden by a filter are started too. The
    // question, which names them, therefore comes even for a single task.
    QList<Definition> enabled = definitions(*engine()->ScheduleManager());
    enabled.removeIf([](const Definition &task) { return !task->Enabled() || task->IsTransient(); });
    if (enabled.isEmpty() || !mayStart(enabled))
        return;
    // Passing false at once lets tasks without a place wait, as in the second call in run, so no
    // notice about the limit is needed.
    for (const Definition &task : std::as_const(enabled))
        engine()->RunNow(task, false);
}

void TaskActions::stopAll()
{
    QList<Definition> atWork = definitions(*engine()->ScheduleManager());
    // Keeps whatever is running, paused or queued, including tasks that the map doesn't show.
    atWork.removeIf([](const Definition &task) { return task->TaskStatus() == core::Stopped && !task->IsQueued(); });
    if (atWork.isEmpty() || !confirmed(tr("Do you really want to stop these tasks? They send no reports before their next time."), atWork))
        return;
    // The queue is emptied first, or waiting tasks would move into the places of those being
    // stopped.
    for (const Definition &task : std::as_const(atWork))
        engine()->Dequeue(task);
    engine()->StopRunningTasks();
}

void TaskActions::openTool()
{
    // A task without a site opens its tool with -1 in place of a project id.
    if (const Definition task = single())
        core::Host()->openTool(task->PluginHelper()->Info().name, task->Site() ? task->Site()->GetId() : -1);
}

} // namespace scheduler

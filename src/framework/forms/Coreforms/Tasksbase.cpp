/*
 * Carries a task through its runs. A request moves the atomic state, tells the "task::status"
 * channel and calls a hook; the tool answers through StateChanged(), from any thread. Stopped is
 * final for a run, so late reports are dropped until Start() sets the state anew. TaskTerminated()
 * then follows from Shutdown(), the next Start() or the deleter, whichever comes first. A task's
 * settings pages are made here too, when first shown.
 */
#include "Coreforms/Tasksbase.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Exception.h"
#include "platform/threads/Messages.h"
#include <QPointer>
#include <QVBoxLayout>

namespace Coreforms {

using jxplugincommon::EventChannelNotify;

TTaskBase::TTaskBase(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project)
    : m_helper(helper), m_project(project)
{
}

void TTaskBase::Start()
{
    if (m_state != core::Stopped)
        return;
    terminate(); // the run before
    m_hasRun = true;
    m_stopping = m_shutDown = m_needToStop = false;
    m_exitCode = m_progress = 0;
    m_state = core::StartPending;
    notify(core::StartPending);
    try {
        TaskStart();
        return;
    } catch (const Abort &) {
    } catch (...) {
        jxplugincommon::TellTask(self(), platform::currentExceptionText(), core::LogError);
    }
    // Before the state, since whoever hears Stopped may read the code.
    SetExitCode(core::FailedOrCancelled);
    StateChanged(core::Stopped);
}

void TTaskBase::Stop()
{
    if (m_stopping || m_state == core::Stopped)
        return;
    m_stopping = true;
    // False when a worker has reported Stopped since the test above: then nothing is left to stop.
    if (change(core::StopPending))
        TaskStop();
}

void TTaskBase::Pause()
{
    if (!m_stopping && change(core::PausePending))
        TaskPause();
}

void TTaskBase::Continue()
{
    if (!m_stopping && change(core::ContinuePending))
        TaskContinue();
}

void TTaskBase::Interrogate()
{
    TaskInterrogate();
}

void TTaskBase::Shutdown()
{
    m_needToStop = m_shutDown = true;
    Stop();
    if (m_state == core::Stopped)
        terminate();
}

void TTaskBase::StateChanged(int state)
{
    if (!change(state) || state != core::Stopped)
        return;
    // The report may come from a worker, but m_shutDown and the hook belong to the main thread.
    // The state is tested again there, since a new run may have begun in between; the weak
    // reference doesn't prolong the task's life.
    platform::postMain([weak = std::weak_ptr(self<TTaskBase>())] {
        const auto task = weak.lock();
        if (task && task->m_shutDown && task->m_state == core::Stopped)
            task->terminate();
    });
}

bool TTaskBase::change(int state)
{
    // Two threads may get here at once. A failed exchange loads the newer state into `old`, so a
    // Pause() that loses against Stopped returns false and doesn't bring the run back to life.
    int old = m_state;
    do {
        if (old == core::Stopped)
            return false;
    } while (!m_state.compare_exchange_weak(old, state));
    notify(state);
    return true;
}

void TTaskBase::notify(int state)
{
    EventChannelNotify("task::status", self(), state, QVariant::fromValue(nullptr));
}

void TTaskBase::terminate()
{
    // Cleared before the hook runs, so that the hook can't be called twice for one run.
    if (std::exchange(m_hasRun, false))
        TaskTerminated();
}

void TTaskBase::release(TTaskBase *task)
{
    if (!platform::isMainThread()) {
        platform::postMain([task] { release(task); });
    } else if (task->m_hasRun) {
        // Its hooks may use references to it, as ever; when the last of them goes, it comes here again.
        const Ref<TTaskBase> again(task, release);
        // terminate() clears m_hasRun, so the next pass deletes. If Stop() throws, the flag is
        // still set; the next pass then finds m_stopping set and goes straight on to terminate().
        try {
            task->Stop();
            task->terminate();
        } catch (...) { // nobody is left to hear of it
            qWarning("%s", qPrintable(platform::currentExceptionText()));
        }
    } else {
        delete task;
    }
}

void TTaskConfigForm::DataModified()
{
    if (m_owner)
        platform::postMessage(m_owner, WM_TASKCONFIGCHANGED);
}

class TaskForm : public core::TPluginExtension<core::ITaskForm>
{
public:
    TaskForm(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task, const QList<TaskConfigFormDef> &pages)
        : TPluginExtension(helper), m_task(task), m_makers(pages), m_pages(pages.size())
    {
    }
    ~TaskForm() override
    {
        // A page that its parent widget has deleted is null by now.
        for (const auto &page : m_pages)
            delete page;
    }

    void ShowConfigPage(QWidget *parent, int page, QWidget *owner) override
    {
        if (page < 0 || page >= m_pages.size())
            return;
        QPointer<TTaskConfigForm> &shown = m_pages[page];
        if (!parent) {
            // Taken out but not deleted: the next call shows the same page.
            if (shown)
                shown->setParent(nullptr);
            return;
        }
        if (!shown)
            shown = m_makers[page](m_task);
        shown->m_owner = platform::handleOf(owner);
        if (!parent->layout())
            (new QVBoxLayout(parent))->setContentsMargins(0, 0, 0, 0);
        parent->layout()->addWidget(shown);
        shown->show();
    }

private:
    const Ref<core::ITask> m_task;
    const QList<TaskConfigFormDef> m_makers;
    QList<QPointer<TTaskConfigForm>> m_pages;
};

Ref<core::IPluginExtension> CreateTaskFormBaseEx(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task,
                                                 const QList<TaskConfigFormDef> &pages)
{
    return std::make_shared<TaskForm>(helper, task, pages);
}

} // namespace Coreforms

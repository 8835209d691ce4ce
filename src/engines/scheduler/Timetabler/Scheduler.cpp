/*
 * Decides when scheduled tasks start and follows each run to its end. A minute timer puts due
 * definitions in the queue; the queue is then worked off one start at a time, as far as places and
 * project locks allow. When a task reports that it stopped, its reports are sent on a worker
 * thread if somebody wants them, and then the session is closed and the project lock released.
 * Definitions, queue, runs and settings are shared between threads under m_mutex, while most steps
 * are posted to m_loop so that they run after their caller has returned.
 */
#include "Timetabler/Scheduler.h"
#include "Timetabler/Delivery.h"
#include "Timetabstub/TaskReports.h"
#include "core/Coreinst.h"
#include "core/Logmessages.h"
#include "framework/contracts/Host.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QCoreApplication>

namespace Timetabler {

using Timetabstub::isDue, Timetabstub::isMultiTask;

// Uses madeTask(), which may be null, so that telling a state doesn't make a task.
static void postState(const TaskDefinition &definition, int state)
{
    core::EventManager()->Channel("task::status")->Post(definition.madeTask(), state, QVariant::fromValue(nullptr));
}

// What fails in the scheduler's own work is logged, and the rest goes on.
static void attempt(const std::function<void()> &work)
{
    try {
        work();
    } catch (...) {
        zqVaxoUtils::MessageToMeX("Scheduler", -1, platform::currentExceptionText(), core::LogError);
    }
}

static void tellError(const TaskDefinition &definition, const core::LogText &reason)
{
    // A task without a project is logged under -1. Transient definitions get no link, just as they
    // get no session in the store.
    const auto site = definition.Site();
    const QString link = definition.IsTransient() ? QString() : "<br>" + Timetabstub::goToTask(definition);
    zqVaxoUtils::MessageToMeX("Scheduler", site ? site->GetId() : -1,
                              core::withLinks("%1: %2%3", definition.PluginHelper()->Info().longCaption, reason, core::withLinks(link)), core::LogError);
}

static bool isInstalling() // new data for the tools
{
    // That the mutex exists is enough; nobody locks it here.
    return platform::NamedMutex::exists(zqBase::DBUpdateSignature);
}

// It last ran while the clock was days ahead, and would wait for that day. Within a day the clock may have gone back with a traveller, and
// what has run doesn't run again. Before the schedule's first day it's the clock that is behind, as with an empty battery: once the network has set
// it, an earlier start would be due at once.
static bool isPutOff(const TaskDefinition &definition)
{
    // The reckoning starts a day from now, which leaves room for a clock set back by some hours.
    // With a daily start at 08:00 and now 10 May 09:00, it starts from 11 May 09:00 and finds 12
    // May 08:00. A next run on 11 or 12 May is left alone, one on 20 May counts as put off.
    const TimeStamp next = definition.NextRunDateTime(), now = TimeStamp::now();
    if (!definition.Enabled() || next.isNull() || definition.isEdited() || now.date < definition.GetSchedule().activeStart.date)
        return false;
    const TimeStamp scheduled = Timetabstub::nextStart(definition.GetSchedule(), {now.date.addDays(1), now.time});
    return !scheduled.isNull() && scheduled < next;
}

static void followLink(const QString &link)
{
    // The link is the fixed start, in upper or lower case, followed by the job's number. With
    // another start plugin stays null, no window is opened and nothing is posted.
    const QLatin1String start(Timetabstub::ShowTaskLink);
    const auto plugin = link.startsWith(start, Qt::CaseInsensitive) ? core::PluginManager()->ByName("scheduler") : nullptr;
    if (const QWidget *window = plugin ? core::PluginFormManager()->OpenForm(plugin) : nullptr)
        platform::postMessage(platform::handleOf(window), Timetabstub::WM_SHOWTASK, link.mid(start.size()).toInt());
}

Scheduler::Scheduler() : m_store(std::make_shared<JobStore>())
{
    // This has to come before any session is begun, since it closes whatever is still open. The
    // notices about these jobs are queued further down, because they look up definitions that
    // load() has yet to read.
    const QList<int> brokenOff = m_store->closeLeftOpen();
    readConfig();
    load();
    QMetaObject::invokeMethod(&m_loop, [this, brokenOff] { tellBrokenOff(brokenOff); }, Qt::QueuedConnection);

    // The state is in the low 16 bits, so what is set above them doesn't hide a stop. The ending
    // itself is only queued here, not worked on while the state is being posted.
    m_states = core::Subscription("task::status", [this](const auto &, int state, const QVariant &) {
        if ((state & 0xffff) == core::Stopped)
            later(&Scheduler::finishEnded);
    }, core::PosterThread);
    m_messages = core::Subscription("task::message", [this](const auto &task, int, const QVariant &value) {
        if (const auto item = fromVariant<core::ILogItem>(value))
            record(task, item->Record());
    }, core::PosterThread);
    m_configChanges = core::Subscription("scheduler.config", [this](const auto &, int, const QVariant &) {
        readConfig();
        startQueued();
    });
    m_projectChanges = core::Subscription("projects::overpatched", [this](const auto &, int, const QVariant &value) {
        dropProjects(value.value<core::ProjectChanges>());
    });
    m_links = core::Subscription("ui.notify.forms", [](const auto &, int code, const QVariant &link) {
        if (code == 10)
            followLink(link.toString());
    });
    m_sender.setMaxThreadCount(1);

    // A computer that has just woken up has no network yet: what became due meanwhile waits for the next turn.
    QObject::connect(&m_dueTimer, &QTimer::timeout, &m_loop, [this, last = QDateTime::currentDateTimeUtc()]() mutable {
        // Turns are 60 seconds apart. A gap of 60 is below 120, so the check is made; after eight
        // hours asleep the gap is 28800 and this turn is skipped. As last is updated either way,
        // the next turn checks again. UTC keeps the change to summer time from looking like a
        // sleep.
        const QDateTime now = QDateTime::currentDateTimeUtc();
        if (std::exchange(last, now).secsTo(now) < 120)
            checkDue();
    });
    // A tool's window may give its project back without any word to the scheduler, so the queue is
    // tried again at intervals. runs() hands out a copy, so the tasks are asked without m_mutex
    // being held.
    QObject::connect(&m_queueTimer, &QTimer::timeout, &m_loop, [this] {
        startQueued();
        for (const auto &run : runs()) {
            if (run->phase == Run::Working)
                attempt([&] { run->task->Interrogate(); });
        }
    });
    // With an interval of 0 it fires when the event loop comes round again, and while it is active
    // startQueued() knows that the next start is already on its way.
    m_nextStart.setSingleShot(true);
    QObject::connect(&m_nextStart, &QTimer::timeout, &m_loop, [this] { startQueued(); });
    m_dueTimer.start(std::chrono::seconds(60));
    m_queueTimer.start(std::chrono::seconds(20));
}

void Scheduler::load()
{
    QHash<int, Ref<core::ISiteGeneric>> sites; // ById() would read the projects anew for each deleted one
    for (const auto &site : core::SiteManager()->Projects())
        sites.insert(site->GetId(), site);
    for (const Job &job : m_store->jobs()) {
        const auto helper = core::PluginManager()->ByName(job.plugin);
        const auto site = sites.value(job.site);
        // Such jobs are only left out of the list and stay in the database. Site 0 means a task
        // without a project, so only a number that isn't found leads to skipping.
        if (!helper || !helper->HasExtension(core::ITask::iid) || (job.site && !site))
            continue;
        const auto &definition = m_definitions.emplace_back(std::make_shared<TaskDefinition>(m_store, helper, site, job));
        // isPutOff() is true only for enabled definitions, so SetEnabled(true) doesn't switch on
        // anything that the user has switched off.
        if (isPutOff(*definition)) {
            definition->SetEnabled(true);
            attempt([&] { definition->Save(); }); // else nobody would hear of a start that is missed until it next runs
        }
    }
}

void Scheduler::readConfig()
{
    // Reading and clearing the database come before the lock, so that other threads don't wait for
    // the disk. Only the assignment needs m_mutex.
    const auto config = Timetabstub::SchedulerConfig::read();
    m_store->dropOld(config);
    const std::lock_guard lock(m_mutex);
    m_config = config;
}

void Scheduler::dropProjects(const core::ProjectChanges &changes)
{
    QSet<int> deleted;
    for (const core::ProjectChange &change : changes) {
        if (change.change == core::ProjectChange::Deleted)
            deleted += change.project;
    }
    if (deleted.isEmpty())
        return;
    const auto isGone = [&](const TaskDefinition &definition) { return definition.Site() && deleted.contains(definition.Site()->GetId()); };
    // They leave the queue before they are marked below; otherwise startQueued() could still take
    // one of them.
    for (const auto &definition : dequeue(isGone))
        postState(*definition, core::Stopped);
    {
        // Entries are only marked here, and checkDue() empties them later. A run that is still
        // going keeps its definition, and deliver() then finishes it without sending anything.
        const std::lock_guard lock(m_mutex);
        for (const auto &definition : std::as_const(m_definitions)) {
            if (definition && isGone(*definition))
                definition->deleted = true;
        }
    }
    // This removes also those of tools that aren't installed, and what earlier versions left of deleted projects. ById() knows one
    // that is just made.
    for (const Job &job : m_store->jobs()) {
        // Jobs without a project have site 0 and are kept.
        if (job.site && (deleted.contains(job.site) || !core::SiteManager()->ById(job.site)))
            m_store->remove(job.id);
    }
    postStatus();
}

void Scheduler::later(void (Scheduler::*step)())
{
    // The step runs in the thread of m_loop and, being queued, only after the caller has returned.
    // So this can be called from any thread.
    QMetaObject::invokeMethod(&m_loop, [this, step] { (this->*step)(); }, Qt::QueuedConnection);
}

QList<Scheduler::RunRef> Scheduler::runs() const
{
    // Callers go through the copy without m_mutex, so they may call tasks or change m_runs
    // meanwhile. The references keep each run alive even if it is dropped in between.
    const std::lock_guard lock(m_mutex);
    return m_runs;
}

// The caller holds m_mutex, as for isBusy(), hasPlace(), capture() and takeStartable().
bool Scheduler::isRunning(const TaskDefinition &definition) const
{
    return std::any_of(m_runs.begin(), m_runs.end(), [&](const auto &run) { return run->definition.get() == &definition; });
}

bool Scheduler::isBusy(const TaskDefinition &definition) const
{
    // queued is also set while reports are being sent, though the definition isn't in m_queue
    // then.
    return definition.queued || definition.deleted || isRunning(definition);
}

// Tasks that wait for tasks of their own neither need a place nor take one.
bool Scheduler::hasPlace(const TaskDefinition &definition) const
{
    // With a limit of 2 and three runs, one working, one sending and one that waits for tasks of
    // its own, taken is 1 and another task may start. A limit of 0 holds back all of them,
    // including those that wait for their own.
    const auto taken = std::ranges::count_if(m_runs, [](const auto &run) {
        return run->phase != Run::Sending && !isMultiTask(*run->definition->PluginHelper());
    });
    return m_config.concurrent_activities > 0 && (isMultiTask(*definition.PluginHelper()) || taken < m_config.concurrent_activities);
}

// Gives null if the definition is being edited or its project can't be locked for this tool; the
// caller then leaves it for later. Otherwise the run is in m_runs before m_mutex is released, so
// its place is taken before the task starts. A task without a project runs with an empty lock.
Scheduler::RunRef Scheduler::capture(const Ref<TaskDefinition> &definition)
{
    if (definition->isEdited())
        return {};
    Ref<core::ICapturedSiteLock> lock;
    if (const auto site = definition->Site()) {
        lock = core::SiteManager()->Locks()->Capture(site, definition->PluginHelper(), core::ITask::iid);
        if (!lock)
            return {};
    }
    const auto run = std::make_shared<Run>(Run{.definition = definition, .task = definition->madeTask(), .lock = lock});
    m_runs.append(run);
    return run;
}

// Each minute.
void Scheduler::checkDue()
{
    // The lists are filled under the lock and worked off after it, because enqueue() takes m_mutex
    // itself and the other steps write to the database or the log. The deleted definitions are let
    // go only when the function ends, also outside the lock.
    Definitions deleted, due, busy, putOff;
    {
        const std::lock_guard lock(m_mutex);
        for (auto &definition : m_definitions) {
            if (definition && definition->deleted)
                deleted.append(std::exchange(definition, {}));
            else if (m_active && definition && !definition->queued && isDue(*definition))
                (isRunning(*definition) ? busy : due).append(definition);
            else if (m_active && definition && isPutOff(*definition))
                putOff.append(definition);
        }
    }
    for (const auto &definition : busy) // it misses this start
        attempt([&] {
            // The start is passed first; otherwise the same one would be due, and told, again a
            // minute later.
            definition->passNextRun();
            tellError(*definition, tr("The scheduled task was due again, but its last run has not ended yet. This start was left out."));
        });
    for (const auto &definition : putOff) {
        attempt([&] {
            definition->SetEnabled(true);
            definition->Save();
        });
    }
    for (const auto &definition : due)
        attempt([&] { enqueue(definition); });
    postStatus();
}

void Scheduler::enqueue(const Ref<TaskDefinition> &definition)
{
    // Done before the lock, since a task that can't be made is told, and written to the history,
    // by fail().
    if (!makeTask(*definition))
        return;
    {
        const std::lock_guard lock(m_mutex);
        // Checked under the same lock as the append, so two callers can't queue a definition
        // twice. toldHeld starts afresh, so each wait can bring its own notice.
        if (isBusy(*definition))
            return;
        m_queue.append(definition);
        definition->queued = true;
        definition->toldHeld = false;
    }
    postState(*definition, Timetabstub::StatusQueued);
    later(&Scheduler::startQueued);
}

// The test is called with m_mutex held, so it must not lock it. The definitions are returned so
// that callers can post their new state after the lock is released.
Scheduler::Definitions Scheduler::dequeue(const std::function<bool(const TaskDefinition &)> &which)
{
    Definitions taken;
    const std::lock_guard lock(m_mutex);
    m_queue.removeIf([&](const auto &definition) {
        if (!which(*definition))
            return false;
        definition->queued = false;
        taken.append(definition);
        return true;
    });
    return taken;
}

Scheduler::RunRef Scheduler::takeStartable()
{
    for (int i = 0; i < m_queue.size(); ++i) {
        // A copy of the reference, because removeAt() destroys the one in the list. The oldest
        // entry goes first but doesn't block the rest: if A's project is held and B's is free, B
        // starts and A keeps its position for the next try.
        const auto definition = m_queue[i];
        if (!hasPlace(*definition))
            continue;
        if (const auto run = capture(definition)) {
            m_queue.removeAt(i);
            definition->queued = false;
            return run;
        }
    }
    return {};
}

// One at a time: between two starts the window goes on.
void Scheduler::startQueued()
{
    if (m_nextStart.isActive())
        return;
    // The lock ends with this call, since start() and tellHeld() take m_mutex themselves. Each
    // start sets the timer for another try, and the chain ends when nothing can be taken; only
    // then are the users told what waits for them.
    const auto next = [this] {
        const std::lock_guard lock(m_mutex);
        return takeStartable();
    };
    if (!isInstalling() && !core::Host()->isClosing()) { // what waits for a tool's window would start when that closes
        if (const auto run = next()) {
            attempt([&] { start(run); });
            m_nextStart.start(0);
        } else {
            tellHeld();
        }
    }
    postStatus();
}

// Whoever leaves a tool open overnight would else find no report and no reason.
void Scheduler::tellHeld()
{
    Definitions held;
    {
        const std::lock_guard lock(m_mutex);
        for (const auto &definition : std::as_const(m_queue)) {
            const auto task = definition->madeTask();
            // A transient definition counts as scheduled if its task belongs to a task that runs
            // several, since nobody may be sitting in front of it.
            const bool isScheduled = !definition->IsTransient() || (task && task->GetMultiParentTask());
            const auto holder = definition->Site() && isScheduled ? core::SiteManager()->Locks()->Held(definition->Site(), definition->PluginHelper()) : nullptr;
            // The exchange comes last, so the flag is set only when a notice really follows. A
            // lock held by something other than a window brings no notice, and a later window
            // still can.
            if (holder && holder->GetHolderIID() == core::IPluginForm::iid && !std::exchange(definition->toldHeld, true))
                held.append(definition);
        }
    }
    for (const auto &definition : std::as_const(held)) {
        zqVaxoUtils::MessageToMeX("Scheduler", definition->Site()->GetId(),
                                  tr("A scheduled task of %1 is due. It starts when you close the tool's window, or choose another project there.")
                                      .arg(definition->PluginHelper()->Info().shortCaption), core::LogWarning);
    }
}

int Scheduler::start(const RunRef &run)
{
    // These names refer to the members of the run, so session below has the new number as soon as
    // run->session is set.
    const auto &[definition, task, lock, session, phase, message, sending] = *run;
    try {
        // First of all, so that a task that brings the program down isn't repeated at each start.
        definition->passNextRun();
        if (!definition->IsTransient())
            run->session = m_store->beginSession(definition->JobId(), Timetabstub::taskText(*task));
    } catch (...) {
        // Without a passed start or a session the task isn't started at all. The run gives back
        // its place and lock, and the error goes on to the caller.
        drop(run);
        postState(*definition, core::Stopped);
        throw;
    }
    definition->session = session;
    postStatus();
    try {
        task->Start();
    } catch (...) {
        // The run isn't dropped here. With its exit code set it goes the usual way through
        // finishEnded(), so the session is closed and the failure is told.
        task->SetExitCode(core::FailedOrCancelled);
        jxplugincommon::TellTask(task, platform::currentExceptionText(), core::LogWarning);
    }
    bool wasHeld;
    {
        // finishEnded() takes only runs in the Working phase, so a task that stops within Start()
        // isn't ended until Start() has returned. The call queued at the end catches such a stop,
        // whose own message came too early.
        const std::lock_guard guard(m_mutex);
        run->phase = Run::Working;
        wasHeld = std::exchange(definition->toldHeld, false);
    }
    if (wasHeld) { // else the notice that it waits would go on standing there
        zqVaxoUtils::MessageToMeX("Scheduler", definition->Site()->GetId(), tr("The scheduled task of %1 has started.").arg(definition->PluginHelper()->Info().shortCaption),
                                  core::LogInformation | core::HidesByItself);
    }
    later(&Scheduler::finishEnded); // it may have ended already
    return session;
}

void Scheduler::finishEnded()
{
    // The phase is changed under the same lock as the search, so several stop messages for one run
    // still lead to one delivery. The search begins anew each time because deliver() may change
    // m_runs.
    const auto next = [this]() -> RunRef {
        const std::lock_guard lock(m_mutex);
        for (const auto &run : std::as_const(m_runs)) {
            if (run->phase == Run::Working && run->task->Status() == core::Stopped) {
                run->phase = Run::Ending;
                return run;
            }
        }
        return {};
    };
    while (const auto run = next())
        deliver(run);
}

// What is still due is offered again. The others don't start by themselves, since one of them may have brought the program down.
void Scheduler::tellBrokenOff(const QList<int> &jobs)
{
    for (const int job : jobs) {
        // The cast gives null for jobs that load() has left out, and these are passed over.
        if (const auto definition = std::dynamic_pointer_cast<TaskDefinition>(ByJobId(job)); definition && !isDue(*definition))
            tellError(*definition, tr("Sorvane ended before this scheduled task did, so its results and its report may be missing. Please start it again."));
    }
}

// Somebody waits for a report if the job's mail is enabled or it publishes, and the task makes
// reports at all.
static bool isReportAwaited(TaskDefinition &definition)
{
    const auto mail = Timetabstub::ReadJobMail(definition.JobId());
    return ((mail && mail->enable) || definition.Publishing()) && Timetabstub::hasReports(definition.Task());
}

static void tellFailure(const Run &run, bool isWhole)
{
    // A task that failed as a whole is always told. One that ended with errors is told only if it
    // makes reports and nobody gets them, by mail or by publishing.
    const bool isAwaited = isReportAwaited(*run.definition);
    // A mailed report tells its errors itself. Tasks without reports notify of what matters, and a single partner's server may refuse each day.
    if (!isWhole && (isAwaited || !Timetabstub::hasReports(run.task)))
        return;
    const QString what = !isWhole ? tr("The scheduled task has ended with errors.")
        : isAwaited ? tr("The scheduled task has failed, so its report was not sent.") : tr("The scheduled task has failed.");
    tellError(*run.definition, core::withLinks("%1<br>%2", what, core::withLinks(run.lastMessages.join(QStringLiteral("<br>")))));
}

void Scheduler::deliver(const RunRef &run)
{
    // What the user stopped, what has no stored job and what was deleted meanwhile ends without
    // notice or report.
    if (run->task->GetNeedToStop() || run->definition->IsTransient() || run->definition->deleted)
        return finish(run, nullptr);
    const int exitCode = run->task->GetExitCode();
    if (exitCode >= core::Failed)
        attempt([&] { tellFailure(*run, exitCode == core::FailedOrCancelled); });
    if (exitCode == core::FailedOrCancelled)
        return finish(run, nullptr);
    // The token is the run's own, so Dequeue() can stop this delivery and leave the others going.
    const auto delivery = std::make_shared<Delivery>(*run->definition, run->sending.get_token());
    if (!delivery->hasWork())
        return finish(run, delivery.get());
    {
        // From here on the run no longer takes a place. queued keeps checkDue() and enqueue() from
        // lining the task up again before drop() clears it.
        const std::lock_guard lock(m_mutex);
        run->phase = Run::Sending;
        run->definition->queued = true;
    }
    postState(*run->definition, Timetabstub::StatusQueued);
    m_sender.start([this, run, delivery] {
        // Passes the end of the program on to this run. If that was requested before the worker
        // came to this job, the callback is called at once.
        const std::stop_callback programEnds(m_sending.get_token(), [&] { run->sending.request_stop(); });
        bool waits = false;
        // Only the first wait counts, so the thread added here is matched by the one taken away
        // after send(): 1 becomes 2 and then 1 again. If the task is no longer needed, its project
        // is released while the mail still waits.
        delivery->onWait = [&](bool isTaskDone) {
            if (std::exchange(waits, true))
                return;
            addSenders(1);
            if (isTaskDone)
                QMetaObject::invokeMethod(&m_loop, [this, run = run] { release(run); }, Qt::QueuedConnection);
        };
        delivery->send();
        if (waits)
            addSenders(-1);
        // The run ends in the thread of m_loop, and the captured references keep it and the
        // delivery alive until then.
        QMetaObject::invokeMethod(&m_loop, [this, run, delivery] { finish(run, delivery.get()); }, Qt::QueuedConnection);
    });
    startQueued();
}

// While some reports wait for the mail server, those of other tasks are read, so that their projects aren't held as long.
void Scheduler::addSenders(int count)
{
    const std::lock_guard lock(m_mutex);
    m_sender.setMaxThreadCount(m_sender.maxThreadCount() + count);
}

// Somebody may want to open the tool on its project meanwhile.
void Scheduler::release(const RunRef &run)
{
    // The task is shut down before the lock is given up, so it is done with the project when a
    // window opens on it. The run itself stays in m_runs until finish().
    attempt([&] { run->task->Shutdown(); });
    {
        const std::lock_guard lock(m_mutex);
        run->lock.reset();
    }
    startQueued();
}

void Scheduler::finish(const RunRef &run, const Delivery *delivery)
{
    // An exit code of 0 counts as Fine. A failed delivery raises the result to at least Failed but
    // never lowers it: a task that ended well and couldn't send its report is stored as Failed.
    const int told = run->task->GetExitCode();
    int exitCode = told ? told : core::Fine;
    for (const QString &failure : delivery ? delivery->failures : QStringList()) {
        jxplugincommon::TellTask(run->task, failure, core::LogWarning);
        exitCode = qMax(exitCode, int(core::Failed));
    }
    run->definition->setLastExitCode(exitCode);
    // The end of the program also sets the run's own stop, so the two have to be told apart. If
    // the user stopped the sending, he gets no error. If the program ended it, he gets one unless
    // no report went out and the task stays due, since then it is offered again.
    const bool programEnds = run->phase == Run::Sending && m_sending.stop_requested();
    bool comesAgain = false;
    if (programEnds && !delivery->sent.result) // nobody has got a report
        attempt([&] { comesAgain = run->definition->stayDue(); });
    if (delivery && !delivery->failures.isEmpty() && !comesAgain && (programEnds || !run->sending.stop_requested())) // somebody waits for the report
        tellError(*run->definition, delivery->failures.join(u'\n'));
    const bool stored = !run->definition->IsTransient();
    if (stored) {
        attempt([&] {
            m_store->endSession(run->session, run->definition->JobId(), exitCode, delivery ? delivery->sent : Sent());
            m_store->dropOld(m_config);
        });
    }
    // Only now, after the reports were read and the session was closed, may the task let go of
    // what it holds. drop() follows, so whoever hears of the stop finds the definition free again.
    attempt([&] { run->task->Shutdown(); });
    drop(run);
    if (stored) // once more, since only now the history is final
        postState(*run->definition, core::Stopped);
    startQueued();
}

void Scheduler::drop(const RunRef &run)
{
    {
        // Place, lock and mark are given back under one lock, so no other thread sees a definition
        // that is half free.
        const std::lock_guard lock(m_mutex);
        m_runs.removeOne(run);
        run->lock.reset();
        run->definition->queued = false;
    }
    postStatus();
}

bool Scheduler::makeTask(TaskDefinition &definition)
{
    try {
        // Called for what it may throw: a task that can't be made becomes a failed session instead
        // of an error for the caller.
        definition.Task();
        return true;
    } catch (...) {
        fail(definition, platform::currentExceptionText());
        return false;
    }
}

void Scheduler::fail(TaskDefinition &definition, const QString &reason)
{
    tellError(definition, reason);
    // Otherwise the task would fail again at each minute's check.
    definition.passNextRun();
    definition.setLastExitCode(core::FailedOrCancelled);
    if (definition.IsTransient())
        return;
    // There is no run that could bring a session, so one is opened, given its message and closed
    // right here. RunNow() returns its number. The reason is escaped because messages are shown as
    // HTML.
    definition.session = m_store->beginSession(definition.JobId(), definition.PluginHelper()->Info().longCaption);
    m_store->addMessage(definition.session, {.text = reason.toHtmlEscaped(), .kind = 1});
    m_store->endSession(definition.session, definition.JobId(), core::FailedOrCancelled);
    postState(definition, core::Stopped); // for the history
    later(&Scheduler::PostStatus); // for the map, which doesn't know a task that was never made
}

void Scheduler::record(const Ref<IInterface> &task, const core::TLogItemRecord &message)
{
    for (const auto &run : runs()) {
        // Runs without a session, such as transient ones, have nothing to store their messages in.
        if (!sameObject(run->task, task) || !run->session)
            continue;
        m_store->addMessage(run->session, message);
        const std::lock_guard lock(m_mutex);
        // Keeps the last two messages for tellFailure(): with a and b in the list, mid(1) leaves
        // b, and adding c gives b and c.
        run->lastMessages = run->lastMessages.mid(run->lastMessages.size() - 1) + QStringList(message.text);
    }
}

bool Scheduler::GetActive() const
{
    const std::lock_guard lock(m_mutex);
    return m_active;
}

void Scheduler::SetActive(bool active)
{
    {
        const std::lock_guard lock(m_mutex);
        if (std::exchange(m_active, active) == active)
            return;
    }
    if (!active) { // they keep their next run, and count as missed at the next start of the program
        // Only what is due by its schedule leaves the queue; what somebody has queued by hand
        // before its time stays.
        for (const auto &definition : dequeue(isDue))
            postState(*definition, core::Stopped);
    }
    postStatus();
    // Switched on, it picks up what is due at once instead of within a minute.
    later(&Scheduler::checkDue);
}

// Returns 0 if the task was queued or is already busy, the session's number if it was started or
// couldn't be made, LimitReached if no place is free, and NotNow if its project is held, it is
// being edited or new data is being installed.
int Scheduler::RunNow(const Ref<ITaskDefinition> &wanted, bool immediately)
{
    const auto definition = std::dynamic_pointer_cast<TaskDefinition>(wanted);
    if (!immediately) {
        enqueue(definition);
        return 0;
    }
    if (!makeTask(*definition))
        return definition->session;
    std::unique_lock lock(m_mutex);
    if (isBusy(*definition))
        return 0;
    if (!hasPlace(*definition))
        return LimitReached;
    const auto run = isInstalling() ? nullptr : capture(definition);
    // start() takes m_mutex itself. The run is in m_runs already, so the place can't be lost in
    // between.
    lock.unlock();
    return run ? start(run) : NotNow;
}

bool Scheduler::Dequeue(const Ref<ITaskDefinition> &wanted)
{
    const Definitions taken = dequeue([&](const ITaskDefinition &definition) { return &definition == wanted.get(); });
    for (const auto &definition : taken)
        giveUp(*definition);
    // A delivery is only asked to stop and ends later through finish(). The result therefore says
    // just whether something left the queue.
    for (const auto &run : runs()) {
        if (run->phase == Run::Sending && run->definition == wanted)
            run->sending.request_stop();
    }
    later(&Scheduler::postChangedStatus);
    return !taken.isEmpty();
}

void Scheduler::giveUp(TaskDefinition &definition)
{
    if (GetActive()) // else it would be back within a minute
        attempt([&] { definition.passNextRun(); });
    postState(definition, core::Stopped);
}

void Scheduler::StopRunningTasks(bool programEnds)
{
    // The queue is emptied first, so that no waiting task takes a place that a stopped one leaves.
    for (const auto &definition : dequeue([](const auto &) { return true; }))
        giveUp(*definition);
    for (const auto &run : runs()) {
        if (run->phase >= Run::Ending) // what reports read has to stay until they are sent
            continue;
        if (programEnds && !run->task->GetNeedToStop()) // by the user, while it takes its time to stop
            attempt([&] { run->definition->stayDue(); });
        attempt([&] { run->task->Shutdown(); });
    }
    postStatus();
}

int Scheduler::State() const
{
    const std::lock_guard lock(m_mutex);
    // Runs whose reports are being sent count as busy too, since they stay in m_runs until drop().
    const bool busy = !m_queue.isEmpty() || !m_runs.isEmpty();
    return m_active ? (busy ? OnBusy : OnIdle) : busy ? OffBusy : OffIdle;
}

void Scheduler::Shutdown()
{
    // The order matters: no new turns, then the senders are stopped and waited for, then the
    // endings they have queued are carried out while the store is still open, and only then are
    // the subscriptions ended and the database closed.
    m_dueTimer.stop();
    m_nextStart.stop();
    m_queueTimer.stop();
    StopSending();
    // Looks without blocking and lets the main thread go on for 20 ms each time; a plain wait
    // would never end if a sender waited for the main thread.
    while (!m_sender.waitForDone(0)) // it may call the main thread
        platform::waitFor({}, std::chrono::milliseconds(20));
    // Carries out the finish() calls that the senders have queued; without this their sessions
    // would stay open and be taken for broken off at the next start.
    QCoreApplication::sendPostedEvents(&m_loop);
    for (auto *subscription : {&m_states, &m_messages, &m_configChanges, &m_projectChanges, &m_links})
        subscription->end();
    m_store->close();
    Timetabstub::CloseSchedulerDatabase();
}

void Scheduler::postStatus(bool always)
{
    std::unique_lock lock(m_mutex);
    const auto expired = m_active ? 0 : std::count_if(m_definitions.begin(), m_definitions.end(), [](const auto &definition) {
        return definition && !definition->deleted && isDue(*definition);
    });
    // Sending runs are shown as waiting: three runs, one of them sending, and two queued tasks are
    // posted as 2 running and 3 waiting. Missed starts are counted only while the scheduler is
    // inactive, as otherwise they are queued anyway.
    const auto sending = std::ranges::count_if(m_runs, [](const auto &run) { return run->phase == Run::Sending; });
    const QList<int> status{m_active, int(m_runs.size() - sending), int(m_queue.size() + sending), int(expired)};
    // Released before posting, since a subscriber may ask the scheduler for its state.
    lock.unlock();
    if (std::exchange(m_posted, status) != status || always)
        core::EventManager()->Channel("scheduler::status")->Post({}, status[0], QVariantList{status[1], status[2], status[3]});
}

int Scheduler::Count() const
{
    const std::lock_guard lock(m_mutex);
    // Counts emptied and deleted entries as well, for which ByIndex() gives null. Whoever goes
    // through the indexes has to expect that.
    return int(m_definitions.size());
}

Ref<ITaskDefinition> Scheduler::ByIndex(int index) const
{
    const std::lock_guard lock(m_mutex);
    const auto definition = m_definitions.value(index);
    return definition && !definition->deleted ? definition : nullptr;
}

Ref<ITaskDefinition> Scheduler::ByJobId(int id) const
{
    const std::lock_guard lock(m_mutex);
    for (const auto &definition : m_definitions) {
        // A definition that was never saved has the number 0, so 0 finds nothing.
        if (definition && !definition->deleted && id && definition->JobId() == id)
            return definition;
    }
    return {};
}

int Scheduler::IndexOfTask(const Ref<core::ITask> &task) const
{
    const std::lock_guard lock(m_mutex);
    // Without the test for null, an empty task would match the first definition whose task hasn't
    // been made yet.
    for (int i = 0; task && i < m_definitions.size(); ++i) {
        if (m_definitions[i] && !m_definitions[i]->deleted && m_definitions[i]->madeTask() == task)
            return i;
    }
    return -1;
}

Ref<ITaskDefinition> Scheduler::NewTaskDefinition(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project)
{
    Job job{.site = project ? project->GetId() : 0, .plugin = helper->Info().name};
    const TimeStamp now = TimeStamp::now();
    const std::lock_guard lock(m_mutex);
    const QTime time = QTime::fromMSecsSinceStartOfDay(m_config.start_at);
    // start_at is in milliseconds since midnight. With 7200000, that is 02:00, a definition made
    // at 01:00 starts today and one made at 02:00 or later starts tomorrow. It isn't in the list
    // until Add() is called.
    job.schedule.activeStart = {time > now.time ? now.date : now.date.addDays(1), time};
    return std::make_shared<TaskDefinition>(m_store, helper, project, job);
}

int Scheduler::Add(const Ref<ITaskDefinition> &added)
{
    const auto definition = std::dynamic_pointer_cast<TaskDefinition>(added);
    // Saved before the lock and before it joins the list, so one that can't be saved isn't added.
    // Adding a known definition again saves it and returns the index it has.
    definition->Save();
    const std::lock_guard lock(m_mutex);
    if (const auto index = m_definitions.indexOf(definition); index >= 0)
        return int(index);
    m_definitions.append(definition);
    return int(m_definitions.size()) - 1;
}

} // namespace Timetabler

extern "C" Ref<IInterface> CreateManager()
{
    // The constructor already reads the jobs and starts the timers, so the scheduler is at work as
    // soon as this returns.
    return std::make_shared<Timetabler::Scheduler>();
}

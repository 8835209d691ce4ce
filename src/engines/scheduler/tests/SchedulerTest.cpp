/*
 * Runs the scheduler with toy tasks that note their starts and ends in calls, and checks the
 * queue, the sessions, the stored rows and the dialog for missed tasks. Jobs are added, then made
 * due or passed to RunNow; events() lets posted work happen, after which calls, the Counts from
 * the status channel and the tables are compared. After restart() jobs are fetched from m_jobs
 * again, as what counts then is what was stored. A change of concurrent_activities makes the
 * scheduler look at its queue, which several tests use as a push.
 */
#include "Scheduling.h"
#include "Timetabstub/MissedTasks.h"
#include "Timetabstub/Schentry.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QComboBox>
#include <QDialog>
#include <QTableWidget>
#include <QTest>
#include <QTimer>
#include <thread>

using namespace Timetabstub;
using namespace toys;
using testing::ElementsAre, testing::UnorderedElementsAre;

// As the engine told them last: active, running, queued, expired.
struct Counts : QList<int>
{
    // The assignment empties the list before the new numbers come in, so Counts holds the last
    // report, not a history. The handler keeps this, so the object has to stay where it was made.
    core::Subscription listener{"scheduler::status", [this](const auto &, int active, const QVariant &value) {
        QList<int>::operator=({active});
        for (const QVariant &count : value.toList())
            append(count.toInt());
    }};
};

TEST_F(Scheduling, KeepsItsJobs)
{
    const auto first = add("first"), second = add("second", "Toy", true), third = add("third");
    const int id = second->JobId();
    second->SetComments("Wöchentlich");
    second->SetPublishing(true);
    second->SetSchedule({Weekly, 34, 1, 2, 3, 4, {{2016, 4, 1}, {20, 0}}, {{2016, 5, 1}, {23, 59, 59, 999}}});
    second->SetNextRunDateTime({{2999, 1, 1}, {8, 0}});
    second->Save();
    EXPECT_EQ(m_jobs->Add(second), 1); // nothing is there twice
    first->Delete();
    first->Save();
    // A deleted job leaves an empty slot, so second keeps index 1. The slot is gone after the
    // restart, which finds 2 jobs.
    EXPECT_EQ(m_jobs->Count(), 3);
    EXPECT_FALSE(m_jobs->ByIndex(0));
    EXPECT_EQ(m_jobs->IndexOfTask(second->Task()), 1);
    EXPECT_EQ(m_jobs->IndexOfTask(first->Task()), -1);
    execute("INSERT INTO JOBS (JOB_ID, PLUGIN_NAME) VALUES (900, 'Unknown')");
    execute("INSERT INTO JOBSCHEDULES (JOB_ID) VALUES (900)");

    restart();
    EXPECT_EQ(m_jobs->Count(), 2);
    // These are second, third and the row 900 with its unknown plugin: such a job isn't loaded,
    // but its row is kept.
    EXPECT_EQ(rows("SELECT COUNT(*) FROM JOBS"), QStringList("3"));
    const auto again = m_jobs->ByJobId(id);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->Site(), project());
    EXPECT_EQ(again->Comments(), "Wöchentlich");
    EXPECT_TRUE(again->Enabled());
    EXPECT_TRUE(again->Publishing());
    EXPECT_EQ(again->NextRunDateTime(), (TimeStamp{{2999, 1, 1}, {8, 0}}));
    const Schedule schedule = again->GetSchedule();
    EXPECT_EQ(schedule.freqInterval, 34);
    EXPECT_EQ(schedule.freqRecurrenceFactor, 4);
    EXPECT_EQ(schedule.activeEnd, (TimeStamp{{2016, 5, 1}, {23, 59, 59, 999}}));
    EXPECT_EQ(taskOf(again)->TaskConfig().name, "second");
    EXPECT_FALSE(m_jobs->ByJobId(900));
}

TEST_F(Scheduling, ForgetsAStartThatAClockAheadHasPutOff)
{
    const auto job = add("daily");
    const TimeStamp next = job->NextRunDateTime();
    job->SetNextRunDateTime({{2999, 1, 1}, {8, 0}});
    job->Save();
    restart();
    const auto again = m_jobs->ByJobId(job->JobId());
    // A daily job can't have its next start in 2999, so the restart works it out anew from the
    // schedule and writes it to the table too.
    EXPECT_EQ(again->NextRunDateTime(), next);
    EXPECT_EQ(rows("SELECT NEXT_RUN_DATE FROM JOBSCHEDULES"), QStringList(QString::number(next.day()))) << "a later start finds it missed";

    again->SetNextRunDateTime({{2999, 1, 1}, {8, 0}}); // the network sets the clock right while the program runs
    m_scheduler->SetActive(true);
    events();
    EXPECT_EQ(again->NextRunDateTime(), next);
}

TEST_F(Scheduling, RunsNothingAgainWhenTheClockGoesBack)
{
    for (const int days : {0, 399}) { // with a traveller, or with an empty battery
        const QDate today = QDate::currentDate().addDays(days);
        // By the real clock the schedule would offer the start 7 days before this one: today at
        // 23:59 for 0, and the first start of the schedule for 399. That one has been, so the
        // stored date must stand.
        const TimeStamp next{today.addDays(7), {23, 59}}; // today's start has been
        const auto job = add("weekly");
        job->SetSchedule({.freqType = Weekly, .freqInterval = weekdayBit(today.dayOfWeek()), .activeStart = {today, next.time}});
        job->SetNextRunDateTime(next);
        job->Save();
        restart();
        m_scheduler->SetActive(true);
        events();
        EXPECT_EQ(m_jobs->ByJobId(job->JobId())->NextRunDateTime(), next) << days;
    }
}

TEST_F(Scheduling, LeavesTheWindowTimeBetweenTwoStarts)
{
    for (const char *name : {"one", "two"})
        makeDue(add(name));
    // A timer of 0 ms fires whenever the event loop has nothing else to do. If both jobs started
    // in one go, calls would jump from 0 to 2 entries, the handler would never see 1, and the wait
    // for 3 would run out.
    QTimer window;
    window.callOnTimeout([] {
        if (calls.size() == 1)
            calls += "window";
    });
    window.start(0);
    m_scheduler->SetActive(true);
    EXPECT_TRUE(QTest::qWaitFor([] { return calls.size() == 3; }));
    EXPECT_THAT(calls, ElementsAre("start one", "window", "start two"));
}

TEST_F(Scheduling, RunsWhatIsDue)
{
    Counts counts;
    const auto job = add("daily"), later = add("later");
    makeDue(job);
    m_scheduler->SetActive(true);
    events();
    EXPECT_THAT(calls, ElementsAre("start daily"));
    EXPECT_THAT(counts, ElementsAre(1, 1, 0, 0));
    EXPECT_EQ(m_scheduler->State(), IScheduler::OnBusy);
    // The next start is set when the run begins, not when it ends, so the job isn't due again at
    // once.
    EXPECT_GT(job->NextRunDateTime(), TimeStamp::now());
    const QString session = QString::number(job->SessionId());
    // An exit code of 0 belongs to a session still running; Fine is stored as 1 at the end.
    EXPECT_EQ(rows("SELECT EXIT_CODE, DESCRIPTION FROM JOBSESSIONS WHERE SESSION_ID = " + session), QStringList("0 Toys, daily"));

    // Its next start comes while it is still at work.
    QString told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    makeDue(job);
    // Off and on again makes the scheduler look for due jobs. The running one isn't started twice:
    // its date moves on and the log gets a notice.
    m_scheduler->SetActive(false);
    m_scheduler->SetActive(true);
    events();
    EXPECT_GT(job->NextRunDateTime(), TimeStamp::now());
    EXPECT_TRUE(told.contains("This start was left out")) << told.toStdString();

    // A task may report from another thread. The message is posted before the end, so it still
    // belongs to the session, and join makes sure that both are on their way before events() takes
    // them in.
    std::thread([&] {
        const auto message = core::CreateLogMessage(0x40000, core::withLinks("one <b>page</b>"));
        core::EventManager()->Channel("task::message")->Post(job->Task(), 0, toVariant(message));
        taskOf(job)->end();
    }).join();
    events();
    EXPECT_THAT(calls, ElementsAre("start daily", "end daily"));
    EXPECT_THAT(counts, ElementsAre(1, 0, 0, 0));
    EXPECT_EQ(job->LastExitCode(), core::Fine);
    EXPECT_EQ(rows("SELECT EXIT_CODE FROM JOBSESSIONS WHERE END_DATE > 0 AND SESSION_ID = " + session), QStringList("1"));
    EXPECT_EQ(rows("SELECT ERROR_LEVEL, ERROR_MESSAGE FROM JOBHISTORY"), QStringList("4 one <b>page</b>"));
}

TEST_F(Scheduling, StartsNoMoreThanTheLimit)
{
    Counts counts;
    setConfig("concurrent_activities", 1);
    const auto first = add("first"), second = add("second"), multi = add("multi", "Multi");
    QStringList states;
    const core::Subscription listener("task::status", [&](const auto &task, int state, const QVariant &) {
        if (state <= 0)
            states.append(QString("%1 %2").arg(m_jobs->IndexOfTask(query<core::ITask>(task))).arg(state));
    });
    std::thread([&] {
        // second is asked for twice but waits once, and 0 is the answer for a queued job. Multi
        // starts beside first although the limit is 1, so 2 run and 1 waits.
        for (const auto &job : {first, second, second, multi})
            EXPECT_EQ(m_scheduler->RunNow(job, false), 0);
    }).join();
    EXPECT_TRUE(second->IsQueued());
    second->Delete(); // not while it waits
    events();
    EXPECT_THAT(calls, ElementsAre("start first", "start multi")); // also while the scheduler is off
    EXPECT_THAT(counts, ElementsAre(0, 2, 1, 0));
    // With true the job must start now or be refused; it isn't queued, and third never shows up in
    // calls.
    EXPECT_EQ(m_scheduler->RunNow(add("third"), true), IScheduler::LimitReached);
    EXPECT_EQ(m_scheduler->RunNow(first, true), 0);
    first->Delete(); // its run goes on, and ends well
    taskOf(first)->end(core::WithRemarks);
    events();
    EXPECT_THAT(calls, ElementsAre("start first", "start multi", "end first", "start second"));
    // Each of the three jobs tells once, with -3, that it waits. When first ends it is no longer
    // in the list, so its index is -1.
    EXPECT_THAT(states, ElementsAre("0 -3", "1 -3", "2 -3", "-1 0", "-1 0"));
    EXPECT_EQ(rows("SELECT COUNT(*) FROM JOBSESSIONS"), QStringList("2"));
}

TEST_F(Scheduling, WaitsForTheWindowOfTheTool)
{
    QStringList told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    const auto job = add("audit", "Toy", true);
    // Holding this lock plays the open window of the tool in this project. RunNow with true is
    // refused, with false the job waits.
    auto window = core::SiteManager()->Locks()->Capture(project(), job->PluginHelper(), core::IPluginForm::iid);
    EXPECT_EQ(m_scheduler->RunNow(job, true), IScheduler::NotNow);
    m_scheduler->RunNow(job, false);
    const auto overview = add("overview", "Multi", true); // as the dashboard's
    const auto overviewWindow = core::SiteManager()->Locks()->Capture(project(), overview->PluginHelper(), core::IPluginForm::iid);
    m_scheduler->RunNow(overview, false);
    events();
    EXPECT_TRUE(job->IsQueued());
    EXPECT_EQ(m_scheduler->State(), IScheduler::OffBusy);
    setConfig("concurrent_activities", 1); // looks at the queue
    events();
    // Both jobs have given their reason once; the second look at the queue mustn't repeat it.
    EXPECT_EQ(told.filter("close the tool's window").size(), 2) << "once each";
    // Gives the lock back. The window of overview stays open, so audit alone can start.
    window.reset();
    setConfig("concurrent_activities", 2);
    events();
    EXPECT_THAT(calls, ElementsAre("start audit"));
    EXPECT_TRUE(told.value(told.size() - 1).contains("has started")) << "the notice before is out of date";
    // The run holds the lock in its turn, so the window can't have it. After the end Capture
    // succeeds again, and that temporary lock is dropped in the same statement, or it would block
    // the starts below.
    EXPECT_FALSE(core::SiteManager()->Locks()->Capture(project(), job->PluginHelper(), core::IPluginForm::iid));
    taskOf(job)->end();
    events();
    EXPECT_TRUE(core::SiteManager()->Locks()->Capture(project(), job->PluginHelper(), core::IPluginForm::iid));

    platform::NamedMutex installation(zqBase::DBUpdateSignature);
    // While this mutex is held even a direct start is refused, just as with an open window.
    ASSERT_TRUE(installation.tryLock());
    EXPECT_EQ(m_scheduler->RunNow(job, true), IScheduler::NotNow);
    installation.unlock();
    EXPECT_GT(m_scheduler->RunNow(job, true), 0);
}

TEST_F(Scheduling, TellsWhyATaskFailed)
{
    const auto broken = add("broken"), missing = add("missing", "Missing");
    makeDue(broken);
    makeDue(missing);
    m_scheduler->SetActive(true);
    events();
    EXPECT_EQ(broken->LastExitCode(), core::FailedOrCancelled);
    EXPECT_EQ(missing->LastExitCode(), core::FailedOrCancelled);
    EXPECT_EQ(rows("SELECT S.EXIT_CODE, H.ERROR_MESSAGE FROM JOBSESSIONS S JOIN JOBHISTORY H ON H.SESSION_ID = S.SESSION_ID"
                   " ORDER BY S.SESSION_ID"), QStringList({"4 the tool is gone", "4 no way"}));
    EXPECT_GT(missing->NextRunDateTime(), TimeStamp::now()); // not once a minute
    EXPECT_EQ(m_scheduler->State(), IScheduler::OnIdle);

    const auto audit = add("audit");
    std::string told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) {
        told += fromVariant<core::ILogItem>(item)->Record().text.toStdString();
    });
    m_scheduler->RunNow(audit, true);
    // The notice of the failure quotes the last two messages; Scanning came before them and is
    // left out.
    for (const char *message : {"Scanning", "The site has moved", "Probably unreachable"})
        taskOf(audit)->say(core::LogError, message);
    taskOf(audit)->end(core::FailedOrCancelled);
    events();
    EXPECT_THAT(told, testing::HasSubstr("has failed.<br>The site has moved<br>Probably unreachable<br>"));
}

TEST_F(Scheduling, StopsEverything)
{
    Counts counts;
    setConfig("concurrent_activities", 1);
    const auto running = add("running"), due = add("due"), wanted = add("wanted");
    m_scheduler->SetActive(true);
    m_scheduler->RunNow(running, true);
    makeDue(due);
    m_scheduler->RunNow(due, false);
    m_scheduler->RunNow(wanted, false);
    // Empties the queue as well: due and wanted never start. The date of due moves on, so it
    // doesn't come up again right away.
    m_scheduler->StopRunningTasks();
    events();
    EXPECT_THAT(calls, ElementsAre("start running", "end running"));
    EXPECT_EQ(running->LastExitCode(), core::FailedOrCancelled);
    EXPECT_GT(due->NextRunDateTime(), TimeStamp::now());
    EXPECT_EQ(m_scheduler->State(), IScheduler::OnIdle);

    // At the end of the program what is due stays due; what people started goes on until it is stopped.
    m_scheduler->RunNow(running, true);
    // The date is what sets the two waiting jobs apart: due has one in the past, wanted was only
    // asked for. SetActive(false) takes the first out of the queue, where it counts as expired,
    // and leaves the second waiting.
    makeDue(due);
    m_scheduler->RunNow(due, false);
    m_scheduler->RunNow(wanted, false);
    m_scheduler->SetActive(false);
    EXPECT_FALSE(due->IsQueued());
    EXPECT_TRUE(wanted->IsQueued());
    EXPECT_LT(due->NextRunDateTime(), TimeStamp::now());
    EXPECT_THAT(counts, ElementsAre(0, 1, 1, 1));
    m_scheduler->StopRunningTasks();
    events();
    EXPECT_EQ(m_scheduler->State(), IScheduler::OffIdle);
    EXPECT_THAT(counts, ElementsAre(0, 0, 0, 1));

    const auto once = add("once");
    once->SetSchedule({.freqType = Timetabstub::Once, .activeStart = TimeStamp::now()});
    // A single start has no next date once it has begun. Only the end of the program gives it
    // back, and not if the user had asked for the stop before: the first case stays due, the other
    // two don't.
    const struct { bool programEnds, userStops, staysDue; } ends[] = {{true, false, true}, {false, false, false}, {true, true, false}};
    for (const auto &end : ends) {
        makeDue(once);
        m_scheduler->RunNow(once, true);
        EXPECT_FALSE(isDue(*once));
        if (end.userStops)
            once->Task()->SetNeedToStop(true); // and it hasn't stopped yet
        m_scheduler->StopRunningTasks(end.programEnds);
        events();
        EXPECT_EQ(isDue(*once), end.staysDue) << "the next start offers it again";
    }
}

TEST_F(Scheduling, ClosesSessionsThatAKilledProgramLeftOpen)
{
    const int job = add("killed")->JobId(), today = TimeStamp::now().day();
    // A session with a start but neither end nor exit code, as a killed program leaves it. Its
    // number comes from the generator, so it can't clash with those of the sessions that follow.
    execute(QString("INSERT INTO JOBSESSIONS (SESSION_ID, SCHEDULE_ID, START_DATE) VALUES (GEN_ID(GEN_SESSION_ID, 1), %1, %2)")
                .arg(job).arg(today));
    QString told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    restart();
    events();
    EXPECT_TRUE(told.contains("Please start it again")) << told.toStdString();
    // The session is closed with the code of a failed run and one history entry. END_DATE stays 0,
    // as nobody knows when the run ended.
    EXPECT_EQ(rows("SELECT S.EXIT_CODE, H.ERROR_LEVEL, S.END_DATE FROM JOBSESSIONS S LEFT JOIN JOBHISTORY H ON H.SESSION_ID = S.SESSION_ID"),
              QStringList("4 2 0"));
    EXPECT_EQ(m_jobs->ByJobId(job)->LastExitCode(), core::FailedOrCancelled);

    // With the one from above this makes 4 sessions. Keeping 2 drops the failed one as well, so
    // both rows left show 1.
    for (int i = 0; i < 3; ++i) {
        m_scheduler->RunNow(m_jobs->ByJobId(job), true);
        taskOf(m_jobs->ByJobId(job))->end();
        events();
    }
    setConfig("clear_Q_value", 2);
    setConfig("clear_Q", true);
    EXPECT_EQ(rows("SELECT EXIT_CODE FROM JOBSESSIONS"), QStringList({"1", "1"}));
    setConfig("clear_Q", false);
}

TEST_F(Scheduling, KeepsItsHistoryWhileTheClockIsAhead)
{
    const int job = add("old")->JobId(), today = TimeStamp::now().day();
    // Rows add up from turn to turn. A session 61 days old stays while it is the only one, and
    // also when one of today joins it, since a single date may come from a clock that was ahead.
    // It goes once a second recent one, from yesterday, is there too.
    const struct { int day; QStringList kept; } cases[] = {{today - 61, {"61"}}, {today, {"0", "61"}}, {today - 1, {"0", "1"}}};
    for (const auto &c : cases) {
        // Exit code 1 marks the session as ended; without it the restart would close it as failed.
        execute(QString("INSERT INTO JOBSESSIONS (SESSION_ID, SCHEDULE_ID, START_DATE, EXIT_CODE)"
                        " VALUES (GEN_ID(GEN_SESSION_ID, 1), %1, %2, 1)").arg(job).arg(c.day));
        restart();
        EXPECT_EQ(rows(QString("SELECT %1 - START_DATE FROM JOBSESSIONS ORDER BY START_DATE DESC").arg(today)), c.kept);
    }
}

TEST_F(Scheduling, ForgetsJobsOfDeletedProjects)
{
    const auto job = add("audit", "Toy", true);
    // The job only waits, and the deletion is posted before events() gets to start it. It must
    // leave the queue as well as the list.
    m_scheduler->RunNow(job, false);
    const core::ProjectChanges changes{{project()->GetId(), core::ProjectChange::Deleted}};
    core::EventManager()->Channel("projects::overpatched")->Post({}, 0, QVariant::fromValue(changes));
    events();
    EXPECT_FALSE(m_jobs->ByJobId(job->JobId()));
    EXPECT_TRUE(calls.isEmpty());
}

TEST_F(Scheduling, AsksOnceAboutMissedTasks)
{
    const auto now = add("now"), next = add("next"), once = add("once"), off = add("off", "Toy", true), other = add("other");
    // One second after midnight tomorrow: the start of other, which next is to share in the end.
    const TimeStamp soon = TimeStamp::of(TimeStamp::now().day() + 1, 1000);
    other->SetNextRunDateTime(soon);
    Schedule schedule = once->GetSchedule();
    schedule.freqType = Once;
    once->SetSchedule(schedule);
    for (const auto &job : {now, next, once, off}) {
        job->SetNextRunDateTime({{2020, 1, 1}, {8, 0}});
        if (job == once)
            job->SetNextRunDateTime(schedule.activeStart);
    }
    const auto answer = [](const std::function<void(QDialog &)> &work) {
        // TrySwitchSchedulerState doesn't return while its dialog is open. The work is therefore
        // queued first and runs inside the dialog's own event loop, where activeModalWidget finds
        // it.
        QTimer::singleShot(0, qApp, [work] { work(*qobject_cast<QDialog *>(QApplication::activeModalWidget())); });
        TrySwitchSchedulerState();
        events();
    };
    platform::Registry::setValue(zqBase::RegCoreKey(), "RestoredBackup", "2026-12-24 18:00");
    answer([](QDialog &dialog) {
        const auto texts = dialog.findChildren<QLabel *>();
        EXPECT_TRUE(std::ranges::any_of(texts, [](const QLabel *text) { return text->text().contains("the backup of 24 Dec 2026 18:00"); }));
        QList<int> actions;
        // The actions are numbered from 1, the entries of the box from 0.
        for (const QComboBox *action : dialog.findChild<QTableWidget *>("MissedTasks")->findChildren<QComboBox *>())
            actions << action->currentIndex() + 1;
        const int leaveOut = int(MissedAction::AdjustNextRun);
        // The order of findChildren needn't be that of the rows, so it isn't compared. Repeated
        // jobs are to skip the missed start; the one of type Once has no other and is to be
        // switched off.
        EXPECT_THAT(actions, UnorderedElementsAre(leaveOut, leaveOut, int(MissedAction::Deactivate), leaveOut)) << "they may have run since the backup";
        dialog.reject();
    });
    EXPECT_FALSE(m_scheduler->GetActive());
    EXPECT_TRUE(calls.isEmpty());
    platform::Registry::setValue(zqBase::RegCoreKey(), "RestoredBackup", "");

    answer([](QDialog &dialog) {
        auto *table = dialog.findChild<QTableWidget *>("MissedTasks");
        ASSERT_EQ(table->rowCount(), 4);
        EXPECT_EQ(table->item(1, 0)->text(), "Toys, next");
        const auto actions = [&](int row) { return static_cast<QComboBox *>(table->cellWidget(row, 3)); };
        // setCurrentIndex wouldn't emit activated, which is kept for a choice by the user, so the
        // signal is sent by hand. The rows must follow it.
        Q_EMIT dialog.findChild<QComboBox *>("ActionForAll")->activated(3);
        EXPECT_TRUE(actions(0)->currentIndex() == 3 && actions(2)->currentIndex() == 3);
        // Row and choice get the same number: 0 starts the job now, 1 gives it the coming start of
        // another job, 2 moves it to a later time, here within a day, and 3 switches it off.
        for (int row = 0; row < 4; ++row)
            actions(row)->setCurrentIndex(row);
        if (const QString file = qEnvironmentVariable("SCREENSHOT"); !file.isEmpty())
            dialog.grab().save(file);
        // Lets the time for an answer run out at once; the choices made so far are then carried
        // out.
        dialog.findChild<QTimer *>("Unanswered")->start(0); // nobody says more
    });
    EXPECT_TRUE(m_scheduler->GetActive());
    EXPECT_THAT(calls, ElementsAre("start now"));
    EXPECT_EQ(next->NextRunDateTime(), soon);
    EXPECT_TRUE(once->Enabled());
    EXPECT_GT(once->NextRunDateTime(), TimeStamp::now());
    EXPECT_LE(once->NextRunDateTime().day(), TimeStamp::now().day() + 1);
    EXPECT_FALSE(off->Enabled());

    TrySwitchSchedulerState(); // from now on it only switches
    EXPECT_FALSE(m_scheduler->GetActive());
    makeDue(next);
    // next is due again, but no dialog may come: nothing is queued here to answer one.
    TrySwitchSchedulerState();
    EXPECT_TRUE(m_scheduler->GetActive());
}

TEST_F(Scheduling, TakesBackEditsAndStartsNothingHalfEdited)
{
    const auto job = add("before");
    const auto edit = query<ITransactableObject>(job);
    const Schedule schedule = job->GetSchedule();
    edit->BeginTransaction();
    taskOf(job)->TaskConfig().name = "edited";
    job->SetSchedule({.freqType = Once});
    // A second level. One Rollback takes back both, the schedule set in the first and the switch
    // set in the second.
    edit->BeginTransaction();
    job->SetEnabled(false);
    m_scheduler->RunNow(job, false);
    events();
    // events() has run, but a job inside a transaction isn't started; it keeps its place in the
    // queue.
    EXPECT_TRUE(job->IsQueued());
    edit->Rollback();
    EXPECT_EQ(job->GetSchedule(), schedule);
    EXPECT_TRUE(job->Enabled());
    setConfig("concurrent_activities", 2); // looks at the queue
    // It starts under its old name, so the run has seen the state after the rollback and not the
    // edited one.
    EXPECT_THAT(calls, ElementsAre("start before"));

    edit->BeginTransaction();
    job->SetComments("kept");
    edit->Commit();
    edit->Rollback();
    EXPECT_EQ(job->Comments(), "kept");
}

TEST_F(Scheduling, KeepsNothingOfTransientJobs)
{
    const auto job = m_jobs->NewTaskDefinition(core::PluginManager()->ByName("Toy"), project());
    job->SetTransient(true);
    m_jobs->Add(job);
    // The owner deletes the job as soon as its end is told, so the scheduler has to finish the
    // run, and free its lock, for a job that is already gone.
    const core::Subscription owner("task::status", [&](const auto &, int state, const QVariant &) {
        if (state == core::Stopped)
            job->Delete();
    });
    m_scheduler->RunNow(job, false);
    events();
    taskOf(job)->say(2, "lost");
    taskOf(job)->end();
    events();
    EXPECT_THAT(calls, ElementsAre("start task", "end task"));
    EXPECT_TRUE(definitions(*m_jobs).isEmpty());
    // One row in any of the three tables would show up here, the message of the task included.
    EXPECT_EQ(rows("SELECT 1 FROM JOBS UNION SELECT 1 FROM JOBSESSIONS UNION SELECT 1 FROM JOBHISTORY"), QStringList());
    EXPECT_FALSE(core::SiteManager()->Locks()->Held(project(), job->PluginHelper()));
}

TEST_F(Scheduling, TakesOneJobOutOfTheQueue)
{
    Counts counts;
    // With a limit of 0 neither job starts, so both stay in the queue for Dequeue to work on.
    setConfig("concurrent_activities", 0);
    const auto first = add("first"), second = add("second");
    m_scheduler->RunNow(first, false);
    m_scheduler->RunNow(second, false);
    QList<int> states;
    // Bound to the task of first and to the main thread, though Dequeue is called from another
    // one. It comes after RunNow, so the list holds what the removal tells and not the waiting
    // before.
    const core::Subscription listener("task::status", [&](const auto &, int state, const QVariant &) { states << state; },
                                      core::MainThread, first->Task());
    std::thread([&] { EXPECT_TRUE(m_scheduler->Dequeue(first)); }).join();
    EXPECT_FALSE(m_scheduler->Dequeue(first));
    events();
    EXPECT_THAT(states, ElementsAre(core::Stopped));
    EXPECT_THAT(counts, ElementsAre(0, 0, 1, 0));
    setConfig("concurrent_activities", 2);
    EXPECT_THAT(calls, ElementsAre("start second"));
}

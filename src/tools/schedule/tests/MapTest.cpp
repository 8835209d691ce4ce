/*
 * Drives the task map as a user would, with keys, clicks, menu commands and answers to dialogs,
 * and then checks the jobs, the selection, the log and the database. Most steps are followed by
 * events(), because the map and the scheduler catch up through the event loop. Toy tasks stand for
 * the real tools: they run until the test ends or stops them. The last test needs no window
 * contents and puts jobs into different states to try the filter conditions on them.
 */
#include "painted.h"
#include "window.h"
#include <QMenu>
#include <QToolTip>

using namespace Timetabstub;
using scheduler::TaskFilter;
using toys::taskOf;
using testing::ElementsAre, testing::HasSubstr;

TEST_F(Window, AddsRunsAndDeletesATaskByKeys)
{
    open();
    EXPECT_EQ(painted(*map().viewport(), [&] { QTest::keyClick(&map(), Qt::Key_Down); }).boundingRect().left(), 0) << "the frame around a name";
    QTest::keyClick(&map(), Qt::Key_Right);
    // Nothing in this dialog is confirmed, so no job may be left over from it; the second try
    // presses OK.
    inDialog([&] { QTest::keyClick(&map(), Qt::Key_Return); }, [](QDialog &) {});
    EXPECT_EQ(m_jobs->Count(), 0);
    inDialog([&] { QTest::keyClick(&map(), Qt::Key_Return); }, [](QDialog &dialog) { okButton(dialog).click(); });
    const Job job = m_jobs->ByIndex(0);
    ASSERT_TRUE(job);
    ASSERT_THAT(map().selectedTasks(), ElementsAre(job));
    EXPECT_EQ(job->PluginHelper()->Info().name, "Toy");
    EXPECT_THAT(map().currentIndex().data().toString().toStdString(), testing::ContainsRegex("^Once .[0-9]"));

    // Gives the texts of the menu entries that can be used. Disabled ones leave empty strings,
    // whose gaps simplified() closes, so the expected texts name just what is enabled, in menu
    // order.
    const auto usable = [&] {
        events();
        QStringList texts;
        for (const QAction *action : map().taskMenu->actions())
            texts << (action->isEnabled() ? action->text() : "");
        return texts.join(' ').simplified().remove(" Select all tasks");
    };
    EXPECT_EQ(usable(), "Enabled Properties Start Delete");
    command("cmRun").trigger();
    EXPECT_EQ(usable(), "Show in history Stop Pause");
    command("cmPause").trigger();
    EXPECT_EQ(usable(), "Show in history Stop Resume");
    command("cmStop").trigger();
    EXPECT_EQ(usable(), "Enabled Show in history Properties Start Delete");
    // Switching the task off also takes away its next start, which the map shows as "Never".
    command("cmEnabled").trigger();
    EXPECT_EQ(map().currentIndex().data(), "Once (Never)");
    // The question has to mention the history, because that goes with the task.
    inDialog([&] { command("cmDelete").trigger(); }, [](QDialog &box) {
        EXPECT_THAT(static_cast<QMessageBox &>(box).text().toStdString(), HasSubstr("history"));
        answer(QMessageBox::Yes)(box);
    });
    EXPECT_EQ(rows("SELECT COUNT(*) FROM JOBS"), QStringList("0"));
    EXPECT_FALSE(shows(job));
}

TEST_F(Window, HitsOnlyTheTaskThatTheUserChose)
{
    const Job first = add("first", "Toy", true), second = add("second", "Toy", true), beside = add("<beside>", "Other", true);
    open();
    clickOn(beside);
    m_scheduler->RunNow(first, true);
    events();
    // A task that starts elsewhere in the map must not pull the selection to itself, or the next
    // command would hit the wrong one.
    EXPECT_THAT(map().selectedTasks(), ElementsAre(beside));
    command("cmEnabled").trigger();
    EXPECT_TRUE(first->Enabled() && !beside->Enabled());

    // Sends the tooltip event straight to the viewport, at the middle of the job's cell, so no
    // real pointer or waiting is needed. The text is read from QToolTip, which is shared by the
    // whole application; the hint is rich text, so names in it must be escaped.
    const auto hint = [&](const Job &job) {
        const QPoint middle = map().visualRect(map().cellOf(job->JobId())).center();
        QHelpEvent hover(QEvent::ToolTip, middle, middle);
        QApplication::sendEvent(map().viewport(), &hover);
        return QToolTip::text().toStdString();
    };
    EXPECT_THAT(hint(beside), HasSubstr("Profile: &lt;beside&gt;<br>Daily, every 1 day(s)<br>Next run time: Never"));
    {
        // As long as this lock is held, the tool counts as open in a window and the job is queued
        // instead of started. The block's end gives it back.
        const auto window = core::SiteManager()->Locks()->Capture(beside->Site(), beside->PluginHelper(), core::IPluginFormHelper::iid);
        m_scheduler->RunNow(beside, false);
        events();
        EXPECT_THAT(hint(beside), HasSubstr("Queued<br>It starts when you close the window"));
    }

    // The first step up adds "first" to "second", the next reaches the row above them. That row
    // must not join the selection: two tasks and two indexes remain.
    clickOn(second);
    QTest::keyClick(&map(), Qt::Key_Up, Qt::ShiftModifier);
    QTest::keyClick(&map(), Qt::Key_Up, Qt::ShiftModifier); // into the project's row
    EXPECT_THAT(map().selectedTasks(), testing::UnorderedElementsAre(first, second));
    EXPECT_EQ(map().selectionModel()->selectedIndexes().size(), 2);
}

TEST_F(Window, TellsWhatItRefuses)
{
    const Job running = add("running", "Toy", true), locked = add("<locked>", "Toy", true), multi = add("multi", "Multi", true);
    QStringList log;
    // An item comes either as the value or, when the value holds none, as the sender itself.
    const core::Subscription listener("log::messages", [&](const auto &sender, int, const QVariant &value) {
        const auto item = fromVariant<core::ILogItem>(value);
        log << (item ? item : query<core::ILogItem>(sender))->Record().text;
    });
    // Hands over what was logged since the last call and empties the list, so each check sees new
    // messages only. The "|" between them lets a pattern tell one message from the next.
    const auto logged = [&] { return std::exchange(log, {}).join('|').toStdString(); };
    open();
    m_scheduler->RunNow(running, true);
    clickOn(locked);
    command("cmRun").trigger();
    EXPECT_THAT(logged(), testing::AllOf(HasSubstr("Demo project :: Toy :: Toys :: &lt;locked&gt;<br>"),
                                         HasSubstr("scheduler://task-run-error/" + std::to_string(locked->JobId()))));
    // With no activity allowed, none of the selected tasks can start. One message must do for the
    // whole selection rather than one for each task.
    setConfig("concurrent_activities", 0);
    QTest::keyClick(&map(), Qt::Key_A, Qt::ControlModifier);
    inDialog([&] { command("cmRun").trigger(); }, answer(QMessageBox::Yes));
    EXPECT_EQ(log.size(), 1);
    EXPECT_THAT(logged(), HasSubstr("settings://scheduler/general"));
    inDialog([&] { command("cmDelete").trigger(); }, answer(QMessageBox::Yes));
    // The pattern allows exactly two messages, as neither part may contain a "|". The third task,
    // the locked one, is deleted despite the two refusals.
    EXPECT_THAT(logged(), testing::ContainsRegex("^Unable to delete the running[^|]*\\|You cannot delete Dashboard[^|]*$"));
    EXPECT_THAT(definitions(*m_jobs), ElementsAre(running, multi));
}

TEST_F(Window, StartsAllSelectedOneAfterTheOther)
{
    const Job first = add("first", "Toy", true), second = add("second", "Other", true);
    // With a limit of one, the second task has to wait in the queue, which makes the order of
    // starts visible.
    setConfig("concurrent_activities", 1);
    open();
    QTest::keyClick(&map(), Qt::Key_A, Qt::ControlModifier);
    const auto start = [&](QMessageBox::StandardButton button) { inDialog([&] { command("cmRun").trigger(); }, answer(button)); };
    start(QMessageBox::No);
    EXPECT_EQ(first->TaskStatus(), core::Stopped) << "all are still selected when one is meant";
    start(QMessageBox::Yes);
    EXPECT_TRUE(first->TaskStatus() == core::Running && second->IsQueued());
    // The end of the first frees the only place, and the queued one moves up without another
    // command.
    taskOf(first)->end();
    events();
    EXPECT_EQ(second->TaskStatus(), core::Running);

    // Now the second is running, so this time the first has to queue.
    start(QMessageBox::Yes);
    EXPECT_TRUE(first->IsQueued());
    inDialog([&] { command("cmStopAll").trigger(); }, answer(QMessageBox::No));
    EXPECT_TRUE(first->IsQueued() && second->TaskStatus() == core::Running) << "elsewhere these keys save under another name";
    // Stopping the selection has to cover both states: the running task is ended and the queued
    // one leaves the queue. Otherwise the first would start as soon as the place is free.
    command("cmStop").trigger();
    events();
    EXPECT_TRUE(first->TaskStatus() == core::Stopped && second->TaskStatus() == core::Stopped);
    EXPECT_FALSE(first->IsQueued() || second->IsQueued());
}

TEST_F(Window, StartsTheOthersWhenOneCannotBeMade)
{
    const Job missing = add("missing", "Missing", true), sound = add("sound", "Toy", true);
    open();
    inDialog([&] { QTest::keyClick(&map(), Qt::Key_R, Qt::ControlModifier | Qt::ShiftModifier); }, answer(QMessageBox::No));
    events();
    EXPECT_EQ(sound->TaskStatus(), core::Stopped) << "a browser's key to reload sends no client a report unasked";
    // Both ways to start several tasks are tried. The failing one was added first, and its failure
    // must not end the loop over the others.
    for (const char *start : {"cmStartAll", "cmRun"}) {
        missing->SetEnabled(true);
        QTest::keyClick(&map(), Qt::Key_A, Qt::ControlModifier);
        inDialog([&] { command(start).trigger(); }, answer(QMessageBox::Yes));
        events();
        EXPECT_EQ(sound->TaskStatus(), core::Running) << start;
        EXPECT_EQ(missing->LastExitCode(), core::FailedOrCancelled);
        // Ends the run, so that the next round finds this task stopped and can see it start again.
        taskOf(sound)->end();
        events();
    }
    // Two rounds, two failures: each is stored in the history once, with its reason.
    EXPECT_EQ(rows("SELECT COUNT(*) FROM JOBHISTORY WHERE ERROR_MESSAGE = 'the tool is gone'"), QStringList("2"));
}

TEST_F(Window, ComesBackAsItWasLeft)
{
    const Job job = add("folded", "Toy", true), other = add("Main keywords", "Other", true);
    open();
    m_scheduler->RunNow(other, true);
    // Posts progress for the running task, so that the extended view has something to show in the
    // picture.
    core::EventManager()->Channel("task::process")->Post(other->Task(), 40);
    click(*m_window, "cbShowExtended");
    events();
    // Reset only after events(), so that descriptions asked for while the view was being extended
    // don't count.
    toys::descriptions = 0;
    map().grab();
    core::EventManager()->Channel("projects::overpatched")->Post({}, 0);
    events();
    EXPECT_EQ(toys::descriptions, 0) << "neither painting nor another project's end asks for them anew";
    shoot(m_area, "map-extended");
    // Goes to the row above the task and folds it with the space key; the task is then hidden,
    // though no filter is set.
    map().setCurrentIndex(map().cellOf(job->JobId()).parent().siblingAtColumn(1));
    QTest::keyClick(&map(), Qt::Key_Space);
    EXPECT_FALSE(shows(job));
    // Opening again must bring back both the extended view and the folded row, while the row of
    // the other tool stays unfolded.
    open();
    EXPECT_TRUE(in<QCheckBox>(*m_window, "cbShowExtended").isChecked());
    EXPECT_TRUE(!shows(job) && shows(other));

    // A filter that nothing passes puts a page in place of the map. The page must show the typed
    // text literally, not take "<i>" for markup.
    in<QLineEdit>(*m_window, "edFilter").setText("nothing <i>");
    QTest::keyClick(&in(*m_window, "edFilter"), Qt::Key_Return);
    events();
    EXPECT_TRUE(in(*m_window, "hvStubMap").isVisible());
    EXPECT_THAT(pageText(*m_window, "hvStubMap"), HasSubstr("nothing <i>"));
    shoot(m_area, "map-empty");
    // The task is behind a folded row and a filter at this moment. The message must get past both
    // and select it.
    platform::sendMessage(platform::handleOf(m_window), WM_SHOWTASK, job->JobId());
    events();
    EXPECT_THAT(map().selectedTasks(), ElementsAre(job));
    EXPECT_TRUE(map().isVisible());
    // No job has this number, so the window has to say so instead of selecting something else.
    inDialog([&] { platform::sendMessage(platform::handleOf(m_window), WM_SHOWTASK, 999999); }, [](QDialog &box) {
        EXPECT_EQ(static_cast<QMessageBox &>(box).text(), "This task has been deleted.");
        box.accept();
    });
}

TEST_F(Window, KeepsFiltersOfTheUsersOwn)
{
    const Job job = add("task", "Toy", true);
    // The menu is never really shown, so aboutToShow is emitted by hand for entries that are made
    // on that signal. The text has to be exactly that of an entry.
    const auto choose = [&](const QString &text) {
        QMenu *menu = in<QPushButton>(*m_window, "btnProfile").menu();
        Q_EMIT menu->aboutToShow();
        const auto actions = menu->actions();
        (*std::ranges::find(actions, text, &QAction::text))->trigger();
    };
    const auto create = [&](const std::function<void(QDialog &)> &work) {
        inDialog([&] { choose("New filter..."); }, [&](QDialog &naming) {
            naming.findChild<QLineEdit *>()->setText(QString(300, u'B')); // which cuts it to what can be stored
            // The filter's own dialog opens after the one for its name has closed. The timer is
            // set beforehand and fires in the event loop of that next dialog, which is then the
            // active modal one; work is copied because the timer keeps it.
            QTimer::singleShot(0, qApp, [work] { work(*qobject_cast<QDialog *>(QApplication::activeModalWidget())); });
            naming.accept();
        });
    };
    open();
    EXPECT_EQ(in<QPushButton>(*m_window, "btnProfile").text(), "All tasks");
    create([](QDialog &dialog) { dialog.reject(); });
    // Seven is the count without any filter of the user's own. A cancelled one must not be stored,
    // and deleting the own one at the end leads back to seven.
    EXPECT_EQ(scheduler::readFilters().size(), 7);
    // A condition that is switched on without a choice below it is refused: the dialog stays open
    // with a warning until "running" is ticked.
    create([](QDialog &dialog) {
        click(dialog, "byprocessstatus");
        okButton(dialog).click();
        EXPECT_TRUE(in(dialog, "lbWrong").isVisible());
        shoot(dialog, "filter");
        click(dialog, "running");
        okButton(dialog).click();
    });
    EXPECT_FALSE(shows(job));
    open();
    EXPECT_FALSE(shows(job));
    // The filter follows the status by itself: the task appears when it starts and vanishes when
    // it ends.
    m_scheduler->RunNow(job, true);
    EXPECT_TRUE(shows(job));
    taskOf(job)->end();
    EXPECT_FALSE(shows(job));
    inDialog([&] { choose("Delete filter..."); }, answer(QMessageBox::Yes));
    EXPECT_TRUE(shows(job));
    EXPECT_EQ(scheduler::readFilters().size(), 7);
}

TEST_F(Window, FiltersJudgeTasks)
{
    const Job failed = add("failed"), running = add("running"), queued = add("queued"), expired = add("expired"), off = add("off");
    m_scheduler->RunNow(failed, true);
    taskOf(failed)->end(core::Failed);
    events();
    // Leaves one place, taken by "running", so that "queued" stays in the queue.
    setConfig("concurrent_activities", 1);
    m_scheduler->RunNow(running, true);
    m_scheduler->RunNow(queued, false);
    makeDue(expired);
    off->SetEnabled(false);
    off->SetPublishing(true);
    WriteJobMail(failed->JobId(), {.enable = true});
    // Has mail settings, but switched off: a stored row alone must not pass the e-mail filter.
    WriteJobMail(running->JobId(), {});
    // A choice counts only when its group is switched on: enabled without bytaskstatus lets all
    // five pass. Within a group one match is enough, as with running or queued. Groups must all
    // agree: the last case drops "off" as not enabled and "failed" as already started.
    const struct { TaskFilter filter; const char *passing; } cases[] = {
        {{.enabled = true}, "failed running queued expired off"},
        {{.bytaskstatus = true, .notenabled = true}, "off"},
        {{.byprocessstatus = true, .notrunning = true}, "failed queued expired off"},
        {{.byprocessstatus = true, .running = true, .queued = true}, "running queued"},
        {{.bypublish = true, .publish = true}, "off"},
        {{.byresult = true, .warnings = true, .expired = true}, "failed expired"},
        {{.byemail = true, .emailenabled = true}, "failed"},
        {{.bytaskstatus = true, .enabled = true, .byresult = true, .neverstarted = true}, "running queued expired"},
    };
    for (const auto &c : cases) {
        QStringList passing;
        // Those that don't pass add an empty string, which simplified() removes below; the rest
        // keep the order in which they were added.
        for (const Job &job : definitions(*m_jobs))
            passing << (c.filter.passes(*job, mailingJobs()) ? taskOf(job)->TaskConfig().name : "");
        EXPECT_EQ(passing.join(' ').simplified(), c.passing);
    }
}

/*
 * Checks what the journal stores when windows open, switch and close, when tasks pause, when the
 * clock jumps and when the database refuses. The tests cause the events, let time pass by hand and
 * compare rows as text: tool, project, 1 for a window or 2 for a task, and milliseconds. Rows come
 * in the order of their ID, so a window that opened first can still come last. The later tests
 * turn to single notes, deleted projects and the text of the statistics.
 */
#include "Crawlcommon/ScannerConsts.h"
#include "Recorded.h"
#include "core/Extensions.h"
#include "errors.h"
#include "platform/system/Files.h"

using namespace recorded;
using testing::ElementsAre;

// Being recorded is enough to have notes: Audit and Ranking carry no mark for them and are listed
// all the same. A tracking mark of "False" wins over the notes mark, so Silent gets neither notes
// nor an image.
TEST_F(Journal, KnowsTheToolsByTheirDescriptors)
{
    const auto helper = query<IJournalHelper>(core::Core()->Find("journal.helper"));
    EXPECT_THAT(helper->GetPluginNames(IJournalHelper::Tracked), ElementsAre("Audit", "Ranking"));
    EXPECT_THAT(helper->GetPluginNames(IJournalHelper::WithNotes), ElementsAre("Audit", "Mailer", "Ranking"));
    // The same tool is found whatever the case of its name.
    EXPECT_EQ(helper->ImageIndexByCaption("Mailer"), helper->ImageIndex("MAILER"));
    EXPECT_FALSE(core::GlobalImageLists()->Get("journal.images")->image(helper->ImageIndex("Report")).isNull());
    EXPECT_EQ(helper->ImageIndex("Silent"), -1);
    EXPECT_TRUE(m_journal->AllowsNotes(ToolWindow::open("Mailer")));
    EXPECT_FALSE(m_journal->AllowsNotes(ToolWindow::open("Silent")));
    EXPECT_TRUE(m_journal->GetTaskManager()->GetTasks().isEmpty());
}

// Both windows share one record for Alder, from the opening of the first until the last has left:
// 2000 + 3000 = 5000, not 5000 and 3000. The switch starts a record for Birch, which runs on
// through Audit's 7000.
TEST_F(Journal, RecordsWindowsOncePerProject)
{
    const auto first = ToolWindow::open("Ranking", Alder);
    pass(2000);
    const auto second = ToolWindow::open("Ranking", Alder);
    pass(3000);
    first->switchTo(Birch);
    second->close();
    work("Audit", NoProject, 7000);
    end(); // with the first still open
    EXPECT_THAT(records(), ElementsAre("Ranking 2 1 5000", "Audit -1 1 7000", "Ranking 3 1 7000"));
}

// Each save updates the row of the open record instead of adding one, so the single row grows from
// 2000 to 4000 and, on closing, to 5000.
TEST_F(Journal, SavesOpenRecordsForAProgramThatIsKilled)
{
    const auto window = ToolWindow::open("Ranking", Alder);
    for (const char *saved : {"Ranking 2 1 2000", "Ranking 2 1 4000"}) {
        pass(2000);
        m_journal->GetTaskManager()->SaveAll(m_now);
        EXPECT_THAT(records(), ElementsAre(saved));
    }
    pass(1000);
    window->close();
    EXPECT_THAT(records(), ElementsAre("Ranking 2 1 5000"));
}

// The window is used from 16:00 to 17:00 and from 9:00 to 11:00 the next day. Without a limit that
// makes a row of 60 minutes and one of 120, and the night counts in neither. With the limit the
// first row stops at 35 minutes, 2100000 ms, and the second day adds nothing.
TEST_F(Journal, GivesEachDayItsHoursThoughTheWindowStaysOpen)
{
    for (const bool limited : {false, true}) {
        execute("DELETE FROM JOBS");
        JournalConfig{.time_limit = limited}.write();
        setClock("2026-03-10 16:00");
        const auto window = ToolWindow::open("Ranking", Alder);
        pass(60 * Minute);
        setClock("2026-03-11 09:00"); // the computer slept
        m_journal->GetTaskManager()->SaveAll(m_now);
        pass(120 * Minute);
        m_journal->GetTaskManager()->SaveAll(m_now);
        window->close();
        if (limited)
            EXPECT_THAT(records(), ElementsAre("Ranking 2 1 2100000"));
        else
            EXPECT_THAT(records(), ElementsAre("Ranking 2 1 3600000", "Ranking 2 1 7200000"));
    }
}

// A jump within one day splits the record too. FINISH_TIME divided by 60000 gives minutes since
// midnight: 600 is 10:00, the end of the work before the jump, and 750 is 12:30.
TEST_F(Journal, WorkAfterASleepOfTheMachineEndsWhenItEnded)
{
    const auto window = ToolWindow::open("Ranking", Alder); // at 9:00
    pass(60 * Minute);
    m_journal->GetTaskManager()->SaveAll(m_now);
    setClock("2026-03-10 12:00");
    m_journal->GetTaskManager()->SaveAll(m_now);
    pass(30 * Minute);
    m_journal->GetTaskManager()->SaveAll(m_now);
    window->close();
    EXPECT_THAT(select("SELECT FINISH_TIME / 60000 FROM JOBS ORDER BY JOB_ID"), ElementsAre("600", "750")); // 10:00 and 12:30
}

TEST_F(Journal, KeepsToItsLimits)
{
    // A written value of 0 means no row at all. start_shift drops short work but isn't taken off
    // longer work: 59600 is stored whole. The limit cuts 120 minutes to 35, with a
    // start_shift_value of 60 as well, and time_limit_value does nothing while time_limit is off.
    const struct { JournalConfig config; int spent, written; } cases[] = {
        {{}, 400, 0},
        {{}, 600, 600},
        {{.start_shift = true}, 59400, 0},
        {{.start_shift = true}, 59600, 59600},
        {{.time_limit = true}, 120 * Minute, 35 * Minute},
        {{.start_shift = true, .start_shift_value = 60, .time_limit = true}, 120 * Minute, 35 * Minute},
        {{.time_limit_value = 1}, 120 * Minute, 120 * Minute},
    };
    for (const auto &c : cases) {
        execute("DELETE FROM JOBS");
        c.config.write();
        work("Audit", Alder, c.spent);
        // Joined without a separator, so a second row would spoil the comparison as surely as a
        // wrong one.
        EXPECT_EQ(records().join(""), c.written ? "Audit 2 1 " + QString::number(c.written) : "") << c.spent;
    }
}

// The task runs for 1000, rests for 2000 and runs for 4000. Normally each run is a record of its
// own; with ignore_schedule_pause the rest counts as work, 1000 + 2000 + 4000 = 7000.
TEST_F(Journal, RecordsTasksAroundTheirPauses)
{
    const struct { JournalConfig config; QStringList written; } cases[] = {
        {{}, {"Audit 2 2 1000", "Audit 2 2 4000"}},
        {{.ignore_schedule_pause = true}, {"Audit 2 2 7000"}},
        {{.log_scheduled_task = false}, {}},
    };
    for (const auto &c : cases) {
        execute("DELETE FROM JOBS");
        c.config.write();
        const auto task = newTask("Audit", Alder);
        task->Start();
        pass(1000);
        task->Pause();
        pass(2000);
        task->Continue();
        pass(4000);
        task->end();
        EXPECT_EQ(records(), c.written);
    }
}

// The task on Alder adds no row, as the open window already counts that time. The one on Birch is
// another project's and gets its own 2000, while the window goes on to 4000.
TEST_F(Journal, CountsATaskOfAnOpenWindowOnce)
{
    const auto window = ToolWindow::open("Audit", Alder);
    for (const int project : {Alder, Birch}) {
        const auto task = newTask("Audit", project);
        task->Start();
        pass(2000);
        task->end();
    }
    window->close();
    EXPECT_THAT(records(), ElementsAre("Audit 3 2 2000", "Audit 2 1 4000"));
}

// A job's run is recorded beside the open window of the same tool and project, unlike the bare
// task in the test before. Its comments become a note unless they are blank or use_task_comment is
// off.
TEST_F(Journal, TakesTheCommentsOfScheduledTasks)
{
    const auto scheduler = core::manager<Timetabstub::IScheduler>("Timetabler");
    const auto job = toys::addJob("nightly", "Audit", core::SiteManager()->ById(Birch));
    const auto window = ToolWindow::open("Audit", Birch);
    const auto run = [&](const QString &comments) {
        job->SetComments(comments);
        job->Task()->Start();
        pass(1000);
        toys::taskOf(job)->end();
    };
    run(" \n");
    run(" For the client ");
    JournalConfig{.use_task_comment = false}.write();
    run("Not wanted");
    // The query puts no space between TASK_TYPE and NOTE_DATA. The one before "For" belongs to the
    // note, which is stored untrimmed.
    EXPECT_THAT(select("SELECT PROJECT_ID || ' ' || TASK_TYPE || NOTE_DATA FROM JOB_NOTES"), ElementsAre("3 2 For the client "));
    EXPECT_EQ(records(), QStringList(3, "Audit 3 2 1000")) << "though the tool's window is open";
    scheduler->Shutdown();
    // The registry is shared by the whole process, so the scheduler is taken out for the tests
    // that follow.
    core::Core()->Register("Timetabler", {});
}

// Switching off writes the open record at once, with 2000. Switching on again doesn't resume it,
// so the 9000 after that are lost to both windows. The listener hears nothing of the window opened
// in between, but does hear both closings.
TEST_F(Journal, WritesOpenRecordsOnceWhenSwitchedOff)
{
    QStringList told;
    const core::Subscription listener(JournalChannel, [&](const auto &, int code, const QVariant &value) {
        told << QString::number(code) + (fromVariant<IJournalTask>(value) ? " record" : " event");
    }, core::PosterThread, m_journal);
    const auto window = ToolWindow::open("Ranking", Alder);
    pass(2000);
    m_journal->SetActive(false);
    const auto unseen = ToolWindow::open("Audit", Alder);
    m_journal->SetActive(true);
    pass(9000);
    window->close();
    unseen->close();
    EXPECT_THAT(records(), ElementsAre("Ranking 2 1 2000"));
    EXPECT_THAT(told, ElementsAre("1 event", "2 record", "2 event", "2 event"));
}

// The refused record waits in the journal and is stored with its own 2000; the hour in between is
// added to neither row.
TEST_F(Journal, WritesLaterWhatItCouldNot)
{
    refuse("JOBS", true);
    work("Audit", Alder, 2000);
    refuse("JOBS", false);
    pass(60 * Minute);
    work("Audit", Alder, 3000);
    EXPECT_THAT(records(), ElementsAre("Audit 2 1 2000", "Audit 2 1 3000"));
}

TEST_F(Journal, LeavesADamagedFileAlone)
{
    const QString file = JournalDatabase()->file();
    // The journal has to let go of the file before its bytes are read and replaced.
    end();
    const QByteArray sound = platform::readFile(file), damaged = QByteArray(2048, 'x') + sound.mid(2048);
    platform::writeFile(file, damaged);
    start();
    EXPECT_FALSE(m_journal->IsReady());
    EXPECT_TRUE(core::LogManager()->Text().contains("No working time is recorded"));
    work("Audit", Alder, 2000);
    end();
    EXPECT_TRUE(platform::readFile(file) == damaged);
    // Later tests use the same database file, so its former bytes go back once the journal has
    // ended.
    platform::writeFile(file, sound);
}

// Edit and Delete need a stored note, Add one that isn't stored yet. An empty text is ignored by
// SetText, so "kept" is what gets saved.
TEST_F(Journal, NotesAreNewOrStored)
{
    const auto note = m_journal->GetNotesManager()->GetFactory()->NewNote(core::PluginManager()->ByName("Audit"), Alder, Manual);
    EXPECT_EQ(errorOf([&] { note->Edit(); }), "Note is absent in DB");
    note->SetText("kept");
    note->SetText("");
    query<IJournalNoteStore>(note)->Save();
    EXPECT_THAT(notes(), ElementsAre("kept"));
    EXPECT_EQ(errorOf([&] { note->Add(); }), "Note already present in DB");
    note->Delete();
    EXPECT_THAT(notes(), ElementsAre());
    EXPECT_EQ(errorOf([&] { note->Delete(); }), "Note is absent in DB");
}

TEST_F(Journal, ForgetsADeletedProjectWholeOrNotAtAll)
{
    for (const int project : {Alder, Birch, NoProject}) {
        work("Audit", project, 1000);
        post(ToolWindow::open("Mailer", project), NoteGiven, project);
    }
    const auto collector = core::create<core::IGarbageCollector>(core::PluginManager()->ByName("journal"));
    // The trigger makes the deletion of notes fail. Birch's record must then survive as well, so
    // both tables have to be cleared in one transaction.
    execute("CREATE TRIGGER STAYS FOR JOB_NOTES BEFORE DELETE AS BEGIN EXCEPTION IDENT; END");
    EXPECT_THROW(collector->CollectGarbage("3"), Exception);
    execute("DROP TRIGGER STAYS");
    // Only "2" names a project to forget: "-1" leaves the work without a project alone, and "abc"
    // is no number.
    for (const char *project : {"2", "-1", "abc"})
        collector->CollectGarbage(project);
    EXPECT_THAT(records(), ElementsAre("Audit 3 1 1000", "Audit -1 1 1000"));
    EXPECT_THAT(notes(), ElementsAre("3", "-1"));
}

// A period may count as complete before its last day is over: a day from 17:00, the week of 16 to
// 22 March from Friday the 20th, April from the 22nd. One minute or hour earlier the range still
// ends one period before. The record of 10 March lies within every range.
TEST_F(Journal, StatisticsEndWithTheLastCompletePeriod)
{
    using enum IJournalStatistic::Period;
    work("Audit", Alder, 1000);
    const struct { const char *now; int period, count; const char *header; } cases[] = {
        {"2026-03-12 16:59", Daily, 7, "05.03.2026-11.03.2026 (daily,7"},
        {"2026-03-12 17:00", Daily, 7, "06.03.2026-12.03.2026 (daily,7"},
        {"2026-03-19 23:00", Weekly, 2, "02.03.2026-15.03.2026 (weekly,2"},
        {"2026-03-20 00:00", Weekly, 2, "09.03.2026-22.03.2026 (weekly,2"},
        {"2026-04-21 23:00", Monthly, 2, "01.02.2026-31.03.2026 (monthly,2"},
        {"2026-04-22 00:00", Monthly, 2, "01.03.2026-30.04.2026 (monthly,2"},
    };
    for (const auto &c : cases) {
        setClock(c.now);
        const QString text = query<IJournalStatisticSource>(m_journal)->NewStatistic()->Compute(c.period | Force, c.count);
        // The header has a comma of its own, in "daily,7", and comes back whole because it is
        // quoted.
        EXPECT_EQ(Crawlcommon::SplitCommaText(text).value(0), QString("Period: %1/<none>)").arg(c.header)) << c.now;
    }
}

// Audit's work starts at 23:59 and ends after midnight, yet belongs wholly to the first day. Its
// 120900 ms are given as 120 seconds, cut and not rounded. Ranking's task starts after midnight
// and so falls into period 2.
TEST_F(Journal, StatisticsGoOnAfterWhatWasReported)
{
    using enum IJournalStatistic::Period;
    setClock("2026-03-10 23:59");
    work("Audit", Alder, 2 * Minute + 900);
    const auto task = newTask("Ranking", Birch);
    task->Start();
    pass(5000);
    task->end();
    setClock("2026-03-11 18:00");
    const auto statistic = query<IJournalStatisticSource>(m_journal)->NewStatistic();
    for (const char *wrong : {"", "1", "\"2026-03-10 10:00:00\",1,1", "never,1"})
        EXPECT_FALSE(statistic->SetBreakPoint(wrong)) << wrong;
    // The text itself contains a bracket followed by a quote, which would end a plain raw string;
    // hence the "-" delimiter.
    EXPECT_EQ(statistic->Compute(Daily, 2), R"-("Period: 10.03.2026-11.03.2026 (daily,2/<none>)","period.num,plugin,ui.count,ui.time,)-"
                                            R"(schd.count,schd.time","1,Audit,1,120,0,0","2,Ranking,0,0,1,5")");
    // The first day now counts as reported. Of the seven days asked for only 11 March is left, and
    // the numbering of periods starts again at 1.
    EXPECT_TRUE(statistic->SetBreakPoint("\"2026-03-10 23:59:59\",1"));
    EXPECT_THAT(Crawlcommon::SplitCommaText(statistic->Compute(Daily, 7)),
                ElementsAre("Period: 11.03.2026-11.03.2026 (daily,1/23:59:59 10.03.2026)", testing::_, "1,Ranking,0,0,1,5"));
    // An empty break point stands for the end of what was last computed. It was refused above,
    // when nothing had been computed, and now gives the end of 11 March. After that there is
    // nothing new to tell unless Force is set.
    EXPECT_TRUE(statistic->SetBreakPoint(""));
    EXPECT_EQ(statistic->Compute(Daily, 7), "");
    EXPECT_EQ(statistic->GetBreakPoint(), "\"2026-03-11 23:59:59\",1");
    EXPECT_NE(statistic->Compute(Daily | Force, 7), "");
}

/*
 * Runs tasks through the scheduler, opens the window and compares the cells of its session and
 * message trees with what the tasks said. Other tests skip the window: they put rows into the
 * database or let a thread write them, and check what readSessions() and readMessages() return.
 * The period selector is checked without a window or a database, since a given date is enough for
 * it.
 */
#include "SmallFiles.h"
#include "scheduler/HistoryTrees.h"
#include "scheduler/periodSelector.h"
#include "window.h"
#include <QTabWidget>
#include <thread>

using namespace scheduler;
using toys::taskOf;
using testing::HasSubstr;

// Only top-level rows are read, since index() gets no parent. A tree without rows gives an empty
// list.
static QStringList column(const QWidget &window, const char *tree, int column)
{
    const QAbstractItemModel &model = *in<QTreeView>(window, tree).model();
    QStringList texts;
    for (int row = 0; row < model.rowCount(); ++row)
        texts << model.index(row, column).data().toString();
    return texts;
}

TEST_F(Window, FollowsARunInTheHistory)
{
    const Job job = add("live", "Toy", true);
    open();
    in<QTabWidget>(*m_window, "pcMenu").setCurrentIndex(1);
    EXPECT_THAT(pageText(*m_window, "hvStubHistory"), HasSubstr("only while Sorvane does"));
    shoot(m_area, "history-empty");
    // Polls while events are handled, because the trees follow a run with a delay; it gives false
    // when the texts haven't come before Qt's time limit.
    const auto comes = [&](const char *tree, int index, const QStringList &texts) {
        return QTest::qWaitFor([&] { return column(*m_window, tree, index) == texts; });
    };
    m_scheduler->RunNow(job, true);
    // The tree shows plain text: the tags go and the entity becomes a bare "&".
    taskOf(job)->say(4, "Page <b>1</b> &amp; 2");
    EXPECT_TRUE(comes("trSessions", 2, {"(running)"}));
    const QString longOne = QString("The server has refused the request. ").repeated(8).trimmed();
    taskOf(job)->say(2, longOne);
    EXPECT_TRUE(comes("trDetails", 1, {"Page 1 & 2", longOne}));
    taskOf(job)->end(core::Failed);
    events();
    // Another name tells the second run from the first, whose row must keep "live".
    taskOf(job)->TaskConfig().name = "next";
    m_scheduler->RunNow(job, true);
    EXPECT_TRUE(comes("trSessions", 5, {"Toys, next", "Toys, live"}));
    EXPECT_EQ(column(*m_window, "trDetails", 1).size(), 2) << "the focus stays";
    shoot(m_area, "history");

    click(*m_window, "cbErrorsOnly");
    open();
    clickOn(job);
    // The running session has no error, so the filter hides it. "No" leaves the list filtered;
    // "Yes" must reach the session nevertheless, and it has said nothing yet, hence no details.
    inDialog([&] { command("cmSyncHistory").trigger(); }, answer(QMessageBox::No));
    EXPECT_EQ(column(*m_window, "trSessions", 5), QStringList("Toys, live"));
    inDialog([&] { command("cmSyncHistory").trigger(); }, answer(QMessageBox::Yes));
    EXPECT_EQ(static_cast<SessionsTree &>(in(*m_window, "trSessions")).focusedSession(), job->SessionId());
    EXPECT_EQ(column(*m_window, "trDetails", 1), QStringList());
}

TEST_F(Window, NarrowsTheHistory)
{
    const QDate day = QDate::currentDate();
    const int here = add("here", "Toy", true)->JobId(), elsewhere = add("elsewhere")->JobId();
    // The rows get the numbers 1 to 4 in this order. By day, the newest first, that is 2 (today),
    // 3, 1, 4, which is the "2314" expected without a filter.
    const struct { int job, daysAgo, exitCode; const char *clients; } sessions[] = {
        {here, 2, 1, "~11~"}, {elsewhere, 0, 2, "~5~1~"}, {here, 1, 3, ""}, {elsewhere, 3, 4, ""}};
    for (int id = 0; const auto &each : sessions) {
        execute(QString("INSERT INTO JOBSESSIONS (SESSION_ID, SCHEDULE_ID, START_DATE, START_TIME, EXIT_CODE, SEND_CLIENTS_ID)"
                        " VALUES (%1, %2, %3, 0, %4, '%5')")
                    .arg(++id).arg(each.job).arg(Timetabstub::TimeStamp{day}.day() - each.daysAgo).arg(each.exitCode).arg(each.clients));
    }
    for (const auto &[session, level] : {std::pair(1, 4), {2, 3}}) // information, a warning
        execute(QString("INSERT INTO JOBHISTORY (SESSION_ID, ERROR_LEVEL) VALUES (%1, %2)").arg(session).arg(level));
    // Client "1" must match the whole number between the tildes: "~5~1~" passes, "~11~" doesn't.
    // Both ends of a range count, so two days ago to yesterday gives 3 and 1. Of the four,
    // errorsOnly drops just session 1.
    const struct { SessionFilter filter; const char *ids; } cases[] = {
        {{}, "2314"},
        {{.project = 1}, "31"},
        {{.client = "1"}, "2"},
        {{.from = day.addDays(-2), .to = day.addDays(-1)}, "31"},
        {{.project = 1, .errorsOnly = true}, "3"},
        {{.errorsOnly = true}, "234"},
    };
    for (const auto &c : cases) {
        QString ids;
        for (const Session &session : readSessions(c.filter))
            ids += QString::number(session.id);
        EXPECT_EQ(ids, c.ids);
    }
}

TEST_F(Window, MissesNoMessageThatIsStoredWhileItReads)
{
    constexpr size_t count = 3000;
    const Job job = add("talker");
    const int session = m_scheduler->RunNow(job, true);
    const std::jthread talker([task = taskOf(job)] {
        for (size_t i = 1; i <= count; ++i) {
            task->say(4, QString::number(i));
            std::this_thread::yield();
        }
    });
    platform::Transaction transaction(Timetabstub::SchedulerDatabase(), platform::Transaction::Read);
    size_t read = 0;
    SessionMessage last;
    // Each round asks for at most 250 messages after the last one read. An empty answer keeps that
    // position, so a message skipped or read twice would make the sum differ from 3000.
    for (const QDeadlineTimer limit(60000); last.html.toULong() < count && !limit.hasExpired();) {
        const auto more = readMessages(transaction, session, last.id, 250);
        read += more.size();
        last = more.empty() ? last : more.back();
    }
    EXPECT_EQ(read, count);
}

TEST_F(Window, KeepsNoTaskWaitingAfterAFailedWrite)
{
    const int job = add("live")->JobId();
    open();
    {
        // The block ends before the next add(), so that only something left over from the failed
        // write could hold it up.
        const SmallFiles full(20'000);
        EXPECT_THROW(Timetabstub::WriteJobMail(job, {}), platform::DatabaseError);
    }
    add("next"); // would have waited for ever
}

TEST(Periods, GiveTheirDays)
{
    const QDate today(2026, 2, 15); // a Sunday
    // Weeks begin on Monday, here the 9th. The spans of months count the current one: three months
    // back from February begin on 1 December, six on 1 September.
    const QDate firstDays[] = {{}, today, {2026, 2, 9}, {2026, 2, 1}, {2025, 12, 1}, {2025, 9, 1}, {2026, 1, 1}, {}};
    TPeriodSelector period;
    for (int kind = 0; kind < 8; ++kind) { // the last one is a custom range that isn't there
        period.SelectPeriod(kind);
        EXPECT_EQ(period.GetRange(today).from, firstDays[kind]) << kind;
    }
    // Five are kept, so after day 6 the list is 6 5 4 3 2. Picking 4 again moves it to the front
    // instead of adding it twice: 4 6 5 3 2. The quotes and commas in the captions must survive
    // saving.
    for (const int day : {1, 2, 3, 4, 5, 6, 4})
        period.SelectRange({{2026, 1, day}, {2026, 1, day + 1}, QString("\"%1\", January").arg(day)});
    TPeriodSelector again;
    again.LoadCustomRanges(period.SaveCustomRanges());
    QString captions;
    for (int kind = 7; kind <= 12; ++kind) {
        again.SelectPeriod(kind);
        captions += again.GetRange().caption.remove(", January");
    }
    EXPECT_EQ(captions, R"("4""6""5""3""2"Any)");
    again.SelectPeriod(8);
    EXPECT_EQ(again.GetRange().to, QDate(2026, 1, 7));
}

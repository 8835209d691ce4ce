/*
 * Drives the calendar widgets as a user would, with keys, clicks and typed dates, and compares the
 * dates they end up with. The DayCalendar tests share a calendar whose filter permits four days
 * and which starts on the third. The PeriodFrame tests make their own frames and check periods,
 * limits and the order of the focus. Child widgets are found by object name, so renaming one in
 * the frames breaks these tests.
 */
#include "shown.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqStCalendar/uSelectedDate.h"
#include <QAction>
#include <QApplication>
#include <QBoxLayout>
#include <QCalendarWidget>
#include <QDateEdit>
#include <QMenu>
#include <QPushButton>
#include <QSignalSpy>
#include <QTableView>
#include <QTimer>
#include <QToolButton>

using namespace zqStCalendar;
using namespace zqSTDateFrame;

namespace {

// Must stay in ascending order: the filter takes its ends and neighbours from the list, and the
// tests name days by index, from 0 for 2 March to 3 for 11 May.
const QList<QDate> scans{{2026, 3, 2}, {2026, 4, 20}, {2026, 5, 4}, {2026, 5, 11}};

class ScanDays : public Object<IDateFilter>
{
    bool testDate(QDate date) const override { return scans.contains(date); }
    QDate StartDate() const override { return scans.first(); }
    QDate FinishDate() const override { return scans.last(); }
    // The second argument of value() is returned past either end, so the last scan is its own
    // successor: 20 April leads to 4 May, 11 May to 11 May. A day without a scan also comes back
    // unchanged.
    QDate calcNextDate(QDate date) const override { return testDate(date) ? scans.value(scans.indexOf(date) + 1, date) : date; }
    QDate calcPrevDate(QDate date) const override { return testDate(date) ? scans.value(scans.indexOf(date) - 1, date) : date; }
};

class DayCalendar : public Skinned
{
protected:
    DayCalendar()
    {
        calendar->getDayPeriod()->setFilter(std::make_shared<ScanDays>());
        // The tests start on 4 May, with two scans before it and one after.
        calendar->setCurrentDate(scans[2]);
    }
    // Must be declared before the two members below, which are initialised from it.
    Tfrm_SelectedDate frame;
    const Ref<ICalendar> calendar = frame.getICalendar();
    QCalendarWidget *const grid = frame.findChild<QCalendarWidget *>("Days");
};

TEST_F(DayCalendar, KeysGoFromScanToScan)
{
    // Each step starts where the one before ended. Down on the last scan stays there. PageUp from
    // 4 May passes over 20 April to 2 March, since a month back is 4 April and 2 March is the
    // nearest scan before that.
    const struct { Qt::Key key; int scan; } steps[] = {{Qt::Key_Right, 3}, {Qt::Key_Down, 3}, {Qt::Key_Left, 2}, {Qt::Key_PageUp, 0},
        {Qt::Key_End, 3}, {Qt::Key_Home, 0}};
    // Created after the fixture has set its date, so that change is not counted.
    const QSignalSpy changes(&frame, &Tfrm_SelectedDate::OnChange);
    for (const auto &[key, scan] : steps) {
        QTest::keyClick(grid->findChild<QTableView *>(), key);
        EXPECT_EQ(calendar->getCurrentDate(), scans[scan]) << key;
    }
    // Six keys give five changes, because Down moved nothing.
    EXPECT_EQ(changes.size(), 5);
}

TEST_F(DayCalendar, ActionsEndAtTheEarliestDayOffered)
{
    // Leaves out 2 March, so 20 April becomes the earliest day and one step back from 4 May must
    // disable the action.
    query<ICalendarControl>(calendar)->setConstrainStart({2026, 4, 1});
    QAction *const previous = frame.getCalendar()->getPrevPeriod();
    previous->trigger();
    EXPECT_EQ(calendar->getCurrentDate(), scans[1]);
    EXPECT_FALSE(previous->isEnabled());
    // Beyond the last scan there is nothing to go forward to, while going back must land on 11
    // May.
    calendar->setCurrentDate({2026, 8, 1}); // no scan's day
    EXPECT_FALSE(frame.getCalendar()->getNextPeriod()->isEnabled());
    previous->trigger();
    EXPECT_EQ(calendar->getCurrentDate(), scans[3]);
}

TEST_F(DayCalendar, OtherDaysAreRefusedWhetherClickedOrTyped)
{
    const auto edit = frame.findChild<QDateEdit *>();
    // 5 May has no scan, so the selection must return to 4 May.
    grid->setSelectedDate({2026, 5, 5});
    EXPECT_EQ(grid->selectedDate(), scans[2]);
    edit->setDate({2026, 5, 6});
    // Has the frame take up the date in the edit; a refused one is replaced there by the current
    // date.
    frame.Change();
    EXPECT_EQ(edit->date(), scans[2]);
    edit->setDate(scans[0]);
    frame.Change();
    EXPECT_EQ(calendar->getCurrentDate(), scans[0]);
    // A day accepted from the edit must reach the grid too.
    EXPECT_EQ(grid->selectedDate(), scans[0]);
}

using PeriodFrame = Skinned;

TEST_F(PeriodFrame, TabReachesEveryControlOfBothCalendars)
{
    QWidget window;
    const auto layout = new QVBoxLayout(&window);
    layout->addWidget(new Tfrm_SelectedDate);
    layout->addWidget(new Tfrm_MonDate);
    window.show();
    // Without an active window no widget has the focus and the keys would go nowhere.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window, 60'000));
    for (const char *name : {"edDate", "Days", "Periods", "btnPrev", "DateBox", "btnNext"}) {
        const QWidget *const focused = QApplication::focusWidget();
        // The focus may sit on a child inside the named control.
        EXPECT_TRUE(window.findChild<QWidget *>(name)->isAncestorOf(focused)) << name;
        // A date edit moves through day, month and year before Tab leaves it, so up to three
        // presses are made; any other control is left at the first.
        for (int part = 0; part < 3 && focused == QApplication::focusWidget(); ++part) // of a date
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    }
}

// The end is the first day after the period. Sunday 3 May 2026 belongs to the week from 27 April
// when weeks start on Monday, and starts a new one when they start on Sunday.
TEST_F(PeriodFrame, PeriodsHoldTheirDate)
{
    const struct { TDateTypePeriod kind; bool monday; QDate start, end; const char *text; } cases[] = {
        {tdDay, true, {2026, 5, 3}, {2026, 5, 4}, nullptr},
        {tdWeek, true, {2026, 4, 27}, {2026, 5, 4}, nullptr},
        {tdWeek, false, {2026, 5, 3}, {2026, 5, 10}, nullptr},
        {tdMonth, true, {2026, 5, 1}, {2026, 6, 1}, "May 2026"},
        {tdYear, true, {2026, 1, 1}, {2027, 1, 1}, "2026"},
    };
    for (const auto &c : cases) {
        Tfrm_MonDate frame;
        frame.SetIsStartWeekMonday(c.monday);
        // Set by name, which checks the Qt property along with the setter.
        frame.setProperty("TypePeriod", c.kind);
        frame.SetDateStart({2026, 5, 3}); // a Sunday
        EXPECT_EQ(frame.DateStart(), c.start) << c.kind;
        EXPECT_EQ(frame.DateEnd(), c.end) << c.kind;
        EXPECT_TRUE(!c.text || frame.Text() == c.text) << frame.Text().toStdString();
    }
}

// Day and month are selected separately. The day of 2020 is moved up to the minimum, 31 March
// 2026, and setting dates and limits from code sends no DateChange.
TEST_F(PeriodFrame, EachKindKeepsItsSelectionWithinTheLimits)
{
    Tfrm_MonDate frame;
    const QSignalSpy changes(&frame, &Tfrm_MonDate::DateChange);
    frame.SetSelectedDay({2020, 1, 1});
    frame.SetSelectedMonth({2026, 4, 30});
    frame.SetMinDate({2026, 3, 31});
    frame.SetMaxDate({2026, 5, 1});
    EXPECT_EQ(frame.DateStart(), QDate(2026, 3, 31));
    EXPECT_EQ(changes.size(), 0);

    frame.PeriodAction(tdMonth)->trigger();
    const auto next = frame.findChild<QToolButton *>("btnNext");
    next->click();
    // May is the month of the latest date allowed, so there is no next one.
    EXPECT_FALSE(next->isEnabled());
    QMenu *const menu = frame.findChild<QPushButton *>("DateBox")->menu();
    // Announces the menu without opening it; its three entries are March, April and May.
    Q_EMIT menu->aboutToShow();
    ASSERT_EQ(menu->actions().size(), 3);
    menu->actions().first()->trigger();
    // March is offered although the minimum is its last day, and is reported by its first.
    EXPECT_EQ(changes, (QList<QVariantList>{{QDate(2026, 4, 1)}, {QDate(2026, 5, 1)}, {QDate(2026, 3, 1)}}));
    // Moving through months has left the selected day alone.
    EXPECT_EQ(frame.SelectedDay(), QDate(2026, 3, 31));

    frame.PeriodAction(tdYear)->setEnabled(false);
    for (QPushButton *button : frame.findChildren<QPushButton *>())
        EXPECT_EQ(button->isEnabled(), button->text() != "Year");
}

TEST_F(PeriodFrame, TodayCanBeChosenAfterMidnight)
{
    const QDate today = QDate::currentDate();
    Tfrm_MonDate frame;
    frame.EndToday();
    frame.SetMaxDate(today.addDays(-1)); // as it was before
    // Fires the timer at once instead of waiting for midnight. It is called by name because
    // timeout is a private signal that cannot be emitted from outside.
    QMetaObject::invokeMethod(frame.findChild<QTimer *>(), "timeout");
    frame.findChild<QToolButton *>("btnNext")->click();
    // Not an exact comparison, since midnight may pass between reading today's date and the click.
    EXPECT_GE(frame.DateStart(), today);
}

} // namespace

/*
 * Checks that a recurrence is described in the right words and comes out of its editor unchanged.
 * The first test hands ready schedules to SchedulerDescription and RecurrenceEditor; the second
 * works the editor's widgets, found by object name, and reads schedule() after the clicks.
 */
#include "Timetabstub/RecurrenceEditor.h"
#include "Timetabstub/Schedulerutils.h"
#include "print.h"
#include <QCheckBox>
#include <QComboBox>
#include <QDateEdit>
#include <QRadioButton>
#include <QSpinBox>
#include <gtest/gtest.h>

using namespace Timetabstub;

static const TimeStamp start{{2026, 4, 1}, {20, 0}}, endOfMay{{2026, 5, 31}, {23, 59, 59, 999}};

TEST(Schedules, AreToldInWordsAndSurviveTheirEditor)
{
    // The daily row has 7 in two fields that its wording leaves out, yet the editor must hand them
    // back, since whole schedules are compared.
    const struct { Schedule schedule; const char *brief, *whole; } cases[] = {
        {{Daily, 3, 0, 0, 7, 7, start}, "Daily", "Daily, every 3 day(s)"},
        {{Weekly, 34, 0, 0, 0, 1, start, endOfMay}, "Weekly", "Weekly (Mon,Fri), every week"},
        {{Weekly, 65, 0, 0, 0, 57, start}, "Weekly", "Weekly (Sat,Sun), every 57 week(s)"},
        {{Monthly, 15, 0, 0, 0, 1, start}, "Monthly", "Monthly, on the 15 day, every month"},
        {{MonthlyRelative, 10, 0, 0, 16, 3, start}, "Monthly", "Monthly, the last weekend day, every 3 month(s)"},
        {{MonthlyRelative, 2, 0, 0, 4, 1, start}, "Monthly", "Monthly, the third Monday, every month"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(SchedulerDescription(c.schedule, Wording::Short), c.brief);
        EXPECT_EQ(SchedulerDescription(c.schedule, Wording::Long), c.whole);
        EXPECT_EQ(RecurrenceEditor(c.schedule).schedule(), c.schedule) << c.whole;
    }
}

TEST(Schedules, AreEdited)
{
    RecurrenceEditor editor({.freqType = Once, .activeStart = start});
    const auto click = [&](const char *name) { editor.findChild<QAbstractButton *>(name)->click(); };
    // The editor turns a schedule of type Once into Daily with an interval of 1.
    EXPECT_EQ(editor.schedule(), (Schedule{.freqType = Daily, .freqInterval = 1, .activeStart = start}));
    click("rbWeekly");
    // Sunday is ticked at first, so this click clears it and leaves no weekday.
    click("cbSun");
    EXPECT_FALSE(editor.IsValid());
    // isVisible would be false here, because the editor itself isn't shown.
    EXPECT_TRUE(editor.findChild<QWidget *>("pnlWeeklyHint")->isVisibleTo(&editor));
    click("cbMon");
    click("cbFri");
    EXPECT_TRUE(editor.IsValid());
    EXPECT_EQ(editor.schedule().freqInterval, 34);

    click("rbMonthly");
    click("rbMonthlyThe");
    editor.findChild<QComboBox *>("cbMonthlyFreqRelativeInterval")->setCurrentText("Last");
    editor.findChild<QComboBox *>("cbMonthlyFreq")->setCurrentText("Weekend day");
    editor.findChild<QSpinBox *>("edtMonthlyTheMonth")->setValue(2);
    click("rbEndDate");
    const QDate later = QDate::currentDate().addYears(1);
    editor.findChild<QDateEdit *>("dtStartDate")->setDate(later); // takes the end along
    // 10 is the weekend day and 16 the last one. The start keeps its 20:00, while the end lies at
    // the last millisecond of the same day.
    EXPECT_EQ(editor.schedule(), (Schedule{MonthlyRelative, 10, 0, 0, 16, 2, {later, start.time}, {later, endOfMay.time}}));
}

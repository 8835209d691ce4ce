/*
 * Checks how the next start of a schedule is found, with fixed inputs and expected times. Rows
 * hold a schedule, its start, the present moment and the answer as text; stamp turns these into
 * TimeStamps for nextStart. Further tests check how TimeStamp::at reads a clock that is set
 * forward or back, how a TimeStamp becomes two numbers, and how named values are read from a
 * description. Nothing here asks the real clock.
 */
#include "Timetabstub/Schedulerutils.h"
#include "print.h"
#include <QTimeZone>
#include <gtest/gtest.h>

using namespace Timetabstub;

// The appended Z makes the text UTC, which has no skipped hour, so 2026-03-29 02:30 stays 02:30 in
// whichever zone the test runs. An empty text can't be parsed and gives a null stamp, which the
// tables use for no end and for no further start.
static TimeStamp stamp(const char *text)
{
    const QDateTime time = QDateTime::fromString(QString::fromLatin1(text) + 'Z', "yyyy-MM-dd HH:mmt"); // never skipped
    return {time.date(), time.time()};
}

TEST(NextStart, IsTheFirstOneToCome)
{
    // A start equal to now has passed, hence the empty answer of the second row. Weekdays are bits
    // from Sunday = 1 to Saturday = 64: 34 is 2 + 32, Monday and Friday. Weeks begin on Monday:
    // from Sunday 5 April 2026, every 2nd week leads to Saturday 18 April, not to Sunday 12 April.
    // Day 31 shrinks to 28 in February and is 31 again in March.
    const struct { const char *what; Schedule schedule; const char *start, *now, *expected, *end = ""; } cases[] = {
        {"once", {.freqType = Once}, "2026-05-04 20:00", "2026-05-04 19:59", "2026-05-04 20:00"},
        {"once, passed", {.freqType = Once}, "2026-05-04 20:00", "2026-05-04 20:00", ""},
        {"every 3 days", {.freqType = Daily, .freqInterval = 3}, "2026-02-27 06:00", "2026-02-28 12:00", "2026-03-02 06:00"},
        {"last day", {.freqType = Daily}, "2026-03-01 20:00", "2026-03-31 19:00", "2026-03-31 20:00", "2026-03-31 23:59"},
        {"over", {.freqType = Daily}, "2026-03-01 20:00", "2026-03-31 20:00", "", "2026-03-31 23:59"},
        {"skipped by the clock", {.freqType = Daily}, "2026-03-01 02:30", "2026-03-28 02:30", "2026-03-29 02:30"},
        {"after the skipped hour", {.freqType = Daily}, "2026-03-01 02:30", "2026-03-29 03:00", "2026-03-30 02:30"},
        {"hour that comes twice", {.freqType = Daily}, "2026-03-01 02:30", "2026-10-25 02:30", "2026-10-26 02:30"},
        {"Mon, Fri of every 2nd week", {.freqType = Weekly, .freqInterval = 34, .freqRecurrenceFactor = 2}, "2026-04-01 20:00",
         "2026-04-01 20:00", "2026-04-03 20:00"},
        {"the same, next", {.freqType = Weekly, .freqInterval = 34, .freqRecurrenceFactor = 2}, "2026-04-01 20:00",
         "2026-04-03 20:00", "2026-04-13 20:00"},
        {"Sat, Sun of every 2nd week", {.freqType = Weekly, .freqInterval = 65, .freqRecurrenceFactor = 2}, "2026-04-04 09:00",
         "2026-04-05 09:00", "2026-04-18 09:00"},
        {"no weekday", {.freqType = Weekly}, "2026-04-04 09:00", "2026-04-05 09:00", ""},
        {"day 31", {.freqType = Monthly, .freqInterval = 31}, "2026-01-31 08:00", "2026-01-31 08:00", "2026-02-28 08:00"},
        {"day 31 again", {.freqType = Monthly, .freqInterval = 31}, "2026-01-31 08:00", "2026-02-28 08:00", "2026-03-31 08:00"},
        {"day 10 of every 2nd month", {.freqType = Monthly, .freqInterval = 10, .freqRecurrenceFactor = 2}, "2026-01-15 08:00",
         "2026-01-15 08:00", "2026-03-10 08:00"},
        {"first weekday", {.freqType = MonthlyRelative, .freqInterval = 9, .freqRelativeInterval = 1}, "2026-08-01 07:00",
         "2026-08-01 07:00", "2026-08-03 07:00"},
        {"last weekend day of every 3rd month",
         {.freqType = MonthlyRelative, .freqInterval = 10, .freqRelativeInterval = 16, .freqRecurrenceFactor = 3},
         "2026-01-01 20:00", "2026-01-31 20:00", "2026-04-26 20:00"},
        {"third Tuesday", {.freqType = MonthlyRelative, .freqInterval = 3, .freqRelativeInterval = 4}, "2026-08-01 07:00",
         "2026-08-18 07:00", "2026-09-15 07:00"},
        {"not before the start", {.freqType = Daily}, "2026-05-04 20:00", "2026-01-01 10:00", "2026-05-04 20:00"},
        {"unknown type", {.freqType = 2}, "2026-05-04 20:00", "2026-01-01 10:00", ""},
    };
    // A copy, as the rows are const and the schedule still gets its dates.
    for (auto c : cases) {
        c.schedule.activeStart = stamp(c.start);
        c.schedule.activeEnd = stamp(c.end);
        const TimeStamp next = nextStart(c.schedule, stamp(c.now));
        EXPECT_EQ(next, stamp(c.expected)) << c.what << ": " << qPrintable(next.date.toString(Qt::ISODate) + next.time.toString());
    }
}

TEST(NextStart, ComesOnceInTheHourThatComesTwice)
{
    const QTimeZone berlin("Europe/Berlin");
    const Schedule nightly{.freqType = Daily, .activeStart = stamp("2026-03-01 02:30")};
    // In Berlin 00:40 UTC on 25 October is 02:40 summer time, and 01:10 UTC is 02:10 once more, in
    // winter time. The 02:30 start went by in the first pass, so the second must lead to the 26th.
    const struct { const char *utc, *expected; } cases[] = {
        {"2026-10-25 00:10", "2026-10-25 02:30"}, {"2026-10-25 00:40", "2026-10-26 02:30"}, {"2026-10-25 01:10", "2026-10-26 02:30"},
        {"2026-10-25 02:10", "2026-10-26 02:30"}, {"2026-03-29 00:59", "2026-03-29 02:30"}, {"2026-03-29 01:01", "2026-03-30 02:30"}};
    for (const auto &c : cases) {
        const QDateTime now = QDateTime::fromString(c.utc + QString("Z"), "yyyy-MM-dd HH:mmt").toTimeZone(berlin);
        EXPECT_EQ(nextStart(nightly, TimeStamp::at(now)), stamp(c.expected)) << c.utc;
    }
    EXPECT_EQ(TimeStamp::at(QDateTime({2026, 10, 25}, {2, 30}, Qt::UTC)), stamp("2026-10-25 02:30"));
}

TEST(NextStart, IsStoredAsTwoNumbers)
{
    const TimeStamp time{{2007, 10, 30}, {9, 47, 34, 898}};
    // 1 January of year 1 is day 1, which leaves 0 for the null stamp. 9:47:34.898 is 32400000 +
    // 2820000 + 34898 ms.
    EXPECT_EQ(time.day(), 732979);
    EXPECT_EQ(time.milliseconds(), 35254898);
    EXPECT_EQ(TimeStamp::of(732979, 35254898), time);
    EXPECT_TRUE(TimeStamp::of(0, 0).isNull());
    EXPECT_EQ(TimeStamp().day(), 0);
}

TEST(ShortDescriptions, MayQuoteTheirValues)
{
    // Quotes may enclose the whole pair or only its value; either way the semicolon inside belongs
    // to the value. A name that isn't there gives an empty text.
    const QString text = "report=Site audit; \"profile=a;b\";comparedata=\"x;y\"";
    EXPECT_EQ(descriptionValue(text, "report"), "Site audit");
    EXPECT_EQ(descriptionValue(text, "profile"), "a;b");
    EXPECT_EQ(descriptionValue(text, "comparedata"), "x;y");
    EXPECT_EQ(descriptionValue(text, "multitask"), "");
}

/*
 * Works out when a task starts next and what state it is in, and puts both into words. nextStart
 * walks through the calendar day by day and asks matches about each day; the relative monthly rule
 * goes on to isInPlace, which counts days with countOfKind. DecodeTaskStatus joins the task's own
 * state, the queue, the enabled flag and the due time into one number, from which
 * NextRunTimeDescription picks its text. The rest reads values out of task descriptions and loads
 * and stores the settings.
 */
#include "Timetabstub/Schedulerutils.h"
#include "core/Coreinst.h"
#include "core/StoredSettings.h"
#include "platform/objects/Text.h"
#include <bit>

namespace Timetabstub {

// Calendar months, whatever the days: from January 31 to February 1 is 1.
static int monthsBetween(const QDate &from, const QDate &to)
{
    return (to.year() - from.year()) * 12 + to.month() - from.month();
}

static QDate monday(const QDate &day)
{
    // Qt counts Monday as 1 and Sunday as 7, so a Sunday goes back six days.
    return day.addDays(1 - day.dayOfWeek());
}

static bool isOfKind(const QDate &day, int kind)
{
    const bool weekend = day.dayOfWeek() >= Qt::Saturday;
    switch (kind) {
    case 8: return true;
    case 9: return !weekend;
    case 10: return weekend;
    // Kinds 1 to 7 run from Sunday to Saturday. Sunday is 7 % 7 + 1 = 1, Saturday 6 % 7 + 1 = 7.
    default: return day.dayOfWeek() % 7 + 1 == kind;
    }
}

// Both ends count.
static int countOfKind(QDate from, const QDate &to, int kind)
{
    int count = 0;
    for (; from <= to; from = from.addDays(1))
        count += isOfKind(from, kind);
    return count;
}

static bool isInPlace(const QDate &day, int kind, int place)
{
    if (!isOfKind(day, kind))
        return false;
    const QDate first(day.year(), day.month(), 1), last(day.year(), day.month(), day.daysInMonth());
    // A place is one bit: 1, 2, 4 and 8 for the first to the fourth, 16 for the last. The third
    // Tuesday counts 3 from the first of the month, and 1 << 2 is 4. The last one is found from
    // the other side: from it to the month's end there is just one of its kind, be it the fourth
    // or the fifth.
    return place == 16 ? countOfKind(day, last, kind) == 1 : place == 1 << (countOfKind(first, day, kind) - 1);
}

static bool matches(const QDate &day, const Schedule &schedule)
{
    const QDate first = schedule.activeStart.date;
    // At least 1, as both are divisors below. The weekly case reads freqInterval itself, because
    // there it is a set of weekday bits.
    const int interval = qMax(1, schedule.freqInterval), factor = qMax(1, schedule.freqRecurrenceFactor);
    switch (schedule.freqType) {
    case Once: return day == first;
    case Daily: return first.daysTo(day) % interval == 0;
    case Weekly:
        // Weeks are counted from Monday to Monday, not from the start date. With a start on a
        // Wednesday and a factor of 2, the following Monday is already in week 1 and does not
        // match; the Monday after it does.
        return schedule.freqInterval & weekdayBit(day.dayOfWeek()) && monday(first).daysTo(monday(day)) / 7 % factor == 0;
    // Day 31 falls on the 30th in April and on the last day of February.
    case Monthly: return monthsBetween(first, day) % factor == 0 && day.day() == qMin(interval, day.daysInMonth());
    case MonthlyRelative:
        return monthsBetween(first, day) % factor == 0 && isInPlace(day, interval, schedule.freqRelativeInterval);
    default: return false;
    }
}

TimeStamp nextStart(const Schedule &schedule, const TimeStamp &now)
{
    const TimeStamp &start = schedule.activeStart;
    if (start.isNull())
        return {};
    // Not before the schedule's first day, so the differences in matches are not negative.
    const QDate from = qMax(start.date, now.date);
    // The limit of 50 years ends the search when no day can match, as in a weekly schedule without
    // weekdays.
    const QDate last = schedule.activeEnd.isNull() ? from.addYears(50) : qMin(schedule.activeEnd.date, from.addYears(50));
    for (QDate day = from; day <= last; day = day.addDays(1)) {
        const TimeStamp next{day, start.time};
        // Strictly later: at 08:00 sharp, a daily start at 08:00 gives tomorrow's.
        if (next > now && matches(day, schedule))
            return next;
    }
    return {};
}

TimeStamp EstimatedRunDateTimeFromNow(const ITaskDefinition &definition)
{
    return nextStart(definition.GetSchedule(), TimeStamp::now());
}

bool isDue(const ITaskDefinition &definition)
{
    const TimeStamp next = definition.NextRunDateTime();
    return definition.Enabled() && !next.isNull() && next <= TimeStamp::now();
}

int DecodeTaskStatus(const ITaskDefinition &definition)
{
    // The order decides. A task at work shows its own state, and a queued one counts as queued
    // even if it is disabled, so its waiting reports stay visible.
    if (const int state = definition.TaskStatus())
        return state;
    return definition.IsQueued() ? StatusQueued : !definition.Enabled() ? StatusDisabled : isDue(definition) ? StatusExpired : StatusWaiting;
}

bool isMultiTask(const core::IPluginHelper &tool)
{
    return tool.HasExtension(core::IMultiTask::iid);
}

QList<Ref<ITaskDefinition>> definitions(const IScheduleManager &jobs)
{
    QList<Ref<ITaskDefinition>> definitions;
    for (int i = 0; i < jobs.Count(); ++i) {
        if (const auto definition = jobs.ByIndex(i))
            definitions.append(definition);
    }
    return definitions;
}

QString weekdayName(int day)
{
    // value() gives an empty text for a number out of range, here and in the other names.
    return QStringList{tr("Mon"), tr("Tue"), tr("Wed"), tr("Thu"), tr("Fri"), tr("Sat"), tr("Sun")}.value(day - 1);
}

QString placeName(int place)
{
    const QStringList names{tr("First"), tr("Second"), tr("Third"), tr("Fourth"), tr("Last")};
    // The bit's position is the index: 4 gives 2, "Third". Values with no bit or several, such as
    // 0 or 3, have no name.
    return std::has_single_bit(unsigned(place)) ? names.value(std::countr_zero(unsigned(place))) : QString();
}

QString dayKindName(int kind)
{
    return QStringList{tr("Sunday"), tr("Monday"), tr("Tuesday"), tr("Wednesday"), tr("Thursday"), tr("Friday"), tr("Saturday"),
                       tr("Day"), tr("Weekday"), tr("Weekend day")}.value(kind - 1);
}

static QString longDescription(const Schedule &schedule)
{
    const int interval = qMax(1, schedule.freqInterval), factor = qMax(1, schedule.freqRecurrenceFactor);
    const QString months = factor == 1 ? tr("every month") : tr("every %1 month(s)").arg(factor);
    switch (schedule.freqType) {
    case Daily: return tr("Daily, every %1 day(s)").arg(interval);
    case Weekly: {
        QStringList days;
        for (int day = Qt::Monday; day <= Qt::Sunday; ++day) {
            if (schedule.freqInterval & weekdayBit(day))
                days << weekdayName(day);
        }
        return tr("Weekly (%1), %2").arg(days.join(','), factor == 1 ? tr("every week") : tr("every %1 week(s)").arg(factor));
    }
    case Monthly: return tr("Monthly, on the %1 day, %2").arg(interval).arg(months);
    default: {
        const QString day = dayKindName(interval);
        // Names of weekdays keep their capital, the kinds from 8 on lose it: place 16 and kind 9
        // give "the last weekday", place 2 and kind 3 "the second Tuesday".
        return tr("Monthly, the %1 %2, %3").arg(placeName(schedule.freqRelativeInterval).toLower(), interval > 7 ? day.toLower() : day, months);
    }
    }
}

QString SchedulerDescription(const Schedule &schedule, Wording wording)
{
    const auto worded = [&](const char *word) { return wording == Wording::Long ? longDescription(schedule) : tr(word); };
    switch (schedule.freqType) {
    case Once: return tr("Once");
    case Daily: return worded("Daily");
    case Weekly: return worded("Weekly");
    case Monthly:
    case MonthlyRelative: return worded("Monthly");
    default: return {};
    }
}

QString NextRunTimeDescription(const ITaskDefinition &definition)
{
    const int status = DecodeTaskStatus(definition);
    // The texts follow core::TaskState, which counts from 1: state 3 is "Running".
    if (status > 0)
        return QStringList{tr("Starting"), tr("Stopping"), tr("Running"), tr("Continue"), tr("Pausing"), tr("Paused")}.value(status - 1);
    if (status == StatusQueued)
        return tr("Queued");
    const TimeStamp next = definition.NextRunDateTime();
    return status == StatusDisabled || next.isNull() ? tr("Never") : TimeStampToStr(next);
}

QString TimeStampToStr(const TimeStamp &stamp)
{
    return stamp.isNull() ? QString() : QLocale().toString(stamp.date, QLocale::ShortFormat) + ' ' + stamp.time.toString("HH:mm");
}

QString TimeStampToStrDef2(const TimeStamp &stamp, const QString &ifNull)
{
    return '(' + (stamp.isNull() ? ifNull : QLocale().toString(stamp.date, QLocale::ShortFormat)) + ')';
}

QString descriptionValue(const QString &description, const QString &name)
{
    QString item;
    bool quoted = false;
    // The added semicolon ends the last item, which would otherwise not be compared. Quotes are
    // dropped but protect the semicolons between them: from report="A;B";profile=x the report is
    // A;B. The first item with the name wins.
    for (const QChar c : description + ';') {
        if (c == '"') {
            quoted = !quoted;
        } else if (c != ';' || quoted) {
            item += c;
        } else {
            if (item.trimmed().startsWith(name + '=', Qt::CaseInsensitive))
                return item.trimmed().mid(name.size() + 1);
            item.clear();
        }
    }
    return {};
}

QString taskText(core::ITask &task)
{
    const QString description = task.GetShortDescription();
    QStringList shown{descriptionValue(description, "report"), descriptionValue(description, "profile")};
    // Without this a missing value would leave a stray comma, and the tool's caption would not be
    // used when both are missing.
    shown.removeAll(QString());
    return shown.isEmpty() ? task.GetPluginHelper()->Info().longCaption : shown.join(", ");
}

QString goToTask(const ITaskDefinition &definition)
{
    return QString("<a href=\"%1%2\">%3</a>").arg(ShowTaskLink).arg(definition.JobId()).arg(tr("Go to task"));
}

SchedulerConfig SchedulerConfig::read()
{
    SchedulerConfig config;
    core::loadSettings(config, 0, "scheduler.config");
    return config;
}

void SchedulerConfig::write() const
{
    // Stored before the post, so a listener that reads the settings again gets the new ones.
    core::saveSettings(*this, 0, "scheduler.config");
    core::EventManager()->Channel("scheduler.config")->Post({}, 0);
}

} // namespace Timetabstub

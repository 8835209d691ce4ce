#include "Timetabstub/Schedulerutils.h"
#include "core/Coreinst.h"

namespace Timetabstub {

static int monthsBetween(const QDate &from, const QDate &to)
{
    return (to.year() - from.year()) * 12 + to.month() - from.month();
}

static QDate monday(const QDate &day)
{
    return day.addDays(1 - day.dayOfWeek());
}

static bool isOfKind(const QDate &day, int kind)
{
    const bool weekend = day.dayOfWeek() >= Qt::Saturday;
    switch (kind) {
    case 8: return true;
    case 9: return !weekend;
    case 10: return weekend;
    default: return day.dayOfWeek() % 7 + 1 == kind;
    }
}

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
    return place == 16 ? countOfKind(day, last, kind) == 1 : place == 1 << (countOfKind(first, day, kind) - 1);
}

static bool matches(const QDate &day, const Schedule &schedule)
{
    const QDate first = schedule.activeStart.date;
    const int interval = qMax(1, schedule.freqInterval), factor = qMax(1, schedule.freqRecurrenceFactor);
    switch (schedule.freqType) {
    case Once: return day == first;
    case Daily: return first.daysTo(day) % interval == 0;
    case Weekly:
        return schedule.freqInterval & 1 << day.dayOfWeek() % 7 && monday(first).daysTo(monday(day)) / 7 % factor == 0;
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
    const QDate from = qMax(start.date, now.date);
    const QDate last = schedule.activeEnd.isNull() ? from.addYears(50) : qMin(schedule.activeEnd.date, from.addYears(50));
    for (QDate day = from; day <= last; day = day.addDays(1)) {
        const TimeStamp next{day, start.time};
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

QString descriptionValue(const QString &description, const QString &name)
{
    QString item;
    bool quoted = false;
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

SchedulerConfig SchedulerConfig::read()
{
    SchedulerConfig config;
    const auto section = core::Storage()->Section("scheduler.config");
    config.fields([&](const char *name, auto &value) {
        value = section->Read(QString::fromLatin1(name), value).template value<std::decay_t<decltype(value)>>();
    });
    return config;
}

} // namespace Timetabstub

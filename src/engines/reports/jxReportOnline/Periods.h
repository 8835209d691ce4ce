#pragma once
// The periods that the online service reports on.
#include <QDateTime>
#include <QLocale>
#include <QStringList>

namespace jxReportOnline {

enum TPeriod { Day, Week, Month, Year }; // stored as numbers
inline const QStringList PeriodNames{"day", "week", "month", "year"};

inline TPeriod PeriodByNumber(qsizetype number) // what is none counts as a week
{
    return number >= Day && number <= Year ? TPeriod(number) : Week;
}
inline TPeriod PeriodByName(const QString &name) { return PeriodByNumber(PeriodNames.indexOf(name)); }

// The first day of the period that holds the date, or of one that many later. Weekdays count from Monday as 1.
inline QDate PeriodStart(TPeriod period, int firstWeekday, QDate date, int later = 0)
{
    switch (period) {
    case Week: return date.addDays(7ll * later - (date.dayOfWeek() - firstWeekday + 7) % 7);
    case Month: return QDate(date.year(), date.month(), 1).addMonths(later);
    case Year: return QDate(date.year() + later, 1, 1);
    default: return date.addDays(later);
    }
}

// From when on the figures are whole of a period that ended before that day: the service may still have to count its last hours.
inline QDateTime WholeSince(QDate dayAfter)
{
    return dayAfter.endOfDay();
}

inline QString PeriodText(TPeriod period, QDate first) // "March 2026"
{
    const auto shortDate = [](QDate date) { return QLocale().toString(date, QLocale::ShortFormat); };
    switch (period) {
    case Week: return shortDate(first) + " - " + shortDate(first.addDays(6));
    case Month: return QLocale().toString(first, "MMMM yyyy");
    case Year: return first.toString("yyyy");
    default: return shortDate(first);
    }
}

} // namespace jxReportOnline

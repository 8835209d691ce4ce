#pragma once
// Numbers and dates by the patterns that settings, charts and reports hold.
#include <QDateTime>
#include <QLocale>

namespace zqUtils {

// "#,##0.##", "0%", "0.00E+00", with sections for values above zero, below zero and zero: "#,##0;(0);". Halves are rounded
// away from zero.
QString FormatNumber(const QString &pattern, double value, QLocale locale = {});
// What people of that locale read as a number, as programs write it: "1.234,50" as "1234.50". Empty for other texts, also for those
// that would lose characters, such as "007", "+3" or "1e5".
QString PlainNumber(QString text, const QLocale &locale = {});
QString LocalDigits(QString text, const QLocale &locale); // Arabic ones have their own
// "dd.mm.yyyy", "mmm dd", "hh:nn am/pm"; "c": date and time, the time unless it is midnight; ddddd, dddddd, t, tt: short and long
// date and time. "/" and ":" are the locale's separators; text may stand in quotes.
QString FormatDate(const QString &pattern, const QDateTime &moment, const QLocale &locale = {});
// Qt's formats for what "c" writes: the year has four digits, and no time zone follows the time.
QString ShortDateFormat(const QLocale &locale);
QString LongTimeFormat(const QLocale &locale);

} // namespace zqUtils

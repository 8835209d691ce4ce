#pragma once
// Values as a report shows them: "%.2 price" is the price with two decimals, "%d{dd.mm.yyyy} seen" a date.
#include <QLocale>

namespace jxReport {

struct TformatRec
{
    enum Kind { None, Number, Date } kind = None;
    QString pattern;
    int decimals = 0;
    static constexpr int AsWritten = std::numeric_limits<int>::max();
};

// Takes the leading "%…" off the text. Decimals that are no number are two with a ratio report, else none.
TformatRec ParseFormatSpec(QString &text, bool ratio = false);
// A number below zero is of the class "negative", a weekend's day shown as one "highlighteddate"; else `cssClass` stays.
QString ApplyFormat(const QString &value, const TformatRec &format, const QLocale &locale, QString *cssClass = nullptr);

// A date as days since 1899-12-30 ("2026-03-09 14:05:00"), a number with the locale's decimal point or "."; else 0.
double ToNumber(const QString &text, const QLocale &locale);

} // namespace jxReport

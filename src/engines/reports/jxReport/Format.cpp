/*
 * Reads a leading "%…" into a TformatRec and writes values by that record. ParseFormatSpec() also
 * shortens its argument, so the caller keeps the text without the prefix. ApplyFormat() then sends
 * a number through formatDigits(), which works on the digits as text, or by its pattern through
 * zqUtils::FormatNumber(); a date goes through formatDate(), which gets its days from ToNumber().
 * Text such as "n/a" comes back as it was, and no state is kept between calls.
 */
#include "jxReport/Format.h"
#include "zqUtils/PatternFormat.h"
#include "zqUtils/ValueFormat.h"

namespace jxReport {
namespace {

const QString MonthAndDay = QStringLiteral("mmmm\" \"dd"), Weekday = QStringLiteral("dddd");

// "{…}" may hold blanks, so it may have gone on into the rest.
QString takeBraces(const QString &code, QString &rest)
{
    // Joined before `rest` is shortened: "%d{mmmm dd} seen" arrives as code "%d{mmmm" and rest
    // "dd} seen"; the pattern becomes "mmmm dd" and the rest "seen".
    const QString all = code + u' ' + rest;
    const qsizetype begin = all.indexOf(u'{') + 1, end = all.indexOf(u'}', begin);
    if (!code.contains(u'}') && rest.contains(u'}'))
        rest = rest.sliced(rest.indexOf(u'}') + 1).trimmed();
    return all.mid(begin, end < 0 ? -1 : end - begin);
}

QString datePattern(QChar letter)
{
    switch (letter.toLower().toLatin1()) {
    case 'd':
        return MonthAndDay;
    case 'm':
        return QStringLiteral("mmmm");
    case 't':
        return QStringLiteral("hh:nn");
    case 'w':
        return Weekday;
    default:
        return QStringLiteral("c");
    }
}

// Adds one to the last digit; what is carried beyond the first makes a new one.
void increment(QString &digits)
{
    qsizetype i = digits.size() - 1;
    for (; i >= 0 && digits[i] == u'9'; --i)
        digits[i] = u'0';
    if (i < 0)
        digits.prepend(u'1');
    else
        digits[i] = QChar(digits[i].unicode() + 1);
}

QString formatDigits(const QString &value, int decimals, const QLocale &locale, QString *cssClass)
{
    QString digits = value.trimmed();
    const bool negative = digits.startsWith(u'-');
    if (negative) {
        digits.remove(0, 1);
        if (cssClass)
            *cssClass = QStringLiteral("negative");
    }
    qsizetype point = digits.size();
    for (qsizetype i = 0; i < digits.size(); ++i) {
        if (digits[i] == u'.' || digits[i] == locale.decimalPoint())
            point = i;
        else if (digits[i] < u'0' || digits[i] > u'9')
            return value;
    }
    QString whole = digits.left(point), fraction = digits.mid(point + 1);
    if (whole.isEmpty())
        return {};
    if (decimals != TformatRec::AsWritten) {
        // Rounding looks at the written digit, not at a binary fraction: 1.005 with two decimals
        // becomes 1.01, although as a double it lies just below.
        const bool up = decimals > 0 && fraction.size() > decimals && fraction[decimals] >= u'5'; // no decimals: cut off
        fraction = fraction.left(decimals).leftJustified(decimals, u'0');
        if (up) {
            // The carry has to run from the decimals into the whole: 999.996 gives "99999", then
            // "100000", which splits into "1000" and "00".
            QString all = whole + fraction;
            increment(all);
            whole = all.chopped(decimals);
            fraction = all.right(decimals);
        }
    }
    // From the right, so that a separator already set doesn't move the places still to come.
    for (qsizetype i = whole.size() - 3; i > 0; i -= 3)
        whole.insert(i, locale.groupSeparator());
    if (!fraction.isEmpty())
        whole += locale.decimalPoint() + fraction;
    return (negative ? QStringLiteral("-") : QString()) + zqUtils::LocalDigits(whole, locale);
}

QString formatDate(const QString &value, const QString &pattern, const QLocale &locale, QString *cssClass)
{
    const double days = ToNumber(value, locale);
    // ToNumber() gives 0 for what it can't read, so such a value is shown unchanged.
    if (days == 0)
        return value;
    const QDateTime moment = zqUtils::FromDays(days, Qt::UTC);
    // Only patterns that show the day itself mark a weekend: 2026-03-14, a Saturday, is marked
    // with "%dw" but not with "%dt". The pattern's text is compared, so the same pattern in braces
    // counts too.
    if (cssClass && moment.date().dayOfWeek() >= Qt::Saturday && (pattern == Weekday || pattern == MonthAndDay))
        *cssClass = QStringLiteral("highlighteddate");
    return zqUtils::FormatDate(pattern, moment, locale);
}

} // namespace

TformatRec ParseFormatSpec(QString &text, bool ratio)
{
    TformatRec format;
    text = text.trimmed();
    if (!text.startsWith(u'%'))
        return format;
    const qsizetype blank = text.indexOf(u' ');
    const QString code = text.left(blank);
    text = blank < 0 ? QString() : text.mid(blank + 1).trimmed();
    const QChar kind = code.size() > 1 ? code[1].toLower() : QChar();
    const QChar detail = code.size() > 2 ? code[2] : QChar();
    if (kind == u'.') {
        format.kind = TformatRec::Number;
        bool number = true;
        if (detail == u'{')
            format.pattern = takeBraces(code, text).replace(u'\'', u'"');
        else if (detail == u'*')
            format.decimals = TformatRec::AsWritten;
        else if (!detail.isNull())
            format.decimals = qBound(0, code.sliced(2).toInt(&number), 100);
        // "%.x" ends here, while "%." alone keeps its 0 decimals with a ratio as well.
        if (!number)
            format.decimals = ratio ? 2 : 0;
    } else if (kind == u'd') {
        format.kind = TformatRec::Date;
        format.pattern = detail == u'{' ? takeBraces(code, text) : datePattern(detail);
    }
    return format;
}

QString ApplyFormat(const QString &value, const TformatRec &format, const QLocale &locale, QString *cssClass)
{
    switch (format.kind) {
    case TformatRec::Number: {
        if (format.pattern.isEmpty())
            return formatDigits(value, format.decimals, locale, cssClass);
        bool isNumber = false;
        // The point is tried first, so "1.234" is a little over one even where the locale groups
        // by points.
        double number = value.trimmed().toDouble(&isNumber);
        if (!isNumber)
            number = locale.toDouble(value.trimmed(), &isNumber);
        return isNumber ? zqUtils::FormatNumber(format.pattern, number, locale) : value;
    }
    case TformatRec::Date:
        return formatDate(value, format.pattern, locale, cssClass);
    default:
        return value;
    }
}

double ToNumber(const QString &text, const QLocale &locale)
{
    // A "-" behind the first character means a date; "-5" stays a number. Reading and formatDate()
    // both use UTC, so no change of clocks shifts a day.
    if (text.indexOf(u'-', 1) > 0) {
        const QDateTime moment = zqUtils::ReadMoment(text, Qt::UTC);
        return moment.isValid() ? zqUtils::ToDays(moment) : 0;
    }
    bool isNumber = false;
    const double number = text.trimmed().toDouble(&isNumber);
    return isNumber ? number : locale.toDouble(text.trimmed());
}

} // namespace jxReport

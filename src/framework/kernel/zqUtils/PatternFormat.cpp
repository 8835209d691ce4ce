/*
 * Writes numbers and dates by patterns in the manner of a locale, and turns numbers written that
 * way back into plain ones. FormatNumber chooses a section of the pattern, finds the digit
 * placeholders in it and puts the rounded size between the texts around them; for exponents it
 * goes through formatScientific, which calls it again for the mantissa. FormatDate first adapts
 * written-out days to the language, then cuts the pattern into parts and lets Qt write them in the
 * formats that qtFormat translates.
 */
#include "zqUtils/PatternFormat.h"
#include "platform/objects/Digits.h"
#include <QRegularExpression>
#include <cmath>

namespace zqUtils {
namespace {

QString withoutQuotes(QString text)
{
    // One of the two groups is empty in each match, so "\1\2" is the inside of either kind of
    // quotes. An apostrophe within double quotes stays.
    static const QRegularExpression quoted("'([^']*)'|\"([^\"]*)\"");
    return text.replace(quoted, "\\1\\2");
}

// Expects a value that isn't negative; the caller adds the minus. 1234.5 by "0.00" and "E+00" has
// the exponent 3 and the mantissa 1.2345, which gives "1.23E+03". The digits hold neither a
// percent sign nor an exponent, so FormatNumber scales nothing a second time and doesn't come back
// here.
QString formatScientific(const QString &digits, QStringView exponentPart, double value, const QLocale &locale)
{
    // Zero has no logarithm, so its exponent is set.
    int exponent = value == 0 ? 0 : int(std::floor(std::log10(value)));
    QString mantissa = FormatNumber(digits, value / std::pow(10, exponent), locale);
    if (mantissa.startsWith(QLatin1StringView("10"))) // 9.99 rounded
        mantissa = FormatNumber(digits, value / std::pow(10, ++exponent), locale);
    const QLatin1StringView sign(exponent < 0 ? "-" : exponentPart[1] == u'+' ? "+" : "");
    return mantissa + exponentPart[0] + sign + QString::number(std::abs(exponent)).rightJustified(exponentPart.size() - 2, u'0');
}

QString separator(const QString &format, const char *fallback)
{
    // The apostrophe is passed over because it only encloses text in Qt's formats.
    for (const QChar c : format)
        if (c.isPunct() && c != u'\'')
            return c;
    return QString::fromLatin1(fallback);
}

// A word of the pattern language in Qt's.
QString qtFormat(const QString &word, bool afterHours, bool halfDays, const QLocale &locale)
{
    const qsizetype length = word.size();
    switch (word[0].toLatin1()) {
    case 'd':
        return length < 5 ? word : length == 5 ? ShortDateFormat(locale) : locale.dateFormat(QLocale::LongFormat);
    case 'm':
        // One or two m right after hours are minutes, which Qt writes in small letters too; all
        // others are months, which Qt wants in capitals.
        return afterHours && length < 3 ? word : word.toUpper();
    case 'n':
        return QString(length, u'm');
    case 'h':
        return halfDays ? word : word.toUpper();
    case 't':
        return length == 1 ? locale.timeFormat(QLocale::ShortFormat) : LongTimeFormat(locale);
    case 'y':
        return length < 3 ? QStringLiteral("yy") : QStringLiteral("yyyy");
    default:
        return word; // s, z
    }
}

// A day that is written out, as its language has it: "8 de enero de 2027", "2027年1月8日". English keeps the day in front.
QString writtenDay(const QLocale &locale)
{
    // The weekday goes together with the marks that tie it to the date, whether it stands first
    // ("dddd, d. MMMM yyyy") or last. The first branch halts at an apostrophe so that quoted text
    // behind the weekday keeps both its quotes.
    static const QRegularExpression weekday("^dddd[^dMy']*|[, ]*dddd.*$");
    return locale.language() == QLocale::English ? QStringLiteral("d mmmm yyyy") : locale.dateFormat(QLocale::LongFormat).remove(weekday);
}

// FormatDate looks for exactly this spelling, quotes included; a month and day spelt otherwise
// keep the order of the pattern.
const QString monthAndDay = QStringLiteral("mmmm\" \"dd");

// "March 09", but "9. März", "9 de marzo" and "3月9日".
QString writtenMonthAndDay(const QLocale &locale)
{
    // The first branch takes a day in front up to the last M, the second a month up to the day and
    // one letter or point behind it: "yyyy年M月d日" gives "M月d日".
    static const QRegularExpression withoutYear("\\bd+\\b.*M+|M+.*?\\bd+\\b[\\p{Lo}.]?");
    const QString written = locale.language() == QLocale::English ? QString() : withoutYear.match(writtenDay(locale)).captured();
    return written.isEmpty() ? monthAndDay : written;
}

} // namespace

QString ShortDateFormat(const QLocale &locale)
{
    QString format = locale.dateFormat(QLocale::ShortFormat);
    // Four digits are looked for first, since replacing "yy" within "yyyy" would double it to
    // eight.
    return format.contains(QLatin1StringView("yyyy")) ? format : format.replace(QLatin1StringView("yy"), QLatin1StringView("yyyy"));
}

QString LongTimeFormat(const QLocale &locale)
{
    static const QRegularExpression zone("[ ,]*[(\\[]?\\bt\\b[)\\]]?");
    return locale.timeFormat(QLocale::LongFormat).remove(zone).trimmed();
}

QString FormatNumber(const QString &pattern, double value, QLocale locale)
{
    const QStringList sections = pattern.split(';');
    // By "#,##0;(0);" the value -5 takes the second section and becomes "(5)", while 0 takes the
    // third, which is empty, and becomes an empty text.
    const int section = value < 0 && sections.size() > 1 ? 1 : value == 0 && sections.size() > 2 ? 2 : 0;
    const QString used = sections[section].isEmpty() && section != 2 ? sections[0] : sections[section];
    static const QRegularExpression digits("([#0,]+(?:\\.[#0]*)?)([eE][+-]0*)?");
    const QRegularExpressionMatch match = digits.match(used);
    if (!match.hasMatch())
        return withoutQuotes(used);
    const QString number = match.captured(1), decimals = number.section('.', 1);
    double size = std::abs(value) * (used.contains('%') ? 100 : 1);
    QString text;
    if (match.hasCaptured(2)) {
        text = formatScientific(number, match.capturedView(2), size, locale);
    } else {
        // The locale is this method's own copy, so the option doesn't reach the caller.
        if (!number.contains(','))
            locale.setNumberOptions(QLocale::OmitGroupSeparator);
        // Rounding before Qt writes the number brings halves up that binary fractions hold
        // slightly too low: 2.675 with two decimals becomes 267.5, 268 and then 2.68. From 1e15 on
        // the shifted value has hardly any fraction left to round, so the size stays as it is.
        if (const double shift = std::pow(10, double(decimals.size())); size < 1e15 / shift)
            size = std::round(size * shift) / shift;
        text = locale.toString(size, 'f', int(decimals.size()));
        // Zeros go from the end only as long as the pattern has "#" at their place: by "0.0#" the
        // text "2.00" becomes "2.0", by "0.##" it becomes "2." and loses the point below.
        for (qsizetype left = decimals.size(); left > 0 && decimals[left - 1] == '#' && text.endsWith(locale.zeroDigit()); --left)
            text.chop(1);
        if (text.endsWith(locale.decimalPoint()))
            text.chop(locale.decimalPoint().size());
    }
    // The size is already rounded here, so -0.004 by "0.00" shows no minus. A section for negative
    // values brings its own sign.
    const bool minus = value < 0 && section == 0 && size != 0;
    return (minus ? QStringLiteral("-") : QString()) + withoutQuotes(used.left(match.capturedStart())) + text
        + withoutQuotes(used.mid(match.capturedEnd()));
}

QString PlainNumber(QString text, const QLocale &locale)
{
    static const QRegularExpression plain("^-?(0|[1-9]\\d*)(\\.\\d+)?$");
    // Qt doesn't read the marks of direction that it writes before a minus.
    text.removeIf([](QChar c) { return c.category() == QChar::Other_Format; }).replace(QChar(0x2212), u'-');
    bool isNumber = false;
    locale.toDouble(text, &isNumber);
    if (!isNumber)
        return {};
    // Group separators must go before the decimal point is replaced: in German "1.234,50" the new
    // point would otherwise be removed with the old one.
    text = platform::latinDigits(text.remove(locale.groupSeparator()).replace(locale.decimalPoint(), QLatin1StringView(".")));
    return plain.match(text).hasMatch() ? text : QString();
}

QString LocalDigits(QString text, const QLocale &locale)
{
    // Relies on the locale's ten digits following each other in Unicode, so that the distance from
    // zero is enough.
    const char16_t zero = locale.zeroDigit().at(0).unicode();
    for (QChar &c : text)
        c = c >= u'0' && c <= u'9' ? QChar(zero + c.unicode() - u'0') : c;
    return text;
}

QString FormatDate(const QString &asked, const QDateTime &moment, const QLocale &locale)
{
    static const QRegularExpression day("\\bd mmmm yyyy\\b"), dayBeforeMonth("\\b(dd?) (?=mmm)", QRegularExpression::CaseInsensitiveOption);
    QString pattern = QString(asked).replace(day, writtenDay(locale));
    if (pattern.contains(monthAndDay))
        pattern.replace(monthAndDay, writtenMonthAndDay(locale));
    // A day that writtenDay has put in already has its point before the blank, so it doesn't match
    // and gets no second one.
    if (locale.dateFormat(QLocale::LongFormat).contains(QLatin1StringView("d. "))) // as in German: "30. Dezember"
        pattern.replace(dayBeforeMonth, QStringLiteral("\\1. "));
    // The order of the branches matters: quoted text and the marks for half days must be taken
    // whole before runs of one letter, and single characters come last.
    static const QRegularExpression parts("'[^']*'|\"[^\"]*\"|am/pm|a/p|ampm|([a-z])\\1*|.", QRegularExpression::CaseInsensitiveOption);
    const bool halfDays = pattern.contains(QLatin1StringView("a/p"), Qt::CaseInsensitive)
        || pattern.contains(QLatin1StringView("am"), Qt::CaseInsensitive);
    QString text;
    bool afterHours = false;
    for (auto match = parts.globalMatch(pattern); match.hasNext();) {
        const QString part = match.next().captured(), word = part.toLower();
        if (word == QLatin1StringView("c")) {
            text += locale.toString(moment, ShortDateFormat(locale));
            // Compares with the day's first moment instead of 00:00, as summer time may begin at
            // midnight.
            if (moment.time() != moment.date().startOfDay(moment.timeSpec()).time())
                text += u' ' + locale.toString(moment, LongTimeFormat(locale));
        } else if (word.size() > 2 && word[0] == u'a') {
            // A negative length makes left() return the whole text, so only "a/p" is cut to one
            // letter.
            text += locale.toString(moment.time(), QStringLiteral("AP")).left(word[1] == u'/' ? 1 : -1);
        } else if (QStringLiteral("dmyhnszt").contains(word[0])) {
            // An "h" alone counts to 12 only beside an "AP".
            const QString format = qtFormat(word, afterHours, halfDays, locale);
            // The line break marks where the added "AP" begins, so it can be cut off: 15:00 by "h"
            // is first "3\nPM", then "3".
            text += word[0] == u'h' && halfDays ? locale.toString(moment, format + QStringLiteral("'\n'AP")).section(u'\n', 0, 0)
                                                : locale.toString(moment, format);
            // Separators and quoted text leave this as it is, so in "yyyy-mm hh:mm" the first "mm"
            // is the month and the second the minutes.
            afterHours = word[0] == u'h';
        } else if (part == u'/' || part == u':') {
            text += part == u'/' ? separator(ShortDateFormat(locale), "/") : separator(locale.timeFormat(QLocale::ShortFormat), ":");
        } else {
            text += part.size() > 1 ? part.mid(1, part.size() - 2) : part;
        }
    }
    // A Persian or Hebrew date in a Latin report would else show as "28 2026 December".
    static const QRegularExpression dayAndMonth("^\\d+ \\p{L}", QRegularExpression::UseUnicodePropertiesOption);
    const QChar rightToLeftMark(0x200F);
    return text.isRightToLeft() && dayAndMonth.match(text).hasMatch() ? rightToLeftMark + text : text;
}

} // namespace zqUtils

#include "PlotwiseImpl/Axis.h"
#include "zqUtils/ValueFormat.h"
#include <QLocale>
#include <QRegularExpression>
#include <cmath>

namespace PlotwiseImpl {

namespace {

constexpr double Second = 1.0 / 86400, Minute = 60 * Second, Hour = 1.0 / 24;
constexpr double StepLengths[] = {Second / 1e6, Second / 1000, Second, 5 * Second, 10 * Second, 15 * Second, 30 * Second, Minute,
                                  5 * Minute, 10 * Minute, 15 * Minute, 30 * Minute, Hour, 2 * Hour, 6 * Hour, 12 * Hour,
                                  1, 2, 3, 7, 15, 30, 60, 90, 120, 182, 365, 0};

} // namespace

double DateStepLength(int step)
{
    return StepLengths[qBound(0, step, int(NoStep))];
}

double DateStepForward(int step, double date, int count)
{
    constexpr int months[] = {1, 2, 3, 4, 6, 12};
    if (step >= OneMonth && step <= OneYear)
        return zqUtils::ToDays(zqUtils::FromDays(date).addMonths(months[step - OneMonth] * count));
    return date + count * DateStepLength(step);
}

int NearestDateStep(double days)
{
    int nearest = NoStep;
    for (int step = NoStep - 1; step >= 0; --step) {
        if (std::abs(StepLengths[step] - days) <= std::abs(StepLengths[nearest] - days) || nearest == NoStep)
            nearest = step;
    }
    return days < 1e15 ? nearest : int(NoStep);
}

QString FormatDate(const QString &format, double date)
{
    // The platform writes months as m and minutes as n, but takes an m after hours for minutes as well.
    static const QRegularExpression parts("'[^']*'|\"[^\"]*\"|([a-zA-Z])\\1*|.");
    const QDateTime moment = zqUtils::FromDays(date);
    QString text;
    bool hours = false;
    for (auto match = parts.globalMatch(format); match.hasNext();) {
        QString part = match.next().captured();
        const QChar letter = part[0].toLower();
        if (letter == '\'' || letter == '"') {
            text += part.mid(1, part.size() - 2);
            continue;
        }
        if (!letter.isLetter()) {
            text += part;
            continue;
        }
        part = part.toLower();
        if (letter == 'n' || (letter == 'm' && hours))
            part.fill('m');
        else if (letter == 'm')
            part.fill('M');
        else if (letter == 'h')
            part.fill('H');
        hours = letter == 'h';
        text += QString("dMyHmsz").contains(part[0]) ? QLocale().toString(moment, part) : part;
    }
    return text;
}

QString FormatNumber(const QString &format, double value)
{
    const QStringList sections = format.split(';'); // above zero, below zero, zero
    const int section = value < 0 && sections.size() > 1 ? 1 : value == 0 && sections.size() > 2 ? 2 : 0;
    const QString used = sections[section].isEmpty() && section != 2 ? sections[0] : sections[section];
    static const QRegularExpression digits("[#0,]+(\\.[#0]*)?");
    const QRegularExpressionMatch match = digits.match(used);
    if (!match.hasMatch())
        return used;
    const QString number = match.captured();
    const QString decimals = number.section('.', 1);
    QLocale locale;
    if (!number.contains(','))
        locale.setNumberOptions(QLocale::OmitGroupSeparator);
    QString text = locale.toString(std::abs(value) * (used.contains('%') ? 100 : 1), 'f', int(decimals.size()));
    for (qsizetype left = decimals.size(); left > 0 && decimals[left - 1] == '#' && text.endsWith(locale.zeroDigit()); --left)
        text.chop(1);
    if (text.endsWith(locale.decimalPoint()))
        text.chop(locale.decimalPoint().size());
    const bool minus = value < 0 && section == 0 && text != locale.zeroDigit();
    return (minus ? QString(QChar(0x2212)) : QString()) + used.left(match.capturedStart()) + text + used.mid(match.capturedEnd());
}

void TXAxis::SetMinimum(double minimum)
{
    if (automatic)
        return;
    if (minimum > m_maximum)
        m_maximum = minimum + increment;
    m_minimum = minimum;
    roundIncrement();
}

void TXAxis::SetMaximum(double maximum)
{
    if (automatic)
        return;
    m_maximum = maximum;
    roundIncrement();
}

void TXAxis::SetMinMax(double minimum, double maximum)
{
    if (automatic)
        return;
    m_minimum = minimum;
    m_maximum = maximum;
    roundIncrement();
}

void TXAxis::roundIncrement()
{
    const double range = m_maximum - m_minimum, fifth = range / 5;
    if (automatic || m_horizontal || !(fifth > 0))
        return;
    const double power = std::pow(10, std::floor(std::log10(fifth)));
    const double rounded = std::nearbyint(fifth / power) * power;
    increment = 6 * rounded > range ? rounded : rounded + power;
}

} // namespace PlotwiseImpl

/*
 * Turns date step codes into lengths in days and back, writes dates and numbers as text, and keeps
 * the limits and label step of an axis in accord. A setter that is let through stores its limits
 * first and then has the increment rounded from the new range. Dates are handled in UTC, so
 * daylight saving cannot shift a step.
 */
#include "PlotwiseImpl/Axis.h"
#include "zqUtils/PatternFormat.h"
#include "zqUtils/ValueFormat.h"
#include <cmath>

namespace PlotwiseImpl {

namespace {

constexpr double Second = 1.0 / 86400, Minute = 60 * Second, Hour = 1.0 / 24;
// The step code is the index, so the order must match TXDateTimeStep; the closing 0 belongs to
// NoStep.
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
    // Months differ in length, so they are added by the calendar: one month after 31 January is
    // the last day of February.
    if (step >= OneMonth && step <= OneYear)
        return zqUtils::ToDays(zqUtils::FromDays(date, Qt::UTC).addMonths(months[step - OneMonth] * count));
    return date + count * DateStepLength(step);
}

int NearestDateStep(double days)
{
    int nearest = NoStep;
    for (int step = NoStep - 1; step >= 0; --step) {
        // Going down with <= gives a tie to the shorter step: 75 days become TwoMonths, not
        // ThreeMonths.
        if (std::abs(StepLengths[step] - days) <= std::abs(StepLengths[nearest] - days) || nearest == NoStep)
            nearest = step;
    }
    return days < 1e15 ? nearest : int(NoStep);
}

QString FormatDate(const QString &format, double date)
{
    return zqUtils::FormatDate(format, zqUtils::FromDays(date, Qt::UTC));
}

QString FormatNumber(const QString &format, double value)
{
    return zqUtils::FormatNumber(format, value).replace(u'-', QChar(0x2212));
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
    // Fewer than six steps may fit into the range: for 7 the fifth is 1.4, rounded to 1, but 6 * 1
    // does not exceed 7, so the step becomes 2.
    increment = 6 * rounded > range ? rounded : rounded + power;
}

} // namespace PlotwiseImpl

#pragma once
#include "PlotwiseImpl/Elements.h"
#include <QDateTime>

namespace PlotwiseImpl {

// Steps of dates, by their stored codes; 0 to 15 are parts of a day.
enum TXDateTimeStep {
    OneDay = 16,
    TwoDays,
    ThreeDays,
    OneWeek,
    HalfMonth,
    OneMonth,
    TwoMonths,
    ThreeMonths,
    FourMonths,
    SixMonths,
    OneYear,
    NoStep
};
double DateStepLength(int step); // days
double DateStepForward(int step, double date, int count = 1);
int NearestDateStep(double days);

// How the platform's formats write them: "mmm dd", "hh:nn"; "#,##0.##", "0%", "#,##0;;".
QString FormatDate(const QString &format, double date);
QString FormatNumber(const QString &format, double value);

// A range that is set stays; an automatic one follows the data whenever the chart is drawn. Dates are days since 1899-12-30.
class TXAxis
{
public:
    explicit TXAxis(bool horizontal = false, bool shown = false) : visible(shown), m_horizontal(horizontal) {}

    QPen pen = look::Edge;
    TXChartTitle title{.font = {look::Ink2, 11}};
    QString valuesFormat = DefaultFormat;
    TXFont valuesFont{look::Ink2, 11};
    bool visible;
    bool automatic = true;
    double increment = 0; // the smallest step between labels; 0: any
    QString dateTimeFormat;
    bool isWeekColoured = true;
    QColor weekDaysColor = look::Ink; // labels of Saturdays and Sundays, when the step is one to three days
    int labelsAngle = 0;
    int labelsSeparation = 10; // pixels at least
    bool showLabels = true, inverted = false;
    QPen gridPen = look::Hair, ticksPen = look::Edge, minorTicksPen = look::Edge;
    int tickLen = 0, minorTickLen = 0, minorTickCount = 0;
    bool dateTimeIfEmpty = false;

    static constexpr const char *DefaultFormat = "#,##0.###"; // on the axis 1,500 then becomes 1.5k

    bool horizontal() const { return m_horizontal; }
    double Minimum() const { return m_minimum; }
    double Maximum() const { return m_maximum; }
    // These have no effect on an automatic axis.
    void SetMinimum(double minimum);
    void SetMaximum(double maximum);
    void SetMinMax(double minimum, double maximum);
    // Three quarters of a step stay free at both ends.
    double MinDate() const { return m_minimum + 0.75 * increment; }
    double MaxDate() const { return m_maximum - 0.75 * increment; }
    void SetMinDate(double date) { SetMinimum(date - 0.75 * increment); }
    void SetMaxDate(double date) { SetMaximum(date + 0.75 * increment); }
    int DateTimeStep() const { return NearestDateStep(increment); }
    void SetDateTimeStep(int step) { increment = DateStepLength(step); }
    int DateTimePeriod() const { return NearestDateStep(MaxDate() - MinDate()); }
    // Up to the start of the period's last step: February also ends a year that began in March.
    void SetDateTimePeriod(int step) { SetMaxDate(DateStepForward(DateTimeStep(), DateStepForward(step, MinDate()), -1)); }

    void fields(auto &&field)
    {
        field("Pen", pen);
        field("Title", title);
        field("ValuesFormat", valuesFormat);
        field("ValuesFont", valuesFont);
        field("Visible", visible);
        field("Automatic", automatic);
        if (!automatic) {
            field("Maximum", m_maximum);
            field("Minimum", m_minimum);
            field("Increment", increment);
        }
        field("DateTimeFormat", dateTimeFormat);
        field("IsWeekColoured", isWeekColoured);
        field("WeekDaysColor", weekDaysColor);
        field("LabelsAngle", labelsAngle);
        field("LabelsSeparation", labelsSeparation);
        field("ShowLabels", showLabels);
        field("Inverted", inverted);
        field("GridPen", gridPen);
        field("TicksPen", ticksPen);
        field("MinorTicksPen", minorTicksPen);
        field("TickLen", tickLen);
        field("MinorTickLen", minorTickLen);
        field("MinorTickCount", minorTickCount);
        field("DateTimeIfEmpty", dateTimeIfEmpty);
    }

private:
    friend class TXChart;
    void roundIncrement();

    bool m_horizontal;
    double m_minimum = 0, m_maximum = 0;
};

struct TXAxes
{
    TXAxis left{false, true}, right{false}, top{true}, bottom{true, true}, depth;
    bool diagZero = false; // both axes share one zero at their corner

    void fields(auto &&field)
    {
        field("LeftAxis", left);
        field("RightAxis", right);
        field("TopAxis", top);
        field("BottomAxis", bottom);
        field("DepthAxis", depth);
        field("DiagZero", diagZero);
    }
};

} // namespace PlotwiseImpl

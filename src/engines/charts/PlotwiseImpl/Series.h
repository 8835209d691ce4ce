#pragma once
// One series of values and its kinds.
//
//     auto &visits = chart.NewSeries<TXLineSeries>();
//     visits.title = tr("Visits");
//     visits.xDateTime = true;
//     for (const Day &day : days)
//         visits.AddXY(zqUtils::ToDays(day.date), day.visits);
#include "PlotwiseImpl/Elements.h"
#include <QMap>
#include <QVariant>
#include <memory>
#include <optional>

namespace PlotwiseImpl {

class TXAxis;

struct TXPoint
{
    double x = 0, y = 0;
    QString label, hint;
    QColor color{}; // NoColor: there is no value, and lines break here
    bool visible = true;
    bool intermediate = false; // fills a period without data; lines break here as well
    QVariant userData{};

    bool drawn() const;
};

// What a caller adds to a point derives from it.
struct TXValueExtension
{
    virtual ~TXValueExtension() = default;
    int valueIndex = 0;
};

class TXSeries : public std::enable_shared_from_this<TXSeries>
{
public:
    enum TitleStyle { Title, Summary, TitleAndSummary };

    virtual ~TXSeries() = default;
    virtual const char *ClassName() const = 0; // "TXLineSeries": streams and creators know it by this name

    bool active = true;
    TXMarks marks;
    TXValuesTips tips;
    QString name; // unique in its chart
    QString title;
    TXGraphicProps graphicProps{.color = QColor()}; // without a colour it takes the palette's: see TXChart::SeriesColor()
    bool xDateTime = false, yDateTime = false;
    int depth = -1;
    bool colorEachPoint = false;
    bool isFirstUncompleted = false, isLastUncompleted = false; // periods that still go on are drawn lighter
    TXSeriesAnimation animation;
    QString summaryValue;
    int titleStyle = Title;
    QString titleStyleFormat = "%s %s";
    bool showInLegend = true;
    int zOrder = 0; // a smaller one lies in front; among equals lines lie before bars, and later series before earlier ones

    QList<TXPoint> points;
    QList<double> frame; // while it is animated: what is drawn in place of the points' y

    QString DisplayTitle() const;
    bool IsUncompletedPoint(int index) const;
    double shownY(int index) const { return frame.isEmpty() ? points[index].y : frame.value(index); }

    void AddX(double x, const QString &label = {}) { AddXY(x, 0, label); }
    void AddY(double y, const QString &label = {}) { AddXY(points.isEmpty() ? 0 : points.last().x + 1, y, label); }
    void AddXY(double x, double y, const QString &label = {}) { points.append({x, y, label, {}}); }
    void SetCount(int count); // new points stand at x = their index, y = 0
    void Clear();             // points and extensions
    void FillSampleValues(int count);
    void SortByX(const TXAxis &bottom);
    void TruncXLeft(double x, const TXAxis &bottom);
    void TruncXRight(double x, const TXAxis &bottom);
    void TruncYBottom(double y, const TXAxis &left);
    void TruncYTop(double y, const TXAxis &left);
    // Puts the points on the steps of the axis, from its first date on. False: they are no dates, or its range is automatic.
    bool SetWholeDateTime(const TXAxis &bottom);

    // One for each index, which stays when points move or go.
    template<class Kind = TXValueExtension>
    Kind &CreateValueExtension(int index)
    {
        const auto made = std::make_shared<Kind>();
        made->valueIndex = index;
        m_extensions[index] = made;
        return *made;
    }
    TXValueExtension *GetValueExtension(int index) const { return m_extensions.value(index).get(); }

    // Periods of a history chart; the bottom axis has a fixed range of dates. Bounds lie at any time within their period, none
    // means open. `AddIntermediates` makes each period without data a gap, then does what `SetUncompletedPeriods` does.
    using Bound = std::optional<double>;
    void AddIntermediates(const TXAxis &bottom, Bound first, Bound last, bool truncate, bool sort);
    void SetUncompletedPeriods(const TXAxis &bottom, Bound first, Bound last, bool truncate, bool sort);
    void RemoveIntermediates();

    void fields(auto &&field)
    {
        field("Active", active);
        field("Marks", marks);
        field("ValuesTips", tips);
        field("SeriesName", name);
        field("SeriesTitle", title);
        field("GraphicProps", graphicProps);
        field("XDateTime", xDateTime);
        field("YDateTime", yDateTime);
        field("Depth", depth);
        field("ColorEachPoint", colorEachPoint);
        field("IsFirstUncompleted", isFirstUncompleted);
        field("IsLastUncompleted", isLastUncompleted);
        field("SeriesAnimation", animation);
        field("SummaryValue", summaryValue);
        field("TitleStyle", titleStyle);
        field("TitleStyleFormat", titleStyleFormat);
        field("ShowInLegend", showInLegend);
    }

private:
    QMap<int, std::shared_ptr<TXValueExtension>> m_extensions;
};

class TXCustomPointSeries : public TXSeries
{
public:
    TXPointer pointer;

    void fields(auto &&field)
    {
        TXSeries::fields(field);
        field("Pointer", pointer);
    }
};

// Its last point always has a dot.
class TXLineSeries : public TXCustomPointSeries
{
public:
    TXLineSeries()
    {
        pointer.visible = false;
        graphicProps.pen = QPen(look::Ink, 2); // its colour is the series'; Qt::NoPen: no line
    }
    const char *ClassName() const override { return "TXLineSeries"; }

    bool clickableLine = true, stairs = false;
    int lineHeight = 0; // in a 3D view the line's band, in percent of the depth; 0: all of it

    void fields(auto &&field)
    {
        TXCustomPointSeries::fields(field);
        field("ClickableLine", clickableLine);
        field("Stairs", stairs);
        field("LineHeight", lineHeight);
    }
};

class TXPointsSeries : public TXCustomPointSeries
{
public:
    const char *ClassName() const override { return "TXPointsSeries"; }
};

class TXBarSeries : public TXSeries
{
public:
    enum Style {
        Rectangle, Pyramid, InvPyramid, Cylinder, Ellipse, Arrow, RectGradient, Cone, SlantCube, Diamond, InvArrow, InvCone
    };
    enum MultiBar { Overlapped, SideBySide, Stacked, Stacked100 };
    const char *ClassName() const override { return "TXBarSeries"; }

    int barStyle = Rectangle;
    TXGradient gradient;
    int barWidthPercent = 60; // of the room that its category has
    int transparency = 0;
    int multiBar = SideBySide;
    int depthPercent = 100;
    std::function<void(const TXBarSeries &series, int point, int &style)> onGetBarStyle; // may give one bar another style

    void fields(auto &&field)
    {
        TXSeries::fields(field);
        field("BarStyle", barStyle);
        field("Gradient", gradient);
        field("BarWidthPercent", barWidthPercent);
        field("Transparency", transparency);
        field("MultiBar", multiBar);
        field("DepthPercent", depthPercent);
    }
};

// The small slices of a pie, drawn as one.
struct TXOtherSlice
{
    enum Style { None, BelowPercent, BelowValue };
    QColor color = 0xB5BFC4;
    int style = None;
    QString text = "Other";
    double value = 0; // where "small" ends
    TXLegend legend{.graphicProps = {}, .gradient = {}, .visible = false, .shadow = {}}; // shown: the chart's legend lists them too
    bool visible = true;
    int maxNoOtherCount = 10; // at most so many slices stand for themselves, the biggest ones

    void fields(auto &&field)
    {
        field("Color", color);
        field("Style", style);
        field("Text", text);
        field("Value", value);
        field("OtherLegend", legend);
        field("OtherVisible", visible);
        field("MaxNoOtherCount", maxNoOtherCount);
    }
};

struct TXPieFocus // of the slice under the mouse
{
    bool active = false;
    QPen pen = QPen(look::Ink, 2);

    void fields(auto &&field)
    {
        field("Active", active);
        field("Pen", pen);
    }
};

class TXPieSeries : public TXSeries
{
public:
    TXPieSeries() { colorEachPoint = true; }
    const char *ClassName() const override { return "TXPieSeries"; }

    int rotationAngle = 0, angleSize = 360; // degrees
    TXGradient gradient;
    TXShadow shadow;
    TXOtherSlice otherSlice;
    int explodeBiggest = 0; // percent of the radius
    QMap<int, int> explodedSlices; // the same for single points
    QMap<int, int> sliceHeights;   // in a 3D view, in percent of the pie's thickness
    TXPieFocus focus;
    int donutPercent = 0; // the hole

    struct Slice
    {
        int point; // -1: the other slice
        double value;
    };
    QList<Slice> Slices() const;
    bool BelongsToOtherSlice(int point) const;
    bool HasOther() const;
    double OtherValue() const;

    void fields(auto &&field)
    {
        TXSeries::fields(field);
        field("RotationAngle", rotationAngle);
        field("AngleSize", angleSize);
        field("Gradient", gradient);
        field("Shadow", shadow);
        field("OtherSlice", otherSlice);
        field("ExplodeBiggest", explodeBiggest);
        field("PieFocus", focus);
        field("DonutPercent", donutPercent);
    }
};

std::shared_ptr<TXSeries> NewSeriesOf(const QString &className); // none for an unknown name

// Calls with the series as what it is.
template<class Call>
void visitSeries(TXSeries &series, Call &&call)
{
    if (auto line = dynamic_cast<TXLineSeries *>(&series))
        call(*line);
    else if (auto bar = dynamic_cast<TXBarSeries *>(&series))
        call(*bar);
    else if (auto pie = dynamic_cast<TXPieSeries *>(&series))
        call(*pie);
    else
        call(static_cast<TXPointsSeries &>(series));
}

} // namespace PlotwiseImpl

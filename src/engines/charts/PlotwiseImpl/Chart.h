#pragma once
// One chart: its parts, its series and how it is drawn. Set fields as you like, then draw; nothing else has to be told.
//
//     TXChart chart;
//     chart.title.text = tr("Visits by country");
//     auto &bars = chart.NewSeries<TXBarSeries>();
//     for (const Country &country : countries)
//         bars.AddY(country.visits, country.name);
//     chart.Draw(painter, rectangle);      or GraphicExporter(chart, "PNG").SaveToFile(…)
//
// On windows: TXVisualChart in PlotwisePack.
#include "PlotwiseImpl/Axis.h"
#include "PlotwiseImpl/Series.h"

class QPainter;

namespace PlotwiseImpl {

// Lines that are computed from another series.
struct TXFunction
{
    bool enabled = false;
    std::weak_ptr<TXSeries> appliesTo;
    double period = 0; // what makes one mean; 0: all points
    int periodAlign = 1; // a mean stands at the first, the middle or the last point of its period
    int periodStyle = 0; // 0: the period counts points, 1: it is a length of the axis

    void fields(auto &&field)
    {
        field("PeriodAlign", periodAlign);
        field("PeriodStyle", periodStyle);
        field("Period", period);
        field("Enabled", enabled);
    }
};
struct TXTrend : TXFunction
{
    enum Type { Linear, Logarithmic, Exponential, Power };
    int trendType = Linear;

    void fields(auto &&field)
    {
        TXFunction::fields(field);
        field("TrendType", trendType);
    }
};
struct TXAvg : TXFunction
{
    bool includeNulls = true;

    void fields(auto &&field)
    {
        TXFunction::fields(field);
        field("IncludeNulls", includeNulls);
    }
};
struct TXStatistical
{
    TXTrend trend;
    TXAvg avg;

    void fields(auto &&field)
    {
        field("Trend", trend);
        field("Avg", avg);
    }
};

struct Hit
{
    int series = -1, point = -1; // -1: none; of a pie the other slice
    explicit operator bool() const { return series >= 0; }
};

QColor PaletteColor(const QList<QColor> &palette, int index); // beyond its end the same ones come again, lighter

class TXChart
{
public:
    TXChart() = default;
    TXChart(const TXChart &) = delete;
    TXChart &operator=(const TXChart &) = delete;

    TXGradient gradient{.active = true, .end = look::Paper}; // themes colour it
    TXAxes axes;
    TXLegend legend;
    bool view3D = false, antiAlias = true, antiAliasText = true, monochrome = false;
    QColor color = look::Paper;
    int chart3DPercent = 15; // depth
    TXShadow shadow;
    TXWalls walls;
    TXBackImage backImage;
    TXChartTitle title{.visible = true, .font = {.height = 13, .weight = QFont::DemiBold}};
    TXChartTitle subTitle{.visible = true, .font = {look::Ink2, 12}};
    TXView3DOptions view3DOptions;
    bool isDataSerialized = true;
    TXMargins margins;
    TXStatistical statistic;
    QList<QColor> palette = DefaultPalette();

    // Left out for printing.
    bool hideBackground = false, hideShadows = false;

    static QList<QColor> DefaultPalette(); // told apart by colour-blind readers; from its end on lines are dashed, areas lighter

    // The series, in the order in which they are drawn.
    int SeriesCount() const { return int(m_series.size()); }
    TXSeries &Series(int index) const { return *m_series.at(index); }
    TXSeries *SeriesByName(const QString &name) const; // ignores letter case
    int IndexOf(const TXSeries &series) const;
    int VisibleSeriesCount() const;
    // Named Series1, Series2…
    template<class Kind>
    Kind &NewSeries()
    {
        return static_cast<Kind &>(NewSeries(std::make_shared<Kind>()));
    }
    TXSeries &NewSeries(const QString &className); // "TXLineSeries"; throws for an unknown one
    TXSeries &NewSeries(const std::shared_ptr<TXSeries> &series, int index = -1);
    void Delete(int index) { m_series.removeAt(index); }
    void Clear() { m_series.clear(); }
    // Another kind with the same points, names and settings; trend and average follow it.
    TXSeries &ChangeSeriesType(int index, const QString &className);

    bool SetWholeDateTime(); // of every series; false: not all could take it
    int BarWidth(const TXBarSeries &series, const QRectF &area) const; // pixels; 0: it has no bars there
    QSizeF PieRadius(const QRectF &area) const;

    QColor SeriesColor(const TXSeries &series) const;
    QColor PointColor(const TXSeries &series, int point) const; // also of a slice; -1 is the other slice

    // The range of the data, with 0 and some head room for values.
    void AdjustMaxMin(TXAxis &axis) const;
    QList<QPointF> TrendLine() const, AverageLine() const; // empty when they are off or have no source

    void Draw(QPainter &painter, const QRectF &area, Hit focus = {}) const;
    Hit PointAt(const QRectF &area, QPointF position) const;
    int LegendEntryAt(const QRectF &area, QPointF position) const; // the series' index, -1 for none
    // The value as a mark, a tip or a legend tells it; `style` is a TXTextStyle.
    QString ValueText(const TXSeries &series, int point, int style, bool showSeriesTitle) const;

    // All stored properties but the series and the palette.
    void fields(auto &&field)
    {
        field("Gradient", gradient);
        field("Axes", axes);
        field("Legend", legend);
        field("View3D", view3D);
        field("AntiAlias", antiAlias);
        field("AntiAliasText", antiAliasText);
        field("Color", color);
        field("Chart3DPercent", chart3DPercent);
        field("Monochrome", monochrome);
        field("Shadow", shadow);
        field("Walls", walls);
        field("BackImage", backImage);
        field("Title", title);
        field("SubTitle", subTitle);
        field("View3DOptions", view3DOptions);
        field("IsDataSerialized", isDataSerialized);
        field("Margins", margins);
        field("Statistic", statistic);
    }

private:
    QList<std::shared_ptr<TXSeries>> m_series;
};

} // namespace PlotwiseImpl

#pragma once
// A chart laid out in an area: where everything stands, for drawing and for the mouse.
#include "PlotwiseImpl/Chart.h"
#include <QFontMetricsF>
#include <QPainterPath>

namespace PlotwiseImpl {

QColor LightenColor(const QColor &color, int percent);

class Plot
{
public:
    Plot(const TXChart &chart, const QRectF &area);
    void draw(QPainter &painter, Hit focus) const;
    Hit pointAt(QPointF position) const;
    int legendEntryAt(QPointF position) const;
    int barWidth(int series) const;
    QSizeF pieRadius() const { return {m_radiusX, m_radiusY}; }

private:
    enum { TrendLine, AverageLine };
    struct Scale
    {
        double low = 0, high = 1, start = 0, end = 1; // values, and where they stand
        double operator()(double value) const { return start + (value - low) / (high - low) * (end - start); }
    };
    struct Tick
    {
        double value;
        QString text;
        QRectF box{}; // of the text; empty: not shown
        QColor color{};
    };
    struct Entry // of the legend
    {
        QString text;
        QColor color;
        int series, point; // -1: not one; without a series one of the computed lines
        QRectF box{};
    };
    struct Bar
    {
        int series, point;
        QRectF box;
    };
    struct Sector
    {
        int series, point;
        double start, span; // degrees, as Qt counts them
        QPointF shift;
    };

    QRectF textBlock(const TXChartTitle &title);
    void layOutLegend();
    void layOutAxes();
    void layOutPie();
    void findRanges();
    QList<Tick> valueTicks(const TXAxis &axis, Scale &scale, double length, double room) const;
    QList<Tick> bottomTicks() const;
    void placeBottomLabels();
    QList<int> layers() const; // the Z orders, from the front
    Hit pointAt(QPointF position, int layer) const;
    QList<Bar> bars() const;
    QList<Sector> sectors() const;
    QTransform view() const; // how a 3D view moves all but titles and legend
    QPointF at(QPointF front, double z) const;
    QPointF position(const TXSeries &series, int point) const;

    QColor tone(const QColor &color) const;
    QPen tone(QPen pen) const;
    QFont zoomed(const TXFont &font) const;
    void drawBox(QPainter &painter, const QPainterPath &shape, const TXGraphicProps &props, const TXGradient &gradient,
                 const TXShadow &shadow) const;
    void drawBackImage(QPainter &painter, const QRectF &box) const;
    void drawText(QPainter &painter, const QRectF &box, const TXFont &font, const QString &text, Qt::Alignment alignment) const;
    void drawLegend(QPainter &painter) const;
    void drawGrid(QPainter &painter) const;
    void drawAxisLabels(QPainter &painter) const;
    void drawBars(QPainter &painter, int layer) const;
    QPen linePen(int index) const;
    void drawLine(QPainter &painter, int index) const;
    void drawFunction(QPainter &painter, int function) const;
    QPen functionPen(int function) const;
    void drawPointer(QPainter &painter, QPointF middle, const TXPointer &pointer, const QColor &color) const;
    void drawPies(QPainter &painter, Hit focus) const;
    void drawMarks(QPainter &painter) const;
    QBrush fill(const QColor &color, const TXGradient &gradient, const QRectF &box) const;

    const TXChart &m_chart;
    const QList<QPointF> m_functions[2]; // the computed lines
    QRectF m_area, m_free; // m_free: what titles and legend leave
    QRectF m_title, m_subTitle, m_legend, m_plot;
    QList<Entry> m_entries;
    bool m_pie = false, m_empty = true, m_dates = false, m_bars = false, m_whole = true, m_wholeX = true, m_percent = false;
    double m_category = 1; // the distance of two bars
    Scale m_x, m_y;
    QList<Tick> m_xTicks, m_yTicks;
    int m_labelsAngle = 0; // of the bottom axis, in degrees
    double m_labelsBottom = 0, m_marksBelow = 0;
    QPointF m_depth; // from the front to the back of a 3D view
    double m_radiusX = 0, m_radiusY = 0;
};

} // namespace PlotwiseImpl

/*
 * Keeps the series of a chart and derives from them what is shown: colours, axis limits, trend and
 * average lines, and the texts of values. The place of a series in the list selects its palette
 * colour, so inserting one can recolour those behind it. Trend and average refer to their series
 * without owning it and read its points anew at each call. Layout, painting and hit tests go to a
 * Plot that is built from the chart and an area for each request, so no measurements are stored
 * here.
 */
#include "PlotwiseImpl/Chart.h"
#include "PlotwiseImpl/Plot.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqUtils/ValueFormat.h"
#include <QPainter>
#include <cmath>

namespace PlotwiseImpl {

namespace {

// Least squares over (x, y); none when all x are the same.
std::optional<std::pair<double, double>> fit(const QList<QPointF> &points)
{
    double x = 0, y = 0, xx = 0, xy = 0;
    for (const QPointF &point : points) {
        x += point.x();
        y += point.y();
    }
    // Deviations from the means keep the sums small; dates lie in the ten thousands, and their
    // squares would cost precision.
    x /= double(points.size());
    y /= double(points.size());
    for (const QPointF &point : points) {
        xx += (point.x() - x) * (point.x() - x);
        xy += (point.x() - x) * (point.y() - y);
    }
    if (!(xx > 0))
        return {};
    // The intercept comes first, then the slope: (1, 2), (2, 4), (3, 6) give 0 and 2.
    return std::pair(y - xy / xx * x, xy / xx);
}

// A period that still goes on would pull the line down.
QList<QPointF> finishedPoints(const TXFunction &function, bool withGaps = false)
{
    const std::shared_ptr<TXSeries> source = function.appliesTo.lock();
    QList<QPointF> points;
    // A function that is off, or whose series no longer exists, gives no points, and both callers
    // then return no line.
    if (!function.enabled || !source)
        return points;
    for (int i = 0; i < source->points.size(); ++i) {
        const TXPoint &point = source->points[i];
        const bool unfinished = (source->isFirstUncompleted && i == 0) ||
                                (source->isLastUncompleted && i + 1 == source->points.size());
        // An undrawn point is normally skipped; with gaps wanted, one marked as intermediate
        // counts as 0 and lowers the mean.
        if (!unfinished && point.drawn())
            points.append({point.x, point.y});
        else if (!unfinished && withGaps && point.intermediate)
            points.append({point.x, 0});
    }
    return points;
}

// The colours of bars and slices. Those of the palette differ in their hue, of which grey keeps nothing.
const QList<QColor> &areaPalette(const TXChart &chart)
{
    static const QList<QColor> greys{0x282828, 0xD2D2D2, 0x6E6E6E, 0xE8E8E8, 0x484848, 0xA0A0A0, 0x888888};
    return chart.monochrome ? greys : chart.palette;
}

} // namespace

QColor LightenColor(const QColor &color, int percent)
{
    // Moves a channel by a share of its distance to 255: 23 at 35 percent becomes 23 + 81.2,
    // rounded to 104.
    const auto part = [&](int value) { return qRound(value + (255 - value) * percent / 100.0); };
    return QColor(part(color.red()), part(color.green()), part(color.blue()), color.alpha());
}

QColor PaletteColor(const QList<QColor> &palette, int index)
{
    // Later rounds through the palette are lighter, by 35 and then at most 60 percent. With 7
    // colours, index 7 is the first colour lightened by 35, while 14 and 21 look the same at 60.
    // The palette must not be empty, because its size is the divisor.
    return LightenColor(palette[index % palette.size()], qMin(60, 35 * int(index / palette.size())));
}

QList<QColor> TXChart::DefaultPalette()
{
    return {0x17607D, 0xC97E00, 0x6B2C51, 0x2B99DE, 0xA83E26, 0x888D96, 0x498B5C};
}

TXSeries *TXChart::SeriesByName(const QString &name) const
{
    for (const auto &series : m_series) {
        if (series->name.compare(name, Qt::CaseInsensitive) == 0)
            return series.get();
    }
    return nullptr;
}

int TXChart::IndexOf(const TXSeries &series) const
{
    for (int i = 0; i < m_series.size(); ++i) {
        if (m_series[i].get() == &series)
            return i;
    }
    return -1;
}

int TXChart::VisibleSeriesCount() const
{
    return int(std::count_if(m_series.begin(), m_series.end(), [](const auto &series) { return series->active; }));
}

TXSeries &TXChart::NewSeries(const QString &className)
{
    const std::shared_ptr<TXSeries> series = NewSeriesOf(className);
    if (!series)
        throw Exception(tr("There is no chart series \"%1\".").arg(className));
    return NewSeries(series);
}

TXSeries &TXChart::NewSeries(const std::shared_ptr<TXSeries> &series, int index)
{
    if (series->name.isEmpty()) {
        // The new number follows the highest one in use and fills no gaps: Series1 and Series4
        // lead to Series5. A name like SeriesA counts as 0.
        int last = 0;
        for (const auto &other : std::as_const(m_series))
            last = qMax(last, other->name.startsWith("Series") ? other->name.mid(6).toInt() : 0);
        series->name = QString("Series%1").arg(last + 1);
    }
    m_series.insert(index < 0 ? m_series.size() : index, series);
    return *series;
}

TXSeries &TXChart::ChangeSeriesType(int index, const QString &className)
{
    // Both are fetched before anything changes, so an unknown class leaves the chart as it was.
    // Holding the old series here also keeps it alive for the comparison at the end.
    const std::shared_ptr<TXSeries> old = m_series.at(index), fresh = NewSeriesOf(className);
    if (!fresh)
        throw Exception(tr("There is no chart series \"%1\".").arg(className));
    const bool colorEachPoint = fresh->colorEachPoint;
    const QPen pen = fresh->graphicProps.pen; // around bars it may be none, which would hide a line
    // Assigns the common TXSeries part alone; whatever the new class adds keeps its defaults. The
    // two values saved above are put back because they suit the new type.
    static_cast<TXSeries &>(*fresh) = *old;
    fresh->colorEachPoint = colorEachPoint;
    fresh->graphicProps.pen = pen;
    m_series[index] = fresh;
    // Without this the functions would still point to the replaced series and lose it as soon as
    // its last owner lets go.
    for (TXFunction *function : {static_cast<TXFunction *>(&statistic.trend), static_cast<TXFunction *>(&statistic.avg)}) {
        if (function->appliesTo.lock() == old)
            function->appliesTo = fresh;
    }
    return *fresh;
}

bool TXChart::SetWholeDateTime()
{
    // Counting the failures, instead of stopping at the first, makes sure that every series is
    // asked. Without series the result is true.
    return std::ranges::count_if(m_series, [this](const auto &series) { return !series->SetWholeDateTime(axes.bottom); }) == 0;
}

int TXChart::BarWidth(const TXBarSeries &series, const QRectF &area) const
{
    return Plot(*this, area).barWidth(IndexOf(series));
}

QSizeF TXChart::PieRadius(const QRectF &area) const
{
    return Plot(*this, area).pieRadius();
}

QColor TXChart::SeriesColor(const TXSeries &series) const
{
    if (series.graphicProps.color.isValid())
        return series.graphicProps.color;
    // A series that is not in this chart has index -1 and takes the first colour.
    const int index = qMax(0, IndexOf(series));
    if (palette.isEmpty())
        return look::Ink;
    // Lines of the second round are dashed.
    return dynamic_cast<const TXCustomPointSeries *>(&series) ? palette[index % palette.size()]
                                                                : PaletteColor(areaPalette(*this), index);
}

QColor TXChart::PointColor(const TXSeries &series, int point) const
{
    // A negative index means the slice of a pie that gathers the others. For real points their own
    // colour comes first, then the palette if each point is coloured, then the colour of the
    // series.
    if (point < 0) {
        const auto pie = dynamic_cast<const TXPieSeries *>(&series);
        return pie ? pie->otherSlice.color : SeriesColor(series);
    }
    const TXPoint &value = series.points.at(point);
    if (value.color.isValid())
        return value.color;
    if (series.colorEachPoint && !palette.isEmpty())
        return PaletteColor(areaPalette(*this), point);
    return SeriesColor(series);
}

void TXChart::AdjustMaxMin(TXAxis &axis) const
{
    // The limits start reversed, so they stay reversed if no point is counted, and the axis then
    // keeps its old range.
    double minimum = INFINITY, maximum = -INFINITY;
    for (const auto &series : m_series) {
        if (!series->active || dynamic_cast<const TXPieSeries *>(series.get()))
            continue;
        for (const TXPoint &point : std::as_const(series->points)) {
            // A gap has no height to count, but its x still takes up room on a horizontal axis.
            if (!axis.horizontal() && !point.drawn())
                continue;
            minimum = qMin(minimum, axis.horizontal() ? point.x : point.y);
            maximum = qMax(maximum, axis.horizontal() ? point.x : point.y);
        }
    }
    if (minimum > maximum)
        return;
    // With dates and categories a 0 would push all values to the right border.
    axis.m_minimum = axis.horizontal() ? minimum : qMin(0.0, 1.05 * minimum);
    // Vertical limits include 0 and leave five percent beyond the data: values from 20 to 100 give
    // 0 to 105, and -10 to 40 give -10.5 to 42.
    axis.m_maximum = axis.horizontal() ? maximum : qMax(0.0, 1.05 * maximum);
    axis.roundIncrement();
}

QList<QPointF> TXChart::TrendLine() const
{
    const TXTrend &trend = statistic.trend;
    QList<QPointF> points = finishedPoints(trend);
    if (points.size() < 2)
        return {};
    // Curves are straight lines over logarithms, counted from just before the first point.
    const double origin = points.first().x() - 1;
    const bool logX = trend.trendType == TXTrend::Logarithmic || trend.trendType == TXTrend::Power;
    const bool logY = trend.trendType == TXTrend::Exponential || trend.trendType == TXTrend::Power;
    // The origin is one unit before the first point, whose distance is thus 1 and whose logarithm
    // is 0. The lower bound keeps the logarithm finite for an x at or before the origin.
    const auto along = [&](double x) { return logX ? std::log(qMax(1e-9, x - origin)) : x - origin; };
    QList<QPointF> fitted;
    // Values of 0 or less have no logarithm and stay out of the fit, yet the curve is still
    // evaluated at their x.
    for (const QPointF &point : std::as_const(points)) {
        if (!logY || point.y() > 0)
            fitted.append({along(point.x()), logY ? std::log(point.y()) : point.y()});
    }
    const auto line = fitted.size() < 2 ? std::nullopt : fit(fitted);
    if (!line)
        return {};
    // Undoes the logarithm of y. Exponential with (10, 2), (11, 4), (12, 8) has distances 1, 2, 3,
    // intercept 0 and slope ln 2, which gives 2, 4 and 8 again.
    for (QPointF &point : points) {
        const double y = line->first + line->second * along(point.x());
        point.setY(logY ? std::exp(y) : y);
    }
    return trend.trendType == TXTrend::Linear ? QList{points.first(), points.last()} : points;
}

QList<QPointF> TXChart::AverageLine() const
{
    const TXAvg &avg = statistic.avg;
    const QList<QPointF> points = finishedPoints(avg, avg.includeNulls);
    QList<QPointF> means;
    // Splits the points into consecutive groups, not a moving window: a period of 3 points over 7
    // makes groups of 3, 3 and 1.
    for (qsizetype start = 0, end; start < points.size(); start = end) {
        double sum = 0;
        for (end = start; end < points.size(); ++end) {
            // Style 0 counts points, the others measure the distance in x. The first point of a
            // group has 0 done, so each group takes at least one and the division below is sound.
            const double done = avg.periodStyle == 0 ? double(end - start) : points[end].x() - points[start].x();
            if (avg.period > 0 && done >= avg.period)
                break;
            sum += points[end].y();
        }
        const double mean = sum / double(end - start);
        // Without a period the loop above has run through all points, and their mean becomes one
        // flat line from the first to the last.
        if (!(avg.period > 0))
            return {{points.first().x(), mean}, {points.last().x(), mean}};
        const double first = points[start].x(), last = points[end - 1].x();
        means.append({avg.periodAlign == 0 ? first : avg.periodAlign == 1 ? (first + last) / 2 : last, mean});
    }
    return means;
}

QString TXChart::ValueText(const TXSeries &series, int point, int style, bool showSeriesTitle) const
{
    const auto pie = dynamic_cast<const TXPieSeries *>(&series);
    if (point >= series.points.size() || (point < 0 && !pie))
        return {};
    const double y = point < 0 ? pie->OtherValue() : series.points[point].y;
    const double x = point < 0 ? 0 : series.points[point].x;
    // With the default format, values from 1000 up lose their decimals; a format set on the left
    // axis is used unchanged.
    const auto number = [&](double value) {
        return series.yDateTime
                   ? FormatDate(axes.left.dateTimeFormat.isEmpty() ? "hh:nn:ss" : axes.left.dateTimeFormat, value)
                   : FormatNumber(qAbs(value) >= 1000 && axes.left.valuesFormat == TXAxis::DefaultFormat ? "#,##0"
                                                                                                         : axes.left.valuesFormat,
                                  value);
    };
    const auto date = [&](double value) {
        const QString format = axes.bottom.dateTimeFormat;
        return series.xDateTime ? FormatDate(format.isEmpty() ? "yyyy-mm-dd" : format, value) : FormatNumber("#,##0.###", value);
    };
    // Shares are taken of the sum of absolute values, so 30 and -10 count as 75 and 25 percent. A
    // total of 0 gives 0 instead of a division by zero.
    const auto percent = [&] {
        double total = 0;
        for (const TXPoint &other : series.points)
            total += other.drawn() ? qAbs(other.y) : 0;
        const QString part = FormatNumber("0.#%", total > 0 ? qAbs(y) / total : 0);
        return style == ShowPercentTotal || style == ShowLabelPercentTotal ? tr("%1 of %2").arg(part, number(total)) : part;
    };
    QString label = point < 0 ? pie->otherSlice.text : series.points[point].label;
    // A slice without a label is numbered from 1; in other series the x value stands in.
    if (label.isEmpty())
        label = pie ? QString::number(point + 1) : date(x);

    QString shown;
    switch (style) {
    case ShowValue: shown = number(y); break;
    case ShowPercent:
    case ShowPercentTotal: shown = percent(); break;
    case ShowLabel: shown = label; break;
    case ShowLabelPercent:
    case ShowLabelPercentTotal: shown = label + ": " + percent(); break;
    case ShowLabelValue: shown = label + ": " + number(y); break;
    case ShowXValue: shown = date(x); break;
    case ShowXYValue: shown = date(x) + ", " + number(y); break;
    case ShowHint: shown = point < 0 ? QString() : series.points[point].hint; break;
    default: break;
    }
    // The title goes on a line above the value, or stands alone if the style yields no text.
    if (showSeriesTitle && !series.title.isEmpty())
        shown = shown.isEmpty() ? series.title : series.title + '\n' + shown;
    return shown;
}

void TXChart::Draw(QPainter &painter, const QRectF &area, Hit focus) const
{
    Plot(*this, area).draw(painter, focus);
}

// The area must be the one given to Draw, as the layout is computed again from it.
Hit TXChart::PointAt(const QRectF &area, QPointF position) const
{
    return Plot(*this, area).pointAt(position);
}

int TXChart::LegendEntryAt(const QRectF &area, QPointF position) const
{
    return Plot(*this, area).legendEntryAt(position);
}

} // namespace PlotwiseImpl

/*
 * Turns a chart and a rectangle into pixel geometry: boxes for titles and legend, axis scales with
 * ticks, bars, pie sectors, and the lookup from a position back to a point. The constructor does
 * the layout once, and each step cuts its share off m_free, so the order of the steps decides what
 * sits outside what. The remainder becomes m_plot, into which the axes or the pie are fitted. Bars
 * and sectors are not stored; bars() and sectors() work them out from the scales or radii on each
 * call, and pointAt() searches those same results.
 */
#include "PlotwiseImpl/Plot.h"
#include "platform/objects/Text.h"
#include "zqUtils/ValueFormat.h"
#include <QHash>
#include <QRegularExpression>
#include <cmath>
#include <set>

namespace PlotwiseImpl {

namespace {

constexpr double Gap = 8, Swatch = 12, RowHeight = 20;
constexpr double LineLabelRoom = 36; // between two labels of a vertical axis

// Picks the smallest round step not below atLeast: 23 has power 10 and gives 25, from factor 2.5.
// With whole set, fractions are passed over, so 2.3 gives 5 and not 2.5.
double niceStep(double atLeast, bool whole)
{
    // Written as a negation so that NaN ends here too, before the logarithm.
    if (!(atLeast > 0))
        return 1;
    const double power = std::pow(10, std::floor(std::log10(atLeast)));
    for (const double factor : {1.0, 2.0, 2.5, 5.0, 10.0, 20.0}) {
        const double step = factor * power;
        // The tolerance accepts a step that rounding left a hair below atLeast. Factor 10 matters
        // for whole steps under 1: 0.3 has power 0.1 and reaches 1 only there.
        if (step >= atLeast * (1 - 1e-9) && (!whole || std::fmod(step, 1) == 0))
            return step;
    }
    return whole ? qMax(1.0, 10 * power) : 10 * power;
}

// 1.5k, 20M; empty when that would lose digits.
QString compact(double value)
{
    const double size = std::abs(value);
    const auto [unit, sign] = size >= 1e9 ? std::pair(1e9, "B") : size >= 1e6 ? std::pair(1e6, "M") : std::pair(1e3, "k");
    if (size < 1000)
        return FormatNumber("#,##0.###", value);
    // Two decimals of the unit are shown, so the value must be a whole number of hundredths: 1,250
    // is 125 hundredths of k and becomes 1.25k, while 1,234 is 123.4 and returns empty.
    const double hundredths = size / unit * 100;
    return std::abs(hundredths - std::round(hundredths)) > 1e-6 ? QString() : FormatNumber("#,##0.##", value / unit) + sign;
}

const TXBarSeries *asBars(const TXSeries &series)
{
    return dynamic_cast<const TXBarSeries *>(&series);
}
const TXPieSeries *asPie(const TXSeries &series)
{
    return dynamic_cast<const TXPieSeries *>(&series);
}

// Bars of one date stand together also when the dates differ in their last digits.
qint64 place(double x)
{
    // On a date axis x counts days, so one unit here is 1e-5 of a day, a little under a second.
    // The integer serves as a hash key, for which doubles with rounding noise would not do.
    return qint64(std::llround(x * 1e5));
}

} // namespace

// Titles come before the legend and the legend before the plot, because each reads the m_free that
// the one before it left. An active pie decides for the pie layout even when series of other kinds
// are present.
Plot::Plot(const TXChart &chart, const QRectF &area)
    : m_chart(chart), m_functions{chart.TrendLine(), chart.AverageLine()}, m_area(area)
{
    const TXMargins &margins = chart.margins;
    // Margins are pixels when units is 1, otherwise percent of the area: 5 on a width of 600 gives
    // x = 6 and so 30 pixels.
    const double x = margins.units == 1 ? 1 : area.width() / 100, y = margins.units == 1 ? 1 : area.height() / 100;
    m_free = area.adjusted(margins.left * x, margins.top * y, -margins.right * x, -margins.bottom * y);
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        const TXSeries &series = chart.Series(i);
        if (series.active && asPie(series))
            m_pie = true;
        // One drawn point in an active series is enough to clear m_empty. The axis layout leans on
        // this, as bottomTicks() needs an active series to look at.
        m_empty = m_empty && (!series.active || std::none_of(series.points.begin(), series.points.end(),
                                                             [](const TXPoint &point) { return point.drawn(); }));
    }
    m_title = textBlock(chart.title);
    m_subTitle = textBlock(chart.subTitle);
    if (chart.legend.visible)
        layOutLegend();
    if (m_empty)
        m_plot = m_free;
    else if (m_pie)
        layOutPie();
    else
        layOutAxes();
}

// Measures the wrapped text at the width of m_free and takes the height off its top, so the
// subtitle lands under the title. A title with its own position is placed relative to the whole
// area and takes no room from the rest.
QRectF Plot::textBlock(const TXChartTitle &title)
{
    if (!title.visible || title.text.isEmpty())
        return {};
    const double height = QFontMetricsF(title.font.font()).boundingRect(m_free, Qt::TextWordWrap, title.text).height() + 2;
    if (title.customPosition)
        return {m_area.left() + title.left, m_area.top() + title.top, m_free.width(), height};
    const QRectF box(m_free.left(), m_free.top(), m_free.width(), height);
    m_free.setTop(box.bottom() + 2);
    return box;
}

// Works in three passes: collect the entries, flow them into rows or a column with coordinates
// from 0, then move the boxes to the chosen corner and cut that strip off m_free.
void Plot::layOutLegend()
{
    const TXLegend &legend = m_chart.legend;
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        const TXSeries &series = m_chart.Series(i);
        if (!series.showInLegend || (!series.active && !legend.checkBoxes))
            continue;
        const TXPieSeries *pie = asPie(series);
        if (pie && legend.style != TXLegend::Series) {
            for (const TXPieSeries::Slice &slice : pie->Slices()) {
                if (slice.point >= 0 || pie->otherSlice.visible)
                    m_entries.append({m_chart.ValueText(series, slice.point, legend.text.style, false),
                                      m_chart.PointColor(series, slice.point), i, slice.point});
            }
            const TXOtherSlice &other = pie->otherSlice;
            for (int point = 0; other.visible && other.legend.visible && point < qMin(series.points.size(), 100); ++point) {
                if (pie->BelongsToOtherSlice(point))
                    m_entries.append({m_chart.ValueText(series, point, other.legend.text.style, false), other.color, i, point});
            }
        } else if (legend.style == TXLegend::Values && series.points.size() < 100) {
            for (int point = 0; point < series.points.size(); ++point)
                m_entries.append(
                    {m_chart.ValueText(series, point, legend.text.style, false), m_chart.PointColor(series, point), i, point});
        } else {
            QString text = series.DisplayTitle();
            if (legend.style == TXLegend::LastValues && !series.points.isEmpty())
                text = m_chart.ValueText(series, int(series.points.size()) - 1, ShowValue, false) + "  " + text;
            m_entries.append({text, m_chart.SeriesColor(series), i, -1});
        }
    }
    const auto addFunction = [&](const TXFunction &function, const QString &kind, int line) {
        // A function without points gets no entry. Series -1 keeps these entries apart from those
        // of a series, and the line number goes where a point index would be.
        if (!m_functions[line].isEmpty())
            m_entries.append({QString("%1 (%2)").arg(function.appliesTo.lock()->title, kind), look::Ink2, -1, line});
    };
    addFunction(m_chart.statistic.trend, tr("Trend"), TrendLine);
    addFunction(m_chart.statistic.avg, tr("Avg"), AverageLine);
    if (m_entries.isEmpty())
        return;

    const QFontMetricsF metrics(legend.text.font.font());
    const bool aside = legend.alignment == TXLegend::Left || legend.alignment == TXLegend::Right;
    const double row = qMax(RowHeight, metrics.height() + 4) + legend.vertSpacing;
    // A legend at the side may take 40 percent of the width and the full height; one above or
    // below may take the full width and a third of the height, or one row if that is more.
    const double widest = aside ? m_free.width() * 0.4 : m_free.width();
    const double tallest = aside ? m_free.height() : qMax(row, m_free.height() / 3);
    double x = 0, y = 0, width = 0;
    for (qsizetype i = 0; i < m_entries.size(); ++i) {
        Entry &entry = m_entries[i];
        entry.text = metrics.elidedText(entry.text.simplified(), Qt::ElideRight, widest - Swatch - 6);
        const double length = Swatch + 6 + std::ceil(metrics.horizontalAdvance(entry.text)) + 1;
        if (i && (aside || x + length > widest)) {
            x = 0;
            y += row;
        }
        if (i && y + row > tallest + 0.5) {
            // There is no room for the rest; the last one says so.
            Entry &last = m_entries[i - 1];
            // The count includes the entry being replaced: with 10 entries and no room for index
            // 4, the entry at 3 becomes "+ 7" and stands for 3 to 9.
            last.text = QString("+ %1").arg(m_entries.size() - i + 1);
            last.color = NoColor;
            last.series = last.point = -1;
            m_entries.resize(i);
            // y had already moved on to a row that now stays unused, so it goes back before the
            // legend's height is taken from it.
            y -= aside || x == 0 ? row : 0;
            break;
        }
        entry.box = {x, y, length, row};
        x += length + 12;
        width = qMax(width, entry.box.right());
    }
    const double height = y + row;
    QPointF corner = m_free.topLeft();
    if (legend.customPosition)
        corner = m_area.topLeft() + QPointF(legend.left, legend.top);
    else if (legend.alignment == TXLegend::Bottom)
        corner.setY(m_free.bottom() - height);
    else if (legend.alignment == TXLegend::Right)
        corner.setX(m_free.right() - width);
    if (aside && !legend.customPosition)
        corner.ry() += legend.topLeftPos;
    m_legend = QRectF(corner, QSizeF(width, height));
    for (Entry &entry : m_entries)
        entry.box.translate(corner);
    // A freely placed legend may cover the plot; it takes nothing off m_free.
    if (legend.customPosition)
        return;
    const double apart = Gap + (aside ? legend.horzMargin : legend.vertMargin);
    switch (legend.alignment) {
    case TXLegend::Bottom: m_free.setBottom(corner.y() - apart); break;
    case TXLegend::Left: m_free.setLeft(m_legend.right() + apart + Gap); break;
    case TXLegend::Right: m_free.setRight(corner.x() - apart - Gap); break;
    default: m_free.setTop(m_legend.bottom() + apart);
    }
}

// Collects the data ranges of both axes and the facts later steps ask for: dates, bars, percent,
// whole numbers. Low and high start at 0, so an automatic vertical range includes the zero line.
void Plot::findRanges()
{
    const double infinity = std::numeric_limits<double>::infinity();
    double left = infinity, right = -infinity, low = 0, high = 0, category = infinity;
    m_wholeX = true;
    QHash<qint64, std::pair<double, double>> stacks;
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        const TXSeries &series = m_chart.Series(i);
        if (!series.active)
            continue;
        const TXBarSeries *bar = asBars(series);
        m_dates = m_dates || series.xDateTime;
        m_bars = m_bars || bar;
        const bool stacked = bar && bar->multiBar >= TXBarSeries::Stacked;
        m_percent = m_percent || (bar && bar->multiBar == TXBarSeries::Stacked100);
        double before = infinity;
        for (const TXPoint &point : std::as_const(series.points)) {
            if (!std::isfinite(point.x))
                continue;
            left = qMin(left, point.x);
            right = qMax(right, point.x);
            m_wholeX = m_wholeX && point.x == std::floor(point.x);
            // The smallest gap between neighbouring points of a bar series is the room one group
            // of bars has. Equal x values are skipped, as a gap of 0 would leave the bars no
            // width.
            if (bar && std::abs(point.x - before) > 1e-6)
                category = qMin(category, std::abs(point.x - before));
            before = point.x;
            if (!point.drawn())
                continue;
            m_whole = m_whole && point.y == std::floor(point.y);
            if (stacked) {
                // Negative and positive values pile up separately: 5, -2 and 3 at one x give the
                // range -2 to 8.
                auto &[below, above] = stacks[place(point.x)];
                (point.y < 0 ? below : above) += point.y;
                low = qMin(low, below);
                high = qMax(high, above);
            } else {
                low = qMin(low, point.y);
                high = qMax(high, point.y);
            }
        }
    }
    if (m_percent) {
        low = 0;
        high = 100;
    }
    // Comes after the percent range is set, so that a line running past 0 or 100 still widens it.
    for (const QList<QPointF> &line : m_functions) {
        for (const QPointF &point : line) {
            low = qMin(low, point.y());
            high = qMax(high, point.y());
        }
    }
    const TXAxis &bottom = m_chart.axes.bottom;
    const double step = m_dates && !bottom.automatic ? bottom.increment : 0; // of a year that has only its January yet
    // Without two different x values in a bar series there is no gap to measure. An increment set
    // for dates steps in first, then the whole span if there are bars, then 1.
    m_category = std::isfinite(category) ? category : step > 0 ? step : m_bars && right > left ? right - left : 1;

    m_x.low = left;
    m_x.high = right;
    if (!bottom.automatic && bottom.Maximum() > bottom.Minimum()) {
        m_x.low = bottom.Minimum();
        m_x.high = bottom.Maximum();
    }
    if (m_bars) { // none may be cut in half
        // Leaves half a category beyond the outermost bar in view: bars at 1 to 12 give 0.5 to
        // 12.5, while a fixed range of 0 to 20 is already wide enough and stays.
        m_x.low = qMin(m_x.low, qMax(left, m_x.low) - m_category / 2);
        m_x.high = qMax(m_x.high, qMin(right, m_x.high) + m_category / 2);
    }
    // A single point has a range of no width; at x = 5 it becomes 4.5 to 5.5, since valueTicks()
    // divides by the range.
    if (!(m_x.high > m_x.low)) {
        m_x.low -= 0.5;
        m_x.high += 0.5;
    }
    const TXAxis &axis = m_chart.axes.left;
    m_y.low = low;
    m_y.high = high;
    if (!axis.automatic && axis.Maximum() > axis.Minimum()) {
        // Trend and average may run outside the fixed limits, so with either one enabled the range
        // can grow but not shrink. An inverted axis keeps its limits as set.
        const bool wider = m_chart.statistic.trend.enabled || m_chart.statistic.avg.enabled;
        m_y.low = wider && !axis.inverted ? qMin(low, axis.Minimum()) : axis.Minimum();
        m_y.high = wider && !axis.inverted ? qMax(high, axis.Maximum()) : axis.Maximum();
    } else if (!(high > low)) {
        // low is at most 0 and high at least 0, so this is the case where both are 0.
        m_y.high = low + 1;
    }
}

// Steps of the axis' increment or of round numbers, as many as have room; an automatic range ends at a step.
QList<Plot::Tick> Plot::valueTicks(const TXAxis &axis, Scale &scale, double length, double room) const
{
    const bool automatic = axis.automatic || !(axis.Maximum() > axis.Minimum());
    // The part of the range that one label's room covers: 0 to 950 over 300 pixels with room 36
    // gives 114, hence step 200 and, on an automatic vertical axis, an upper end of 1000.
    const double atLeast = (scale.high - scale.low) * room / qMax(room, length);
    double step = niceStep(atLeast, axis.horizontal() ? m_wholeX : m_whole);
    // A set increment is kept or multiplied by a whole number: with increment 5 and atLeast 12 the
    // ratio 2.4 becomes 5 and the step 25.
    if (axis.increment > 0 && !automatic)
        step = axis.increment * (atLeast <= axis.increment ? 1 : niceStep(atLeast / axis.increment, true));
    if (automatic && !axis.horizontal()) {
        // Changes the caller's scale, so that whatever is placed later agrees with the labels. The
        // tolerance keeps a limit that already lies on a step from being pushed one step further.
        scale.low = std::floor(scale.low / step + 1e-9) * step;
        scale.high = std::ceil(scale.high / step - 1e-9) * step;
    }
    QList<double> values;
    const double first = std::ceil(scale.low / step - 1e-9) * step;
    // The best position of a ranking, 1, gets its label though it is no multiple of 5.
    const double start = std::ceil(scale.low / qMax(axis.increment, 1e-9) - 1e-9) * axis.increment;
    // With low 1, increment 1 and step 5 the first label would be 5; start is 1 and joins if it
    // stands at least 0.6 of a label's room away.
    if (!automatic && axis.increment > 0 && start < first && (first - start) / (scale.high - scale.low) * length >= room * 0.6)
        values.append(start);
    // Repeated adding can leave a tiny remainder where 0 belongs, so it is set to 0 before it
    // becomes a label. The margin at the upper end saves the last tick from the same error.
    for (double value = first; value <= scale.high + step * 1e-6 && values.size() < 200; value += step)
        values.append(std::abs(value) < step * 1e-6 ? 0 : value);

    const bool asUsual = axis.valuesFormat == TXAxis::DefaultFormat;
    // Step 0.0005 has a logarithm that rounds down to -4 and so gets 5 decimals; steps from 0.01
    // up stay at 3.
    const int decimals = qBound(3, 1 - int(std::floor(std::log10(step))), 15); // else 0.0005 would be another 0.001
    const QString format = asUsual ? "#,##0." + QString(decimals, '#') : axis.valuesFormat;
    // The short form is used for all labels or for none, so "1k" does not stand beside "1,125".
    const bool isShort = asUsual && decimals == 3 &&
                         std::none_of(values.begin(), values.end(), [](double value) { return compact(value).isEmpty(); });
    QList<Tick> ticks;
    for (const double value : std::as_const(values)) {
        const QString text = !axis.horizontal() && m_chart.SeriesCount() && m_chart.Series(0).yDateTime
                                 ? FormatDate(axis.dateTimeFormat.isEmpty() ? "hh:nn" : axis.dateTimeFormat, value)
                             : isShort ? compact(value)
                                       : FormatNumber(format, value);
        ticks.append({value, m_percent && !axis.horizontal() ? text + '%' : text});
    }
    return ticks;
}

// Looks for labels in this order: texts of the points, numbers, then dates by the axis' increment,
// by the points, or by calendar steps. The result may hold ticks outside the range, which
// placeBottomLabels() removes.
QList<Plot::Tick> Plot::bottomTicks() const
{
    const TXAxis &axis = m_chart.axes.bottom;
    QList<Tick> ticks;
    const TXSeries *longest = nullptr;
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        const TXSeries &series = m_chart.Series(i);
        if (series.active && (!longest || series.points.size() > longest->points.size()))
            longest = &series;
    }
    const bool labelled = std::any_of(longest->points.begin(), longest->points.end(), [](const TXPoint &point) {
        return !point.label.isEmpty();
    });
    // The points' own texts yield to the calendar when a date axis has a fixed range.
    if (labelled && (!m_dates || axis.automatic)) {
        for (const TXPoint &point : longest->points) {
            if (!point.label.isEmpty())
                ticks.append({point.x, point.label});
        }
        return ticks;
    }
    if (!m_dates) {
        // valueTicks() takes a scale that it may change, so it gets a copy and m_x stays as it is.
        Scale scale = m_x;
        const double room = QFontMetricsF(axis.valuesFont.font()).horizontalAdvance("0,000,000");
        for (const Tick &tick : valueTicks(axis, scale, m_x.end - m_x.start, room))
            ticks.append(tick);
        return ticks;
    }

    const double span = m_x.high - m_x.low;
    const QString format = !axis.dateTimeFormat.isEmpty() ? axis.dateTimeFormat
                           : span < 2                     ? "hh:nn"
                           : span < 400                   ? "mm-dd"
                                                          : "yyyy-mm";
    const auto add = [&](double date, int step) {
        const int day = qRound(std::floor(date)) % 7; // 1899-12-30 was a Saturday
        // Days 0 and 1 are Saturday and Sunday. With longer steps a tick stands for more than its
        // own day, so it keeps the normal colour.
        const bool weekend = step >= OneDay && step <= ThreeDays && (day == 0 || day == 1);
        ticks.append({date, FormatDate(format, date), {}, axis.isWeekColoured && weekend ? axis.weekDaysColor : QColor()});
    };
    if (!axis.automatic && axis.increment > 0) {
        const int step = axis.DateTimeStep();
        const double length = qMax(1e-6, DateStepLength(step));
        // For a year of daily steps on 584 pixels this is 365 * 16 / 584 = 10, so every tenth day
        // gets a tick.
        const int every = qMax(1, int(span / length * 16 / (m_x.end - m_x.start))); // never closer than 16 pixels
        // Each date is counted from MinDate and not from the tick before it. The loop may run past
        // the end of the range by a step.
        for (int i = 0; i * length < span + length; i += every)
            add(DateStepForward(step, axis.MinDate(), i), step);
    } else if (longest->points.size() <= 100) {
        // One tick for each point; the average distance between them only serves to tell whether
        // weekends can be coloured.
        const int step = NearestDateStep(span / qMax(1.0, double(longest->points.size()) - 1));
        for (const TXPoint &point : longest->points)
            add(point.x, step);
    } else {
        const double room = QFontMetricsF(axis.valuesFont.font()).horizontalAdvance(format) + 20;
        int step = 12; // an hour
        // Lengthens the step until the labels fit side by side, and stops at a year at the latest.
        while (step < OneYear && span / DateStepLength(step) * room > m_x.end - m_x.start)
            ++step;
        const QDate day = zqUtils::FromDays(m_x.low).date();
        // Steps of a month start on the first of the month and steps of a year in January, which
        // may lie before the range; shorter ones start at the next midnight.
        const double start = step >= OneMonth
                                 ? zqUtils::ToDays(QDate(day.year(), step == OneYear ? 1 : day.month(), 1).startOfDay())
                                 : std::ceil(m_x.low);
        for (int i = 0; i < 5000 && DateStepForward(step, start, i) <= m_x.high; ++i)
            add(DateStepForward(step, start, i), step);
    }
    return ticks;
}

// Every so many labels, so that none overlap; the newest one always.
void Plot::placeBottomLabels()
{
    const TXAxis &axis = m_chart.axes.bottom;
    // The tolerance keeps ticks that lie right on an edge.
    m_xTicks.removeIf([&](const Tick &tick) { return tick.value < m_x.low - 1e-6 || tick.value > m_x.high + 1e-6; });
    if (!axis.showLabels || !axis.visible || m_xTicks.isEmpty())
        return;
    const QFontMetricsF metrics(axis.valuesFont.font());
    const double top = m_plot.bottom() + m_marksBelow + axis.tickLen + Gap, height = metrics.height();
    const double angle = std::abs(m_labelsAngle) * M_PI / 180;
    const double apart = qMax(8, axis.labelsSeparation);
    // The longest text that still ends above m_labelsBottom when turned: with 60 pixels of depth,
    // height 14 and 45 degrees, (60 - 9.9) / 0.707 is about 71.
    const double deepest = angle > 0 ? (m_labelsBottom - top - height * std::cos(angle)) / std::sin(angle) : 0;
    QList<QRectF> boxes;
    for (Tick &tick : m_xTicks) {
        // A turned label also needs room to the left of its tick, so the distance to the edge of
        // the area limits it too. The 0.01 avoids a division by zero at 90 degrees, where the
        // depth decides.
        const double longest = angle > 0 ? qMin(deepest, (m_x(tick.value) - m_area.left()) / qMax(0.01, std::cos(angle)))
                                         : m_area.width() / 2;
        tick.text = tick.text.simplified();
        // Addresses lose their middle.
        tick.text = metrics.elidedText(tick.text, tick.text.contains(' ') ? Qt::ElideRight : Qt::ElideMiddle, qMax(20.0, longest));
        // Parallel slanted texts need just their height divided by the sine between them: 14
        // pixels at 45 degrees take about 20, however long the text is.
        const double width = angle > 0 ? height / std::sin(angle) : metrics.horizontalAdvance(tick.text) + 1;
        const double middle = m_x(tick.value);
        // Level labels are pushed inward at the ends. The inner qMax keeps the upper bound from
        // falling below the lower one when a label is wider than the free area.
        const double left = angle > 0 ? middle - width / 2
                                      : qBound(m_free.left(), middle - width / 2, qMax(m_free.left(), m_free.right() - width));
        boxes.append({left, top, width, height});
    }
    const auto collide = [&](qsizetype a, qsizetype b) { return boxes[a].right() + (angle > 0 ? 0 : apart) > boxes[b].left(); };
    qsizetype every = 1;
    const auto fits = [&] {
        for (qsizetype i = every; i < boxes.size(); i += every) {
            if (collide(i - every, i))
                return false;
        }
        return true;
    };
    // Finds the smallest interval at which no two neighbours collide. If none works, just the
    // first label is left before the newest is considered.
    while (every < boxes.size() && !fits())
        ++every;
    const qsizetype last = boxes.size() - 1;
    qsizetype shown = last / every * every;
    for (qsizetype i = 0; i <= shown; i += every)
        m_xTicks[i].box = boxes[i];
    // With 12 labels and every = 5 the boxes go to 0, 5 and 10, and the newest is 11. If it
    // collides with 10, that one gives way; the newest then appears unless it would also hit 5.
    if (shown != last) {
        if (collide(shown, last))
            m_xTicks[shown].box = {};
        if (shown == 0 || !collide(qMax<qsizetype>(0, shown - every), last))
            m_xTicks[last].box = boxes[last];
    }
}

// The sizes depend on each other, so the order matters: estimated bottom labels settle the height,
// the height settles the vertical ticks, their widest text settles the left edge, and that gives
// the horizontal scale for the second call of bottomTicks().
void Plot::layOutAxes()
{
    findRanges();
    const TXAxis &left = m_chart.axes.left, &bottom = m_chart.axes.bottom;
    m_plot = m_free;
    const auto titleRoom = [](const TXAxis &axis) {
        return axis.visible && axis.title.visible && !axis.title.text.isEmpty()
                   ? QFontMetricsF(axis.title.font.font()).height() + 4
                   : 0;
    };
    const QFontMetricsF labels(left.valuesFont.font());
    m_plot.setTop(m_plot.top() + labels.height() / 2); // half of the highest label
    m_plot.setBottom(m_plot.bottom() - titleRoom(bottom));
    m_labelsBottom = m_plot.bottom();
    if (bottom.visible && bottom.showLabels) {
        const QFontMetricsF metrics(bottom.valuesFont.font());
        // Provisional, because bottomTicks() needs a length and the left edge is not known before
        // the vertical labels are measured.
        m_x.end = m_plot.width();
        m_labelsAngle = bottom.labelsAngle % 180;
        double widest = 0;
        bool names = false;
        const QList<Tick> ticks = bottomTicks();
        for (const Tick &tick : ticks) {
            static const QRegularExpression word("\\p{L}{5}");
            widest = qMax(widest, metrics.horizontalAdvance(tick.text));
            // Five letters in a row make a text count as a name; short ones such as "Jan" do not
            // cause turned labels.
            names = names || (!m_dates && tick.text.contains(word));
        }
        // Dates may be left out, names may not.
        const bool level = (widest + 8) * double(ticks.size()) <= m_plot.width() - 40;
        if (!m_labelsAngle && names && ticks.size() <= 30 && !level)
            m_labelsAngle = 45;
        const double angle = std::abs(m_labelsAngle) * M_PI / 180;
        // The height of the widest text once turned, limited to 40 percent of the plot;
        // placeBottomLabels() shortens what goes beyond.
        const double turned = widest * std::sin(angle) + metrics.height() * std::cos(angle) + 4, most = m_plot.height() * 0.4;
        if (turned > most && level) // a low chart would cut "www.tea.example" and "www.toy.example" to the same text
            m_labelsAngle = 0;
        const double room = m_labelsAngle ? qMin(most, turned) : metrics.height();
        m_plot.setBottom(m_plot.bottom() - room - Gap - bottom.tickLen);
    } else {
        m_plot.setBottom(m_plot.bottom() - labels.height() / 2);
    }
    if (m_chart.view3D) {
        const TXView3DOptions &options = m_chart.view3DOptions;
        const double length = m_chart.chart3DPercent / 100.0 * qMin(m_plot.width(), m_plot.height());
        const double angle = options.orthoAngle * M_PI / 180;
        // The offset from the front plane to the back. Orthogonal with length 30 and angle 45
        // gives about (21, -21), up and to the right, as pixels count downwards. The top and the
        // right edge of the plot give way for it.
        m_depth = options.orthogonal ? QPointF(length * std::cos(angle), -length * std::sin(angle))
                                     : QPointF(length * std::sin((360 - options.rotation) * M_PI / 180) * 2,
                                               -length * std::sin((360 - options.elevation) * M_PI / 180) * 2);
        m_plot.setTop(m_plot.top() + std::abs(m_depth.y()));
    }

    // Room for the marks at the highest and the lowest value.
    bool marks = false;
    for (int i = 0; i < m_chart.SeriesCount(); ++i)
        marks = marks || (m_chart.Series(i).active && m_chart.Series(i).marks.visible);
    if (marks)
        m_plot.setTop(m_plot.top() + labels.height());
    // placeBottomLabels() adds this amount again, so the axis labels stay clear of the marks under
    // negative bars.
    m_marksBelow = marks && m_bars && m_y.low < 0 ? labels.height() : 0;
    m_plot.setBottom(m_plot.bottom() - m_marksBelow);
    const bool shown = left.visible && left.showLabels;
    // Must follow the last change of the height and precede the left edge: it may round m_y to
    // whole steps, and its texts are measured next.
    m_yTicks = valueTicks(left, m_y, m_plot.height(), qMax(LineLabelRoom, labels.height() + left.labelsSeparation / 2.0));
    double widest = 0;
    for (const Tick &tick : std::as_const(m_yTicks))
        widest = qMax(widest, labels.horizontalAdvance(tick.text));
    m_plot.setLeft(m_plot.left() + titleRoom(left) + (shown ? std::ceil(widest) + Gap + left.tickLen : 0));
    if (m_depth.x() > 0)
        m_plot.setRight(m_plot.right() - m_depth.x());
    if (m_plot.width() < 10 || m_plot.height() < 10) {
        m_plot.setSize({qMax(10.0, m_plot.width()), qMax(10.0, m_plot.height())});
    }

    // Pixels grow downwards, so low values sit at the bottom edge unless the axis is inverted.
    m_y.start = left.inverted ? m_plot.top() : m_plot.bottom();
    m_y.end = left.inverted ? m_plot.bottom() : m_plot.top();
    // Keeps the outer points of an automatic range off the edges. Bars already have their half
    // category from findRanges(), and a fixed range fills the plot.
    const double aside = m_bars || !bottom.automatic ? 0 : qMin(12.0, m_plot.width() / 10);
    m_x.start = bottom.inverted ? m_plot.right() - aside : m_plot.left() + aside;
    m_x.end = bottom.inverted ? m_plot.left() + aside : m_plot.right() - aside;
    m_xTicks = bottomTicks();
    placeBottomLabels();
}

// Finds the largest ellipse that leaves room for the marks on both sides, for exploded slices and
// for the thickness of a 3D pie.
void Plot::layOutPie()
{
    m_plot = m_free;
    double wide = 0, room = 0, explode = 0;
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        const TXSeries &series = m_chart.Series(i);
        if (const TXPieSeries *pie = series.active ? asPie(series) : nullptr) {
            explode = qMax(explode, pie->explodeBiggest / 100.0);
            for (const int percent : pie->explodedSlices)
                explode = qMax(explode, percent / 100.0);
            if (!series.marks.visible)
                continue;
            const QFontMetricsF metrics(series.marks.text.font.font());
            room = metrics.height() + 6;
            for (const TXPieSeries::Slice &slice : pie->Slices())
                wide = qMax(
                    wide, metrics.horizontalAdvance(m_chart.ValueText(series, slice.point, series.marks.text.style, false)) + 10);
        }
    }
    double ratio = 1;
    if (m_chart.view3D) {
        const TXView3DOptions &options = m_chart.view3DOptions;
        // Height of the ellipse relative to its width: elevation 315 gives the cosine of 45
        // degrees, about 0.71. The lower bound keeps it from shrinking to a line.
        ratio = options.orthogonal ? 0.7 : qBound(0.15, std::cos((360 - options.elevation) * M_PI / 180), 1.0);
    }
    // A plot of 600 by 300 with marks 90 wide and 20 high leaves 210 and 130, so a flat pie gets
    // 130. Long marks cannot press the half width below a sixth of the plot.
    const double across = qMax(m_plot.width() / 6, m_plot.width() / 2 - wide), high = qMax(5.0, m_plot.height() / 2 - room);
    // An exploded slice moves out by its share of the radius: with 0.25 and 130 pixels the radius
    // becomes 104, and 104 * 1.25 is 130 again.
    m_radiusX = qMin(across, high / ratio) / (1 + explode);
    // The root is the sine that belongs to the cosine in ratio, so the flatter the ellipse, the
    // thicker the rim.
    if (m_chart.view3D)
        m_depth = {0, m_radiusX * m_chart.chart3DPercent / 100.0 * std::sqrt(1 - qMin(0.99, ratio * ratio)) * 0.8};
    m_radiusX -= m_depth.y() / 2;
    m_radiusY = m_radiusX * ratio;
}

// z = 0 is the front and z = 1 the back, shifted by m_depth. Outside the orthogonal view the point
// also moves towards the plot's centre: perspective 15 at z = 1 takes it 1.5 percent of the way.
QPointF Plot::at(QPointF front, double z) const
{
    const QPointF moved = front + m_depth * z;
    if (!m_chart.view3D || m_chart.view3DOptions.orthogonal)
        return moved;
    return moved + (m_plot.center() - front) * z * m_chart.view3DOptions.perspective / 1000.0;
}

QPointF Plot::position(const TXSeries &series, int point) const
{
    return {m_x(series.points[point].x), m_y(series.shownY(point))};
}

// The set drops duplicates and sorts, so pointAt() asks the lowest zOrder first.
QList<int> Plot::layers() const
{
    std::set<int> orders;
    for (int i = 0; i < m_chart.SeriesCount(); ++i)
        orders.insert(m_chart.Series(i).zOrder);
    return {orders.begin(), orders.end()};
}

// Takes the first bar of the series, and 0 if it has none in view. Each call builds the bars of
// the whole chart.
int Plot::barWidth(int series) const
{
    const QList<Bar> all = m_bars ? bars() : QList<Bar>();
    const auto bar = std::ranges::find(all, series, &Bar::series);
    return bar == all.end() ? 0 : qRound(bar->box.width());
}

// The first pass counts the series that stand side by side and adds up the totals for percent
// stacks, since no bar can be sized before these are known. The second makes the boxes in series
// order, which is also the order within a stack.
QList<Plot::Bar> Plot::bars() const
{
    QList<int> beside;
    bool stacked = false;
    QHash<qint64, double> sums;
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        const TXSeries &series = m_chart.Series(i);
        const TXBarSeries *bar = series.active ? asBars(series) : nullptr;
        if (!bar)
            continue;
        if (bar->multiBar == TXBarSeries::SideBySide)
            beside.append(i);
        stacked = stacked || bar->multiBar >= TXBarSeries::Stacked;
        if (bar->multiBar == TXBarSeries::Stacked100) {
            for (const TXPoint &point : std::as_const(series.points))
                sums[place(point.x)] += point.drawn() ? qAbs(point.y) : 0;
        }
    }
    // Category width in pixels; absolute, because an inverted axis runs the other way.
    const double category = std::abs(m_x(m_x.low + m_category) - m_x(m_x.low));
    // Bars start at zero, or at the nearer end of the range when zero lies outside it.
    const double zero = m_y(qBound(m_y.low, 0.0, m_y.high));
    QHash<qint64, std::pair<double, double>> stacks;
    QList<Bar> all;
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        const TXSeries &series = m_chart.Series(i);
        const TXBarSeries *bar = series.active ? asBars(series) : nullptr;
        if (!bar)
            continue;
        const qsizetype count = bar->multiBar == TXBarSeries::SideBySide ? beside.size() + (stacked ? 1 : 0) : 1;
        // Three series side by side in a category of 60 pixels at 70 percent share 42, so each has
        // 14 and fills 13, which leaves a gap of one. A group gets at most 56 pixels for each bar.
        const double group = qBound(1.0, category * qMax(1, bar->barWidthPercent) / 100, 56.0 * double(count));
        const double width = group / double(count);
        const double shift = bar->multiBar == TXBarSeries::SideBySide ? width * double(beside.indexOf(i)) : 0;
        const double narrower = count > 1 && width > 6 ? 1 : 0;
        for (int point = 0; point < series.points.size(); ++point) {
            const TXPoint &value = series.points[point];
            const double shown = value.drawn() ? series.shownY(point) : 0;
            if (!value.drawn() || !std::isfinite(shown) || value.x < m_x.low || value.x > m_x.high)
                continue;
            double from = zero, to = m_y(shown);
            if (bar->multiBar >= TXBarSeries::Stacked) {
                // The 100 lets a plain stack pass through the same formula unchanged. In a percent
                // stack 30 and 90 total 120 and become 25 and 75, so the second bar runs from 25
                // to 100.
                const double sum = bar->multiBar == TXBarSeries::Stacked100 ? sums.value(place(value.x)) : 100;
                const double part = sum > 0 ? shown * 100 / sum : 0;
                auto &[below, above] = stacks[place(value.x)];
                double &stack = part < 0 ? below : above;
                from = m_y(stack);
                stack += part;
                to = m_y(stack);
            }
            // A value beyond a fixed range is cut off at the plot's edge, unlike an x outside the
            // range, which drops the bar.
            from = qBound(m_plot.top(), from, m_plot.bottom());
            to = qBound(m_plot.top(), to, m_plot.bottom());
            const double left = m_x(value.x) - group / 2 + shift;
            all.append({i, point, QRectF(QPointF(left, qMin(from, to)), QPointF(left + width - narrower, qMax(from, to)))});
        }
    }
    return all;
}

// Angles are degrees counted counterclockwise from the right, and spans are negative, so slices
// run clockwise, by default from the top. Values 1 and 3 on a full circle give spans of -90 and
// -270, the first from 90 down to 0.
QList<Plot::Sector> Plot::sectors() const
{
    QList<Sector> all;
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        const TXSeries &series = m_chart.Series(i);
        const TXPieSeries *pie = series.active ? asPie(series) : nullptr;
        if (!pie)
            continue;
        double sum = 0, biggest = 0;
        QList<TXPieSeries::Slice> slices = pie->Slices();
        slices.removeIf([&](const TXPieSeries::Slice &slice) { return slice.point < 0 && !pie->otherSlice.visible; });
        for (TXPieSeries::Slice &slice : slices) {
            // While frame holds something, the sizes come from shownY(), so sum and biggest have
            // to be taken after this.
            if (!pie->frame.isEmpty() && slice.point >= 0)
                slice.value = std::isfinite(pie->shownY(slice.point)) ? qAbs(pie->shownY(slice.point)) : 0;
            sum += slice.value;
            biggest = qMax(biggest, slice.value);
        }
        const TXView3DOptions &view = m_chart.view3DOptions;
        double start = 90 - pie->rotationAngle - (m_chart.view3D && !view.orthogonal ? view.rotation : 0);
        for (const TXPieSeries::Slice &slice : std::as_const(slices)) {
            const double span = sum > 0 ? -slice.value / sum * pie->angleSize : 0;
            const double middle = (start + span / 2) * M_PI / 180;
            // An entry in explodedSlices goes before explodeBiggest, and slices that tie for the
            // biggest value share the latter. A lone slice stays in the centre.
            const int percent = pie->explodedSlices.value(slice.point, slice.value == biggest ? pie->explodeBiggest : 0);
            const double out = slices.size() > 1 ? percent / 100.0 : 0;
            // The shift points along the middle of the slice; y is negated because pixels count
            // downwards.
            all.append({i, slice.point, start, span, {out * m_radiusX * std::cos(middle), -out * m_radiusY * std::sin(middle)}});
            start += span;
        }
    }
    return all;
}

// Qt applies the last call first: the plot's centre goes to the origin, zoom and tilt act there,
// and the first translate brings it back with the offsets. Without 3D the result changes nothing.
QTransform Plot::view() const
{
    const TXView3DOptions &options = m_chart.view3DOptions;
    QTransform view;
    if (m_chart.view3D) {
        view.translate(m_plot.center().x() + options.horizOffset, m_plot.center().y() + options.vertOffset);
        view.rotate(options.orthogonal ? 0 : options.tilt);
        view.scale(options.zoom / 100.0, options.zoom / 100.0);
        view.translate(-m_plot.center().x(), -m_plot.center().y());
    }
    return view;
}

Hit Plot::pointAt(QPointF position) const
{
    if (m_empty)
        return {};
    // Undoes view(), so that the search can compare with the untransformed layout.
    position = view().inverted().map(position);
    if (m_pie) {
        const QPointF middle = m_plot.center() - m_depth / 2;
        for (const Sector &sector : sectors()) {
            const QPointF from = position - middle - sector.shift;
            // Divided by the radii the ellipse becomes a circle of radius 1, so the hole is a
            // plain fraction of it.
            const double x = from.x() / m_radiusX, y = -from.y() / m_radiusY;
            const double hole = asPie(m_chart.Series(sector.series))->donutPercent / 100.0, radius = std::hypot(x, y);
            // Clockwise distance from the start of the sector: a position at 45 degrees in a
            // sector from 90 with span -90 gives 45 and is inside. The 720 is added because fmod
            // keeps the sign of its argument.
            double angle = std::fmod(sector.start - std::atan2(y, x) * 180 / M_PI + 720, 360);
            if (radius <= 1 && radius >= hole && angle <= -sector.span)
                return {sector.series, sector.point};
        }
        return {};
    }
    for (const int layer : layers()) {
        if (const Hit hit = pointAt(position, layer))
            return hit;
    }
    return {};
}

// The nearest point closer than 10 pixels wins, and bars are tried only when there is none. Series
// are walked from the last, and the strict comparison leaves a tie between two series to the later
// one.
Hit Plot::pointAt(QPointF position, int layer) const
{
    double nearest = 10;
    Hit hit;
    for (int i = m_chart.SeriesCount() - 1; i >= 0; --i) {
        const TXSeries &series = m_chart.Series(i);
        if (!series.active || series.zOrder != layer || !dynamic_cast<const TXCustomPointSeries *>(&series))
            continue;
        for (int point = 0; point < series.points.size(); ++point) {
            if (!series.points[point].drawn())
                continue;
            const QPointF from = this->position(series, point) - position;
            if (std::hypot(from.x(), from.y()) < nearest) {
                nearest = std::hypot(from.x(), from.y());
                hit = {i, point};
            }
        }
    }
    if (!hit && m_bars) {
        for (const Bar &bar : bars()) {
            if (m_chart.Series(bar.series).zOrder == layer && bar.box.adjusted(0, -2, 0, 2).contains(position)) // also one of height 0
                hit = {bar.series, bar.point};
        }
    }
    return hit;
}

// Entries for trend, average and "+ n" carry series -1, so the caller cannot tell them from a
// miss.
int Plot::legendEntryAt(QPointF position) const
{
    for (const Entry &entry : m_entries) {
        if (entry.box.contains(position))
            return entry.series;
    }
    return -1;
}

} // namespace PlotwiseImpl

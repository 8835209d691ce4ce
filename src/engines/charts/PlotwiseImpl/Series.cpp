/*
 * Keeps the points of a chart's series and works out what is shown of them: the title, the periods
 * of a history chart, the slices of a pie. Positions are compared with a tolerance taken from the
 * axis, so sorting, cutting and gap filling agree on when two dates are the same. For a history
 * chart the path runs from adding gaps, through cutting and sorting, to marking the periods at
 * either end that still go on. A pie's slices are stored nowhere; each question about them derives
 * them anew from the points.
 */
#include "PlotwiseImpl/Series.h"
#include "PlotwiseImpl/Axis.h"
#include <QRandomGenerator>
#include <cmath>

namespace PlotwiseImpl {

namespace {

// Dates and values that came by different ways differ in their last digits.
int compare(double a, double b, const TXAxis &axis)
{
    // An axis with an increment allows a hundredth of it, but at most 0.001: an increment of 1
    // gives 0.001, one of 0.04 gives 0.0004. Without one the tolerance grows with the smaller
    // magnitude and is at least 1e-12.
    const double tolerance = axis.increment > 0 ? qMin(axis.increment / 100, 0.001) : qMax(qMin(qAbs(a), qAbs(b)), 1.0) * 1e-12;
    return qAbs(a - b) <= tolerance ? 0 : a < b ? -1 : 1;
}

// Back to the start of its period, on the grid that starts at the axis' first date.
TXSeries::Bound periodStart(TXSeries::Bound bound, const TXAxis &axis)
{
    const int step = axis.DateTimeStep();
    // A step without a length has to leave here, since the loop below would never get past the
    // bound.
    if (!bound || compare(*bound, axis.MinDate(), axis) <= 0 || DateStepLength(step) <= 0)
        return bound;
    double start = axis.MinDate();
    for (int i = 1;; ++i) {
        // Each step is counted from the first date, not from the previous step, so deviations do
        // not add up. With a first date of 100 and steps of 7 days, a bound of 117 passes 107 and
        // 114, stops at 121 and gives 114.
        const double next = DateStepForward(step, axis.MinDate(), i);
        if (compare(next, *bound, axis) > 0)
            return start;
        start = next;
    }
}

} // namespace

bool TXPoint::drawn() const
{
    // A default QColor has full alpha, so a point without a colour of its own passes; a fully
    // transparent one does not.
    return visible && !intermediate && std::isfinite(y) && std::isfinite(x) && color.alpha() > 0;
}

QString TXSeries::DisplayTitle() const
{
    QString shown;
    if (titleStyle == Title) {
        shown = title;
    } else if (titleStyle == Summary) {
        shown = summaryValue;
    } else if (titleStyle == TitleAndSummary) {
        // "%s %s" splits into three parts, so the title follows the first and the summary the
        // second. Further "%s" turn into nothing.
        const QStringList parts = titleStyleFormat.split("%s");
        const QString values[] = {title, summaryValue};
        for (qsizetype i = 0; i < parts.size(); ++i)
            shown += parts[i] + (i < 2 && i + 1 < parts.size() ? values[i] : QString());
        // Without the trimming, an empty title and summary would leave the format's blank, and the
        // name would not step in below.
        shown = shown.trimmed();
    }
    return shown.isEmpty() ? name : shown;
}

bool TXSeries::IsUncompletedPoint(int index) const
{
    // A segment of a line is drawn with the point that it ends at.
    const int first = dynamic_cast<const TXLineSeries *>(this) ? 1 : 0;
    // With five points and both flags set, a line has indices 1 and 4 uncompleted, other series 0
    // and 4.
    return (isFirstUncompleted && index == first) || (isLastUncompleted && index == points.size() - 1);
}

void TXSeries::SetCount(int count)
{
    const auto old = points.size();
    points.resize(qMax(0, count));
    for (auto i = old; i < points.size(); ++i)
        points[i].x = double(i);
}

void TXSeries::Clear()
{
    points.clear();
    m_extensions.clear();
}

void TXSeries::FillSampleValues(int count)
{
    points.clear();
    // A random walk in steps of -100 to 100; the absolute value reflects it at zero, so no sample
    // is negative.
    double y = 500;
    for (int i = 0; i < count; ++i) {
        y = std::abs(y + QRandomGenerator::global()->bounded(-100, 101));
        AddY(y);
    }
}

void TXSeries::SortByX(const TXAxis &bottom)
{
    std::stable_sort(points.begin(), points.end(),
                     [&](const TXPoint &a, const TXPoint &b) { return compare(a.x, b.x, bottom) < 0; });
}

void TXSeries::TruncXLeft(double x, const TXAxis &bottom)
{
    // Points within the tolerance of the limit stay: with an increment of 1 and a limit of 10,
    // 9.9995 is kept and 9.99 goes.
    points.removeIf([&](const TXPoint &point) { return compare(point.x, x, bottom) < 0; });
}

void TXSeries::TruncXRight(double x, const TXAxis &bottom)
{
    points.removeIf([&](const TXPoint &point) { return compare(point.x, x, bottom) > 0; });
}

void TXSeries::TruncYBottom(double y, const TXAxis &left)
{
    points.removeIf([&](const TXPoint &point) { return compare(point.y, y, left) < 0; });
}

void TXSeries::TruncYTop(double y, const TXAxis &left)
{
    points.removeIf([&](const TXPoint &point) { return compare(point.y, y, left) > 0; });
}

bool TXSeries::SetWholeDateTime(const TXAxis &bottom)
{
    if (!xDateTime || bottom.automatic)
        return false;
    // The old x values are discarded and only the order in the list counts. From 100 on in
    // increments of 7, the third point gets 114.
    for (qsizetype i = 0; i < points.size(); ++i)
        points[i].x = bottom.MinDate() + double(i) * bottom.increment;
    return true;
}

void TXSeries::RemoveIntermediates()
{
    points.removeIf([](const TXPoint &point) { return point.intermediate; });
}

void TXSeries::AddIntermediates(const TXAxis &bottom, Bound first, Bound last, bool truncate, bool sort)
{
    const int step = bottom.DateTimeStep();
    if (!dynamic_cast<TXPieSeries *>(this) && xDateTime && !bottom.automatic && DateStepLength(step) > 0) {
        const double start = qMax(periodStart(first, bottom).value_or(bottom.MinDate()), bottom.MinDate());
        const double end = qMin(periodStart(last, bottom).value_or(bottom.MaxDate()), bottom.MaxDate());
        QList<double> known;
        for (const TXPoint &point : std::as_const(points))
            known.append(point.x);
        // A sorted copy allows a binary search while the points themselves may still be in any
        // order. It also holds intermediates of an earlier call, so a period does not get a second
        // one.
        std::sort(known.begin(), known.end());
        for (int i = 0;; ++i) {
            const double date = DateStepForward(step, start, i);
            if (compare(date, end, bottom) > 0)
                break;
            // 0.001 is the widest tolerance that an increment allows, so the search starts early
            // enough not to miss a match; find_if then skips what is still too early.
            const auto near = std::find_if(std::lower_bound(known.begin(), known.end(), date - 0.001), known.end(),
                                           [&](double x) { return compare(x, date, bottom) >= 0; });
            if (near == known.end() || compare(*near, date, bottom) != 0) {
                AddXY(date, 0);
                // Gaps are appended behind the real points, so they reach their place only when
                // `sort` is on.
                points.last().intermediate = true;
            }
        }
    }
    SetUncompletedPeriods(bottom, first, last, truncate, sort);
}

void TXSeries::SetUncompletedPeriods(const TXAxis &bottom, Bound first, Bound last, bool truncate, bool sort)
{
    const bool pie = dynamic_cast<TXPieSeries *>(this);
    const bool dates = !pie && xDateTime && !bottom.automatic;
    if (truncate && first)
        TruncXLeft(dates ? qMax(*first, bottom.MinDate()) : *first, bottom);
    if (truncate && last)
        TruncXRight(dates ? qMin(*last, bottom.MaxDate()) : *last, bottom);
    // A pie is only cut; the order of its points and its flags stay as they were.
    if (pie)
        return;
    if (sort)
        SortByX(bottom);
    if (dates) {
        // A period's point stands at the start of the period while the bound may lie anywhere in
        // it. With weekly steps from 100, a last bound of 117 becomes 114 and so matches the point
        // there.
        first = periodStart(first, bottom);
        last = periodStart(last, bottom);
    }
    // Looks only at the two ends of the list, so the points must be in order by now.
    isFirstUncompleted = !points.isEmpty() && first && compare(points.first().x, *first, bottom) == 0;
    isLastUncompleted = !points.isEmpty() && last && compare(points.last().x, *last, bottom) == 0;
}

QList<TXPieSeries::Slice> TXPieSeries::Slices() const
{
    double total = 0;
    QList<Slice> slices;
    for (int i = 0; i < points.size(); ++i) {
        if (points[i].drawn()) {
            slices.append({i, qAbs(points[i].y)});
            total += slices.last().value;
        }
    }
    // Without a style the limit is 0 and no slice is too small, but the greatest count below still
    // applies.
    const double limit = otherSlice.style == TXOtherSlice::BelowPercent ? otherSlice.value / 100 * total
                         : otherSlice.style == TXOtherSlice::BelowValue ? otherSlice.value
                                                                        : 0;
    std::ranges::stable_sort(slices, std::greater<>(), &Slice::value);
    // The biggest slices come first, so `big` is the number that stand for themselves. Values of
    // 100, 60, 30, 6 and 4 with a limit of 5 percent give 10, and `big` drops from 5 to 3; the
    // last two become one slice of 10.
    qsizetype big = qMin(slices.size(), qsizetype(qMax(1, otherSlice.maxNoOtherCount)));
    while (big > 0 && slices[big - 1].value < limit)
        --big;
    std::optional<Slice> other;
    if (slices.size() - big > 1) { // one small slice alone keeps its name
        other = {-1, 0};
        for (; slices.size() > big; slices.removeLast())
            other->value += slices.last().value;
    }
    // Back to the order of the points. The other slice is added after this, as HasOther() and
    // OtherValue() expect it at the end.
    std::ranges::sort(slices, {}, &Slice::point);
    if (other)
        slices.append(*other);
    return slices;
}

bool TXPieSeries::BelongsToOtherSlice(int point) const
{
    const QList<Slice> slices = Slices();
    // The range is checked before the point is read. Points that are not drawn belong to no slice,
    // so they are ruled out as well.
    return point >= 0 && point < points.size() && points[point].drawn() &&
           std::none_of(slices.begin(), slices.end(), [&](const Slice &slice) { return slice.point == point; });
}

bool TXPieSeries::HasOther() const
{
    const QList<Slice> slices = Slices();
    return !slices.isEmpty() && slices.last().point < 0;
}

double TXPieSeries::OtherValue() const
{
    return HasOther() ? Slices().last().value : 0;
}

std::shared_ptr<TXSeries> NewSeriesOf(const QString &className)
{
    // The names are those that ClassName() gives. A new kind needs a line here and a branch in
    // visitSeries(), which takes whatever is left for a TXPointsSeries.
    if (className == "TXLineSeries")
        return std::make_shared<TXLineSeries>();
    if (className == "TXBarSeries")
        return std::make_shared<TXBarSeries>();
    if (className == "TXPieSeries")
        return std::make_shared<TXPieSeries>();
    if (className == "TXPointsSeries")
        return std::make_shared<TXPointsSeries>();
    return {};
}

} // namespace PlotwiseImpl

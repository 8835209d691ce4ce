/*
 * Sums the counts of many queries into one bar per caption and draws the sums as one series, or as
 * two when scans are compared. A first pass collects the queries for which some bar has a count;
 * the second sums each bar and measures it against that set. Queries are told apart by their index
 * in Counts, so the bars must list them in the same order.
 */
#include "JXSEBaseDlg/ComparedBars.h"
#include "PlotwiseImpl/Chart.h"
#include "platform/objects/Text.h"

namespace JXSEBaseDlg {

void BuildComparedBars(PlotwiseImpl::TXChart &chart, const JXSECmn::TComparedDays &days, const QList<TComparedBar> &bars)
{
    const bool isCompared = days.Mode != JXSECmn::rcNone;
    QSet<qsizetype> known; // queries
    for (const TComparedBar &bar : bars) {
        for (qsizetype query = 0; query < bar.Counts.size(); ++query) {
            if (bar.Counts[query].Last || (isCompared && bar.Counts[query].Compared))
                known += query;
        }
    }
    QList<PlotwiseImpl::TXBarSeries *> series;
    for (const QString &title : isCompared ? QStringList{ComparedBarsTitle(days), tr("Last scan")} : QStringList{tr("Last scan")}) {
        series += &chart.NewSeries<PlotwiseImpl::TXBarSeries>();
        series.last()->title = title;
    }
    qsizetype letters = 0;
    for (const TComparedBar &bar : bars) {
        const auto isOfBoth = [](const TComparedCount &count) { return count.Last && count.Compared; };
        // Once a query has both counts, only such queries are summed, to keep the two sums
        // comparable. 10 against 8 and 5 against unknown give 10 and 8, and the bar is incomplete
        // with one query of two.
        const bool hasBoth = isCompared && std::ranges::any_of(bar.Counts, isOfBoth);
        TComparedCount sum;
        qsizetype counted = 0;
        QDate oldest = days.Last;
        for (const TComparedCount &count : bar.Counts) {
            if (!count.Last || (hasBoth && !count.Compared))
                continue;
            ++counted;
            if (count.Day.isValid())
                oldest = std::min(oldest, count.Day);
            sum.Last = sum.Last.value_or(0) + *count.Last;
            if (hasBoth)
                sum.Compared = sum.Compared.value_or(0) + *count.Compared;
        }
        QString caption = counted < known.size() ? tr("%1 (incomplete)").arg(bar.Caption) : bar.Caption;
        if (oldest < days.Last)
            caption += QString(" (%1)").arg(JXSECmn::FormatDateShort(oldest));
        letters += caption.size();
        for (auto *one : std::as_const(series)) {
            const auto value = one == series.last() ? sum.Last : sum.Compared;
            one->AddY(double(value.value_or(0)), caption);
            // An unknown sum still takes its place as a zero without colour, which keeps the
            // points of both series in step.
            if (!value)
                one->points.last().color = PlotwiseImpl::NoColor;
        }
    }
    chart.axes.bottom.labelsAngle = letters < 50 && bars.size() < 4 ? 0 : 45;
}

} // namespace JXSEBaseDlg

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
            if (bar.Counts[query].Last >= 0 || (isCompared && bar.Counts[query].Compared >= 0))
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
        const auto isOfBoth = [](const TComparedCount &count) { return count.Last >= 0 && count.Compared >= 0; };
        const bool hasBoth = isCompared && std::ranges::any_of(bar.Counts, isOfBoth);
        TComparedCount sum;
        qsizetype counted = 0;
        for (const TComparedCount &count : bar.Counts) {
            if (count.Last < 0 || (hasBoth && count.Compared < 0))
                continue;
            ++counted;
            sum.Last = std::max<qint64>(sum.Last, 0) + count.Last;
            if (hasBoth)
                sum.Compared = std::max<qint64>(sum.Compared, 0) + count.Compared;
        }
        const QString caption = counted < known.size() ? tr("%1 (incomplete)").arg(bar.Caption) : bar.Caption;
        letters += caption.size();
        for (auto *one : std::as_const(series)) {
            const qint64 value = one == series.last() ? sum.Last : sum.Compared;
            one->AddY(double(std::max<qint64>(value, 0)), caption);
            if (value < 0)
                one->points.last().color = PlotwiseImpl::NoColor;
        }
    }
    chart.axes.bottom.labelsAngle = letters < 50 && bars.size() < 4 ? 0 : 45;
}

} // namespace JXSEBaseDlg

/*
 * Turns stored counts, kept by engine and page or competitor, into a table, a summary of changes
 * and a chart of compared bars. Each sets the last count against the one before, as Days gives the
 * comparison. Counts must be set before any of them is used; Pending may be empty, and then no
 * query is taken as waiting.
 */
#include "Refreports/CountReport.h"
#include "JXSEBaseDlg/ComparedBars.h"
#include "PlotwiseImpl/Chart.h"
#include "Refreports/Draws.h"
#include "platform/objects/Text.h"

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace JXSEDlg;
using namespace Refcore;

namespace Refreports {

static void fillCount(const TCountReport &report, TQueryKey query, TCell &cell)
{
    // A waiting query shows its scan state even if an older count exists, so the two can't be
    // mistaken for each other.
    if (const auto state = report.Pending ? report.Pending(query) : std::nullopt)
        return FillScanStateCell(cell, *state);
    const TDayCount last = report.Counts->Last(query), before = report.Counts->Before(query, report.Days);
    // A negative count means that there is none, while 0 is a result. The failure text is empty if
    // the last scan recorded none.
    if (last.Count < 0)
        return FillNotScanned(cell, report.Failures.value(query));
    FillChangesCell(cell, last.Count, before.Count, query.SeId == seTrafficRank);
    // A count from the 8th in a comparison that ends on the 10th is marked as earlier.
    if (last.Day < report.Days.Last)
        MarkEarlier(cell, last.Day);
    const auto hint = SeIsRank(query.SeId) ? GetRankCompareHint : GetLinkCompareHint;
    // With no earlier count there is nothing to compare, so the hint gets empty days.
    cell.toolTip = hint(before.Count < 0 ? TComparedDays() : report.Days, {FormatDateShort(last.Day), FormatIntValue(last.Count)},
                        {FormatDateShort(before.Day), FormatIntValue(before.Count)});
}

Ref<zqTreeTable::ITreeTable> TCountReport::BuildTable() const
{
    const auto table = NewTable();
    // The columns draw from this shared copy, so the table may outlive the report it was built
    // from. Pending is asked at every draw, which lets a repaint alone show the progress of a
    // scan.
    const auto report = std::make_shared<const TCountReport>(*this);
    AddDrawnColumn(*table, 0, tr("Web pages"), 260, PhraseDraw(Record));
    for (const TJXSEDescription &engine : ShownEngines(Record)) {
        const auto draw = Draw([report, se = engine.Id](qintptr phrase, TCell &cell) { fillCount(*report, {se, int(phrase)}, cell); },
                               [report, se = engine.Id](qintptr phrase) { return KnownCount(report->Counts->Last({se, int(phrase)}).Count); });
        AddDrawnColumn(*table, engine.Id, engine.Name, 170, draw, Qt::AlignRight);
    }
    for (const int phrase : Record.PhraseIds) {
        table->Row(phrase);
        // Cells hold just the row's id; the engine comes from the column's draw. Column 0 is the
        // page's own, the others are numbered by engine id.
        for (const int column : QList{0} + Record.SeIds)
            table->Cell(column).SetValue(phrase);
    }
    table->SortSaved();
    return table;
}

JXSEIntf::TChangeSummary TCountReport::Summary() const
{
    JXSEIntf::TChangeSummary summary;
    for (const int engine : Record.SeIds) {
        for (const int phrase : Record.PhraseIds) {
            const TQueryKey query{engine, phrase};
            // Waiting queries are left out, so during a scan the totals cover only what is done.
            if (Pending && Pending(query))
                continue;
            const qint64 last = Counts->Last(query).Count;
            // Adds 1 for a positive count only: 12, 0 and -1 together add 1.
            summary.Found += last > 0;
            Count(summary, GetChangesImageIndex(last, Counts->Before(query, Days).Count, engine == seTrafficRank));
        }
    }
    return summary;
}

void TCountReport::BuildChart(PlotwiseImpl::TXChart &chart) const
{
    const bool byEngine = !IsOfCompetitors(Record.ReportCode);
    QList<TComparedBar> bars;
    for (const TJXSEDescription &bar : byEngine ? ShownEngines(Record) : Record.PhraseDescriptions) {
        // A rank isn't a number of links and would not fit the same axis.
        if (SeIsRank(bar.Id))
            continue;
        bars.append({bar.DisplayName.isEmpty() ? bar.Name : bar.DisplayName, {}});
        for (const int other : byEngine ? Record.PhraseIds : Record.LinkSourceIds()) {
            // The engine comes first in the key, whichever the bar stands for: engine bar 5 with
            // page 2 and competitor bar 2 with engine 5 both ask for {5, 2}.
            const TQueryKey query = byEngine ? TQueryKey{bar.Id, other} : TQueryKey{other, bar.Id};
            const TDayCount last = Counts->Last(query);
            bars.last().Counts.append({KnownCount(last.Count), KnownCount(Counts->Before(query, Days).Count), last.Day});
        }
    }
    BuildComparedBars(chart, Days, bars);
    if (byEngine)
        chart.axes.bottom.labelsAngle = 0;
}

} // namespace Refreports

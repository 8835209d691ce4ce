#pragma once
// The tables and the chart of "Ranking score". They need no page, but the main thread; the data must outlive a table.
#include "Posicore/reports/ScoreData.h"
#include "core/NamedValues.h"
#include "zqTreeTable/uTreeTable.h"

namespace PlotwiseImpl {
class TXChart;
}

namespace Posicore {

enum TScoreView { svSummary, svBySe, svByKey, svDetSe, svDetKey };
inline const QStringList ScoreViewIds{"_sum", "_by_se", "_by_key", "_det_se", "_det_key"}; // after "none", "comp" or "best" in RK14

// The tables come without a layout and not bound; without rows when nothing was ever scanned. In the first three a site is a column
// with its id.
Ref<zqTreeTable::ITreeTable> BuildScoreTable(const TScoreData &data, int view);
Ref<zqTreeTable::ITreeTable> BuildScoreDetails(const TScoreData &data, int site); // keywords by engines; the hints explain each score
Ref<zqTreeTable::ITreeTable> BuildScoreScanTable(const TScoreData &data);         // how far each query of a running scan is
void BuildScoreChart(const TScoreData &data, PlotwiseImpl::TXChart &chart);       // into an empty one
void TellWhatScoresLack(core::InamedValues &report, const TScoreData &data);      // in the head of a report

} // namespace Posicore

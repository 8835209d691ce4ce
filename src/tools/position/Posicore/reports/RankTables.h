#pragma once
// The views of "My rankings" and "Competitors' rankings" as tree tables, for the page and for mailed reports. Main thread.
//
//     for (const TRankView view : RankViews(data.Selection().Report)) {
//         const TRankTable built = BuildRankTable(data, view);
//         built.Table->Bind(&tree);
//         … "comp" + RankViewId(view), built.Summary.ReportValues() …
//     }
#include "Posicore/reports/RankData.h"
#include "zqTreeTable/uTreeTable.h"

namespace Posicore {

enum TRankView { rvSumSe, rvSumKey, rvBySe, rvByKey, rvByUrl };
QList<TRankView> RankViews(int report); // competitors have rvBySe and rvByKey
QString RankViewId(TRankView view);     // "_sum_se"

// Beside these, summaries have a column for each engine or keyword, and competitors one for each site, under its id.
enum TRankColumn { colName = 0, colCompetition = -1, colUrl = -2, colPosition = -3, colPage = -4, colEngine = -5, colSearches = -6,
                   colStatisticsVisits = -7, colAnalyticsVisits = -8, colNoVisits = -9 };

struct TRankTable // needs nothing else to live
{
    Ref<zqTreeTable::ITreeTable> Table;
    TRankSummary Summary; // of what is shown
    TRankView View = rvBySe;
    TCmpDataArr Rows;

    // The row of the focused cell. Of a group only the id that it stands for; all 0 without a focus.
    TCmpData Focused() const;
};

// `layout` is for ITreeTable::SetLayout(). Before the first scan there are no rows.
TRankTable BuildRankTable(const TRankData &data, TRankView view, const TRankFilter &filter = {.Id = TRankFilter::AllResults},
    const QString &layout = {});

} // namespace Posicore

#pragma once
// The dialog that shows one keyword on one engine over all scans. Pages open it with TRankDocframe::ShowHistory().
#include "Posicore/reports/RankData.h"

namespace JXSEBaseDlg {
class TBaseForm;
}

namespace Posicore {

// The position of the own site, of one of its pages, of a competitor; the number of results.
enum THistoryKind { hkMySite, hkPage, hkCompetitor, hkCompetition };

struct THistoryChoice // what isn't there gives way to the first of its list
{
    int Engine = 0, Keyword = 0;
    int Subject = 0; // a page among the history's Urls, or a competitor
};

// Modal. `layout` is where its columns are kept.
void ShowRankHistory(JXSEBaseDlg::TBaseForm &window, THistoryKind kind, const TSelection &selection, const TRankHistory &history,
    const THistoryChoice &choice, const QString &layout);

} // namespace Posicore

#pragma once
// The reports of rankings and score, made without their pages.
#include "JXSECmn/Comparison.h"
#include "Posicore/ProjectStore.h"

namespace jxReport {
class IjxReport;
}

namespace Posicore {

QString ComparisonId(JXSECmn::TReportCmp mode); // how a report's table names begin: "none", "comp", "best"

// Fills a report RK12, RK13 or RK14 with what the selection's page shows in that view. Main thread. Throws when there is nothing to show.
void FillRankReport(jxReport::IjxReport &report, const TProjectStore &store, const TSelection &selection, const JXSECmn::TComparison &comparison,
    int view);

} // namespace Posicore

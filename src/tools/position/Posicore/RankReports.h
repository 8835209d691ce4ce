#pragma once
// The reports that are mailed or published, made without their pages.
#include "JXSECmn/Comparison.h"
#include "Posicore/ProjectStore.h"

namespace jxReport {
class IjxReport;
}

namespace Posicore {

QString ComparisonId(JXSECmn::TReportCmp mode); // how a report's table names begin: "none", "comp", "best"
QString ReportIdOf(int report);                 // "RK12"; snippets have none

// Fills that report with what the selection's page shows in that view. Main thread. Throws when there is nothing to show.
void FillReport(jxReport::IjxReport &report, const TProjectStore &store, const TSelection &selection, const JXSECmn::TComparison &comparison,
    int view);

} // namespace Posicore

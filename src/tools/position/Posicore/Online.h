#pragma once
// What the position checker does with the online service. Nothing of it is offered without one.
#include "JXSECmn/Comparison.h"
#include "Posicore/ProjectStore.h"

namespace jxReport {
class IjxReport;
}

namespace Posicore {

class TScaner;

// Asks for the selected keywords' monthly searches and stores them as that day's. Waits for the answer; a failure throws and leaves
// the former ones. A keyword that the service doesn't name keeps its number, or stays without one.
void FetchMonthlySearches(const TProjectStore &store, const TSelection &selection, QDate day, std::stop_token stop = {});
void AddMetricsWork(TScaner &scan); // has that done beside the scan, if its profile asks for it

bool IsPublishable(int report);
// Fills the report with the selection's view and hands it to the project's clients, after asking the user.
void PublicReport(const Ref<jxReport::IjxReport> &report, int hostProject, const TProjectStore &store, const TSelection &selection,
    const JXSECmn::TComparison &comparison, int view);

} // namespace Posicore

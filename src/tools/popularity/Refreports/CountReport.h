#pragma once
// The table and the chart of "Inbound links" and "Competition", with or without their page. Main thread only.
#include "Refcore/Counts.h"
#include "Refcore/DezariScanUnit.h"

namespace PlotwiseImpl {
class TXChart;
}

namespace Refreports {

struct TCountReport
{
    Refcore::TDezariScanRecord Record{};
    std::shared_ptr<const Refcore::TLinkCounts> Counts{};
    JXSECmn::TComparedDays Days{};
    QMap<Refcore::TQueryKey, QString> Failures{}; // of the last scan
    Refcore::TPendingQueries Pending{};           // while a scan runs

    // A row for each page or competitor, by its id, and a column for each engine.
    Ref<zqTreeTable::ITreeTable> BuildTable() const;
    JXSEIntf::TChangeSummary Summary() const;
    void BuildChart(PlotwiseImpl::TXChart &chart) const; // bars for each engine, or for each competitor
};

} // namespace Refreports

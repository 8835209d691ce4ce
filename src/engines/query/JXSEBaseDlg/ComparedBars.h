#pragma once
// The chart of two scans side by side, in which each bar is the sum of many queries. Bars that are compared count the same queries.
#include "JXSECmn/Comparison.h"
#include <optional>

namespace PlotwiseImpl {
class TXChart;
}

namespace JXSEBaseDlg {

struct TComparedCount
{
    std::optional<qint64> Last{}, Compared{}; // none: unknown
    QDate Day{};                              // of Last, where it may be of an earlier scan
};
inline std::optional<qint64> KnownCount(qint64 count) // of those who have -1 for unknown
{
    return count < 0 ? std::nullopt : std::optional(count);
}
struct TComparedBar
{
    QString Caption;
    QList<TComparedCount> Counts; // of the same queries for each bar
};

// Into an empty chart. A bar that lacks what is known of a query, there or elsewhere, says so, and names its oldest day if that
// isn't the last scan's.
void BuildComparedBars(PlotwiseImpl::TXChart &chart, const JXSECmn::TComparedDays &days, const QList<TComparedBar> &bars);

} // namespace JXSEBaseDlg

#pragma once
// The chart of two scans side by side, in which each bar is the sum of many queries. Bars that are compared count the same queries.
#include "JXSECmn/Comparison.h"

namespace PlotwiseImpl {
class TXChart;
}

namespace JXSEBaseDlg {

struct TComparedCount
{
    qint64 Last = -1, Compared = -1; // -1: unknown
};
struct TComparedBar
{
    QString Caption;
    QList<TComparedCount> Counts; // of the same queries for each bar
};

// Into an empty chart. A bar that lacks what is known of a query, there or elsewhere, says so.
void BuildComparedBars(PlotwiseImpl::TXChart &chart, const JXSECmn::TComparedDays &days, const QList<TComparedBar> &bars);

} // namespace JXSEBaseDlg

#pragma once
// The stored numbers of links of a profile's pages or competitors, for the window, mailed reports and the dashboard. Any thread.
//
//     const TLinkCounts counts(record);
//     const TComparedDays days = DatesCheck(counts.Days(), comparison);
//     change = counts.Last(query).Count - counts.Before(query, days).Count; // unless one is -1: never scanned
#include "JXSEBaseDlg/CountHistory.h"
#include "Refcore/LinkStore.h"
#include <stop_token>

namespace Refcore {

using JXSEBaseDlg::TDayCount;

class TLinkCounts
{
public:
    explicit TLinkCounts(const TDezariScanRecord &record, std::stop_token stop = {});

    const QList<QDate> &Days() const { return m_days; } // with any count, newest first
    const JXSEBaseDlg::TCountHistory &History() const { return m_history; }

    TDayCount Last(TQueryKey query) const; // its newest, also when that is older than the last scan
    // Its newest up to the compared day, or the best of the period and of equal ones the newest. None without a comparison.
    TDayCount Before(TQueryKey query, const JXSECmn::TComparedDays &days) const;

    // The sum of the counts that are known, without ranks; -1 when none is.
    static qint64 Sum(const QList<int> &engines, const QList<int> &phrases, const std::function<TDayCount(TQueryKey)> &count);

private:
    QList<QDate> m_days;
    JXSEBaseDlg::TCountHistory m_history;
};

} // namespace Refcore

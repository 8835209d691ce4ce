/*
 * Loads the stored counts of a record's engine and phrase pairs into memory once and then answers
 * questions from there, without going back to the database. The constructor fills a history per
 * pair and the list of days; Last() and Before() pick one entry of a pair, and Sum() adds up
 * whatever such a picker returns.
 */
#include "Refcore/Counts.h"
#include "JXSECmn/Values.h"

using namespace JXSECmn;

namespace Refcore {

TLinkCounts::TLinkCounts(const TDezariScanRecord &record, std::stop_token stop)
{
    TFib fib("SEDATA", [stop] { return stop.stop_requested(); });
    const TFibOpen open(fib);
    QSet<QDate> days;
    for (const int engine : record.SeIds) {
        for (const int phrase : record.PhraseIds) {
            // Newest first matters: Last() takes the first entry of a pair, and Before() returns
            // the first day that isn't too new.
            for (fib.QueryBegin("SELECT DT, CNT FROM DEZARIRESULTCOUNT WHERE SE_ID = :SE AND SEPHRASE_ID = :PHRASE ORDER BY DT DESC",
                                engine, phrase); fib.Next();) {
                const QDate day = SmallDtToDt(quint16(fib.Field("DT").toInt()));
                if (day > QDate::currentDate()) // the clock was ahead
                    continue;
                m_history[{engine, phrase}].append({day, Int32to64(fib.Field("CNT").toInt())});
                days += day;
            }
        }
    }
    m_days = days.values();
    std::ranges::sort(m_days, std::greater());
}

TDayCount TLinkCounts::Last(TQueryKey query) const
{
    return m_history.value({query.SeId, query.PhraseId}).value(0);
}

TDayCount TLinkCounts::Before(TQueryKey query, const TComparedDays &days) const
{
    if (days.Mode == rcNone)
        return {};
    TDayCount best;
    for (const TDayCount &scan : m_history[{query.SeId, query.PhraseId}]) {
        if (days.Mode != rcBest) {
            if (scan.Day <= days.Compared)
                return scan;
        } else if (scan.Day >= days.PeriodStart) {
            // The walk goes from new to old, so an equal count doesn't replace the newer one
            // already held.
            const auto change = JXSEDlg::GetChangesImageIndex(scan.Count, best.Count, query.SeId == seTrafficRank);
            if (best.Count < 0 || change == JXSEDlg::ciUp || change == JXSEDlg::ciAdded)
                best = scan;
        }
    }
    return best;
}

qint64 TLinkCounts::Sum(const QList<int> &engines, const QList<int> &phrases, const std::function<TDayCount(TQueryKey)> &count)
{
    // Stays -1 until a count is known: -1 and 5 give 5, a single 0 gives 0.
    qint64 sum = -1;
    for (const int engine : engines) {
        for (const int phrase : phrases) {
            if (const qint64 known = SeIsRank(engine) ? -1 : count({engine, phrase}).Count; known >= 0)
                sum = std::max<qint64>(sum, 0) + known;
        }
    }
    return sum;
}

} // namespace Refcore

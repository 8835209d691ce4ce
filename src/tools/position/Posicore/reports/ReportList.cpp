/*
 * Keeps one record per project and report behind a mutex, creating it on the first change and
 * removing it once it equals a blank one.
 */
#include "Posicore/reports/ReportList.h"

namespace Posicore {

void TReportList::Change(int project, int report, const std::function<void(TReportInfo &)> &change)
{
    const std::lock_guard lock(m_guard);
    TReportInfo &entry = m_entries[{project, report}];
    // Runs under the lock, which isn't recursive: the callback must not call this list.
    change(entry);
    if (entry == TReportInfo())
        m_entries.erase({project, report});
}

std::optional<TReportInfo> TReportList::Loc(int project, int report) const
{
    const std::lock_guard lock(m_guard);
    const auto found = m_entries.find({project, report});
    // A copy, so it stays valid after the lock is released.
    return found == m_entries.end() ? std::nullopt : std::optional(found->second);
}

void TReportList::Del(int project, int report)
{
    const std::lock_guard lock(m_guard);
    m_entries.erase({project, report});
}

TReportList &ReportList()
{
    static TReportList list;
    return list;
}

} // namespace Posicore

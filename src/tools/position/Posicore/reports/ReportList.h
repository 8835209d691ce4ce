#pragma once
// The rank reports that are open, by project and report: where their pages, the profile editor and the location check meet.
// Any thread.
#include "platform/threads/Messages.h"
#include <map>
#include <mutex>

namespace Posicore {

struct TReportInfo
{
    platform::Handle Page = 0;
    int ProfileId = 0;      // that the page shows
    bool IsEditing = false; // the profile editor is open
    int LocationEngine = 0; // whose location dialog is open
    bool operator==(const TReportInfo &) const = default;
};

class TReportList
{
public:
    // An entry comes with its first value, and goes when all are as in a new one.
    void Change(int project, int report, const std::function<void(TReportInfo &)> &change);
    std::optional<TReportInfo> Loc(int project, int report) const;
    void Del(int project, int report);

private:
    mutable std::mutex m_guard;
    std::map<std::pair<int, int>, TReportInfo> m_entries;
};

TReportList &ReportList();

} // namespace Posicore

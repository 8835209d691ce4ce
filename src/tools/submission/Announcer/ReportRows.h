#pragma once
// The rows of the two submission reports, as far as a filter admits them.
#include "Announcer/Session.h"

namespace Announcer {

struct TFilter
{
    int ID = 0, Order = -1;
    QString Name{};
    bool Auto = true, Manual = true, Success = true, Failed = true;

    bool Admits(bool isManual, bool result) const { return (isManual ? Manual : Auto) && (result ? Success : Failed); }
    bool AdmitsAll() const { return Auto && Manual && Success && Failed; }
    bool operator==(const TFilter &) const = default;
};
QList<TFilter> ReadFilters();
int SaveFilter(const TFilter &filter); // gives its id, a new one for 0
void DeleteFilter(int id);

struct TReportRow
{
    QString Engine, Page;
    TDateTime Date;
    bool Result;
    QString ManualStatus{}; // empty: it was an automatic one
    QString Notes{};
    int Pages = 1;
};

struct TReportRows
{
    std::vector<TReportRow> Rows; // by engine and page
    TSubmissionHead Head;
};
TReportRows SummaryRows(TSession &session, const TFilter &filter);
TReportRows DetailedRows(TSession &session, const TFilter &filter);

} // namespace Announcer

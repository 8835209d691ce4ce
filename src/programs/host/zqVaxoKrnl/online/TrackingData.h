#pragma once
// The service's pages, content groups and transaction types of the tracked sites, in the projects database.
#include "Sessionxml/Wire.h"
#include "zqVaxoKrnl/projects/Resources.h"

namespace zqVaxoKrnl {

struct TTrackingTable
{
    StampKind kind;
    const char *name; // of its command and its notice
    const char *table, *id;
};
inline constexpr TTrackingTable TrackingTables[] = {
    {PageStamp, "pages", "REMOTEPAGES", "ID_PAGE"}, {GroupStamp, "pgroups", "PGROUPS", "ID_GROUP"}, {TransactionStamp, "ptrans", "PTRANS", "ID_TRAN"}};

void MergeTrackingData(const TTrackingTable &table, const Sessionxml::TAnswer &answer); // all or nothing; then the stamps
void DeleteServerRows(const TTrackingTable &table, const QStringList &deletions);       // of a notice: "d101:5;6"

} // namespace zqVaxoKrnl

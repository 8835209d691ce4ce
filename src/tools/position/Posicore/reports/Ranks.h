#pragma once
// The rows of the rank reports: where a site stands for a keyword on an engine, and where it stood before.
#include "JXSEJobCmn/Records.h"
#include <array>

namespace Posicore {

constexpr int KindCount = 12;  // of results, see JXSEJobCmn::kindNumber()
QString GetSpecStr(int kind); // "Image search result"; empty for an ordinary one

struct TPlace
{
    QDate Day{};      // none: not scanned
    int Position = 0; // 0: not found
    int Page = 0;
    bool operator==(const TPlace &) const = default;
};

enum TChange { chUnknown, chSame, chUp, chDown, chAdded, chDropped }; // unknown: one of the two wasn't scanned

struct TCmpData
{
    JXSEJobCmn::TSETaskState State = JXSEJobCmn::tsDone; // of its query while a scan runs
    int Engine = 0, Keyword = 0;
    int Site = 0;           // the competitor; 0: the own site
    int Url = 0;            // of the own site's page, see TRankData::Urls(); 0: none
    int Kind = 0;           // of the current result, if the profile marks that kind
    int BestPosition = 0;   // of all competitors in this query
    qint64 Competition = 0; // results that the engine claims to have; 0: it doesn't tell
    QDate CompetitionDay{}; // none: that of the last scan
    TPlace Current{}, Compared{};
    QString Failure{}; // why the last scan has no result, as far as that is known

    TChange Change() const;
    // A scan is going to replace it. What a failed query leaves is the earlier result of that day, if there is one.
    bool IsPending() const { return State != JXSEJobCmn::tsDone && State != JXSEJobCmn::tsFailed; }
    bool operator==(const TCmpData &) const = default;
};
using TCmpDataArr = QList<TCmpData>;

struct TRankSummary
{
    int Found = 0, Up = 0, Down = 0, Added = 0, Dropped = 0;
    std::array<int, KindCount> Kinds{}; // of the found rows

    void Add(const TCmpData &row);
    QList<std::pair<QString, int>> ReportValues() const; // "found", "up", … "adver", "image", …: those above 0
    bool operator==(const TRankSummary &) const = default;
};

} // namespace Posicore

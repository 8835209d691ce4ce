#pragma once
// Which rows a rank report shows. A row passes when it meets any of the conditions that are switched on.
#include "Posicore/reports/Ranks.h"

namespace Posicore {

struct TNumberTest
{
    enum Operator { Less, Greater, AtMost, AtLeast, Equal, Unequal };
    bool On = false;
    int Comparison = Less, Value = 0;

    bool Passes(int number) const;
    bool operator==(const TNumberTest &) const = default;
};

struct TRankFilter
{
    enum BuiltIn { AllResults = -1, OnlyAdded = -2, OnlyChanged = -3, OnlyDropped = -4, OnlyUp = -5, OnlyDown = -6, OnlyRanked = -7,
                   OnlyNotRanked = -8, OnlySpecial = -9, Top10 = -10, Top20 = -11, Top30 = -12, Top40 = -13, Top50 = -14 };
    int Id = 0; // below 0: built in; 0: not in the document yet
    QString Name{}, Icon{}; // a path among the skin's pictures
    bool Ranked = false, NotRanked = false;
    bool Dropped = false, Added = false, MovedUp = false, MovedDown = false, Unchanged = false;
    TNumberTest Page{}, Position{};
    bool SpecialOnly = false; // decides alone

    bool Passes(const TCmpData &row) const;
    bool operator==(const TRankFilter &) const = default;
};

QList<TRankFilter> DefaultFilters(); // "All results" first

// A summary of the rows that pass and whose query isn't waiting for a scan.
TRankSummary Summarize(const TCmpDataArr &rows, const TRankFilter &filter = {.Id = TRankFilter::AllResults});

} // namespace Posicore

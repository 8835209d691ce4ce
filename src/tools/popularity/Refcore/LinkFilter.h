#pragma once
// What a report on linking pages, link texts or linking sites leaves out. Each analysis has some of the fields.
#include "Refcore/Links.h"

namespace Refcore {

struct TFilterRec
{
    struct TList
    {
        bool On = false, Exact = false; // exact: a phrase is the whole text
        QStringList Lines{};
    };
    struct TChanges
    {
        bool On = false, Added = true, Dropped = true, NotChanged = true;
        bool Passes(TPresence presence) const { return !On || (presence == lpNew ? Added : presence == lpGone ? Dropped : NotChanged); }
    };

    TList IncludeDomains{}, ExcludeDomains{}; // masks
    // Conditions for linking sites.
    bool DomainCntOn = false;
    int DomainCnt = 1;
    // Conditions for link texts.
    TList IncludePhrases{}, ExcludePhrases{};
    bool ShowOnlyLinksOn = false;
    std::array<bool, 6> LinkOn{true, true, true, true, true, true}; // not detected, then by TLinkType
    TChanges SEs{}, Texts{};

    // Reads and writes the text that a filter's row of PROFILE has. What is missing or unreadable keeps its default.
    static TFilterRec FromData(TScanCode scan, const QString &data);
    QString Data(TScanCode scan) const;

    std::vector<bool> PassingSites(const TLinks &links) const; // throws for an invalid mask
    std::vector<bool> PassingTexts(const TLinks &links) const;
    bool Passes(TLinkType type) const { return !ShowOnlyLinksOn || (type <= ltFrame && LinkOn[size_t(std::max(type + 1, 0))]); }
};

} // namespace Refcore

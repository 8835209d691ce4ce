#pragma once
// Which kinds of results count in a position.
#include <QtGlobal>

namespace JXSECmn {

using TKindMask = quint32; // bit k: results of kind k, see JXSEJobCmn::kindNumber()
constexpr TKindMask NaturalResults = 1, AllResults = ~0u;

enum TSpecialResults { srOrdinaryOnly = 1, srWithOrdinary = -1, srWithoutOrdinary = -2 };

// `ticked`: the kinds as the user has left them, whether they apply or not.
constexpr TKindMask KindMask(int ticked, int specialResults)
{
    if (specialResults == srWithoutOrdinary)
        return TKindMask(ticked) & ~NaturalResults;
    return specialResults == srWithOrdinary ? TKindMask(ticked) | NaturalResults : NaturalResults;
}

} // namespace JXSECmn

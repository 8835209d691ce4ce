#pragma once
// The indexation's figures as the online service takes them: plain tables, <table ref_id="SE"><row SE_ID="…" …/></table>, with days
// as numbers. Indexed pages have "SE", "URL" and "Main", the competitors' indexation "SE", "Site" and "Main", both "mail_options".
#include "Posicore/listings/Listings.h"

namespace Posicore {

// `data` is compared with the previous or the chosen day; `best` is for the competitors.
void AddListingRows(jxReport::IjxReport &report, const JXSECmn::TComparison &chosen, const TListingData &data, const TListingData *best);

} // namespace Posicore

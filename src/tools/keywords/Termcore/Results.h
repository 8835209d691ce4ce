#pragma once
// What the answers of search engines and of the online service become in the database.
#include "Sessionxml/Searches.h"
#include "Termcore/Phases.h"
#include "Termcore/ViewData.h"
#include "zqScanUtils/SiteTest.h"

namespace Termcore {

// Throws when a result of which only the host is known would decide the own site's position. Any thread.
QString KindsOf(const TQueryResult &result, const zqScanUtils::TSiteTest &ownSite, JXSECmn::TKindMask counted);

TValue TotalValue(const TViewData &view, TMeasure measure, int keyword, int position, const TQueryResult &result);
// Position and addresses replace those of the last query together. The figures of competitors that still stand there stay.
void StoreRanking(TDat &dat, const TViewData &view, int keyword, const TQueryResult &result, const TScan &scan);

// The result has the typed phrases, whether the service names them or not.
QList<TNewKeyword> SuggestionsOf(const Sessionxml::TSearchesAnswer &answer, QStringList typed);

} // namespace Termcore

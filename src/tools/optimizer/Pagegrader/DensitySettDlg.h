#pragma once
// Which areas of a page the density report reads, and from what density on it shows phrases: by project and engine.
#include "Gradecore/SeData.h"
#include "Pagegrader/AnDB.h"

namespace Pagegrader {

TDensityAreas DensityAreasOf(TANDB &data, int engineIndex, const Gradecore::TSearchEngine &engine);
void EditDensityAreas(TANDB &data, int engineIndex, const Gradecore::TSearchEngine &engine);

} // namespace Pagegrader

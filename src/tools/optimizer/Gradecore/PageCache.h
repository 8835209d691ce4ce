#pragma once
// What the analyser keeps of pages for some days, as far as the user's settings allow. Only what is complete may be written.
#include "Gradecommon/AnCache.h"
#include "Gradecore/HtmlAnalyzer.h"

namespace Gradecore {

// Of competitors. True: the page has its Density, counted with these very settings, and needn't be loaded.
bool ReadDensityCache(Gradecommon::TAnCache &cache, TPageSource &page, const TDensitySettings &settings);
void WriteDensityCache(Gradecommon::TAnCache &cache, const TPageSource &page, const TDensitySettings &settings);

} // namespace Gradecore

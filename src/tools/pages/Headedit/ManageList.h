#pragma once
#include "Headedit/DataModule.h"

namespace Headedit {

// Lets the user choose the pages (or competitors) that the editor works on. True: the lists are new.
bool ManageList(TmtDat &data, bool competition, const QString &siteUrl, bool fullPaths);

} // namespace Headedit

#pragma once
#include "Crawlopsintf/uScannerInterface.h"

namespace Crawlvstore {

// A page store for one run: all in memory, gone with its last reference.
Ref<IPageStorage> CreateVPageStorage(const Ref<IScanner> &scanner);

} // namespace Crawlvstore

#pragma once
#include "zqScanUtils/PageFetcher.h"

namespace Allycore {

// FetchPages() for sites: `Index` is the domain's place. One that can't be reached is also tried with "www."
// and over https.
void FetchHomePages(const QStringList &domains, std::stop_token stop, const zqScanUtils::TReadPage &read);

} // namespace Allycore

#pragma once
#include "zqScanUtils/PageFetcher.h"

namespace Allycore {

// FetchPages() for sites: `Index` is the domain's place. One that can't be reached by its bare name is tried with "www.".
void FetchHomePages(const QStringList &domains, std::stop_token stop, const zqScanUtils::TReadPage &read);

} // namespace Allycore

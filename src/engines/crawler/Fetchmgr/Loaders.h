#pragma once
#include "Fetchmgr/uFetchmgrIntf.h"

namespace Fetchmgr {

class TLoaderCache;

TLoadResult LoadHttp(const TLoadRequest &request, const TLoadOptions &options, TLoaderCache *cache);
TLoadResult LoadFile(const TLoadRequest &request, const TLoadOptions &options);

} // namespace Fetchmgr

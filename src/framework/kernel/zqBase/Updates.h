#pragma once
#include "zqBase/OnlineService.h"

namespace zqBase {

// What updates have to be signed with: `PublicKey` in section `Update` of BIN/edition.ini, in Base64.
QByteArray UpdateKey();

// Otherwise none is asked for, and their commands and pages are absent.
inline bool TakesUpdates()
{
    return HasOnlineService() && !UpdateKey().isEmpty();
}

} // namespace zqBase

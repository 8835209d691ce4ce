#pragma once
#include "zqBase/OnlineService.h"

namespace zqBase {

// What updates have to be signed with: `PublicKey` in section `Update` of BIN/edition.ini, in Base64.
QByteArray UpdateKey();

// Where this is false no update is asked for, and their commands and pages are absent.
inline bool TakesUpdates()
{
    return HasOnlineService() && !UpdateKey().isEmpty();
}

// The program doesn't update itself in the folder in which it was built, or in one that can't be written.
bool TakesProgramUpdates();

} // namespace zqBase

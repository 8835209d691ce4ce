#pragma once
#include "platform/network/Connection.h"

namespace zqVaxoKrnl {

// When a server or proxy refuses what is known. False: the user doesn't want to log in.
bool AskLogin(platform::SavedLogin &login, bool &save);

} // namespace zqVaxoKrnl

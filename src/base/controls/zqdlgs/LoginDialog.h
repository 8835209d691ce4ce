#pragma once
#include "platform/network/Connection.h"

// Called when a server or proxy refuses what is known. False: the user doesn't want to log in.
// The loader finds it by name, since most starts need no window.
extern "C" bool AskLogin(platform::SavedLogin &login, bool &save);

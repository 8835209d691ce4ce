#pragma once
#include "core/Plugins.h"
#include "core/Sites.h"

namespace zqVaxoKrnl {

bool IsSiteLocked(int project); // any tool works on it, in a window or a task
bool OwnsTracking(const core::ISiteGeneric &project); // false: another user has activated it, and this one only views it

void ReleaseManagers(); // at the very end: nobody finds them any more

} // namespace zqVaxoKrnl

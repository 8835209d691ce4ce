#pragma once
#include "core/Plugins.h"

namespace zqVaxoKrnl {

bool IsSiteLocked(int project); // any tool works on it, in a window or a task

void ReleaseManagers(); // at the very end: nobody finds them any more

} // namespace zqVaxoKrnl

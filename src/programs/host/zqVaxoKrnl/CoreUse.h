#pragma once
#include "core/Plugins.h"

namespace zqVaxoKrnl {

bool SiteLockHolder(int project, const Ref<core::IPluginHelper> &plugin); // the tool works on the project, in a window or a task
bool IsSiteLocked(int project);                                           // any tool does

void ReleaseManagers(); // at the very end: nobody finds them any more

} // namespace zqVaxoKrnl

#pragma once
#include "core/Plugins.h"
#include "core/Sites.h"

namespace zqVaxoKrnl {

QStringList ToolsAtWork(int project); // that have it in a window or a task
inline bool IsSiteLocked(int project)
{
    return !ToolsAtWork(project).isEmpty();
}
bool OwnsTracking(const core::ISiteGeneric &project); // false: another user has activated it, and this one only views it

void ReleaseManagers(); // at the very end: nobody finds them any more

} // namespace zqVaxoKrnl

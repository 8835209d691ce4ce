#pragma once
// The walk through a site's folders, on its FTP server or here.
#include "radovoz/scan/Orphans.h"

namespace radovoz {

// Throws when the start folder can't be read; other such folders are named in the result.
void SearchOrphanedFiles(const TAuditOptions &options, TOrphanedEnv &search, const std::function<bool()> &stopped);

} // namespace radovoz

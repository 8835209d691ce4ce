#pragma once
// The scheduled position check.
#include "JXSEBaseDlg/ScanTask.h"

namespace Posicore {

Ref<JXSEBaseDlg::TScanTask> CreateZaraziTask(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project);
JXSEBaseDlg::TScanTaskConfig ZaraziTaskConfig(int report, int profileId); // of a task that runs this profile of a TReportCode

} // namespace Posicore

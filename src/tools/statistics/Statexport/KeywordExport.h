#pragma once
#include "core/Plugins.h"
#include "jxReportOnline/Keywords.h"

namespace Statexport {

// An IExportExtension with options: the top 500, the top 1000 and all search phrases of the last 30 days, with their visits.
Ref<core::IPluginExtension> NewKeywordExport(const Ref<core::IPluginHelper> &helper, jxReportOnline::KeywordSource source);

} // namespace Statexport

#pragma once
// The editor's lists of pages for other tools: "filenames", "urls" and, of the sitemap generator, "projecturls".
#include "core/NamedValues.h"

namespace jxFactory {
class IjxData;
}

namespace Headedit {

// data_type, project_id and, for files, rootdir: none when the project's files lie elsewhere. None without pages. Any thread.
Ref<jxFactory::IjxData> GetExportData(const Ref<core::InamedValues> &request);

} // namespace Headedit

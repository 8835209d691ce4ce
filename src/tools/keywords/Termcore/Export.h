#pragma once
// Offers a project's baskets to the import of other tools.
#include "core/Extensions.h"

namespace Termcore {

Ref<core::IPluginExtension> NewExportExtension(const Ref<core::IPluginHelper> &helper);

} // namespace Termcore

#pragma once
#include "core/NamedValues.h"
#include "core/Sites.h"

namespace dashboard {

// Opens the tool's window on the project, or brings it forward, and has it show what the values say.
void OpenToolWith(const Ref<core::IPluginHelper> &tool, const Ref<core::ISiteGeneric> &project, const Ref<core::InamedValues> &values);

} // namespace dashboard

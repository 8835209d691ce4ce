#pragma once
#include "Coreforms/Plugform.h"

namespace jxplugin {

using TJXPluginForm = Coreforms::TPluginForm;

} // namespace jxplugin

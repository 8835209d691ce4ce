#pragma once
#include "Coreforms/Plugform.h"

namespace jxplugin {

using TJXPluginForm = Coreforms::TPluginForm;

QString ResStrStartUpError(const QString &reason); // a tool's window didn't open

} // namespace jxplugin

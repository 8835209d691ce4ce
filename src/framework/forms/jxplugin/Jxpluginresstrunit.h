#pragma once
#include <QString>

namespace jxplugin {

QString ResStrStartUpError(); // "%1": the reason why a tool's window didn't open

} // namespace jxplugin

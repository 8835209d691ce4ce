#pragma once
#include <QString>

namespace zqUtils {

// The program's version as four numbers ("5.2.3.4"), as the online service wants it.
QString FileVersionString();

} // namespace zqUtils

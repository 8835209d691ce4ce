#pragma once
#include "zqSitemaps/uSitemapsDatamodule.h"

namespace zqSitemaps {

bool EditSitemapSettings(TSettings &settings); // false: cancelled, nothing has changed

} // namespace zqSitemaps

#pragma once
#include "zqRobots/uRobotsDatamodule.h"

namespace zqRobots {

void ShowImportLog(const QString &log);
bool SelectSpiders(const TRoboDat &data, SiteParams &params); // false: cancelled, which leaves the spiders but not the favourites
bool EditSitemaps(SiteParams &params);

} // namespace zqRobots

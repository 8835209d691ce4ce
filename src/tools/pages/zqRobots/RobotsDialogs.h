#pragma once
#include "zqRobots/uRobotsDatamodule.h"

namespace zqRobots {

void ShowImportLog(const QString &log);
bool SelectSpiders(const TRoboDat &data, QList<int> &selected); // false: cancelled
bool EditSitemaps(SiteParams &params);

} // namespace zqRobots

#pragma once
// The editor's tabs that aren't lists. Their controls write into the profile at once, so it must outlive them.
#include "Posicore/Profile.h"
#include "Posiprofile/Posiprofile.h"

namespace Posiprofile {

QWidget *ScanPage(Posicore::TNamedProfile &profile, const TProfEditOptions &options, const std::function<void()> &depthChanged);
QWidget *ScorePage(Posicore::TNamedProfile &profile);
QWidget *StatPage(Posicore::TNamedProfile &profile, const TProfEditOptions &options);

} // namespace Posiprofile

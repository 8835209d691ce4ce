#pragma once
#include "Allyscout/PartnerTab.h"

namespace Allyscout {

TPartnerTab *NewTrackTab();   // the agreements, and what their last review has found
TPartnerTab *NewSummaryTab(); // all sites that the user deals with

} // namespace Allyscout

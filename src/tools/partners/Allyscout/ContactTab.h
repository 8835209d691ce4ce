#pragma once
#include "Allyscout/PartnerTab.h"

namespace Allyscout {

TPartnerTab *NewContactTab(); // "Contact partners": letters by hand, the automatic cycle, and the sites that are postponed

} // namespace Allyscout

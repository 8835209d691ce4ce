#pragma once
#include "Allyscout/PartnerTab.h"

namespace Allyscout {

TPartnerTab *NewSearchTab(); // "Search for partners"

} // namespace Allyscout

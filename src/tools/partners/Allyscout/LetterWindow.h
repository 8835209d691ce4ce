#pragma once
#include "Allycore/PartnerDBKernelUnit.h"

namespace Allyscout {

// A letter by hand: begins with the site's draft, and ends with the letter sent, saved or dropped.
void WriteLetter(int projectId, const Allycore::TSiteRow &site);

} // namespace Allyscout

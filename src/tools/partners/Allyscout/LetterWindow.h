#pragma once
#include "Allycore/PartnerDBKernelUnit.h"

namespace Allyscout {

// A letter by hand: begins with the site's draft, and ends with the letter sent, saved or dropped.
void WriteLetter(int projectId, const Allycore::TSiteRow &site);

// The addresses that the automatic cycle writes to; whether they were changed.
bool EditAddresses(const QString &domain);

} // namespace Allyscout

#pragma once
#include "Posicore/Profile.h"

namespace Posiprofile {

// The dialog for a profile's score formula and its weights. False: cancelled, and nothing has changed.
bool EditScoreFormula(Posicore::TNamedProfile &profile);

} // namespace Posiprofile

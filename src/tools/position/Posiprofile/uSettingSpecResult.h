#pragma once
#include "Posicore/Profile.h"

namespace Posiprofile {

// The dialog for the kinds of results that a profile counts and, `withIcons`, marks. False: cancelled, and nothing has changed.
bool EditSpecResults(Posicore::TNamedProfile &profile, bool withIcons);

} // namespace Posiprofile

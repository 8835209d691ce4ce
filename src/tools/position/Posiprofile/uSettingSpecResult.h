#pragma once
#include "Posicore/Profile.h"

namespace Posiprofile {

// The dialog for which of these kinds of results a profile counts and, `withIcons`, marks. False: cancelled, and nothing has changed.
bool EditSpecResults(Posicore::TNamedProfile &profile, JXSECmn::TKindMask kinds, bool withIcons);

} // namespace Posiprofile

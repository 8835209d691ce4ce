#pragma once
#include "dashboard/Profile.h"

class QWidget;

namespace dashboard {

// The Profile Manager. It changes the profile also when it is cancelled: give it a copy. After OK the profile tells whether its jobs
// have to be made anew.
bool EditDashboardProfile(TDashboardProfile &profile, const QString &name, QWidget *window);

} // namespace dashboard

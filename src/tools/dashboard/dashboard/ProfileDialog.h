#pragma once
#include "dashboard/Profile.h"
#include <functional>

class QWidget;

namespace dashboard {

// The Profile Manager. It changes the profile also when it is cancelled: give it a copy. After OK the profile tells whether its jobs
// have to be made anew. `store` saves it; if that throws, as on a full disk, the dialog stays open.
bool EditDashboardProfile(TDashboardProfile &profile, const QString &name, QWidget *window, const std::function<void()> &store);

} // namespace dashboard

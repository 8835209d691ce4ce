#pragma once
// The tab "Submission reports", which also serves the host's report commands while it is shown.
#include "Announcer/Session.h"

namespace Announcer {

QWidget *NewReportsPage(TSession &session, QWidget &window);

} // namespace Announcer

#pragma once
// Switches the online service's visitor tracking and monitoring on and off for a project, and keeps the tracking data and scripts in
// step with it. The wizard and all work on the user's pages are Trackwizard's, which is loaded when they are needed.

namespace zqVaxoKrnl {

class THostForm;
class TOnlineSession;

// The commands acStatWizard and acMonitor. Their parameter is a project, "7" or "site_id=7"; else the Project Manager's counts.
void AddSiteServices(THostForm &form, TOnlineSession &session);

} // namespace zqVaxoKrnl

#pragma once
#include "zqVaxoKrnl/projects/SitesOffline.h"

namespace zqVaxoKrnl {

// The wizard that makes a project. Finish has saved it when this returns; without a project the user has cancelled.
struct TAddedSite : TRegistration
{
    bool activateStatistics = false;
    bool runRankingReport = false; // the position checker will, when its window opens
};
TAddedSite ShowSiteWizard(int folder); // which is chosen at first

} // namespace zqVaxoKrnl

#pragma once
// A profile that retrieves its data by itself has a job in the scheduler for each of its projects.
#include "dashboard/Profile.h"

namespace dashboard {

struct TDashboardTaskConfig
{
    int ProfileID = 0;
    void fields(auto &&field) { field("ProfileID", ProfileID); }
};

// Adds the jobs of a stored profile, which has to be saved afterwards. Those that it has get its schedule, too, or keep what the
// user has set in the Scheduler.
void AddProfileJobs(TDashboardProfile &profile, bool reschedules = true);
// But those of projects that stay: they keep their notes and their history. None of them while one runs: it throws then.
void RemoveProfileJobs(TDashboardProfile &profile, const QList<int> &staying = {});
void CheckJobsAtRest(const TDashboardProfile &profile); // throws the same

} // namespace dashboard

#pragma once
// A profile that retrieves its data by itself has a job in the scheduler for each of its projects.
#include "dashboard/Profile.h"

namespace dashboard {

struct TDashboardTaskConfig
{
    int ProfileID = 0;
    void fields(auto &&field) { field("ProfileID", ProfileID); }
};

// Adds the jobs of a stored profile, which has to be saved afterwards.
void AddProfileJobs(TDashboardProfile &profile);
void RemoveProfileJobs(TDashboardProfile &profile); // none of them while one runs: it throws then
void CheckJobsAtRest(const TDashboardProfile &profile); // throws the same

} // namespace dashboard

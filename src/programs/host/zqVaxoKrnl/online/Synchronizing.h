#pragma once
// Keeps projects, clients, monitoring and the list of countries in step with the online service: at a log-on by their stamps, later by
// its notices. It also hands over the journal's statistics.
#include "zqVaxoKrnl/online/OnlineSession.h"

namespace zqVaxoKrnl {

void AddSynchronizing(TOnlineSession &session, TTaskBar &taskBar);
void DeleteProjectOnServer(int serverSite);  // its notice deletes it here
void CheckDataStamps(const TAnswer &answer); // fetches what is newer there
QString ClientsSharingList(int project);     // HTML: a line for each client who sees reports of it, with their tools

} // namespace zqVaxoKrnl

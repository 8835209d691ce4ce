#pragma once
// A profile names the projects that reports cover.
#include "framework/contracts/Profframe.h"

namespace platform { class Transaction; }

namespace journal {

void LoadProfiles(Profframe::IProfframe &frame);
void SaveProfile(const Profframe::IProfileItem &profile); // new or not
void DeleteProfile(const Profframe::IProfileItem &profile);
void ForgetProject(platform::Transaction &transaction, int project); // in all profiles
QList<int> projectsOf(const Profframe::IProfileItem &profile); // with -1 for the work without a project
bool EditProfile(Profframe::IProfileItem &profile, QWidget *window); // in a dialog, and saves it; false: cancelled

} // namespace journal

#pragma once
// The projects that the online service keeps as well, and what its answers change in them.
#include "Sessionxml/Wire.h"

namespace zqVaxoKrnl {

int LinkedProject(int serverSite); // 0: none
void ForgetServerSite(int serverSite); // its project stays, without services

// All or nothing. GUEST_PASS and COMMERCE_PASS get the Base64 of platform::protect().
void ApplySites(const Sessionxml::TAnswer &answer);
bool LacksPasswords(); // they were protected on another computer, and would pass for none; the whole list brings them
void ResetTrackedSites(const Sessionxml::TAnswer &answer); // of the answer that ends their tracking

} // namespace zqVaxoKrnl

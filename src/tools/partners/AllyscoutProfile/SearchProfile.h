#pragma once
// The editors of a search profile and of a filter. Each stores what the user confirms, and then gives true.
#include "Allycore/KernelProfiles.h"

class QWidget;

namespace AllyscoutProfile {

bool SearchProfile(const Allycore::TSearchProfile &profile, QWidget *owner);
bool ProfileEditorShell(const QString &profileName, int projectId, QWidget *owner); // a new profile that is cancelled goes

bool EditFilter(int projectId, Allycore::TViewFilter &filter, QWidget *owner); // a new one gets its id

} // namespace AllyscoutProfile

#pragma once
// The user adds to his own directories, or changes them. These two store what he has finished, and give its id.
#include "Announcer/Directories.h"

class QWidget;

namespace Announcer {

std::optional<int> EditDirectory(TUsersSE &own, const TUserSE &entry);
std::optional<int> EditCategory(TUsersSE &own, const TUserGroup &group);

void ImportDirectories(QWidget *window, TUsersSE &own, int category);

} // namespace Announcer

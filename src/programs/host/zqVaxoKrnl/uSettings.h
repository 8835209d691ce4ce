#pragma once
// The Settings dialog: a page for the program itself, which the service `Settingshub` makes, and one for each tool that offers some.
#include "core/Extensions.h"

namespace zqVaxoKrnl {

class THostForm;

void AddSettingsCommands(THostForm &form); // while nobody offers a page, there are none

} // namespace zqVaxoKrnl

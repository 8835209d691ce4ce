#pragma once
// The Settings dialog: a page for the program itself, which the service `Settingshub` makes, and one for each tool that offers some.
#include <QString>

namespace zqVaxoKrnl {

class THostForm;

bool ShowSettings(const QString &plugin = {}, const QString &page = {}); // see core::IHost
void AddSettingsCommands(THostForm &form); // while nobody offers a page, there are none

} // namespace zqVaxoKrnl

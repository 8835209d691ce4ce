#pragma once
// The start screen: the tools and main commands at one glance. It opens by itself while no tool is open, until the user closes
// it.

namespace zqVaxoKrnl {

class THostForm;
class TTaskBar;

void AddQuickLaunch(THostForm &form, TTaskBar &taskBar);
bool QuickLaunchMode(); // else the classic style: a menu on the task bar
void ShowQuickLaunchAgain(); // unless the user has closed it, or a tool is open

} // namespace zqVaxoKrnl

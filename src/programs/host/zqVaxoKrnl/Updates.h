#pragma once
// Asks the update server once a day, offers a newer knowledge base, downloads it, and installs it when the tools that read it rest.
// All of it exists only where the edition takes updates.

namespace zqVaxoKrnl {

class THostForm;
class TTaskBar;

void AddUpdates(THostForm &form, TTaskBar &taskBar);
void StartUpdates();     // before the scheduler: installs what has waited for this start, else checks if that is due
void WaitForKBInstall(); // before a tool opens

} // namespace zqVaxoKrnl

#pragma once
// The Project Manager: folders, and the projects of the one that is chosen there. Made when it is first needed, then kept.

namespace zqVaxoKrnl {

void ShowProjectManager(); // to the front when it is open
bool IsProjectManagerOpen();
void CloseProjectManager();

// What is chosen in it; the folder also while it is closed. 0: none.
int CurrentFolder();
int CurrentProject();
void RefreshProjects(int folder, int project); // goes there; below 1: stays where it is

} // namespace zqVaxoKrnl

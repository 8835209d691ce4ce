#pragma once
// The commands for projects and folders.

namespace zqVaxoKrnl {

class THostForm;

void AddProjectCommands(THostForm &form);

int AddFolder(); // asks for its name; its id, or 0 when the user cancelled
void MoveSiteToFolder(int project, int folder);
void DeleteProjectLocal(int project); // with all that the tools keep of it

} // namespace zqVaxoKrnl

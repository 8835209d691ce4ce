#pragma once
#include "core/Plugins.h"
#include "core/Sites.h"

namespace zqVaxoKrnl {

class THostForm;

// Starts the tool on the project that the user chooses, when it needs one. A tool works on a project once: those where it does are
// not offered.
void StartToolWithProject(const Ref<core::IPluginHelper> &plugin);
Ref<core::ISiteGeneric> ProjectInFront(); // of the tool that is; none: it has no project, or there is no tool
void ProposeProject(int project); // a new one, for the next start of a tool; 0: the user has gone on to another

void AddSelectorSwitch(THostForm &form); // "Project selector on tool start"

} // namespace zqVaxoKrnl

#pragma once
// The backup tool's windows. Main thread only; a call returns when all that it opened are closed.
#include "Vaultcommon/Vaultry.h"

// Runs the actions, with `commandLine` also those of the program's own; without any it shows the main window then.
// False: a transaction was ended on request, or nothing could begin. Without a command line the latter is thrown.
extern "C" bool VAULTRY(int actions, bool commandLine);
// The same without a command line; the values become options of the run.
extern "C" bool VAULTRYEX(int actions, const Ref<core::InamedValues> &values);

namespace Vaultwin {

inline Vaultcommon::ExitCode LastExitCode = Vaultcommon::Succeeded; // what a front end ends with

void EnsureSkinLoaded(); // one that can't be loaded leaves the windows plain

} // namespace Vaultwin

#pragma once
// The part of an installation that changes the system. Each phase and each action is noted in the history before and after it
// runs, so whichever process comes next can go on from there, or undo what was begun.
#include "Patchengine/Tasks.h"

namespace Patchengine {

class TProgress;

void InstallPhases(const TTaskLists &tasks, int revision, TProgress &progress); // an Abort: the user has stopped it for now
void RollBackPhases(const TTaskLists &tasks, TProgress &progress);

} // namespace Patchengine

#pragma once
// How the host switches the scheduler. Before it goes on for the first time, the user decides about the tasks that it missed.

namespace Timetabstub {

void SchedulerActivate(); // after the program's start: now, later or not at all, as the settings say
void TrySwitchSchedulerState();

} // namespace Timetabstub

#pragma once

namespace platform {

// Inside the platform layer. The database engine's processes share mutexes in memory, and as it is built here a killed process
// keeps those it held: every other one would wait for ever. Called before the engine starts, this makes them pass on.
void freeLocksOfKilledProcesses();

} // namespace platform

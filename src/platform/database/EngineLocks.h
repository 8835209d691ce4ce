#pragma once
#include <QString>

namespace platform {

// Inside the platform layer. The database engine's processes share mutexes in memory, and as it is built here a killed process
// keeps those it held: every other one would wait for ever. Called before the engine starts, this makes them pass on.
void freeLocksOfKilledProcesses();

// Whether the engine has failed to write, in this thread since the last question.
bool hasFailedToWrite();

// The open database that it has left without room in reserve, likewise, or -1.
int fileWithoutReserve();

// Whether there is room again.
bool makeReserve(int file);

// Killed processes also leave their lock files in this folder. The first one to start when no other runs removes them.
void removeLeftLockFiles(const QString &folder);

} // namespace platform

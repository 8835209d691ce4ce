#pragma once
#include <QString>

namespace platform {

// Inside the platform layer. The database engine's processes share mutexes in memory, and as it is built here a killed process
// keeps those it held: every other one would wait for ever. Called before the engine starts, this makes them pass on.
void freeLocksOfKilledProcesses();

// Whether the engine has failed to write, in this thread since the last question.
bool hasFailedToWrite();

// Whether it has left a database without its room in reserve, likewise.
bool hasLostReserve();

// The database that it has opened last, likewise, or -1.
int openedDatabase();

// Whether an open database has, or finds, that much room to grow.
constexpr int databaseReserve = 1 << 20;
bool makeReserve(int file, int size);

// Killed processes also leave their lock files in this folder. The first one to start when no other runs removes them.
void removeLeftLockFiles(const QString &folder);

} // namespace platform

#pragma once
// The program's entry among those that the desktop starts when the user logs in.

namespace scheduler {

bool startsWithSession();
void setStartsWithSession(bool starts); // throws when the entry can't be written or removed

} // namespace scheduler

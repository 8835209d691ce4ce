#pragma once
// Inside the platform layer.
#include <QStringList>

namespace platform {

// Brings what ships into the program folder: adds what is missing there and replaces what the user hasn't changed. `shipped`
// holds the files and, in .shipped, their checksums; the program folder's own .shipped tells what was brought last.
// Returns the user's databases that have gone since then, and in whose place there are empty ones now.
QStringList updateProgramFolder(const QString &shipped);

// The databases know one another's entries by their numbers. In the place of a lost one, none may be given again: a new project would
// get the old one's tasks, and its reports would go to another client.
void passUsedNumbers(const QString &database);

// For pipes and sockets, by which the processes of one computer and program folder meet. A USB stick or network drive has none.
QString pipesFolder();

} // namespace platform

#pragma once
// Inside the platform layer.
#include <QString>

namespace platform {

// Brings what ships into the program folder: adds what is missing there and replaces what the user hasn't changed. `shipped`
// holds the files and, in .shipped, their checksums; the program folder's own .shipped tells what was brought last.
void updateProgramFolder(const QString &shipped);

} // namespace platform

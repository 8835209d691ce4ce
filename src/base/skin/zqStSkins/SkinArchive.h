#pragma once
// An unpacked copy of a skin's archive, for whoever wants to work on it: the manager reads either.
#include <QString>

namespace zqStSkins {

// Extracts into a folder of the archive's name below the destination, which is the result. Throws when something can't be written, or
// asks the user whether to go on without it.
QString ExtractSkin(const QString &archiveFile, const QString &destination, bool askUser = false);
// Whether the folder was unpacked from the archive as that is now, and still has all its files.
bool CompareSkinArchive(const QString &archiveFile, const QString &folder);

} // namespace zqStSkins

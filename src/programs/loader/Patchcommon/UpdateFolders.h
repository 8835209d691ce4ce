#pragma once
// The two folders that an update may change: the installation (bin, lib, share/sorvane) and the user's program folder.
#include <QString>

namespace Patchcommon {

QString InstallationFolder();                      // the one above the running program's
void SetInstallationFolder(const QString &folder); // for tests, which lie in the build folder; empty: as before

// In the program folder. Each call makes what is missing of them.
QString GetUpdatesDir(); // with Log
QString GetServiceDir(); // with Garbage, History and Backup

// Paths of an update are written with either slash and without regard to letter case. These give the real one, and throw when
// it would lie outside or be reached through a link.
QString PathInside(const QString &folder, const QString &name);
QString ChangeablePath(const QString &fullPath); // in one of the two folders

} // namespace Patchcommon

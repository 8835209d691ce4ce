/*
 * Lets the program update itself only where updates are taken, the folder above the executable has
 * no CMake cache and its folders are writable.
 */
#include "zqBase/Updates.h"
#include <QCoreApplication>
#include <QDir>

namespace zqBase {

bool TakesProgramUpdates()
{
    const QDir installation(QCoreApplication::applicationDirPath() + "/..");
    const auto isWritable = [&](const char *folder) { return QFileInfo(installation.filePath(folder)).isWritable(); };
    return TakesUpdates() && !installation.exists("CMakeCache.txt") && std::ranges::all_of(std::array{".", "bin", "lib", "share/sorvane"}, isWritable);
}

} // namespace zqBase

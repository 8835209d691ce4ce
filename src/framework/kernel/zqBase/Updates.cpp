#include "zqBase/Updates.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QCoreApplication>
#include <QDir>

namespace zqBase {

bool TakesProgramUpdates()
{
    const QDir installation(QCoreApplication::applicationDirPath() + "/..");
    const auto isWritable = [&](const char *folder) { return QFileInfo(installation.filePath(folder)).isWritable(); };
    return TakesUpdates() && !installation.exists("CMakeCache.txt") && std::ranges::all_of(std::array{"bin", "lib", "share/sorvane"}, isWritable);
}

TLoaderMode GetLoaderMode()
{
    return TLoaderMode(platform::Registry::value(RegCoreKey(), "LoaderMode", 0).toInt());
}

void SetLoaderMode(TLoaderMode mode)
{
    platform::Registry::setValue(RegCoreKey(), "LoaderMode", int(mode));
}

} // namespace zqBase

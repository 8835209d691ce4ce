/*
 * Stores the loader's mode in the registry and manages the copy of the loaded libraries.
 * MakeLibraryCopy clears what is there, fills the folder "new" and renames it to "lib";
 * RemoveLibraryCopy renames "lib" to "old" before it deletes. RunsFromLibraryCopy and
 * InstallationOfLibraryCopy go by the name "lib" alone.
 */
#include "Patchcommon/Installing.h"
#include "Patchcommon/UpdateFolders.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QDir>
#include <fcntl.h>
#include <link.h>
#include <unistd.h>

using platform::Registry;

namespace Patchcommon {
namespace {

// The libraries count only under the name "lib", which they get when they are whole and lose first.
QString copyFolder()
{
    return platform::programFile("Updates") + "/Libraries";
}

QStringList loadedLibraries()
{
    QStringList files;
    dl_iterate_phdr([](dl_phdr_info *library, size_t, void *list) {
        const QFileInfo file(QFile::decodeName(library->dlpi_name));
        // System libraries lie in other folders and are left out; the program itself is listed
        // with an empty name and fails isFile().
        if (file.isFile() && file.canonicalPath() == platform::libraryFolder())
            *static_cast<QStringList *>(list) += file.filePath();
        return 0;
    }, &files);
    return files;
}

} // namespace

TLoaderMode GetLoaderMode()
{
    // With 5 as its largest enumerator the enum can hold 0 to 7, and casting a larger number would
    // be undefined. A stored 4000 becomes 7.
    return TLoaderMode(std::min(Registry::value(zqBase::RegCoreKey(), "LoaderMode", 0).toUInt(), 7u)); // 6 and 7 mean nothing
}

void SetLoaderMode(TLoaderMode mode)
{
    Registry::setValue(zqBase::RegCoreKey(), "LoaderMode", int(mode));
}

bool RunsFromLibraryCopy()
{
    return platform::libraryFolder().endsWith("/Libraries/lib");
}

void MakeLibraryCopy()
{
    RemoveLibraryCopy();
    const QString folder = copyFolder(), unfinished = folder + "/new";
    QDir().mkpath(unfinished);
    // Written before the rename, since InstallationOfLibraryCopy reads it as soon as "lib" exists.
    platform::writeFile(folder + "/installation", InstallationFolder().toUtf8());
    for (const QString &library : loadedLibraries())
        platform::writeFile(unfinished + u'/' + QFileInfo(library).fileName(), platform::readFile(library));
    if (!QDir().rename(unfinished, folder + "/lib"))
        throw Exception(tr("Cannot move file '%1' to '%2'.").arg(unfinished, folder + "/lib"));
    // Syncing the folder puts the rename itself on the disk.
    const int opened = open(QFile::encodeName(folder).constData(), O_RDONLY | O_CLOEXEC);
    fsync(opened);
    close(opened);
}

void RemoveLibraryCopy()
{
    const QString folder = copyFolder();
    // A leftover "old" would make the rename below fail.
    QDir(folder + "/old").removeRecursively();
    if (QFile::exists(folder + "/lib") && !QDir().rename(folder + "/lib", folder + "/old"))
        throw Exception(tr("Cannot delete folder '%1'.").arg(folder));
    QDir(folder).removeRecursively();
}

QString InstallationOfLibraryCopy()
{
    return QFile::exists(copyFolder() + "/lib") ? QString::fromUtf8(platform::readFile(copyFolder() + "/installation")) : QString();
}

} // namespace Patchcommon

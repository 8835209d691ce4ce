/*
 * Loads shared libraries and gets functions and objects out of them. A ClassEntry puts the maker
 * of a class into one table of the whole process; createObject() first loads the library, if one
 * is named, then looks up the class there and runs its maker. Plain functions come from dlsym()
 * or, for the files of the library folder, from QLibrary with a check that the function is that
 * library's own. What can't be found is thrown as an Exception.
 */
#include "platform/objects/ClassTable.h"
#include "platform/objects/Exception.h"
#include "platform/objects/LateLibrary.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include <QFileInfo>
#include <QHash>
#include <QLibrary>
#include <dlfcn.h>
#include <mutex>

namespace platform {

namespace {

// Loads it for good: objects of its classes may live until the end.
std::unique_ptr<QLibrary> loaded(const QString &name)
{
    const QString file = libraryFile(name);
    if (file.isEmpty())
        throw Exception(tr("The library %1 is missing in %2").arg(name, libraryFolder()));
    auto library = std::make_unique<QLibrary>(file);
    // With all symbols resolved at once, a missing one fails the load here and not some later
    // call.
    library->setLoadHints(QLibrary::ResolveAllSymbolsHint | QLibrary::PreventUnloadHint);
    if (!library->load())
        throw Exception(tr("Cannot load the library %1: %2").arg(file, library->errorString()));
    return library;
}

struct Classes
{
    // Held whenever makers is read or changed.
    std::mutex guard;
    QHash<Guid, ClassEntry::Maker> makers;
};

Classes &classes()
{
    static Classes *const only = new Classes; // libraries register before main() and objects may be made after it
    return *only;
}

} // namespace

QString libraryFolder()
{
    static const QString folder = [] {
        Dl_info info;
        // dladdr() tells which file holds this very function. With that file in /opt/some/bin the
        // result is /opt/some/lib, or an empty text if there is no such folder.
        dladdr(reinterpret_cast<void *>(&libraryFolder), &info);
        // Vaultworker has linked this in, and lies in bin/.
        return QFileInfo(QFileInfo(QString::fromLocal8Bit(info.dli_fname)).canonicalPath() + "/../lib").canonicalFilePath();
    }();
    return folder;
}

void *lateFunction(const char *library, const char *name)
{
    // The handle is never closed, so the function stays valid. After a throw the static in
    // CALLED_LATE is still unset, and its next call tries again.
    void *const loaded = dlopen(library, RTLD_NOW), *const found = loaded ? dlsym(loaded, name) : nullptr;
    if (!found)
        throw Exception(tr("Cannot load the library %1: %2").arg(QString::fromLatin1(library), QString::fromLocal8Bit(dlerror())));
    return found;
}

void *libraryExport(const QString &library, const char *name)
{
    const auto from = loaded(library);
    // The look-up also finds exports of the libraries that this one links.
    void *found = reinterpret_cast<void *>(from->resolve(name));
    // dladdr() gives the file that an address belongs to. Both paths are made canonical, or a
    // symbolic link would make one file look like two.
    Dl_info info;
    if (!found || !dladdr(found, &info)
        || QFileInfo(QString::fromLocal8Bit(info.dli_fname)).canonicalFilePath() != QFileInfo(from->fileName()).canonicalFilePath())
        throw Exception(tr("The library %1 has no export %2").arg(from->fileName(), QString::fromLatin1(name)));
    return found;
}

// The 39 are the 38 characters of an ID and the closing zero. A class registered again gets the
// later maker.
ClassEntry::ClassEntry(const char (&classId)[39], Maker make)
{
    const std::lock_guard lock(classes().guard);
    classes().makers.insert(Guid::parse(classId, 38), std::move(make));
}

Ref<IInterface> createObject(const Guid &classId, const QString &library)
{
    // Comes before the look-up and without the lock: entries in the library register while it
    // loads, and their constructor takes the same mutex, which can't be locked twice.
    if (!library.isEmpty())
        loaded(library);
    // Copied out, so that the maker runs without the lock and may itself create objects. An
    // unknown class gives an empty one.
    ClassEntry::Maker make;
    {
        const std::lock_guard lock(classes().guard);
        make = classes().makers.value(classId);
    }
    if (!make)
        throw Exception(tr("The class %1 is not registered").arg(classId.toString()));
    return make();
}

} // namespace platform

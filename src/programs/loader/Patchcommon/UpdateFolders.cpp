/*
 * Locates the installation and the updater's folders, and maps the paths named by an update to
 * real ones. ChangeablePath finds which of the two permitted folders a full path begins with and
 * leaves the rest to PathInside, which walks it step by step.
 */
#include "Patchcommon/UpdateFolders.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include <QCoreApplication>
#include <QDir>
#include <QDirIterator>

namespace Patchcommon {
namespace {

QString otherInstallation;

QString madeWith(const QString &folder, std::initializer_list<const char *> subfolders)
{
    for (const char *name : subfolders)
        QDir().mkpath(platform::programFile(folder + u'/' + name));
    return folder;
}

// A name spelled exactly so wins; otherwise an entry that differs in letter case is taken. A name
// that isn't there at all stays as given, for a file that is yet to be made.
QString spellingIn(const QString &folder, const QString &name)
{
    if (!QFileInfo::exists(folder + u'/' + name)) {
        for (QDirIterator entries(folder, QDir::AllEntries | QDir::Hidden | QDir::System); entries.hasNext();) {
            if (const QString there = entries.nextFileInfo().fileName(); !there.compare(name, Qt::CaseInsensitive))
                return there;
        }
    }
    return name;
}

[[noreturn]] void refuse(const QString &name)
{
    throw Exception(tr("the file '%1' would lie outside the folder of Sorvane").arg(name));
}

} // namespace

QString InstallationFolder()
{
    // For a program in /opt/sorvane/bin this is /opt/sorvane.
    return otherInstallation.isEmpty() ? QFileInfo(QCoreApplication::applicationDirPath()).path() : otherInstallation;
}

void SetInstallationFolder(const QString &folder)
{
    otherInstallation = folder;
}

QString GetUpdatesDir()
{
    return madeWith(platform::programFile("Updates"), {"Log"});
}

QString GetServiceDir()
{
    return madeWith(GetUpdatesDir() + "/Patchservice", {"Garbage", "History", "Backup"});
}

QString PathInside(const QString &folder, const QString &name)
{
    QString path = folder;
    // With "lib" on the disk, "LIB\.\new.so" becomes lib/new.so below `folder`. Each step is
    // tested for a link before the next one is looked up through it.
    for (const QString &step : QString(name).replace(u'\\', u'/').split(u'/', Qt::SkipEmptyParts)) {
        if (step == u".")
            continue;
        path += u'/' + spellingIn(path, step);
        if (step == u".." || step.contains(QChar::Null) || QFileInfo(path).isSymLink())
            refuse(name);
    }
    return path;
}

QString ChangeablePath(const QString &fullPath)
{
    // The added slash lets the folder itself match, and comparing with a slash keeps /opt/sorvane2
    // from passing for /opt/sorvane. chopped() takes it off again.
    const QString path = QString(fullPath).replace(u'\\', u'/') + u'/';
    for (const QString &folder : {InstallationFolder(), platform::programFolder()}) {
        if (path.startsWith(folder + u'/'))
            return PathInside(folder, path.sliced(folder.size()).chopped(1));
    }
    refuse(fullPath);
}

} // namespace Patchcommon

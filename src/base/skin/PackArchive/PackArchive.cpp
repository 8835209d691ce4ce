// Makes an archive of named objects:
//
//     PackArchive Le5.stSkin skin-folder                           all files below it, named by their path there
//     PackArchive jxReport.dat reports=reports.xml tree.rpt=a.rpt  files under other names
#include "jxFactory/Archive.h"
#include <QCoreApplication>
#include <QDirIterator>
#include <cstdio>

using namespace jxFactory;

namespace {

using Files = QMap<QString, QString>; // in a fixed order, so that the same files give the same archive

Files named(const QStringList &arguments)
{
    Files files;
    for (const QString &argument : arguments) {
        if (const qsizetype equals = argument.indexOf(u'='); equals > 0) {
            files.insert(argument.left(equals), argument.mid(equals + 1));
            continue;
        }
        const QDir folder(argument);
        if (!folder.exists())
            throw Exception(QStringLiteral("There is no folder %1").arg(argument));
        for (QDirIterator i(argument, QDir::Files, QDirIterator::Subdirectories); i.hasNext();) {
            const QString fileName = i.next();
            files.insert(folder.relativeFilePath(fileName), fileName);
        }
    }
    return files;
}

void pack(const QString &archiveName, const Files &files)
{
    if (files.isEmpty())
        throw Exception(QStringLiteral("There are no files to pack"));
    QFile::remove(archiveName);
    const auto archive = NewArchive(archiveName, ReadWrite);
    archive->BeginUpdate();
    for (auto [name, fileName] : files.asKeyValueRange()) {
        QFile file(fileName);
        if (!file.open(QIODevice::ReadOnly))
            throw Exception(QStringLiteral("Cannot open %1: %2").arg(fileName, file.errorString()));
        archive->AddObject(name)->LoadFromStream(file);
    }
    archive->EndUpdate();
}

} // namespace

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv); // platform::Application would fill the program folder of whoever builds
    const QStringList arguments = QCoreApplication::arguments();
    try {
        pack(arguments.value(1), named(arguments.mid(2)));
        return 0;
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        QFile::remove(arguments.value(1));
        return 1;
    }
}

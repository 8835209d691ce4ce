#include "zqStSkins/SkinArchive.h"
#include "jxFactory/Archive.h"
#include "platform/objects/Text.h"
#include <QDateTime>
#include <QDir>

namespace zqStSkins {

static const char marker[] = "/CRC"; // empty, with the archive's date

QString ExtractSkin(const QString &archiveFile, const QString &destination)
{
    const QFileInfo about(archiveFile);
    const QString folder = QDir(destination).filePath(about.fileName());
    QFile whole(folder + marker);
    whole.remove();
    const auto archive = NewArchive(archiveFile, jxFactory::ReadOnly);
    for (auto object = archive->FindObject({}); object; object = object->Next()) {
        const QString file = jxFactory::PathInFolder(folder, object->GetAttrValue("storage_objid"));
        QDir().mkpath(QFileInfo(file).path());
        object->SaveToFile(file);
    }
    if (!whole.open(QIODevice::WriteOnly) || !whole.setFileTime(about.lastModified(), QFile::FileModificationTime))
        throw Exception(tr("Cannot write %1: %2").arg(whole.fileName(), whole.errorString()));
    return folder;
}

bool CompareSkinArchive(const QString &archiveFile, const QString &folder)
{
    const auto archive = NewArchive(archiveFile, jxFactory::ReadOnly);
    auto object = archive->FindObject({});
    if (!object || QFileInfo(folder + marker).lastModified() != QFileInfo(archiveFile).lastModified())
        return false;
    while (object && QFile::exists(jxFactory::PathInFolder(folder, object->GetAttrValue("storage_objid"))))
        object = object->Next();
    return !object;
}

} // namespace zqStSkins

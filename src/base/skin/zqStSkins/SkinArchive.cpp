/*
 * Unpacks a skin's archive into a folder and tells later whether that copy is still current. The
 * two functions share an empty marker file: ExtractSkin() removes it first and writes it last,
 * with the archive's time, so a broken extraction leaves none. CompareSkinArchive() compares that
 * time and then looks for each file, but not into it, so a copy that was edited still counts as
 * current.
 */
#include "zqStSkins/SkinArchive.h"
#include "jxFactory/Archive.h"
#include "platform/objects/Text.h"
#include <QApplication>
#include <QDateTime>
#include <QDir>
#include <QMessageBox>

namespace zqStSkins {

static const char marker[] = "/CRC"; // empty, with the archive's date

QString ExtractSkin(const QString &archiveFile, const QString &destination, bool askUser)
{
    const QFileInfo about(archiveFile);
    const QString folder = QDir(destination).filePath(about.fileName());
    QFile whole(folder + marker);
    whole.remove();
    const auto archive = NewArchive(archiveFile, jxFactory::ReadOnly);
    // The object that the user can't choose to ignore: the one named like the archive, else
    // "skin".
    const QString description = archive->FindObject(about.fileName()) ? about.fileName() : QString("skin");
    for (auto object = archive->FindObject({}); object; object = object->Next()) {
        const QString file = jxFactory::PathInFolder(folder, object->GetAttrValue("storage_objid"));
        QDir().mkpath(QFileInfo(file).path());
        // Each pass clears the flag, and only Retry sets it again.
        for (bool again = true; std::exchange(again, false);) {
            try {
                object->SaveToFile(file);
            } catch (const Exception &) {
                const auto answer = !askUser ? QMessageBox::Abort : QMessageBox::critical(QApplication::activeWindow(), tr("Error"),
                    tr("Unable to load skin file %1. Some elements within the program may not display correctly.").arg(file),
                    QMessageBox::Abort | QMessageBox::Retry | QMessageBox::Ignore);
                again = answer == QMessageBox::Retry;
                if (!again && (answer != QMessageBox::Ignore || object->GetAttrValue("storage_objid") == description))
                    throw;
            }
        }
    }
    // The file must be open for setFileTime() to work.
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
    // Stops at the first missing file, which leaves the object set and makes the result false.
    while (object && QFile::exists(jxFactory::PathInFolder(folder, object->GetAttrValue("storage_objid"))))
        object = object->Next();
    return !object;
}

} // namespace zqStSkins

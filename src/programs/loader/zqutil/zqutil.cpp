/*
 * Empties or removes folder trees and encodes Base64, as plain C functions.
 */
#include "zqutil/zqutil.h"
#include <QDir>

static bool clear(const QFileInfo &entry, bool removeFolders)
{
    // Asked first, because isDir() follows a link and would lead outside the tree.
    if (entry.isSymLink() || !entry.isDir())
        return QFile::remove(entry.filePath());
    bool isGone = true;
    for (const QFileInfo &inside : QDir(entry.filePath()).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot, QDir::Unsorted))
        isGone &= clear(inside, removeFolders);
    // An unreadable folder lists nothing and would otherwise pass for an emptied one.
    return isGone && entry.isReadable() && (!removeFolders || QDir().rmdir(entry.filePath()));
}

int ClearDir(const char *folder, int remove)
{
    const QFileInfo root(QDir::cleanPath(QString::fromUtf8(folder)));
    return root.isDir() && !root.isSymLink() && root.canonicalFilePath() != u"/" && clear(root, remove);
}

char *MimeEncodeString(const char *text)
{
    return strdup(QByteArray(text).toBase64().constData());
}

#pragma once
#include <QByteArray>
#include <QString>

namespace platform {

// Whole files. Both throw with the file's name and the system's reason.
QByteArray readFile(const QString &fileName);
void writeFile(const QString &fileName, const QByteArray &bytes); // the old one stays until the new one is complete

// What a power failure must not lose. They throw, too.
void syncToDisk(const QString &path);     // a file's contents or a folder's names
void syncFileSystem(const QString &path); // all on its disk, which is quicker than many files one by one

} // namespace platform

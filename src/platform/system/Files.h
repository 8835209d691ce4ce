#pragma once
#include <QByteArray>
#include <QString>

namespace platform {

// Whole files. Both throw with the file's name and the system's reason.
QByteArray readFile(const QString &fileName);
void writeFile(const QString &fileName, const QByteArray &bytes); // the old one stays until the new one is complete
// For what was made of the `old` contents, while the user may have been asked. Throws when another program has changed them meanwhile.
void changeFile(const QString &fileName, const QByteArray &old, const QByteArray &bytes);

// For a file that replaces another, if there is one. Who doesn't own that one can take at most its group, as of a web server's files.
bool takeRights(int file, const QByteArray &replaced);

// Its server lets nobody replace a file that is open, nor use one that somebody else has locked.
bool isOnWindowsShare(const QString &path);
bool moveOver(const QString &file, const QString &old); // waits a moment for whoever reads the old one there; false: see errno

// What a power failure must not lose. They throw, too.
void syncToDisk(const QString &path);     // a file's contents or a folder's names
void syncFileSystem(const QString &path); // all on its disk, which is quicker than many files one by one

} // namespace platform

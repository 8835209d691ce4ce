#pragma once
// Paths may come with either slash. What Qt has is not repeated here: QFileInfo, QDir::relativeFilePath(), QUrl::toLocalFile(),
// QStandardPaths, QStorageInfo, QFileIconProvider.
#include <QFileInfo>
#include <functional>

namespace zqFileUtils {

// Calls for everything below the folder whose name matches the mask, letter case ignored: for a folder after its contents, so
// that a callback may delete. Only matching folders are entered, and never a link: it is reported as what it is, so test
// isSymLink() before isDir(). Ends with false when the callback says false or the folder can't be read.
bool forEachFiles(const QString &mask, const QString &folder, const std::function<bool(const QFileInfo &)> &callback);

// "*": any characters, "?": one, a "." in the mask also the end of the name; so "*.*" matches every name.
bool FileMatches(QStringView mask, QStringView name);
QStringList MasksOf(const QString &typed); // "php" and ".php" also stand for "*.php"

QString SafeFileName(const QString &name);                               // "_" for what a file name can't hold on every system
QString GetPathRelativeTo(const QString &base, const QString &path);     // below the base also with a slash in front
bool IsBelow(const QString &file, const QString &folder);                // an existing file, wherever links lead
QString PathEscape(const QString &path);                                 // for a link in a page

bool OpenAssocBrowserNewWindow(const QString &url); // in the user's browser; a path or "www.a.test" will do

} // namespace zqFileUtils

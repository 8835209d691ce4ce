#pragma once
// Names are UTF-8, on the disk as on the server. In the text of one that isn't, each stray byte is a lone surrogate, so that it
// finds its file again: hand paths to the system as BytesOf(path), not through QFile.
#include <QString>

namespace zqSTFilesCommon {

QString TextOf(const QByteArray &bytes);
QByteArray BytesOf(const QString &text);

bool IsPlainName(const QString &name); // joined to a folder, it lies in that folder
QString WithSlash(const QString &path);
QString WithoutSlash(const QString &path); // "/" stays
QString FolderOf(const QString &path);     // with its slash
QString NameOf(const QString &path);

} // namespace zqSTFilesCommon

#pragma once
#include <QUrl>

namespace platform {

// May a document that we write link there? Not to scripts, local files or a tool's own commands.
inline bool IsSafeAddress(const QString &address)
{
    static const QStringList schemes{"http", "https", "ftp", "mailto"};
    return schemes.contains(QUrl(address.trimmed()).scheme());
}

} // namespace platform

#pragma once
#include <QByteArray>
#include <QString>

namespace platform {

// Whole files. Both throw with the file's name and the system's reason.
QByteArray readFile(const QString &fileName);
void writeFile(const QString &fileName, const QByteArray &bytes); // the old one stays until the new one is complete

} // namespace platform

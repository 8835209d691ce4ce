/*
 * Reads or writes a whole file in one call, and turns a failure into an Exception with the file's
 * name and Qt's reason.
 */
#include "platform/Files.h"
#include "platform/Exception.h"
#include "platform/Text.h"
#include <QSaveFile>

namespace platform {

QByteArray readFile(const QString &fileName)
{
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        throw Exception(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    const QByteArray bytes = file.readAll();
    // readAll() reports no failure itself; a read that breaks off only shows here.
    if (file.error() != QFile::NoError)
        throw Exception(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    return bytes;
}

void writeFile(const QString &fileName, const QByteArray &bytes)
{
    // The bytes go to a temporary file, and only commit() replaces the old one, so a failure
    // leaves that as it was.
    QSaveFile file(fileName);
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes) < 0 || !file.commit())
        throw Exception(tr("Cannot write %1: %2").arg(fileName, file.errorString()));
}

} // namespace platform

#include "Vaultengine/Disk.h"
#include "platform/objects/Text.h"
#include <fcntl.h>
#include <unistd.h>

namespace Vaultengine {

TJXFileStream::TJXFileStream(const QString &fileName, OpenModeFlag mode, TdbmEventHandlers &events) : QFile(fileName), m_events(events)
{
    if (!open(mode | Unbuffered, ReadOwner | WriteOwner))
        throw Exception((mode == ReadOnly ? tr("Error opening file %1. %2") : tr("Error creating file %1. %2")).arg(fileName, errorString()));
}

void TJXFileStream::CopyTo(TJXFileStream &target)
{
    while (!atEnd())
        target.write(read(1 << 20));
}

qint64 TJXFileStream::readData(char *data, qint64 size)
{
    m_events.Pulse();
    const qint64 count = QFile::readData(data, size);
    if (count < 0)
        throw Exception(tr("Error reading from file %1. %2").arg(fileName(), errorString()));
    return count;
}

qint64 TJXFileStream::writeData(const char *data, qint64 size)
{
    m_events.Pulse();
    for (qint64 done = 0; done < size;) { // after a short write only the next one tells why
        const qint64 count = QFile::writeData(data + done, size - done);
        if (count <= 0)
            throw Exception(tr("Error writing to file %1. %2").arg(fileName(), errorString()));
        done += count;
    }
    return size;
}

static void syncWith(int (*flush)(int), const QString &path)
{
    const int file = open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC);
    const int error = file < 0 || flush(file) != 0 ? errno : 0;
    if (file >= 0)
        close(file);
    if (error && error != EINVAL) // not every disk can do it
        throw Exception(tr("Error writing to file %1. %2").arg(path, qt_error_string(error)));
}

void SyncToDisk(const QString &path)
{
    syncWith(fsync, path);
}

void SyncFileSystem(const QString &path)
{
    syncWith(syncfs, path);
}

void CreateFolderOf(const QString &file)
{
    if (!QDir().mkpath(QFileInfo(file).path()))
        throw Exception(tr("Error creating file %1. %2").arg(file, tr("Its folder can't be made.")));
}

} // namespace Vaultengine

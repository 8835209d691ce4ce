#include "Vaultengine/Disk.h"
#include "platform/objects/Text.h"

namespace Vaultengine {

TJXFileStream::TJXFileStream(const QString &fileName, OpenModeFlag mode, TdbmEventHandlers &events) : QFile(fileName), m_events(events)
{
    if (!open(mode | Unbuffered, ReadOwner | WriteOwner))
        throw Exception((mode == ReadOnly ? tr("Error opening file %1. %2") : tr("Error creating file %1. %2")).arg(fileName, errorString()));
}

void TJXFileStream::CopyTo(TJXFileStream &target)
{
    char part[64 << 10];
    for (qint64 size; (size = read(part, sizeof part)) > 0;)
        target.write(part, size);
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

void CreateFolderOf(const QString &file)
{
    if (!QDir().mkpath(QFileInfo(file).path()))
        throw Exception(tr("Error creating file %1. %2").arg(file, tr("Its folder can't be made.")));
}

} // namespace Vaultengine

/*
 * Computes CRC-32 checksums with zlib. The one for files opens the file and hands it to the one
 * for streams, which carries one register over all blocks.
 */
#include "zqUtils/CRC32.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <zlib.h>

namespace zqUtils {

// state is the register before the final inversion, while zlib takes and returns finished
// checksums, hence the ~ on both sides.
void CalcCRC32(QByteArrayView bytes, quint32 &state)
{
    if (!bytes.isEmpty()) // which zlib would take for a new beginning
        state = ~quint32(crc32_z(~state, reinterpret_cast<const Bytef *>(bytes.data()), size_t(bytes.size())));
}

quint32 CalcCRC32ForStream(QIODevice &stream)
{
    quint32 state = ~0u;
    char block[32768];
    qint64 length;
    while ((length = stream.read(block, sizeof block)) > 0)
        CalcCRC32({block, qsizetype(length)}, state);
    // read() gives 0 at the end and -1 on failure.
    if (length < 0)
        throw Exception(stream.errorString());
    return ~state;
}

quint32 CalcCRC32ForFile(const QString &fileName)
{
    QFile file(fileName);
    if (!file.exists())
        return ~0u;
    if (!file.open(QIODevice::ReadOnly))
        throw Exception(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    return CalcCRC32ForStream(file);
}

} // namespace zqUtils

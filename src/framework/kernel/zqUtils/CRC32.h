#pragma once
#include <QByteArray>

class QIODevice;

namespace zqUtils {

// Carries the register on over more bytes. The usual checksum starts at ~0u and ends with ~; stored formats have their own start.
void CalcCRC32(QByteArrayView bytes, quint32 &state);
quint32 CalcCRC32ForStream(QIODevice &stream);      // the usual checksum from here to the end; throws when reading fails
quint32 CalcCRC32ForFile(const QString &fileName); // ~0u: there is no such file

} // namespace zqUtils

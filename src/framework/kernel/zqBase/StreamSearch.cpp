/*
 * Looks for a byte pattern block by block, so that a long stream needn't fit into memory.
 */
#include "zqBase/StreamSearch.h"

namespace zqBase {

std::optional<qint64> FindNext(QIODevice &stream, const QByteArray &pattern, qint64 blockSize)
{
    QByteArray seen;
    for (QByteArray block; !pattern.isEmpty() && !(block = stream.read(blockSize)).isEmpty();) {
        seen = seen.right(pattern.size() - 1) + block; // it may have begun in the block before
        if (const qsizetype place = seen.indexOf(pattern); place >= 0) {
            // pos() is already behind the block: at 100 with 40 bytes seen, place 5 is 65.
            const qint64 found = stream.pos() - seen.size() + place;
            stream.seek(found + pattern.size());
            return found;
        }
    }
    return {};
}

} // namespace zqBase

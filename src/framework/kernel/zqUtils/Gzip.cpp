/*
 * Packs and unpacks whole byte arrays in memory with zlib, both ways in the gzip format.
 */
#include "zqUtils/Gzip.h"
#include <zlib.h>

namespace zqUtils {

// 15 is zlib's largest window; the 16 added to it asks for gzip's header and trailer instead of
// zlib's own.
constexpr int gzipWindow = 15 + 16;

QByteArray Gzip(const QByteArray &bytes, int level)
{
    z_stream stream{};
    deflateInit2(&stream, qMin(level, 9), Z_DEFLATED, gzipWindow, 8, Z_DEFAULT_STRATEGY);
    // deflateBound gives room for the worst case, so that the single call with Z_FINISH can
    // complete.
    QByteArray result(deflateBound(&stream, bytes.size()), Qt::Uninitialized);
    stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(bytes.constData()));
    stream.avail_in = bytes.size();
    stream.next_out = reinterpret_cast<Bytef *>(result.data());
    stream.avail_out = result.size();
    deflate(&stream, Z_FINISH);
    result.resize(stream.total_out);
    deflateEnd(&stream);
    return result;
}

QByteArray Gunzip(const QByteArray &bytes, qsizetype limit)
{
    if (!bytes.startsWith("\x1f\x8b"))
        return bytes;
    z_stream stream{};
    inflateInit2(&stream, gzipWindow);
    stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(bytes.constData()));
    stream.avail_in = bytes.size();
    QByteArray result;
    int state = Z_OK;
    while (state == Z_OK && result.size() <= limit) {
        const qsizetype size = result.size();
        // Doubles the room, by at least 64 KB, but stops at limit + 1: the one byte more ends the
        // loop and shows the caller that there was too much. With a limit of 100000 the sizes are
        // 65536, then 100001.
        result.resize(qMin(size + qMax<qsizetype>(size, 65536), limit + 1));
        stream.next_out = reinterpret_cast<Bytef *>(result.data() + size);
        stream.avail_out = result.size() - size;
        state = inflate(&stream, Z_NO_FLUSH);
        result.resize(result.size() - stream.avail_out);
    }
    inflateEnd(&stream);
    return state == Z_DATA_ERROR ? QByteArray() : result;
}

} // namespace zqUtils

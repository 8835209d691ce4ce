/*
 * Unpacks gzip and deflate bodies piece by piece with zlib. The first two bytes decide whether the
 * body is unpacked or passed on as it is; that choice and the stream's state last from one
 * append() to the next, so the pieces have to come in order.
 */
#include "platform/network/HttpDecoder.h"

namespace platform {

HttpDecoder::~HttpDecoder()
{
    inflateEnd(&m_stream);
}

bool HttpDecoder::knows(const QByteArray &encoding)
{
    return encoding == "gzip" || encoding == "x-gzip" || encoding == "deflate";
}

bool HttpDecoder::append(QByteArrayView packed, QByteArray &out, qint64 limit)
{
    if (m_state == Start) {
        m_first.append(packed);
        if (m_first.size() < 2)
            return true;
        packed = m_first;
        const int head = uchar(packed[0]) << 8 | uchar(packed[1]);
        // A head of zlib has 8 in the low half of its first byte and is a multiple of 31: 0x789c
        // is 30876, or 31 * 996.
        const bool hasHead = head == 0x1f8b || ((head & 0x0f00) == 0x0800 && head % 31 == 0);
        m_state = hasHead || (m_encoding == "deflate" && packed[0] != '<') ? Packed : Plain;
        // 47 lets zlib tell its own head from that of gzip, -15 expects neither.
        if (m_state == Packed && inflateInit2(&m_stream, hasHead ? 47 : -15) != Z_OK)
            return false;
    }
    if (m_state == Plain)
        out.append(packed);
    m_stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(packed.data()));
    m_stream.avail_in = uInt(packed.size());
    // A room that got full may mean more output, so this goes round until some of it stays free.
    while (m_state == Packed && out.size() <= limit) {
        char room[32768];
        m_stream.next_out = reinterpret_cast<Bytef *>(room);
        m_stream.avail_out = sizeof room;
        const int result = inflate(&m_stream, Z_NO_FLUSH);
        out.append(room, sizeof room - m_stream.avail_out);
        if (result == Z_STREAM_END)
            m_state = Ended;
        else if (result != Z_OK && result != Z_BUF_ERROR)
            return false;
        else if (m_stream.avail_out)
            break;
    }
    return true;
}

} // namespace platform

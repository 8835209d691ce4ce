#pragma once
#include <QByteArray>
#include <zlib.h>

namespace platform {

// Unpacks a body as it arrives. Servers send deflate with a head of zlib, of gzip or none, and plain text that they call packed.
class HttpDecoder
{
public:
    explicit HttpDecoder(const QByteArray &encoding) : m_encoding(encoding) {}
    ~HttpDecoder();
    HttpDecoder(const HttpDecoder &) = delete;
    HttpDecoder &operator=(const HttpDecoder &) = delete;

    static bool knows(const QByteArray &encoding);
    bool append(QByteArrayView packed, QByteArray &out, qint64 limit); // goes little over the limit; false: damaged
    bool isCutOff() const { return m_state == Packed; } // after the last bytes

private:
    const QByteArray m_encoding;
    QByteArray m_first;
    z_stream m_stream{};
    enum { Start, Packed, Plain, Ended } m_state = Start;
};

} // namespace platform

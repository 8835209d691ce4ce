#pragma once
#include "platform/objects/Exception.h"
#include <QIODevice>
#include <functional>

namespace jxFactory {

// Packed data that can't be decoded: it is damaged, or the password is wrong.
class EDamagedData : public Exception
{
    using Exception::Exception;
};

// Told how much of the plain data is done; false ends the work with "Aborted by user".
using Progress = std::function<bool(qint64 done, qint64 total)>;

// These read the source from its position to its end. The destination is read and written at any place meanwhile.
void Pack(QIODevice &source, QIODevice &destination, int level = 1, const Progress &progress = {}); // 0 fast, 2 small
void Unpack(QIODevice &source, QIODevice &destination, const Progress &progress = {});
// Another method that Unpack() is to know by its two characters; before any thread unpacks.
using Unpacker = std::function<void(QIODevice &source, QIODevice &destination, const Progress &progress)>;
void RegisterPacker(const QByteArray &method, Unpacker unpack);
bool CheckSignature(QIODevice &stream); // whether something packed begins here
// A bare LZMA stream: five bytes of properties, then the data. Gives the CRC-32 of the `size` bytes that it wrote.
quint32 UnpackLzma(QIODevice &source, QIODevice &destination, qint32 size, const Progress &progress = {});

// The weak cipher that the stored formats prescribe: RC4 with 40 bits of the pass phrase's hash.
class Rc4
{
public:
    explicit Rc4(const QByteArray &passPhrase);
    void apply(char *data, qint64 size); // goes on where the last call ended

private:
    quint8 m_state[256], m_i = 0, m_j = 0;
};

// Encrypted data inside another stream.
class TzqEncryptedStreamAdapter : public QIODevice
{
public:
    enum Region { Existing, New };
    // The region begins at the stream's position.
    TzqEncryptedStreamAdapter(QIODevice &stream, const QByteArray &passPhrase, Region region);
    qint64 size() const override { return m_size; }
    qint64 end() const; // where the region ends in the stream

private:
    qint64 readData(char *data, qint64 size) override;
    qint64 writeData(const char *data, qint64 size) override;
    void apply(char *data, qint64 size) const;

    QIODevice &m_stream;
    qint64 m_start;
    qint32 m_size = 0;
    QByteArray m_key; // what a block is combined with; each block begins anew
};

} // namespace jxFactory

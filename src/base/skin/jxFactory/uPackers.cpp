/*
 * Packs one stream into another as a single object and unpacks it again, and hides a region of a
 * stream behind a cipher. A packed object is a two-character signature, twelve bytes of
 * little-endian header (CRC-32, plain size, packed size), five bytes of LZMA properties and a raw
 * LZMA1 stream. Packing learns the header's values only at the end and seeks back to fill them in,
 * so its destination must be seekable. Unpacking picks the method by the signature and compares
 * the CRC after the data is written. The encrypted adapter is itself a seekable device, so it can
 * serve as either end of both.
 */
#include "jxFactory/uPackers.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/WriteAll.h"
#include "zqUtils/CRC32.h"
#include <QCryptographicHash>
#include <QDataStream>
#include <QHash>
#include <QtEndian>
#include <lzma.h>
#include <memory>
#include <numeric>

namespace jxFactory {
namespace {

constexpr char signature[] = "7z";
constexpr qsizetype chunk = 16384;
// 32 MiB is both what level 2 packs with and the most that UnpackLzma() accepts. Lowering it would
// make existing level 2 objects unreadable.
constexpr quint32 largestDictionary = 32 << 20;

// The value is 0x5358; written in little-endian order it becomes the bytes 'X', 'S'.
constexpr quint16 regionMarker = 'X' | 'S' << 8;
constexpr quint16 usualBlock = 8192;
// The two sums agree by coincidence of layout: 4 + 4 + 4 for packed data, 2 + 4 + 4 + 2 for a
// region. A change to one header needs a constant of its own.
constexpr qint64 headerSize = 12; // of packed data behind its signature, and of an encrypted region

QHash<QByteArray, Unpacker> otherMethods;

// An abort leaves by exception, so what was written up to then stays in the destination.
void report(const Progress &progress, qint64 done, qint64 total)
{
    if (progress && !progress(done, total))
        throw Exception(tr("Aborted by user"));
}

struct Numbers : QDataStream
{
    // QDataStream is big-endian by default, while both headers are little-endian.
    explicit Numbers(QIODevice &stream) : QDataStream(&stream) { setByteOrder(LittleEndian); }
};

void write(QIODevice &stream, const char *data, qint64 size)
{
    if (!platform::writeAll(stream, {data, size}))
        throw Exception(tr("Cannot write the packed data: %1").arg(stream.errorString()));
}

// The code tells where decoding stopped: 1 no properties, 2 fewer than five bytes of them, 3 and 4
// unusable properties, 5 a decoder error or a wrong CRC, 6 a bad header or data that ends too
// early, 7 too large a dictionary.
[[noreturn]] void damaged(int code)
{
    throw EDamagedData(tr("Backup file is corrupted or incorrect password used. Error code %1").arg(code));
}

struct Coder : lzma_stream
{
    Coder() : lzma_stream(LZMA_STREAM_INIT) {}
    ~Coder() { lzma_end(this); }
    // Only the pointer is kept, so the bytes must stay alive and unchanged until avail_in is 0.
    void give(const QByteArray &bytes)
    {
        next_in = reinterpret_cast<const uint8_t *>(bytes.constData());
        avail_in = bytes.size();
    }
    void take(QByteArray &buffer)
    {
        next_out = reinterpret_cast<uint8_t *>(buffer.data());
        avail_out = buffer.size();
    }
};

// Levels other than 0 and 2 get the middle settings with a 2 MiB dictionary. The preset supplies
// the fields that aren't set here.
lzma_options_lzma options(int level)
{
    lzma_options_lzma options{};
    lzma_lzma_preset(&options, LZMA_PRESET_DEFAULT);
    options.dict_size = level == 0 ? 32768 : level == 2 ? largestDictionary : 2 << 20;
    options.mode = level == 0 ? LZMA_MODE_FAST : LZMA_MODE_NORMAL;
    options.nice_len = level == 2 ? 64 : 32;
    options.mf = level == 0 ? LZMA_MF_HC3 : LZMA_MF_BT4;
    options.depth = 0;
    return options;
}

} // namespace

void Pack(QIODevice &source, QIODevice &destination, int level, const Progress &progress)
{
    const qint64 total = source.bytesAvailable();
    lzma_options_lzma settings = options(level);
    const lzma_filter filters[] = {{LZMA_FILTER_LZMA1, &settings}, {LZMA_VLI_UNKNOWN, nullptr}};
    quint8 properties[5];
    // This must come before the loop below, which shrinks the same `settings` that `filters`
    // points to. For 100000 bytes at level 1 the header says 2 MiB, while the encoder works with
    // 131072: half of that would no longer hold the source.
    lzma_properties_encode(filters, properties);
    // Clearing the tables of a large dictionary takes longer than packing a small object. The header names the level's all the same.
    while (!source.isSequential() && settings.dict_size > 32768 && settings.dict_size / 2 >= source.size())
        settings.dict_size /= 2;
    Coder coder;
    if (lzma_raw_encoder(&coder, filters) != LZMA_OK)
        throw Exception(tr("LZMA Compressor initialization failed"));

    write(destination, signature, 2);
    const qint64 start = destination.pos();
    // Keeps room for the header, which is written over it once the sizes are known.
    write(destination, QByteArray(headerSize, '\xff').constData(), headerSize);
    write(destination, reinterpret_cast<char *>(properties), sizeof properties);

    quint32 crc = ~0u;
    QByteArray buffer(chunk, Qt::Uninitialized);
    lzma_ret state = LZMA_OK;
    while (state == LZMA_OK) {
        const QByteArray bytes = source.read(chunk);
        // An empty read means the end only if the source agrees; otherwise a read error would
        // yield a short but valid object.
        if (bytes.isEmpty() && !source.atEnd())
            throw Exception(tr("Cannot read the data to pack: %1").arg(source.errorString()));
        zqUtils::CalcCRC32(bytes, crc);
        coder.give(bytes);
        // Repeats while input is left or the buffer came back full, since the encoder may then
        // hold more output. The empty read at the end switches to LZMA_FINISH, which runs until
        // LZMA_STREAM_END.
        do {
            coder.take(buffer);
            state = lzma_code(&coder, bytes.isEmpty() ? LZMA_FINISH : LZMA_RUN);
            write(destination, buffer.constData(), buffer.size() - coder.avail_out);
        } while (state == LZMA_OK && (coder.avail_in || !coder.avail_out));
        report(progress, qint64(coder.total_in), total);
    }
    if (state != LZMA_STREAM_END)
        throw Exception(tr("Compressor: LZMA encoding failed. Error code 0x%1").arg(int(state), 8, 16, QLatin1Char('0')));
    // `start` lies behind the signature, so the packed size counts the five property bytes too.
    const qint64 end = destination.pos(), packed = end - start - headerSize;
    if (coder.total_in > INT_MAX || packed > INT_MAX)
        throw Exception(tr("An object of an archive cannot be larger than 2 GB"));
    destination.seek(start);
    const quint32 header[]{qToLittleEndian(~crc), qToLittleEndian(quint32(coder.total_in)), qToLittleEndian(quint32(packed))};
    write(destination, reinterpret_cast<const char *>(header), sizeof header);
    // Leaves the position behind the object, so that more can be appended.
    destination.seek(end);
}

void RegisterPacker(const QByteArray &method, Unpacker unpack)
{
    otherMethods.insert(method, std::move(unpack));
}

void Unpack(QIODevice &source, QIODevice &destination, const Progress &progress)
{
    const QByteArray method = source.read(2);
    // The unpacker gets the source behind the two characters. The built-in signature is tested
    // first, so registering it has no effect.
    if (method != signature && otherMethods.contains(method))
        return otherMethods.value(method)(source, destination, progress);
    if (method != signature)
        throw Exception(tr("Compression method \"%1\" not supported").arg(QString::fromLatin1(method)));
    quint32 storedCrc;
    qint32 unpacked, packed;
    Numbers header(source);
    header >> storedCrc >> unpacked >> packed;
    if (header.status() != QDataStream::Ok || unpacked < 0)
        damaged(6);
    if (UnpackLzma(source, destination, unpacked, progress) != storedCrc)
        damaged(5);
}

quint32 UnpackLzma(QIODevice &source, QIODevice &destination, qint32 size, const Progress &progress)
{
    const QByteArray properties = source.read(5);
    if (properties.size() < 5)
        damaged(properties.isEmpty() ? 1 : 2);
    // The byte is (pb * 5 + lp) * 9 + lc; with the maxima 4, 4 and 8 that makes 224.
    if (quint8(properties[0]) > 224)
        damaged(3);
    if (qFromLittleEndian<quint32>(properties.constData() + 1) > largestDictionary)
        damaged(7);
    lzma_filter filters[] = {{LZMA_FILTER_LZMA1, nullptr}, {LZMA_VLI_UNKNOWN, nullptr}};
    if (lzma_properties_decode(filters, nullptr, reinterpret_cast<const uint8_t *>(properties.constData()), 5) != LZMA_OK)
        damaged(4);
    // liblzma allocated the options with malloc, as no allocator was passed. The pointer frees
    // them also when damaged() throws.
    const std::unique_ptr<void, decltype(&free)> settings(filters[0].options, free);
    auto &dictionary = static_cast<lzma_options_lzma *>(settings.get())->dict_size;
    // A match can't reach back beyond what is already unpacked, so `size` bytes are enough
    // whatever the header says.
    dictionary = qMin(dictionary, quint32(size)); // many objects are small, and the memory for it costs more than they do
    Coder coder;
    if (lzma_raw_decoder(&coder, filters) != LZMA_OK)
        damaged(4);

    quint32 crc = ~0u;
    QByteArray bytes, buffer(chunk, Qt::Uninitialized);
    lzma_ret state = LZMA_OK;
    for (qint64 left = size; left > 0;) {
        if (!coder.avail_in) {
            bytes = source.read(chunk);
            coder.give(bytes);
        }
        coder.take(buffer);
        // Caps the output at what is left, so a longer stream can't write more than `size` bytes.
        coder.avail_out = qMin<qint64>(left, chunk);
        const size_t wanted = coder.avail_out;
        if (state == LZMA_OK)
            state = lzma_code(&coder, LZMA_RUN);
        if (state != LZMA_OK && state != LZMA_STREAM_END)
            damaged(5);
        const QByteArrayView found(buffer.constData(), wanted - coder.avail_out);
        // No output is normal while there is input to go on with. It is an error once the source
        // is exhausted or the stream has ended short of `size`.
        if (found.isEmpty() && (bytes.isEmpty() || state == LZMA_STREAM_END))
            damaged(6);
        zqUtils::CalcCRC32(found, crc);
        write(destination, found.data(), found.size());
        left -= found.size();
        report(progress, size - left, size);
    }
    return ~crc;
}

bool CheckSignature(QIODevice &stream)
{
    const qint64 start = stream.pos();
    const QByteArray found = stream.read(2);
    stream.seek(start);
    return found == signature || otherMethods.contains(found);
}

Rc4::Rc4(const QByteArray &passPhrase)
{
    // The eleven zero bytes take part in the key schedule, so this isn't the same as RC4 with a
    // five-byte key.
    const QByteArray key = QCryptographicHash::hash(passPhrase, QCryptographicHash::Sha1).first(5) + QByteArray(11, '\0');
    std::iota(std::begin(m_state), std::end(m_state), 0);
    quint8 j = 0;
    for (int i = 0; i < 256; ++i) {
        j += m_state[i] + quint8(key[i % 16]);
        std::swap(m_state[i], m_state[j]);
    }
}

void Rc4::apply(char *data, qint64 size)
{
    for (char &byte : std::span(data, size_t(size))) {
        m_j += m_state[++m_i];
        std::swap(m_state[m_i], m_state[m_j]);
        byte ^= char(m_state[quint8(m_state[m_i] + m_state[m_j])]);
    }
}

TzqEncryptedStreamAdapter::TzqEncryptedStreamAdapter(QIODevice &stream, const QByteArray &passPhrase, Region region)
    : m_stream(stream), m_start(stream.pos())
{
    quint16 block = usualBlock;
    if (region == Existing) {
        quint16 marker;
        qint32 plain, stored;
        Numbers(stream) >> marker >> plain >> stored >> block;
        // A stream too short for the header gives a marker of 0 and ends here as well.
        if (marker != regionMarker) // what isn't encrypted reads as nothing
            plain = 0, block = usualBlock;
        m_size = qMin(plain, stored);
        if (m_size < 0 || block == 0 || block > 32768)
            throw Exception(tr("Error reading encrypted data"));
    }

    m_key.fill(0, block);
    // Running the cipher over zeros yields the bare key stream. Keeping one block of it allows
    // access at any position, which RC4 itself doesn't.
    Rc4(passPhrase).apply(m_key.data(), block);
    open((region == New ? ReadWrite : ReadOnly) | Unbuffered);
}

qint64 TzqEncryptedStreamAdapter::end() const
{
    return m_start + headerSize + m_size;
}

// Position 8200 with blocks of 8192 uses key byte 8. QIODevice moves pos() only after readData()
// or writeData() returns, so here it is still the place of data[0].
void TzqEncryptedStreamAdapter::apply(char *data, qint64 size) const
{
    for (qint64 i = 0, at = pos(); i < size; ++i)
        data[i] ^= m_key[(at + i) % m_key.size()];
}

qint64 TzqEncryptedStreamAdapter::readData(char *data, qint64 size)
{
    // Seeks each time, because others may have moved the shared stream.
    m_stream.seek(m_start + headerSize + pos());
    const qint64 read = m_stream.read(data, qMin(size, m_size - pos()));
    apply(data, read);
    return read;
}

qint64 TzqEncryptedStreamAdapter::writeData(const char *data, qint64 size)
{
    if (pos() + size > INT_MAX)
        return -1;
    // The header is rewritten only when the region grows; overwriting earlier bytes, as Pack()
    // does with its header, leaves it alone. A region to which nothing is written gets none.
    if (pos() + size > m_size) {
        m_size = qint32(pos() + size);
        m_stream.seek(m_start);
        Numbers header(m_stream);
        header << regionMarker << m_size << m_size << usualBlock;
        if (header.status() != QDataStream::Ok) {
            setErrorString(m_stream.errorString());
            return -1;
        }
    }
    // The caller's data is const, so a copy is encrypted.
    QByteArray bytes(data, size);
    apply(bytes.data(), size);
    m_stream.seek(m_start + headerSize + pos());
    const bool isWritten = platform::writeAll(m_stream, bytes);
    setErrorString(m_stream.errorString());
    return isWritten ? size : -1;
}

} // namespace jxFactory

/*
 * Recognises, adds and removes byte-order marks, swaps byte order, and guesses an encoding from
 * byte counts. The overloads for text and streams lead to the ones for bytes, which hold the
 * actual rules. The guess looks only at how often byte values occur, not at their sequence, so it
 * is a hint and no validation.
 */
#include "zqUTF/BasicUTF.h"
#include <QIODevice>
#include <algorithm>
#include <numeric>

namespace zqUTF {

static const char utf8Mark[] = "\xEF\xBB\xBF";

QString CopyBufferToUnicode(QByteArrayView utf16)
{
    QString text(utf16.size() / 2, Qt::Uninitialized);
    // Copies bytes rather than characters, since the source needn't be aligned for 16-bit access.
    std::copy_n(utf16.data(), text.size() * 2, reinterpret_cast<char *>(text.data()));
    return text;
}

QByteArray CopyBufferToAnsi(QByteArrayView bytes)
{
    return bytes.size() < 2 ? QByteArray() : bytes.toByteArray();
}

QByteArray CopyBufferToAnsi(QStringView text)
{
    return QByteArray(reinterpret_cast<const char *>(text.data()), text.size() * 2);
}

QString FUnicodeChangeEndian(QString text)
{
    for (QChar &c : text)
        c = QChar(FUnicodeCharChangeEndian(c.unicode()));
    return text;
}

TSignature DetectSignature(QByteArrayView bytes)
{
    if (bytes.startsWith("\xFF\xFE"))
        return sgUTF16LittleEndian;
    if (bytes.startsWith("\xFE\xFF"))
        return sgUTF16BigEndian;
    if (bytes.startsWith(utf8Mark))
        return sgUTF8;
    // Three or more bytes without a mark are merely unknown; with fewer, a mark could still be
    // incomplete.
    return bytes.size() > 2 ? sgUnknown : sgError;
}

TSignature DetectSignature(QStringView text)
{
    return DetectSignature(QByteArrayView(reinterpret_cast<const char *>(text.data()), text.size() * 2));
}

TSignature DetectSignature(QIODevice *stream)
{
    if (!stream || stream->size() < 2 || !stream->seek(0))
        return sgError;
    // Peeking leaves the position at the start, so a stream without a mark can be read from its
    // first byte.
    const QByteArray start = stream->peek(3);
    if (start.size() < 2)
        return sgError;
    const TSignature found = DetectSignature(start);
    // Relies on the order of the enum: the values after sgUnknown are the marks found.
    if (found > sgUnknown)
        stream->seek(found == sgUTF8 ? 3 : 2);
    return found == sgError ? sgUnknown : found;
}

void AddUTF8Signature(QByteArray &text)
{
    // An empty text gets the mark too, unlike in the two UTF-16 functions below.
    if (DetectSignature(text) != sgUTF8)
        text.prepend(utf8Mark);
}

void DeleteUTF8Signature(QByteArray &text)
{
    if (DetectSignature(text) == sgUTF8)
        text.remove(0, 3);
}

void AddUnicodeLESignature(QString &text)
{
    if (!text.isEmpty() && text[0] != LittleEndianMark)
        text.prepend(LittleEndianMark);
}

void AddUnicodeBESignature(QString &text)
{
    if (!text.isEmpty() && text[0] != BigEndianMark)
        text.prepend(BigEndianMark);
}

void DeleteUnicodeSignature(QString &text)
{
    if (text.startsWith(LittleEndianMark) || text.startsWith(BigEndianMark))
        text.remove(0, 1);
}

int GetSizeUtf8Symbol(quint8 lead)
{
    // C0 and C1 could only start overlong forms, and from F5 on the character would lie beyond
    // U+10FFFF. 80 to BF only continue a character.
    return lead < 0x80 ? 1 : lead < 0xC2 ? 0 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF5 ? 4 : 0;
}

TStatInfo GetStatInfo(QByteArrayView bytes)
{
    TStatInfo counts{};
    for (const char c : bytes)
        ++counts[quint8(c)];
    return counts;
}

quint8 GetMaxByteInBuffer(QByteArrayView bytes, int &count)
{
    const TStatInfo counts = GetStatInfo(bytes);
    const auto most = std::max_element(counts.begin(), counts.end());
    count = *most;
    return quint8(most - counts.begin());
}

int GetCountByteInBuffer(QByteArrayView bytes, quint8 value)
{
    return int(std::count(bytes.begin(), bytes.end(), char(value)));
}

static TStatisticCharset utf16Order(QByteArrayView bytes)
{
    qsizetype zeros[2] = {};
    // Latin text in UTF-16 has a zero in each pair: "A" is 41 00 in little endian, so zeros at odd
    // positions point to that order.
    for (qsizetype i = 0; i < bytes.size(); ++i)
        zeros[i & 1] += !bytes[i];
    return zeros[0] == zeros[1] ? scUnknown : zeros[1] > zeros[0] ? scUtf16LE : scUtf16BE;
}

TStatisticCharset GetStatisticCharset(QByteArrayView bytes)
{
    const TStatInfo counts = GetStatInfo(bytes);
    // On a tie max_element gives the first, so zero wins. Empty input also comes this way and ends
    // as scUnknown, with no zeros on either side.
    if (std::max_element(counts.begin(), counts.end()) == counts.begin() && bytes.size() % 2 == 0)
        return utf16Order(bytes);
    const auto sum = [&](int from, int to) { return std::accumulate(&counts[from], &counts[to] + 1, 0); };
    const int following = sum(0x80, 0xBF), two = sum(0xC2, 0xDF), three = sum(0xE0, 0xEF);
    const bool others = sum(0xC0, 0xC1) || sum(0xF0, 0xFF);
    // Each two-byte lead needs one following byte and each three-byte lead two: C3 A9 gives 1 ==
    // 1, E2 82 AC gives 2 == 2. The last test is false only when all three counts are zero, so
    // plain ASCII stays unknown. Four-byte characters count as others and also give scUnknown.
    return !others && following == two + 2 * three && following != three ? scUtf8 : scUnknown;
}

TStatisticCharset GetStatisticCharset(QIODevice *stream)
{
    return stream && stream->seek(0) ? GetStatisticCharset(stream->readAll()) : scUnknown;
}

} // namespace zqUTF

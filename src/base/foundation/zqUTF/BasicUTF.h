#pragma once
// Byte-order marks, byte order, and what the bytes of a text say about its encoding.
#include <QByteArray>
#include <QString>
#include <array>

class QIODevice;

namespace zqUTF {

enum TSignature { sgError, sgUnknown, sgUTF8, sgUTF7, sgUTF16BigEndian, sgUTF16LittleEndian };
enum TStatisticCharset { scUnknown, scUtf8, scUtf16LE, scUtf16BE };

inline constexpr QChar LittleEndianMark(0xFEFF), BigEndianMark(0xFFFE); // as they read in a string of ours

QString CopyBufferToUnicode(QByteArrayView utf16); // an odd last byte is left out
QByteArray CopyBufferToAnsi(QByteArrayView bytes); // nothing from a single byte
QByteArray CopyBufferToAnsi(QStringView text);     // its UTF-16LE bytes

constexpr char16_t FUnicodeCharChangeEndian(char16_t c) { return char16_t(c << 8 | c >> 8); }
QString FUnicodeChangeEndian(QString text);
inline void UnicodeChangeEndian(QString &text) { text = FUnicodeChangeEndian(std::move(text)); }

// sgError when there is too little to tell: fewer than two bytes, or two that are no mark.
TSignature DetectSignature(QByteArrayView bytes);
TSignature DetectSignature(QStringView text);
TSignature DetectSignature(QIODevice *stream); // leaves it behind the mark; two bytes without a mark are sgUnknown here

void AddUTF8Signature(QByteArray &text);
void DeleteUTF8Signature(QByteArray &text);
void AddUnicodeLESignature(QString &text);
void AddUnicodeBESignature(QString &text);
inline void AddUnicodeSignature(QString &text) { AddUnicodeLESignature(text); }
void DeleteUnicodeSignature(QString &text);

int GetSizeUtf8Symbol(quint8 lead); // 0: starts no character
constexpr bool IsPrivateIECodePage(quint16 codePage) // "find out" rather than a code page
{
    return codePage == 50000 || codePage == 50001 || codePage == 50932 || codePage == 50949;
}

using TStatInfo = std::array<int, 256>;
TStatInfo GetStatInfo(QByteArrayView bytes);
quint8 GetMaxByteInBuffer(QByteArrayView bytes, int &count);
int GetCountByteInBuffer(QByteArrayView bytes, quint8 value);
TStatisticCharset GetStatisticCharset(QByteArrayView bytes);
TStatisticCharset GetStatisticCharset(QIODevice *stream); // all of it, wherever it stands

} // namespace zqUTF

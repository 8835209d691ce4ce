/*
 * Turns header text, mail addresses, message identifiers and binary data into the plain ASCII
 * forms that mails need. The functions keep no state; newMessageId takes its host from
 * asciiMailAddress.
 */
#include "platform/network/Mime.h"
#include <QIODevice>
#include <QUrl>
#include <QUuid>

namespace platform {

QByteArray mimeText(const QString &text)
{
    // 45 bytes become 60 characters of Base64, and with the 12 around them 72.
    constexpr qsizetype wordBytes = 45; // an encoded word has 75 characters at most
    const QByteArray bytes = text.toUtf8();
    QByteArrayList words;
    // If an "ü" lies at bytes 44 and 45, the first word ends before byte 44, so that each word can
    // be decoded by itself.
    for (qsizetype i = 0, end; i < bytes.size(); i = end) {
        end = std::min(i + wordBytes, bytes.size());
        while (end < bytes.size() && (bytes[end] & 0xC0) == 0x80) // within a character
            --end;
        words << "=?UTF-8?B?" + bytes.sliced(i, end - i).toBase64() + "?=";
    }
    return words.join("\r\n ");
}

QString asciiMailAddress(const QString &address)
{
    const qsizetype host = address.lastIndexOf(u'@') + 1;
    const QByteArray ascii = QUrl::toAce(QUrl::fromPercentEncoding(address.sliced(host).toUtf8()));
    // toAce gives nothing for a host that it can't convert; the address then stays as it is.
    return ascii.isEmpty() ? address : address.first(host) + QString::fromLatin1(ascii);
}

QByteArray newMessageId(const QString &sender)
{
    return '<' + QUuid::createUuid().toByteArray(QUuid::Id128) + '@' + asciiMailAddress(sender).section(u'@', -1).toUtf8() + '>';
}

// Writes in pieces: a copy of a long report costs more than all the rest.
void writeBase64(QIODevice &file, const QByteArray &data)
{
    // 57 is a multiple of 3, so padding occurs only in the last line, and pieces of 57000 bytes
    // end where a line ends.
    constexpr qsizetype lineBytes = 57, pieceLines = 1000; // a line has 76 characters
    for (qsizetype i = 0; i < data.size(); i += lineBytes * pieceLines) {
        QByteArray lines;
        const qsizetype end = std::min(data.size(), i + lineBytes * pieceLines);
        for (qsizetype line = i; line < end; line += lineBytes)
            lines += QByteArray::fromRawData(data.constData() + line, std::min(lineBytes, end - line)).toBase64() + "\r\n";
        file.write(lines);
    }
}

} // namespace platform

#include "platform/Mime.h"
#include <QIODevice>

namespace platform {

QByteArray mimeText(const QString &text)
{
    constexpr qsizetype wordLength = 14; // an encoded word has 75 characters at most
    QByteArrayList words;
    for (qsizetype i = 0, length; i < text.size(); i += length) {
        length = wordLength - (i + wordLength < text.size() && text[i + wordLength].isLowSurrogate());
        words << "=?UTF-8?B?" + text.mid(i, length).toUtf8().toBase64() + "?=";
    }
    return words.join("\r\n ");
}

// In pieces: a copy of a long report costs more than all the rest.
void writeBase64(QIODevice &file, const QByteArray &data)
{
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

/*
 * Helpers for addresses, scrambled bytes, the command line and lists of recent texts. They keep
 * nothing between calls. XorEncode() and XorDecode() share combined(), which undoes itself when
 * the same key is applied twice.
 */
#include "zqUtils/uTools.h"
#include <QCoreApplication>

namespace zqUtils {

QString StripScheme(const QString &url)
{
    const qsizetype mark = url.indexOf("://");
    return mark < 0 ? url : url.mid(mark + 3);
}

QByteArray URLEncode(const QByteArray &text, bool all)
{
    QByteArray encoded;
    for (const char byte : text) {
        // Bytes from 128 up fail one of the two tests whether char is signed or not, so a UTF-8
        // "é" becomes "%C3%A9".
        const bool printable = byte > ' ' && byte < 127;
        if (all || !printable || byte == '#' || byte == '\'' || byte == '<' || byte == '>')
            encoded.append('%').append(QByteArray(1, byte).toHex().toUpper());
        else
            encoded.append(byte);
    }
    return encoded;
}

QByteArray URLDecode(const QByteArray &text)
{
    QByteArray decoded;
    for (qsizetype i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            decoded.append(text[i] == '+' ? ' ' : text[i]);
            continue;
        }
        // toInt() gives 0 for what is no number, so "a%zzb" becomes "ab"; "%00" adds nothing
        // either.
        if (const int byte = text.mid(i + 1, 2).toInt(nullptr, 16); byte > 0)
            decoded.append(char(byte));
        i += 2;
    }
    return decoded;
}

static QByteArray combined(QByteArrayView key, QByteArray bytes)
{
    // The key is repeated over the bytes; an empty one leaves them unchanged.
    for (qsizetype i = 0; i < bytes.size() && !key.isEmpty(); ++i)
        bytes[i] = char(bytes[i] ^ key[i % key.size()]);
    return bytes;
}

QByteArray XorEncode(QByteArrayView key, QByteArrayView text)
{
    return combined(key, text.toByteArray()).toHex();
}

QByteArray XorDecode(QByteArrayView key, const QByteArray &hex)
{
    QByteArray bytes;
    for (qsizetype i = 0; i + 1 < hex.size(); i += 2) {
        bool isHex = false;
        const int byte = hex.mid(i, 2).toInt(&isHex, 16);
        // A blank for a bad pair keeps the bytes after it in step with the key.
        bytes.append(isHex ? char(byte) : ' ');
    }
    return combined(key, bytes);
}

QString GetCmdLineArg(const QString &name)
{
    const QStringList arguments = QCoreApplication::arguments();
    // The last argument can't be a match, as no value follows it. The first match wins.
    for (qsizetype i = 1; i + 1 < arguments.size(); ++i)
        if (const QString &argument = arguments[i];
            (argument.startsWith('-') || argument.startsWith('/')) && !argument.mid(1).compare(name, Qt::CaseInsensitive))
            return arguments[i + 1];
    return {};
}

void AddRecentString(QStringList &list, const QString &text, int maximum)
{
    const auto known = std::ranges::find_if(list, [&](const QString &old) { return !old.compare(text, Qt::CaseInsensitive); });
    // A known text is moved and keeps its old letter case.
    if (known == list.end())
        list.prepend(text);
    else
        list.move(known - list.begin(), 0);
    list.resize(std::min<qsizetype>(list.size(), maximum));
}

} // namespace zqUtils

#include "zqSTFilesCommon/FileNames.h"

namespace zqSTFilesCommon {

constexpr char16_t StrayBytes = 0xDC00;

QString TextOf(const QByteArray &bytes)
{
    // Qt drops a byte order mark at the start, which is part of such a name.
    const auto decoded = [](QByteArrayView some) -> QString {
        return some.startsWith("\xEF\xBB\xBF") ? QChar(0xFEFF) + QString::fromUtf8(some.sliced(3)) : QString::fromUtf8(some);
    };
    if (const QString text = decoded(bytes); text.toUtf8() == bytes)
        return text;
    QString text;
    for (qsizetype at = 0; at < bytes.size();) {
        const uchar first = uchar(bytes[at]);
        const QByteArray letter = bytes.mid(at, first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC0 ? 2 : 1);
        const bool isValid = decoded(letter).toUtf8() == letter;
        text += isValid ? decoded(letter) : QString(QChar(StrayBytes | first));
        at += isValid ? letter.size() : 1;
    }
    return text;
}

QByteArray BytesOf(const QString &text)
{
    QByteArray bytes;
    qsizetype from = 0;
    for (qsizetype at = 0; at < text.size(); ++at) {
        if ((text[at].unicode() & 0xFF80) == (StrayBytes | 0x80) && !(at && text[at - 1].isHighSurrogate())) {
            bytes += QStringView(text).sliced(from, at - from).toUtf8() + char(text[at].cell());
            from = at + 1;
        }
    }
    return bytes + QStringView(text).sliced(from).toUtf8();
}

bool IsPlainName(const QString &name)
{
    return !name.isEmpty() && name != u"." && name != u".." && !name.contains(u'/') && !name.contains(QChar());
}

QString WithSlash(const QString &path)
{
    return path.endsWith(u'/') ? path : path + u'/';
}

QString WithoutSlash(const QString &path)
{
    return path.size() > 1 && path.endsWith(u'/') ? path.chopped(1) : path;
}

QString FolderOf(const QString &path)
{
    return path.left(WithoutSlash(path).lastIndexOf(u'/') + 1);
}

QString NameOf(const QString &path)
{
    return WithoutSlash(path).mid(FolderOf(path).size());
}

} // namespace zqSTFilesCommon

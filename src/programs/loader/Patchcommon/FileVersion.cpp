/*
 * Finds the version text inside a program or library by searching its mapped bytes, and turns
 * versions into text and back. FileVersionOf hands the digits and dots behind the mark to
 * StrToVersion.
 */
#include "Patchcommon/FileVersion.h"
#include <QFile>

namespace Patchcommon {

TVersion FileVersionOf(const QString &fileName)
{
    QFile file(fileName);
    const uchar *mapped = file.open(QIODevice::ReadOnly) ? file.map(0, file.size()) : nullptr;
    const QByteArrayView bytes(mapped, mapped ? file.size() : 0), mark = "@(#)Sorvane version ";
    // This library holds the mark without a version too.
    for (qsizetype at = 0; (at = bytes.indexOf(mark, at)) >= 0;) {
        at += mark.size();
        qsizetype end = at;
        while (end < bytes.size() && (bytes[end] == '.' || std::isdigit(uchar(bytes[end]))))
            ++end;
        // The text is copied here, because the view ends with the mapping when `file` closes.
        if (end > at)
            return StrToVersion(QString::fromLatin1(bytes.first(end).sliced(at)));
    }
    return {};
}

TVersion StrToVersion(QStringView text)
{
    TVersion version{};
    const QList<QStringView> parts = text.split(u'.');
    // Past the last part value() gives an empty view, so "1.2" becomes 1.2.0.0.
    for (size_t i = 0; i < version.size(); ++i)
        version[i] = quint16(parts.value(qsizetype(i)).toInt());
    return version;
}

QString VersionToStr(const TVersion &version)
{
    return QString("%1.%2.%3.%4").arg(version[0]).arg(version[1]).arg(version[2]).arg(version[3]);
}

} // namespace Patchcommon

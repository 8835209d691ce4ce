#include "platform/network/Escapes.h"
#include <QByteArray>

namespace platform {

QString withPlainEscapes(const QString &url)
{
    if (!url.contains(u'%'))
        return url;
    const auto isHex = [&](qsizetype i) { return i < url.size() && isxdigit(uchar(url[i].toLatin1())); };
    QString plain;
    plain.reserve(url.size());
    for (qsizetype i = 0; i < url.size(); ++i) {
        if (url[i] != u'%' || !isHex(i + 1) || !isHex(i + 2)) {
            plain += url[i];
            continue;
        }
        plain += QLatin1StringView(QByteArray::fromHex(QStringView(url).sliced(i + 1, 2).toLatin1()).toPercentEncoding());
        i += 2;
    }
    return plain;
}

} // namespace platform

#include "zqUTF/TextFiles.h"
#include "zqUTF/Converting.h"
#include <QStringDecoder>

namespace zqUTF {

QString TextOfFile(const QByteArray &content)
{
    constexpr quint16 western = 1252;
    QStringDecoder decode(QStringConverter::encodingForData(content).value_or(QStringConverter::Utf8), QStringConverter::Flag::Stateless);
    const QString text = decode(content);
    return decode.hasError() ? StringToUnicode(content, western) : text;
}

} // namespace zqUTF

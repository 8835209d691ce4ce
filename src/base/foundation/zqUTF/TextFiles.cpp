#include "zqUTF/TextFiles.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqUTF/Converting.h"
#include <QStringDecoder>

namespace zqUTF {

QString TextOfFile(const QByteArray &content)
{
    constexpr quint16 western = 1252;
    QStringDecoder decode(QStringConverter::encodingForData(content).value_or(QStringConverter::Utf8), QStringConverter::Flag::Stateless);
    const QString text = decode(content);
    if (text.contains(QChar::Null)) // as all workbooks and documents have it
        throw Exception(tr("This is no text file. Open it in the program that it comes from, and save it there as CSV or text."));
    return decode.hasError() ? StringToUnicode(content, western) : text;
}

} // namespace zqUTF

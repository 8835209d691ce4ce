#include "zqUTF/TextFiles.h"
#include "platform/system/Files.h"
#include "zqUTF/Converting.h"
#include "zqUtils/Csv.h"
#include <QStringDecoder>

namespace zqUTF {

QString TextOfFile(const QByteArray &content)
{
    constexpr quint16 western = 1252;
    QStringDecoder decode(QStringConverter::encodingForData(content).value_or(QStringConverter::Utf8), QStringConverter::Flag::Stateless);
    const QString text = decode(content);
    return decode.hasError() ? StringToUnicode(content, western) : text;
}

QString ReadListFile(const QString &fileName)
{
    const QString text = TextOfFile(platform::readFile(fileName));
    return fileName.endsWith(u".csv", Qt::CaseInsensitive) ? zqUtils::CsvAsCopied(text) : text; // addresses may have commas and figures, too
}

} // namespace zqUTF

#include "zqUTF/EncodingUtils.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/utfImpl.h"

namespace zqUTF {

static const char32_t noCharacter = 0xFFFF;

static char32_t referredTo(QStringView name)
{
    if (!name.startsWith(u'#'))
        return ConvertManager().EntityCode(name);
    name = name.sliced(1);
    const bool hexadecimal = name.startsWith(u'x', Qt::CaseInsensitive);
    bool isNumber = false;
    const uint value = name.sliced(hexadecimal).toUInt(&isNumber, hexadecimal ? 16 : 10);
    return isNumber && value <= QChar::LastValidCodePoint ? value : noCharacter;
}

QString DecodeAmpersand(const QString &text)
{
    qsizetype start = text.indexOf(u'&');
    if (start < 0)
        return text;
    QString result;
    result.reserve(text.size());
    qsizetype copied = 0;
    while (start >= 0) {
        qsizetype end = start + 1;
        while (end < text.size() && text[end] != u';' && text[end] != u'&')
            ++end;
        if (end < text.size() && text[end] == u';') {
            const char32_t character = referredTo(QStringView(text).sliced(start + 1, end - start - 1));
            if (character != noCharacter) {
                result += QStringView(text).sliced(copied, start - copied);
                result += QChar::fromUcs4(character);
                copied = end + 1;
            }
        }
        start = text.indexOf(u'&', end);
    }
    return result += QStringView(text).sliced(copied);
}

QString EncodeAmpersand(const QString &text, quint16 codePage, bool decimal)
{
    if (codePage == 1201)
        return FUnicodeChangeEndian(text);
    const TConvertManager &manager = ConvertManager();
    if (codePage == 1200 || !manager.IsCodePageSupported(codePage))
        return text;
    QString result;
    result.reserve(text.size());
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar c = text[i];
        if (manager.CanHold(c.unicode(), codePage)) {
            result += c;
            continue;
        }
        char32_t character = c.unicode();
        if (c.isHighSurrogate() && i + 1 < text.size() && text[i + 1].isLowSurrogate())
            character = QChar::surrogateToUcs4(c, text[++i]);
        result += u'&' + manager.EntityName(character, decimal) + u';';
    }
    return result;
}

} // namespace zqUTF

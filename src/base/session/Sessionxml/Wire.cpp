/*
 * Writes and reads the text form of commands. TParams joins parameters, RequestBlock() frames
 * Base64 data with markers and checksums, and TAnswer indexes the lines of an answer and cuts
 * blocks out of their joined text. WithoutSecrets() masks such text for logs and messages.
 */
#include "Sessionxml/Wire.h"
#include "zqUtils/CRC32.h"
#include "zqUtils/Gzip.h"
#include <QRegularExpression>

namespace Sessionxml {

// Block markers are escaped too: the service takes what stands between them literally.
static QString escaped(QStringView text)
{
    // The percent sign goes first, or the escapes made after it would be escaped again: "a&b%"
    // becomes "a%26b%25".
    return text.toString().replace(u'%', u"%25"_qs).replace(u'&', u"%26"_qs).replace(u'+', u"%2B"_qs).replace(u"---BEGIN_"_qs, u"---BEGIN%5F"_qs);
}

TParams &TParams::Add(QStringView name, QStringView value)
{
    // Only a name needs its '=' escaped: Add("a=b", "c=d") gives "&a%3Db=c=d".
    m_text += u'&' + escaped(name).replace(u'=', u"%3D"_qs) + u'=' + escaped(value);
    return *this;
}

// Nothing is escaped here, so blocks keep their markers and any '+' of their Base64. Only a
// missing '&' in front is supplied.
TParams &TParams::AddLiteral(const QString &fields)
{
    m_text += fields.isEmpty() || fields.startsWith(u'&') ? fields : u'&' + fields;
    return *this;
}

TAnswer::TAnswer(const QStringList &lines) : m_lines(lines)
{
    constexpr qsizetype longestName = 200; // more is a line of a block
    m_values.reserve(lines.size());
    // Going backwards lets the first of equal names overwrite the later ones: "a=1" before "A=2"
    // leaves 1. A line that begins with '=' is no value.
    for (auto line = lines.crbegin(); line != lines.crend(); ++line) {
        if (const qsizetype equals = QStringView(*line).left(longestName).indexOf(u'='); equals > 0)
            m_values.insert(line->first(equals).toLower(), line->sliced(equals + 1).trimmed());
    }
}

QStringList TAnswer::SplitLines(QStringView text)
{
    QStringList lines;
    for (qsizetype start = 0, end = 0; start < text.size(); start = ++end) {
        while (end < text.size() && text[end] != u'\r' && text[end] != u'\n')
            ++end;
        lines += text.sliced(start, end - start).toString();
        // A CR LF pair counts as one break: this steps over the CR, the loop over the LF.
        // "a\r\n\r\nb" gives "a", "" and "b"; a break at the very end adds no empty line.
        end += text.sliced(end).startsWith(u"\r\n");
    }
    return lines;
}

std::optional<int> TAnswer::Number(const QString &name) const
{
    bool isNumber = false;
    const int number = Value(name).toInt(&isNumber);
    return isNumber ? std::optional(number) : std::nullopt;
}

int TAnswer::RecordCount() const
{
    // Bounded by the lines, so an answer of 20 lines that claims a million records can't make a
    // caller loop beyond 20.
    return int(std::clamp<qsizetype>(Number("RECC").value_or(0), 0, m_lines.size()));
}

const QByteArray &TAnswer::Text() const
{
    if (m_text.isEmpty())
        m_text = m_lines.join(u"\r\n").toUtf8();
    return m_text;
}

std::optional<QByteArray> TAnswer::Block(const QString &marker, const QString &crc, const QString &encoding, qsizetype from) const
{
    const QByteArray opening = "---BEGIN_" + marker.toUtf8() + "---";
    // Positions count bytes of the UTF-8 text, not characters. If the opening is missing, start
    // means nothing, and the next line gives up on begin.
    const qsizetype begin = Text().indexOf(opening, from), start = begin + opening.size();
    const qsizetype end = begin < 0 ? -1 : Text().indexOf("---END_" + marker.toUtf8() + "---", start);
    if (end < 0)
        return {};
    const QByteArray data = Text().sliced(start, end - start);
    // The checksum is that of the text between the markers, before Base64 is decoded.
    if (!crc.isEmpty() && CrcText(data).compare(crc, Qt::CaseInsensitive) != 0)
        return {};
    return encoding == u"mime" ? QByteArray::fromBase64(data) : data;
}

QString CrcText(QByteArrayView bytes)
{
    quint32 state = ~0u;
    zqUtils::CalcCRC32(bytes, state);
    return QString::asprintf("%08X", ~state);
}

QString RequestBlock(const QString &name, QByteArrayView base64, std::optional<QByteArrayView> decoded)
{
    QString block = name + "_DATA=---BEGIN_" + name + "---" + QString::fromLatin1(base64) + "---END_" + name + "---";
    if (decoded)
        block += u'&' + name + "_v_crc=" + CrcText(*decoded);
    return block + u'&' + name + "_CRC=" + CrcText(base64);
}

QString FormatDataBlock(const QByteArray &text, const QString &name)
{
    return RequestBlock(name, zqUtils::Gzip(text).toBase64());
}

// "password", "guest_password_3", "commerce_pass", "refresh_token", the "code" that is exchanged for tokens, a site's three
// passwords; not "errCode".
static const QString secretName = QStringLiteral(R"((?:[\w:.-]{0,40}?(?:pass|pwd|token|secret)[\w.-]{0,40}|code|(?:new_)?master|guest|ecommerce))");

QByteArray WithoutSecrets(const QByteArray &text)
{
    // They run in turn, each on the result of the one before, and keep their first group:
    // "&password=abc&id=4" becomes "&password=***&id=4". The first stops at '-', which Base64
    // doesn't use. In attributes a plain "code" stays readable, unlike in parameters.
    static const QRegularExpression places[] = {
        QRegularExpression(R"((_DATA=\s*---BEGIN_\w+---)[^-]++)"),
        QRegularExpression("(?im)(^" + secretName + "=)[^\\r\\n]+"),
        QRegularExpression("(?i)([&?]" + secretName + "=)[^&\\r\\n]+"),
        QRegularExpression("(?i)(\\s(?!code=)" + secretName + "=\")[^\"]+"),
        QRegularExpression("(?i)(\\s(?!code=)" + secretName + "=)[^\"&\\s]+"),
        QRegularExpression("(?i)(name=\"" + secretName + "\"\\s+value=\")[^\"]+"),
        QRegularExpression("(?is)(<(" + secretName + ")(?:\\s[^<>]*)?(?<!/)>).*?(?=</\\2>)"),
    };
    // Latin-1 maps each byte to one character and back, so UTF-8 outside the masked places
    // survives unchanged.
    QString hidden = QString::fromLatin1(text);
    for (const QRegularExpression &place : places)
        hidden.replace(place, QStringLiteral("\\1***"));
    return hidden.toLatin1();
}

} // namespace Sessionxml

#include "zqSourceEdit/PageCharset.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/CodePages.h"
#include "zqUTF/Converting.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUTF/TextFiles.h"
#include <QRegularExpression>
#include <algorithm>

namespace zqSourceEdit {

using namespace zqUTF;

constexpr quint16 Utf16 = 1200, Utf16BigEndian = 1201, Ascii = 20127, Latin1 = 28591, Windows1252 = 1252, ShiftJis = 932, Utf8 = 65001;

static bool isUtf16(quint16 codePage)
{
    return codePage == Utf16 || codePage == Utf16BigEndian;
}

static quint16 codePageOf(QStringView declared) // 0: unknown
{
    const quint16 codePage = GetCodePage(declared);
    // What can be read byte by byte isn't UTF-16, whatever it says.
    return ValidateCodePage(codePage) ? isUtf16(codePage) ? Utf8 : codePage : quint16(0);
}

static bool isEscape(QChar c)
{
    return c >= u'\uEF00' && c <= u'\uEFFF';
}

// A part of a page leaves it to the file with the head; "win-1250" is no name, but tells what is meant.
static quint16 guessCodePage(const QByteArray &page, const QString &declared)
{
    static const QRegularExpression ofWindows("125[0-8]");
    if (const auto match = ofWindows.match(declared); match.hasMatch())
        return match.captured().toUShort();
    if (page.isValidUtf8()) // nothing but ASCII
        return Utf8;
    const quint16 codePage = THtmlEncoding(Windows1252).StatisticCharset(page);
    const auto isLead = [](char c) { return quint8(c) > 0x80 && quint8(c) < 0xA0 && c != '\x8E' && c != '\x8F'; }; // EUC has none of them
    if (codePage == ShiftJis && std::ranges::none_of(page, isLead))
        return GetCodePage(u"euc-jp");
    return isUtf16(codePage) ? Windows1252 : codePage;
}

PageCharset::PageCharset(const QByteArray &page, bool isPage) : m_isPage(isPage)
{
    const bool isEven = page.size() % 2 == 0;
    if (page.startsWith("\xEF\xBB\xBF"))
        m_mark = page.first(3);
    else if (isEven && (page.startsWith("\xFF\xFE") || page.startsWith("\xFE\xFF")))
        m_mark = page.first(2);
    if (m_mark.size() == 2
        || (isEven && (page.startsWith(QByteArrayView("<\0", 2)) || page.startsWith(QByteArrayView("\0<", 2)))))
        m_codePage = page[0] == '\xFF' || page[0] == '<' ? Utf16 : Utf16BigEndian;

    const QString declared = isUtf16(m_codePage) ? DeclaredCharset(toText(page)).toString() : QString::fromLatin1(DeclaredCharset(page));
    m_declared = codePageOf(declared);
    if (!m_mark.isEmpty() || isUtf16(m_codePage))
        return;
    m_isGuessed = !declared.isEmpty() && !m_declared;
    const bool isAscii = std::ranges::none_of(page, [](char c) { return quint8(c) >= 0x80; }), isUtf8 = page.isValidUtf8();
    const bool onlyQuotes = !isPage && isUtf8 && !isAscii; // a script that writes pages of another set
    const bool isBinary = !isPage && !isUtf8 && page.contains('\0'); // whatever texts it holds
    m_codePage = m_declared && !onlyQuotes && !isBinary ? m_declared : isUtf8 && !isAscii ? Utf8 : isBinary ? Windows1252 : guessCodePage(page, declared);
    // Nobody knows how a server announces a page that tells nothing itself, so new characters have to do without a character set.
    if (isPage && declared.isEmpty() && isAscii)
        m_codePage = Ascii;
    // Who wrote such bytes meant Windows-1252, and browsers read them so.
    const auto isBeyond = [this](char c) { return quint8(c) >= 0x80 && (m_codePage == Ascii || quint8(c) < 0xA0); };
    if ((m_codePage == Ascii || m_codePage == Latin1) && std::ranges::any_of(page, isBeyond))
        m_codePage = Windows1252;
    // Old templates still declare their set when the pages have long been saved as UTF-8, as the server tells browsers. "SPÓŁKA" in
    // windows-1250 looks like that, too, but for a letter that this set doesn't have.
    const auto isExpected = [this](QChar c) { return c.unicode() >= 0x80 && c.isLetter() && has(QStringView(&c, 1)); };
    if (isPage && isUtf8 && GetMaxCharSize(m_codePage) == 1 && std::ranges::any_of(Utf8ToUnicode(page), isExpected))
        m_codePage = Utf8;
}

QString PageCharset::toText(QByteArrayView bytes) const
{
    if (m_codePage == Utf8)
        return Utf8ToUnicode(bytes); // parts of a page may begin with a mark, too
    if (m_codePage == Latin1) // the tables take it for Windows-1252
        return QString::fromLatin1(bytes);
    if (!isUtf16(m_codePage))
        return StringToUnicode(bytes, m_codePage);
    const QString text = CopyBufferToUnicode(bytes);
    return m_codePage == Utf16 ? text : FUnicodeChangeEndian(text);
}

QByteArray PageCharset::toBytes(QStringView text) const
{
    if (m_codePage == Utf8)
        return text.toUtf8();
    if (m_codePage == Latin1)
        return text.toLatin1();
    if (!isUtf16(m_codePage))
        return UnicodeToString(text, m_codePage);
    return CopyBufferToAnsi(m_codePage == Utf16 ? text.toString() : FUnicodeChangeEndian(text.toString()));
}

QString PageCharset::decode(const QByteArray &page) const
{
    return decodeAll(QByteArrayView(page).sliced(m_mark.size()));
}

// Only around what doesn't come back as it was one looks character by character.
QString PageCharset::decodeAll(QByteArrayView bytes) const
{
    QString text = toText(bytes);
    if (isUtf16(m_codePage) || (std::ranges::none_of(text, isEscape) && toBytes(text) == bytes))
        return text;
    qsizetype middle = bytes.indexOf(' ', bytes.size() / 2); // no part of another character in any of these sets
    if (middle <= 0)
        middle = bytes.lastIndexOf(' ', bytes.size() / 2);
    if (middle > 0)
        return decodeAll(bytes.first(middle)) + decodeAll(bytes.sliced(middle));

    text.clear();
    while (!bytes.isEmpty()) {
        qsizetype length = 1;
        QString character;
        for (; length <= std::min<qsizetype>(4, bytes.size()); ++length) {
            character = toText(bytes.first(length));
            if (!character.isEmpty() && !isEscape(character[0]) && toBytes(character) == bytes.first(length))
                break;
        }
        if (length > std::min<qsizetype>(4, bytes.size())) {
            length = 1;
            character = QChar(0xEF00 + quint8(bytes[0]));
        }
        text += character;
        bytes = bytes.sliced(length);
    }
    return text;
}

QByteArray PageCharset::encode(QString text, bool correctsDeclaration) const
{
    PageCharset used = *this;
    const QStringView declared = DeclaredCharset(QStringView(text));
    const quint16 codePage = codePageOf(declared);
    // Who declares the set of a page that told none names what it was written in.
    const bool isNamed = !m_declared && !m_isGuessed && m_codePage == Windows1252 && codePage != Utf8;
    if (codePage && codePage != m_declared && !isUtf16(m_codePage) && !isNamed) {
        used.m_codePage = codePage;
        if (codePage != Utf8)
            used.m_mark.clear();
    } else if (correctsDeclaration && !declared.isEmpty() && !codePage) {
        text.replace(declared.data() - text.constData(), declared.size(), GetCharsetName(m_codePage));
    }
    if (m_isPage && used.m_codePage != Utf8 && !used.has(text))
        text = used.withSpelledCode(text);
    return used.m_mark + used.encodeAll(text);
}

// Scripts and style sheets know no "&#1078;".
QString PageCharset::withSpelledCode(const QString &text) const
{
    static const QRegularExpression code("<(script|style)\\b(?![^>]*(?:template|html))[^>]*>(.*?)</\\1\\b",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    QString spelled;
    qsizetype done = 0;
    for (const QRegularExpressionMatch &match : code.globalMatch(text)) {
        const bool isScript = match.capturedLength(1) == 6;
        spelled += QStringView(text).sliced(done, match.capturedStart(2) - done);
        done = match.capturedEnd(2);
        for (QStringView rest = match.capturedView(2); !rest.isEmpty();) {
            const bool isPair = rest.size() > 1 && rest[0].isHighSurrogate();
            const QStringView letter = rest.first(1 + isPair);
            rest = rest.sliced(letter.size());
            if (letter[0].unicode() < 0x80 || isEscape(letter[0]) || has(letter))
                spelled += letter;
            else if (!isScript)
                spelled += QString::asprintf("\\%06X", isPair ? QChar::surrogateToUcs4(letter[0], letter[1]) : char32_t(letter[0].unicode()));
            else
                for (const QChar unit : letter)
                    spelled += QString::asprintf("\\u%04X", unit.unicode());
        }
    }
    return spelled + text.sliced(done);
}

QByteArray PageCharset::encodeAll(QStringView text) const
{
    const QByteArray bytes = toBytes(text);
    if (isUtf16(m_codePage) || (std::ranges::none_of(text, isEscape) && toText(bytes) == text))
        return bytes;
    const bool isPair = text.size() == 2 && text[0].isHighSurrogate();
    if (text.size() == 1 && isEscape(text[0]))
        return QByteArray(1, char(text[0].unicode()));
    if (!m_isPage && (text.size() == 1 || isPair))
        throw Exception(tr("\"%1\" can't be saved in this file: its character set, %2, doesn't have it.").arg(text, GetCharsetName(m_codePage)));
    if (text.size() == 1 || isPair)
        return "&#" + QByteArray::number(isPair ? QChar::surrogateToUcs4(text[0], text[1]) : text[0].unicode()) + ';';
    const qsizetype middle = text.size() / 2 + (text[text.size() / 2].isLowSurrogate() && text.size() > 2);
    return encodeAll(text.first(middle)) + encodeAll(text.sliced(middle));
}

} // namespace zqSourceEdit

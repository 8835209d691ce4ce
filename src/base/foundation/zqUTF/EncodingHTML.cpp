/*
 * Finds out a web page's encoding, turns its bytes into text and writes the text back as bytes. A
 * small reader, built for bytes and UTF-16 text alike, scans the markup for a declared charset.
 * GetHtmlCodePage weighs that against the byte-order mark, the caller's code page and, if the
 * settings ask for it, the bytes themselves. HtmlPageToUnicode or SetNewData has to fill the
 * object before UnicodeToHtmlPage can write. m_metaCharset keeps the name as the page wrote it and
 * m_charset the name in force; replaceHtmlCharset uses both to decide whether the declaration in
 * the text must change.
 */
#include "zqUTF/EncodingHTML.h"
#include "platform/objects/Exception.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/CodePages.h"
#include "zqUTF/Converting.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUTF/TextFiles.h"
#include "zqUTF/WindowsUTF.h"
#include <QIODevice>
#include <QRegularExpression>
#include <QStringDecoder>

namespace zqUTF {

// The declarations are looked for in bytes and in text, case-insensitively and in time that grows with the page only.
namespace {

// Goes through quint8, as a signed char of 0x80 or more would otherwise become a value like
// 0xFFE9.
char16_t unit(char c) { return quint8(c); }
char16_t unit(QChar c) { return c.unicode(); }
bool isBlank(char16_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool isLetter(char16_t c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
bool isNameSign(char16_t c) { return isLetter(c) || (c >= '0' && c <= '9'); }

// A cursor over a page that isn't copied: the views it hands out point into the page and live no
// longer than it does.
template<class View>
struct Reader
{
    View text;
    qsizetype at = 0;

    // Gives 0 behind the end, so callers may look ahead without a check. A zero in the page looks
    // the same; only atEnd() tells them apart.
    char16_t next() const { return at < text.size() ? unit(text[at]) : 0; }
    // Moves on only when the whole word matches; after a mismatch the reader stands where it was,
    // so callers can try one word after another.
    bool skip(const char *lowerCase)
    {
        qsizetype end = at;
        for (; *lowerCase; ++lowerCase, ++end) {
            if (end == text.size())
                return false;
            const char16_t c = unit(text[end]);
            // Only A to Z are folded. Setting the bit on every sign would turn a carriage return
            // (0x0D) into "-" (0x2D) and find comments where none are.
            if ((c >= 'A' && c <= 'Z' ? c | 0x20 : c) != *lowerCase)
                return false;
        }
        at = end;
        return true;
    }
    bool atEnd() const { return at >= text.size(); }
    template<class Condition>
    View takeUntil(Condition ends)
    {
        const qsizetype start = at;
        while (!atEnd() && !ends(next()))
            ++at;
        return text.sliced(start, at - start);
    }
    void skipBlanks()
    {
        takeUntil([](char16_t c) { return !isBlank(c); });
    }
    // Stops behind the word.
    bool find(const char *lowerCase)
    {
        // Without a match the reader ends up at the end of the page, which is how an unclosed
        // comment or script swallows the rest.
        for (; !atEnd(); ++at) {
            if (skip(lowerCase))
                return true;
        }
        return false;
    }
    bool skipTagName(const char *lowerCase)
    {
        // Tries on a copy, so that "metadata" isn't taken for "meta" and leaves the reader
        // unmoved.
        Reader behind = *this;
        if (!behind.skip(lowerCase) || !(isBlank(behind.next()) || behind.next() == '/' || behind.next() == '>'))
            return false;
        at = behind.at;
        return true;
    }
    // The value in quotes, or up to a blank or the given sign. Nothing when the quote isn't closed.
    View takeValue(char16_t end)
    {
        skipBlanks();
        // The quote must be noted before skip() moves past it, since only the same sign closes the
        // value: "it's" in double quotes stays whole.
        const char16_t quote = next();
        if (!skip("\"") && !skip("'"))
            return takeUntil([&](char16_t c) { return isBlank(c) || c == end; });
        const View value = takeUntil([&](char16_t c) { return c == quote; });
        if (atEnd())
            return {};
        ++at;
        return value;
    }
    // False at the end of the tag.
    bool takeAttribute(View &name, View &value)
    {
        takeUntil([](char16_t c) { return !isBlank(c) && c != '/'; });
        if (atEnd() || next() == '>')
            return false;
        // The first sign belongs to the name whatever it is, even "=". Each call thus moves on by
        // at least one sign, and the loops over attributes come to an end.
        const qsizetype start = at++;
        takeUntil([](char16_t c) { return isBlank(c) || c == '=' || c == '/' || c == '>'; });
        name = text.sliced(start, at - start);
        skipBlanks();
        value = skip("=") ? takeValue('>') : View();
        return true;
    }
};

template<class View>
bool equals(View text, const char *lowerCase)
{
    Reader<View> reader{text};
    return reader.skip(lowerCase) && reader.atEnd();
}

template<class View>
View charsetOfContentType(View content)
{
    // A "charset" without "=" behind it is passed over and the search goes on. From "text/html;
    // charset=utf-8; x" this takes "utf-8".
    for (Reader<View> reader{content}; reader.find("charset");) {
        reader.skipBlanks();
        if (reader.skip("="))
            return reader.takeValue(';');
    }
    return {};
}

// Of two attributes of one name the first counts.
template<class View>
View charsetOfMeta(Reader<View> &reader)
{
    // An attribute that is present but empty still fills its optional, so an empty charset keeps
    // the content attribute from being asked.
    std::optional<View> charset, content, header;
    for (View name, value; reader.takeAttribute(name, value);) {
        auto *known = equals(name, "charset") ? &charset : equals(name, "content") ? &content : equals(name, "http-equiv") ? &header : nullptr;
        if (known && !*known)
            *known = value;
    }
    if (!charset && content && header && equals(*header, "content-type"))
        charset = charsetOfContentType(*content);
    // takeAttribute stops either on ">" or at the end of the page. In the second case the tag was
    // never closed and its name doesn't count.
    return charset && !reader.atEnd() ? charset->trimmed() : View();
}

// The HTML standard's prescan. Its result is a view into the page: the first name that is known, else the first at all.
template<class View>
View prescan(View page, bool skipsScripts)
{
    static const char *const textTags[][2] = {{"<script", "</script"}, {"<style", "</style"}, {"<title", "</title"}, {"<textarea", "</textarea"}};
    View unknown;
    for (Reader<View> reader{page}; reader.takeUntil([](char16_t c) { return c == '<'; }), !reader.atEnd();) {
        if (reader.skip("<!--")) {
            reader.at -= 2; // "<!-->" is a whole comment
            reader.find("-->");
        } else if (reader.skipTagName("<meta")) {
            const View name = charsetOfMeta(reader);
            if (GetCodePage(name))
                return name;
            if (unknown.isEmpty() && !name.isEmpty() && isNameSign(unit(name[0]))) // "<?php" and "{{" become one on the server
                unknown = name;
        } else {
            // Tested on a copy, because the lines below read the same tag again from its "<".
            const auto textTag = std::find_if(std::begin(textTags), std::end(textTags), [&](const auto &tag) { return Reader(reader).skipTagName(tag[0]); });
            // The reader stands on "<" here, so the second skip always succeeds and merely steps
            // over it; isEndTag is true for "</" alone.
            const bool isEndTag = reader.skip("</") || !reader.skip("<");
            if (isLetter(reader.next())) {
                reader.takeUntil([](char16_t c) { return isBlank(c) || c == '>'; });
                // Reads the attributes one by one, so that a "<" or ">" within a quoted value
                // neither starts nor ends a tag.
                for (View name, value; reader.takeAttribute(name, value);) {}
            } else if (isEndTag || reader.next() == '!' || reader.next() == '?') {
                reader.find(">");
            }
            // Leaps to the matching end tag. If there is none, find() runs to the end of the page
            // and the scan is over, which is one reason for the second pass in declaration().
            if (skipsScripts && textTag != std::end(textTags) && reader.find((*textTag)[1]))
                reader.find(">");
        }
    }
    return unknown;
}

template<class View>
View charsetOfXml(View page)
{
    Reader<View> reader{page};
    if (reader.skip("<?xml")) {
        for (View name, value; reader.takeAttribute(name, value);) {
            if (equals(name, "encoding"))
                return value.trimmed();
        }
    }
    return {};
}

// Browsers prefer a real tag to one that a script or a title only quotes, and either to the first line of XHTML.
template<class View>
View declaration(View page)
{
    // The second pass, which also looks into scripts and titles, covers the first 1024 units only.
    // The XML line is asked last, when neither pass brought a name, not even an unknown one.
    View name = prescan(page, true);
    if (name.isEmpty())
        name = prescan(page.first(std::min<qsizetype>(page.size(), 1024)), false);
    return name.isEmpty() ? charsetOfXml(page) : name;
}

bool isUtf16(quint16 codePage) { return codePage == 1200 || codePage == 1201; }

// A page cut off within its last character is UTF-8 all the same.
bool isUtf8(QByteArrayView page)
{
    QStringDecoder decoder(QStringDecoder::Utf8);
    const QString text = decoder(page);
    // A sequence cut off at the end is kept back by the decoder and is no error. Text of fewer
    // units than the page has bytes proves a multi-byte character: "é" is 2 bytes and 1 unit.
    // Plain ASCII keeps its length and gives false.
    return !decoder.hasError() && text.size() < page.size();
}

} // namespace

QByteArrayView DeclaredCharset(QByteArrayView page) { return declaration(page); }
QStringView DeclaredCharset(QStringView page) { return declaration(page); }

bool IsUtf8Despite(quint16 declared, QByteArrayView page)
{
    // Tells whether the declared set is single-byte and brings the character back unchanged from a
    // round trip.
    const auto has = [declared](QChar c) {
        return GetMaxCharSize(declared) == 1 && StringToUnicode(UnicodeToString(QStringView(&c, 1), declared), declared) == c;
    };
    QString beyond; // ASCII
    // True at the first letter that the declared set has as well, or at the third different unit
    // beyond ASCII. A page declared as 1252 with the bytes C3 A9 reads as "é", a letter which that
    // set has, so one is enough; a pair of curly quotes alone is not.
    for (const QChar c : declared != 65001 && page.isValidUtf8() ? Utf8ToUnicode(page) : QString()) {
        if (c.unicode() >= 0x80 && !beyond.contains(c) && ((beyond += c).size() > 2 || (c.isLetter() && has(c))))
            return true;
    }
    return false;
}

QString THtmlEncoding::GetUnicodeHtmlCharset(QStringView page)
{
    // Leaves m_metaCharset alone when nothing is declared.
    const QString name = declaration(page).toString();
    if (!name.isEmpty())
        m_metaCharset = name;
    return name;
}

QString THtmlEncoding::GetHtmlCharset(QByteArrayView page)
{
    m_metaCharset = QString::fromUtf8(declaration(page));
    if (isUtf16(zqUTF::GetCodePage(m_metaCharset))) // what can be read byte by byte isn't UTF-16, whatever it says
        return QStringLiteral("utf-8");
    if (!m_metaCharset.isEmpty())
        return m_metaCharset;
    // Markup in UTF-16 has a zero in every ASCII character, which is why the byte scan above found
    // nothing. The text is tried as little-endian first, then with its bytes swapped.
    if (!page.contains('\0'))
        return {};
    QString text = CopyBufferToUnicode(page);
    if (!GetUnicodeHtmlCharset(text).isEmpty())
        return QStringLiteral("unicode");
    UnicodeChangeEndian(text);
    return GetUnicodeHtmlCharset(text).isEmpty() ? QString() : QStringLiteral("unicodeFFFE");
}

// Goes from the surest sign to the weakest: UTF-16, UTF-8, an alphabet of its own, and last the
// system's Latin code page, which counts only if the bytes fit it.
quint16 THtmlEncoding::StatisticCharset(QByteArrayView page) const
{
    const TStatisticCharset guess = GetStatisticCharset(page);
    if (guess == scUtf16LE || guess == scUtf16BE)
        return guess == scUtf16LE ? 1200 : 1201;
    if (isUtf8(page))
        return 65001;
    if (const quint16 codePage = CodePageOfAlphabet(page.toByteArray()))
        return codePage;
    // Turkey's set differs from Western Europe's in the Icelandic letters alone, where that of the Baltic has "š" and "ž". Central Europe's has
    // letters where that has signs, and Hungary's "ő" for Portugal's "õ"; below A0 only that of Windows has any.
    static const QRegularExpression centralEuropean(QStringLiteral(R"([A-Za-z][\x9A\x9E\xB3\xB9\xBA\xBF][A-Za-z]|\xF5)")),
        baltic(QStringLiteral(R"([\xF0\xFE])"));
    const quint16 own = LatinCodePage();
    // Makes each byte a character of the same number, so the expressions above match byte values.
    const QString bytes = QString::fromLatin1(page);
    // With 1250 as the system's own, a byte from 80 to 9F decides for it; without one the page is
    // taken for 28592.
    if (own == 1250 && bytes.contains(centralEuropean))
        return std::ranges::any_of(page, [](char c) { return quint8(c) >= 0x80 && quint8(c) < 0xA0; }) ? own : 28592;
    return own == 1254 || (own == 1257 && bytes.contains(baltic)) ? own : m_defaultCodePage;
}

quint16 THtmlEncoding::GetHtmlCodePage(QByteArrayView page, quint16 forced)
{
    // The mark beats the declaration, and the caller's code page counts only where there is no
    // mark. The test for UTF-8 is left out when that code page is used.
    const TSignature mark = DetectSignature(page);
    m_hasMark = mark > sgUnknown;
    m_charset = GetHtmlCharset(page);
    const quint16 declared = zqUTF::GetCodePage(m_charset);
    quint16 codePage = mark == sgUTF8 ? 65001 : mark == sgUTF16BigEndian ? 1201 : mark == sgUTF16LittleEndian ? 1200 : declared;
    if (forced && !m_hasMark) // a server says the same of all its pages
        codePage = forced;
    else if (Settings.UsesStatUnicode && IsUtf8Despite(codePage, page))
        codePage = 65001;
    if (!codePage || IsPrivateIECodePage(codePage))
        codePage = Settings.UsesStatUnicode ? StatisticCharset(page) : m_defaultCodePage;
    // The page's own spelling stays when its code page is the one used. If it says windows-1252
    // but the bytes are UTF-8, m_charset becomes the preferred name of 65001, while m_metaCharset
    // still holds the old one.
    if (declared != codePage)
        m_charset = GetCharsetName(codePage);
    return codePage;
}

void THtmlEncoding::HtmlPageToUnicode(QIODevice *source, quint16 codePage)
{
    // A sequential device can't be rewound and is read from where it stands.
    if (source && (source->isSequential() || source->seek(0)))
        HtmlPageToUnicode(source->readAll(), codePage);
    else
        SetError(QStringLiteral("Source Stream is NIL (InputStream = NIL)"));
}

void THtmlEncoding::HtmlPageToUnicode(const QByteArray &page, quint16 codePage)
{
    // Must come before GetHtmlCodePage, which sets the names that this clears. m_data is filled
    // last, so a conversion that throws leaves the object cleared.
    ClearData();
    ClearErrorData();
    m_codePage = GetHtmlCodePage(page, codePage);
    QString text = isUtf16(m_codePage) ? CopyBufferToUnicode(page) : StringToUnicode(page, m_codePage);
    // The swap comes before the mark is removed, as the mark is recognised only in the right
    // order.
    if (m_codePage == 1201)
        UnicodeChangeEndian(text);
    DeleteUnicodeSignature(text);
    if (Settings.ConvertAmpersand)
        text = DecodeAmpersand(text);
    if (Settings.Normalization != nmNone)
        text = Settings.Normalization == nmComposite ? UnicodeComposite(text) : UnicodePreComposed(text);
    if (!m_metaCharset.isEmpty()) {
        // replaceHtmlCharset looks for m_charset in the text, so it has to be the name the page
        // wrote and not the one just worked out.
        m_charset = m_metaCharset;
        replaceHtmlCharset(text, m_codePage, rcsInput);
    }
    m_data = std::move(text);
}

void THtmlEncoding::UnicodeToHtmlPage(QIODevice *target, quint16 codePage, TEncodeAmpersand mode)
{
    if (HasError())
        return;
    if (!m_data)
        return SetError(QStringLiteral("(HtmlData = NIL)"));
    if (!target)
        return SetError(QStringLiteral("Destination Stream is NIL (OutputStream = NIL)"));
    // m_codePage is 0 after SetNewData with a text that declares nothing known; then the default
    // is used.
    if (!codePage)
        codePage = m_codePage ? m_codePage : m_defaultCodePage;
    // Works on a copy: the stored text and its declaration stay as they are, and the page can be
    // written again in another code page.
    QString text = GetUnicodeData();
    replaceHtmlCharset(text, codePage, rcsOutput);
    QString failure;
    try {
        // The mark has to be in place before the bytes are swapped below, so that it is swapped
        // with them. A page that gets a mark is not given character references.
        if (m_hasMark && (isUtf16(codePage) || codePage == 65001))
            AddUnicodeSignature(text);
        else if (mode != eaNone)
            text = EncodeAmpersand(text, codePage, mode == eaDecimal);
        if (codePage == 1201)
            UnicodeChangeEndian(text);
        const QByteArray bytes = isUtf16(codePage) ? CopyBufferToAnsi(text) : UnicodeToString(text, codePage);
        if (!target->seek(0) || target->write(bytes) != bytes.size())
            failure = target->errorString();
    } catch (const Exception &error) {
        failure = error.text();
    }
    if (!failure.isEmpty())
        SetError(QStringLiteral("Error writing to OutputStream: %1").arg(failure));
}

// Unlike UnicodeToHtmlPage it lets the engine's exceptions through, and it gives nothing for
// UTF-16.
QByteArray THtmlEncoding::GetCodePageData(quint16 codePage)
{
    QString text = GetUnicodeData();
    replaceHtmlCharset(text, codePage, rcsGetData);
    return UnicodeToString(text, codePage);
}

void THtmlEncoding::SetNewData(const QString &text)
{
    // An earlier error blocks new text until it is cleared, as reading a page does.
    if (HasError())
        return;
    ClearData();
    m_charset = GetUnicodeHtmlCharset(text);
    m_codePage = zqUTF::GetCodePage(m_charset);
    // Has to be noted before the mark is deleted from the stored text.
    m_hasMark = text.startsWith(LittleEndianMark);
    m_data = text;
    DeleteUnicodeSignature(*m_data);
}

void THtmlEncoding::ClearData()
{
    m_data.reset();
    m_charset.clear();
    m_metaCharset.clear();
    m_codePage = 0;
}

void THtmlEncoding::replaceHtmlCharset(QString &text, quint16 codePage, TReplaceCharsetStatus action)
{
    if (m_metaCharset.isEmpty() || !Settings.ReplaceCharset || codePage == zqUTF::GetCodePage(m_charset))
        return;
    const QString name = GetCharsetName(codePage);
    // The handler is asked last, so it hears only of rewrites that nothing else has ruled out.
    if (name.isEmpty() || m_charset.isEmpty() || (OnReplaceCharset && !OnReplaceCharset(*this, codePage, action)))
        return;
    // The view points into the text, so the distance between the two pointers is the place to
    // replace. A declaration spelt otherwise than m_charset is left alone.
    if (const QStringView declared = declaration(QStringView(text)); declared == m_charset)
        text.replace(declared.data() - text.constData(), declared.size(), name);
    // On output the name stays, since it still describes the stored text.
    if (action == rcsInput || action == rcsSetData)
        m_charset = name;
}

QString PageToUnicode(const QByteArray &page, const QString &serverCharset)
{
    THtmlEncoding encoding(1252);
    encoding.SetUsesStatUnicode(true);
    encoding.SetReplaceCharset(false);
    try {
        // A server name that GetCodePage doesn't know gives 0, and then the page decides for
        // itself.
        encoding.HtmlPageToUnicode(page, GetCodePage(serverCharset));
    } catch (const Exception &) { // a character set that nobody knows: markup and links are ASCII in nearly all
        return QString::fromUtf8(page);
    }
    return encoding.GetUnicodeData();
}

quint16 GetHtmlCodePage(QByteArrayView page)
{
    THtmlEncoding encoding(28591);
    encoding.SetUsesStatUnicode(true);
    return encoding.GetHtmlCodePage(page);
}

quint16 GetHtmlCodePage(QIODevice *page)
{
    // Null or a device that can't be rewound gives 0; otherwise the device is left at its end.
    return page && page->seek(0) ? GetHtmlCodePage(page->readAll()) : 0;
}

bool VerifyHtmlCodePage(QIODevice *page)
{
    return ValidateCodePage(GetHtmlCodePage(page));
}

} // namespace zqUTF

#include "zqUTF/EncodingHTML.h"
#include "platform/objects/Exception.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/CodePages.h"
#include "zqUTF/Converting.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUTF/WindowsUTF.h"
#include <QIODevice>
#include <QStringDecoder>

namespace zqUTF {

// The declarations are looked for in bytes and in text, case-insensitively and in time that grows with the page only.
namespace {

char16_t unit(char c) { return quint8(c); }
char16_t unit(QChar c) { return c.unicode(); }
bool isBlank(char16_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool isNameCharacter(char16_t c)
{
    return (c >= '-' && c <= ':' && c != '/') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || c == '_' || c == '$';
}

template<class View>
struct Reader
{
    View text;
    qsizetype at = 0;

    char16_t next() const { return at < text.size() ? unit(text[at]) : 0; }
    bool skip(const char *lowerCase)
    {
        qsizetype end = at;
        for (; *lowerCase; ++lowerCase, ++end) {
            if (end == text.size())
                return false;
            const char16_t c = unit(text[end]);
            if ((c >= 'A' && c <= 'Z' ? c | 0x20 : c) != *lowerCase)
                return false;
        }
        at = end;
        return true;
    }
    bool skipBlanks()
    {
        const qsizetype start = at;
        while (isBlank(next()))
            ++at;
        return at > start;
    }
    // A value's start: an equals sign, and a quote when there is one.
    bool skipEquals()
    {
        skipBlanks();
        if (!skip("="))
            return false;
        skipBlanks();
        if (skip("\"") || skip("'"))
            skipBlanks();
        return true;
    }
    bool find(char c)
    {
        at = text.indexOf(std::remove_cv_t<typename View::value_type>(c), at);
        return at >= 0;
    }
    // Stops behind the word; the word starts with `first`.
    bool findTag(const char *lowerCase)
    {
        for (; find('<'); ++at) {
            if (skip(lowerCase))
                return true;
        }
        return false;
    }
    bool findWord(const char *lowerCase)
    {
        for (; at < text.size(); ++at) {
            if (skip(lowerCase))
                return true;
        }
        return false;
    }
};

template<class View>
struct Declaration
{
    qsizetype tag = 0;
    View name = {};
};

template<class View>
View charsetOfContentType(View tag)
{
    Reader<View> reader{tag};
    bool isContentType = false;
    while (!isContentType && reader.findWord("http-equiv"))
        isContentType = reader.skipEquals() && reader.skip("content-type");
    reader.at = 0;
    while (isContentType && reader.findWord("charset")) {
        if (!reader.skipEquals())
            continue;
        const qsizetype start = reader.at;
        while (isNameCharacter(reader.next()))
            ++reader.at;
        if (reader.at > start)
            return tag.sliced(start, reader.at - start);
    }
    return {};
}

template<class View>
Declaration<View> declaration(View page)
{
    Reader<View> reader{page};
    while (reader.findTag("<meta")) {
        const qsizetype start = reader.at;
        if (!reader.find('>'))
            break;
        const View name = isBlank(unit(page[start])) ? charsetOfContentType(page.sliced(start, reader.at - start)) : View();
        if (!name.isEmpty())
            return {start, name};
    }

    reader.at = 0;
    if (!reader.findTag("<head>"))
        return {};
    Reader<View> end{page, reader.at + 1};
    if (reader.at == page.size() || !end.findTag("</head>"))
        return {};
    reader.text = page.first(end.at);
    while (reader.findTag("<meta")) {
        const qsizetype start = reader.at;
        if (!reader.skipBlanks() || !reader.skip("charset=\""))
            continue;
        const qsizetype name = reader.at;
        if (!reader.find('"'))
            break;
        const qsizetype length = reader.at++ - name;
        reader.skipBlanks();
        reader.skip("/");
        if (length && reader.skip(">"))
            return {start, page.sliced(name, length)};
    }
    return {};
}

bool isUtf16(quint16 codePage) { return codePage == 1200 || codePage == 1201; }

// A page cut off within its last character is UTF-8 all the same.
bool isUtf8(QByteArrayView page)
{
    QStringDecoder decoder(QStringDecoder::Utf8);
    const QString text = decoder(page);
    return !decoder.hasError() && text.size() < page.size();
}

} // namespace

QString THtmlEncoding::GetUnicodeHtmlCharset(QStringView page)
{
    const QString name = declaration(page).name.toString();
    if (!name.isEmpty())
        m_metaCharset = name;
    return name;
}

QString THtmlEncoding::GetHtmlCharset(QByteArrayView page)
{
    m_metaCharset = QString::fromUtf8(declaration(page).name);
    if (!m_metaCharset.isEmpty()) // what can be read byte by byte isn't UTF-16, whatever it says
        return isUtf16(zqUTF::GetCodePage(m_metaCharset)) ? QString() : m_metaCharset;
    if (!page.contains('\0'))
        return {};
    QString text = CopyBufferToUnicode(page);
    if (!GetUnicodeHtmlCharset(text).isEmpty())
        return QStringLiteral("unicode");
    UnicodeChangeEndian(text);
    return GetUnicodeHtmlCharset(text).isEmpty() ? QString() : QStringLiteral("unicodeFFFE");
}

quint16 THtmlEncoding::StatisticCharset(QByteArrayView page) const
{
    const TStatisticCharset guess = GetStatisticCharset(page);
    if (guess == scUtf16LE || guess == scUtf16BE)
        return guess == scUtf16LE ? 1200 : 1201;
    return isUtf8(page) ? 65001 : m_defaultCodePage;
}

quint16 THtmlEncoding::GetHtmlCodePage(QByteArrayView page, quint16 forced)
{
    const TSignature mark = DetectSignature(page);
    m_hasMark = mark > sgUnknown;
    m_charset = GetHtmlCharset(page);
    const quint16 declared = zqUTF::GetCodePage(m_charset);
    quint16 codePage = mark == sgUTF8 ? 65001 : mark == sgUTF16BigEndian ? 1201 : mark == sgUTF16LittleEndian ? 1200 : declared;
    if (forced)
        codePage = forced;
    if (!codePage || IsPrivateIECodePage(codePage))
        codePage = Settings.UsesStatUnicode ? StatisticCharset(page) : m_defaultCodePage;
    if (declared != codePage)
        m_charset = GetCharsetName(codePage);
    return codePage;
}

void THtmlEncoding::HtmlPageToUnicode(QIODevice *source, quint16 codePage)
{
    if (source && (source->isSequential() || source->seek(0)))
        HtmlPageToUnicode(source->readAll(), codePage);
    else
        SetError(QStringLiteral("Source Stream is NIL (InputStream = NIL)"));
}

void THtmlEncoding::HtmlPageToUnicode(const QByteArray &page, quint16 codePage)
{
    ClearData();
    ClearErrorData();
    m_codePage = GetHtmlCodePage(page, codePage);
    QString text = isUtf16(m_codePage) ? CopyBufferToUnicode(page) : StringToUnicode(page, m_codePage);
    if (m_codePage == 1201)
        UnicodeChangeEndian(text);
    DeleteUnicodeSignature(text);
    if (Settings.ConvertAmpersand)
        text = DecodeAmpersand(text);
    if (Settings.Normalization != nmNone)
        text = Settings.Normalization == nmComposite ? UnicodeComposite(text) : UnicodePreComposed(text);
    if (!m_metaCharset.isEmpty()) {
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
    if (!codePage)
        codePage = m_codePage ? m_codePage : m_defaultCodePage;
    QString text = GetUnicodeData();
    replaceHtmlCharset(text, codePage, rcsOutput);
    QString failure;
    try {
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

QByteArray THtmlEncoding::GetCodePageData(quint16 codePage)
{
    QString text = GetUnicodeData();
    replaceHtmlCharset(text, codePage, rcsGetData);
    return UnicodeToString(text, codePage);
}

void THtmlEncoding::SetNewData(const QString &text)
{
    if (HasError())
        return;
    ClearData();
    m_charset = GetUnicodeHtmlCharset(text);
    m_codePage = zqUTF::GetCodePage(m_charset);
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
    if (name.isEmpty() || m_charset.isEmpty() || (OnReplaceCharset && !OnReplaceCharset(*this, codePage, action)))
        return;
    const Declaration<QStringView> declared = declaration(QStringView(text));
    const qsizetype place = declared.tag ? text.indexOf(m_charset, declared.tag) : -1;
    if (place >= 0)
        text.replace(place, m_charset.size(), name);
    if (action == rcsInput || action == rcsSetData)
        m_charset = name;
}

quint16 GetHtmlCodePage(QByteArrayView page)
{
    THtmlEncoding encoding(28591);
    encoding.SetUsesStatUnicode(true);
    return encoding.GetHtmlCodePage(page);
}

quint16 GetHtmlCodePage(QIODevice *page)
{
    return page && page->seek(0) ? GetHtmlCodePage(page->readAll()) : 0;
}

bool VerifyHtmlCodePage(QIODevice *page)
{
    return ValidateCodePage(GetHtmlCodePage(page));
}

} // namespace zqUTF

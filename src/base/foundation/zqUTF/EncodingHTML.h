#pragma once
// A web page between its bytes and text: finds out the encoding, converts, and keeps the page's own declaration true.
#include "zqUTF/UtfClasses.h"
#include <QByteArray>
#include <functional>
#include <optional>

class QIODevice;

namespace zqUTF {

enum TNormalizationForm { nmNone, nmComposite, nmPreComposed };
enum TEncodeAmpersand { eaNone, eaHex, eaDecimal };
enum TReplaceCharsetStatus { rcsUnknown, rcsInput, rcsOutput, rcsGetData, rcsSetData }; // why a declaration is rewritten

struct TEncodingSettings
{
    bool ConvertAmpersand = false; // decode character references when reading
    TNormalizationForm Normalization = nmNone;
    bool UsesStatUnicode = false;  // look at the bytes when the page declares nothing
    bool ReplaceCharset = true;    // rewrite the page's declaration
};

// The code page that the caller gives wins over the mark at the page's start, the mark over the page's declaration, and that
// over the default. Failures are kept, not raised, except those of the conversion while reading.
class THtmlEncoding : public TErrorObject
{
public:
    explicit THtmlEncoding(quint16 defaultCodePage) : m_defaultCodePage(defaultCodePage) {}
    virtual ~THtmlEncoding() = default;

    void HtmlPageToUnicode(QIODevice *source, quint16 codePage = 0); // 0: find out
    void HtmlPageToUnicode(const QByteArray &page, quint16 codePage = 0);
    void UnicodeToHtmlPage(QIODevice *target, quint16 codePage = 0, TEncodeAmpersand mode = eaNone); // 0: the page's own

    QString GetUnicodeData() const { return HasError() ? QString() : m_data.value_or(QString()); } // without a mark
    QByteArray GetUtf8Data() const { return GetUnicodeData().toUtf8(); }
    QByteArray GetCodePageData(quint16 codePage);
    void SetNewData(const QString &text);
    void ClearData();
    bool GetClearedFlag() const { return !m_data; }

    quint16 GetCodePage() const { return m_codePage; }
    bool GetHasMark() const { return m_hasMark; }
    const QString &GetCharset() const { return m_charset; }         // the name of the code page in use
    const QString &GetMetaCharset() const { return m_metaCharset; } // as the page writes it
    bool GetHasMetaTag() const { return !m_metaCharset.isEmpty(); }

    QString GetHtmlCharset(QByteArrayView page); // the declared name, also of UTF-16 without a mark ("unicode", "unicodeFFFE")
    QString GetUnicodeHtmlCharset(QStringView page);
    quint16 GetHtmlCodePage(QByteArrayView page, quint16 forced = 0);
    quint16 StatisticCharset(QByteArrayView page) const;

    TEncodingSettings Settings;
    void SetConvertAmpersand(bool on) { Settings.ConvertAmpersand = on; }
    void SetTypeNormalization(TNormalizationForm form) { Settings.Normalization = form; }
    void SetUsesStatUnicode(bool on) { Settings.UsesStatUnicode = on; }
    void SetReplaceCharset(bool on) { Settings.ReplaceCharset = on; }

    // Asked before each rewrite of the declaration; false leaves it as it is.
    std::function<bool(THtmlEncoding &sender, quint16 newCodePage, TReplaceCharsetStatus action)> OnReplaceCharset;

private:
    void replaceHtmlCharset(QString &text, quint16 codePage, TReplaceCharsetStatus action);

    std::optional<QString> m_data;
    QString m_charset, m_metaCharset;
    quint16 m_defaultCodePage, m_codePage = 0;
    bool m_hasMark = false;
};

// A page from the web: by its mark, what the server says, what it declares, else by its bytes.
QString PageToUnicode(const QByteArray &page, const QString &serverCharset = {});

// The name in the page itself: the first that is known, else the first at all.
QByteArrayView DeclaredCharset(QByteArrayView page);
QStringView DeclaredCharset(QStringView page);

// Old templates still declare their set when the pages have long been saved as UTF-8, as the server tells browsers. Of pages in
// windows-1250 one with "SPÓŁKA" alone looks like that, too, but for a letter that this set doesn't have.
bool IsUtf8Despite(quint16 declared, QByteArrayView page);

quint16 GetHtmlCodePage(QByteArrayView page); // 28591 when nothing tells
quint16 GetHtmlCodePage(QIODevice *page);
bool VerifyHtmlCodePage(QIODevice *page); // can the suite convert it?

} // namespace zqUTF

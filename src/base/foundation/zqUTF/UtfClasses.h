#pragma once
// What the system would say about a code page, for lists and previews.
#include <QString>

namespace zqUTF {

struct CodePageRow;

// Keeps its last error instead of raising it.
class TErrorObject
{
public:
    bool HasError() const { return !m_error.isEmpty(); }
    const QString &GetErrorText() const { return m_error; }
    void ClearErrorData() { m_error.clear(); }
    void SetError(const QString &text);
    void CopyErrorMsg(const TErrorObject &other); // unless there is one already

private:
    QString m_error;
};

class TWinCharsetInfo : public TErrorObject
{
public:
    TWinCharsetInfo() = default;
    explicit TWinCharsetInfo(quint16 codePage) { SetCodePage(codePage); }
    explicit TWinCharsetInfo(const QString &charset) { SetCharsetName(charset); }

    void SetCodePage(quint16 codePage);
    void SetCharsetName(const QString &name);

    // 0 or empty while there is an error; the GDI character set is 255 then.
    quint16 GetCodePage() const;
    quint16 GetFamilyCodePage() const;
    QString GetCharsetName() const;
    QString GetCharsetDescription() const;
    QString GetFixedWidthFont() const;
    QString GetProportionalFont() const;
    quint8 GetGDICharset() const;

private:
    const CodePageRow *row() const { return HasError() ? nullptr : m_row; }
    const CodePageRow *m_row = nullptr;
};

} // namespace zqUTF

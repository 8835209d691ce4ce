#pragma once
// A page between its bytes and text so that nothing is lost: what isn't edited has the same bytes again.
#include <QString>

namespace zqSourceEdit {

class PageCharset
{
public:
    PageCharset() = default; // UTF-8
    // Its own: by its mark, else by what it declares, unless its bytes are plainly UTF-8, else by these. A script or a
    // list is no page.
    explicit PageCharset(const QByteArray &page, bool isPage = true);

    // Bytes that mean nothing in the character set are characters from U+EF00 on.
    QString decode(const QByteArray &page) const;
    // What the character set lacks becomes "&#1078;", in a page's scripts "\u0436"; for files that are no pages it throws. A page that
    // declares another one than before is written in that.
    QByteArray encode(QString text, bool correctsDeclaration = true) const; // an unknown one becomes the right one
    bool isGuessed() const { return m_isGuessed; } // the page declares a character set that nobody knows

private:
    QString toText(QByteArrayView bytes) const;
    QByteArray toBytes(QStringView text) const;
    QString decodeAll(QByteArrayView bytes) const;
    QByteArray encodeAll(QStringView text) const;
    bool has(QStringView text) const { return toText(toBytes(text)) == text; }
    QString withSpelledCode(const QString &text) const;

    quint16 m_codePage = 65001, m_declared = 0;
    QByteArray m_mark;
    bool m_isGuessed = false, m_isPage = true;
};

} // namespace zqSourceEdit

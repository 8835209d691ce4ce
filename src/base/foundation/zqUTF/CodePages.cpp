/*
 * Answers questions about code pages and charset names. Names are looked up in a hash built from
 * the code page table, while sizes and preferred names come from the table's rows. Descriptions,
 * fonts, families and GDI charsets are passed on to a short-lived TWinCharsetInfo.
 */
#include "zqUTF/CodePages.h"
#include "zqUTF/CodePageTable.h"
#include "zqUTF/UtfClasses.h"
#include "zqUTF/WindowsUTF.h"
#include <QHash>

namespace zqUTF {

static const QHash<QByteArray, quint16> &aliases()
{
    // Built once, on the first call, and only read afterwards. A name listed in several rows ends
    // up with the last of them.
    static const auto all = [] {
        QHash<QByteArray, quint16> codePages;
        for (const CodePageRow &row : codePageTable()) {
            for (const QByteArray &name : QByteArray(row.names).toLower().split(' '))
                codePages.insert(name, row.codePage);
        }
        codePages.remove("");
        return codePages;
    }();
    return all;
}

quint16 GetCodePage(QByteArrayView charset)
{
    // Letter case doesn't matter, and an unknown name gives 0.
    return aliases().value(charset.toByteArray().toLower());
}

quint16 GetCodePage(QStringView charset)
{
    return GetCodePage(QByteArrayView(charset.toUtf8()));
}

QString GetCharsetName(quint16 codePage)
{
    const CodePageRow *row = codePageRow(codePage);
    return row ? QString::fromLatin1(row->names).section(u' ', 0, 0).toLower() : QString();
}

quint16 GetFamilyCodePage(quint16 codePage)
{
    return TWinCharsetInfo(codePage).GetFamilyCodePage();
}

QString GetDescription(quint16 codePage)
{
    return TWinCharsetInfo(codePage).GetCharsetDescription();
}

QString GetDescription(const QString &charset)
{
    return TWinCharsetInfo(charset).GetCharsetDescription();
}

quint8 GetGDICharset(quint16 codePage)
{
    return TWinCharsetInfo(codePage).GetGDICharset();
}

QString GetFixedWidthFont(quint16 codePage)
{
    return TWinCharsetInfo(codePage).GetFixedWidthFont();
}

QString GetProportionalFont(quint16 codePage)
{
    return TWinCharsetInfo(codePage).GetProportionalFont();
}

char GetDefaultChar(quint16 codePage)
{
    // Asks how the code page itself writes a question mark. Unless that is exactly one byte, the
    // plain '?' is returned.
    const QByteArray mark = WinUnicodeToString(u"?", codePage);
    return mark.size() == 1 ? mark[0] : '?';
}

int GetMaxCharSize(quint16 codePage)
{
    const CodePageRow *row = codePageRow(codePage);
    return row ? row->charSize : 0;
}

std::vector<TCodePageInfo> GetInstalledCodePage()
{
    std::vector<TCodePageInfo> found;
    for (const CodePageRow &row : codePageTable()) {
        // Leaves out rows that have no character size or no name to show.
        if (row.charSize && *row.names)
            found.push_back({row.codePage, GetDescription(row.codePage)});
    }
    return found;
}

bool IsCodePageInstall(quint16 codePage)
{
    return WinValidateCodePage(codePage);
}

} // namespace zqUTF

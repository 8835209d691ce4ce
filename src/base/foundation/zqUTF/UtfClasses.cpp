/*
 * Describes a code page by one row of the code page table: its charset name, family, fonts and GDI
 * character set. The setters look the row up, by number or by charset name, and either keep it or
 * record an error. The getters reach it through row(), which is null while an error stands, so a
 * failed lookup hides the row found before. Each setter clears the old error first, so an object
 * can be used again after a failure.
 */
#include "zqUTF/UtfClasses.h"
#include "platform/objects/Text.h"
#include "zqUTF/CodePages.h"
#include "zqUTF/CodePageTable.h"

namespace zqUTF {

void TErrorObject::SetError(const QString &text)
{
    // An empty text is ignored, so an error can't be wiped out this way; ClearErrorData() does
    // that.
    if (!text.isEmpty())
        m_error = text;
}

void TErrorObject::CopyErrorMsg(const TErrorObject &other)
{
    if (!HasError())
        m_error = other.m_error;
}

struct Family
{
    quint16 codePage;
    quint8 gdiCharset;
    const char *name;
};

// A code page that isn't listed, 1252 included, falls through to Western European.
static Family family(quint16 codePage)
{
    static const Family families[] = {
        {874, 222, "Thai"}, {932, 128, "Japanese"}, {936, 134, "Chinese Simplified"}, {949, 129, "Korean"},
        {950, 136, "Chinese Traditional"}, {1200, 0, "Unicode"}, {1250, 238, "Central European"}, {1251, 204, "Cyrillic"},
        {1253, 161, "Greek"}, {1254, 162, "Turkish"}, {1255, 177, "Hebrew"}, {1256, 178, "Arabic"}, {1257, 186, "Baltic"},
        {1258, 163, "Vietnamese"}, {57002, 0, "Indian"},
    };
    for (const Family &one : families) {
        if (one.codePage == codePage)
            return one;
    }
    return {1252, 0, "Western European"};
}

void TWinCharsetInfo::SetCodePage(quint16 codePage)
{
    ClearErrorData();
    // A row without names counts as not found, since GetCharsetName() takes its answer from them.
    if (const CodePageRow *found = codePageRow(codePage); found && *found->names)
        m_row = found;
    else
        SetError(QStringLiteral("The arguments are invalid, or the information is not found for the required code page (%1) "
                                "(TWinCharsetInfo.SetCodePage)").arg(codePage));
}

void TWinCharsetInfo::SetCharsetName(const QString &name)
{
    ClearErrorData();
    if (const CodePageRow *found = codePageRow(zqUTF::GetCodePage(name)))
        m_row = found;
    else
        SetError(QStringLiteral("Error GetCharsetInfo (Charset=%1) (TWinCharsetInfo.SetCharsetName)!").arg(name));
}

quint16 TWinCharsetInfo::GetCodePage() const
{
    return row() ? m_row->codePage : 0;
}

quint16 TWinCharsetInfo::GetFamilyCodePage() const
{
    return row() ? m_row->family : 0;
}

QString TWinCharsetInfo::GetCharsetName() const
{
    return row() ? QString::fromLatin1(m_row->names).section(u' ', 0, 0) : QString();
}

QString TWinCharsetInfo::GetCharsetDescription() const
{
    if (!row())
        return {};
    static const struct { quint16 first, last; const char *maker; } kinds[] = {
        {437, 437, "DOS"}, {708, 869, "DOS"}, {874, 874, "Windows"}, {932, 950, "Windows"}, {1250, 1258, "Windows"},
        {10000, 10082, "Mac"}, {28591, 28605, "ISO"},
    };
    // Stays the answer for pages outside the ranges above. Page 28595 with family 1251 gives
    // "Cyrillic (ISO)" before translation.
    QString kind = GetCharsetName();
    for (const auto &one : kinds) {
        if (m_row->codePage >= one.first && m_row->codePage <= one.last)
            kind = QLatin1String(one.maker);
    }
    return QStringLiteral("%1 (%2)").arg(tr(family(m_row->family).name), kind);
}

QString TWinCharsetInfo::GetFixedWidthFont() const
{
    return row() ? QStringLiteral("monospace") : QString();
}

QString TWinCharsetInfo::GetProportionalFont() const
{
    return row() ? QStringLiteral("sans-serif") : QString();
}

quint8 TWinCharsetInfo::GetGDICharset() const
{
    // 0 also comes from an object that was never given a code page, as it has neither row nor
    // error.
    return row() ? family(m_row->family).gdiCharset : HasError() ? 255 : 0;
}

} // namespace zqUTF

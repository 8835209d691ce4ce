#pragma once
// Charset names, as pages and mails declare them, and code-page numbers.
#include <QString>
#include <vector>

namespace zqUTF {

quint16 GetCodePage(QStringView charset); // in any letter case; 0: unknown
quint16 GetCodePage(QByteArrayView charset);
QString GetCharsetName(quint16 codePage); // the preferred name in lower case; empty: none

quint16 GetFamilyCodePage(quint16 codePage);
QString GetDescription(quint16 codePage);
QString GetDescription(const QString &charset);
quint8 GetGDICharset(quint16 codePage);
QString GetFixedWidthFont(quint16 codePage);
QString GetProportionalFont(quint16 codePage);
char GetDefaultChar(quint16 codePage); // what stands for a character that the code page lacks
int GetMaxCharSize(quint16 codePage);  // in bytes; 0: unknown

struct TCodePageInfo
{
    quint16 codePage;
    QString description;
};
std::vector<TCodePageInfo> GetInstalledCodePage(); // those that the system converts
inline std::vector<TCodePageInfo> GetSupportedCodePage() { return GetInstalledCodePage(); }
bool IsCodePageInstall(quint16 codePage);
inline bool IsCodePageSupport(quint16 codePage) { return IsCodePageInstall(codePage); }

} // namespace zqUTF

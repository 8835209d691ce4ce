#pragma once
// HTML's character references, and the escapes of addresses.
#include <QString>

namespace zqUTF {

// "&lt;", "&#65;" and "&#x42;" as characters, in one pass, with or without the semicolon as in browsers; what is no reference stays.
QString DecodeAmpersand(const QString &text);
// What the code page lacks as "&name;", else "&#1078;" or "&#x0436;".
QString EncodeAmpersand(const QString &text, quint16 codePage, bool decimal);

char16_t EntityCode(QStringView name); // exact case; 0xFFFF: HTML has no such name
QString EntityName(char32_t character, bool decimal); // "eacute", else "#x4E00" or "#19968"
// For a regular expression: "ü" as such, as "&uuml;" or "&#252;". Beside words "&" is also "&amp;", and a quote any that pages have for it.
QString PatternOf(QChar character, bool inWords);

// An address with readable letters. It stays as it is where they are of another character set than UTF-8.
QString ReadableUrl(const QString &url);

} // namespace zqUTF

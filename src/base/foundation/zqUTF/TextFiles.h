#pragma once
// Text files that the user brings from other programs.
#include <QString>

namespace zqUTF {

// Reads it in the encoding that its first bytes name, else UTF-8. What is no UTF-8 comes from Windows, in this computer's language or in
// Russian, Japanese, Thai, Hebrew or Greek, or from a Mac in a Western one.
// Throws when it is no text, but a workbook, say.
QString TextOfFile(const QByteArray &content);

// By the letters of a text that is no UTF-8, and names no character set. 0: they are Latin.
quint16 CodePageOfAlphabet(const QByteArray &content);

quint16 LatinCodePage(); // of Windows in this computer's language, if that has Latin letters; else Western Europe's

} // namespace zqUTF

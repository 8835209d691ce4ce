#pragma once
// Every code page that the suite knows, in ascending order.
#include <QtGlobal>
#include <span>

namespace zqUTF {

struct CodePageRow
{
    quint16 codePage;
    quint16 family;     // the Windows code page of the same script
    quint8 charSize;    // bytes of the longest character; 0: not an 8-bit encoding, or the system can't convert it
    const char *system; // its name in the system's converter
    const char *names;  // what pages and mails call it, the preferred name first
};

std::span<const CodePageRow> codePageTable();
const CodePageRow *codePageRow(quint16 codePage);

} // namespace zqUTF

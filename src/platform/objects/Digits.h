#pragma once
#include <QString>

namespace platform {

// "21" for the "۲۱" of a Persian keyboard, which no server, browser or spreadsheet takes for a number; an Arabic date loses its invisible marks.
inline QString latinDigits(QString text)
{
    for (QChar &c : text)
        c = c.isDigit() ? QChar(u'0' + c.digitValue()) : c;
    return text.remove(QChar(0x200F));
}

} // namespace platform

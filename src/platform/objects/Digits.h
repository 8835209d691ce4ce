#pragma once
#include <QString>

namespace platform {

// "21" for the "۲۱" of a Persian keyboard, which no server, browser or spreadsheet takes for a number.
inline QString latinDigits(QString text)
{
    for (QChar &c : text)
        c = c.isDigit() ? QChar(u'0' + c.digitValue()) : c;
    return text;
}

} // namespace platform

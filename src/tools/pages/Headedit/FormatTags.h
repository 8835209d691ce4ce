#pragma once
// Tags such as <b> around a part of a page's source.
#include <QString>

namespace Headedit {

bool IsFormatTagAt(const QString &page, const QString &tag, int from, int to);

struct TextChange
{
    int from, length; // is replaced
    QString text;
    int selectFrom, selectTo; // the same letters as before, afterwards
};
// Puts the tag around the part, or takes that part out of it. Tags that become needless go.
TextChange ToggleFormatTag(const QString &page, const QString &tag, int from, int to, bool wanted);

// What begins in a table's cell ends there: within a text of several cells such tags close and open at each border.
QString InEachCell(QString text, const QString &open, const QString &close);

} // namespace Headedit

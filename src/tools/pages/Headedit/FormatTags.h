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

} // namespace Headedit

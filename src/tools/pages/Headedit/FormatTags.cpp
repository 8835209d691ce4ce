#include "Headedit/FormatTags.h"
#include <QRegularExpression>

namespace Headedit {

namespace {

bool isInside(const QString &page, const QString &tag, int place)
{
    const QRegularExpression tags("<!--.*?-->|<(/?)" + tag + "(?:\\s[^<>]*)?>",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    int depth = 0;
    for (auto matches = tags.globalMatch(page); matches.hasNext();) {
        const QRegularExpressionMatch match = matches.next();
        if (match.capturedEnd() > place)
            break;
        if (!match.captured().startsWith("<!--"))
            depth = match.capturedLength(1) ? std::max(depth - 1, 0) : depth + 1;
    }
    return depth > 0;
}

} // namespace

bool IsFormatTagAt(const QString &page, const QString &tag, int from, int to)
{
    const QString open = '<' + tag + '>', close = "</" + tag + '>';
    if (to > from && QStringView(page).mid(from).startsWith(open, Qt::CaseInsensitive))
        from += int(open.size());
    if (to > from && QStringView(page).left(to).endsWith(close, Qt::CaseInsensitive))
        to -= int(close.size());
    return isInside(page, tag, from) || isInside(page, tag, to);
}

TextChange ToggleFormatTag(const QString &page, const QString &tag, int from, int to, bool wanted)
{
    const QString open = '<' + tag + '>', close = "</" + tag + '>';
    for (const QString &each : {open, close}) {
        if (QStringView(page).left(from).endsWith(each, Qt::CaseInsensitive))
            from -= int(each.size());
    }
    for (const QString &each : {open, close}) {
        if (QStringView(page).mid(to).startsWith(each, Qt::CaseInsensitive))
            to += int(each.size());
    }
    QString text = page.mid(from, to - from);
    text.remove(open, Qt::CaseInsensitive).remove(close, Qt::CaseInsensitive);
    const int letters = int(text.size());
    const bool before = isInside(page, tag, from), after = isInside(page, tag, to);
    const QString start = wanted == before ? QString() : wanted ? open : close;
    const QString end = wanted == after ? QString() : wanted ? close : open;
    const int first = from + int(start.size());
    return {from, to - from, start + text + end, first, first + letters};
}

} // namespace Headedit

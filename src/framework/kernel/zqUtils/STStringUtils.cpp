/*
 * Small helpers for text: finding the inside of a tag, booleans as numbers, and wrapping lines.
 */
#include "zqUtils/STStringUtils.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

namespace zqUtils {

int GetToken(const QString &token, const QString &text)
{
    const qsizetype at = text.indexOf(token);
    // Only the first occurrence counts. In "<b x/>" the token "b" is at index 1, so the result is
    // 4, the position of "x" counted from 1.
    return at > 0 && text[at - 1] == u'<' ? int(at + token.size()) + 2 : 0;
}

int GetCloseToken(int start, const QString &text)
{
    // Without a "/>" indexOf gives -1 and the difference falls to 0 or below, which becomes 0. For
    // "<b x/>" and start 4 it is 4 - 3 = 1.
    return int(qMax<qsizetype>(0, text.indexOf(QLatin1StringView("/>"), start - 1) - (start - 1)));
}

QString BoolToStr(bool value)
{
    return QString::number(value);
}

bool StrToBool(const QString &text)
{
    bool isNumber;
    const int value = text.trimmed().toInt(&isNumber);
    if (!isNumber)
        throw Exception(tr("'%1' is not a valid integer value").arg(text));
    // Any number but 0 is true; words such as "true" have thrown above.
    return value;
}

QString WrapText(const QString &line, const QString &lineBreak, const QString &breakCharacters, int maximumColumn)
{
    const auto skipped = [&](QChar c) { return breakCharacters.contains(c) || c == u'\r' || c == u'\n'; };
    QString result;
    qsizetype lineStart = 0, lastBreak = -1, column = 1;
    for (qsizetype i = 0; i < line.size();) {
        const bool broken = !lineBreak.isEmpty() && QStringView(line).sliced(i).startsWith(lineBreak, Qt::CaseInsensitive);
        // Moves to the last character of a break that is there already, so that it is copied whole
        // and none is added.
        if (broken)
            i += lineBreak.size() - 1;
        if (broken || breakCharacters.contains(line[i]))
            lastBreak = i;
        ++i;
        ++column;
        // A word longer than the line stays whole until a break character follows it.
        if (!broken && (column <= maximumColumn || lastBreak <= lineStart))
            continue;
        column = i - lastBreak;
        result += QStringView(line).sliced(lineStart, lastBreak + 1 - lineStart);
        while (i < line.size() && skipped(line[i]))
            ++i;
        if (!broken && i < line.size() - 1)
            result += lineBreak;
        lineStart = lastBreak + 1;
    }
    return result + line.mid(lineStart);
}

} // namespace zqUtils

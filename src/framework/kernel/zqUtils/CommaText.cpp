/*
 * Writes lists as one line of parts between commas, reads them again and splits the keyword lists
 * of pages. SplitCommaText() undoes what AddToCommaText() wrote, and CommaTextValue() searches its
 * parts.
 */
#include "zqUtils/CommaText.h"
#include <QRegularExpression>

namespace zqUtils {

void AddToCommaText(QString &text, QStringView part)
{
    if (!text.isEmpty())
        text += u',';
    // An empty part is written as two quotes, so it survives reading, and the next part gets its
    // comma.
    const bool plain = !part.isEmpty()
        && std::none_of(part.begin(), part.end(), [](QChar c) { return c <= u' ' || c == u',' || c == u'"'; });
    if (plain) {
        text += part;
        return;
    }
    text += u'"';
    for (const QChar c : part) {
        text += c;
        if (c == u'"')
            text += c;
    }
    text += u'"';
}

QString CommaText(const QStringList &parts)
{
    QString text;
    for (const QString &part : parts)
        AddToCommaText(text, part);
    return text;
}

QStringList SplitCommaText(QStringView text)
{
    QStringList parts;
    const auto skipBlanks = [&] {
        while (!text.isEmpty() && text.front() <= u' ')
            text = text.sliced(1);
    };
    for (skipBlanks(); !text.isEmpty(); skipBlanks()) {
        QString part;
        if (text.front() == u'"') {
            qsizetype i = 1;
            // Of a doubled quote the first is added and the second skipped. Without a closing
            // quote the part runs to the end, hence the min() below.
            for (; i < text.size() && (text[i] != u'"' || (i + 1 < text.size() && text[i + 1] == u'"')); ++i) {
                part += text[i];
                i += text[i] == u'"';
            }
            text = text.sliced(std::min(i + 1, text.size()));
        } else {
            // A blank ends a part as a comma does: "a b,c" has three.
            const auto end = std::find_if(text.begin(), text.end(), [](QChar c) { return c <= u' ' || c == u','; });
            part = text.first(end - text.begin()).toString();
            text = text.sliced(part.size());
        }
        parts += part;
        skipBlanks();
        if (text.startsWith(u',')) {
            text = text.sliced(1);
            skipBlanks();
            // A comma at the end has an empty part behind it: "a," gives two.
            if (text.isEmpty())
                parts += QString();
        }
    }
    return parts;
}

QString CommaTextValue(QStringView text, QStringView name)
{
    for (const QString &line : SplitCommaText(text)) {
        if (line.size() > name.size() && line[name.size()] == u'=' && line.startsWith(name, Qt::CaseInsensitive))
            return line.sliced(name.size() + 1);
    }
    return {};
}

QStringList SplitMetaKeywords(const QString &content)
{
    const QRegularExpression between(QStringLiteral("[;；؛]|") + KeywordComma(content));
    constexpr int longestPhrase = 80;
    QStringList phrases = content.simplified().split(between);
    // One long phrase is taken for keywords with nothing but blanks between them.
    if (phrases.size() == 1 && phrases[0].size() > longestPhrase)
        phrases = phrases[0].split(u' ');
    QStringList keywords;
    for (const QString &phrase : std::as_const(phrases)) {
        if (const QString keyword = phrase.trimmed(); !keyword.isEmpty() && !keywords.contains(keyword, Qt::CaseInsensitive))
            keywords += keyword;
    }
    return keywords;
}

QString KeywordComma(const QString &list)
{
    static const QRegularExpression withoutBlank(QStringLiteral(",[^\\s\\d]"));
    // Unless a comma has something other than a blank or digit behind it, one between a digit and
    // one to three digits doesn't part: "1,40" stays whole, "2020,2021" is split.
    return QStringLiteral("[、，،]|") + (list.contains(withoutBlank) ? QStringLiteral(",") : QStringLiteral("(?<!\\d),|,(?!\\d{1,3}(?!\\d))"));
}

} // namespace zqUtils

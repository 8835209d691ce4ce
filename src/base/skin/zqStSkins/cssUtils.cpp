/*
 * Cuts a style sheet into rules by pattern: comments go first, then the text before each brace
 * becomes a key and the text inside it a map of properties.
 */
#include "zqStSkins/cssUtils.h"
#include <QRegularExpression>

namespace zqStSkins {

QHash<QString, cssProperties> ParseCss(QString sheet)
{
    // A comment that isn't closed reaches to the end of the sheet.
    static const QRegularExpression comment("/\\*.*?(\\*/|$)", QRegularExpression::DotMatchesEverythingOption);
    static const QRegularExpression rule("([^{};]*)\\{([^}]*)");
    // A semicolon can't be part of a selector, so these marks don't stick to the next one.
    sheet.remove(comment).replace("<!--", ";").replace("-->", ";");
    QHash<QString, cssProperties> rules;
    for (auto all = rule.globalMatch(sheet); all.hasNext();) {
        const auto found = all.next();
        cssProperties properties;
        for (const QString &declaration : found.captured(2).split(';')) {
            // The value keeps any further colons, as in "url(a:b)".
            const QString name = declaration.section(':', 0, 0).trimmed(), value = declaration.section(':', 1).trimmed();
            if (!name.isEmpty() && !value.isEmpty())
                properties.insert(name.toLower(), value);
        }
        const QString selector = found.captured(1).trimmed().toLower();
        // A rule without properties doesn't take the place of a later one with the same selector.
        if (!properties.isEmpty() && !rules.contains(selector))
            rules.insert(selector, properties);
    }
    return rules;
}

} // namespace zqStSkins

/*
 * Turns a site's contact and page details into a list of findings, each naming the field and a
 * line of text for the user. Both checks take the list of required fields: the general one uses it
 * to decide whether an empty field matters, while the page one gathers everything first and then
 * drops the findings for fields outside the list. An empty result means that nothing was found.
 */
#include "Announcer/Validation.h"
#include "platform/objects/Text.h"
#include "zqwtool/Uwordtool.h"
#include <QRegularExpression>

namespace Announcer {

static qsizetype countWords(const QString &text)
{
    // Hyphens and full stops part words too: "web-site design" counts as three. Empty pieces are
    // skipped, so an empty text has none.
    static const QRegularExpression separators("[ ,.-]");
    return text.split(separators, Qt::SkipEmptyParts).size();
}

static TFinding notFilled(const QString &field, const QString &caption)
{
    return {field, tr("-- the mandatory field %1 is not filled;").arg(caption)};
}

TFindings ValidateGeneralInfo(const QHash<QString, QString> &info, const QStringList &required)
{
    const std::pair<QString, QString> fields[] = {{"Category", tr("Category")}, {"Subcategory", tr("Subcategory")}, {"Email", tr("E-mail")},
        {"Contact", tr("'First and Last Name'")}, {"Organization", tr("Company")}, {"Phone", tr("Phone")}, {"City", tr("City")}};
    TFindings findings;
    for (const auto &[field, caption] : fields) {
        // A field that is not required may stay empty, but once filled it is still checked below.
        if (info[field].isEmpty() && !required.contains(field))
            continue;
        if (info[field].isEmpty())
            findings += notFilled(field, caption);
        else if (field == u"Email" && !info[field].contains(u'@'))
            findings += {field, tr("-- incorrect E-mail address;")};
        else if (field == u"Contact" && zqwtool::GetWordCnt(info[field]) < 2) // in Chinese each character counts
            findings += {field, tr("-- incorrect First and/or Last name;")};
    }
    return findings;
}

TFindings ValidatePageDetailFields(const Announcetask::TPageDetails &details, const QStringList &required)
{
    static const QRegularExpression special("[^ ,.0-9A-Za-z-]");
    TFindings findings;
    if (details.AutoPopulate)
        return findings;
    const auto check = [&](const QString &field, const QString &caption, const QString &text, bool isTooLong, const QString &tooLong) {
        if (text.isEmpty())
            findings += notFilled(field, caption);
        // No else here: one text can be too long and also hold special characters, and then gives
        // two findings.
        if (isTooLong)
            findings += {field, tooLong};
        if (text.contains(special))
            findings += {field, tr("-- special characters in the %1 (you should only use alphanumeric characters there);").arg(caption)};
    };
    check("Title", tr("Title"), details.Title, countWords(details.Title) > 20, tr("-- too many words in the Title;"));
    check("Description", tr("Description"), details.Description, details.Description.size() > 150, tr("-- too long Description;"));
    check("KeyWords", tr("Keywords"), details.KeyWords, details.KeyWords.size() > 200, tr("-- too long Keywords;"));
    // Four words without a comma, as in "cheap red garden chairs", are reported; three are not,
    // and an empty text counts none.
    if (!details.KeyWords.contains(u',') && countWords(details.KeyWords) > 3)
        findings += {"KeyWords", tr("-- Please check whether your keywords are correctly separated by commas;")};
    findings.removeIf([&](const TFinding &each) { return !required.contains(each.Field); });
    return findings;
}

} // namespace Announcer

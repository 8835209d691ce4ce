/*
 * Turns a filter into text of names and values and back, and tells which sites and texts of a
 * report pass it. FromData and Data both walk through fields, which hands each name and its member
 * to a callback, so that reading and writing keep to the same names. PassingSites and PassingTexts
 * return one flag per entry, in the order of the lists in TLinks.
 */
#include "Refcore/LinkFilter.h"
#include "Crawlcommon/MasksAdv.h"
#include "zqUtils/CommaText.h"
#include <QRegularExpression>

namespace Refcore {
namespace {

void fields(auto &filter, TScanCode scan, auto &&field)
{
    const auto list = [&](const QString &name, auto &lines) {
        field(name + "On", lines.On);
        field(name, lines.Lines);
    };
    // Link texts have their site lists under "IncludeDomains", the other analyses under "Include".
    // The names are part of the stored text, so a filter saved under another name would read as
    // defaults.
    const QString suffix = scan == scanLinkTexts ? "Domains" : "";
    list("Include" + suffix, filter.IncludeDomains);
    list("Exclude" + suffix, filter.ExcludeDomains);
    if (scan == scanLinkingSites) {
        field("DomainCntOn", filter.DomainCntOn);
        field("DomainCnt", filter.DomainCnt);
    }
    if (scan != scanLinkTexts)
        return;
    field("ShowOnlyLinksOn", filter.ShowOnlyLinksOn);
    // The names must stay in the order of LinkOn, as type only counts along: 0 is the undetected
    // link, and the link types follow, shifted by one.
    for (size_t type = 0; const char *name : {"NotDetectedLinkOn", "TextLinkOn", "ImageLinkOn", "MapLinkOn", "ObjectLinkOn", "FrameLinkOn"})
        field(name, filter.LinkOn[type++]);
    list("IncludePhrases", filter.IncludePhrases);
    field("IncludeExactOn", filter.IncludePhrases.Exact);
    list("ExcludePhrases", filter.ExcludePhrases);
    field("ExcludeExactOn", filter.ExcludePhrases.Exact);
    for (const auto &[name, changes] : {std::pair(QString("SE"), &filter.SEs), {"Text", &filter.Texts}}) {
        field(name + "sOn", changes->On);
        field(name + "Added", changes->Added);
        field(name + "Dropped", changes->Dropped);
        field(name + "NotChanged", changes->NotChanged);
    }
}

void parse(const QString &text, bool &value)
{
    // Only "1" and "0" decide; other text, empty included, leaves the default as it was.
    value = text == u'1' || (value && text != u'0');
}
void parse(const QString &text, int &value)
{
    // Unreadable text converts to 0 and so becomes 1, as does "-3", while "5" stays 5.
    value = std::max(text.toInt(), 1);
}
void parse(const QString &text, QStringList &lines)
{
    static const QRegularExpression end(QStringLiteral("\\s*\n\\s*"));
    lines = text.trimmed().split(end, Qt::SkipEmptyParts);
}

// Serves the bools too, which convert to the 1 or 0 that parse looks for.
QString written(int value)
{
    return QString::number(value);
}
QString written(const QStringList &lines)
{
    return lines.join(u"\r\n");
}

} // namespace

TFilterRec TFilterRec::FromData(TScanCode scan, const QString &data)
{
    TFilterRec filter;
    fields(filter, scan, [&](const QString &name, auto &value) { parse(zqUtils::CommaTextValue(data, name), value); });
    return filter;
}

QString TFilterRec::Data(TScanCode scan) const
{
    QString data;
    fields(*this, scan, [&](const QString &name, const auto &value) { zqUtils::AddToCommaText(data, QString(name + u'=' + written(value))); });
    return data;
}

std::vector<bool> TFilterRec::PassingSites(const TLinks &links) const
{
    const auto masksOf = [](const TList &list) { return Crawlcommon::ReadSiteMasks(list.On ? list.Lines : QStringList()); };
    const auto included = masksOf(IncludeDomains), excluded = masksOf(ExcludeDomains);
    std::vector<bool> passing;
    // An include list that is on but empty lets no site pass, whereas one that is off has no say.
    for (const QString &site : links.Sites)
        passing.push_back((!IncludeDomains.On || MatchesAny(site, included)) && !MatchesAny(site, excluded));
    return passing;
}

std::vector<bool> TFilterRec::PassingTexts(const TLinks &links) const
{
    std::vector<bool> passing;
    for (const QString &shown : links.Texts) {
        // The size of passing is the index of the current text. Entries up to txNoText count as
        // empty text, so their shown wording can't match a phrase. The comparison is
        // case-sensitive.
        const QString text = std::ssize(passing) > txNoText ? shown : QString();
        const auto isIn = [&](const TList &list) {
            return std::ranges::any_of(list.Lines, [&](const QString &phrase) { return list.Exact ? text == phrase : text.contains(phrase); });
        };
        passing.push_back((!IncludePhrases.On || isIn(IncludePhrases)) && !(ExcludePhrases.On && isIn(ExcludePhrases)));
    }
    return passing;
}

} // namespace Refcore

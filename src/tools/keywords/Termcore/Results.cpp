/*
 * Converts answers into what TDat stores. KindsOf() reduces the pages of a ranking query to the
 * letters that TScan reads, and StoreRanking() writes them with the addresses found, the gaps and,
 * where the same query tells it, the number of pages. SuggestionsOf() merges the online service's
 * phrases with the typed ones.
 */
#include "Termcore/Results.h"
#include "zqwtool/Uwordtool.h"

using namespace JXSEJobCmn;
using namespace zqScanUtils;

namespace Termcore {

QString KindsOf(const TQueryResult &result, const TSiteTest &ownSite, JXSECmn::TKindMask counted)
{
    QString kinds;
    bool isFound = false;
    for (const TSEDataRecord &page : result.Pages) {
        for (const TSEResult &one : page.Results) {
            const int kind = kindNumber(one.Kind);
            // A kind without a number is written as 'n' and tested below as kind 0, so each result
            // leaves exactly one letter and positions stay right.
            kinds += QLatin1Char(kind < 0 ? 'n' : one.Kind);
            TUrlParse url;
            if (!UrlParse(url, one.Url, uoResult))
                continue; // a result without an address keeps its place
            const bool counts = counted >> std::max(kind, 0) & 1;
            // Once a counted result of the own site is found, its position is settled, and later
            // results known by host alone can't change it.
            if (one.SiteOnly && counts && !isFound)
                ownSite.ExpectClear(url);
            if (ownSite.Owns(url)) {
                kinds += u'!';
                isFound |= counts;
            }
        }
        kinds += u'.';
    }
    return kinds;
}

TValue TotalValue(const TViewData &view, TMeasure measure, int keyword, int position, const TQueryResult &result)
{
    return {keyword, view.Name(measure, keyword, position), result.Total ? std::optional(QString::number(*result.Total)) : std::nullopt};
}

static QString storedAddress(const TSEResult &result)
{
    const qsizetype scheme = result.Url.indexOf(u"://");
    const QString address = result.Url.sliced(scheme >= 0 && scheme < result.Url.indexOf(u'/') ? scheme + 3 : 0);
    return result.SiteOnly ? address.section(u'/', 0, 0) : address.contains(u'/') ? address : address + u'/';
}

void StoreRanking(TDat &dat, const TViewData &view, int keyword, const TQueryResult &result, const TScan &scan)
{
    TPositionValue position = view.Position(keyword);
    position.Add(scan);
    QList<TValue> values{{keyword, view.Name(meRanking), position.ToText()}};
    QHash<QString, int> counted; // where the competitors stood: what is known of them stays until it is asked for again
    for (const TCompetitor &one : view.Competitors(keyword))
        counted[view.Address(keyword, one.Position)] = one.Position;
    QStringList gaps;
    int place = 0;
    for (const TSEDataRecord &page : result.Pages) {
        for (const TSEResult &one : page.Results) {
            // Results without an address take a place too, so that the names of the addresses
            // agree with the real positions.
            ++place;
            if (one.Url.isEmpty()) {
                gaps += QString::number(place);
                continue;
            }
            const QString address = storedAddress(one);
            values.append({keyword, view.AddressName(place), address});
            if (const int before = counted.value(address)) {
                for (const TMeasure measure : {meLinks, meTrafficRank}) {
                    // A competitor that moved from 3 to 5 has its figures read under the name of
                    // place 3 and written under that of 5. Reading has to come before Store(),
                    // which replaces the addresses.
                    values += dat.DatedValue(keyword, view.Name(measure, keyword, before));
                    values.last().Name = view.Name(measure, keyword, place);
                }
            }
        }
    }
    if (!gaps.isEmpty())
        values.append({keyword, view.GapsName(), gaps.join(u',')});
    if (view.Shows(mePages) && !view.Options.ExactMatch)
        values += TotalValue(view, mePages, keyword, 0, result);
    dat.Store(values, {{keyword, view.AddressName(0), {}}});
}

QList<TNewKeyword> SuggestionsOf(const Sessionxml::TSearchesAnswer &answer, QStringList typed)
{
    std::ranges::transform(typed, typed.begin(), zqwtool::LowerCase);
    QList<TNewKeyword> list;
    for (const Sessionxml::TSearchedPhrase &row : answer.Phrases) {
        list.append({{.Phrase = row.Phrase, .Searches = row.Searches, .Competition = row.Competition,
                      .Exact = typed.contains(row.Phrase, Qt::CaseInsensitive), .Trend = row.Trend, .MaxMonth = row.MaxMonth}});
    }
    for (const QString &phrase : std::as_const(typed)) {
        if (std::ranges::any_of(list, [&](const TNewKeyword &row) { return row.Keyword.Phrase.compare(phrase, Qt::CaseInsensitive) == 0; }))
            continue;
        const auto lastOther = std::find_if(list.rbegin(), list.rend(), [](const TNewKeyword &row) { return !row.Keyword.Exact; });
        // A missing typed phrase pushes out the last row that wasn't typed once the list is at the
        // limit. If all rows are typed ones, the list grows beyond it instead.
        if (list.size() == answer.Limit && lastOther != list.rend())
            list.erase(std::next(lastOther).base());
        list.append({{.Phrase = phrase, .Exact = true}});
    }
    return list;
}

} // namespace Termcore

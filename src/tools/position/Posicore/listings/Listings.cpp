/*
 * Picks two listings for each query of a selection, the last one and the one it is compared with,
 * and evens out differences between them that are no real change. readDays() reads what is stored
 * and keeps it; readResults() takes it over, chooses by the compared days and fetches the pages of
 * the chosen listings, so it has to come second. build() then works on the compared side alone,
 * and the last listing stays as it was read. The functions at the end turn listings into the
 * positions and address lists that the tables are made of.
 */
#include "Posicore/listings/Listings.h"
#include "zqScanUtils/SiteTest.h"
#include <set>

using namespace JXSECmn;

namespace Posicore {

QList<QDate> TListingData::readDays(std::stop_token stop)
{
    m_stored = ReadListings(Store(), Selection(), stop);
    std::set<QDate> days;
    for (const TStoredListings &listings : std::as_const(m_stored)) {
        for (const TStoredListing &listing : listings)
            days.insert(listing.Day);
    }
    // The set leaves each day once in ascending order; read backwards it gives the newest first.
    return {days.rbegin(), days.rend()};
}

void TListingData::clear()
{
    // One empty listing for each query, so that Last() and Before() have a valid index before
    // anything is loaded.
    m_last.fill({}, Selection().QueryCount());
    m_before = m_last;
}

void TListingData::readResults(std::stop_token stop)
{
    // Takes the lists out of the member, so they are freed at the end. A second call without
    // readDays() before it would find none.
    const QList<TStoredListings> stored = std::exchange(m_stored, {});
    const TComparedDays &days = Compared();
    // The lists run from the newest down, so the first match is the newest. If the 9th has a total
    // of -1 and the 5th has 120, asking up to the 9th gives the 9th, or with isTold the 5th. No
    // match gives a listing with an invalid day.
    const auto newestUpTo = [&](int query, QDate day, bool isTold = false) {
        const auto found = std::ranges::find_if(stored[query],
                                                [=](const TStoredListing &listing) { return listing.Day <= day && (!isTold || listing.Total >= 0); });
        return found == stored[query].end() ? TStoredListing() : *found;
    };
    // Where an engine told no number on that day, its last one is compared.
    const bool needsTotal = Selection().Report == repCompetitorsIndexed;
    // In the other modes the day stays invalid. That is before all valid days, so the search finds
    // nothing to compare.
    const QDate comparedDay = days.Mode == rcPrev || days.Mode == rcDate ? days.Compared : QDate();

    // Collects the ids first, so that one read fetches the pages for all queries.
    QSet<int> wanted;
    for (int query = 0; query < stored.size(); ++query)
        wanted << newestUpTo(query, days.Last).Id << newestUpTo(query, comparedDay, needsTotal).Id;
    const auto pages = ReadListedPages(Selection().Report, wanted, stop);

    const QList<TPhrase> &phrases = Selection().Phrases();
    for (int query = 0; query < stored.size(); ++query) {
        const auto resultOf = [&](const TStoredListing &listing) {
            return TQueryResult{.Engine = Selection().Engines[query / phrases.size()].Id, .Keyword = phrases[query % phrases.size()].Id,
                                .Total = listing.Total, .Listed = pages[listing.Id]};
        };
        // Goes from the oldest to the newest, leaving out the last day itself, which can't be
        // compared with itself.
        if (days.Mode == rcBest) {
            for (auto listing = stored[query].rbegin(); listing != stored[query].rend() && listing->Day < days.Last; ++listing)
                offerBest(query, listing->Day, resultOf(*listing));
        }
        if (const TStoredListing before = newestUpTo(query, comparedDay, needsTotal); before.Day.isValid())
            compare(query, before.Day, resultOf(before));
        // A listing of the chosen day itself is taken as that day's result; an older one is set as
        // the last with its own day, by which the tables mark it as earlier.
        const TStoredListing last = newestUpTo(query, days.Last);
        if (last.Day.isValid() && last.Day == days.Last)
            take(last.Day, {resultOf(last)});
        else if (last.Day.isValid())
            setLast(query, last.Day, resultOf(last));
    }
}

void TListingData::offerBest(int query, QDate day, const TQueryResult &result)
{
    // The compared total starts at -1, so the first listing of the period gets in. Equal totals go
    // to the later day: with 120 on the 1st, 90 on the 3rd and 120 on the 5th, the 5th stays.
    if (day >= Compared().PeriodStart && result.Total >= m_before[query].Total)
        setCompared(query, day, result);
}

// What only one of two lists names may stand beyond the end of the other.
void TListingData::build()
{
    // An entry without an address marks a list that was cut off.
    const TListedPage end;
    const zqScanUtils::TSiteTest site({Store().SiteUrl()}, true);
    // Judged by the first entry that has an address; a list without one doesn't count as former.
    const auto isOfFormerAddress = [&](const TListing &listing) {
        const auto page = std::ranges::find_if(listing.Pages, [](const TListedPage &each) { return !each.Url.isEmpty(); });
        zqScanUtils::TUrlParse url;
        return page != listing.Pages.end() && UrlParse(url, page->Url, zqScanUtils::uoResult) && !site.SharesHost(url);
    };
    for (int query = 0; query < m_last.size(); ++query) {
        if (isOfFormerAddress(m_before[query]) && !isOfFormerAddress(m_last[query])) // nobody has looked there since
            m_before[query] = {};
        const QList<TListedPage> &last = m_last[query].Pages;
        QList<TListedPage> &before = m_before[query].Pages;
        const QSet<QString> now = UrlsOf(m_last[query]);
        QSet<QString> then = UrlsOf(m_before[query]);
        // Only addresses that one list has and the other lacks are candidates for a move. The
        // compared page then takes its new address, so it isn't shown as one page gone and another
        // new.
        const auto moved = zqScanUtils::FindMovedPages((then - now).values(), (now - then).values());
        for (TListedPage &page : before)
            page.Url = moved.value(page.Url, page.Url);
        if (Selection().Report != repIndexed) // for snippets, how far each scan has looked counts when they are shown
            continue;
        // Read again, since the addresses have just been rewritten.
        then = UrlsOf(m_before[query]);
        // If the compared list was cut, what only the last one names is added to it: from a and
        // the mark against a and b, b is added and isn't new.
        if (then.contains(end.Url))
            std::ranges::copy_if(last, std::back_inserter(before), [&](const TListedPage &page) { return !then.contains(page.Url); });
        // If the last list was cut, what only the compared one names is removed and isn't gone.
        // The mark itself stays.
        if (now.contains(end.Url))
            before.removeIf([&](const TListedPage &page) { return page != end && !now.contains(page.Url); });
    }
}

int SnippetPosition(const TListedPage &page, const TNamedProfile &profile)
{
    if (page.OnSubdomain && !profile.Subdomains)
        return 0;
    // A result with number 5 that is the 3rd ordinary one stands at 5 with the option and at 3
    // without it; a sponsored one is then left out.
    return profile.SnippetOption ? page.Number : page.Sponsored ? 0 : page.Ordinary;
}

// An entry without an address puts an empty string into the set, by which build() recognizes a cut
// list.
QSet<QString> UrlsOf(const TListing &listing)
{
    QSet<QString> urls;
    for (const TListedPage &page : listing.Pages)
        urls += page.Url;
    return urls;
}

QStringList ListedUrls(const TListingData &data)
{
    // Sorted and without duplicates; the table of indexed pages uses the index in this list as a
    // row's key.
    std::set<QString> urls;
    for (int query = 0; query < data.Selection().QueryCount(); ++query) {
        if (data.IsPending(query))
            continue;
        for (const TListedPage &page : data.Last(query).Pages + data.Before(query).Pages)
            urls.insert(page.Url);
    }
    // The mark of a cut list is no page.
    urls.erase(QString());
    return {urls.begin(), urls.end()};
}

} // namespace Posicore

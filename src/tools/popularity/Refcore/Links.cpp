/*
 * Reads stored results from SEDATA, holds two days against each other and works out which links
 * are new, gone, kept or in doubt. TLinks reads both answers of every query, swaps stored ids for
 * places in sorted name lists and has CompareLinks() judge them; queries that weren't scanned take
 * over losses that others have found. ScanDays() gives the days with results, and TextHistory()
 * repeats the comparison day by day for one text. An empty TDayLinks means not scanned, one with
 * an empty list means scanned with nothing found: the comparison rests on that difference.
 */
#include "Refcore/Links.h"
#include "Crawlcommon/MasksAdv.h"
#include "JXSECmn/Values.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlParse.h"
#include "zqTreeTable/uTreeDraws.h"
#include <set>

using namespace JXSECmn;
using platform::Query, platform::Transaction;

namespace Refcore {
namespace {

constexpr int StoredNoLink = 0, StoredNoText = -1; // LINKTEXT_ID

struct TResultTable
{
    const char *days, *links; // the table with DT; site, address, text and type of a query's links, or a row of nothing
};

// readDay() takes the columns by number, so the three selects must keep the same order. The LEFT
// JOIN gives a row even to a result without links, which shows that it was scanned.
TResultTable tableOf(TScanCode scan)
{
    if (scan == scanLinkingPages)
        return {"DEZARIRESULTDATASCAN", "SELECT SITEDOMAINCACHE_ID, URLCACHE_ID, 0, CAST(NULL AS INT) FROM DEZARIRESULTDATASCAN"};
    if (scan == scanLinkingSites)
        return {"DEZARIADVAN", "SELECT SITEDOMAINCACHE_ID, FULLURL_ID, 0, CAST(NULL AS INT) FROM DEZARIADVAN LEFT JOIN DEZARIADVAN_DETAIL ON DEZARIADVAN_ID = ID"};
    return {"DEZARIRESULTTEXT", "SELECT SITEDOMAINCACHE_ID, URLCACHE_ID, LINKTEXT_ID, LINKTYPE FROM DEZARIRESULTTEXT "
                                "LEFT JOIN DEZARIRESULTTEXT_DETAIL ON DEZARIRESULTTEXT_ID = ID"};
}

QList<TQueryKey> queriesOf(const TDezariScanRecord &record)
{
    QList<TQueryKey> keys;
    for (const int engine : record.LinkSourceIds()) {
        for (const int phrase : record.PhraseIds)
            keys.append({engine, phrase});
    }
    return keys;
}

// The links have the stored ids in place of the places in the lists.
TDayLinks readDay(Query &rows, TQueryKey key, QDate day, const std::stop_token &stop)
{
    TDayLinks links;
    // No day reads like a day without a scan. The constructor of TLinks uses this for pending
    // queries and when nothing is compared.
    if (!day.isValid())
        return links;
    rows.bind("SE", key.SeId).bind("PHRASE", key.PhraseId).bind("DT", DtToSmallDt(day));
    while (!stop.stop_requested() && rows.next()) {
        // The first row, even one of nothing, proves that the query was scanned. Address 0 and
        // FurtherPages add no link.
        if (!links)
            links.emplace();
        const int url = rows.integer(1);
        links->IsCut |= url == FurtherPages;
        if (url > 0)
            links->push_back({rows.integer(0), url, rows.integer(2), rows.isNull(3) ? ltNoLink : TLinkType(rows.integer(3))});
    }
    rows.close();
    return links;
}

// The names that links refer to by one of their fields.
struct TNames
{
    int TLink::*field;
    QStringList &sorted;
    QHash<int, int> places{}; // by id

    // Ids that lie close together are read at one go. One that has no row gets an empty name.
    void read(Transaction &transaction, const char *select, const std::vector<TDayLinks> &days, const std::stop_token &stop)
    {
        std::vector<int> ids;
        for (const TDayLinks &day : days) {
            if (day)
                std::ranges::transform(*day, std::back_inserter(ids), field);
        }
        // What has a place already isn't looked up, such as 0 and -1 among the texts, which stand
        // for no link and no text.
        std::erase_if(ids, [this](int id) { return places.contains(id); });
        std::ranges::sort(ids);
        ids.erase(std::unique(ids.begin(), ids.end()), ids.end());

        // Runs parallel to `ids`, so a place found in one serves for the other below.
        std::vector<std::pair<QString, int>> names(ids.size());
        std::ranges::transform(ids, names.begin(), [](int id) { return std::pair(QString(), id); });
        Query rows(transaction, QString(select) + " WHERE ID BETWEEN :LOW AND :HIGH");
        for (size_t first = 0, end = 0; first < ids.size() && !stop.stop_requested(); first = end) {
            // Ids 3, 5, 12 and 40 make two reads: 3 to 12, as the gaps are 2 and 7, and 40 alone.
            for (++end; end < ids.size() && ids[end] - ids[end - 1] <= 8;)
                ++end;
            for (rows.bind(0, ids[first]).bind(1, ids[end - 1]); rows.next();) {
                const int id = rows.integer(0);
                // The range also brings rows that nobody asked for. The search stops at the last
                // id and not behind it, so *found can be read even when nothing matches.
                if (const auto found = std::lower_bound(&ids[first], &ids[end - 1], id); *found == id)
                    names[size_t(found - ids.data())].first = rows.text(1);
            }
            rows.close();
        }
        take(std::move(names));
    }

    void take(std::vector<std::pair<QString, int>> names)
    {
        for (auto &[name, id] : names) {
            // Must come before the sorting. It gives an address stored without a scheme the same
            // name, and so the same place, as one stored with http.
            if (field == &TLink::Url && !name.contains(u"://"))
                name.prepend(u"http://");
        }
        std::ranges::sort(names, ComesBefore, &std::pair<QString, int>::first);
        // What the list held before keeps its place and isn't compared with: a stored text that
        // reads like the one for no link gets a place of its own.
        const qsizetype given = sorted.size();
        places.reserve(qsizetype(names.size()));
        for (const auto &[name, id] : names) {
            if (sorted.size() == given || sorted.last() != name)
                sorted += name;
            // Ids with the same name share a place. Places of the names added here rise with the
            // alphabet, so links sorted by place are sorted by name.
            places[id] = int(sorted.size() - 1);
        }
    }
};

void sortOnce(std::vector<TLink> &links)
{
    // Repeats arise when two ids share a place, or when takeRemembered() has turned type 12 into
    // 2. unique() compares neighbours, so the sort comes first.
    std::ranges::sort(links, {}, &TLink::Key);
    const auto isRepeated = [](const TLink &a, const TLink &b) { return a.Key() == b.Key(); };
    links.erase(std::unique(links.begin(), links.end(), isRepeated), links.end());
}

// A page that couldn't be read has the links that it was last known to have. That nobody has seen them matters on the last day only.
void takeRemembered(std::vector<TLink> &links, bool isCompared)
{
    QSet<int> pages;
    for (TLink &link : links) {
        if (link.Type >= ltRemembered) {
            pages += link.Url;
            // 23 gives 3, ltObject.
            link.Type = TLinkType(link.Type % ltRemembered);
        }
    }
    // On the earlier day the unread row goes, and the remembered links are compared as if they had
    // been read. On the last day it stays, and makes CompareLinks() mark them lpHeld.
    std::erase_if(links, [&](const TLink &link) { return isCompared && link.Type == ltUnread && pages.contains(link.Url); });
}

// A linking page that has moved to https or to its site's other name isn't a lost link and a new one.
void followMovedPages(const std::vector<TLink> &last, std::vector<TLink> &before, const QStringList &urls)
{
    const auto pagesOf = [](const std::vector<TLink> &links) {
        QSet<int> pages;
        for (const TLink &link : links)
            pages += link.Url;
        return pages;
    };
    // A page that is there on both days hasn't moved, so the search gets the differences alone.
    const QSet<int> now = pagesOf(last), then = pagesOf(before);
    QStringList gone;
    QHash<QString, int> added;
    for (const int page : then - now)
        gone += urls[page];
    for (const int page : now - then)
        added.insert(urls[page], page);
    const auto moved = zqScanUtils::FindMovedPages(gone, added.keys());
    // For a page that hasn't moved the inner lookup gives an empty address, which `added` doesn't
    // have, so it keeps its place. This may upset the order of `before`; CompareLinks() sorts it
    // again.
    for (TLink &link : before)
        link.Url = added.value(moved.value(urls[link.Url]), link.Url);
}

// What a page has lost, it has lost for every engine that had named it, whichever of them is asked since.
void takeLosses(std::vector<TLink> &before, const std::vector<TLink> &since)
{
    // `since` must be in the order of Key(), as CompareLinks() returns it, for the search below.
    QSet<int> linking;
    for (const TLink &link : since) {
        if (link.Type >= ltText && link.Presence & lpNew)
            linking += link.Url;
    }
    for (TLink &link : before) {
        // A remembered link is looked up by its plain type: 12 % 10 is 2. In C++ -1 % 10 is -1, so
        // the negative types stay what they are.
        const std::tuple key(link.Site, link.Url, link.Text, TLinkType(link.Type % ltRemembered));
        const auto known = std::ranges::lower_bound(since, key, {}, &TLink::Key);
        // The lost link becomes a row of a page without link, so the page itself stays known.
        if (known != since.end() && known->Key() == key && known->Presence == lpGone)
            link = {.Site = link.Site, .Url = link.Url};
        else if (link.Type >= ltText)
            linking += link.Url;
    }
    // A page with links a and b that has lost a still links with b, so the row that a was turned
    // into goes.
    std::erase_if(before, [&](const TLink &link) { return link.Type == ltNoLink && linking.contains(link.Url); });
}

bool readsPages(int engine) // an index tells by itself what a page links to
{
    return !IsUrlApi(engine) || engine == seWebmasterTools;
}

} // namespace

bool ComesBefore(const QString &a, const QString &b)
{
    const int order = zqTreeTable::CompareText(a, b);
    // Texts that CompareText() finds equal though they differ still need a fixed order:
    // TNames::take() finds equal names by comparing neighbours.
    return order ? order < 0 : a < b;
}

std::vector<TLink> CompareLinks(TDayLinks last, TDayLinks before)
{
    std::vector<TLink> all;
    // Without an earlier day nothing can be new, so all is kept. Without a last day nothing can be
    // called gone, so all is open.
    for (const auto &[day, presence] : {std::pair(&last, before ? lpNew : lpKept), {&before, last ? lpGone : lpOpen}}) {
        if (!*day)
            continue;
        takeRemembered(**day, day == &before);
        sortOnce(**day);
        const auto middle = std::ssize(all);
        for (TLink link : **day) {
            link.Presence = presence;
            all.push_back(link);
        }
        // Both parts are sorted, so `all` stays in the order of Key(). That puts the rows of a
        // page side by side and the two days of a link next to each other.
        std::ranges::inplace_merge(all, all.begin() + middle, {}, &TLink::Key);
    }

    std::vector<TLink> links;
    for (auto page = all.begin(), end = page; page != all.end(); page = end) {
        // The whole page is gone through first, since one unread row changes how all its links are
        // judged.
        TPresence ofPage = lpNone, unread = lpNone;
        for (; end != all.end() && end->Url == page->Url; ++end) {
            ofPage |= end->Presence;
            unread |= end->Type == ltUnread ? end->Presence : lpNone;
        }
        // A page missing from a list that was cut may just stand further down, so it is neither
        // lost nor new. lpGone is given only if there is a last day and lpNew only if there is one
        // before, so both pointers can be followed.
        const bool isBeyond = (ofPage == lpGone && last->IsCut) || (ofPage == lpNew && before->IsCut);
        for (TLink link : std::span(page, end)) {
            const bool isLast = link.Presence & lpNew;
            // The earlier day's unread row has done its work in `unread` and isn't a link to show.
            if (link.Type == ltUnread && !isLast)
                continue;
            // A remembered link of a page that is unread now is held. If the page was unread
            // before, a link found now is kept and not new. If it is unread now, an earlier link
            // is open and not gone.
            if (isLast && unread & lpNew && link.Type != ltUnread)
                link.Presence = lpHeld;
            else if (isBeyond || (isLast ? unread != lpNone : unread & lpNew))
                link.Presence = isLast ? lpKept : lpOpen;
            link.PagePresence = isBeyond ? lpKept : ofPage;
            // A link of both days comes twice in a row, and its lpNew and lpGone join to say that
            // it was there on both.
            if (!links.empty() && links.back().Key() == link.Key())
                links.back().Presence |= link.Presence;
            else
                links.push_back(link);
        }
    }
    return links;
}

// A day may have many thousand rows: the index leads from one day to the next.
QList<QDate> ScanDays(const TDezariScanRecord &record, std::stop_token stop)
{
    const auto database = ToolDatabase("SEDATA");
    Transaction transaction(*database, Transaction::Read);
    Query next(transaction, QString("SELECT FIRST 1 DT FROM %1 WHERE SE_ID = :SE AND SEPHRASE_ID = :PHRASE AND DT >= :DT ORDER BY SE_ID, SEPHRASE_ID, DT")
                                .arg(tableOf(record.ReportCode).days));
    std::set<int> numbers;
    for (const TQueryKey key : queriesOf(record)) {
        // With results on days 100 and 250, DT 0 finds 100, then 101 finds 250, and 251 finds
        // nothing and ends the loop.
        for (next.bind("SE", key.SeId).bind("PHRASE", key.PhraseId).bind("DT", 0); !stop.stop_requested() && next.next();) {
            const int number = *numbers.insert(next.integer(0)).first;
            next.close();
            next.bind("DT", number + 1);
        }
        next.close();
    }
    QList<QDate> days;
    // The set rises, so prepending puts the newest day first. TLinks relies on this when it takes
    // the first day that is before another.
    for (const int number : numbers) {
        if (const QDate day = SmallDtToDt(quint16(number)); day <= QDate::currentDate()) // the clock may have been ahead
            days.prepend(day);
    }
    return days;
}

TLinks::TLinks(const TDezariScanRecord &record, const TComparedDays &days, std::stop_token stop, const std::function<bool(TQueryKey)> &pending)
    : Record(record), Days(days), Texts{tr("<no link>"), tr("<no link text>")}
{
    const auto database = ToolDatabase("SEDATA");
    Transaction transaction(*database); // one that sees no scan's replacing of results
    Query rows(transaction, QString(tableOf(record.ReportCode).links) + " WHERE SE_ID = :SE AND SEPHRASE_ID = :PHRASE AND DT = :DT");
    const QList<TQueryKey> keys = queriesOf(record);
    const auto dayOf = [&](TQueryKey key, QDate day) { return readDay(rows, key, day == days.Last && pending && pending(key) ? QDate() : day, stop); };
    // What an engine refused on that day, or a stopped scan never asked, is held against its last answer, however old.
    const auto answerOf = [&](TQueryKey key, QDate &day) {
        TDayLinks links = readDay(rows, key, day, stop);
        // An answer of the very day is taken as it is, and modes other than rcPrev accept that
        // there is none.
        if (links || days.Mode != rcPrev)
            return links;
        TDezariScanRecord alone = record;
        alone.SeIds = {key.SeId};
        alone.PhraseIds = {key.PhraseId};
        const QList<QDate> answered = ScanDays(alone, stop);
        // `day` is a reference, so the caller learns which day the answer is from.
        if (const auto last = std::ranges::find_if(answered, [day](QDate each) { return each < day; }); last != answered.end())
            links = readDay(rows, key, day = *last, stop);
        return links;
    };
    std::vector<TDayLinks> read; // two for each key, then two for each of `others`
    for (const TQueryKey key : keys) {
        read.push_back(dayOf(key, days.Last));
        // A reference into Queries: answerOf() may put an older day there, which the comparisons
        // below go by.
        QDate &compared = Queries[key].Compared = days.Mode == rcNone ? QDate() : days.Compared;
        read.push_back(answerOf(key, compared));
    }
    // Whether a page still links there another engine may have found out since.
    const auto areAlike = [&](TQueryKey a, TQueryKey b) {
        return record.ReportCode == scanLinkTexts && a != b && a.PhraseId == b.PhraseId && readsPages(a.SeId) && readsPages(b.SeId);
    };
    std::vector<size_t> others; // the places in `read` of the answers before
    // Odd places hold the earlier answers: place 3 is that of keys[1].
    for (size_t place = 1; place < 2 * size_t(keys.size()); place += 2) {
        const TQueryKey key = keys[qsizetype(place / 2)];
        // Worth asking only where the earlier answer is older than the day compared with: others
        // may have seen losses in between.
        for (const TQueryKey other : read[place] && Queries[key].Compared < days.Compared ? keys : QList<TQueryKey>()) {
            TDayLinks links = areAlike(key, other) ? readDay(rows, other, days.Compared, stop) : TDayLinks();
            if (!links)
                continue;
            // A copy, because answerOf() may change it and the day of `key` itself must stay.
            QDate before = Queries[key].Compared;
            others.push_back(place);
            read.push_back(std::move(links));
            read.push_back(answerOf(other, before));
        }
    }

    TNames sites{&TLink::Site, Sites}, urls{&TLink::Url, Urls}, texts{&TLink::Text, Texts, {{StoredNoLink, txNoLink}, {StoredNoText, txNoText}}};
    sites.read(transaction, "SELECT ID, SITEDOMAIN FROM SITEDOMAINCACHE", read, stop);
    urls.read(transaction, "SELECT ID, URL FROM URLCACHE", read, stop);
    texts.read(transaction, "SELECT ID, TXT FROM TEXTSTORE", read, stop);
    TextIds.resize(Texts.size());
    // Leads back from a place to a stored id, which is what TextHistory() asks for.
    for (const auto &[id, place] : texts.places.asKeyValueRange())
        TextIds[place] = id;
    readRanks(transaction, sites.places);

    // Other profiles that ask the same share the stored links.
    const auto masks = Crawlcommon::ReadSiteMasks(record.DomainFilter);
    std::vector<bool> isLeftOut;
    for (const QString &site : std::as_const(Sites))
        isLeftOut.push_back(Crawlcommon::MatchesAny(site, masks));
    for (TDayLinks &day : read) {
        if (!day)
            continue;
        // From here on the fields are places in the lists and no longer stored ids.
        for (TLink &link : *day) {
            for (const TNames *names : {&sites, &urls, &texts})
                link.*names->field = names->places.value(link.*names->field);
        }
        // Needs Site as a place, so it follows the exchange. The day still counts as scanned if no
        // link is left.
        std::erase_if(*day, [&](const TLink &link) { return isLeftOut[size_t(link.Site)]; });
    }
    // The extra pairs start behind the two answers of each key. Both are stepped over before
    // `continue`, to keep pace with `others`.
    for (auto day = read.begin() + 2 * keys.size(); const size_t place : others) {
        TDayLinks &to = *day++, &from = *day++;
        if (!from)
            continue;
        followMovedPages(*to, *from, Urls);
        takeLosses(*read[place], CompareLinks(std::move(to), std::move(from)));
    }
    for (const bool isScanned : {true, false}) { // first what tells of those that weren't
        // Each pass walks through all pairs, so both steps come before the check. The second finds
        // in Queries the links that the first has compared.
        for (auto day = read.begin(); const TQueryKey key : keys) {
            TDayLinks &last = *day++, &before = *day++;
            if (bool(last) != isScanned)
                continue;
            if (last && before)
                followMovedPages(*last, *before, Urls);
            for (const TQueryKey other : before && !last ? keys : QList<TQueryKey>()) {
                if (areAlike(key, other))
                    takeLosses(*before, Queries[other].Links);
            }
            // The old Compared is read before the record is replaced. It is kept only if both days
            // have an answer.
            Queries[key] = {isScanned, isScanned && before ? Queries[key].Compared : QDate(), CompareLinks(std::move(last), std::move(before))};
        }
    }
}

void TLinks::readRanks(Transaction &transaction, const QHash<int, int> &sites)
{
    Query rows(transaction, "SELECT DT, RANK FROM RANK_DOMAIN WHERE ID = :ID AND SE = :SE AND DT IN (:LAST, :COMPARED)");
    rows.bind("LAST", DayNumber(Days.Last)).bind("COMPARED", DayNumber(Days.Compared));
    for (const int engine : Record.SeIds) {
        if (!SeIsRank(engine))
            continue;
        for (const auto &[id, site] : sites.asKeyValueRange()) {
            // The day's number is part of the key, so the ranks of both days stand side by side.
            for (rows.bind("ID", id).bind("SE", engine); rows.next();)
                m_ranks[{engine, site, rows.integer(0)}] = rows.large(1);
            rows.close();
        }
    }
}

bool TLinks::HasLinks() const
{
    // A query that wasn't scanned may hold links of its earlier answer, which don't count here.
    return std::ranges::any_of(Queries, [](const auto &query) { return query.second.IsScanned && !query.second.Links.empty(); });
}

bool TLinks::IsScanned(const QList<int> &engines, const QList<int> &phrases) const
{
    for (const int engine : engines) {
        // at() throws for a query that isn't there, so rank engines are ruled out before it is
        // reached.
        if (std::ranges::any_of(phrases, [&](int phrase) { return !SeIsRank(engine) && Queries.at({engine, phrase}).IsScanned; }))
            return true;
    }
    return false;
}

std::span<const TLink> TLinks::OfSite(TQueryKey query, int site) const
{
    // Works by halving, as the links are in the order of Key(), which starts with the site. `site`
    // is a place in Sites, and the span points into Queries.
    const std::vector<TLink> &links = Queries.at(query).Links;
    return {std::ranges::lower_bound(links, site, {}, &TLink::Site), std::ranges::upper_bound(links, site, {}, &TLink::Site)};
}

QList<TTextDay> TextHistory(const TDezariScanRecord &record, int textId, TLinkType type, std::stop_token stop)
{
    const auto database = ToolDatabase("SEDATA");
    Transaction transaction(*database);
    // The nodes of a std::map don't move, so the pointers in `results` stay good while more days
    // are added.
    std::map<int, std::map<TQueryKey, TDayLinks>> days;
    QHash<int, TPageLinks *> results; // by id
    Query headers(transaction, "SELECT ID, DT FROM DEZARIRESULTTEXT WHERE SE_ID = :SE AND SEPHRASE_ID = :PHRASE");
    for (const TQueryKey key : queriesOf(record)) {
        for (headers.bind("SE", key.SeId).bind("PHRASE", key.PhraseId); headers.next();) {
            if (SmallDtToDt(quint16(headers.integer(1))) <= QDate::currentDate()) // the clock may have been ahead
                results[headers.integer(0)] = &days[headers.integer(1)][key].emplace();
        }
        headers.close();
    }
    const auto read = [&, masks = Crawlcommon::ReadSiteMasks(record.DomainFilter)](const QString &condition) {
        Query rows(transaction, "SELECT D.DEZARIRESULTTEXT_ID, D.URLCACHE_ID, S.SITEDOMAIN, D.LINKTYPE FROM DEZARIRESULTTEXT_DETAIL D "
                                "LEFT JOIN SITEDOMAINCACHE S ON S.ID = D.SITEDOMAINCACHE_ID WHERE " + condition);
        while (!stop.stop_requested() && rows.next()) {
            // Rows of results that don't belong to this record's queries find no pointer and are
            // passed over.
            TPageLinks *links = results.value(rows.integer(0));
            if (links && rows.integer(1) == FurtherPages)
                links->IsCut = true;
            else if (links && !Crawlcommon::MatchesAny(rows.text(2), masks))
                links->push_back({.Url = rows.integer(1), .Type = rows.isNull(3) ? ltNoLink : TLinkType(rows.integer(3))});
        }
    };
    const QString text = textId == StoredNoLink ? " AND LINKTEXT_ID IS NULL" : QString(" AND LINKTEXT_ID = %1").arg(textId);
    if (type == ltNoLink)
        read("LINKTYPE IS NULL" + text);
    // For ltImage, 1, this reads 1, 11, 21, 31, 41 and 51, so remembered links are part of the
    // history. A negative type skips the loop.
    for (int kind = type; type >= 0 && kind <= type + MostRemembered; kind += ltRemembered)
        read(QString("LINKTYPE = %1").arg(kind) + text);
    // Read whatever the text: without them CompareLinks() would take a link on a page that
    // couldn't be read for a lost one.
    read(QString("LINKTYPE = %1").arg(ltUnread));

    QList<TTextDay> history;
    std::map<TQueryKey, TDayLinks> before;
    for (auto &[number, queries] : days) {
        TTextDay day{SmallDtToDt(quint16(number))};
        std::map<int, QHash<std::pair<int, int>, TPresence>> pages; // by engine
        QSet<int> compared, incomplete;
        QSet<std::pair<int, int>> lost; // page and phrase, for all engines: those that were asked come first
        QList<TQueryKey> keys = queriesOf(record);
        // True comes before false, so the scanned queries have filled `lost` by the time the
        // others look into it.
        std::ranges::stable_sort(keys, std::greater(), [&days = queries](TQueryKey key) { return days[key].has_value(); });
        for (const TQueryKey key : std::as_const(keys)) {
            // Taken out of `before` itself, so the loss also holds on the days that follow.
            if (!queries[key] && before[key] && readsPages(key.SeId))
                std::erase_if(*before[key], [&](const TLink &link) { return lost.contains({link.Url, key.PhraseId}); });
            // Gets copies, as the day's answer is still needed: it becomes `before` at the end of
            // the round.
            const std::vector<TLink> links = CompareLinks(queries[key], before[key]);
            for (const TLink &link : links) {
                if (link.Presence == lpGone && readsPages(key.SeId))
                    lost += {link.Url, key.PhraseId};
            }
            if (!queries[key] && !links.empty())
                incomplete += key.SeId;
            // 0 stands for all engines together. A page that several have found has one key there
            // and counts once.
            for (const int engine : {0, key.SeId}) {
                if (queries[key])
                    day.Counts[engine] = {0, 0};
                if (queries[key] && before[key])
                    compared += engine;
                for (const TLink &link : links) {
                    if (link.Type != ltUnread)
                        pages[engine][{link.Url, key.PhraseId}] |= link.Presence;
                }
            }
        }
        for (auto [engine, count] : day.Counts.asKeyValueRange()) {
            for (const TPresence presence : std::as_const(pages[engine])) {
                // A kept page counts in both: one new, one kept and one gone give Pages 2 and
                // Before 2.
                count.Pages += bool(Settled(presence) & lpNew);
                count.Before += bool(Settled(presence) & lpGone);
            }
            if (!compared.contains(engine))
                count.Before = -1;
            if (incomplete.contains(engine)) // its line would fall though nothing is known to be lost
                count = {};
        }
        history += day;
        // A query that wasn't asked keeps its older answer, so the next comparison reaches back
        // over the gap.
        for (auto &[key, links] : queries) {
            if (links)
                before[key] = std::move(links);
        }
    }
    return history;
}

} // namespace Refcore

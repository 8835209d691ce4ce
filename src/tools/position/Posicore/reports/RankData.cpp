/*
 * Builds the rows of the ranking reports: for each engine and keyword, the last scan beside the
 * scan, or the best of several days, that it is compared with. TComparedScans picks the days,
 * reads them from the store and hands on each result under its query index; TRankData gathers them
 * in two lists with one entry a query, from which build makes the rows. Follow sends the results
 * of a running scan down the same path. LoadHistory stands apart and reads a span of days into
 * flat lists of scans and hits.
 */
#include "Posicore/reports/RankData.h"
#include "Posicore/scan/Scan.h"

using namespace JXSECmn;

namespace Posicore {
namespace {

// Calls `take` with the best counting hit of each page of the own site or of each selected competitor, in the order of the results.
template<class Take>
void forBestHits(const TQueryResult &result, const TSelection &selection, TUrlMap &urls, Take take)
{
    const TNamedProfile &profile = selection.Profile;
    const bool isOwn = selection.Report == repMySite;
    QVarLengthArray<int> met;
    for (const THit &hit : result.Hits) {
        // Position 0 means that the hit doesn't count for this profile.
        const int position = hit.Position(profile.SpecShow(), profile.Subdomains);
        if (position == 0 || (!isOwn && selection.CompetitorIndex(hit.Site) < 0))
            continue;
        // The subject is an address id for the own site and a competitor's id otherwise. As the
        // hits come in the order of the results, the first of a subject is its best and later ones
        // are dropped.
        const int subject = isOwn ? urls.Add(hit.Url) : hit.Site;
        if (met.contains(subject))
            continue;
        met += subject;
        take(TRankHit{subject, position, hit.Page, profile.SpecImage() >> hit.Kind & 1 ? hit.Kind : 0});
    }
}

// Visits the results whose query is selected and that TReach lets through. `visit` gets what Seen
// returned, not the stored result.
template<class Visit>
void forSelected(const QList<TQueryResult> &results, const TSelection &selection, const TProjectStore &store, Visit visit)
{
    const TReach reach(store.SiteUrl(), selection);
    for (const TQueryResult &result : results) {
        const int query = selection.QueryIndex(result.Engine, result.Keyword);
        if (const auto seen = query < 0 ? std::nullopt : reach.Seen(result))
            visit(query, *seen);
    }
}

} // namespace

TComparedScans::TComparedScans(TProjectStore store, TSelection selection) : m_store(std::move(store)), m_selection(std::move(selection))
{
}

void TComparedScans::Load(const TComparison &comparison, std::stop_token stop, QDate scanDay)
{
    m_days = readDays(stop);
    // The day of a running scan must come first, even if nothing is stored for it yet. It takes
    // the place of stored days that are as late or later.
    if (scanDay.isValid()) {
        m_days.removeIf([&](QDate day) { return day >= scanDay; });
        m_days.prepend(scanDay);
    }
    load(comparison, stop);
}

void TComparedScans::LoadDay(QDate day, std::stop_token stop)
{
    m_days = {day};
    load({.Mode = rcNone}, stop);
}

// The order matters: the lists get their size before results are put in by index, and the rows are
// built last. Setting m_followed to 0 makes the next Follow read the scan from its beginning.
void TComparedScans::load(const TComparison &comparison, std::stop_token stop)
{
    m_compared = DatesCheck(m_days, comparison);
    m_isScanned.fill(false, m_selection.QueryCount());
    m_states.clear();
    m_followed = 0;
    clear();
    readResults(stop);
    build();
}

constexpr qsizetype mostDays = 31;

// The one before the last, unless another profile has looked less far then for most: against that, little could be compared.
TDayResults TComparedScans::previousDay(std::stop_token stop) const
{
    const TReach reach(m_store.SiteUrl(), m_selection);
    // The list runs from new to old and its first day is the last scan, so the search begins at
    // index 1. If the next day measures 0.4 and the one before it 0.9, the older one is taken;
    // exactly 0.5 isn't enough.
    for (const QDate date : m_days.mid(1, mostDays)) {
        const TDayResults day = m_store.Day(m_selection.Report, date);
        if (stop.stop_requested() || reach.Measured(day) > 0.5)
            return day;
    }
    // No day measured enough, so the one that DatesCheck chose stays.
    return m_store.Day(m_selection.Report, m_compared.Compared);
}

void TComparedScans::readResults(std::stop_token stop)
{
    const int report = m_selection.Report;
    if (m_compared.Mode == rcBest) {
        // Stops before the last day, which take offers itself at the end.
        const auto offer = [&](const TDayResults &day) {
            forSelected(day.Queries, m_selection, m_store, [&](int query, const TQueryResult &result) { offerBest(query, day.Day, result); });
        };
        m_store.ForEachDay(report, m_compared.PeriodStart, m_compared.Last.addDays(-1), offer, stop);
    } else if (m_compared.Mode != rcNone) {
        const bool isPrevious = m_compared.Mode == rcPrev;
        // Marks the queries that have their comparison. The first day that answers a query wins,
        // so days must be tried from new to old.
        QList<bool> isCompared(m_selection.QueryCount());
        const auto compareDay = [&](const TDayResults &day) {
            forSelected(day.Queries, m_selection, m_store, [&](int query, const TQueryResult &result) {
                if (!std::exchange(isCompared[query], true))
                    compare(query, day.Day, result);
            });
        };
        const TDayResults day = isPrevious ? previousDay(stop) : m_store.Day(report, m_compared.Compared);
        // previousDay may have gone further back than DatesCheck, and the report has to name the
        // day really used.
        m_compared.Compared = day.Day;
        compareDay(day);
        // What an engine refused on that day is held against its last answer, however old.
        for (const QDate date : isPrevious && isCompared.contains(false) ? m_store.LastDays(m_selection, mostDays, stop) : QList<QDate>()) {
            if (!isCompared.contains(false) || stop.stop_requested())
                break;
            if (date < day.Day)
                compareDay(m_store.Day(report, date));
        }
    }
    take(m_compared.Last, m_store.Day(report, m_compared.Last).Queries);
}

void TComparedScans::compare(int query, QDate day, const TQueryResult &result)
{
    // Notes that at least one query is compared with a day older than the report names.
    m_compared.HasEarlier |= day < m_compared.Compared;
    setCompared(query, day, result);
}

void TComparedScans::take(QDate day, const QList<TQueryResult> &results)
{
    const TReach reach(m_store.SiteUrl(), m_selection);
    forSelected(results, m_selection, m_store, [&](int query, const TQueryResult &result) {
        // Decides which queries AbsentQueries leaves out. A score result counts once it lists
        // sites; in reports of other tools a result is enough, while rankings must also be
        // answered.
        m_isScanned[query] = m_selection.Report == repScore ? !result.Sites.isEmpty()
                             : ReportToPluginId(m_selection.Report) != toolRankings || reach.IsAnswered(result);
        setLast(query, day, result);
        if (m_compared.Mode == rcBest)
            offerBest(query, day, result);
    });
}

// Takes over what is new in a running scan and tells whether the rows changed. A scan of another
// day than the loaded one is ignored.
bool TComparedScans::Follow(const TScaner &scan)
{
    if (scan.Day() != m_compared.Last)
        return false;
    // States first: a query that is done has its result by then. The profile may have changed since the scan began.
    const auto theirs = scan.States();
    const TSelection &asked = scan.Selection();
    QList<JXSEJobCmn::TSETaskState> states;
    states.reserve(m_selection.QueryCount());
    for (const TEngine &engine : std::as_const(m_selection.Engines)) {
        // The scan numbers its queries by its own selection, so states are moved to the numbering
        // used here. A query it doesn't have counts as done, not as pending.
        for (const TPhrase &keyword : m_selection.Phrases())
            states += theirs.value(asked.QueryIndex(engine.Id, keyword.Id), JXSEJobCmn::tsDone);
    }
    const QList<TQueryResult> results = scan.Results(m_followed);
    if (results.isEmpty() && states == m_states)
        return false;
    m_states = states;
    // States and failures go into the rows, so both must be up to date before build.
    Explain(scan);
    // Counts all results of the scan, also those of queries not selected here. With 4 followed and
    // 6 there, the two new ones are read and the next call starts at 6.
    m_followed += int(results.size());
    take(scan.Day(), results);
    build();
    return true;
}

void TComparedScans::Explain(const TScaner &scan)
{
    m_failures.clear();
    for (const TQueryError &error : scan.Errors())
        m_failures[m_selection.QueryIndex(error.Engine.Id, error.KeywordId)] = error.Message;
}

QList<int> TComparedScans::AbsentQueries() const
{
    QList<int> absent;
    for (int query = 0; query < m_isScanned.size(); ++query) {
        if (!m_isScanned[query])
            absent += query;
    }
    return absent;
}

// The pointer goes into `hits` and holds only until that list changes.
const TRankData::Found *TRankData::Scanned::find(int subject) const
{
    const auto found = std::ranges::find(hits, subject, &Found::Subject);
    return found == hits.end() ? nullptr : &*found;
}

TPlace TRankData::Scanned::placeOf(const Found *hit, int site) const
{
    if (hit)
        return {hit->Day, hit->Position, hit->Page};
    // Without a hit, a date means "looked for and not found", and an invalid date means "not
    // known". A competitor must be among the sites looked for; the own site needs a whole result.
    return {(site ? sites.contains(site) : isWhole) ? day : QDate()};
}

bool TRankData::isWhole(const TQueryResult &result) const
{
    // With FirstOnly the first hit is all that is asked for, so the result is whole in any case.
    return Selection().Profile.FirstOnly || result.Depths.isEmpty();
}

TRankData::Scanned TRankData::scanned(QDate day, const TQueryResult &result)
{
    Scanned scanned{day, result.Total, result.Sites, isWhole(result), {}};
    forBestHits(result, Selection(), m_urls, [&](const TRankHit &hit) { scanned.hits.append({hit, day}); });
    return scanned;
}

void TRankData::clear()
{
    m_last.fill({}, Selection().QueryCount());
    m_before.fill({}, Selection().QueryCount());
    // Subjects of the own site are ids in this map, so it has to be emptied together with both
    // lists.
    m_urls = {};
}

void TRankData::setLast(int query, QDate day, const TQueryResult &result)
{
    m_last[query] = scanned(day, result);
}

void TRankData::setCompared(int query, QDate day, const TQueryResult &result)
{
    m_before[query] = scanned(day, result);
}

// The own site is held against its best before the last scan, competitors against their best including it.
void TRankData::offerBest(int query, QDate day, const TQueryResult &result)
{
    if (Selection().Report == repMySite && day == Compared().Last)
        return;
    Scanned &best = m_before[query];
    // One whole result among the days is enough. The check of the day keeps the initial value of
    // an unused entry from counting.
    best.isWhole = isWhole(result) || (best.isWhole && best.day.isValid());
    if (best.hits.isEmpty())
        best.day = day; // a site or page that none of these days had is new
    forBestHits(result, Selection(), m_urls, [&](const TRankHit &hit) {
        const auto known = std::ranges::find(best.hits, hit.Subject, &Found::Subject);
        // At equal positions the later day wins, provided the days are offered from old to new: 5
        // on 1 May, 3 on 4 May, 3 on 9 May and 7 on 12 May leave 3 on 9 May.
        if (known == best.hits.end())
            best.hits.append({hit, day});
        else if (hit.Position <= known->Position)
            *known = {hit, day};
        else
            return;
        best.day = day;
    });
    // The competition comes from the same day as the latest best hit.
    if (best.day == day)
        best.total = result.Total;
}

void TRankData::build()
{
    m_top.clear();
    m_all.clear();
    int query = 0;
    for (const TEngine &engine : Selection().Engines) {
        for (const TPhrase &keyword : Selection().Keywords) {
            // The counter has to run as the query indexes do, keyword by keyword within each
            // engine. With three keywords, the second keyword of the second engine is query 4.
            const Scanned &last = m_last.at(query), &before = m_before.at(query);
            // If the last scan has no result for the query, its competition comes from the
            // compared one, and CompetitionDay says so.
            const TCmpData row{.State = State(query), .Engine = engine.Id, .Keyword = keyword.Id,
                               .Competition = last.day.isValid() ? last.total : before.total,
                               .CompetitionDay = last.day.isValid() ? QDate() : before.day, .Failure = Failure(query)};
            ++query;
            if (Selection().Report == repMySite)
                addOwnRows(row, last, before);
            else
                addCompetitorRows(row, last, before);
        }
    }
}

void TRankData::addOwnRows(TCmpData row, const Scanned &last, const Scanned &compared)
{
    const auto rowOf = [&](const Found *now, const Found *then) {
        row.Url = now ? now->Subject : then ? then->Subject : 0;
        row.Kind = now ? now->Kind : 0;
        row.Current = last.placeOf(now);
        row.Compared = compared.placeOf(then);
        return row;
    };
    const auto bestOf = [](const QList<Found> &hits) {
        // The lowest position, and of equal ones the newest, hence the negated day.
        const auto order = [](const Found &hit) { return std::pair(hit.Position, -hit.Day.toJulianDay()); };
        return hits.isEmpty() ? nullptr : &*std::ranges::min_element(hits, {}, order);
    };
    // The two best hits may be different pages; the row then bears the address of the current one.
    // m_all, in contrast, compares page with page.
    m_top += rowOf(bestOf(last.hits), bestOf(compared.hits));

    if (row.IsPending() || (last.hits.isEmpty() && compared.hits.isEmpty())) {
        // One row without an address keeps the query visible.
        m_all += rowOf(nullptr, nullptr);
        return;
    }
    const auto isHidden = [this](const Found &hit) { return !NamesPage(m_urls.getWideById(hit.Subject)); };
    // If the other scan has just a hidden page, /a may have been that page. Its place there is set
    // to unknown, because "not found" would be a claim.
    const auto mayHave = [&](const Scanned &other, const Found &hit) { // a page that the engine hides may be any
        return !other.hits.isEmpty() && (isHidden(hit) || std::ranges::any_of(other.hits, isHidden));
    };
    for (const Found &hit : last.hits) {
        const Found *then = compared.find(hit.Subject);
        m_all += rowOf(&hit, then);
        if (!then && mayHave(compared, hit))
            m_all.last().Compared = {};
    }
    for (const Found &hit : compared.hits) {
        if (last.find(hit.Subject))
            continue;
        m_all += rowOf(nullptr, &hit);
        if (mayHave(last, hit))
            m_all.last().Current = {};
    }
}

// For own-site reports, whose rows stand one a query and so share their index with m_before.
// Changes something only with FirstOnly, where the best hits of two scans may be different pages.
TCmpDataArr TRankData::PageRows() const
{
    TCmpDataArr rows = Rows();
    for (qsizetype query = 0; Selection().Profile.FirstOnly && query < rows.size(); ++query) {
        const Scanned &before = m_before.at(query);
        if (!rows[query].Current.Position || before.hits.isEmpty())
            continue;
        const Found *same = before.find(rows[query].Url);
        rows[query].Compared = same ? before.placeOf(same) : TPlace(); // that scan stopped at the other page
    }
    return rows;
}

void TRankData::addCompetitorRows(TCmpData row, const Scanned &last, const Scanned &compared)
{
    // The best position of the selected competitors in the last scan; each of their rows carries
    // it.
    if (!last.hits.isEmpty())
        row.BestPosition = std::ranges::min(last.hits, {}, &Found::Position).Position;
    for (const TPhrase &competitor : Selection().Competitors) {
        const Found *now = last.find(competitor.Id);
        row.Site = competitor.Id;
        row.Kind = now ? now->Kind : 0;
        row.Current = last.placeOf(now, competitor.Id);
        row.Compared = compared.placeOf(compared.find(competitor.Id), competitor.Id);
        m_top += row;
    }
}

TRankHistory LoadHistory(const TProjectStore &store, const TSelection &selection, QDate from, QDate to, std::stop_token stop)
{
    TRankHistory history;
    const bool firstOnly = selection.Report == repMySite && selection.Profile.FirstOnly;
    const auto add = [&](QDate day, const TQueryResult &result) {
        // Hits of all scans lie in one list, and a scan holds its start and count. If 12 are there
        // and this one adds 3, it starts at 12 and the next at 15, so its hits must be added
        // without others between.
        TRankHistory::TScan scan{day, result.Total, result.Engine, result.Keyword, int(history.Hits.size()), 0, result.Depths.isEmpty()};
        const auto addHit = [&](const TRankHit &hit) {
            history.Hits += hit;
            ++scan.Count;
            if (selection.Report == repMySite && !NamesPage(history.Urls.getWideById(hit.Subject))) // it may be any page
                scan.IsWhole = false;
        };
        forBestHits(result, selection, history.Urls, [&](const TRankHit &hit) {
            if (!firstOnly || scan.Count == 0)
                addHit(hit);
            else
                scan.IsWhole = false; // left out, not lost
        });
        for (const int site : result.Sites) {
            // A hit with nothing but its subject records a competitor that was looked for and not
            // found. Counting those already added keeps a repeated site from getting two.
            if (selection.CompetitorIndex(site) >= 0 && std::ranges::count(history.HitsOf(scan), site, &TRankHit::Subject) == 0)
                addHit({site});
        }
        history.Scans += scan;
    };
    const auto addDay = [&](const TDayResults &day) {
        forSelected(day.Queries, selection, store, [&](int, const TQueryResult &result) { add(day.Day, result); });
    };
    store.ForEachDay(selection.Report, from, to, addDay, stop);
    return history;
}

} // namespace Posicore

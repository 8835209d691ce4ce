/*
 * Rates each site's hits with the profile's formula and sums them by site, engine and keyword.
 * clear() comes first: it compiles the formula and lays out blank details and rows, whose order
 * the other methods use to compute indexes. setLast(), setCompared() and offerBest() then store
 * rated scans in the details, and build() derives all sums from these. Sums start as NotCounted,
 * so that "no data" stays apart from a true 0.
 */
#include "Posicore/ScoreFormulaUnit.h"
#include "Posicore/reports/ScoreData.h"
#include "platform/objects/Text.h"

namespace Posicore {
namespace {

using THalf = qint64 TScorePair::*;

// The first value replaces NotCounted, even when it is 0: a query that scored nothing gives 0, not
// "no data".
void add(qint64 &sum, qint64 value = 1)
{
    sum = (sum == NotCounted ? 0 : sum) + value;
}

// Position 7 counts only in Top10 if the ranges are disjoint; otherwise it counts in Top10, Top20,
// Top30 and Other.
void CheckTopPoss(TSumData &sum, THalf half, int position, bool disjoint)
{
    // Has to ascend, because a disjoint count stops at the first range that fits. The last limit
    // takes every position.
    static constexpr std::pair<TScorePair TSumData::*, int> ranges[] = {{&TSumData::Best, 1}, {&TSumData::Top5, 5}, {&TSumData::Top10, 10},
        {&TSumData::Top20, 20}, {&TSumData::Top30, 30}, {&TSumData::Other, INT_MAX}};
    for (const auto &[range, last] : ranges) {
        if (position > last)
            continue;
        add(sum.*range.*half);
        if (disjoint)
            return;
    }
}

void countScan(TSumData &sum, THalf half, const TPosInfo &scan, bool disjoint, bool isScored = true)
{
    if (!scan.Day.isValid())
        return;
    if (isScored)
        add(sum.Score.*half, scan.Score);
    // Ranked and NotRanked count the query once, while the ranges below count each of its hits.
    add(scan.Hits.isEmpty() ? sum.NotRanked.*half : sum.Ranked.*half);
    for (const TPosScore &hit : scan.Hits)
        CheckTopPoss(sum, half, hit.Position, disjoint);
}

void CheckSumData(TSumData &sum, const TDetail &detail, bool disjoint)
{
    sum.HasUnscored |= detail.Last.IsUnscored;
    countScan(sum, &TScorePair::Last, detail.Last, disjoint);
    countScan(sum, &TScorePair::Compared, detail.Compared, disjoint);
    // The comparisons from here on need both scans; the sums above take whichever there is.
    if (!detail.Last.Day.isValid() || !detail.Compared.Day.isValid())
        return;
    // If either scan is unscored, both scores are left out, so that the two totals cover the same
    // queries. The positions still count.
    countScan(sum, &TScorePair::LastOfBoth, detail.Last, disjoint, detail.HasBothScores());
    countScan(sum, &TScorePair::ComparedOfBoth, detail.Compared, disjoint, detail.HasBothScores());
    const QList<TPosScore> &now = detail.Last.Hits, &then = detail.Compared.Hits;
    // Hits are paired by their order, not by page. From 12 to 8 is a gain of 4 and counts as moved
    // up.
    for (int i = 0; i < qMin(now.size(), then.size()); ++i) {
        const int gain = then[i].Position - now[i].Position;
        add((gain > 0 ? sum.MovedUp : gain < 0 ? sum.MovedDown : sum.NotChanged).Last);
    }
    // Counts once, however many hits differ: 3 now against 1 before is one New.
    if (now.size() != then.size())
        add((now.size() > then.size() ? sum.New : sum.Dropped).Last);
}

QMap<int, int> weightsOr(const QMap<int, int> &own, const Ref<zqDataStore::IIdStore> &builtIn)
{
    // Own weights replace the built-in ones as a whole. A key that they lack isn't looked up there
    // but gets the weight for unlisted ones.
    if (!own.isEmpty())
        return own;
    QMap<int, int> weights;
    for (const auto &[key, slot] : builtIn->slots())
        weights[key] = slot.value.toInt();
    return weights;
}

// `row` is one engine or keyword of the site.
void countVisibility(TScorePair &visible, TScorePair &invisible, const TSumData &row)
{
    // Each half is judged by itself: one ranked query makes the row visible, and a row without any
    // scan adds to neither side. NotCounted is below 0, so it fails both tests.
    for (const THalf half : {&TScorePair::Last, &TScorePair::Compared, &TScorePair::LastOfBoth, &TScorePair::ComparedOfBoth}) {
        if (row.Ranked.*half > 0)
            add(visible.*half);
        else if (row.NotRanked.*half > 0)
            add(invisible.*half);
    }
}

} // namespace

void TScoreData::clear()
{
    const TSelection &selection = Selection();
    const TNamedProfile &profile = selection.Profile;
    m_formula = std::make_shared<TScoreFormulaObject>();
    m_formula->Compile(profile.Formula.trimmed().isEmpty() ? DefaultScoreFormula : profile.Formula.trimmed());
    m_posWeights = weightsOr(profile.PositionWeights, ScorePosDef());
    const QMap<int, int> seWeights = weightsOr(profile.EngineWeights, ScoreSesDef());

    m_seWeights.clear();
    m_details.clear();
    m_details.reserve(selection.QueryCount() * selection.Competitors.size());
    // This nesting fixes the index of a detail: query * sites + site, where query is engine *
    // keywords + keyword. With 5 keywords and 3 sites, engine 1 and keyword 2 make query 7, whose
    // details start at 21.
    for (const TEngine &engine : selection.Engines) {
        m_seWeights += seWeights.value(engine.SeId, UnlistedSeWeight);
        for (const TPhrase &keyword : selection.Keywords) {
            for (const TPhrase &site : selection.Competitors)
                m_details.append({engine.Id, keyword.Id, site.Id});
        }
    }

    m_pub = {};
    const auto addRows = [&](QList<TSumData> &rows, int id) {
        for (const TPhrase &site : selection.Competitors)
            rows.append({site.Id, id});
    };
    addRows(m_pub.Sum, 0);
    for (const TEngine &engine : selection.Engines)
        addRows(m_pub.BySe, engine.Id);
    for (const TPhrase &keyword : selection.Keywords)
        addRows(m_pub.ByKey, keyword.Id);
}

std::span<TDetail> TScoreData::detailsOf(int query)
{
    const qsizetype sites = Selection().Competitors.size();
    return {m_details.data() + query * sites, size_t(sites)};
}

int TScoreData::getScore(int query, const TPosScore &hit, qint64 competition) const
{
    // Queries run through all keywords of one engine before the next, so the division gives the
    // engine's place: query 7 of 5 keywords is engine 1.
    return m_formula->GetScore(m_seWeights[query / Selection().Keywords.size()], m_posWeights.value(hit.Position, UnlistedPosWeight), competition,
        hit.Page, hit.Position);
}

TPosInfo TScoreData::rate(int query, int site, QDate day, const TQueryResult &result) const
{
    // Without a day this means "not looked for". A site that was looked for but not found has the
    // day and no hits.
    if (!result.Sites.contains(site))
        return {};
    const TNamedProfile &profile = Selection().Profile;
    TPosInfo info{day, result.Total};
    for (const THit &hit : result.Hits) {
        TPosScore rated{hit.Site == site ? hit.Position(profile.SpecShow(), profile.Subdomains) : 0, hit.Page};
        // Drops hits of other sites, and those to which Position() gives no place under the
        // profile's settings.
        if (rated.Position == 0)
            continue;
        rated.Score = getScore(query, rated, result.Total);
        info.Score += rated.Score;
        info.Hits += rated;
        // Stops after the first hit that counts, which needn't be the first in the results.
        if (profile.FirstOnly)
            break;
    }
    const QString formula = profile.Formula.trimmed();
    // A score of 0 is blamed on the missing total only if the formula uses Competition; a blank
    // one stands for the default and is treated as using it. With any other formula the 0 is a
    // real score.
    info.IsUnscored = !info.Competition && !info.Score && !info.Hits.isEmpty() && (formula.isEmpty() || formula.contains("Competition", Qt::CaseInsensitive));
    return info;
}

void TScoreData::setLast(int query, QDate day, const TQueryResult &result)
{
    for (TDetail &detail : detailsOf(query)) {
        // A site that this scan didn't look for keeps what it had, whereas setCompared() blanks
        // it.
        if (result.Sites.contains(detail.Site))
            detail.Last = rate(query, detail.Site, day, result);
    }
}

void TScoreData::setCompared(int query, QDate day, const TQueryResult &result)
{
    for (TDetail &detail : detailsOf(query))
        detail.Compared = rate(query, detail.Site, day, result);
}

// Of equal scores the better position counts, then the later day: where an engine tells no total, all of them are 0.
void TScoreData::offerBest(int query, QDate day, const TQueryResult &result)
{
    // The position is negated so that a better one ranks higher: -3 is above -8. No hit ranks
    // lowest.
    const auto rank = [](const TPosInfo &scan) { return std::pair(scan.Score, scan.Hits.isEmpty() ? INT_MIN : -scan.Hits.first().Position); };
    for (TDetail &detail : detailsOf(query)) {
        TPosInfo offered = rate(query, detail.Site, day, result);
        // On a full tie the scan offered last wins, so the days have to be offered in ascending
        // order for the later one to stay.
        if (offered.Day.isValid() && (!detail.Compared.Day.isValid() || rank(offered) >= rank(detail.Compared)))
            detail.Compared = std::move(offered);
    }
}

void TScoreData::build()
{
    const TSelection &selection = Selection();
    const qsizetype sites = selection.Competitors.size(), keywords = selection.Keywords.size();
    for (QList<TSumData> *rows : {&m_pub.Sum, &m_pub.BySe, &m_pub.ByKey}) { // in place: tables point to them
        for (TSumData &row : *rows)
            row = {row.Site, row.Row};
    }
    for (qsizetype i = 0; i < m_details.size(); ++i) {
        const qsizetype query = i / sites, site = i % sites;
        if (TCmpData{.State = State(int(query))}.IsPending())
            continue;
        // Detail 22 with 3 sites and 5 keywords is query 7, site 1. It goes into Sum[1], BySe[1 *
        // 3 + 1 = 4] and ByKey[2 * 3 + 1 = 7].
        for (TSumData *sum : {&m_pub.Sum[site], &m_pub.BySe[query / keywords * sites + site], &m_pub.ByKey[query % keywords * sites + site]})
            CheckSumData(*sum, m_details.at(i), !selection.Profile.CumulativeRanges);
    }
    // Has to follow the loop above, as it reads the finished engine and keyword rows. Without
    // sites there are no rows, so nothing is divided by 0.
    for (qsizetype i = 0; i < m_pub.BySe.size(); ++i)
        countVisibility(m_pub.Sum[i % sites].VisibleSe, m_pub.Sum[i % sites].InvisibleSe, m_pub.BySe[i]);
    for (qsizetype i = 0; i < m_pub.ByKey.size(); ++i)
        countVisibility(m_pub.Sum[i % sites].VisibleKw, m_pub.Sum[i % sites].InvisibleKw, m_pub.ByKey[i]);
}

QString TScoreData::WhyWithoutScore() const
{
    QStringList names;
    for (const TEngine &engine : Selection().Engines) {
        // Names an engine once, however many of its finds lack a score.
        if (std::ranges::any_of(m_details, [&](const TDetail &detail) { return detail.Engine == engine.Id && detail.Last.IsUnscored; }))
            names += engine.Name;
    }
    return names.isEmpty() ? QString() : tr("Positions on %1 score 0: no total number of results was given there, and the formula uses Competition.").arg(names.join(", "));
}

} // namespace Posicore

/*
 * Builds the list of a project's sites that have one status, rated by what a search profile has
 * found and narrowed by a view filter. Execute loads profile and filter, readSites collects the
 * candidates with their measures, and only then are sites dropped by number of competitors and by
 * rank. readRows fetches the texts of those that remain, so the costlier columns are read for
 * listed sites only.
 */
#include "Allycore/ReportBuilder.h"
#include "Allycore/Database.h"
#include "Allycore/DomainMasks.h"
#include "Allycore/PartnerToolsUnit.h"

namespace Allycore {

// A measure without a value means that the search gave the site nothing that counts; 0 is a value
// and can still get it listed.
struct TReportBuilder::TSite
{
    QString Domain;
    bool Manual, Included;
    std::optional<int> Score{}, Competitors{};
};

// Those with the status that the masks let pass, with what the searches have found of them.
std::map<int, TReportBuilder::TSite> TReportBuilder::readSites(const TSearchProfile &profile, const TViewFilter &filter) const
{
    const TDomainMasks excluded(profile.Masks + '\n' + (filter.Exclude ? filter.MaskExclude : "")), included(filter.Include ? filter.MaskInclude : "");
    std::map<int, TSite> sites;
    Select("SELECT ID, SITE_DOMAIN, ADD_MANUALLY FROM PROJECT_SITE LEFT JOIN SITE ON ID = ID_SITE WHERE ID_PROJECT = :P AND STATUS = :S",
        {{"P", m_project}, {"S", m_status}}, [&](const Query &row) {
            const QString domain = row.text(1);
            const bool isIncluded = !filter.Include || included.MatchesAnyMask(domain);
            // A site that no include mask matches stays only when there are no such masks. Its
            // Included is then false, so it gets no keyword score and only its competitors can
            // list it.
            if ((isIncluded || included.IsEmpty()) && !excluded.MatchesAnyMask(domain))
                sites.emplace(row.integer(0), TSite{domain, row.boolean(2), isIncluded});
        });
    const auto forResults = [&](const QString &phrases, const QString &value, const std::function<void(int id, TSite &, int value)> &each) {
        // Without LEFT the database engine would read what all projects have found.
        Select(QString("SELECT R.ID_SITE, R.ID_SE, %2 FROM PROFILE_%1 L LEFT JOIN SEARCH_%1 R ON R.ID_%1 = L.ID_%1 WHERE L.ID_PROFILE = :PROFILE").arg(phrases, value),
            {{"PROFILE", profile.Id}}, [&](const Query &row) {
            // The callback returns nothing, so a plain return would only skip this row; the
            // exception ends the whole reading.
            if (IsStopped())
                throw Abort();
            if (const auto site = sites.find(row.integer(0)); site != sites.end() && profile.Engines.contains(row.integer(1)))
                each(site->first, site->second, row.integer(2));
        });
    };

    // A kind of search counts only if both the profile and the filter have its bit.
    const int kinds = profile.SearchType & filter.SearchType;
    if (kinds & stKeywords) {
        forResults("KEYWORD", "R.SCORE", [](int, TSite &site, int score) {
            // Scores add up over phrases and engines: 5 and 3 make 8.
            if (site.Included)
                site.Score = site.Score.value_or(0) + score;
        });
    }
    if (kinds & stCompetitors) {
        QHash<int, QString> counted; // their domains
        // With CountOwnSite off, rows whose SURROGATE is 1 are left out, and their finds then
        // don't count.
        Select("SELECT ID, URL FROM COMPETITOR WHERE ID_PROJECT = :P AND SURROGATE <= :OWN", {{"P", m_project}, {"OWN", filter.CountOwnSite}},
            [&](const Query &row) { counted[row.integer(0)] = NormalizeUrl(row.text(1), true); });
        std::set<std::pair<int, int>> named;
        forResults("COMPETITOR", "R.ID_COMPETITOR", [&](int id, TSite &site, int competitor) {
            // A competitor missing from counted falls back to the site's own domain and so doesn't
            // count, just as a competitor's own site doesn't count for itself. The set lets each
            // pair count once, though several engines may report it.
            const bool counts = counted.value(competitor, site.Domain) != site.Domain && named.emplace(id, competitor).second;
            site.Competitors = site.Competitors.value_or(0) + counts;
        });
    }
    return sites;
}

// A profile or filter that can't be found is replaced by one with default values.
void TReportBuilder::Execute()
{
    const TSearchProfile profile = LoadProfile(m_project, m_profileName).value_or(TSearchProfile());
    const TViewFilter filter = LoadFilter(m_project, m_filterName).value_or(TViewFilter());
    std::map<int, TSite> sites = readSites(profile, filter);
    const auto isListed = [&](const auto &each) {
        const TSite &site = each.second;
        return site.Score || site.Competitors || (filter.SearchType == stBoth && site.Included && (site.Manual || m_status == ssTrash));
    };
    for (auto &[id, site] : sites) {
        // An empty optional is less than any number, so it just stays empty. With LinksNumber 2, a
        // count of 1 is dropped and 2 stays. This has to precede isListed, which asks only whether
        // there is a value.
        if (site.Competitors < filter.LinksNumber)
            site.Competitors.reset();
    }
    // Counted before the cut to the best, so it may be larger than the number of rows.
    Result.Found = int(std::ranges::count_if(sites, isListed));

    // A site that is among the best of one search shows what the other has found of it too.
    std::set<int> best;
    for (const auto measure : {&TSite::Score, &TSite::Competitors}) {
        std::vector<std::pair<int, int>> order;
        for (const auto &[id, site] : sites) {
            // Negated so that the ascending sort puts the highest first: 9 and 7 become -9 and -7.
            // Equal values go by the smaller id.
            if (site.*measure)
                order.emplace_back(-*(site.*measure), id);
        }
        std::ranges::sort(order);
        // The minimum keeps resize from filling a short list up with pairs of zeros.
        order.resize(std::min(order.size(), size_t(DepthToSiteLimit(profile.Filtering))));
        for (const auto &[value, id] : order)
            best.insert(id);
    }
    // Sites added by hand and those in the trash needn't be among the best, but have to be listed.
    std::erase_if(sites, [&](const auto &each) { return !isListed(each) || !(best.contains(each.first) || each.second.Manual || m_status == ssTrash); });
    readRows(sites);
}

void TReportBuilder::readRows(const std::map<int, TSite> &listed)
{
    Read([&] {
        Query row = Prepare("SELECT NOTES, TITLE, DESCRIPTION, KEYWORDS, PAGE_RANK, TRAFFIC_RANK FROM SITE "
                            "JOIN PROJECT_SITE ON ID_PROJECT = :P AND ID_SITE = :S WHERE ID = :S");
        // Keeps a missing rank apart from a rank of 0.
        const auto number = [&](int column) { return row.isNull(column) ? std::nullopt : std::optional(row.integer(column)); };
        for (const auto &[id, site] : listed) {
            // A stop leaves the rows read so far in Result.
            if (IsStopped())
                return;
            // A site that has left the project since readSites gives no row and is passed over.
            if (row.bind(0, m_project).bind(1, id).next())
                Result.Rows.push_back({{id, site.Domain, m_status, row.text(0)}, site.Score, site.Competitors, row.text(1), row.text(2), row.text(3), number(4), number(5)});
            row.close();
        }
    });
}

} // namespace Allycore

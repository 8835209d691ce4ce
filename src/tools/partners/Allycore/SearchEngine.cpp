/*
 * Runs the one or two modes of a search profile as jobs side by side. Each mode has a TModeSearch,
 * which builds the query, stores every page of results as it arrives and remembers the addresses
 * seen for each engine and phrase. When such a query is done, the rows of earlier runs that it
 * hasn't seen are outdated; a failed or stopped query leaves them as they were. Execute() checks
 * the profile, connects the jobs' events and blocks until they have ended.
 */
#include "Allycore/SearchEngine.h"
#include "Allycore/Database.h"
#include "Allycore/DomainMasks.h"
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/PartnerToolsUnit.h"
#include <list>

using namespace JXSEJobCmn;

namespace Allycore {
namespace {

constexpr int BestScore = 100, MostLinkingPages = 1000, LinkingPagesMode = 2;

// One mode of a run: its job, and where its results go. Used by the job's thread alone.
class TModeSearch
{
public:
    TModeSearch(const TSearchProfile &profile, TSearchType mode, const TSearchPlan &plan)
        : m_profile(profile), m_byKeywords(mode == stKeywords), m_plan(plan) {}

    TSEWorkStartData StartData(bool interactive) const
    {
        TSEWorkStartData start;
        start.ToolId = m_byKeywords ? tiKeywords : tiLinks;
        start.Mode = m_byKeywords ? 0 : LinkingPagesMode;
        start.SeIds = m_plan.Engines;
        // The order must be that of the plan: answers carry a PhraseIndex, which is looked up in
        // m_plan.Phrases.
        for (const JXSEPhrases::TPhrase &phrase : m_plan.Phrases)
            start.Phrases += phrase.Text;
        start.ByPages = false;
        // The profile's depth counts for keywords only; competitors have a fixed limit.
        start.Results = m_byKeywords ? DepthToResultCount(m_profile.ScanDepth) : MostLinkingPages;
        start.NaturalOnly = true;
        start.NormalizeUrls = m_byKeywords;
        start.Interactive = interactive;
        return start;
    }

    void StorePage(const TSEDataRecord &page)
    {
        QSet<QString> &seen = m_seen[{page.SeId, page.PhraseIndex}];
        QSet<QString> after;
        // The block works on a copy, which replaces the set only after Write() has returned. If it
        // throws, seen still holds just what was stored before.
        Write([&] {
            after = seen;
            Query store = Prepare(m_byKeywords
                ? "UPDATE OR INSERT INTO SEARCH_KEYWORD (ID_SE, ID_KEYWORD, ID_SITE, URL, SCORE) VALUES (:SE, :PHRASE, :SITE, :URL, :SCORE) "
                  "MATCHING (ID_SE, ID_KEYWORD, ID_SITE, URL)"
                : "UPDATE OR INSERT INTO SEARCH_COMPETITOR (ID_SE, ID_COMPETITOR, ID_SITE, URL) VALUES (:SE, :PHRASE, :SITE, :URL) "
                  "MATCHING (ID_SE, ID_COMPETITOR, ID_SITE, URL)");
            for (const TSEResult &result : page.Results) {
                // Cut to the stored length before it is compared, so that OutdateOthers() finds
                // the same text in the database.
                const QString url = NormalizeUrl(result.Url, false).left(MaxAddress);
                if (!isCandidate(result.Url) || after.contains(url))
                    continue;
                // Places are those of the parameters in the statement; only the keyword statement
                // has a fifth one, the score.
                store.bind(0, page.SeId).bind(1, m_plan.Phrases[page.PhraseIndex].Id).bind(3, url);
                store.bind(2, AddSite(m_profile.ProjectId, result.Url, ssNotReviewed, false, false));
                // The first address gets 100, the second 99, and from the hundredth on each gets
                // 1. Zero is kept for outdated rows. The count goes on over the pages of a query,
                // while skipped results and repeated addresses take no place.
                if (m_byKeywords)
                    store.bind(4, std::max(1, BestScore - int(after.size())));
                store.execute();
                after += url;
            }
        });
        seen = after;
    }

    // A page that a keyword no longer finds stays without a score; one that no longer names the competitor goes.
    void OutdateOthers(int engine, int phraseIndex)
    {
        // Takes the set out, as the query is over. If it has found nothing, the set is empty and
        // all its older rows are outdated.
        const QSet<QString> seen = m_seen.take({engine, phraseIndex});
        const QString rows = m_byKeywords ? " WHERE ID_SE = :SE AND ID_KEYWORD = :PHRASE AND SCORE > 0" : " WHERE ID_SE = :SE AND ID_COMPETITOR = :PHRASE";
        const int phrase = m_plan.Phrases[phraseIndex].Id;
        Write([&] {
            Query outdate = Prepare((m_byKeywords ? "UPDATE SEARCH_KEYWORD SET SCORE = 0" : "DELETE FROM SEARCH_COMPETITOR") + rows
                + " AND ID_SITE = :SITE AND URL = :URL");
            Select(QString("SELECT ID_SITE, URL FROM SEARCH_") + (m_byKeywords ? "KEYWORD" : "COMPETITOR") + rows, {{"SE", engine}, {"PHRASE", phrase}},
                [&](const Query &old) {
                    if (!seen.contains(old.text(1)))
                        outdate.bind(0, engine).bind(1, phrase).bind(2, old.integer(0)).bind(3, old.text(1)).execute();
                });
        });
    }

private:
    // Drops addresses without a domain, the project's own site, those that the profile's masks
    // match and ignored domains.
    bool isCandidate(const QString &url) const
    {
        const QString domain = NormalizeUrl(url, true);
        return !domain.isEmpty() && !DomainMatches(domain, m_ownDomain) && !m_masks.MatchesAnyMask(domain) && !IsIgnoredDomain(domain);
    }

    // A reference, so the profile must outlive the search. It has to stay above m_masks and
    // m_ownDomain, which are initialised from it in the order of declaration.
    const TSearchProfile &m_profile;
    const bool m_byKeywords;
    const TSearchPlan m_plan;
    const TDomainMasks m_masks{m_profile.Masks};
    const QString m_ownDomain = NormalizeUrl(GetProjectUrl(m_profile.ProjectId), true);
    QMap<std::pair<int, int>, QSet<QString>> m_seen; // in this run, by engine and phrase

public:
    TJXSEJobCmp Job;
    TSEWorkProgressRecord Latest; // under the run's lock
};

} // namespace

void TSearchEngine::Execute()
{
    CheckSEList();
    const auto profile = LoadProfile(m_project, m_profileName);
    if (!profile)
        throw Exception(tr("There is no profile \"%1\".").arg(m_profileName));

    std::mutex guard;
    // A list, because handlers and queries hold references to its elements, which must not move
    // when the second is added.
    std::list<TModeSearch> searches;
    for (const TSearchType mode : {stKeywords, stCompetitors}) {
        // SearchType is a set of bits, so a profile may have either mode or both.
        if (!(profile->SearchType & mode))
            continue;
        const TSearchPlan plan = PlanOf(*profile, mode);
        if (plan.Phrases.isEmpty())
            throw Exception(mode == stKeywords ? tr("Empty keywords list") : tr("Empty competitors list"));
        // A mode without engines is left out, whereas one without phrases ends the run above.
        if (!plan.Engines.isEmpty())
            searches.emplace_back(*profile, mode, plan);
    }
    if (searches.empty())
        throw Exception(tr("Empty search engines list"));
    // The search goes on, but a message counts as an error, so it finishes with fcErrors unless it
    // is stopped.
    if (searches.size() == 1 && profile->SearchType == stBoth)
        Message(tr("The profile has search engines for only one of its two modes."));

    std::vector<TQueries> queries;
    for (TModeSearch &search : searches) {
        search.Job.OnReceivePage = [&search](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &) { search.StorePage(page); };
        search.Job.OnProgress = [this, &search](qintptr, int task, const TSEWorkProgressRecord &progress) {
            const TSEWorkProgressDetailRecord &detail = progress.Details[task];
            // A database error becomes a message here and doesn't leave the handler; OnDetails is
            // posted all the same.
            try {
                if (detail.State == tsDone) {
                    search.OutdateOthers(detail.SeId, detail.PhraseIndex);
                    SetScanningDate(m_project); // not before: the lists would be an older search's
                }
            } catch (const Exception &error) {
                Message(error.text());
            }
            Post([this, phrase = progress.Phrases[detail.PhraseIndex], engine = progress.SeNames.value(detail.SeIndex), state = detail.State] {
                Q_EMIT OnDetails(phrase, engine, state);
            });
        };
        // Comes from either job, hence the lock. 30 and 60 percent show 45. With one mode, front
        // and back are the same search, and the average is its own value.
        search.Job.OnTimeProgress = [&, this](qintptr, const TSEWorkProgressRecord &progress) {
            const std::lock_guard lock(guard);
            search.Latest = progress;
            const TSEWorkProgressRecord &first = searches.front().Latest, &last = searches.back().Latest;
            const TSEWorkProgressRecord &slower = first.TimeLeft == last.TimeLeft ? progress : first.TimeLeft > last.TimeLeft ? first : last;
            Progress(qRound((first.Percent + last.Percent) / 2), slower.StatusText, slower.TimeLeft);
        };
        queries.push_back({search.Job, search.StartData(m_interactive)});
    }
    RunQueries(queries);
}

} // namespace Allycore

#include "moc_SearchEngine.cpp"

/*
 * Carries out a view's requests: searching for keywords, refreshing the basket, importing the
 * site's own keywords, analyzing. Each request calls prepare(), which refuses while another one
 * runs, and then begin() with one or two steps as phases. These start jobs through the ask
 * functions; a job fetches on another thread, and a step on the main thread stores the answer in
 * TDat and tells the window through a handler. Errors of steps and jobs end in report(). After the
 * last phase `outcome` is reset, and the next request can come.
 */
#include "Termcore/Run.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Tools.h"
#include "JXSEHttpPageScan/MetaKeywords.h"
#include "Termcore/Estimator.h"
#include "Termcore/Lists.h"
#include "Termcore/Results.h"
#include "Termcore/Visits.h"
#include "core/Log.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"
#include "zqVaxoUtils/uzqTools.h"
#include <condition_variable>

using namespace JXSEJobCmn;
using JXSEHttpPageScan::TMetaKeyword;
using Sessionxml::TSearchesAnswer;

namespace Termcore {
namespace {

using Step = TPhases::Step;

constexpr int mostRecentInputs = 50, mostDetailsPages = 5, mostVisitsOfSuggestions = 1000;

// What the user was last told on which day.
const QString daysKey = QStringLiteral("Termhunter\\UI"), limitDay = QStringLiteral("TickerLockedMessageLastTime"),
              updateDay = QStringLiteral("DatabaseUpdatedMessageLastTime");

bool isToday(const QString &day)
{
    // Any stored number but today's means no, so a mark lapses by itself when the local date
    // changes.
    return JXSECmn::reg_GetInt(daysKey, day) == JXSECmn::DayNumber(QDate::currentDate());
}

void setToday(const QString &day)
{
    JXSECmn::reg_SetInt(daysKey, day, JXSECmn::DayNumber(QDate::currentDate()));
}

// The phrases keep the order of the keywords, so the phrase index of a query is also the index of
// its keyword. Quotes inside a phrase are taken out before it is quoted, or they would end the
// quotation early.
QStringList phrasesOf(const QList<TKeyword> &keywords, const QString &quote = {})
{
    QStringList phrases;
    for (const TKeyword &keyword : keywords)
        phrases += quote.isEmpty() ? keyword.Phrase : quote + QString(keyword.Phrase).remove(quote) + quote;
    return phrases;
}

// Key of the table of states. Position 0 is a figure of the keyword itself, any other the place of
// a competitor.
struct TCell
{
    TMeasure measure;
    int keyword, position = 0;
    bool operator==(const TCell &) const = default;
    friend size_t qHash(const TCell &cell, size_t seed) { return qHashMulti(seed, cell.measure, cell.keyword, cell.position); }
};
using TCells = QList<TCell>;

// One list for each keyword, in the keywords' order, as query() expects: the cells at a phrase's
// index are those that the phrase will fill.
QList<TCells> cellsOf(const QList<TKeyword> &keywords, const QList<TMeasure> &measures)
{
    QList<TCells> cells;
    for (const TKeyword &keyword : keywords) {
        cells.emplace_back();
        for (const TMeasure measure : measures)
            cells.last().append({measure, keyword.Id});
    }
    return cells;
}

// The copy keeps the function alive while it runs, even if it destroys the run that owns the
// original. After such a call a method must not touch its members unless it knows that the run
// still exists. The argument types come from the handler alone, so what is passed may convert to
// them.
template<class... Arguments>
void tell(const std::function<void(Arguments...)> &handler, std::type_identity_t<Arguments>... arguments)
{
    if (const auto copy = handler) // it may delete the run
        copy(arguments...);
}

} // namespace

// State and steps of the one request that can run at a time. Its members belong to the main
// thread; jobs get copies of what they need and come back through steps, except that some reach
// `phases` to post.
class TRun::Private
{
public:
    Private(TRun &run, TDat &dat);

    void prepare(TView shown);
    void begin(TRunKind kind, const QList<Step> &steps);
    void log(const core::LogText &text, int kind = core::LogWarning) const { zqVaxoUtils::MessageToMeX(PluginName, dat.ProjectId(), text, kind); }
    void report(std::exception_ptr error);
    void tellLimit();

    void askSuggestions(const QString &text, int key);
    // `take` gives how many it has taken, or nothing when it keeps what an earlier scan has found.
    using TTake = std::function<std::optional<int>(const QList<TMetaKeyword> &, bool isWhole)>;
    void scanMetaKeywords(const QStringList &addresses, bool followLinks, TTake take);
    void spy(const QString &text, int key);
    void askSourceKeywords(int key);
    void completeSuggestions(int key);

    void askSearches(const QList<TKeyword> &keywords);
    void askVisits(const QList<TKeyword> &keywords);
    void askEstimates(const QList<TKeyword> &keywords);
    void askRankings(const QList<TKeyword> &keywords);
    void askTotals(const QList<TKeyword> &keywords, TMeasure measure);
    void askAboutCompetitors(const QList<TKeyword> &keywords, TMeasure measure);
    void analyze(const QList<TKeyword> &keywords);

    TRun &run;
    TDat &dat;
    std::optional<TViewData> view;
    // A kind other than rkNone means that a request is running; prepare() and Stop() go by that.
    TRunOutcome outcome;
    // hasNewList is set by the first phase of a search and decides whether the second has anything
    // to complete. Both flags outlive the run, until the next begin().
    bool hasNewList = false, hasErrors = false;
    // Holds the cells that wait or are being scanned; one that is missing counts as settled.
    QHash<TCell, TCellState> states;

private:
    void query(TPhases::TQuery query, const QList<TCells> &cells);
    void mark(const QList<TCells> &cells, TCellState state);
    void replaceSuggestions(int key, const QList<TNewKeyword> &list);
    TVisitsQuestion visitsQuestion(TVisitsSource source) const;
    bool hasCome(const TVisits &visits);
    QString solveCaptcha(const QByteArray &picture, std::stop_token stop);

    // Shared by all estimates of this object, so the estimator's cookies last from one request to
    // the next.
    const std::shared_ptr<platform::CookieJar> m_cookies = std::make_shared<platform::CookieJar>();
    QDate m_statisticsNoticeDay;

public:
    TPhases phases; // the last, so that its jobs have ended before the rest goes
};

TRun::Private::Private(TRun &run, TDat &dat) : run(run), dat(dat)
{
    phases.OnError = [this](std::exception_ptr error) { report(error); };
    // `outcome` is emptied before the handler is called, so that the handler may start the next
    // request or delete the run. For the same reason nothing may follow the call.
    phases.OnEnd = [this] {
        states.clear();
        tell(this->run.OnFinish, std::exchange(outcome, {}));
    };
}

void TRun::Private::prepare(TView shown)
{
    // Without this check a second request would replace the view while steps of the first still
    // read it.
    if (outcome.Kind != rkNone)
        throw Exception(tr("The last request is still running."));
    view.emplace(dat, shown);
}

void TRun::Private::begin(TRunKind kind, const QList<Step> &steps)
{
    // From here on the request counts as running. The phases begin from the event loop, so no step
    // runs before the public method has returned.
    outcome = {kind};
    hasNewList = hasErrors = false;
    phases.Begin(steps);
}

// Sorts errors by what they mean for the rest of the run. A rejected session goes to OnFailure if
// there is such a handler, other session errors go to the log, and a database error cancels the
// whole run. After any other error the remaining jobs and phases go on.
void TRun::Private::report(std::exception_ptr error)
{
    try {
        std::rethrow_exception(error);
    } catch (const Sessionxml::ESessionError &failure) {
        if (failure.number() == zqVaxoCtrls::ssRejected && run.OnFailure)
            tell(run.OnFailure, failure.text());
        else
            Sessionxml::LogSessionError(PluginName, dat.ProjectId(), failure);
    } catch (const platform::DatabaseError &failure) { // what else comes would be lost as well
        run.Cancel();
        log(tr("The results cannot be stored: %1").arg(failure.text()), core::LogError);
    } catch (...) {
        log(platform::currentExceptionText(), core::LogError);
    }
}

void TRun::Private::tellLimit()
{
    // The day is remembered, so askSuggestions() and RefreshBasket() refuse at once for the rest
    // of it, without asking the service again.
    setToday(limitDay);
    log(core::withLinks(tr("You cannot run the report because you have exceeded the daily query limit. To extend your limits, please "
                           "<a href=\"sendmgr://SupportRequest\">contact support</a>.")));
}

// Settled cells are removed instead of stored, which keeps the table as small as the work under
// way. The window is told once for the whole batch, as the last act, since the handler may delete
// the run.
void TRun::Private::mark(const QList<TCells> &cells, TCellState state)
{
    for (const TCells &ofPhrase : cells) {
        for (const TCell &cell : ofPhrase)
            state == csSettled ? void(states.remove(cell)) : void(states.insert(cell, state));
    }
    tell(run.OnCellsChanged);
}

void TRun::Private::replaceSuggestions(int key, const QList<TNewKeyword> &list)
{
    dat.ReplaceSuggestions(key, list);
    hasNewList = true;
    tell(run.OnRowsChanged);
}

void TRun::Private::askSuggestions(const QString &text, int key)
{
    if (isToday(limitDay))
        return tellLimit();
    phases.Work([=, this](std::stop_token stop) -> Step {
        // The answer is fetched while this step is being built, thus on the job's thread; the body
        // runs later on the main thread. If the fetch throws, no step comes about and TPhases
        // passes the error to report(). The other ask functions that use Work() follow the same
        // pattern.
        return [=, this, answer = Sessionxml::AskSuggestions(text, {.stop = stop})] {
            if (answer.IsLocked)
                return tellLimit();
            if (answer.IsRebuilding && !isToday(updateDay)) {
                setToday(updateDay);
                log(tr("Sorvane is currently performing a major keyword database update to cover more niches and display refined results. "
                       "Please note that some queries may return limited results and the competition value may be missing for some "
                       "keywords. It may take us up to several weeks to complete updating. Sorry for the inconvenience!"));
            }
            // A locked service has returned above, so the earlier list isn't replaced by an empty
            // one.
            replaceSuggestions(key, SuggestionsOf(answer, TypedPhrases(text)));
        };
    });
}

// Reads the pages on a job's thread and lets `take` decide on the main thread what becomes of the
// keywords. outcome.Found tells the caller the result: -1 when the scan failed, otherwise the
// number taken.
void TRun::Private::scanMetaKeywords(const QStringList &addresses, bool followLinks, TTake take)
{
    phases.Work([=, this](std::stop_token stop) -> Step {
        const auto progress = [this](const QString &address) { phases.Post([=, this] { tell(run.OnProgress, address); }); };
        QList<TMetaKeyword> keywords;
        QStringList unread;
        bool lacksMuch = false;
        const int found = JXSEHttpPageScan::DoMetaKeywordScan(addresses, followLinks, keywords, progress, stop, &unread, &lacksMuch);
        // A scan stopped before it found anything leaves outcome.Found as it was, so it isn't
        // reported as a site without keywords.
        if (stop.stop_requested() && found <= 0) // that says nothing about the site
            return {};
        return [=, this] {
            outcome.Found = -1;
            if (found < 0)
                return;
            // A scan that was stopped midway isn't whole either, even if each page it reached
            // could be read.
            const auto taken = take(keywords, !lacksMuch && !stop.stop_requested());
            // When the earlier list stays, 1 stands for "something is there", so that the outcome
            // doesn't look like an empty one.
            outcome.Found = taken.value_or(1);
            if (!taken)
                log(tr("The earlier list stays, since it has more keywords, and not all pages could be read now. %1").arg(unread.join(", ")).trimmed());
            else if (!unread.isEmpty())
                log(tr("The list lacks the keywords of pages that couldn't be read: %1").arg(unread.join(", ")));
        };
    });
}

void TRun::Private::spy(const QString &text, int key)
{
    // Separators of other keyboards and scripts count as commas, so "a.org;b.org" gives two
    // addresses.
    static const QRegularExpression otherCommas(QStringLiteral("[;、，；،]"));
    scanMetaKeywords(zqUtils::SplitCommaText(QString(text).replace(otherCommas, ",")), true, [=, this](const QList<TMetaKeyword> &keywords, bool isWhole) -> std::optional<int> {
        // A partial scan must not shorten the list of the same search: with 60 keywords from
        // before, a stopped scan that has 40 changes nothing, while one with 60 or more replaces
        // them. A whole scan replaces the list whatever its length.
        if (!isWhole && key == dat.SuggestionsKey() && keywords.size() < dat.Suggestions().size())
            return {};
        QList<TNewKeyword> list;
        for (const TMetaKeyword &keyword : keywords)
            list.append({{.Phrase = keyword.Text}, {{view->Name(meFrequency), QString::number(keyword.Pages)}}});
        replaceSuggestions(key, list);
        return int(dat.Suggestions().size());
    });
}

// Chooses how many keywords to ask the statistics for. The views of a source use the count chosen
// for that source, so index 2 means 1500; the other views that find keywords use a fixed limit,
// and the rest the count chosen for the summary. The indexes aren't checked here and have to be
// within KeywordCounts.
TVisitsQuestion TRun::Private::visitsQuestion(TVisitsSource source) const
{
    const int most = view->View == vwPomvia || view->View == vwAnalytics ? KeywordCounts[view->Options.Source(source).Count]
        : FindsKeywords(view->View)                                      ? mostVisitsOfSuggestions
                                                                         : KeywordCounts[view->Options.VisitsCount];
    return {source, dat.ProjectId(), platform::readableUrl(dat.ProjectUrl()), most};
}

bool TRun::Private::hasCome(const TVisits &visits)
{
    // The day is noted whenever there is a notice, but only the first one of a day is logged. The
    // note lives in this object, unlike the days kept under daysKey.
    if (!visits.Notice.isEmpty() && std::exchange(m_statisticsNoticeDay, QDate::currentDate()) != QDate::currentDate())
        log(visits.Notice);
    return visits.Status == stFetched;
}

void TRun::Private::askSourceKeywords(int key)
{
    const TVisitsSource source = view->VisitsSourceOf(-1);
    // Without access to the source the phase starts no job. The next phase then begins at once and
    // finds no new list to complete.
    if (!(source == vsPomvia ? view->Services.Pomvia : view->Services.Analytics))
        return;
    phases.Work([=, this, question = visitsQuestion(source)](std::stop_token stop) mutable -> Step {
        question.Stop = stop;
        return [=, this, visits = FetchKeywords(question)] {
            // The options are read again after the fetch, so that changes made meanwhile aren't
            // overwritten when the status is saved.
            TOptions options = dat.Options();
            TSourceOptions &ofSource = options.Source(source);
            QList<TNewKeyword> list;
            int highest = 0;
            for (const auto &[phrase, number] : visits.ByKeyword) {
                // The minimum itself isn't enough: with MinVisits at 4, a keyword needs 5 visits.
                if (number > ofSource.MinVisits)
                    list.append({{.Phrase = phrase}, {{view->Name(meVisits, -1), QString::number(number)}}});
                // The highest number includes keywords below the minimum, since it is stored for
                // the source as a whole.
                highest = std::max(highest, number);
            }
            // Keywords that came but were all too weak get a status of their own, to tell them
            // from a source that had none. The status is saved before hasCome() can end the step,
            // so that failures are recorded too.
            ofSource.Status = list.isEmpty() && !visits.ByKeyword.isEmpty() ? stBelowMinimum : visits.Status;
            dat.SetOptions(options);
            if (!hasCome(visits))
                return;
            dat.Store({{dat.ProjectId(), VisitsSourceName(source), QString::number(highest)}});
            replaceSuggestions(key, list);
        };
    });
}

// Second phase of a search: asks for the figures that the found list lacks. It does nothing if the
// first phase brought no list or if another list has become current meanwhile. Searches are left
// out for vwSuggestions and visits for the views of a statistics source, because those came with
// the list.
void TRun::Private::completeSuggestions(int key)
{
    if (!hasNewList || key != dat.SuggestionsKey() || dat.Suggestions().isEmpty())
        return;
    if (view->Shows(meVisits) && (view->View == vwSuggestions || view->View == vwSpy))
        askVisits(dat.Suggestions());
    if (view->Shows(meSearches) && view->View != vwSuggestions)
        askSearches(dat.Suggestions());
    if (view->Shows(meRanking))
        askRankings(dat.Suggestions());
}

void TRun::Private::askSearches(const QList<TKeyword> &keywords)
{
    phases.Work([this, phrases = phrasesOf(keywords)](std::stop_token stop) -> Step {
        return [this, answer = Sessionxml::AskSearches(phrases, {.stop = stop})] {
            if (answer.IsLocked)
                return tellLimit();
            QList<TKeyword> known;
            for (const Sessionxml::TSearchedPhrase &row : answer.Phrases)
                known.append({.Phrase = row.Phrase, .Searches = row.Searches, .Competition = row.Competition});
            // Only phrases that the service named are handed over; for the others nothing is
            // passed on.
            dat.StoreFigures(known);
            tell(run.OnRowsChanged);
        };
    });
}

void TRun::Private::askVisits(const QList<TKeyword> &keywords)
{
    const TVisitsSource source = view->VisitsSource;
    phases.Work([=, this, question = visitsQuestion(source)](std::stop_token stop) mutable -> Step {
        question.Stop = stop;
        return [=, this, visits = FetchVisits(question, phrasesOf(keywords))] {
            if (!hasCome(visits))
                return;
            QHash<QString, QString> numbers;
            int highest = 0;
            for (const auto &[phrase, number] : visits.ByKeyword) {
                // Both sides are case-folded, so "Red Shoes" in the statistics matches the keyword
                // "red shoes".
                numbers[phrase.toCaseFolded()] = QString::number(number);
                highest = std::max(highest, number);
            }
            QList<TValue> values{{dat.ProjectId(), VisitsSourceName(source), QString::number(highest)}};
            for (const TKeyword &keyword : keywords) { // visits of earlier days don't stay
                const QString number = numbers.value(keyword.Phrase.toCaseFolded());
                // A keyword that the source didn't name gets no value instead of "0".
                values.append({keyword.Id, VisitsParamName(source, dat.ProjectId()), number.isEmpty() ? std::nullopt : std::optional(number)});
            }
            dat.Store(values);
            tell(run.OnCellsChanged);
        };
    });
}

// On the estimator's thread.
QString TRun::Private::solveCaptcha(const QByteArray &picture, std::stop_token stop)
{
    // What the estimator's thread and the main thread share while a captcha is open. It is held by
    // shared pointers, since a stop can end the wait first and the window may still call `answer`
    // later.
    struct TReply
    {
        std::mutex guard;
        std::condition_variable_any given;
        std::optional<QString> text;
    };
    const auto reply = std::make_shared<TReply>();
    const auto answer = [reply](const QString &text) {
        const std::lock_guard lock(reply->guard);
        reply->text = text;
        reply->given.notify_one();
    };
    // Without a handler, or when the job is being stopped, an empty answer is given at once,
    // because otherwise nobody would end the wait below.
    phases.Post([=, this] { run.OnCaptcha && !stop.stop_requested() ? run.OnCaptcha(picture, answer) : answer({}); });
    std::unique_lock lock(reply->guard);
    // Returns when an answer has come or a stop is requested. The second case leaves `text` unset,
    // and the caller gets an empty string.
    reply->given.wait(lock, stop, [&] { return reply->text.has_value(); });
    return reply->text.value_or(QString());
}

void TRun::Private::askEstimates(const QList<TKeyword> &keywords)
{
    // The view for paid clicks fills all its columns from the estimator; elsewhere just the
    // searches and what depends on them are marked.
    const QList<TCells> cells = cellsOf(keywords, view->View == vwPpc ? view->Columns() : QList{meSearches, meKei});
    mark(cells, csScanning);
    const auto work = [=, this, market = view->Market](std::stop_token stop) -> Step {
        const auto solve = [&](const QByteArray &picture) { return solveCaptcha(picture, stop); };
        // Filled by reference, so the figures that came before an error survive it. The error is
        // kept, the figures are stored, and only then is it thrown again, to reach report(). An
        // error after a stop is dropped, but what had come is still stored.
        TEstimates estimates;
        std::exception_ptr error;
        try {
            RunTrafficEstimator({phrasesOf(keywords), market, m_cookies, solve}, estimates, stop);
        } catch (...) {
            if (!stop.stop_requested())
                error = std::current_exception();
        }
        return [=, this] {
            QList<TValue> values;
            for (const TKeyword &keyword : keywords) {
                // A keyword that the estimator didn't reach keeps its old figures. One that it did
                // reach has each figure replaced, with no value where the estimator gave none.
                const auto figures = estimates.constFind(keyword.Phrase.toCaseFolded());
                if (figures == estimates.cend())
                    continue;
                for (const auto &[measure, name] : EstimatorFigures)
                    values.append({keyword.Id, view->Name(measure), figures->contains(measure) ? std::optional(figures->value(measure)) : std::nullopt});
            }
            dat.Store(values);
            if (error)
                std::rethrow_exception(error);
        };
    };
    // The marks are taken off by the step that runs in any case, or the cells would seem busy
    // after an error.
    phases.Work(work, [=, this] { mark(cells, csSettled); });
}

// `cells`: those that each phrase is asked for.
void TRun::Private::query(TPhases::TQuery query, const QList<TCells> &cells)
{
    // `cells` has to be parallel to the phrases of the query, as the phrase index is used for
    // both.
    query.Start.Interactive = true;
    query.OnState = [=, this](int phrase, TSETaskState state) {
        // A failed phrase raises no exception here; HasErrors() is how the window learns of it.
        hasErrors |= state == tsFailed;
        mark({cells.at(phrase)}, state == tsDone || state == tsFailed ? csSettled : state == tsScanning ? csScanning : csWaiting);
    };
    // Phrases that a stop kept from being asked report no final state, so all cells are settled
    // once more at the end.
    query.Always = [=, this] { mark(cells, csSettled); };
    phases.Query(query);
    // This can follow the start, because the states that the query reports are posted and thus
    // handled after the current step.
    mark(cells, csWaiting);
}

void TRun::Private::askRankings(const QList<TKeyword> &keywords)
{
    const TQuerySettings &settings = view->Settings;
    // A copy, because IsEnough uses it on the query's thread.
    const zqScanUtils::TSiteTest ownSite = view->OwnSite;
    const bool ofCompetitors = view->View == vwDetails;
    const JXSECmn::TKindMask counted = ofCompetitors ? 0 : view->CountedKinds; // there the own position isn't shown
    const auto &slots = view->Options.Slots;
    // Number of the last chosen slot, counted from 1: with the defaults, slots 3 to 5, it is 5. If
    // none is chosen, the reverse search ends at the beginning and gives 0.
    const int lastSlot = int(std::find(slots.rbegin(), slots.rend(), true).base() - slots.begin());

    TPhases::TQuery rankings;
    rankings.Start.ToolId = toolRankings;
    rankings.Start.SeIds = {view->Engine};
    rankings.Start.Phrases = phrasesOf(keywords);
    rankings.Start.ByPages = ofCompetitors || settings.ByPages();
    (rankings.Start.ByPages ? rankings.Start.Pages : rankings.Start.Results) = ofCompetitors ? mostDetailsPages : settings.Depth();
    // KindsOf() comes first on purpose: it throws, and so fails the phrase, when a result known by
    // its host would decide the own position, even where no early end is wanted. Just the view of
    // competitors stops early, for instance at five natural results when slot 5 is the last
    // chosen.
    rankings.IsEnough = [=](const TQueryResult &soFar) { return KindsOf(soFar, ownSite, counted).count(u'n') >= lastSlot && ofCompetitors; };
    rankings.OnResult = [=, this](int phrase, const TQueryResult &result) {
        StoreRanking(dat, *view, keywords.at(phrase).Id, result, {QDateTime::currentDateTime(), KindsOf(result, ownSite, counted)});
        if (ofCompetitors)
            tell(run.OnRowsChanged);
    };
    // Without exact match StoreRanking() also stores the number of pages, so those cells are shown
    // as busy along with the ranking.
    query(rankings, cellsOf(keywords, view->Shows(mePages) && !view->Options.ExactMatch ? QList{meRanking, mePages} : QList{meRanking}));
}

void TRun::Private::askTotals(const QList<TKeyword> &keywords, TMeasure measure)
{
    TPhases::TQuery totals;
    totals.Start.ToolId = toolRankings;
    totals.Start.Mode = measure == meTitles ? qmTitles : view->Options.ExactMatch ? qmExact : qmPlain;
    totals.Start.SeIds = {view->Engine};
    // Exact match puts the phrases in quotes for titles as well, though the mode is then still
    // that of titles.
    totals.Start.Phrases = phrasesOf(keywords, view->Options.ExactMatch ? "\"" : "");
    totals.OnResult = [=, this](int phrase, const TQueryResult &result) { dat.Store({TotalValue(*view, measure, keywords.at(phrase).Id, 0, result)}); };
    query(totals, cellsOf(keywords, {measure}));
}

// Runs in the second phase, because the addresses it reads are stored by the rankings of the
// first. Keywords are grouped by address, so a page that stands third for one keyword and seventh
// for another is asked for once and fills two cells.
void TRun::Private::askAboutCompetitors(const QList<TKeyword> &keywords, TMeasure measure)
{
    QMap<QString, TCells> byAddress;
    for (const TKeyword &keyword : keywords) {
        for (const TCompetitor &competitor : view->Competitors(keyword.Id)) {
            const QString address = view->Address(keyword.Id, competitor.Position);
            if (measure != meLinks || address.contains(u'/')) // the figure of a whole host isn't that of its hidden page
                byAddress[address].append({measure, keyword.Id, competitor.Position});
        }
    }
    if (byAddress.isEmpty())
        return;
    // A QMap gives its values and its keys in the same order, so each list of cells matches the
    // phrase at its index.
    const QList<TCells> cells = byAddress.values();
    TPhases::TQuery totals;
    totals.Start.ToolId = toolLinks;
    totals.Start.Mode = measure == meLinks ? qmLinkCount : qmPlain;
    totals.Start.SeIds = {measure == meLinks ? LinksEngine() : seTrafficRank};
    totals.Start.Phrases = byAddress.keys();
    totals.OnResult = [=, this](int phrase, const TQueryResult &result) {
        QList<TValue> values;
        for (const TCell &cell : cells.at(phrase))
            values += TotalValue(*view, measure, cell.keyword, cell.position, result);
        dat.Store(values);
    };
    query(totals, cells);
}

// First phase of an analysis; the jobs started here run side by side. Searches come from the
// estimator if countries are chosen for it and from the online service otherwise. The view of
// competitors asks for rankings even when it shows none, as they bring the addresses for the
// second phase.
void TRun::Private::analyze(const QList<TKeyword> &keywords)
{
    if (view->View == vwPpc ? !view->Columns().isEmpty() : view->Shows(meSearches) && !view->Market.Countries.isEmpty())
        askEstimates(keywords);
    else if (view->Shows(meSearches))
        askSearches(keywords);
    if (view->Shows(meVisits))
        askVisits(keywords);
    if (view->Shows(meRanking) || view->View == vwDetails)
        askRankings(keywords);
    if (view->Shows(mePages) && (view->Options.ExactMatch || !view->Shows(meRanking))) // else the rankings bring the number along
        askTotals(keywords, mePages);
    if (view->Shows(meTitles))
        askTotals(keywords, meTitles);
}

TRun::TRun(TDat &dat) : d(std::make_unique<Private>(*this, dat)) {}

// Defined here, where Private is complete. `phases` goes first and waits for its jobs, so none of
// them can meet a member that is already gone.
TRun::~TRun() = default;

void TRun::Search(TView view, const QString &typed)
{
    d->prepare(view);
    const QString text = NormalizeSpaces(typed);
    if (view == vwSuggestions || view == vwSpy) {
        // Whatever may throw has to come before begin(): until then no request counts as running,
        // and the next one is accepted.
        if (TypedPhrases(text).isEmpty())
            throw Exception(tr("You must enter at least one base keyword to start keyword research"));
        TSearchInputs inputs = d->dat.Inputs();
        (view == vwSpy ? inputs.LastDomains : inputs.LastKeywords) = text;
        QStringList &recent = view == vwSpy ? inputs.RecentDomains : inputs.RecentKeywords;
        // A repeated input moves to the front instead of appearing twice. With 50 entries and a
        // new one, the first 49 stay behind it.
        recent.removeAll(text);
        recent = QStringList{text} + recent.mid(0, mostRecentInputs - 1);
        d->dat.SetInputs(inputs);
    }
    const int key = SearchKey(view, text, d->dat.ProjectId());
    // The key is passed on before the run begins; spy() and completeSuggestions() later compare
    // theirs with SuggestionsKey() to see whether the same list is still current.
    d->dat.ShowSuggestions(key);
    const auto find = [=, this] { view == vwSuggestions ? d->askSuggestions(text, key) : view == vwSpy ? d->spy(text, key) : d->askSourceKeywords(key); };
    // Two phases, because the figures can be asked for only when the found list is in the
    // database.
    d->begin(rkSearch, {find, [=, this] { d->completeSuggestions(key); }});
}

void TRun::RefreshBasket(TView view)
{
    d->prepare(view);
    d->begin(rkRefresh, {[this] {
        // When the limit was met today, the visits aren't asked for either.
        if (isToday(limitDay))
            return d->tellLimit();
        d->askSearches(d->dat.Keywords());
        if (d->view->Options.Visits && d->view->VisitsSource != vsNone)
            d->askVisits(d->dat.Keywords());
    }});
}

void TRun::ImportOwnKeywords()
{
    d->prepare(vwSpy);
    // Whether the scan was whole doesn't matter here, since phrases are added and no list is
    // replaced. The number that AddPhrases() returns becomes outcome.Found.
    const auto take = [this](const QList<TMetaKeyword> &keywords, bool) {
        QStringList phrases;
        for (const TMetaKeyword &keyword : keywords)
            phrases += keyword.Text;
        const int taken = d->dat.AddPhrases(phrases);
        tell(OnRowsChanged);
        return taken;
    };
    d->begin(rkOwnKeywords, {[=, this] { d->scanMetaKeywords({d->dat.ProjectUrl()}, false, take); }});
}

void TRun::Analyze(TView view)
{
    d->prepare(view);
    QList<TKeyword> keywords = d->dat.CheckedKeywords(view);
    if (keywords.isEmpty())
        throw Exception(tr("Select at least one keyword to start advanced analysis!"));
    // Sorted before the steps take their copies, so both phases work on the same keywords in the
    // same order, whatever is checked or unchecked during the run.
    std::ranges::sort(keywords, [](const TKeyword &a, const TKeyword &b) { return a.Phrase.compare(b.Phrase, Qt::CaseInsensitive) < 0; });
    const auto lookAtCompetitors = [=, this] {
        for (const TMeasure measure : {meLinks, meTrafficRank}) {
            if (d->view->Shows(measure))
                d->askAboutCompetitors(keywords, measure);
        }
    };
    d->begin(rkAnalysis, {[=, this] { d->analyze(keywords); }, lookAtCompetitors});
}

TRunKind TRun::Kind() const
{
    return d->outcome.Kind;
}

void TRun::Stop()
{
    if (!IsRunning())
        return;
    // The first stop of an analysis ends just the running phase: stopped during the rankings, it
    // still goes on to the competitors. A second stop, one between jobs, or a stop of any other
    // request drops the remaining phases too. The exchange stands first so that Stopped is set in
    // each case.
    if (std::exchange(d->outcome.Stopped, true) || Kind() != rkAnalysis || !d->phases.HasJobs())
        d->phases.DropPhases();
    // This only asks the jobs to stop. The run is over when they have ended and OnFinish is
    // called.
    d->phases.StopJobs();
}

void TRun::Cancel()
{
    // Dropping the phases first takes away the second phase that Stop() would let an analysis
    // begin.
    d->phases.DropPhases();
    Stop();
}

TCellState TRun::State(TMeasure measure, int keyword, int position) const
{
    return d->states.value({measure, keyword, position}, csSettled);
}

// Still answers for the last run after it has finished, as does HasErrors(); begin() resets both.
bool TRun::HasNewList() const
{
    return d->hasNewList;
}

// Tells of failed phrases in queries. Errors of other work go to the log or to OnFailure and don't
// show here.
bool TRun::HasErrors() const
{
    return d->hasErrors;
}

QList<Ref<IJXSEJob>> TRun::QueryJobs() const
{
    return d->phases.QueryJobs();
}

} // namespace Termcore

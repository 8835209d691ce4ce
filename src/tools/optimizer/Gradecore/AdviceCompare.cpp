/*
 * Compares the user's page with its competitors for each keyword and fills the report's template.
 * Load() runs for the user's page first, which creates m_rules, and then for the competitors; the
 * second call also gathers back links and the pages for the theme. Analyse() measures the loaded
 * pages in parallel jobs and leaves in m_values, for each page, one set of values per keyword in
 * the order of KeywordList. FillReport() reads both members, so it has to come last. The page
 * cache spares fetching and measuring again and is written when the jobs are done.
 */
#include "Gradecore/AdviceCompare.h"
#include "Gradecommon/AnData.h"
#include "Gradecommon/ReportArchive.h"
#include "Gradecore/Advice.h"
#include "Gradecore/ReportText.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqwtool/Uwordtool.h"
#include <QUrl>

using namespace Gradecommon;
using namespace Qt::StringLiterals;

namespace Gradecore {

namespace {

// The template has a list for each of the ids MESSAGE01 to MESSAGE05.
constexpr int AdviceLists = 5;
// Selected in place of a block that has nothing to show.
const QString EmptyBlock = u"EMPTY_BL"_s;

// Text that isn't a whole number makes toInt fail and gives Usual. The flag is tested rather than
// the result, since 0 could also be a configured id.
int linkEngine()
{
    constexpr int Usual = -11107;
    bool isNumber = false;
    const int id = platform::IniFile(platform::programFile(u"DB/main.cfg"_s)).value(u"Optimization"_s, u"m_backlink"_s).toInt(&isNumber);
    return isNumber ? id : Usual;
}

// 0 unless both options are on; backLinks() then keeps nothing, and queryLinks() asks for the bare
// count.
int mostBackLinks()
{
    const TAnSettings settings = GetAnSettings();
    return settings.AnalyzeBackLinks && settings.AnalyzeBLTheme ? settings.MaxBackLinksCnt : 0;
}

// One of each host but the page's own.
QStringList backLinks(const TPageSource &page, const QStringList &found, int most)
{
    // The page's own hosts count as seen from the start, both as asked for and as loaded. So does
    // the empty host, which drops hidden and unreadable addresses. With most at 2, a.test/1,
    // a.test/2 and b.test/1 give a.test/1 and b.test/1.
    QSet<QString> hosts{QUrl(page.URL).host(), QUrl(page.LoadedURL).host(), QString()};
    QStringList kept;
    for (const QString &address : found)
        if (const QString host = QUrl(address).host(); kept.size() < most && !hosts.contains(host)) {
            hosts += host;
            kept += address;
        }
    return kept;
}

// The parameter ids under which theme() stores its figures. An empty linkTexts means that this
// share isn't measured.
struct ThemeIds
{
    QString count, anyPart, title, description, body, linkTexts;
};
const ThemeIds SiteTheme{u"ADDP_THM_COUNT"_s, u"ADDP_THM_ANYPART"_s, u"ADDP_THM_KWPRINTITLE"_s, u"ADDP_THM_DESC"_s, u"ADDP_THM_KWPRESINS"_s, {}};
const ThemeIds BackLinkTheme{u"ADDP_THM_BL_COUNT"_s,  u"ADDP_THM_BL_ANYPART"_s, u"ADDP_THM_BL_KWTITLE"_s,
                             u"ADDP_THM_BL_KWDESC"_s, u"ADDP_THM_BL_KWPRES"_s,  u"ADDP_THM_BL_KWLNKS"_s};

// The shares of the pages that have the keyword.
TAnalyseValues theme(const TLinkedPages &pages, const QString &keyword, const ThemeIds &ids, const TStopCheck &stopped)
{
    const QString phrase = zqwtool::PrepareText(keyword);
    // After a stop each check is false at once and the loop runs out quickly. The shares are then
    // too low, which is why Analyse() writes no results once it has been stopped.
    const auto has = [&](const QString &text) { return !stopped() && zqwtool::KeyWordPresence(phrase, text); };
    QHash<QString, int> having;
    for (int number = 0; const TLinkedPage &linked : pages) {
        SaveJobLogIfNeeded(u"Analyzing page %1 of %2"_s.arg(++number).arg(pages.size()));
        const bool inTitle = has(linked.Title), inBody = has(linked.Body);
        // Adding 0 creates the entry too, so a share of 0 is reported and not left out.
        having[ids.anyPart] += inTitle || inBody;
        having[ids.title] += inTitle;
        having[ids.description] += has(linked.Description);
        having[ids.body] += inBody;
        if (!ids.linkTexts.isEmpty())
            having[ids.linkTexts] += has(linked.LinkTexts);
    }
    // Without pages nothing was added to having, so the count of 0 stands alone and nothing is
    // divided by zero. With 8 pages, 3 of them having the phrase, the share is 37.5.
    TAnalyseValues values{{ids.count, QString::number(pages.size())}};
    for (auto share = having.cbegin(); share != having.cend(); ++share)
        values[share.key()] = Percent(100.0 * *share / double(pages.size()));
    return values;
}

// The list belongs to the parser: what the caller appends to the reference is what the block
// repeats. It is emptied first because the same lists serve each keyword in turn.
QStringList &cycle(TWideTemplateParser &parser, const QString &block)
{
    QStringList *values = parser.GetBlocCyVarList(block);
    if (!values)
        throw Exception(tr("The report's settings lack the block %1.").arg(block));
    values->clear();
    return *values;
}

// Rank 0 is a competitor without a rank, which fillListOfPages() looks for when no ranks were
// chosen.
QString columnName(int rank)
{
    return rank ? tr("Rank %1").arg(rank) : tr("Competitor");
}

// For keyword 0, ADDP_THM_COUNT gives k0-addp-thm-count. The keyword's number keeps its sections
// apart, and since advice and table row both get their anchor here, the two match.
QString anchor(int keyword, const QString &parameter)
{
    return u"k%1-"_s.arg(keyword) + parameter.toLower().replace(u'_', u'-').remove(u'@');
}

} // namespace

TAdviceCompareThread::TAdviceCompareThread()
    : TCompareThread({_STR_ANAL_REPORTSTREAM, _STR_ANAL_REPORTFILE, u"CompareRep.html"_s, u"raReports.cfg"_s}),
      m_linkEngine(linkEngine()), m_mostBackLinks(mostBackLinks())
{
}

// Made anew at each use from the present page and engine. The last text joins the link engine and
// the limit, as in "-11107 20".
TPageCache TAdviceCompareThread::pageCache()
{
    return {Cache, UserPage(), Engine.Name, u"%1 %2"_s.arg(m_linkEngine).arg(m_mostBackLinks)};
}

// The first case that fits wins: a competitor's address, then ranks, then the page alone. Without
// an engine caption the first and the last case leave out the "on" part.
QString TAdviceCompareThread::ReportTitle() const
{
    const QString engine = EngineCaption();
    if (!CompetitorUrl.isEmpty())
        return tr("Compare to %1").arg(platform::readableUrl(CompetitorUrl)) + (engine.isEmpty() ? QString() : tr(" on %1").arg(engine));
    if (!Ranks.isEmpty())
        return tr("Compare to pages ranked %1 on %2").arg(RankText(), engine);
    return engine.isEmpty() ? tr("Web page analysis") : tr("Web page analysis on %1").arg(engine);
}

void TAdviceCompareThread::Load(const std::vector<TPageSource *> &pages)
{
    // The list itself tells the two calls apart: just the user's page, or anything else, an empty
    // list included.
    const bool isUsers = pages == std::vector{&UserPage()};
    if (isUsers) {
        if (KeywordList.isEmpty())
            throw Exception(tr("No keywords selected for optimization analysis."));
        // Created afresh here, because hiding the off-page parameters changes the set for the
        // whole run.
        m_rules.emplace(Engine.Name);
        if (!OffPageAnalysis)
            m_rules->HideOffPageParameters();
    }
    for (TPageSource *page : pages)
        for (const TCachePart part : {cpSource, cpRobotsAndCSS})
            pageCache().Read(*page, part);
    FetchPages(*this, pages, {.AskLogin = isUsers, .OnPage = [this] { Step(); }});
    if (!isUsers && OffPageAnalysis) {
        // These are all pages loaded so far, with the user's page among them, whose off-page part
        // had to wait for this call. Local files are taken out, as no engine knows them.
        std::vector<TPageSource *> webPages = LoadedPages();
        std::erase_if(webPages, [](const TPageSource *page) { return page->Local; });
        loadOffPage(webPages);
    }
}

void TAdviceCompareThread::loadOffPage(const std::vector<TPageSource *> &pages)
{
    std::vector<TPageSource *> unknown;
    for (TPageSource *page : pages) {
        if (!Engine.IsGeneral())
            pageCache().Read(*page, cpLinkCount);
        if (wantsBackLinks())
            pageCache().Read(*page, cpBackLinkPages);
        // A page is asked about when its count isn't cached, or when its back links are wanted and
        // aren't cached. A cached count of 0 spares the second question, as there are none to
        // find.
        if (page->BLThemeFromCache && !page->ExtLinksFromCache)
            page->ExtLinksCount = TIT_NOTFND; // the engine named those pages, but didn't tell how many there are
        else if (!page->ExtLinksFromCache || (wantsBackLinks() && !page->BLThemeFromCache && page->ExtLinksCount != u"0"))
            unknown.push_back(page);
    }
    const std::vector<QStringList> found = queryLinks(unknown);
    // found[i] belongs to unknown[i]. found is empty if the engine couldn't be asked, so its size
    // is the limit. A page may be in the list for its count alone, and its cached back links
    // mustn't be replaced then.
    for (size_t i = 0; i < found.size() && wantsBackLinks(); ++i)
        if (!unknown[i]->BLThemeFromCache)
            unknown[i]->BackLinkPages = FetchLinkedPages(*this, found[i], *unknown[i], unknown[i]->KeepBackLinks);

    for (TPageSource *page : pages) {
        if (!wantsTheme() || IsStopped())
            break;
        pageCache().Read(*page, cpTheme);
        if (!page->ThemeInCache)
            page->ThemePages = FetchLinkedPages(*this, THTMLAnaliser(*page).GetSiteLinks(), *page, page->KeepTheme);
    }
}

// Sets the pages' counts, and gives for each the pages to read; nothing when the engine can't be asked.
std::vector<QStringList> TAdviceCompareThread::queryLinks(const std::vector<TPageSource *> &pages)
{
    const int most = wantsBackLinks() ? m_mostBackLinks : 0;
    TEngineQuestion question{m_linkEngine, TEngineQuestion::Links, most ? TEngineQuestion::CountAndList : TEngineQuestion::Count};
    // Several results may share a host and count once, so ten are allowed for each one wanted: 20
    // gives 201. The 1 keeps the number above zero when most is 0.
    question.Results = most * 10 + 1;
    question.IsEnough = [&](const QStringList &links, int phrase) {
        // True for an empty list too, as 0 equals 0, so an answer without links also ends the
        // question.
        const bool hidesAddresses = links.count(QString()) == links.size(); // then its other pages, each after a pause, are of no use
        return hidesAddresses || backLinks(*pages[size_t(phrase)], links, most).size() >= most;
    };
    // The pages are marked as not supported, and the empty result makes loadOffPage() pass over
    // its loop.
    if (pages.empty() || IsStopped() || Engine.IsGeneral() || !question.CanBeAsked()) {
        for (TPageSource *page : pages)
            page->ExtLinksCount = TIT_NOTSUP;
        return {};
    }
    for (const TPageSource *page : pages) {
        QString address = page->URL.section(u"://"_s, 1);
        while (address.endsWith(u'/'))
            address.chop(1);
        question.Phrases += address;
    }
    std::vector<QStringList> links;
    // Page and answer advance together, which relies on the answers coming in the order of the
    // phrases.
    for (auto page = pages.begin(); const TEngineAnswer &answer : AskEngine(*this, question)) {
        const bool isKnown = answer.ErrorCode.isEmpty();
        const bool isCounted = isKnown && answer.Total;
        if (isCounted)
            (*page)->ExtLinksFromCache = false; // it is kept as long as the pages
        // A cached count survives when the engine gives no new one.
        if (!(*page)->ExtLinksFromCache)
            (*page)->ExtLinksCount = isCounted ? QString::number(*answer.Total) : TIT_NOTFND;
        // A failed answer adds an empty list, or the lists after it would go to the wrong pages.
        links.push_back(isKnown ? backLinks(**page, answer.Links, most) : QStringList());
        ++page;
    }
    return links;
}

std::vector<TCachePart> TAdviceCompareThread::measuredParts(const TPageSource &page) const
{
    std::vector parts{cpSource};
    if (wantsTheme() && !page.Local && page.Unread.isEmpty()) // where a script's links lead is unknown
        parts.push_back(cpTheme);
    // Without such pages the shares of the back links would have nothing to rest on.
    if (!page.BackLinkPages.empty())
        parts.push_back(cpBackLinkPages);
    return parts;
}

TReadyResults TAdviceCompareThread::measure(const TPageSource &page, TCachePart part, const QStringList &keywords,
                                            const TAnalyseOptions &options) const
{
    TReadyResults results;
    // When the cache had each keyword, the list is empty and the page isn't parsed at all; the
    // loop below then returns an empty result.
    if (part == cpSource && !keywords.isEmpty()) {
        // The analyser gives the values in the order of the keywords passed, so a counter is
        // enough to match them.
        for (qsizetype keyword = 0; const TAnalyseValues &values : THTMLAnaliser(page).Analyse(keywords, options))
            results[keywords[keyword++]] = values;
        return results;
    }
    for (const QString &keyword : keywords)
        results[keyword] = part == cpTheme ? theme(page.ThemePages, keyword, SiteTheme, options.Stopped)
                                           : theme(page.BackLinkPages, keyword, BackLinkTheme, options.Stopped);
    return results;
}

void TAdviceCompareThread::Analyse()
{
    const TStopWords stopWords(StopWordsFile);
    const TAnalyseOptions options{stopWords, Engine.RobotName(), Engine.Name != u"Google and partners", [this] { return IsStopped(); }};
    const std::vector<TPageSource *> pages = LoadedPages();
    // ready comes from the cache and measured from this run; measured alone is written back.
    struct Results
    {
        TCachePart part;
        TReadyResults ready, measured{};
    };
    std::map<const TPageSource *, std::vector<Results>> all;
    for (const TPageSource *page : pages) {
        // All entries are created before the jobs start. The jobs then use at() and touch their
        // own page's entry alone, so no thread changes a map that others are reading.
        m_values[page].resize(KeywordList.size());
        for (const TCachePart part : measuredParts(*page))
            all[page].push_back({part, pageCache().ReadResults(*page, part, KeywordList)});
    }
    RunSubJobs(int(pages.size()), [&](int index, zqBase::TBaseThread &) {
        TPageSource &page = *pages[size_t(index)];
        try {
            for (auto &[part, ready, measured] : all.at(&page)) {
                // With three keywords, two of them cached, one is left to measure.
                QStringList missing = KeywordList;
                for (const QString &keyword : ready.keys())
                    missing.removeOne(keyword);
                measured = measure(page, part, missing, options);
                // Each part adds its values to the same set of a keyword. The index follows
                // KeywordList, since m_values holds no keywords itself.
                for (qsizetype i = 0; const QString &keyword : std::as_const(KeywordList))
                    m_values.at(&page)[i++].insert(ready.value(keyword, measured.value(keyword)));
            }
            // The count of links is the same for each keyword and isn't among the measured parts,
            // so it is entered here.
            for (TAnalyseValues &values : m_values.at(&page))
                values[u"ADDP_LINLPOP"_s] = page.ExtLinksCount;
        } catch (...) {
            // The exception ends here, so one page's failure doesn't stop the rest. Its columns
            // then show the error instead of figures.
            page.ErrorText = OtherError;
            page.ErrorDetail = platform::currentExceptionText();
        }
        Step();
    });
    // Written after the jobs, by one thread. The stop is checked before each write, so that
    // figures cut short don't get into the cache.
    for (const TPageSource *page : pages) {
        for (const TCachePart part : {cpSource, cpRobotsAndCSS, cpTheme, cpLinkCount, cpBackLinkPages})
            if (!IsStopped())
                pageCache().Write(*page, part);
        for (const Results &results : all.at(page))
            if (!IsStopped())
                pageCache().WriteResults(*page, results.part, results.measured);
    }
}

void TAdviceCompareThread::FillReport(TWideTemplateParser &parser)
{
    // Two texts for each keyword repeat the block once per keyword, and so IterNum can serve as
    // the keyword's index.
    QStringList &sections = cycle(parser, u"HADER"_s);
    for (const QString &keyword : std::as_const(KeywordList))
        sections += {HtmlEscape(keyword), HtmlEscape(Engine.Name)};
    // The inner blocks are filled when the parser reaches their section, and not in advance: all
    // keywords share the same lists, and cycle() empties them each time.
    parser.OnNeedData = [this](TWideTemplateParser &sender, TBloc &block) {
        if (block.Name != u"HADER")
            return;
        fillListOfPages(sender, block.IterNum);
        fillSection(sender, block.IterNum);
    };
}

void TAdviceCompareThread::fillListOfPages(TWideTemplateParser &parser, int keyword)
{
    const TEngineAnswer &answer = EngineResults(keyword);
    const auto own = std::ranges::find_if(answer.Links, [&](const QString &address) { return UserPage().IsAt(address); });
    // The index counts from 0, so 0 to 4 is among the first five. A later place gives TOP10, and a
    // page that isn't in the answer the empty block.
    parser.SetSelected(u"AL_TOP_ON_SE"_s, own == answer.Links.end() ? EmptyBlock : own - answer.Links.begin() < 5 ? u"TOP5"_s : u"TOP10"_s);
    ShowNoCompetitors(parser, keyword);

    const auto &competitors = Competitors(keyword);
    QStringList &list = cycle(parser, u"LIST_OF_PAGES"_s);
    // Going by the ranks asked for, and not by the competitors found, also gives a line to a rank
    // for which the engine names no page.
    for (const int rank : Ranks.isEmpty() ? QList{0} : Ranks) {
        const auto found = std::ranges::find(competitors, rank, &TCompetitor::Rank);
        const TPageSource *page = found == competitors.end() ? nullptr : found->Page;
        QString cell = page ? PageCell(*page, page->URL) : tr("The search engine names no page at this rank.");
        if (page && page->HasError())
            cell += u"<small class=\"down\">%1</small>"_s.arg(HtmlEscape(page->ErrorDetail));
        list += {columnName(rank), cell};
    }
    parser.SetSelected(u"AL_LIST_OF_PAGES"_s, competitors.empty() ? EmptyBlock : u"COMPARED"_s);
}

void TAdviceCompareThread::fillSection(TWideTemplateParser &parser, int keyword)
{
    const QList<TAdvice> allAdvice = Advise(*m_rules, m_values.at(&UserPage()).at(keyword));
    QStringList &counts = cycle(parser, u"SUMMARY"_s);
    for (int number = 1; number <= AdviceLists; ++number) {
        const QString id = u"MESSAGE0%1"_s.arg(number);
        QStringList &list = cycle(parser, id + u"_TEXT"_s);
        int count = 0;
        // Goes through the whole advice once per list, so each list keeps the order of the
        // parameters and is numbered from 1.
        for (const TAdvice &advice : allAdvice)
            if (advice.Message.Id == id)
                list += {QString::number(++count), anchor(keyword, advice.ParId), HtmlEscape(advice.Area), advice.Message.Text};
        parser.SetSelected(u"AL_MESS0%1"_s.arg(number), count ? id : EmptyBlock);
        counts += QString::number(count);
    }

    // columns and heads must grow together, since the cells below are written in the order of
    // columns.
    std::vector<const TPageSource *> columns{&UserPage()};
    QStringList &heads = cycle(parser, u"COLUMNS"_s) += tr("Your page");
    for (const TCompetitor &competitor : Competitors(keyword)) {
        // If the user's page is itself among the ranked ones, it gets no second column; its rank
        // goes into the first heading instead.
        if (competitor.Page != &UserPage()) {
            columns.push_back(competitor.Page);
            heads += columnName(competitor.Rank);
        } else if (competitor.Rank) {
            heads.first() = tr("Your page, rank %1").arg(competitor.Rank);
        }
    }

    // A row that no page has a value for is left out, and so is a heading without rows.
    QStringList &rows = cycle(parser, u"DADTASECTION"_s);
    QStringList headings;
    for (const TParameter &parameter : std::as_const(m_rules->Parameters)) {
        QString cells;
        bool hasValue = false;
        for (const TPageSource *page : columns) {
            const QString value = page->HasError() ? QString() : m_values.at(page).at(keyword).value(parameter.ParId);
            hasValue |= !value.isEmpty();
            const bool isHeading = parameter.ParType != TParameter::Measured;
            // A heading without a value stays blank. A measured parameter without one shows the
            // page's error or VAR_NONE.
            const QString cell = !value.isEmpty() || isHeading ? value : page->HasError() ? ErrorCell(page->ErrorText) : u"VAR_NONE"_s;
            cells += u"<td>"_s + LocalNumber(cell) + u"</td>"_s;
        }
        const auto isItsFault = [&](const TAdvice &advice) { return advice.IsFault && advice.ParId == parameter.ParId; };
        // Indexed by ParType, so the order has to follow that enumeration, with Measured first.
        const QString kinds[] = {std::ranges::any_of(allAdvice, isItsFault) ? u"advised"_s : u"figure"_s, u"group"_s, u"subgroup"_s, u"subgroup"_s};
        const QStringList row{kinds[parameter.ParType], anchor(keyword, parameter.ParId), HtmlEscape(parameter.Name), cells};
        // Headings wait until a row with a value comes; std::exchange then hands them out and
        // empties the list, so each is written once. Of the waiting rows just a leading group
        // survives a new subgroup: with group A and subgroup B waiting, subgroup C leaves A and C,
        // as first(row.size()) keeps the four texts of A. A new title clears them all.
        if (hasValue)
            rows += std::exchange(headings, {}) + row;
        else if (parameter.ParType != TParameter::Measured) // it replaces those that wait, but for a title above it
            headings = headings.first(parameter.ParType != TParameter::Title && headings.startsWith(u"group"_s) ? row.size() : 0) + row;
    }
}

} // namespace Gradecore

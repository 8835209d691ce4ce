/*
 * Builds the density report for the user's page and, if there is one, a single competitor. Load()
 * takes what it can from the cache and leaves the other pages to the base class. Analyse() counts
 * the pages that didn't come from the cache and stores the competitors' results, relying on the
 * set that Load() has filled. FillReport() then writes the totals, followed by a table for each
 * chosen area and phrase length.
 */
#include "Gradecore/DensityCompare.h"
#include "Gradecommon/ReportArchive.h"
#include "Gradecore/PageCache.h"
#include "Gradecore/ReportRows.h"
#include "Gradecore/ReportText.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"

using namespace Gradecommon;
using namespace Qt::StringLiterals;

namespace Gradecore {

TKeywordDensityCompareThread::TKeywordDensityCompareThread()
    : TCompareThread({_STR_DENSITY_REPORTSTREAM, _STR_DENS_REPORTFILE, u"DensityRep.html"_s, u"rdReports.cfg"_s})
{
}

// The user's page is always loaded anew. A page found in the cache advances the progress here,
// because the base class isn't given it.
void TKeywordDensityCompareThread::Load(const std::vector<TPageSource *> &pages)
{
    std::vector<TPageSource *> missing;
    for (TPageSource *page : pages) {
        if (page != &UserPage() && ReadDensityCache(Cache, *page, Settings)) {
            m_fromCache += page;
            Step();
        } else {
            missing.push_back(page);
        }
    }
    TCompareThread::Load(missing);
}

void TKeywordDensityCompareThread::Analyse()
{
    const TStopWords stopWords(StopWordsFile);
    const std::vector<TPageSource *> pages = LoadedPages();
    // The sub-jobs share the stop words and the set of cached pages but don't change them; each
    // writes to its own page. A count that was stopped leaves an empty density.
    RunSubJobs(int(pages.size()), [&](int index, zqBase::TBaseThread &) {
        TPageSource &page = *pages[size_t(index)];
        if (!m_fromCache.contains(&page))
            page.Density = CountDensity(page, Settings, stopWords, [this] { return IsStopped(); }).value_or(TPageDensity());
        Step();
    });
    // Writing waits for the sub-jobs and ends at a stop, or the empty density of an interrupted
    // count would be stored as a result.
    for (const TPageSource *page : pages) {
        if (!IsStopped() && page != &UserPage() && !m_fromCache.contains(page))
            WriteDensityCache(Cache, *page, Settings);
    }
}

// Gives three cells in either case, because the cells of two pages are joined into one row. A
// failed page shows its error in place of both numbers.
static QStringList totalsOf(const TPageSource &page, const QString &shown)
{
    if (page.HasError())
        return {PageCell(page, shown), ErrorCell(page.ErrorText), ErrorCell(page.ErrorText)};
    return {PageCell(page, shown), QString::number(page.Density.TotalWordCount), QString::number(page.Density.StopWordCount)};
}

// Sets the lists side by side by rank: a row holds the third phrase of each page, say, not the
// same phrase twice. The longest list decides the number of rows, and shorter ones are filled up
// with blank cells, three for each phrase, to keep the columns in line.
static void addPhrases(TReportRows &rows, const std::vector<const TDensityRList *> &lists)
{
    size_t longest = 0;
    for (const TDensityRList *list : lists)
        longest = std::max(longest, list->size());
    if (!longest)
        return rows.add(TReportRows::Nothing, {u"DEN_PHRASESNOTFOUND"_s});
    rows.add(TReportRows::Heads, {});
    for (size_t place = 0; place < longest; ++place) {
        QStringList cells;
        for (const TDensityRList *list : lists) {
            if (place >= list->size()) {
                cells += QStringList(3, u"&nbsp;"_s);
                continue;
            }
            const TDensityResult &result = (*list)[place];
            cells << BreakableText(result.Phrase) << QString::number(result.Quantity) << LocalNumber(QString::number(result.Density, 'f', 1)) + "&nbsp;%";
        }
        rows.add(TReportRows::Normal, cells);
    }
}

void TKeywordDensityCompareThread::FillReport(TWideTemplateParser &parser)
{
    // Indexed by TDensityArea, so the order must follow that enum.
    static const char *const areas[DensityAreaCount] = {"DEN_TITLE", "DEN_METAKWRDS", "DEN_METADESCR", "DEN_HEADINGS", "DEN_BODY",
        "DEN_LINKS", "DEN_INBOUNDLINKS", "DEN_IMGALTS", "DEN_FIRSTWORDS", "DEN_LASTWORDS"};
    static const char *const lengths[LongestPhrase] = {"DEN_ONEWORD", "DEN_TWOWORDS", "DEN_THREEWORDS", "DEN_FOURWORDS"};

    ShowNoCompetitors(parser, 0);
    const TPageSource *other = Competitors(0).empty() ? nullptr : Competitors(0).front().Page;
    const QString totals = other ? u"GENDATASECTION1"_s : u"GENDATASECTION0"_s;
    parser.SetSelected(u"AL_GENDATA"_s, totals);
    BlocOf(parser, totals).CycleVarValues = totalsOf(UserPage(), LocalPage ? LastPathSegment(PageUrl) : PageUrl)
        + (other ? totalsOf(*other, other->URL) : QStringList());
    parser.VariableList += "V_MINDENSITY=" + LocalNumber(QString::number(Settings.MinDensity));

    std::vector<const TPageSource *> pages{&UserPage()};
    // A competitor that failed still has its error among the totals but gets no columns here. The
    // totals then use the section for two pages and the phrases the one for a single page.
    if (other && !other->HasError())
        pages.push_back(other);
    const QString section = "DENDATASECTION" + QString::number(pages.size() - 1);
    parser.SetSelected(u"AL_DENDATA"_s, section);
    TReportRows rows(parser, section);
    for (size_t area = 0; area < DensityAreaCount; ++area) {
        if (!Settings.HasArea(int(area)))
            continue;
        rows.addArea(areas[area]);
        for (size_t length = 0; length < LongestPhrase && !IsStopped(); ++length) {
            if (!Settings.HasLength(int(length) + 1))
                continue;
            std::vector<const TDensityRList *> lists;
            for (const TPageSource *page : pages)
                lists.push_back(&page->Density.Areas[area][length]);
            rows.add(TReportRows::Subtitle, {lengths[length]});
            addPhrases(rows, lists);
        }
    }
}

// The address of a competitor goes before ranks; with neither, the title speaks of the page alone.
QString TKeywordDensityCompareThread::ReportTitle() const
{
    const QString engine = EngineCaption().isEmpty() ? QString() : tr(" on %1").arg(EngineCaption());
    if (!CompetitorUrl.isEmpty())
        return tr("Density analysis compare to %1").arg(platform::readableUrl(CompetitorUrl)) + engine;
    return (Ranks.isEmpty() ? tr("Density page analysis") : tr("Density analysis compare to pages ranked %1").arg(RankText())) + engine;
}

} // namespace Gradecore

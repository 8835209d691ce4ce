// The tables and the chart of indexed pages, competitors' indexation and snippets, and their mailed reports.
#include "JXSEBaseDlg/ComparedBars.h"
#include "JXSECmn/Pictures.h"
#include "Posicore/listings/ListingCells.h"
#include "Posicore/listings/Listings.h"
#include "core/Coreinst.h"
#include "core/Dashboard.h"
#include "framework/contracts/Report.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqScanUtils/UrlParse.h"
#include "zqStSkinTree/TreeCtrl.h"

using namespace JXSECmn;
using namespace JXSEDlg;
using namespace JXSEJobCmn;
using namespace Posicore::listing;

namespace Posicore {
namespace {

// Shown where a query has no stored scan. The tooltip carries the failure that the data knows for
// the query; where there is none, it repeats the text.
void fillNotScanned(const TListingData &data, int query, TCell &cell)
{
    const QString reason = data.Failure(query);
    cell.text = tr("Not scanned");
    cell.toolTip = reason.isEmpty() ? cell.text : reason;
    cell.style = "gray_text";
    cell.translate = true;
}

// ---- indexed pages

constexpr int colEngineCount = -1;

// A row's key is the page's index in ListedUrls(), which is also the value of its first cell. The
// engines come first, each filling its own column and adding to the two tallies per page; the page
// and its number of engines follow in a second pass, once the tallies are complete. The address
// list is captured by value because the draws run after this function has returned.
TListingTable indexedPages(const TListingData &data, const QString &layoutKey)
{
    const QStringList urls = ListedUrls(data);
    const QString hint = tr("Double-click for history");
    TListingTable made{NewTable(layoutKey)};
    ITreeTable &table = *made.Table;
    AddDrawnColumn(table, 0, tr("Web page"), 420, Draw([=](qintptr page, TCell &cell) { FillUrl(cell, urls[page]), cell.toolTip = hint; },
                                                  [urls](qintptr page) { return urls[page]; }));
    // Passes -1 as the earlier number, as positionBefore() does for a snippet without a compared
    // scan: no earlier count of engines is worked out here.
    AddDrawnColumn(table, colEngineCount, tr("SEs total"), 100, Draw([](qintptr count, TCell &cell) { FillChangesCell(cell, count, -1); }, std::identity()),
              Qt::AlignRight);
    const auto change = Draw([=](qintptr image, TCell &cell) { FillPresence(cell, image), cell.toolTip = hint; }, std::identity());

    // Tallies by page index: how many engines list the page now, and whether at least one did
    // before. Engines that are pending or whose column is hidden add to neither.
    QList<int> counts(urls.size());
    QList<bool> wasListed(urls.size());
    for (const TEngine &engine : ShownEngines(data.Selection())) {
        const int query = data.Selection().EngineIndex(engine.Id);
        const QDate day = data.Last(query).Day;
        // An engine that wasn't scanned on the chosen day shows its newest earlier listing, so its
        // caption names that day. If the chosen day is the 10th and the engine's last listing is
        // of the 7th, the caption carries the 7th, in a wider column.
        const bool isEarlier = day.isValid() && day < data.Compared().Last && !data.IsPending(query);
        AddDrawnColumn(table, engine.Id, isEarlier ? tr("%1 on %2").arg(engine.Name, FormatDateShort(day)) : engine.Name, isEarlier ? 200 : 160, change);
        // The column exists by now, so a hidden one can still be shown, but its cells stay empty
        // and its pages don't count.
        if (data.IsPending(query) || !IsVisible(table, engine.Id))
            continue;
        const QSet<QString> now = UrlsOf(data.Last(query)), before = UrlsOf(data.Before(query));
        for (int page = 0; page < urls.size(); ++page) {
            // Without a compared scan the page counts as having been there just as it is now.
            // Otherwise a first scan would report all its pages as new.
            const bool is = now.contains(urls[page]), was = data.Before(query).Day.isValid() ? before.contains(urls[page]) : is;
            const TChangeImage image = PresenceImage(is, was);
            table.Row(page);
            table.Cell(engine.Id).SetValue(image);
            // The engine has no scan at all, so "no" would be a wrong answer for the page: this
            // cell gets a draw of its own in place of the column's. It holds the data by
            // reference, which therefore must outlive the table.
            if (!data.Last(query).Day.isValid())
                table.Cell(engine.Id).SetDraw(zqTreeTable::CellDraw([&data, query](qintptr, TCell &cell) { fillNotScanned(data, query, cell); }));
            // Adds 1 or 0, as the page is listed now or not.
            counts[page] += is;
            wasListed[page] |= was;
        }
    }
    for (int page = 0; page < urls.size(); ++page) {
        table.Row(page);
        table.Cell(0).SetValue(page);
        table.Cell(colEngineCount).SetValue(counts[page]);
        // A page that engine A has dropped and engine B has taken up has a count of 1 and was
        // listed before, so for the summary it is present on both sides and no change. With a
        // count of 0 and listed before it is gone.
        Count(made.Summary, PresenceImage(counts[page], wasListed[page])); // a page, however many engines list it
    }
    return made;
}

// ---- competitors' indexation

void fillCount(const TListingData &data, int query, TCell &cell)
{
    // The checks go from the least known to the most: a scan that isn't done, no scan, a scan
    // without a number, a number. Each relies on those before it.
    const TListing &last = data.Last(query), &before = data.Before(query);
    if (data.State(query) != tsDone)
        return FillScanStateCell(cell, data.State(query));
    // From here on the last listing has a valid day, which the comparison with the chosen day and
    // the tooltip need.
    if (!last.Day.isValid())
        return fillNotScanned(data, query, cell);
    // Zero is a real answer and goes on to be drawn as a count.
    if (last.Total < 0) {
        cell.text = tr("Unknown");
        cell.toolTip = tr("This search engine doesn't tell how many pages it knows.");
        cell.style = "gray_text";
        cell.translate = true;
        return;
    }
    // A missing scan has a total of -1 too, so the day decides: with a day the engine was asked
    // and told nothing, without one there was no scan to speak of.
    const auto countOf = [](const TListing &listing) { return listing.Day.isValid() && listing.Total < 0 ? tr("unknown") : FormatIntValue(listing.Total); };
    FillChangesCell(cell, last.Total, before.Total);
    // The number may be older than the chosen day, as a query lacking that day falls back on its
    // newest listing before it.
    if (last.Day < data.Compared().Last)
        MarkEarlier(cell, last.Day);
    cell.toolTip = GetIndexCompareHint(data.Compared(), {FormatDateShort(last.Day), countOf(last)},
                                       {FormatDateShort(before.Day), countOf(before)});
}

// One row for each competitor, one column for each engine. The cells hold the index of their
// query, not the count, and the draws look the count up in the data when they need it; the data
// must therefore outlive the table.
TListingTable indexation(const TListingData &data, const QString &layoutKey)
{
    const TSelection &selection = data.Selection();
    TListingTable made{NewTable(layoutKey)};
    ITreeTable &table = *made.Table;
    AddDrawnColumn(table, 0, tr("Web pages"), 260, SiteLinkDraw(selection));
    const auto count = Draw([&data](qintptr query, TCell &cell) { fillCount(data, int(query), cell); },
                            [&data](qintptr query) { return JXSEBaseDlg::KnownCount(data.Last(int(query)).Total); });
    for (const TEngine &engine : ShownEngines(selection)) {
        AddDrawnColumn(table, engine.Id, engine.Name, 190, count, Qt::AlignRight);
        // Without a single day of scans the columns are made but no rows. FillListingReport()
        // takes the missing rows as the sign that there is nothing to report.
        for (const TPhrase &site : data.Days().isEmpty() ? QList<TPhrase>() : selection.Competitors) {
            const int query = selection.QueryIndex(engine.Id, site.Id);
            // Each site comes round once for every engine; its id as the key leads back to the
            // same row.
            table.Row(site.Id);
            table.Cell(0).SetValue(site.Id);
            table.Cell(engine.Id).SetValue(query);
            if (data.State(query) == tsDone && IsVisible(table, engine.Id)) {
                // A total of -1 or 0 doesn't count as found.
                made.Summary.Found += data.Last(query).Total > 0;
                // Passes false where the snippets pass true: here the numbers are counts, there
                // they are positions, of which the smaller is the better.
                Count(made.Summary, GetChangesImageIndex(data.Last(query).Total, data.Before(query).Total, false));
            }
        }
    }
    return made;
}

// ---- snippets

struct TSnippet // one page for one query
{
    int query = 0;
    TListedPage shown{}; // of the last scan, unless only the compared one has it
    // A valid day with position 0 means that the scan looked and didn't find the page. Without a
    // day nothing can be said about that side.
    TPlace last{}, before{};
    bool isReworded = false;

    // Keeps "not found" and "not known" apart: 0 for a compared scan that lacks the page, -1 where
    // there is no such scan or it didn't reach far enough. Only the former makes a page new.
    int positionBefore() const { return before.Day.isValid() ? before.Position : -1; }
};

// What only one scan has found may have stood beyond the end of the other, or be a page that the engine hides there: then it is neither new
// nor gone.
QList<TSnippet> snippetsOf(const TListingData &data, int query)
{
    QList<TSnippet> snippets;
    const auto isOfSite = [](const TListedPage &page) { return !page.Url.isEmpty(); };
    // An entry of the site whose address doesn't name the page itself. It may be any of the site's
    // pages.
    const auto isHidden = [](const TListedPage &page) { return !page.Url.isEmpty() && !NamesPage(page.Url); };
    // Enters the pages of one scan on their side of the snippets. The other scan serves to judge
    // whether a page's absence from it means anything.
    const auto take = [&](const TListing &listing, const TListing &other, TPlace TSnippet::*side) {
        const auto hasReached = [&](const TListedPage &page) {
            if (isHidden(page) ? std::ranges::any_of(other.Pages, isOfSite) : std::ranges::any_of(other.Pages, isHidden))
                return false;
            if (other.Pages.isEmpty() || !other.Pages.first().Url.isEmpty()) // an older scan's list doesn't tell
                return true;
            // The first entry, when it has no address, tells in its Page how many pages of results
            // that scan went through.
            const int pages = other.Pages.first().Page;
            // If the other scan went through 3 pages, a result with number 30 on page 4 still
            // counts as within reach, since 30 <= 3 * 10; number 31 on page 4 doesn't.
            return page.Page <= pages || page.Number <= pages * 10; // one may have a result more or less each day
        };
        for (const TListedPage &page : listing.Pages) { // best first
            const int position = SnippetPosition(page, data.Selection().Profile);
            if (!position)
                continue;
            // Both scans meet in one snippet by the address, so the second pass finds what the
            // first has added.
            auto snippet = std::ranges::find(snippets, page.Url, [](const TSnippet &each) { return each.shown.Url; });
            if (snippet == snippets.end()) {
                // A page that only the compared scan has is dropped when the last one didn't reach
                // its place, as it can't be called gone.
                const bool isSeen = hasReached(page);
                if (!isSeen && side == &TSnippet::before)
                    continue;
                // Both sides start with a day and position 0, that is "looked for and not found";
                // the side at hand gets its position below. If the other scan didn't reach the
                // page, the compared side has no day, and positionBefore() gives -1 instead of 0.
                snippet = snippets.insert(snippet, {query, page, {data.Last(query).Day}, {isSeen ? data.Before(query).Day : QDate()}});
            }
            // The list runs from the best place down, so a further entry with the same address
            // must not replace the first.
            if (((*snippet).*side).Position)
                continue;
            (*snippet).*side = {listing.Day, position, page.Page};
            // Matters in the second pass: there the shown wording is the last scan's and the page
            // is the compared scan's.
            snippet->isReworded = page.Title != snippet->shown.Title || page.Text != snippet->shown.Text;
        }
    };
    // The last scan goes first, so that its title and text are the ones shown. In the reverse
    // order the table would show old wording wherever both scans have the page.
    take(data.Last(query), data.Before(query), &TSnippet::last);
    take(data.Before(query), data.Last(query), &TSnippet::before);
    return snippets;
}

void fillSnippet(const TListingData &data, const TSnippet &snippet, TCell &cell)
{
    const auto scan = [](const TPlace &place) { return THintScan{FormatDateShort(place.Day), FormatIntValue(place.Position), FormatIntValue(place.Page)}; };
    FillChangesCell(cell, snippet.last.Position, snippet.positionBefore(), true);
    if (snippet.last.Day < data.Compared().Last)
        MarkEarlier(cell, snippet.last.Day);
    cell.below = snippet.shown.Title.isEmpty() ? snippet.shown.Text : snippet.shown.Title + u'\n' + snippet.shown.Text;
    // The kind of comparison follows the snippet and not the whole table, as single snippets may
    // lack a compared day.
    cell.toolTip = GetPosCompareHint({snippet.before.Day.isValid() ? rcDate : rcNone}, scan(snippet.last), scan(snippet.before));
    if (snippet.isReworded) {
        cell.pictures += StatePicture(dibUpdate);
        cell.toolTip += u'\n' + tr("The site snippet has changed since the last scanning");
    }
    // A page that is gone from the last scan has position 0 and gets no such mark.
    if (snippet.shown.Sponsored && snippet.last.Position && data.Selection().Profile.SnippetDrawing) {
        cell.pictures += KindPicture(kindNumber('a'));
        cell.toolTip += u'\n' + tr("This is a sponsored result");
    }
}

// The path alone would not tell a subdomain's page from the site's own.
void fillPage(const TListedPage &page, TCell &cell)
{
    using namespace zqScanUtils;
    // Goes first because it also sets the text, which the branches below replace. The last branch
    // assigns in the initializer of its condition, so the path and query, such as /a?b=1, become
    // the text whether or not a slash must be put in front.
    FillUrl(cell, page.Url);
    if (!page.Url.contains(u"://"))
        cell.text = tr("%1 (page not disclosed)").arg(page.Url);
    else if (page.OnSubdomain)
        cell.text = ShortUrl(page.Url);
    else if (cell.text = UrlNormW(page.Url, uoAddress, upPath | upQuery); !cell.text.startsWith(u'/'))
        cell.text.prepend(u'/');
}

// Top rows are engines or phrases, the rows below them pages; the columns are the other of the
// two. Cells of page rows hold an index in the common list of snippets, cells of top rows the
// index of a query.
TListingTable snippetTable(const TListingData &data, bool bySe, const QString &layoutKey)
{
    const TSelection &selection = data.Selection();
    // Shared with the draws, which are made while the list is still empty and used after this
    // function has returned.
    const auto all = std::make_shared<QList<TSnippet>>();
    TListingTable made{NewTable(layoutKey)};
    ITreeTable &table = *made.Table;
    AddDrawnColumn(table, 0, bySe ? tr("SE/pages") : tr("Phrase/pages"), 220, bySe ? SeDraw(selection, "bold") : KeywordDraw(selection, "bold"));
    table.SetDraw(1, 0, Draw([all](qintptr i, TCell &cell) { fillPage(all->at(i).shown, cell); }, [all](qintptr i) { return all->at(i).shown.Url; }));

    const auto snippetDraw = Draw([all, &data](qintptr i, TCell &cell) { fillSnippet(data, all->at(i), cell); },
                                  [all](qintptr i) { return all->at(i).shown.Title; });
    // Drawn in top rows, for queries that have a state or a failure to show instead of pages.
    const auto stateDraw = zqTreeTable::CellDraw([&data](qintptr query, TCell &cell) {
        if (const TSETaskState state = data.State(int(query)); state != tsDone)
            FillScanStateCell(cell, state);
        else
            fillNotScanned(data, int(query), cell);
    });
    // Each column needs two draws: snippets on the level of pages, and the state of the query on
    // the top level.
    const auto addColumn = [&](int id, const QString &caption) {
        AddDrawnColumn(table, id, caption, 340, snippetDraw, Qt::AlignLeft, 1);
        table.SetDraw(0, id, stateDraw);
    };
    if (bySe) {
        QList<TPhrase> keywords = selection.Keywords;
        // Sorts a copy. The index of a query is reckoned from the order in the selection, which
        // has to stay as it is.
        std::ranges::sort(keywords, [](const TPhrase &a, const TPhrase &b) { return zqTreeTable::CompareText(a.Text, b.Text) < 0; });
        for (const TPhrase &keyword : std::as_const(keywords))
            addColumn(keyword.Id, keyword.Text);
    } else {
        for (const TEngine &engine : ShownEngines(selection))
            addColumn(engine.Id, engine.Name);
    }

    // Numbers the addresses in the order they turn up. The same page gets the same key under each
    // query, so within a group its places in several columns share a row.
    QHash<QString, int> pageKeys;
    for (int query = 0; query < selection.QueryCount() && !data.Days().isEmpty(); ++query) {
        // Queries run through all keywords of one engine before the next. With 3 keywords, query 4
        // is engine 4 / 3 = 1 and keyword 4 % 3 = 1, both counted from 0.
        int group = selection.Engines[query / selection.Keywords.size()].Id, column = selection.Keywords[query % selection.Keywords.size()].Id;
        if (!bySe)
            std::swap(group, column);
        table.Row(group);
        table.Cell(0).SetValue(group);
        if (data.State(query) != tsDone || !data.Last(query).Day.isValid())
            table.Cell(column).SetValue(query);
        for (const TSnippet &snippet : data.IsPending(query) ? QList<TSnippet>() : snippetsOf(data, query)) {
            // The right side of an assignment is evaluated first, so the size is taken before the
            // address is inserted: the first gets 0, the second 1. Inserting it first would make
            // value() find the fresh 0 for each new address.
            table.Row(group, pageKeys[snippet.shown.Url] = pageKeys.value(snippet.shown.Url, int(pageKeys.size())));
            // The index that the snippet is about to get, so the list may grow only after both
            // cells are set.
            table.Cell(0).SetValue(all->size());
            table.Cell(column).SetValue(all->size());
            *all += snippet;
            if (IsVisible(table, column)) {
                made.Summary.Found += snippet.last.Position > 0;
                Count(made.Summary, GetChangesImageIndex(snippet.last.Position, snippet.positionBefore(), true));
            }
        }
    }
    return made;
}

} // namespace

TListingTable BuildListingTable(const TListingData &data, int view, const QString &layoutKey)
{
    const int report = data.Selection().Report;
    const TListingTable made = report == repIndexed ? indexedPages(data, layoutKey)
        : report == repSnippets                     ? snippetTable(data, view == rtBySE, layoutKey)
                                                    : indexation(data, layoutKey);
    // Comes after the rows are filled, as there would be nothing to sort before.
    made.Table->SortSaved();
    return made;
}

// A column for each of thousands of keywords would fill the memory with empty cells, and fit on no paper.
int ReportedView(const TListingData &data, int view)
{
    // With 100 keywords the chosen view stays; with 101 the engines become the columns and the
    // keywords the rows.
    constexpr int mostKeywords = 100;
    return data.Selection().Keywords.size() > mostKeywords ? rtByKeyword : view;
}

void BuildIndexationChart(const TListingData &data, PlotwiseImpl::TXChart &chart)
{
    const TSelection &selection = data.Selection();
    QList<JXSEBaseDlg::TComparedBar> bars;
    // One group of bars for each site, with one entry for each engine in the order of the
    // selection. An engine without a scan gets its entry too, so the entries of all sites stay in
    // step.
    for (const TPhrase &site : selection.Competitors) {
        bars.append({site.Caption(), {}});
        for (const TEngine &engine : selection.Engines) {
            const int query = selection.QueryIndex(engine.Id, site.Id);
            const TListing &last = data.Last(query);
            bars.last().Counts.append({JXSEBaseDlg::KnownCount(last.Total), JXSEBaseDlg::KnownCount(data.Before(query).Total), last.Day});
        }
    }
    BuildComparedBars(chart, data.Compared(), bars);
}

void FillListingReport(jxReport::IjxReport &report, const TListingData &data, int view)
{
    const TSelection &selection = data.Selection();
    // Missing settings are told apart from missing results: these two throw a plain exception
    // before the table is built, an empty table throws ENoData.
    if (selection.Engines.isEmpty())
        throw Exception(tr("The SE param is empty."));
    if (selection.Report == repCompetitorsIndexed && selection.Competitors.isEmpty())
        throw Exception(tr("The competition site param is empty."));
    const auto [table, changes] = BuildListingTable(data, ReportedView(data, view));
    zqStSkinTree::TTree tree;
    table->Bind(&tree);
    if (tree.Root()->children().empty())
        throw core::ENoData(tr("No data is available for this report."));

    const auto values = report.GetData();
    const auto source = core::manager<jxReport::IreportManager>("jxReport")->DataSource<jxReportTree::IreportDataSourceTree>();
    source->SetTree(tree);
    source->Fill(values);
    SetCompareRepInfo(*values->Params(), selection.Profile.Name, data.Compared());
    values->Params()->SetValue("report::summary_title", "Changes summary");
    if (selection.Report == repIndexed)
        values->Params()->SetValue("report::summary_nonzero", true); // a page can't move up or down there
    const auto summary = values->Table("summary")->AddRow();
    // The names and numbers come in pairs from the same summary that the table has gathered, so
    // they cover what its visible columns show.
    for (const auto &[name, count] : TRankSummary{changes.Found, changes.Up, changes.Down, changes.Added, changes.Removed}.ReportValues())
        summary->SetValue(name, count);
}

} // namespace Posicore

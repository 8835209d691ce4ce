/*
 * Runs the modal history dialogs of page indexation, competitors' counts and snippets. The two
 * forms here read stored listings in fill(), which builds the table from what their choosers hold;
 * the competitors' dialogs instead give ShowCountHistory and ShowCountChanges a TCountSource whose
 * Read function fetches the counts. Both ways lean on ReadListings, which gives the newest day
 * first and one list per query in the selection's order.
 */
#include "Posicore/listings/ListingHistory.h"
#include "JXSEBaseDlg/CountHistory.h"
#include "JXSEBaseDlg/TableHistory.h"
#include "JXSECmn/Pictures.h"
#include "Posicore/listings/ListingCells.h"
#include "Posicore/listings/Listings.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqStSkinCtrls/Blocks.h"

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace JXSEDlg;
using namespace Posicore::listing;
using namespace zqStSkinCtrls;

namespace Posicore {
namespace {

class TListingHistory : public TTableHistory
{
protected:
    // The base gets its values from the parameter, since m_source isn't constructed until the base
    // is done.
    TListingHistory(const THistorySource &source, const THistorySetup &setup, const QString &layout)
        : TTableHistory(source.Window, setup, source.Ui + u'\\' + layout), m_source(source)
    {
    }

    // A copy, so only Window, a reference inside it, still depends on the caller. It stays above
    // m_selection, which refers into this copy.
    const THistorySource m_source;
    const TSelection &m_selection = m_source.Selection;
};

// The name serves twice: "ZaraziIdxCompHistory" gives the settings name
// "ZaraziIdxCompHistorySubReportSettings" and the page
// "Templates/Zarazi/ZaraziIdxCompHistory.htm". Changing it moves the settings and needs a page of
// the new name.
THistorySetup indexationSetup(const QString &caption, const QString &name, const QString &noData, int help = 4009)
{
    return {.Caption = caption, .SettingsName = name + "SubReportSettings", .NoDataPage = "Templates/Zarazi/" + name + ".htm",
            .NoDataStatus = noData, .SummaryCaption = tr("Indexation changes summary:"), .HelpContext = help};
}

QString nothingOrNoChanges()
{
    return tr("History is not available because scanning was not performed or no changes were found.");
}

// Shows for one page, by day and engine, whether the listing held it and whether that changed
// since the listing before.
class TZaraziIdxMySiteHistoryForm : public TListingHistory
{
public:
    TZaraziIdxMySiteHistoryForm(const THistorySource &source, const QStringList &urls, int page)
        : TListingHistory(source, indexationSetup(tr("Page indexation history"), "ZaraziIdxMySiteHistory", nothingOrNoChanges(), 4007), "History"),
          m_urls(urls)
    {
        // A page's id is its index in urls; fill() reads it back from the chooser to find the
        // address in m_urls.
        QList<TPhrase> pages;
        for (const QString &url : urls)
            pages.append({int(pages.size()), zqScanUtils::UrlToWide(url)});
        m_page = chooser("cbPage", pages, &TPhrase::Text, page);
        SetControls(row({captionOf(m_page, tr("&Web page:")), grow(m_page)}));
    }

private:
    TFilled fill(ITreeTable &table) override
    {
        const QString url = m_urls.value(m_page->currentData().toInt());
        const QSet<int> having = ListingsWithPage(url), cut = ListingsWithPage({});
        const QList<TStoredListings> queries = ReadListings(m_source.Project, m_selection);
        const auto draw = Draw([](qintptr image, TCell &cell) { cell.text = "-", FillPresence(cell, image); }, std::identity());
        TChangeSummary summary;
        AddDrawnColumn(table, 0, tr("Date"), 120, zqTreeTable::DateDraw());
        for (const TEngine &engine : ShownEngines(m_selection)) {
            AddDrawnColumn(table, engine.Id, engine.Name, 160, draw);
            table.Columns().SetSortable(false);
            // The columns follow the engines' names, the queries the selection, so the list is
            // found by engine id and not by loop position.
            const TStoredListings &listings = queries[m_selection.EngineIndex(engine.Id)];
            for (int i = 0; i < listings.size(); ++i) {
                // The next entry is the older listing. The oldest has none and is compared with
                // itself: ids 12, 9, 5 give the pairs 12-9, 9-5 and 5-5, so a page in 5 counts as
                // found there, not as added.
                const int id = listings[i].Id, before = listings.value(i + 1, listings[i]).Id;
                const bool is = having.contains(id);
                bool was = having.contains(before);
                // A difference doesn't count when the listing that lacks the page is in `cut`. If
                // 12 has the page and 9 lacks it but is in `cut`, `was` becomes true and the cell
                // says found instead of added; the other way round both are false and the cell
                // keeps "-".
                if (is != was && cut.contains(is ? before : id))
                    was = is;
                addDay(table, listings[i].Day);
                table.Cell(engine.Id).SetValue(PresenceImage(is, was));
                Count(summary, PresenceImage(is, was));
            }
        }
        return historyFor(url, summary);
    }

    const QStringList m_urls;
    QComboBox *m_page;
};

TCountSource countsOf(const THistorySource &source, const QString &layout)
{
    const TSelection &all = source.Selection;
    TCountSource counts{.Window = source.Window, .Layout = source.Ui + u'\\' + layout, .SiteDraw = SiteLinkDraw(all)};
    for (const TEngine &engine : ShownEngines(all))
        counts.Engines.append({engine.Id, engine.Name});
    for (const TPhrase &site : all.Competitors)
        counts.Sites.append({site.Id, site.Caption(), SiteAddress(site)});
    // Holds the source by reference, so the result can be used only while the caller's source
    // lives. The Show functions pass it straight to the count dialogs.
    counts.Read = [&source](const QList<int> &sites) {
        TSelection some = source.Selection;
        // Only the requested competitors are queried. The lists then follow the reduced selection,
        // so the QueryIndex() below has to be that of `some`, not of source.Selection.
        some.Competitors.removeIf([&](const TPhrase &site) { return !sites.contains(site.Id); });
        const QList<TStoredListings> queries = ReadListings(source.Project, some);
        TCountHistory history;
        for (const TEngine &engine : std::as_const(some.Engines)) {
            for (const int site : sites) {
                for (const TStoredListing &listing : queries[some.QueryIndex(engine.Id, site)])
                    history[{engine.Id, site}].append({listing.Day, listing.Total});
            }
        }
        return history;
    };
    return counts;
}

// Lists the snippets of one engine and keyword, newest day first. A day gives a row for each page
// that has a position, or a single row of dashes; the check box then leaves out repeated wordings.
class TSnippetHistoryForm : public TListingHistory
{
public:
    TSnippetHistoryForm(const THistorySource &source, int engine, int keyword)
        : TListingHistory(source, {.Caption = tr("Snippet history"), .SettingsName = "ZaraziSnippetsHistorySettings",
                                   .NoDataPage = "Templates/Zarazi/History1.htm", .HelpContext = 4013}, "History"),
          m_engine(chooser("cbSe", m_selection.Engines, &TEngine::Name, engine)), m_keyword(chooser("cbPhrase", m_selection.Keywords, &TPhrase::Text, keyword)),
          m_changesOnly(named("cbChange", new QCheckBox(tr("Show &changed snippets only"))))
    {
        Tree().setRowAutoHeight(true);
        connect(m_changesOnly, &QCheckBox::toggled, this, [this] { reload(); });
        SetControls(row({captionOf(m_engine, tr("&SE:")), grow(m_engine), captionOf(m_keyword, tr("&Keyword:")), grow(m_keyword), m_changesOnly}));
    }

private:
    enum { colDate = 5, colPosition = 6, colUrl = 8, colSnippet = 39 };

    TFilled fill(ITreeTable &table) override
    {
        // Cut down to one engine and one keyword, so that ReadListings() returns a single list and
        // first() is enough.
        TSelection one = m_selection;
        one.Engines = {m_selection.Engines[m_selection.EngineIndex(m_engine->currentData().toInt())]};
        one.Keywords = {m_selection.Keywords[m_selection.KeywordIndex(m_keyword->currentData().toInt())]};
        const TStoredListings listings = ReadListings(m_source.Project, one).first();
        QSet<int> ids;
        for (const TStoredListing &listing : listings)
            ids += listing.Id;
        const auto stored = ReadListedPages(repSnippets, ids);

        // The draws keep this list alive after fill() returns; cells hold only indexes into it. It
        // may still be empty when the columns are added, as the draws share the list itself.
        const auto rows = std::make_shared<QList<TListedPage>>();
        addColumns(table, rows);
        QHash<QString, std::pair<QString, QString>> newer; // the wording of each page in the row above
        for (const TStoredListing &listing : listings) {
            QList<TListedPage> pages = stored[listing.Id];
            pages.removeIf([&](const TListedPage &page) { return !SnippetPosition(page, one.Profile); });
            // QList(1) holds one blank page, so that a day without positioned pages still enters
            // the loop.
            for (const TListedPage &page : pages.isEmpty() ? QList<TListedPage>(1) : pages) {
                const std::pair wording(page.Title, page.Text);
                // The loop goes back in time, so of equal wordings in a row the newest day stays.
                // Wordings A, A, B from the newest day on give rows for the first and the third.
                if (m_changesOnly->isChecked() && newer.contains(page.Url) && newer[page.Url] == wording)
                    continue;
                newer[page.Url] = wording;
                table.Row(int(rows->size()));
                table.Cell(colDate).SetValue(DayNumber(listing.Day));
                // The size before the page is appended is the index it will get: with two pages
                // stored, the cells get 2 and the page becomes at(2). Appending first would make
                // them point one too far.
                for (const int column : {colUrl, colSnippet, colPosition})
                    table.Cell(column).SetValue(rows->size());
                *rows += page;
            }
        }
        return {(m_changesOnly->isChecked() ? tr("History for '%1' (changes only).") : tr("History for '%1'.")).arg(one.Keywords.first().Text + ", " + one.Engines.first().Name)};
    }

    void sort(ITreeTable &) const override {} // the newest day first, until the user sorts

    void addColumns(ITreeTable &table, const std::shared_ptr<QList<TListedPage>> &rows) const
    {
        // 0 means no position; the address and snippet columns show "-" for it.
        const auto position = [rows, profile = m_selection.Profile](qintptr i) { return SnippetPosition(rows->at(i), profile); };
        const auto add = [&](int id, const QString &caption, int percent, const TDraw &draw, Qt::Alignment align = Qt::AlignLeft) {
            AddDrawnColumn(table, id, caption, percent, draw, align);
            // The widths are shares of the table here: 15, 35, 35 and 15 make 100.
            table.Columns().SetFill(zqTreeTable::ITreeColum::fillPercent);
        };
        add(colDate, tr("Date"), 15, zqTreeTable::DateDraw());
        add(colUrl, tr("Web pages"), 35, Draw([=](qintptr i, TCell &cell) {
            cell.text = "-";
            if (position(i))
                FillUrl(cell, rows->at(i).Url);
        }, [rows](qintptr i) { return rows->at(i).Url; }));
        add(colSnippet, tr("Snippet"), 35, Draw([=](qintptr i, TCell &cell) {
            cell.text = position(i) ? rows->at(i).Title : "-";
            cell.style = position(i) ? "snippet_header" : "";
            cell.below = rows->at(i).Text;
        }, [rows](qintptr i) { return rows->at(i).Title; }));
        add(colPosition, tr("Position"), 15, Draw([=](qintptr i, TCell &cell) {
            FillChangesCell(cell, position(i), -1);
            if (rows->at(i).Sponsored)
                cell.pictures += KindPicture(JXSEJobCmn::kindNumber('a'));
        }, position), Qt::AlignRight);
        table.Columns().SetSortKeys(4);
    }

    QComboBox *const m_engine, *const m_keyword;
    QCheckBox *const m_changesOnly;
};

} // namespace

void ShowZaraziIdxMySiteHistorySubReport(const THistorySource &source, const QStringList &urls, int page)
{
    TZaraziIdxMySiteHistoryForm(source, urls, page).Run();
}

void ShowZaraziIdxCompHistorySubReport(const THistorySource &source, int site)
{
    ShowCountHistory(countsOf(source, "History"), indexationSetup(tr("Site indexation history"), "ZaraziIdxCompHistory",
                                                                  tr("History is not available because scanning was not performed.")), site);
}

// Has the layout key "Changes", so its columns are kept apart from those of the dialog for one
// site.
void ShowZaraziIdxCompHistoryChangesSubReport(const THistorySource &source)
{
    ShowCountChanges(countsOf(source, "Changes"), indexationSetup(tr("All sites indexation history"), "ZaraziIdxCompHistoryChanges", nothingOrNoChanges()),
                     tr("History of changes for all web pages on all SEs."));
}

void ShowSnippetHistory(const THistorySource &source, int engine, int keyword)
{
    TSnippetHistoryForm(source, engine, keyword).Run();
}

} // namespace Posicore

/*
 * Shows how listings changed from one scan to the next, in windows that share one base class. A
 * form's constructor sets up its controls; Run then calls reload, which makes a table, lets the
 * form's fill read the stored listings into it, sorts it and binds it to the tree. A change of a
 * control leads back to reload. Listings arrive newest first, so the entry at i + 1 is the earlier
 * one in time, and the comparisons of counts and presence rest on that order.
 */
#include "Posicore/ListingHistory.h"
#include "JXSEBaseDlg/HistoryBaseForm.h"
#include "JXSEBaseDlg/StoredSettings.h"
#include "JXSECmn/Pictures.h"
#include "Posicore/ListingCells.h"
#include "Posicore/Listings.h"
#include "platform/objects/Exception.h"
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

// Its table is made anew whenever one of its controls changes.
class TListingHistory : public THistoryBaseForm
{
public:
    // The first reload happens here and not in a constructor, because fill and sort are virtual
    // and use members of the derived form, which must be complete by then.
    void Run()
    {
        reload();
        Go();
    }

protected:
    TListingHistory(const THistorySource &source, const THistorySetup &setup, const QString &layout)
        : THistoryBaseForm(source.Window, setup), m_source(source), m_layout(source.Ui + u'\\' + layout), m_settings(setup.SettingsName)
    {
    }

    // What fill reports besides the rows: the status line, the totals of changes and the
    // description. The last two may be left out.
    struct TFilled
    {
        QString status;
        TChangeSummary summary{};
        QString description{};
    };
    virtual TFilled fill(ITreeTable &table) = 0;

    virtual void sort(ITreeTable &table) const { table.SortSaved(); }

    void reload()
    {
        // The tree lets go of the old table before the assignment below drops this form's
        // reference to it.
        if (m_table)
            m_table->Bind(nullptr);
        m_table = NewTable(m_layout);
        try {
            // The table is bound only after it is filled and sorted. If fill throws, the tree
            // never gets the half-made one and is cleared instead, with the error in the status
            // bar.
            const TFilled filled = fill(*m_table);
            sort(*m_table);
            m_table->Bind(&Tree());
            CheckTreeReportState(filled.status, filled.summary, {}, filled.description);
        } catch (const Exception &error) {
            Tree().Clear();
            CheckTreeReportState({});
            findChild<QLabel *>("StatusBar")->setText(tr("Error building report: %1.").arg(error.text()));
        }
    }

    // Makes a box sorted by caption whose items carry the entry's Id as data, so a choice is read
    // with currentData and never by position. The caption may be a field or a method, as
    // std::invoke takes both. The entries come by value because they are sorted here.
    template<class Entry, class Caption>
    QComboBox *chooser(const char *name, QList<Entry> entries, Caption caption, int chosen)
    {
        std::ranges::sort(entries, [&](const Entry &a, const Entry &b) { return zqTreeTable::CompareText(std::invoke(caption, a), std::invoke(caption, b)) < 0; });
        const auto box = named(name, new QComboBox);
        box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon); // an address may be long
        for (const Entry &entry : std::as_const(entries))
            box->addItem(std::invoke(caption, entry), entry.Id);
        // findData gives -1 for an unknown id, which max turns into the first item. This comes
        // before connect, so that choosing the initial item does not start a reload while the form
        // is still being constructed.
        box->setCurrentIndex(std::max(0, box->findData(chosen)));
        connect(box, &QComboBox::currentIndexChanged, this, &TListingHistory::reload);
        return box;
    }

    static QLabel *captionOf(QWidget *control, const QString &text)
    {
        const auto label = new QLabel(text);
        // The buddy gets the focus when the user presses the key marked with & in the label's
        // text.
        label->setBuddy(control);
        return label;
    }

    bool stored(const QString &name) const
    {
        // Set before the call, so the answer is defined even if Read puts nothing in it.
        bool isOn = false;
        TStoredSettings(m_settings).Read(name, isOn);
        return isOn;
    }
    void store(const QVariantMap &values)
    {
        // Written before the reload, so that a table made now already agrees with the stored
        // settings.
        TStoredSettings(m_settings).Write(values);
        reload();
    }

    static void addDay(ITreeTable &table, QDate day)
    {
        // The day number is both the key of the row and the value of its date cell, so listings of
        // several engines from one day name the same row.
        table.Row(DayNumber(day));
        table.Cell(0).SetValue(DayNumber(day));
    }

    // Words the status and the description alike; the status takes the readable address as it is,
    // the description takes it as formatted by FormatUrlWW.
    static TFilled historyFor(const QString &url, const TChangeSummary &summary, bool changesOnly = false)
    {
        const QString text = changesOnly ? tr("History for '%1' (changes only).") : tr("History for '%1'."), shown = zqScanUtils::UrlToWide(url);
        return {text.arg(shown), summary, text.arg(zqScanUtils::FormatUrlWW(url, shown))};
    }

    const THistorySource m_source;
    // Refers into m_source and so must be declared after it. Derived forms may use it in their
    // initializer lists, since the base is constructed first.
    const TSelection &m_selection = m_source.Selection;

private:
    const QString m_layout, m_settings;
    Ref<ITreeTable> m_table;
};

// The name decides both the settings and the page for no data: "ZaraziIdxCompHistory" gives
// "ZaraziIdxCompHistorySubReportSettings" and "Templates/Zarazi/ZaraziIdxCompHistory.htm". Under a
// changed name, settings saved before are no longer found.
THistorySetup indexationSetup(const QString &caption, const QString &name, const QString &noData, int help = 4009)
{
    return {.Caption = caption, .SettingsName = name + "SubReportSettings", .NoDataPage = "Templates/Zarazi/" + name + ".htm",
            .NoDataStatus = noData, .SummaryCaption = tr("Indexation changes summary:"), .HelpContext = help};
}

QString nothingOrNoChanges()
{
    return tr("History is not available because scanning was not performed or no changes were found.");
}

// Tells for one page of the site on which days each engine listed it. The pages are those handed
// to the constructor, and a cell holds the change of presence since the engine's listing before.
class TZaraziIdxMySiteHistoryForm : public TListingHistory
{
public:
    TZaraziIdxMySiteHistoryForm(const THistorySource &source, const QStringList &urls, int page)
        : TListingHistory(source, indexationSetup(tr("Page indexation history"), "ZaraziIdxMySiteHistory", nothingOrNoChanges(), 4007), "History"),
          m_urls(urls)
    {
        QList<TPhrase> pages;
        // The Id is the position in urls, which survives the sorting in the box. With urls b and a
        // the box shows a, b, and choosing a yields 1, the position of a. The box shows the
        // decoded address, while m_urls keeps the original one for the search.
        for (const QString &url : urls)
            pages.append({int(pages.size()), zqScanUtils::UrlToWide(url)});
        m_page = chooser("cbPage", pages, &TPhrase::Text, page);
        SetControls(row({captionOf(m_page, tr("&Web page:")), grow(m_page)}));
    }

private:
    TFilled fill(ITreeTable &table) override
    {
        // value gives an empty string where there is no such position, as when the list of pages
        // is empty.
        const QString url = m_urls.value(m_page->currentData().toInt());
        // One query finds the listings that hold the page, so no listing's pages need to be read.
        // Ids from other projects may be among them but do no harm, as only this project's
        // listings are looked up.
        const QSet<int> having = ListingsWithPage(url);
        const QList<TStoredListings> queries = ReadListings(m_source.Project, m_selection);
        const auto draw = Draw([](qintptr image, TCell &cell) { cell.text = "-", FillPresence(cell, image); }, std::identity());
        TChangeSummary summary;
        AddDrawnColumn(table, 0, tr("Date"), 120, zqTreeTable::DateDraw());
        for (const TEngine &engine : ShownEngines(m_selection)) {
            AddDrawnColumn(table, engine.Id, engine.Name, 130, draw);
            table.Columns().SetSortable(false);
            const TStoredListings &listings = queries[m_selection.EngineIndex(engine.Id)];
            for (int i = 0; i < listings.size(); ++i) {
                // The oldest listing has none before it and is compared with itself, so it never
                // counts as a change. If the page is in the two newest of three listings, they
                // show ciFound and ciAdded, and the oldest shows ciNone.
                const bool is = having.contains(listings[i].Id), was = having.contains(listings.value(i + 1, listings[i]).Id);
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

// The cells of both histories of counts.
class TCountCells
{
public:
    // A table cell holds just a number, so its value is a position in m_cells, where the count and
    // the one before it are kept. The draws share that list, since they are used after this object
    // is gone. Sorting goes by the newer count alone.
    TCountCells(ITreeTable &table, const TSelection &selection, int level) : m_table(table)
    {
        const auto draw = Draw([cells = m_cells](qintptr i, TCell &cell) { FillChangesCell(cell, cells->at(i).first, cells->at(i).second); },
                               [cells = m_cells](qintptr i) { return cells->at(i).first; });
        for (const TEngine &engine : ShownEngines(selection))
            AddDrawnColumn(table, engine.Id, engine.Name, 190, draw, Qt::AlignRight, level);
    }

    // Gives -1 when there is no earlier listing, which keeps a first count of 0 apart from an
    // unchanged 0.
    static qint64 before(const TStoredListings &listings, int i) { return listings.value(i + 1, {.Total = -1}).Total; }
    void put(int engine, const TStoredListings &listings, int i) // into the current row
    {
        // The size is taken before the append, so it is the position the new pair gets.
        m_table.Cell(engine).SetValue(m_cells->size());
        m_cells->append({listings[i].Total, before(listings, i)});
        Count(summary, GetChangesImageIndex(listings[i].Total, before(listings, i), false));
    }

    TChangeSummary summary;

private:
    ITreeTable &m_table;
    const std::shared_ptr<QList<std::pair<qint64, qint64>>> m_cells = std::make_shared<QList<std::pair<qint64, qint64>>>();
};

// The days on which an engine gave another count for the site than before. Its first count is one of these, with `unlessSteady`
// only if it gives another one later.
QSet<QDate> daysOfChange(const QList<TStoredListings> &queries, const TSelection &selection, int site, bool unlessSteady)
{
    QSet<QDate> days;
    for (const TEngine &engine : selection.Engines) {
        // QueryIndex finds the list for this engine and site, so the selection must be the one
        // that the queries were read with.
        const TStoredListings &listings = queries[selection.QueryIndex(engine.Id, site)];
        QSet<QDate> its;
        for (int i = 0; i < listings.size(); ++i) {
            // With the totals 12, 12, 10, newest first, the middle day (12 after 10) and the
            // oldest (10 after -1) are taken, the newest is not.
            if (listings[i].Total != TCountCells::before(listings, i))
                its += listings[i].Day;
        }
        // Totals that stay at 10 leave only the oldest day, so the size is 1 and unlessSteady
        // drops it. The test is made for each engine on its own, before the days are joined.
        if (its.size() > 1 || !unlessSteady)
            days += its;
    }
    return days;
}

// Follows the counts of one chosen site in all engines, as a table and a chart drawn from the same
// listings.
class TZaraziIdxCompHistoryForm : public TListingHistory
{
public:
    TZaraziIdxCompHistoryForm(const THistorySource &source, int site)
        : TListingHistory(source, indexationSetup(tr("Site indexation history"), "ZaraziIdxCompHistory",
                                                  tr("History is not available because scanning was not performed.")), "History"),
          m_site(chooser("cbSite", m_selection.Competitors, &TPhrase::Caption, site)),
          m_changesOnly(named("cbChange", new QCheckBox(tr("Show &changes only"))))
    {
        View().ChartCreate();
        // Restored before connect, or the toggled signal would write the setting back and reload
        // an unfinished form.
        m_changesOnly->setChecked(stored("ShowOnlyChangedChecked"));
        connect(m_changesOnly, &QCheckBox::toggled, this, [this](bool on) { store({{"ShowOnlyChangedChecked", on}}); });
        SetControls(row({captionOf(m_site, tr("&Web page:")), grow(m_site), m_changesOnly}));
    }

private:
    TFilled fill(ITreeTable &table) override
    {
        TSelection one = m_selection;
        const TPhrase site = one.Competitors[one.CompetitorIndex(m_site->currentData().toInt())];
        // With a single site left there is one query per engine, so EngineIndex alone finds the
        // right entry of queries below.
        one.Competitors = {site};
        const QList<TStoredListings> queries = ReadListings(m_source.Project, one);
        const QSet<QDate> changed = daysOfChange(queries, one, site.Id, false);
        AddDrawnColumn(table, 0, tr("Date"), 120, zqTreeTable::DateDraw());
        TCountCells cells(table, one, 0);
        QList<THistoryLine> lines;
        for (const TEngine &engine : ShownEngines(one)) {
            const TStoredListings &listings = queries[one.EngineIndex(engine.Id)];
            lines.append({engine.Name, {}});
            for (int i = 0; i < listings.size(); ++i) {
                // The days are joined over the engines: if one engine changed, the row shows the
                // counts of the others for that day too. A hidden day is missing from the chart
                // and the summary as well, but the next newer count is still compared with it.
                if (m_changesOnly->isChecked() && !changed.contains(listings[i].Day))
                    continue;
                addDay(table, listings[i].Day);
                cells.put(engine.Id, listings, i);
                lines.last().Points.append({listings[i].Day, listings[i].Total});
            }
        }
        BuildChartByInt(lines);
        return historyFor(SiteAddress(site), cells.summary, m_changesOnly->isChecked());
    }

    QComboBox *const m_site;
    QCheckBox *const m_changesOnly;
};

// Lists the changes of all sites in a tree of two levels, with either the dates or the pages on
// top. Sites whose counts stayed the same in every engine do not appear.
class TZaraziIdxCompHistoryChangesForm : public TListingHistory
{
public:
    explicit TZaraziIdxCompHistoryChangesForm(const THistorySource &source)
        : TListingHistory(source, indexationSetup(tr("All sites indexation history"), "ZaraziIdxCompHistoryChanges", nothingOrNoChanges()), "Changes"),
          m_byPage(stored("ByPageDown"))
    {
        const auto grouping = named("Grouping", viewSwitch({tr("By date"), tr("By page")}));
        grouping->setCurrent(m_byPage);
        connect(grouping, &ViewSwitch::changed, this, [this](int view) {
            m_byPage = view == 1;
            // The two keys are always written as opposites; this form reads back only ByPageDown.
            store({{"ByDateDown", !m_byPage}, {"ByPageDown", m_byPage}});
        });
        SetControls(row({grouping, stretch}));
    }

private:
    TFilled fill(ITreeTable &table) override
    {
        const QList<TStoredListings> queries = ReadListings(m_source.Project, m_selection);
        // The flag serves as a level. By page, the sites are drawn on level 0 and the dates on
        // level 1; by date it is the other way round. Both draws belong to column 0.
        AddDrawnColumn(table, 0, m_byPage ? tr("Page / Date") : tr("Date / Page"), 200, SiteLinkDraw(m_selection), Qt::AlignLeft, !m_byPage);
        table.SetDraw(m_byPage, 0, zqTreeTable::DateDraw());
        TCountCells cells(table, m_selection, 1);
        for (const TPhrase &site : m_selection.Competitors) {
            const QSet<QDate> changed = daysOfChange(queries, m_selection, site.Id, true);
            for (const TEngine &engine : m_selection.Engines) {
                const TStoredListings &listings = queries[m_selection.QueryIndex(engine.Id, site.Id)];
                for (int i = 0; i < listings.size(); ++i) {
                    if (!changed.contains(listings[i].Day))
                        continue;
                    // The outer key is whichever of site and day is not the inner one. Counts go
                    // into the inner rows, hence level 1 for their cells above.
                    const int day = DayNumber(listings[i].Day), inner = m_byPage ? day : site.Id;
                    table.Row(m_byPage ? site.Id : day, inner);
                    table.Cell(0).SetValue(inner);
                    cells.put(engine.Id, listings, i);
                }
            }
        }
        return {tr("History of changes for all web pages on all SEs."), cells.summary};
    }

    bool m_byPage;
};

// Shows the titles and texts under which pages were listed for one keyword in one engine, a row
// for each page of each day.
class TSnippetHistoryForm : public TListingHistory
{
public:
    TSnippetHistoryForm(const THistorySource &source, int engine, int keyword)
        : TListingHistory(source, {.Caption = tr("Zarazi snippet history"), .SettingsName = "ZaraziSnippetsHistorySettings",
                                   .NoDataPage = "Templates/Zarazi/History1.htm", .HelpContext = 4013}, "History"),
          m_engine(chooser("cbSe", m_selection.Engines, &TEngine::Name, engine)), m_keyword(chooser("cbPhrase", m_selection.Keywords, &TPhrase::Text, keyword)),
          m_changesOnly(named("cbChange", new QCheckBox(tr("Show &changed snippets only"))))
    {
        Tree().setRowAutoHeight(true);
        // Unlike the choice in the site history, this one is not stored, so the box starts out
        // unchecked.
        connect(m_changesOnly, &QCheckBox::toggled, this, [this] { reload(); });
        SetControls(row({captionOf(m_engine, tr("&SE:")), grow(m_engine), captionOf(m_keyword, tr("&Keyword:")), grow(m_keyword), m_changesOnly}));
    }

private:
    enum { colDate = 5, colPosition = 6, colUrl = 8, colSnippet = 39 };

    TFilled fill(ITreeTable &table) override
    {
        TSelection one = m_selection;
        one.Engines = {m_selection.Engines[m_selection.EngineIndex(m_engine->currentData().toInt())]};
        one.Keywords = {m_selection.Keywords[m_selection.KeywordIndex(m_keyword->currentData().toInt())]};
        // One engine and one keyword make exactly one query, so first is the whole answer.
        const TStoredListings listings = ReadListings(m_source.Project, one).first();
        QSet<int> ids;
        for (const TStoredListing &listing : listings)
            ids += listing.Id;
        const auto stored = ReadListedPages(repSnippets, ids);

        // Shared with the draws, which look rows up by number after fill has returned.
        const auto rows = std::make_shared<QList<TListedPage>>();
        addColumns(table, rows);
        QHash<QString, std::pair<QString, QString>> newer; // the wording of each page in the row above
        for (const TStoredListing &listing : listings) {
            QList<TListedPage> pages = stored[listing.Id];
            // Pages without a position under the selected profile are dropped. If none is left,
            // the loop below runs once over an empty page, so that the day still gets a row.
            pages.removeIf([&](const TListedPage &page) { return !SnippetPosition(page, one.Profile); });
            for (const TListedPage &page : pages.isEmpty() ? QList<TListedPage>(1) : pages) {
                const std::pair wording(page.Title, page.Text);
                // Days run from newest to oldest, so of several equal wordings in a row the newest
                // is kept. With B, B, A, newest first, the first B and the A are shown.
                if (m_changesOnly->isChecked() && newer.contains(page.Url) && newer[page.Url] == wording)
                    continue;
                newer[page.Url] = wording;
                table.Row(int(rows->size()));
                table.Cell(colDate).SetValue(DayNumber(listing.Day));
                // These cells hold the row's position in rows, which is its size until the page is
                // appended below. Appending earlier would make each cell point one too far.
                for (const int column : {colUrl, colSnippet, colPosition})
                    table.Cell(column).SetValue(rows->size());
                *rows += page;
            }
        }
        return {tr("History for '%1'.").arg(one.Keywords.first().Text + ", " + one.Engines.first().Name)};
    }

    void sort(ITreeTable &) const override {} // the newest day first, until the user sorts

    void addColumns(ITreeTable &table, const std::shared_ptr<QList<TListedPage>> &rows) const
    {
        const auto position = [rows, profile = m_selection.Profile](qintptr i) { return SnippetPosition(rows->at(i), profile); };
        // The width is given in percent here, and fillPercent makes the column take it so; the
        // four add up to 100.
        const auto add = [&](int id, const QString &caption, int percent, const TDraw &draw, Qt::Alignment align = Qt::AlignLeft) {
            AddDrawnColumn(table, id, caption, percent, draw, align);
            table.Columns().SetFill(zqTreeTable::ITreeColum::fillPercent);
        };
        add(colDate, tr("Date"), 15, zqTreeTable::DateDraw());
        add(colUrl, tr("Web pages"), 35, Draw([=](qintptr i, TCell &cell) {
            cell.text = "-";
            // The row of a day without a fitting page has no position, so it keeps the dash and
            // gets no link.
            if (position(i))
                FillUrl(cell, rows->at(i).Url);
        }, [rows](qintptr i) { return rows->at(i).Url; }));
        add(colSnippet, tr("Snippet"), 35, Draw([=](qintptr i, TCell &cell) {
            cell.text = position(i) ? rows->at(i).Title : "-";
            cell.style = position(i) ? "snippet_header" : "";
            cell.below = rows->at(i).Text;
        }, [rows](qintptr i) { return rows->at(i).Title; }));
        add(colPosition, tr("Position"), 15, Draw([=](qintptr i, TCell &cell) {
            // With -1 for the earlier value the position is shown as one that has nothing to
            // compare with.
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

// The form is a temporary and lives until Run returns. Here page is a position in urls.
void ShowZaraziIdxMySiteHistorySubReport(const THistorySource &source, const QStringList &urls, int page)
{
    TZaraziIdxMySiteHistoryForm(source, urls, page).Run();
}

// The site is a competitor's id; one that is not in the selection makes the form open with the
// first in the box.
void ShowZaraziIdxCompHistorySubReport(const THistorySource &source, int site)
{
    TZaraziIdxCompHistoryForm(source, site).Run();
}

void ShowZaraziIdxCompHistoryChangesSubReport(const THistorySource &source)
{
    TZaraziIdxCompHistoryChangesForm(source).Run();
}

// Both numbers are ids and only set the initial choice; the user can move on to other engines and
// keywords of the selection.
void ShowSnippetHistory(const THistorySource &source, int engine, int keyword)
{
    TSnippetHistoryForm(source, engine, keyword).Run();
}

} // namespace Posicore

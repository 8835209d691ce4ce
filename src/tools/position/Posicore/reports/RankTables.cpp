/*
 * Turns loaded rankings into tree tables, one per view, and finds the data row behind a focused
 * cell. The constructor of TTableBuilder picks the rows and makes the columns with their painters;
 * Build() then applies the layout, adds the rows that pass the filter, counts them and sorts.
 * Cells hold bare numbers, either an id or an index into the builder's rows, and the painters from
 * RankDraws turn these into what is seen. keysOf() decides which ids make up the rows of a view,
 * and TRankTable::Focused() uses it to go back from a group to its id.
 */
#include "Posicore/reports/RankTables.h"
#include "Posicore/reports/RankDraws.h"
#include "Posicore/scan/Online.h"
#include "platform/objects/Text.h"

using namespace zqTreeTable;

namespace Posicore {
namespace {

// The ids that key a view's upper and lower rows; in summaries its rows and columns.
std::pair<int TCmpData::*, int TCmpData::*> keysOf(TRankView view)
{
    // The last case serves rvSumSe as well as rvByKey: keywords down, engines across or below.
    if (view == rvByUrl)
        return {&TCmpData::Url, &TCmpData::Keyword};
    if (view == rvBySe || view == rvSumKey)
        return {&TCmpData::Engine, &TCmpData::Keyword};
    return {&TCmpData::Keyword, &TCmpData::Engine};
}

// Lives for one call of BuildRankTable() and refers to the caller's data meanwhile. What Build()
// returns has its own copy of the rows and shares the table.
class TTableBuilder
{
public:
    // isSummary() reads m_view while m_rows is being initialised, so m_view must stay declared
    // before m_rows.
    TTableBuilder(const TRankData &data, TRankView view)
        : m_data(data), m_selection(data.Selection()), m_view(view), m_rows(isSummary() ? data.Top() : view == rvByUrl ? data.PageRows()
                                                                                                                       : data.Rows())
    {
        if (isSummary())
            addSummaryColumns();
        else if (view == rvByUrl)
            addPageColumns();
        else
            addDetailColumns();
        m_table->Columns().SetLocalize(true);
    }

    TRankTable Build(const TRankFilter &filter, const QString &layout)
    {
        // The layout goes first because the count below asks which columns are visible.
        if (!layout.isEmpty())
            m_table->SetLayout(layout);
        TRankSummary summary;
        const bool isScanning = std::ranges::any_of(m_rows, &TCmpData::IsPending);
        // The view by page waits until no row is being scanned. The others show pending rows at
        // once, and without any they need at least one day with data.
        if (m_view == rvByUrl ? !isScanning : isScanning || !m_data.Days().isEmpty()) {
            for (const int index : byGroup()) {
                const TCmpData &row = m_rows[index];
                // Pending rows skip the filter, as they have no result yet that it could judge. In
                // the view by page, a row without a page has no group to go to.
                if ((m_view == rvByUrl && !row.Url) || !(row.IsPending() || filter.Passes(row)))
                    continue;
                addRow(index);
                ITreeColum &columns = m_table->Columns();
                // A result in a hidden column is added to the table but not counted. Rows without
                // a column of their own, where ownColumn() is 0, don't depend on this.
                if (!row.IsPending() && (!ownColumn(row) || (columns.Locate(ownColumn(row)) && columns.Visible())))
                    summary.Add(row);
            }
        }
        // Comes after the loop because it is the finished set of rows that needs sorting.
        m_table->SortSaved();
        return {m_table, summary, m_view, m_rows};
    }

private:
    bool isSummary() const { return m_view == rvSumSe || m_view == rvSumKey; }
    // An id doubles as a column number: in rvSumSe the result for engine 12 goes to column 12. In
    // the detailed views it is the site, and 0 means that there is no such column.
    int ownColumn(const TCmpData &row) const { return isSummary() ? row.*keysOf(m_view).second : row.Site; }
    int level() const { return isSummary() ? 0 : 1; } // of the rows with figures

    // Groups have no figures: while their rows are sorted by one, they stay as they were added, so that is by name.
    QList<int> byGroup() const
    {
        const bool hasGroups = m_view == rvBySe || m_view == rvByKey;
        QHash<int, QList<int>> groups;
        // Views without groups put everything under 0 and so keep the order of the data; inside a
        // group that order is kept too.
        for (int row = 0; row < m_rows.size(); ++row)
            groups[hasGroups ? m_rows[row].*keysOf(m_view).first : 0] += row;
        QList<int> ids = groups.keys(), rows;
        const auto names = query<ITreeCompare>(m_view == rvBySe ? SeDraw(m_selection) : KeywordDraw(m_selection));
        std::ranges::sort(ids, [&](int a, int b) {
            const int order = names->Compare(a, b, stASC);
            // Equal names are ordered by id. The keys come out of the hash in no fixed order, so
            // without this the groups could change places between two builds.
            return order ? order < 0 : a < b;
        });
        for (const int id : std::as_const(ids))
            rows += groups[id];
        return rows;
    }

    void addColumn(int id, const QString &caption, int width, const TDraw &painter, Qt::Alignment align = Qt::AlignLeft)
    {
        // The painter is set for the level with figures. In detailed views the groups above stay
        // blank, except in colName, which gets a second painter for level 0.
        AddColumn(*m_table, id, caption, width, align);
        m_table->SetDraw(level(), id, painter);
    }

    void addFigure(int id, const QString &caption, int width, const TDraw &painter, Qt::Alignment align = Qt::AlignLeft)
    {
        addColumn(id, caption, width, painter, align);
        m_figures += id;
    }

    // For what has a column each, in the order in which `names` sorts it.
    template<class Item>
    void addPositionColumns(QList<Item> items, const TDraw &names)
    {
        // The painter that draws the names also sorts them and supplies the captions, so columns
        // and rows name and order things alike.
        const auto order = query<ITreeCompare>(names);
        std::ranges::stable_sort(items, [&](int a, int b) { return order->Compare(a, b, stASC) < 0; }, &Item::Id);
        // One painter serves all these columns: the cell's row index leads to the right result
        // whichever column it is in.
        const TDraw positions = PosDraw(m_rows, piAll);
        for (const Item &item : std::as_const(items)) {
            TCell name;
            names->FillCell(item.Id, name);
            addColumn(item.Id, name.text, 120, positions);
        }
    }

    void addMetric(int id, TProjectStore::TMetric metric)
    {
        const TProjectStore::TMetrics metrics = m_data.Store().Metrics(metric);
        const QDate last = m_data.Compared().Last;
        if (metric == TProjectStore::MonthlySearches) {
            // Search numbers are marked when their day differs from the last scan in either
            // direction, visits only when they are older.
            addColumn(id, tr("Google monthly searches"), 120, StatDraw(metrics, [last](QDate day) { return day != last; }), Qt::AlignRight);
        } else {
            addColumn(id, tr("Visits brought by SEs"), 120,
                StatDraw(metrics, [last](QDate day) { return day < last; }, tr("The statistics name no visits by this keyword. Search engines hide most phrases.")), Qt::AlignRight);
        }
        // Remembered apart from the figures, because StatDraw() expects the keyword's id and not a
        // row index.
        m_metrics += id;
    }

    void addSummaryColumns()
    {
        // The rows are engines here, so there is no keyword per row to which searches or visits
        // could belong.
        if (m_view == rvSumKey) {
            addColumn(colName, tr("Search engine"), 200, SeDraw(m_selection));
            return addPositionColumns(m_selection.Keywords, KeywordDraw(m_selection));
        }
        const TExtraData extra(m_selection);
        addColumn(colName, tr("Keyword"), 240, KeywordDraw(m_selection));
        if (extra.IsCheckTermhunters)
            addMetric(colSearches, TProjectStore::MonthlySearches);
        if (extra.IsCheckPomvia)
            addMetric(colStatisticsVisits, TProjectStore::StatisticsVisits);
        if (extra.IsCheckGoogleAnal)
            addMetric(colAnalyticsVisits, TProjectStore::AnalyticsVisits);
        // This column has a caption but no painter and is in neither list of ids, so addRow() puts
        // nothing into it.
        if (extra.IsCheckVisitBlank())
            AddColumn(*m_table, colNoVisits, tr("Visits brought by SEs"), 120);
        addPositionColumns(m_selection.Engines, SeDraw(m_selection));
    }

    void addDetailColumns()
    {
        const bool bySe = m_view == rvBySe, isOwn = m_selection.Report == repMySite;
        addColumn(colName, bySe ? tr("Search engine / Keyword") : tr("Keyword / Search engine"), 240, bySe ? KeywordDraw(m_selection) : SeDraw(m_selection));
        m_table->SetDraw(0, colName, bySe ? SeDraw(m_selection, "bold") : KeywordDraw(m_selection, "bold"));
        // Searches belong to a keyword, and grouped by engine the lower rows are keywords.
        if (bySe && TExtraData(m_selection).IsCheckTermhunters)
            addMetric(colSearches, TProjectStore::MonthlySearches);
        addFigure(colCompetition, tr("Competition"), 140, CountDraw(m_rows), Qt::AlignRight);
        // Competitors get a position column per site in place of the page and position columns
        // below.
        if (!isOwn)
            return addPositionColumns(m_selection.Competitors, SiteDraw(m_selection));
        addFigure(colUrl, tr("Web pages"), 400, UrlDraw(m_rows, m_data.Urls(), m_data.Store().SiteUrl()));
        m_table->Columns().SetFill(ITreeColum::fillShare);
        // Pages that came in or dropped out are already marked in the column of web pages by
        // UrlDraw().
        addPlaceColumns(piMoves);
    }

    void addPageColumns()
    {
        addColumn(colName, tr("Web pages / Keyword"), 400, KeywordDraw(m_selection));
        m_table->Columns().SetFill(ITreeColum::fillShare);
        m_table->SetDraw(0, colName, UrlsDraw(m_data.Urls(), m_data.Store().SiteUrl()));
        addColumn(colEngine, tr("Search engine"), 180, SeDraw(m_selection));
        addFigure(colCompetition, tr("Competition"), 140, CountDraw(m_rows), Qt::AlignRight);
        // There is no UrlDraw() column in this view, so the position columns mark the added and
        // dropped ones themselves.
        addPlaceColumns(piAll);
        m_table->Columns().SetSortKeys(5);
    }

    void addPlaceColumns(TPosIcons icons)
    {
        addFigure(colPosition, tr("Position"), 120, PosDraw(m_rows, icons));
        addFigure(colPage, tr("Results page"), 120, PosDraw(m_rows, icons, &TPlace::Page));
    }

    void addRow(int index)
    {
        const TCmpData &row = m_rows[index];
        const auto [upper, lower] = keysOf(m_view);
        // Results of several sites share a line, keyed by the lower id. Without a site the index
        // is the key, so that one page found by one keyword in two engines gets two lines instead
        // of one.
        if (isSummary() ? m_table->Row(row.*upper) : m_table->Row(row.*upper, row.Site ? row.*lower : index)) {
            m_table->SetTag(index);
            m_table->Cell(colName).SetValue(isSummary() ? row.*upper : row.*lower);
            for (const int id : std::as_const(m_figures))
                m_table->Cell(id).SetValue(index);
            for (const int id : std::as_const(m_metrics))
                m_table->Cell(id).SetValue(row.Keyword);
            if (m_view == rvByUrl)
                m_table->Cell(colEngine).SetValue(row.Engine);
        }
        // Outside the condition, since a further result for an existing line still has its own
        // cell to fill: keyword 7 in engines 1 and 2 is one line with two cells.
        if (const int id = ownColumn(row))
            m_table->Cell(id).SetValue(index);
    }

    const TRankData &m_data;
    const TSelection &m_selection;
    const TRankView m_view;
    const TCmpDataArr m_rows;
    const Ref<ITreeTable> m_table = TreeTable();
    QList<int> m_figures, m_metrics; // columns whose value is the row's index; its keyword
};

} // namespace

QList<TRankView> RankViews(int report)
{
    // The place in this list is the view number used by the reports, not the enum's value: for
    // competitors view 0 is rvBySe, which is 2 in TRankView.
    return report == repMySite ? QList{rvSumSe, rvSumKey, rvBySe, rvByKey, rvByUrl} : QList{rvBySe, rvByKey};
}

QString RankViewId(TRankView view)
{
    // Indexed by the enum's value, so the order must follow TRankView.
    return std::array{"_sum_se", "_sum_key", "_by_se", "_by_key", "_by_url"}[view];
}

TCmpData TRankTable::Focused() const
{
    if (!Table || !Table->LocateFocused())
        return {};
    // A focused row without a focused column is treated as if its name were focused.
    const int column = Table->FocusedColumn().value_or(colName);
    // Ids outside the fixed range from colNoVisits to colName belong to engines, keywords or
    // sites, and their cells hold a row index. The fixed columns are kept out because some of them
    // hold ids, which would lead to a wrong row.
    if ((column > colName || column < colNoVisits) && Table->Cell(column).HasValue())
        return Rows[Table->Cell(column).Value()];
    // The lower rows carry their index as the tag, whatever column has the focus.
    if (Table->Level() == 1)
        return Rows[Table->Tag()];
    // Groups end up here, and so do summary rows when a fixed column or an empty cell has the
    // focus. In rvBySe this sets Engine and leaves the rest at its defaults.
    TCmpData group;
    group.*keysOf(View).first = Table->Key(0);
    return group;
}

TRankTable BuildRankTable(const TRankData &data, TRankView view, const TRankFilter &filter, const QString &layout)
{
    return TTableBuilder(data, view).Build(filter, layout);
}

} // namespace Posicore

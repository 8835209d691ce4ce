/*
 * Turns a prepared view of links into a tree table of up to three levels. The table's cells hold
 * only the place of their row; the painters set for each column look the rest up in the view when
 * a cell is drawn or sorted. One maker picks the columns by the record's report code and the view,
 * and adds them before the rows, because the columns note which levels they fill and the rows are
 * filled by those notes. The small functions at the end give the names of link types, the look of
 * addresses and the engines to be named as not scanned.
 */
#include "Refreports/LinkReport.h"
#include "JXSEBaseDlg/ComparedBars.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace JXSEDlg;
using namespace Refcore;

namespace Refreports {
namespace {

// The ids of engines are below 0, those of competitors above.
enum { colFirst = 0, colTotal = INT_MAX - 8, colType, colPhrase, colTo, colFrom };
// Holds for each call of listed(), so a tooltip made of three sections can have up to 15 addresses
// in each.
constexpr int MostInHint = 15;

// Addresses and phrases come from foreign pages, so they are escaped before they become part of
// rich text. The style keeps the line breaks and the blanks by which listed() indents. No lines
// give a null string instead of an empty paragraph.
QString hintOf(const QStringList &lines)
{
    return lines.isEmpty() ? QString() : "<p style='white-space:pre'>" + lines.join(u'\n').toHtmlEscaped() + "</p>";
}

// Those of the links that are wanted, under their heading.
QStringList listed(const TLinks &links, std::span<const TLink> all, const QString &heading, const std::function<bool(TPresence)> &wanted)
{
    QStringList lines;
    int count = 0;
    for (const TLink &link : all) {
        // The order of the two conditions matters: only a wanted link raises the count, and it
        // goes on counting after the lines have stopped.
        if (wanted(link.Presence) && ++count <= MostInHint)
            lines += (heading.isEmpty() ? "" : "   ") + links.Urls[link.Url];
    }
    // With 18 wanted links, 15 have been listed and this line speaks of 3 more.
    if (count > MostInHint)
        lines += tr("   and %1 more").arg(FormatIntValue(count - MostInHint));
    // A heading without links is left out, so callers can join several sections without testing
    // each.
    if (count && !heading.isEmpty())
        lines.prepend(heading);
    return lines;
}

// Lives only while the table is built, but its painters live on with the table. They must
// therefore capture copies, or pointers into the view, and never `this`.
class TTableMaker
{
public:
    explicit TTableMaker(const TLinkReport &report) : m_report(report), m_view(*report.View), m_links(*m_view.Links), m_record(m_links.Record) {}

    Ref<zqTreeTable::ITreeTable> make()
    {
        // Has to come before the loop: add() fills m_drawn, by which the rows below get their
        // cells.
        m_record.ReportCode == scanLinkingPages ? addPageColumns() : m_record.ReportCode == scanLinkingSites ? addSiteColumns() : addTextColumns();
        // While a scan runs, a long view is cut to its first rows; otherwise all of them are
        // shown.
        const size_t shown = m_report.IsCut() ? TLinkReport::MostRowsWhileScanning : m_view.Rows.size();
        for (int place = 0; const TLinkRow &row : std::span(m_view.Rows).first(shown)) {
            // A row without a parent is of level 0, one whose parent has none of level 1, the
            // others of level 2. If row 7 has parent 5, and that has parent 2, then `above` is 2,
            // the level is 1 + 1 and the path is {2, 5, 7}.
            const int above = row.Parent < 0 ? -1 : m_view.Rows[size_t(row.Parent)].Parent, level = (row.Parent >= 0) + (above >= 0);
            level == 2 ? m_table->Row({above, row.Parent, place}) : level ? m_table->Row(row.Parent, place) : m_table->Row(place);
            // The value is the place in the view whatever the column, as the painters find their
            // row by it. Columns without a painter for this level get no cell.
            for (const int column : std::as_const(m_drawn[level]))
                m_table->Cell(column).SetValue(place);
            ++place;
        }
        m_table->SortSaved();
        return m_table;
    }

private:
    // Painters get the place of the row, and keep the view alive.
    template<class Fill, class Key>
    TDraw draw(Fill fill, Key key) const
    {
        // The first function shares ownership of the view; the key function has just a bare
        // pointer to the rows and relies on the first one beside it. By std::invoke a key may be a
        // member such as &TLinkRow::Site as well as a lambda.
        return Draw([view = m_report.View, fill](qintptr row, TCell &cell) { fill(*view->Links, view->Rows[size_t(row)], cell); },
                    [rows = m_view.Rows.data(), key](qintptr row) { return std::invoke(key, rows[row]); });
    }
    template<class Fill, class Key>
    TDraw drawFigure(int column, Fill fill, Key key) const
    {
        // The column is that by which the view finds a figure and need not be the id in the table:
        // totals are asked for with TLinkView::Total and shown under colTotal.
        return Draw([view = m_report.View, column, fill](qintptr row, TCell &cell) { fill(*view->Links, view->Rows[size_t(row)], view->Figure(int(row), column), cell); },
                    [view = &m_view, column, key](qintptr row) { return std::invoke(key, view->Figure(int(row), column)); });
    }

    // The painters are for levels 0, 1 and 2; an empty one leaves its level blank in this column.
    // The alignment stands before the last painter, so columns with three levels have to name it.
    void add(int id, const QString &caption, int width, const TDraw &top, const TDraw &below = {}, Qt::Alignment align = Qt::AlignLeft, const TDraw &lowest = {})
    {
        AddColumn(*m_table, id, caption, width, align);
        for (int level = 0; const TDraw &painter : {top, below, lowest}) {
            if (painter) {
                m_table->SetDraw(level, id, painter);
                m_drawn[level] += id;
            }
            ++level;
        }
    }

    static std::optional<qint64> countOf(const TLinkFigure &figure) { return KnownCount(figure.Last); }

    // The ids are sorted once, with the comparison of the painter itself, and the table then
    // compares plain numbers. If page 3 sorts before page 7, their keys are 0 and 1.
    TDraw page() const // of the project
    {
        const TDraw painter = PhraseDraw(m_record);
        QList<int> sorted = m_record.PhraseIds;
        std::ranges::sort(sorted, [order = query<zqTreeTable::ITreeCompare>(painter)](int a, int b) { return order->Compare(a, b, zqTreeTable::stASC) < 0; });
        QHash<int, int> places;
        for (int place = 0; const int id : std::as_const(sorted))
            places[id] = place++;
        // The map is const within the lambda, so an id that the record doesn't have gets the key 0
        // and isn't inserted.
        return draw([painter](const TLinks &, const TLinkRow &row, TCell &cell) { painter->FillCell(row.Phrase, cell); },
                    [places](const TLinkRow &row) { return places[row.Phrase]; });
    }

    TDraw site(const QString &hint) const // no link: a double click on it is for the details
    {
        // The key is the index of the site, so sorting compares no strings.
        return draw([hint](const TLinks &links, const TLinkRow &row, TCell &cell) { cell = {.text = links.Sites[row.Site], .toolTip = hint}; }, &TLinkRow::Site);
    }

    TDraw address(bool withSite) const
    {
        return draw([withSite](const TLinks &links, const TLinkRow &row, TCell &cell) { FillAddress(cell, links.Urls[row.Url], withSite); }, &TLinkRow::Url);
    }

    static QString historyHint() { return tr("Double-click to view the phrase history"); }

    TDraw phrase() const
    {
        const auto fill = [](const TLinks &links, const TLinkRow &row, TCell &cell) {
            // Set before the branches, since the text of an unread page goes into its "Not read"
            // message.
            cell.text = links.Texts[row.Text];
            if (row.Type == ltUnread) {
                // The new cell replaces the old one whole, so a page that couldn't be read has
                // neither a change mark nor a hint about its history.
                cell = {.text = tr("Not read: %1").arg(cell.text), .style = "red"};
                return;
            }
            // Up to txNoText the text goes through translation and is gray; phrases above it are
            // shown as they were found.
            if (row.Text <= txNoText)
                cell.style = "gray_text", cell.translate = true;
            if (row.Presence != lpNone)
                cell.change = {row.Presence == lpNew ? zqStSkinTree::TChange::Added : zqStSkinTree::TChange::Removed};
            // A phrase may be very long, so the hint takes its first 200 characters.
            cell.toolTip = hintOf({cell.text.left(200), historyHint()});
        };
        // False sorts before true: in ascending order the rows with a presence come first, by its
        // value, then those that were read before the unread, and last by the index of the text.
        return draw(fill, [](const TLinkRow &row) { return std::tuple(row.Presence == lpNone, row.Presence, row.Type == ltUnread, row.Text); });
    }

    TDraw type() const
    {
        const auto fill = [hint = hintOf({historyHint()})](const TLinks &, const TLinkRow &row, TCell &cell) {
            // In the order of the link types from 0, so types 1 and 2 share a picture. value()
            // gives an empty string outside the list, by which negative types go without one.
            static const QStringList pictures{"text", "image", "image", "application", "unknown"};
            cell = {.text = LinkTypeName(row.Type), .style = row.Type < 0 ? "gray_text" : "", .translate = true};
            if (row.Text >= 0 && row.Type != ltUnread) // a word has no history
                cell.toolTip = hint;
            if (const QString picture = pictures.value(row.Type); !picture.isEmpty())
                cell.pictures += zqStSkins::icon("radovoz/kinds/" + picture);
        };
        return draw(fill, &TLinkRow::Type);
    }

    // `isScanned` says of a row without a mark whether anybody has looked.
    TDraw mark(int column, const std::function<bool(const TLinkRow &)> &isScanned, const QString &hint) const
    {
        // An engine that leaves a page out this time doesn't say that the page has changed.
        const std::array texts{"Added", m_record.ReportCode == scanLinkTexts ? "Removed" : "No longer found", "Found"};
        const auto fill = [isScanned, hint, column, texts, failures = m_report.Failures](const TLinks &, const TLinkRow &row, const TLinkFigure &figure, TCell &cell) {
            // A row without a mark stays blank if its query was scanned, for then the link just
            // isn't there. Otherwise it is shown as not scanned, with the failure kept for this
            // column and phrase, or an empty text if there is none.
            if (figure.Mark == lpNone)
                return isScanned(row) ? void() : FillNotScanned(cell, failures.value({column, row.Phrase}));
            // Both arrays are indexed by the mark less 1, so their order must follow the values of
            // TPresence: mark 1 takes "Added" and ciAdded, mark 3 "Found" and ciFound.
            cell = {.text = texts[figure.Mark - 1],
                    .pictures = {ChangeImage(std::array{ciAdded, ciRemoved, ciFound}[figure.Mark - 1])}, .toolTip = hint, .translate = true};
        };
        // Rows without a mark have no sort value at all, instead of one that would rank among the
        // marks.
        return drawFigure(column, fill, [](const TLinkFigure &figure) { return figure.Mark == lpNone ? std::nullopt : std::optional(figure.Mark); });
    }

    // Where some of the column's queries have no result, a row without a figure may well have links. Where links were found on one of the
    // days and not asked for on the other, the change is that of all others, and the day before has no count to be named.
    TDraw count(int column, bool isWhole = true) const
    {
        // Only queries that have links and belong to this column matter; for the total those of
        // all engines do. One of them with another day to compare with is enough to make this
        // false.
        const bool isCompared = std::ranges::all_of(m_links.Queries, [this, column](const auto &query) {
            return query.second.Compared == m_links.Days.Compared || query.second.Links.empty() || (column != TLinkView::Total && column != query.first.SeId);
        });
        const auto fill = [isWhole, isCompared](const TLinks &links, const TLinkRow &, const TLinkFigure &figure, TCell &cell) {
            // Below 0 means no figure. It is shown as not scanned only if the column has gaps; in
            // a whole column the row goes on to FillChangesCell().
            if (!isWhole && figure.Last < 0)
                return FillNotScanned(cell);
            FillChangesCell(cell, figure.Last, figure.Before);
            if (figure.Last >= 0) {
                // Without a common day or an earlier figure the hint gets empty days, so that it
                // doesn't claim a comparison.
                cell.toolTip = GetCompareHint(isCompared && figure.Before >= 0 ? links.Days : TComparedDays(),
                                              {FormatDateShort(links.Days.Last), FormatIntValue(figure.Last)},
                                              {FormatDateShort(links.Days.Compared), FormatIntValue(figure.Before)});
            }
        };
        return drawFigure(column, fill, countOf);
    }

    TDraw rank(const TJXSEDescription &engine) const
    {
        const auto fill = [engine, scan = m_report.Scan](const TLinks &links, const TLinkRow &row, TCell &cell) {
            const TComparedDays &days = links.Days;
            // Ranks are kept by engine, site and day. Without a comparison the earlier rank isn't
            // looked up, and -1 stands for none, as it does below.
            const qint64 last = links.Rank(engine.Id, row.Site, days.Last), before = days.Mode == rcNone ? -1 : links.Rank(engine.Id, row.Site, days.Compared);
            // No rank yet: a running scan is asked for the state of this very site; without a scan
            // or a state the cell says not scanned.
            if (last < 0) {
                const auto state = scan ? scan->RankState(engine.Id, links.Sites[row.Site]) : std::nullopt;
                return state ? FillScanStateCell(cell, *state) : FillNotScanned(cell);
            }
            FillChangesCell(cell, last, before, engine.Id == seTrafficRank);
            cell.toolTip = GetValueCompareHint(before < 0 ? TComparedDays() : days, engine.Name, {FormatDateShort(days.Last), FormatIntValue(last)},
                                               {FormatDateShort(days.Compared), FormatIntValue(before)});
        };
        // The key is the rank of the last day alone. Rows without one have a negative key and so
        // sort below all known ranks.
        return draw(fill, [links = &m_links, id = engine.Id](const TLinkRow &row) { return links->Rank(id, row.Site, links->Days.Last); });
    }

    TDraw siteWithPages() const
    {
        const auto fill = [](const TLinks &links, const TLinkRow &row, TCell &cell) {
            cell.text = links.Sites[row.Site];
            std::vector<TLink> pages;
            // The presence is tested as a set of bits here, so each link that has the lpNew bit is
            // taken, not just those equal to lpNew. A page named by two engines is collected twice
            // before CompareLinks() gets the list.
            for (const int engine : links.Record.LinkSourceIds())
                std::ranges::copy_if(links.OfSite({engine, row.Phrase}, row.Site), std::back_inserter(pages), [](const TLink &link) { return link.Presence & lpNew; });
            cell.toolTip = hintOf(listed(links, CompareLinks(TPageLinks{std::move(pages)}, {}), {}, [](TPresence) { return true; }));
        };
        return draw(fill, &TLinkRow::Site);
    }

    // The cell counts the pages of the site that link to the row's page by this engine; the hint
    // names them. Both speak of the same query, {engine, row.Phrase}.
    TDraw pagesOfSite(int engine) const
    {
        const auto fill = [engine](const TLinks &links, const TLinkRow &row, const TLinkFigure &figure, TCell &cell) {
            FillChangesCell(cell, figure.Last, figure.Before);
            if (figure.IsReplaced)
                cell.pictures += ChangeImage(ciUpDown);
            const auto section = [&](const QString &heading, TPresence presence) {
                // Here the presence must be equal, so that no page is listed in two sections.
                return listed(links, links.OfSite({engine, row.Phrase}, row.Site), heading, std::bind_front(std::equal_to(), presence));
            };
            // Without an earlier figure there is nothing to call new or gone, and the links kept
            // make up a single list. Otherwise there are up to three sections, and those without
            // pages vanish with their headings.
            cell.toolTip = hintOf(figure.Before < 0 ? section(tr("Pages:"), lpKept)
                : section(tr("New pages:"), lpNew) + section(tr("No longer found:"), lpGone) + section(tr("No changes:"), lpKept));
        };
        return drawFigure(engine, fill, countOf);
    }

    // For the top rows, which have no count: the state of the running query comes first, then
    // whether it was ever scanned. A scanned query leaves the cell empty.
    TDraw queryState(int engine) const
    {
        const auto fill = [engine, pending = m_report.Pending, failures = m_report.Failures](const TLinks &links, const TLinkRow &row, TCell &cell) {
            if (const auto state = pending ? pending({engine, row.Phrase}) : std::nullopt)
                FillScanStateCell(cell, *state);
            else if (!links.IsScanned({engine}, {row.Phrase}))
                FillNotScanned(cell, failures.value({engine, row.Phrase}));
        };
        // One key for all, as these cells have nothing to sort by.
        return draw(fill, [](const TLinkRow &) { return 0; });
    }

    // Pages of the project, below them the linking sites, below those the linking pages. A rank
    // belongs to a site, so rank engines fill the middle level only; the others show the query's
    // state, the number of pages and the mark of each page.
    void addPageColumns()
    {
        add(colFirst, tr("Web pages/sites"), 300, page(), siteWithPages(), Qt::AlignLeft, address(true));
        for (const TJXSEDescription &engine : ShownEngines(m_record)) {
            const bool isRank = SeIsRank(engine.Id);
            add(engine.Id, engine.Name, 160, isRank ? TDraw() : queryState(engine.Id), isRank ? rank(engine) : pagesOfSite(engine.Id), Qt::AlignRight,
                isRank ? TDraw() : mark(engine.Id, [](const TLinkRow &) { return true; }, {}));
        }
    }

    void addSiteColumns()
    {
        const bool hasPages = m_view.View == rtDetail;
        const QString hint = tr("Double click for link details.");
        // With details the figures move down to the linking pages and the row of the site shows
        // just its name; without them they stand beside the site.
        const auto addFigure = [&](int id, const QString &caption, const TDraw &painter, Qt::Alignment align) {
            add(id, caption, 160, hasPages ? TDraw() : painter, hasPages ? painter : TDraw(), align);
        };
        add(colFirst, hasPages ? tr("Websites/Web pages") : tr("Website"), 300, site(hint), address(false));
        addFigure(colTotal, tr("Unique links count"), count(TLinkView::Total), Qt::AlignRight);
        // The index found among SeIds is used for SeDescriptions, so both lists must keep the same
        // order. Pages have no traffic rank, hence no column in the detailed view.
        if (const qsizetype traffic = m_record.SeIds.indexOf(seTrafficRank); traffic >= 0 && !hasPages)
            addFigure(seTrafficRank, SourceName(seTrafficRank), rank(m_record.SeDescriptions[traffic]), Qt::AlignRight);
        for (const TJXSEDescription &competitor : m_record.PhraseDescriptions) {
            // Asked once for the whole column, since the answer doesn't depend on the row.
            const auto isScanned = [known = m_links.IsScanned(m_record.SeIds, {competitor.Id})](const TLinkRow &) { return known; };
            addFigure(competitor.Id, competitor.DisplayName, mark(competitor.Id, isScanned, hint), Qt::AlignLeft);
        }
    }

    // The two summaries are flat and count links for each engine. The other views have two levels,
    // and there only the lower rows, the links themselves, carry marks of the engines.
    void addTextColumns()
    {
        const int view = m_view.View;
        const bool hasCounts = view == rtSummaryByPhrase || view == rtSummaryByKeyword;
        if (hasCounts) {
            // The words are copied into the painter, which outlives this method.
            const auto word = [words = m_view.Words](const TLinks &, const TLinkRow &row, TCell &cell) { cell.text = words[row.Word]; };
            add(colFirst, view == rtSummaryByPhrase ? tr("Phrase") : tr("Keyword"), 340, view == rtSummaryByPhrase ? phrase() : draw(word, &TLinkRow::Word));
            add(colType, tr("Link type"), 130, type());
            add(colTotal, tr("Unique backlinks count"), 180, count(TLinkView::Total), {}, Qt::AlignRight);
        } else if (view == rtByPhrase) {
            add(colFirst, tr("Phrase/link type"), 300, phrase(), type());
            add(colTo, tr("Link to"), 150, {}, page());
            add(colFrom, tr("Link from"), 280, {}, address(true));
        } else {
            // One branch for two views: by page it puts the project's page on top, otherwise the
            // linking site, which then needs a column of its own for the page linked to.
            add(colFirst, view == rtByPage ? tr("Link to page/from page") : tr("Link from site/page"), 300, view == rtByPage ? page() : site({}), address(true));
            add(colType, tr("Link type"), 130, {}, type());
            add(colPhrase, tr("Phrase"), 240, {}, phrase());
            if (view == rtByReferrer)
                add(colTo, tr("Link to"), 150, {}, page());
        }
        for (const TJXSEDescription &engine : ShownEngines(m_record)) {
            // Asked for each row, since one phrase may have been scanned and another not. The bare
            // pointer stays valid through the view that the painter of mark() holds.
            const auto isScanned = [links = &m_links, id = engine.Id](const TLinkRow &row) { return links->IsScanned({id}, {row.Phrase}); };
            if (SeIsRank(engine.Id))
                continue;
            // If the record has pages 1 and 2 and the engine was scanned for 1 only, the column
            // isn't whole, and rows without a figure are shown as not scanned.
            const bool isWhole = std::ranges::all_of(m_record.PhraseIds, [&](int phrase) { return m_links.IsScanned({engine.Id}, {phrase}); });
            if (hasCounts)
                add(engine.Id, engine.Name, 150, count(engine.Id, isWhole), {}, Qt::AlignRight);
            else
                add(engine.Id, engine.Name, 150, {}, mark(engine.Id, isScanned, {}));
        }
    }

    // Each of these references is taken from the one before it, so the order of the declarations
    // must stay.
    const TLinkReport &m_report;
    const TLinkView &m_view;
    const TLinks &m_links;
    const TDezariScanRecord &m_record;
    const Ref<zqTreeTable::ITreeTable> m_table = NewTable();
    QList<int> m_drawn[3]; // the columns that each level fills
};

} // namespace

QString TLinkReport::NotScanned() const
{
    const TLinks &links = *View->Links;
    QStringList names;
    // Nothing to name during a scan, without a valid day, or in reports other than that of linking
    // sites.
    if (Scan || !links.Days.Last.isValid() || links.Record.ReportCode != scanLinkingSites)
        return {};
    for (const TJXSEDescription &engine : ShownEngines(links.Record)) {
        // One query without a result is enough to name the engine; ranks don't count, as they find
        // no sites.
        if (!SeIsRank(engine.Id) && std::ranges::any_of(links.Record.PhraseIds, [&](int phrase) { return !links.IsScanned({engine.Id}, {phrase}); }))
            names += engine.Name;
    }
    return names.join(", ");
}

Ref<zqTreeTable::ITreeTable> TLinkReport::BuildTable() const
{
    return TTableMaker(*this).make();
}

// The names begin with type -1, hence the index type + 1: -1 gives "<not detected>" and 0 "text".
// Lower types are raised to the first name, and one past the end, such as 7, is shown as its
// number.
QString LinkTypeName(TLinkType type)
{
    static const QStringList names{"<not detected>", "text", "image", "map", "object", "frame"};
    return names.value(std::max(type + 1, 0), QString::number(type));
}

void FillAddress(TCell &cell, const QString &url, bool withSite)
{
    const qsizetype path = url.indexOf(u'/', url.indexOf(u"://") + 3);
    cell.text = withSite ? url : path < 0 ? QString("/") : url.sliced(path);
    cell.toolTip = hintOf({url});
    TTextLook{.Link = url}.apply(cell);
}

} // namespace Refreports

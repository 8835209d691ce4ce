/*
 * Holds a table's columns as the tool describes them, in `all`, and what the user has made of
 * them, in m_kept, which goes first where both speak. The tool selects a column by Add(), Locate()
 * or Next() and then sets its properties through current(). forTree(), places() and keptSorts()
 * translate this for the tree, whose numbers are indexes into `all`, while the kept layout uses
 * ids. keep() goes the other way and reads the header back. Changes to the kept layout reach the
 * registry through a timer, and save() writes at once what still waits for it.
 */
#include "zqTreeTable/TableColumns.h"
#include "platform/objects/Exception.h"
#include <QRegularExpression>

using namespace zqStSkinTree;

namespace zqTreeTable {

const Painter &Column::painterOf(int level) const
{
    // Levels without a painter, negative ones too, get this empty one. Being static, it can be
    // returned by reference.
    static const Painter none;
    return size_t(level) < painters.size() ? painters[size_t(level)] : none;
}

const Painter &Column::painterOf(int level, int row) const
{
    const auto own = ownPainters.constFind(row);
    return own == ownPainters.constEnd() ? painterOf(level) : *own;
}

bool Column::canSort() const
{
    const auto compares = [](const Painter &painter) { return bool(painter.compare); };
    // One painter that compares is enough, be it for a level or for a single row.
    return sortable && (std::ranges::any_of(painters, compares) || std::any_of(ownPainters.begin(), ownPainters.end(), compares));
}

TableColumns::TableColumns()
{
    // Starting a running timer begins its wait anew, so a burst of changes ends in a single write.
    m_save.setSingleShot(true);
    m_save.setInterval(500); // a column that is being dragged changes all the time
    m_save.callOnTimeout([this] { m_kept.save(m_keys); });
}

TableColumns::~TableColumns()
{
    // A write that still waits would be lost with the timer.
    save();
}

bool TableColumns::Add(int id)
{
    // An id that is already there isn't added again, but Locate() has made it the current column.
    if (Locate(id))
        return false;
    m_current = m_indexes[id] = Count();
    // This may move the columns in memory, so no reference to a Column may be held across an
    // Add(). The cursor and m_indexes are numbers for that reason.
    all.push_back({.id = id});
    changed = true;
    return true;
}

bool TableColumns::Locate(int id)
{
    // An unknown id leaves no column selected, and current() then throws.
    m_current = m_indexes.value(id, -1);
    return m_current >= 0;
}

bool TableColumns::Next()
{
    // After Reset() the cursor is -1, so the first call selects column 0. It stops at Count(),
    // where further calls keep returning false.
    m_current = qMin(m_current + 1, Count());
    return m_current < Count();
}

const Column &TableColumns::current() const
{
    if (m_current < 0 || m_current >= Count())
        throw Exception(QObject::tr("No column of the table is selected."));
    return all[size_t(m_current)];
}

int TableColumns::indexOf(int id) const
{
    const int index = m_indexes.value(id, -1);
    if (index < 0)
        throw Exception(QObject::tr("The table has no column %1.").arg(id));
    return index;
}

int TableColumns::widthOf(const Column &column) const
{
    // What is kept for a stretching column is a share, not comparable with the tool's number, so
    // the tool's is returned. For others the sign, which means hidden, is cut off.
    return column.fill ? column.width : qAbs(m_kept.widths.value(column.id, column.width));
}

bool TableColumns::isVisible(const Column &column) const
{
    // The first column can't be hidden. It is recognized by its address, so `column` must be the
    // element of `all` and not a copy. Without a kept width, the tool's flag counts as 1 or 0.
    return &column == &all.front() || m_kept.widths.value(column.id, column.visible) > 0;
}

void TableColumns::keepWidth(const Column &column, int width, bool visible)
{
    m_kept.widths[column.id] = visible ? width : -width;
    // Without keys the change still holds in memory, but isn't written.
    if (!m_keys.isEmpty())
        m_save.start();
}

void TableColumns::SetWidth(int width)
{
    const Column &column = current();
    // Compared with the tool's last width, not the user's: if the tool said 100 and the user
    // dragged to 150, another 100 leaves the 150 alone, while 120 replaces it. The tool's value
    // may only be updated after this test.
    if (column.shown && !column.fill && width != column.width)
        keepWidth(column, width, isVisible(column));
    change(&Column::width, width);
}

void TableColumns::SetVisible(bool visible)
{
    const Column &column = current();
    if (column.shown && visible != isVisible(column)) {
        keepWidth(column, qAbs(m_kept.widths.value(column.id, column.width)), visible);
        // Set here because change() may see no difference: if the user hid the column, the tool's
        // own flag is still true when the tool shows it again.
        changed = true;
    }
    change(&Column::visible, visible);
}

std::vector<TColumn> TableColumns::forTree()
{
    // The tree takes the widths of columns that stretch as shares. These are large, so that no caption has a say in them.
    constexpr int percent = 30;
    int free = 100, sharing = 0;
    for (const Column &column : all) {
        // Percentages are taken off the 100 first, and the rest is divided among the sharing
        // columns. One of 40 percent and two that share give 40, 30 and 30, times 30: 1200, 900
        // and 900. The division below is reached only for a sharing column, so `sharing` is at
        // least 1 there.
        free -= column.fill & fillPercent ? column.width : 0;
        sharing += column.fill == fillShare;
    }
    // "Search ~(engine)~" becomes the caption "Search engine", with "engine" passed on as the part
    // in `shortens`.
    static const QRegularExpression marked(R"(~\((.*)\)~)");
    std::vector<TColumn> columns;
    for (Column &column : all) {
        column.shown = true;
        columns.push_back({
            .caption = QString(column.caption).replace(marked, "\\1"),
            .width = column.fill & fillPercent ? column.width * percent : column.fill ? qMax(10, free / sharing) * percent : column.width,
            .align = column.align ? column.align : Qt::AlignLeft,
            .stretch = column.fill != fillPixels,
            .shortens = marked.match(column.caption).captured(1),
            .sortable = column.canSort(),
            .translate = m_localize,
        });
        // The function takes copies of the painter and the id, so it doesn't depend on where the
        // Column lies later.
        if (column.header)
            columns.back().fillHeader = [draw = column.header, id = column.id](TCell &cell) { draw->FillCell(id, cell); };
    }
    changed = false;
    return columns;
}

std::vector<TCustomHeader::TPlace> TableColumns::places() const
{
    if (all.empty())
        return {};
    const auto column = [this](int id) -> const Column & { return all[size_t(indexOf(id))]; };
    QList<int> usual, order = m_kept.order;
    for (const Column &each : all)
        usual << each.id;
    // The first column stays in front. Then come those with a number, ascending, and then the
    // others by caption; equal ones stay as they were added.
    std::stable_sort(usual.begin() + 1, usual.end(), [&](int one, int other) {
        const Column &a = column(one), &b = column(other);
        return a.order && b.order ? a.order < b.order : a.order || b.order ? bool(a.order) : a.caption.compare(b.caption, Qt::CaseInsensitive) < 0;
    });
    // Ids that the table lacks now are removed from this copy only, so m_kept still knows their
    // places. The first column goes back to the front wherever the user's order has it.
    order.removeIf([&](int id) { return !m_indexes.contains(id) || id == usual.first(); });
    order.prepend(usual.first());

    // Kept widths of columns that stretch are shares too, but not to be mixed with the tool's.
    const bool sharesKept = std::ranges::all_of(all, [&](const Column &each) { return !each.fill || m_kept.widths.contains(each.id); });
    std::vector<TCustomHeader::TPlace> places;
    // The user's order leads, and columns new to it go behind their usual neighbours. The width is
    // 0 where none is kept or where the shares can't be used.
    for (const int id : joined(order, usual))
        places.push_back({indexOf(id), !column(id).fill || sharesKept ? qAbs(m_kept.widths.value(id)) : 0, isVisible(column(id))});
    return places;
}

std::vector<TSort> TableColumns::keptSorts() const
{
    std::vector<TSort> sorts;
    // Sorts by columns that are gone, can't be sorted or exceed sortKeys are passed over here, but
    // stay in m_kept.
    for (const TSort &sort : m_kept.sorts)
        if (const int index = m_indexes.value(sort.column, -1); index >= 0 && all[size_t(index)].canSort() && int(sorts.size()) < sortKeys)
            sorts.push_back({index, sort.type});
    return sorts;
}

void TableColumns::setLayout(const QString &path)
{
    // What waits belongs to the old keys, so it must be written before these are replaced.
    save();
    m_keys = path.split(QRegularExpression("[\r\n]"), Qt::SkipEmptyParts);
    m_kept = KeptLayout::load(m_keys);
    changed = true;
}

void TableColumns::keep(const TCustomHeader &header, const std::vector<TSort> &sorts)
{
    QList<int> order;
    for (int place = 0; place < header.count(); ++place) {
        const int index = header.logicalIndex(place);
        const Column &column = all[size_t(index)];
        order << column.id;
        if (changed) // the header doesn't show yet what the tool has said
            continue;
        // A hidden section has no size to read, so the last known width is kept, with the sign for
        // hidden.
        if (header.isSectionHidden(index))
            keepWidth(column, qAbs(m_kept.widths.value(column.id, column.width)), false);
        else if (!column.fill || header.isVisible()) // what stretches has no width of its own before that
            keepWidth(column, header.sectionSize(index), true);
    }
    // Columns that the header doesn't have keep a place behind their former neighbours.
    m_kept.order = joined(order, m_kept.order);
    // The sorts of present columns are replaced by the given ones, which go to the front in their
    // order. Those of absent columns stay behind them.
    std::erase_if(m_kept.sorts, [this](const TSort &sort) { return m_indexes.contains(sort.column); });
    for (size_t i = 0; i < sorts.size(); ++i)
        m_kept.sorts.insert(m_kept.sorts.begin() + qsizetype(i), {all[size_t(sorts[i].column)].id, sorts[i].type});
    if (!m_keys.isEmpty())
        m_save.start();
}

void TableColumns::save()
{
    // The timer runs only while a change is unsaved, and only if there are keys, so an idle one
    // means that there is nothing to write.
    if (!m_save.isActive())
        return;
    m_save.stop();
    m_kept.save(m_keys);
}

} // namespace zqTreeTable

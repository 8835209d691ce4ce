/*
 * Runs the header of a column tree: it turns clicks into sort keys, stretches chosen columns to
 * the tree's width, and saves layout and sorting under a settings key. The sort keys live in
 * m_items; the header reads them back from there to draw its marks and to save them. Changes by
 * the user end in adjusted(), which restarts a delayed write and emits a signal. While m_adjusting
 * is set, moves and resizes count as no change. m_shares is indexed by logical column, so
 * takeColumns() has to size it before a layout is arranged or restored.
 */
#include "zqStSkinTree/uTreeHeader.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkinTree/uTreeDraw.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinUtils.h"
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QHelpEvent>
#include <QMenu>
#include <QPainter>
#include <QToolTip>

namespace zqStSkinTree {

namespace {

constexpr int margin = 8; // as in the cells

// Tips, shortening and minimum widths all measure with this one font, so they agree on when a
// caption is cut.
int captionWidth(const QString &text)
{
    return QFontMetrics(zqStSkins::getStyle("header")->Normal.Font).horizontalAdvance(text);
}

// A caption that is cut tells itself whole, so that ten columns called "Google (…" can be told apart.
class CaptionTips : public QObject
{
public:
    // The header is the parent and deletes this object. The filter sits on the viewport because
    // that is where a scroll area gets its tool tip events.
    explicit CaptionTips(QHeaderView &header) : QObject(&header), m_header(header) { header.viewport()->installEventFilter(this); }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        const auto help = event->type() == QEvent::ToolTip ? static_cast<QHelpEvent *>(event) : nullptr;
        const int column = help ? m_header.logicalIndexAt(help->pos()) : -1;
        const auto ask = [&](int role) { return m_header.model()->headerData(column, Qt::Horizontal, role).toString(); };
        // The column is tested first, since ask() needs a valid one. A column with a tip of its
        // own is left to the header view. A caption 100 wide needs 116 with its margins: at a
        // section size of 110 it gets the tip, at 116 it does not.
        if (column < 0 || !ask(Qt::ToolTipRole).isEmpty() || captionWidth(ask(Qt::DisplayRole)) + 2 * margin <= m_header.sectionSize(column))
            return false;
        QToolTip::showText(help->globalPos(), zqStSkinCtrls::plain(ask(Qt::DisplayRole)), &m_header);
        return true;
    }

    QHeaderView &m_header;
};

} // namespace

TCustomHeader::TCustomHeader(TBaseVirtualTree &items, QWidget *parent) : QHeaderView(Qt::Horizontal, parent), m_items(items)
{
    setSectionsMovable(true);
    setFirstSectionMovable(false);
    setHighlightSections(false);
    setStretchLastSection(false);
    new CaptionTips(*this);
    // Each further change restarts the timer, so dragging a section leads to one write, half a
    // second after the last move.
    m_store.setSingleShot(true);
    m_store.setInterval(500);
    connect(&m_store, &QTimer::timeout, this, &TCustomHeader::write);
    connect(this, &QHeaderView::sectionResized, this, &TCustomHeader::sized);
    connect(this, &QHeaderView::sectionMoved, this, &TCustomHeader::adjusted);
    // keyPressEvent() emits this signal too, so keys and mouse sort by the same path.
    connect(this, &QHeaderView::sectionClicked, this, &TCustomHeader::clicked);
}

void TCustomHeader::clicked(int logical)
{
    bool canSort = column(logical).sortable;
    // Asked only for a column that is sortable, so the handler cannot turn sorting on for another
    // one.
    if (canSort && OnCanSort)
        OnCanSort(canSort);
    if (!canSort)
        return;
    const TSortType was = getSortColumn(logical);
    const TSortType first = column(logical).descendingFirst ? stDesc : stASC, second = first == stASC ? stDesc : stASC;
    const bool more = QGuiApplication::keyboardModifiers() & Qt::ControlModifier && m_sortKeys > 1;
    // With all keys in use, Ctrl on an unsorted column does nothing; columns already sorted can
    // still be turned or dropped.
    if (more && was == stNone && m_items.sorts().size() >= m_sortKeys)
        return;
    // A plain click swaps between first and second and discards the other keys. With Ctrl the
    // others stay, and a third step removes the column: with descendingFirst it goes descending,
    // ascending, none.
    setSortColumn(logical, was == first ? second : was == second && more ? stNone : first, !more);
}

void TCustomHeader::adjusted()
{
    if (m_adjusting)
        return;
    m_store.start();
    Q_EMIT Adjusted();
}

// Places are given from left to right, so a later move does not shift a column already placed. A
// width of 0 keeps the present size. Nothing here starts the delayed write.
void TCustomHeader::arrange(const std::vector<TPlace> &places)
{
    m_adjusting = true;
    int visual = 0;
    for (const auto &[i, width, visible] : places) {
        moveSection(visualIndex(i), visual++);
        if (width > 0)
            resizeSection(i, column(i).fillHeader ? qMax(width, sectionSizeFromContents(i).width()) : width);
        // Only a share that exists is replaced, so a fixed column does not begin to stretch.
        if (width > 0 && m_shares[size_t(i)] > 0)
            m_shares[size_t(i)] = width;
        setSectionHidden(i, !visible);
    }
    m_adjusting = false;
    fill();
}

// The order of the keys is their rank. A known column changes its type in place and keeps its
// rank, a new one goes last. Removing column 2 from keys 2, 5 makes 5 the first key. With replace,
// stNone clears the sorting.
void TCustomHeader::setSortColumn(int column, TSortType type, bool replace)
{
    std::vector<TSort> sorts = replace ? std::vector<TSort>() : m_items.sorts();
    const auto found = std::find_if(sorts.begin(), sorts.end(), [column](const TSort &sort) { return sort.column == column; });
    if (found == sorts.end()) {
        if (type != stNone)
            sorts.push_back({column, type});
    } else if (type == stNone) {
        sorts.erase(found);
    } else {
        found->type = type;
    }
    m_items.Sort(std::move(sorts));
    viewport()->update();
    adjusted();
}

// Runs parallel to getSortTypes(): the same position in both lists is the same key.
std::vector<int> TCustomHeader::getSortIndexs() const
{
    std::vector<int> columns;
    for (const TSort &sort : m_items.sorts())
        columns.push_back(sort.column);
    return columns;
}

std::vector<TSortType> TCustomHeader::getSortTypes() const
{
    std::vector<TSortType> types;
    for (const TSort &sort : m_items.sorts())
        types.push_back(sort.type);
    return types;
}

// Lists the place of each logical column, not the columns from left to right. With columns 0, 2,
// 3, 1 on the screen it gives "0,3,1,2,".
QString TCustomHeader::getOrders() const
{
    QString orders;
    for (int i = 0; i < count(); ++i)
        orders += QString::number(visualIndex(i)) + u',';
    return orders;
}

void TCustomHeader::setOrders(const QString &orders)
{
    const QStringList places = orders.split(u',', Qt::SkipEmptyParts);
    std::map<int, int> columns; // from the left, so that no move shifts one that has its place
    // Column 0 and place 0 are left out, so the first column stays in front. Text that is no
    // number reads as 0 and is skipped too; if two columns claim one place, the later one gets it.
    for (int i = 1; i < qMin(count(), int(places.size())); ++i)
        if (const int place = places[i].trimmed().toInt(); place > 0 && place < count())
            columns[place] = i;
    for (const auto &[place, i] : columns)
        moveSection(visualIndex(i), place);
}

TCell TCustomHeader::captionOf(int logical) const
{
    TCell cell;
    if (column(logical).fillHeader)
        column(logical).fillHeader(cell);
    return cell;
}

// The base class paints the section with the text that initStyleOptionForIndex() left empty for
// slices, so the caption is not drawn twice. Save and restore keep its painter settings away from
// the slices.
void TCustomHeader::paintSection(QPainter *painter, const QRect &rect, int column) const
{
    painter->save();
    QHeaderView::paintSection(painter, rect, column);
    painter->restore();
    if (const auto slices = captionOf(column).slices)
        DrawCellSlices(*painter, rect.adjusted(margin, 0, -margin, 0), *slices, {.Enabled = isEnabled()});
}

void TCustomHeader::initStyleOptionForIndex(QStyleOptionHeader *option, int column) const
{
    QHeaderView::initStyleOptionForIndex(option, column);
    option->state.setFlag(QStyle::State_HasFocus, hasFocus() && column == m_marked);
    if (const TCell own = captionOf(column); own.slices || !own.text.isEmpty())
        option->text = own.slices ? QString() : own.text;
    // Only this part of the caption is elided; the rest stays readable. Caption 150, margins 16
    // and sort mark 14 in a section of 130 lack 50, so a part 90 wide is cut to 40.
    if (const QString &part = this->column(column).shortens; !part.isEmpty()) {
        const int lacking = captionWidth(option->text) + 2 * margin + (getSortColumn(column) ? 14 : 0) - sectionSize(column);
        if (lacking > 0)
            option->text.replace(part,
                QFontMetrics(zqStSkins::getStyle("header")->Normal.Font).elidedText(part, Qt::ElideRight, captionWidth(part) - lacking));
    }
    const auto &sorts = m_items.sorts();
    for (size_t i = 0; i < sorts.size(); ++i) {
        if (sorts[i].column != column)
            continue;
        // Qt's own header view also pairs ascending with SortDown.
        option->sortIndicator = sorts[i].type == stASC ? QStyleOptionHeader::SortDown : QStyleOptionHeader::SortUp;
        // The rank is shown only when there are several keys; the second one gets " 2".
        if (sorts.size() > 1)
            option->text += QString(" %1").arg(i + 1);
    }
}

// Wide enough for the caption with the mark of a sorted column.
QSize TCustomHeader::sectionSizeFromContents(int column) const
{
    QSize size = QHeaderView::sectionSizeFromContents(column) + QSize(sectionsClickable() ? 14 : 0, 0);
    // Leaves before column() is asked for an entry that m_items does not have.
    if (size_t(column) >= m_items.columns().size())
        return size;
    // Slices are measured without a limit on their width. For text, the part that may be shortened
    // counts for at most 60: one 200 wide takes 140 off the size, one 50 wide nothing.
    if (const auto slices = captionOf(column).slices)
        size.setWidth(zqStSkins::CalcSlicesSize(*slices, {QWIDGETSIZE_MAX, size.height()}).width() + 2 * margin);
    else
        size.rwidth() -= qMax(0, captionWidth(this->column(column).shortens) - 60);
    return size;
}

void TCustomHeader::contextMenuEvent(QContextMenuEvent *event)
{
    int naming = 0; // the first column tells what the rows are, unless it only holds a mark
    while (naming + 1 < count() && column(naming).caption.size() < 2)
        ++naming;
    QMenu menu;
    for (int i = 1; i < count(); ++i) {
        // A naming column cannot be hidden here, but one that is already hidden is offered so that
        // it can come back.
        if (i <= naming && !isSectionHidden(i))
            continue;
        // A menu takes a single & as the mark of a shortcut key, so it is doubled.
        QAction *const action = menu.addAction(QString(column(i).caption).replace(u'&', "&&"));
        action->setCheckable(true);
        action->setChecked(!isSectionHidden(i));
        // Connected after setChecked(), so setting the first state does not fire it. sized()
        // ignores hiding and showing, hence the calls to fill() and adjusted() here.
        connect(action, &QAction::toggled, this, [this, i](bool shown) {
            setSectionHidden(i, !shown);
            fill();
            adjusted();
        });
    }
    if (!menu.isEmpty())
        menu.exec(event->globalPos());
}

void TCustomHeader::keyPressEvent(QKeyEvent *event)
{
    const auto tree = static_cast<QAbstractItemView *>(parentWidget());
    const int key = event->key(), step = key == Qt::Key_Right ? 1 : key == Qt::Key_Left ? -1 : 0;
    if (step) {
        // m_marked is a logical column, but the keys step through places on the screen and pass
        // over hidden ones. If no visible column follows, the mark stays.
        int place = visualIndex(m_marked) + step;
        while (place >= 0 && place < count() && isSectionHidden(logicalIndex(place)))
            place += step;
        if (place >= 0 && place < count())
            m_marked = logicalIndex(place);
        tree->scrollTo(tree->currentIndex().siblingAtColumn(m_marked));
        viewport()->update();
    } else if (key == Qt::Key_Space || key == Qt::Key_Return || key == Qt::Key_Enter) {
        Q_EMIT sectionClicked(m_marked);
    } else if (key == Qt::Key_Down) {
        tree->setFocus();
    } else {
        event->ignore();
    }
}

void TCustomHeader::takeColumns()
{
    m_marked = 0;
    m_adjusting = true;
    // Must match count() before anything below: fill() and sized() return on a different size, and
    // restore() indexes it unchecked.
    m_shares.assign(size_t(count()), 0);
    for (int i = 0; i < count(); ++i) {
        moveSection(visualIndex(i), i);
        resizeSection(i, qMax(column(i).width, sectionSizeHint(i)));
        setSectionHidden(i, !column(i).visible);
        if (column(i).stretch)
            m_shares[size_t(i)] = sectionSize(i);
    }
    // The flag is a plain bool that does not nest; restore() and fill() set and clear it
    // themselves. Restoring comes after the defaults so that saved values win.
    m_adjusting = false;
    restore();
    fill();
}

// The columns that stretch share what the others leave, in the proportions that they had.
void TCustomHeader::fill()
{
    if (m_shares.size() != size_t(count()))
        return; // other columns are just coming in
    double shares = 0;
    int room = static_cast<QAbstractScrollArea *>(parentWidget())->viewport()->width(); // its own one may follow later
    for (int i = 0; i < count(); ++i)
        if (!isSectionHidden(i))
            (m_shares[size_t(i)] > 0 ? shares += m_shares[size_t(i)] : room -= sectionSize(i));
    if (shares <= 0)
        return;
    m_adjusting = true;
    for (int visual = 0; visual < count(); ++visual) {
        const int i = logicalIndex(visual);
        double &share = m_shares[size_t(i)];
        if (isSectionHidden(i) || share <= 0)
            continue;
        // Each width is taken from what is still left, so rounding and minimum sizes are made up
        // for further right. Room 300 with shares 100 and 200: if the first needs at least 150 it
        // gets 150, and the second the other 150.
        const int width = qMax(sectionSizeHint(i), qRound(room * share / shares));
        resizeSection(i, width);
        room -= width;
        shares -= share;
    }
    m_adjusting = false;
}

// Sizing a column by hand is at the cost of the next one while columns fill the tree.
void TCustomHeader::sized(int column, int before, int now)
{
    if (m_adjusting || m_shares.size() != size_t(count()))
        return;
    if (!before || !now) // hidden or shown again, which is at no neighbour's cost
        return;
    const bool fills = std::any_of(m_shares.begin(), m_shares.end(), [](double share) { return share > 0; });
    int next = visualIndex(column) + 1;
    while (next < count() && isSectionHidden(logicalIndex(next)))
        ++next;
    if (fills && next < count()) {
        m_adjusting = true;
        const int other = logicalIndex(next);
        // The neighbour gives what this column gained, down to its minimum: widened from 100 to
        // 130, it takes a neighbour of 80 to 50, or to 60 if that is its minimum.
        resizeSection(other, qMax(sectionSizeHint(other), sectionSize(other) - (now - before)));
        m_adjusting = false;
    }
    // Shares count only in relation to one another, so all visible ones are renewed together.
    // Hidden columns keep theirs.
    for (int i = 0; i < count(); ++i)
        if (m_shares[size_t(i)] > 0 && !isSectionHidden(i))
            m_shares[size_t(i)] = sectionSize(i);
    adjusted();
}

// Also the key in the saved lines: a column without an id loses its saved layout when its caption
// changes.
QString TCustomHeader::nameOf(int logical) const
{
    return column(logical).id.isEmpty() ? column(logical).caption : column(logical).id;
}

void TCustomHeader::setSettingsPath(const QString &key, const QString &name)
{
    // Before the key changes, so that a pending write still goes to the old one.
    store();
    m_key = key;
    m_name = name;
    restore();
    fill();
}

void TCustomHeader::store()
{
    if (!m_store.isActive())
        return;
    m_store.stop();
    write();
}

// A line a column, in their order on the screen: width (0: hidden), its turn in sorting (negative: descending), name.
void TCustomHeader::write() const
{
    if (m_key.isEmpty())
        return;
    QStringList lines;
    for (int visual = 0; visual < count(); ++visual) {
        const int i = logicalIndex(visual);
        int sorted = 0, turn = 0;
        // Turns count from 1 because 0 stands for unsorted. A line "120 -2 Size" is a column 120
        // wide and the second key, descending.
        for (const TSort &sort : m_items.sorts())
            if (++turn; sort.column == i)
                sorted = sort.type == stDesc ? -turn : turn;
        lines << QString("%1 %2 %3").arg(sectionSize(i)).arg(sorted).arg(nameOf(i));
    }
    platform::remember(m_key, m_name, lines);
}

void TCustomHeader::restore()
{
    // Both the key and the columns are needed; takeColumns() and setSettingsPath() each call this,
    // so it works whichever comes last.
    if (m_key.isEmpty() || !count())
        return;
    // The lines come in screen order; the map puts the keys back in order of their turn.
    std::map<int, TSort> sorts;
    int visual = 0;
    m_adjusting = true;
    for (const QString &line : platform::Registry::value(m_key, m_name, QStringList()).toStringList()) {
        // All that follows the second space, since a name may hold spaces itself.
        const QString name = line.section(u' ', 2);
        int i = 0;
        while (i < count() && nameOf(i) != name)
            ++i;
        // A saved column that is gone uses up no place.
        if (i == count())
            continue;
        const int width = line.section(u' ', 0, 0).toInt(), sorted = line.section(u' ', 1, 1).toInt();
        moveSection(visualIndex(i), visual++);
        setSectionHidden(i, width <= 0);
        if (width > 0)
            resizeSection(i, width);
        if (width > 0 && m_shares[size_t(i)] > 0)
            m_shares[size_t(i)] = width;
        if (sorted)
            sorts[qAbs(sorted)] = {i, sorted < 0 ? stDesc : stASC};
    }
    m_adjusting = false;
    std::vector<TSort> keys;
    for (const auto &[turn, sort] : sorts)
        keys.push_back(sort);
    // Without saved keys the present sorting stays.
    if (!keys.empty())
        m_items.Sort(keys);
    // Drops a pending write, which is why setSettingsPath() stores first.
    m_store.stop();
}

} // namespace zqStSkinTree

#include "moc_uTreeHeader.cpp"

/*
 * Joins Qt's tree view to the row objects of TBaseVirtualTree, a header and a delegate, and turns
 * the view's signals about indexes into signals about rows. The constructor makes the connections
 * that keep both sides in step: which rows are open, where the focus goes when rows vanish, and
 * what has to be repainted. Each way the focus can change ends in tellFocus(), which compares with
 * m_told, so listeners hear of a row once. Selections are handled as ranges over whole rows, and
 * keys, menus and editing build on the focused row. The order of the connections matters, since Qt
 * calls them in the order they were made.
 */
#include "zqStSkinTree/TreeCtrl.h"
#include "platform/network/Urls.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/uTreeDraw.h"
#include "zqStSkins/uSkinManager.h"
#include <QClipboard>
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QLabel>
#include <QMenu>
#include <QMetaMethod>
#include <QPainter>
#include <QScrollBar>

namespace zqStSkinTree {

TTree::TTree(QWidget *parent)
    : QTreeView(parent), m_items(new TBaseVirtualTree(this)), m_draw(new TTreeDraw(*this)),
      m_header(new TCustomHeader(*m_items, this))
{
    setHeader(m_header);
    m_header->setSorted(true); // setHeader() takes clicks and keys from it
    // With a proxy the header would hand the focus on, and Key_Up in keyPressEvent() could not
    // move it there.
    m_header->setFocusProxy(nullptr);
    setItemDelegate(m_draw);
    // Qt keeps a selection of all rows as one block, which after a filter held rows that nobody had selected, or none. As a finished
    // selection it is kept row by row. Connected before the selection model is, which notes there what is selected.
    connect(m_items, &TBaseVirtualTree::layoutAboutToBeChanged, this, [this] {
        const QItemSelection selected = selectionModel()->selection();
        if (selected.size() == 1 && selected.first().height() == m_items->rowCount(selected.first().parent()))
            selectionModel()->select(QItemSelection(), QItemSelectionModel::Select);
    });
    setModel(m_items);
    // Lets the view take one height for all rows instead of measuring each; setRowAutoHeight()
    // gives that up.
    setUniformRowHeights(true);
    setIndentation(22);
    setAllColumnsShowFocus(true);
    setMouseTracking(true);
    setVerticalScrollMode(ScrollPerPixel);
    setHorizontalScrollMode(ScrollPerPixel);
    setEditTriggers(EditKeyPressed | SelectedClicked);

    // tellFocus() starts the timer again with each change, so going quickly through ten rows
    // raises OnNodeTimedFocus for the last one alone, 250 ms after it got the focus.
    m_calm.setSingleShot(true);
    m_calm.setInterval(250);
    connect(&m_calm, &QTimer::timeout, this, [this] { Q_EMIT OnNodeTimedFocus(m_told); });
    connect(this, &QTreeView::clicked, this, [this](const QModelIndex &index) { Q_EMIT OnNodeClick(m_items->node(index), index.column()); });
    connect(this, &QTreeView::doubleClicked, this, [this](const QModelIndex &index) { openRow(m_items->node(index), index.column()); });
    // Here the row's flag follows the view, while the connection to Opened below carries a change
    // from the row to the view. That doesn't go round in circles, since setExpanded() does nothing
    // for a row that is in that state already.
    connect(this, &QTreeView::expanded, this, [this](const QModelIndex &index) { m_items->node(index)->m_open = true; });
    connect(this, &QTreeView::collapsed, this, [this](const QModelIndex &index) { m_items->node(index)->m_open = false; });
    // Out of sight the focus would leave keys and commands without a row. Queued, since a veto may still take it back.
    connect(this, &QTreeView::collapsed, this, [this] {
        // The focus moves first and hidden rows are deselected after it, because setCurrentIndex()
        // changes the selection as well. If the closed group is disabled, the focus stays where it
        // is.
        const QModelIndex shown = inSight(currentIndex());
        if (shown != currentIndex() && shown.flags() & Qt::ItemIsEnabled)
            setCurrentIndex(shown);
        deselectHidden();
    }, Qt::QueuedConnection);
    connect(m_items, &TBaseVirtualTree::Opened, this, [this](TNode *node) { setExpanded(m_items->find(node), node->isOpen()); });
    // The view itself would leave out the indentation, in which marks may stand, and the rows below the last group.
    connect(m_items, &TBaseVirtualTree::dataChanged, viewport(), qOverload<>(&QWidget::update));
    connect(m_items, &TBaseVirtualTree::Checked, this, &TTree::OnNodeCheck);
    connect(m_items, &TBaseVirtualTree::Edited, this, &TTree::OnNodeEdited);
    connect(m_items, &TBaseVirtualTree::rowsInserted, this, [this](const QModelIndex &above, int first) {
        openNew(*m_items->node(above), first);
    });
    connect(m_items, &TBaseVirtualTree::layoutAboutToBeChanged, this, [this] {
        // Without a focused row, row() is -1 and the count becomes 0, so nothing is noted. The
        // focus itself is noted from the inside out, with persistent indexes for the groups, which
        // follow them when they move.
        const auto rows = m_items->node(currentIndex().parent())->children().first(size_t(qMax(0, currentIndex().row())));
        m_aboveFocus.assign(rows.begin(), rows.end());
        m_focusAt.clear();
        for (QModelIndex row = currentIndex(); row.isValid(); row = row.parent())
            m_focusAt.emplace_back(row.parent(), row.row());
    });
    connect(m_items, &TBaseVirtualTree::layoutChanged, this, [this] {
        openNew(*Root(), 0);
        // Where the focused row went, the next one that stays gets the focus; with the last one of a group, the group.
        if (!m_focusAt.isEmpty() && !currentIndex().isValid())
            m_focusAt.first().second = int(std::ranges::count_if(m_aboveFocus, [](const TNode *row) { return row->m_row >= 0; }));
        // Tries the focused row's group first, then the one around it and so on, until a row takes
        // the focus. If the fifth row was focused and two of the four above it went, place is 2. A
        // group without rows gives row -1, an invalid index, and the loop goes on outwards.
        for (auto places = std::exchange(m_focusAt, {}); !places.isEmpty() && !currentIndex().isValid(); places.removeFirst()) {
            const auto &[group, place] = places.first();
            // An invalid group means the top level in the last entry alone; in an earlier one it
            // means that the group itself is gone, which must not be taken for the top level.
            const int rows = group.isValid() || places.size() == 1 ? m_items->rowCount(group) : 0;
            setCurrentIndex(m_items->index(qMin(place, rows - 1), 0, group));
        }
        // Needed where the focus was lost without a new one; where currentChanged() has told
        // already, the same node makes this call do nothing.
        tellFocus();
    });
    // A reset makes the view forget which rows are open, so they are opened again from the rows'
    // own flags.
    connect(m_items, &TBaseVirtualTree::modelReset, this, [this] {
        openNew(*Root(), 0);
        tellFocus();
    });
}

// The header's last change may still wait to be stored, and it needs the rows for that.
TTree::~TTree()
{
    m_header->store();
}

void TTree::setColumns(std::vector<TColumn> columns)
{
    // Stored while the columns that the change belongs to are still there; takeColumns() follows
    // when the items have the new ones.
    m_header->store();
    m_items->setColumns(std::move(columns));
    m_header->takeColumns();
}

void TTree::changeColumns(std::vector<TColumn> columns)
{
    // Listeners of the tree hear nothing of a focus that goes and comes back within this call.
    const QSignalBlocker unchanged(this);
    const bool calm = !m_calm.isActive();
    const TNode *focused = GetNodeFocused();
    // If column 5 was focused and three columns are left, this is 2. With no columns at all it is
    // -1, and the focus isn't set again.
    const int column = qMin(currentIndex().column(), int(columns.size()) - 1);
    const std::vector<TNode *> selected = getSelected();
    const QPoint scrolled(horizontalScrollBar()->value(), verticalScrollBar()->value());
    setColumns(std::move(columns));
    if (focused && column >= 0) {
        selectionModel()->setCurrentIndex(m_items->index(focused, column), QItemSelectionModel::NoUpdate);
        setSelected(selected);
    }
    if (focused || !scrolled.isNull()) {
        // The layout has to be done now: until then the scroll bars may have other ranges, and
        // setValue() would cut the old positions to those.
        executeDelayedItemsLayout();
        horizontalScrollBar()->setValue(scrolled.x());
        verticalScrollBar()->setValue(scrolled.y());
    }
    // Losing and regaining the focus has started the timer. It goes on only if it was running
    // before, so that a row that was told of isn't told of again.
    if (calm)
        m_calm.stop();
}

void TTree::repaintCells()
{
    // Where rows have heights of their own, a changed text may need another height, which painting
    // alone would not give it.
    if (!uniformRowHeights())
        scheduleDelayedItemsLayout();
    viewport()->update();
}

TNode *TTree::GetNodeFocused() const
{
    return currentIndex().isValid() ? m_items->node(currentIndex()) : nullptr;
}

void TTree::SetNodeFocused(TNode *node)
{
    setCurrentIndex(m_items->index(node));
}

std::vector<TNode *> TTree::getSelected() const
{
    // The selection keeps its ranges in the order in which they were made, so the rows are
    // gathered in a set first and then picked in tree order. The walk takes in closed groups too,
    // and its cost grows with the shown rows, not with the selected ones.
    QSet<const TNode *> rows;
    for (const QItemSelectionRange &range : selectionModel()->selection())
        for (int i = range.top(); i <= range.bottom(); ++i)
            rows.insert(m_items->node(m_items->index(i, 0, range.parent())));
    std::vector<TNode *> selected;
    const auto collect = [&](auto &self, const TNode &parent) -> void {
        for (TNode *row : parent.shown()) {
            if (rows.contains(row))
                selected.push_back(row);
            self(self, *row);
        }
    };
    collect(collect, *Root());
    return selected;
}

std::vector<TNode *> TTree::checkedWith(TNode *row) const
{
    // A row outside the selection stands for itself, even while m_checksByKey is set.
    return m_checksByKey && selectionModel()->isSelected(m_items->index(row)) ? getSelected() : std::vector{row};
}

void TTree::expandAll()
{
    m_items->showWaiting();
    QTreeView::expandAll();
}

// Of thousands of open groups, Qt's own would compare each with all others.
void TTree::selectAll()
{
    m_items->showWaiting();
    if (selectionMode() == SingleSelection || selectionMode() == NoSelection)
        return;
    QItemSelection all;
    const auto add = [&](auto &self, const QModelIndex &group) -> void {
        const int rows = m_items->rowCount(group);
        if (rows == 0)
            return;
        // One range for all rows of a group, over all columns. Three top rows, of which the second
        // is open with two children, make two ranges: rows 0 to 2 and, in the group, 0 to 1.
        all.append(QItemSelectionRange(m_items->index(0, 0, group), m_items->index(rows - 1, m_items->columnCount() - 1, group)));
        for (int row = 0; row < rows; ++row) {
            // Rows in closed groups are left out, in line with deselectHidden().
            if (const QModelIndex child = m_items->index(row, 0, group); isExpanded(child))
                self(self, child);
        }
    };
    add(add, {});
    selectionModel()->select(all, QItemSelectionModel::ClearAndSelect);
}

// Rows below each other make one range: with thousands of ranges, Qt paints for seconds.
void TTree::setSelected(const std::vector<TNode *> &nodes)
{
    QItemSelection rows;
    for (const TNode *node : nodes) {
        const QModelIndex index = m_items->index(node), last = index.siblingAtColumn(m_items->columnCount() - 1);
        // Joins only rows that follow each other in `nodes`: 3, 4, 5 make one range, but 3, 5, 4
        // make three. Nodes in the order of getSelected() therefore serve best. A node without a
        // valid index is skipped.
        if (!rows.isEmpty() && rows.last().bottom() + 1 == index.row() && rows.last().parent() == index.parent())
            rows.last() = {rows.last().topLeft(), last};
        else if (index.isValid())
            rows.append({index, last});
    }
    selectionModel()->select(rows, QItemSelectionModel::ClearAndSelect);
}

// The row, or the closed group that hides it.
QModelIndex TTree::inSight(const QModelIndex &row) const
{
    QModelIndex shown = row;
    // Goes up to the top even after a closed group is found, since the outermost one is what can
    // be seen: for a row in closed B in closed A, the result is A.
    for (QModelIndex above = row.parent(); above.isValid(); above = above.parent()) {
        if (!isExpanded(above))
            shown = above;
    }
    return shown;
}

// Else "Delete selected" would also meet rows that nobody sees. Those of a selected group go with it.
void TTree::deselectHidden()
{
    QItemSelection hidden;
    for (const QItemSelectionRange &range : selectionModel()->selection()) {
        // The first row speaks for its whole range, because the rows of a range have one parent
        // and are hidden by the same group.
        if (const QModelIndex shown = inSight(range.topLeft()); shown != range.topLeft() && !selectionModel()->isSelected(shown))
            hidden.append(range);
    }
    if (!hidden.isEmpty())
        selectionModel()->select(hidden, QItemSelectionModel::Deselect);
}

void TTree::setRowAutoHeight(bool grow)
{
    setUniformRowHeights(!grow);
    // Other column widths can break texts into more or fewer lines, and so change heights. The
    // unique connection allows further calls without a second layout for each change.
    if (grow)
        connect(m_header, &QHeaderView::sectionResized, this, &TTree::scheduleDelayedItemsLayout, Qt::UniqueConnection);
}

void TTree::setEmptyText(const QString &html)
{
    if (!m_empty) {
        m_empty = zqStSkinCtrls::emptyText(this, {});
        connect(m_empty, &QLabel::linkActivated, this, &TTree::OnEmptyLink);
    }
    m_empty->setText(zqStSkinCtrls::plainLinks(html));
}

void TTree::openNew(const TNode &parent, int first)
{
    // `first` counts for this parent alone; the levels below are gone through from 0. Closed rows
    // are entered as well, so that an open group within a closed one is open once the outer one
    // is.
    for (TNode *row : parent.placed().subspan(size_t(first))) {
        if (row->children().empty())
            continue;
        if (row->isOpen())
            setExpanded(m_items->find(row), true);
        openNew(*row, 0);
    }
}

void TTree::execute(const QModelIndex &index, const QString &link)
{
    // A web link opens in the browser and is then told to the listeners like the others.
    if (platform::isWebUrl(link))
        zqFileUtils::OpenAssocBrowserNewWindow(link);
    Q_EMIT OnNodeActiveExecute(m_items->node(index), index.column(), link);
}

void TTree::tellFocus()
{
    // Compares rows, not cells: moving to another column of the same row tells nothing.
    TNode *const focused = GetNodeFocused();
    if (focused == m_told)
        return;
    // Set before anything is told, so that a listener that moves the focus gets a call of its own
    // with the right row to compare with.
    m_told = focused;
    m_calm.start();
    if (m_opened && m_opened->isVisible()) { // queued, since a list that is made anew finds the row again
        QMetaObject::invokeMethod(this, [this] {
            // Asked again because the menu may have been deleted before the queued call runs,
            // which leaves the QPointer null.
            if (m_opened && focusedTexts() != m_openedFor)
                m_opened->close();
        }, Qt::QueuedConnection);
    }
    Q_EMIT OnNodeFocus(focused);
}

// The first text of the row, of its group and so on.
QStringList TTree::focusedTexts() const
{
    // Texts still fit a row that was made anew, where a node pointer would not. The groups' texts
    // tell apart rows of the same name in different groups.
    QStringList texts;
    for (QModelIndex row = currentIndex(); row.isValid(); row = row.parent()) {
        QString text;
        for (int column = 0; text.isEmpty() && column < m_items->columnCount(); ++column)
            text = row.siblingAtColumn(column).data().toString();
        texts += text;
    }
    return texts;
}

void TTree::currentChanged(const QModelIndex &current, const QModelIndex &previous)
{
    QTreeView::currentChanged(current, previous);
    tellFocus();
}

// Commands mean the focused row of such a list, so a click beside the rows must not look as if none were chosen.
QItemSelectionModel::SelectionFlags TTree::selectionCommand(const QModelIndex &row, const QEvent *event) const
{
    const auto command = QTreeView::selectionCommand(row, event);
    const bool leavesNone = !row.isValid() || command & QItemSelectionModel::Deselect;
    // Without an event Qt's command stands, so code can still clear the selection.
    return event && selectionMode() == SingleSelection && leavesNone ? QItemSelectionModel::NoUpdate : command;
}

void TTree::selectionChanged(const QItemSelection &selected, const QItemSelection &deselected)
{
    QTreeView::selectionChanged(selected, deselected);
    Q_EMIT OnNodeSelected();
}

void TTree::resizeEvent(QResizeEvent *event)
{
    // Measured before the base class lays out the new size. Without a focused row the rectangle is
    // empty, intersects() is false and nothing scrolls.
    const bool wasInSight = QRect({}, event->oldSize()).intersects(visualRect(currentIndex()));
    QTreeView::resizeEvent(event);
    m_header->fill();
    if (wasInSight) { // else the row that is worked on would hide when other parts of the window need room
        const int left = horizontalScrollBar()->value();
        scrollTo(currentIndex());
        // scrollTo() may also move sideways to show the focused cell; only the vertical move is
        // wanted.
        horizontalScrollBar()->setValue(left);
    }
}

void TTree::contextMenuEvent(QContextMenuEvent *event)
{
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
    if (!m_menu || !(byKey ? currentIndex() : indexAt(event->pos())).isValid())
        return QTreeView::contextMenuEvent(event);
    openMenu(*m_menu, *event);
}

void TTree::closeWithRow(QMenu &menu)
{
    // tellFocus() compares these texts with those of the new focus and closes the menu when they
    // differ.
    m_opened = &menu;
    m_openedFor = focusedTexts();
}

void TTree::openMenu(QMenu &menu, const QContextMenuEvent &event)
{
    closeWithRow(menu);
    const bool atRow = event.reason() == QContextMenuEvent::Keyboard && currentIndex().isValid();
    // popup() returns at once, so the focus can change while the menu is open. By key the menu
    // opens below the focused row, wherever the mouse is.
    menu.popup(atRow ? viewport()->mapToGlobal(visualRect(currentIndex()).bottomLeft()) : event.globalPos());
}

void TTree::mouseMoveEvent(QMouseEvent *event)
{
    QTreeView::mouseMoveEvent(event);
    const bool onLink = !m_draw->linkAt(event->position().toPoint()).isEmpty();
    viewport()->setCursor(onLink ? Qt::PointingHandCursor : Qt::ArrowCursor);
    // Painted again only when the pointer comes onto a link or leaves one, not with each move.
    if (onLink != std::exchange(m_onLink, onLink))
        update(indexAt(event->position().toPoint()));
}

void TTree::drawRow(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    QTreeView::drawRow(painter, option, index);
    const bool byKey = hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange);
    if (!byKey || index.siblingAtColumn(0) != currentIndex().siblingAtColumn(0))
        return;
    painter->setPen(zqStSkins::SkinManager().getColor("accent"));
    painter->setBrush(Qt::NoBrush);
    // drawRect() with a pen of one pixel reaches one pixel beyond width and height: of 100 by 20,
    // 99 by 18 remain, with lines at x 0 and 99 and at y 0 and 18.
    painter->drawRect(option.rect.adjusted(0, 0, -1, -2));
}

// The first one from that place on the screen.
QModelIndex TTree::editableCell(const QModelIndex &row, int place, int step) const
{
    // `place` counts columns as they are on the screen, where the user may have moved them. A
    // start at -1 or count() ends at once with an invalid index, and so does an invalid row.
    for (; place >= 0 && place < m_header->count(); place += step) {
        const int column = m_header->logicalIndex(place);
        if (const QModelIndex cell = row.siblingAtColumn(column); !m_header->isSectionHidden(column) && cell.flags() & Qt::ItemIsEditable)
            return cell;
    }
    return {};
}

// Tab in an editor goes on to the row's next editable cell, then to the next row.
QModelIndex TTree::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    const QModelIndex now = currentIndex();
    if (!now.isValid() || (action != MoveNext && action != MovePrevious))
        return QTreeView::moveCursor(action, modifiers);
    const int step = action == MoveNext ? 1 : -1;
    // With columns 0 and 2 of three editable, Tab goes from 0 to 2. From 2 the search starts at 3,
    // finds nothing, and the next row is searched from 0.
    if (const QModelIndex cell = editableCell(now, m_header->visualIndex(now.column()) + step, step); cell.isValid())
        return cell;
    const QModelIndex row = step > 0 ? indexBelow(now) : indexAbove(now);
    // Only the one neighbouring row is tried; if it has no editable cell, the result is invalid.
    return editableCell(row, step > 0 ? 0 : m_header->count() - 1, step);
}

void TTree::keyPressEvent(QKeyEvent *event)
{
    const QModelIndex now = currentIndex();
    if (event->key() == Qt::Key_Up && !event->modifiers() && now.isValid() && !indexAbove(now).isValid() && m_header->takesKeys())
        return m_header->setFocus();
    if (event->key() == Qt::Key_Slash && itemsExpandable() && now.isValid() && state() != EditingState) { // as * opens them all
        // Closes from the innermost groups outwards, so that none is still open inside when the
        // focused row is opened again.
        const auto close = [](auto &self, TNode &row) -> void {
            for (TNode *child : row.children())
                self(self, *child);
            if (row.isOpen())
                row.setOpen(false);
        };
        if (TNode &row = *m_items->node(now); !row.children().empty())
            return close(close, row);
    }
    // Scrolls by a page and leaves the focus where it is.
    if (event->modifiers() == Qt::ControlModifier && (event->key() == Qt::Key_PageUp || event->key() == Qt::Key_PageDown))
        return verticalScrollBar()->triggerAction(event->key() == Qt::Key_PageUp ? QScrollBar::SliderPageStepSub : QScrollBar::SliderPageStepAdd);
    if (event->matches(QKeySequence::Copy) && selectionBehavior() == SelectRows && state() != EditingState) {
        QStringList texts; // Qt copies the focused one, whatever is selected
        for (const TNode *row : getSelected())
            texts += m_items->index(row, qMax(now.column(), 0)).data().toString();
        if (!texts.isEmpty())
            return QGuiApplication::clipboard()->setText(texts.join(u'\n'));
    }
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    const bool opens = enter && !event->modifiers().testFlag(Qt::ControlModifier) && state() != EditingState && now.isValid();
    // Qt gets Enter when nobody listens to OnNodeDblClick, and also with Ctrl or while a cell is
    // edited.
    if (!opens || !openRow(m_items->node(now), now.column()))
        QTreeView::keyPressEvent(event);
}

bool TTree::openRow(TNode *row, int column)
{
    // Asked before the signal, since a listener may connect or disconnect while it runs.
    const bool listened = isSignalConnected(QMetaMethod::fromSignal(&TTree::OnNodeDblClick));
    Q_EMIT OnNodeDblClick(row, column);
    return listened;
}

// Keys choose a row, not a cell: they edit the first one that can be edited.
bool TTree::edit(const QModelIndex &cell, EditTrigger trigger, QEvent *event)
{
    if (trigger != EditKeyPressed || cell.flags() & Qt::ItemIsEditable)
        return QTreeView::edit(cell, trigger, event);
    const QModelIndex first = editableCell(cell, 0, 1);
    // NoUpdate moves the focus within the row and leaves the selection alone. Without an editable
    // cell `first` is invalid, and the base class declines to edit.
    if (first.isValid())
        selectionModel()->setCurrentIndex(first, QItemSelectionModel::NoUpdate); // from where Tab goes on
    return QTreeView::edit(first, trigger, event);
}

} // namespace zqStSkinTree

#include "moc_TreeCtrl.cpp"

// Each node that isn't hidden has an item in the tree, whose `data` leads back to it.
#include "zqStSkinBaseControl/uVTree.h"
#include "platform/objects/Exception.h"
#include <QMetaMethod>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QScrollBar>

using namespace zqStSkinTree;

namespace zqStSkinBaseControl {

namespace {

// SetWidth() stores no less than this: 3 becomes 10.
constexpr int narrowest = 10;

} // namespace

void TstColumn::SetCaption(const QString &caption)
{
    m_look.caption = caption;
    m_tree.changeColumn();
}

void TstColumn::SetWidth(int width)
{
    m_look.width = qMax(narrowest, width);
    m_tree.changeColumn();
}

void TstColumn::SetVisible(bool visible)
{
    m_look.visible = visible;
    m_tree.changeColumn();
}

// Sorting by this column takes it away from the others, while stNone clears this column alone and
// leaves another column's sorting in force. Anything but stASC and stDesc counts as stNone.
void TstColumn::SetSort(int direction)
{
    const TSortType sort = direction == stASC || direction == stDesc ? TSortType(direction) : stNone;
    if (sort != stNone)
        for (const auto &column : m_tree.m_title.m_columns)
            column->m_sort = stNone;
    m_sort = sort;
    m_tree.Resort();
}

void TstColumn::SetSortInvert(bool invert)
{
    m_look.descendingFirst = invert;
    m_tree.changeColumn();
}

void TstColumn::SetAutoSize(int mode)
{
    m_look.stretch = mode;
    m_tree.changeColumn();
}

void TstColumn::SetTranslate(bool translate)
{
    m_look.translate = translate;
    m_tree.changeColumn();
}

void TstColumn::SetAlign(Qt::Alignment align)
{
    m_look.align = align;
    m_tree.changeColumn();
}

TstColumn &TstTitle::GetColumns(int index) const
{
    if (index < 0 || index >= GetColumnCount())
        throw Exception(QObject::tr("The tree has no column %1.").arg(index));
    return *m_columns[size_t(index)];
}

TstColumn &TstTitle::AddColumn(const QString &caption, int width)
{
    // Columns are held by pointer, so the reference returned stays valid when later ones are
    // added; deleting this column ends it.
    TstColumn &column = *m_columns.emplace_back(new TstColumn(m_tree));
    column.SetCaption(caption);
    column.SetWidth(width);
    m_tree.m_columnsMoved = true;
    return column;
}

void TstTitle::DeleteColumn(int index)
{
    GetColumns(index);
    m_columns.erase(m_columns.begin() + index);
    m_tree.m_columnsMoved = true;
    m_tree.changeColumn();
}

void TstTitle::UpdateWidth()
{
    m_tree.UpdateTree();
}

TstCustomVTree::TstCustomVTree(QWidget *parent) : TTree(parent)
{
    Header().setSortKeys(1);
    // OnCompare may have been assigned after the last update, so it is installed again before the
    // header sorts. With no model the comparer is left as it is, since a tree table may have the
    // tree.
    Header().OnCanSort = [this](bool &canSort) {
        if (OnCanSort)
            OnCanSort(canSort);
        if (m_model)
            useCompare();
    };
    Items().OnNodeRead = [this](TNode &item) {
        TVNode *const node = NodeOf(&item);
        if (node && node->Read())
            showChildren(*node, item);
    };
    // Somebody else wants the tree: the model is let go, and UpdateTree() and takeHeader() then
    // change nothing until SetVT() brings a model.
    connect(this, &TTree::Claimed, this, [this] {
        SetVT(nullptr);
        m_lent = true;
    });
    connect(&Header(), &TCustomHeader::Adjusted, this, &TstCustomVTree::takeHeader);
    connect(this, &TTree::expanded, this, [this](const QModelIndex &index) { takeExpanded(index, emExpand); });
    connect(this, &TTree::collapsed, this, [this](const QModelIndex &index) { takeExpanded(index, emCollapse); });
    connect(this, &TTree::OnNodeClick, this, [this](TNode *item, int column) { takeClick(Items().index(item, column), false); });
    // A tick in the first column replaces the check bits and keeps the other state bits.
    connect(this, &TTree::OnCellCheck, this, [this](TNode *item, int column, bool checked) {
        if (TVNode *const node = NodeOf(item); node && column == 0 && node->GetState() & vsCheckMask)
            node->SetState((node->GetState() & ~vsCheckMask) | (checked ? vsChecked : vsUnchecked));
    });
    connect(this, &TTree::entered, this, [this](const QModelIndex &index) {
        if (TSubVNode *const cell = cellAt(index))
            cell->EnterMouse();
        else if (TVNode *const node = nodeAt(index))
            node->EnterMouse();
    });
}

// Nobody is told any more: the window around it is half gone.
TstCustomVTree::~TstCustomVTree()
{
    disconnect();
    Header().disconnect(this);
    SetVT(nullptr);
}

// The order matters: the new model leaves its former tree, the old one forgets this tree and its
// items, the items go, and then the new one is shown. Null stops once the items are gone.
void TstCustomVTree::SetVT(TVirtualTree *model)
{
    if (model == m_model)
        return;
    if (model && model->m_control)
        model->m_control->SetVT(nullptr);
    if (model && m_lent) {
        // This also reaches the constructor's own handler, which sets m_lent, so the flag must be
        // cleared after the signal.
        Q_EMIT Claimed();
        m_lent = false;
        m_columnsChanged = m_columnsMoved = true;
        Header().setSortKeys(1);
    }
    // m_model is null before the items go, so that NodeOf() finds no node and currentChanged()
    // leaves the old model's focus as it was.
    if (TVirtualTree *const old = std::exchange(m_model, nullptr)) {
        old->m_control = nullptr;
        for (TVNode *node = old->m_root; node; node = node->GetNext())
            node->m_item = nullptr;
    }
    m_dropped.clear();
    Clear();
    m_model = model;
    if (!model)
        return;
    model->m_control = this;
    updateUnlessHeld();
}

void TstCustomVTree::EndUpdate()
{
    // Holds on the tree and on the model are counted apart, and both must have ended. Each
    // BeginUpdate() needs exactly one EndUpdate().
    if (!--m_updates && !(m_model && m_model->m_updates))
        UpdateTree();
}

void TstCustomVTree::SetRequestUpdate()
{
    // The first request posts a call and later ones join it: ten column changes in one handler
    // cost one update. The Begin/End pair respects holds, so a call that arrives during one leaves
    // the work to the last EndUpdate().
    if (!std::exchange(m_requested, true))
        QMetaObject::invokeMethod(this, [this] { BeginUpdate(), EndUpdate(); }, Qt::QueuedConnection);
}

// Brings columns, items, order, focus and scroll position in line with the model, in that order,
// if a change was requested. A nested call returns before touching m_requested, so a request made
// by a handler survives for its posted call.
void TstCustomVTree::UpdateTree()
{
    if (m_showing || !std::exchange(m_requested, false) || m_lent)
        return;
    {
        const QScopedValueRollback showing(m_showing, true);
        if (std::exchange(m_columnsChanged, false))
            showColumns();
        Items().Sort({}); // all are sorted at once afterwards
        if (TVNode *const root = m_model ? m_model->m_root : nullptr) {
            const TUpdate update(*this);
            root->m_state & vsHidden ? showChildren(*root, *Root()) : showNode(*root, *Root());
        }
        std::erase_if(m_dropped, [](const TNode *item) { return item->parent() && !item->parent()->data; }); // these go with it
        if (!m_dropped.empty())
            Items().Remove(std::exchange(m_dropped, {}));
        showOrder();
    }
    // A focused node that has an item decides the current row. Otherwise, as when it has just been
    // hidden, the model takes over the row that is current now, or none.
    if (m_model && m_model->m_focused && m_model->m_focused->m_item)
        showFocus();
    else if (m_model)
        m_model->SetFocusedNode(nodeAt(currentIndex()));
    if (m_wantedX || m_wantedY) {
        // The scroll bars learn their new range from the layout; setValue() before it would cut
        // the position to the old range.
        executeDelayedItemsLayout();
        horizontalScrollBar()->setValue(GetAbsPosX());
        verticalScrollBar()->setValue(GetAbsPosY());
        m_wantedX = m_wantedY = std::nullopt;
    }
    repaintCells();
}

void TstCustomVTree::UpdateVNode(TVNode *node)
{
    if (node && node->m_item)
        repaintCells();
}

void TstCustomVTree::Resort()
{
    updateUnlessHeld();
}

void TstCustomVTree::updateUnlessHeld()
{
    // Updates at once when nothing is held, else at the last EndUpdate(). A posted call that comes
    // later finds m_requested cleared and does nothing.
    BeginUpdate();
    SetRequestUpdate();
    EndUpdate();
}

int TstCustomVTree::GetAbsPosX() const
{
    return m_wantedX.value_or(horizontalScrollBar()->value());
}

int TstCustomVTree::GetAbsPosY() const
{
    return m_wantedY.value_or(verticalScrollBar()->value());
}

void TstCustomVTree::SetAbsPosX(int position)
{
    m_wantedX = position;
    updateUnlessHeld();
}

void TstCustomVTree::SetAbsPosY(int position)
{
    m_wantedY = position;
    updateUnlessHeld();
}

TVNode *TstCustomVTree::NodeOf(const TNode *item) const
{
    // Null for the root, for an item whose node was dropped (its data is 0), and while no model is
    // set, when data may belong to someone else.
    return m_model && item && item != Root() ? reinterpret_cast<TVNode *>(item->data) : nullptr;
}

TVNode *TstCustomVTree::nodeAt(const QModelIndex &index) const
{
    return NodeOf(Items().node(index));
}

TSubVNode *TstCustomVTree::cellAt(const QModelIndex &index) const
{
    const auto row = dynamic_cast<TBaseVNode *>(nodeAt(index));
    return row && index.column() > 0 ? row->GetSubVNode(index.column()) : nullptr;
}

void TstCustomVTree::changeColumn()
{
    m_columnsChanged = true;
    SetRequestUpdate();
}

void TstCustomVTree::showColumns()
{
    std::vector<TColumn> columns;
    for (const auto &column : m_title.m_columns) {
        columns.push_back(column->m_look);
        columns.back().fill = [this, index = int(columns.size()) - 1](const TNode &item, TCell &cell) { fill(item, index, cell); };
    }
    // Read before changeColumns() replaces the columns. It stays empty after adding or deleting,
    // as the old order wouldn't fit the new set.
    const QString orders = std::exchange(m_columnsMoved, false) ? QString() : Header().getOrders();
    changeColumns(std::move(columns));
    Header().setOrders(orders);
}

void TstCustomVTree::fill(const TNode &item, int column, TCell &cell) const
{
    TVNode *const node = NodeOf(&item);
    if (node && column == 0) {
        cell = node->GetItemInfo();
        if (const quint32 check = node->m_state & vsCheckMask)
            cell.check = check & vsPartlyChecked ? Qt::PartiallyChecked : check & vsChecked ? Qt::Checked : Qt::Unchecked;
    } else if (const auto row = dynamic_cast<TBaseVNode *>(node); TSubVNode *const sub = row ? row->GetSubVNode(column) : nullptr) {
        // A sub node that spans several columns is drawn in its leftmost visible one. With columns
        // 2 and 3, column 3 stays empty until 2 is hidden.
        if (std::ranges::none_of(sub->GetColumns(), [&](int other) { return other < column && !isColumnHidden(other); }))
            cell = sub->GetItemInfo();
    }
}

void TstCustomVTree::showNode(TVNode &node, TNode &parent)
{
    if (!node.m_item)
        node.m_item = parent.add({}, reinterpret_cast<qintptr>(&node));
    TNode &item = *node.m_item;
    item.setCanFocus(node.CanFocus());
    if (node.m_state & vsReadOnDemand && !node.m_read && !node.m_first)
        item.setUnread();
    showChildren(node, item);
    if (const bool open = node.m_state & vsExpanded; open != item.isOpen())
        item.setOpen(open);
}

void TstCustomVTree::showChildren(TVNode &node, TNode &item)
{
    for (TVNode *child = node.m_first; child; child = child->m_next)
        child->m_state & vsHidden ? drop(*child) : showNode(*child, item);
    auto shown = item.children().begin();
    bool inOrder = true;
    for (const TVNode *child = node.m_first; child && inOrder; child = child->m_next) {
        // Dropped items still stand among the children until the update removes them, so they are
        // skipped.
        while (child->m_item && !(*shown)->data)
            ++shown;
        // With nodes A, B, C and items A, C, B, as when B was shown again, B meets C and the order
        // is wrong.
        inOrder = !child->m_item || child->m_item == *shown++;
    }
    // Places run on across parents, since siblings alone are compared: 0, 1, 2 for these three,
    // then 3 onwards for the next parent.
    for (const TVNode *child = inOrder ? nullptr : node.m_first; child; child = child->m_next)
        if (child->m_item)
            m_places.insert(child->m_item, int(m_places.size()));
}

// Shows the rows by the column that has a sorting, and then the model follows; else as the model has them.
void TstCustomVTree::showOrder()
{
    const auto places = std::exchange(m_places, {});
    if (!places.isEmpty()) {
        Items().OnNodeCompare = [&places](const TNode &a, const TNode &b, int) { return places.value(&a) - places.value(&b); };
        Items().Sort({{}});
    }
    // Must come before the return, because the comparer above refers to the local places.
    useCompare();
    std::vector<TSort> sorts;
    for (int index = 0; index < m_title.GetColumnCount(); ++index)
        if (const TSortType type = m_title.GetColumns(index).m_sort)
            sorts.push_back({index, type});
    Items().Sort(sorts);
    Header().viewport()->update();
    // The model is relinked to match the screen, so switching the sorting off later leaves its
    // last order.
    if (TVNode *const root = m_model && !sorts.empty() ? m_model->m_root : nullptr)
        takeOrder(*root, root->m_item ? *root->m_item : *Root());
}

void TstCustomVTree::useCompare()
{
    Items().OnNodeCompare = {};
    if (!OnCompare)
        return;
    Items().OnNodeCompare = [this](const TNode &one, const TNode &other, int column) {
        TVNode *const a = NodeOf(&one), *const b = NodeOf(&other);
        if (!a || !b || !OnCompare)
            return !a - !b;
        // Group 2 against 1 gives -1 when ascending and 1 when descending, which the tree turns
        // into -1, so the higher group leads both times.
        int groupA = 0, groupB = 0;
        const int order = OnCompare(column, *a, *b, groupA, groupB);
        // The tree turns the result round when it sorts descending.
        return groupA == groupB ? order : (groupA > groupB) == (Items().sortOf(column) == stDesc) ? 1 : -1;
    };
}

// Who walks the model finds the rows in the order on the screen, after the hidden ones.
void TstCustomVTree::takeOrder(TVNode &node, const TNode &item)
{
    for (const TNode *shown : item.shown()) {
        if (TVNode *const child = NodeOf(shown); child && child->m_parent == &node) {
            // Relinking each at the end in turn sorts them: H (hidden), C, A, shown as A, C,
            // becomes H, A, C.
            child->unlink();
            child->link(nullptr);
            takeOrder(*child, *shown);
        }
    }
}

void TstCustomVTree::takeHeader()
{
    // Pending column changes win: the header still has the old values and would overwrite them.
    if (m_showing || m_columnsChanged || m_lent)
        return;
    bool sorted = false;
    for (int index = 0; index < qMin(Header().count(), m_title.GetColumnCount()); ++index) {
        TstColumn &column = m_title.GetColumns(index);
        column.m_look.visible = !isColumnHidden(index);
        // A hidden section has width 0, so the last visible width is kept for its return.
        if (column.m_look.visible)
            column.m_look.width = columnWidth(index);
        // Stores the new sorting and notes whether it differs; without a difference the model's
        // order isn't touched.
        sorted |= std::exchange(column.m_sort, Items().sortOf(index)) != Items().sortOf(index);
    }
    if (TVNode *const root = m_model && sorted ? m_model->m_root : nullptr)
        takeOrder(*root, root->m_item ? *root->m_item : *Root());
}

// The items stay until the next update, so that many cost no more than one.
void TstCustomVTree::drop(TVNode &node)
{
    if (node.m_item) {
        // With data 0 the item no longer leads to the node, which may be deleted before the item
        // is removed.
        node.m_item->data = 0;
        m_dropped.push_back(std::exchange(node.m_item, nullptr));
    } else if (node.m_parent) {
        return; // nor have its children any
    }
    for (TVNode *child = node.m_first; child; child = child->m_next)
        drop(*child);
}

void TstCustomVTree::showFocus()
{
    TVNode *const node = m_model->m_focused;
    if (m_showing || (node && !node->m_item)) // the next update comes back here
        return;
    if (node ? nodeAt(currentIndex()) != node : currentIndex().isValid()) {
        const QScopedValueRollback showing(m_showing, true);
        const auto row = dynamic_cast<TBaseVNode *>(node);
        const TSubVNode *cell = row ? row->GetFocusedSubNode() : nullptr;
        setCurrentIndex(Items().index(node ? node->m_item : nullptr, cell ? qBound(0, cell->GetMinIDColumn(), Header().count() - 1) : 0));
    }
}

void TstCustomVTree::currentChanged(const QModelIndex &current, const QModelIndex &previous)
{
    if (m_model && !m_showing && !signalsBlocked()) {
        TVNode *const node = nodeAt(current);
        const auto row = dynamic_cast<TBaseVNode *>(node);
        TSubVNode *const cell = row && !row->GetRowSelect() ? cellAt(current) : nullptr;
        const bool otherCell = row && row->GetFocusedSubNode() != cell;
        if (row)
            row->SetFocusedSubNode(cell);
        // A new node goes through SetFocusedNode(); a move between cells of the same row leaves
        // the node as it is and must be told here.
        if (node != m_model->m_focused)
            m_model->SetFocusedNode(node);
        else if (otherCell)
            m_model->tell(node, cnFocus | cnAfter);
    }
    if (current == currentIndex()) // unless a handler has changed the rows
        TTree::currentChanged(current, previous);
}

void TstCustomVTree::takeExpanded(const QModelIndex &index, TExpandMode mode)
{
    TVNode *const node = nodeAt(index);
    // A change that vsExpanded already shows is ignored, so opening an item to match its node
    // doesn't call Expand() again. When Expand() returns false, the update sets the item back to
    // the node's state.
    if (node && bool(node->m_state & vsExpanded) != (mode == emExpand) && !m_model->Expand(node, mode))
        SetRequestUpdate(); // takes it back
}

// A single click goes to the cell or, where there is none, to the node; a double click goes to the
// row. The signal follows if the row still exists, with the cell looked up afresh.
void TstCustomVTree::takeClick(const QModelIndex &clicked, bool twice)
{
    const QPersistentModelIndex index = clicked; // the node's own answer may remove it
    const auto row = dynamic_cast<TBaseVNode *>(nodeAt(index));
    if (twice && row)
        row->MouseDblClick();
    else if (TDrawItem *const item = cellAt(index) ? static_cast<TDrawItem *>(cellAt(index)) : nodeAt(index); item && !twice)
        item->MouseClick();
    if (TVNode *const node = nodeAt(index))
        twice ? OnNodeMouseDblClick(node, cellAt(index)) : OnNodeMouseClick(node, cellAt(index));
}

bool TstCustomVTree::openRow(TNode *item, int column)
{
    const QPersistentModelIndex row = Items().index(item, column);
    takeClick(row, true);
    return !row.isValid() || TTree::openRow(item, column) || isSignalConnected(QMetaMethod::fromSignal(&TstCustomVTree::OnNodeMouseDblClick));
}

void TstCustomVTree::mousePressEvent(QMouseEvent *event)
{
    TTree::mousePressEvent(event);
    if (const auto row = dynamic_cast<TBaseVNode *>(nodeAt(indexAt(event->position().toPoint()))))
        row->MouseDown();
}

void TstCustomVTree::mouseReleaseEvent(QMouseEvent *event)
{
    if (const auto row = dynamic_cast<TBaseVNode *>(nodeAt(indexAt(event->position().toPoint()))))
        row->MouseUp();
    TTree::mouseReleaseEvent(event);
}

} // namespace zqStSkinBaseControl

#include "moc_uVTree.cpp"

/*
 * Takes the place of the tree's selection model, so that moves of the focus and selections pass
 * the tool's rules before they take effect. A new focus is first led to the owner of the row's
 * group, then OnNodeCanFocus is asked; after a no, m_refused makes select() drop the selection
 * that the view sends next. Opening and closing can't be stopped beforehand and is taken back
 * instead.
 */
#include "zqStSkinTree/TreeNavigation.h"
#include <QKeyEvent>

namespace zqStSkinTree {

TTreeNavigation::TTreeNavigation(TTree &tree) : QItemSelectionModel(tree.model(), &tree), m_tree(tree)
{
    tree.setSelectionModel(this);
    tree.installEventFilter(this);
    connect(&tree, &QTreeView::expanded, this, [this](const QModelIndex &index) { opened(index, true); });
    connect(&tree, &QTreeView::collapsed, this, [this](const QModelIndex &index) { opened(index, false); });
}

// The view only tells afterwards, but nothing is painted until then.
void TTreeNavigation::opened(const QModelIndex &index, bool open)
{
    TNode &row = *m_tree.Items().node(index);
    if (const auto &can = open ? OnNodeCanExpand : OnNodeCanCollapse; can && !can(row)) {
        // Silences the tree while the row goes back, or its signal would lead here again and ask
        // the opposite rule.
        const QSignalBlocker unasked(m_tree);
        row.setOpen(!open);
    }
}

TNode *TTreeNavigation::OwnerOf(TNode *row) const
{
    TNode *owner = row;
    // Goes on to the top, so the outermost owner wins: if rows of levels 1 and 2 both own groups,
    // a row of level 3 gets the one of level 1.
    for (TNode *above = row; above && OwnsGroup; above = above->parent()) {
        if (OwnsGroup(*above))
            owner = above;
    }
    return owner;
}

void TTreeNavigation::setCurrentIndex(const QModelIndex &index, SelectionFlags command)
{
    m_refused = QModelIndex();
    if (!index.isValid())
        return QItemSelectionModel::setCurrentIndex(index, command);
    TNode *const row = OwnerOf(m_tree.Items().node(index));
    const QPersistentModelIndex wanted = index, owner = m_tree.Items().index(row, index.column()); // the answer may change the rows
    // Moves within the focused group aren't asked about, as the focus stays with the same owner.
    if (row == m_tree.GetNodeFocused() || !OnNodeCanFocus || OnNodeCanFocus(*row))
        QItemSelectionModel::setCurrentIndex(owner, command);
    else
        m_refused = wanted;
}

void TTreeNavigation::select(const QItemSelection &selection, SelectionFlags command)
{
    if (m_refused.isValid() && selection.contains(m_refused))
        return;
    if (!OwnsGroup)
        return QItemSelectionModel::select(selection, command);
    TBaseVirtualTree &items = m_tree.Items();
    QItemSelection whole;
    QSet<const TNode *> taken;
    const auto take = [&](auto &self, const TNode &row, bool group) -> void {
        // When an owner and its three members are selected, OwnerOf() gives the same owner four
        // times. Only the first adds the group, so that no row is in the selection twice.
        if (taken.contains(&row))
            return;
        taken.insert(&row);
        whole.append({items.index(&row), items.index(&row, items.columnCount() - 1)});
        // A row that owns no group is taken without its children; below an owner all shown levels
        // are taken.
        for (const TNode *member : group ? row.shown() : std::span<TNode *const>())
            self(self, *member, true);
    };
    for (const QItemSelectionRange &range : selection) {
        for (int i = range.top(); i <= range.bottom(); ++i) {
            const TNode &owner = *OwnerOf(items.node(items.index(i, 0, range.parent())));
            take(take, owner, OwnsGroup(owner));
        }
    }
    QItemSelectionModel::select(whole, command);
}

// Down would lead to the group's next row, and so back to its owner.
bool TTreeNavigation::eventFilter(QObject *, QEvent *event)
{
    // Key_Up needs no help: the row above an owner belongs to what comes before, and
    // setCurrentIndex() finds the owner there.
    const auto key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event) : nullptr;
    TNode *const focused = key && key->key() == Qt::Key_Down ? m_tree.GetNodeFocused() : nullptr;
    if (!focused || !OwnsGroup || !OwnsGroup(*focused))
        return false;
    QModelIndex next = currentIndex();
    // Passes the group's own rows and disabled ones. After the last group `next` becomes invalid,
    // and the key is used up without a move.
    while (next.isValid() && (OwnerOf(m_tree.Items().node(next)) == focused || !(next.flags() & Qt::ItemIsEnabled)))
        next = m_tree.indexBelow(next);
    const bool adds = key->modifiers() & Qt::ShiftModifier && m_tree.selectionMode() != QTreeView::SingleSelection;
    if (next.isValid())
        setCurrentIndex(next, Rows | (adds ? Select : key->modifiers() & Qt::ControlModifier ? NoUpdate : ClearAndSelect));
    return true;
}

} // namespace zqStSkinTree

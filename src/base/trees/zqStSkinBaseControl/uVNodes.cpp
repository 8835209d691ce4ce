/*
 * Keeps a tree of nodes, whose rows may have cells, and passes its changes to the control that
 * shows it. Siblings form a doubly linked list under their parent. Parents own their children,
 * rows their cells and the model its root; a node or cell that is deleted takes itself out of its
 * owner's list. A change of structure asks the control for an update, a change of look for a
 * repaint, while reading, expanding, focus and batches are announced through tell(). All this
 * works without a control too.
 */
#include "zqStSkinBaseControl/uVNodes.h"
#include "platform/objects/Exception.h"
#include "zqStSkinBaseControl/uVTree.h"
#include "zqStSkinDef/NodeDraw.h"
#include <QApplication>
#include <QMessageBox>

using namespace zqStSkinTree;

namespace zqStSkinBaseControl {

namespace {

// Used in the initializer lists, so that a null parent throws before the new object is linked
// anywhere.
template<class Node>
Node *required(Node *parent)
{
    if (!parent)
        throw Exception(QObject::tr("can not create without parent"));
    return parent;
}

} // namespace

void TDrawItem::SetName(const QString &name)
{
    if (std::exchange(m_name, name) != name)
        model()->repaint();
}

void TDrawItem::SetImageIndex(int index)
{
    if (std::exchange(m_imageIndex, index) != index)
        model()->repaint();
}

std::shared_ptr<core::ImageList> TDrawItem::GetImages() const
{
    return model()->Images;
}

TCell TDrawItem::GetItemInfo()
{
    TCell cell;
    CalcSlicesInfo(cell);
    FillSlicesInfo(cell);
    return cell;
}

void TDrawItem::FillSlicesInfo(TCell &cell)
{
    zqStSkinDef::NodeDraw::Fill(cell, GetName(), GetImages().get(), GetImageIndex());
    cell.toolTip = GetTooltip();
}

TVNode::TVNode(TVNode *parent, TAddMode mode) : m_owner(required(parent)->m_owner), m_parent(parent)
{
    link(mode == amFirst ? parent->m_first : nullptr);
    m_owner->restructured();
}

TVNode::TVNode(TVirtualTree &tree) : m_owner(&tree)
{
    if (!tree.m_root)
        tree._SetRoot(this);
}

TVNode::~TVNode()
{
    if (m_owner->m_control)
        m_owner->m_control->drop(*this);
    // Each child's destructor unlinks it, which moves m_first on and ends the loop.
    while (m_first)
        delete m_first;
    if (m_parent)
        unlink();
    for (TVNode **held : {&m_owner->m_root, &m_owner->m_focused})
        if (*held == this)
            *held = nullptr;
    m_owner->restructured();
}

// Puts the node before the given sibling, or last for null. On a side without a neighbour the
// parent's first or last pointer is set instead. Between A and C, A's next and C's previous become
// this node.
void TVNode::link(TVNode *before)
{
    m_next = before;
    m_previous = before ? before->m_previous : m_parent->m_last;
    (m_previous ? m_previous->m_next : m_parent->m_first) = this;
    (m_next ? m_next->m_previous : m_parent->m_last) = this;
    ++m_parent->m_count;
    m_parent->m_state |= vsHasChildren;
}

// The node keeps its own old m_next and m_previous, so it must be linked again or deleted right
// after.
void TVNode::unlink()
{
    (m_previous ? m_previous->m_next : m_parent->m_first) = m_next;
    (m_next ? m_next->m_previous : m_parent->m_last) = m_previous;
    if (!--m_parent->m_count)
        m_parent->m_state &= ~vsHasChildren;
}

TVNode *TVNode::GetNext() const
{
    if (m_first)
        return m_first;
    // Climbs to the nearest ancestor with a next sibling. If the root has A and B, and A has the
    // child a, then a is followed by B, and B by null.
    const TVNode *node = this;
    while (node && !node->m_next)
        node = node->m_parent;
    return node ? node->m_next : nullptr;
}

int TVNode::GetLevel() const
{
    return m_parent ? m_parent->GetLevel() + 1 : 0;
}

int TVNode::GetIndex() const
{
    int index = 0;
    for (const TVNode *node = m_previous; node; node = node->m_previous)
        ++index;
    return index;
}

void TVNode::SetState(quint32 state)
{
    // The state is replaced whole, so a caller that wants to keep other bits must start from
    // GetState(). Only differing bits have an effect: from 0x120 to 0x220 they are 0x300, all
    // within vsCheckMask, and a repaint is enough.
    const quint32 changed = std::exchange(m_state, state) ^ state;
    if (changed & state & vsReadOnDemand)
        m_read = false;
    if (changed & vsHidden && !m_parent && m_owner->m_control)
        m_owner->m_control->drop(*this); // all rows change their level
    if (changed & (vsHidden | vsExpanded | vsReadOnDemand))
        m_owner->restructured();
    if (changed & vsCheckMask)
        m_owner->repaint();
}

bool TVNode::Read()
{
    return !(m_state & vsReadOnDemand) || m_read || m_owner->read(*this, {});
}

bool TVNode::CanExpand(TExpandMode mode)
{
    const bool expands = mode == emExpand || (mode == emToggle && !(m_state & vsExpanded));
    // Collapsing is always allowed. Expanding needs a child, or a read still to come that may
    // bring some; a node that was read and is empty refuses.
    return !expands || m_first || (m_state & vsReadOnDemand && !m_read);
}

TSubVNode::TSubVNode(TBaseVNode *row, QList<int> columns) : m_row(required(row)), m_columns(std::move(columns))
{
    std::sort(m_columns.begin(), m_columns.end());
    row->m_cells.push_back(this);
    model()->repaint();
}

TSubVNode::~TSubVNode()
{
    std::erase(m_row->m_cells, this);
    if (m_row->m_focused == this)
        m_row->m_focused = nullptr;
    model()->repaint();
}

TVirtualTree *TSubVNode::model() const
{
    return m_row->GetOwner();
}

TBaseVNode::~TBaseVNode()
{
    // Each cell's destructor erases it from m_cells, so the list is moved out first and the loop's
    // own doesn't change.
    qDeleteAll(std::exchange(m_cells, {}));
}

TSubVNode *TBaseVNode::GetSubVNode(int column) const
{
    const auto found = std::ranges::find_if(m_cells, [column](const TSubVNode *cell) { return cell->GetColumns().contains(column); });
    return found == m_cells.end() ? nullptr : *found;
}

TSubVNode *TBaseVNode::GetNextSubNode(const TSubVNode *cell) const
{
    // Null starts at the first cell. A cell of another row isn't found: with two cells the index
    // becomes 3, and the result is null.
    const size_t next = cell ? size_t(std::ranges::find(m_cells, cell) - m_cells.begin()) + 1 : 0;
    return next < m_cells.size() ? m_cells[next] : nullptr;
}

TVirtualTree::~TVirtualTree()
{
    SetSTTree(nullptr);
    Clear();
}

void TVirtualTree::_SetRoot(TVNode *root)
{
    // CreateRoot() passes a root that its constructor may already have put here; without this test
    // it would be deleted.
    if (root == m_root)
        return;
    delete m_root;
    m_root = root;
    restructured();
}

void TVirtualTree::SetFocusedNode(TVNode *node)
{
    if (node != m_focused && (!node || node->CanFocus()))
        _InternalFocusedNode(node);
}

void TVirtualTree::_InternalFocusedNode(TVNode *node)
{
    // Tells of the node that loses the focus. A listener may delete it, and its destructor then
    // clears m_focused, hence the second test.
    if (m_focused)
        tell(m_focused, cnFocus | cnBefore);
    if (m_focused)
        m_focused->m_state &= ~vsFocused;
    m_focused = node;
    if (node)
        node->m_state |= vsFocused;
    if (m_control)
        m_control->showFocus();
    if (node)
        tell(node, cnFocus | cnAfter);
}

void TVirtualTree::SetSTTree(TstCustomVTree *control)
{
    if (control)
        control->SetVT(this);
    else if (m_control)
        m_control->SetVT(nullptr);
}

void TVirtualTree::BeginUpdate()
{
    if (!m_updates++)
        tell(m_root, cnBeginUpdate);
}

void TVirtualTree::EndUpdate()
{
    // With two batches open, the first EndUpdate() leaves 1 and returns. The last one updates the
    // control before it tells the end, unless the control has a batch of its own.
    if (--m_updates)
        return;
    if (m_control && !m_control->m_updates)
        m_control->UpdateTree();
    tell(m_root, cnEndUpdate);
}

void TVirtualTree::Lock()
{
    if (!m_locks++)
        tell(m_root, cnLock);
}

void TVirtualTree::UnLock()
{
    if (!--m_locks)
        tell(m_root, cnUnLock);
}

bool TVirtualTree::Refresh(TVNode *node)
{
    if (!node || !node->CanExecute(0, {}))
        return false;
    Lock();
    const auto unlock = qScopeGuard([this] { UnLock(); });
    // Read() passes an empty value instead, so InternalRead() can tell a refresh from a first
    // read. The old children are still there when it is called.
    return read(*node, true);
}

void TVirtualTree::Check(TVNode *node, TCheckAction action)
{
    node->SetState((node->GetState() & ~vsCheckMask) | (action == caCheck ? vsChecked : action == caPartly ? vsPartlyChecked : vsUnchecked));
}

void TVirtualTree::VNodeErrorEvent(TVNode *, int, const QString &text)
{
    if (!m_showError)
        return;
    QMessageBox box(QMessageBox::Critical, QObject::tr("Error"), text, QMessageBox::Ok, QApplication::activeWindow());
    box.exec();
}

bool TVirtualTree::read(TVNode &node, const QVariant &param)
{
    tell(&node, cnRead | cnBefore);
    node.m_read = node.InternalRead(param);
    if (node.m_read)
        tell(&node, cnRead | cnAfter);
    return node.m_read;
}

bool TVirtualTree::Expand(TVNode *node, TExpandMode mode)
{
    if (!node)
        return false;
    const bool expanded = node->m_state & vsExpanded;
    // Settled here, so that CanExpand() and the listeners get a definite direction: expanding
    // tells 0x102 and then 0x202.
    if (mode == emToggle)
        mode = expanded ? emCollapse : emExpand;
    if (!node->CanExpand(mode) || (mode == emExpand && !node->Read()))
        return false;
    if (expanded != (mode == emExpand)) {
        tell(node, int(mode) | cnBefore);
        // SetState() would ask for a whole update; here the control's item, if there is one, is
        // opened directly.
        node->m_state ^= vsExpanded;
        if (node->m_item)
            node->m_item->setOpen(!expanded);
        tell(node, int(mode) | cnAfter);
    }
    return true;
}

void TVirtualTree::Sort(TVNode *node, bool recursive, TSortType direction)
{
    if (!node || !Compare || direction == stNone)
        return;
    std::vector<TVNode *> children;
    for (TVNode *child = node->m_first; child; child = child->m_next)
        children.push_back(child);
    // Stable, so children that compare equal keep their order.
    std::ranges::stable_sort(children, [&](TVNode *a, TVNode *b) {
        int groupA = 0, groupB = 0;
        const int order = Compare(*a, *b, groupA, groupB);
        return groupA != groupB ? groupA > groupB : direction == stDesc ? order > 0 : order < 0;
    });
    // Each is moved to the end in sorted order: C, A, B becomes C, B, A, then C, A, B and finally
    // A, B, C.
    for (TVNode *child : children) {
        child->unlink();
        child->link(nullptr);
        if (recursive)
            Sort(child, true, direction);
    }
    restructured();
}

void TVirtualTree::tell(TVNode *node, int flags)
{
    // The node is null for a batch on a model without a root.
    if (OnChangeNode)
        OnChangeNode(*this, node, 0, flags);
    if (m_control)
        Q_EMIT m_control->OnChangeNode(node, flags);
}

void TVirtualTree::repaint()
{
    if (m_control)
        m_control->repaintCells();
}

void TVirtualTree::restructured()
{
    if (m_control)
        m_control->SetRequestUpdate();
}

} // namespace zqStSkinBaseControl

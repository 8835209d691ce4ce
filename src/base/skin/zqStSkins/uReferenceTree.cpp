/*
 * Keeps nodes linked in two ways: as children of a parent (First, Last, Next, Prev) and as cells
 * in a row to the right of a node (Left, Right). New() puts a node among the free ones, add()
 * links it and remove() makes it free again, so the tree can delete nodes that were never linked.
 * m_items finds nodes by their data and is kept up to date by New() and freeNode().
 */
#include "zqStSkins/uReferenceTree.h"

namespace zqStSkins {

TReferenceTree::~TReferenceTree()
{
    Clear();
    // Starts from the beginning each time, because freeing a node changes the set.
    while (!m_free.isEmpty())
        dispose(*m_free.begin());
}

TRefTreeNode *TReferenceTree::New(const void *data, quintptr itemData)
{
    auto node = new TRefTreeNode{.Data = data, .ItemData = itemData};
    if (data)
        m_items.insert(data, node);
    m_free.insert(node);
    return node;
}

void TReferenceTree::add(TRefTreeNode *target, TRefTreeNode *node, TLinkType where)
{
    // The node must be unlinked already, since its old neighbours aren't touched here; Exchange()
    // calls remove() first for this reason.
    m_free.remove(node);
    // Relies on the order of TLinkType, where the places in a row come after those among children.
    if (where >= lnkRightBefore) {
        TRefTreeNode *left = target;
        if (where == lnkRightBefore && target->Left)
            left = target->Left;
        while (where == lnkRightLast && left->Right)
            left = left->Right;
        node->Left = left;
        node->Right = std::exchange(left->Right, node);
        if (node->Right)
            node->Right->Left = node;
        return;
    }
    // First and last go under the target, before and after go beside it. The latter need a target
    // with a parent, whose First or Last may change.
    const bool below = where == lnkChildFirst || where == lnkChildLast;
    node->Parent = below ? target : target->Parent;
    node->Prev = where == lnkChildLast ? target->Last : where == lnkChildAfter ? target : where == lnkChildBefore ? target->Prev : nullptr;
    node->Next = where == lnkChildFirst ? target->First : where == lnkChildAfter ? target->Next : where == lnkChildBefore ? target : nullptr;
    (node->Prev ? node->Prev->Next : node->Parent->First) = node;
    (node->Next ? node->Next->Prev : node->Parent->Last) = node;
}

void TReferenceTree::remove(TRefTreeNode *node)
{
    // Only a cell has a Left, so this tells which of the two lists the node is in. Its children,
    // and the row of a child, stay with it.
    if (node->Left) {
        node->Left->Right = node->Right;
        if (node->Right)
            node->Right->Left = node->Left;
        node->Left = node->Right = nullptr;
    } else if (node->Parent) {
        (node->Prev ? node->Prev->Next : node->Parent->First) = node->Next;
        (node->Next ? node->Next->Prev : node->Parent->Last) = node->Prev;
        node->Parent = node->Next = node->Prev = nullptr;
    }
    m_free.insert(node);
}

void TReferenceTree::dispose(TRefTreeNode *node)
{
    if (node->Left) // the rest of the row goes with it
        std::exchange(node->Left, nullptr)->Right = nullptr;
    else
        remove(node);
    freeNode(node);
}

void TReferenceTree::Exchange(TRefTreeNode *one, TRefTreeNode *other)
{
    if (one == other)
        return;
    // Of two neighbours, "one" is now the first, which leaves a single case to handle below.
    if (other->Next == one)
        std::swap(one, other);
    // Noted before the links change. In A B C D, exchanging B and D notes A and C; without the
    // two, A C is left, D goes after A and B after C, which gives A D C B. For the neighbours B
    // and C, the node before C is B itself, so B goes after C. A node without a previous one goes
    // first under the parent of "one", so both should be siblings.
    TRefTreeNode *const parent = one->Parent, *const before = one->Prev, *const after = other->Prev;
    const auto place = [&](TRefTreeNode *node, TRefTreeNode *previous) {
        add(previous ? previous : parent, node, previous ? lnkChildAfter : lnkChildFirst);
    };
    remove(one);
    remove(other);
    place(other, before);
    place(one, after == one ? other : after);
}

void TReferenceTree::Clear()
{
    freeContent(&m_root);
}

// Goes by level, not by sibling, so a list of any length is freed without deep calls.
void TReferenceTree::freeContent(TRefTreeNode *node)
{
    // The step to the next child is made before the call, as the node is gone after it.
    for (TRefTreeNode *child = std::exchange(node->First, nullptr); child;)
        freeNode(std::exchange(child, child->Next));
    node->Last = nullptr;
    for (TRefTreeNode *cell = std::exchange(node->Right, nullptr); cell;) {
        // Cut off first, or freeNode() would free the rest of the row from within this cell, one
        // call deeper for each.
        TRefTreeNode *next = std::exchange(cell->Right, nullptr);
        freeNode(std::exchange(cell, next));
    }
}

// Leaves the links of neighbours and parent alone, so callers have to detach the node first.
void TReferenceTree::freeNode(TRefTreeNode *node)
{
    freeContent(node);
    // Removes this pair only; other nodes with the same data can still be found.
    m_items.remove(node->Data, node);
    m_free.remove(node);
    delete node;
}

} // namespace zqStSkins

#pragma once
// The nodes of a tree model, linked in two directions: rows as parent, children and siblings, and the cells of a row from its
// head to the right. A node shows an object of the caller's, which finds it again. Without locks: a model guards its tree.
#include <QHash>
#include <QSet>

namespace zqStSkins {

enum TLinkType { lnkChildBefore, lnkChildAfter, lnkChildFirst, lnkChildLast, lnkRightBefore, lnkRightAfter, lnkRightFirst, lnkRightLast };

struct TRefTreeNode
{
    TRefTreeNode *Parent = nullptr, *First = nullptr, *Last = nullptr, *Next = nullptr, *Prev = nullptr; // rows
    TRefTreeNode *Left = nullptr, *Right = nullptr;                                                      // cells of a row
    const void *Data = nullptr; // the caller's object; may be none
    quintptr ItemData = 0;      // for the caller

    const TRefTreeNode *LocalRoot() const
    {
        const TRefTreeNode *root = this;
        while (root->Parent)
            root = root->Parent;
        return root;
    }
};

class TReferenceTree
{
public:
    TReferenceTree() = default;
    ~TReferenceTree();
    TReferenceTree(const TReferenceTree &) = delete;
    TReferenceTree &operator=(const TReferenceTree &) = delete;

    TRefTreeNode *Root() { return &m_root; }
    TRefTreeNode *getItem(const void *data) const { return m_items.value(data); } // none when there is none
    QList<TRefTreeNode *> getItems(const void *data) const { return m_items.values(data); }

    TRefTreeNode *New(const void *data, quintptr itemData = 0); // not linked yet
    // Links a free node: before, after or below the target, or into its row.
    void add(TRefTreeNode *target, TRefTreeNode *node, TLinkType where);
    // Takes a node out of the tree, with its children and, when it heads a row, its cells; it can be added again.
    void remove(TRefTreeNode *node);
    // Frees a node with all that hangs below it or stands to its right.
    void dispose(TRefTreeNode *node);
    void Exchange(TRefTreeNode *one, TRefTreeNode *other); // two siblings
    void Clear();

private:
    void freeContent(TRefTreeNode *node);
    void freeNode(TRefTreeNode *node);

    TRefTreeNode m_root;
    QMultiHash<const void *, TRefTreeNode *> m_items;
    QSet<TRefTreeNode *> m_free; // those that aren't linked
};

} // namespace zqStSkins

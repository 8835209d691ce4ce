#pragma once
// Nodes that tools derive their own from, and the model that owns them. A TstVTree (uVTree.h) shows it. A model may be built on
// any one thread; from SetSTTree() on it belongs to the main thread.
//
//     auto model = std::make_unique<TVirtualTree>();
//     TVNode *root = model->CreateRoot<TBaseVNode>();
//     root->SetState(vsExpanded | vsHidden);
//     const auto row = new TBaseVNode(root);     // the parent owns it; `delete row` takes it out
//     row->SetName("touring bikes");
//     (new TSubVNode(row, 1))->SetName("9,900"); // the row owns it
//     tree->SetVT(model.get());
#include "zqStSkinTree/uBaseVirtualTree.h"

namespace core {
class ImageList;
}

namespace zqStSkinBaseControl {

using zqStSkinTree::TCell;
using zqStSkinTree::TChange;
class TBaseVNode;
class TstCustomVTree;
class TVirtualTree;

enum TVNodeState : quint32 {
    vsFocused = 1,
    vsExpanded = 0x20,
    vsHidden = 0x40, // with all below it; a hidden root only isn't drawn itself
    vsHasChildren = 0x80,
    vsUnchecked = 0x100, // a node with one of these three has a check mark
    vsChecked = 0x200,
    vsPartlyChecked = 0x400,
    vsCheckMask = 0x700,
    vsReadOnDemand = 0x4000, // InternalRead() is called when it is first expanded
};
enum TAddMode { amLast, amFirst };
enum TExpandMode { emCollapse = 1, emExpand, emToggle };
// What OnChangeNode tells: a kind in the low byte (1 to 3 are TExpandMode), and whether it is to come or has happened.
enum TChangeFlags {
    cnFocus = 4, cnLock, cnUnLock, cnRead = 13, cnBeginUpdate, cnEndUpdate, cnKindMask = 0xFF, cnBefore = 0x100, cnAfter = 0x200
};
enum TCheckAction { caUncheck = 5, caCheck, caPartly };

// What rows and cells have in common.
class TDrawItem
{
public:
    TDrawItem(const TDrawItem &) = delete;
    TDrawItem &operator=(const TDrawItem &) = delete;
    virtual ~TDrawItem() = default;

    virtual QString GetName() const { return m_name; }
    void SetName(const QString &name);
    virtual QString GetTooltip() const { return m_tooltip; }
    void SetTooltip(const QString &text) { m_tooltip = text; }
    int GetImageIndex() const { return m_imageIndex; }
    void SetImageIndex(int index);
    virtual std::shared_ptr<core::ImageList> GetImages() const; // the model's, unless a class has its own

    // What it shows, made by the two steps below each time that it is drawn or exported.
    TCell GetItemInfo();
    virtual void CalcSlicesInfo(TCell &) {}   // style, alignment
    virtual void FillSlicesInfo(TCell &cell); // name, picture and tool tip; a class adds value, link, change

    virtual void MouseClick() {}
    virtual void EnterMouse() {}

protected:
    TDrawItem() = default;
    virtual TVirtualTree *model() const = 0;

private:
    QString m_name, m_tooltip;
    int m_imageIndex = -1;
};

class TVNode : public TDrawItem
{
public:
    explicit TVNode(TVNode *parent, TAddMode mode = amLast);
    explicit TVNode(TVirtualTree &tree); // for TVirtualTree::CreateRoot()
    ~TVNode() override;                  // with its children

    TVirtualTree *GetOwner() const { return m_owner; }
    TVNode *GetParent() const { return m_parent; }
    TVNode *GetFirstChild() const { return m_first; }
    TVNode *GetLastChild() const { return m_last; }
    TVNode *GetNextSibling() const { return m_next; }
    TVNode *GetPrevious() const { return m_previous; } // sibling
    TVNode *GetNext() const;                           // depth first over the whole model, expanded or not
    int GetChildCount() const { return m_count; }
    bool HasChildren() const { return m_first; }
    int GetLevel() const; // 0 for the root
    int GetIndex() const;

    quint32 GetState() const { return m_state; }
    void SetState(quint32 state);
    // For the node's own use: a row is as high as its cells need (TTree::setRowAutoHeight).
    int GetHeight() const { return m_height; }
    void SetHeight(int height) { m_height = height; }
    int GetWidth() const { return m_width; }
    void SetWidth(int width) { m_width = width; }

    bool Read(); // its children, when it reads on demand and hasn't yet
    bool GetIsRead() const { return m_read; }
    void _SetIsRead(bool read) { m_read = read; }

    virtual void _Create(TVirtualTree &) {} // a root is complete
    virtual bool InternalRead(const QVariant & /*param*/) { return true; }
    virtual bool CanFocus() const { return true; }
    virtual bool CanExecute(int /*flags*/, const QVariant & /*params*/) { return true; }
    virtual bool CanExpand(TExpandMode mode);

protected:
    TVirtualTree *model() const override { return m_owner; }

private:
    friend TVirtualTree;
    friend TstCustomVTree;
    void link(TVNode *before); // none: as the last
    void unlink();

    TVirtualTree *m_owner;
    TVNode *m_parent = nullptr, *m_first = nullptr, *m_last = nullptr, *m_next = nullptr, *m_previous = nullptr;
    zqStSkinTree::TNode *m_item = nullptr; // in the control
    int m_count = 0, m_height = 0, m_width = 0;
    quint32 m_state = 0;
    bool m_read = false;
};

// A cell of a row. The row itself is column 0. One that has several columns is drawn in the first of them that is visible.
class TSubVNode : public TDrawItem
{
public:
    TSubVNode(TBaseVNode *row, QList<int> columns);
    TSubVNode(TBaseVNode *row, int column) : TSubVNode(row, QList<int>{column}) {}
    ~TSubVNode() override;

    TBaseVNode *GetOwner() const { return m_row; }
    const QList<int> &GetColumns() const { return m_columns; }
    int GetMinIDColumn() const { return m_columns.value(0, -1); }

protected:
    TVirtualTree *model() const override;

private:
    TBaseVNode *m_row;
    QList<int> m_columns; // ascending
};

// A row with cells.
class TBaseVNode : public TVNode
{
public:
    using TVNode::TVNode;
    ~TBaseVNode() override;

    TSubVNode *GetSubVNode(int column) const;
    TSubVNode *GetFirstSubNode() const { return GetNextSubNode(nullptr); }
    TSubVNode *GetNextSubNode(const TSubVNode *cell) const;
    TSubVNode *GetFocusedSubNode() const { return m_focused; } // none in the first column
    void SetFocusedSubNode(TSubVNode *cell) { m_focused = cell; }
    bool GetRowSelect() const { return m_rowSelect; } // then none of its cells gets the focus
    void SetRowSelect(bool whole) { m_rowSelect = whole; }

    virtual void MouseDblClick() {} // or Enter
    virtual void MouseDown() {}
    virtual void MouseUp() {}

private:
    friend TSubVNode;
    std::vector<TSubVNode *> m_cells;
    TSubVNode *m_focused = nullptr;
    bool m_rowSelect = false;
};

// The control follows changes with the next event, or at the last EndUpdate().
class TVirtualTree
{
public:
    TVirtualTree() = default;
    TVirtualTree(const TVirtualTree &) = delete;
    TVirtualTree &operator=(const TVirtualTree &) = delete;
    virtual ~TVirtualTree();

    template<class Node, class... Arguments>
    Node *CreateRoot(Arguments &&...arguments) // in place of the one that it had
    {
        const auto root = new Node(*this, std::forward<Arguments>(arguments)...);
        _SetRoot(root);
        root->_Create(*this);
        return root;
    }
    TVNode *GetRoot() const { return m_root; }
    void _SetRoot(TVNode *root);
    void Clear() { _SetRoot(nullptr); }

    TVNode *GetFocusedNode() const { return m_focused; }
    void SetFocusedNode(TVNode *node);
    TstCustomVTree *GetSTTree() const { return m_control; }
    void SetSTTree(TstCustomVTree *control); // the same as its SetVT(); either of the two may be deleted first

    void BeginUpdate();
    void EndUpdate();
    void Lock(); // a counted batch of changes, of which OnChangeNode tells
    void UnLock();
    bool Expand(TVNode *node, TExpandMode mode);
    bool Refresh(TVNode *node); // reads it again, with the parameter true
    void Check(TVNode *node, TCheckAction action);
    virtual void VNodeErrorEvent(TVNode *node, int code, const QString &text); // a message box, when errors are shown
    void SetShowError(bool show) { m_showError = show; }
    // The node's children by Compare: the higher group first in both directions.
    void Sort(TVNode *node, bool recursive, zqStSkinTree::TSortType direction);

    std::shared_ptr<core::ImageList> Images;
    std::function<int(TVNode &a, TVNode &b, int &groupA, int &groupB)> Compare;
    std::function<void(TVirtualTree &tree, TVNode *node, int value, int flags)> OnChangeNode;

protected:
    virtual void _InternalFocusedNode(TVNode *node); // each change of the focus

private:
    friend TDrawItem;
    friend TVNode;
    friend TSubVNode;
    friend TstCustomVTree;
    void tell(TVNode *node, int flags);
    bool read(TVNode &node, const QVariant &param);
    void repaint();
    void restructured();

    TVNode *m_root = nullptr, *m_focused = nullptr;
    TstCustomVTree *m_control = nullptr;
    int m_updates = 0, m_locks = 0;
    bool m_showError = false;
};

} // namespace zqStSkinBaseControl

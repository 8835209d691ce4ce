#pragma once
// Shows a model of nodes (uVNodes.h) as a TTree, whose look, keys, header and exports it has. A tree table may be bound to it
// in the model's place.
//
//     const auto tree = new TstVTree;
//     tree->GetTitles(0).AddColumn(tr("Keyword"), 200).SetAutoSize(1);
//     tree->OnCompare = [](int column, TVNode &a, TVNode &b, int &, int &) { return … };
//     tree->SetVT(model.get());
#include "zqStSkinBaseControl/uVNodes.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace zqStSkinBaseControl {

using zqStSkinTree::TSortType;

// What is read includes what the user has changed in the header.
class TstColumn
{
public:
    QString GetCaption() const { return m_look.caption; }
    void SetCaption(const QString &caption);
    int GetWidth() const { return m_look.width; }
    void SetWidth(int width); // at least 10
    bool GetVisible() const { return m_look.visible; }
    void SetVisible(bool visible);
    TSortType GetSort() const { return m_sort; }
    void SetSort(int direction); // 0 none, 1 ascending, 2 descending; sorts by this column alone
    bool GetSortInvert() const { return m_look.descendingFirst; }
    void SetSortInvert(bool invert); // the first click sorts descending
    int GetAutoSize() const { return m_look.stretch; }
    void SetAutoSize(int mode); // not 0: takes the free width
    bool GetTranslate() const { return m_look.translate; }
    void SetTranslate(bool translate); // exports translate the caption
    void SetAlign(Qt::Alignment align);

private:
    friend class TstTitle;
    friend TstCustomVTree;
    explicit TstColumn(TstCustomVTree &tree) : m_tree(tree) {}

    TstCustomVTree &m_tree;
    zqStSkinTree::TColumn m_look;
    TSortType m_sort = zqStSkinTree::stNone;
};

class TstTitle
{
public:
    int GetColumnCount() const { return int(m_columns.size()); }
    TstColumn &GetColumns(int index) const; // an Exception when there is none
    TstColumn &AddColumn(const QString &caption, int width);
    void DeleteColumn(int index);
    void UpdateWidth(); // shows changed columns now

private:
    friend TstColumn;
    friend TstCustomVTree;
    explicit TstTitle(TstCustomVTree &tree) : m_tree(tree) {}

    TstCustomVTree &m_tree;
    std::vector<std::unique_ptr<TstColumn>> m_columns;
};

class TstCustomVTree : public zqStSkinTree::TTree
{
    Q_OBJECT

public:
    explicit TstCustomVTree(QWidget *parent = nullptr);
    ~TstCustomVTree() override;

    TVirtualTree *GetVT() const { return m_model; }
    void SetVT(TVirtualTree *model); // which stays the caller's
    TstTitle &GetTitles(int /*row*/ = 0) { return m_title; }

    // Changes of nodes and columns are shown with the next event, at the last EndUpdate(), or by UpdateTree().
    void BeginUpdate() { ++m_updates; }
    void EndUpdate();
    void SetRequestUpdate();
    void UpdateTree();
    void UpdateVNode(TVNode *node);
    void Resort();

    int GetAbsPosX() const;
    int GetAbsPosY() const;
    void SetAbsPosX(int position);
    void SetAbsPosY(int position);
    void SetShowButtons(bool show) { setRootIsDecorated(show); }

    TVNode *NodeOf(const zqStSkinTree::TNode *item) const; // for TTree's signals and the exports' callbacks

    // Without it rows are sorted by what their cells show. The higher group stands first in both directions.
    std::function<int(int column, TVNode &a, TVNode &b, int &groupA, int &groupB)> OnCompare;
    std::function<void(bool &canSort)> OnCanSort;

Q_SIGNALS:
    void OnChangeNode(zqStSkinBaseControl::TVNode *node, int flags); // TChangeFlags
    // No cell in the first column. Enter is a double click.
    void OnNodeMouseClick(zqStSkinBaseControl::TVNode *node, zqStSkinBaseControl::TSubVNode *cell);
    void OnNodeMouseDblClick(zqStSkinBaseControl::TVNode *node, zqStSkinBaseControl::TSubVNode *cell);

protected:
    void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
    bool openRow(zqStSkinTree::TNode *item, int column) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    friend TstColumn;
    friend TstTitle;
    friend TVirtualTree;
    friend TVNode;
    void updateUnlessHeld();
    void changeColumn();
    void showColumns();
    void showNode(TVNode &node, zqStSkinTree::TNode &parent);
    void showChildren(TVNode &node, zqStSkinTree::TNode &item);
    void showOrder();
    void showFocus();
    void drop(TVNode &node);
    void takeHeader();
    void takeOrder(TVNode &node, const zqStSkinTree::TNode &item);
    void useCompare();
    void fill(const zqStSkinTree::TNode &item, int column, TCell &cell) const;
    void takeExpanded(const QModelIndex &index, TExpandMode mode);
    void takeClick(const QModelIndex &index, bool twice);
    TVNode *nodeAt(const QModelIndex &index) const;
    TSubVNode *cellAt(const QModelIndex &index) const;

    TVirtualTree *m_model = nullptr;
    TstTitle m_title{*this};
    int m_updates = 0;
    std::vector<zqStSkinTree::TNode *> m_dropped; // items whose nodes are gone or hidden
    QHash<const zqStSkinTree::TNode *, int> m_places; // the model's order, where the items have another
    std::optional<int> m_wantedX, m_wantedY;
    bool m_requested = false, m_showing = false;
    bool m_lent = false; // to a tree table, until the next model comes
    bool m_columnsChanged = false, m_columnsMoved = false;
};

class TstVTree : public TstCustomVTree
{
public:
    using TstCustomVTree::TstCustomVTree;
};

} // namespace zqStSkinBaseControl

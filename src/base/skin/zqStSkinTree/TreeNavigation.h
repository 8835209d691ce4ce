#pragma once
// For a tree that has a say in where the user goes, or whose rows count only together.
//
//     auto *navigation = new TTreeNavigation(*tree); // the tree's from now on
//     navigation->OnNodeCanFocus = [this](const TNode &) { return saveEditedRow(); };
//     navigation->OwnsGroup = [](const TNode &row) { return row.level() == 1; };
//
// It takes the place of the tree's selection model, so it is made before anything is connected to that. Rules that never change
// need none: see TNode::setCanFocus() and QTreeView::setItemsExpandable().
#include "zqStSkinTree/TreeCtrl.h"

namespace zqStSkinTree {

class TTreeNavigation : public QItemSelectionModel
{
public:
    explicit TTreeNavigation(TTree &tree);

    // After a no all stays as it was.
    std::function<bool(const TNode &row)> OnNodeCanFocus, OnNodeCanExpand, OnNodeCanCollapse;
    // Such a row and all below it are a group: they are selected together, the row takes the focus for them, and Up and Down go
    // from group to group.
    std::function<bool(const TNode &row)> OwnsGroup;
    TNode *OwnerOf(TNode *row) const; // the row itself when it is in no group

    void setCurrentIndex(const QModelIndex &index, SelectionFlags command) override;
    using QItemSelectionModel::select;
    void select(const QItemSelection &selection, SelectionFlags command) override;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void opened(const QModelIndex &index, bool open);

    TTree &m_tree;
    QPersistentModelIndex m_refused; // the view goes on to select it
};

} // namespace zqStSkinTree

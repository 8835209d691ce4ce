#pragma once
// A table in which every cell may have a tree of its own below it. A row is as high as its longest open one.
//
//     auto *cells = new TCellTrees(*tree); // the tree's from now on, and alone to fill it
//     cells->add({{{.text = "Fennick"}}, {{.text = "Rankings"}, {{{.text = "Daily"}}, {{.text = "Weekly"}}}}});
//
// A click opens and closes a cell; + and - do so with all cells of a line.
#include "zqStSkinTree/TreeCtrl.h"
#include <deque>

namespace zqStSkinTree {

struct TCellNode
{
    TCell cell;
    std::vector<TCellNode> children = {};
    bool open = true;
};

class TCellTrees : public QObject
{
public:
    explicit TCellTrees(TTree &tree);

    void add(std::vector<TCellNode> cells); // a row, by column
    void clear();
    TCellNode *at(const TNode &line, int column); // none where the column has ended

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void show(TNode &first);

    TTree &m_tree;
    std::deque<std::vector<TCellNode>> m_rows;
};

} // namespace zqStSkinTree

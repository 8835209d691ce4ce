#pragma once
// The tree, list and table of every tool: a QTreeView in the suite's look, with rows of its own.
//
//     const auto tree = new TTree;
//     tree->setColumns({
//         {.caption = tr("Keyword"), .stretch = true},
//         {.caption = tr("Searches"), .width = 100, .align = Qt::AlignRight, .sum = true},
//     });
//     TNode *engine = tree->add({"Google"});
//     engine->add({"touring bikes", 9900});
//     engine->add({TCell{.text = "bike panniers", .pictures = {icon("main/warnings")}, .style = "red"}, 8100});
//     engine->setOpen(true);
//
// Or without any copy of the tool's data, which is the way for many rows: columns that fill their cells.
//
//     tree->setColumns({{.caption = tr("URL"), .fill = [](const TNode &row, TCell &cell) { cell.text = pages[row.data].url; }}});
//     tree->addRows(int(pages.size())); // row.data is the index; tree->Items().update() after changes
//
// Rows with children are groups: bold, with their sums. Sorting, columns and their menu, tool tips of cut cells and keys need no
// code. All else is QTreeView's: setSelectionMode(), expandAll(), setHeaderHidden(), setIndentation(0). Main thread only.
#include "zqStSkinTree/uTreeHeader.h"
#include <QPointer>
#include <QTreeView>

class QLabel;
class QMenu;

namespace zqStSkinTree {

class TTree : public QTreeView
{
    Q_OBJECT

public:
    explicit TTree(QWidget *parent = nullptr);
    ~TTree() override;

    void setColumns(std::vector<TColumn> columns); // removes the rows' sorting, not the rows
    void changeColumns(std::vector<TColumn> columns); // the same, but focus, selection and scroll position stay
    TBaseVirtualTree &Items() const { return *m_items; } // sorts, filters, removes many rows
    TCustomHeader &Header() const { return *m_header; }

    TNode *Root() const { return m_items->root(); }
    TNode *add(const QVariantList &values = {}, qintptr data = 0) { return Root()->add(values, data); }
    void addRows(int count) { Root()->addRows(count); }
    void Clear() { Root()->clear(); }

    TNode *GetNodeFocused() const; // none when none is
    void SetNodeFocused(TNode *node); // opens those above it and scrolls there
    std::vector<TNode *> getSelected() const; // in their order on the screen
    void expandAll();
    void selectAll() override;
    void setSelected(const std::vector<TNode *> &nodes);
    using QTreeView::edit;

    void Sort(int column, TSortType type = stASC) { m_header->setSortColumn(column, type); }
    // A check mark in each row; a group's is that of its rows. With radio buttons, which groups
    // don't have, the tool unchecks the other rows itself.
    void setChecks(bool checks, bool asRadios = false) { m_items->setChecks(checks, asRadios); }
    std::vector<TNode *> checkedWith(TNode *row) const; // for a listener of check marks: the space bar is meant for all selected rows
    void repaintCells(); // shows what has changed in the tool's data, at no cost for the rows that aren't on the screen
    void setRowAutoHeight(bool grow); // rows take the height of their cells: for some thousands
    void setEmptyText(const QString &html); // while there are no rows; a link in it raises OnEmptyLink
    void setNodePopupMenu(QMenu *menu) { m_menu = menu; } // for rows; elsewhere the tree's own context menu
    void closeWithRow(QMenu &menu); // one that opens: its commands aren't meant for the row that gets the focus when this one leaves

    // Rows and check marks that come and go while this lives are shown at its end, which is much faster.
    class TUpdate
    {
    public:
        explicit TUpdate(const TTree &tree) : m_items(tree.Items()) { m_items.beginUpdate(); }
        ~TUpdate() { m_items.endUpdate(); }
        TUpdate(const TUpdate &) = delete;
        TUpdate &operator=(const TUpdate &) = delete;

    private:
        TBaseVirtualTree &m_items;
    };

Q_SIGNALS:
    void OnNodeFocus(zqStSkinTree::TNode *node);      // none when the last one went
    void OnNodeTimedFocus(zqStSkinTree::TNode *node); // when it stays for a moment: for what takes time to show
    void OnNodeSelected();
    void OnNodeClick(zqStSkinTree::TNode *node, int column);
    void OnNodeDblClick(zqStSkinTree::TNode *node, int column); // or Enter, which without a listener presses a dialog's main button
    void OnNodeCheck(zqStSkinTree::TNode *node);
    void OnCellCheck(zqStSkinTree::TNode *node, int column, bool checked); // what the user wants of TCell::check
    void OnNodeEdited(zqStSkinTree::TNode *node, int column, const QVariant &value);
    void OnNodeActiveExecute(zqStSkinTree::TNode *node, int column, const QString &link); // web pages open by themselves
    void OnEmptyLink(const QString &link);
    void Claimed(); // raised by a tree table or node model that is about to fill it: the one that did so far lets go

protected:
    void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &row, const QEvent *event = nullptr) const override;
    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;
    void resizeEvent(QResizeEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void drawRow(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    bool edit(const QModelIndex &cell, EditTrigger trigger, QEvent *event) override;
    void openMenu(QMenu &menu, const QContextMenuEvent &event);
    virtual bool openRow(TNode *row, int column); // tells of a double click or Enter; false: nobody listens

private:
    friend class TTreeDraw;
    void execute(const QModelIndex &index, const QString &link);
    void tellFocus();
    QModelIndex inSight(const QModelIndex &row) const;
    void deselectHidden();
    QStringList focusedTexts() const;
    void openNew(const TNode &parent, int first);
    QModelIndex editableCell(const QModelIndex &row, int place, int step) const;

    TBaseVirtualTree *m_items;
    class TTreeDraw *m_draw;
    TCustomHeader *m_header;
    QLabel *m_empty = nullptr;
    QMenu *m_menu = nullptr;
    QPointer<QWidget> m_opened;
    QStringList m_openedFor;
    QTimer m_calm;
    TNode *m_told = nullptr;
    QList<std::pair<QPersistentModelIndex, int>> m_focusAt; // the group and the place in it: of the focused row, its group and so on
    std::vector<const TNode *> m_aboveFocus;                // the rows above the focused one in its group
    bool m_onLink = false, m_checksByKey = false;
};

} // namespace zqStSkinTree

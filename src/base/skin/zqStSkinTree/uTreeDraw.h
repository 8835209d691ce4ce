/*
 * Joins the zqStSkins drawing to Qt's item views: a delegate that a view calls to paint, measure
 * and edit cells and to handle their events, and a slice painter outside the class that header
 * captions use too. The delegate keeps no cell data, only a reference to its tree.
 */
#pragma once
// Draws the cells of a TTree, and answers clicks on their check marks and links.
#include "zqStSkinTree/uBaseVirtualTree.h"
#include "zqStSkins/uSkinTypes.h"
#include <QStyledItemDelegate>

namespace zqStSkinTree {

class TTree;

// Docks them in the rectangle; what has no room there is cut.
void DrawCellSlices(QPainter &painter, const QRect &rect, const zqStSkins::TSlices &slices, const zqStSkins::TDrawState &state);

class TTreeDraw : public QStyledItemDelegate
{
public:
    explicit TTreeDraw(TTree &tree);

    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    bool editorEvent(QEvent *event, QAbstractItemModel *model, const QStyleOptionViewItem &option,
        const QModelIndex &index) override;
    bool eventFilter(QObject *object, QEvent *event) override;
    bool helpEvent(QHelpEvent *event, QAbstractItemView *view, const QStyleOptionViewItem &option,
        const QModelIndex &index) override;
    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    void setEditorData(QWidget *editor, const QModelIndex &index) const override;
    void setModelData(QWidget *editor, QAbstractItemModel *model, const QModelIndex &index) const override;
    void updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option, const QModelIndex &index) const override;

    QString linkAt(const QPoint &point) const; // of the tree's viewport

private:
    // Only declared here, so its members can change without recompiling the files that include
    // this header.
    struct Parts;
    // The state comes by value, so changes to it stay inside, while parts is shared with the
    // caller.
    void drawText(QPainter &painter, Parts &parts, zqStSkins::TDrawState state, bool hot) const;
    bool toggle(const QModelIndex &index);
    bool isUnderMouse(const QRect &rect) const;
    QRect cellRect(const QRect &rect, const QModelIndex &index) const;

    // Not owned; the tree must live for as long as the delegate uses it.
    TTree &m_tree;
};

} // namespace zqStSkinTree

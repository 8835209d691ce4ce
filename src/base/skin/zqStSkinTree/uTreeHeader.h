#pragma once
// The column header of a TTree: sorts with a click, with Ctrl by several columns; moves, sizes and hides columns. By keyboard, Up
// leads here from the first row, and Space clicks.
#include "zqStSkinTree/uBaseVirtualTree.h"
#include <QHeaderView>
#include <QTimer>

namespace zqStSkinTree {

class TCustomHeader : public QHeaderView
{
    Q_OBJECT

public:
    struct TPlace
    {
        int column;
        int width; // 0 leaves it as it is
        bool visible;
    };

    TCustomHeader(TBaseVirtualTree &items, QWidget *parent);

    // Where the user's widths, places, hidden columns and sorting are kept, as a value of the registry. They return
    // with TTree::setColumns(), or now when there are columns.
    void setSettingsPath(const QString &key, const QString &name = "Columns");
    void setSorted(bool sorted) { setSectionsClickable(sorted); } // whether a click sorts; it does at first
    void setSortKeys(int count) { m_sortKeys = size_t(qMax(1, count)); } // how many Ctrl+click may combine; all at first
    std::function<void(bool &canSort)> OnCanSort; // may refuse a click
    void arrange(const std::vector<TPlace> &places); // from left to right; for who keeps the layout elsewhere

    void setSortColumn(int column, TSortType type, bool replace = true);
    TSortType getSortColumn(int column) const { return m_items.sortOf(column); }
    std::vector<int> getSortIndexs() const;
    std::vector<TSortType> getSortTypes() const;
    QString getOrders() const; // the place of each column: "0,2,1,"
    void setOrders(const QString &orders);
    bool takesKeys() const { return isVisible() && sectionsClickable(); }

Q_SIGNALS:
    void Adjusted(); // a width, a place, what is hidden or the sorting; not by new columns or arrange()

protected:
    void paintSection(QPainter *painter, const QRect &rect, int column) const override;
    void initStyleOptionForIndex(QStyleOptionHeader *option, int column) const override;
    QSize sectionSizeFromContents(int column) const override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    friend class TTree;
    void takeColumns();
    void clicked(int column);
    void adjusted();
    TCell captionOf(int column) const;
    void fill();
    void sized(int column, int before, int now);
    void store(); // what hasn't been since the last change
    void write() const;
    void restore();
    const TColumn &column(int logical) const { return m_items.columns()[size_t(logical)]; }
    QString nameOf(int logical) const;

    TBaseVirtualTree &m_items;
    std::vector<double> m_shares; // of the columns that stretch
    QString m_key, m_name;
    QTimer m_store;
    size_t m_sortKeys = SIZE_MAX;
    int m_marked = 0; // has the keyboard
    bool m_adjusting = false;
};

} // namespace zqStSkinTree

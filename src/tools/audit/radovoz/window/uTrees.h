#pragma once
// The lists of pages in the audit's window. Their rows are copies, so drawing never waits for the store.
#include "radovoz/Site.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace radovoz {

QString WindowKey(); // of the registry: what the windows of all projects remember

// These texts are as the details pane shows them.
QString DateText(const TPage &page);
QString MetaText(const TPage &page, QStringView name);

struct TPageRow
{
    TPage page{};                 // without an ID: the row that stands for all the others
    int errors = 0, warnings = 0; // Totals; of Messages the one that it is
    QString message{};
};
QList<TPageRow> RowsOf(const IRadovozStorage &storage, const QList<int> &pages);

// Rows have a mark for the next scan, and a menu to mark and copy them.
class TResultTree : public zqStSkinTree::TTree
{
    Q_OBJECT

public:
    enum Shape { Status, Slow, Active, Totals, Messages, Sizes, Links, FileLinks }; // its columns

    explicit TResultTree(TSite &site);

    // With a caption, a row that stands for all comes first.
    void Fill(Shape shape, QList<TPageRow> rows, const QString &caption = {});
    int FocusedPage() const; // -1: none, or the row for all
    bool FocusPage(int page); // false: it isn't here
    void FocusFirst();

Q_SIGNALS:
    void MarksChanged();
    void ScanMarkedWanted();
    void FullPathsWanted(bool full);

protected:
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    using TNode = zqStSkinTree::TNode;
    const TPageRow &rowOf(const TNode &node) const { return m_rows[node.data]; }
    bool isLeftList() const { return m_shape == Status || m_shape == Slow || m_shape == Active; }
    std::vector<zqStSkinTree::TColumn> columnsOf(Shape shape);
    void takeShape(Shape shape);
    int compareLeft(const TPage &a, const TPage &b, int column) const;
    void mark(std::span<TNode *const> nodes, bool marked);
    void copyRows() const;
    void copyAddresses() const;

    TSite &m_site;
    std::optional<Shape> m_shape;
    QList<TPageRow> m_rows;
    QString m_caption;
    QAction *m_copy;
};

// What a running scan has come across; at first only the errors.
class TScanTree : public zqStSkinTree::TTree
{
public:
    explicit TScanTree(const TSite &site);

    void Take(const QList<TScanRow> &rows); // new and changed ones
    void Forget();
    void ShowAll(bool all);

private:
    bool m_showsAll = false;
    QList<TScanRow> m_rows;
    QHash<int, qsizetype> m_placeOf;
};

} // namespace radovoz

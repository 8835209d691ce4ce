#pragma once
// One table of a report, with a bar before each figure.
#include "Statcore/ReportTable.h"
#include "Statcore/StatDataModule.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace Pomvia {

class TReportTree : public zqStSkinTree::TTree
{
public:
    TReportTree(Statcore::TStatDataModule &data, int number); // 1 or 2

    std::function<void(const QString &parameters)> OnReportLink;
    std::function<void(Statcore::TPeriod period, QDate date)> OnTimeStep;
    std::function<void()> OnResetOrder;
    QList<QColor> Palette; // of the chart's series

    // The columns are as wide and as sorted as the user has left that report's columns.
    void Show(const Statcore::TOneReport &report, const Statcore::TReportTable &table, bool keepScrolled);
    void Forget(); // and stores that
    void ResetOrder() { showRows({}); }
    QByteArray AsCsv() const;

protected:
    void drawRow(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;

private:
    using TNode = zqStSkinTree::TNode;
    void showRows(const std::vector<zqStSkinTree::TSort> &sorts);
    void fill(int row, int column, zqStSkinTree::TCell &cell) const;
    QString linkOf(int row, int column) const;
    void follow(int row, int column);
    void copy() const;
    void drawBar(QPainter &painter, QRect cell, int row, int column) const;

    Statcore::TStatDataModule &m_data;
    const int m_number;
    std::optional<int> m_report; // none while it shows nothing
    Statcore::TReportTable m_table;
    QList<int> m_figureWidths; // of each column's widest
    QPoint m_scrolled;
};

} // namespace Pomvia

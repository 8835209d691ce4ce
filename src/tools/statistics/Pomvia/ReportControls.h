#pragma once
// The line above a report: its batches, ratios and transactions, and whether it shows a table or a chart.
#include "Statcore/StatView.h"
#include <QWidget>

class QActionGroup;
class QComboBox;
class QMenu;
class QPushButton;
class QToolButton;

namespace zqStSkinCtrls {
class ViewSwitch;
}

namespace Pomvia {

// Its controls change the view's configuration, and then tell so.
class TReportControls : public QWidget
{
public:
    TReportControls(Statcore::TStatView &view, QWidget *history);

    std::function<void()> OnOtherData, OnOtherAreas, OnOtherChart, OnCampaigns;

    void Show(const Statcore::TShownReport *shown); // none while there is no report

private:
    QWidget *makeBatchPanel();
    QMenu *makeChartMenu();
    void showBatches(const Statcore::TShownReport *shown);
    void fillBatchMenu();
    void selectBatch(int batch);
    void switchAreas();

    Statcore::TStatView &m_view;
    QWidget *m_batchPanel, *m_ratioPanel, *m_transactionPanel;
    QPushButton *m_campaigns, *m_selectBatch;
    QToolButton *m_first, *m_previous, *m_next, *m_last, *m_table, *m_chart, *m_chartKind;
    zqStSkinCtrls::ViewSwitch *m_ratios;
    QComboBox *m_transactions;
    QActionGroup *m_kinds;
    int m_batchCount = 1, m_batchSize = 1;
};

} // namespace Pomvia

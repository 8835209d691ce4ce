#pragma once
// The middle of a report page or a history dialog: its table with a chart below, or in their place a page that says why not.
#include "XSvxPack/SvxCharts.h"
#include "zqStSkinBaseControl/uVTree.h"
#include <QStackedWidget>

class QSplitter;

namespace jxaddctl {
class TJXHTMLViewer;
}

namespace JXSEBaseDlg {

struct TViewState
{
    bool ShowTree = true, ShowChart = false;
    int ChartHeight = 200;
};

class TReportView : public QStackedWidget
{
public:
    explicit TReportView(const QString &chartSettings); // "report" or "subreport": where the chart's own switches are kept

    zqStSkinBaseControl::TstVTree &Tree() const { return *m_tree; }
    XSvxPack::TXSvxVisualChart *Chart() const { return m_chart; } // none before ChartCreate()
    void ChartCreate();
    void BuildChart(const std::function<void(PlotwiseImpl::TXChart &)> &fill, bool animate); // it is empty before

    // "Table" and "Chart", for the owner's bar; hidden without a chart. An owner whose charts stand in the tree may show them.
    QWidget *Switches() const { return m_switches; }
    TViewState State() const;
    void SetState(const TViewState &state); // one of the two always shows

    void ShowPage(const QString &file); // below the program folder
    void ShowReport() { setCurrentIndex(0); }
    bool ShowsReport() const { return currentIndex() == 0; }

    // The tree's menu, which begins with "Open this URL in browser".
    QMenu &Menu() const { return *m_menu; }
    std::function<QString()> OnGetURL; // of the focused row; without it the link of its cells

private:
    QString focusedUrl() const;

    const QString m_chartSettings;
    zqStSkinBaseControl::TstVTree *m_tree;
    XSvxPack::TXSvxVisualChart *m_chart = nullptr;
    QSplitter *m_splitter;
    jxaddctl::TJXHTMLViewer *m_page;
    QToolButton *m_showTree, *m_showChart;
    QWidget *m_switches;
    QMenu *m_menu;
    int m_chartHeight = 200;
};

} // namespace JXSEBaseDlg

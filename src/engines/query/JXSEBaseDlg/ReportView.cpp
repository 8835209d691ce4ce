/*
 * Shows a report as a table with an optional chart below, or an HTML page in their place. The
 * chart is made on first use, and from then on its switches are visible. Clicks on them, and the
 * owner's stored settings, go through SetState(), which decides what is visible and divides the
 * height. The height of the chart is remembered in m_chartHeight, so it outlasts a hidden chart.
 */
#include "JXSEBaseDlg/ReportView.h"
#include "JXSEBaseDlg/SummaryInfo.h"
#include "JXSECmn/Frames.h"
#include "jxaddctl/JXHtmlViewUnit.h"
#include "platform/system/Application.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QMenu>

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace JXSEBaseDlg {

constexpr int LeastTreeHeight = 100;

static QToolButton *toggle(const QString &text, const QString &hint, const QString &picture)
{
    QToolButton *made = toolButton(picture, hint);
    made->setText(text);
    made->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    made->setCheckable(true);
    return made;
}

TReportView::TReportView(const QString &chartSettings)
    : m_chartSettings(chartSettings), m_tree(named("Report", new zqStSkinBaseControl::TstVTree)), m_splitter(named("ChartSplitter", split(Qt::Vertical, {m_tree}))),
      m_page(named("NoDataHTMLViewer", new jxaddctl::TJXHTMLViewer)),
      m_showTree(named("btnTable", toggle(tr("Table"), tr("Show/hide table"), "main/view-table"))),
      m_showChart(named("btnChart", toggle(tr("Chart"), tr("Show/hide chart"), "main/view-chart"))),
      m_switches(panel(fill(row({m_showTree, m_showChart})))), m_menu(named("mnReport", new QMenu(this)))
{
    addWidget(m_splitter);
    addWidget(m_page);
    m_tree->setFrameShape(QFrame::NoFrame);
    m_page->setFrameShape(QFrame::NoFrame);
    m_tree->setMinimumHeight(LeastTreeHeight);
    m_tree->setNodePopupMenu(m_menu);
    m_tree->setItemsExpandable(false); // a double click opens the history
    m_tree->setRootIsDecorated(false);
    m_splitter->setChildrenCollapsible(false);
    m_splitter->setStretchFactor(0, 1);
    m_switches->layout()->setSpacing(4);
    m_switches->hide();
    m_showTree->setChecked(true);

    // Switching the table off switches the chart on, so the click takes effect even when the chart
    // was hidden.
    connect(m_showTree, &QToolButton::clicked, this, [this](bool on) { SetState({on, !on || m_showChart->isChecked(), m_chartHeight}); });
    // The button has already changed when this runs, so State() holds the new wish. If that leaves
    // neither of the two, SetState() brings the table back.
    connect(m_showChart, &QToolButton::clicked, this, [this] { SetState(State()); });
    // Without a chart the splitter has one widget and no handle to drag, so m_chart is set here.
    connect(m_splitter, &QSplitter::splitterMoved, this, [this] { m_chartHeight = m_chart->height(); });
    QAction *open = named("aOpenUrl", m_menu->addAction(tr("Open this URL in browser"), this, [this] {
        if (const QString url = focusedUrl(); IsWebAddress(url))
            zqHtmlPreview::OpenLink(url);
    }));
    connect(m_menu, &QMenu::aboutToShow, this, [this, open] { open->setEnabled(IsWebAddress(focusedUrl())); });
}

QString TReportView::focusedUrl() const
{
    if (OnGetURL)
        return OnGetURL();
    const TNode *row = m_tree->GetNodeFocused();
    if (!row)
        return {};
    // The link under the cursor goes first, then the first web address from the left. The result
    // may still be no web address, which is why both users of it check again.
    QString url = m_tree->Items().cell(*row, m_tree->currentIndex().column()).link;
    for (int column = 0; column < m_tree->Header().count() && !IsWebAddress(url); ++column)
        url = m_tree->Items().cell(*row, column).link;
    return url;
}

void TReportView::ChartCreate()
{
    if (m_chart)
        return;
    m_chart = named("Chart", new XSvxPack::TXSvxVisualChart);
    m_splitter->addWidget(m_chart);
    m_chart->setContextMenuPolicy(Qt::ActionsContextMenu);
    m_chart->addAction(tr("Copy to clipboard"), this, [this] { m_chart->GraphicExporter("PNG").CopyToClipboard(); });
    connect(m_chart, &XSvxPack::TXSvxVisualChart::SwitchClicked, this,
            [this](int which) { JXSECmn::ChartSaveCfg(*m_chart, m_chartSettings, which); });
    m_chart->OnAfterApplying = [this] { JXSECmn::ChartLoadCfg(*m_chart, m_chartSettings); };
    // This must precede SetState(), which takes hidden switches to mean that there is no chart to
    // show.
    m_switches->show();
    SetState(State());
}

void TReportView::BuildChart(const std::function<void(PlotwiseImpl::TXChart &)> &fill, bool animate)
{
    ChartCreate();
    // The animation stops before the chart that it runs on is emptied and filled again.
    m_chart->StopAnimation();
    m_chart->Chart().Clear();
    fill(m_chart->Chart());
    m_chart->ApplySettings();
    JXSECmn::ChartLoadCfg(*m_chart, m_chartSettings);
    m_chart->SetAutoChanging(true);
    if (animate && m_chart->isVisible())
        m_chart->CheckAnimation();
}

TViewState TReportView::State() const
{
    return {m_showTree->isChecked(), m_showChart->isChecked(), m_chartHeight};
}

void TReportView::SetState(const TViewState &state)
{
    // isHidden() asks whether the switches were hidden on purpose, not whether they are on the
    // screen, so a state can be set before the window shows.
    const bool chart = state.ShowChart && !m_switches->isHidden(), tree = state.ShowTree || !chart;
    m_chartHeight = state.ChartHeight;
    m_showTree->setChecked(tree);
    // The button keeps the wish even while no chart can show; ChartCreate() applies it later
    // through State().
    m_showChart->setChecked(state.ShowChart);
    if (!m_chart)
        return;
    m_tree->setVisible(tree);
    m_chart->StopAnimation();
    m_chart->setVisible(chart);
    // With a height of 600, a chart of 200 and a handle of 5 the tree gets 395. With a height of
    // 250 only 45 would be left, so it gets 100.
    if (tree && chart) // the tree takes what is left, also when the view grows
        m_splitter->setSizes({qMax(LeastTreeHeight, height() - m_chartHeight - m_splitter->handleWidth()), m_chartHeight});
}

void TReportView::ShowPage(const QString &file)
{
    m_page->JXLoadFromFile(platform::programFile(file));
    setCurrentIndex(1);
}

} // namespace JXSEBaseDlg

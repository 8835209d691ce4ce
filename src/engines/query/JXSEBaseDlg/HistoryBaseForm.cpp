/*
 * Carries what history dialogs have in common: the output commands, the view with tree and chart,
 * the change summary, the status line and the stored layout. A dialog adds its own controls with
 * SetControls, and Go runs it between restoring and storing the settings. For new contents,
 * ClearAndInitVT gives an empty root to fill, and CheckTreeReportState then shows the result. What
 * an output needs gathers in m_data along the way, and output() passes it to the owning window
 * unless the dialog makes its own report.
 */
#include "JXSEBaseDlg/HistoryBaseForm.h"
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/ReportOutput.h"
#include "JXSEBaseDlg/StoredSettings.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Projects.h"
#include "JXSEDlg/ReportNodes.h"
#include "JXSEDlg/TreeCommon.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/ReportHead.h"
#include "platform/system/Remember.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqdlgs/Dialogs.h"

using namespace PlotwiseImpl;
using namespace zqStSkinCtrls;

namespace JXSEBaseDlg {

THistoryBaseForm::THistoryBaseForm(JXSEIntf::IJXSEReportDataAction &window, const THistorySetup &setup)
    : QDialog(dynamic_cast<QWidget *>(&window)), m_window(window), m_setup(setup), m_view(new TReportView("subreport")), m_controls(column({})),
      m_summary(named("SummaryPanel", new TChangeSummaryFrame(setup.SummaryCaption.isEmpty() ? tr("Change summary:") : setup.SummaryCaption))),
      m_status(named("StatusBar", new QLabel))
{
    setWindowTitle(setup.Caption);
    setWindowFlag(Qt::WindowMaximizeButtonHint);
    // An invalid value leaves the property unset, so a setup with help context 0 gets none at all.
    setProperty("helpContext", setup.HelpContext ? QVariant(setup.HelpContext) : QVariant());
    const auto command = [this](const char *name, const QString &text, const QString &hint, const QString &picture, Output kind) {
        QToolButton *made = named(name, toolButton(picture, hint, [this, kind] { output(kind); }));
        made->setText(text);
        made->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        return made;
    };
    m_commands = named("ReportTBXToolbar", panel(fill(row({
        command("PrintAction", tr("Print"), tr("Print report"), "main/edit/print", Print),
        command("PreviewAction", tr("Preview"), tr("Report print preview"), "main/edit/preview", Preview),
        command("ExportAction", tr("Export"), tr("Export report"), "main/export", Export),
        command("EMailAction", tr("E-mail"), tr("E-mail report"), "main/mail-to", Mail)}))));
    m_commands->layout()->setSpacing(4);
    m_status->setTextFormat(Qt::PlainText);
    m_status->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // an address may be long
    // The status line and the Close button stay outside this panel, so they aren't greyed when it
    // is disabled.
    m_content = panel(column({row({m_commands, stretch, m_view->Switches()}), m_controls, grow(group({}, grow(m_view))), m_summary}));
    m_content->layout()->setContentsMargins(12, 8, 12, 8);
    setLayout(dialogLayout(nullptr, m_content, {grow(m_status), closeButton(this)}));
    setMinimumSize(640, 400);
    resize(760, 620);

    m_data.Tree = &m_view->Tree();
    m_data.Form = this;
    m_data.Caption = m_data.Title = setup.Caption;
    m_data.SummaryCaption = m_summary->Caption();
    m_data.PlainDescription = true;
    // done() reads this same state, so neither Close nor Esc ends the dialog until
    // OnUnLockInterface has enabled the panel again.
    m_data.OnLockInterface = [this] { m_content->setEnabled(false); };
    m_data.OnUnLockInterface = [this] { m_content->setEnabled(true); };
}

THistoryBaseForm::~THistoryBaseForm() = default;

void THistoryBaseForm::SetControls(QLayout *controls)
{
    m_controls->addLayout(controls);
}

void THistoryBaseForm::Go()
{
    // output() replaces the window's report data with that of this dialog, so the page's own data
    // is kept here and given back on leaving, also by an exception.
    const JXSEIntf::TMainReportData page = m_window.GetMainReportData();
    const auto giveBack = qScopeGuard([&] { m_window.SetMainReportData(page); });
    m_data.LastScanDate = page.LastScanDate;
    m_data.SelectorName = page.SelectorName;
    m_data.SelectorValue = page.SelectorValue;
    restoreSettings();
    exec();
    platform::attempt([this] { storeSettings(); });
}

void THistoryBaseForm::done(int result)
{
    if (m_content->isEnabled()) // else its report is being written
        QDialog::done(result);
}

// Runs before the dialog is shown. The size is set ahead of the maximised state, so that the
// window has a normal size to return to.
void THistoryBaseForm::restoreSettings()
{
    const TStoredSettings stored(m_setup.SettingsName);
    TViewState state{.ShowChart = true, .ChartHeight = 240};
    stored.Read("TibChartHeight", state.ChartHeight);
    stored.Read("ViewTableDataActionChecked", state.ShowTree);
    stored.Read("ViewChartActionChecked", state.ShowChart);
    QSize kept = size();
    stored.Read("FormWidth", kept.rwidth());
    stored.Read("FormHeight", kept.rheight());
    resize(kept);
    if (stored.Text("WindowState") == "Maximized")
        setWindowState(Qt::WindowMaximized);
    m_view->SetState(state);
    if (!m_setup.ColumnsName.isEmpty())
        JXSEDlg::SetTreeColumnsSettings(Tree(), JXSECmn::ReadDataStoreStr(m_setup.ColumnsName));
}

void THistoryBaseForm::storeSettings()
{
    const TViewState state = m_view->State();
    QVariantMap values{{"TibChartHeight", state.ChartHeight}, {"ViewTableDataActionChecked", state.ShowTree},
        {"ViewChartActionChecked", state.ShowChart}, {"WindowState", isMaximized() ? QVariant("Maximized") : QVariant()}};
    // A maximised window has the size of the screen, which would be useless as its normal size.
    if (!isMaximized())
        values.insert({{"FormWidth", width()}, {"FormHeight", height()}});
    TStoredSettings(m_setup.SettingsName).Write(values);
    if (!m_setup.ColumnsName.isEmpty())
        JXSECmn::WriteDataStoreStr(m_setup.ColumnsName, JXSEDlg::GetTreeColumnsSettings(Tree()));
}

JXSEDlg::TRootNode *THistoryBaseForm::ClearAndInitVT()
{
    // The tree must let go of the old model first, because the next line destroys it. Nodes from
    // an earlier call are gone after this, so a filler may keep no pointers to them.
    Tree().SetVT(nullptr);
    m_model = std::make_unique<zqStSkinBaseControl::TVirtualTree>();
    const auto root = m_model->CreateRoot<JXSEDlg::TRootNode>();
    Tree().SetVT(m_model.get());
    return root;
}

void THistoryBaseForm::CheckTreeReportState(const QString &status, const TChangeSummary &summary, const TKindCounts &kinds,
    const QString &description)
{
    // The nodes were added after the tree got its model, so it is told of them here, before it is
    // asked whether it has data.
    if (m_model)
        Tree().UpdateTree();
    const bool hasData = JXSEDlg::CheckReportTreeData(Tree());
    if (hasData)
        m_view->ShowReport();
    else
        m_view->ShowPage(m_setup.NoDataPage);
    // Without data there is nothing to print or to switch between, and the view shows the page
    // named by the setup instead.
    m_commands->setEnabled(hasData);
    m_view->Switches()->setEnabled(hasData);
    styled(hasData ? "gray_text" : "red", m_status)->setText(hasData ? status : m_setup.NoDataStatus);
    m_summary->Show(summary, kinds);
    m_summary->setVisible(!m_summary->IsEmpty());
    m_data.Summary = summary;
    // The status is plain text and is escaped when it stands in for the description, which is
    // passed on as it is.
    m_data.Description = description.isEmpty() ? status.toHtmlEscaped() : description;
}

// Tries three ways in turn: a report from CreateJXReport does the whole job itself; otherwise
// files from CreateReportFiles go to GenerateReport; if there are none either, the window writes
// the report from the data it was just given.
void THistoryBaseForm::output(Output kind)
{
    if (const auto report = query<jxReport::IjxReport>(CreateJXReport())) {
        jxReport::AddFact(*report->GetData()->Params(), "Last scanning on:", m_data.LastScanDate);
        if (kind == Mail)
            return report->Mail({.format = jxReport::IreportRendererMHT::iid});
        return kind == Print ? report->Print() : kind == Preview ? report->Preview() : report->Export();
    }
    // Fetched at the last moment, so the output has the chart that is in the view now.
    m_data.Chart = m_view->Chart();
    m_window.SetMainReportData(m_data);
    if (const auto files = CreateReportFiles(m_data)) {
        using enum zqVaxoCtrls::ReportAction;
        // In this block Print, Preview, Export and Mail are those of ReportAction, while kind is
        // still an Output. It serves as the index, so the array must keep the order of Output. The
        // cast throws if the window isn't a TBaseForm.
        return GenerateReport(dynamic_cast<TBaseForm &>(m_window), std::array{Print, Preview, Export, Mail}[kind], files);
    }
    switch (kind) {
    case Print: return m_window.DoPrintReport();
    case Preview: return m_window.DoPreviewReport();
    case Export: return m_window.DoSaveReport();
    case Mail: return m_window.DoSendEmail();
    }
}

// The days stand at equal distances. Gives the largest value.
static double addLines(TXChart &chart, const QList<THistoryLine> &lines, qint64 least)
{
    // The map sorts the days of all lines and drops repeats. Scans on the 1st, 5th and 30th get
    // the places 0, 1 and 2.
    QMap<QDate, int> places;
    for (const THistoryLine &line : lines)
        for (const THistoryPoint &point : line.Points)
            places.insert(point.Day, 0);
    // One colourless point for each day, with its label. Each series starts as a copy, so all have
    // the same length and a day that a line lacks stays an invisible point.
    QList<TXPoint> gaps;
    for (auto [day, place] : places.asKeyValueRange()) {
        // This writes into the map itself, where the points below look up their place.
        place = int(gaps.size());
        gaps.append({.x = double(place), .y = double(least), .label = JXSECmn::FormatDateShort(day), .hint = {}, .color = NoColor});
    }
    double largest = 0;
    for (const THistoryLine &line : lines) {
        auto &series = chart.NewSeries<TXLineSeries>();
        series.title = line.Title;
        series.points = gaps;
        for (const THistoryPoint &point : line.Points) {
            // One test for both cases: a missing value becomes least - 1 and is left out like one
            // that is too small. With a least of 1 a position of 0 is dropped; with 0 a count of 0
            // is drawn.
            if (point.Value.value_or(least - 1) < least)
                continue;
            TXPoint &drawn = series.points[places[point.Day]];
            drawn.y = double(*point.Value);
            drawn.color = {};
            largest = qMax(largest, drawn.y);
        }
    }
    // Half a step at each side, or a twentieth of the width if that is more: 3 days give 0.5, 31
    // days give 1.5. A single day thus still gets an axis from -0.5 to 0.5.
    const double margin = qMax(0.5, double(gaps.size() - 1) * 0.05);
    chart.axes.bottom.automatic = chart.axes.left.automatic = false;
    chart.axes.bottom.SetMinMax(-margin, double(gaps.size() - 1) + margin);
    return largest;
}

// Draws positions, where 1 is the best and belongs at the top, hence the inverted axis. It starts
// at 0.5 to keep the first place off the edge; a worst position of 9 ends it at 10.5, and no
// position at all at 1.5.
void THistoryBaseForm::BuildChartByPos(const QList<THistoryLine> &lines)
{
    m_view->BuildChart([&](TXChart &chart) {
        const double worst = addLines(chart, lines, 1);
        chart.axes.left.inverted = true;
        chart.axes.left.SetMinMax(0.5, worst > 0 ? (worst + 1) * 1.05 : 1.5);
        chart.axes.left.increment = 1;
    }, true);
}

// Draws counts upwards from 0 with a twentieth to spare: a largest count of 200 ends the axis at
// 210. If all are 0 or unknown it ends at 1, so that the range isn't empty.
void THistoryBaseForm::BuildChartByInt(const QList<THistoryLine> &lines)
{
    m_view->BuildChart([&](TXChart &chart) {
        const double largest = addLines(chart, lines, 0);
        chart.axes.left.inverted = false;
        chart.axes.left.SetMinMax(0, qMax(1.0, largest * 1.05));
        chart.axes.left.increment = 1;
    }, true);
}

} // namespace JXSEBaseDlg

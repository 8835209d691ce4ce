#pragma once
// The base of history dialogs: a table and a chart over the scan days, with their summary, to be printed, saved or mailed.
//
//     THistoryDlg(TBaseForm &plugin) : THistoryBaseForm(plugin, {.Caption = tr("Page indexation history"), .SettingsName = …})
//     {
//         SetControls(row({tr("Web page:"), pages}));
//         … fill Tree(), or ClearAndInitVT() and its root …
//         BuildChartByPos(title, points);
//         CheckTreeReportState(tr("History for '%1'.").arg(page), summary);
//     }
//     THistoryDlg(Plugin()).Go();
#include "JXSEBaseDlg/ReportView.h"
#include "JXSEBaseDlg/SummaryInfo.h"
#include "JXSEIntf/ReportData.h"
#include <QDialog>

class QBoxLayout;

namespace JXSEDlg {
class TRootNode;
}

namespace JXSEBaseDlg {

class TReportFiles;

struct THistorySetup
{
    QString Caption{};
    QString SettingsName{}, ColumnsName{}; // in SEDATA; a tree table keeps its columns itself, and needs no name for them
    QString NoDataPage{}, NoDataStatus{};  // the page lies below the program folder
    QString SummaryCaption{};
    int HelpContext = 0;
};

struct THistoryPoint
{
    QDate Day;
    std::optional<qint64> Value; // none: it isn't known, and the line has a gap
};
struct THistoryLine
{
    QString Title;
    QList<THistoryPoint> Points; // in any order
};

class THistoryBaseForm : public QDialog
{
public:
    THistoryBaseForm(JXSEIntf::IJXSEReportDataAction &window, const THistorySetup &setup);
    ~THistoryBaseForm() override;

    void Go(); // modal; meanwhile the window's report is this one
    void done(int result) override;

protected:
    TReportView &View() const { return *m_view; }
    zqStSkinBaseControl::TstVTree &Tree() const { return m_view->Tree(); }
    void SetControls(QLayout *controls); // above the report
    JXSEDlg::TRootNode *ClearAndInitVT(); // a new model of nodes in the tree

    // Called after each filling. The description heads the printed report: HTML, translated; without one the status does.
    void CheckTreeReportState(const QString &status, const TChangeSummary &summary = {}, const TKindCounts &kinds = {},
        const QString &description = {});

    // Each replaces what the chart had. All lines share the days of all.
    void BuildChartByPos(const QList<THistoryLine> &lines); // 1 is at the top; below 1 is a gap
    void BuildChartByInt(const QList<THistoryLine> &lines); // counts, from 0

    virtual Ref<IInterface> CreateJXReport() { return {}; } // an IjxReport in place of the tool's template
    virtual std::shared_ptr<TReportFiles> CreateReportFiles(const JXSEIntf::TMainReportData &) { return {}; } // or documents of its own

private:
    enum Output { Print, Preview, Export, Mail };
    void output(Output kind);
    void restoreSettings();
    void storeSettings();

    JXSEIntf::IJXSEReportDataAction &m_window;
    const THistorySetup m_setup;
    JXSEIntf::TMainReportData m_data;
    TReportView *m_view;
    QBoxLayout *m_controls;
    QWidget *m_content, *m_commands;
    TChangeSummaryFrame *m_summary;
    QLabel *m_status;
    std::unique_ptr<zqStSkinBaseControl::TVirtualTree> m_model;
};

} // namespace JXSEBaseDlg

#pragma once
// A report page of a query tool:
//
//     what the report shows
//     filter                      Configure profile: …   Compare to: …   Table  Chart
//     notices
//     tree and chart, or a page that says why there are none; below them the scan's own table
//     change summary
//     views                       Start                                  History
//
// A page says what its builder is and what scans for it; building, waiting, the comparison, the scan's progress and errors, the view's
// settings and the report for printing are here. All runs on the main thread, unless it says otherwise.
#include "JXSEBaseDlg/ReportThread.h"
#include "JXSEBaseDlg/ReportView.h"
#include "JXSECmn/Frames.h"
#include "JXSEIntf/Connector.h"
#include "JXSEIntf/ReportData.h"
#include "JXSEJobCmn/Records.h"
#include "platform/threads/Worker.h"
#include "zqDialogUtils/uSplashFactory.h"
#include <QElapsedTimer>
#include <QTimer>

class QBoxLayout;
class QGroupBox;

namespace jxReport {
class IjxReport;
}
namespace zqStSkinCtrls {
class NoticeBar;
class ViewSwitch;
}

namespace JXSEBaseDlg {

class TBaseForm;
class TCompFrame;
class TReportManagerFrame;

struct TDocframeSetup
{
    int ReportKind = 0; // what its scan is told
    int HelpContext = 0;
    QString SettingsName{}; // of its TViewSettings
    QString NoDataPage{};   // what to do while the profile has nothing to scan; below the program folder
    QStringList Views{};
    bool Best = true, Chart = false; // the comparison with the best scan is offered; it has a chart
    QString SummaryCaption{};
    // Its report in the report engine, and that one's title. Without an id the tool's template is filled.
    QString ReportId{}, FullName{};
    // With it the page keeps each view's columns in SEDATA, and has the menu "Columns" in place of the dialog. Its tables then need no
    // SetLayout().
    QString ColumnsName{};
};

struct TViewSettings
{
    int View = 0;
    JXSECmn::TComparison Comparison;
    TViewState Panes;
    bool ShowSummary = true;
    int ScanPanelHeight = 200, NavigationWidth = 200;

    void fields(auto &&field) // all but the comparison
    {
        field("tab", View);
        field("table_show", Panes.ShowTree);
        field("chart_show", Panes.ShowChart);
        field("chart_height", Panes.ChartHeight);
        field("summary", ShowSummary);
        field("scan_height", ScanPanelHeight);
        field("navigation_width", NavigationWidth);
    }
};

// A name that means nothing is the previous scan.
JXSECmn::TComparison StoredComparison(const QString &type, int period, int day);

class TBaseDocframe : public JXSECmn::TJXSEFrame, public Object<JXSEIntf::IJXSEReport>
{
public:
    TBaseDocframe(TReportManagerFrame &manager, const TDocframeSetup &setup);
    ~TBaseDocframe() override;

    void StartUp(const std::shared_ptr<JXSECmn::TFib> &database) override;
    void DeStartUp() override; // ends the build and takes the report off the screen

    const TDocframeSetup &Setup() const { return m_setup; }
    TReportView &View() const { return *m_view; }
    void PlaceScanControls(QWidget *button, QWidget *errors);

    void ReportDataChange(int pluginId, int reportId) override;
    void SetReportTitles(const QString &name, const QString &description, const QString &hint) override;
    virtual int ProfileId() const = 0;
    virtual void WantProfile(int id) = 0; // for the next ReportDataChange()

    // They return at once. A full build locks the window, unless a scan runs.
    void BuildReportFull();
    void BuildReportPartial();
    void CancelBuild();
    bool IsBuilding() const { return bool(m_worker); }
    void ShowSummary(const TChangeSummary &summary) override { ShowSummary(summary, {}); }
    void ShowSummary(const TChangeSummary &summary, const TKindCounts &kinds);
    int GetLastScanDt() override; // also shows it, with the comparison, in the status bar

    // These drive the scan of CreateScanner().
    void StartScan() override;
    void StopScan() override;
    void RescanErrors() override;
    bool HasNextPhase() override { return m_scanner && m_scanner->HasNextPhase(); }
    bool CanStartNextPhase(QString &reason) override { return m_scanner && m_scanner->CanStartNextPhase(reason); }
    void StartNextPhase() override;
    bool IsScanning() const { return m_scanning; }

    bool IsCustomStart() override { return false; }
    void DoCustomStart() override {}
    bool CanConfigureAndRun() override { return true; }
    QString GetStartCaption() override;
    QString GetLastScanFormatDt() override;
    QString GetConfigureStatusString() override;

    virtual Ref<jxReport::IjxReport> CreateJXReport(); // what the page shows; none without a ReportId
    virtual bool HasScanErrors() const { return false; } // the last scan of this profile has left some, which ErrorScan() shows
    virtual bool MayRescanHelp() const { return true; }  // against them, at once
    virtual bool CanPublish() const { return false; }
    virtual void Publish() {}

protected:
    // ---- what a page answers
    virtual void LoadProfiles() = 0; // of the project in Store; ends with ProfileChanged()
    virtual std::shared_ptr<TReportThread> CreateNewBuildReportThread() = 0;
    virtual Ref<JXSEIntf::IJXSEScan> CreateScanner() { return {}; } // none: it has its own way, see BeginScan()
    virtual void ReportShown() {}
    // On the scan's thread. Hands the task on to ScanTaskChanged(), which tells of failures and has the report follow.
    virtual void DoScanProgress(const JXSEJobCmn::TJXSEJobCmpProgressEventData &data);
    virtual void ScanTaskChanged(const JXSEJobCmn::TSEWorkProgressDetailRecord &task);
    virtual void DoAdditionalEnableDisableSomeControls(bool /*enable*/) {} // off while a scan runs
    virtual QString TreeTableName() const { return QStringLiteral("tree"); } // in the data of CreateJXReport()
    virtual std::shared_ptr<zqStSkinTree::TTree> ReportTree() const { return {std::shared_ptr<void>(), &m_view->Tree()}; } // whose rows these are
    virtual QString FilterName() const { return {}; } // of the filter that has left out rows: reports for clients name it
    virtual QString NotScanned() const { return {}; } // engines that the last scan lacks, if the table doesn't tell: the same
    // Kept in SEDATA, unless a tool has a place of its own.
    virtual TViewSettings LoadSettings() const;
    virtual void SaveSettings(const TViewSettings &settings) const;

    // ---- what it may use
    TReportManagerFrame &Manager() const { return m_manager; }
    TBaseForm &Plugin() const;
    std::shared_ptr<void> &LastScan() const; // stays with the window: when its tab is opened again, the page still knows what failed
    const Ref<JXSEIntf::IJXSEScan> &Scanner() const { return m_scanner; }
    const std::shared_ptr<TReportThread> &Shown() const { return m_shown; } // none while there is no report
    const TChangeSummary &Summary() const { return m_data.Summary; }
    const TKindCounts &SummaryKinds() const { return m_kinds; }
    int SubType() const { return m_settings.View; }

    // Builds its report, or offers "Configure"; or both, when its engines are withdrawn and their results remain.
    void ProfileChanged(const QString &name, bool canScan, bool hasReport);
    void BuildReportNow(); // a partial build that has ended when this returns
    // Runs the work on a worker while the window is locked and alive. False: it failed, which the user is told, or the window closes.
    [[nodiscard]] bool ReportLock(const std::function<void(std::stop_token)> &work);
    void BeginScan();                  // a scan has been started; builds the report for it
    void EndScan();                    // any thread; once for each BeginScan(), further calls do nothing
    void ShowSubReportWarning();

    void SetProfileControl(QWidget *selector);
    void SetFilterControl(QWidget *selector);
    void SetHistoryCaption(const QString &text);
    void AddNotice(QWidget *notice);
    void AddBottomControl(QWidget *control); // before "History"
    void SetScanPanel(QWidget *panel); // shown below the report while a scan runs
    // An action in the menus of the tree and of "History", off while a scan runs; the first is the button's own and that of a double click.
    // Without a text a separator.
    QAction *AddHistoryAction(const QString &text, const std::function<void()> &run = {}, const QString &picture = {},
        const std::function<bool()> &isPossible = {});
    virtual void ReportDblClick();

    // Where a profile's column layout is kept, for ITreeTable::SetLayout(): its own key, then the project's.
    QString UiParam(const QString &prefix, const QString &name = {}) const;

private:
    enum Build { NoBuild, PartialBuild, FullBuild };
    QWidget *makeReport();
    QWidget *makeSummary();
    QWidget *makeBottomBar();
    void makeMenus();
    void connectScan();
    void applySettings();
    void setUsable(bool usable); // without its profiles the page can only be asked to try again
    void storeSettings();

    void build(Build kind);
    std::shared_ptr<TReportThread> newBuilder(bool partial);
    void built();
    void endWaiting();
    void show(const std::shared_ptr<TReportThread> &builder);
    void takeOff();
    QString columnsKey() const;
    void storeColumns();
    void fail(const QString &error);
    void setScanning(bool scanning);
    void updateControls();

    TReportManagerFrame &m_manager;
    const TDocframeSetup m_setup;
    const Ref<IInterface> m_self{this, [](IInterface *) {}}; // lets its interface be asked for
    TViewSettings m_settings;
    JXSEIntf::TMainReportData m_data;
    TKindCounts m_kinds{};
    QString m_columns; // as they were when the report was shown
    bool m_hasProject = false, m_hasReport = false;

    QGroupBox *m_sheet;
    QBoxLayout *m_bar, *m_notices, *m_bottom, *m_scanControls;
    TCompFrame *m_compare;
    TReportView *m_view;
    QSplitter *m_beside, *m_above; // the quick navigation; the scan panel
    zqStSkinTree::TTree *m_navigation;
    QLabel *m_total;
    QWidget *m_profiles = nullptr, *m_scanPanel = nullptr, *m_summaryBar, *m_history;
    TChangeSummaryFrame *m_summary;
    zqStSkinCtrls::ViewSwitch *m_views = nullptr;
    zqStSkinCtrls::NoticeBar *m_failure, *m_withdrawn;
    QMenu *m_historyMenu;
    QAction *m_showSummary, *m_menuEnd, *m_historyEnd;
    QList<std::pair<QAction *, std::function<bool()>>> m_historyActions;

    std::shared_ptr<TReportThread> m_shown, m_building;
    std::shared_ptr<void> m_buildLock;
    QTimer m_buildIsLong; // what locks the window for longer says why
    std::optional<zqDialogUtils::Splash> m_waiting;
    std::unique_ptr<platform::Worker> m_worker;
    std::stop_source m_stop; // of what the worker does
    Build m_next = NoBuild;
    bool m_showing = false; // columns change by themselves
    bool m_isOutdated = false; // the last full build has failed
    QElapsedTimer m_buildTime;
    QTimer m_rebuild;

    JXSEIntf::TJXSEScanTaskConnectorCmp m_connector;
    Ref<JXSEIntf::IJXSEScan> m_scanner;
    bool m_scanning = false;
};

} // namespace JXSEBaseDlg

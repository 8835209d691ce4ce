#pragma once
// The tabs of a query tool, the page of the chosen one, and the course of its scan: start, rescans of what failed, further phases, stop.
//
// BIN/JXSEPlugs.xml lists the tabs. Each names an export of the tool's library:
//
//     extern "C" JXSEBaseDlg::TBaseDocframe *LinksReport(JXSEBaseDlg::TReportManagerFrame &manager) { return new TLinksPage(manager); }
#include "JXSECmn/Frames.h"
#include "JXSEIntf/Interfaces.h"
#include "core/NamedValues.h"
#include "zqDialogUtils/uSplashFactory.h"

class QPushButton;
class QTabBar;

namespace JXSEBaseDlg {

class TBaseDocframe;
class TBaseForm;
class TErrorScanFrame;

struct TTool
{
    QString PluginName; // "Zarazi"
    int PluginId;       // its element of JXSEPlugs.xml
    QString Library;    // which exports its pages
};

class TReportManagerFrame : public JXSECmn::TJXSEFrame, public Object<JXSEIntf::IJXSEReportManager>
{
public:
    TReportManagerFrame(TBaseForm &window, const TTool &tool);
    ~TReportManagerFrame() override;

    void StartUp(const std::shared_ptr<JXSECmn::TFib> &database) override; // makes the first page; FillData() fills it
    void DeStartUp() override;

    TBaseForm &Window() const { return m_window; }
    const TTool &Tool() const { return m_tool; }
    TBaseDocframe *CurrentFrame() const { return m_page; }
    bool ApplyLayout(const Ref<core::InamedValues> &values); // "report::id" and "profile::id" of the dashboard; false: no such report

    void FillData() override;
    // A page below the program folder in place of the report, with "Configure" for "Start".
    void ShowWebBrowser(bool show, const QString &fileName) override;

    bool IsScanning() const { return m_state != Idle; }
    void StartScan();
    void StopScan() override;
    void FinishScan() override; // the page's answer to each start
    void UpdateStartCaption() override;

    void ShowErrorLabelButton() override; // what has failed is asked again while tries are left
    void HideErrorLabelButton() override;
    void ScanRetriesItself() { m_retriesLeft = 0; } // while it starts
    void ShowErrInfo();                             // "Rescan will be attempted", by such a scan

    std::map<QString, std::shared_ptr<void>> LastScans; // see TBaseDocframe::LastScan()

protected:
    using TMakeReport = TBaseDocframe *(TReportManagerFrame &);
    virtual TMakeReport *FindReport(const QString &proc) const; // none: the tab is left out
    virtual int ReadLastReport() const;                         // of the project
    virtual void WriteLastReport(int reportId) const;

private:
    struct TReportTab
    {
        int ReportId;
        QString FullName, Hint, Description;
        TMakeReport *Make;
    };
    enum State { Idle, Scanning, Stopping };
    void loadReports();
    int tabOf(int reportId) const;
    void openTab(int index);
    void closePage();
    void press();
    void run(void (JXSEIntf::IJXSEReport::*step)());
    void setState(State state);
    void endScan();

    TBaseForm &m_window;
    const TTool m_tool;
    const Ref<IInterface> m_self{this, [](IInterface *) {}}; // lets its interface be asked for
    QList<TReportTab> m_reports;
    QTabBar *m_tabs;
    QWidget *m_place;
    TBaseDocframe *m_page = nullptr;
    QPushButton *m_button = nullptr; // these two are the page's
    TErrorScanFrame *m_errors = nullptr;
    bool m_configure = false; // the page can't scan yet

    State m_state = Idle;
    int m_retriesLeft = 0;
    bool m_failed = false, m_failedEarlier = false; // in this phase; in one before
    std::function<void()> m_afterStop;
    std::optional<zqDialogUtils::Splash> m_stopping;
};

} // namespace JXSEBaseDlg

#pragma once
// The monitoring tool's window. It loads a project, makes the tabs that this project can have, and tells what they are doing.
#include "Coreforms/Plugform.h"
#include "core/Events.h"
#include "monitoring/Page.h"

class QLabel;
class QProgressBar;
class QStackedWidget;
class QTabWidget;

namespace zqHtmlPreview {
class HtmlView;
}
namespace zqVaxoCtrls {
class TjxReportMgr;
}

namespace monitoring {

class TReportsPage;
class TSetupPage;
class TSpeedPage;
class TStatusPage;

class TfmMonitoring : public Extend<Coreforms::TPluginForm, core::IProjectForm, core::IFormLayout>
{
public:
    using Extend::Extend;
    ~TfmMonitoring() override { clear(); }

    void StartUp() override;
    bool CloseQuery() override;
    bool SaveQuery(const std::function<bool()> &mayAsk) override;
    void SetProject(const Ref<core::ISiteGeneric> &project) override;
    void SaveLayout(const Ref<core::InamedValues> &) override {}
    void ApplyLayout(const Ref<core::InamedValues> &values) override;

private:
    QWidget *makeStatusBar();
    void showStub(const QString &name);
    void clear();
    void load();
    void statusArrived(bool succeeded);
    void showMonitoredProject();
    void showSpeedTestOnly();
    void addPage(TmonPage *page, const QString &caption, const QString &picture);
    void showLayout(); // that the dashboard asked for
    zqxml::TXmlNode uiState(const char *name) const;
    TmonPage *activePage() const;
    bool isSending() const;
    bool mayDropEdits();
    void refresh();
    void showState();

    Ref<Watchmgr::ImonProject> m_project; // none for a project that isn't monitored
    Ref<core::InamedValues> m_layout;     // the report that is to be shown once the project is loaded
    core::Subscription m_projects;
    QStackedWidget *m_stubs = nullptr;
    zqHtmlPreview::HtmlView *m_viewer = nullptr;
    QTabWidget *m_tabs = nullptr;
    QList<TmonPage *> m_pages; // those of the tabs
    TStatusPage *m_status = nullptr; // there while the project loads: its answer tells that the service can be reached
    TSetupPage *m_setup = nullptr;
    TReportsPage *m_reports = nullptr;
    TSpeedPage *m_speed = nullptr;
    zqVaxoCtrls::TjxReportMgr *m_commands = nullptr;
    QLabel *m_statusText = nullptr, *m_activity = nullptr;
    QProgressBar *m_busy = nullptr;
    bool m_monitored = false, m_loadFailed = false;
};

} // namespace monitoring

#pragma once
// The tool's window: its tabs, and below them what the one in front is doing.
#include "Allycore/Database.h"
#include "Allyscout/PartnerTab.h"
#include "Coreforms/Plugform.h"

class QProgressBar;
class QPushButton;
class QTabWidget;

namespace JXSECmn {
class TStatusPanel;
}
namespace zqVaxoCtrls {
class TjxReportMgr;
}

namespace Allyscout {

class TPartnerForm : public Extend<Coreforms::TPluginForm, core::IProjectForm, core::IFormLayout>
{
public:
    using Extend::Extend;
    ~TPartnerForm() override;

    void StartUp() override;
    void DeStartUp() override;
    void SetProject(const Ref<core::ISiteGeneric> &project) override;
    void SaveLayout(const Ref<core::InamedValues> &) override {}
    void ApplyLayout(const Ref<core::InamedValues> &values) override; // the dashboard's panel leads to its tab

    TPartnerTab &CurrentTab() const;
    bool IsBusy() const override; // any tab
    Ref<jxReport::IjxReport> CreateReport() const;

private:
    QWidget *makeStatusBar();
    void updateControls();

    const std::shared_ptr<platform::Database> m_connection = Allycore::OpenConnection();
    QList<TPartnerTab *> m_pages;
    QTabWidget *m_tabs = nullptr;
    QPushButton *m_start = nullptr, *m_errors = nullptr;
    JXSECmn::TStatusPanel *m_status = nullptr;
    QProgressBar *m_progress = nullptr;
    QPointer<QWidget> m_projects;
    zqVaxoCtrls::TjxReportMgr *m_reports = nullptr;
};

} // namespace Allyscout

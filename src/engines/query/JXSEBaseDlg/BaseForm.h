#pragma once
// The window of a query tool: a tab for each report, a status bar, and the host's commands to print, save and mail.
//
//     class TLinksForm : public TBaseForm
//     {
//         using TBaseForm::TBaseForm;
//         int FindProject(const QString &url) override { return JXSECmn::CheckProject("Links_" + url); }
//         TReportManagerFrame *GetReportManagerFrame() override { return new TReportManagerFrame(*this, {"Links", -1658, "Linkcore"}); }
//     };
#include "Coreforms/Plugform.h"
#include "JXSEIntf/ReportData.h"
#include "zqDialogUtils/uSplashFactory.h"

class QProgressBar;

namespace JXSECmn {
class TStatusPanel;
}
namespace zqVaxoCtrls {
class TReportMgr;
enum class ReportAction;
}

namespace JXSEBaseDlg {

class TReportManagerFrame;

class TBaseForm : public Extend<Coreforms::TPluginForm, core::IProjectForm, core::IFormLayout, JXSEIntf::IJXSEPlugin,
                      JXSEIntf::IJXSEStatusBar, JXSEIntf::IJXSEReportDataAction>
{
public:
    using Extend::Extend;
    ~TBaseForm() override;

    void StartUp() override;
    void DeStartUp() override;
    bool CloseQuery() override; // a busy window stops its work, and closes when that has ended
    void SetProject(const Ref<core::ISiteGeneric> &project) override;
    void SaveLayout(const Ref<core::InamedValues> &) override {}
    void ApplyLayout(const Ref<core::InamedValues> &values) override;

    void ShowMsg(const core::LogText &text, int kind) override;
    int GetLocalProjectId() override { return m_project.local; }
    int GetServerProjectId() override { return m_project.server; }
    QString GetProjectDescription() override { return GetSiteGeneric()->GetDescription(); } // it may have been renamed
    QString GetProjectUrl() override { return GetSiteGeneric()->GetUrl(); } // or have moved
    int GetMyProjectId() override { return m_project.own; }
    void EnableDisableInterface(bool enable) override;
    void EnableDisableAllReportAction(bool enable) override; // they are off anyway while the window is locked or scans
    Ref<core::IPluginHelper> GetPluginHelper() override { return TPluginForm::GetPluginHelper(); }
    void SetOnFormActivateDeactivateEvent(JXSEIntf::TOnFormActivateDeactivateEvent handler) override { m_onActivate = std::move(handler); }
    bool IsFormActive() override { return m_active; }

    void SetMainStatusText(const QString &text) override; // six blanks part it into two panels
    void SetBuildReportProgress(bool visible, int total, int done) override;
    void SetReqProgress(bool visible, const QString &text, int total, int done, const QString &hint) override;

    void DoPrintReport() override;
    void DoPreviewReport() override;
    void DoSaveReport() override;
    void DoSendEmail() override;
    void SetMainReportData(const JXSEIntf::TMainReportData &data) override { m_report = data; }
    const JXSEIntf::TMainReportData &GetMainReportData() override { return m_report; }

    TReportManagerFrame &ReportManager() const { return *m_manager; }
    [[nodiscard]] std::shared_ptr<void> Lock(); // until the last copy goes
    bool IsBusy() const override;
    void UpdateState(); // a scan has begun or ended

protected:
    virtual int FindProject(const QString &url) = 0; // the tool's own id, made when there is none
    virtual TReportManagerFrame *GetReportManagerFrame() = 0;

private:
    QWidget *makeStatusBar();
    void openProject(const Ref<core::ISiteGeneric> &site);
    void command(zqVaxoCtrls::ReportAction action);
    void output(zqVaxoCtrls::ReportAction action);

    struct
    {
        int local = 0, server = 0, own = 0;
    } m_project;
    TReportManagerFrame *m_manager = nullptr;
    zqVaxoCtrls::TReportMgr *m_commands = nullptr;
    QPointer<QWidget> m_projects;
    struct
    {
        JXSECmn::TStatusPanel *main, *compare, *building, *requests;
        QProgressBar *buildBar, *requestBar;
    } m_status{};
    JXSEIntf::TMainReportData m_report;
    JXSEIntf::TOnFormActivateDeactivateEvent m_onActivate;
    int m_locks = 0;
    bool m_hasReport = false, m_active = false;
    std::optional<zqDialogUtils::Closed> m_locked;
};

} // namespace JXSEBaseDlg

/*
 * Runs the window around a report manager: it opens the project, builds the status bar, passes
 * print, save and mail commands to the current page, and keeps the user out while work is going
 * on. Two things make the window busy, a count of locks and a running scan. A change of either
 * goes through UpdateState(), which derives from them what is enabled. Printing takes one of two
 * roads, the page's own report object or the template filled by GenerateReport().
 */
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/BaseDocframe.h"
#include "JXSEBaseDlg/ReportManager.h"
#include "JXSEBaseDlg/ReportOutput.h"
#include "JXSECmn/Common.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "framework/contracts/Report.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqVaxoUtils/uzqTools.h"

using namespace zqStSkinCtrls;
using zqVaxoCtrls::ReportAction;

namespace JXSEBaseDlg {

constexpr ReportAction reportActions[] = {
    ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail, ReportAction::Publish};

TBaseForm::~TBaseForm()
{
    // The lock on the manager's widget goes first, while that widget still exists. The exchange
    // clears m_manager before the page is destroyed, so a lock released or an UpdateState() called
    // during that destruction finds null and does nothing.
    m_locked.reset();
    delete std::exchange(m_manager, nullptr); // its page still talks to this window
}

void TBaseForm::StartUp()
{
    // The order matters: the project is opened first because it throws without a site, and the
    // commands and status panels must exist before the manager, whose pages reach them through
    // this window.
    openProject(GetSiteGeneric());
    m_commands = new zqVaxoCtrls::TReportMgr(this);
    for (const ReportAction action : reportActions)
        m_commands->On(action, [this, action] { command(action); });
    QWidget *status = makeStatusBar();
    m_manager = GetReportManagerFrame();
    setLayout(fill(column({grow(m_manager), status}, 0)));
    m_manager->StartUp(std::make_shared<JXSECmn::TFib>("SEDATA"));

    auto projects = new zqVaxoCtrls::TProjectsBox(*this);
    // Refuses a change of project while a lock is held or a scan runs, since the running work
    // belongs to the project that is open.
    connect(projects, &zqVaxoCtrls::TProjectsBox::OnChangingProject, this, [this](int, bool &allow) { allow = !IsBusy(); });
    m_projects = projects;
    const auto activate = [this](bool active) {
        m_active = active;
        if (m_onActivate)
            m_onActivate(active);
    };
    connect(this, &TPluginForm::OnPluginFormActivate, this, [activate] { activate(true); });
    connect(this, &TPluginForm::OnPluginFormDeactivate, this, [activate] { activate(false); });

    // Without a layout that the manager accepts, nothing has chosen the contents yet, so they are
    // filled here.
    if (!m_manager->ApplyLayout(query<core::InamedValues>(GetSiteGeneric())))
        m_manager->FillData();
}

void TBaseForm::DeStartUp()
{
    m_manager->DeStartUp();
}

QWidget *TBaseForm::makeStatusBar()
{
    auto bar = named("TBXStatusBar", new JXSECmn::TTBXStatusBar);
    m_status.main = named("pnStatus", bar->AddPanel());
    m_status.compare = named("pnCompareStatus", bar->AddPanel());
    m_status.building = new JXSECmn::TStatusPanel(m_status.buildBar = named("ReportProgressBar", gauge(120)));
    m_status.building->SetText(tr("Building report..."));
    m_status.building->setToolTip(tr("Building report, please wait..."));
    m_status.requests = new JXSECmn::TStatusPanel(m_status.requestBar = named("ReqProgressBar", gauge(120)));
    bar->addPermanentWidget(m_status.building);
    bar->addPermanentWidget(m_status.requests);
    for (JXSECmn::TStatusPanel *panel : {m_status.compare, m_status.building, m_status.requests})
        panel->hide();
    return bar;
}

// ---- the project

void TBaseForm::openProject(const Ref<core::ISiteGeneric> &site)
{
    if (!site)
        throw Exception(tr("Cannot determine the active project."));
    // The three ids are the host's local one, the server's, and the tool's own, which
    // FindProject() looks up by the site's address.
    m_project = {site->GetId(), site->GetServerId(), FindProject(site->GetUrl())};
    SetSiteGeneric(site);
}

void TBaseForm::SetProject(const Ref<core::ISiteGeneric> &project)
{
    openProject(project);
    m_manager->FillData();
}

void TBaseForm::ApplyLayout(const Ref<core::InamedValues> &values)
{
    m_manager->ApplyLayout(values);
}

void TBaseForm::ShowMsg(const core::LogText &text, int kind)
{
    zqVaxoUtils::MessageToMeX(GetPluginHelper()->Info().shortCaption, m_project.local, text, kind);
}

// ---- locking and closing

bool TBaseForm::IsBusy() const
{
    // A scan counts as busy without holding a lock, so the page stays usable during it. The
    // manager is null early in StartUp() and during destruction.
    return m_locks > 0 || (m_manager && m_manager->IsScanning());
}

void TBaseForm::EnableDisableInterface(bool enable)
{
    // Locks are counted, so each call with false needs exactly one with true.
    m_locks += enable ? -1 : 1;
    UpdateState();
}

std::shared_ptr<void> TBaseForm::Lock()
{
    // The pointer only has to be non-null; the deleter frees nothing and just gives back the one
    // count taken here. It may run after the window is gone, hence the QPointer, or while the
    // manager is being destroyed, hence the second test.
    EnableDisableInterface(false);
    return {this, [window = QPointer(this)](void *) {
                if (window && window->m_manager)
                    window->EnableDisableInterface(true);
            }};
}

void TBaseForm::EnableDisableAllReportAction(bool enable)
{
    m_hasReport = enable;
    UpdateState();
}

void TBaseForm::UpdateState()
{
    if (!m_manager)
        return;
    // Only the first lock closes the manager's widget and only the last one opens it. With two
    // nested locks the count runs 1, 2, 1, 0: m_locked is made at the first step, kept through the
    // next two and dropped at the last.
    if (m_locks <= 0)
        m_locked.reset();
    else if (!m_locked)
        m_locked.emplace(QList<QWidget *>{m_manager});
    const bool busy = IsBusy();
    if (m_projects)
        m_projects->setEnabled(!busy);
    const TBaseDocframe *page = m_manager->CurrentFrame();
    for (const ReportAction action : reportActions)
        m_commands->SetEnabled(action, !busy && m_hasReport && page && (action != ReportAction::Publish || page->CanPublish()));
    // Comes last, when the controls are already up to date, because a window that was asked to
    // close while busy may go now.
    if (!busy)
        workDone();
}

bool TBaseForm::CloseQuery()
{
    if (!IsBusy())
        return true;
    // A repeated request to close shows no second splash, but asks the work to stop once more.
    if (!isClosing())
        closeWhenDone(std::make_shared<zqDialogUtils::Splash>(tr("Closing %1... Please wait.").arg(GetPluginHelper()->Info().shortCaption), this));
    if (TBaseDocframe *page = m_manager->CurrentFrame())
        page->CancelBuild();
    // Queued, so the scan is stopped only after this method has returned its refusal. With the
    // manager as context the call is dropped if that is destroyed first.
    QMetaObject::invokeMethod(m_manager, [this] { m_manager->StopScan(); }, Qt::QueuedConnection);
    return false;
}

// ---- the status bar

// Until something is done nobody knows how long it takes, and the bar runs.
static void showProgress(JXSECmn::TStatusPanel &panel, QProgressBar &bar, bool visible, int total, int done)
{
    // A range of 0 to 0 makes Qt show a running bar. With a total of 40, 10 done gives 25 and 50
    // done is capped at 100. The product is 64 bits wide, so large counts don't overflow. Without
    // a total the bar keeps its last state.
    if (total > 0) {
        bar.setRange(0, done > 0 ? 100 : 0);
        bar.setValue(int(qMin(done, total) * 100LL / total));
    }
    panel.setVisible(visible);
}

void TBaseForm::SetMainStatusText(const QString &text)
{
    // Runs at once on the window's own thread and is queued from any other, so a scan's thread may
    // call it. The text is captured by value for that reason.
    QMetaObject::invokeMethod(this, [this, text] {
        // The first run of six blanks parts the text; all after it goes to the second panel, which
        // is hidden when that is empty.
        const QString gap(6, u' '), second = text.section(gap, 1).trimmed();
        m_status.main->SetText(text.section(gap, 0, 0));
        m_status.compare->SetText(second);
        m_status.compare->setVisible(!second.isEmpty());
    });
}

void TBaseForm::SetBuildReportProgress(bool visible, int total, int done)
{
    QMetaObject::invokeMethod(this, [=, this] { showProgress(*m_status.building, *m_status.buildBar, visible, total, done); });
}

void TBaseForm::SetReqProgress(bool visible, const QString &text, int total, int done, const QString &hint)
{
    QMetaObject::invokeMethod(this, [=, this] {
        m_status.requests->SetText(text);
        m_status.requests->setToolTip(hint);
        showProgress(*m_status.requests, *m_status.requestBar, visible, total, done);
    });
}

// ---- printing, saving, mailing

// A page with a report of the report engine takes that road, all others that of the template.
void TBaseForm::command(ReportAction action)
{
    TBaseDocframe *page = m_manager->CurrentFrame();
    // Asked before Lock(), which itself makes the window busy.
    if (!page || IsBusy())
        return;
    const auto lock = Lock();
    if (action == ReportAction::Publish)
        return page->Publish();
    const auto report = page->CreateJXReport();
    if (!report)
        output(action);
    else if (action == ReportAction::Print)
        report->Print();
    else if (action == ReportAction::Preview)
        report->Preview();
    else if (action == ReportAction::Export)
        report->Export();
    else
        report->Mail({.format = jxReport::IreportRendererMHT::iid});
}

void TBaseForm::output(ReportAction action)
{
    // An Abort ends the output silently; other errors of this kind are shown to the user and go no
    // further.
    try {
        GenerateReport(*this, action);
    } catch (const Abort &) {
    } catch (const Exception &error) {
        JXSECmn::MexUnAppError(error.text());
    }
}

void TBaseForm::DoPrintReport()
{
    // Takes the template's road whatever the page's CreateJXReport() would give; only command()
    // chooses between the two. The same holds for the three methods below.
    output(ReportAction::Print);
}

void TBaseForm::DoPreviewReport()
{
    output(ReportAction::Preview);
}

void TBaseForm::DoSaveReport()
{
    output(ReportAction::Export);
}

void TBaseForm::DoSendEmail()
{
    output(ReportAction::Mail);
}

} // namespace JXSEBaseDlg

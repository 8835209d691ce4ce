/*
 * The tool's main window: four pages in tabs share one start button, status bar, project box and
 * report manager. Pages announce changes through OnChanged, and updateControls then reads the
 * current page's state afresh. A project is handed to all pages at once, but only the visible one
 * reloads; the others do so when their tab is opened. DeStartUp ends the pages' work, and the
 * destructor takes them down before the form's own members go.
 */
#include "Allyscout/PartnerForm.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allyscout/ContactTab.h"
#include "Allyscout/SearchTab.h"
#include "Allyscout/TrackTab.h"
#include "JXSECmn/Frames.h"
#include "JXSECmn/Localize.h"
#include "JXSECmn/Tools.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/ReportHead.h"
#include "jxReportTree/Sources.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include "zqVaxoCtrls/uProjectsBox.h"

using namespace Allycore;
using namespace zqStSkinCtrls;
using zqVaxoCtrls::ReportAction;

namespace Allyscout {

TPartnerForm::~TPartnerForm()
{
    // A page that reports a change while being destroyed would otherwise call updateControls on a
    // form half gone. Qt would delete the tabs only after this class's members, hence the explicit
    // delete.
    for (TPartnerTab *page : std::as_const(m_pages))
        page->disconnect(this);
    delete m_tabs; // while the connection stands
}

void TPartnerForm::StartUp()
{
    // The order gives the tab numbers used by ActiveTabIndex, which the dashboard relies on as
    // well.
    const std::pair<QString, TPartnerTab *(*)()> makers[] = {
        {tr("Search for partners"), NewSearchTab}, {tr("Contact partners"), NewContactTab},
        {tr("Track partner links"), NewTrackTab}, {tr("Summary"), NewSummaryTab}};
    m_tabs = named("PartnerTabs", tabs({}));
    m_start = named("btnStart", mainButton({}, [this] { CurrentTab().IsBusy() ? CurrentTab().Stop() : CurrentTab().Start(); }));
    m_start->setMinimumWidth(96);
    m_errors = named("btnErrors", link(tr("Errors"), [this] { CurrentTab().ShowErrors(); }, "main/notify/small/icon-error"));
    m_errors->setToolTip(tr("Show what went wrong"));
    QLayout *corner = row({m_errors, m_start});
    m_tabs->setCornerWidget(panel(corner));
    corner->setContentsMargins(0, 2, 8, 2);
    setLayout(fill(column({grow(m_tabs), makeStatusBar()}, 0)));
    for (const auto &[caption, make] : makers) {
        // Page and tab are added together, so both have the same index; CurrentTab depends on it.
        m_pages += make();
        m_tabs->addTab(m_pages.last(), caption);
    }
    m_tabs->setCurrentIndex(GetParameter("ActiveTabIndex").toInt());
    // Has to exist before SetProject, whose updateControls enables and disables the report
    // actions. The signals are connected only afterwards, so setting up neither reloads a page
    // twice nor stores the tab index.
    m_reports = new zqVaxoCtrls::TjxReportMgr(this, [this] { return CreateReport(); });
    SetProject(GetSiteGeneric());

    for (TPartnerTab *page : std::as_const(m_pages))
        connect(page, &TPartnerTab::OnChanged, this, &TPartnerForm::updateControls);
    connect(m_tabs, &QTabWidget::currentChanged, this, [this](int index) {
        CurrentTab().Reload();
        updateControls();
        SetParameter("ActiveTabIndex", QString::number(index));
    });
    auto projects = new zqVaxoCtrls::TProjectsBox(*this);
    // The project can't be changed while any page works, not just the visible one.
    connect(projects, &zqVaxoCtrls::TProjectsBox::OnChangingProject, this, [this](int, bool &allow) { allow = !IsBusy(); });
    m_projects = projects;
    // Comes after the remembered tab was set, so a tab asked for on opening takes precedence.
    ApplyLayout(query<core::InamedValues>(GetSiteGeneric()));
    m_tabs->setFocus();
}

void TPartnerForm::DeStartUp()
{
    m_tabs->disconnect(this);
    // First every page is told to stop, then each is waited for, so the pages wind down side by
    // side and not one after the other.
    for (TPartnerTab *page : std::as_const(m_pages))
        page->Stop(); // all at once
    for (TPartnerTab *page : std::as_const(m_pages))
        page->StopAndWait();
}

QWidget *TPartnerForm::makeStatusBar()
{
    auto bar = named("TBXStatusBar", new JXSECmn::TTBXStatusBar);
    m_status = named("pnStatus", bar->AddPanel(1));
    m_progress = named("ProgressBar", gauge(160));
    m_progress->setRange(0, 100);
    bar->addPermanentWidget(m_progress);
    return bar;
}

void TPartnerForm::SetProject(const Ref<core::ISiteGeneric> &site)
{
    if (!site)
        throw Exception(tr("Cannot determine the active project."));
    // Opened before anything is changed: if this throws, form and pages keep their former project.
    const TProject project{OpenProject(site->GetId(), site->GetUrl()), site->GetId(), site->GetUrl()};
    SetSiteGeneric(site);
    for (TPartnerTab *page : std::as_const(m_pages))
        page->SetProject(project);
    CurrentTab().Reload();
    updateControls();
}

void TPartnerForm::ApplyLayout(const Ref<core::InamedValues> &values)
{
    // Without values, or without this one among them, the current tab stays.
    if (const QVariant tab = values ? values->GetValue("ActiveTabIndex") : QVariant(); !tab.isNull())
        m_tabs->setCurrentIndex(tab.toInt());
}

TPartnerTab &TPartnerForm::CurrentTab() const
{
    return *m_pages[m_tabs->currentIndex()];
}

bool TPartnerForm::IsBusy() const
{
    return std::ranges::any_of(m_pages, &TPartnerTab::IsBusy);
}

void TPartnerForm::updateControls()
{
    TPartnerTab &tab = CurrentTab();
    const bool runs = tab.IsBusy();
    // The button is touched only when its caption changes. An empty caption always gets through: a
    // new button has an empty text too, and would seem unchanged and stay visible.
    if (const QString caption = runs ? tr("Stop") : tab.StartCaption(); caption != m_start->text() || caption.isEmpty()) {
        m_start->setText(caption);
        m_start->setIcon(zqStSkins::icon(QString("main/colored-buttons/") + (runs ? "stop" : tab.StartPicture())));
        skinned(runs ? "button red" : "button green", m_start)->setVisible(!caption.isEmpty());
    }
    m_errors->setVisible(tab.HasErrors());
    m_status->SetText(tab.StatusText());
    m_progress->setValue(tab.Percent());
    m_progress->setVisible(runs);
    for (int i = 0; i < m_pages.size(); ++i) { // work goes on behind other tabs
        // The icon itself records what was last shown. Busy without an icon, or idle with one, are
        // the two cases to correct; in the others both sides differ and nothing is redrawn.
        if (const bool busy = m_pages[i]->IsBusy(); busy == m_tabs->tabIcon(i).isNull())
            m_tabs->setTabIcon(i, busy ? zqStSkins::icon("main/reload") : QIcon());
    }
    // Still null during the first call from StartUp, where the project box is made last.
    if (m_projects)
        m_projects->setEnabled(!IsBusy());
    // A page may have no list. The four actions need one with at least one visible row, and a page
    // that is not working.
    const zqStSkinTree::TTree *tree = tab.ReportSource().Tree;
    for (const ReportAction action : {ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail})
        m_reports->SetEnabled(action, !runs && tree && !tree->Root()->shown().empty());
}

Ref<jxReport::IjxReport> TPartnerForm::CreateReport() const
{
    const TReportSource shown = CurrentTab().ReportSource();
    const auto report = JXSECmn::NewJXReport(shown.ReportId);
    const auto source = query<jxReportTree::IreportDataSourceTree>(JXSECmn::NewJXReportDS(jxReportTree::IreportDataSourceTree::iid));
    if (!report || !source)
        throw Exception(tr("The report engine is not installed."));
    // A page without a list gives no report, which is no error, unlike a missing report engine.
    if (!shown.Tree)
        return {};
    const auto values = report->GetData()->Params();
    values->SetValue("report::localize", JXSECmn::ReportsLocalization());
    values->SetValue("report::fullname", shown.Title);
    values->SetValue("report::description", shown.Description);
    values->SetValue("report::plugin", ToolCaption);
    values->SetValue("site::url", CurrentTab().Project().Url);
    values->SetValue("project::localid", CurrentTab().Project().GlobalId);
    if (!shown.Filter.isEmpty())
        jxReport::AddFact(*values, "Filter:", shown.Filter);
    CurrentTab().DescribeList(*values);
    source->SetTree(*shown.Tree);
    source->Fill(report->GetData());
    // The page's own additions, if it has any, come last and find the report already filled from
    // the list.
    if (shown.Fill)
        shown.Fill(*report);
    return report;
}

} // namespace Allyscout

// The audit's window. What it may do follows from what its site is doing: see showState().
#include "Coreforms/Plugformbase.h"
#include "core/Log.h"
#include "framework/contracts/Host.h"
#include "platform/system/Responds.h"
#include "radovoz/window/ReportView.h"
#include "radovoz/reports/Reports.h"
#include "radovoz/window/SiteView.h"
#include "radovoz/window/StatusBar.h"
#include "radovoz/window/uInspectcfgFrm.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqBase/OnlineService.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqcommon/uNoises.h"
#include "zqdlgs/frmTeach.h"
#include <QEventLoop>
#include <QFileInfo>
#include <QMessageBox>
#include <QTabBar>
#include <QTimer>

namespace radovoz {

using namespace zqStSkinCtrls;
using zqVaxoCtrls::ReportAction;

// Holds one project at a time. openProject() makes the behavior and the site; the views follow in
// sessionLoaded(), once the site reports that it is open. From then on the site calls back through
// TBehavior, and showState() works out anew which controls are enabled or visible. Leaving a
// project goes through askSave() and leave(), which waits for the site to close without blocking.
class TAuditForm : public Extend<Coreforms::TPluginForm, core::IProjectForm, core::IFormLayout>
{
public:
    using Extend::Extend;
    // May run after DeStartUp() has done the same; the pointers are empty then.
    ~TAuditForm() override { dropProject(); }
    void StartUp() override;
    bool CloseQuery() override;
    void DeStartUp() override { dropProject(); }
    void SetProject(const Ref<core::ISiteGeneric> &project) override;
    // Nothing is stored. The wanted tab is only read, by StartUp() and ApplyLayout().
    void SaveLayout(const Ref<core::InamedValues> &) override {}
    void ApplyLayout(const Ref<core::InamedValues> &values) override;

private:
    // The values are the page indexes in m_tabs, and also the numbers that tabOf() reads from a
    // layout.
    enum Tab { Check, Reports, History };
    // The order counts, as isIdle() accepts everything up to Asking. Asking lasts while the
    // question is open, Saving until the site has closed, and Done means that CloseQuery() may let
    // the window go.
    enum class Leaving { No, Asking, Saving, Done }; // its project

    // Passes the site's reports on to the window. The site is constructed with a reference to it,
    // so it has to outlive the site.
    struct TBehavior : TFormBehavior
    {
        TBehavior(TAuditForm &window, int project) : TFormBehavior(project), window(window) {}
        void ActivityChanged(TActivity) override { window.showState(); }
        void OptionsChanged() override { window.optionsChanged(); }
        void SessionLoaded(bool isOpen) override { isOpen ? window.sessionLoaded() : window.giveUp({}); }
        void ScanEnded(const TScanOutcome &outcome) override { window.scanEnded(outcome); }
        void Recounted() override { window.showResults(); }
        TAuditForm &window;
    };

    QWidget *makeCheckTab();
    QWidget *makeScanBar();
    void openProject();
    void dropViews();
    void dropProject();
    void giveUp(const QString &reason);
    void sessionLoaded();
    void optionsChanged();
    // m_results exists only between sessionLoaded() and dropViews(), and m_site exists throughout
    // that time, so testing the first covers both. An open question about saving still counts as
    // idle.
    bool isIdle() const { return m_results && m_site->Activity() == TActivity::Idle && m_leaving <= Leaving::Asking; }
    bool isScanning() const { return m_site && m_site->Activity() == TActivity::Scanning; }
    void showState();
    void showResults(TSiteView::List list = TSiteView::Warnings, TSiteView::Pane pane = TSiteView::Properties);
    void showTab();
    void showWantedTab();
    void updateReportCommands();
    bool confirm(const QString &question) { return QMessageBox::question(this, windowTitle(), question) == QMessageBox::Yes; }

    TScanMode offeredMode() const;
    void updateScanButton();
    void saveLocalScan();
    void editOptions();
    void scan(TScanMode mode);
    std::optional<TScanMode> askContinue();
    void pause();
    void showProgress();
    void scanEnded(const TScanOutcome &outcome);

    std::optional<bool> askSave(); // none: the user stays
    void leave(bool save, std::function<void(bool hasLeft)> done);
    bool mayChangeProject();

    QWidget *m_projects = nullptr;
    QTabWidget *m_tabs = nullptr;
    QStackedWidget *m_views = nullptr;
    QWidget *m_startSheet = nullptr;
    zqHtmlPreview::HtmlView *m_startPage = nullptr;
    QCheckBox *m_localScan = nullptr, *m_scanBad = nullptr;
    QLineEdit *m_homePageEdit = nullptr;
    QPushButton *m_run = nullptr, *m_pause = nullptr, *m_options = nullptr;
    TAuditStatusBar *m_status = nullptr;
    zqVaxoCtrls::TjxReportMgr *m_reportCommands = nullptr;
    // Handed to the file edit. The code takes the path from here, not from the edit.
    QString m_homePage;
    QTimer m_updater;

    // These belong to the project. The views come when the site is open.
    std::unique_ptr<TBehavior> m_behavior;
    // Declared between the behavior and the views, so that plain destruction also takes the views
    // first, then the site, then the behavior.
    std::unique_ptr<TSite> m_site;
    std::unique_ptr<TSiteView> m_results;
    std::unique_ptr<QWidget> m_scanSheet;
    // Belongs to m_scanSheet and is gone with it, so use it only while that sheet exists.
    TScanTree *m_scanTree = nullptr;
    std::unique_ptr<TReportView> m_reports;
    std::optional<zqDialogUtils::Closed> m_closed; // while the site is busy
    bool m_hasPages = false, m_saveFailed = false, m_isOffline = false;
    TScanMode m_mode = TScanMode::New; // of the running scan
    Leaving m_leaving = Leaving::No;
    std::optional<int> m_wantedTab; // as soon as the site is idle
};

static std::optional<int> tabOf(const Ref<core::InamedValues> &values)
{
    // "1" gives the reports' tab; a missing value, a word or "-1" gives none. There is no upper
    // limit here: showWantedTab() drops an index whose tab isn't visible.
    bool isNumber = false;
    const int tab = values ? values->GetValue(QStringLiteral("TopPageControl.PageIndex")).toInt(&isNumber) : 0;
    return isNumber && tab >= 0 ? std::optional(tab) : std::nullopt;
}

void TAuditForm::StartUp()
{
    setProperty("helpContext", 5020);
    // The pages stand in the order of enum Tab. The last two are empty columns, into which
    // showTab() puts the one report view.
    m_tabs = named("TopPageControl", tabs({{tr("1. Check Site Quality"), makeCheckTab()}, {tr("2. View Reports"), column({})},
                                           {tr("3. Report History"), column({})}}));
    zqdlgs::addTeachMe(*m_tabs, PluginName);
    m_status = named("StatusBar", new TAuditStatusBar);
    setLayout(fill(column({grow(m_tabs), m_status}, 0)));

    // The function looks up the shown report when it is called, so the manager can outlive the
    // views of one project. Without a shown report it gives null.
    m_reportCommands = new zqVaxoCtrls::TjxReportMgr(this, [this]() -> Ref<IInterface> {
        return m_reports && !m_reports->ShownReport().isEmpty() ? OpenReport(m_reports->ShownReport()) : nullptr;
    });
    // Connected after m_reportCommands is made, because showTab() goes on to use it.
    connect(m_tabs, &QTabWidget::currentChanged, this, &TAuditForm::showTab);
    const auto projects = named("ProjectsTreeX", new zqVaxoCtrls::TProjectsBox(*this));
    m_projects = projects;
    // Choosing another project waits here until the present one is saved or given up; false keeps
    // the present one.
    connect(projects, &zqVaxoCtrls::TProjectsBox::OnChangingProject, this, [this](int, bool &allow) { allow = mayChangeProject(); });
    m_updater.callOnTimeout(this, &TAuditForm::showProgress);
    // Five times a second, from scan() until scanEnded() or dropViews().
    m_updater.setInterval(200);
    openProject();
    // Has to follow openProject(), which clears m_wantedTab through dropProject(). The tab is
    // opened by showState() when the site is idle.
    m_wantedTab = tabOf(query<core::InamedValues>(GetSiteGeneric()));
}

QWidget *TAuditForm::makeCheckTab()
{
    m_startPage = named("Viewer", new zqHtmlPreview::HtmlView([this](const QString &address) {
        // The buttons are looked up at the click, because makeScanBar() creates them after this
        // page. A link to a disabled button does nothing, as click() ignores it, so the page needs
        // no state of its own.
        const std::pair<QStringView, QAbstractButton *> spots[] = {{u"scan", m_run}, {u"local", m_localScan}, {u"options", m_options}};
        for (const auto &[name, button] : spots) {
            if (address == name)
                button->click();
        }
    }));
    m_views = new QStackedWidget;
    m_views->addWidget(m_startSheet = named("PanelStart", group(tr("Control Site Quality"), m_startPage)));
    QVBoxLayout *views = column({m_views});
    views->setContentsMargins(8, 8, 8, 8);
    QVBoxLayout *all = fill(column({grow(views), makeScanBar()}, 0));
    return panel(all);
}

QWidget *TAuditForm::makeScanBar()
{
    m_localScan = named("cbLocalScan", new QCheckBox(tr("Local scanning")));
    m_homePageEdit = named("LSHomePage", zqDialogUtils::fileEdit(m_homePage, tr("HTML pages (*.htm *.html);;All files (*)")));
    // The mode is worked out at the click, from the marks and the check box as they are then.
    m_run = named("tbbRun", mainButton(tr("Scan"), [this] { scan(offeredMode()); }, "radovoz/scan"));
    m_pause = named("tbbAbort", stopButton(tr("Pause"), [this] { pause(); }, "radovoz/pause"));
    m_scanBad = named("cbScanBad", new QCheckBox(tr("Scan detected errors only")));
    m_options = named("btOptions", button(tr("Options..."), [this] { editOptions(); }));

    QFormLayout *homePage = fill(form({{tr("Select the local copy of your Home page"), m_homePageEdit}}));
    QWidget *local = named("PanelLocalScan", panel(homePage));
    local->hide();
    // toggled also comes from setChecked() and keeps the row in step with the options. clicked
    // comes from the user, or from the start page's link, so just those save.
    connect(m_localScan, &QCheckBox::toggled, local, &QWidget::setVisible);
    connect(m_localScan, &QCheckBox::clicked, this, &TAuditForm::saveLocalScan);
    connect(m_homePageEdit, &QLineEdit::editingFinished, this, &TAuditForm::saveLocalScan);
    connect(m_homePageEdit, &QLineEdit::textChanged, this, [this] {
        // Typing sets the modified flag and setText() clears it. A typed path is thus saved when
        // editing ends, not at each letter, while a path set by code is saved at once.
        if (!m_homePageEdit->isModified()) // by its dialog
            saveLocalScan();
    });

    const auto side = [](QHBoxLayout *items) { // equal shares keep the button in the middle
        QWidget *made = panel(fill(items));
        made->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        return grow(made);
    };
    QVBoxLayout *all = column({row({side(row({m_localScan, stretch})), m_run, m_pause, side(row({m_scanBad, stretch, m_options}))}), local});
    all->setContentsMargins(16, 8, 16, 8);
    QWidget *bar = named("PanelBottom", panel(all, "dialog buttons"));
    bar->setProperty("helpContext", 5022);
    return bar;
}

void TAuditForm::SetProject(const Ref<core::ISiteGeneric> &project)
{
    // Comes first, since openProject() asks GetSiteGeneric() for the project.
    SetSiteGeneric(project);
    openProject();
}

void TAuditForm::dropViews()
{
    // showProgress() uses the site and the scan tree, so the timer stops before they go. m_closed
    // was given pointers to the views and is released before they are deleted.
    m_updater.stop();
    m_closed.reset();
    m_reports.reset();
    m_scanSheet.reset();
    m_results.reset();
    // Makes showState() fall back on the start sheet instead of the deleted results.
    m_hasPages = false;
}

void TAuditForm::dropProject()
{
    // From the user to the used: the views refer to the site, and the site to the behavior.
    dropViews();
    m_site.reset();
    m_behavior.reset();
    m_saveFailed = false;
    m_wantedTab.reset();
}

void TAuditForm::openProject()
{
    dropProject();
    m_leaving = Leaving::No;
    // There is no report view at this point, so showTab() just updates the report commands.
    m_tabs->setCurrentIndex(Check);
    m_status->ClearCounters();
    m_status->ShowStatusText({});
    m_startPage->LoadFromFile(TemplatePage("loadingdata.html"));
    try {
        const auto project = GetSiteGeneric();
        // No project takes the same way as a failure: giveUp() shows this text, but logs nothing,
        // as it has no project to name.
        if (!project)
            throw Exception(tr("Choose a Site"));
        m_behavior = std::make_unique<TBehavior>(*this, project->GetId());
        m_site = std::make_unique<TSite>(*m_behavior, TPropertyContainer::Of(*project));
        // Returning from here doesn't mean that the site is open. SessionLoaded() tells that, and
        // the views are made there.
        m_site->Open();
    } catch (const Exception &error) {
        giveUp(error.text());
    }
}

// Only another project can be chosen then.
void TAuditForm::giveUp(const QString &reason)
{
    // Reached without m_results, so isIdle() is false and showState() leaves the scan controls
    // disabled, while the list of projects stays enabled.
    const QString text = tr("Cannot continue running this task due to Radovoz error. Try closing and then restarting Radovoz.");
    m_startPage->setHtml("<body style='margin: 24px'><p>" + text + "<p>" + reason.toHtmlEscaped());
    if (const auto project = GetSiteGeneric())
        zqVaxoUtils::MessageToMeX(PluginName, project->GetId(), reason.isEmpty() ? text : text + u'\n' + reason, core::LogError);
    showState();
}

void TAuditForm::sessionLoaded()
{
    try {
        // Made before m_results. If it throws, isIdle() stays false and giveUp() leaves a
        // consistent window.
        m_reports = std::make_unique<TReportView>(*m_site);
    } catch (const Exception &error) {
        return giveUp(error.text());
    }
    connect(m_reports.get(), &TReportView::ShownReportChanged, this, &TAuditForm::updateReportCommands);
    connect(m_reports.get(), &TReportView::Busy, this, [this](bool isBusy) { isBusy ? m_status->ShowGauge(tr("Processing...")) : m_status->HideGauge(); });
    connect(m_reports.get(), &TReportView::HistoryChanged, this, [this](bool hasGrown) {
        // An emptied history is left before showState() hides its tab; a grown one is opened after
        // showState() has made the tab visible.
        if (!m_reports->HasHistory())
            m_tabs->setCurrentIndex(Reports);
        showState();
        if (hasGrown)
            m_tabs->setCurrentIndex(History);
    });

    m_results = std::make_unique<TSiteView>(*m_site);
    // m_views becomes the parent, yet the unique_ptr keeps the ownership. Deleting the view takes
    // it out of the stack, and that has to happen before the window deletes its children.
    m_views->addWidget(named("PanelAll", m_results.get()));
    connect(m_results.get(), &TSiteView::MarksChanged, this, &TAuditForm::updateScanButton);
    connect(m_results.get(), &TSiteView::FormsChanged, this, [this] {
        m_status->ShowCounters(*m_site);
        updateScanButton();
    });
    connect(m_results.get(), &TSiteView::ScanMarkedWanted, this, [this] { scan(TScanMode::Selected); });
    connect(m_results.get(), &TSiteView::StatusText, m_status, &TAuditStatusBar::ShowStatusText);
    connect(m_results.get(), &TSiteView::PreviewProgress, this, [this](int percent) {
        // While the site is busy the gauge shows the site's work, so the preview leaves it alone.
        if (isIdle())
            percent < 100 ? m_status->ShowGauge({}, percent) : m_status->HideGauge();
    });
    m_scanTree = named("ScanTree", new TScanTree(*m_site));
    ViewSwitch *found = named("ScanFilter", toolSwitch({{tr("Errors"), "notify/small/icon-error"}, {tr("URLs"), "radovoz/lists/urls"}}));
    connect(found, &ViewSwitch::changed, m_scanTree, &TScanTree::ShowAll);
    m_scanSheet.reset(named("PanelScan", group(tr("List of pages"), {row({found, stretch}), grow(m_scanTree)})));
    m_views->addWidget(m_scanSheet.get());
    QWidget *before = m_scanTree; // the bar is older than the views, but stands below them
    for (QWidget *control : std::initializer_list<QWidget *>{m_localScan, m_run, m_pause, m_scanBad, m_options, m_homePageEdit})
        setTabOrder(std::exchange(before, control), control);

    // A valid date means that a scan was made but, if this page is seen, found no pages; otherwise
    // there was no scan yet.
    m_startPage->LoadFromFile(TemplatePage(m_site->ScanInfo().Date.isValid() ? "NoPages.html" : "NoData.html"));
    optionsChanged();
    showResults();
    // After showResults(), which sets m_hasPages.
    passFocus(m_hasPages ? static_cast<QWidget *>(m_results.get()) : m_run);
}

void TAuditForm::optionsChanged()
{
    // Options may change before the site is open. sessionLoaded() calls this again when the views
    // exist.
    if (!m_results)
        return;
    const auto options = m_site->Config().Options();
    // The box is set before the path: setText() leads to saveLocalScan(), which would otherwise
    // store the box's old state. An equal path isn't set again, which keeps the cursor where the
    // user has it.
    m_localScan->setChecked(options->IsLocalScan);
    if (m_homePage != options->LSHomePage)
        m_homePageEdit->setText(options->LSHomePage);
    m_results->Repaint();
    m_status->ShowCounters(*m_site);
    updateScanButton();
}

void TAuditForm::showState()
{
    // Works from the site's activity, m_leaving and m_hasPages alone, so repeated calls do no
    // harm. Call it after changing one of them.
    const bool idle = isIdle(), scanning = isScanning();
    // m_closed keeps the results and reports disabled as long as it exists. It is made once per
    // busy time, however often this runs meanwhile.
    if (idle)
        m_closed.reset();
    else if (m_results && !m_closed)
        m_closed.emplace(QList<QWidget *>{m_results.get(), m_reports.get()});
    m_tabs->setTabVisible(History, m_reports && m_reports->HasHistory());
    // The current tab stays enabled even when the site is busy, because Qt would move to another
    // tab if it were disabled.
    for (const Tab tab : {Check, Reports, History})
        m_tabs->tabBar()->setTabEnabled(tab, idle || tab == m_tabs->currentIndex());
    m_views->setCurrentWidget(scanning ? m_scanSheet.get() : m_hasPages ? m_results.get() : m_startSheet);
    m_pause->setEnabled(scanning);
    m_pause->setVisible(scanning);
    m_projects->setEnabled(!scanning);
    m_run->setVisible(!scanning);
    m_scanBad->setVisible(m_hasPages && !scanning);
    for (QWidget *control : std::initializer_list<QWidget *>{m_run, m_options, m_localScan, m_homePageEdit})
        control->setEnabled(idle);
    updateScanButton();
    updateReportCommands();
    // The state may change before the queued call runs, so showWantedTab() tests it again. It also
    // takes the wish, so several queued calls switch the tab once.
    if (idle && m_wantedTab) // after what the site is about to tell
        QMetaObject::invokeMethod(this, &TAuditForm::showWantedTab, Qt::QueuedConnection);
    if (!m_site || m_site->Activity() == TActivity::Idle)
        m_status->HideGauge();
    else
        m_status->ShowGauge(m_leaving == Leaving::Saving ? tr("Closing...") : tr("Processing..."));
}

void TAuditForm::showResults(TSiteView::List list, TSiteView::Pane pane)
{
    // Has to be set before showState(), which chooses between the results and the start sheet by
    // it.
    m_hasPages = m_site->Storage().Store().GetPageCount();
    m_results->ShowList(list, pane);
    m_status->ShowCounters(*m_site);
    showState();
    // The reports' tab may be the open one, and its list is then brought up to date with the new
    // results.
    if (m_tabs->currentIndex() == Reports && isIdle())
        m_reports->ShowReports();
}

void TAuditForm::showTab()
{
    const int tab = m_tabs->currentIndex();
    if (m_reports && tab != Check) {
        // One view serves both tabs. Adding it to the other layout changes its parent, which can
        // hide it, so show() follows.
        m_tabs->currentWidget()->layout()->addWidget(m_reports.get());
        m_reports->show();
        tab == Reports ? m_reports->ShowReports() : m_reports->ShowHistory();
    }
    updateReportCommands();
}

void TAuditForm::updateReportCommands()
{
    // isIdle() comes first, because it implies that m_reports exists.
    const bool hasReport = isIdle() && m_tabs->currentIndex() != Check && !m_reports->ShownReport().isEmpty();
    for (const ReportAction action : {ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail})
        m_reportCommands->SetEnabled(action, hasReport);
    m_reportCommands->SetEnabled(ReportAction::Publish, hasReport && zqBase::HasOnlineService() && m_reports->IsShownPublishable());
}

void TAuditForm::ApplyLayout(const Ref<core::InamedValues> &values)
{
    const std::optional<int> tab = tabOf(values);
    // A layout that wants the Check tab leaves a running scan alone. The other tabs can't be
    // opened during a scan, so the user is asked to stop it first.
    if (!tab || (isScanning() && (*tab == Check || !confirm(tr("Do you want to cancel scanning to view the reports?")))))
        return;
    m_wantedTab = tab;
    // Asked again, since the scan may have ended while the question was open.
    if (isScanning())
        pause();
    // Does nothing while the site is still pausing; m_wantedTab then waits for showState().
    showWantedTab();
}

void TAuditForm::showWantedTab()
{
    if (!m_wantedTab || !isIdle())
        return;
    // The wish is taken before the test, so a tab that isn't visible, such as an empty history, is
    // forgotten and not tried again.
    if (const int tab = *std::exchange(m_wantedTab, {}); m_tabs->isTabVisible(tab))
        m_tabs->setCurrentIndex(tab);
}

TScanMode TAuditForm::offeredMode() const
{
    // The first that applies wins: marked pages, then a paused scan, then the errors box, then a
    // new scan. With three pages marked and a scan paused, the marked pages are offered. Needs an
    // open site.
    return !m_site->NoPagesMarked() ? TScanMode::Selected
         : m_site->CanContinueScan() ? TScanMode::Continue
         : m_scanBad->isChecked() && m_hasPages ? TScanMode::Bad : TScanMode::New;
}

void TAuditForm::updateScanButton()
{
    // Before the views exist there may be no site to ask, so the button just says "Scan".
    const TScanMode mode = m_results ? offeredMode() : TScanMode::New;
    m_run->setText(mode == TScanMode::Selected ? tr("Scan selected") : mode == TScanMode::Continue ? tr("Continue") : tr("Scan"));
    // Marked pages and a paused scan come before this box in offeredMode(), so it is disabled
    // while it would have no effect.
    m_scanBad->setEnabled(isIdle() && (mode == TScanMode::New || mode == TScanMode::Bad));
}

void TAuditForm::saveLocalScan()
{
    // The site's options aren't written while it is busy or being left.
    if (!isIdle())
        return;
    const auto options = m_site->Config().Options();
    // Leaving the edit without a change also ends up here, and should write nothing.
    if (options->IsLocalScan == m_localScan->isChecked() && options->LSHomePage == m_homePage)
        return;
    m_site->Config().SaveLocalScanOptions(m_localScan->isChecked(), m_homePage);
    updateScanButton();
}

void TAuditForm::editOptions()
{
    // Puts the bar's own settings into the options before the dialog works on them.
    saveLocalScan();
    TInspectcfgFrm(*m_site, GetSiteGeneric()->GetDescription()).exec();
    m_site->OptionsChanged();
}

std::optional<TScanMode> TAuditForm::askContinue()
{
    QMessageBox box(QMessageBox::Question, windowTitle(), tr("Do you want to continue the paused scan or start a new scan?"), QMessageBox::Cancel);
    // Both buttons have the same role, so the answer is told by the clicked button itself.
    // Anything but these two gives none, and scan() then starts nothing.
    QPushButton *goOn = box.addButton(tr("Continue"), QMessageBox::AcceptRole), *anew = box.addButton(tr("Start a new scan"), QMessageBox::AcceptRole);
    box.setDefaultButton(goOn);
    box.setModal(false);
    ShowModalOnlyForm(&box);
    m_run->setFocus();
    if (box.clickedButton() != goOn && box.clickedButton() != anew)
        return {};
    return box.clickedButton() == goOn ? TScanMode::Continue : TScanMode::New;
}

void TAuditForm::scan(TScanMode wanted)
{
    saveLocalScan();
    // If responds() says no, the file isn't looked at and the scan goes ahead.
    if (m_localScan->isChecked() && platform::responds(m_homePage) && !QFileInfo(m_homePage).isFile())
        return tellWrong(m_homePageEdit, tr("Please select the local copy of your Home page"));
    // Only a wish to continue leads to the question. Marked pages, errors and a new scan start
    // directly, and so does Continue if the site can't go on any more.
    const std::optional<TScanMode> mode = wanted == TScanMode::Continue && m_site->CanContinueScan() ? askContinue() : wanted;
    try {
        // A cancelled question or a refused start ends here, with the counters, the sentence and
        // the timer untouched.
        if (!mode || !m_site->StartScan(*mode))
            return;
    } catch (const Exception &error) {
        QMessageBox::critical(this, windowTitle(), error.text());
        return;
    }
    m_mode = *mode;
    // ShowProgress() doesn't write all the counters at first, so the figures of the last scan have
    // to go.
    m_status->ClearCounters();
    m_status->ShowStatusText(ConnectionModeText(*m_site));
    m_pause->setFocus();
    m_updater.start();
}

void TAuditForm::pause()
{
    m_site->Stop();
    // Stop() is a request, and the end comes later through ScanEnded(). Until then the disabled
    // button also tells showProgress() not to put a sentence in the bar.
    m_pause->setEnabled(false);
    m_status->ShowGauge(tr("Pausing..."));
    m_status->ShowStatusText({});
}

void TAuditForm::showProgress()
{
    const TScanProgress progress = m_site->TakeProgress();
    m_scanTree->Take(progress.rows);
    m_status->ShowProgress(m_site->ScanInfo().Seconds, progress, m_mode);
    // The sentence changes when isOffline flips, not at each tick: false, true, true writes it
    // once, at the second value. It isn't written after a pause was asked for.
    if (progress.step == TScanProgress::SearchingOrphans && m_pause->isEnabled())
        m_status->ShowStatusText(tr("Searching for orphaned files"));
    else if (progress.isOffline != std::exchange(m_isOffline, progress.isOffline) && m_pause->isEnabled())
        m_status->ShowStatusText(m_isOffline ? tr("No other site was found. Is this computer online?") : ConnectionModeText(*m_site));
}

void TAuditForm::scanEnded(const TScanOutcome &outcome)
{
    m_updater.stop();
    m_scanTree->Forget();
    // Cleared before showResults(), which updates the scan button; otherwise the errors would be
    // offered again.
    m_scanBad->setChecked(false);
    showResults();
    // Written after showResults(), so a sentence sent by the views while they are filled doesn't
    // replace it. A paused scan says so even if it also failed.
    m_status->ShowStatusText(outcome.stopped ? tr("Paused") : outcome.failed ? tr("The check ended with an error: its results may be incomplete")
                             : outcome.unreachable ? tr("Probably, site is unreachable") : tr("Check finished"));
    if (isVisible() && m_tabs->currentIndex() == Check)
        passFocus(outcome.stopped || !m_hasPages ? static_cast<QWidget *>(m_run) : m_results.get());
    // A pause, or a project that is being left, gets no sound and no question about forms.
    if (outcome.stopped || m_leaving != Leaving::No)
        return;
    if (outcome.mode != TScanMode::Bad)
        zqcommon::Noise(PluginName);
    const auto options = m_site->Config().Options();
    // With frmUseExist the question needs forms that are new; without it, any page with a form
    // will do.
    if (outcome.unreachable || !options->frmPrompt || (options->frmUseExist ? !m_site->HasNewForms() : m_site->Storage().GetFormPages().isEmpty()))
        return;
    askInFront(m_results.get(), [this] {
        // Nothing waits for the answer: the site may have more to do.
        auto *box = new QMessageBox(QMessageBox::Question, windowTitle(), tr("Pages with forms found.\nWould you like to fill in the forms?"),
                                    QMessageBox::Yes | QMessageBox::No, m_results.get());
        box->setAttribute(Qt::WA_DeleteOnClose);
        // The results are both the box's parent and the context of this connection, so a change of
        // project takes the box and its answer away. The box doesn't block, hence the new test for
        // idle.
        connect(box, &QDialog::finished, m_results.get(), [this](int answer) {
            if (answer == QMessageBox::Yes && isIdle())
                m_results->ShowList(TSiteView::Active, TSiteView::Preview);
        });
        box->open();
    });
}

std::optional<bool> TAuditForm::askSave()
{
    // A scan is unfinished while it runs, and also when it was paused and its results aren't saved
    // yet.
    const bool isUnfinished = isScanning() || (m_site->Modified() && m_site->StopPressed());
    // True means save. Nothing is asked if no scan is unfinished and no saving has failed, nor at
    // the end of the session, when the work is simply kept.
    if ((!isUnfinished && !m_saveFailed) || core::Host()->sessionEnds())
        return true;
    // While the box is open this makes mayChangeProject() and CloseQuery() refuse a second attempt
    // to leave.
    m_leaving = Leaving::Asking;
    const auto answer = QMessageBox::question(this, windowTitle(),
        isUnfinished ? tr("Keep this scan, to go on with it later?") : tr("Save changes?"),
        QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, QMessageBox::Yes);
    m_leaving = Leaving::No;
    return answer == QMessageBox::Cancel ? std::nullopt : std::optional(answer == QMessageBox::Yes);
}

// What can't be saved stays, until the user gives it up.
void TAuditForm::leave(bool save, std::function<void(bool)> done)
{
    // Has to come before Saving is set, because saveLocalScan() does nothing unless the site is
    // idle.
    saveLocalScan();
    m_leaving = Leaving::Saving;
    m_status->ShowStatusText({});
    m_site->Close(save, [this, save, done = std::move(done)](bool saved) {
        // A failure counts only if saving was wanted, so leaving without saving succeeds. After a
        // failure askSave() asks again, and there the user can give the changes up.
        m_saveFailed = save && !saved;
        // Set before done() runs, because CloseQuery() sets Done there.
        m_leaving = Leaving::No;
        showState();
        done(!m_saveFailed);
    });
    showState();
}

bool TAuditForm::mayChangeProject()
{
    if (!m_site)
        return true;
    if (m_site->Activity() != TActivity::Idle || m_leaving != Leaving::No)
        return false;
    const std::optional<bool> save = askSave();
    if (!save)
        return false;
    // Shared with the callback, which may still come after exec() was ended from elsewhere and
    // then needs a living loop to call.
    const auto loop = std::make_shared<QEventLoop>(); // the program's end stops it while the site is still being saved
    leave(*save, [loop](bool hasLeft) { loop->exit(hasLeft); });
    // The callback's true becomes 1 and false 0, so the project changes only after a reported
    // success. User input is held back meanwhile, so nothing can be clicked while the site closes.
    return loop->exec(QEventLoop::ExcludeUserInputEvents) > 0;
}

bool TAuditForm::CloseQuery()
{
    // With no site there is nothing to save. Done is set by the callback below, when the window
    // has nothing left to wait for.
    if (!m_site || m_leaving == Leaving::Done)
        return true;
    if (m_leaving == Leaving::Saving)
        return false;
    // If the question is already open, it isn't asked twice; this attempt counts as refused and
    // the host stays open.
    const std::optional<bool> save = m_leaving == Leaving::No ? askSave() : std::nullopt;
    if (!save) {
        KeepHostOpen();
        return false;
    }
    // Comes before leave(), whose callback ends with either KeepHostOpen() or workDone().
    closeWhenDone();
    leave(*save, [this](bool hasLeft) {
        if (!hasLeft)
            return KeepHostOpen();
        m_leaving = Leaving::Done;
        setUpdatesEnabled(false); // or it would show its start page for a moment
        // The views refer to the site, so they go before it is released. The site object itself
        // stays until dropProject().
        dropViews();
        m_site->Release([this] { workDone(); });
    });
    // Not yet: the site closes in its own time, and workDone() reports the end of it.
    return false;
}

} // namespace radovoz

// C linkage keeps the function's name unmangled, so it can be found by that name from outside.
extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<radovoz::TAuditForm>(helper, context);
}

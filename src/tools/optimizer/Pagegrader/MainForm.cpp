// The analyser's window: joins the pages, the tabs and the reports, and runs one job at a time.
#include "Coreforms/Plugformbase.h"
#include "Gradecommon/AnData.h"
#include "Pagegrader/AnalysisTabs.h"
#include "Pagegrader/CheckBoxes.h"
#include "Pagegrader/SetupTab.h"
#include "framework/contracts/Host.h"
#include "platform/network/Http.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqEmail/ExportMail.h"
#include "zqExport/ExportSave.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqcommon/uNoises.h"
#include "zqdlgs/frmTeach.h"
#include <QAction>
#include <QFileInfo>
#include <QMessageBox>
#include <QShortcut>
#include <QTabBar>

namespace Pagegrader {

using namespace zqStSkinCtrls;
using zqVaxoCtrls::ReportAction;

// Holds the state that the tabs share: the open project's data and reports, the one job that may
// run, and a report being saved. Changes of project, tab or page all pass through showPage, which
// reloads the settings and ends by updating the report commands.
class TMainForm : public Extend<Coreforms::TPluginForm, core::IProjectForm>
{
public:
    using Extend::Extend;
    void StartUp() override;
    // Drops a job that is still there, together with its hold on the controls.
    void DeStartUp() override { m_run.reset(); }
    void SetProject(const Ref<core::ISiteGeneric> &project) override;
    bool CloseQuery() override;

private:
    // The values are positions in the tab bar. Setup to SEView are also the positions in m_views,
    // and a report type plus Advice gives its tab, so the three orders have to change together.
    enum Tab { Setup, Advice, Density, SEView, History };
    struct Analysis
    {
        AnalysisSettings *settings;
        TReportBox *box;
    };
    // What exists just while a job runs. Members are destroyed in reverse order, so the job goes
    // before the controls are given back; keep it declared last.
    struct Run
    {
        std::unique_ptr<zqDialogUtils::Closed> closed;
        std::unique_ptr<Gradecore::TRunningJob> job;
    };

    QWidget *makeTabs();
    QWidget *makePages(const Engines &engines);
    QWidget *makeStatusBar();
    void watch(TReportsView &view);
    void openProject();
    void showTab();
    void showPage();
    const Analysis *analysis() const;

    void startAnalysis();
    void retrieveKeywords();
    void run(std::unique_ptr<Gradecore::TJobThread> job, const std::function<void()> &after);
    void showRunning(bool running);

    const TReport *shownReport() const;
    zqExport::TReportPage reportPage() const;
    void updateReportActions();
    void exportReport();
    void mailReport();

    TANDB m_data;
    TArchives m_archives;
    std::shared_ptr<platform::CookieJar> m_cookies; // of the project
    std::optional<Run> m_run;
    // Set while a report is being saved. Until then shownReport finds nothing and the project
    // can't be changed.
    std::optional<zqDialogUtils::Splash> m_saving;

    QTabBar *m_tabs = nullptr;
    QStackedWidget *m_body = nullptr, *m_views = nullptr;
    PageSheet *m_pages = nullptr;
    SetupTab *m_setup = nullptr;
    std::vector<Analysis> m_analyses; // by type
    TArchiveBox *m_history = nullptr;
    QWidget *m_left = nullptr, *m_projects = nullptr;
    QPushButton *m_start = nullptr;
    QLabel *m_status = nullptr;
    QProgressBar *m_progress = nullptr;
    zqVaxoCtrls::TReportMgr *m_commands = nullptr;
};

// Builds the window from the engines outwards, connects it and then opens the project.
void TMainForm::StartUp()
{
    // The engines come first, since the settings of each tab are built with them and need at least
    // one.
    Engines engines;
    try {
        engines = Gradecore::LoadEngineList();
    } catch (const Exception &error) {
        zqVaxoUtils::MessageToMeX(PluginName, GetSiteGeneric() ? GetSiteGeneric()->GetId() : -1, error.text(), core::LogError);
        // The failure has been logged, so this only stops the window from starting.
        throw Abort();
    }
    Gradecommon::SubscribeGrammar();
    helped(3001, this);
    m_commands = new zqVaxoCtrls::TReportMgr(this);
    m_commands->On(ReportAction::Print, [this] { zqHtmlPreview::HtmlPrint(reportPage().FileName); });
    m_commands->On(ReportAction::Preview, [this] { zqHtmlPreview::HtmlPreview(reportPage().FileName); });
    m_commands->On(ReportAction::Export, [this] { exportReport(); });
    m_commands->On(ReportAction::Mail, [this] { mailReport(); });

    QWidget *tabs = makeTabs();
    m_body = named("stMainNotebook", new QStackedWidget);
    m_body->setContentsMargins(8, 8, 8, 8);
    m_body->addWidget(makePages(engines));
    m_body->addWidget(m_history = helped(3012, named("FArchive", new TArchiveBox(m_archives))));
    watch(*m_history);
    setLayout(fill(column({tabs, grow(m_body), makeStatusBar()}, 0)));

    auto projects = new zqVaxoCtrls::TProjectsBox(*this);
    m_projects = projects;
    // A running job and a report being saved both belong to the open project, so it can't be
    // switched until they end.
    connect(projects, &zqVaxoCtrls::TProjectsBox::OnChangingProject, this, [this](int, bool &allow) { allow = !m_run && !m_saving; });
    new QShortcut(Qt::CTRL | Qt::Key_M, this, [this] { m_pages->ManageList(); }, Qt::WidgetWithChildrenShortcut);
    // Connected only after all is built: adding the first tab already changes the current one, and
    // showTab needs the pages and views.
    connect(m_tabs, &QTabBar::currentChanged, this, &TMainForm::showTab);
    connect(m_pages, &PageSheet::chosen, this, &TMainForm::showPage);
    zqUtils::storePlacement(this, "Analyzer\\UI", {"ChooseSettingsPavSplitter", "BoxSplitter"});
    // Fills the finished window, also when there is no project yet.
    openProject();
    m_pages->setFocus();
}

QWidget *TMainForm::makeTabs()
{
    m_tabs = named("TopPageControl", new QTabBar);
    m_tabs->setExpanding(false);
    m_tabs->setDrawBase(false);
    const std::pair<QString, const char *> tabs[] = {{tr("Setup"), "search_partner"}, {tr("Optimization Advice and Analysis"), "get_advice"},
        {tr("Density Analysis Report"), "density"}, {tr("SE View Report"), "se_view"}, {tr("Reports History"), "report_history"}};
    // Added in the order of Tab, as the code compares positions with its values.
    for (const auto &[text, picture] : tabs)
        m_tabs->addTab(zqStSkins::icon(QString("optimization/plug-in-tabs/") + picture), text);
    QHBoxLayout *line = row({m_tabs, stretch, zqdlgs::teachMeLink(PluginName)});
    line->setContentsMargins(8, 0, 8, 0);
    auto edge = new QFrame;
    edge->setFrameShape(QFrame::HLine);
    edge->setFixedHeight(1);
    QWidget *made = panel(fill(column({line, edge}, 0)));
    return made;
}

QWidget *TMainForm::makePages(const Engines &engines)
{
    m_pages = helped(3011, new PageSheet(m_data));
    m_setup = helped(3011, new SetupTab(*m_pages));
    connect(m_setup, &SetupTab::retrieveClicked, this, &TMainForm::retrieveKeywords);
    m_views = new QStackedWidget;
    // Setup takes position 0, so that the report boxes added below get the positions of their
    // tabs.
    m_views->addWidget(m_setup);
    QVBoxLayout *left = column({grow(m_pages)});
    const char *const names[] = {"OptimizeReportBox", "DensityReportBox", "SEReportBox"};
    // The order of the types is the order of m_analyses, which analysis() relies on. Their help
    // numbers follow it too: 3008 for advice, 3009 for density, 3010 for the last.
    for (const TReportType type : {rtAdvice, rtDensity, rtSEView}) {
        const Analysis made{helped(3008 + type, NewAnalysisSettings(type, *m_pages, engines)),
                            helped(3008 + type, named(names[type], new TReportBox(m_archives, type)))};
        left->addWidget(made.settings);
        m_views->addWidget(made.box);
        watch(*made.box);
        m_analyses.push_back(made);
    }
    m_left = scrolling(left, {}); // in a low window
    m_left->setMinimumWidth(280);

    m_start = named("StartStopTBXButton", mainButton({}, [this] { startAnalysis(); }));
    m_start->setMinimumWidth(120);
    // Gives the button, made without a text, its first text, picture and colour.
    showRunning(false);
    QWidget *right = panel(fill(column({grow(m_views)})));
    static_cast<QBoxLayout *>(right->layout())->addWidget(m_start, 0, Qt::AlignHCenter);
    QSplitter *both = named("ChooseSettingsPavSplitter", split(Qt::Horizontal, {m_left, right}));
    // Width gained by the window goes to the reports on the right, not to the settings.
    both->setStretchFactor(1, 1);
    both->setSizes({410, 1000});
    return both;
}

QWidget *TMainForm::makeStatusBar()
{
    m_status = styled("status", new QLabel);
    m_progress = gauge(120);
    m_progress->hide();
    return named("SetupStatusBar", statusLine({m_status, stretch, m_progress}));
}

// Connects a view's pane to the window's commands. It is called once for each report box and once
// for the history, so all of them share the same handlers.
void TMainForm::watch(TReportsView &view)
{
    ReportPane *pane = &view.pane();
    connect(pane, &ReportPane::OnDocComplete, this, &TMainForm::updateReportActions);
    connect(pane, &ReportPane::OnExport, this, &TMainForm::exportReport);
    connect(pane, &ReportPane::OnEMail, this, &TMainForm::mailReport);
    connect(&view, &TReportsView::OnAfterDelete, this, &TMainForm::updateReportActions);
    // For the link of the hint pages, which takes its own page away.
    connect(named("acManageList", new QAction(pane)), &QAction::triggered, m_pages, &PageSheet::ManageList, Qt::QueuedConnection);
}

void TMainForm::SetProject(const Ref<core::ISiteGeneric> &project)
{
    // Sent before the project is replaced, so that whoever still holds edits meets the old project
    // and not the new one.
    Q_EMIT m_pages->leaving();
    SetSiteGeneric(project);
    openProject();
}

void TMainForm::openProject()
{
    const auto project = GetSiteGeneric();
    // Each project starts with an empty jar. A job holds its own share of the jar it was given, so
    // replacing it here takes nothing from the job.
    m_cookies = std::make_shared<platform::CookieJar>();
    // Without a project the number is 0, and the body is disabled below.
    m_data.open(project ? project->GetId() : 0);
    m_archives.open(ReportFolder(m_data.project()));
    m_body->setEnabled(bool(project));
    m_pages->openProject(project ? project->GetUrl() : QString());
    showTab();
}

// The settings and report box of the current tab, or null on Setup and History. Density, at
// position 2, gives m_analyses[1].
const TMainForm::Analysis *TMainForm::analysis() const
{
    const int tab = m_tabs->currentIndex();
    return tab >= Advice && tab <= SEView ? &m_analyses[size_t(tab - Advice)] : nullptr;
}

void TMainForm::showTab()
{
    // Lets pending edits be handled before their controls are hidden.
    Q_EMIT m_pages->leaving();
    const int tab = m_tabs->currentIndex();
    // The body has two pages: 0 is shared by the first four tabs, 1 is the history.
    m_body->setCurrentIndex(tab == History);
    // For History the position is 4, past the last view; the stack ignores it and keeps its page,
    // which is hidden then anyway.
    m_views->setCurrentIndex(tab);
    for (const Analysis &each : m_analyses)
        each.settings->setVisible(&each == analysis());
    m_start->setVisible(analysis());
    if (tab == History)
        m_history->ShowNewest();
    showPage();
}

// Brings everything in line with the chosen page. With none, the settings get an empty row and are
// disabled.
void TMainForm::showPage()
{
    const TPageRow *page = m_pages->page();
    m_setup->load();
    for (const Analysis &each : m_analyses) {
        each.settings->load(page ? *page : TPageRow());
        each.settings->setEnabled(page);
    }
    // startAnalysis uses the page without testing it, so the button must stay disabled while there
    // is none.
    m_start->setEnabled(page);
    if (analysis())
        analysis()->box->SetPageFilter(page ? page->Page : QString());
    m_status->setText(tr("Pages: %1").arg(m_pages->count()));
    updateReportActions();
}

void TMainForm::showRunning(bool running)
{
    m_start->setText(running ? tr("Stop") : tr("Start"));
    m_start->setToolTip(running ? tr("Stop task") : tr("Start task"));
    m_start->setIcon(zqStSkins::icon(running ? "main/colored-buttons/stop" : "main/colored-buttons/start"));
    skinned(running ? "button red" : "button green", m_start)->update();
}

// Starts the current tab's job, or cancels the running one, as the same button serves for both.
void TMainForm::startAnalysis()
{
    if (m_run)
        return m_run->job->Cancel();
    // Sent before the page is copied, so that the job gets what was edited last.
    Q_EMIT m_pages->leaving();
    const TPageRow page = *m_pages->page();
    TReportBox *box = analysis()->box;
    auto job = analysis()->settings->makeJob(page);
    // Nothing has been changed yet, so the window is simply left as it was.
    if (!job)
        return;
    // The settings supplied what is special to the job; the window adds what all three kinds need.
    job->PageUrl = m_pages->address();
    job->LocalPage = m_pages->isLocal();
    job->StoredPage = page.Page;
    job->SiteUrl = GetSiteGeneric()->GetUrl();
    job->ReportsFolder = m_archives.folder();
    job->OnProgress = [this](int percent) { m_progress->setValue(percent); };
    job->OnAnalysing = [box] { box->ShowSplash("analyzing.html"); };
    m_progress->setRange(0, 100);
    m_progress->setValue(0);
    showRunning(true);
    box->ShowSplash("quering.html");
    // Runs when the job is gone. The archives are reloaded before showPage, so that the new report
    // can be found and shown.
    run(std::move(job), [this] {
        showRunning(false);
        m_archives.reload();
        showPage();
        zqcommon::Noise(PluginName);
    });
}

// Like startAnalysis, a second click cancels. As both test m_run, a click for either kind of work
// stops whichever job is running.
void TMainForm::retrieveKeywords()
{
    if (m_run)
        return m_run->job->Cancel();
    Q_EMIT m_pages->leaving();
    auto job = std::make_unique<Gradecore::TGetKeywordsFromPageThread>();
    job->PageAddress = m_pages->address();
    job->LocalFile = m_pages->isLocal();
    job->OnKeywords = [this](const QString &keywords) { m_setup->takeKeywords(keywords); };
    // An empty range makes the bar show activity without a percentage; startAnalysis sets 0 to 100
    // again for its own job.
    m_progress->setRange(0, 0);
    m_setup->setRetrieving(true);
    run(std::move(job), [this] { m_setup->setRetrieving(false); });
}

// Common part of both jobs: completes the job, closes the controls and starts it. What differs at
// the end is passed as the last argument.
void TMainForm::run(std::unique_ptr<Gradecore::TJobThread> job, const std::function<void()> &after)
{
    job->ProjectId = m_data.project();
    job->LogSource = PluginName;
    job->Cookies = m_cookies;
    job->OnDestroy = [this, after] {
        const auto finish = after; // this call goes with the job
        m_progress->hide();
        // The job must be gone before finish runs, as the window decides by m_run whether work is
        // in progress.
        m_run.reset();
        workDone(); // before the database is read, which may fail
        m_setup->reload();
        finish();
    };
    m_progress->show();
    m_run.emplace();
    // The tabs, the left side and the project box are held while the job runs. The start button
    // lies on the right, outside them, and so can still stop it.
    m_run->closed = std::make_unique<zqDialogUtils::Closed>(QList<QWidget *>{m_tabs, m_left, m_projects});
    m_run->job = std::make_unique<Gradecore::TRunningJob>(std::move(job));
}

// The report in the pane of the current tab. It is null on Setup, while a report is being saved,
// and if the pane's file isn't in the archives. Print, preview, export and mail all depend on it.
const TReport *TMainForm::shownReport() const
{
    const TReportsView *view = analysis() ? analysis()->box : m_tabs->currentIndex() == History ? static_cast<TReportsView *>(m_history) : nullptr;
    return view && !m_saving ? m_archives.find(view->pane().report()) : nullptr;
}

void TMainForm::updateReportActions()
{
    // The last report was deleted while the history was shown. Changing the tab comes back here
    // through showTab, now with Setup current, so it doesn't repeat.
    if (m_archives.reports().empty() && m_tabs->currentIndex() == History)
        m_tabs->setCurrentIndex(Setup);
    if (const bool any = !m_archives.reports().empty(); m_tabs->isTabVisible(History) != any) { // told twice, the bar forgets to lay itself out
        m_tabs->setTabVisible(History, any);
        m_tabs->updateGeometry(); // nor does it ask for the room by itself
    }
    for (const ReportAction action : {ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail})
        m_commands->SetEnabled(action, shownReport());
}

// Throws if no report is shown, so the commands that call it needn't test for one.
zqExport::TReportPage TMainForm::reportPage() const
{
    const TReport *report = shownReport();
    if (!report)
        throw Exception(tr("There is no report."));
    return {.FileName = report->File, .Name = ReportName(report->Type), .Project = m_data.project()};
}

void TMainForm::exportReport()
{
    // The window may be closed before the saving ends, so it is held by a pointer that turns null
    // with it.
    const auto done = [window = QPointer(this)] {
        if (!window)
            return;
        // Has to come before updateReportActions, since shownReport answers null as long as this
        // is set.
        window->m_saving.reset();
        window->m_body->setEnabled(true);
        window->updateReportActions();
    };
    // Nothing is being saved in this case, so the window isn't blocked.
    if (!zqExport::SaveReport(reportPage(), {zqExport::WebPage, zqExport::WebArchive}, {.OnAfterExport = done}, this))
        return;
    m_saving.emplace(tr("Report is being saved... Please wait."), this);
    m_body->setEnabled(false); // nobody deletes it meanwhile
    updateReportActions();
}

void TMainForm::mailReport()
{
    zqEmail::SendReport(reportPage(), PluginName, this);
}

// Answers whether the window may close now. A running job makes it answer false in any case:
// either the user keeps the job, or it is cancelled and the closing is put off until it has ended.
bool TMainForm::CloseQuery()
{
    // The question is left out if the window is closing already or the session ends, and the job
    // is then cancelled without it.
    if (m_run && !isClosing() && !core::Host()->sessionEnds()
        && QMessageBox::question(this, "Sorvane", tr("The task is running! Are you sure you want to cancel it?")) != QMessageBox::Yes) {
        KeepHostOpen();
        return false;
    }
    if (m_run) { // it may have ended during the question
        // Noted before the cancelling, so that the end of the job, where run calls workDone,
        // already finds the wish to close.
        closeWhenDone();
        m_run->job->Cancel();
        return false;
    }
    try {
        // Handling the last edits may fail. The window then stays open, so that they aren't lost
        // unnoticed.
        Q_EMIT m_pages->leaving();
    } catch (const Exception &error) {
        QMessageBox::critical(this, "Sorvane", error.text());
        KeepHostOpen();
        return false;
    }
    return true;
}

} // namespace Pagegrader

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Pagegrader::TMainForm>(helper, context);
}

#include "Announcer/Submit1.h"
#include "Announcer/AutoPages.h"
#include "Announcer/ManualPage.h"
#include "Announcer/ReportsPage.h"
#include "Announcer/SetupPages.h"
#include "Coreforms/DSAMsg.h"
#include "framework/contracts/Host.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqdlgs/frmTeach.h"
#include <QTabBar>

using namespace zqStSkinCtrls;

namespace Announcer {

// While `asks` holds for the tab that is left, that one stays in front until `mayLeave` has said yes.
static void guardLeaving(QTabWidget *tabs, std::function<bool(int from)> asks, std::function<bool()> mayLeave)
{
    QObject::connect(tabs, &QTabWidget::currentChanged, tabs, [=, shown = tabs->currentIndex()](int wanted) mutable {
        const auto show = [&](int index) {
            const QSignalBlocker quietly(tabs);
            tabs->setCurrentIndex(shown = index);
        };
        if (asks(shown)) {
            show(shown);
            if (!mayLeave())
                return;
        }
        show(wanted);
    });
}

TSubmit::~TSubmit()
{
    if (m_session)
        m_session->disconnect();
    delete m_sections; // before the session
}

void TSubmit::StartUp()
{
    m_session = std::make_unique<TSession>(GetPluginHelper());
    setProperty("helpContext", 6001);

    const auto showResponses = [this](const QString &engine) {
        m_auto->setCurrentIndex(Responses);
        if (m_responses->isVisible())
            m_responses->FocusEngine(engine);
    };
    m_setup = named("pgcXSetup", secondTabs({{tr("General information"), NewSiteInfoPage(*m_session)}, {tr("Page details"), NewPageDetailsPage(*m_session)}}));
    m_auto = named("pgcXAutoSubmission", secondTabs({{tr("Select engines"), NewEnginesPage(*m_session)},
                                                     {tr("Submission"), NewSubmissionPage(*m_session, [this] { submit(); }, showResponses)},
                                                     {tr("SE responses"), m_responses = NewResponsesPage(*m_session, [this] { submit(); })}}));
    m_sections = named("pgcXMain", tabs({{tr("Setup"), m_setup}, {tr("Auto submission"), m_auto}, {tr("Manual submission"), m_manual = NewManualPage(*m_session)},
                                         {tr("Submission reports"), NewReportsPage(*m_session, *this)}}));
    int index = 0;
    for (const char *picture : {"main/mimetypes/setup", "plugin/Submission/default", "main/edit/edit", "main/view-table"})
        m_sections->setTabIcon(index++, zqStSkins::icon(picture));
    zqdlgs::addTeachMe(*m_sections, PluginName);
    setLayout(fill(column({grow(m_sections), makeStatusBar()}, 0)));
    zqUtils::storePlacement(this, "Submitter\\UI", {"pgcXMain.currentIndex", "pgcXSetup.currentIndex", "pgcXAutoSubmission.currentIndex", "PageDetailsSplitter",
                                                    "EnginesSplitter", "SubmissionSplitter", "ResponsesSplitter", "ManualSplitter", "NotesSplitter"});

    guardLeaving(m_sections, [](int from) { return from == Setup; }, [this] { return setupPage()->Leave(); });
    guardLeaving(m_setup, [](int) { return true; }, [this] { return setupPage()->Leave(); });
    for (QTabWidget *each : {m_sections, m_setup, m_auto})
        connect(each, &QTabWidget::currentChanged, this, &TSubmit::updateStatusHints);
    connect(m_session.get(), &TSession::runChanged, this, &TSubmit::followRun);
    connect(m_session.get(), &TSession::changed, this, &TSubmit::updateStatusHints);
    connect(this, &TPluginForm::OnPluginFormActivate, this, [this] { m_session->Tell(0); }); // on another day other pages are ready
    connect(m_session.get(), &TSession::statusText, m_hint, &QLabel::setText);
    connect(m_session.get(), &TSession::busy, this, &TSubmit::setLoading);
    connect(m_session.get(), &TSession::dataMissing, this, [this] { ShowMissingData(this, m_session->Data().FindMissingData(m_session->Knowledge)); }, Qt::QueuedConnection);

    auto projects = new zqVaxoCtrls::TProjectsBox(*this);
    m_projects = projects;
    connect(projects, &zqVaxoCtrls::TProjectsBox::OnChangingProject, this, [this](int, bool &allow) { allow = mayChangeProject(); });
    SetProject(GetSiteGeneric());
}

QWidget *TSubmit::makeStatusBar()
{
    const auto label = [](const char *name) { return named(name, styled("status", new QLabel)); };
    m_hint = label("lbStatusText");
    m_hint->setTextFormat(Qt::PlainText);
    m_mandatory = named("lbMandatoryMessage", styled("red", new QLabel(
        tr("Submission requires filling all mandatory fields on the 'Setup > General information' and 'Setup > Page details' tabs."))));
    for (QLabel *each : {m_hint, m_mandatory})
        each->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_busy = named("GaugeProgress", gauge(100));
    QWidget *made = named("StatusBar1", statusLine({m_time = label("lbTime"), grow(m_mandatory), grow(m_hint), m_busy, m_busyText = label("lbGaugeInfo"), m_section = label("lbSection")}));
    m_clock.setInterval(1000);
    connect(&m_clock, &QTimer::timeout, this, [this] { m_time->setText(tr("Time: ") + QTime(0, 0).addMSecs(int(m_elapsed.elapsed())).toString("hh:mm:ss")); });
    return made;
}

void TSubmit::SetProject(const Ref<core::ISiteGeneric> &project)
{
    if (m_session->AutoRunning() || setupPage()->IsFetching())
        throw Abort();
    m_manual->SaveNotes();
    m_manual->LeaveSubmissionPage();
    m_session->Open(project);
    SetSiteGeneric(project);
    m_sections->setEnabled(bool(project));
    if (!m_session->Data().Site.IsDemo)
        return;
    QTimer::singleShot(0, this, [this] {
        Coreforms::DSAMessage("demo_submission", QMessageBox::Information, "Sorvane",
            tr("Please note that this is a demo project and you cannot submit any of its pages. If you try to submit this project, the submission process "
               "will only be emulated (no real submission will happen). Please add your own site to Sorvane Projects to perform submission."),
            QMessageBox::Ok, QMessageBox::Ok, this);
    });
}

TSetupPage *TSubmit::setupPage() const
{
    return m_setup->currentWidget()->findChild<TSetupPage *>();
}

// Only the page in front can hold what isn't saved.
bool TSubmit::saveAll()
{
    m_manual->SaveNotes();
    return setupPage()->Save();
}

bool TSubmit::mayChangeProject()
{
    if (m_session->ManualRunning() && !Confirm(this, tr("Do you really want to cancel submission of this site and switch to another project?"), true))
        return false;
    return saveAll();
}

bool TSubmit::mayCancel()
{
    return Confirm(this, windowTitle() + "\n\n" + tr("Are you sure you want to cancel the submission process?"));
}

// A directory's half-filled form is nowhere else.
bool TSubmit::SaveQuery(const std::function<bool()> &mayAsk)
{
    return !m_session->ManualRunning() || !mayAsk() || mayCancel();
}

bool TSubmit::CloseQuery()
{
    if ((m_session->AutoRunning() || m_session->ManualRunning()) && !isClosing() && !core::Host()->sessionEnds() && !mayCancel()) {
        KeepHostOpen();
        return false;
    }
    if (m_session->AutoRunning() || setupPage()->IsFetching()) {
        closeWhenDone();
        m_session->StopAutoSubmission();
        setupPage()->StopFetching();
        return false;
    }
    const bool closes = saveAll();
    if (!closes)
        KeepHostOpen();
    return closes;
}

void TSubmit::submit()
{
    m_auto->setCurrentIndex(Submission);
    m_session->StartAutoSubmission();
}

void TSubmit::followRun()
{
    const bool isRunning = m_session->AutoRunning();
    m_sections->setTabEnabled(Setup, !isRunning);
    for (const int page : {SelectEngines, Responses})
        m_auto->setTabEnabled(page, !isRunning);
    if (isRunning && !m_clock.isActive()) {
        m_elapsed.start();
        m_clock.start();
        m_time->setText(tr("Time: ") + "00:00:00");
    } else if (!isRunning) {
        m_clock.stop();
    }
    m_time->setVisible(isRunning);
    setLoading(m_loading);
}

void TSubmit::setLoading(bool loading)
{
    m_loading = loading;
    const bool isRunning = m_session->AutoRunning(), isFree = !isRunning && !setupPage()->IsFetching();
    m_busy->setVisible(isRunning || loading);
    m_busyText->setText(isRunning ? tr("Performing submission...") : loading ? tr("Loading page...") : QString());
    if (m_projects)
        m_projects->setEnabled(isFree);
    if (isFree)
        workDone();
}

void TSubmit::updateStatusHints()
{
    const int section = m_sections->currentIndex();
    const bool lacksData = section == Setup && m_session->Data().FindMissingData(m_session->Knowledge);
    m_mandatory->setVisible(lacksData);
    m_hint->setVisible(!lacksData);
    if (!m_session->AutoRunning()) {
        const bool listsEngines = section == Auto && m_auto->currentIndex() == SelectEngines && !m_session->ChosenEngines().isEmpty();
        const bool listsPages = section == Setup && m_setup->currentIndex() == 1 && !m_session->Data().Settings().OnlyMain;
        m_hint->setText(listsEngines ? tr("Hold down the <CTRL> or <SHIFT> key to multi-select the engines with your mouse")
                        : listsPages ? tr("Hold down the <CTRL> or <SHIFT> key to multi-select the pages with your mouse") : QString());
    }
    m_section->setText(section == Setup ? tr("Setup") : section == Auto ? m_session->SubmissionSummary()
                       : section == Manual ? tr("Manual Submission") : tr("Submission Reports"));
}

} // namespace Announcer

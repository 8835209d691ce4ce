/*
 * Loads a project into the monitoring window and keeps its tabs, status line and report commands
 * in step. SetProject() leads to load(), which clears the old pages and then either builds the
 * lone speed test or waits for the status page's first answer before statusArrived() goes on to
 * the full set of tabs. Until then, or after a failure, a stub page is shown instead of the tabs.
 * Whatever changes ends in showState(), which also completes a close that had to wait for the
 * setup page.
 */
#include "monitoring/fmMonitoring.h"
#include "framework/contracts/Host.h"
#include "monitoring/ReportPages.h"
#include "monitoring/SetupPage.h"
#include "monitoring/SpeedPage.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqBase/OnlineService.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/frmTeach.h"
#include <QApplication>
#include <QMessageBox>
#include <QShortcut>

using namespace zqStSkinCtrls;
using zqVaxoCtrls::ReportAction, zqxml::TXmlNode;

namespace monitoring {

static bool isMonitored(const Ref<core::ISiteGeneric> &site)
{
    return site && zqBase::HasOnlineService() && site->GetServerId() > 0 && site->Value("MONITOR").toInt() > 0;
}

void TfmMonitoring::StartUp()
{
    m_viewer = named("pgHtmlViewer", new zqHtmlPreview::HtmlView([this](const QString &link) {
        if (link.compare(u"synchronization::refresh", Qt::CaseInsensitive) == 0)
            refresh();
    }));
    m_tabs = named("PageControl", tabs({}));
    zqdlgs::addTeachMe(*m_tabs, PluginName);
    m_stubs = named("StubsNotebook", new QStackedWidget);
    m_stubs->addWidget(m_viewer);
    m_stubs->addWidget(m_tabs);
    setLayout(fill(column({grow(m_stubs), makeStatusBar()}, 0)));
    zqUtils::storePlacement(this, "Monitoring\\UI\\MainForm");

    m_commands = new zqVaxoCtrls::TjxReportMgr(this, [this] { return query<IInterface>(activePage()->GetReport()); });
    connect(m_tabs, &QTabWidget::currentChanged, this, &TfmMonitoring::showState);
    new QShortcut(Qt::Key_F5, this, this, [this] { refresh(); });
    // Refuses another project while changes are being sent or when the user wants to keep the
    // edits, since load() deletes the pages.
    connect(new zqVaxoCtrls::TProjectsBox(*this), &zqVaxoCtrls::TProjectsBox::OnChangingProject, this,
            [this](int, bool &allow) { allow = !isSending() && mayDropEdits(); });
    // Not in the middle of a dialog of one of the pages that would go.
    auto *recheck = new QTimer(this);
    // The timer repeats, so it has to stop itself before it loads; while a dialog is open or
    // changes are being sent it tries again every 200 ms. A notification that leaves the monitored
    // state as it was reloads nothing.
    recheck->callOnTimeout(this, [this, recheck] {
        if (QApplication::activeModalWidget() || isSending())
            return recheck->start(200);
        recheck->stop();
        if (isMonitored(GetSiteGeneric()) != m_monitored)
            load();
    });
    // Starting the timer with 0 puts the check off to the event loop, so pages aren't deleted
    // inside the notification, and several notifications in a row end in one check.
    m_projects = {"projects::overpatched", [recheck](const auto &, int, const QVariant &) { recheck->start(0); }};
    // Comes last, because load() uses the stub stack, the tabs, the status bar and the commands
    // made above.
    SetProject(GetSiteGeneric());
}

QWidget *TfmMonitoring::makeStatusBar()
{
    m_statusText = named("lbStatusText", new QLabel);
    // Ignored keeps a long text from widening the window.
    m_statusText->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_activity = named("lbGaugeInfo", styled("status", new QLabel));
    m_busy = named("GaugeProgress", gauge(100));
    return named("StatusBar", statusLine({grow(m_statusText), m_activity, m_busy}));
}

void TfmMonitoring::showStub(const QString &name)
{
    const QString folder = platform::programFile("Templates/monitoring");
    QString page;
    try {
        page = QString::fromUtf8(platform::readFile(folder + u'/' + name)).replace("%ZUZ_UI_CSS_STYLE_FILE%", zqVaxoUtils::GetUICSSFilename(true));
    } catch (const Exception &error) {
        // The message becomes part of an HTML page, so its special characters are escaped.
        page = "<font color=\"#FF0000\">" + error.text().toHtmlEscaped() + "</font>";
    }
    m_viewer->setHtml(page, folder);
    m_stubs->setCurrentWidget(m_viewer);
}

void TfmMonitoring::SetProject(const Ref<core::ISiteGeneric> &project)
{
    SetSiteGeneric(project);
    // Has to be set before load(), as showLayout() uses it once the pages are there.
    m_layout = query<core::InamedValues>(project);
    load();
}

void TfmMonitoring::clear()
{
    // The state is saved first, while the pages still live; uiState() itself goes through
    // m_reports. With only the speed test m_reports is null and nothing is saved.
    if (m_reports) {
        uiState("general").SetAttrValue("ActivePage", QString::number(m_tabs->currentIndex()));
        m_reports->SaveState(uiState("reports"));
        m_speed->SaveState(uiState("speedtest"));
    }
    // The handlers walk m_pages and call showState(), so they go before the pages do.
    if (m_project)
        m_project->Events() = {};
    // The destructor calls this too, possibly without StartUp() having made the tabs.
    if (m_tabs) {
        // Deleting a tab would emit currentChanged and run showState() over pages that are already
        // gone.
        const QSignalBlocker quietly(m_tabs);
        // Deleted on its own, because during loading the status page isn't in a tab yet and the
        // loop below would miss it.
        delete std::exchange(m_status, nullptr);
        while (m_tabs->count())
            delete m_tabs->widget(0);
    }
    m_pages.clear();
    m_setup = nullptr;
    m_reports = nullptr;
    m_speed = nullptr;
    m_project.reset();
}

void TfmMonitoring::load()
{
    clear();
    m_loadFailed = false;
    m_monitored = isMonitored(GetSiteGeneric());
    if (m_monitored) {
        showStub("_loadingdata.html");
        m_project = Manager()->CreateProject(GetSiteGeneric());
        m_status = new TStatusPage(GetSiteGeneric());
        // Only the first answer builds the tabs. Once there are pages, the same signal comes from
        // an ordinary refresh of the status tab and is ignored here.
        m_status->OnFinished = [this](bool succeeded) { m_pages.isEmpty() ? statusArrived(succeeded) : void(); };
        m_status->Refresh();
    } else if (GetSiteGeneric()) {
        showSpeedTestOnly();
    }
    showState();
}

void TfmMonitoring::statusArrived(bool succeeded)
{
    const auto finish = [this](bool loaded) {
        m_loadFailed = !loaded;
        loaded ? showMonitoredProject() : showStub("_loaderror.html");
        showState();
    };
    // A failed status shows the error page at once, and data that is already there with no
    // synchronisation running shows the tabs at once. Otherwise the tabs wait for the answer to
    // the request below, whose empty lists carry no changes.
    if (!succeeded || (m_project->HasData() && !Manager()->IsSyncActive()))
        return finish(succeeded);
    // Its turn comes after the synchronisation that runs.
    Manager()->SendRequest(*m_project, {.cntService = Watchmgr::TClientServices(), .cntLabel = Watchmgr::TClientLabels(),
                                        .Done = [finish](const Watchmgr::TmonAnswer &answer) { finish(answer.Succeeded); }});
}

void TfmMonitoring::addPage(TmonPage *page, const QString &caption, const QString &picture)
{
    // The holder is what the tab widget knows, so a page is brought to the front through its
    // parentWidget().
    QWidget *holder = panel(column({grow(page)}));
    holder->layout()->setContentsMargins(8, 8, 8, 8);
    // Pages and tabs are added in the same order, as activePage() uses the tab index in m_pages.
    // The page is listed first because adding the first tab already emits currentChanged.
    m_pages += page;
    m_tabs->addTab(holder, zqStSkins::icon("monitoring/plug-in-tabs/" + picture), caption);
    page->OnChange = [this] { showState(); };
}

void TfmMonitoring::showMonitoredProject()
{
    addPage(m_setup = new TSetupPage(m_project), tr("Setup"), "tab1-setup");
    addPage(m_status, tr("Status"), "tab2-status");
    addPage(m_reports = new TReportsPage(m_project), tr("Reports"), "tab3-reports");
    addPage(m_speed = new TSpeedPage(GetSiteGeneric(), m_project), tr("Speed Test"), "tab4-speed-test");
    m_status->Frame().Events().report_linkclick = [this](const auto &link) {
        if (m_reports->FollowLink(link))
            m_tabs->setCurrentWidget(m_reports->parentWidget());
    };
    m_project->Events() = {.SyncChanged = [this] { showState(); }, .Reloaded = [this] {
        for (TmonPage *page : std::as_const(m_pages))
            page->ShowProject();
    }};

    // The host names a page, once, after it has switched monitoring on.
    zqVaxoUtils::TZQStorage storage;
    const int project = GetSiteGeneric()->GetId();
    // The index saved by clear() is passed along for when the host has named no page; a text that
    // is no number gives 0, the Setup tab.
    m_tabs->setCurrentIndex(storage.ReadVariant(project, PluginName, "PageIndex", uiState("general").GetAttrValue("ActivePage")).toInt());
    storage.Delete({.site = project, .group = PluginName, .name = "PageIndex"});
    m_speed->LoadState(uiState("speedtest"));
    m_reports->LoadState(uiState("reports"));
    // Follows LoadState(), so that a report asked for from outside wins over the restored one and
    // its tab.
    showLayout();
    m_stubs->setCurrentWidget(m_tabs);
}

void TfmMonitoring::showSpeedTestOnly()
{
    addPage(m_speed = new TSpeedPage(GetSiteGeneric(), {}), tr("Speed Test"), "tab4-speed-test");
    // Keeps the project's number rather than the form, so the link goes to the project it was
    // shown for.
    const auto activate = [project = GetSiteGeneric()->GetId()] { core::Host()->setUp(core::Service::Monitoring, project); };
    const bool isDemo = GetSiteGeneric()->Value("STAT_ACTIVATED").toInt() == 4;
    NoticeBar *why = notice(Notice::Information,
        !zqBase::HasOnlineService() ? tr("Alerts, status and uptime reports need an online service that watches the site, and this edition has none.")
        : isDemo ? tr("There are no alerts, status and uptime reports here, because the demo project isn't monitored.")
                 : tr("Alerts, status and uptime reports appear here once you <a href='activate'>activate monitoring</a> for this project."), activate);
    // The cast relies on addPage() giving the holder a column layout; index 0 puts the notice
    // above the page.
    static_cast<QBoxLayout *>(m_speed->parentWidget()->layout())->insertWidget(0, named("lbNotMonitored", why));
    m_stubs->setCurrentWidget(m_tabs);
}

void TfmMonitoring::ApplyLayout(const Ref<core::InamedValues> &values)
{
    m_layout = values;
    // Without a reports page the values stay in m_layout until showMonitoredProject() gets to
    // them.
    if (m_reports)
        showLayout();
}

void TfmMonitoring::showLayout()
{
    // Taking the values out makes a request count once, so a later reload doesn't jump to the
    // report again. The lambda below may only be called after layout has been checked.
    const auto layout = std::exchange(m_layout, nullptr);
    const auto value = [&](const char *name) { return layout->GetValue(name).toString(); };
    if (layout && m_reports->ShowReport(value("report::id"), value("period"), QDate::fromString(value("date::from").left(10), Qt::ISODate), false))
        m_tabs->setCurrentWidget(m_reports->parentWidget());
}

TXmlNode TfmMonitoring::uiState(const char *name) const
{
    // Needs m_reports. A missing element is added, so callers get a node to write to even the
    // first time.
    TXmlNode all = m_reports->Frame().GetExternalSettings(true);
    const TXmlNode found = all.FirstElement(name);
    return found ? found : all.AppendElement(name);
}

TmonPage *TfmMonitoring::activePage() const
{
    // Gives null while there are no tabs, as the index is then -1.
    return m_pages.value(m_tabs->currentIndex());
}

bool TfmMonitoring::isSending() const
{
    return m_setup && !m_setup->Activity().isEmpty();
}

bool TfmMonitoring::mayDropEdits()
{
    if (!m_setup || !m_setup->HasEdits())
        return true;
    // Brings up the Setup tab first, so the user sees which edits the question is about.
    m_tabs->setCurrentWidget(m_setup->parentWidget());
    return QMessageBox::warning(this, tr("Confirm"), tr("You haven't applied your changes on this page. Do you want to drop them?"),
                                QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
}

void TfmMonitoring::refresh()
{
    // After a failed load there are no pages to refresh, so the whole project is loaded again.
    if (m_loadFailed)
        load();
    else if (activePage())
        activePage()->Refresh();
}

void TfmMonitoring::showState()
{
    QString activity = m_pages.isEmpty() && m_monitored && !m_loadFailed ? tr("Requesting data...")
        : m_project && Manager()->IsSyncActive()                         ? tr("Communicating with the Datacenter...") : QString();
    // A busy page overrides the general text; of several busy pages the last one is shown.
    for (const TmonPage *page : std::as_const(m_pages)) {
        if (!page->Activity().isEmpty())
            activity = page->Activity();
    }
    m_activity->setText(activity);
    m_busy->setVisible(!activity.isEmpty());

    const TReportsPage::Line line = isClosing() ? TReportsPage::Line{tr("Closing monitoring. Please wait...")}
        : m_reports && activePage() == m_reports ? m_reports->RefreshedLine() : TReportsPage::Line();
    styled(line.style, m_statusText)->setText(line.text);
    // The report commands use activePage() directly, so they stay off while there is no page or it
    // has no report.
    for (const ReportAction action : {ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail})
        m_commands->SetEnabled(action, activePage() && activePage()->HasReport());

    // CloseQuery() has put the close off until sending ends; the setup page's OnChange leads here.
    // If changes remain unsent, the window stays, and the second pass replaces the closing text.
    if (isClosing() && !isSending()) {
        if (!m_setup->HasUnsent())
            return workDone();
        KeepHostOpen(); // the user has to see that
        showState();
    }
}

// Only changes that are on their way are waited for; all else ends with its page.
bool TfmMonitoring::CloseQuery()
{
    // Checked before the edits: the close is refused for now and showState() takes it up again.
    if (isSending()) {
        closeWhenDone();
        showState();
        return false;
    }
    if (core::Host()->sessionEnds() || mayDropEdits()) // SaveQuery() has asked
        return true;
    KeepHostOpen();
    showState();
    return false;
}

bool TfmMonitoring::SaveQuery(const std::function<bool()> &mayAsk)
{
    // Asks from left to right: mayAsk() is called only when there are edits, and the user only
    // when it agrees.
    return !m_setup || !m_setup->HasEdits() || !mayAsk() || mayDropEdits();
}

} // namespace monitoring

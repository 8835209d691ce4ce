/*
 * Lets the user browse the recorded sessions and read the messages of the focused one. Choices in
 * the toolbar end in refresh(), which first brings the filter controls and m_settings into line,
 * then lists the sessions through a SessionFilter and shows either the tree or a stub page. The
 * stub names the filters in force, and its links come back through resetFilters(). Events lead to
 * markStale(), which leaves the reading for later while the page is hidden; showEvent() catches
 * up.
 */
#include "scheduler/HistoryPage.h"
#include "Coreforms/DSAMsg.h"
#include "Timetabstub/SchedulerDb.h"
#include "Timetabstub/TaskReports.h"
#include "core/Coreinst.h"
#include "core/Fields.h"
#include "scheduler/Common.h"
#include "scheduler/HistoryTrees.h"
#include "scheduler/SchedulerIcons.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqctrls/uSTComboEdits.h"

namespace scheduler {

using namespace zqStSkinCtrls;

// AllClients is the data of the first entry in the client box and the default of client_id. It is
// not a client's id: refresh() turns it into an empty filter.client, which lets all clients
// through.
static const char SettingsKey[] = R"(Scheduler\UI\HistoryMap)", AllClients[] = "0";

HistoryPage::HistoryPage()
    : m_sessions(named("trSessions", new SessionsTree)), m_details(named("trDetails", new DetailsTree)),
      m_stub(named("hvStubHistory", new zqHtmlPreview::HtmlView([this](const QString &link) { resetFilters(link); }))),
      m_views(new QStackedWidget)
{
    setProperty("helpContext", 11004);
    // Read before toolBar() runs, because the check box for errors is made from
    // m_settings.show_errors_only.
    core::loadSettings(m_settings, SettingsKey);
    m_period.LoadCustomRanges(m_settings.custom_periods);
    m_period.SelectPeriod(m_settings.period_index);

    for (QFrame *view : std::initializer_list<QFrame *>{m_sessions, m_stub}) {
        view->setFrameShape(QFrame::NoFrame);
        m_views->addWidget(view);
    }
    QWidget *sessions = group({}, {toolBar(), grow(m_views)});
    QToolButton *cross = toolButton({}, tr("Hide details"), [this] { m_showDetails->setChecked(false); });
    cross->setIcon(style()->standardIcon(QStyle::SP_TitleBarCloseButton));
    auto *heading = row({styled("bold", new QLabel(tr("Details"))), stretch, cross});
    m_detailsPane = group({}, {heading, grow(m_details)});
    heading->setContentsMargins(10, 2, 4, 2);
    QSplitter *panes = named("splHistory", split(Qt::Vertical, {sessions, m_detailsPane}));
    panes->setStretchFactor(0, 1);
    panes->setSizes({400, 200});
    setLayout(column({panes}));
    layout()->setContentsMargins(8, 8, 8, 8);
    setFocusProxy(m_sessions);

    connect(m_sessions, &SessionsTree::OnNodeFocus, this, [this] { m_details->showSession(m_sessions->focusedSession()); });
    m_refreshing.setSingleShot(true);
    connect(&m_refreshing, &QTimer::timeout, this, &HistoryPage::refresh);
    m_listeners.emplace_back("task::status", [this](const auto &, int state, const QVariant &) {
        if (state == core::StartPending || state == core::Stopped) // others change no session
            markStale();
    });
    for (const char *channel : {"projects::overpatched", "clients::client_changes", "scheduler.config", "task::dashboard"})
        m_listeners.emplace_back(channel, [this](const auto &, int, const QVariant &) { markStale(); });
    m_listeners.emplace_back(Timetabstub::MessagesStored, [this](const auto &, int, const QVariant &) {
        if (isVisible())
            m_details->readNew();
    });
}

QLayout *HistoryPage::toolBar()
{
    m_clients = named("cbClients", new QComboBox);
    m_clients->setMinimumWidth(160);
    // QComboBox sends activated for the user's choices alone, so showFilters() can clear and
    // refill the box without starting another refresh.
    connect(m_clients, &QComboBox::activated, this, [this] {
        m_settings.client_id = m_clients->currentData().toString();
        refresh();
    });
    m_errorsOnly = named("cbErrorsOnly", editor(m_settings.show_errors_only, tr("Show warnings and errors only")));
    // clicked, unlike toggled, is not sent by setChecked(), so resetFilters() can clear the box
    // and still refresh just once.
    connect(m_errorsOnly, &QCheckBox::clicked, this, &HistoryPage::refresh);
    m_showDetails = named("cmHistShowDetails", new QCheckBox(tr("Show in details")));
    // Ticked before the connection below is made: m_detailsPane is still null while toolBar()
    // runs, and the slot would use it.
    m_showDetails->setChecked(true);
    connect(m_showDetails, &QCheckBox::toggled, this, [this](bool on) { m_detailsPane->setVisible(on); });
    m_periodButton = named("cbPeriod", menuButton({}, m_period.NewMenu([this] { refresh(); })));
    m_periodButton->setMinimumWidth(130);
    if (!Timetabstub::isPublishingInstalled())
        m_clients->hide();
    return row({projectsBox(), m_clients, stretch, m_errorsOnly, space(8), m_showDetails, space(8), form({{tr("Time range:"), m_periodButton}})});
}

QWidget *HistoryPage::projectsBox()
{
    auto *tree = named("trProjects", new QTreeView);
    auto *projects = new zqVaxoCtrls::TProjectTree;
    // A view doesn't own its model, so the tree is made the parent that deletes it.
    projects->setParent(tree);
    tree->setModel(projects);
    tree->setHeaderHidden(true);
    tree->setUniformRowHeights(true);
    tree->setEditTriggers(QTreeView::NoEditTriggers);
    m_projects = named("cbProjects", new zqctrls::TSTDropDownEdit(tree));
    m_projects->setAccessibleName(tr("Project"));
    m_projects->setMinimumWidth(200);
    m_projects->SetPopupSize({260, 300});
    // The projects are read again at each opening. The row for all projects goes in after that, at
    // the top, where index(0, 0) finds it when project_id is 0.
    connect(m_projects, &zqctrls::TSTDropDownEdit::Popup, this, [=, this] {
        projects->Reload();
        projects->insertRow(0, new QStandardItem(tr("All projects")));
        tree->expandAll();
        tree->setCurrentIndex(m_settings.project_id ? projects->IndexOf(m_settings.project_id) : projects->index(0, 0));
    });
    for (const auto chosen : {&QTreeView::clicked, &QTreeView::activated}) {
        connect(tree, chosen, this, [=, this](const QModelIndex &index) {
            if (projects->hasChildren(index)) // a folder
                return;
            m_settings.project_id = projects->ProjectOf(index);
            m_projects->ClosePopup(true);
            refresh();
        });
    }
    return m_projects;
}

void HistoryPage::saveSettings()
{
    m_settings.custom_periods = m_period.SaveCustomRanges();
    m_settings.period_index = m_period.kind();
    core::saveSettings(m_settings, SettingsKey);
}

// The first change starts the timer and later ones don't restart it, so a steady stream of events
// can't put the refresh off: changes at 0, 40 and 90 ms lead to one refresh at about 100 ms. On a
// hidden page the flag alone is kept.
void HistoryPage::markStale()
{
    m_stale = true;
    if (isVisible() && !m_refreshing.isActive())
        m_refreshing.start(100);
}

// m_stale starts as true, so the first showing fills the page. Without a stale list the details
// may still lack messages, since the listener for stored messages ignores them while the page is
// hidden.
void HistoryPage::showEvent(QShowEvent *)
{
    m_stale ? refresh() : m_details->readNew();
}

// Must run before refresh() builds its filter, because it corrects project_id and client_id as
// well as showing them.
void HistoryPage::showFilters()
{
    const auto project = core::SiteManager()->ById(m_settings.project_id);
    if (!project)
        m_settings.project_id = 0;
    m_projects->SetText(project ? project->GetDescription() : tr("All projects"), project ? picture("SITE") : QIcon());

    m_clients->clear();
    m_clients->addItem(tr("All clients"), AllClients);
    for (const auto &client : Timetabstub::isPublishingInstalled() ? Timetabstub::allClients() : Timetabstub::Clients()) {
        if (!client->GetServerId().isEmpty()) // or nothing was published to it
            m_clients->addItem(picture("CLIENT"), client->GetName(), client->GetServerId());
    }
    // findData() gives -1 for a client that is no longer listed. With client_id "17" gone, the
    // index becomes 0, and the next line sets client_id back to "0", all clients.
    m_clients->setCurrentIndex(qMax(0, m_clients->findData(m_settings.client_id)));
    m_settings.client_id = m_clients->currentData().toString();
    m_periodButton->setText(m_period.GetRange().caption);
}

void HistoryPage::refresh()
{
    m_stale = false;
    m_refreshing.stop();
    showFilters();
    const TPeriodSelector::Range range = m_period.GetRange();
    const SessionFilter filter{m_settings.project_id, m_settings.client_id == AllClients ? QString() : m_settings.client_id, range.from,
                               range.to, m_settings.show_errors_only};
    m_sessions->list(filter);
    const int session = m_sessions->focusedSession();
    // list() moves the focus with its signals blocked, so OnNodeFocus doesn't reach the details
    // and they are told here.
    m_details->showSession(session);
    m_showDetails->setEnabled(session);
    // Without a session the pane is hidden but the tick stays, so the pane returns with the next
    // session if the user wanted it.
    m_detailsPane->setVisible(session && m_showDetails->isChecked());
    if (session)
        return m_views->setCurrentWidget(m_sessions);

    // The keys are the link names that resetFilters() understands, and a filter that is off gets
    // no entry. The values are names typed by users, hence the escaping before they go into a
    // page.
    PageValues active;
    const auto name = [&](const char *link, bool on, const QString &value) {
        if (on)
            active[link] = value.toHtmlEscaped();
    };
    name("period", filter.from.isValid(), range.caption);
    name("projects", filter.project, m_projects->currentText());
    name("clients", !filter.client.isEmpty(), m_clients->currentText());
    name("errors_only", filter.errorsOnly, "on");
    showPage(*m_stub, active.isEmpty() ? "nodata.htm" : "filter-nodata.htm", active);
    m_views->setCurrentWidget(m_stub);
}

void HistoryPage::resetFilters(const QString &which)
{
    const auto is = [&](const char *name) { return which == name || which == "reset_all"; };
    if (is("period"))
        m_period.SelectPeriod(TPeriodSelector::Any);
    if (is("projects"))
        m_settings.project_id = 0;
    if (is("clients"))
        m_settings.client_id = AllClients;
    // Cleared through the box, because showFilters() updates the other controls from their values
    // but not this one.
    if (is("errors_only"))
        m_errorsOnly->setChecked(false);
    refresh();
}

void HistoryPage::showLatestSession(int job)
{
    // A session recorded since the last listing would otherwise look as if a filter hid it, and
    // the user would be asked for nothing.
    if (m_stale)
        refresh();
    m_sessions->setFocus();
    const int session = latestSession(job);
    if (!session || m_sessions->focusSession(session))
        return;
    const QString question = tr("Do you want to reset filters to view the history for this task?\n\nSorvane detected that the sessions for "
                                "the task you want to view are hidden by one or more filters. Resetting active filters will show all task "
                                "sessions, including the ones you want to see.");
    if (Coreforms::DSAMessage(ResetFiltersQuestion, QMessageBox::Question, tr("Confirm"), question, QMessageBox::Yes | QMessageBox::No,
                              QMessageBox::Yes, this, tr("Automatically reset all active filters when I try to view a hidden task"))
        == QMessageBox::Yes) {
        // This ends in refresh(), so the rows are new by the time the session is looked up again.
        resetFilters("reset_all");
        m_sessions->focusSession(session);
    }
}

} // namespace scheduler

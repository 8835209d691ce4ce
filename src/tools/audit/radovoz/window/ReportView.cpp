/*
 * Lists the reports of a site and shows the one in focus, either from the last scan or from an
 * archive. The rows of both trees carry indices, into m_catalogue and m_history, and a change of
 * focus ends in showChosen, which picks a plain page, a kept HTML file, a rendering or a build.
 * m_wanted names the data file that is waited for: clearing or changing it gives up a rendering
 * under way, whose result is compared with it on the main thread. Building and archiving run as
 * jobs of the site.
 */
#include "radovoz/window/ReportView.h"
#include "core/Log.h"
#include "framework/contracts/Renderers.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "radovoz/reports/Reports.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqie/Browser.h"
#include <QApplication>
#include <QDir>
#include <QMenu>
#include <QMessageBox>
#include <QTabBar>
#include <QTemporaryDir>

namespace radovoz {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;
using zqStSkins::icon;

namespace {

// Archive rows hold their index in m_history, which starts at 0, so -1 cannot be taken for one.
constexpr qintptr Day = -1; // the data of a row that is no archive

QIcon clockAt(QTime time)
{
    // The long hand is fixed at twelve and %1 turns the short one: 15:40 gives 15 % 12 * 30 = 90
    // degrees, which points at three. The minutes are not drawn.
    const QString svg = QStringLiteral("<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 16 16'><g fill='none' stroke='currentColor'>"
                                       "<circle cx='8' cy='8' r='6'/><path d='M8 8.5V3.5'/><path d='M8 8V4.5' transform='rotate(%1 8 8)'/></g></svg>");
    return zqStSkins::PictureFromSvg(svg.arg(time.hour() % 12 * 30).toLatin1());
}

QString dayText(const QDateTime &moment)
{
    return QLocale().toString(moment.date(), QLocale::LongFormat);
}

QString timeText(const QDateTime &moment)
{
    return moment.toString(u"HH:mm:ss");
}

} // namespace

QString TemplatePage(const QString &name)
{
    return QDir(Inspectcfg::PathToRepTpl()).filePath(name);
}

// The focus signals are connected last, so filling the trees here neither renders nor builds
// anything before a tab is shown.
TReportView::TReportView(TSite &site) : m_site(site), m_catalogue(LoadReportCatalogue())
{
    m_historySheet = group(tr("Archive"), grow(makeHistoryTree()));
    m_reportSheet = named("pnlReportTree", group(tr("Reports"), grow(makeReportTree())));
    QSplitter *left = named("SplitterTop", split(Qt::Vertical, {m_historySheet, m_reportSheet}));
    left->setSizes({240, 480});
    m_page = named("ReportPage", new zqHtmlPreview::HtmlView);
    m_page->setFrameShape(QFrame::NoFrame);
    m_viewers = new QStackedWidget;
    m_viewers->addWidget(m_page);
    QSplitter *both = named("SplitterTwin", split(Qt::Horizontal, {left, group(tr("Report browser"), grow(m_viewers))}));
    both->setStretchFactor(1, 1);
    both->setSizes({333, 1000});
    setLayout(fill(column({both})));
    zqUtils::restoreControls(this, "Radovoz\\UI", {"SplitterTwin"});
    fillHistory({});
    // A report that is ready within 300 ms replaces the one before directly, without a flash of
    // the "Building..." page.
    m_patience.setSingleShot(true);
    m_patience.setInterval(300);
    m_patience.callOnTimeout(this, [this] {
        m_page->setHtml("<body style='margin: 24px'>" + tr("Building..."));
        m_viewers->setCurrentWidget(m_page);
    });
    connect(m_reportTree, &TTree::OnNodeFocus, this, &TReportView::showChosen);
    connect(m_reportTree, &TTree::pressed, this, [this] { // once more, when the browser has lost it
        if (m_wanted.isEmpty() && QGuiApplication::mouseButtons() == Qt::LeftButton)
            showChosen();
    });
    connect(m_historyTree, &TTree::OnNodeFocus, this, &TReportView::showChosen);
}

TReportView::~TReportView()
{
    // The child widgets are destroyed by the base class, after the members of this one. Cutting
    // their connections first keeps a late signal from running a slot or lambda on members that
    // are gone.
    zqUtils::saveControls(this, "Radovoz\\UI", {"SplitterTwin"});
    for (QObject *child : findChildren<QObject *>())
        child->disconnect(this);
}

QWidget *TReportView::makeReportTree()
{
    m_save = named("btnSaveToHistory", hinted(tr("Place reports to History"), button(tr("Save"), [this] { saveToHistory(); }, "radovoz/archive")));
    m_build = named("btnBuildReports", hinted(tr("Rebuild reports"), button(tr("Build"), [this] { build({}); }, "main/reload")));
    QHBoxLayout *buttons = row({m_save, m_build, stretch});
    buttons->setContentsMargins(10, 8, 10, 8);
    m_reportBar = named("ReportsToolbar", panel(buttons));

    m_reportTree = named("TreeReport", new TTree);
    m_reportTree->setColumns({{.stretch = true}});
    m_reportTree->setHeaderHidden(true);
    m_reportTree->setFrameShape(QFrame::NoFrame);
    m_reportTree->setItemsExpandable(false);
    m_reportTree->setRootIsDecorated(false);
    m_reportTree->setIndentation(12);
    // The catalogue is flat: rows of level 0 become headings, and the others go under the heading
    // whose ID is their ID_Parent. The row data is the position in m_catalogue, which is const and
    // so keeps its order as long as the tree lives.
    for (const TReportEntry &heading : m_catalogue) {
        if (heading.Level != 0)
            continue;
        TNode *node = m_reportTree->add({heading.Caption}, &heading - m_catalogue.data());
        for (const TReportEntry &report : m_catalogue) {
            if (report.Level != 0 && report.ID_Parent == heading.ID)
                node->add({TCell{.text = report.Caption, .pictures = {icon("main/mimetypes/file3")}}}, &report - m_catalogue.data());
        }
        node->setOpen(true);
    }
    // Starts on the first report of the first group, or on the heading itself when it has no
    // reports.
    if (const auto groups = m_reportTree->Root()->children(); !groups.empty())
        m_reportTree->SetNodeFocused(groups[0]->children().empty() ? groups[0] : groups[0]->children()[0]);

    auto *menu = named("ReportPopMenu", new QMenu(this));
    QAction *buildOne = menu->addAction(tr("Build this report"), this, [this] { build(*chosenEntry()); });
    // This check also guards the dereference in the action above: without a focused row, or on a
    // heading, the action is disabled before the menu appears.
    connect(menu, &QMenu::aboutToShow, this, [=, this] { buildOne->setEnabled(!m_isArchived && m_build->isEnabled() && chosenEntry() && chosenEntry()->Level); });
    m_reportTree->setNodePopupMenu(menu);
    QVBoxLayout *all = fill(column({m_reportBar, grow(m_reportTree)}, 0));
    return panel(all);
}

QWidget *TReportView::makeHistoryTree()
{
    m_delete = named("tbbDelete", hinted(tr("Delete reports from History"), button(tr("Delete"), [this] { deleteArchive(); }, "main/delete2")));
    m_rollUp = named("btnMinMax1", toolButton("main/details-show", tr("Fold the list of reports")));
    m_rollUp->setCheckable(true);
    // m_reportSheet is not made yet when this runs. The lambda reads it through this at the time
    // of the click.
    connect(m_rollUp, &QToolButton::toggled, this, [this](bool rolled) { rollUp(m_reportSheet, rolled); });
    QHBoxLayout *buttons = row({m_delete, stretch, m_rollUp});
    buttons->setContentsMargins(10, 8, 10, 8);

    m_historyTree = named("HistoryTreeView", new TTree);
    m_historyTree->setColumns({{.stretch = true}});
    m_historyTree->setHeaderHidden(true);
    m_historyTree->setFrameShape(QFrame::NoFrame);
    auto *menu = named("PopupHistory", new QMenu(this));
    QAction *remove = menu->addAction(tr("Delete"), QKeySequence::Delete, this, &TReportView::deleteArchive);
    // The Delete key works just while the tree itself has the focus, and it needs the action to be
    // added to the tree, not merely to its menu.
    remove->setShortcutContext(Qt::WidgetShortcut);
    m_historyTree->addAction(remove);
    connect(m_historyTree, &TTree::OnNodeFocus, this, [=, this] { remove->setEnabled(chosenArchive()); });
    m_historyTree->setNodePopupMenu(menu);
    QVBoxLayout *all = fill(column({buttons, grow(m_historyTree)}, 0));
    return panel(all);
}

const TReportEntry *TReportView::chosenEntry() const
{
    // Headings are returned too, so callers that need a report must check Level.
    const TNode *node = m_reportTree->GetNodeFocused();
    return node ? &m_catalogue[node->data] : nullptr;
}

const THistoryRow *TReportView::chosenArchive() const
{
    // The pointer leads into m_history, which fillHistory replaces: do not keep it across a
    // refill. A day's row counts as no archive.
    const TNode *node = m_historyTree->GetNodeFocused();
    return node && node->data != Day ? &m_history[node->data] : nullptr;
}

void TReportView::setArchived(bool isArchived)
{
    m_isArchived = isArchived;
    setProperty("helpContext", isArchived ? 5025 : 5024);
    // The button that folds the report list sits on the history sheet, which is hidden for the
    // last scan's reports. Left folded, the list could not be opened there.
    m_rollUp->setChecked(false);
    m_historySheet->setVisible(isArchived);
    m_reportBar->setVisible(!isArchived);
}

void TReportView::ShowReports()
{
    setArchived(false);
    updateReports();
    // Without pages in the store the build button is disabled, and nothing is built here either.
    if (!m_areCurrent && m_build->isEnabled())
        build({});
}

void TReportView::ShowHistory()
{
    setArchived(true);
    updateReports();
}

bool TReportView::hasReports() const
{
    // Both are needed: the site's data must know a report for this scan's date, and the folder
    // must still hold at least one file.
    return m_site.Datas().HasReport(m_site.ScanInfo().Date) && !QDir(ReportFolderOf(m_site.SiteID)).isEmpty(QDir::Files);
}

void TReportView::updateReports()
{
    // This must come before showChosen, which reads m_areCurrent to decide whether there is
    // anything to show.
    m_areCurrent = hasReports();
    m_save->setEnabled(m_areCurrent);
    m_build->setEnabled(m_site.Storage().Store().GetPageCount());
    showChosen();
    if (!qobject_cast<QTabBar *>(QApplication::focusWidget())) // else the arrow keys choose a tab
        passFocus(m_isArchived ? m_historyTree : m_reportTree);
}

void TReportView::showChosen()
{
    // Starts from a clean state: no file waited for, no timer, nothing shown, not busy. render
    // sets these again if the choice needs it.
    m_wanted.clear();
    m_patience.stop();
    setShown({});
    Q_EMIT Busy(false);
    const THistoryRow *archive = chosenArchive();
    const TReportEntry *entry = chosenEntry();
    const bool isThere = m_isArchived ? archive != nullptr : m_areCurrent;
    m_delete->setEnabled(archive);
    m_reportTree->setEnabled(isThere);
    if (!isThere || !entry)
        return showPage(m_isArchived ? QString() : QStringLiteral("NoReports.html"));
    if (!entry->Level)
        return showPage(entry->Template);
    // With a template called A.b, the data file A.b is looked for first and then A.html. The
    // folder is that of the archive or of the last scan.
    const QFileInfo file(QDir(m_isArchived ? m_site.Datas().HistoryFolder(*archive) : ReportFolderOf(m_site.SiteID)), entry->Template);
    const QFileInfo finished(file.dir(), file.completeBaseName() + ".html"); // as older versions kept it
    if (file.isFile()) {
        m_wanted = file.filePath();
        return render();
    }
    if (finished.isFile())
        showRendered(finished.filePath());
    else if (m_isArchived)
        showPage("NoRepHistory.html");
    else
        build(*entry);
}

void TReportView::showPage(const QString &name)
{
    // An empty name gives the template folder itself, which is not a file, so the page goes blank.
    if (QFileInfo(TemplatePage(name)).isFile())
        m_page->LoadFromFile(TemplatePage(name));
    else
        m_page->setHtml({});
    m_viewers->setCurrentWidget(m_page);
}

// Renders in a job that needs neither the site nor this view: a long report holds up nothing, not even closing. One at a time, for
// they take much memory; those that the user has passed meanwhile are skipped.
void TReportView::render()
{
    // A finished job calls this again, possibly after the user has moved on to something that
    // needs no rendering.
    if (m_wanted.isEmpty())
        return;
    Q_EMIT Busy(true);
    m_patience.start();
    // The running job calls render again when it ends and finds the latest wish. If B and then C
    // are chosen while A renders, m_wanted is C by then and B is never rendered.
    if (m_isRendering)
        return;
    // Remembered so that a file rebuilt during the rendering is noticed, and rendered once more
    // instead of showing its old content.
    const QDateTime built = QFileInfo(m_wanted).lastModified();
    m_isRendering = core::runJob(platform::handleOf(this), [view = QPointer(this), fileName = m_wanted, built](TBaseThread &) {
        // Shared by the job and later by m_rendered. The folder is deleted from disk when the last
        // of them lets go, also if the view is closed meanwhile.
        const auto folder = std::make_shared<QTemporaryDir>();
        const QString page = folder->filePath(QFileInfo(fileName).completeBaseName() + ".html");
        QString failure;
        try {
            const auto renderer = OpenReport(fileName)->Renderer<jxReport::IreportRendererHTML>();
            renderer->SetFileName(page);
            if (const auto files = query<jxReport::IrenderedReportFiles>(renderer->Render()))
                files->SetTemporary(false);
        } catch (...) {
            // The error is carried as text to the main thread, where it can be shown.
            failure = platform::currentExceptionText();
        }
        const auto show = [=] {
            // Must be reset before render is called below, or that would return at once and the
            // newer wish would wait for ever.
            view->m_isRendering = false;
            if (view->m_wanted != fileName || QFileInfo(fileName).lastModified() != built)
                return view->render();
            view->m_wanted.clear();
            view->m_patience.stop();
            Q_EMIT view->Busy(false);
            if (!failure.isEmpty()) {
                view->m_site.ShowMessage(failure, core::LogError);
                return view->showPage(view->m_isArchived ? "NoRepHistory.html" : "Absent.html");
            }
            // Keeps the new folder while the browser shows its page, and lets go of the one
            // before.
            view->m_rendered = folder;
            view->showRendered(page);
            view->setShown(fileName);
        };
        // The job's thread never looks into the view. Whether it still exists is tested on the
        // main thread, where it is also destroyed.
        platform::postMain([view, show] {
            if (view)
                zqie::BrowserView::whenEngineRuns(view, show);
        });
    });
}

void TReportView::showRendered(const QString &page)
{
    if (!m_browser) {
        m_browser = named("WBReport", new zqie::BrowserView);
        m_browser->makePreview();
        m_browser->setContextMenu(zqie::BrowserView::NoMenu);
        // Links are passed to OpenLink and refused here, so the report stays in the browser.
        m_browser->mayFollow = [](const QString &address) {
            zqHtmlPreview::OpenLink(address);
            return false;
        };
        m_viewers->addWidget(m_browser);
    }
    m_browser->load(page);
    m_viewers->setCurrentWidget(m_browser);
}

bool TReportView::IsShownPublishable() const
{
    // m_shown is set only after a report's data was rendered. Plain pages, headings and the HTML
    // files of old archives leave it empty and so do not count.
    const TReportEntry *entry = m_shown.isEmpty() ? nullptr : chosenEntry();
    return entry && entry->ID != ScanConfigurationReport;
}

void TReportView::setShown(const QString &fileName)
{
    if (std::exchange(m_shown, fileName) != fileName)
        Q_EMIT ShownReportChanged();
}

void TReportView::build(std::optional<TReportEntry> only)
{
    // The work captures the site and a copy of the entry but not this, since it runs outside the
    // main thread.
    const auto work = [&site = m_site, only](TBaseThread &thread) { only ? BuildReport(site, *only, thread) : BuildReports(site, thread); };
    const auto done = [this, only](bool succeeded) {
        m_splash.reset();
        // A single report that is still missing must not go through updateReports: showChosen
        // would find no file and start the same build again, without end.
        if (only && !(succeeded && QFileInfo(QDir(ReportFolderOf(m_site.SiteID)), only->Template).isFile()))
            showPage("Absent.html");
        else if (isVisible())
            updateReports();
    };
    // If the job does not start, the report on the screen stays as it is.
    if (!m_site.Run(TActivity::Reporting, work, done))
        return;
    m_wanted.clear();
    setShown({});
    showPage({});
    m_splash = std::make_unique<zqDialogUtils::Splash>(tr("Building reports..."), tr("Cancel"), [this] { m_site.Stop(); }, this);
}

void TReportView::saveToHistory()
{
    const auto work = [&site = m_site](TBaseThread &) {
        if (!ArchiveReports(site))
            throw Abort();
    };
    m_site.Run(TActivity::Reporting, work, [this](bool succeeded) {
        if (!succeeded)
            return;
        // The new archive bears the date of the scan, which puts the focus on it.
        fillHistory(m_site.ScanInfo().Date);
        Q_EMIT HistoryChanged(true);
    });
}

// Without a scan to choose, the last one is.
void TReportView::fillHistory(const QDateTime &chosen)
{
    // Clearing and focusing would otherwise call showChosen in the middle of the refill. Callers
    // that need the view renewed do that themselves.
    const QSignalBlocker quiet(m_historyTree);
    const QList<THistoryRow> history = m_site.Datas().LoadHistory();
    m_historyTree->Clear();
    m_history = history;
    TNode *day = nullptr, *focused = nullptr;
    for (qsizetype index = 0; index < history.size(); ++index) {
        const THistoryRow &row = history[index];
        // A day's row is added when SDDate differs from that of the row before, so the history has
        // to come with equal days together: days A, A, B give two day rows with two archives and
        // one.
        if (!index || row.SDDate != history[index - 1].SDDate)
            day = m_historyTree->add({TCell{.text = dayText(row.Scan.Date), .pictures = {icon("radovoz/day")}}}, Day);
        const QString time = timeText(row.Scan.Date), text = row.Description.isEmpty() ? time : tr("%1    (%2)").arg(time, row.Description);
        TNode *node = day->add({TCell{.text = text, .pictures = {clockAt(row.Scan.Date.time())}}}, index);
        if (!chosen.isValid() || row.Scan.Date == chosen)
            focused = node;
    }
    if (focused)
        m_historyTree->SetNodeFocused(focused);
}

void TReportView::deleteArchive()
{
    if (!chosenArchive())
        return;
    const qsizetype index = m_historyTree->GetNodeFocused()->data;
    // A copy, because the row is still needed after fillHistory has replaced m_history.
    const THistoryRow row = m_history[index];
    const QString question = tr("Are you sure you want to delete the reports\ndated %1?").arg(dayText(row.Scan.Date) + ", " + timeText(row.Scan.Date));
    if (QMessageBox::question(this, tr("Radovoz"), question, QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, QMessageBox::No) != QMessageBox::Yes)
        return;
    const QString folder = m_site.Datas().HistoryFolder(row);
    m_site.Datas().DeleteHistory(row.Scan.Date);
    QDir(folder).removeRecursively();
    QDir().rmdir(QFileInfo(folder).path()); // its day, if that is empty
    // The next archive gets the focus if it is of the same day or if the first one was deleted,
    // else the previous one. With rows 0 and 1 on one day and 2 on another, deleting 0 leads to 1,
    // and deleting 1 or 2 leads to the one before. When none is left, value() returns an empty
    // row.
    const bool hasNext = index + 1 < m_history.size() && (!index || m_history[index + 1].SDDate == row.SDDate);
    fillHistory(m_history.value(hasNext ? index + 1 : index - 1).Scan.Date);
    // fillHistory worked with signals blocked, so the view is renewed by hand.
    showChosen();
    Q_EMIT HistoryChanged(false);
}

} // namespace radovoz

#include "moc_ReportView.cpp"

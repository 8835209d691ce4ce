/*
 * Shows the modal window in which the user browses folders and their sites, filters them and runs
 * the main window's commands on them. reload() reads the matching sites into m_all, showFolders()
 * fills the folder list from it, and showSites() fills the site list for the current folder.
 * Changes made elsewhere arrive as WM_PROJECTSCHANGED and start the same chain. The functions at
 * the end work on the one window in s_manager, which stays alive when closed, so its current
 * folder can still be asked for.
 */
#include "zqVaxoKrnl/projects/uProjectsMgr.h"
#include "framework/contracts/HostMessages.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/objects/Typed.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Messages.h"
#include "zqStSkinCtrls/PavSplitter.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/projects/ProjectCommands.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/tools/ProjectSelector.h"
#include <QDrag>
#include <QDragMoveEvent>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPointer>
#include <QShortcut>
#include <QSplitter>
#include <QTimer>
#include <QTreeWidget>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;
using platform::Registry;

namespace {

// The order must match the titles in siteSheet() and the values that reload() puts into a Site.
enum { SiteDescription, SiteUrl, SiteId, SiteStatistics, SiteMonitoring, SiteColumns };
enum { FolderName, FolderCount, FolderColumns };

// Rows of both lists carry their id as user data of column 0. No item gives 0, which callers take
// as "none".
int idOf(const QTreeWidgetItem *item)
{
    return item ? item->data(0, Qt::UserRole).toInt() : 0;
}

QString key()
{
    return UiKey() + "\\ProjectManager";
}

// Lists that take a project onto another folder.
class FolderList : public QTreeWidget
{
public:
    // Must be set before the first drop, as dropEvent() calls it without a test.
    std::function<void(int folder)> dropped;

protected:
    // Accepted without a look at the place, because Qt sends move events only to a widget that
    // took the enter event. dragMoveEvent() then decides row by row.
    void dragEnterEvent(QDragEnterEvent *event) override { event->accept(); }
    void dragMoveEvent(QDragMoveEvent *event) override { event->setAccepted(target(*event)); }
    void dropEvent(QDropEvent *event) override
    {
        if (const int folder = target(*event)) {
            event->setDropAction(Qt::IgnoreAction); // the list follows the database
            event->accept();
            dropped(folder);
        }
    }

private:
    // The id of the folder under the mouse, or 0 where nothing may be dropped: for a drag from
    // another program, one that began in this list, a place beside the rows, and the current
    // folder, which holds the project already.
    int target(const QDropEvent &event) const
    {
        const QTreeWidgetItem *item = event.source() && event.source() != this ? itemAt(event.position().toPoint()) : nullptr;
        return item != currentItem() ? idOf(item) : 0;
    }
};

class SiteList : public QTreeWidget
{
    // Qt would draw the whole row at the mouse, over the folder that is to take it.
    void startDrag(Qt::DropActions actions) override
    {
        QTreeWidgetItem *site = currentItem();
        if (!site)
            return;
        auto *drag = new QDrag(this);
        drag->setMimeData(mimeData({site}));
        drag->setPixmap(site->icon(SiteDescription).pixmap(16));
        // The negative hot spot puts the icon 12 pixels to the right of and below the mouse, so
        // the row under the pointer stays readable.
        drag->setHotSpot({-12, -12});
        // exec() handles events until the drop, and those may refill this list, so the item must
        // not be used after it.
        drag->exec(actions);
    }
};

} // namespace

class TfrmProjectsMgr : public QDialog
{
public:
    explicit TfrmProjectsMgr(QWidget *parent);
    ~TfrmProjectsMgr() override;

    int Folder() const { return idOf(m_folders->currentItem()); }
    // Gives 0 while the window is hidden, unlike Folder(), so that a row left current in a closed
    // window doesn't count as chosen.
    int Project() const { return isVisible() ? idOf(m_sites->currentItem()) : 0; }
    void Show(int folder, int project);

protected:
    void showEvent(QShowEvent *event) override;

private:
    struct Site
    {
        int id;
        // Kept as variants, so that a number from the database sorts as a number and not as text.
        QVariant columns[SiteColumns];
    };

    QWidget *folderSheet();
    QWidget *siteSheet();
    QPushButton *commandButton(const char *name);
    void addMenu(QWidget *list, const QList<const char *> &commands);
    void reload();
    void showFolders();
    void showSites();
    void siteChosen();
    void filter(const QString &text);
    void toggleFilter();
    void saveLayout() const;
    void restoreLayout();

    QHash<int, QList<Site>> m_all; // by folder, as filtered
    QString m_filter;
    FolderList *m_folders;
    QTreeWidget *m_sites;
    QLabel *m_noSites;
    QSplitter *m_split;
    QLineEdit *m_search;
    QPushButton *m_filterButton;
    QTimer *m_timer;
};

// Goes back to null by itself when the main window, the parent, deletes the dialog.
static QPointer<TfrmProjectsMgr> s_manager;

static void run(const char *command)
{
    HostForm()->RunCommand(command);
}

static QTreeWidget *prepared(QTreeWidget *list, const QStringList &titles)
{
    list->setHeaderLabels(titles);
    list->setRootIsDecorated(false);
    list->setUniformRowHeights(true);
    list->setAllColumnsShowFocus(true);
    list->setContextMenuPolicy(Qt::ActionsContextMenu);
    // A click beside the rows chooses nothing else, so it must not look as if nothing were chosen.
    QObject::connect(list, &QTreeWidget::itemSelectionChanged, list, [list] {
        // This raises the same signal again, but then the selection isn't empty and the handler
        // stops.
        if (list->currentItem() && list->selectedItems().isEmpty())
            list->currentItem()->setSelected(true);
    });
    return list;
}

TfrmProjectsMgr::TfrmProjectsMgr(QWidget *parent)
    : QDialog(parent), m_folders(named("grFolders", new FolderList)), m_sites(named("grProjects", new SiteList)),
      m_search(named("edSearch", new QLineEdit)), m_filterButton(named("btnFilter", button(tr("Filter"), [this] { toggleFilter(); }))),
      m_timer(new QTimer(this))
{
    setWindowTitle(tr("Project Manager"));
    setProperty("helpContext", 20001);
    m_split = split(Qt::Horizontal, {folderSheet(), siteSheet()});
    addSnapButton(m_split, 0, tr("Hide or show the folders"));
    m_search->addAction(zqStSkins::icon("main/edit/find1"), QLineEdit::LeadingPosition);
    m_search->setFixedWidth(260);
    m_filterButton->setEnabled(false);
    auto *close = named("btnClose", button(tr("Close"), [this] { reject(); }));
    auto *label = styled("gray_text", new QLabel(tr("&Search")));
    label->setBuddy(m_search);
    setLayout(dialogLayout(banner(tr("Project Manager"), tr("Create and manage your projects here.")), column({grow(m_split)}),
                           {label, m_search, m_filterButton, stretch, close, HelpButton()}));
    for (QPushButton *each : findChildren<QPushButton *>())
        each->setAutoDefault(false); // Enter belongs to the lists
    setMinimumSize(740, 312);
    resize(1136, 700);

    // Typing restarts the half second, so the database is read when the user pauses. Enter and the
    // button filter at once, and filter() stops the timer so that the same text isn't applied a
    // second time.
    m_timer->setSingleShot(true);
    m_timer->setInterval(500);
    connect(m_timer, &QTimer::timeout, this, [this] { filter(m_search->text()); });
    connect(m_search, &QLineEdit::textChanged, this, [this](const QString &text) {
        m_filterButton->setEnabled(!text.isEmpty());
        m_timer->start();
    });
    connect(m_search, &QLineEdit::returnPressed, this, [this] { filter(m_search->text()); });
    connect(m_folders, &QTreeWidget::currentItemChanged, this, [this] { showSites(); });
    connect(m_sites, &QTreeWidget::currentItemChanged, this, [this] { siteChosen(); });
    connect(this, &QDialog::finished, this, [this] { saveLayout(); });
    restoreLayout();
    // A stored 0 or -1 names no folder, and the first one stays current. s_manager is still null
    // here, so whoever asks CurrentProject() while the lists fill gets 0.
    Show(Registry::value(key(), "SelectedFolder", 0).toInt(), 0);

    // From here on ChangeProjects() posts to this window. The destructor must take the handle out
    // again, or messages would go to a window that is gone.
    zqBase::ProjectsHandlesList().AddHandle(platform::handleOf(this));
    platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
        if (message.id != WM_PROJECTSCHANGED)
            return {};
        // A hidden window can skip this, because showEvent() reads everything again.
        if (isVisible())
            reload();
        return 0;
    });
}

TfrmProjectsMgr::~TfrmProjectsMgr()
{
    zqBase::ProjectsHandlesList().DeleteHandle(platform::handleOf(this));
}

// A command of the main window that isn't there is left out.
QPushButton *TfrmProjectsMgr::commandButton(const char *name)
{
    auto *made = button({}, [name] { run(name); });
    QAction *command = HostForm()->Command(name);
    // Copies the command's text and state to the button, now and whenever the action changes. The
    // button is the context of the connection, so the connection ends with it. With no command,
    // follow must not be called.
    const auto follow = [made, command] {
        made->setText(command->text());
        made->setEnabled(command->isEnabled());
    };
    if (command) {
        connect(command, &QAction::changed, made, follow);
        follow();
    } else {
        made->hide();
    }
    return made;
}

// The commands stay the main window's and are merely shown here, while separators belong to the
// list. A missing command is left out; QMenu merges the separators that then meet.
void TfrmProjectsMgr::addMenu(QWidget *list, const QList<const char *> &commands)
{
    for (const char *name : commands) {
        QAction *command = HostForm()->Command(name);
        if (qstrcmp(name, "-") == 0) {
            command = new QAction(list);
            command->setSeparator(true);
        }
        if (command)
            list->addAction(command);
    }
}

QWidget *TfrmProjectsMgr::folderSheet()
{
    prepared(m_folders, {tr("Folder name"), tr("Count")});
    m_folders->setAcceptDrops(true);
    // The dragged project is the current one, as startDrag() takes the current item. The folder
    // isn't 0, since dropEvent() has tested it.
    m_folders->dropped = [this](int folder) { MoveSiteToFolder(Project(), folder); };
    addMenu(m_folders, {"acFolderAdd", "acFolderDel", "-", "acFolderEdit"});
    // With WidgetShortcut the key works only while this list has the focus. So Delete can mean a
    // folder here and a site in the other list, and still edits text in the search field.
    new QShortcut(Qt::Key_Delete, m_folders, [] { run("acFolderDel"); }, Qt::WidgetShortcut);
    new QShortcut(Qt::Key_F2, m_folders, [] { run("acFolderEdit"); }, Qt::WidgetShortcut);
    QList<LayoutItem> tools;
    for (const char *name : {"acFolderAdd", "acFolderDel", "acFolderEdit"}) {
        auto *tool = new QToolButton;
        tool->setAutoRaise(true);
        tool->setFocusPolicy(Qt::TabFocus);
        tool->setDefaultAction(HostForm()->Command(name));
        tools += tool;
    }
    QLayout *side = column(tools + QList<LayoutItem>{stretch}, 4);
    side->setContentsMargins(4, 8, 4, 8);
    m_folders->setFrameShape(QFrame::NoFrame);
    auto *line = skinned("line", new QWidget);
    line->setFixedWidth(1);
    auto *lists = fill(row({side, line, grow(m_folders)}));
    lists->setSpacing(0);
    return group(tr("Folders"), grow(panel(lists)));
}

QWidget *TfrmProjectsMgr::siteSheet()
{
    prepared(m_sites, {tr("Description"), tr("URL"), tr("Site ID"), tr("Pomvia"), tr("Monitoring")});
    m_sites->setSortingEnabled(true);
    m_sites->sortByColumn(SiteDescription, Qt::AscendingOrder);
    m_sites->setDragEnabled(true);
    m_sites->headerItem()->setTextAlignment(SiteId, Qt::AlignRight | Qt::AlignVCenter);
    addMenu(m_sites, {"acSiteAdd", "acSiteImport", "-", "acSiteDel", "-", "acSiteEdit", "-", "acStatWizard", "acMonitor", "-", "acGoToWeb"});
    m_noSites = emptyText(m_sites, {}, [] { run("acSiteAdd"); });
    connect(m_sites, &QTreeWidget::itemActivated, this, [] { run("acSiteEdit"); });
    new QShortcut(Qt::Key_Delete, m_sites, [] { run("acSiteDel"); }, Qt::WidgetShortcut);

    auto *more = new QMenu;
    more->addAction(HostForm()->Command("acSiteImport"));
    return group(tr("Sites"), {grow(m_sites), row({
        splitButton(tr("New site"), [] { run("acSiteAdd"); }, more, "main/site-new"),
        commandButton("acSiteEdit"),
        commandButton("acSiteDel"),
        stretch,
        commandButton("acStatWizard"),
        commandButton("acMonitor"),
    })});
}

void TfrmProjectsMgr::reload()
{
    platform::Transaction transaction(ProjectsDatabase(), platform::Transaction::Read);
    m_noSites->setText(m_filter.isEmpty() ? tr("There are no sites here. <a href='add'>Add a site</a>") : plain(tr("Nothing matches \"%1\".").arg(m_filter)));
    m_all.clear();
    for (platform::Query query(transaction, "SELECT ID_FOLDER, ID_SITE, DESCRIPTION, URL, SRV_ID_SITE, STAT_PLAN_DESC, MON_DESC FROM VIEWPROJECTS_DESC");
         query.next();) {
        // The address is made readable before the test, so the filter is compared with what the
        // list shows and not with the stored form.
        Site site{query.integer(1), {query.text(2), platform::readableUrl(query.text(3)), query.value(4), query.text(5), query.text(6)}};
        if (platform::hasTyped(site.columns[SiteDescription].toString(), m_filter)
            || platform::hasTyped(site.columns[SiteUrl].toString(), m_filter))
            m_all[query.integer(0)].append(site);
    }
    showFolders();
}

// While there is a filter, only folders with projects that match.
void TfrmProjectsMgr::showFolders()
{
    // Must be read before clear(), which takes the current item away.
    const int current = Folder();
    {
        // Without the blocker, clear() and each change of the current row would run showSites() on
        // a half-filled list. The one call at the end takes their place, and is needed even when
        // the folder stays the same, as its sites may have changed.
        const QSignalBlocker oneChange(m_folders);
        m_folders->clear();
        for (const TFolder &folder : ReadFolders()) {
            const qsizetype count = m_all.value(folder.id).size();
            if (!m_filter.isEmpty() && count == 0)
                continue;
            auto *item = new QTreeWidgetItem(m_folders, {folder.name, QString::number(count)});
            item->setData(0, Qt::UserRole, folder.id);
            item->setTextAlignment(FolderCount, Qt::AlignRight | Qt::AlignVCenter);
            // The first row becomes current for the time being and gives way when the former one
            // turns up. With 5 current and rows 1, 3, 5, first 1 and then 5 is chosen; if 5 is
            // gone or filtered out, 1 stays.
            if (folder.id == current || m_folders->topLevelItemCount() == 1)
                m_folders->setCurrentItem(item);
        }
        m_folders->setColumnHidden(FolderCount, m_filter.isEmpty());
    }
    showSites();
}

void TfrmProjectsMgr::showSites()
{
    for (int i = 0; i < m_folders->topLevelItemCount(); ++i) {
        auto *folder = m_folders->topLevelItem(i);
        folder->setIcon(FolderName, zqStSkins::icon(folder == m_folders->currentItem() ? "main/folders/folder-opened" : "main/folders/folder-closed"));
    }
    QList<int> wanted; // who deletes the next one as well must not meet the list's first
    // Ordered by preference: the site itself, the one below, the one above. It has to be gathered
    // before clear(), while the neighbours can still be found; a missing neighbour gives 0.
    if (const auto *current = m_sites->currentItem())
        wanted = {idOf(current), idOf(m_sites->itemBelow(current)), idOf(m_sites->itemAbove(current))};
    QTreeWidgetItem *chosen = nullptr;
    {
        const QSignalBlocker oneChange(m_sites);
        m_sites->clear();
        QList<QTreeWidgetItem *> items;
        const QIcon picture = zqStSkins::icon("main/mimetypes/site");
        for (const Site &site : m_all.value(Folder())) {
            // The row is filled before it joins the list, because in a sorted list setting a cell
            // can move the row.
            auto *item = new QTreeWidgetItem;
            for (int column = 0; column < SiteColumns; ++column) {
                if (!site.columns[column].isNull())
                    item->setData(column, Qt::DisplayRole, site.columns[column]);
            }
            item->setIcon(SiteDescription, picture);
            item->setData(0, Qt::UserRole, site.id);
            item->setTextAlignment(SiteId, Qt::AlignRight | Qt::AlignVCenter);
            item->setFlags(item->flags() & ~Qt::ItemIsDropEnabled);
            // Cutting the list leaves only better candidates. With 12, 15, 9 wanted and 12
            // deleted, meeting 9 leaves 12 and 15, then meeting 15 replaces 9; had 15 come first,
            // 9 would no longer count.
            if (const qsizetype rank = wanted.indexOf(site.id); rank >= 0) {
                chosen = item;
                wanted.resize(rank);
            }
            items += item;
        }
        m_sites->addTopLevelItems(items);
        // After a change of folder usually nothing wanted is found, and the first row in sort
        // order is taken. An empty folder has no first row, so no site is current.
        m_sites->setCurrentItem(chosen ? chosen : m_sites->topLevelItem(0));
    }
    siteChosen();
}

// Runs when another site becomes current, and from showSites(), where the signal is blocked. The
// new text goes to the shared action, from which the button made by commandButton() takes it over.
void TfrmProjectsMgr::siteChosen()
{
    HostForm()->UpdateCommands();
    if (QAction *tracking = HostForm()->Command("acStatWizard")) {
        const auto project = core::SiteManager()->ById(idOf(m_sites->currentItem()));
        tracking->setText(project && project->Value("STAT_ACTIVATED").toInt() ? tr("Pomvia Settings") : tr("Activate Pomvia"));
    }
}

// Refills the lists and then selects; an id that is 0, negative or not found leaves the choice as
// it is. The folder must come first, because making it current fills the site list in which the
// project is then looked for. A project of another folder is therefore not found.
void TfrmProjectsMgr::Show(int folder, int project)
{
    if (folder > 0)
        m_search->clear(); // which might hide it
    // Also stops the timer that clearing the search field has just started.
    filter(m_search->text());
    const auto go = [](QTreeWidget *list, int id) {
        for (int i = 0; i < list->topLevelItemCount(); ++i) {
            if (idOf(list->topLevelItem(i)) == id)
                list->setCurrentItem(list->topLevelItem(i));
        }
    };
    if (folder > 0)
        go(m_folders, folder);
    if (project > 0)
        go(m_sites, project);
}

void TfrmProjectsMgr::filter(const QString &text)
{
    m_timer->stop();
    m_filter = text.trimmed();
    m_filterButton->setText(m_filter.isEmpty() ? tr("Filter") : tr("Filter Clear"));
    reload();
}

// Goes by the filter in force, not by the typed text. With "abc" applied, the field is emptied and
// everything is shown again, even if the user has typed on; with no filter, the typed text is
// applied.
void TfrmProjectsMgr::toggleFilter()
{
    if (!m_filter.isEmpty())
        m_search->clear();
    filter(m_search->text());
}

void TfrmProjectsMgr::showEvent(QShowEvent *event)
{
    QDialog::showEvent(event);
    // The window counts as visible by now, so Project() gives the current site when reload() has
    // the commands updated.
    reload();
    m_sites->setFocus();
}

void TfrmProjectsMgr::saveLayout() const
{
    platform::remember([this] {
        Registry::setValue(key(), "Placement", saveGeometry());
        Registry::setValue(key(), "Split", m_split->saveState());
        Registry::setValue(key(), "Folders", m_folders->header()->saveState());
        Registry::setValue(key(), "Projects", m_sites->header()->saveState());
        // With no current folder, as when the filter matches nothing, -1 is stored.
        // CurrentFolder() can return it as long as there is no window.
        Registry::setValue(key(), "SelectedFolder", Folder() ? Folder() : -1);
    });
}

void TfrmProjectsMgr::restoreLayout()
{
    const auto stored = [](const char *name) { return Registry::value(key(), name).toByteArray(); };
    restoreGeometry(stored("Placement"));
    // restoreState() fails on empty data, so these sizes, and the column widths below, serve until
    // a layout has been saved.
    if (!m_split->restoreState(stored("Split")))
        m_split->setSizes({268, 828});
    m_folders->header()->restoreState(stored("Folders"));
    if (!m_sites->header()->restoreState(stored("Projects"))) {
        for (const auto &[column, width] : {std::pair(SiteDescription, 190), {SiteId, 76}, {SiteStatistics, 160}, {SiteMonitoring, 116}})
            m_sites->setColumnWidth(column, width);
    }
    // Must follow restoreState(), which also brings back the stored resize modes and hidden
    // columns. Otherwise a column could stay visible although the command it belongs to no longer
    // exists.
    m_sites->header()->setStretchLastSection(false);
    m_sites->header()->setSectionResizeMode(SiteUrl, QHeaderView::Stretch);
    for (const auto &[column, service] : {std::pair(SiteId, "acAccount"), {SiteStatistics, "acStatWizard"}, {SiteMonitoring, "acMonitor"}})
        m_sites->setColumnHidden(column, !HostForm()->Command(service));
}

void ShowProjectManager()
{
    if (!s_manager)
        s_manager = new TfrmProjectsMgr(HostForm());
    if (s_manager->isVisible())
        return s_manager->activateWindow();
    // Chosen while the window is still hidden; the reload in showEvent() keeps the current rows.
    // With no project in front, the last choice stays.
    if (const auto project = ProjectInFront())
        s_manager->Show(project->Value("ID_FOLDER").toInt(), project->GetId());
    // Returns when the window is closed, which hides it but doesn't delete it.
    s_manager->exec();
}

bool IsProjectManagerOpen()
{
    return s_manager && s_manager->isVisible();
}

void CloseProjectManager()
{
    // reject() ends exec() and raises finished, so the layout is saved as with the Close button.
    if (IsProjectManagerOpen())
        s_manager->reject();
}

int CurrentFolder()
{
    // A hidden window still answers with its folder. Before the window is first made, the one
    // stored at the last closing is used.
    return s_manager ? s_manager->Folder() : Registry::value(key(), "SelectedFolder", 0).toInt();
}

int CurrentProject()
{
    return s_manager ? s_manager->Project() : 0;
}

void RefreshProjects(int folder, int project)
{
    // Without a window nothing is lost, since a new one reads the database itself.
    if (s_manager)
        s_manager->Show(folder, project);
}

} // namespace zqVaxoKrnl

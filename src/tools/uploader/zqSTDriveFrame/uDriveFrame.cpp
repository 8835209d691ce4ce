// The panel's controls and rows. What its commands do stands in DriveCommands.cpp.
#include "zqSTDriveFrame/uDriveFrame.h"
#include "zqSTDriveFrame/uFrameTreeDlg.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqctrls/uSTComboEdits.h"
#include <QApplication>
#include <QHeaderView>
#include <QMenu>
#include <QScrollBar>
#include <QShortcut>

using namespace zqSTFilesCommon;
using namespace zqStSkinBaseControl;
using namespace zqStSkinCtrls;

namespace zqSTDriveFrame {

// The button takes its text, tip and enabled state from the action, so updateAction() only has to
// switch the action.
static QToolButton *buttonFor(QAction *action)
{
    QToolButton *made = toolButton({}, action->toolTip());
    made->setDefaultAction(action);
    return made;
}

// The order of the steps matters. The root comes first, because Server() is found through it;
// makeActions() comes before the controls, because makeTopPanel() puts ac_up and m_showLog on
// buttons; the tree reports its changes only once the list and the path exist.
Tfrm_BaseDrive::Tfrm_BaseDrive(TDriveFrameType type, QWidget &form) : TypeFrame(type), m_form(form)
{
    if (type == dt_Local) {
        const auto root = m_tree.CreateRoot<TRootFiles>();
        root->SetName(tr("desktop"));
        root->AddLocalRoots();
    } else {
        m_tree.CreateRoot<TRootFTPFiles>();
        Server()->FTPLogs.OnLines = [this](const QStringList &lines) { addToLog(lines); };
        Server()->OnChangeState = [this](TSTFTPState) { updateAction(); };
    }
    makeActions();

    m_list = named("List", new TSTUploadListView(m_colors));
    m_list->setAccessibleName(type == dt_Local ? tr("Files on this computer") : tr("Files on the server"));
    m_list->setFrameShape(QFrame::NoFrame);
    // Queued, so open() runs after the list has finished with the key or click, not in the middle
    // of it. The focused row is therefore the one at delivery.
    connect(m_list, &QTreeView::activated, this, [this] { open(m_list->GetFocused()); }, Qt::QueuedConnection);
    connect(m_list->selectionModel(), &QItemSelectionModel::selectionChanged, this, &Tfrm_BaseDrive::updateAction);
    QHeaderView *header = m_list->header();
    // Columns 0 to 2 match siName, siSize and siDate. The extension has no column, so setSort()
    // shows it as -1, and -1 is turned back into siExtension here.
    connect(header, &QHeaderView::sortIndicatorChanged, this, // by a click, or as it was kept
            [this](int column, Qt::SortOrder order) { setSort(column < 0 ? siExtension : TSortIndex(column), order == Qt::DescendingOrder); });
    QMenu *sorts = makeSortMenu();
    for (QWidget *each : std::initializer_list<QWidget *>{header, m_list}) { // the keyboard doesn't reach the header
        each->setContextMenuPolicy(Qt::CustomContextMenu);
        connect(each, &QWidget::customContextMenuRequested, this, [each, sorts](QPoint place) { sorts->popup(each->mapToGlobal(place)); });
    }

    m_foundView = new Tframe_ShowTree(Tframe_ShowTree::tkSelection, m_colors);
    m_foundView->OnClose = [this](TVNode *) { ShowTree({}); };
    m_foundView->OnChange = [this] { updateAction(); };
    m_views = new QStackedWidget;
    // ShowTree() relies on this order: page 0 is the list, page 1 the found tree.
    m_views->addWidget(m_list);
    m_views->addWidget(m_foundView);

    m_log = named("ListBox", new QPlainTextEdit);
    m_log->setAccessibleName(tr("Log"));
    m_log->setReadOnly(true);
    m_log->setMaximumBlockCount(2000);
    m_log->setFrameShape(QFrame::NoFrame);
    QSplitter *logAndFiles = split(Qt::Vertical, {m_log, m_views});
    logAndFiles->setStretchFactor(1, 1);
    logAndFiles->setSizes({140, 400});
    m_log->hide();
    connect(m_showLog, &QAction::toggled, m_log, &QWidget::setVisible);

    m_box = named("GroupBox", group(QStringLiteral(" "), {makeTopPanel(), grow(logAndFiles)}));
    setFocusPolicy(Qt::ClickFocus); // also beside the controls
    setLayout(fill(column({grow(m_box)})));
    if (type == dt_Local) {
        m_box->setContextMenuPolicy(Qt::CustomContextMenu);
        connect(m_box, &QWidget::customContextMenuRequested, this, [this](QPoint place) { showDrives(place); });
        new QShortcut(Qt::CTRL | Qt::Key_D, this, [this] { showDrives(m_box->contentsRect().topLeft()); }, Qt::WidgetWithChildrenShortcut);
    } else {
        // Gives an empty text both when there was no error and when the error starts with "!", so
        // after a cancel the plain offer to connect stands again.
        const auto failure = [this] {
            const QString error = Server()->GetError_string();
            return error.startsWith(u'!') ? QString() : error; // the user has cancelled
        };
        // One handler serves both texts of the label: without a failure the link connects, after
        // one it asks for the settings.
        QLabel *offer = emptyText(m_list, tr("<a href='connect'>Connect</a> to see the files of your site."), [this, failure] {
            failure().isEmpty() ? ac_Connect->trigger() : OnChangeServer();
        });
        offer->setObjectName("lblOffline");
        connect(this, &Tfrm_BaseDrive::OnChange, offer, [this, offer, failure, text = offer->text()] { // a server may be empty, too
            const QString advice = plainLinks(tr("Please <a href='options'>check the FTP settings</a>, then connect again."));
            offer->setEnabled(ac_Connect->isEnabled());
            // There are three cases: nothing while connecting isn't possible, as when online or
            // busy; the first offer when nothing failed; otherwise the error with the advice. The
            // error is escaped because the label shows HTML.
            offer->setText(!ac_Connect->isEnabled() ? QString() : failure().isEmpty() ? text : failure().toHtmlEscaped() + "<br><br>" + advice);
        });
    }
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget *, QWidget *now) {
        if (isAncestorOf(now))
            Q_EMIT OnChangeActive();
    });
    for (const QTreeView *files : findChildren<QTreeView *>()) // a click counts while another window has the keyboard, too
        connect(files, &QTreeView::pressed, this, &Tfrm_BaseDrive::OnChangeActive);

    // Set only now, because nodeChanged() fills the list and writes the path, which must exist by
    // then.
    m_tree.OnChangeNode = [this](TVirtualTree &, TVNode *node, int, int flags) { nodeChanged(node, flags); };
    m_tree.SetFocusedNode(m_tree.GetRoot());
    setSort(siName, false);
    zqUtils::storePlacement(this, "Uploader\\UI\\" + side(), {"List"});
}

// The controls go after the nodes, and tell of it.
Tfrm_BaseDrive::~Tfrm_BaseDrive()
{
    // Destroying the controls moves the focus and changes selections; without these two lines that
    // would still call into a half-destroyed panel.
    disconnect();
    qApp->disconnect(this);
    m_tree.OnChangeNode = {};
    if (Server())
        Server()->OnChangeState = {};
    m_chooser->OnChange = m_foundView->OnChange = {};
    // m_found and m_tree are destroyed after this body but before QWidget deletes the child
    // controls. The views outlive the nodes, so they must let go of the addresses here.
    m_chooser->Finalize();
    m_foundView->Finalize();
    m_list->DeleteAll();
}

QLayout *Tfrm_BaseDrive::makeTopPanel()
{
    m_chooser = new Tframe_ShowTree(Tframe_ShowTree::tkFolders, m_colors);
    m_path = named("DropDown", new zqctrls::TSTDropDownEdit(m_chooser));
    m_path->setAccessibleName(tr("Folder"));
    m_path->SetPopupSize({360, 400});
    m_path->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    connect(m_path, &zqctrls::TSTDropDownEdit::Popup, this, &Tfrm_BaseDrive::openFolderTree);
    connect(m_path, &zqctrls::TSTDropDownEdit::CloseUp, this, [this] { setFocus(); });
    // Reading a folder may wait for the server, so it goes through Perform() like any other work.
    m_chooser->OnRead = [this](TVNode &folder) { Perform([&] { folder.Read(); }); };
    m_chooser->OnClose = [this](TVNode *chosen) {
        m_path->ClosePopup(chosen);
        open(chosen);
    };
    // The rows are released before the hold, and the hold before updateAction(): ShowsTree()
    // counts a set hold as an open folder tree and would keep the commands disabled.
    m_chooser->OnChange = [this] {
        m_chooser->Finalize();
        m_chooserHold.reset();
        updateAction();
    };

    QToolButton *hotlist = named("btn_QuickDir", toolButton("uploader/hotlist", tr("Directory hotlist")));
    const auto menu = new QMenu(hotlist);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] { fillHotlist(*menu); });
    hotlist->setMenu(menu);
    hotlist->setPopupMode(QToolButton::InstantPopup);
    m_hotlist = hotlist;
    QHBoxLayout *top = row({buttonFor(ac_up), grow(m_path), hotlist});
    if (TypeFrame == dt_Ftp) {
        QToolButton *log = named("btn_ShowLog", buttonFor(m_showLog));
        log->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        top->addWidget(log);
    }
    return top;
}

QMenu *Tfrm_BaseDrive::makeSortMenu()
{
    const auto menu = named("pm_Sort", new QMenu(this));
    // Filled anew at each opening, so the check marks follow m_listing, whether the order was last
    // changed here or by the header.
    connect(menu, &QMenu::aboutToShow, this, [this, menu] {
        const auto add = [=, this](const QString &text, TSortIndex index, bool descending) {
            QAction *entry = menu->addAction(text, this, [=, this] { setSort(index, descending); });
            entry->setCheckable(true);
            // Sorted by size, descending, both "By file size" and "Desc. order" are checked: each
            // of the two entries stands for exactly the present pair of values.
            entry->setChecked(index == m_listing.SortIndex && descending == m_listing.Descending);
        };
        menu->clear();
        // The index counts up from siName, so the texts must stay in the order of TSortIndex. Each
        // entry keeps the present direction; the two below keep the present index.
        for (int index = siName; const QString &text : {tr("By file name"), tr("By file size"), tr("By file date"), tr("By extension")})
            add(text, TSortIndex(index++), m_listing.Descending);
        menu->addSeparator();
        add(tr("Asc. order"), m_listing.SortIndex, false);
        add(tr("Desc. order"), m_listing.SortIndex, true);
    });
    return menu;
}

// No focus proxy: with one, Tab leaves out controls.
void Tfrm_BaseDrive::focusInEvent(QFocusEvent *)
{
    // Whichever page is shown gets the focus, so other methods can simply call setFocus() on the
    // panel.
    m_views->currentWidget()->setFocus();
}

// Calls may nest: m_running counts them, and the panel is ready again only when the outermost has
// ended.
void Tfrm_BaseDrive::Perform(const std::function<void()> &work)
{
    if (isAncestorOf(QApplication::focusWidget()) && !m_chooserHold)
        setFocus(); // from a control that is disabled now it would go to the other panel
    // Declared before the guard and so released after it: the closing updateAction() still runs
    // under the hold.
    const TRootFiles::THold hold(m_tree.GetRoot());
    ++m_running;
    // A guard, so that the count goes down and the commands come back even if the work throws.
    const auto done = qScopeGuard([this] {
        --m_running;
        updateAction();
    });
    updateAction();
    work();
}

bool Tfrm_BaseDrive::ShowsTree() const
{
    return m_found || m_chooserHold;
}

bool Tfrm_BaseDrive::IsReady() const
{
    // On the disk Server() is null and only running work counts. A server must also be connected
    // and idle.
    return !m_running && (!Server() || (Server()->GetConnected() && !Server()->IsBusy()));
}

QAction *Tfrm_BaseDrive::ConnectAction() const
{
    // Only for the panel of the server, since Server() isn't tested for null. Busy is asked first,
    // so a connection being made offers Cancel.
    return Server()->IsBusy() ? ac_Cancel : Server()->GetConnected() ? ac_Disconnect : ac_Connect;
}

void Tfrm_BaseDrive::updateAction()
{
    if (const TRootFTPFiles *server = Server()) {
        const bool online = server->GetConnected(), idle = !server->IsBusy() && !m_running;
        ac_Cancel->setEnabled(server->IsBusy());
        ac_Connect->setEnabled(idle && !online);
        ac_Disconnect->setEnabled(idle && online);
        m_list->SetGreyed(!online);
        // m_online is updated only when idle. If the connection drops during Perform(), nothing
        // happens until the work has ended; then the exchange gives the old true and the cleaning
        // up runs once. ShowTree() calls updateAction() again, but by then m_online is already
        // false.
        if (idle && std::exchange(m_online, online) && !online) {
            m_path->ClosePopup(false);
            ShowTree({});
            Q_EMIT OnOffline();
        }
    }
    // Worked out after the block above, because ShowTree({}) there may change what ShowsTree()
    // gives.
    const bool ready = IsReady() && !ShowsTree();
    const TSelection selected = Selection();
    // The first node answers for the whole selection in CanDelete(). The test for an empty
    // selection must come before first(); "one" implies it for View and Edit below.
    const bool changeable = ready && !selected.isEmpty() && CanDelete(selected.first()), one = changeable && selected.size() == 1;
    ac_up->setEnabled(ready && CanUpLevel(m_tree));
    ac_NewFolder->setEnabled(ready && CanMakeFolder(Folder()));
    ac_Rename->setEnabled(one);
    for (QAction *action : {ac_Refresh, ac_ShowTree, ac_SelectPlus, ac_Enter})
        action->setEnabled(ready);
    for (QAction *action : {ac_View, ac_Edit})
        action->setEnabled(one && !AsFile(selected.first())->GetIsFolder());
    for (QAction *action : {ac_Delete, ac_Property})
        action->setEnabled(changeable);
    // These don't ask for a connection, so the filter can also be changed offline.
    for (QAction *action : {ac_FilterApple, ac_FilterDlg})
        action->setEnabled(!m_running && !ShowsTree());
    m_hotlist->setEnabled(ready);
    // The open folder tree makes "ready" false, but it hangs on this control, which therefore has
    // to stay enabled.
    m_path->setEnabled(ready || m_chooserHold);
    Q_EMIT OnChange();
}

TSelection Tfrm_BaseDrive::Selection() const
{
    // ChildrenOf() puts ".." at the top, so with nodes in row order only the first can be it.
    TSelection nodes = m_list->GetSelected();
    if (!nodes.isEmpty() && AsFile(nodes.first())->IsUpEntry())
        nodes.removeFirst();
    return nodes;
}

QString Tfrm_BaseDrive::SelectionText() const
{
    const TSelection nodes = Selection();
    if (nodes.size() != 1)
        return tr("%1 item(s)").arg(nodes.size());
    // Taken from the name column of the row, so the text is the one that the list shows.
    return u'"' + m_list->model()->index(int(m_list->Items().indexOf(nodes.first())), siName).data().toString() + u'"';
}

void Tfrm_BaseDrive::nodeChanged(TVNode *node, int flags)
{
    // Locking and unlocking count for any node, a focus change too, but a read only for the open
    // folder. Other changes leave the rows alone.
    const int kind = flags & cnKindMask;
    if (kind == cnLock || kind == cnUnLock)
        m_locked = kind == cnLock;
    else if (kind != cnFocus && (kind != cnRead || node != Folder()))
        return;
    // Before a change, or while locked, nodes may be about to go, so the rows are dropped. The
    // report after the change, or the unlocking, builds them again.
    if (m_locked || flags & cnBefore)
        dropRows();
    else
        initializeList();
}

void Tfrm_BaseDrive::dropRows()
{
    // A second drop before the rows are back would record an empty list over the user's real
    // place.
    if (m_dropped)
        return;
    // Names are kept instead of nodes, because a new read may replace the nodes. The folder's
    // address is only compared later, never followed.
    m_dropped = {.folder = Folder(), .scrolled = m_list->verticalScrollBar()->value()};
    for (int row = 0; row < m_list->currentIndex().row(); ++row)
        m_dropped->above += m_list->Items()[row]->GetName();
    if (const TVNode *focused = m_list->GetFocused())
        m_dropped->focused = focused->GetName();
    for (const TVNode *node : m_list->GetSelected())
        m_dropped->selected += node->GetName();
    m_list->DeleteAll();
}

// In the folder that it showed before, the user stays where he was.
void Tfrm_BaseDrive::initializeList()
{
    dropRows();
    // m_dropped stays set here, so the place isn't lost and a later call can still return to it.
    if (m_locked || !Folder())
        return;
    // dropRows() has made sure that there is a value. Emptying m_dropped marks the rows as shown,
    // so the next drop records a new place.
    const TPlaceInList was = *std::exchange(m_dropped, std::nullopt);
    const TBaseFiles *folder = AsFile(Folder());
    m_path->SetText(folder && !folder->Path.isEmpty() ? folder->Path : Folder()->GetName(),
                    folder ? folder->GetIcon() : zqStSkins::icon(Server() ? "files/share" : "files/computer"));
    // The root of the server itself gets no rows. On the disk Server() is null, so the test always
    // passes.
    if (Folder() != Server())
        m_list->SetItems(m_listing.ChildrenOf(*Folder()));
    const int row = m_list->RowOf(was.focused);
    if (was.folder != Folder()) {
        m_list->SetSelected(0);
    } else {
        // Lays the rows out at once. Otherwise the scroll bar wouldn't have its new range yet and
        // would cut the old value down.
        m_list->doItemsLayout();
        const auto isAbove = [&](const TVNode *node) { return was.above.contains(node->GetName()); };
        // Example: the focus was on "c" with "..", "a" and "b" above it, and "c" is gone. Three of
        // those names are still listed, so row 3 is chosen, the one that followed "c". Had "a"
        // gone as well, it would be row 2.
        m_list->SetSelected(row < 0 ? int(std::ranges::count_if(m_list->Items(), isAbove)) : row); // or the next one that is still there
        if (row >= 0) {
            m_list->Select([&](const TVNode &node) { return was.selected.contains(node.GetName()); });
            // Last, because SetSelected() brings its row into sight and may have scrolled.
            m_list->verticalScrollBar()->setValue(was.scrolled);
        }
    }
    updateAction();
}

void Tfrm_BaseDrive::selectRow(const TVNode *node)
{
    // A node that isn't listed, for instance one that the filter hides, leaves the selection as it
    // is.
    if (const qsizetype row = m_list->Items().indexOf(node); row >= 0)
        m_list->SetSelected(int(row));
}

void Tfrm_BaseDrive::setSort(TSortIndex index, bool descending)
{
    m_listing.SortIndex = index;
    m_listing.Descending = descending;
    // Moving the indicator comes back here through sortIndicatorChanged, with the same values,
    // since -1 is read as siExtension.
    m_list->header()->setSortIndicator(index == siExtension ? -1 : index, descending ? Qt::DescendingOrder : Qt::AscendingOrder);
    initializeList();
}

QString Tfrm_BaseDrive::side() const
{
    // Part of the names of kept settings, such as "Local_Filter" and "FTP_FilterOn", and of the
    // placement's key. Other words here would lose what users have stored.
    return TypeFrame == dt_Local ? QStringLiteral("Local") : QStringLiteral("FTP");
}

void Tfrm_BaseDrive::ApplySettings(const QMap<QString, QColor> &colors)
{
    // The colours go first, because applyFilter() builds the rows again. OnGetSettings must be set
    // before this call.
    m_colors.SetColors(colors);
    applyFilter();
}

void Tfrm_BaseDrive::applyFilter()
{
    const bool isOn = OnGetSettings(side() + "_FilterOn").toBool(), showHidden = OnGetSettings("ShowHidden").toBool();
    const QString mask = isOn ? OnGetSettings(side() + "_Filter").toString() : QStringLiteral("*.*");
    ac_FilterApple->setChecked(isOn);
    // A group box takes "&" as the mark of a shortcut key, so "a&b" is written as "a&&b" to be
    // shown as it is.
    m_box->setTitle((TypeFrame == dt_Local ? tr("MY   COMPUTER    ") : tr("MY  SITE    ")) + QString(mask).replace(u'&', "&&"));
    // The masks are parsed once and kept in the filter. With "*.htm" the folder "img" is listed
    // and "a.php" isn't; a hidden node, even a folder, needs "ShowHidden" as well.
    m_listing.Filter = [showHidden, masks = TMasks(mask, TypeFrame == dt_Local)](const TVNode &node) {
        return (showHidden || !(node.GetState() & vsHidden)) && (AsFile(&node)->GetIsFolder() || masks.Match(node.GetName()));
    };
    initializeList();
}

void Tfrm_BaseDrive::Forget()
{
    TVNode *root = m_tree.GetRoot();
    // The open folder may be among the nodes deleted below, so the focus moves to the root first.
    m_tree.SetFocusedNode(root);
    while (root->HasChildren())
        delete root->GetFirstChild();
}

void Tfrm_BaseDrive::ShowTree(std::unique_ptr<TFWVirtualTree> tree)
{
    if (!tree && !m_found)
        return;
    // Asked before the pages change, since hiding the focused page moves the focus away.
    const bool hadFocus = isAncestorOf(QApplication::focusWidget());
    // The view must let go of the old tree's nodes before the next line destroys them.
    m_foundView->Finalize();
    m_found = std::move(tree);
    // Only the order is passed on, not the filter, unlike for the folder tree in openFolderTree().
    if (m_found)
        m_foundView->InitializeTree(*m_found, {m_listing.SortIndex, m_listing.Descending});
    m_views->setCurrentIndex(m_found ? 1 : 0);
    if (hadFocus)
        setFocus();
    updateAction();
}

void Tfrm_BaseDrive::openFolderTree()
{
    // Set before Perform(), which then leaves the focus where it is; ShowsTree() is true from here
    // on.
    m_chooserHold.emplace(m_tree.GetRoot());
    // Of the folders above, only the way here may be known.
    Perform([this] {
        // Goes from the parent up to the last node that is a file or folder. A read may wait, and
        // the user may close the tree meanwhile, so the hold is tested at each step.
        for (TVNode *above = Folder()->GetParent(); AsFile(above) && m_chooserHold; above = above->GetParent()) {
            if (!above->GetIsRead())
                above->_SetIsRead(above->InternalRead(1));
        }
    });
    // Without the hold the tree was closed during the reading, and there is nothing left to fill.
    if (m_chooserHold)
        m_chooser->InitializeTree(m_tree, m_listing);
}

void Tfrm_BaseDrive::addToLog(const QStringList &lines)
{
    // The log keeps at most 2000 lines, so of 5000 only the last 2000 are joined and added, in one
    // go.
    m_log->appendPlainText(lines.last(qMin<qsizetype>(lines.size(), m_log->maximumBlockCount())).join(u'\n'));
}

} // namespace zqSTDriveFrame

#include "moc_uDriveFrame.cpp"

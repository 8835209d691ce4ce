// The uploader's window: the local panel beside the server's, and what goes from one to the other.
#include "Coreforms/Plugformbase.h"
#include "Pagelists/PageList.h"
#include "core/Sites.h"
#include "core/StoredSettings.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "uploader/StatePicture.h"
#include "zqSTDriveFrame/uDriveFrame.h"
#include "zqSTFilesCommon/FileNames.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqStUploadCfg/uUploaderCfg.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqcommon/uNoises.h"
#include <QApplication>
#include <QDir>
#include <QMenu>
#include <QRegularExpression>
#include <QToolBar>
#include <QUrl>

using namespace zqSTDriveFrame;
using namespace zqSTFilesCommon;
using namespace zqStSkinCtrls;
using namespace zqStUploadCfg;

namespace uploader {

// The panels report through OnChange and OnChangeActive, and updateCommands answers by setting the
// commands, buttons and state picture anew from what the panels say. Commands go the other way,
// mostly to m_active; a copy runs from source() to its opposite. openProject loads the current
// project's settings into m_config, applySettings hands them to commands and panels, and
// keepFolders writes the last folders back. A search leaves a tree of found files in its panel,
// where copy picks it up.
class Tfrm_Main : public Extend<Coreforms::TPluginForm, core::IProjectForm>
{
public:
    using Extend::Extend;
    ~Tfrm_Main() override { delete m_content; } // while all that the panels call is still there

    void StartUp() override;
    void SetProject(const Ref<core::ISiteGeneric> &project) override;
    bool CloseQuery() override;
    void DeStartUp() override { keepFolders(); }

private:
    // Shortcut is the key under which applySettings finds the keys, and Enabled is asked by
    // updateCommands, but only while both panels are idle.
    struct TCommand
    {
        QString Shortcut; // its name in the settings
        QAction *Action;
        std::function<bool()> Enabled;
    };

    Tfrm_BaseDrive *makePanel(TDriveFrameType type);
    QWidget *makeCentre();
    QToolBar *makeCommands();
    void updateCommands();
    void openProject();
    void applySettings();
    void keepFolders();

    // Compares addresses and takes whatever isn't m_local for the server's panel, so it must be
    // given one of the two panels themselves.
    Tfrm_BaseDrive &opposite(const Tfrm_BaseDrive &side) const { return &side == m_local ? *m_ftp : *m_local; }
    // Of a copy: what was found waits for it, wherever the user is meanwhile.
    Tfrm_BaseDrive &source() const { return opposite(*m_active).ShownTree() ? opposite(*m_active) : *m_active; }
    bool IsBusy() const override { return m_local->IsRunning() || m_ftp->IsRunning(); }
    bool isOffline() const { return m_ftp->ac_Connect->isEnabled(); }
    // A tree in the local panel also forbids the change, because SetProject drops it, and what was
    // found for upload would be gone.
    bool mayChangeProject() const { return isOffline() && !IsBusy() && !m_local->ShowsTree(); }
    bool canCopy() const;
    bool canSelect() const;

    bool prepareConnection();
    void showOptions(const TzqBaseConfig *first);
    void copy();
    void selectAdvanced();
    void offerScan();
    void tellMissing(const QString &folder);

    TMainUploaderCfg m_config;
    // Refers into m_config, so it has to be declared after it, and a change made through one is
    // seen through the other.
    TUploaderSettings &m_settings = m_config.Values;
    QList<TCommand> m_commands;
    QWidget *m_content = nullptr;
    // m_active points to one of the two panels and is set first in StartUp, since the commands and
    // source() use it without a check for null.
    Tfrm_BaseDrive *m_local = nullptr, *m_ftp = nullptr, *m_active = nullptr;
    QBoxLayout *m_panels = nullptr;
    TStatePicture *m_state = nullptr;
    QPushButton *m_connect = nullptr;
    QToolButton *m_copy = nullptr, *m_select = nullptr;
    QAction *m_applyFilter = nullptr;
    // A guarded pointer, which turns null when the box is deleted; updateCommands tests it for
    // that reason.
    QPointer<QWidget> m_projects;
    bool m_offersLater = false; // what another tool asks for: there is still work
    QString m_searched;         // the folder whose changes are shown, as the settings name it
    QDate m_searchedOn;         // none: the user has left some out
};

// The order matters: the centre and the commands use the panels, and openProject comes near the
// end because applySettings needs m_commands filled and the signals should already be connected
// when the first folder opens.
void Tfrm_Main::StartUp()
{
    m_active = m_local = named("frm_Local", makePanel(dt_Local));
    m_ftp = named("frm_Ftp", makePanel(dt_Ftp));
    m_ftp->OnFTPCanConnect = [this] { return prepareConnection(); };
    connect(m_ftp->ac_Connect, &QAction::triggered, this, [this] { // when it is done: what was found waits to be uploaded
        if (m_local->ShownTree())
            passFocus(m_local);
        // Checked after each connection, so that a start folder the server didn't open is reported
        // before anything is copied to the one shown instead.
        if (const QString missing = m_ftp->Server()->MissingFolder(); m_ftp->Server()->GetConnected() && !missing.isEmpty())
            tellMissing(missing);
    });
    // Stores the server's folder when the connection ends, because keepFolders writes it only
    // while there is one.
    connect(m_ftp, &Tfrm_BaseDrive::OnOffline, this, [this] { m_config.OnlyThisSave("FTPStartDir", m_ftp->Server()->FTPSettings.FTPStartDir); });

    m_panels = row({grow(m_local), makeCentre(), grow(m_ftp)});
    m_panels->setContentsMargins(8, 8, 8, 8);
    m_content = named("pl_Uploader", panel(fill(column({makeCommands(), grow(m_panels)}, 0))));
    setLayout(fill(column({grow(m_content)})));

    const auto projects = new zqVaxoCtrls::TProjectsBox(*this);
    m_projects = projects;
    connect(projects, &zqVaxoCtrls::TProjectsBox::OnChangingProject, this, [this](int, bool &allow) { allow = mayChangeProject(); });
    // Queued, so that the questions offerScan may ask open from the event loop, after the
    // activation has been dealt with.
    connect(this, &TPluginForm::OnPluginFormActivate, this, &Tfrm_Main::offerScan, Qt::QueuedConnection);
    for (Tfrm_BaseDrive *side : {m_local, m_ftp}) {
        connect(side, &Tfrm_BaseDrive::OnChange, this, &Tfrm_Main::updateCommands);
        connect(side, &Tfrm_BaseDrive::OnChangeServer, this, [this] { showOptions(m_config.FTPPage.get()); });
        connect(side, &Tfrm_BaseDrive::OnChangeQuickDirs, this, [this] { showOptions(m_config.QuickDirPage.get()); });
        // A copy of `side` is captured, as the loop variable is gone by the time the signal comes.
        connect(side, &Tfrm_BaseDrive::OnChangeActive, this, [this, side] {
            m_active = side;
            updateCommands();
        });
    }
    openProject();
    m_local->setFocus();
}

Tfrm_BaseDrive *Tfrm_Main::makePanel(TDriveFrameType type)
{
    const auto made = new Tfrm_BaseDrive(type, *this);
    made->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Expanding); // both are equally wide
    made->setMinimumWidth(300);
    // A panel reads and stores its own settings by name through these two callbacks, so they
    // belong to the project that m_config has loaded at that moment.
    made->OnGetSettings = [this](const QString &name) { return m_config.GetParams(name); };
    made->OnSetSettings = [this](const QString &name, const QVariant &value) { m_config.OnlyThisSave(name, value); };
    return made;
}

QWidget *Tfrm_Main::makeCentre()
{
    // Focus returns to the active panel before the action runs, for those who reached the button
    // with Tab. A mouse click doesn't move focus here at all, owing to the TabFocus policy below.
    m_connect = named("btn_Connect", mainButton({}, [this] {
        m_active->setFocus();
        m_ftp->ConnectAction()->trigger();
    }));
    m_connect->setFocusPolicy(Qt::TabFocus);
    m_state = new TStatePicture;
    // click() does nothing on a disabled button, so a double-click on the picture obeys the same
    // conditions as the button itself.
    m_state->OnDblClick = [this] { m_connect->click(); };
    m_copy = named("btn_Copy", toolButton({}, {}, [this] {
        m_active->setFocus();
        // One button for two tasks: while the server's Cancel is enabled it cancels, else it
        // copies. updateCommands gives it the matching text, icon and hint.
        m_ftp->ac_Cancel->isEnabled() ? m_ftp->ac_Cancel->trigger() : copy();
    }));
    m_copy->setAutoRaise(false);
    m_copy->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    m_copy->setIconSize({32, 32});
    m_copy->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_copy->setFixedHeight(72);
    QWidget *centre = named("pnl_Centr", panel(fill(column({space(32), m_state, m_connect, space(24), m_copy, stretch}))));
    centre->setFixedWidth(112);
    return centre;
}

// Builds each command once through `add`, which ties together the action, its name in the settings
// and its condition. The menu and the bar then show some of these actions; others, such as ac_Up
// and ac_Swap, are reached by their shortcuts only.
QToolBar *Tfrm_Main::makeCommands()
{
    struct TLook
    {
        const char *name;
        QString shortcut, text{}, hint{}, picture{};
    };
    const auto add = [this](const TLook &look, const Action &run, const std::function<bool()> &enabled) {
        const auto action = named(look.name, new QAction(zqStSkins::icon(look.picture), look.text, this));
        // The plain hint is kept in the action's data, because applySettings builds the tooltip
        // from it and adds the current key.
        action->setData(look.hint.isEmpty() ? look.text : look.hint);
        // The key works only while the focus is in this form or in a child of it, so another part
        // of the same window can use it for something else.
        action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
        connect(action, &QAction::triggered, this, [this, run] {
            m_active->setFocus();
            run();
        });
        // Needed also for what no menu or bar shows: a shortcut of this context is heard only
        // through a widget that holds the action.
        addAction(action);
        m_commands += {look.shortcut, action, enabled};
        return action;
    };
    // The member pointer is resolved anew for each trigger and each check, so one command serves
    // whichever panel is active then.
    const auto ofPanel = [&](const TLook &look, QAction *Tfrm_BaseDrive::*action) {
        return add(look, [this, action] { (m_active->*action)->trigger(); }, [this, action] { return (m_active->*action)->isEnabled(); });
    };
    // Holds only while idle, since updateCommands combines it with that.
    const auto always = [] { return true; };

    add({"ac_Copy", "Copy file(s)", tr("Copy"), tr("Copy selected files")}, [this] { copy(); }, [this] { return canCopy(); });
    ofPanel({"ac_Up", "Up folder", tr("Up")}, &Tfrm_BaseDrive::ac_up);
    ofPanel({"ac_SelectPlus", "Select file(s)", tr("SelectPlus")}, &Tfrm_BaseDrive::ac_SelectPlus);
    ofPanel({"ac_ShowTree", "Show tree", tr("Show tree")}, &Tfrm_BaseDrive::ac_ShowTree);
    ofPanel({"ac_Enter", "Enter folder"}, &Tfrm_BaseDrive::ac_Enter);
    // Only the direction of the layout turns: the centre stays in the middle, and m_local and
    // m_ftp keep their roles.
    add({"ac_Swap", "Swap panels"}, [this] {
        m_panels->setDirection(m_panels->direction() == QBoxLayout::LeftToRight ? QBoxLayout::RightToLeft : QBoxLayout::LeftToRight);
    }, always);
    add({"ac_ShowHidden", "Show hidden files"}, [this] {
        m_config.OnlyThisSave("ShowHidden", !m_settings.ShowHidden);
        applySettings();
    }, always);
    // Cancel is kept out of m_commands on purpose of use: there updateCommands would disable it
    // during work, just when it is needed, and applySettings would replace Escape.
    m_ftp->ac_Cancel->setShortcut(Qt::Key_Escape);
    m_ftp->ac_Cancel->setShortcutContext(Qt::WidgetWithChildrenShortcut);
    addAction(m_ftp->ac_Cancel);

    const auto selections = new QMenu(this);
    selections->addAction(add({"ac_AdvSelect", "Advanced file selection", tr("Advanced select ...")}, [this] { selectAdvanced(); }, [this] { return canSelect(); }));
    // Folders are refused by the predicate, so a copy after this command takes the files of the
    // shown folder and not its subfolders.
    selections->addAction(add({"ac_SelectAll", "Select all files", tr("Select all files")},
        [this] { m_active->List().Select([](const TVNode &node) { return !AsFile(&node)->GetIsFolder(); }); }, [this] { return canSelect(); }));
    m_select = named("btn_SelectFiles", toolButton("main/select-all", tr("Find / select files")));
    m_select->setText(tr("Select files"));
    m_select->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    m_select->setMenu(selections);
    m_select->setPopupMode(QToolButton::InstantPopup);

    const auto bar = new QToolBar;
    bar->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    bar->addAction(add({"ac_Options", "Settings", tr("Options"), tr("Uploader settings"), "main/colored-buttons/configure"}, [this] { showOptions(nullptr); }, always));
    bar->addWidget(m_select);
    bar->addSeparator();
    m_applyFilter = ofPanel({"ac_ApplyFilter", "Filter on/off", tr("Apply filter"), tr("Enable / disable filter"), "main/filter"}, &Tfrm_BaseDrive::ac_FilterApple);
    // A checkable action flips its own mark when triggered. The state that counts is that of the
    // active panel's ac_FilterApple, from which updateCommands sets the mark again.
    m_applyFilter->setCheckable(true);
    bar->addActions({
        m_applyFilter,
        ofPanel({"ac_Filter", "Filter", tr("Filter"), tr("Change mask settings"), "main/edit/find1"}, &Tfrm_BaseDrive::ac_FilterDlg),
        ofPanel({"ac_Refresh", "Refresh", tr("Refresh"), {}, "main/reload"}, &Tfrm_BaseDrive::ac_Refresh),
        ofPanel({"ac_NewFolder", "New folder", tr("New folder"), tr("Create new folder"), "uploader/new-folder"}, &Tfrm_BaseDrive::ac_NewFolder),
        ofPanel({"ac_Rename", "Rename file", tr("Rename"), tr("Rename file"), "main/rename"}, &Tfrm_BaseDrive::ac_Rename),
        ofPanel({"ac_View", "View file", tr("View"), tr("View file"), "radovoz/panes/preview"}, &Tfrm_BaseDrive::ac_View),
        ofPanel({"ac_Edit", "Edit file", tr("Edit"), tr("Edit file"), "main/edit/edit"}, &Tfrm_BaseDrive::ac_Edit),
        ofPanel({"ac_Delete", "Delete file(s)", tr("Delete"), tr("Delete file(s)"), "main/edit/delete"}, &Tfrm_BaseDrive::ac_Delete),
        ofPanel({"ac_Properties", "File attributes", tr("Properties"), tr("Change file attributes"), "main/mimetypes/file2"}, &Tfrm_BaseDrive::ac_Property),
    });
    // Runs once the actions are in, because the bar makes their buttons as they are added, and
    // earlier there would be none to find.
    for (QToolButton *each : bar->findChildren<QToolButton *>()) {
        each->setFocusPolicy(Qt::TabFocus);
        if (each->text().isEmpty()) // Qt's own, for what has no room
            each->setAccessibleName(tr("More"));
    }
    return bar;
}

// source() decides the direction, and the target must show a plain folder in which something can
// be created. The server has to be ready for both directions, as it is always one of the two ends.
bool Tfrm_Main::canCopy() const
{
    const TFWVirtualTree *found = source().ShownTree();
    // In a tree, a partly checked root is enough, since only vsUnchecked rules it out. Without a
    // tree, source() is m_active, and its enabled Delete stands for a selection that can be used.
    const bool hasSource = found ? !(found->GetRoot()->GetState() & zqStSkinBaseControl::vsUnchecked) : m_active->ac_Delete->isEnabled();
    const Tfrm_BaseDrive &target = opposite(source());
    return hasSource && m_ftp->IsReady() && !target.ShowsTree() && CanMakeFolder(target.Folder());
}

// source() prefers a tree in the other panel. If a second search were allowed beside it, a copy
// would take the older tree instead of the new result.
bool Tfrm_Main::canSelect() const
{
    return m_active->ac_NewFolder->isEnabled() && !opposite(*m_active).ShowsTree();
}

// Reads everything afresh at each call instead of following single changes, so it may be called at
// any time after StartUp has built the widgets, and as often as needed.
void Tfrm_Main::updateCommands()
{
    // `uploads` follows the source, not the focus: with a tree in the local panel and the server's
    // panel active, source() is still m_local, and the button says "Upload".
    const bool idle = !IsBusy(), uploads = &source() == m_local;
    for (const TCommand &command : std::as_const(m_commands))
        command.Action->setEnabled(idle && command.Enabled());
    m_select->setEnabled(idle && canSelect());
    m_applyFilter->setChecked(m_active->ac_FilterApple->isChecked());
    if (m_projects)
        m_projects->setEnabled(mayChangeProject());

    const TRootFTPFiles &server = *m_ftp->Server();
    m_state->SetState(server.GetFTPState(), server.GetConnected());
    const QAction *connection = m_ftp->ConnectAction(), *cancel = m_ftp->ac_Cancel;
    // ConnectAction() can be ac_Cancel itself. The connect button then keeps its last text and is
    // disabled, while the copy button offers the cancelling. The added '&' makes the first letter
    // the button's access key.
    if (connection != cancel) {
        m_connect->setText(u'&' + connection->text());
        m_connect->setToolTip(connection->toolTip());
    }
    m_connect->setEnabled(idle && connection != cancel);
    m_copy->setText(cancel->isEnabled() ? cancel->text() : uploads ? tr("Upload") : tr("Download"));
    m_copy->setAccessibleName(m_copy->text());
    m_copy->setToolTip(cancel->isEnabled() ? cancel->toolTip() : tr("Copy selected file(s)"));
    m_copy->setIcon(cancel->isEnabled() ? cancel->icon() : zqStSkins::icon(uploads ? "uploader/upload" : "uploader/download"));
    // Cancelling has to be possible during work, so only the copying depends on `idle`.
    m_copy->setEnabled(cancel->isEnabled() || (idle && canCopy()));

    if (!idle)
        return;
    workDone();
    // The flag is cleared before the call is queued, so further updates before it runs don't queue
    // a second offer. If work has begun again by then, offerScan sets the flag anew.
    if (std::exchange(m_offersLater, false))
        QMetaObject::invokeMethod(this, [this] { askInFront(this, [this] { offerScan(); }); }, Qt::QueuedConnection);
}

// Throws before anything is changed. After that the order counts: keepFolders needs the old
// project in m_config and the connection still open, so it goes before the disconnecting, and the
// new project is set only when the old one's tree is gone.
void Tfrm_Main::SetProject(const Ref<core::ISiteGeneric> &project)
{
    if (IsBusy())
        throw Exception(tr("Uploader is still at work."));
    keepFolders();
    m_ftp->ac_Disconnect->trigger();
    m_local->ShowTree({});
    SetSiteGeneric(project);
    openProject();
}

static bool isThere(const QString &folder)
{
    // The folder is examined only if platform::responds accepts it. An empty name gives false in
    // any case, as it is no directory.
    return platform::responds(folder) && QFileInfo(folder).isDir();
}

// Who is used to "Select all files" and "Upload" would publish another folder's, or put them into the wrong one.
void Tfrm_Main::tellMissing(const QString &folder)
{
    zqVaxoUtils::MessageToMeX("Uploader", m_config.Params().Project, tr("%1 can't be opened, so another folder is shown.").arg(folder), core::LogWarning);
}

// Also serves a form without a project, whose settings are loaded under id 0 and with an empty
// address.
void Tfrm_Main::openProject()
{
    const auto project = GetSiteGeneric();
    m_config.LoadParams({project ? project->GetId() : 0, GetPluginHelper()->Info().name, project ? project->GetUrl() : QString()});
    m_ftp->Forget();
    applySettings();
    QString missing;
    // The first folder that is there wins: the last one used, the project's, then the user's home.
    // `missing` keeps the first name that failed, so with "E:/shop/" on a stick that isn't plugged
    // in, the project's folder opens and the message names "E:/shop/". An empty start folder
    // leaves `missing` empty and by itself causes no message.
    for (const QString &folder : {m_settings.LocalStartDir, Pagelists::HomeFolder(m_config.Params().Project), QDir::homePath()}) {
        if (isThere(folder)) {
            m_local->GoTo(folder);
            break;
        }
        if (missing.isEmpty())
            missing = folder;
    }
    if (!missing.isEmpty())
        tellMissing(missing);
    // Queued, so that StartUp or SetProject has finished before a question can appear.
    QMetaObject::invokeMethod(this, &Tfrm_Main::offerScan, Qt::QueuedConnection);
}

void Tfrm_Main::applySettings()
{
    QSet<QKeySequence> taken; // a key that two commands have would run neither
    // Commands are served in the order in which makeCommands added them, and the first one keeps a
    // disputed key: if "Copy file(s)" and "View file" both ask for F5, it copies.
    for (const TCommand &command : std::as_const(m_commands)) {
        QList<QKeySequence> keys;
        for (const int code : m_settings.Shortcuts.at(command.Shortcut)) {
            if (const QKeySequence key = KeysOf(code); !key.isEmpty() && !taken.contains(key))
                keys += *taken.insert(key);
        }
        command.Action->setShortcuts(keys);
        // Taken from the data and not from the old tooltip, which would gain another key in
        // brackets at each call.
        const QString hint = command.Action->data().toString();
        command.Action->setToolTip(keys.isEmpty() ? hint : QString("%1 (%2)").arg(hint, keys.first().toString(QKeySequence::NativeText)));
    }
    QMap<QString, QColor> colors;
    for (const auto &[name, stored] : m_settings.Colors.asKeyValueRange()) {
        // A stored 0, or a value that isn't a number, is left out, so the panels get no entry for
        // that name.
        if (stored.toInt())
            colors[name] = ColorOf(stored.toInt());
    }
    m_local->ApplySettings(colors);
    m_ftp->ApplySettings(colors);
}

// Has to run while m_config still belongs to the project whose folders are shown.
void Tfrm_Main::keepFolders()
{
    const QString folder = PlaceOf(m_local->Folder()).Path, kept = m_settings.LocalStartDir;
    // If "E:/shop/img/" is stored but gone and the panel shows "E:/shop/", the stored one begins
    // with the shown one, and it stays. The same goes for the home folder, to which openProject
    // falls back. Once the stored folder is there again, the shown one replaces it as usual.
    const bool standsIn = (kept.startsWith(folder) || folder == WithSlash(QDir::homePath())) && !isThere(kept); // a stick or share comes back
    if (!folder.isEmpty() && !standsIn)
        m_config.OnlyThisSave("LocalStartDir", folder);
    // Offline nothing is written, so what OnOffline stored remains.
    if (m_ftp->Server()->GetConnected()) {
        m_ftp->Server()->KeepFolder();
        m_config.OnlyThisSave("FTPStartDir", m_ftp->Server()->FTPSettings.FTPStartDir);
    }
}

// Returns true only if nothing runs any more. Otherwise the host has to wait: work is being
// cancelled, and updateCommands calls workDone when both panels are idle.
bool Tfrm_Main::CloseQuery()
{
    if (QApplication::activeModalWidget() && IsBusy()) { // an editor may hold changes
        KeepHostOpen();
        return false;
    }
    // Goes before the cancelling, since work that ends through it can lead to workDone at once.
    closeWhenDone();
    CancelProgress(this);
    m_ftp->Server()->TryClose();
    return !IsBusy();
}

// Runs before each connection and gives the server its access data. A false return means that the
// data was incomplete and the dialog wasn't accepted.
bool Tfrm_Main::prepareConnection()
{
    m_config.LoadParams(m_config.Params()); // the audit has the same access, and may have changed it
    // A reference, so what the dialog changes in m_config is included when the server gets its
    // copy below.
    const TFTPSettings &access = m_settings.FTP;
    const bool isComplete = !access.Host_Name.isEmpty() && !access.User_Name.isEmpty() && !access.Pass.isEmpty();
    if (!isComplete && !Tfrm_Config(this, m_config, {m_config.FTPPage.get()}))
        return false;
    m_ftp->Server()->FTPSettings = access;
    return true;
}

void Tfrm_Main::showOptions(const TzqBaseConfig *first)
{
    QList<TzqBaseConfig *> pages = m_config.GetConfigs();
    // Remembered from before the dialog, so the page that was left out and the later Forget() go
    // by the same answer. While connected, the access data can't be edited, as the open connection
    // was made with it.
    const bool wasOffline = isOffline();
    if (!wasOffline)
        pages.removeOne(m_config.FTPPage.get());
    m_active->Perform([&] { Tfrm_Config(this, m_config, pages, first); });
    if (wasOffline)
        m_ftp->Forget();
    applySettings(); // also after Cancel, for what was applied before it
}

// The first of these folders that a panel shows.
static QString folderIn(const Tfrm_BaseDrive &side, const QStringList &folders)
{
    // Links count as folders, because a server may show the site's folder as a link. Names are
    // compared with their case.
    const auto isShown = [&](const QString &folder) {
        return std::ranges::any_of(side.List().Items(), [&](const TVNode *item) {
            return item->GetName() == folder && (AsFile(item)->GetIsFolder() || AsFile(item)->Link != fl_no);
        });
    };
    // Goes through `folders`, not through the panel: if the server shows both "www" and "htdocs",
    // the result is "htdocs", which stands earlier in the list of doubts.
    const auto found = std::ranges::find_if(folders, isShown);
    return found == folders.end() ? QString() : *found;
}

// How a server may name the folder of the site that lies in `folder` here: as that, or by its address, as "shop", "b.com" or "staging".
static QStringList namesOf(const QString &folder, const QString &address)
{
    const QUrl site(address);
    const QString host = site.host().remove(QRegularExpression("^www\\."));
    // From the host "staging.b.com" come that name and "staging". They are tried in this order:
    // the local folder's name, the last part of the address's path, the host, its first label.
    QStringList names{NameOf(folder), NameOf(site.path()), host, host.section(u'.', 0, 0)};
    // `folder` ends with a slash here, so a name is looked for inside it. An empty name tests the
    // folder itself, which is there, and so drops out too.
    names.removeIf([&](const QString &name) { return isThere(folder + name); }); // a part of it, or none
    return names;
}

// The part of the site that the server shows instead of `folder`: here it lies in that, or beside it.
static QString anotherPart(const QString &folder, const QString &shown)
{
    QString part = shown;
    // Cuts one leading folder at a time and tries the longest rest first. With "D:/site/" here and
    // "/htdocs/img/" there, "htdocs/img/" isn't found, but "D:/site/img/" is, and the result is
    // "img". Equal names end it at once, as both sides then show the same folder.
    while (NameOf(shown) != NameOf(folder) && !(part = part.section(u'/', 1)).isEmpty()) {
        if (isThere(folder + part) || isThere(FolderOf(folder) + part))
            return WithoutSlash(part);
    }
    return {};
}

// Why files that go to the server may belong elsewhere there. Its panel shows where the user was last, perhaps to add a picture. `last` is where
// the folder's files went before, if they did.
static QStringList doubts(const Tfrm_BaseDrive &source, const Tfrm_BaseDrive &server, const QString &last, const QString &address)
{
    // If the local folder shows one of these as well, both sides stand at the same level, and no
    // hint is given.
    static const QStringList sites{"htdocs", "httpdocs", "public_html", "www", "wwwroot"};
    const QString from = PlaceOf(source.Folder()).Path, place = PlaceOf(server.Folder()).Path;
    QStringList found;
    // Who connects for the first time mostly stands above the folder that the host shows as the site.
    if (const QString site = folderIn(source, sites).isEmpty() ? folderIn(server, sites) : QString(); !site.isEmpty())
        found += tr("Visitors usually see only what lies in the folder \"%1\" there.").arg(site);
    // Empty only for a quick upload that has no earlier destination on record. For other uploads
    // copy passes the present place, which skips both branches.
    if (last.isEmpty()) {
        // Who edits only a part of the site, or one of several, stands above it there, or in another one: an "index.html" would replace the wrong page.
        if (const QString part = folderIn(server, namesOf(from, address)); !part.isEmpty())
            found += tr("Perhaps they belong in the folder \"%1\" there.").arg(part);
        if (const QString part = anotherPart(from, place); !part.isEmpty())
            found += tr("On this computer \"%1\" is another folder. Perhaps they belong elsewhere on the server.").arg(part);
    } else if (last != place) { // as to a copy of the site that the client looks over
        found += tr("The last \"Quick Upload\" of this folder went to %1\nWhat was uploaded there before may be missing among these files.").arg(last);
    }
    return found;
}

void Tfrm_Main::copy()
{
    // Fixed for the whole copy, so a change of the active panel meanwhile doesn't alter the
    // direction.
    Tfrm_BaseDrive &source = this->source(), &target = opposite(source);
    source.Perform([&] {
        target.Perform([&] {
            // Null if no search result is shown; then the panel's ordinary selection is copied.
            TFWVirtualTree *found = source.ShownTree();
            const QString what = found ? tr("Copy selected item(s)") : tr("Copy %1").arg(source.SelectionText());
            // For a folder that is gone, the one above it or the home folder may stand in.
            const QString place = PlaceOf(target.Folder()).Path, placeName = "UploadedTo " + m_searched;
            QStringList question{what + u'\n' + tr("from %1").arg(PlaceOf(source.Folder()).Path) + u'\n' + tr("to %1?").arg(place)};
            // m_searched is set only by offerScan, and selectAdvanced clears it, so the result of
            // a search by hand isn't recorded as a quick upload.
            const bool isQuick = found && !m_searched.isEmpty();
            if (const auto &project = m_config.Params(); &target == m_ftp)
                question += doubts(source, target, isQuick ? core::ReadGroup(project.Project, project.Group).value(placeName).toString() : place, project.Address);
            // The first entry is the plain question, and each doubt adds one. With any doubt the
            // default is No, so that a hasty Enter doesn't start the upload.
            if (!Confirm(this, tr("Copy file(s)"), question.join("\n\n"), question.size() == 1 ? QMessageBox::Yes : QMessageBox::No))
                return;
            if (found) { // answers for all files hold for one copy
                found->ResumeAnswer = found->ReadOnlyAnswer = found->OverwriteAnswer = found->ChangedAnswer = {};
                found->ErrorAnswer = {};
            }
            // If the copy doesn't succeed, nothing is recorded: the next search then begins at the
            // old date.
            if (!(found ? CopyFiles(*found, target.Folder(), this) : CopyFiles(source.Selection(), target.Folder(), this)))
                return;
            if (isQuick) {
                // The destination is noted even if only some files were taken. The date needs a
                // fully checked tree without skipped files, and it is the day of the search, not
                // of the copy, so files saved in between are offered next time.
                QVariantMap kept{{placeName, place}};
                const bool isAll = found->GetRoot()->GetState() & zqStSkinBaseControl::vsChecked && found->Skipped.isEmpty();
                if (m_searchedOn.isValid() && isAll) // else the next search offers the rest again
                    kept["Uploaded " + m_searched] = m_searchedOn.toString(Qt::ISODate);
                platform::attempt([&] { core::WriteGroups(m_config.Params().Project, {{m_config.Params().Group, kept}}); });
            }
            if (!isClosing())
                zqcommon::Noise(GetPluginHelper()->Info().name);
        });
    });
    passFocus(&source);
}

void Tfrm_Main::selectAdvanced()
{
    Tfrm_BaseDrive &side = *m_active;
    // Cleared before the dialog opens. offerScan sets it again after this method returns, so the
    // order of those two steps must stay.
    m_searched.clear();
    side.Perform([&] {
        TUploaderSettings &kept = m_settings;
        zqSTDialogs::TSelectParam wanted{kept.SelectFrom.date(), kept.SelectTo.date(), kept.SelectDays, kept.SelectByDate, kept.SelectDateKind == 1,
                                         kept.SelectByType, kept.SelectFilter, kept.SelectThisFolder, kept.SelectEmptyFolders};
        QStringList masks = kept.Hist_Filter.split(u'\n', Qt::SkipEmptyParts);
        if (!TFrm_SelectedParam(this, wanted, &masks))
            return;
        // Dates entered the wrong way round are exchanged, or the range test below would match no
        // day: from the 12th to the 3rd becomes 3rd to 12th.
        if (wanted.startDate > wanted.endDate)
            std::swap(wanted.startDate, wanted.endDate);
        // A search without dates leaves the stored range as it was, for the next one that uses it.
        if (wanted.byDate) {
            kept.SelectFrom = wanted.startDate.startOfDay();
            kept.SelectTo = wanted.endDate.startOfDay();
        }
        // Assigned by position, so both lists need the same order; many of the types convert
        // silently, and a mix-up would still compile.
        std::tie(kept.SelectDays, kept.SelectByDate, kept.SelectDateKind, kept.SelectByType, kept.SelectFilter, kept.SelectThisFolder, kept.SelectEmptyFolders)
            = std::tie(wanted.days, wanted.byDate, wanted.betweenDates, wanted.byType, wanted.mask, wanted.currentFolderOnly, wanted.emptyFolders);
        kept.Hist_Filter = masks.mid(0, kept.Hist_Limit).join(u'\n');
        m_config.SaveParams();

        // These are where the search starts. If only the current folder is wanted, its subfolders
        // are taken out here, because `passes` below lets folders through.
        TSelection where = side.List().Items();
        where.removeIf([&](const TVNode *node) { return !CanDelete(node) || (wanted.currentFolderOnly && AsFile(node)->GetIsFolder()); });
        // Nobody means these who doesn't name them, and a server shows them to everybody: former versions, and the source of scripts.
        static const QRegularExpression secret("^\\.(git|svn|hg)$|(\\.bak|~|\\.swp|#)$"), named("bak|~|swp|#"); // the others are text editors' copies
        // With the mask "*.*", "page.php.bak" and "page.php~" are left out here, and so is ".git".
        // A mask that contains "bak", "~", "swp" or "#" turns this off for the whole search.
        const bool leavesOutSecrets = &side == m_local && !wanted.mask.contains(named);
        const auto passes = [wanted, leavesOutSecrets, types = TMasks(wanted.mask, &side == m_local)](const TVNode &node, bool &emptyFolders) {
            emptyFolders = wanted.emptyFolders;
            const TBaseFiles &file = *AsFile(&node);
            // Tested before the rule for folders, so a refused folder doesn't get through by being
            // one.
            if (leavesOutSecrets && file.GetName().contains(secret))
                return false;
            const QDate day = file.FileDate.date();
            // Folders pass whatever their date and name, else matching files below them wouldn't
            // be reached. Whole days are compared and both ends belong to the range, so a file
            // saved late on the last day counts.
            return file.GetIsFolder() || ((!wanted.byDate || (day >= wanted.startDate && day <= wanted.endDate)) && types.Match(file.GetName()));
        };
        auto found = ScanSelectedFolders(this, where, passes, false);
        // An empty tree isn't shown, and the message appears instead, as it does if there was
        // nothing to search. A null result for items that were to be searched stays without a
        // message.
        if (found && found->GetRoot()->HasChildren())
            side.ShowTree(std::move(found));
        else if (found || where.isEmpty())
            askInFront(this, [this] { QMessageBox::information(this, tr("Advanced file selection"), tr("No file matches.")); });
    });
    passFocus(&side);
}

// For the page tools' "Quick Upload".
void Tfrm_Main::offerScan()
{
    m_offersLater = IsBusy();
    // During work the request isn't taken, so it is still there when updateCommands queues this
    // method again.
    const QString folder = m_offersLater ? QString() : m_config.TakeScanDir();
    if (folder.isEmpty())
        return;
    // Both trees go, because source() could otherwise still choose an older result instead of the
    // new one.
    m_local->ShowTree({});
    m_ftp->ShowTree({});
    // True for the home folder and those above it: "/home/user/" begins with "/home/", but not
    // with "/home/user/site/". The added slashes keep "/home/us" from matching as well.
    if (WithSlash(QDir::homePath()).startsWith(WithSlash(folder))) { // all that pages from several places have in common
        QMessageBox::warning(this, windowTitle(), tr("%1, which holds the project's pages, also holds your private files, so it isn't searched. "
                                                     "Please open the site's folder here, and choose what to upload.").arg(folder));
        return;
    }
    if (m_local->ac_FilterApple->isChecked()) // it would hide changed files, too
        m_local->ac_FilterApple->trigger();
    m_local->GoTo(folder);
    m_local->setFocus();
    // selectAdvanced works on m_active, so this mustn't depend on whether the change of focus has
    // already been reported.
    m_active = m_local;
    // GoTo gives no result here, so the folder shown now is compared with the wanted one.
    // cleanPath drops a final slash, and one is added to match the panel's form.
    const bool isOpen = PlaceOf(m_local->Folder()).Path == QDir::cleanPath(folder) + u'/';
    // Read right after Perform, which therefore has to run the callback before it returns.
    bool scans = false;
    m_local->Perform([&] {
        if (isOpen)
            scans = Confirm(this, tr("Confirmation"), tr("Would you like to scan project folder for changed files?") + "\n\n" + folder, QMessageBox::Yes);
        else
            QMessageBox::warning(this, windowTitle(), tr("The project's folder cannot be opened."));
    });
    if (!scans)
        return;
    // These settings fill the dialog that selectAdvanced opens, where the user can still change
    // them.
    m_settings.SelectThisFolder = false; // a changed page may lie in any folder of the project
    m_settings.SelectByDate = true;      // without dates it would offer all files
    // Part of the names under which copy stores date and destination. Both sides have to use this
    // same shortened form, or the next search won't find them.
    const QString searched = QDir::cleanPath(folder).right(200);
    const QDate today = QDate::currentDate();
    // Without a record of an earlier upload, the search reaches back 30 days.
    const QDate last = core::ReadGroup(m_config.Params().Project, m_config.Params().Group).value("Uploaded " + searched, today.addDays(-30)).toDate();
    m_settings.SelectDateKind = 0; // the days of an earlier search may be over
    // From Friday to Monday makes 3 days. After an upload on the same day the difference is 0,
    // which is raised to 1, as it is for a stored date that can't be read.
    const int days = m_settings.SelectDays = std::max(1, int(last.daysTo(today))); // on Monday it also offers what was saved on Friday
    selectAdvanced();
    m_searched = searched;
    // Checks what the user left of the proposal. If 3 days were needed and 1 was chosen, or
    // another mask, m_searchedOn stays empty, and copy won't record a date that would hide the
    // rest next time.
    const bool isAll = m_settings.SelectDays >= days && !m_settings.SelectDateKind && !m_settings.SelectThisFolder && m_settings.SelectFilter == "*.*";
    m_searchedOn = isAll ? today : QDate();
}

} // namespace uploader

// C linkage keeps the name undecorated, so the function can be looked up by it at run time.
extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<uploader::Tfrm_Main>(helper, context);
}

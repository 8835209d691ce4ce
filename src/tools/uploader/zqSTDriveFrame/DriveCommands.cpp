// What the commands of a panel do.
#include "Notepane/Notepane.h"
#include "platform/system/Application.h"
#include "zqSTDriveFrame/uDriveFrame.h"
#include "zqSTFilesCommon/FileNames.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/CommaText.h"
#include "zqctrls/uSTComboEdits.h"
#include <QMenu>

using namespace zqSTDialogs;
using namespace zqSTFilesCommon;

namespace zqSTDriveFrame {

// Only a click on Yes gives true; answering No or closing the box gives false.
bool Confirm(QWidget *parent, const QString &caption, const QString &question, QMessageBox::StandardButton preferred)
{
    QMessageBox box(QMessageBox::Question, caption, question, QMessageBox::Yes | QMessageBox::No, parent);
    box.setDefaultButton(preferred);
    return box.exec() == QMessageBox::Yes;
}

void Tfrm_BaseDrive::makeActions()
{
    // Every action made here belongs to the panel and carries an object name as well as its text.
    const auto add = [this](const char *name, const QString &text, const QString &hint, const QString &picture = {}) {
        const auto action = zqStSkinCtrls::named(name, new QAction(zqStSkins::icon(picture), text, this));
        action->setToolTip(hint);
        return action;
    };
    // Wraps a command so that its work runs through Perform. Cancel, the tree popup and Enter are
    // connected directly instead; for Enter, open() makes its own Perform call.
    const auto doing = [this](QAction *action, std::function<void()> work) {
        connect(action, &QAction::triggered, this, [this, work] { Perform(work); });
        return action;
    };
    // Qt flips the check mark before it emits triggered, so isChecked() here is already the new
    // state. The setting is stored under the panel's side, which lets both panels filter
    // independently.
    ac_FilterApple = doing(add("ac_FilterApple", tr("Pages only"), {}), [this] {
        OnSetSettings(side() + "_FilterOn", ac_FilterApple->isChecked());
        applyFilter();
    });
    ac_FilterApple->setCheckable(true);
    ac_FilterDlg = doing(add("ac_FilterDlg", QStringLiteral("..."), {}), [this] { askFilter(); });
    ac_Refresh = doing(add("ac_Refresh", tr("Refresh"), tr("Refresh")), [this] { RefreshFolder(Folder()); });
    ac_up = doing(add("ac_up", tr("Up"), tr("Up"), "ftp/level-up"), [this] { selectRow(GoUpLevel(m_tree)); });
    ac_NewFolder = doing(add("ac_NewFolder", tr("New folder"), tr("Make new folder")), [this] { makeFolder(); });
    ac_View = doing(add("ac_View", tr("View"), tr("View file")), [this] { openEditor(true); });
    ac_Edit = doing(add("ac_Edit", tr("Edit"), tr("Edit file")), [this] { openEditor(false); });
    ac_Delete = doing(add("ac_Delete", tr("Delete"), tr("Delete")), [this] { deleteSelected(); });
    ac_Property = doing(add("ac_Property", tr("Property"), tr("Attributes")), [this] { changeAttributes(); });
    ac_SelectPlus = doing(add("ac_SelectPlus", tr("SelectPlus"), {}), [this] { selectByMask(); });
    ac_Rename = doing(add("ac_Rename", tr("Rename"), {}), [this] { renameSelected(); });
    ac_Connect = doing(add("ac_Connect", tr("Connect"), tr("Connect to FTP server")), [this] { connectServer(); });
    // This one, Cancel and connectServer() use Server() without a test, so they must be triggered
    // only in a panel that has a server.
    ac_Disconnect = doing(add("ac_Disconnect", tr("Disconnect"), tr("Disconnect from FTP server")), [this] { Server()->Disconnect(); });

    ac_Cancel = add("ac_Cancel", tr("Cancel"), tr("Cancel operation"), "main/large/stop");
    connect(ac_Cancel, &QAction::triggered, this, [this] { Server()->Cancel(); });
    ac_ShowTree = add("ac_ShowTree", tr("Show tree"), {});
    connect(ac_ShowTree, &QAction::triggered, this, [this] { m_path->OpenPopup(); });
    ac_Enter = add("ac_Enter", {}, {});
    connect(ac_Enter, &QAction::triggered, this, [this] {
        // Enter acts on folders and on files whose link kind is fl_Shell. On other files, or
        // without a focused row, it does nothing.
        if (TBaseFiles *file = AsFile(m_list->GetFocused()); file && (file->GetIsFolder() || file->Link == fl_Shell))
            open(file);
    });
    // No handler is connected here. connectServer() reads and sets the check mark to show the log.
    m_showLog = add("ac_ShowLog", tr("Log"), tr("Show FTP command log"), "uploader/log");
    m_showLog->setCheckable(true);
}

void Tfrm_BaseDrive::open(TVNode *node)
{
    if (!node || !IsReady())
        return;
    // The work captures locals by reference, so it relies on Perform running it before returning.
    Perform([&] {
        // The folder being left has to be read before Execute changes Folder(). Going up from a/b
        // to a then selects the row of b; for any other node selectRow gets null.
        const TVNode *left = AsFile(node)->IsUpEntry() ? Folder() : nullptr;
        if (Execute(node))
            selectRow(left);
    });
}

void Tfrm_BaseDrive::GoTo(const QString &path)
{
    Perform([&] {
        // Going to the folder that is already shown reloads it instead of navigating. WithSlash is
        // applied because the stored Path is compared as a whole string.
        if (const TBaseFiles *folder = AsFile(Folder()); folder && folder->Path == WithSlash(path))
            RefreshFolder(Folder());
        else
            GoNodeFromPath(Folder(), path);
    });
}

void Tfrm_BaseDrive::showDrives(const QPoint &place)
{
    if (!IsReady() || ShowsTree())
        return;
    const auto menu = new QMenu(this);
    // popup() returns at once, so the menu cannot live on the stack; it deletes itself when it
    // closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    // The casts are unchecked: the sv_VMyComp entry of the root list has to be the drives node. A
    // single & in a menu text would mark a shortcut letter, hence the doubling. The path is copied
    // into the handler, which therefore doesn't need the drive node later.
    for (const TBaseFiles *drive : static_cast<TDriversVNode *>(static_cast<TRootFiles *>(m_tree.GetRoot())->RootList[sv_VMyComp])->Drives())
        menu->addAction(drive->GetIcon(), drive->GetName().replace(u'&', "&&"), this, [this, path = drive->Path] { GoTo(path); });
    menu->popup(m_box->mapToGlobal(place + QPoint(5, 5)));
}

void Tfrm_BaseDrive::fillHotlist(QMenu &menu)
{
    const QString setting = "Hist_QuickDir" + side(), here = PlaceOf(Folder()).Path;
    const QStringList folders = history(setting);
    menu.clear();
    for (const QString &folder : folders) {
        menu.addAction(QString(folder).replace(u'&', "&&"), this, [this, folder] {
            GoTo(folder);
            // GoTo reports no result, so success is judged by where the panel ended up. endsWith
            // also accepts a current path that has something in front of the stored folder. If
            // there is no current folder, no message appears.
            if (Folder() && !PlaceOf(Folder()).Path.endsWith(WithSlash(folder)))
                Perform([&] { QMessageBox::information(&m_form, tr("Directory hotlist"), tr("The folder cannot be opened.")); });
        });
    }
    menu.addSeparator();
    // The handler works on copies of the list and the current path taken when the menu was filled.
    // A new folder goes to the front. With a limit of 10, the tenth folder is still added and the
    // eleventh brings the message. The entry is disabled for an empty path or one already listed.
    menu.addAction(tr("Add current directory"), this, [=, this] {
        if (folders.size() < OnGetSettings("Hist_QuickDirLimit").toInt())
            return OnSetSettings(setting, (QStringList{here} + folders).join(u'\n'));
        Perform([&] { QMessageBox::information(&m_form, tr("Directory hotlist"), tr("The list is full. Delete a folder, or raise the maximum number.")); });
    })->setEnabled(!here.isEmpty() && !folders.contains(here));
    menu.addAction(tr("Edit directory hotlist ..."), this, &Tfrm_BaseDrive::OnChangeQuickDirs);
}

QStringList Tfrm_BaseDrive::history(const QString &name) const
{
    // Hist_NewFolder is stored as comma text, the other lists with one entry per line. Code that
    // writes a list must use the same form, as makeFolder() and askFilter() do.
    const QString text = OnGetSettings(name).toString();
    return name == u"Hist_NewFolder" ? zqUtils::SplitCommaText(text) : text.split(u'\n', Qt::SkipEmptyParts);
}

void Tfrm_BaseDrive::askFilter()
{
    QString mask = OnGetSettings(side() + "_Filter").toString();
    QStringList masks = history("Hist_Filter");
    // The dialog edits mask and masks in place. Cancelling or leaving the mask empty keeps all
    // settings as they were.
    if (!TFrm_Filter(&m_form, mask, &masks) || mask.isEmpty())
        return;
    OnSetSettings(side() + "_Filter", mask);
    OnSetSettings(side() + "_FilterOn", true); // else nothing would happen
    OnSetSettings("Hist_Filter", masks.mid(0, OnGetSettings("Hist_Limit").toInt()).join(u'\n'));
    applyFilter();
}

void Tfrm_BaseDrive::selectByMask()
{
    QString mask = QStringLiteral("*.*");
    // An empty mask has to stop here, because TMasks without masks matches every name and all
    // files would be selected.
    if (!TFrm_SelectMask(&m_form, mask) || mask.isEmpty())
        return;
    // Case is ignored for local files but counts on a server, where names differing only in case
    // can be different files.
    const TMasks masks(mask, TypeFrame == dt_Local);
    m_list->Select([&](const TVNode &node) { return !AsFile(&node)->GetIsFolder() && masks.Match(node.GetName()); });
}

void Tfrm_BaseDrive::deleteSelected()
{
    // Both panels mostly show the same names.
    const QString question = Server() ? tr("Delete %1 from the server?") : tr("Delete %1 from this computer?");
    // No is the preset button, so pressing Enter by reflex deletes nothing.
    if (Confirm(&m_form, tr("Delete file(s)"), question.arg(SelectionText()), QMessageBox::No))
        DeleteFiles(Selection(), Folder(), &m_form);
}

void Tfrm_BaseDrive::makeFolder()
{
    const QStringList before = history("Hist_NewFolder");
    QStringList names = before;
    selectRow(MakeFolder(Folder(), tr("New folder"), &m_form, &names));
    // Written only if the dialog changed the list, and cut to its first Hist_Limit names.
    if (names != before)
        OnSetSettings("Hist_NewFolder", zqUtils::CommaText(names.mid(0, OnGetSettings("Hist_Limit").toInt())));
}

void Tfrm_BaseDrive::renameSelected()
{
    // Offers the same names as makeFolder(), but as a local copy that is not saved afterwards. The
    // selection must not be empty, since its first node is taken unchecked.
    QStringList names = history("Hist_NewFolder");
    selectRow(Rename(Selection().first(), &m_form, &names));
}

void Tfrm_BaseDrive::changeAttributes()
{
    const TSelection selected = Selection();
    // These are the starting values for several files, which share no single date, size or name.
    // Exactly one selected file replaces them with its own. The first node is read before the size
    // is tested, so the selection must not be empty.
    FileAttributes change{.date = QDateTime::currentDateTime(), .folder = true, .several = true};
    if (const TBaseFiles *file = AsFile(selected.first()); selected.size() == 1)
        change = {Server() ? file->Rights : FileAttrToStr(file->GetAttributes()), file->Path, file->FileDate, file->FileSize, file->GetIcon(), file->GetIsFolder()};
    if (Server() ? TFrm_FTPAttr(&m_form, change) : TFrm_LocalAttr(&m_form, change))
        SetAttribute(selected, Folder(), &m_form, change);
}

void Tfrm_BaseDrive::openEditor(bool readOnly)
{
    using namespace Notepane;
    static const QStringList shownByBrowser{".htm", ".html", ".jpg", ".jpeg", ".gif", ".bmp", ".png", ".mht", ".htt"};
    const TBaseFiles &file = *AsFile(Selection().first());
    // Viewing photo.JPG gives WebView, because the extension is compared in lower case. Editing
    // page.html still gives Editor, since only read-only opening may use the browser.
    const TKind kind = readOnly && shownByBrowser.contains(file.Ext.toLower()) ? TKind::WebView : TKind::Editor;
    const std::unique_ptr<INotepane> editor(platform::exported<TGetINotepane>("Notepane", "GetINotepane")(&m_form, kind));
    // A local edit refreshes the folder in any case, even if opening failed. On a server, only a
    // reported upload does so, which saves a needless listing.
    bool changed = !readOnly && !Server();
    editor->OnUploaded = [&] { changed = true; };
    if (editor->Open(file, readOnly))
        editor->GetForm().exec();
    if (changed)
        RefreshFolder(Folder());
}

void Tfrm_BaseDrive::connectServer()
{
    if (!OnFTPCanConnect())
        return;
    // The log is forced open while connecting. Success puts it back as the user had it; failure
    // leaves it open with the error added, so the reason can be read.
    const bool wasShown = m_showLog->isChecked();
    m_showLog->setChecked(true);
    if (Server()->Connect(true))
        m_showLog->setChecked(wasShown);
    else
        Server()->FTPLogs.AddStrings("< " + Server()->GetError_string());
}

} // namespace zqSTDriveFrame

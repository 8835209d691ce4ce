// Deleting, attributes, new folders and new names.
#include "platform/objects/Text.h"
#include "zqSTFilesCommon/Steps.h"
#include <QLocale>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace zqSTDialogs;

namespace zqSTFilesCommon {
namespace {

TFTPThread *serverOf(const TVNode &node)
{
    // Null stands for an item on this computer; the callers choose by it between server commands
    // and system calls.
    TRootFTPFiles *const root = FTPRootOf(&node);
    return root ? &root->GetFTPThread() : nullptr;
}

// `line` takes the items done, all of them, and the percentage.
void countItem(TFWVirtualTree &VT, const TBaseFiles &item, const QString &line)
{
    // DoneSize counts items here, not bytes as in copying: with 2 files and 1 folder, the third
    // item gives 100%.
    const qint64 done = ++VT.DoneSize, total = VT.FileCount + VT.FolderCount;
    VT.Tell([&](TProgress &progress) {
        progress.Doing = tr("File: ") + item.Path;
        progress.TotalPercent = Percent(done, total);
        progress.TotalLine = line.arg(QLocale().toString(done), QLocale().toString(total), QString::number(progress.TotalPercent) + u'%');
    });
}

bool confirm(TFWVirtualTree &VT, const TBaseFiles &item, FileAnswer &answer, const QString &why)
{
    // `answer` belongs to the tree and outlives this call. Once given for all, it is used again
    // without a question.
    if (!answer.forAll)
        VT.ExecuteDlg([&](QWidget *parent) { answer = TFrm_WarnDelete(parent, item.Path, why + u'\n' + tr("Do you still want to delete it?")); });
    // "Yes" deletes the item and "Ignore" passes over it; anything else ends the whole operation.
    if (answer.button != QMessageBox::Yes && answer.button != QMessageBox::Ignore)
        throw Abort();
    return answer.button == QMessageBox::Yes;
}

bool confirmDelete(TFWVirtualTree &VT, const TBaseFiles &item)
{
    // Has to be asked before the children are deleted, while HasChildren() still tells what the
    // folder holds. A folder that is also read-only brings a second question, with an answer of
    // its own.
    if (item.HasChildren() && !confirm(VT, item, VT.DeleteNotEmptyAnswer, tr("Folder is not empty!")))
        return false;
    return !(item.GetAttributes() & faReadOnly) || item.Link != fl_no
        || confirm(VT, item, VT.DeleteReadOnlyAnswer,
                   item.GetIsFolder() ? tr("This folder is marked \"Read Only\"!") : tr("This file is marked \"Read Only\"!"));
}

void setReadOnly(const QString &path, bool readOnly)
{
    struct stat state;
    const QByteArray name = BytesOf(path);
    if (stat(name.constData(), &state))
        ThrowSystemError(path);
    // The mode is written only if it has to change, so the XOR always turns the bit the right way:
    // 0644 becomes 0444, and 0444 becomes 0644. The mask cuts off the file type, which stat() puts
    // into the same number.
    if (!(state.st_mode & S_IWUSR) != readOnly && chmod(name.constData(), (state.st_mode ^ S_IWUSR) & 07777))
        ThrowSystemError(path);
}

void removeItem(const TBaseFiles &item)
{
    // A link to a folder is removed like a file, so that what it leads to stays.
    const bool isFolder = item.GetIsFolder() && item.Link == fl_no;
    // With a slash at its end, the path of a link to a folder would be taken for a directory, and
    // unlinking would fail. An item that is already gone counts as removed.
    if (TFTPThread *server = serverOf(item))
        isFolder ? server->Rmd(item.Path) : server->Del(item.Path);
    else if (unlinkat(AT_FDCWD, BytesOf(WithoutSlash(item.Path)).constData(), isFolder ? AT_REMOVEDIR : 0) && errno != ENOENT)
        ThrowSystemError(item.Path);
}

// A name such as "../x" from a listing would reach what was never selected.
void checkName(const TBaseFiles &item)
{
    if (!IsPlainName(item.GetName()))
        throw Exception(tr("Invalid file name"));
}

bool deleteItem(TFWVirtualTree &VT, TBaseFiles &item)
{
    // The name is checked before any question is asked or anything is changed.
    if (!VT.Attempt(item.Path, [&] { checkName(item); }) || !confirmDelete(VT, item))
        return false;
    // Nothing can be taken out of a folder that is read-only.
    const bool unlocks = item.HasChildren() && item.GetAttributes() & faReadOnly;
    if (unlocks && !VT.Attempt(item.Path, [&] { setReadOnly(item.Path, false); }))
        return false;
    // The children go first, as neither rmdir nor a server can be relied on to remove a full
    // folder. If one stays, by answer or by error, its folder is left too, and so are those above
    // it.
    const bool isEmpty = Walk(VT, item, [&](TBaseFiles &child) { return deleteItem(VT, child); });
    countItem(VT, item, tr("Deleting %1 of %2 files/directories. Completed %3"));
    return isEmpty && VT.Attempt(item.Path, [&] { removeItem(item); });
}

// "rw-r--r--" and "??x??x???" give "754".
QString octalMode(const QString &current, const QString &chosen, bool opens)
{
    QString digits;
    for (int who = 0; who < 3; ++who) {
        // A "?" in `chosen`, or a place missing at its end, keeps the current letter; a place
        // missing in `current` counts as no right.
        const auto at = [&](int place) {
            const QChar wanted = chosen.leftJustified(9, u'?')[who * 3 + place];
            return wanted == u'?' ? current.leftJustified(9, u'-')[who * 3 + place] : wanted;
        };
        // With `opens`, a refused "x" follows the right to read instead, so that "rw-r--r--" gives
        // "755" rather than "644". A "?" still keeps what was there.
        const bool reads = at(0) != u'-', follows = opens && chosen.mid(who * 3 + 2, 1) == u"-";
        // In a listing, a small "s" or "t" stands for a special bit together with "x"; the capital
        // letter means that "x" is missing, and so doesn't count.
        const bool enters = follows ? reads : at(2) == u'x' || at(2) == (who == 2 ? u't' : u's');
        digits += QString::number(4 * reads + 2 * (at(1) != u'-') + enters);
    }
    return digits;
}

void changeItem(const TBaseFiles &item, const FileAttributes &change)
{
    if (TFTPThread *server = serverOf(item)) {
        // "644" is meant for files: nobody could open such a folder, not even the user to take it back. So is "744" for a group of files, which
        // would close its folders to visitors; for a single folder it may be meant to.
        const bool isForFiles = item.GetIsFolder() && (change.several || change.subfolders || change.attributes.mid(2, 1) == u"-");
        // On a server only the rights are set; a new date is left out.
        return server->SetAttr(item.Path, octalMode(item.Rights, change.attributes, isForFiles));
    }
    if (change.newDate && *change.newDate != item.FileDate) {
        // UTIME_OMIT leaves the time of the last access as it is.
        const timespec times[] = {{0, UTIME_OMIT}, {change.newDate->toSecsSinceEpoch(), 0}};
        if (utimensat(AT_FDCWD, BytesOf(item.Path).constData(), times, 0))
            ThrowSystemError(item.Path);
    }
    // On this computer only the first place matters: "R" makes the item read-only, "?" leaves it
    // alone, and anything else makes it writable.
    if (!change.attributes.isEmpty() && change.attributes[0] != u'?')
        setReadOnly(item.Path, change.attributes[0] == u'R');
}

bool changeAll(TFWVirtualTree &VT, TVNode &folder, const FileAttributes &change)
{
    return Walk(VT, folder, [&](TBaseFiles &item) {
        if (!VT.Attempt(item.Path, [&] { checkName(item); }))
            return false;
        // The contents come before the folder, whose new rights might bar the way to them. The
        // result isn't needed: failures inside don't keep the folder from being changed.
        changeAll(VT, item, change);
        countItem(VT, item, tr("%3, %1 file(s)/directories from %2 are set attributes"));
        // The change would reach what a link leads to. One that was not itself selected is passed over.
        if (item.Link != fl_no && &folder != VT.GetRoot())
            return true;
        return VT.Attempt(item.Path, [&] {
            // Only a link at the top level, one that was selected, gets this far, and the user is
            // told why it stays as it is.
            if (item.Link != fl_no)
                throw Exception(tr("A link has no attributes of its own."));
            changeItem(item, change);
        });
    });
}

void renameItem(const TBaseFiles &item, const QString &name)
{
    checkName(item);
    const QString folder = FolderOf(item.Path);
    const Exception exists(tr("\"%1\" exists already.").arg(name));
    if (TFTPThread *server = serverOf(item)) {
        // A listing may leave out what is hidden.
        bool isCut = false;
        // Checked beforehand, since a server may replace an existing file on renaming. Where the
        // listing isn't enough, Size() finds a file and Cwd() a folder.
        if (std::ranges::count(server->List(folder, &isCut), name, &TFileEntry::Name)
            || ((isCut || name.startsWith(u'.')) && (server->Size(folder + name) || !server->Cwd(folder + name).isEmpty())))
            throw exists;
        return server->Ren(item.Path, folder + name);
    }
    const QByteArray from = BytesOf(WithoutSlash(item.Path)), to = BytesOf(folder + name);
    struct stat old, there;
    // Where "Index.html" and "index.html" are one, as on a USB stick.
    const bool isItself = !name.compare(item.GetName(), Qt::CaseInsensitive) && !lstat(from.constData(), &old) && !lstat(to.constData(), &there)
        && old.st_dev == there.st_dev && old.st_ino == there.st_ino;
    if (!isItself && LocalEntry(folder + name))
        throw exists;
    // RENAME_NOREPLACE lets the system itself refuse a name that was taken after the check above.
    // It has to be left out for a mere change of case, where the new name already leads to the
    // same file.
    if (renameat2(AT_FDCWD, from.constData(), AT_FDCWD, to.constData(), isItself ? 0 : RENAME_NOREPLACE)
        && (errno != EINVAL /* a file system that can't promise it */ || rename(from.constData(), to.constData())))
        ThrowSystemError(item.Path);
}

// One step in a folder, without a progress window. Gives the child of that name if it succeeds.
TBaseFiles *changeFolder(TVNode *folder, const QString &item, const QString &name, QWidget *form, const std::function<void()> &step)
{
    // This tree holds no items; it serves to run the step with the usual questions and error
    // messages.
    TFWVirtualTree answers;
    answers.Form = form;
    {
        const TRootFTPFiles::TBusy busy(FTPRootOf(folder));
        answers.Run([&] { answers.Attempt(item, step); });
    }
    // The inner block has ended, and `busy` with it, before the folder is read again. Null can
    // therefore also mean that the step succeeded but the refresh didn't.
    if (!answers.Succeeded() || !folder->GetOwner()->Refresh(folder))
        return nullptr;
    return ChildNamed(*folder, name);
}

} // namespace

bool AskName(QWidget *parent, QString &name, const QString &label, const QString &shown, const QString &caption, QStringList *history, bool *forAll)
{
    // A refused name stays in `name`, so the next round offers it for correction.
    while (TFrm_Rename(parent, name, label, shown, caption, history, forAll)) {
        if (IsPlainName(name))
            return true;
        QMessageBox::warning(parent, tr("Invalid file name"), tr("A name can't be empty, \".\" or \"..\", and can't contain \"/\"."));
    }
    return false;
}

bool CanMakeFolder(const TVNode *node)
{
    return AsFile(node) && AsFile(node)->GetIsFolder() && !AsFile(node)->Path.isEmpty();
}

bool CanDelete(const TVNode *node)
{
    // Rename() asks this too, so what can't be deleted can't be renamed either.
    const TBaseFiles *const item = AsFile(node);
    if (!item || item->Path.isEmpty() || item->DriveType != dtUnknown || dynamic_cast<const TShellFolderVNode *>(item))
        return false;
    // The folder right below a server's root is refused in a panel. In a TFWVirtualTree that level
    // holds what was selected, so the rule isn't applied there.
    const bool isStartFolder = FTPRootOf(item) && item->GetParent() == FTPRootOf(item) && item->GetIsFolder()
        && !dynamic_cast<TFWVirtualTree *>(item->GetOwner());
    return !isStartFolder;
}

void _DeleteFiles(TFWVirtualTree &VT, const TPlace &, const TFilterScanFiles &filter)
{
    // The scan has to come first: the questions, the order of deletion and the totals rest on the
    // children it finds. Copying scans ThroughLinks, but here what lies behind a link must not be
    // reached.
    ScanListForCopy(VT, filter, TScan::Below);
    Walk(VT, *VT.GetRoot(), [&](TBaseFiles &item) { return deleteItem(VT, item); });
}

void DeleteFiles(const TSelection &selection, TVNode *folder, QWidget *form, const TFilterScanFiles &filter)
{
    if (const auto VT = CreateVTListCopy(selection))
        Operate(form, *VT, FTPRootOf(folder), folder, tr("Deleting selected file(s)"), false, [&] { _DeleteFiles(*VT, {}, filter); });
}

void _SetAttribute(TFWVirtualTree &VT, const FileAttributes &change, const TFilterScanFiles &filter)
{
    // changeAll() descends into whatever the tree holds, so it is the kind of scan that decides
    // whether the contents of folders are changed.
    ScanListForCopy(VT, filter, change.subfolders ? TScan::Below : TScan::Selected);
    changeAll(VT, *VT.GetRoot(), change);
}

void SetAttribute(const TSelection &selection, TVNode *folder, QWidget *form, const FileAttributes &change, const TFilterScanFiles &filter)
{
    if (const auto VT = CreateVTListCopy(selection))
        Operate(form, *VT, FTPRootOf(folder), folder, tr("Set attributes file(s)"), false, [&] { _SetAttribute(*VT, change, filter); });
}

TBaseFiles *MakeFolder(TVNode *folder, const QString &offered, QWidget *form, QStringList *history)
{
    // Taken before the dialog opens, because `folder` is used again after the user has answered.
    const TRootFiles::THold hold(folder);
    QString name = offered;
    if (!CanMakeFolder(folder) || !AskName(form, name, tr("Create folder in: "), AsFile(folder)->Path, tr("New folder"), history))
        return nullptr;
    const QString path = AsFile(folder)->Path + name;
    // A folder of this name that is already there is no error in either branch; its node is
    // returned as if it were new.
    return changeFolder(folder, path, name, form, [&] {
        if (TFTPThread *server = serverOf(*folder))
            MakeRemoteFolder(*server, path);
        else
            ForceDirectories(path);
    });
}

TBaseFiles *Rename(TVNode *node, QWidget *form, QStringList *history)
{
    const TRootFiles::THold hold(node);
    if (!CanDelete(node))
        return nullptr;
    TBaseFiles &item = *AsFile(node);
    QString name = item.GetName();
    if (!AskName(form, name, tr("Selected file: "), item.Path, tr("Rename to:"), history))
        return nullptr;
    // An unchanged name returns at once, without touching disk or server. Otherwise the node is
    // looked up by its new name after the refresh, so callers go on with the one returned.
    return name == item.GetName() ? &item : changeFolder(item.GetParent(), item.Path, name, form, [&] { renameItem(item, name); });
}

} // namespace zqSTFilesCommon

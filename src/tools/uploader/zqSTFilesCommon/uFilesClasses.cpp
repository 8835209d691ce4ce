/*
 * Builds the tree of local disks, network shares and folders, and holds the reading and merging
 * that server nodes inherit. List() gathers the entries of a folder and Merge() fits them into the
 * nodes already there, so that known nodes live on and the focus isn't lost. Shares that may not
 * answer are tested with a time limit before they are opened. TFilesVirtualTree reads a folder,
 * then has the root watch it through inotify, then focuses it. A change starts a short timer,
 * after which the folder is read again, unless a THold or a modal window puts that off.
 */
#include "zqSTFilesCommon/uFilesClasses.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "zqSTFilesCommon/Steps.h"
#include "zqStSkins/Pictures.h"
#include <QApplication>
#include <QDir>
#include <QSocketNotifier>
#include <QStandardPaths>
#include <dirent.h>
#include <fcntl.h>
#include <mntent.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

using namespace std::chrono_literals;
using namespace zqStSkinBaseControl;
using zqStSkins::icon;

namespace zqSTFilesCommon {
namespace {

// Folders of other machines, or disks of this one.
QStringList mounts(bool shares)
{
    static const QByteArrayList remote{"autofs", "nfs", "nfs4", "cifs", "smb3", "smbfs", "9p", "afs", "ceph", "davfs", "fuse.sshfs", "fuse.rclone", "fuse.glusterfs",
                                       "fuse.gvfsd-fuse", "fuse.kio-fuse", "fuse.smbnetfs"}; // the first two: whatever GNOME's and KDE's file managers open
    static const QByteArrayList systems{"tmpfs", "devtmpfs", "ramfs", "squashfs", "overlay", "efivarfs"};
    QStringList paths;
    const std::unique_ptr<FILE, int (*)(FILE *)> table(setmntent("/proc/self/mounts", "re"), endmntent);
    char line[BUFSIZ];
    for (mntent each; table && getmntent_r(table.get(), &each, line, sizeof line);) { // getmntent()'s answer is shared by all threads
        // A type in neither list, such as ext4, counts as a disk; one in `systems`, such as tmpfs,
        // is left out of both answers.
        if (remote.contains(each.mnt_type) == shares && !systems.contains(each.mnt_type))
            paths += TextOf(each.mnt_dir);
    }
    return paths;
}

// A link counts as what it leads to; a broken one as an empty file.
std::optional<TFileEntry> entryAt(int folder, const char *path, const QString &name)
{
    // Nothing is returned when the entry itself can't be asked; errno then still holds the reason,
    // which List() goes by.
    struct stat state;
    if (fstatat(folder, path, &state, AT_SYMLINK_NOFOLLOW))
        return {};
    TFileEntry entry{.Name = name};
    if (S_ISLNK(state.st_mode)) {
        char target[PATH_MAX];
        entry.Link = fl_Sim;
        // readlinkat() writes no closing zero, so its result serves as the length; a failure, -1,
        // becomes an empty target.
        entry.PathLink = TextOf(QByteArray(target, std::max<ssize_t>(readlinkat(folder, path, target, sizeof target), 0)));
        // A target on a share that doesn't answer within a second isn't followed. `state` then
        // stays that of the link itself, which is no folder and gets size 0.
        if (!IsAway(entry.PathLink, 1s))
            fstatat(folder, path, &state, 0);
    }
    // faReadOnly goes by the owner's write bit alone, not by what the present user may do.
    entry.Attributes = (S_ISDIR(state.st_mode) ? faDirectory : 0u) | (name.startsWith(u'.') ? faHidden : 0u) | (state.st_mode & S_IWUSR ? 0u : faReadOnly);
    entry.FileSize = S_ISREG(state.st_mode) ? state.st_size : 0;
    // Qt's own local time asks the system anew for each date, and for each comparison.
    tm local{};
    localtime_r(&state.st_mtime, &local);
    // The offset is the one in force on that date, so summer and winter dates each show their own
    // local time: 3600 is one hour ahead of UTC.
    entry.FileDate = QDateTime::fromSecsSinceEpoch(state.st_mtime, Qt::OffsetFromUTC, int(local.tm_gmtoff));
    return entry;
}

bool holdsFocus(const TVNode &node)
{
    // Climbs from the focused node, so the answer is also yes when the focus lies anywhere below
    // `node`.
    const TVNode *focused = node.GetOwner()->GetFocusedNode();
    while (focused && focused != &node)
        focused = focused->GetParent();
    return focused;
}

bool isSystems(const QString &path)
{
    static const QStringList places{"/boot/", "/dev/", "/efi/", "/etc/", "/proc/", "/run/", "/snap/", "/sys/", "/tmp/", "/usr/", "/var/lib/", "/var/snap/"};
    // The slash lets "/boot" itself match "/boot/" while "/bootdisk" doesn't. Removable disks
    // under /run/media are let through although /run/ is listed.
    return !path.startsWith(u"/run/media/") && std::ranges::any_of(places, [&](const QString &place) { return WithSlash(path).startsWith(place); });
}

bool holdsFiles(const QString &path)
{
    struct statvfs disk;
    // Pseudo file systems such as proc report no blocks and drop out here.
    return !statvfs(BytesOf(path).constData(), &disk) && disk.f_blocks && QFileInfo(path).isDir();
}

// Drives are named like their paths.
QList<TFileEntry> drives(TDriveType type)
{
    // "/" and the home folder may turn up again among the mounts; Merge() skips the second entry
    // of a name. Shares aren't put to holdsFiles(), since statvfs() could hang on one that has
    // lost its server.
    QStringList paths = type == dtFixed ? QStringList{"/", QDir::homePath()} : QStringList();
    for (const QString &path : mounts(type == dtNetwork)) {
        if (!isSystems(path) && (type == dtNetwork || holdsFiles(path)))
            paths += path;
    }
    QList<TFileEntry> entries;
    for (const QString &path : std::as_const(paths))
        entries += {.Name = path, .Attributes = faDirectory};
    return entries;
}

void markDrives(TVNode &group, TDriveType type)
{
    for (TVNode *child = group.GetFirstChild(); child; child = child->GetNextSibling()) {
        // The network group among the drives has an empty path and must not be marked as a drive
        // itself.
        if (TBaseFiles *drive = AsFile(child); !drive->Path.isEmpty())
            drive->DriveType = type;
    }
}

} // namespace

bool IsAway(const QString &path, std::chrono::seconds patience)
{
    const QStringList shares = mounts(true);
    // The waiting test is made only for a path on a share; for others the answer is no at once.
    return std::ranges::any_of(shares, [&](const QString &share) { return WithSlash(path).startsWith(WithSlash(share)); })
        && !platform::responds(path, patience);
}

void ThrowSystemError(const QString &path)
{
    // Reads errno, so it has to come before anything that could change it, and callers must call
    // this straight after the failure.
    const QString reason = qt_error_string();
    throw Exception(reason + "\n\"" + path + u'"');
}

std::optional<TFileEntry> LocalEntry(const QString &path)
{
    return entryAt(AT_FDCWD, BytesOf(WithoutSlash(path)).constData(), NameOf(path));
}

TBaseFiles::TBaseFiles(const QString &path, TVNode *parent) : TBaseVNode(parent), Path(path)
{
    SetName(path);
    SetAttributes(faDirectory);
}

void TBaseFiles::SetAttributes(quint32 attributes)
{
    m_attributes = attributes;
    // Only these three bits follow from the attributes; the others, such as vsExpanded, are kept.
    quint32 state = GetState() & ~(vsHidden | vsHasChildren | vsReadOnDemand);
    if (attributes & faHidden || IsUpEntry())
        state |= vsHidden;
    if (GetIsFolder() && !IsUpEntry())
        state |= vsHasChildren | vsReadOnDemand;
    SetState(state);
}

QIcon TBaseFiles::GetIcon() const
{
    if (DriveType != dtUnknown)
        return icon(DriveType == dtNetwork ? "files/share" : WithoutSlash(Path) == QDir::homePath() ? "files/home" : "files/drive");
    return icon(IsUpEntry() ? "ftp/level-up" : GetIsFolder() ? "main/folders/folder-closed" : Link != fl_no ? "ftp/link" : "ftp/file");
}

TFileEntry TBaseFiles::GetEntry() const
{
    return {GetName(), m_attributes, FileSize, FileDate, Link, PathLink, Rights};
}

void TBaseFiles::Assign(const TFileEntry &entry, const QString &folder)
{
    SetName(entry.Name);
    SetAttributes(entry.Attributes);
    // In "/a/", a file "Photo.JPG" gets the path "/a/Photo.JPG" and the Ext ".jpg"; a folder "b.d"
    // gets "/a/b.d/" and no Ext. The attributes must be set by now, as they decide which it is.
    Path = GetIsFolder() ? WithSlash(folder + entry.Name) : QString(folder + entry.Name);
    const qsizetype dot = GetIsFolder() ? -1 : entry.Name.lastIndexOf(u'.');
    Ext = dot < 0 ? QString() : entry.Name.sliced(dot).toLower();
    FileSize = entry.FileSize;
    FileDate = entry.FileDate;
    Link = entry.Link;
    PathLink = entry.PathLink;
    Rights = entry.Rights;
}

TBaseFiles *TBaseFiles::CreateChild(TVNode *parent) const
{
    return new TBaseFiles({}, parent);
}

TBaseFiles *ChildNamed(const TVNode &folder, const QString &name)
{
    TVNode *child = folder.GetFirstChild();
    while (child && child->GetName() != name)
        child = child->GetNextSibling();
    return AsFile(child);
}

TBaseFiles *TBaseFiles::Child(const QString &name)
{
    // Asks the disk and not the children, so a file made since the last read is found, and one
    // that has gone gives null even if its node is still there.
    const auto entry = GetIsFolder() && IsPlainName(name) ? LocalEntry(Path + name) : std::nullopt;
    if (!entry)
        return nullptr;
    TBaseFiles *child = ChildNamed(*this, name);
    if (!child)
        child = CreateChild(this);
    child->Assign(*entry, Path);
    return child;
}

QString TBaseFiles::RealPath()
{
    char real[PATH_MAX];
    return realpath(BytesOf(WithSlash(Path)).constData(), real) ? WithSlash(TextOf(real)) : QString();
}

QList<TFileEntry> TBaseFiles::List()
{
    if (IsAway(Path))
        throw Exception(platform::noAnswer(Path));
    const QStringList shares = mounts(true);
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(opendir(BytesOf(Path).constData()), closedir);
    if (!folder)
        ThrowSystemError(Path);
    QList<TFileEntry> entries;
    // readdir() returns null both at the end and on an error; only an errno cleared before each
    // call tells them apart.
    for (const dirent *each; errno = 0, (each = readdir(folder.get()));) {
        const QString name = TextOf(each->d_name);
        if (!IsPlainName(name))
            continue;
        const bool isShare = shares.contains(Path + name);
        // A mounted share is listed as a folder without being touched. An entry that vanished
        // since readdir() gives ENOENT and is passed over; any other failure on something not
        // known to be a folder ends the loop with errno set, which throws below.
        if (auto entry = isShare ? std::nullopt : entryAt(dirfd(folder.get()), each->d_name, name))
            entries += std::move(*entry);
        else if (isShare || (errno != ENOENT && each->d_type == DT_DIR)) // isn't asked, or a mounted disk has lost its connection
            entries += {.Name = name, .Attributes = faDirectory | (name.startsWith(u'.') ? faHidden : 0u)};
        else if (errno != ENOENT)
            break;
    }
    if (errno)
        ThrowSystemError(Path);
    return entries;
}

void TBaseFiles::Merge(const QList<TFileEntry> &entries)
{
    QHash<QString, TBaseFiles *> old;
    for (TVNode *child = GetFirstChild(); child; child = child->GetNextSibling()) {
        // Network groups stay out of `old`, or they would be deleted below as gone; TDriversVNode
        // looks after its own.
        if (!dynamic_cast<TNetworkVNode *>(child))
            old[child->GetName()] = AsFile(child);
    }
    if (!old.remove(QStringLiteral("..")) && HasUpEntry())
        (new TBaseFiles(QStringLiteral(".."), this))->Path.clear();
    QSet<QString> seen;
    seen.reserve(entries.size());
    for (const TFileEntry &entry : entries) {
        // The first entry has taken the old node, so a second one of the same name would create a
        // twin.
        if (seen.contains(entry.Name))
            continue;
        seen += entry.Name;
        TBaseFiles *child = old.take(entry.Name);
        if (!child)
            child = CreateChild(this);
        child->Assign(entry, Path);
        // What was a folder and is now a file loses its children, unless the focus is among them.
        while (!child->GetIsFolder() && child->HasChildren() && !holdsFocus(*child))
            delete child->GetFirstChild();
    }
    for (const TBaseFiles *gone : std::as_const(old)) {
        if (!holdsFocus(*gone)) // a panel is never left without its folder
            delete gone;
    }
    // For half a second _InternalFocusedNode() takes the folder as up to date and doesn't read it
    // again.
    m_fresh.setRemainingTime(500ms);
}

void TBaseFiles::ReadChildren()
{
    Merge(List());
}

bool TBaseFiles::InternalRead(const QVariant &param)
{
    try {
        ReadChildren();
        return true;
    } catch (const Abort &) {
    } catch (const Exception &error) {
        // An odd whole number as `param` keeps the error quiet; 1 does, 2 doesn't. An Abort is
        // never reported.
        if (param.userType() != QMetaType::Int || !(param.toInt() & 1))
            GetOwner()->VNodeErrorEvent(this, 0, error.text());
    }
    return false;
}

bool TBaseFiles::CanFocus() const
{
    return GetIsFolder() && !IsUpEntry();
}

void TBaseFiles::FillSlicesInfo(TCell &cell)
{
    cell.text = GetName();
    cell.pictures = {GetIcon()};
}

void TBaseFiles::MouseDblClick()
{
    if (GetIsFolder())
        Execute(this);
}

TNetworkVNode::TNetworkVNode(const QString &name, TVNode *parent) : TBaseFiles({}, parent)
{
    SetName(name);
}

void TNetworkVNode::ReadChildren()
{
    Merge(drives(dtNetwork));
    markDrives(*this, dtNetwork);
}

QIcon TNetworkVNode::GetIcon() const
{
    return icon("files/network");
}

TDriversVNode::TDriversVNode(TVNode *parent) : TBaseFiles({}, parent)
{
    SetName(tr("My Computer"));
}

void TDriversVNode::ReadChildren()
{
    Merge(drives(dtFixed));
    markDrives(*this, dtFixed);
    const QString name = tr("Network devices");
    // Merge() leaves this group alone, so it is added and removed here as shares come and go. It
    // stays while it holds the focus.
    const TBaseFiles *group = ChildNamed(*this, name);
    const bool hasShares = !drives(dtNetwork).isEmpty();
    if (hasShares && !group)
        new TNetworkVNode(name, this);
    else if (!hasShares && group && !holdsFocus(*group))
        delete group;
}

QIcon TDriversVNode::GetIcon() const
{
    return icon("files/computer");
}

QList<TBaseFiles *> TDriversVNode::Drives()
{
    QList<TBaseFiles *> found;
    for (QList<TVNode *> groups{this}; !groups.isEmpty();) {
        TVNode *const group = groups.takeFirst();
        // Each group is read before its children are looked at, and network groups found there
        // join the queue, so their shares are listed too.
        GetOwner()->Refresh(group);
        for (TVNode *child = group->GetFirstChild(); child; child = child->GetNextSibling()) {
            if (dynamic_cast<TNetworkVNode *>(child))
                groups += child;
            else if (AsFile(child)->DriveType != dtUnknown)
                found += AsFile(child);
        }
    }
    return found;
}

TShellFolderVNode::TShellFolderVNode(const QString &path, TVNode *parent) : TBaseFiles(WithSlash(path), parent)
{
    SetName(NameOf(path));
}

QIcon TShellFolderVNode::GetIcon() const
{
    return icon("files/documents");
}

// QFileSystemWatcher doesn't tell of files that are written in place.
class TRootFiles::TWatch : public QSocketNotifier
{
public:
    explicit TWatch(const QString &folder) : QSocketNotifier(inotify_init1(IN_CLOEXEC), Read)
    {
        inotify_add_watch(int(socket()), BytesOf(folder).constData(), IN_ATTRIB | IN_CLOSE_WRITE | IN_CREATE | IN_DELETE | IN_DELETE_SELF | IN_MOVE);
    }
    ~TWatch() override
    {
        // Switched off before the descriptor closes, so that the event loop doesn't go on polling
        // a number that may soon belong to another file.
        setEnabled(false);
        close(int(socket()));
    }
    Q_DISABLE_COPY_MOVE(TWatch)
};

TRootFiles::TRootFiles(TVirtualTree &tree) : TBaseVNode(tree)
{
    m_calm.setSingleShot(true);
    m_calm.callOnTimeout([this] { refreshShown(); });
}

TRootFiles::~TRootFiles() = default;

void TRootFiles::AddLocalRoots()
{
    RootList[sv_VMyComp] = new TDriversVNode(this);
    if (!drives(dtNetwork).isEmpty())
        RootList[sv_VMyNet] = new TNetworkVNode(tr("Entire network"), this);
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    // Asked with a time limit first, because isDir() would block on a share that doesn't answer.
    if (platform::responds(documents, 1s) && QFileInfo(documents).isDir() && documents != QDir::homePath())
        RootList[sv_VMyDoc] = new TShellFolderVNode(documents, this);
}

void TRootFiles::ChangeNode(TVNode *node)
{
    // Both go before the new folder is looked at, so a late change in the last one can't cause a
    // refresh. A node without an existing path, such as a group, isn't watched.
    m_calm.stop();
    m_watch.reset();
    const TBaseFiles *const folder = AsFile(node);
    if (!folder || !QFileInfo::exists(folder->Path))
        return;
    m_watch = std::make_unique<TWatch>(folder->Path);
    QObject::connect(m_watch.get(), &QSocketNotifier::activated, &m_calm, [this] {
        // Nothing reads the events from the descriptor, so the notifier would fire again and
        // again. It stays off until refreshShown() has ChangeNode() make a new watch, and changes
        // within the 100 ms lead to a single refresh.
        m_watch->setEnabled(false);
        m_calm.start(100ms);
    });
}

void TRootFiles::refreshShown()
{
    if (m_holds || QApplication::activeModalWidget())
        return m_calm.start(300ms);
    // The watch is renewed before the reading, so that a change made meanwhile starts the timer
    // again and isn't missed.
    ChangeNode(GetOwner()->GetFocusedNode()); // it may be another folder of the same name
    RefreshFolder(GetOwner()->GetFocusedNode());
}

TRootFiles::THold::THold(const TVNode *anyNode) : m_root(anyNode ? dynamic_cast<TRootFiles *>(anyNode->GetOwner()->GetRoot()) : nullptr)
{
    // Counted, as holds may overlap; refreshing resumes when the last one has gone.
    if (m_root)
        ++m_root->m_holds;
}

TRootFiles::THold::~THold()
{
    if (m_root)
        --m_root->m_holds;
}

void TFilesVirtualTree::_InternalFocusedNode(TVNode *node)
{
    // Nobody has watched a local folder while another one was shown.
    if (const TBaseFiles *folder = AsFile(node); folder && !FTPRootOf(folder) && folder->m_fresh.hasExpired())
        node->_SetIsRead(false);
    // When the reading fails, the focus and the watch stay with the last folder. No node at all
    // passes, and ChangeNode() then ends the watch.
    if (node && !node->Read())
        return;
    if (const auto root = dynamic_cast<TRootFiles *>(GetRoot()))
        root->ChangeNode(node);
    TVirtualTree::_InternalFocusedNode(node);
}

} // namespace zqSTFilesCommon

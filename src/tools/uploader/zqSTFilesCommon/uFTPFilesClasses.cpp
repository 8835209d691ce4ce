/*
 * Shows the folders of an FTP server as tree nodes and keeps the state of the connection behind
 * them. The nodes turn listings and path questions into commands of the root's TFTPThread, which
 * keep the windows alive while they wait. Since one operation can therefore run inside another,
 * TBusy counts them, and only the outermost sets the state and settles it at the end. News that
 * the connection is lost or back is queued to the main thread by way of FTPLogs. Connect() logs in
 * first and then opens the start folder, which goes back to the home folder if the wanted one
 * can't be had.
 */
#include "zqSTFilesCommon/uFTPFilesClasses.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqSTFilesCommon/Steps.h"
#include <QCoreApplication>
#include <QDir>

using namespace zqStSkinBaseControl;

namespace zqSTFilesCommon {

QString StateCaption(TSTFTPState state)
{
    // The order is that of TSTFTPState. sfClosePlugin, 6, lies past the six captions and gives an
    // empty text.
    return QStringList{tr("Idle"), tr("Connect"), tr("Busy"), tr("File operations"), tr("Disconnect"), tr("Lost connection")}.value(state);
}

TRootFTPFiles *FTPRootOf(const TVNode *node)
{
    const auto file = dynamic_cast<const TFTPFiles *>(node);
    return file ? file->FTPRoot : dynamic_cast<TRootFTPFiles *>(const_cast<TVNode *>(node));
}

void TFTPFiles::BecomeFolder()
{
    SetAttributes(GetAttributes() | faDirectory);
    Path = WithSlash(Path);
    FileSize = 0;
}

void TFTPFiles::Assign(const TFileEntry &entry, const QString &folder)
{
    // Must be worked out before the base class overwrites the attributes and the link. A link once
    // found to lead to a folder stays one as long as new listings give the same target.
    const bool leadsToFolder = GetIsFolder() && Link != fl_no && entry.Link != fl_no && entry.PathLink == PathLink;
    TBaseFiles::Assign(entry, folder);
    const qsizetype dot = entry.Name.lastIndexOf(u'.');
    Ext = dot < 0 ? QStringLiteral(".") : entry.Name.sliced(dot);
    if (leadsToFolder)
        BecomeFolder();
}

TBaseFiles *TFTPFiles::CreateChild(TVNode *parent) const
{
    return new TFTPFiles({}, parent, *FTPRoot);
}

TBaseFiles *TFTPFiles::Child(const QString &name)
{
    if (!IsPlainName(name))
        return nullptr;
    TBaseFiles *child = ChildNamed(*this, name);
    if (!child)
        (child = CreateChild(this))->Assign({.Name = name}, Path);
    static_cast<TFTPFiles *>(child)->BecomeFolder();
    return child;
}

QString TFTPFiles::RealPath()
{
    return FTPRoot->GetFTPThread().Cwd(Path);
}

QList<TFileEntry> TFTPFiles::List()
try {
    // m_busy belongs to the main thread, so on other threads the guard gets no root and does
    // nothing.
    const TRootFTPFiles::TBusy busy(platform::isMainThread() ? FTPRoot : nullptr);
    m_isCut = false;
    // Without the pointer a cut listing throws, and its files are merged below because
    // ReadChildren() never gets to its own Merge(). With it, the first files are returned quietly
    // and m_isCut is set.
    return FTPRoot->GetFTPThread().List(Path, m_isTold ? &m_isCut : nullptr);
} catch (const Abort &) {
    throw;
} catch (const EFTPCutListing &listing) {
    m_isCut = true;
    Merge(listing.Entries);
    throw;
} catch (const Exception &) {
    Merge({});
    throw;
}

bool TFTPFiles::HasUpEntry() const
{
    return AsFile(GetParent());
}

bool TFTPFiles::InternalRead(const QVariant &param)
{
    if (!CanExecute(0, {}))
        return false;
    const bool isRead = TBaseFiles::InternalRead(param);
    // Set after the base class has dealt with the error, so the first cut listing is reported and
    // the next ones aren't. A complete listing clears it again.
    m_isTold = m_isCut;
    return isRead || m_isCut; // what came of a cut listing is shown
}

bool TFTPFiles::CanFocus() const
{
    return GetIsFolder() && FTPRoot->GetConnected() && (FTPRoot->GetFTPState() == sfIdle || FTPRoot->GetFTPState() == sfConnect);
}

bool TFTPFiles::CanExecute(int, const QVariant &)
{
    return FTPRoot->GetConnected() && FTPRoot->GetFTPState() == sfIdle;
}

bool TFTPFiles::CanExpand(TExpandMode mode)
{
    return CanFocus() && TBaseFiles::CanExpand(mode);
}

TRootFTPFiles::TBusy::TBusy(TRootFTPFiles *root, TSTFTPState state) : m_root(root)
{
    // Connect() sets sfConnect, for instance; when FindFolder() then asks for sfWork, the count
    // goes from 1 to 2 and the state stays sfConnect.
    if (m_root && !m_root->m_busy++)
        m_root->setFTPState(state);
}

TRootFTPFiles::TBusy::~TBusy()
{
    if (!m_root)
        return;
    if (m_root->m_busy == 1) // what the last command found out about the connection may still be on its way
        QCoreApplication::sendPostedEvents(&m_root->FTPLogs, QEvent::MetaCall);
    if (!--m_root->m_busy)
        m_root->settle();
}

TRootFTPFiles::TRootFTPFiles(TVirtualTree &tree)
    : TRootFiles(tree), m_thread(FTPLogs, [this](bool alive) {
          QMetaObject::invokeMethod(&FTPLogs, [this, alive] { setAlive(alive); }, Qt::QueuedConnection);
      })
{
    SetName(QStringLiteral("FTP"));
}

TRootFTPFiles::~TRootFTPFiles() = default;

void TRootFTPFiles::setFTPState(TSTFTPState state)
{
    m_state = state;
    if (OnChangeState)
        OnChangeState(state);
}

void TRootFTPFiles::settle()
{
    setFTPState(m_thread.IsClosing() ? sfClosePlugin : m_lost ? sfLostConnect : sfIdle);
}

void TRootFTPFiles::setAlive(bool alive)
{
    // A return only matters after a loss, and a loss only while connected, so news during login or
    // after Disconnect() changes nothing.
    if (alive ? !m_lost : !m_connected)
        return;
    KeepFolder();
    m_connected = alive;
    m_lost = !alive;
    if (!m_busy)
        settle();
}

void TRootFTPFiles::KeepFolder()
{
    const TBaseFiles *focused = AsFile(GetOwner()->GetFocusedNode());
    const bool isStandIn = !m_missing.isEmpty() && focused == GetFirstChild(); // next time the wanted one may be there again
    if (focused && m_connected && !isStandIn)
        FTPSettings.FTPStartDir = focused->Path;
}

bool TRootFTPFiles::Connect(bool openFolder)
{
    if (m_connected || m_busy)
        return m_connected;
    const TBusy busy(this, sfConnect);
    m_error.clear();
    m_lost = false;
    FTPLogs.AddStrings("! " + StateCaption(sfConnect));
    try {
        const QString home = m_thread.Login(FTPSettings);
        m_connected = true;
        if (openFolder)
            openStartFolder(home);
        return true;
    } catch (const Abort &) {
        m_error = tr("! Canceled");
    } catch (const Exception &error) {
        m_error = error.text();
    }
    // Cleared first, so that KeepFolder() inside Disconnect() doesn't replace the wanted start
    // folder. m_lost is set afterwards because Disconnect() clears it; the outer TBusy then
    // settles on sfLostConnect.
    m_connected = false;
    Disconnect();
    m_lost = true;
    return false;
}

void TRootFTPFiles::startAt(const QString &path)
{
    // The focus leaves the nodes that are about to be deleted.
    GetOwner()->SetFocusedNode(this);
    GetOwner()->Lock();
    while (HasChildren())
        delete GetFirstChild();
    (new TFTPFiles(path, this, *this))->SetName(FTPSettings.Host_Name);
    SetState(GetState() | vsExpanded);
    GetOwner()->UnLock();
}

void TRootFTPFiles::openStartFolder(const QString &home)
{
    startAt(home);
    TBaseFiles *folder = FindFolder(this, FTPSettings.FTPStartDir);
    // A cut listing counts as opened, as List() has already merged its files. It is derived from
    // EFTPRefusal and so has to be caught first.
    try {
        if (folder)
            folder->ReadChildren();
    } catch (const EFTPCutListing &) {
    } catch (const EFTPRefusal &) {
        folder = nullptr;
    }
    m_missing = folder ? QString() : FTPSettings.FTPStartDir;
    if (!folder) {
        startAt(home);
        folder = AsFile(GetFirstChild());
        folder->ReadChildren();
    }
    // ReadChildren() was called directly because InternalRead() refuses while the state is
    // sfConnect, so the node is marked as read by hand.
    folder->_SetIsRead(true);
    Execute(folder);
}

TFTPFiles *TRootFTPFiles::FindFolder(TVNode *from, const QString &path)
{
    if (!HasChildren())
        return nullptr;
    const TBusy busy(this);
    const QString top = AsFile(GetFirstChild())->Path, base = AsFile(from) && FTPRootOf(from) ? AsFile(from)->Path : top;
    // With the top "/srv/web/", the path "/img" becomes "/srv/web/img/" if the server has that;
    // otherwise "/img/" is tried and the tree starts anew at "/". A relative path begins at
    // `from`.
    QString whole = WithSlash(QDir::cleanPath(path.startsWith(u'/') || path.startsWith(top) ? path : QString(base + path)));
    const auto exists = [&](const QString &folder) { return folder == top || !m_thread.Cwd(folder).isEmpty(); };
    // A path outside the start folder is first taken to begin there; else the tree grows to the server's top.
    if (!whole.startsWith(top) && exists(top + whole.sliced(1)))
        whole = top + whole.sliced(1);
    else if (!exists(whole))
        return nullptr;
    else if (!whole.startsWith(top))
        startAt(QStringLiteral("/"));
    TBaseFiles *node = AsFile(GetFirstChild());
    for (const QString &name : whole.mid(node->Path.size()).split(u'/', Qt::SkipEmptyParts))
        node = node ? node->Child(name) : nullptr;
    return static_cast<TFTPFiles *>(node);
}

void TRootFTPFiles::Disconnect()
{
    const TBusy busy(this, sfDisconnect);
    KeepFolder();
    m_connected = m_lost = false;
    try {
        m_thread.Quit();
    } catch (const Abort &) {
    }
}

void TRootFTPFiles::Cancel()
{
    m_thread.Abort();
    if (OnCancel)
        OnCancel();
}

void TRootFTPFiles::TryClose()
{
    KeepFolder();
    // Closed before the cancelling, so that whatever the ending operation still asks is aborted as
    // well.
    m_thread.Close();
    Cancel();
}

} // namespace zqSTFilesCommon

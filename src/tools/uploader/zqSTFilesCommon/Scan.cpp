// The tree of an operation: the selection, and all that lies below it.
#include "platform/objects/Text.h"
#include "zqSTFilesCommon/Steps.h"
#include "zqStSkinCtrls/Focus.h"
#include <QLocale>
#include <linux/magic.h>
#include <sys/vfs.h>

using namespace zqStSkinBaseControl;

namespace zqSTFilesCommon {
namespace {

// "/proc" and "/sys" hold no files to copy or find, but links that lead through each other almost without end.
bool isOfSystem(const TBaseFiles &folder)
{
    struct statfs disk;
    return !FTPRootOf(&folder) && !statfs(BytesOf(folder.Path).constData(), &disk) && (disk.f_type == PROC_SUPER_MAGIC || disk.f_type == SYSFS_MAGIC);
}

class TScanner
{
public:
    TScanner(TFWVirtualTree &VT, const TFilterScanFiles &filter, TScan depth) : m_tree(VT), m_filter(filter), m_depth(depth) {}

    void scan(TVNode &folder)
    {
        for (TVNode *next = folder.GetFirstChild(); TBaseFiles *item = AsFile(next);) {
            next = next->GetNextSibling();
            m_tree.CheckCancel();
            if (item->IsUpEntry() || !take(*item)) {
                delete item;
                continue;
            }
            m_tree.Check(item, caCheck);
            ++(item->GetIsFolder() ? m_tree.FolderCount : m_tree.FileCount);
            m_tree.TotalSize += item->FileSize;
        }
    }

private:
    // For servers that make up folders without end, or don't tell where a link has led.
    static constexpr int Deepest = 100, MostLinks = 4;

    bool take(TBaseFiles &item)
    {
        if (item.Link == fl_no || m_depth != TScan::ThroughLinks)
            return passes(item) && (!item.GetIsFolder() || item.Link != fl_no || m_depth == TScan::Selected || enter(item));

        QString target, holder;
        if (!m_tree.Attempt(item.Path, [&] { target = resolve(item, holder); }) || !passes(item))
            return false;
        if (target.isEmpty())
            return true;
        m_holders += holder;
        const auto leave = qScopeGuard([this] { m_holders.removeLast(); });
        if (std::ranges::any_of(m_holders, [&](const QString &above) { return above.startsWith(target); }))
            return false; // a circle
        if (m_holders.size() > MostLinks) {
            m_tree.Failed += item.Path + ": " + tr("Too many links lead there.");
            return false;
        }
        return enter(item);
    }

    bool passes(const TBaseFiles &item) { return !m_filter || m_filter(item, m_emptyFolders); }

    // The real paths of the folder that a link leads to, if it does, and of the one that holds it.
    static QString resolve(TBaseFiles &link, QString &holder)
    {
        const QString target = link.RealPath();
        if (const auto remote = dynamic_cast<TFTPFiles *>(&link); remote && target.isEmpty())
            link.FileSize = remote->FTPRoot->GetFTPThread().Size(link.Path).value_or(0);
        else if (remote)
            remote->BecomeFolder();
        if (!target.isEmpty() && AsFile(link.GetParent()))
            holder = AsFile(link.GetParent())->RealPath();
        return target;
    }

    bool enter(TBaseFiles &folder)
    {
        if (isOfSystem(folder))
            return false;
        if (folder.GetLevel() > Deepest)
            throw Exception(tr("The folders lie too deep within each other: %1").arg(folder.Path));
        m_tree.Tell([&](TProgress &progress) { progress.Doing = tr("Scanning ") + folder.Path; });
        if (!m_tree.Attempt(folder.Path, [&] { folder.ReadChildren(); }))
            ++m_tree.ReadErrors;
        folder._SetIsRead(true);
        folder.SetState(folder.GetState() | vsExpanded);
        scan(folder);
        return m_emptyFolders || folder.HasChildren();
    }

    TFWVirtualTree &m_tree;
    const TFilterScanFiles &m_filter;
    const TScan m_depth;
    bool m_emptyFolders = true;
    QStringList m_holders; // of the links that were followed to get here
};

} // namespace

std::unique_ptr<TFWVirtualTree> CreateVTListCopy(const TSelection &selection, bool ownRoot)
{
    auto VT = std::make_unique<TFWVirtualTree>();
    for (const TVNode *node : selection) {
        if (!CanDelete(node))
            continue;
        const TBaseFiles &item = *AsFile(node);
        const TRootFTPFiles *const server = FTPRootOf(node);
        if (!VT->GetRoot() && server && ownRoot)
            VT->CreateRoot<TRootFTPFiles>()->FTPSettings = server->FTPSettings;
        else if (!VT->GetRoot())
            VT->CreateRoot<TRootFiles>();
        TBaseFiles *const copy = item.CreateChild(VT->GetRoot());
        if (server && ownRoot)
            static_cast<TFTPFiles *>(copy)->FTPRoot = FTPRootOf(VT->GetRoot());
        // Its row may be a moment behind the disk.
        const TFileEntry entry = server ? item.GetEntry() : LocalEntry(item.Path).value_or(item.GetEntry());
        copy->Assign(entry, WithoutSlash(item.Path).chopped(entry.Name.size()));
    }
    return VT->GetRoot() ? std::move(VT) : nullptr;
}

void ScanListForCopy(TFWVirtualTree &VT, const TFilterScanFiles &filter, TScan depth)
{
    if (VT.Scanned)
        return;
    VT.FileCount = VT.FolderCount = VT.ReadErrors = 0;
    VT.TotalSize = 0;
    TScanner(VT, filter, depth).scan(*VT.GetRoot());
    VT.Check(VT.GetRoot(), caCheck);
    VT.Scanned = true;
}

std::unique_ptr<TFWVirtualTree> ScanSelectedFolders(QWidget *form, const TSelection &selection, const TFilterScanFiles &filter, bool showCount)
{
    auto VT = CreateVTListCopy(selection);
    if (!VT)
        return {};
    const QString caption = tr("Scan selected folders");
    Operate(form, *VT, FTPRootOf(VT->GetRoot()->GetFirstChild()), nullptr, caption, false, [&] { ScanListForCopy(*VT, filter, TScan::ThroughLinks); });
    if (!VT->Scanned || VT->CancelEvent.isSet())
        return {};
    if (showCount) {
        QString text = tr("%1 bytes in %2 file(s)").arg(QLocale().toString(VT->TotalSize.load())).arg(VT->FileCount);
        if (VT->FolderCount)
            text += u'\n' + (VT->FolderCount == 1 ? tr(" in 1 directory") : tr(" in %1 directories").arg(VT->FolderCount));
        if (VT->ReadErrors)
            text += u'\n' + (VT->ReadErrors == 1 ? tr("1 read error") : tr("%1 read errors").arg(VT->ReadErrors));
        zqStSkinCtrls::askInFront(form, [=] { QMessageBox::information(form, caption, text); });
    }
    return VT;
}

} // namespace zqSTFilesCommon

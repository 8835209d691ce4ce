// From a path to its node, and from a node to what it opens.
#include "platform/system/Responds.h"
#include "zqFileUtils/STItemProp.h"
#include "zqSTFilesCommon/Steps.h"
#include <QApplication>
#include <QDir>
#include <unistd.h>

using namespace zqStSkinBaseControl;

namespace zqSTFilesCommon {
namespace {

// Looks from the drive that holds most of the path.
TBaseFiles *findLocalNode(const TRootFiles &root, const QString &path)
{
    const auto computer = dynamic_cast<TDriversVNode *>(root.RootList.value(sv_VMyComp));
    if (!computer || !path.startsWith(u'/'))
        return nullptr;
    const QString whole = WithSlash(QDir::cleanPath(path));
    TBaseFiles *node = nullptr;
    for (TBaseFiles *drive : computer->Drives()) {
        if (whole.startsWith(drive->Path) && (!node || drive->Path.size() > node->Path.size()))
            node = drive;
    }
    for (const QString &name : whole.mid(node->Path.size()).split(u'/', Qt::SkipEmptyParts))
        node = node ? node->Child(name) : nullptr;
    return node;
}

// What asks the server on the way fails quietly.
TFTPFiles *quietly(const std::function<TFTPFiles *()> &find)
try {
    return find();
} catch (const Exception &) {
    return nullptr;
}

// Where a link leads, if the tree holds that; else the link itself becomes the folder.
TFTPFiles *folderOfLink(TFTPFiles &link)
{
    TRootFTPFiles &root = *link.FTPRoot;
    const TRootFTPFiles::TBusy busy(&root);
    const QString target = link.RealPath();
    if (target.isEmpty())
        return nullptr;
    if (WithSlash(QDir::cleanPath(target)).startsWith(AsFile(root.GetFirstChild())->Path))
        return root.FindFolder(&root, target);
    link.BecomeFolder();
    return &link;
}

// A folder on a share that is away counts as readable: to read it tells the user.
bool isReadable(const TVNode &node)
{
    return !CanMakeFolder(&node) || IsAway(AsFile(&node)->Path) || !access(BytesOf(AsFile(&node)->Path).constData(), R_OK | X_OK);
}

} // namespace

bool GoNodeFromPath(TVNode *node, const QString &path)
{
    const auto root = node ? dynamic_cast<TRootFiles *>(node->GetOwner()->GetRoot()) : nullptr;
    if (!root || path.isEmpty())
        return false;
    TRootFTPFiles *const server = FTPRootOf(root);
    if (!server)
        return platform::responds(path) && Execute(findLocalNode(*root, path));
    return server->GetConnected() && !server->IsBusy() && Execute(quietly([&] { return server->FindFolder(node, path); }));
}

bool Execute(TVNode *node)
{
    TBaseFiles *const item = AsFile(node);
    if (!item)
        return false;
    TVirtualTree &tree = *item->GetOwner();
    if (item->IsUpEntry()) {
        TVNode *const above = item->GetParent()->GetParent();
        tree.SetFocusedNode(above);
        return tree.GetFocusedNode() == above;
    }
    if (!item->GetIsFolder()) {
        const auto remote = dynamic_cast<TFTPFiles *>(item);
        if (!remote)
            return zqFileUtils::PerformDefaultAction({item->Path});
        return remote->Link != fl_no && remote->CanExecute(0, {}) && Execute(quietly([&] { return folderOfLink(*remote); }));
    }
    tree.SetFocusedNode(item);
    if (tree.GetFocusedNode() != item)
        return false;
    for (TVNode *open = item; open; open = open->GetParent())
        open->SetState(open->GetState() | vsExpanded);
    return true;
}

bool CanUpLevel(const TVirtualTree &tree)
{
    const TVNode *const focused = tree.GetFocusedNode();
    return focused && focused->GetParent() && focused->GetParent() != FTPRootOf(focused);
}

TVNode *GoUpLevel(TVirtualTree &tree)
{
    TVNode *const left = tree.GetFocusedNode();
    if (CanUpLevel(tree))
        tree.SetFocusedNode(left->GetParent());
    if (tree.GetFocusedNode() != left)
        return left;
    QApplication::beep();
    return nullptr;
}

void RefreshFolder(TVNode *folder)
{
    if (!folder)
        return;
    if (FTPRootOf(folder) || isReadable(*folder))
        folder->GetOwner()->Refresh(folder);
    else if (folder == folder->GetOwner()->GetFocusedNode())
        ReapeatParent(folder);
}

void ReapeatParent(TVNode *node)
{
    if (!node || !node->GetParent() || FTPRootOf(node))
        return;
    TVNode *above = node->GetParent();
    while (!isReadable(*above))
        above = above->GetParent();
    TVirtualTree &tree = *above->GetOwner();
    tree.SetFocusedNode(above);
    tree.Refresh(above);
}

TBaseFiles *FindFromThisNode(TVNode *node, const QString &name)
{
    return node && node->CanFocus() && node->Read() ? ChildNamed(*node, name) : nullptr;
}

TBaseFiles *AssignVNodeFromLocalFile(TVNode *parent, bool isFolder, const QString &path)
{
    const auto entry = LocalEntry(path);
    if (!entry || bool(entry->Attributes & faDirectory) != isFolder)
        return nullptr;
    const auto node = new TBaseFiles({}, parent);
    node->Assign(*entry, FolderOf(path));
    return node;
}

} // namespace zqSTFilesCommon

#pragma once
// What the user does with files, on the disk and on a server alike. Main thread. Operations ask their own questions, tell their
// errors, return when they are over and have then read the changed folder again.
#include "zqSTFilesCommon/uShareFilesClasses.h"

namespace zqSTFilesCommon {

using TSelection = QList<TVNode *>; // the nodes of a panel's selected rows; ".." doesn't count

// None for an empty selection. With `ownRoot` a server's items get a connection of their own, which isn't open yet.
std::unique_ptr<TFWVirtualTree> CreateVTListCopy(const TSelection &selection, bool ownRoot = false);
// All that lies in the selection and passes the filter, checked. None when it was cancelled.
std::unique_ptr<TFWVirtualTree> ScanSelectedFolders(QWidget *form, const TSelection &selection, const TFilterScanFiles &filter, bool showCount);

// Copies between the disk and a server. True only when all has arrived or was skipped as existing; what failed has been told.
bool CopyFiles(const TSelection &selection, TVNode *dest, QWidget *form, const TFilterScanFiles &filter = {});
bool CopyFiles(TFWVirtualTree &VT, TVNode *dest, QWidget *form, const TFilterScanFiles &filter = {}); // of a scanned tree, what is checked
bool CopyFiles(TFWVirtualTree &VT, const TPlace &dest, QWidget *form, const TFilterScanFiles &filter = {}); // reads no folder again

// `folder` is the one that holds the selection.
void DeleteFiles(const TSelection &selection, TVNode *folder, QWidget *form, const TFilterScanFiles &filter = {});
// `change` as TFrm_LocalAttr or TFrm_FTPAttr left it.
void SetAttribute(const TSelection &selection, TVNode *folder, QWidget *form, const zqSTDialogs::FileAttributes &change,
                  const TFilterScanFiles &filter = {});
// Both ask for the name, and give the node that bears it, or none.
TBaseFiles *MakeFolder(TVNode *folder, const QString &name, QWidget *form, QStringList *history = nullptr);
TBaseFiles *Rename(TVNode *node, QWidget *form, QStringList *history = nullptr);

bool CanDelete(const TVNode *node); // also: rename, change, copy
bool CanMakeFolder(const TVNode *node);

// Finding one's way. What leads nowhere gives false, and leaves the focus.
bool GoNodeFromPath(TVNode *node, const QString &path); // `node`: any of the panel; on a server a relative path begins there
bool Execute(TVNode *node);                             // opens a folder, "..", a link; hands a local file to the desktop
bool CanUpLevel(const TVirtualTree &tree);
TVNode *GoUpLevel(TVirtualTree &tree);                  // the folder that was left, for the panel to select; none: it beeped
void RefreshFolder(TVNode *folder);                     // reads it again; a local one that is gone gives way to ReapeatParent()
void ReapeatParent(TVNode *node);                       // focuses the nearest folder above that can be read; `node` may go
TBaseFiles *FindFromThisNode(TVNode *node, const QString &name);
TBaseFiles *AssignVNodeFromLocalFile(TVNode *parent, bool isFolder, const QString &path); // none when there is no such

// The operations themselves, for TFWVirtualTree::Run() on any thread.
enum class TScan { Selected, Below, ThroughLinks };
void ScanListForCopy(TFWVirtualTree &VT, const TFilterScanFiles &filter, TScan depth);
void _CopyFiles(TFWVirtualTree &VT, const TPlace &dest, const TFilterScanFiles &filter);
void _DeleteFiles(TFWVirtualTree &VT, const TPlace &folder, const TFilterScanFiles &filter);
void _SetAttribute(TFWVirtualTree &VT, const zqSTDialogs::FileAttributes &change, const TFilterScanFiles &filter);
void ForceDirectories(const QString &folder); // throws

} // namespace zqSTFilesCommon

#pragma once
// Inside this library: what its operations are made of.
#include "zqSTFilesCommon/FileNames.h"
#include "zqSTFilesCommon/uFTPFilesClasses.h"
#include "zqSTFilesCommon/uFilesWorks.h"

namespace zqSTFilesCommon {

// While a share's server is away, any other question would hold the whole program. A sleeping disk takes some seconds.
bool IsAway(const QString &path, std::chrono::seconds patience = std::chrono::seconds(10));
[[noreturn]] void ThrowSystemError(const QString &path); // of errno
TBaseFiles *ChildNamed(const TVNode &folder, const QString &name); // among those that it has now

// Visits the checked children; it is for `visit` to go deeper. False when any visit said so.
bool Walk(TFWVirtualTree &VT, TVNode &parent, const std::function<bool(TBaseFiles &item)> &visit);

// Shows the dialog until the name is one that a file can have. False: cancelled.
bool AskName(QWidget *parent, QString &name, const QString &label, const QString &shown, const QString &caption, QStringList *history = nullptr,
             bool *forAll = nullptr);
bool MakeRemoteFolder(TFTPThread &server, const QString &folder); // false: it was there

// A panel's operation from beginning to end: progress window, the list of what failed, and the folder read again.
void Operate(QWidget *form, TFWVirtualTree &VT, TRootFTPFiles *server, TVNode *changed, const QString &caption, bool showFileBar,
             const std::function<void()> &operation);

} // namespace zqSTFilesCommon

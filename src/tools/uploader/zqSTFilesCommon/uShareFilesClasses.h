#pragma once
// What all operations on files share. Each works on a tree of its own, a copy of the selection, in a thread of its own.
#include "platform/threads/Worker.h"
#include "zqSTDialogs/FileDialogs.h"
#include "zqSTFilesCommon/uFilesClasses.h"
#include <QPointer>
#include <mutex>

namespace zqSTFilesCommon {

class TRootFTPFiles;

// Whether the operation takes the node; called on its thread. Clearing `emptyFolder` drops folders in which nothing is left.
using TFilterScanFiles = std::function<bool(const TVNode &node, bool &emptyFolder)>;

// A folder, without its node: that may go while an operation runs.
struct TPlace
{
    QString Path{};
    TRootFTPFiles *FTPRoot = nullptr; // none: on the disk
};
TPlace PlaceOf(const TVNode *folder); // without a path when nothing can be put there

struct TProgress
{
    QString Doing{}, FileLine{}, TotalLine{};
    int FilePercent = 0, TotalPercent = 0;
};
int Percent(qint64 done, qint64 total);

// The tree of one operation, with its counters and the answers given "For all files".
class TFWVirtualTree : public TVirtualTree
{
public:
    QPointer<QWidget> Form; // questions stand over it
    platform::Event CancelEvent{platform::Event::Manual};

    std::atomic<bool> Scanned = false; // from then on no node comes or goes, and other threads may look at them
    int FileCount = 0, FolderCount = 0, ReadErrors = 0;
    std::atomic<qint64> TotalSize = 0, DoneSize = 0; // the latter counts items when nothing is copied

    // Answers for a target that is smaller, for a read-only one, for any other; and for one that was changed later. Set them beforehand to be asked nothing.
    zqSTDialogs::OverwriteAnswer ResumeAnswer, ReadOnlyAnswer, OverwriteAnswer, ChangedAnswer;
    zqSTDialogs::FileAnswer ErrorAnswer{}, DeleteReadOnlyAnswer{}, DeleteNotEmptyAnswer{};

    bool Completed = false; // it ran to its end
    QStringList Failed;     // what was given up, each with the reason
    QStringList CutOff;     // targets of which only the beginning has arrived
    QStringList Skipped;    // existing targets that the user wanted to stay, or closed the question about
    bool Succeeded() const { return Completed && Failed.isEmpty(); }
    QStringList Failures() const; // all three, to be shown

    // Runs an operation on the calling thread. Whatever ends it is caught, and noted above.
    void Run(const std::function<void()> &operation);
    // The one rule for errors: the step is repeated as long as the user retries. False: skipped. "Abort" ends the operation.
    bool Attempt(const QString &item, const std::function<void()> &step);
    void ExecuteDlg(const std::function<void(QWidget *parent)> &dialog); // on the main thread
    void CheckCancel() const;                                            // throws Abort

    void Tell(const std::function<void(TProgress &)> &change);
    TProgress GetProgress() const;

private:
    mutable std::mutex m_guard;
    TProgress m_progress;
};

using TJobsMethod = std::function<void(TFWVirtualTree &VT, const TPlace &dest, const TFilterScanFiles &filter)>;

// Runs one operation. Destroying it cancels that.
class TFilesJobsThread
{
public:
    TFilesJobsThread(TFWVirtualTree &VT, std::function<void()> operation);
    ~TFilesJobsThread();
    void Wait();             // with the windows alive
    bool HasEnded() const { return m_worker.isDone(); }

private:
    TFWVirtualTree &m_tree;
    platform::Worker m_worker;
};

// Runs the operation to its end behind a progress window inside the form, whose controls are disabled meanwhile. The rest of the
// program stays usable, so the form may be asked to close: then it calls CancelProgress() and closes once the call has returned.
void ShowProgress(QWidget *form, TFWVirtualTree &VT, const QString &caption, bool showFileBar, const std::function<void()> &operation);
bool CancelProgress(QWidget *form); // false: nothing runs there

} // namespace zqSTFilesCommon

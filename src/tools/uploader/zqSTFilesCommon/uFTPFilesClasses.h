#pragma once
// An FTP server as a tree. Below the root lies one start folder, named after the host.
//
//     TRootFTPFiles *root = tree.CreateRoot<TRootFTPFiles>();
//     root->FTPSettings = settings;
//     if (!root->Connect(true))
//         show(root->GetError_string());
//
// Whatever asks the server keeps the windows alive meanwhile. So the tree must not be destroyed while IsBusy(): call TryClose()
// and wait for sfClosePlugin, which comes inside the call that is still running.
#include "zqSTFilesCommon/uFTPClasses.h"

namespace zqSTFilesCommon {

enum TSTFTPState { sfIdle, sfConnect, sfWork, sfFileWork, sfDisconnect, sfLostConnect, sfClosePlugin };
QString StateCaption(TSTFTPState state);

class TRootFTPFiles;

class TFTPFiles : public TBaseFiles
{
public:
    TFTPFiles(const QString &path, TVNode *parent, TRootFTPFiles &root) : TBaseFiles(path, parent), FTPRoot(&root) {}

    TRootFTPFiles *FTPRoot; // in a job's tree that of the panel, unless the job has its own

    void BecomeFolder(); // a link, once it is known to lead to one
    void Assign(const TFileEntry &entry, const QString &folder) override;
    TBaseFiles *CreateChild(TVNode *parent) const override;
    TBaseFiles *Child(const QString &name) override;
    QString RealPath() override;
    bool InternalRead(const QVariant &param) override;
    bool CanFocus() const override;
    bool CanExecute(int flags, const QVariant &params) override;
    bool CanExpand(zqStSkinBaseControl::TExpandMode mode) override;

protected:
    QList<TFileEntry> List() override;
    bool HasUpEntry() const override;

private:
    bool m_isCut = false;  // the server has told only some of the files
    bool m_isTold = false; // and the user knows
};

TRootFTPFiles *FTPRootOf(const TVNode *node); // of a server's node or root; none for local ones

// Main thread, but for GetFTPThread().
class TRootFTPFiles : public TRootFiles
{
public:
    explicit TRootFTPFiles(TVirtualTree &tree);
    ~TRootFTPFiles() override;

    TFTPSettings FTPSettings; // for the next Connect(); when a connection ends, FTPStartDir becomes the focused folder
    TFTPLogs FTPLogs;
    std::function<void(TSTFTPState state)> OnChangeState;
    std::function<void()> OnCancel; // set by the operation that runs

    bool Connect(bool openFolder); // which gets the focus; the nodes of the last connection go
    void Disconnect();
    void Cancel();   // what is asked of the server now, and with it the operation
    void TryClose(); // the same for good
    bool IsBusy() const { return m_busy; }
    bool GetConnected() const { return m_connected; }
    TSTFTPState GetFTPState() const { return m_state; }
    QString GetError_string() const { return m_error; } // why Connect() failed
    void KeepFolder(); // as the next start folder
    QString MissingFolder() const { return m_missing; } // the start folder, if Connect() had to open another one
    TFTPThread &GetFTPThread() { return m_thread; }

    TFTPFiles *FindFolder(TVNode *from, const QString &path); // none when the server has no such
    void ChangeNode(TVNode *) override {}

    // The state while this lives; the outermost one counts.
    class TBusy
    {
    public:
        explicit TBusy(TRootFTPFiles *root /* or none */, TSTFTPState state = sfWork);
        ~TBusy();
        Q_DISABLE_COPY_MOVE(TBusy)

    private:
        TRootFTPFiles *const m_root;
    };

private:
    void setFTPState(TSTFTPState state);
    void settle();
    void setAlive(bool alive);
    void openStartFolder(const QString &home);
    void startAt(const QString &path);

    TSTFTPState m_state = sfIdle;
    int m_busy = 0;
    bool m_connected = false, m_lost = false;
    QString m_error, m_missing;
    TFTPThread m_thread;
};

} // namespace zqSTFilesCommon

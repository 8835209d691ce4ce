#pragma once
// Files and folders as nodes. The focused node is the folder that a panel shows; nodes read their children when they are first
// needed, and reading again keeps the nodes of what is still there.
//
//     TFilesVirtualTree tree;
//     TRootFiles *root = tree.CreateRoot<TRootFiles>();
//     root->AddLocalRoots();
//     GoNodeFromPath(root, "/var/www"); // uFilesWorks.h
//
// Children come and go only between the tree's cnRead|cnBefore and, if the reading succeeds, cnRead|cnAfter.
#include "zqStSkinBaseControl/uVNodes.h"
#include <QDateTime>
#include <QDeadlineTimer>
#include <QTimer>
#include <atomic>

namespace zqSTFilesCommon {

using zqStSkinBaseControl::TBaseVNode;
using zqStSkinBaseControl::TVirtualTree;
using zqStSkinBaseControl::TVNode;

// Keys of a panel's start nodes.
inline const QString sv_VMyComp = QStringLiteral("My_Comp"), sv_VMyNet = QStringLiteral("My_Net"), sv_VMyDoc = QStringLiteral("My_Doc");

enum TVFileLink { fl_no, fl_Shell /* on a server */, fl_Hard, fl_Sim /* on the disk */ };
enum TDriveType { dtUnknown /* no drive */, dtFixed = 3, dtNetwork };
enum TFileAttribute : quint32 { faReadOnly = 1, faHidden = 2, faDirectory = 16 };

// What a listing tells of a file or folder.
struct TFileEntry
{
    QString Name{};
    quint32 Attributes = 0;
    qint64 FileSize = 0;
    QDateTime FileDate{}; // as the clock showed it, so never to be converted; invalid: unknown
    TVFileLink Link = fl_no;
    QString PathLink{};
    QString Rights{}; // "rw-r--r--", where a server tells them
};

// A local file or folder, and the base of all other kinds.
class TBaseFiles : public TBaseVNode
{
public:
    TBaseFiles(const QString &path, TVNode *parent); // a folder, named like its path

    QString Path; // a folder's ends with "/"; groups and ".." have none
    QString Ext;  // with its dot
    qint64 FileSize = 0;
    QDateTime FileDate;
    TVFileLink Link = fl_no;
    QString PathLink, Rights;
    TDriveType DriveType = dtUnknown;
    std::atomic<qint64> tmpSize = 0; // copied so far

    quint32 GetAttributes() const { return m_attributes; }
    void SetAttributes(quint32 attributes); // what is hidden, and "..", gets vsHidden
    bool GetIsFolder() const { return m_attributes & faDirectory; }
    bool IsUpEntry() const { return GetName() == u".."; }
    virtual QIcon GetIcon() const;

    TFileEntry GetEntry() const;
    virtual void Assign(const TFileEntry &entry, const QString &folder);
    virtual TBaseFiles *CreateChild(TVNode *parent) const; // a node of its own kind
    // The one of that name, made if need be without reading the others. None when there can be no such.
    virtual TBaseFiles *Child(const QString &name);
    virtual void ReadChildren();          // throws, and tells nobody
    virtual QString RealPath();           // without links; empty when it is no folder

    bool InternalRead(const QVariant &param) override; // tells the tree of errors, unless the parameter is the integer 1
    bool CanFocus() const override;
    void FillSlicesInfo(zqStSkinBaseControl::TCell &cell) override;
    void MouseDblClick() override; // opens a folder

protected:
    virtual QList<TFileEntry> List();
    virtual bool HasUpEntry() const { return GetParent(); }
    void Merge(const QList<TFileEntry> &entries);

private:
    friend class TFilesVirtualTree;
    quint32 m_attributes = 0;
    QDeadlineTimer m_fresh{0}; // of its children
};

// None when it is another kind of node.
inline TBaseFiles *AsFile(TVNode *node) { return dynamic_cast<TBaseFiles *>(node); }
inline const TBaseFiles *AsFile(const TVNode *node) { return dynamic_cast<const TBaseFiles *>(node); }
std::optional<TFileEntry> LocalEntry(const QString &path);

// "Entire network" and "Network devices": the mounted shares.
class TNetworkVNode : public TBaseFiles
{
public:
    TNetworkVNode(const QString &name, TVNode *parent);
    void ReadChildren() override;
    QIcon GetIcon() const override;
};

// "My Computer": "/", the home folder and the mounted volumes; shares lie in a group.
class TDriversVNode : public TBaseFiles
{
public:
    explicit TDriversVNode(TVNode *parent);
    void ReadChildren() override;
    QIcon GetIcon() const override;
    QList<TBaseFiles *> Drives(); // with the shares
};

// The user's documents.
class TShellFolderVNode : public TBaseFiles
{
public:
    TShellFolderVNode(const QString &path, TVNode *parent);
    QIcon GetIcon() const override;
};

// The root of a panel. It watches the focused folder, and reads that again soon after each change.
class TRootFiles : public TBaseVNode
{
public:
    explicit TRootFiles(TVirtualTree &tree);
    ~TRootFiles() override;

    void AddLocalRoots(); // "My Computer", and where there are such "Entire network" and the documents
    QHash<QString, TBaseFiles *> RootList;

    virtual void ChangeNode(TVNode *node); // none ends the watching

    // While this lives or a modal dialog is open, changes on the disk wait: nodes stay.
    class THold
    {
    public:
        explicit THold(const TVNode *anyNode);
        ~THold();
        Q_DISABLE_COPY_MOVE(THold)

    private:
        TRootFiles *const m_root;
    };

private:
    class TWatch;
    void refreshShown();

    std::unique_ptr<TWatch> m_watch;
    QTimer m_calm;
    int m_holds = 0;
};

// The model of a panel. A folder is read before it gets the focus; errors are shown.
class TFilesVirtualTree : public TVirtualTree
{
public:
    TFilesVirtualTree() { SetShowError(true); }

protected:
    void _InternalFocusedNode(TVNode *node) override;
};

} // namespace zqSTFilesCommon

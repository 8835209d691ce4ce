#pragma once
// One side of the uploader: the open folder of the disk or of the server, and the commands that work in it.
#include "zqSTDriveFrame/FileList.h"
#include "zqSTFilesCommon/uFTPFilesClasses.h"
#include "zqSTFilesCommon/uFilesWorks.h"

class QGroupBox;
class QMenu;
class QPlainTextEdit;
class QStackedWidget;

namespace zqctrls {
class TSTDropDownEdit;
}

namespace zqSTDriveFrame {

class Tframe_ShowTree;

enum TDriveFrameType { dt_Local, dt_Ftp };

// Yes or no, about a text that may hold any name.
bool Confirm(QWidget *parent, const QString &caption, const QString &question, QMessageBox::StandardButton preferred);

class Tfrm_BaseDrive : public QWidget
{
    Q_OBJECT

public:
    Tfrm_BaseDrive(TDriveFrameType type, QWidget &form); // progress and questions stand over the form
    ~Tfrm_BaseDrive() override;

    const TDriveFrameType TypeFrame;
    std::function<QVariant(const QString &name)> OnGetSettings;
    std::function<void(const QString &name, const QVariant &value)> OnSetSettings;
    std::function<bool()> OnFTPCanConnect;

    QAction *ac_FilterApple, *ac_FilterDlg, *ac_Refresh, *ac_up, *ac_NewFolder, *ac_View, *ac_Edit, *ac_Delete, *ac_Property, *ac_ShowTree,
        *ac_SelectPlus, *ac_Enter, *ac_Rename, *ac_Connect, *ac_Cancel, *ac_Disconnect;
    QAction *ConnectAction() const; // the one of the last three that fits the state

    void ApplySettings(const QMap<QString, QColor> &colors); // and the masks and "ShowHidden", which it asks for
    void Forget();                                           // what the last server held
    void GoTo(const QString &path);

    TVNode *Folder() const { return m_tree.GetFocusedNode(); }
    zqSTFilesCommon::TRootFTPFiles *Server() const { return zqSTFilesCommon::FTPRootOf(m_tree.GetRoot()); }
    TSTUploadListView &List() const { return *m_list; }
    zqSTFilesCommon::TSelection Selection() const; // without ".."
    QString SelectionText() const;                 // "\"a.htm\"", "3 item(s)"

    // Shows the tree in place of the list, until "Reset Selection"; none ends that.
    void ShowTree(std::unique_ptr<zqSTFilesCommon::TFWVirtualTree> tree);
    zqSTFilesCommon::TFWVirtualTree *ShownTree() const { return m_found.get(); }
    bool ShowsTree() const; // that, or the folders below the path
    bool IsReady() const;   // its folder can be worked in now

    // All that may wait for the user or the server goes through here. The panel must not be destroyed meanwhile.
    void Perform(const std::function<void()> &work);
    bool IsRunning() const { return m_running; }

Q_SIGNALS:
    void OnChange(); // of what can be done
    void OnChangeActive();
    void OnChangeQuickDirs();
    void OnChangeServer(); // the user wants to mend the settings that it couldn't be reached with
    void OnOffline(); // the connection has ended

protected:
    void focusInEvent(QFocusEvent *event) override;

private:
    struct TPlaceInList
    {
        const TVNode *folder = nullptr;
        QString focused{};
        QSet<QString> above{}, selected{}; // above the focused one
        int scrolled = 0;
    };

    void makeActions();
    QLayout *makeTopPanel();
    QMenu *makeSortMenu();
    void updateAction();
    void nodeChanged(TVNode *node, int flags);
    void dropRows();
    void initializeList();
    void setSort(TSortIndex index, bool descending);
    void applyFilter();
    void selectRow(const TVNode *node);
    QString side() const;
    QStringList history(const QString &name) const;

    void open(TVNode *node);
    void openFolderTree();
    void showDrives(const QPoint &place);
    void fillHotlist(QMenu &menu);
    void askFilter();
    void selectByMask();
    void deleteSelected();
    void makeFolder();
    void renameSelected();
    void changeAttributes();
    void openEditor(bool readOnly);
    void connectServer();
    void addToLog(const QStringList &lines);

    QWidget &m_form;
    zqSTFilesCommon::TFilesVirtualTree m_tree;
    std::unique_ptr<zqSTFilesCommon::TFWVirtualTree> m_found;
    std::optional<zqSTFilesCommon::TRootFiles::THold> m_chooserHold; // while the folder tree is open
    TListing m_listing;
    TRowColors m_colors;
    std::optional<TPlaceInList> m_dropped; // while the rows are
    int m_running = 0;
    bool m_locked = false, m_online = false;

    QGroupBox *m_box = nullptr;
    QWidget *m_hotlist = nullptr;
    QAction *m_showLog = nullptr;
    QPlainTextEdit *m_log = nullptr;
    QStackedWidget *m_views = nullptr;
    TSTUploadListView *m_list = nullptr;
    Tframe_ShowTree *m_chooser = nullptr, *m_foundView = nullptr;
    zqctrls::TSTDropDownEdit *m_path = nullptr;
};

} // namespace zqSTDriveFrame

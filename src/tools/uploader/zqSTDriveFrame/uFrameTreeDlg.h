#pragma once
// Nodes as a tree: the folders of a panel, to choose one, or what an advanced selection has found, with check boxes.
#include "zqSTDriveFrame/FileList.h"
#include "zqSTFilesCommon/uShareFilesClasses.h"

class QLabel;
class QTreeWidget;
class QTreeWidgetItem;

namespace zqSTDriveFrame {

class Tframe_ShowTree : public QWidget
{
public:
    enum TKind { tkFolders, tkSelection };
    Tframe_ShowTree(TKind kind, const TRowColors &colors);

    // No node may go until Finalize(). For a selection the model is a scanned TFWVirtualTree.
    void InitializeTree(zqSTFilesCommon::TVirtualTree &model, const TListing &listing);
    void Finalize();

    std::function<void(TVNode *chosen)> OnClose; // none: "Cancel" or "Reset Selection"
    std::function<void(TVNode &folder)> OnRead;  // one that is opened for the first time
    std::function<void()> OnChange;              // of the check marks, or it was hidden

protected:
    void hideEvent(QHideEvent *event) override;

private:
    class TItem;
    void addChildren(QTreeWidgetItem &item, const TVNode &folder);
    void expand(TItem &item);
    void treeCheck(TItem &item);
    void showCount();

    const TKind m_kind;
    const TRowColors &m_colors;
    QTreeWidget *const m_tree;
    QLabel *m_count = nullptr;
    zqSTFilesCommon::TVirtualTree *m_model = nullptr;
    TListing m_listing;
    bool m_filling = false;
};

} // namespace zqSTDriveFrame

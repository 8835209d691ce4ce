/*
 * Shows the nodes of a virtual tree as rows of a Qt tree: folders alone, to choose one, or a
 * selection with check boxes. A row keeps a reference to its node and takes icon, colours and
 * marks from it at each call, so this state lives in the model alone. A click on a check box goes
 * through setData() to treeCheck(), which changes the model, then repaints, counts and calls
 * OnChange. Opening an unread folder goes through expand(), which lets OnRead fill the node before
 * it adds the rows. InitializeTree() has to come first, and Finalize() drops the rows before their
 * nodes go.
 */
#include "zqSTDriveFrame/uFrameTreeDlg.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QScopedValueRollback>
#include <QTreeWidget>

using namespace zqSTFilesCommon;
using namespace zqStSkinBaseControl;
using namespace zqStSkinCtrls;

namespace zqSTDriveFrame {
namespace {

quint32 checkOf(const TVNode &node)
{
    return node.GetState() & vsCheckMask;
}

void setChecks(TFWVirtualTree &VT, TBaseFiles &file, bool checked)
{
    // The old mark has to be read before Check() replaces it, so that only real changes count. In
    // a folder of three files of 10 bytes, one of them checked, checking the folder adds 2 to
    // FileCount and 20 to TotalSize.
    if (!file.GetIsFolder() && checked != (checkOf(file) == vsChecked)) {
        VT.FileCount += checked ? 1 : -1;
        VT.TotalSize += checked ? file.FileSize : -file.FileSize;
    }
    VT.Check(&file, checked ? caCheck : caUncheck);
    for (TVNode *child = file.GetFirstChild(); child; child = child->GetNextSibling())
        setChecks(VT, *AsFile(child), checked);
}

class TFolderTree : public QTreeWidget
{
    void keyPressEvent(QKeyEvent *event) override
    {
        if (event->key() != Qt::Key_Asterisk) // which opens all there is, and so would read the whole disk or server
            QTreeWidget::keyPressEvent(event);
    }
};

} // namespace

class Tframe_ShowTree::TItem : public QTreeWidgetItem
{
public:
    TItem(Tframe_ShowTree &frame, QTreeWidgetItem &parent, TBaseFiles &file) : QTreeWidgetItem(&parent, {file.GetName()}), node(file), m_frame(frame)
    {
        // Without child rows Qt would draw no arrow, and the folder could not be opened, which is
        // what gets it read.
        if (file.GetIsFolder() && !file.GetIsRead())
            setChildIndicatorPolicy(ShowIndicator);
    }

    QVariant data(int column, int role) const override
    {
        if (role == Qt::DecorationRole)
            return node.GetIcon();
        if (role == Qt::ForegroundRole || role == Qt::BackgroundRole)
            return m_frame.m_colors.Of(node, role);
        // A node without check bits falls through to the base class, which has no value for this
        // role, and so gets no check box.
        if (role == Qt::CheckStateRole && checkOf(node))
            return int(checkOf(node) == vsChecked ? Qt::Checked : checkOf(node) == vsUnchecked ? Qt::Unchecked : Qt::PartiallyChecked);
        return QTreeWidgetItem::data(column, role);
    }
    void setData(int column, int role, const QVariant &value) override
    {
        // The value is ignored: treeCheck() decides by the node's own mark, and the row stores
        // none.
        if (role == Qt::CheckStateRole)
            m_frame.treeCheck(*this);
        else
            QTreeWidgetItem::setData(column, role, value);
    }

    TBaseFiles &node;

private:
    Tframe_ShowTree &m_frame;
};

Tframe_ShowTree::Tframe_ShowTree(TKind kind, const TRowColors &colors)
    : m_kind(kind), m_colors(colors), m_tree(kind == tkFolders ? named("FolderTree", new TFolderTree) : named("SelectionTree", new QTreeWidget))
{
    m_tree->setHeaderHidden(true);
    m_tree->setUniformRowHeights(true);
    m_tree->setFrameShape(QFrame::NoFrame);
    m_tree->setAccessibleName(kind == tkFolders ? tr("Folders") : tr("Selected files"));
    setFocusProxy(m_tree);
    const auto leave = [this] { OnClose(nullptr); };
    QHBoxLayout *buttons = nullptr;
    if (kind == tkFolders) {
        const auto choose = [this] { OnClose(m_tree->currentItem() ? &static_cast<TItem *>(m_tree->currentItem())->node : nullptr); };
        buttons = row({stretch, named("btn_Ok", mainButton(tr("OK"), choose)), named("btn_Cancel", button(tr("Cancel"), leave))});
        m_tree->setExpandsOnDoubleClick(false);
        // Queued, so that OnClose may clear the rows: by then the tree has finished handling the
        // click or key.
        connect(m_tree, &QTreeWidget::itemActivated, this, choose, Qt::QueuedConnection);
        connect(m_tree, &QTreeWidget::itemExpanded, this, [this](QTreeWidgetItem *item) { expand(static_cast<TItem &>(*item)); });
    } else {
        m_count = named("lblCount", new QLabel);
        buttons = row({m_count, stretch, named("btn_CloseSelect", button(tr("Reset Selection"), leave))});
    }
    buttons->setContentsMargins(10, 8, 10, 8);
    setLayout(fill(column({grow(m_tree), buttons}, 0)));
}

void Tframe_ShowTree::InitializeTree(TVirtualTree &model, const TListing &listing)
{
    // setExpanded() in addChildren() emits itemExpanded; the flag keeps expand() from reading
    // folders while the rows are built.
    const QScopedValueRollback filling(m_filling, true);
    Finalize();
    m_model = &model;
    m_listing = listing;
    addChildren(*m_tree->invisibleRootItem(), *model.GetRoot());
    if (!m_tree->currentItem())
        m_tree->setCurrentItem(m_tree->topLevelItem(0));
    m_tree->scrollToItem(m_tree->currentItem());
    showCount();
}

void Tframe_ShowTree::Finalize()
{
    m_tree->clear();
    m_model = nullptr;
}

void Tframe_ShowTree::addChildren(QTreeWidgetItem &item, const TVNode &folder)
{
    for (TVNode *child : m_listing.ChildrenOf(folder)) {
        TBaseFiles &file = *AsFile(child);
        if (file.IsUpEntry() || (m_kind == tkFolders && !file.GetIsFolder()))
            continue;
        const auto added = new TItem(*this, item, file);
        addChildren(*added, file);
        // Has to follow the recursion, which adds the rows. A folder marked as expanded that holds
        // nothing but files stays closed in a tree of folders.
        added->setExpanded(file.GetState() & vsExpanded && added->childCount());
        if (child == m_model->GetFocusedNode())
            m_tree->setCurrentItem(added);
    }
}

void Tframe_ShowTree::expand(TItem &item)
{
    TBaseFiles &folder = item.node;
    if (m_filling || folder.GetIsRead())
        return;
    // Held through OnRead() too, so that a folder opened meanwhile isn't read from inside this
    // call.
    const QScopedValueRollback filling(m_filling, true);
    qDeleteAll(item.takeChildren());
    OnRead(folder);
    // Finalize() has deleted `item` in that case, so nothing below may touch it.
    if (!m_model) // closed meanwhile
        return;
    addChildren(item, folder);
    // A folder that is still unread keeps its arrow, and is read when it is next opened.
    if (folder.GetIsRead())
        item.setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
    m_tree->setCurrentItem(&item);
}

// What is partly checked becomes unchecked.
void Tframe_ShowTree::treeCheck(TItem &item)
{
    setChecks(static_cast<TFWVirtualTree &>(*m_model), item.node, checkOf(item.node) == vsUnchecked);
    const quint32 state = checkOf(item.node);
    // Goes upwards, so that each parent compares marks that are already settled. Once a level is
    // mixed, its partial mark differs from `state`, and the levels above become partial as well.
    for (TVNode *above = item.node.GetParent(); above; above = above->GetParent()) {
        bool alike = true;
        for (const TVNode *child = above->GetFirstChild(); child; child = child->GetNextSibling())
            alike &= checkOf(*child) == state;
        m_model->Check(above, !alike ? caPartly : state == vsChecked ? caCheck : caUncheck);
    }
    m_tree->viewport()->update();
    showCount();
    OnChange();
}

void Tframe_ShowTree::showCount()
{
    // m_count exists only for a selection. The cast gives null for other models, and after
    // Finalize().
    if (const auto VT = dynamic_cast<TFWVirtualTree *>(m_model))
        m_count->setText(tr("%1 bytes in %2 file(s)").arg(QLocale().toString(VT->TotalSize.load())).arg(VT->FileCount));
}

void Tframe_ShowTree::hideEvent(QHideEvent *)
{
    // Either kind can be hidden, so OnChange is tested here; treeCheck() needs it to be set.
    if (OnChange)
        OnChange();
}

} // namespace zqSTDriveFrame

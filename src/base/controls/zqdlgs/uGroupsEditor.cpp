#include "zqdlgs/uGroupsEditor.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqdlgs/TypedText.h"
#include <QDialog>
#include <QListView>
#include <QShortcut>
#include <QStyledItemDelegate>

using namespace zqStSkinCtrls;

namespace zqdlgs {

namespace {

// A name is never empty: the old one stays, and a new row without one goes.
class NameDelegate : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    void setModelData(QWidget *edit, QAbstractItemModel *model, const QModelIndex &index) const override
    {
        const QString name = static_cast<QLineEdit *>(edit)->text().trimmed();
        if (!name.isEmpty())
            model->setData(index, name);
    }
};

class TfrmGroupsEditor : public QDialog
{
public:
    TfrmGroupsEditor(QWidget *parent, QAbstractItemModel *groups, const QString &caption, int nameColumn)
        : QDialog(parent), m_groups(groups), m_column(nameColumn)
    {
        setWindowTitle(caption);
        setProperty("helpContext", 20000);
        m_list->setModel(groups);
        m_list->setModelColumn(nameColumn);
        m_list->setSelectionMode(QListView::ExtendedSelection);
        m_list->setEditTriggers(QListView::DoubleClicked | QListView::EditKeyPressed | QListView::AnyKeyPressed);
        auto delegate = new NameDelegate(m_list);
        m_list->setItemDelegate(delegate);
        connect(delegate, &QStyledItemDelegate::closeEditor, this, [this] { dropUnnamed(); }, Qt::QueuedConnection);

        auto edit = button(tr("&Edit"), [this] { m_list->edit(m_list->currentIndex()); });
        auto remove = button(tr("&Delete"), [this] { removeSelected(); });
        auto ok = mainButton(tr("&OK"), [this] { accept(); });
        ok->setDefault(true);
        auto create = button(tr("&New"), [this] { add(); });
        for (QPushButton *each : {create, edit, remove})
            each->setAutoDefault(false);
        remove->setFocusPolicy(Qt::TabFocus); // a click there would end the editing of a new row, and delete its neighbour
        new QShortcut(QKeySequence::Delete, m_list, remove, &QPushButton::click, Qt::WidgetShortcut); // else it would begin to edit
        const auto enable = [=, this] {
            edit->setEnabled(m_list->currentIndex().isValid());
            remove->setEnabled(m_list->currentIndex().isValid());
            ok->setEnabled(m_changed);
        };
        const auto changed = [=, this] { m_changed = true; enable(); };
        connect(groups, &QAbstractItemModel::dataChanged, this, changed);
        connect(groups, &QAbstractItemModel::rowsInserted, this, changed);
        connect(groups, &QAbstractItemModel::rowsRemoved, this, changed);
        connect(m_list->selectionModel(), &QItemSelectionModel::currentChanged, this, enable);
        m_list->setCurrentIndex(groups->index(0, nameColumn));
        enable();
        setLayout(dialogLayout(nullptr,
            row({grow(m_list), column({create, edit, remove, stretch})}),
            {stretch, ok, button(tr("&Cancel"), [this] { reject(); })}));
        resize(360, 400);
    }

    void reject() override
    {
        if (!m_changed
            || MayLose(this, tr("Confirmation"), tr("Do you want to cancel %1?").arg(windowTitle())))
            QDialog::reject();
    }

private:
    void add()
    {
        const int row = m_groups->rowCount();
        if (!m_groups->insertRow(row))
            return;
        const QModelIndex index = m_groups->index(row, m_column);
        m_list->setCurrentIndex(index);
        m_list->edit(index);
    }
    void removeSelected()
    {
        if (!m_list->selectionModel()->hasSelection()) // as after a removal
            m_list->setCurrentIndex(m_list->currentIndex());
        QList<QPersistentModelIndex> selected; // a new row without a name goes while the question is open
        for (const QModelIndex &each : m_list->selectionModel()->selectedIndexes())
            selected += each;
        if (!MayLose(this, tr("Confirmation"), tr("Do you want to delete this item(s)?")))
            return;
        for (const QPersistentModelIndex &each : selected)
            m_groups->removeRow(each.row());
    }
    void dropUnnamed()
    {
        for (int row = m_groups->rowCount() - 1; row >= 0; --row) {
            if (m_groups->index(row, m_column).data().toString().trimmed().isEmpty())
                m_groups->removeRow(row);
        }
    }

    QAbstractItemModel *m_groups;
    QListView *m_list = named("Grid", new QListView);
    int m_column;
    bool m_changed = false;
};

} // namespace

bool ExecuteGroupsEditor(QWidget *parent, QAbstractItemModel *groups, const QString &caption, int nameColumn)
{
    return TfrmGroupsEditor(parent, groups, caption, nameColumn).exec() == QDialog::Accepted;
}

} // namespace zqdlgs

/*
 * Shows a caller's list of masks as rows that can be edited in place. The rows are the working
 * state, and write() builds the caller's list anew from them after a change. What is typed arrives
 * there through itemChanged; code that adds or removes rows calls write() itself. The caller's
 * list is held by reference and has to outlive the widget.
 */
#include "Inspectcfg/Editors.h"
#include "platform/objects/Text.h"
#include "zqVaxoNav/SettingsPages.h"
#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QRegularExpression>

namespace Inspectcfg {

using namespace zqStSkinCtrls;

TMaskList::TMaskList(QStringList &masks, const std::array<const char *, 5> &names) : m_masks(masks), m_list(named(names[0], new QListWidget))
{
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    copiesSelected(m_list);
    m_list->setEditTriggers(QAbstractItemView::DoubleClicked | QAbstractItemView::SelectedClicked | QAbstractItemView::EditKeyPressed);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored); // as high as its buttons will do
    m_list->installEventFilter(this);
    // Keys arrive at the list, but mouse presses at its viewport, so eventFilter() has to watch
    // both.
    m_list->viewport()->installEventFilter(this);
    auto *addButton = named(names[1], button(tr("Add"), [this] { add(); }));
    // Without a selection value(0) is null, which edit() ignores.
    m_edit = named(names[2], button(tr("Edit"), [this] { edit(m_list->selectedItems().value(0)); }));
    m_delete = named(names[3], button(tr("Delete"), [this] {
        m_list->setFocus(); // the button is about to be disabled
        // Deleting an item takes it out of the list but sends no itemChanged, hence the write()
        // after it.
        qDeleteAll(m_list->selectedItems());
        write();
    }));
    m_clear = named(names[4], button(tr("Clear all"), [this] { replaceBy({}); }));
    m_buttons = column({addButton, m_edit, m_delete, m_clear, stretch}, 4);
    setLayout(zqStSkinCtrls::fill(row({grow(m_list), m_buttons})));
    setFocusProxy(m_list);

    connect(m_list, &QListWidget::itemChanged, this, [this](QListWidgetItem *item) {
        // "*.pdf;*.zip" is split too. A comma without a space after it doesn't split, so an
        // expression with {1,3} stays whole.
        static const QRegularExpression between(R"(\n|[,;]\s+|;(?=\*\.))"); // a column pasted from a spreadsheet; "*.pdf, *.zip"
        QStringList lines = item->text().split(between);
        if (lines.size() > 1) {
            // Without the blocker setText() and each setFlags() would send itemChanged and come
            // back in here. One write() after the block stores the first line and the added ones
            // together.
            const QSignalBlocker untilAll(m_list);
            item->setText(lines.takeFirst());
            int row = m_list->count();
            m_list->addItems(lines); // one by one each would lay out all, as long as the editor is open
            while (row < m_list->count())
                m_list->item(row++)->setFlags(item->flags());
        }
        write();
    });
    connect(m_list, &QListWidget::itemSelectionChanged, this, &TMaskList::enableButtons);
    // Queued, so that the view is done with its editor before an item is deleted. By then add()
    // may have opened the next editor on a row that is still empty; that row must stay. The loop
    // runs backwards because deleting moves the later rows up.
    connect(m_list->itemDelegate(), &QAbstractItemDelegate::closeEditor, this, [this] {
        for (int row = m_list->count(); row--;) {
            if (m_list->item(row)->text().trimmed().isEmpty() && !m_list->isPersistentEditorOpen(m_list->item(row)))
                delete m_list->item(row);
        }
        enableButtons();
    }, Qt::QueuedConnection);
    // A copy, since fill() ends in write(), which clears the very list that `masks` refers to.
    fill(QStringList(masks));
}

TMaskList *TMaskList::offerDefault(const char *name, const QString &text, const QStringList &masks)
{
    // Goes in before the last entry, the stretch, so the button stands below the others. The masks
    // are captured by value and needn't outlive the call.
    m_buttons->insertWidget(m_buttons->count() - 1, named(name, button(text, [this, masks] { replaceBy(masks); })));
    return this;
}

void TMaskList::fill(const QStringList &masks)
{
    m_list->clear();
    for (const QString &mask : masks)
        append(mask);
    write();
}

QListWidgetItem *TMaskList::append(const QString &mask)
{
    auto *item = new QListWidgetItem(mask);
    // Set before the item is in the list; afterwards it would send itemChanged.
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    m_list->addItem(item);
    return item;
}

void TMaskList::add()
{
    // Takes the text being typed in another row before the selection moves. If the new row is left
    // empty, the closeEditor handler removes it.
    EndLabelEdit();
    edit(append({}));
}

void TMaskList::edit(QListWidgetItem *item)
{
    if (!item)
        return;
    m_list->setFocus();
    m_list->setCurrentItem(item, QItemSelectionModel::ClearAndSelect);
    m_list->editItem(item);
    if (auto *editor = qobject_cast<QLineEdit *>(m_list->indexWidget(m_list->currentIndex())))
        editor->setMaxLength(10'000'000); // by itself it would cut off a long list
}

void TMaskList::EndLabelEdit()
{
    if (QWidget *editor = m_list->indexWidget(m_list->currentIndex())) {
        // Committing comes before closing, or the typed text would be lost. It reaches write()
        // through itemChanged, so the caller's list is up to date on return, while removing empty
        // rows waits for the queued handler.
        Q_EMIT m_list->itemDelegate()->commitData(editor);
        Q_EMIT m_list->itemDelegate()->closeEditor(editor);
    }
}

void TMaskList::replaceBy(const QStringList &masks)
{
    // Asks only if a mask would be lost: going from ".a" to ".a" and ".b" asks nothing, nor does
    // clearing an empty list.
    const bool loses = std::ranges::any_of(std::as_const(m_masks), [&](const QString &mask) { return !masks.contains(mask); });
    const QString question = tr("This will remove all the data from the list above.\nDo you really want to proceed?");
    if (loses && QMessageBox::question(this, tr("Confirmation"), question, QMessageBox::Yes | QMessageBox::No, QMessageBox::No) != QMessageBox::Yes)
        return;
    m_list->setFocus();
    fill(masks);
}

void TMaskList::write()
{
    m_masks.clear();
    for (int row = 0; row < m_list->count(); ++row)
        m_masks += m_list->item(row)->text().trimmed();
    // Empty rows are left out here but may still be on the screen, so a row's number isn't always
    // the place in m_masks. That is why check() goes through the rows.
    m_masks.removeAll(QString());
    enableButtons();
}

void TMaskList::enableButtons()
{
    m_edit->setEnabled(!m_list->selectedItems().isEmpty());
    m_delete->setEnabled(!m_list->selectedItems().isEmpty());
    m_clear->setEnabled(m_list->count());
}

bool TMaskList::check(const std::function<QString(const QString &)> &problem)
{
    for (int row = 0; row < m_list->count(); ++row) {
        const QString mask = m_list->item(row)->text().trimmed(), why = mask.isEmpty() ? QString() : problem(mask);
        if (why.isEmpty())
            continue;
        // Opens the settings page that holds this list before the mistake is told. In a window
        // without such pages the loop finds nothing and just ends.
        for (QWidget *above = this; above; above = above->parentWidget()) {
            if (auto *pages = dynamic_cast<zqVaxoNav::TSettingsPages *>(above))
                pages->openPageOf(this);
        }
        m_list->setCurrentRow(row, QItemSelectionModel::ClearAndSelect);
        tellWrong(m_list, why);
        return false;
    }
    return true;
}

bool TMaskList::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::KeyPress && watched == m_list) {
        const int key = static_cast<QKeyEvent *>(event)->key();
        if (key == Qt::Key_Insert)
            add();
        else if (key == Qt::Key_Delete)
            m_delete->click();
        return key == Qt::Key_Insert || key == Qt::Key_Delete;
    }
    // A press on the blank part starts a new mask. The filter runs before the widget drops events
    // for being disabled, so it has to ask isEnabled() itself.
    if (event->type() == QEvent::MouseButtonPress && watched == m_list->viewport() && m_list->isEnabled()
        && !m_list->itemAt(static_cast<QMouseEvent *>(event)->position().toPoint())) {
        add();
        return true;
    }
    return false;
}

} // namespace Inspectcfg

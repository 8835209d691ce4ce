/*
 * Provides flat tables whose nodes carry only a row number, while the contents stay in a list of
 * the caller's. Commands are actions of the context menu that first end the editing, then run,
 * then refresh which commands are enabled; buttons mirror these actions. An edit passes through
 * optional hooks: one may forbid it, one sets up the line editor, and one may refuse the text. A
 * refusal is noted by commitData() and used up by the closeEditor() that follows it, so the two
 * must come in that order. The page grid fills itself from the site's page list and finds its
 * selection again by file or ID when row numbers have shifted.
 */
#include "Trackwizard/Grid.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QKeyEvent>
#include <QMenu>

namespace Trackwizard {

TGrid::TGrid() : m_menu(new QMenu(this))
{
    setIndentation(0);
    setSelectionMode(ExtendedSelection);
    setEditTriggers(DoubleClicked | SelectedClicked | EditKeyPressed);
    setNodePopupMenu(m_menu);
    // Both signals are needed, as a command's condition may depend on the selection or on the
    // focused row.
    connect(this, &TTree::OnNodeSelected, this, &TGrid::UpdateCommands);
    connect(this, &TTree::OnNodeFocus, this, &TGrid::UpdateCommands);
}

int TGrid::CurrentRow() const
{
    return GetNodeFocused() ? int(GetNodeFocused()->data) : -1;
}

void TGrid::Refill(int count, int current)
{
    // With the list empty, the selection signals that come while the rows are replaced find no
    // command to disable. The list must be back before the one UpdateCommands() at the end.
    const auto commands = std::exchange(m_commands, {}); // a button that is disabled for a moment loses the keyboard
    Clear();
    addRows(count);
    for (TNode *node : Root()->children()) {
        // A current row beyond the end becomes the last one: 5 of 3 rows selects row 2. With no
        // rows the loop has nothing to select.
        if (node->data == std::min(current, count - 1))
            SetNodeFocused(node), setSelected({node});
    }
    m_commands = commands;
    UpdateCommands();
}

void TGrid::EditCurrent(int column)
{
    setFocus();
    setCurrentIndex(currentIndex().siblingAtColumn(column));
    // This overload passes AllEditTriggers to the virtual edit(), so mayEdit and prepare apply
    // here too.
    QTreeView::edit(currentIndex());
}

// If the text is refused, closeEditor() leaves the editor open and state() remains EditingState,
// by which callers can tell. NoHint keeps the current cell from moving on.
void TGrid::Post()
{
    if (QWidget *editor = state() == EditingState ? indexWidget(currentIndex()) : nullptr) {
        commitData(editor);
        closeEditor(editor, QAbstractItemDelegate::NoHint);
    }
}

QAction *TGrid::AddCommand(const char *name, const QString &text, std::function<void()> run, std::function<bool()> enabled)
{
    // Post() comes first, so that the command works on what has just been typed.
    QAction *command = m_menu->addAction(text, this, [this, run] { Post(), run(), UpdateCommands(); });
    command->setObjectName(name);
    // A command without a condition is not listed, so UpdateCommands() leaves it enabled.
    if (enabled)
        m_commands += {command, enabled};
    return command;
}

void TGrid::UpdateCommands()
{
    for (const auto &[command, enabled] : std::as_const(m_commands))
        command->setEnabled(enabled());
}

bool TGrid::edit(const QModelIndex &cell, EditTrigger trigger, QEvent *event)
{
    // Qt also calls edit() for plain clicks and moves of the current cell. Only triggers that can
    // open an editor here may ask mayEdit or run prepare.
    const bool asked = trigger == AllEditTriggers || trigger & editTriggers();
    if (asked && cell.isValid() && mayEdit && !mayEdit(int(Items().node(cell)->data), cell.column()))
        return false;
    const bool opened = TTree::edit(cell, trigger, event);
    if (auto *line = qobject_cast<QLineEdit *>(indexWidget(currentIndex())); line && asked && prepare) {
        prepare(*line);
        line->selectAll(); // a new length has unselected it, and what is typed would be added
    }
    return opened;
}

void TGrid::commitData(QWidget *editor)
{
    const auto *line = qobject_cast<QLineEdit *>(editor);
    const QString why = line && whyWrong ? whyWrong(line->text()) : QString();
    // A wrong text holds the editor only while it has the window's focus. Once the focus has gone
    // elsewhere, the text is dropped and the old value stays.
    m_refused = !why.isEmpty() && window()->focusWidget() == editor;
    if (why.isEmpty())
        TTree::commitData(editor);
    else if (m_refused)
        zqStSkinCtrls::tellWrong(editor, why);
}

void TGrid::closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint)
{
    // A refusal stops just one closing. Esc closes without a commit, so it gets through and
    // cancels the edit.
    if (std::exchange(m_refused, false))
        return;
    TTree::closeEditor(editor, hint);
    // Only Enter gives this hint. The next row is entered in the same column, and the last row has
    // none below.
    if (const QModelIndex below = indexBelow(currentIndex()); entersNextRow && hint == QAbstractItemDelegate::SubmitModelCache && below.isValid())
        setCurrentIndex(below.siblingAtColumn(currentIndex().column()));
}

void TGrid::keyPressEvent(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
        return TTree::keyPressEvent(event);
    if (state() != EditingState)
        edit(currentIndex(), EditKeyPressed, nullptr);
}

QPushButton *commandButton(QAction *command, const QString &text)
{
    QPushButton *made = zqStSkinCtrls::button(text.isEmpty() ? command->text() : text, [command] { command->trigger(); });
    made->setObjectName(command->objectName());
    made->setEnabled(command->isEnabled());
    made->setAutoDefault(false);
    // The action's parent is the menu and the menu's parent is the grid, so this works only for
    // actions from AddCommand(). The button as context ends the connection with it.
    QObject::connect(command, &QAction::enabledChanged, made, [made, grid = qobject_cast<QWidget *>(command->parent()->parent())](bool enabled) {
        if (!enabled && made->window()->focusWidget() == made) // else the next key would press its neighbour
            grid->setFocus();
        made->setEnabled(enabled);
    });
    return made;
}

TPageGrid::TPageGrid(TTrackedSite &site, const char *name, std::function<bool(const TPage &)> passes) : m_site(site), m_passes(std::move(passes))
{
    setObjectName(name);
    Header().setSettingsPath(site.UiKey(), name);
}

void TPageGrid::Reload()
{
    QMap<qintptr, QString> shown;
    // The index counts pages that don't pass as well, since PageOf() uses it on the whole list. If
    // only the first and third page pass, the keys are 0 and 2.
    for (qintptr index = 0; const TPage &page : m_site.Pages().rows) {
        if (m_passes(page))
            shown.insert(index, page.file.isEmpty() ? QString::number(page.id) : page.file);
        ++index;
    }
    // Rows are rebuilt only if the set of pages differs; otherwise repainting is enough. The
    // selected keys are read from the old m_shown before it is replaced.
    if (shown != m_shown) {
        QSet<QString> selected;
        for (const TNode *node : getSelected())
            selected += m_shown.value(node->data);
        const QString current = m_shown.value(CurrentRow());
        m_shown = shown;
        std::vector<TNode *> again;
        TNode *focused = nullptr;
        Clear();
        {
            const TUpdate all(*this);
            for (const auto &[index, key] : shown.asKeyValueRange()) {
                TNode *node = add({}, index);
                if (selected.contains(key))
                    again.push_back(node);
                // The first row serves until the former current page turns up, and remains if that
                // page is gone.
                if (key == current || !focused)
                    focused = node;
            }
        }
        SetNodeFocused(focused);
        setSelected(again);
    }
    repaintCells();
    UpdateCommands();
}

// The grid may be painted while a command has changed the list.
TPage &TPageGrid::PageOf(qintptr row) const
{
    auto &rows = m_site.Pages().rows;
    // A negative row becomes a huge size_t, so this one comparison covers both ends.
    return size_t(row) < rows.size() ? rows[size_t(row)] : m_none;
}

TPage *TPageGrid::CurrentPage() const
{
    return GetNodeFocused() ? &PageOf(CurrentRow()) : nullptr;
}

// The pointers lead into the site's own list, so they must not be kept across a change of its
// rows.
std::vector<TPage *> TPageGrid::SelectedPages() const
{
    std::vector<TPage *> pages;
    for (const TNode *node : getSelected())
        pages.push_back(&PageOf(node->data));
    return pages;
}

TColumn TPageGrid::Column(TColumn column, std::function<void(const TPage &, TCell &)> fill) const
{
    // The page is looked up at each fill, not bound to the column, so cells follow the list as it
    // changes.
    column.fill = [this, fill](const TNode &row, TCell &cell) { fill(PageOf(row.data), cell); };
    return column;
}

} // namespace Trackwizard

/*
 * Converts between the flat selection stored in a profile and one choice per search engine, and
 * lets the user edit an engine's locations. In the selection a negative id stands for an engine
 * with its default location, and other ids refer to location records of the document.
 * ReadEngines() gathers these by engine and WriteEngines() spreads them out again. In between,
 * EditSeLocations() opens a dialog that edits a copy and hands it back only if accepted.
 * samePlace() decides in all these steps whether two locations are the same.
 */
#include "Posiframe/uSeLocation.h"
#include "JXSECmn/Engines.h"
#include "Posicore/scan/uZaraziCheckLocation.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/Dialogs.h"
#include <QHeaderView>
#include <QKeyEvent>
#include <QMenu>
#include <QMessageBox>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using Posicore::TLocation;
using zqDataStore::IIdStore;
using zqStSkinTree::TCell;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace Posiframe {

// Ignores case and surplus spaces, so " New  York" matches "new york"; captions and ids don't
// count. The pointer leads into the given list and is valid only as long as that list lives
// unchanged. Without a match it is null.
static const TLocation *samePlace(const QList<TLocation> &locations, const TLocation &wanted)
{
    const auto found = std::ranges::find_if(locations, [&](const TLocation &each) {
        return each.Engine == wanted.Engine && !each.Text.simplified().compare(wanted.Text.simplified(), Qt::CaseInsensitive);
    });
    return found != locations.end() ? &*found : nullptr;
}

QString TEngineLocations::Caption(const QString &engineName) const
{
    // The default location counts as one: together with one other it gives "(2 locations)". The
    // default alone gives just the engine's name, and a single other location is named itself.
    if (const qsizetype count = Locations.size() + Default; count > 1)
        return QObject::tr("%1 (%2 locations)").arg(engineName, QString::number(count));
    if (Locations.isEmpty())
        return engineName;
    return u"%1 - %2"_s.arg(engineName, Locations[0].Caption.isEmpty() ? Locations[0].Text : Locations[0].Caption);
}

// A new caption for a known place doesn't make it an added one, but a new text does.
QList<JXSEJobCmn::TSELocation> TEngineLocations::AddedSince(const TEngineLocations &before) const
{
    QList<JXSEJobCmn::TSELocation> added;
    for (const TLocation &location : Locations) {
        if (!samePlace(before.Locations, location))
            added += {location.Engine, location.Text};
    }
    return added;
}

QMap<int, TEngineChoice> ReadEngines(const Ref<IIdStore> &profile)
{
    const QList<TLocation> locations = Posicore::TProfileDocument(zqDataStore::IdStore_Root(profile)).Locations();
    QMap<int, TEngineChoice> engines;
    for (const auto &[id, slot] : profile->GetChild(Posicore::field::SelectedEngines)->slots()) { // engines come before locations
        // A negative id is the engine itself. If an engine's first entry is a location, its
        // default wasn't selected, so Default is turned off. With -5 and location 12 of engine -5,
        // both are chosen; with 12 alone, only the location is. An id without a location record is
        // skipped.
        if (id < 0) {
            engines[id].Checked = slot.value.toBool();
        } else if (const auto location = std::ranges::find(locations, id, &TLocation::Id); location != locations.end()) {
            if (!engines.contains(location->Engine))
                engines[location->Engine].From.Default = false;
            engines[location->Engine].From.Locations += *location;
            // The engine counts as checked as soon as one of its entries is.
            engines[location->Engine].Checked |= slot.value.toBool();
        }
    }
    return engines;
}

// Replaces the whole selection, so the map must hold every engine that is to stay, checked or not.
void WriteEngines(const Ref<IIdStore> &profile, const QMap<int, TEngineChoice> &engines)
{
    Posicore::TProfileDocument document(zqDataStore::IdStore_Root(profile));
    const QList<TLocation> stored = document.Locations();
    const auto selection = profile->GetChild(Posicore::field::SelectedEngines);
    selection->Clear();
    for (const auto &[engine, choice] : engines.asKeyValueRange()) {
        // Without locations an unchecked engine needs no entry. With locations, the entry tells
        // whether the default belongs to them, so it is written even if the engine is unchecked;
        // otherwise ReadEngines() would turn Default off.
        if (choice.From.Locations.isEmpty() ? choice.Checked : choice.From.Default)
            selection->SetValue(engine, choice.Checked);
        for (const TLocation &location : choice.From.Locations) {
            // A known place keeps its record with the id and the other fields, and only the
            // caption is taken over. If that changes nothing, the stored id is used and the
            // document isn't written.
            const TLocation *const known = samePlace(stored, location);
            TLocation record = known ? *known : TLocation{.Engine = engine, .Text = location.Text};
            record.Caption = location.Caption;
            selection->SetValue(known && record == *known ? known->Id : document.PutLocation(record), choice.Checked);
        }
    }
}

namespace {

// Edits `m_edited` directly while `m_given` keeps the state at opening for comparison. A row's
// number is its position: the default location, if chosen, is row 0 and shifts the others by one.
// One line editor is moved from cell to cell; `m_cell` says which cell it belongs to.
class TSeLocationDlg : public zqdlgs::TdlgSimple3
{
public:
    TSeLocationDlg(int engine, const QString &name, const QString &hint, const TEngineLocations &locations);
    TEngineLocations Locations() const;
    void accept() override;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    enum Column { Place, ReportName };
    struct Cell
    {
        // Row -1 means that nothing is being edited; commit() and endEditing() then do nothing.
        int row = -1, column = Place;
    };

    void buildList();
    QList<LayoutItem> buildActions();
    void fill(int row, int column, TCell &cell) const;
    void showRows(int focused);
    void updateActions();
    int firstEditable() const { return m_edited.Default; } // the default location is the first row
    int rowCount() const { return firstEditable() + int(m_edited.Locations.size()); }
    int focusedRow() const { return m_list->GetNodeFocused() ? int(m_list->GetNodeFocused()->data) : -1; }
    // Only for rows from firstEditable() up to rowCount() - 1. With the default location shown,
    // row 1 is the first entry of the list. The reference is lost when an entry is added or
    // removed.
    TLocation &location(int row) { return m_edited.Locations[row - firstEditable()]; }

    void add();
    void remove();
    void edit(Cell cell);
    void commit();
    void endEditing(bool keep);
    bool moveEditor(const QKeyEvent &key);

    const int m_engine;
    const QString m_name;
    const TEngineLocations m_given;
    TEngineLocations m_edited;
    Cell m_cell;
    // Must stay before `m_editor`, which is created as a child of this list's viewport.
    TTree *m_list;
    QLineEdit *m_editor;
    QAction *m_edit, *m_delete, *m_addDefault;
};

TSeLocationDlg::TSeLocationDlg(int engine, const QString &name, const QString &hint, const TEngineLocations &locations)
    : TdlgSimple3(plain(name), tr("Set your location(s) or a ZIP code to get location-based %1 search results.").arg(plain(name))),
      m_engine(engine), m_name(name), m_given(locations), m_edited(locations), m_list(named("ListView", new TTree)),
      m_editor(named("edListItem", new QLineEdit(m_list->viewport())))
{
    setWindowTitle(tr("Set location-based search results for %1").arg(name));
    setProperty("helpContext", 4002);
    buildList();
    setContent(column({grow(row({grow(m_list), column(buildActions())})), text(plain(hint), "hint_text")}));
    resize(640, 400);
    showRows(0);
    m_list->setFocus();
}

void TSeLocationDlg::buildList()
{
    const auto column = [this](const QString &caption, int which) {
        // The cells are read from m_edited when they are needed, so after a change of text an
        // update of the view is enough; only a change in the number of rows needs showRows().
        return zqStSkinTree::TColumn{.caption = caption, .stretch = true,
                                     .fill = [this, which](const TNode &row, TCell &cell) { fill(int(row.data), which, cell); }};
    };
    m_list->setColumns({column(tr("Location"), Place), column(tr("SE name in report"), ReportName)});
    m_list->setIndentation(0);
    m_list->header()->setEnabled(false); // the editor relies on the order of rows and columns
    m_list->viewport()->installEventFilter(this);
    connect(m_list, &TTree::doubleClicked, this, [this](const QModelIndex &cell) { edit({cell.row(), cell.column()}); });
    connect(m_list, &TTree::OnNodeFocus, this, &TSeLocationDlg::updateActions);
    m_editor->hide();
    m_editor->installEventFilter(this);
}

QList<LayoutItem> TSeLocationDlg::buildActions()
{
    m_list->setContextMenuPolicy(Qt::ActionsContextMenu);
    QList<LayoutItem> buttons;
    const auto action = [&](const char *name, const QString &text, auto &&act, const QKeySequence &keys = {}) {
        QAction *const added = named(name, m_list->addAction(text, keys, this, act));
        // The keys work only while the list has the focus. In the editor, Delete removes a
        // character and not the row.
        added->setShortcutContext(Qt::WidgetShortcut);
        QPushButton *const button = zqStSkinCtrls::button(text, [added] { added->trigger(); });
        button->setAutoDefault(false);
        button->setFocusPolicy(Qt::TabFocus); // a click there would end the editing, and drop a new row, before the button acts on it
        connect(added, &QAction::enabledChanged, button, &QWidget::setEnabled);
        buttons += button;
        return added;
    };
    action("acAdd", tr("&Add"), &TSeLocationDlg::add, Qt::Key_Insert);
    m_edit = action("acEdit", tr("&Edit"), [this] { edit({focusedRow(), Place}); }, Qt::Key_F2);
    m_delete = action("acDelete", tr("&Delete"), &TSeLocationDlg::remove, QKeySequence::Delete);
    m_addDefault = action("acAddDefault", tr("Add default location"), [this] {
        // Editing must end before Default changes: the flag moves the rows by one, and m_cell
        // would point to the wrong one.
        endEditing(true);
        m_edited.Default = true;
        showRows(0);
    });
    action("acRestore", tr("Restore to default"), [this] {
        // Nothing typed needs keeping, but m_cell must be reset before its row disappears.
        endEditing(false);
        m_edited = {};
        showRows(0);
    });
    return buttons << stretch;
}

void TSeLocationDlg::fill(int row, int column, TCell &cell) const
{
    if (row < firstEditable()) {
        cell = {.text = column == Place ? tr("<Default location>") : m_name, .style = u"gray_text"_s};
        return;
    }
    // value() gives an empty location for a row beyond the list, where an index would fail.
    const TLocation location = m_edited.Locations.value(row - firstEditable());
    // An empty name in the report column is shown as the place itself.
    cell.text = column == Place || location.Caption.isEmpty() ? location.Text : location.Caption;
    if (column == Place && Posicore::SeLocationInfo()->getState(m_engine, location.Text) != JXSEJobCmn::lsApplied) {
        cell.style = u"red"_s;
        cell.pictures = {zqStSkins::icon(u"main/warnings"_s)};
        cell.toolTip = tr("The search engine did not accept this location.");
    }
}

// Rebuilds the rows after their number has changed. The focus is clamped: if the last of four rows
// is deleted, 3 becomes 2. The actions are updated here as well, since an empty list gets no
// focused row.
void TSeLocationDlg::showRows(int focused)
{
    m_list->Clear();
    m_list->addRows(rowCount());
    if (rowCount())
        m_list->SetNodeFocused(m_list->Root()->children()[std::clamp(focused, 0, rowCount() - 1)]);
    updateActions();
}

void TSeLocationDlg::updateActions()
{
    m_edit->setEnabled(focusedRow() >= firstEditable());
    m_delete->setEnabled(focusedRow() >= 0);
    m_addDefault->setEnabled(!m_edited.Default);
}

void TSeLocationDlg::add()
{
    // Finishes the current cell first, which may remove an empty row, so that the new row's number
    // is right.
    endEditing(true);
    // The engine is set at once because samePlace() compares it. The row is still empty and
    // survives only if something is typed: endEditing() drops empty ones.
    m_edited.Locations += TLocation{.Engine = m_engine};
    showRows(rowCount() - 1);
    edit({rowCount() - 1, Place});
}

void TSeLocationDlg::remove()
{
    const int row = focusedRow();
    const QString question = tr("Do you really want to delete the default location?\nNote that you can add it again using the right-click menu.");
    if (row >= firstEditable()) {
        // Makes the emptied row the edited one, so endEditing() resets the editor, removes the row
        // and focuses its successor. Text still in the editor is discarded with it.
        m_cell = {row};
        location(row) = {};
        endEditing(false); // drops what is empty
    } else if (row == 0 && QMessageBox::question(this, tr("Confirmation"), question) == QMessageBox::Yes) {
        m_edited.Default = false;
        showRows(0);
    }
}

// ---- editing in place

void TSeLocationDlg::edit(Cell cell)
{
    // Turns down the default row and also -1, which focusedRow() returns if no row has the focus.
    if (cell.row < firstEditable())
        return;
    // The cell edited so far has to be stored before m_cell moves on, or its text would be lost.
    commit();
    m_cell = cell;
    m_list->SetNodeFocused(m_list->Root()->children()[cell.row]);
    m_editor->setText(cell.column == Place ? location(cell.row).Text : location(cell.row).Caption);
    m_editor->setAccessibleName(m_list->Items().columns()[cell.column].caption);
    m_editor->setGeometry(m_list->visualRect(m_list->Items().index(cell.row, cell.column)));
    m_editor->selectAll();
    m_editor->show();
    m_editor->setFocus();
}

// Copies the editor's text into m_edited but leaves the editor open; endEditing() closes it.
void TSeLocationDlg::commit()
{
    if (m_cell.row < 0)
        return;
    TLocation &edited = location(m_cell.row);
    const auto usualName = [&] { return edited.Text.isEmpty() ? QString() : u"%1 (%2)"_s.arg(m_name, edited.Text); };
    if (m_cell.column == ReportName) {
        edited.Caption = m_editor->text().trimmed();
    } else {
        // A name that the user hasn't changed mustn't go on speaking of the former place.
        const bool follows = edited.Caption.isEmpty() || edited.Caption == usualName();
        // The test above has to come first, as usualName() reads the text that is replaced here.
        // With engine X, "X (Paris)" becomes "X (Rome)" along with the place, while a name such as
        // "Home" stays. Clearing the place also clears a name that follows it, so the row can be
        // dropped.
        edited.Text = m_editor->text().simplified();
        if (follows)
            edited.Caption = usualName();
    }
    m_list->Items().update();
}

// With `keep` false, only the text in the open cell is lost; cells that were left earlier have
// been committed.
void TSeLocationDlg::endEditing(bool keep)
{
    if (m_cell.row < 0)
        return;
    if (keep)
        commit();
    // m_cell is reset before the focus moves: that causes a FocusOut, which calls this method
    // again, and the second call must find nothing to do.
    const int row = std::exchange(m_cell, {}).row;
    if (m_editor->hasFocus())
        m_list->setFocus();
    m_editor->hide();
    // A row with a name but no place remains for now; Locations() leaves it out of the result.
    if (m_edited.Locations.removeIf([](const TLocation &each) { return each.Text.isEmpty() && each.Caption.isEmpty(); }))
        showRows(row);
}

bool TSeLocationDlg::moveEditor(const QKeyEvent &key)
{
    const bool tab = key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab, plain = !m_editor->hasSelectedText() && !key.modifiers();
    int cells = 0;
    // The arrow keys leave a cell only from the end of its text and with nothing selected;
    // otherwise they move the cursor as usual.
    if (key.key() == Qt::Key_Tab || (key.key() == Qt::Key_Right && plain && m_editor->cursorPosition() == m_editor->text().size()))
        cells = 1;
    else if (key.key() == Qt::Key_Backtab || (key.key() == Qt::Key_Left && plain && m_editor->cursorPosition() == 0))
        cells = -1;
    else if (key.key() == Qt::Key_Up || key.key() == Qt::Key_Down)
        cells = key.key() == Qt::Key_Up ? -2 : 2;
    else
        return false;
    commit();
    // Cells are numbered row by row, two to a row. From the name in row 1, Tab gives 2 + 1 + 1 =
    // 4, the place in row 2; Up and Down step by 2 and keep the column. Past the last cell, Tab
    // and Down add a row if the current one has a place. Elsewhere beyond the edge, Tab ends the
    // editing and the arrows do nothing.
    const int target = 2 * m_cell.row + m_cell.column + cells;
    if (target >= 2 * firstEditable() && target < 2 * rowCount())
        edit({target / 2, target % 2});
    else if (cells > 0 && key.key() != Qt::Key_Right && !location(m_cell.row).Text.isEmpty())
        add();
    else if (tab)
        endEditing(true);
    return true;
}

bool TSeLocationDlg::eventFilter(QObject *watched, QEvent *event)
{
    if (watched == m_editor && event->type() == QEvent::KeyPress) {
        const auto &key = *static_cast<QKeyEvent *>(event);
        // Return, Enter and Escape are consumed below, so they end the editing and not the whole
        // dialog.
        if (key.key() != Qt::Key_Return && key.key() != Qt::Key_Enter && key.key() != Qt::Key_Escape)
            return moveEditor(key);
        endEditing(key.key() != Qt::Key_Escape);
        return true;
    }
    if (watched == m_editor && event->type() == QEvent::FocusOut) {
        // Opening a menu or switching to another window doesn't end the editing.
        const Qt::FocusReason reason = static_cast<QFocusEvent *>(event)->reason();
        if (reason != Qt::PopupFocusReason && reason != Qt::ActiveWindowFocusReason)
            endEditing(true);
    } else if (watched == m_list->viewport() && event->type() == QEvent::MouseButtonPress) {
        const auto &click = *static_cast<QMouseEvent *>(event);
        // A left click on the empty area adds a row.
        if (click.button() == Qt::LeftButton && !m_list->indexAt(click.pos()).isValid()) {
            add();
            return true;
        }
    }
    return TdlgSimple3::eventFilter(watched, event);
}

// Builds the result anew: rows without a place are left out, and of equal places the first one
// stays. HasResults is taken from the matching location at opening, so a changed place starts
// without results.
TEngineLocations TSeLocationDlg::Locations() const
{
    TEngineLocations result{.Default = m_edited.Default};
    for (TLocation each : m_edited.Locations) {
        if (each.Text.isEmpty() || samePlace(result.Locations, each))
            continue;
        const TLocation *const given = samePlace(m_given.Locations, each);
        result.Locations += {.Engine = m_engine, .Text = each.Text, .Caption = each.Caption.isEmpty() ? each.Text : each.Caption,
                             .HasResults = given && given->HasResults};
    }
    // An engine must keep at least one place, so the default returns when no other is left.
    result.Default |= result.Locations.isEmpty();
    return result;
}

void TSeLocationDlg::accept()
{
    // Text still in the editor must count before the places are compared. A place changed only in
    // case or spacing isn't lost, and no question is asked for it.
    endEditing(true);
    // A location that was renamed, or went with "Restore to default", leaves the report.
    const bool losesResults = std::ranges::any_of(m_given.Locations,
        [this](const TLocation &each) { return each.HasResults && !samePlace(m_edited.Locations, each); });
    const QString question = tr("If you delete locations, they will also be deleted from the report. The history for these locations will be "
                                "deleted as well.\n\nDelete the chosen location(s) anyway?");
    if (!losesResults || QMessageBox::question(this, tr("Confirmation"), question, QMessageBox::Ok | QMessageBox::Cancel, QMessageBox::Cancel) == QMessageBox::Ok)
        TdlgSimple3::accept();
}

} // namespace

// Changes `locations` only if it returns true.
bool EditSeLocations(int engine, TEngineLocations &locations)
{
    const auto info = JXSECmn::getSesInfo()->GetChild(engine);
    TSeLocationDlg dialog(engine, info->GetValue(0).toString(), info->GetValue(1).toString(), locations);
    if (!dialog.exec())
        return false;
    locations = dialog.Locations();
    return true;
}

} // namespace Posiframe

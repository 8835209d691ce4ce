/*
 * Shows the phrases of a profile as a checkable tree and lets the user add, import, mark, check
 * and delete them. The phrase list is the truth and the tree a view of it: each row carries the
 * index of its phrase, and a second list leads from the index back to the row. Deleted phrases
 * therefore stay in the list with another state, or the indices would shift. Changes are made in
 * the list first and then go through changed(), which brings rows, filter, counters and buttons up
 * to date and tells the owner.
 */
#include "JXSEPhrases/uPhraseFrame.h"
#include "JXSECmn/Pictures.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUTF/TextFiles.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QClipboard>
#include <QFileDialog>
#include <QMenu>
#include <QMessageBox>
#include <QRegularExpression>
#include <set>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using zqStSkins::icon;
using zqStSkinTree::TCell;
using zqStSkinTree::TTree;

namespace JXSEPhrases {

// The empty text for other data types makes confirmDeleting() skip its question.
static QString deleteWarning(const QString &dataType)
{
    if (dataType == u"keyword") {
        return tr("Warning! If you delete keywords from the profile, they will also be deleted from all other profiles of the current "
                  "Sorvane tool for the selected project; the history for these keywords will be deleted as well.\n\nIn order to exclude a "
                  "keyword from scanning SERPs and not to display it in the report, just uncheck it in the profile.\n\nDelete the chosen "
                  "keyword(s) anyway?");
    }
    if (dataType != u"competitor" && dataType != u"page")
        return {};
    return tr("Warning! If you delete %1 from the profile, they will also be deleted from all other profiles of the current Sorvane tool "
              "for the selected project; the history for these URLs will be deleted as well.\n\nIn order to exclude a URL from scanning "
              "SERPs and not to display it in the report, just uncheck it in the profile.\n\nDelete the chosen URL(s) anyway?")
        .arg(dataType == u"page" ? tr("URLs of the pages") : tr("competitors' URLs"));
}

// A button that triggers the action and follows its enabled state. Only changes are signalled, so
// it has to exist before updateControls() first disables an action.
static QPushButton *buttonOf(const char *name, QAction *action, const QString &text = {})
{
    QPushButton *const made = named(name, button(text.isEmpty() ? action->text() : text, [action] { action->trigger(); }));
    made->setIcon(action->icon());
    // Otherwise Enter in the surrounding dialog could press this button instead of the default
    // one.
    made->setAutoDefault(false);
    QObject::connect(action, &QAction::enabledChanged, made, &QWidget::setEnabled);
    return made;
}

TPhraseFrame::TPhraseFrame(TPhraseFrameConfig config)
    : m_config(std::move(config)), m_tree(named("Tree", new TTree)), m_importMenu(new QMenu(this)), m_checkMenu(new QMenu(this)),
      m_colors(new QMenu(tr("Check by colors"), this)), m_total(named("lbl_Total", new QLabel)), m_checked(named("lbl_Checked", new QLabel))
{
    buildTree();
    // The buttons below take their text, picture and click from the actions made here.
    buildMenus();
    m_check = named("btnCheck", menuButton(tr("Check"), m_checkMenu, u"main/select-all"_s));
    auto side = panel(fill(column({
        buttonOf("btnKeyAdd", m_add, m_config.AddText),
        named("btnKeyImport", menuButton(tr("Import from"), m_importMenu, u"main/import"_s)),
        buttonOf("btnKeyColor", m_edit, m_config.EditText),
        buttonOf("btnKeyDelete", m_delete),
        stretch,
    })));
    side->setMinimumWidth(200);
    auto below = row({m_check, buttonOf("btnUncheck", m_uncheckAll), space(8), m_total, space(8), m_checked, stretch});
    auto all = fill(row({grow(column({grow(m_tree), below})), side}));
    setLayout(all);
    setFocusProxy(m_tree);
    updateControls();
}

void TPhraseFrame::buildTree()
{
    std::vector<zqStSkinTree::TColumn> columns{{.caption = m_config.ColumName, .stretch = true, .fill = [this](const TNode &row, TCell &cell) {
        cell.text = m_config.Dialog.AreAddresses ? zqUTF::ReadableUrl(phrase(row).Text) : phrase(row).Text;
        if (const QIcon mark = JXSECmn::ImageToConfig(phrase(row).Mark); !mark.isNull())
            cell.pictures = {mark};
    }}};
    if (m_config.ShowDescription)
        columns.push_back({.caption = tr("Description"), .stretch = true, .fill = [this](const TNode &row, TCell &cell) { cell.text = phrase(row).Description; }});
    m_tree->setColumns(std::move(columns));
    m_tree->Items().OnNodeCompare = [this](const TNode &a, const TNode &b, int column) {
        // The first column sorts by mark before text, so a new mark can move a row.
        return column ? phrase(a).Description.localeAwareCompare(phrase(b).Description) : ComparePhrases(phrase(a), phrase(b));
    };
    m_tree->setChecks(true);
    m_tree->setIndentation(0);
    m_tree->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_tree->setEmptyText(m_config.EmptyText);
    m_tree->Sort(0);
    connect(m_tree, &TTree::OnEmptyLink, this, [this] { AddPhrasesByDialog(); });
    connect(m_tree, &TTree::OnNodeCheck, this, [this](TNode *row) { checkedByUser(*row); });
    connect(m_tree, &TTree::doubleClicked, this, &TPhraseFrame::editPhrases); // Enter belongs to the dialog around
    connect(m_tree, &TTree::OnNodeSelected, this, &TPhraseFrame::updateControls);
}

void TPhraseFrame::buildMenus()
{
    auto menu = new QMenu(this);
    const auto action = [&](const char *name, const QString &text, const QString &picture, auto &&act, const QKeySequence &keys = {}) {
        QAction *const added = named(name, menu->addAction(icon(picture), text, this, act));
        added->setShortcut(keys);
        // Together with adding the action to the tree, this makes the keys work only while the
        // tree has the focus; Delete in a text field next to it stays with that field.
        added->setShortcutContext(Qt::WidgetShortcut);
        if (!keys.isEmpty())
            m_tree->addAction(added);
        return added;
    };
    action("aCheckAll", tr("Check all"), u"main/mark-selected"_s, [this] {
        // With the filter on, only checked rows are shown and there would be nothing left to
        // check.
        SetCheckedOnly(false);
        check(shownRows());
    });
    m_checkSelected = action("aCheckSelected", tr("Check selected"), {}, [this] { check(m_tree->getSelected()); });
    m_checkPictures = action("aCheckImage", tr("Check pictures"), {},
        [this] { check(shownRows([](const TPhrase &each) { return each.Mark >= FirstPictureMark; })); });
    menu->addMenu(m_colors);
    // Filled on opening, as the colours in use change with each edit.
    connect(m_colors, &QMenu::aboutToShow, this, &TPhraseFrame::fillColors);
    // Copies the entries made so far, so only the checking ones get into the button's menu. What
    // is to appear there must be added above this line.
    m_checkMenu->addActions(menu->actions());
    m_uncheckAll = action("aUnCheckAll", tr("Uncheck all"), u"main/deselect-all"_s, &TPhraseFrame::uncheckAll);
    menu->addSeparator();
    m_add = action("aAdd", tr("Add"), u"main/add2"_s, [this] { AddPhrasesByDialog(); }, Qt::Key_Insert);
    m_edit = action("aEdit", tr("Colors"), u"main/color"_s, &TPhraseFrame::editPhrases, Qt::CTRL | Qt::Key_Return);
    m_delete = action("aDelete", tr("Delete"), u"main/delete2"_s, &TPhraseFrame::deletePhrases, QKeySequence::Delete);
    menu->addSeparator();
    action("aSelectAll", tr("Select all"), {}, [this] { m_tree->selectAll(); }, QKeySequence::SelectAll);
    action("aDeSelectAll", tr("Deselect all"), {}, [this] { m_tree->clearSelection(); });
    m_tree->setNodePopupMenu(menu);

    named("acImportFromFile", m_importMenu->addAction(icon(u"main/import_from_file"_s), tr("Text file"), this, &TPhraseFrame::importFile));
    QAction *const paste = named("acPasteClipboard", m_importMenu->addAction(icon(u"main/import_from_clipboard"_s), tr("Clipboard"), this,
        [this] { importLines(QApplication::clipboard()->text()); }));
    // The clipboard can change at any time through other programs, so it is looked at whenever the
    // menu opens.
    connect(m_importMenu, &QMenu::aboutToShow, paste, [paste] { paste->setEnabled(!QApplication::clipboard()->text().trimmed().isEmpty()); });
    if (m_config.AdvancedImport) {
        m_importMenu->addSeparator();
        named("acImportPhrases", m_importMenu->addAction(icon(u"main/list-manager/import_advanced"_s), tr("Advanced import..."), this,
            [this] { AddPhrases(m_config.AdvancedImport()); }));
    }
}

void TPhraseFrame::AddImport(const QIcon &picture, const QString &text, const std::function<void()> &import)
{
    auto action = new QAction(picture, text, this);
    connect(action, &QAction::triggered, this, import);
    // Goes to the top, so the import added last stands first. The menu is never empty here,
    // because buildMenus() has put in at least two entries.
    m_importMenu->insertAction(m_importMenu->actions().first(), action);
}

void TPhraseFrame::fillColors()
{
    // The set drops doubles and sorts: marks 3, 0, 3 and 257 give entries for 0 and 3, as 257 is a
    // picture.
    std::set<int> colors;
    for (const TPhrase &each : std::as_const(m_phrases)) {
        if (each.IsActive() && each.Mark != NoMark && each.Mark < FirstPictureMark)
            colors.insert(each.Mark);
    }
    m_colors->clear();
    for (const int color : colors) {
        m_colors->addAction(JXSECmn::ImageToConfig(color), tr("Color"), this,
            [this, color] { check(shownRows([color](const TPhrase &each) { return each.Mark == color; })); });
    }
}

// Without a condition all shown rows are returned; rows hidden by the filter never are.
TPhraseFrame::Nodes TPhraseFrame::shownRows(const std::function<bool(const TPhrase &)> &fits)
{
    Nodes rows;
    std::ranges::copy_if(m_tree->Root()->shown(), std::back_inserter(rows), [&](const TNode *row) { return !fits || fits(phrase(*row)); });
    return rows;
}

// The row that gets the focus when these go: the one behind the last of them, else the nearest before.
zqStSkinTree::TNode *TPhraseFrame::neighbour(const Nodes &leaving)
{
    // `leaving` must not be empty, as its last row is looked up below. Of the rows A, B, C and D,
    // removing B and C gives D, and removing C and D gives B; if all go, the result is null.
    const QSet<TNode *> gone(leaving.begin(), leaving.end());
    TNode *found = nullptr;
    bool passed = false;
    for (TNode *row : m_tree->Root()->shown()) {
        if (!gone.contains(row))
            found = row;
        if (passed && found == row)
            break;
        passed = passed || row == leaving.back();
    }
    return found;
}

// ---- changes

void TPhraseFrame::SetPhrases(const TPhrases &phrases)
{
    // Rows and their list go first, because their indices belong to the old phrases.
    m_tree->Clear();
    m_rows.clear();
    m_phrases = phrases;
    showRows();
    int checked = 0;
    for (const TNode *row : m_tree->Root()->children()) {
        // The count runs on past the limit: with a limit of 2 and three checked, the third loses
        // its check and the count of 3 makes changed() report it. The rows exist already through
        // showRows(), and changed() corrects their boxes.
        if (phrase(*row).Checked && ++checked > m_config.MaxCheckCount)
            phrase(*row).Checked = false;
    }
    changed(checked <= m_config.MaxCheckCount);
}

// The way in for phrases from the dialog and from imports: tidies the texts, drops empty ones,
// shows the rest to OnPhrase and merges them. The merge only appends or overwrites in place, so
// existing rows keep their phrases.
void TPhraseFrame::AddPhrases(TPhrases phrases)
{
    static const QRegularExpression blanks(u"[ \\t\\xA0]+"_s); // simplified() would take the wide blank of Japanese, too
    for (TPhrase &each : phrases) {
        const QString text = each.Text.trimmed().replace(blanks, u" "_s);
        each.Text = m_config.Dialog.Normalize ? m_config.Dialog.Normalize(text) : text;
    }
    phrases.removeIf([](const TPhrase &each) { return each.Text.isEmpty(); });
    if (m_config.OnPhrase)
        m_config.OnPhrase(phrases);
    if (!phrases.isEmpty())
        changed(MergePhrases(m_phrases, phrases, m_config.MaxCheckCount, m_config.Dialog.AreAddresses));
}

bool TPhraseFrame::HasTyped() const
{
    return std::ranges::count_if(m_phrases, [](const TPhrase &each) { return each.State == TPhrase::Added && each.Checked; }) > 1;
}

void TPhraseFrame::AddPhrasesByDialog(const std::function<void(TPhraseEditForm &)> &prepare)
{
    TPhraseEditConfig config = m_config.Dialog;
    // `prepare` usually calls AddLines(), which needs the page with many lines even if the frame
    // is set up for single phrases.
    config.MultiEdit |= bool(prepare);
    TPhraseEditForm dialog(config);
    if (prepare)
        prepare(dialog);
    if (dialog.exec())
        AddPhrases(dialog.Phrases());
}

void TPhraseFrame::importLines(const QString &lines)
{
    // The lines go through the dialog, so the user can look them over before they join the list.
    AddPhrasesByDialog([&](TPhraseEditForm &dialog) { dialog.AddLines(lines); });
}

void TPhraseFrame::importFile()
{
    const QString file = QFileDialog::getOpenFileName(this, tr("Open"), platform::dialogStart(), tr("Text files (*.txt *.csv)") + u";;"_s + tr("All files (*)"));
    if (file.isEmpty())
        return;
    importLines(zqUTF::TextOfFile(platform::readFile(file)));
}

void TPhraseFrame::editPhrases()
{
    Nodes rows = m_tree->getSelected();
    // The dialog for one phrase can show only one, so the focused row is taken, however many are
    // selected.
    if (TNode *focused = m_tree->GetNodeFocused(); focused && !m_config.Dialog.MultiEdit)
        rows = {focused};
    if (rows.empty())
        return;
    TPhrases edited;
    for (const TNode *row : rows)
        edited += phrase(*row);
    TPhraseEditConfig config = m_config.Dialog;
    config.Header = m_config.EditHeader;
    // An empty info text also hides its label in the dialog.
    config.Info.clear();
    TPhraseEditForm dialog(config, edited);
    if (!dialog.exec())
        return;
    for (qsizetype i = 0; i < dialog.Phrases().size(); ++i) {
        // Row and result share the index, since the dialog returns edited phrases in the order it
        // got them.
        TPhrase &each = phrase(*rows[i]) = dialog.Phrases()[i];
        // Only a stored phrase that differs becomes Changed; an added one stays Added, as it has
        // yet to be stored.
        if (each.State == TPhrase::Stored && each != edited[i])
            each.State = TPhrase::Changed;
    }
    // Marks and descriptions take part in the order, so the rows are sorted again by the current
    // columns.
    m_tree->Items().Sort(m_tree->Items().sorts());
    changed();
}

bool TPhraseFrame::confirmDeleting(const Nodes &rows)
{
    const QString warning = deleteWarning(m_config.DataType);
    const QString key = zqBase::RegSorvaneRoot() + u'\\' + m_config.PluginName + u"\\Profiles"_s;
    // The answer is kept for each data type and project: keywords of project 7 use
    // Confirm_Remove_keyword_7. Without an entry the default `true` makes it ask.
    const QString name = u"Confirm_Remove_%1_%2"_s.arg(m_config.DataType).arg(m_config.ProjectId);
    if (warning.isEmpty() || !platform::Registry::value(key, name, true).toBool())
        return true;
    QStringList texts; // more may be selected than is in view
    for (const TNode *row : rows)
        texts += phrase(*row).Text;
    QMessageBox box(QMessageBox::Warning, tr("Confirm"), zqdlgs::Naming(warning, texts), QMessageBox::Ok | QMessageBox::Cancel, this);
    box.setDefaultButton(QMessageBox::Cancel); // years of positions would go with an Enter
    box.setCheckBox(new QCheckBox(tr("Do not ask me again")));
    if (box.exec() != QMessageBox::Ok)
        return false;
    // Reached only after OK, so a ticked box together with Cancel isn't remembered.
    if (box.checkBox()->isChecked())
        platform::remember(key, name, false);
    return true;
}

void TPhraseFrame::deletePhrases()
{
    const Nodes rows = m_tree->getSelected();
    // Those that were never stored have neither a history nor other profiles.
    const bool stored = std::ranges::any_of(rows, [this](const TNode *row) { return phrase(*row).State != TPhrase::Added; });
    if (rows.empty() || (stored && !confirmDeleting(rows)))
        return;
    // Has to be found while the rows are still in the tree.
    TNode *const next = neighbour(rows);
    for (const TNode *row : rows) {
        TPhrase &each = phrase(*row);
        // An added phrase is dropped, as there is nothing stored to delete, and merging never
        // finds it again; a deleted one can be revived with its Id.
        each.State = each.State == TPhrase::Added ? TPhrase::Dropped : TPhrase::Deleted;
        each.Checked = false;
        each.Mark = NoMark;
        // The empty place lets showRows() make a new row if the phrase comes back. It must be
        // cleared before Remove, while the row can still be read.
        m_rows[row->data] = nullptr;
    }
    m_tree->Items().Remove(rows);
    if (next)
        m_tree->SetNodeFocused(next);
    changed();
}

void TPhraseFrame::check(const Nodes &rows)
{
    int checked = CheckedCount();
    for (const TNode *row : rows) {
        if (!phrase(*row).Checked)
            phrase(*row).Checked = ++checked <= m_config.MaxCheckCount;
    }
    changed(checked <= m_config.MaxCheckCount);
}

void TPhraseFrame::uncheckAll()
{
    // Goes through the whole list, hidden rows included. With none checked, changed() also ends
    // the filter on checked ones.
    for (TPhrase &each : m_phrases)
        each.Checked = false;
    changed();
}

// Carries a click on a check box over to the phrases. The tree has already switched the box, so
// the row tells what is wanted, and the phrases still hold the state before. The phrases are set
// at once, the view only later from the event queue.
void TPhraseFrame::checkedByUser(TNode &row)
{
    const bool wanted = row.check() == Qt::Checked;
    int checked = CheckedCount();
    for (const TNode *each : m_tree->checkedWith(&row)) {
        // When unchecking, the count isn't raised, so the limit is never reported.
        if (bool &is = phrase(*each).Checked; is != wanted)
            is = wanted && ++checked <= m_config.MaxCheckCount;
    }
    // Rows may vanish, and the tree hasn't done with the click.
    QMetaObject::invokeMethod(this, [this, allowed = checked <= m_config.MaxCheckCount] {
        const Nodes leaving = m_checkedOnly ? shownRows([](const TPhrase &each) { return !each.Checked; }) : Nodes();
        // The focus moves on before changed() filters these rows out, or it would be lost with
        // them.
        if (TNode *const next = leaving.empty() ? nullptr : neighbour(leaving))
            m_tree->SetNodeFocused(next);
        // Several clicks may queue several calls; the first clears the flag and refreshes for all
        // of them, and the later ones return. A call that met the limit goes on regardless, so
        // that it is reported and the refused box is cleared.
        if (!std::exchange(m_checksWaiting, false) && allowed)
            return;
        changed(allowed);
    }, Qt::QueuedConnection);
    m_checksWaiting = true;
}

void TPhraseFrame::SetCheckedOnly(bool only)
{
    // Does nothing when the setting stays the same, which spares the owner an OnChange without a
    // change.
    if (std::exchange(m_checkedOnly, only) != only)
        changed();
}

void TPhraseFrame::showRows()
{
    const TTree::TUpdate update(*m_tree);
    // New places are null, which marks phrases that have no row yet; existing rows are kept, and
    // with them selection and focus.
    m_rows.resize(m_phrases.size());
    for (qsizetype i = 0; i < m_phrases.size(); ++i) {
        if (!m_phrases[i].IsActive())
            continue;
        if (!m_rows[i])
            m_rows[i] = m_tree->add({}, i);
        // Also takes back a tick that the user set but the limit refused.
        m_rows[i]->setCheck(m_phrases[i].Checked ? Qt::Checked : Qt::Unchecked);
    }
}

// Every change of the list ends here. `withinLimit` is false when the limit kept a phrase
// unchecked. Rows come before the filter, which reads their phrases, and the owner is called last,
// when list and view agree again.
void TPhraseFrame::changed(bool withinLimit)
{
    // Filtering on checked phrases would leave an empty tree once none is checked, so the filter
    // switches itself off.
    m_checkedOnly = m_checkedOnly && CheckedCount();
    showRows();
    m_tree->Items().setFilter([this](const TNode &row) { return !m_checkedOnly || phrase(row).Checked; });
    m_tree->Items().update();
    // Gives the keyboard a row to start from after the first phrases arrive or the focused row is
    // gone.
    if (const auto shown = m_tree->Root()->shown(); !m_tree->GetNodeFocused() && !shown.empty())
        m_tree->SetNodeFocused(shown.front());
    updateControls();
    if (OnChange)
        OnChange();
    if (!withinLimit && OnLimit)
        OnLimit();
}

void TPhraseFrame::updateControls()
{
    int total = 0;
    bool colors = false, pictures = false;
    for (const TPhrase &each : std::as_const(m_phrases)) {
        // Deleted and dropped phrases are still in the list and must not count.
        total += each.IsActive();
        if (each.IsActive() && each.Mark != NoMark)
            (each.Mark < FirstPictureMark ? colors : pictures) = true;
    }
    m_total->setText(tr("Total: %1").arg(total));
    m_checked->setText(tr("Checked: %1").arg(CheckedCount()));
    m_check->setEnabled(total);
    m_uncheckAll->setEnabled(total);
    m_colors->menuAction()->setEnabled(colors);
    m_checkPictures->setEnabled(pictures);
    // The buttons at the side follow through enabledChanged.
    for (QAction *action : {m_edit, m_delete, m_checkSelected})
        action->setEnabled(m_tree->selectionModel()->hasSelection());
}

} // namespace JXSEPhrases

/*
 * Two modal dialogs for narrowing the history: one checks search engines, keywords or pages, the
 * other picks a range of dates. The functions at the end run them on copies and write the result
 * back only when the user accepts. In the filter dialog one tree serves three tabs: TabIndex
 * chooses the filter that current() returns, showTab refills the tree from it, and changes to the
 * checks end in checkToLabel, which brings labels, check box and visible rows up to date.
 */
#include "Posicore/history/HistoryFilterDialogs.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace Posicore {
namespace {

// Rows hold only an id; name and check mark are looked up in the current filter when a cell is
// filled. The view is a reference, so the chosen tab is remembered even after Cancel.
class TCustomPhraseDlg : public zqdlgs::TdlgSimple3
{
public:
    TCustomPhraseDlg(const THistoryFilters &filters, TCustomPhraseView &view)
        : TdlgSimple3(tr("Select search engines, pages or keywords you want to filter history for:"), {}, 4015), Edited(filters), m_view(view)
    {
        setWindowTitle(tr("Edit custom filter"));
        // TabIndex is used as an index into Edited, so a value out of range must be replaced
        // before anything calls current().
        if (m_view.TabIndex < hdEngines || m_view.TabIndex > hdPages)
            m_view.TabIndex = hdEngines;
        // The tabs must stand in the order of the hd constants, since the tab number is the index
        // of the filter.
        ViewSwitch *tabs = named("Tab", viewSwitch({tr("SEs"), tr("Keywords"), tr("Pages")}));
        tabs->setCurrent(m_view.TabIndex);
        m_tree->setHeaderHidden(true);
        m_tree->setIndentation(0);
        m_tree->setColumns({{.stretch = true, .fill = [this](const TNode &row, TCell &cell) {
            cell.text = current().Names.value(int(row.data));
            cell.check = current().Checked.contains(int(row.data)) ? Qt::Checked : Qt::Unchecked;
        }}});
        m_tree->Sort(0);
        setContent(column({row({tabs, stretch}), grow(m_tree),
            row({named("btnCheckAll", link(tr("Check all"), [this] { checkAll(true); })),
                named("btnUncheckAll", link(tr("Uncheck all"), [this] { checkAll(false); })), stretch, m_total, space(12), m_checked})}), {m_only});
        setMinimumSize(400, 300);
        resize(620, 480);

        connect(tabs, &ViewSwitch::changed, this, [this](int tab) { showTab(tab); });
        connect(m_only, &QCheckBox::clicked, this, [this] { checkToLabel(); });
        connect(m_tree, &TTree::OnCellCheck, this, [this](TNode *row, int, bool checked) {
            if (checked)
                current().Checked += int(row->data);
            else
                current().Checked -= int(row->data);
            checkToLabel();
        });
        showTab(m_view.TabIndex);
    }

    THistoryFilters Edited;

private:
    THistoryFilter &current() { return Edited[m_view.TabIndex]; }

    void showTab(int tab)
    {
        const TTree::TUpdate update(*m_tree);
        // Clear before TabIndex changes, or rows of the old tab would look up their ids in the new
        // filter.
        m_tree->Clear();
        m_view.TabIndex = tab;
        for (const int id : current().Names.keys())
            m_tree->add({}, id);
        m_total->setText(tr("Total: %1").arg(current().Names.size()));
        checkToLabel();
    }

    void checkAll(bool checked)
    {
        // Takes in all names of the tab, also those hidden by "Show checked only".
        current().Checked = checked ? QSet<int>(current().Names.keyBegin(), current().Names.keyEnd()) : QSet<int>();
        checkToLabel();
    }

    void checkToLabel()
    {
        const qsizetype count = current().Checked.size();
        m_checked->setText(tr("Checked: %1").arg(count));
        m_only->setEnabled(count > 0);
        // With nothing checked, showing only checked rows would leave an empty list, so the box is
        // switched off before the filter is set.
        if (count == 0)
            m_only->setChecked(false);
        m_tree->Items().setFilter([this](const TNode &row) { return !m_view.CheckedOnly || current().Checked.contains(int(row.data)); });
        m_tree->repaintCells();
    }

    // Must be declared before m_only, whose initialiser reads it.
    TCustomPhraseView &m_view;
    TTree *const m_tree = named("Tree", new TTree);
    QLabel *const m_total = named("lblTotal", new QLabel), *const m_checked = named("lblChecked", new QLabel);
    QCheckBox *const m_only = named("cbCheckedOnly", editor(m_view.CheckedOnly, tr("Show checked only")));
};

// The editors work directly on From and To, which the caller reads afterwards. From may end up
// later than To; EditTimeRange sorts them.
class TCustomDtDlg : public zqdlgs::TdlgSimple3
{
public:
    TCustomDtDlg(QDate earliest, QDate from, QDate to)
        : TdlgSimple3(tr("Choose the time range to filter advanced history:"), {}), From(from), To(to)
    {
        setWindowTitle(tr("Time range"));
        QDateEdit *first = named("edDate1", editor(From)), *last = named("edDate2", editor(To));
        first->setDateRange(earliest, QDate::currentDate());
        last->setDateRange(earliest, QDate::currentDate());
        setContent(form({{tr("&From"), first}, {tr("&To"), last}}));
    }

    QDate From, To;
};

} // namespace

bool EditCustomFilter(QWidget *owner, THistoryFilters &filters, TCustomPhraseView &view)
{
    TCustomPhraseDlg dialog(filters, view);
    // Passing the flags keeps the dialog a window of its own; setParent with the owner alone would
    // embed it.
    dialog.setParent(owner, dialog.windowFlags());
    if (dialog.exec() != QDialog::Accepted)
        return false;
    filters = dialog.Edited;
    return true;
}

// An invalid `to` stands for an open end, both on the way in and on the way out.
bool EditTimeRange(QWidget *owner, QDate earliest, QDate &from, QDate &to)
{
    const QDate today = QDate::currentDate();
    // Keeps earliest no later than today, as std::clamp requires. An invalid `from` compares below
    // valid dates and so becomes earliest.
    earliest = earliest.isValid() ? qMin(earliest, today) : today;
    TCustomDtDlg dialog(earliest, std::clamp(from, earliest, today), to.isValid() ? std::clamp(to, earliest, today) : today);
    dialog.setParent(owner, dialog.windowFlags());
    if (dialog.exec() != QDialog::Accepted)
        return false;
    // Puts the dates in order: 20 May to 3 May becomes 3 May to 20 May.
    std::tie(from, to) = std::minmax(dialog.From, dialog.To);
    // An end of today is handed back as open, so the range goes on growing with the days.
    if (to == today)
        to = {};
    return true;
}

} // namespace Posicore

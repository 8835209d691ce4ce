/*
 * Lets the user reorder and hide the columns of a report's tree. The dialog works on a copy of the
 * columns, listed in display order, and the report's header is touched only in accept(), so
 * cancelling changes nothing. Each row carries its place in that copy, which is why the rows are
 * rebuilt after a move. The first column is fixed: it stays in front and visible.
 */
#include "JXSEBaseDlg/ColumnOrder.h"
#include "zqStSkinTree/TreeCtrl.h"

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace JXSEBaseDlg {

TClmnOrderDlg::TClmnOrderDlg(TTree &report)
    : TdlgSimple3(tr("Column order"),
          tr("Organize the priority order of the columns in the report or uncheck unnecessary ones to remove them from the report.")),
      m_report(report), m_list(named("Tree", new TTree)),
      m_up(named("btnUp", hinted("Ctrl+Up", zqStSkinCtrls::button(tr("Move &up"), [this] { move(-1); })))),
      m_down(named("btnDown", hinted("Ctrl+Down", zqStSkinCtrls::button(tr("Move &down"), [this] { move(1); }))))
{
    setWindowTitle(tr("Column order"));
    const TCustomHeader &header = report.Header();
    for (int place = 0; place < header.count(); ++place) {
        // Places run in display order, while captions are stored by logical index, which a moved
        // column keeps.
        const int index = header.logicalIndex(place);
        m_columns.append({index, report.Items().columns()[size_t(index)].caption, !header.isSectionHidden(index)});
    }
    m_list->setColumns({{.caption = tr("Show in report"), .stretch = true}});
    m_list->Header().setSorted(false);
    m_list->setChecks(true);
    connect(m_list, &TTree::OnNodeCheck, this, [this](TNode *row) {
        // Unchecking the first column is undone at once.
        if (row->data == 0)
            row->setCheck(Qt::Checked);
        m_columns[row->data].Visible = row->check() == Qt::Checked;
    });
    connect(m_list, &TTree::OnNodeFocus, this, [this] {
        // Place 1 can't move up, as it would take the place of the fixed column.
        m_up->setEnabled(place() > 1);
        m_down->setEnabled(place() > 0 && place() < m_columns.size() - 1);
    });
    m_up->setShortcut(Qt::CTRL | Qt::Key_Up);
    m_down->setShortcut(Qt::CTRL | Qt::Key_Down);
    auto all = named("btnCheckAll", zqStSkinCtrls::button(tr("Check &all"), [this] {
        for (TColumnInfo &column : m_columns)
            column.Visible = true;
        // The focused place is read before fill() clears the rows.
        fill(place());
    }));
    setContent(row({grow(m_list), column({m_up, m_down, space(8), all, stretch})}));
    resize(480, 440);
    fill(1);
}

int TClmnOrderDlg::place() const
{
    const TNode *focused = m_list->GetNodeFocused();
    // No focus counts as place 0, from which nothing can be moved.
    return focused ? int(focused->data) : 0;
}

void TClmnOrderDlg::fill(int focused)
{
    m_list->Clear();
    for (int place = 0; place < m_columns.size(); ++place) {
        TNode *row = m_list->add({TCell{.text = m_columns[place].Caption, .style = place ? "" : "gray_text"}}, place);
        row->setCheck(m_columns[place].Visible ? Qt::Checked : Qt::Unchecked);
        if (place == focused)
            m_list->SetNodeFocused(row);
    }
    m_list->setFocus();
}

void TClmnOrderDlg::move(int step)
{
    const int from = place(), to = from + step;
    // With four columns, a step down from 3 gives 4 and a step up from 1 gives 0; both are
    // refused.
    if (from < 1 || to < 1 || to >= m_columns.size())
        return;
    m_columns.swapItemsAt(from, to);
    fill(to);
}

void TClmnOrderDlg::accept()
{
    std::vector<TCustomHeader::TPlace> places;
    // The position in the vector is the new place. Columns 0, 1, 2 with the last moved up are
    // passed as 0, 2, 1.
    for (const TColumnInfo &column : m_columns)
        places.push_back({.column = column.Index, .width = 0, .visible = column.Visible});
    m_report.Header().arrange(places);
    Q_EMIT m_report.Header().Adjusted();
    TdlgSimple3::accept();
}

} // namespace JXSEBaseDlg

/*
 * Sets up tables and columns in a uniform way and tallies changes for the summary. Column calls
 * work on a current column, which Add() or Locate() selects, so the order of calls matters.
 */
#include "JXSEBaseDlg/Tables.h"

using namespace JXSEDlg;
using namespace zqTreeTable;

namespace JXSEBaseDlg {

Ref<ITreeTable> NewTable(const QString &layoutKey)
{
    const auto table = TreeTable();
    table->SetLayout(layoutKey);
    table->Columns().SetLocalize(true);
    return table;
}

void AddColumn(ITreeTable &table, int id, const QString &caption, int width, Qt::Alignment align)
{
    ITreeColum &columns = table.Columns();
    columns.Add(id);
    columns.SetCaption(caption);
    columns.SetWidth(width);
    // Count() already includes the new column, so the third one gets order 3 and comes last.
    columns.SetOrder(columns.Count());
    columns.SetAlign(align);
}

void AddDrawnColumn(ITreeTable &table, int id, const QString &caption, int width, const TDraw &draw, Qt::Alignment align, int level)
{
    AddColumn(table, id, caption, width, align);
    table.SetDraw(level, id, draw);
}

bool IsVisible(ITreeTable &table, int column)
{
    // Locate() must come first, as Visible() takes no id; it also moves the current column.
    return table.Columns().Locate(column) && table.Columns().Visible();
}

// A comparison adds 1 or 0. Other images change nothing, and UpDown, Changed and NotFound aren't
// counted here.
void Count(JXSEIntf::TChangeSummary &summary, TChangeImage change)
{
    summary.Found += change == ciFound;
    summary.Added += change == ciAdded;
    summary.Removed += change == ciRemoved;
    summary.Up += change == ciUp;
    summary.Down += change == ciDown;
}

} // namespace JXSEBaseDlg

/*
 * Shows one report table as a tree whose nodes carry no more than the index of their row; texts,
 * links and colours come from the stored copy of the table when a cell is filled. Showing a report
 * first saves the column layout of the one before, then takes over the new table, builds columns
 * and finally nodes, so the indices fit the table. Links and time steps run through one place,
 * which hands them to the owner's callbacks or the browser. Painting adds a bar beside the
 * figures, scaled to the largest one of the column.
 */
#include "Pomvia/ReportTree.h"
#include "jxaddctl/ColorUnit.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqUtils/Csv.h"
#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QPainter>
#include <QScrollBar>
#include <QTextDocument>

using namespace Statcore;
using namespace zqStSkinTree;

namespace Pomvia {
namespace {

// Also tells follow() that a time step was meant, since a report link or web address arrives there
// as itself.
const QString OwnLink = QStringLiteral("pomvia:"); // what the tree doesn't open by itself

} // namespace

TReportTree::TReportTree(TStatDataModule &data, int number) : m_data(data), m_number(number)
{
    setAccessibleName(number == 1 ? tr("Report table") : tr("Second report table"));
    setFrameShape(NoFrame);
    Header().setSortKeys(1);
    // Keeps the summary row at the bottom in both directions. With 10 data rows it has index 10:
    // compared with row 3, last is 1, and for a descending order -1 is returned, which that order
    // turns round again.
    Items().OnNodeCompare = [this](const TNode &a, const TNode &b, int column) {
        const int last = m_table.HasSummary() ? (a.data == m_table.DataRowCount()) - (b.data == m_table.DataRowCount()) : 0;
        return !last ? m_table.Compare(int(a.data), int(b.data), column) : Items().sortOf(column) == stDesc ? -last : last;
    };
    setContextMenuPolicy(Qt::ActionsContextMenu);
    QAction *copying = addAction(tr("Copy to clipboard"), QKeySequence::Copy, this, [this] { copy(); });
    // With Qt's default window context, two trees in one window would both claim the copy key, and
    // Qt triggers neither of two ambiguous shortcuts.
    copying->setShortcutContext(Qt::WidgetShortcut);
    addAction(tr("Reset order to default"), this, [this] { OnResetOrder(); });

    connect(this, &TTree::OnNodeActiveExecute, this, [this](TNode *node, int column) { follow(int(node->data), column); });
    connect(this, &TTree::activated, this, [this](const QModelIndex &index) {
        if (QGuiApplication::mouseButtons()) // a double click has followed the link with its first half
            return;
        const int row = int(Items().node(index)->data);
        // The keyboard opens a row rather than a cell, so the first column with a link wins.
        for (int column = 0; column < m_table.Columns.size(); ++column) {
            if (!linkOf(row, column).isEmpty())
                return follow(row, column);
        }
    });
}

void TReportTree::Show(const TOneReport &report, const TReportTable &table, bool keepScrolled)
{
    // Has to come before m_table is replaced: it stores the widths under the old columns' keys and
    // removes the nodes, whose indices belong to the old rows.
    Forget();
    m_table = table;
    m_figureWidths.clear();
    const TColumnSizes sizes = m_data.GetColumnSize(report.Id, m_number);
    std::vector<TColumn> columns;
    std::vector<TSort> sorts;
    for (int index = 0; const TTableColumn &column : table.Columns) {
        // A key that was never stored reads as 0. Widths up to 15 count as unset and give way to
        // the column's own.
        const int width = sizes.value("Width_" + column.Key).toInt(), sort = sizes.value("Sort_" + column.Key).toInt();
        const bool isFigure = column.Series >= 0;
        columns.push_back({.caption = column.Caption, .width = width > 15 ? width : column.Width, .align = isFigure ? Qt::AlignRight : Qt::AlignLeft,
            .fill = [this, index](const TNode &row, TCell &cell) { fill(int(row.data), index, cell); }, .descendingFirst = m_number == 1});
        // Assigned, not appended: the header sorts by one key, so the last column with a stored
        // order counts.
        if (report.CanSort[size_t(m_number - 1)] && (sort == stASC || sort == stDesc))
            sorts = {{index, TSortType(sort)}};
        // As a double, a count would be measured with two decimals it is never shown with, and the
        // bars would lose that room.
        const QVariant largest = column.Type == TPacketField::Integer ? QVariant(qint64(column.Largest)) : column.Largest;
        m_figureWidths += fontMetrics().horizontalAdvance(CellText(largest));
        ++index;
    }
    setColumns(std::move(columns));
    Header().setSorted(report.CanSort[size_t(m_number - 1)]);
    showRows(sorts);
    m_report = report.Id;
    if (keepScrolled) {
        // The scroll bars get their new ranges with the layout, which Qt delays. Without this call
        // the old position would be cut to an outdated range.
        executeDelayedItemsLayout();
        horizontalScrollBar()->setValue(m_scrolled.x());
        verticalScrollBar()->setValue(m_scrolled.y());
    }
}

// Adds the nodes in the table's own order with sorting switched off and sorts afterwards, so an
// empty list brings back the order of the service.
void TReportTree::showRows(const std::vector<TSort> &sorts)
{
    Clear();
    Items().Sort({});
    {
        const TUpdate update(*this);
        TNode *group = nullptr;
        for (qintptr index = 0; const TTableRow &row : std::as_const(m_table.Rows)) {
            // A row with a group goes beneath the latest bold row, which therefore must precede
            // it. With rows 0 and 3 bold, rows 1 and 2 lie beneath 0, and row 4 beneath 3.
            TNode *node = (row.Group >= 0 ? group : Root())->add({}, index++);
            if (row.Bold)
                (group = node)->setOpen(true);
        }
    }
    setRootIsDecorated(Root()->hasGroups());
    Items().Sort(sorts);
    Header().viewport()->update();
}

void TReportTree::Forget()
{
    // Emptied at once, so a second call stores nothing and can't overwrite the layout with that of
    // a cleared tree.
    const auto report = std::exchange(m_report, {});
    if (!report)
        return;
    TColumnSizes sizes;
    for (int index = 0; const TTableColumn &column : std::as_const(m_table.Columns)) {
        sizes.insert("Width_" + column.Key, QString::number(columnWidth(index)));
        sizes.insert("Sort_" + column.Key, QString::number(Items().sortOf(index++)));
    }
    // Read before Clear(), which takes away the rows that the position refers to.
    m_scrolled = {horizontalScrollBar()->value(), verticalScrollBar()->value()};
    Clear();
    m_data.SetColumnSize(*report, m_number, sizes);
}

// Empty for what can't be followed. Addresses come from strangers.
QString TReportTree::linkOf(int row, int column) const
{
    if (column == 0 && m_table.Opens && m_table.Rows[row].RowKind == TTableRow::TimeStep)
        return OwnLink;
    const QString &link = m_table.Rows[row].Cells[column].Link;
    // A report link holds parameters for OnReportLink and passes as it is; a web address that
    // isWebUrl refuses leaves the cell as plain text.
    return m_table.Columns[column].Links == TTableColumn::ReportLinks || platform::isWebUrl(link) ? link : QString();
}

void TReportTree::fill(int rowIndex, int columnIndex, TCell &cell) const
{
    const TTableRow &row = m_table.Rows[rowIndex];
    const TTableColumn &column = m_table.Columns[columnIndex];
    const TTableCell &own = row.Cells[columnIndex];
    cell.text = CellText(own.Value);
    // Rounded like the text: 12.3456 becomes 12.35. A blank stays invalid instead of turning into
    // 0.
    cell.value = column.Type == TPacketField::Float && own.Value.isValid() ? std::round(own.Value.toDouble() * 100) / 100 : own.Value;
    QString hint = own.Hint;
    if (!linkOf(rowIndex, columnIndex).isEmpty()) {
        // The real address stays out of the cell, so that a click ends in follow(), which
        // remembers it as visited.
        cell.link = OwnLink;
        if (!own.Link.isEmpty()) {
            hint = QString(column.LinkTip).replace("%s", column.Links == TTableColumn::WebLinks ? own.Link : cell.text);
            cell.style = m_data.IsClickedText(own.Link) ? "visited" : "";
        }
    }
    // Escapes markup in names and addresses, which a tool tip would otherwise render, and lets
    // long lines wrap.
    if (!hint.isEmpty())
        cell.toolTip = Qt::convertFromPlainText(hint, Qt::WhiteSpaceNormal);
    // Red replaces the style of a visited link, while bold is left to cells without a link.
    if (column.Series >= 0 ? own.Value.toDouble() < 0 : columnIndex == 0 && m_table.IsWeekend(row))
        cell.style = "red";
    else if (cell.link.isEmpty() && (row.Bold || row.RowKind == TTableRow::Summary))
        cell.style = "bold";
}

void TReportTree::follow(int row, int column)
{
    const QString link = linkOf(row, column);
    const auto later = [this](auto &&call) { QMetaObject::invokeMethod(this, call, Qt::QueuedConnection); }; // it replaces the rows
    // Period and date are copied now, because m_table may hold another report when the queued call
    // runs.
    if (link == OwnLink)
        return later([this, period = *m_table.Opens, date = m_table.Rows[row].Start.date()] { OnTimeStep(period, date); });
    // Before the repaint, since fill() asks for the visited state.
    m_data.AddClickedText(link);
    repaintCells();
    if (m_table.Columns[column].Links == TTableColumn::WebLinks)
        zqFileUtils::OpenAssocBrowserNewWindow(link);
    else
        later([this, link] { OnReportLink(link); });
}

void TReportTree::copy() const
{
    const TNode *row = GetNodeFocused();
    // Without a focused row the clipboard receives an empty text.
    QGuiApplication::clipboard()->setText(row ? PlainText(m_table.Rows[row->data].Cells[currentIndex().column()].Value) : QString());
}

QByteArray TReportTree::AsCsv() const
{
    QByteArray csv;
    const auto addLine = [&](auto &&textOf) {
        QStringList fields;
        // Follows the header as the user sees it: columns in their dragged order, without the
        // hidden ones.
        for (int place = 0; place < Header().count(); ++place) {
            if (const int column = Header().logicalIndex(place); !isColumnHidden(column))
                fields += textOf(column);
        }
        csv += fields.isEmpty() ? QByteArray() : zqUtils::CsvLine(fields);
    };
    const auto addRow = [&](const TNode *node) { addLine([&](int column) { return PlainText(m_table.Rows[node->data].Cells[column].Value); }); };
    addLine([this](int column) { return m_table.Columns[column].Caption; });
    // Two levels are enough, as showRows() nests no deeper than a group's rows.
    for (const TNode *top : Root()->shown()) {
        addRow(top);
        std::ranges::for_each(top->shown(), addRow);
    }
    return csv;
}

void TReportTree::drawRow(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const int rowIndex = int(Items().node(index)->data);
    const TTableRow &row = m_table.Rows[rowIndex];
    const bool isSummary = row.RowKind == TTableRow::Summary;
    // Painted before the base class draws, or it would cover the cells' text.
    if (isSummary || row.Bold)
        painter->fillRect(option.rect, jxaddctl::Darker(palette().base().color(), isSummary ? 8 : 4));
    TTree::drawRow(painter, option, index);
    for (int column = 1; !isSummary && column < m_table.Columns.size(); ++column) {
        if (m_table.Columns[column].Largest > 0 && !isColumnHidden(column))
            drawBar(*painter, {columnViewportPosition(column), option.rect.top(), columnWidth(column), option.rect.height()}, rowIndex, column);
    }
}

void TReportTree::drawBar(QPainter &painter, QRect cell, int rowIndex, int columnIndex) const
{
    const TTableRow &row = m_table.Rows[rowIndex];
    const TTableColumn &column = m_table.Columns[columnIndex];
    constexpr int margin = 8, height = 8;
    // Two margins lie left of the bar and two between it and the widest figure. A cell of 200 with
    // figures of 40 leaves 200 - 40 - 32 = 128, so a share of 0.25 gets 32 pixels.
    const int room = cell.width() - m_figureWidths[columnIndex] - 4 * margin;
    const double share = row.Cells[columnIndex].Value.toDouble() / column.Largest;
    // Blank and negative figures get no bar, and an empty palette would make the modulo below
    // divide by zero.
    if (room <= 0 || share <= 0 || Palette.isEmpty())
        return;
    const QRect bar(cell.left() + 2 * margin, cell.top() + (cell.height() - height) / 2, std::max(1, qRound(room * share)), height);
    const QColor color = jxaddctl::Lighter(Palette[column.Series % Palette.size()], row.Group >= 0 ? 50 : 0);
    // IsPartial counts rows from 1, the table's index from 0.
    const bool isPartial = column.IsPartial(rowIndex + 1);
    painter.fillRect(bar, isPartial ? jxaddctl::Lighter(color, 60) : color);
    if (isPartial)
        painter.fillRect(bar, QBrush(color, Qt::BDiagPattern));
}

} // namespace Pomvia

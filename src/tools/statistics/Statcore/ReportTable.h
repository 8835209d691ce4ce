#pragma once
// The rows and cells of a report as the user gets to see them.
#include "Statcore/ReportAnswer.h"

namespace Statcore {

struct TTableColumn
{
    QString Caption{};
    QString Key{}; // under which its width, its sorting and its series' look are stored
    TPacketField::Type Type = TPacketField::Unknown;
    int Width = 0;
    enum { NoLinks, WebLinks, ReportLinks } Links = NoLinks;
    QString LinkTip{};    // with %s for the cell's text
    int Series = -1;      // its place among the columns of figures
    double Largest = 0;   // of its figures, without the summary
    int First = -1, Last = -1; // the rows, from 1, that the service has data for; -1: no limit

    bool IsOutside(int rowNo) const { return First > rowNo || (Last >= 0 && Last < rowNo); }
    bool IsPartial(int rowNo) const { return rowNo == First || rowNo == Last; }
};

struct TTableCell
{
    QVariant Value{}; // invalid: there is none
    QString Link{};   // an address, or the parameters of a report
    QString Hint{};
};

struct TTableRow
{
    enum Kind { Text, Numbered, TimeStep, Summary } RowKind = Text;
    QList<TTableCell> Cells{}; // one for each column
    bool Bold = false;
    int Group = -1;    // the bold row that it belongs to
    QDateTime Start{}; // of a time step
};

struct TReportTable
{
    QList<TTableColumn> Columns;
    QList<TTableRow> Rows;       // in the answer's order
    std::optional<TPeriod> Steps; // the rows are its hours, days or months
    std::optional<TPeriod> Opens; // each of them leads to a report of this period

    bool HasSummary() const { return !Rows.isEmpty() && Rows.last().RowKind == TTableRow::Summary; }
    int DataRowCount() const { return int(Rows.size()) - HasSummary(); }
    QString Label(int row) const; // on a chart
    bool IsWeekend(const TTableRow &row) const;
    int Compare(int row, int other, int column) const; // for the ascending order
};

// One or two. Throws when the answer lacks what the report shows.
QList<TReportTable> BuildReportTables(const TReportAnswer &answer, const TStatReport &asked, const TSiteSettings &site);

QString CellText(const QVariant &value);  // as on the screen: "1,234", "-5.00"
QString PlainText(const QVariant &value); // for other programs, which know no separators of thousands, nor digits and minus signs of the language

} // namespace Statcore

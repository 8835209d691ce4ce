/*
 * Builds the tables for the screen from the packets of a checked answer. For each packet the kind
 * of steps is settled first, then the columns, then the rows with their cells, because each stage
 * reads what the one before has stored. Link fields don't become columns but belong to the column
 * before them. Afterwards a legend table can explain the numbers in the first one. The functions
 * at the end serve display, sorting and export of the finished tables.
 */
#include "Statcore/ReportTable.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/Csv.h"
#include <QLocale>
#include <QRegularExpression>

namespace Statcore {
namespace {

// An invalid value ends in the default branch and gives an empty text, so blank cells stay blank.
QString textOf(const QVariant &value, const QLocale &locale)
{
    switch (value.typeId()) {
    case QMetaType::LongLong: return locale.toString(value.toLongLong());
    case QMetaType::Double: return locale.toString(value.toDouble(), 'f', 2);
    case QMetaType::QDateTime: return locale.toString(value.toDateTime(), QLocale::ShortFormat);
    case QMetaType::QDate: return locale.toString(value.toDate(), QLocale::ShortFormat);
    case QMetaType::QTime: return value.toTime().toString("H:mm:ss"); // how long something took
    default: return value.toString();
    }
}

// Some languages write the names of days and months in lower case: French "lundi" becomes "Lundi".
QString dateText(QDate date, const char *format)
{
    const QString text = QLocale().toString(date, QString(format));
    return text.left(1).toUpper() + text.mid(1);
}

// The row's caption, and the longer text of its tip.
std::pair<QString, QString> TimeLabel(TPeriod steps, int rowNo, QDate date)
{
    const QString longDate = dateText(date, "dddd, MMMM d yyyy");
    switch (steps) {
    case Day: {
        // Rows count from 1: the first gives "00:00-01:00", the 24th "23:00-24:00".
        const QString hours = QString::asprintf("%02d:00-%02d:00", rowNo - 1, rowNo);
        return {hours, QString("%1 (%2)").arg(longDate, hours)};
    }
    case Week: return {dateText(date, "dddd"), longDate};
    case Month: return {dateText(date, "MMMM d"), longDate};
    default: return {dateText(date, "MMMM"), dateText(date, "MMMM yyyy")};
    }
}

// What is no number becomes -1 instead of being dropped, since the position tells the column:
// "3,x,7" gives 3, -1, 7.
QList<int> numbersOf(const QString &list)
{
    QList<int> numbers;
    for (const QString &text : zqUtils::SplitCommaText(list)) {
        bool isNumber = false;
        const int number = text.toInt(&isNumber);
        numbers += isNumber ? number : -1;
    }
    return numbers;
}

// Holds references to the answer, the request and the site, so it must not outlive them. Made for
// a single call of build().
class Builder
{
public:
    Builder(const TReportAnswer &answer, int number, const TStatReport &asked, const TSiteSettings &site)
        : m_answer(answer), m_number(number), m_packet(answer.Tables[number]), m_report(asked.Report), m_config(asked.Config), m_site(site)
    {
    }

    TReportTable build()
    {
        if (m_number == 0 && m_report.ByTime)
            setSteps();
        addColumns();
        const bool numbered = hint("item_number") == u'1' || m_packet.Fields.first().FieldType == TPacketField::Integer;
        const QList<int> bold = numbersOf(hint("bolded_lines"));
        m_table.Rows.reserve(m_packet.Rows.size());
        for (int rowNo = 1, group = -1; rowNo <= m_packet.Rows.size(); ++rowNo) {
            TTableRow &row = m_table.Rows.emplace_back();
            row.RowKind = rowNo == m_packet.Rows.size() && m_answer.HasSummary(m_number) ? TTableRow::Summary
                : m_table.Steps ? TTableRow::TimeStep
                : numbered      ? TTableRow::Numbered
                                : TTableRow::Text;
            // Before the branches below, which need the cells to exist and replace or convert the
            // first one.
            addCells(row, rowNo);
            if (row.RowKind == TTableRow::TimeStep)
                label(row, rowNo);
            else if (row.RowKind == TTableRow::Numbered)
                row.Cells[0].Value = row.Cells[0].Value.toLongLong();
            else if (row.RowKind == TTableRow::Text && (row.Bold = bold.contains(rowNo)))
                group = rowNo - 1;
            else if (row.RowKind == TTableRow::Text)
                row.Group = group;
        }
        return m_table;
    }

private:
    QString hint(const char *name) const { return m_answer.TableValue(m_number, name); }

    void setSteps()
    {
        m_table.Steps = m_report.FixedTime ? TPeriod(m_report.FixedTimeKind) : m_config.Period;
        // The step that a click on a row leads to: from a year to a month, otherwise to a day.
        // Hours and fixed steps lead nowhere, nor does a period that the report doesn't offer.
        const TPeriod finer = m_config.Period == Year ? Month : Day;
        if (!m_report.FixedTime && m_config.Period != Day && m_report.Periods[finer])
            m_table.Opens = finer;
    }

    void addColumns()
    {
        // A comma after a backslash belongs to the caption: "Visits\, %,Pages" gives "Visits, %"
        // and "Pages". A text without a separating comma is ignored, and the fields' names are
        // used.
        static const QRegularExpression separator(R"((?<!\\),)");
        const QString captionText = hint("statistic_html_table_caption");
        const QStringList captions = captionText.contains(separator) ? captionText.split(separator) : QStringList();
        const QStringList tips = zqUtils::SplitCommaText(m_report.LinkTemplates);
        const QList<int> firsts = numbersOf(hint("min_stat_period")), lasts = numbersOf(hint("max_stat_period"));
        // Columns.size() is the index of the column about to be added, so this has to be called
        // before the append. Columns beyond the list take its last number; the first column and an
        // empty list give -1.
        const auto bound = [this](const QList<int> &list) {
            return list.isEmpty() || m_table.Columns.isEmpty() ? -1 : list.value(m_table.Columns.size(), list.last());
        };
        int series = 0, reportLinks = 0;
        for (int i = 0; i < m_packet.Fields.size(); ++i) {
            const TPacketField &field = m_packet.Fields[i];
            if (i > 0 && field.IsLink()) {
                // The count goes on even if the link finds no column below, so later links keep
                // their own tips. Without one of its own a link takes the first tip.
                const QString tip = field.IsHLink() ? tr("Click to open '%s' in your Web browser") : tips.value(reportLinks++, tips.value(0));
                // The link must directly follow its column, because addCells() reads it from the
                // next field. Of two links in a row the second is ignored, and a figure takes a
                // link only as the first column.
                if (TTableColumn &linked = m_table.Columns.last(); m_fields.last() == i - 1 && (i == 1 || linked.Type == TPacketField::String)) {
                    linked.Links = field.IsHLink() ? TTableColumn::WebLinks : TTableColumn::ReportLinks;
                    linked.LinkTip = tip;
                    linked.Width = field.IsHLink() ? 340 : 260;
                }
                continue;
            }
            const QString caption = i < captions.size() ? QString(captions[i]).replace("\\,", ",").trimmed() : field.Name;
            const bool isText = field.FieldType == TPacketField::String && (i > 0 || !m_table.Steps);
            // Without the ", %", a share and its count start with the same key, which
            // makeKeyUnique() then tells apart. The user's widths and sorting are stored under it.
            m_table.Columns.append({.Caption = caption, .Key = i ? QString(caption).remove(", %") : "main", .Type = field.FieldType,
                .Width = isText ? 260 : i == 0 && field.IsNumber() && !m_table.Steps ? 60 : 140,
                .Series = i > 0 && field.IsNumber() ? series++ : -1, .First = bound(firsts), .Last = bound(lasts)});
            m_fields += i;
            makeKeyUnique();
        }
    }

    // "Visits" and "Visits, %" often stand side by side.
    void makeKeyUnique()
    {
        TTableColumn &column = m_table.Columns.last();
        // The new column counts itself, hence more than 1. After "Visits", the column "Visits, %"
        // ends up as "Visits%".
        while (std::ranges::count(m_table.Columns, column.Key, &TTableColumn::Key) > 1)
            column.Key += u'%';
    }

    void addCells(TTableRow &row, int rowNo)
    {
        const QVariantList &values = m_packet.Rows[rowNo - 1];
        const bool isSummary = row.RowKind == TTableRow::Summary;
        row.Cells.resize(m_table.Columns.size());
        for (int i = 0; i < row.Cells.size(); ++i) {
            TTableColumn &column = m_table.Columns[i];
            TTableCell &cell = row.Cells[i];
            const QVariant &value = values[m_fields[i]];
            // These cells keep an invalid value and show nothing: a zero in the summary, and rows
            // outside the range for which the column has data.
            if (isSummary ? column.Series >= 0 && value.toDouble() == 0 : column.IsOutside(rowNo))
                continue;
            cell.Value = value;
            if (column.Links && !isSummary && (i > 0 || row.RowKind == TTableRow::Text))
                cell.Link = values[m_fields[i] + 1].toString();
            // The summary is left out, or its total would shrink the bars of all other rows.
            if (column.Series >= 0 && !isSummary)
                column.Largest = std::max(column.Largest, value.toDouble());
        }
    }

    void label(TTableRow &row, int rowNo) const
    {
        const TPeriod steps = *m_table.Steps;
        // The two starts differ for fixed steps: weekdays over a month begin with the week in
        // which the month starts, so that each row gets its proper name.
        const QDate first = m_site.PeriodStart(steps, m_site.PeriodStart(m_config.Period, m_config.Date));
        const QDateTime start(first, QTime(0, 0), Qt::UTC); // every day has 24 hours
        // The third row is 02:00 for hours, the third month for a year, and otherwise the third
        // day.
        row.Start = steps == Day ? start.addSecs(3600ll * (rowNo - 1)) : steps == Year ? start.addMonths(rowNo - 1) : start.addDays(rowNo - 1);
        const auto [caption, tip] = TimeLabel(steps, rowNo, row.Start.date());
        // Replaces the raw value of the first cell. Fixed steps get no tip, as their date merely
        // supplies the name and isn't what the row covers.
        row.Cells[0] = {.Value = caption, .Hint = m_report.FixedTime ? QString() : tip};
    }

    const TReportAnswer &m_answer;
    const int m_number;
    const TDataPacket &m_packet;
    const TOneReport &m_report;
    const TReportConfig &m_config;
    const TSiteSettings &m_site;
    TReportTable m_table;
    QList<int> m_fields; // of the columns
};

// The first table's second column holds paths such as "4 - 9"; the legend tells what the numbers are.
void ResolveLegendIds(TReportTable &table, const TReportTable &legend)
{
    // Keyed by the number as text, "4" for 4, which is how the ids look once a path is split.
    QHash<QString, QString> names;
    for (const TTableRow &row : legend.Rows) {
        if (row.RowKind == TTableRow::Numbered)
            names.insert(row.Cells[0].Value.toString(), CellText(row.Cells.value(1).Value));
    }
    for (TTableRow &row : table.Rows) {
        if (row.RowKind == TTableRow::Summary || row.Group >= 0 || row.Cells.size() < 2)
            continue;
        // "4 - 9" becomes "4,9" and then a tip with a line for each, such as "4 - Home" and "9 -
        // Cart". An id that the legend lacks stays a bare number.
        QStringList ids = zqUtils::SplitCommaText(row.Cells[1].Value.toString().replace(" - ", ","));
        for (QString &id : ids)
            id = names.contains(id) ? id + " - " + names[id] : id;
        row.Cells[1].Hint = ids.join(u'\n');
    }
}

} // namespace

QString TReportTable::Label(int row) const
{
    // A numbered row has its number in the first cell, so the second one names it. A missing cell
    // gives an empty text.
    return CellText(Rows[row].Cells.value(Rows[row].RowKind == TTableRow::Numbered ? 1 : 0).Value);
}

bool TReportTable::IsWeekend(const TTableRow &row) const
{
    // A row without a start, such as the summary, has day 0 and is no weekend.
    return (Steps == Week || Steps == Month) && row.Start.date().dayOfWeek() >= Qt::Saturday;
}

int TReportTable::Compare(int row, int other, int column) const
{
    // By their captions, "April 10" would come before "April 2"; the rows' own order is that of
    // time.
    if (column == 0 && Steps)
        return row - other;
    const QVariant &a = Rows[row].Cells[column].Value, &b = Rows[other].Cells[column].Value;
    // Blanks count as less than any value and as equal to each other.
    if (!a.isValid() || !b.isValid())
        return a.isValid() - b.isValid();
    if (a.typeId() == QMetaType::QString)
        return a.toString().localeAwareCompare(b.toString());
    const QPartialOrdering order = QVariant::compare(a, b);
    // Values that can't be ordered count as equal and give 0.
    return order == QPartialOrdering::Less ? -1 : order == QPartialOrdering::Greater;
}

QList<TReportTable> BuildReportTables(const TReportAnswer &answer, const TStatReport &asked, const TSiteSettings &site)
{
    QList<TReportTable> tables;
    for (int number = 0; number < answer.Tables.size(); ++number)
        tables += Builder(answer, number, asked, site).build();
    // Needs both tables, which a report with a legend always asks for.
    if (asked.Report.HasLegend)
        ResolveLegendIds(tables[0], tables[1]);
    if (asked.Report.Graph && asked.Report.GraphSummary && !tables[0].HasSummary())
        throw Exception(tr("No summary data to show in this report"));
    return tables;
}

QString CellText(const QVariant &value)
{
    QLocale locale;
    // The default locale may have been told to omit group separators; the screen shows them all
    // the same.
    locale.setNumberOptions(QLocale::DefaultNumberOptions);
    return textOf(value, locale);
}

QString PlainText(const QVariant &value)
{
    const bool isNumber = value.typeId() == QMetaType::LongLong || value.typeId() == QMetaType::Double;
    // For the clipboard and CSV: 1234.5 is written as 1234.50, without grouping, and CsvNumber
    // takes it from there.
    return isNumber ? zqUtils::CsvNumber(textOf(value, QLocale::c())) : CellText(value);
}

} // namespace Statcore

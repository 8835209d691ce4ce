/*
 * Turns a position history table into an HTML page with optional charts, a CSV text or a workbook.
 * The writers share one pattern: they walk the table's groups in order, add a page heading where
 * beginsPage says that a new page starts, then a heading for the group, then its rows. The HTML
 * writers collect their markup in a string, which writeIndex passes through fillTemplate and saves
 * as index.html in m_folder, beside the chart pictures that it refers to by bare file name. The
 * table is shared and constant, so writing doesn't change it.
 */
#include "Posicore/history/HistoryFiles.h"
#include "JXSEBaseDlg/SummaryInfo.h"
#include "platform/network/Urls.h"
#include "PlotwiseImpl/Exporters.h"
#include "XSvxPack/SvxCharts.h"
#include "jxReport/Templates.h"
#include "jxReportTree/CssStyles.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqExport/Branding.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqUtils/Csv.h"
#include "zqUtils/Placeholders.h"
#include "zqVaxoUtils/uzqTools.h"

using namespace XLSWritePackage;

namespace Posicore {
namespace {

// Takes the look of the header from class th1 of the report's stylesheet, so that workbook and
// page match. A missing file is read as an empty stylesheet. White on blue steps in only if th1
// sets neither colour; if it sets just one, that one is kept alone.
TCellStyle headerStyle()
{
    const QString file = zqVaxoUtils::GetCSSFilename();
    TCellStyle style = jxReportTree::TcellStyles(QFileInfo(file).isFile() ? QString::fromUtf8(platform::readFile(file)) : QString()).style({.classes = "th1"});
    if (!style.color && !style.background)
        style.color = qRgb(255, 255, 255), style.background = qRgb(0, 0x66, 0x99);
    style.bold = true;
    return style;
}

} // namespace

THistoryFiles::THistoryFiles(JXSEIntf::IJXSEPlugin &plugin, const JXSEIntf::TMainReportData &data, std::shared_ptr<const THistoryTable> table,
    TParts parts)
    : TReportFiles(plugin, data), m_table(std::move(table)), m_parts(parts)
{
}

// Looks at the row just before the group, so groups must be non-empty slices of Rows(), not
// copies. The test for the very first row has to come first, or [-1] would read before the array.
// With groups at rows 0-2 and 3-5, the second one begins a page if rows 2 and 3 differ in Url.
bool THistoryFiles::beginsPage(TGroup group) const
{
    return m_table->Options().ByPage() && (group.data() == m_table->Rows().constData() || group.data()[-1].Url != group[0].Url);
}

QString THistoryFiles::pageUrl(TGroup group) const
{
    return zqScanUtils::WRestoreUrlA(m_plugin.GetProjectUrl(), m_table->PageName(group[0]));
}

// Without a translator the table's own default caption is used instead of one in the report's
// locale.
QString THistoryFiles::caption(int column) const
{
    return m_language.Translator ? m_table->Caption(column, m_language.Locale) : m_table->Caption(column);
}

// ---- the page

QString THistoryFiles::chartOf(TGroup group, int number) const
{
    // The number becomes the file name, so it must differ between the charts of one page.
    // WritePage passes its counter after the headings have raised it: the first chart is 1.png, or
    // 2.png if a page heading came before.
    XSvxPack::TXSvxChart chart;
    const int height = m_table->BuildChart(chart.Chart(), group);
    // Height 0 means that there is nothing to draw: no file is written and the section gets no
    // picture.
    if (height == 0)
        return {};
    chart.SetChartPurpose(XSvxPack::IXSvxChart::ForPrinting);
    chart.ApplySettings();
    // With tables shown, the coloured squares that rowsOf puts before the names serve as the
    // legend.
    chart.Chart().legend.visible = !m_parts.Tables;
    PlotwiseImpl::TXGraphicExporter picture(chart.Chart(), "PNG");
    picture.SetSize(972, height);
    const QString file = QString("%1.png").arg(number);
    picture.SaveToFile(m_folder.filePath(file));
    return QString("<p><img sorvaneid=\"True\" class=dimg src=\"%1\" alt=\"\"/></p>\r\n").arg(file);
}

// Paper can't be scrolled: a wide table would shrink until nobody can read it.
int THistoryFiles::columnsPerTable() const
{
    constexpr qsizetype LettersPerLine = 90; // beside the names
    const auto [main, second] = m_table->Most();
    // Width of a cell such as "100 (25)": 3 letters, 2 letters, and 3 more for the space and the
    // brackets, which makes 8.
    const qsizetype letters = m_language.Locale.toString(main).size() + (second ? m_language.Locale.toString(second).size() + 3 : 0);
    // The wider of caption and cell counts, plus 2 for spacing. A caption of 10 letters and cells
    // of 8 give 90 / 12 = 7 columns. The minimum of 1 keeps the loop in WritePage moving when a
    // single column is wider than the line. On screen all columns go into one table.
    return ForPaper ? int(qMax(1, LettersPerLine / (qMax(caption(0).size(), letters) + 2))) : allColumns().End;
}

// The rows must have been built by rowsOf for the same columns, or the cells won't stand under
// their captions.
QString THistoryFiles::table(const QString &rows, TColumns columns) const
{
    QString html = "<table class=resultstable><thead><tr class=th1><th style=\"min-width:240px\">" + localize(m_table->FirstCaption()).toHtmlEscaped() + "</th>";
    for (int column = columns.First; column < columns.End; ++column)
        html += "<th>" + caption(column) + "</th>";
    return html + "</tr></thead>\r\n" + rows + "</table>\r\n";
}

QString THistoryFiles::rowsOf(TGroup group, TColumns columns) const
{
    QString html;
    for (const auto &row : group) {
        html += "<tr><td class=td1>";
        if (m_parts.Charts)
            html += QString("<span class=pimg style=\"color:%1\">&#9632;</span>").arg(m_table->LineColor(row).name());
        html += m_table->RowName(row).toHtmlEscaped() + "</td>";
        for (int column = columns.First; column < columns.End; ++column) {
            html += u"<td class=td1>";
            // No value leaves the cell empty, while a value with Main 0 shows "-". Second appears
            // only if it isn't 0: 5 and 2 give "5 (2)", 5 and 0 give "5".
            if (const auto values = m_table->Values(row, column)) {
                html += values->Main ? m_language.Locale.toString(values->Main) : QStringLiteral("-");
                if (values->Second)
                    html += " <span class=pz2>(" + m_language.Locale.toString(values->Second) + ")</span>";
            }
            html += u"</td>";
        }
        html += "</tr>\r\n";
    }
    return html;
}

QString THistoryFiles::fillTemplate(const QString &description, const QString &sections) const
{
    tellMissingBranding();
    const THistoryOptions &options = m_table->Options();
    // The project's description and address are plain text and get escaped here; description and
    // sections arrive as finished HTML.
    const QMap<QString, QString> values{{"logo_image", logoImage()}, {"top_title", zqExport::BrandingText("Header")}, {"bottom_title", zqExport::BrandingText("Footer")},
        {"style", zqVaxoUtils::GetCSSFilename(true)}, {"site_name", m_plugin.GetProjectDescription().toHtmlEscaped()},
        {"site_link", platform::readableUrl(m_plugin.GetProjectUrl()).toHtmlEscaped()},
        {"create_date", m_language.Locale.toString(QDateTime::currentDateTime(), QLocale::ShortFormat)},
        {"period", GetPerriodStr(m_language, options)}, {"view_by", GetViewByStr(m_language, options.ViewBy)},
        {"data_format", GetDataFormatStr(m_language, options.Format)}, {"description", description}, {"generate_data", sections}};
    const QString source = QString::fromUtf8(platform::exported<decltype(RenderHTMLFile)>("jxReport", "RenderHTMLFile")(
        platform::programFile("Templates/Zarazi/ZaraziMySiteRateAdvHistory.htm"), m_language.Translator));
    return zqUtils::FillPlaceholders(source, values);
}

// Returns the path of the page, or an empty string if progress asks to cancel. In that case
// index.html isn't written, but pictures of earlier groups may already be in the folder.
QString THistoryFiles::WritePage(const TProgress &progress)
{
    QString sections;
    QStringList contents;
    int number = 0, done = 0;
    // Starts a section. The title is HTML, the name plain text. The link in the contents must be
    // made before number++, because it has to carry the same number as the id of the heading.
    const auto begin = [&](const QString &title, const QString &name, bool isListed) {
        if (isListed)
            contents += QString("<a href=\"#%1\"><b>%2</b></a>").arg(number).arg(name.toHtmlEscaped());
        // Title and "Top" go in with one call of arg: in two calls, a "%4" inside the title would
        // be taken for the placeholder.
        sections += QString("<h%1 class=headertitle5 id=\"%2\">%3 <a href=\"#top\">(%4)</a></h%1>\r\n").arg(isListed ? 2 : 3).arg(number++).arg(title, localize("Top"));
    };
    for (const TGroup group : m_table->Groups()) {
        bool cancel = false;
        if (progress)
            progress(cancel, int(m_table->Groups().size()), done++);
        if (cancel)
            return {};
        const QString page = m_table->PageName(group[0]), name = m_table->GroupName(group[0]);
        // By page, the pages are listed in the contents as h2 and their groups follow unlisted as
        // h3. Otherwise the groups themselves are h2 and listed.
        if (beginsPage(group))
            begin(zqScanUtils::FormatUrlWW(pageUrl(group), page), page, true);
        begin(name.toHtmlEscaped(), name, !m_table->Options().ByPage());
        if (m_parts.Charts)
            sections += chartOf(group, number);
        // Splits the columns into tables one below the other: 16 columns at 7 per table give 0-7,
        // 7-14 and 14-16, End excluded.
        for (int first = 0; m_parts.Tables && first < allColumns().End; first += columnsPerTable()) {
            const TColumns columns{first, qMin(first + columnsPerTable(), allColumns().End)};
            sections += table(rowsOf(group, columns), columns);
        }
    }
    return writeIndex(contents.isEmpty() ? QString() : localize("Position history on %1").arg(contents.join(", ")), sections);
}

// Headings are rows across the full width here, hence colspan with one more for the column of
// names. The columns aren't split, even for paper.
QString THistoryFiles::WriteTable()
{
    QString rows;
    const auto heading = [&](const QString &html) {
        rows += QString("<tr><td class=td1 colspan=%1><b>%2</b></td></tr>\r\n").arg(m_table->Columns().size() + 1).arg(html);
    };
    for (const TGroup group : m_table->Groups()) {
        if (beginsPage(group))
            heading(zqScanUtils::FormatUrlWW(pageUrl(group), m_table->PageName(group[0])));
        heading(m_table->GroupName(group[0]).toHtmlEscaped());
        rows += rowsOf(group, allColumns());
    }
    return writeIndex({}, table(rows, allColumns()));
}

// Both WritePage and WriteTable end here and use the same file name, so one folder holds the
// result of only one of them.
QString THistoryFiles::writeIndex(const QString &description, const QString &sections) const
{
    const QString file = m_folder.filePath("index.html");
    platform::writeFile(file, fillTemplate(description, sections).toUtf8());
    return file;
}

// ---- spreadsheets

void THistoryFiles::WriteCsv(const QString &fileName) const
{
    const int columns = int(m_table->Columns().size());
    QStringList fields{m_table->FirstCaption()};
    // Two fields for a date, the second one blank, because the rows below write Main and Second
    // separately.
    for (const QDate day : m_table->Columns()) // a spreadsheet takes "Dec 25" for a day of this year
        fields << day.toString(m_table->Options().ViewBy ? "yyyy-MM" : "yyyy-MM-dd") << QString();
    QByteArray lines = zqUtils::CsvLine(fields);
    for (const TGroup group : m_table->Groups()) {
        if (beginsPage(group))
            lines += zqUtils::CsvLine({pageUrl(group)});
        lines += zqUtils::CsvLine({m_table->GroupName(group[0])});
        for (const auto &row : group) {
            fields = {m_table->RowName(row)};
            for (int column = 0; column < columns; ++column) {
                // Without brackets: a spreadsheet takes "(2)" for minus two.
                const auto values = m_table->Values(row, column);
                // Two fields are added whatever the value, or later days would slip to the left. 5
                // and 2 give "5" and "2", Main 0 gives "-", no value gives two blanks.
                fields << (!values ? QString() : values->Main ? QString::number(values->Main) : "-")
                       << (values && values->Second ? QString::number(values->Second) : QString());
            }
            lines += zqUtils::CsvLine(fields);
        }
    }
    zqUtils::WriteCsv(fileName, lines);
}

void THistoryFiles::WriteWorkbook(const QString &fileName) const
{
    // By page, three columns of names come first: 3 + 2 * 126 = 255 still fits, 127 would need
    // 257.
    constexpr int ColumnsPerSheet = 126; // each takes two of its 256
    TWorkbook book;
    const int columns = int(m_table->Columns().size());
    // 300 columns give sheets starting at 0, 126 and 252, the last with 48; from the second on,
    // the title gets a number. A table without columns adds no sheet.
    for (int first = 0; first < columns; first += ColumnsPerSheet)
        writeSheet(book.addSheet(first ? QString("%1 %2").arg(Title()).arg(first / ColumnsPerSheet + 1) : Title()), first, qMin(ColumnsPerSheet, columns - first));
    book.save(fileName);
}

void THistoryFiles::writeSheet(TWorksheet &sheet, int firstColumn, int columns) const
{
    const THistoryOptions &options = m_table->Options();
    const auto bold = [](TCellStyle &style) { style.bold = true; };
    sheet.cell(0, 0).setValue(Title()).restyle(bold);
    // From here on y moves down the sheet. The five sentences take rows 2 to 6, row 7 stays empty
    // and the header is row 8, counted from 0. After that y is the last row written, so headings
    // and rows raise it before they write.
    int y = 2;
    const auto sentence = [&](const char *format, const QString &value) { sheet.cell(0, y++).setValue(localize(format).replace("%s", value)); };
    sentence("For: %s", m_plugin.GetProjectDescription());
    sentence("Created on: %s", m_language.Locale.toString(QDateTime::currentDateTime(), QLocale::ShortFormat));
    sentence("History for: %s", GetPerriodStr(m_language, options));
    sentence("View by: %s", GetViewByStr(m_language, options.ViewBy));
    sentence("Data format: %s", GetDataFormatStr(m_language, options.Format));

    // By page, column 0 is for pages, 1 for groups and 2 for row names; otherwise groups are in 0
    // and names in 1. With names = 2 and three days, the days start at 3, 5 and 7, and last is 8.
    const int names = options.ByPage() ? 2 : 1, last = names + 2 * columns, top = ++y;
    const auto placeOf = [&](int column) { return names + 1 + 2 * column; };
    for (int x = 0; x <= names; ++x)
        sheet.setColumnWidth(x, x == names ? 250 : 20);
    sheet.range(0, top, names, top).merge().setValue(localize(m_table->FirstCaption()));
    for (int column = 0; column < columns; ++column) {
        sheet.setColumnWidth(placeOf(column), options.Format == THistoryOptions::Competition ? 110 : 40);
        sheet.setColumnWidth(placeOf(column) + 1, options.Format == THistoryOptions::PositionAndCompetition ? 110 : 24);
        // Here column counts within the sheet; the table needs firstColumn added, for captions and
        // values alike.
        sheet.range(placeOf(column), top, placeOf(column) + 1, top).merge().setValue(caption(firstColumn + column));
    }
    const TCellStyle header = headerStyle();
    sheet.range(0, top, last, top).restyle([&](TCellStyle &style) { style = header; });
    // Must follow the line above, which replaces the whole style and would undo the centring.
    sheet.range(names + 1, top, last, top).restyle([](TCellStyle &style) { style.align = THorizontal::Center; });

    // Shades the whole row first, then writes the text at x and returns that cell, so that the
    // caller can add a link.
    const auto heading = [&](int x, const QString &text, int gray) {
        ++y;
        sheet.range(0, y, last, y).restyle([&](TCellStyle &style) { style.background = qRgb(gray, gray, gray); });
        return sheet.cell(x, y).setValue(text).restyle(bold);
    };
    for (const TGroup group : m_table->Groups()) {
        if (beginsPage(group)) {
            TRange page = heading(0, m_table->PageName(group[0]), 0xDD);
            if (JXSEBaseDlg::IsWebAddress(pageUrl(group)))
                page.setLink(pageUrl(group));
        }
        heading(names - 1, m_table->GroupName(group[0]), 0xEE);
        for (const auto &row : group) {
            sheet.cell(names, ++y).setValue(m_table->RowName(row));
            for (int column = 0; column < columns; ++column) {
                if (const auto values = m_table->Values(row, firstColumn + column)) {
                    // Numbers go in as numbers, not as text, so the spreadsheet can calculate with
                    // them; 0 becomes "-" here and an empty cell for Second.
                    sheet.cell(placeOf(column), y).setValue(values->Main ? QVariant(values->Main) : QVariant("-"));
                    sheet.cell(placeOf(column) + 1, y).setValue(values->Second ? QVariant(values->Second) : QVariant());
                }
            }
            sheet.range(names + 1, y, last, y).restyle([](TCellStyle &style) { style.align = THorizontal::Right, style.format = TFormat::Integer; });
        }
    }
    // Sets one side and leaves the other borders alone. The lines take the header's background
    // colour, or its text colour if the stylesheet gives no background.
    const auto line = [&](TRange cells, TSide side, TLine kind) {
        cells.restyle([&](TCellStyle &style) { style.borders[side] = {kind, header.background ? header.background : header.color}; });
    };
    line(sheet.range(0, top, last, y), BottomSide, TLine::Thin);
    line(sheet.range(0, top, 0, y), LeftSide, TLine::Medium);
    line(sheet.range(last, top, last, y), RightSide, TLine::Medium);
    // Comes after the thin lines, because it replaces the bottom border they gave to the last row.
    line(sheet.range(0, y, last, y), BottomSide, TLine::Medium);
}

} // namespace Posicore

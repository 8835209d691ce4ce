/*
 * Turns the content of a tree into one HTML table, as UTF-8 bytes or as a string. Both entry
 * points build a Content and hand it to tableHtml(), which writes the captions and then the rows,
 * with cellHtml() for the single cells. Looks that differ from cell to cell go into inline styles.
 * Content::goOn() is asked before a row is written and once more after the last, and a refusal
 * makes the whole result empty instead of cutting the table short.
 */
#include "zqStTreeExports/Content.h"

namespace zqStTreeExports::ustTreeExportHTM {

namespace {

constexpr int padding = 6, indent = 20;

QString sideOf(Qt::Alignment align)
{
    return align & Qt::AlignRight ? "right" : align & Qt::AlignHCenter ? "center" : "left";
}

QString escaped(const QString &text)
{
    // Escaping has to come first, or it would turn the "<br>" put in for a line break into visible
    // text.
    return text.toHtmlEscaped().replace(u'\n', "<br>");
}

QString cellHtml(const ExportedCell &cell, int level)
{
    QString style, html;
    // Level 0 leaves the padding to the table's cellpadding. Level 2 gives 6 + 2 * 20 = 46px.
    if (level)
        style += QString("padding-left:%1px;").arg(padding + level * indent);
    if (cell.color.isValid())
        style += "color:" + cell.color.name() + u';';
    if (cell.bold)
        style += "font-weight:bold;";
    for (const QString &name : cell.pictures)
        html += "<img src=\"" + name.toHtmlEscaped() + "\" width=\"16\" height=\"16\" align=\"absmiddle\" alt=\"\"> ";
    html += cell.url.isEmpty() ? escaped(cell.text) : "<a href=\"" + cell.url.toHtmlEscaped() + "\">" + escaped(cell.text) + "</a>";
    if (!cell.day.isEmpty())
        html += u' ' + escaped(cell.day);
    if (!cell.change.isEmpty())
        html += "&nbsp;<span style=\"color:" + cell.changeColor.name() + "\">" + cell.change + "</span>";
    // The middle piece closes the align value and opens the style. The quote after it closes
    // whichever of the two came last.
    return "<td align=\"" + sideOf(cell.align) + (style.isEmpty() ? "" : "\" style=\"" + style) + "\">" + html + "</td>";
}

QString tableHtml(const Content &content, Qt::Alignment alignment)
{
    // Not the attribute `align`, with which what follows would flow around the table.
    const char *const margins = alignment & Qt::AlignRight ? "margin-left:auto;" : alignment & Qt::AlignHCenter ? "margin:0 auto;" : "";
    QString html = QString("<table class=\"resultstable\" border=\"1\" cellspacing=\"0\" cellpadding=\"%1\" "
                           "style=\"%2border-collapse:collapse;border-color:#c5ced2\">\n<thead><tr>").arg(padding).arg(margins);
    for (const int column : content.columns)
        html += "<th class=\"th1\" align=\"" + sideOf(content.column(column).align) + "\">" + escaped(content.caption(column)) + "</th>";
    html += "</tr></thead>\n<tbody>\n";
    size_t done = 0;
    for (const auto &[node, level] : content.rows) {
        if (!content.goOn(done++))
            return {};
        html += "<tr>";
        // Only the first column shows the depth of the row, so the others get level 0.
        for (const int column : content.columns)
            html += cellHtml(content.cell(*node, column), column == content.columns.front() ? level : 0);
        html += "</tr>\n";
    }
    return content.goOn(done) ? html + "</tbody>\n</table>\n" : QString();
}

} // namespace

QByteArray ContentToHTMLAsUTF8(TTree &tree, const TExportOptions &options)
{
    return tableHtml(Content(tree, options, true), options.alignment).toUtf8();
}

QString ContentToHTML(TTree &tree, const TExportOptions &options)
{
    return tableHtml(Content(tree, options, false), options.alignment);
}

} // namespace zqStTreeExports::ustTreeExportHTM

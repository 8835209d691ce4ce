// The Excel form of a report: its head, then the tables, charts and lines of text that the transformation's <excel> names.
#include "jxRenderer/Routines.h"
#include "jxRenderer/TableStructure.h"
#include "jxRenderer/Tree.h"
#include "jxRenderer/jxRenderer.h"
#include "jxReportTree/ExcelSheet.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqExport/Logo.h"
#include "zqStSkins/cssColors.h"
#include "zqUtils/ValueFormat.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QBuffer>
#include <QPainter>
#include <QRegularExpression>

using namespace jxRenderer;
using XLSWritePackage::TWorkbook;
using zqxml::TXmlNode;

namespace jxReportTree {
namespace {

// layOut() keeps the end of every table column below this number and drops the rest from the first
// column that would reach it, so a table takes at most 255 sheet columns.
constexpr int columnLimit = 256;

bool isNamed(TXmlNode node, const char *name)
{
    return node.GetName().compare(QLatin1StringView(name), Qt::CaseInsensitive) == 0;
}

// Turns a piece of HTML into plain text in three passes whose order matters: line breaks, then
// other tags, then entities. Entities come last so that an escaped "&lt;b&gt;" survives as the
// text "<b>" and isn't removed as a tag.
QString HtmlToText(QString html)
{
    static const QRegularExpression lineBreak("<(br|p)\\b[^>]*>", QRegularExpression::CaseInsensitiveOption), tag("<.+?>");
    // The breaks must go first, as the tag pattern matches them too and would join the lines.
    // renderHead() splits on this same "\r\n".
    html.replace(lineBreak, "\r\n").remove(tag);
    // "&amp;" stands at the end so that nothing is decoded twice: "&amp;lt;" becomes "&lt;" and
    // stays so, where an earlier turn would have made it "<".
    static const std::pair<const char *, const char *> entities[] = {{"&lt;", "<"}, {"&gt;", ">"}, {"&quot;", "\""}, {"&nbsp;", " "},
                                                                     {"&apos;", "'"}, {"&amp;", "&"}};
    for (const auto &[entity, text] : entities)
        html.replace(QLatin1StringView(entity), QLatin1StringView(text));
    return html;
}

QByteArray BarPicture(const QColor &color, double maximum, double position, QSize size, bool hatched)
{
    QImage image(size, QImage::Format_ARGB32);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    // The share is held between 0 and 1, so a position past the maximum fills the width and a
    // negative one draws nothing. A position of 30 out of 120 in a picture 60 wide gives 15
    // pixels. A maximum of zero or less gives an empty bar instead of a division by zero.
    const QRect bar(0, 2, maximum > 0 ? int(qBound(0.0, position / maximum, 1.0) * size.width()) : 0, size.height() - 4);
    painter.fillRect(bar, color);
    // The stripes are black on a light colour and white on a dark one, so that they show on both.
    if (hatched)
        painter.fillRect(bar, QBrush(color.lightness() > 160 ? Qt::black : Qt::white, Qt::BDiagPattern));
    painter.end();
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.save(&buffer, "png");
    return bytes;
}

// An address that IsSafeAddress() turns down comes back empty, which the callers treat like an
// item without a link: no "a" class and no setLink().
QString linkOf(TXmlNode item)
{
    const QString address = item.GetAttrValue("href");
    return IsSafeAddress(address) ? address : QString();
}

class TrendererExcel : public TrendererToFile<IreportRendererExcel, IreportRendererFileExt>
{
public:
    explicit TrendererExcel(const Ref<IreportDataProcessor> &processor) : TrendererToFile("excel", processor) {}
    QString GetExtension() const override { return ".xls"; }

private:
    // A table on its way into the sheet.
    struct Table
    {
        // Column i covers the sheet columns from starts[i] up to, but not including, starts[i +
        // 1], so starts has one entry more than this list.
        std::vector<TtableStructure::Column> columns;
        std::vector<int> starts; // where each column begins, and the table's end
        // Set when the tree has more than one level; renderRow() then gives its top rows a class
        // of their own.
        bool hasLevels;
    };

    Ref<IrenderedReport> DoRender(TXmlNode definition) override;
    QString text(const QString &name) const { return Option(name).toString(); }
    QString styleSheet() const;
    void renderHead(TexcelSheet &sheet);
    void renderFacts(TexcelSheet &sheet);
    void renderTable(TexcelSheet &sheet, TXmlNode definition);
    Table layOut(const Ref<IreportTree> &tree) const;
    void renderCaptions(TexcelSheet &sheet, const Ref<IreportTree> &tree, const Table &table);
    void renderRow(TexcelSheet &sheet, TXmlNode row, const Table &table);
    void renderCell(TexcelSheet &sheet, TXmlNode cell, const QString &classes);
    void renderGroup(TexcelSheet &sheet, TXmlNode cell, const QString &classes);
    void renderItem(TexcelSheet &sheet, TXmlNode item, const QString &classes, const QString &cellAlign);
    void renderChart(TexcelSheet &sheet, TXmlNode definition, const QString &renderId);
    QByteArray bar(TXmlNode item) const;
    QString itemText(TXmlNode item) const;

    QHash<QString, QByteArray> m_pictures; // of one rendering, by what they are made from
};

// Writes the head, then the parts in the order of the definition, each at the row where the one
// before it stopped. The file is named in the result after it has been saved, so a save that
// throws leaves no result.
Ref<IrenderedReport> TrendererExcel::DoRender(TXmlNode definition)
{
    OpenArchive(text("profile")); // tells the options which logo and style sheet the user has
    TWorkbook book;
    XLSWritePackage::TWorksheet &page = book.addSheet(Translate(text("report::fullname")));
    TexcelSheet sheet(page, processor()->GetLocale(), styleSheet());
    // The renderer can be used again with another profile, where the same key may mean another
    // picture.
    m_pictures.clear();
    renderHead(sheet);
    for (const TXmlNode part : definition.Elements()) {
        if (!IsWanted(part))
            continue;
        const QString name = part.GetName().toUpper();
        if (name == "TEXT") {
            // A text can hold several lines, and each takes a row of its own. It skips the blank
            // row that follows a table or a chart, so neighbouring texts stay together.
            for (const QString &line : GetAttr(part, "value", true).split(u'\n'))
                sheet.writeLine(line, part.GetAttrValue("class"));
            continue;
        }
        if (name == "DATA")
            renderTable(sheet, part);
        else if (name == "XCHART")
            renderChart(sheet, part, definition.GetAttrValue("ref_id"));
        sheet.newLine();
    }
    sheet.finish();
    book.save(GetFileName(), CancelCheck());
    const auto files = std::make_shared<TjxRenderedFiles>();
    files->AddFile(GetFileName());
    return files;
}

// Without a name, or without such a document in the storage, the sheet gets an empty style sheet
// and the rendering goes on.
QString TrendererExcel::styleSheet() const
{
    const QString name = EvaluateText(text("html_css"));
    const auto document = name.isEmpty() ? nullptr : processor()->GetStorage()->GetDocument("html/" + name);
    return document ? QString::fromUtf8(document->GetText()) : QString();
}

void TrendererExcel::renderHead(TexcelSheet &sheet)
{
    if (!text("html_replogo").isEmpty()) {
        sheet.writePicture(zqExport::LogoOf(LoadStream("replogo", text("profile")).value_or(QByteArray())).Picture, TexcelSheet::OverCells);
        sheet.newLine();
    }
    const auto labelled = [&](const QString &label, const QString &value) {
        sheet.writeLine(Translate(label) + ' ' + value, "headertext");
    };
    sheet.writeLine(Translate(text("report::fullname")), "headertitle");
    if (const QString description = text("report::description"); !description.isEmpty()) {
        const QString title = text("report::description_title");
        sheet.writeLine(Translate(title.isEmpty() ? tr("Description:") : title) + ' ' + Translate(description), "text");
    }
    sheet.newLine();
    if (!text("site::name").isEmpty())
        labelled("For:", text("site::name"));
    if (const QString url = text("site::url"); !url.isEmpty())
        sheet.writeLine(platform::readableUrl(url), "headertext a").setLink(url);
    if (!text("period::text").isEmpty())
        labelled("Period:", text("period::text"));
    // The time goes into the script as a number of days. Eight decimals keep it finer than a
    // millisecond, as 0.00000001 of a day is 0.864 ms.
    labelled("Created on:", EvaluateText(QString(":format('%d{c}','%1')").arg(zqUtils::ToDays(QDateTime::currentDateTime()), 0, 'f', 8)));
    if (const QString options = HtmlToText(text("report::option_info")); !options.isEmpty()) {
        for (const QString &line : options.split("\r\n"))
            sheet.writeLine(line, "headertext");
        sheet.newLine();
    }
    sheet.newLine();
    renderFacts(sheet);
    const QString title = text("report::description_title2"), description = text("report::description2");
    // With a title missing, the description stands alone, without a leading space.
    if (!title.isEmpty() || !description.isEmpty())
        sheet.writeLine(title.isEmpty() ? Translate(description) : Translate(title) + ' ' + Translate(description), "text");
    sheet.newLine();
}

// Writes up to ten numbered facts. A slot with neither name nor value is skipped and doesn't end
// the list, so gaps in the numbering do no harm.
void TrendererExcel::renderFacts(TexcelSheet &sheet)
{
    for (int i = 1; i <= 10; ++i) {
        const auto part = [&](const char *name) { return HtmlToText(text(QString("report::info_%1_%2").arg(name).arg(i))); };
        const QString name = part("name"), format = part("sformat");
        QString value = part("value");
        if (name.isEmpty() && value.isEmpty())
            continue;
        // A format needs the raw option, since text() has already made a string of it. A date is
        // passed on as a day number under "%d{...}", anything else as its text under "%.{...}".
        // With "d mmmm yyyy" the script's first argument is '%d{d mmmm yyyy}'.
        if (!format.isEmpty()) {
            const QVariant raw = Option(QString("report::info_value_%1").arg(i));
            const bool isDate = raw.typeId() == QMetaType::QDateTime;
            if (isDate)
                value = QString::number(zqUtils::ToDays(raw.toDateTime()), 'f', 8);
            // Both arguments go into one arg() call, so a "%1" or "%2" inside the value isn't
            // taken for a place to fill. Quoting keeps the value from being read as script.
            value = EvaluateText(QString(":format(%1,%2)").arg(QuoteScriptString((isDate ? "%d{" : "%.{") + format + '}'), QuoteScriptString(value)));
        }
        sheet.writeLine(name.isEmpty() ? value : Translate(name) + ' ' + value, "headertext");
    }
}

// Gives every column of the tree its place in the sheet. The result may have no columns at all,
// which renderTable() checks before it goes on, because renderRow() reads the first cell of a row.
TrendererExcel::Table TrendererExcel::layOut(const Ref<IreportTree> &tree) const
{
    TtableStructure structure(tree, CancelCheck());
    Table table{{}, {0}, structure.MaxLevel > 1};
    for (const auto &column : structure.Columns) {
        // The first column gets one more sheet column for each level below the top, for the
        // indents. With 1 item and 3 levels it ends at 0 + 1 + 2 = 3, and a second column with 2
        // items ends at 5.
        const int end = table.starts.back() + column.items + (table.columns.empty() ? column.levels - 1 : 0);
        // The loop stops at the first column that doesn't fit, even if a narrower one follows, and
        // the report is still written with those before it.
        if (end >= columnLimit) {
            zqVaxoUtils::MessageToMeX(tr("Export to Excel"), -1,
                tr("The \"%1\" report has not been fully exported to .xls. This report has too many columns and, thus, some columns may not fit "
                   "the page size.").arg(Translate(text("report::fullname"))), core::LogWarning);
            break;
        }
        table.columns.push_back(column);
        table.starts.push_back(end);
    }
    return table;
}

// Writes nothing when the tree is hidden, gives no data or has no columns.
void TrendererExcel::renderTable(TexcelSheet &sheet, TXmlNode definition)
{
    const auto tree = IsVisible(definition.GetAttrValue("ref_id"), "tree") ? QueryTree(definition) : nullptr;
    if (!tree)
        return;
    const Table table = layOut(tree);
    if (table.columns.empty())
        return;
    const int first = sheet.row();
    const bool hasHeader = definition.GetAttrValue("header").compare(QLatin1StringView("no"), Qt::CaseInsensitive) != 0;
    if (hasHeader)
        renderCaptions(sheet, tree, table);
    for (const TXmlNode row : tree->GetNode().Elements("row")) {
        CheckCancelled();
        renderRow(sheet, row, table);
    }
    // newLine() has already moved past the last row, hence the row before the current one. The
    // outline includes the captions, and a table without a header has none.
    if (hasHeader)
        sheet.drawOutline(first, sheet.row() - 1, table.starts.back(), {"resultstable"});
}

// Captions are looked up by the column's id, so the order of the header doesn't matter. A tree
// without a header, or a column that the header doesn't name, still gets its captions, but blank.
// One caption spans the column's whole width, indents included.
void TrendererExcel::renderCaptions(TexcelSheet &sheet, const Ref<IreportTree> &tree, const Table &table)
{
    QHash<QString, QString> captions;
    const auto header = tree->Header();
    for (auto column = header ? header->FirstObject() : nullptr; column; column = column->Next()) {
        const QString id = column->ByName("ref_id"), caption = column->ByName("render_nodetext");
        captions[id] = caption.isEmpty() ? Translate(id) : EvaluateText(caption);
    }
    for (size_t i = 0; i < table.columns.size(); ++i)
        sheet.writeCaption(captions.value(table.columns[i].id), {"th1", {}, "center"}, table.starts[i + 1] - table.starts[i]);
    sheet.newLine();
}

void TrendererExcel::renderRow(TexcelSheet &sheet, TXmlNode row, const Table &table)
{
    // Cells are put in the table's order first, as the row may list them in another or leave some
    // out. Those of a column that layOut() dropped are passed over, and of two with the same id
    // the later one counts.
    std::vector<TXmlNode> cells(table.columns.size());
    for (const TXmlNode cell : row.Elements("object")) {
        const QString id = cell.GetAttrValue("ref_id");
        const auto column = std::find_if(table.columns.begin(), table.columns.end(), [&](auto &one) { return one.id == id; });
        if (column != table.columns.end())
            cells[size_t(column - table.columns.begin())] = cell;
    }
    // A missing level reads as 0 and is raised to 1, so that the indent below can't become
    // negative.
    const int level = std::max(1, cells[0].GetAttrValue("level").toInt());
    const QString classes = table.hasLevels && level == 1 ? "tdbottomlineexcel tablelevelupexcel" : "tdbottomlineexcel";
    // The whole width is styled before the cells are written, so indents and missing cells carry
    // the row's look too.
    sheet.fill(table.starts.back(), {classes});
    for (size_t i = 0; i < cells.size(); ++i) {
        if (!cells[i])
            continue;
        // Only the first column is indented: at level 3 it starts two sheet columns further right.
        // The others begin at the same place in every row.
        sheet.setColumn(table.starts[i] + (i == 0 ? level - 1 : 0));
        renderCell(sheet, cells[i], classes);
    }
    sheet.newLine();
}

// One group among the children makes the whole cell a single text through renderGroup(). Otherwise
// the items are written one after another, in the sheet columns that layOut() counted for them,
// and a cell without items shows its own value. Nested "rows" don't count as items.
void TrendererExcel::renderCell(TexcelSheet &sheet, TXmlNode cell, const QString &classes)
{
    std::vector<TXmlNode> items;
    bool grouped = false;
    for (const TXmlNode item : cell.Elements()) {
        if (!item.IsElement("rows"))
            items.push_back(item);
        grouped = grouped || isNamed(item, "group");
    }
    if (grouped)
        renderGroup(sheet, cell, classes);
    else if (items.empty())
        sheet.writeCell(ValueText(cell, processor()->GetLocale()), {classes, {}, cell.GetAttrValue("align")}, ValueOf(cell));
    else
        for (const TXmlNode item : items)
            renderItem(sheet, item, classes, cell.GetAttrValue("align"));
}

// All texts of a cell with groups stand in one.
void TrendererExcel::renderGroup(TexcelSheet &sheet, TXmlNode cell, const QString &classes)
{
    QStringList texts;
    QString link, align;
    // A std::function and not auto, because the lambda has to call itself for groups within
    // groups. Texts are gathered in document order.
    const std::function<void(TXmlNode)> collect = [&](TXmlNode group) {
        for (const TXmlNode item : group.Elements()) {
            if (isNamed(item, "group"))
                collect(item);
            if (!isNamed(item, "text") && !isNamed(item, "link"))
                continue;
            if (const QString text = itemText(item); !text.isEmpty())
                texts << text;
            // There is one sheet cell for all items, so the first link found is the one it gets,
            // and likewise the first alignment. An item with an empty text can still supply
            // either.
            link = link.isEmpty() ? linkOf(item) : link;
            align = align.isEmpty() ? item.GetAttrValue("align") : align;
        }
    };
    collect(cell);
    TRange written = sheet.writeCell(texts.join(' '), {link.isEmpty() ? classes : classes + " a", {}, align});
    if (!link.isEmpty())
        written.setLink(link);
}

// A script in "render_nodetext" takes the place of the item's own value.
QString TrendererExcel::itemText(TXmlNode item) const
{
    const QString script = item.GetAttrValue("render_nodetext");
    return script.isEmpty() ? ValueText(item, processor()->GetLocale()) : EvaluateText(script);
}

// Writes one item by its kind, and any name not listed is treated as text. The look joins the
// item's own class with the row's, and the cell's alignment serves when the item has none.
void TrendererExcel::renderItem(TexcelSheet &sheet, TXmlNode item, const QString &classes, const QString &cellAlign)
{
    const QString name = item.GetName().toUpper(), link = linkOf(item), align = item.GetAttrValue("align");
    const TexcelSheet::Look look{item.GetAttrValue("class") + ' ' + classes + (link.isEmpty() ? "" : " a"), item.GetAttrValue("style"),
                                 align.isEmpty() ? cellAlign : align};
    if (name == "BAR") {
        QString key = "bar";
        // The key lists what bar() reads, so equal bars in many rows share one picture. An
        // attribute that bar() comes to use must be added here, or different bars would look the
        // same.
        for (const char *attribute : {"value", "maxvalue", "controlwidth", "color", "hatch"})
            key += '\n' + item.GetAttrValue(attribute);
        QByteArray &picture = m_pictures[key];
        if (picture.isEmpty())
            picture = bar(item);
        sheet.writePicture(picture);
    } else if (name == "CHECKBOX") {
        sheet.writeCell({}, look);
    } else if (name == "IMAGE") {
        const QString source = item.GetAttrValue("src"), archive = item.GetAttrValue("archive");
        const QString key = archive + '\n' + source;
        // A picture that can't be loaded is kept as an empty one, so it is looked for once and not
        // again for every row. The sheet then gets an empty cell in its place.
        if (!m_pictures.contains(key))
            m_pictures[key] = source.isEmpty() ? QByteArray() : LoadStream(source, archive).value_or(QByteArray());
        if (!sheet.writePicture(m_pictures[key]))
            sheet.writeCell({}, look);
    } else {
        TRange cell = sheet.writeCell(itemText(item), look, ValueOf(item));
        if (!link.isEmpty())
            cell.setLink(link);
    }
}

// The width comes from the report's data and is held between 1 and 1000 pixels, which bounds the
// image's memory; without the attribute it is 60. A missing maximum reads as 0, and BarPicture()
// then draws no bar.
QByteArray TrendererExcel::bar(TXmlNode item) const
{
    const int width = item.AttributeExists("controlwidth") ? item.GetAttrValue("controlwidth").toInt() : 60;
    return BarPicture(zqStSkins::ExprToColor(item.GetAttrValue("color"), Qt::black), item.GetAttrValue("maxvalue").toDouble(),
                      item.GetAttrValue("value").toDouble(), {qBound(1, width, 1000), 15},
                      item.GetAttrValue("hatch").compare(QLatin1StringView("true"), Qt::CaseInsensitive) == 0);
}

// The chart is looked up by the part's "renderer", or else by the id of the <excel> element
// itself. Without a picture nothing is written here, though DoRender() still adds its blank row.
void TrendererExcel::renderChart(TexcelSheet &sheet, TXmlNode definition, const QString &renderId)
{
    QString id = GetAttr(definition, "renderer", true);
    if (id.isEmpty())
        id = renderId;
    const QByteArray picture = ChartPicture(id);
    if (picture.isEmpty())
        return;
    sheet.writePicture(picture, TexcelSheet::OverCells);
    sheet.newLine();
    sheet.newLine();
}

} // namespace
} // namespace jxReportTree

// C linkage keeps the name unmangled, so it can be looked up as it is written here.
extern "C" Ref<IInterface> GetRendererExcel(const Ref<jxReport::IreportDataProcessor> &processor)
{
    return std::make_shared<jxReportTree::TrendererExcel>(processor);
}

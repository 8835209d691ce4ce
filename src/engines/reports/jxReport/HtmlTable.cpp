// The tables of a report's page.
#include "jxRenderer/Routines.h"
#include "jxRenderer/TableStructure.h"
#include "jxRenderer/Tree.h"
#include "jxReport/Bitmaps.h"
#include "jxReport/HtmlText.h"
#include "jxReport/render_HTML.h"
#include "platform/objects/Text.h"
#include "zqStSkins/cssColors.h"
#include <QBuffer>
#include <QImageReader>

using jxRenderer::TtableStructure;
using zqxml::THtmlDocument;
using zqxml::TXmlNode;

namespace jxReport {
namespace {

constexpr qsizetype longText = 50; // wraps, or is cut when it is an address without "wrap"
constexpr int levelStep = 22;

bool isNamed(TXmlNode node, const char *name)
{
    return node.GetName().compare(QLatin1StringView(name), Qt::CaseInsensitive) == 0;
}

// Adds the item's look to what the target has instead of replacing it: class "tdbottomline" and
// "bold" become "tdbottomline bold", while styles are joined by ";". The item's style comes last,
// so its declaration wins over an equal one of the target. Empty attributes change nothing.
void copyLook(TXmlNode target, TXmlNode item)
{
    for (const char *name : {"class", "style", "title"}) {
        const QString value = item.GetAttrValue(name), before = value.isEmpty() ? QString() : target.GetAttrValue(name);
        if (!value.isEmpty())
            target.SetAttrValue(name, before.isEmpty() ? value : before + (name[0] == 's' ? u';' : u' ') + value);
    }
}

// Turns rows into HTML some at a time: as one document a long table would take much memory, and nobody could cancel its writing.
class RowWriter
{
public:
    // Call it once for each row and finish that row before the next call: every 500th call writes
    // out the rows so far and replaces the document, to which the earlier nodes belong.
    TXmlNode table()
    {
        if (++m_count % 500 == 0)
            write();
        return m_document.GetRootNode();
    }
    QByteArray html()
    {
        write();
        return m_html;
    }

private:
    static THtmlDocument empty()
    {
        // Without implied elements the root is the table itself, to which rows are appended
        // directly.
        return THtmlDocument::CreateFromMemory("<table></table>", "utf-8", THtmlDocument::NoImpliedElements);
    }
    void write()
    {
        const QByteArray text = m_document.SaveToDoc();
        // Keeps only what stands inside the table, so that the pieces join into one run of rows; 7
        // is the length of "<table>". The root must stay without attributes, or this search
        // wouldn't find its tag.
        const qsizetype begin = text.indexOf("<table>") + 7;
        m_html += QByteArrayView(text).sliced(begin, text.lastIndexOf("</table>") - begin);
        m_document = empty();
    }

    THtmlDocument m_document = empty();
    QByteArray m_html;
    int m_count = 0;
};

} // namespace

struct Trenderer_HTML::Cells
{
    const TtableStructure structure;
    const QString headerClass, cellClass;
    // Column id to index in structure.Columns; renderRow() finds an object's cell by it.
    QHash<QString, qsizetype> places{}; // of the columns
};

// Gives the rows without a table element around them. A definition that is missing is an error,
// but a part that isn't visible or has no tree gives an empty result. The columns are fixed before
// the first row is written, since header and rows both follow their order.
QByteArray Trenderer_HTML::renderTable(const QString &refId)
{
    const TXmlNode definition = findPart("data", refId);
    if (!definition)
        throw Exception(tr("html/data with ref_id \"%1\" section not found in the transformation file").arg(refId));
    const auto tree = IsVisible(refId, "tree") ? QueryTree(definition) : nullptr;
    if (!tree)
        return {};
    const QString header = definition.GetAttrValue("header").toLower(), given = definition.GetAttrValue("td_class");
    // A header is shown unless "no" or "off" is written; an absent attribute shows it. The default
    // cell class depends on this.
    const bool hasHeader = header != QLatin1StringView("no") && header != QLatin1StringView("off");
    Cells cells{TtableStructure(tree, CancelCheck()), definition.GetAttrValue("th_class"),
                !given.isEmpty() ? given : hasHeader ? QStringLiteral("tdbottomline") : QStringLiteral("tdbottomnoline")};
    for (size_t i = 0; i < cells.structure.Columns.size(); ++i)
        cells.places[cells.structure.Columns[i].id] = qsizetype(i);
    RowWriter rows;
    if (hasHeader)
        renderHeader(rows.table().AppendElement("thead").AppendElement("tr"), tree, cells);
    for (const TXmlNode row : tree->GetNode().Elements("row")) {
        CheckCancelled();
        renderRow(rows.table().AppendElement("tr"), row, cells);
    }
    return rows.html();
}

void Trenderer_HTML::renderHeader(TXmlNode row, const Ref<IreportTree> &tree, const Cells &cells)
{
    row.SetAttrValue("class", "th1");
    const auto header = tree->Header();
    for (const auto &column : cells.structure.Columns) {
        // Made before the source is looked up: a column without one still needs its cell, or the
        // later headings would stand over the wrong columns.
        TXmlNode cell = row.AppendElement("th");
        if (!cells.headerClass.isEmpty())
            cell.SetAttrValue("class", cells.headerClass);
        const auto source = header ? header->ObjectByRef(column.id) : nullptr;
        if (!source)
            continue;
        const QString script = source->ByName("render_nodetext"), align = source->ByName("align");
        SetNodeText(cell, script.isEmpty() ? Translate(column.id) : EvaluateText(script));
        if (!align.isEmpty())
            cell.SetAttrValue("align", align);
    }
}

void Trenderer_HTML::renderRow(TXmlNode row, TXmlNode source, const Cells &cells)
{
    copyLook(row, source);
    // Objects may come in any order, so they are sorted by column first. One whose ref_id has no
    // column is dropped; a column without an object stays empty here and gets a bare cell below.
    std::vector<TXmlNode> sources(cells.structure.Columns.size());
    for (const TXmlNode object : source.Elements("object"))
        if (const qsizetype place = cells.places.value(object.GetAttrValue("ref_id"), -1); place >= 0)
            sources[size_t(place)] = object;
    const int rowLevel = sources.empty() ? 0 : sources[0].GetAttrValue("level").toInt();
    // The first column's level speaks for the whole row. With a MaxLevel of 3, levels 1 and 2 get
    // "tablelevelup"; level 3, or none, gets the usual class.
    const bool above = rowLevel > 0 && rowLevel < cells.structure.MaxLevel;
    for (const TXmlNode object : sources) {
        TXmlNode cell = row.AppendElement("td");
        cell.CreateAttribute("class", above ? QStringLiteral("tablelevelup") : cells.cellClass);
        if (!object) // its place stays
            continue;
        // Level 1 isn't indented, level 3 by (3 - 1) * 22 = 44 pixels.
        if (const int level = object.GetAttrValue("level").toInt(); level > 1)
            cell.CreateAttribute("style", QStringLiteral("padding-left: %1px;").arg((level - 1) * levelStep));
        renderCell(cell, object);
    }
}

void Trenderer_HTML::renderCell(TXmlNode cell, TXmlNode source)
{
    // Set first, since renderText() takes it away again for text that has to wrap.
    cell.CreateAttribute("nowrap", "nowrap");
    if (const QString align = source.GetAttrValue("align"); !align.isEmpty())
        cell.SetAttrValue("align", align);
    std::vector<TXmlNode> items;
    for (const TXmlNode item : source.Elements())
        if (!item.IsElement("rows"))
            items.push_back(item);
    // The source is its own text then. This returns before copyLook() below, because renderText()
    // copies the look itself and classes would be added twice.
    if (items.empty())
        return renderText(cell, source, cell);
    copyLook(cell, source);
    if (items.size() == 1 && isNamed(items[0], "text"))
        return renderItem(cell, items[0], cell);
    if (items[0].GetAttrValue("align") == QLatin1StringView("right")) // so that bars begin below each other
        std::stable_partition(items.begin(), items.end(), [](TXmlNode item) { return !isNamed(item, "bar"); });
    for (const TXmlNode item : items)
        renderItem(cell.AppendElement("span"), item, cell);
}

// Fills `target` with one item and calls itself for the parts of a group, each in its own span.
// Alignment goes to the cell, not to the target, so the last item that names one decides. A
// checkbox writes nothing, and a name not handled here is taken as text.
void Trenderer_HTML::renderItem(TXmlNode target, TXmlNode item, TXmlNode cell)
{
    if (const QString align = item.GetAttrValue("align"); !align.isEmpty())
        cell.SetAttrValue("align", align);
    if (isNamed(item, "bar") || isNamed(item, "progress"))
        return renderBar(target, item);
    if (isNamed(item, "image"))
        return renderImage(target, item);
    if (isNamed(item, "group"))
        for (const TXmlNode part : item.Elements())
            renderItem(target.AppendElement("span"), part, cell);
    else if (!isNamed(item, "checkbox"))
        renderText(target, item, cell);
}

void Trenderer_HTML::renderText(TXmlNode target, TXmlNode item, TXmlNode cell)
{
    const QString script = item.GetAttrValue("render_nodetext"), address = item.GetAttrValue("href");
    QString text = script.isEmpty() ? jxRenderer::ValueText(item, processor()->GetLocale()) : EvaluateText(script);
    copyLook(target, item);
    if (text.isEmpty())
        return;
    // Items after the first get a blank before them. A cell is excluded since the cells before it
    // count as previous nodes, and this must be asked before `target` becomes the new link, which
    // has none.
    const bool follows = target != cell && target.GetPrevious();
    if (jxRenderer::IsSafeAddress(address)) {
        target = target.AppendElement("a");
        target.SetAttrValue("href", address);
        if (text.size() > longText && !text.contains(u'\n') && !item.AttributeExists("wrap")) {
            target.SetAttrValue("title", text);
            // Cuts to 50 characters, or to 49 if the 50th is the first half of a surrogate pair,
            // which mustn't be split. The title keeps the whole text.
            text = text.left(longText - text[longText - 1].isHighSurrogate()) + QStringLiteral("...");
        }
        cell.FreeAttribute("nowrap"); // else addresses make the page wider than paper
    } else if (text.size() > longText) {
        cell.FreeAttribute("nowrap");
        cell.SetAttrValue("data-prose", "1"); // else the other columns may leave it a word a line
    }
    if (item.AttributeExists("wrap"))
        cell.FreeAttribute("nowrap");
    if (follows)
        text.prepend(u' ');
    const qsizetype host = target.IsElement("a") ? text.indexOf(QLatin1StringView("://")) : -1;
    // Searched in the final text, after cutting and the added blank. With "://" at 5 and the next
    // slash at 19, `path` is 20, just behind that slash. No such slash gives 0, and one at the
    // very end leaves nothing to break off; both are written in one piece.
    const qsizetype path = host < 0 ? 0 : text.indexOf(u'/', host + 3) + 1;
    if (path == 0 || path == text.size())
        return SetNodeText(target, text);
    target.AppendElement("span").SetText(text.left(path)); // an address breaks behind its host first
    target.AppendElement("wbr");
    target.AppendElement("span").SetText(text.sliced(path));
}

void Trenderer_HTML::renderBar(TXmlNode target, TXmlNode item) const
{
    constexpr int width = 60;
    const double most = item.GetAttrValue("maxvalue").toDouble(), value = item.GetAttrValue("value").toDouble();
    // 30 of 40 gives 0.75 * 60 = 45 pixels. Values outside the range are held at 0 or 60, and a
    // maximum that is absent or not above zero gives 0 instead of a division.
    const int length = most > 0 ? int(std::lround(std::clamp(value / most, 0.0, 1.0) * width)) : 0;
    const bool hatched = item.GetAttrValue("hatch").compare(QLatin1StringView("true"), Qt::CaseInsensitive) == 0;
    target.SetAttrValue("class", "bars");
    TXmlNode bar = target.AppendElement("span");
    bar.SetAttrValue("class", hatched ? "bar hatch" : "bar");
    bar.SetAttrValue("style", QStringLiteral("background-color: %1; width: %2px;")
                                  .arg(zqStSkins::ExprToColor(item.GetAttrValue("color"), Qt::red).name()).arg(length));
}

void Trenderer_HTML::renderImage(TXmlNode target, TXmlNode item)
{
    const QString source = item.GetAttrValue("src"), archive = item.GetAttrValue("archive");
    if (source.isEmpty())
        return;
    QString &address = m_images[archive + u'\n' + source];
    // Null means not tried yet, empty means tried without getting an image. So an image is loaded
    // once however many rows show it, and a failed one isn't loaded again.
    if (address.isNull()) {
        QByteArray data = LoadStream(source, archive).value_or(QByteArray());
        const QString name = BmpToPng(source, data) ? source + QStringLiteral(".png") : source;
        QBuffer buffer(&data);
        // Read after BmpToPng(), so that the bytes checked are those added to the page.
        address = QImageReader(&buffer).canRead() ? m_page->AddFile(name, data) : QStringLiteral("");
    }
    if (address.isEmpty())
        return;
    TXmlNode picture = target.AppendElement("img");
    copyLook(picture, item);
    picture.SetAttrValue("src", address);
    picture.SetAttrValue("alt", "");
}

} // namespace jxReport

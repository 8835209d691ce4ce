// A report's table in a tree of the suite's windows, and such a tree as a report's table.
#include "jxRenderer/Tree.h"
#include "jxRenderer/jxRenderer.h"
#include "jxReportTree/Sources.h"
#include "jxReportTree/TreeExport.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqUtils/gvMisc.h"
#include <QDir>
#include <QPointer>

using namespace jxRenderer;
using zqStSkinTree::TCell;
using zqStSkinTree::TColumn;
using zqStSkinTree::TNode;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace jxReportTree {
namespace {

using Pictures = QHash<QString, QImage>; // by archive and name

// The same name may stand for different pictures in two archives, so both are part of the key.
QString pictureKey(TXmlNode item)
{
    return item.GetAttrValue("archive") + '#' + item.GetAttrValue("src");
}

TColumn columnOf(TXmlNode object)
{
    // "120" gives 120 pixels, "50%" gives 100 and a column that stretches, and a missing width
    // gives 100 without stretching.
    const QString width = object.GetAttrValue("width"), align = object.GetAttrValue("align");
    bool isNumber = false;
    const int pixels = width.toInt(&isNumber);
    return {.caption = object.GetAttrValue("ref_id"),
            .width = isNumber ? pixels : 100,
            .align = align == "right" ? Qt::AlignRight : align == "center" ? Qt::AlignHCenter : Qt::AlignLeft,
            .stretch = width.endsWith('%') || width.contains("auto")};
}

// Adds one item to what the cell already has. Groups are flattened, since a cell of the tree knows
// no nesting, and items of unknown name, among them nested rows, are passed over.
void addItem(TCell &cell, TXmlNode item, const Pictures &pictures)
{
    const QString name = item.GetName();
    if (name == "group") {
        for (const TXmlNode part : item.Elements())
            addItem(cell, part, pictures);
    } else if (name == "image") {
        // Images without a source and those that couldn't be loaded give a null picture and take
        // no place in the cell.
        if (const QImage picture = pictures.value(pictureKey(item)); !picture.isNull())
            cell.pictures << QIcon(QPixmap::fromImage(picture));
    } else if (name == "bar" || name == "progress") {
        // 30 of 120 gives 0.25, and 150 of 120 is cut to 1. A missing or zero maximum gives 0
        // instead of a division by it.
        const double maximum = item.GetAttrValue("maxvalue").toDouble();
        cell.bar = maximum < 0.01 ? 0 : qBound(0.0, item.GetAttrValue("value").toDouble() / maximum, 1.0);
    } else if (name == "checkbox") {
        const QString value = item.GetAttrValue("value");
        cell.check = value.toInt() || value.compare("true", Qt::CaseInsensitive) == 0 ? Qt::Checked : Qt::Unchecked;
    } else if (name == "text" || name == "link") {
        const QString text = item.GetAttrValue("value");
        // Several texts are joined by blanks, but the cell has one style and one link: the first
        // that isn't empty wins, and within an item rlink goes before href.
        cell.text += cell.text.isEmpty() || text.isEmpty() ? text : ' ' + text;
        if (cell.style.isEmpty())
            cell.style = item.GetAttrValue("class");
        if (cell.link.isEmpty())
            cell.link = item.AttributeExists("rlink") ? ReportLink + item.GetAttrValue("rlink") : item.GetAttrValue("href");
    }
}

TCell cellOf(TXmlNode object, const Pictures &pictures)
{
    TCell cell;
    // The alignment of the object itself goes first, then that of the first item that states one.
    QString align = object.GetAttrValue("align");
    bool hasItems = false;
    for (const TXmlNode item : object.Elements()) {
        // Nested rows aren't content of the cell, so an object that has nothing else still shows
        // its "value" attribute.
        hasItems = hasItems || !item.IsElement("rows");
        addItem(cell, item, pictures);
        align = align.isEmpty() ? item.GetAttrValue("align") : align;
    }
    if (!hasItems)
        cell.text = object.GetAttrValue("value");
    bool isNumber = false;
    if (const double number = QLocale().toDouble(cell.text, &isNumber); isNumber && MayBeFigure(align))
        cell.value = number; // sorts as one
    return cell;
}

// Keeps the finished document and its pictures, so that ShowIn() needs neither the renderer nor
// the report's data.
class TrenderedTree : public Object<IrenderedReport, IrenderedReportTree>
{
public:
    TrenderedTree(const TXmlDocument &document, const Pictures &pictures) : m_document(document), m_pictures(pictures) {}

    void ShowIn(zqStSkinTree::TTree &tree) override
    {
        const TXmlNode rows = m_document.GetRootNode().FirstElement("rows");
        std::vector<TColumn> columns;
        QStringList ids;
        for (const TXmlNode object : rows.FirstElement("header").Elements("object")) {
            columns.push_back(columnOf(object));
            ids << columns.back().caption;
        }
        // Lives to the end of the method and so spans the clearing, the new columns and all rows.
        const zqStSkinTree::TTree::TUpdate update(tree);
        tree.Clear();
        tree.setColumns(columns);
        addRows(*tree.Root(), rows, ids);
    }

private:
    void addRows(TNode &parent, TXmlNode rows, const QStringList &ids)
    {
        for (const TXmlNode row : rows.Elements("row")) {
            QVariantList cells(ids.size());
            for (const TXmlNode object : row.Elements("object")) {
                // Cells find their column by id and not by position. Ids that the header lacks are
                // dropped, and columns without an object keep an invalid QVariant.
                if (const qsizetype column = ids.indexOf(object.GetAttrValue("ref_id")); column >= 0)
                    cells[column] = cellOf(object, m_pictures);
            }
            TNode &node = *parent.add(cells);
            // Any object may hold child rows, not just the first. They use the ids of the
            // outermost header, and their own headers aren't read.
            for (const TXmlNode object : row.Elements("object"))
                addRows(node, object.FirstElement("rows"), ids);
            // Nodes are open unless the first object says expand="false".
            node.setOpen(row.FirstElement("object").GetAttrValue("expand") != "false");
        }
    }

    const TXmlDocument m_document;
    const Pictures m_pictures;
};

class TrendererTree : public Extend<TjxCustomRenderer, IreportRendererTree>
{
public:
    explicit TrendererTree(const Ref<IreportDataProcessor> &processor) : Extend("tree", processor) {}

private:
    // Builds a document of its own from the table, completes its header and loads the pictures,
    // all before the result is handed out.
    Ref<IrenderedReport> DoRender(TXmlNode definition) override
    {
        const auto tree = QueryTree(definition);
        if (!tree)
            throw Exception(tr("The report names no table for its tree."));
        TXmlDocument document = TXmlDocument::Create();
        document.SetRootNode(TXmlNode::Create("report"));
        tree->AppendTo(document.GetRootNode(), CancelCheck());
        // The first rows are often groups, which lack most of the columns.
        if (const auto columns = tree->SubTree(std::numeric_limits<int>::max(), CancelCheck())->Header()) {
            // The new header lands behind the rows, which does no harm: ShowIn() looks for header
            // and rows by name.
            const TXmlNode rows = document.GetRootNode().FirstElement("rows");
            rows.FirstElement("header").Free();
            TXmlNode(rows).AppendChild(columns->GetNode().Clone());
        }
        // With this switch the document is also saved to the Debug folder, with the header already
        // replaced and the pictures only as references.
        if (platform::hasSwitch("logex")) {
            const QString folder = platform::programFolder() + "/Debug", table = tree->ByName("ref_id");
            QDir().mkpath(folder);
            document.SaveToFile(folder + '/' + zqUtils::CorrectFileName(processor()->GetRepID() + "_vestra_" + table + ".xml"));
        }
        Pictures pictures;
        loadPictures(document.GetRootNode(), pictures);
        return std::make_shared<TrenderedTree>(document, pictures);
    }

    void loadPictures(TXmlNode element, Pictures &pictures)
    {
        for (const TXmlNode child : element.Elements()) {
            if (!child.IsElement("image")) {
                // Each picture is loaded once however many cells show it. One that failed stays in
                // the hash as a null image and isn't tried again.
                loadPictures(child, pictures);
            } else if (const QString key = pictureKey(child); child.AttributeExists("src") && !pictures.contains(key)) {
                try {
                    pictures[key] = QImage::fromData(LoadStream(child.GetAttrValue("src"), child.GetAttrValue("archive")).value_or(QByteArray()));
                } catch (const Exception &) { // a cell without its picture still tells the rest
                    pictures[key] = {};
                }
            }
        }
    }
};

class TreportDataSourceTree : public Object<IreportDataSource, IreportDataSourceTree>
{
public:
    void SetTree(zqStSkinTree::TTree &tree) override { m_tree = &tree; }
    void Fill(const Ref<jxFactory::IjxData> &data) override { FillAs(data, "tree"); }
    void FillAs(const Ref<jxFactory::IjxData> &data, const QString &name) override
    {
        // Without a tree, or with data that isn't XML, nothing is written and no error is raised.
        if (m_tree && query<jxFactory::IXmlObject>(data))
            ExportTree(*m_tree, data, name);
    }

private:
    // Becomes null when the tree is destroyed, so a later Fill() does nothing instead of reading a
    // dead widget.
    QPointer<zqStSkinTree::TTree> m_tree;
};

} // namespace
} // namespace jxReportTree

// Has C linkage, so the exported name is unmangled and can be looked up as it stands.
extern "C" Ref<IInterface> GetRendererTree(const Ref<jxReport::IreportDataProcessor> &processor)
{
    return std::make_shared<jxReportTree::TrendererTree>(processor);
}

// Takes no processor, since a data source writes to the data that Fill() is given.
extern "C" Ref<IInterface> GetDataSourceTree()
{
    return std::make_shared<jxReportTree::TreportDataSourceTree>();
}

/*
 * Turns a tree control into nested "rows" elements of a report's XML data. ExportTree removes an
 * older table of the same name, then a short-lived TreeExport collects the visible columns and
 * walks the shown nodes twice. The first walk counts pictures and bars, and the second writes the
 * rows with that count, so the order can't be changed. Child rows stand inside the first visible
 * column's object of their parent row. Texts carry a plain value and, where the report's language
 * matters, a script expression in render_nodetext.
 */
#include "jxReportTree/TreeExport.h"
#include "core/Coreinst.h"
#include "jxRenderer/Routines.h"
#include "zqStSkinTree/CellExport.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/cssColors.h"
#include "zqStSkins/uSkinManager.h"
#include <QCryptographicHash>
#include <QUrl>

using jxRenderer::QuoteScriptString;
using zqStSkins::ColorToHTML;
using zqStSkins::SkinManager;
using zqStSkinTree::TBaseVirtualTree;
using zqStSkinTree::TCell;
using zqStSkinTree::TChange;
using zqStSkinTree::TColumn;
using zqStSkinTree::TNode;
using zqxml::TXmlNode;

namespace jxReportTree {
namespace {

// Serves both as the name of the data table and as the "archive" attribute of each picture, by
// which the picture is looked up again.
const QString imageTable = "report_images";

// Vertical flags don't count, and an alignment without a horizontal flag gives "left".
QString alignment(Qt::Alignment align)
{
    return align & Qt::AlignRight ? "right" : align & Qt::AlignHCenter ? "center" : "left";
}

QString translated(const QString &text)
{
    return "_(" + QuoteScriptString(text) + ')';
}

// What a header may shorten is our text, the rest are the user's names.
QString translatedCaption(const TColumn &column)
{
    // With caption "Clicks, Ann" and shortens "Clicks", only "Clicks" is put through _() and ",
    // Ann" stays a literal. An empty shortens needs its own case, since indexOf() finds an empty
    // string at 0.
    const QString caption = column.caption.trimmed();
    const qsizetype ours = column.shortens.isEmpty() ? -1 : caption.indexOf(column.shortens);
    if (ours < 0)
        return translated(caption);
    return QuoteScriptString(caption.left(ours)) + '+' + translated(column.shortens) + '+' + QuoteScriptString(caption.mid(ours + column.shortens.size()));
}

class TreeExport
{
public:
    TreeExport(const zqStSkinTree::TTree &tree, const Ref<jxFactory::IjxData> &data);
    void run(TXmlNode target, const QString &name)
    {
        countPictures(m_tree.Root()->shown());
        addRows(target, name, m_tree.Root()->shown());
    }

private:
    void addRows(TXmlNode parent, const QString &name, std::span<TNode *const> nodes);
    void countPictures(std::span<TNode *const> nodes);
    void addCell(TXmlNode object, const TNode &node, int column);
    TXmlNode addText(TXmlNode object, const TCell &cell);
    void addChange(TXmlNode object, const TChange &change);
    void addPicture(TXmlNode object, const QIcon &picture);
    QString address(const TCell &cell) const;

    // Only referred to, so the tree has to outlive this object, which ExportTree keeps for a
    // single run.
    const zqStSkinTree::TTree &m_tree;
    const Ref<jxFactory::IjxTable> m_images;
    QStringList m_names; // of all pictures in the report
    // File name by the icon's cache key, so that an icon used in many rows is encoded and hashed
    // once.
    QHash<qint64, QString> m_known;
    Ref<core::ISiteGeneric> m_site;
    struct Column
    {
        // The logical index, which the tree's columns and cells go by, while the order of
        // m_columns is the one on screen.
        int index;
        QString id;
    };
    std::vector<Column> m_columns;
    QHash<std::pair<int, int>, qsizetype> m_pictures; // the most in a cell, by level and column
    QSet<int> m_bars; // columns that have some
};

TreeExport::TreeExport(const zqStSkinTree::TTree &tree, const Ref<jxFactory::IjxData> &data) : m_tree(tree), m_images(data->Table(imageTable))
{
    // A second tree written to the same data finds the pictures of the first here and doesn't add
    // them again.
    for (auto row = m_images->FirstRow(); row; row = row->NextRow())
        m_names << row->GetValue("name").toString();
    // Without a project m_site stays null, and address() then leaves paths unresolved.
    if (const int project = data->Params()->GetValue("project::localid").toInt(); project > 0)
        m_site = core::SiteManager()->ById(project);
    QSet<QString> ids;
    for (int place = 0; place < tree.Header().count(); ++place) {
        const int index = tree.Header().logicalIndex(place);
        if (tree.Header().isSectionHidden(index))
            continue;
        QString id = tree.Items().columns()[size_t(index)].caption;
        // Cells are matched to columns by this id, so it has to be unique: three columns "Name"
        // become "Name", "Name " and "Name  ".
        while (ids.contains(id)) // a blank at the end isn't seen
            id += ' ';
        ids << id;
        m_columns.push_back({index, id});
    }
}

// Calls itself for the children of each node. Every level repeats the header, and a nested table
// is called "tree" whatever the name of the outermost one.
void TreeExport::addRows(TXmlNode parent, const QString &name, std::span<TNode *const> nodes)
{
    TXmlNode rows = parent.AppendElement("rows");
    rows.SetAttrValue("ref_id", name);
    TXmlNode header = rows.AppendElement("header");
    for (const auto &[index, id] : m_columns) {
        TXmlNode object = header.AppendElement("object");
        object.SetAttrValue("ref_id", id);
        object.SetAttrValue("width", QString::number(m_tree.Header().sectionSize(index)));
        const TColumn &column = m_tree.Items().columns()[size_t(index)];
        object.SetAttrValue("align", alignment(column.align));
        if (!id.trimmed().isEmpty())
            object.SetAttrValue("render_nodetext", ": " + translatedCaption(column));
    }
    for (const TNode *node : nodes) {
        TXmlNode row = rows.AppendElement("row");
        for (const auto &[index, id] : m_columns) {
            TXmlNode object = row.AppendElement("object");
            object.SetAttrValue("ref_id", id);
            const bool first = index == m_columns.front().index;
            if (first)
                object.SetAttrValue("level", QString::number(node->level() + 1));
            // Has to come before the nested rows are added, because addCell() sets "align" on all
            // children that the object has by then.
            addCell(object, *node, index);
            if (first && !node->shown().empty())
                addRows(object, "tree", node->shown());
        }
    }
}

// Cells with fewer pictures and bars than others get empty ones, so that the texts stand below each other.
void TreeExport::countPictures(std::span<TNode *const> nodes)
{
    for (const TNode *node : nodes) {
        for (const auto &[index, id] : m_columns) {
            // Pictures are counted per level, so a deep level with many of them doesn't indent the
            // texts of the others. Bars are noted for the whole column.
            qsizetype &most = m_pictures[{node->level(), index}];
            const TCell cell = m_tree.Items().cell(*node, index);
            most = std::max(most, cell.pictures.size());
            if (cell.bar > 0)
                m_bars << index;
        }
        countPictures(node->shown());
    }
}

void TreeExport::addCell(TXmlNode object, const TNode &node, int column)
{
    const TBaseVirtualTree &items = m_tree.Items();
    TCell cell = items.cell(node, column);
    // Without a second line the day is taken out of the text and gets a text item of its own
    // behind the change. With one, cell.day stays set and addText() deals with it inside the
    // single text.
    TCell day{.style = cell.style, .day = cell.day};
    if (cell.below.isEmpty()) {
        day.text = zqStSkinTree::TakeDay(cell);
        cell.day = {};
    }
    // Tests whether there is a check at all, so an unchecked box is written too, as 0.
    if (const auto check = items.hasCheck(items.index(0, column)) ? node.check() : cell.check)
        object.AppendElement("checkbox").SetAttrValue("value", QString::number(*check));
    // Past the cell's own pictures value() gives a null icon, for which addPicture() writes an
    // empty image.
    for (qsizetype i = 0; i < m_pictures.value({node.level(), column}); ++i)
        addPicture(object, cell.pictures.value(i));
    if (m_bars.contains(column)) {
        TXmlNode bar = object.AppendElement("bar");
        // The bar is a fraction: 0.375 is written as "37.50" of 100.
        bar.SetAttrValue("value", QString::number(cell.bar * 100, 'f', 2));
        bar.SetAttrValue("maxvalue", "100");
        bar.SetAttrValue("color", ColorToHTML(SkinManager().getColor("accent")));
    }
    if (!cell.text.isEmpty())
        addText(object, cell);
    if (cell.below.isEmpty())
        addChange(object, cell.change);
    if (!day.text.isEmpty())
        addText(object, day);
    for (TXmlNode item = object.GetChildren(); item; item = item.GetNext())
        item.SetAttrValue("align", alignment(cell.align ? cell.align : items.columns()[size_t(column)].align));
}

TXmlNode TreeExport::addText(TXmlNode object, const TCell &cell)
{
    TXmlNode text = object.AppendElement("text");
    QString value = cell.text, format;
    if (!cell.below.isEmpty()) { // all in one text, which is all that some formats take of a cell
        value = (value + u' ' + TextOfChange(cell.change)).trimmed() + QString(u'\n' + cell.below).replace(u'\n', "\r\n");
    } else if (const QString number = ShownNumber(cell); !number.isEmpty()) {
        value = number;
        // The format gets as many decimals as the number shows: "1234.50" gives "%.{#,##0.00}",
        // "1234" gives "%.{#,##0}". Dates below are handled only if the text is exactly what the
        // locale makes of the value, as anything added to it would be lost.
        format = "%.{#,##0" + (number.contains('.') ? '.' + QString(number.section('.', 1).size(), '0') : QString()) + '}';
    } else if (cell.value.typeId() == QMetaType::QDate && cell.text == QLocale().toString(cell.value.toDate(), QLocale::ShortFormat)) {
        value = cell.value.toDate().toString("yyyy-MM-dd");
        format = "%d{ddddd}";
    } else if (cell.value.typeId() == QMetaType::QDateTime && cell.text == QLocale().toString(cell.value.toDateTime(), QLocale::ShortFormat)) {
        value = cell.value.toDateTime().toString("yyyy-MM-dd HH:mm");
        format = "%d{ddddd hh:nn}";
    }
    text.SetAttrValue("value", value);
    if (cell.day.isValid()) {
        const QString shown = QLocale().toString(cell.day, QLocale::ShortFormat), day = cell.day.toString(Qt::ISODate);
        // Where the locale writes the day as 05.03.24, 'Rank (05.03.24)' becomes 'Rank
        // ('+format('%d{ddddd}','2024-03-05')+')'. This relies on QuoteScriptString using single
        // quotes. If the day isn't in the text, nothing is replaced.
        text.SetAttrValue("render_nodetext", ": " + QuoteScriptString(value).replace('(' + shown + ')', "('+format('%d{ddddd}','" + day + "')+')"));
    } else if (!format.isEmpty())
        text.SetAttrValue("render_nodetext", ": format(" + QuoteScriptString(format) + ',' + QuoteScriptString(value) + ')');
    else if (cell.translate && cell.below.isEmpty())
        text.SetAttrValue("render_nodetext", ": " + translated(value));
    if (const QString link = address(cell); !link.isEmpty())
        text.SetAttrValue("href", link);
    if (!cell.style.isEmpty()) {
        const auto &look = zqStSkins::getStyle(cell.style)->Normal;
        text.SetAttrValue("style", "color: " + ColorToHTML(look.Text) + (look.Font.bold() ? "; font-weight: bold" : ""));
    }
    return text;
}

// Commands of the tool's own mean nothing in a report, nor do scripts that a page had for a link.
QString TreeExport::address(const TCell &cell) const
{
    // A path from the site's root would lead nowhere outside the tool, so it is completed with the
    // project's address.
    if (cell.link.startsWith('/') && m_site)
        return QUrl(m_site->GetUrl()).resolved(QUrl(cell.link)).toString();
    return jxRenderer::IsSafeAddress(cell.link) ? cell.link : QString();
}

void TreeExport::addChange(TXmlNode object, const TChange &change)
{
    if (change.kind == TChange::None)
        return;
    const QString shown = TextOfChange(change);
    TXmlNode text = object.AppendElement("text");
    text.SetAttrValue("value", shown);
    if (change.by) // "(▲3)", with the number as the report's language writes it
        text.SetAttrValue("render_nodetext", ": " + QuoteScriptString(shown.first(2)) + "+format('%.{#,##0}','" + QString::number(change.by) + "')+')'");
    text.SetAttrValue("style", "color: " + ColorToHTML(ColorOfChange(change)));
}

void TreeExport::addPicture(TXmlNode object, const QIcon &picture)
{
    TXmlNode item = object.AppendElement("image");
    if (picture.isNull())
        return;
    // A reference into the hash: the name assigned below is remembered by it, so nothing may be
    // inserted into m_known until then.
    QString &name = m_known[picture.cacheKey()];
    if (name.isEmpty()) {
        const QByteArray bytes = zqStSkinTree::PictureAsPng(picture);
        // The name comes from the content, so different icons with the same PNG bytes share one
        // row of the table.
        name = QCryptographicHash::hash(bytes, QCryptographicHash::Md5).toHex() + ".png";
        if (!m_names.contains(name)) {
            m_names << name;
            const auto row = m_images->AddRow();
            row->SetValue("name", name);
            row->SetValue("image", QString::fromLatin1(bytes.toHex().toUpper()));
        }
    }
    item.SetAttrValue("src", name);
    item.SetAttrValue("archive", imageTable);
}

} // namespace

void ExportTree(const zqStSkinTree::TTree &tree, const Ref<jxFactory::IjxData> &data, const QString &name)
{
    // The data has to offer IXmlObject, which the caller checks. Only tables directly below its
    // node are compared, and the pictures of a removed one stay in "report_images".
    TXmlNode target = query<jxFactory::IXmlObject>(data)->GetNode();
    for (TXmlNode rows : target.Elements("rows")) {
        if (rows.GetAttrValue("ref_id") == name)
            rows.Free();
    }
    TreeExport(tree, data).run(target, name);
}

} // namespace jxReportTree

// The forms of a report that the engine makes itself.
#include "jxRenderer/TableStructure.h"
#include "jxRenderer/Tree.h"
#include "jxReport/render_HTML.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqUtils/Csv.h"
#include "zqUtils/PatternFormat.h"

using jxRenderer::TjxRenderedData;
using jxRenderer::TjxRenderedFiles;
using jxRenderer::TrendererToFile;
using zqExport::TExportPage;
using zqxml::TXmlNode;

namespace jxReport {
namespace {

// An empty list of names gives a result without files, not null.
Ref<IrenderedReport> files(const QStringList &names)
{
    const auto files = std::make_shared<TjxRenderedFiles>();
    for (const QString &name : names)
        files->AddFile(name);
    return files;
}

// Makes a page either as files on disk or, after SetInMemory(true), as named blocks of data. The
// choice has to be made before rendering.
class TrendererHTML : public Extend<Trenderer_HTML, IreportRendererHTML>
{
public:
    using Extend::Extend;
    QString GetExtension() const override { return QStringLiteral(".htm"); }
    bool GetInMemory() const override { return m_inMemory; }
    void SetInMemory(bool inMemory) override { m_inMemory = inMemory; }

private:
    Ref<IrenderedReport> DoRender(TXmlNode definition) override
    {
        TExportPage page(m_inMemory ? TExportPage::Memory : TExportPage::Folder, GetFileName());
        MakePage(definition, page);
        if (!m_inMemory)
            return files(page.Save());
        // In memory nothing is saved. The page comes first under the fixed name index.htm, and its
        // other files follow under the names they have in the page.
        const auto data = std::make_shared<TjxRenderedData>();
        data->AddData(QStringLiteral("index.htm"), page.Html);
        for (const auto &file : std::as_const(page.Files))
            data->AddData(file.name, file.data);
        return data;
    }

    bool m_inMemory = false;
};

// One class for MHT and MSG: the interface decides the extension, and the rendering is the same
// code. DoRender() passes on the file name but not the kind. The base class depends on the
// template parameter, so its members need this-> to be found.
template<class I>
class TrendererArchive : public Extend<Trenderer_HTML, I>
{
public:
    using Extend<Trenderer_HTML, I>::Extend;
    QString GetExtension() const override
    {
        return std::is_same_v<I, IreportRendererMSG> ? QStringLiteral(".msg") : QStringLiteral(".mht");
    }

private:
    Ref<IrenderedReport> DoRender(TXmlNode definition) override
    {
        TExportPage page(TExportPage::Archive, this->GetFileName());
        this->MakePage(definition, page);
        return files(page.Save());
    }
};

// All tables that the transformation has for trees.
class TrendererXML : public TrendererToFile<IreportRendererXML, IreportRendererFileExt>
{
public:
    explicit TrendererXML(const Ref<IreportDataProcessor> &processor) : TrendererToFile("tree", processor) {}
    QString GetExtension() const override { return QStringLiteral(".xml"); }

private:
    Ref<IrenderedReport> DoRender(TXmlNode definition) override
    {
        auto document = zqxml::TXmlDocument::Create();
        document.SetRootNode(TXmlNode::Create("viewer_report"));
        // Starts at the given definition and goes on through its following siblings; elements
        // other than tree are skipped.
        for (; definition; definition = definition.GetNext()) {
            if (!definition.IsElement("tree"))
                continue;
            const auto tree = QueryTree(definition);
            // A tree that cannot be had ends the loop, but the file is still written with the
            // trees collected so far.
            if (!tree)
                break;
            tree->AppendTo(document.GetRootNode(), CancelCheck());
            CheckCancelled();
        }
        document.SaveToFile(GetFileName());
        return files({GetFileName()});
    }
};

// Writes one table as a spreadsheet file. Two locales are at work: the report's for reading
// formatted text, and the user's own for writing the numbers and lines.
class TrendererCSV : public TrendererToFile<IreportRendererCSV, IreportRendererFileExt>
{
public:
    explicit TrendererCSV(const Ref<IreportDataProcessor> &processor) : TrendererToFile("csv", processor) {}
    QString GetExtension() const override { return QStringLiteral(".csv"); }

private:
    Ref<IrenderedReport> DoRender(TXmlNode definition) override;
    QStringList texts(TXmlNode cell) const;
    QString text(TXmlNode item, const QString &cellAlign) const;

    const QLocale m_locale; // that of the same user's spreadsheet
};

// Takes two passes, because the number of fields a column needs is known only after all its cells
// have been read. The first collects the texts and the widths, the second pads each cell to the
// width of its column.
Ref<IrenderedReport> TrendererCSV::DoRender(TXmlNode definition)
{
    auto tree = QueryTree(definition);
    // Without a tree no file is written, and the result names none.
    if (!tree)
        return files({});
    tree = tree->SubTree(std::numeric_limits<int>::max(), CancelCheck());
    const jxRenderer::TtableStructure structure(tree, CancelCheck());
    // What stands beside a cell's first text, such as the change since last time, has columns of its own behind it.
    std::vector<std::vector<QStringList>> rows;
    // Each width starts at 1, so a column keeps its field even if all its cells are empty, and its
    // caption has room.
    std::vector<qsizetype> widths(structure.Columns.size(), 1);
    QHash<QString, size_t> places;
    for (const auto &column : structure.Columns)
        places.insert(column.id, places.size());
    for (const TXmlNode row : tree->GetNode().Elements("row")) {
        CheckCancelled();
        // Starts with an empty list for each column, so a cell missing from the row still gets its
        // fields in the second pass.
        auto &cells = rows.emplace_back(widths.size());
        for (const TXmlNode cell : row.Elements("object")) {
            // Cells whose ref_id is not among the structure's columns are left out.
            if (const auto place = places.constFind(cell.GetAttrValue("ref_id")); place != places.constEnd()) {
                cells[*place] = texts(cell);
                widths[*place] = std::max(widths[*place], cells[*place].size());
            }
        }
    }
    std::vector<QStringList> captions;
    for (const auto &column : structure.Columns)
        captions.push_back({column.id});
    // The captions become an ordinary first row and are padded like the others, which keeps them
    // above the first text of their column.
    rows.insert(rows.begin(), captions);
    QByteArray lines;
    for (const auto &cells : rows) {
        QStringList fields;
        for (size_t i = 0; i < cells.size(); ++i) {
            fields << cells[i];
            // Appends empty fields up to the column's width. If one cell holds 10 and +2, the
            // width is 2; a cell with only 7 then gets one empty field, and an empty cell gets
            // two. The difference is never negative, as the width is the largest count found and
            // at least 1.
            fields.resize(fields.size() + widths[i] - cells[i].size());
        }
        lines += zqUtils::CsvLine(fields, m_locale);
    }
    zqUtils::WriteCsv(GetFileName(), lines);
    return files({GetFileName()});
}

// Gives the texts of a cell, one for each field. Nested rows do not count as items, so a cell that
// has nothing else gives its own text, as does a cell without children.
QStringList TrendererCSV::texts(TXmlNode cell) const
{
    const QString align = cell.GetAttrValue("align");
    QStringList texts;
    bool hasItems = false; // a cell that holds pictures alone is empty
    for (const TXmlNode item : cell.Elements()) {
        const QString name = item.GetName().toUpper();
        hasItems = hasItems || name != QLatin1StringView("ROWS");
        // An item of the class totals without a value is left out, but it still counts as an item,
        // so the cell's own text does not take its place.
        const bool isTotal = item.GetAttrValue("class") == QLatin1StringView("totals") && item.GetAttrValue("value").isEmpty();
        if ((name == QLatin1StringView("TEXT") || name == QLatin1StringView("LINK")) && !isTotal)
            texts << text(item, align);
    }
    return hasItems ? texts : QStringList(text(cell, align));
}

QString TrendererCSV::text(TXmlNode item, const QString &cellAlign) const
{
    // Values that are already whole or floating-point numbers skip the formatting for readers, so
    // nothing has to be parsed back.
    if (const QVariant value = jxRenderer::ValueOf(item); value.typeId() == QMetaType::LongLong || value.typeId() == QMetaType::Double)
        return zqUtils::CsvNumber(value.toString(), m_locale);
    // Formatted for the report's readers, whose language may be another.
    const QLocale locale = processor()->GetLocale();
    const QString text = jxRenderer::ValueText(item, locale), align = item.GetAttrValue("align");
    // The item's own alignment goes before that of the cell. Only text whose alignment suits a
    // figure is tried as a number, read in the report's locale because it was formatted in it.
    // What is no number stays as text.
    const QString number = jxRenderer::MayBeFigure(align.isEmpty() ? cellAlign : align) ? zqUtils::PlainNumber(text, locale) : QString();
    return number.isEmpty() ? text : zqUtils::CsvNumber(number, m_locale);
}

} // namespace
} // namespace jxReport

using jxReport::IreportDataProcessor;

extern "C" {
// One exported function for each form, with C linkage so that its name stays plain. Each call
// makes a new renderer for the given processor.
Ref<IInterface> GetRendererHTML(const Ref<IreportDataProcessor> &processor)
{
    return std::make_shared<jxReport::TrendererHTML>(processor);
}
Ref<IInterface> GetRendererMHT(const Ref<IreportDataProcessor> &processor)
{
    return std::make_shared<jxReport::TrendererArchive<jxReport::IreportRendererMHT>>(processor);
}
Ref<IInterface> GetRendererMSG(const Ref<IreportDataProcessor> &processor)
{
    return std::make_shared<jxReport::TrendererArchive<jxReport::IreportRendererMSG>>(processor);
}
Ref<IInterface> GetRendererXML(const Ref<IreportDataProcessor> &processor)
{
    return std::make_shared<jxReport::TrendererXML>(processor);
}
Ref<IInterface> GetRendererCSV(const Ref<IreportDataProcessor> &processor)
{
    return std::make_shared<jxReport::TrendererCSV>(processor);
}
}

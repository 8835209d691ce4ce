// The forms of a report that the engine makes itself.
#include "jxRenderer/TableStructure.h"
#include "jxRenderer/Tree.h"
#include "jxReport/render_HTML.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqUtils/Csv.h"

using jxRenderer::TjxRenderedData;
using jxRenderer::TjxRenderedFiles;
using jxRenderer::TrendererToFile;
using zqExport::TExportPage;
using zqxml::TXmlNode;

namespace jxReport {
namespace {

Ref<IrenderedReport> files(const QStringList &names)
{
    const auto files = std::make_shared<TjxRenderedFiles>();
    for (const QString &name : names)
        files->AddFile(name);
    return files;
}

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
        const auto data = std::make_shared<TjxRenderedData>();
        data->AddData(QStringLiteral("index.htm"), page.Html);
        for (const auto &file : std::as_const(page.Files))
            data->AddData(file.name, file.data);
        return data;
    }

    bool m_inMemory = false;
};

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
        for (; definition; definition = definition.GetNext()) {
            if (!definition.IsElement("tree"))
                continue;
            const auto tree = QueryTree(definition);
            if (!tree)
                break;
            tree->AppendTo(document.GetRootNode(), CancelCheck());
            CheckCancelled();
        }
        document.SaveToFile(GetFileName());
        return files({GetFileName()});
    }
};

class TrendererCSV : public TrendererToFile<IreportRendererCSV, IreportRendererFileExt>
{
public:
    explicit TrendererCSV(const Ref<IreportDataProcessor> &processor) : TrendererToFile("csv", processor) {}
    QString GetExtension() const override { return QStringLiteral(".csv"); }

private:
    Ref<IrenderedReport> DoRender(TXmlNode definition) override;
    QString text(TXmlNode cell) const;

    const QLocale m_locale; // that of the same user's spreadsheet
};

Ref<IrenderedReport> TrendererCSV::DoRender(TXmlNode definition)
{
    auto tree = QueryTree(definition);
    if (!tree)
        return files({});
    tree = tree->SubTree(std::numeric_limits<int>::max(), CancelCheck());
    const jxRenderer::TtableStructure structure(tree, CancelCheck());
    QHash<QString, qsizetype> places;
    QStringList fields;
    for (const auto &column : structure.Columns) {
        places[column.id] = fields.size();
        fields << column.id;
    }
    QByteArray lines = zqUtils::CsvLine(fields, m_locale);
    for (const TXmlNode row : tree->GetNode().Elements("row")) {
        CheckCancelled();
        fields.fill({});
        for (const TXmlNode cell : row.Elements("object"))
            if (const qsizetype place = places.value(cell.GetAttrValue("ref_id"), -1); place >= 0)
                fields[place] = text(cell);
        lines += zqUtils::CsvLine(fields, m_locale);
    }
    platform::writeFile(GetFileName(), lines);
    return files({GetFileName()});
}

QString TrendererCSV::text(TXmlNode cell) const
{
    TXmlNode source = cell;
    for (const TXmlNode item : cell.Elements()) {
        const QString name = item.GetName().toUpper();
        if (name == QLatin1StringView("ROWS"))
            continue;
        source = TXmlNode(); // a cell that holds pictures alone is empty
        const bool isTotal = item.GetAttrValue("class") == QLatin1StringView("totals") && item.GetAttrValue("value").isEmpty();
        if ((name == QLatin1StringView("TEXT") || name == QLatin1StringView("LINK")) && !isTotal) {
            source = item;
            break;
        }
    }
    QString text = source.GetAttrValue("value");
    bool isNumber = false;
    if (source.AttributeExists("render_nodetext") && (QLocale::c().toDouble(text, &isNumber), isNumber))
        return text.replace(u'.', m_locale.decimalPoint()); // the script would have written it so
    // Formatted for the report's readers, whose language may be another.
    const QLocale locale = processor()->GetLocale();
    text = jxRenderer::ValueText(source, locale);
    locale.toDouble(text, &isNumber);
    if (isNumber)
        text.remove(locale.groupSeparator()).replace(locale.decimalPoint(), m_locale.decimalPoint());
    return text;
}

} // namespace
} // namespace jxReport

using jxReport::IreportDataProcessor;

extern "C" {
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

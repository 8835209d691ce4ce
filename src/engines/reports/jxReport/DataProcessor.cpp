/*
 * Looks up a report's tables by ref_id in one index, filled first from the report's data and then
 * from the transformation document. Tables the transformation describes as rows stay unbuilt until
 * someone asks for them, and each result is kept. Building one may ask for others, so the building
 * recurses through the same index. Conditions, computed values and script elements all run in one
 * script engine, which is made at its first use and can itself ask for tables. Options, archives
 * of pictures and the cancel flag belong to the same object.
 */
#include "jxReport/DataProcessor.h"
#include "core/Coreinst.h"
#include "jxRenderer/Routines.h"
#include "jxReport/Branding.h"
#include "jxReport/ScriptObjects.h"
#include "jxReport/Transformation.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqExport/Logo.h"
#include "zqUtils/gvMisc.h"
#include <QDir>
#include <QScopeGuard>

using jxRenderer::TreportTree;
using zqxml::TXmlAttribute;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace jxReport {
namespace {

bool isNamed(TXmlNode node, const char *name)
{
    return node.GetName().compare(QLatin1StringView(name), Qt::CaseInsensitive) == 0;
}

// With the switch "logex" the tables are kept for whoever looks for a fault.
void keepForDebugging(const QString &name, TXmlNode node)
{
    if (!platform::hasSwitch("logex") || !node)
        return;
    const QString folder = platform::programFolder() + QStringLiteral("/Debug");
    QDir().mkpath(folder);
    TXmlDocument document = TXmlDocument::Create();
    // A clone goes into the new document, because the node still belongs to the tree or data in
    // use.
    document.SetRootNode(node.Clone());
    document.SaveToFile(folder + u'/' + zqUtils::CorrectFileName(name) + QStringLiteral(".xml"));
}

} // namespace

EBadRefID::~EBadRefID() = default;

TreportDataProcessor::TreportDataProcessor(const Ref<IjxReport> &report, const Ref<IreportTransformStorage> &storage,
                                           const QString &transformId, const Ref<IreportTranslation> &translation)
    : m_report(report), m_storage(storage), m_translation(translation)
{
    if (translation)
        m_locale = translation->GetLocale();
    zqUtils::SplitPos(transformId, "?", m_name, m_variables);
    // The options are a copy, so what is set here or by the branding does not reach the report's
    // own parameters. They must be complete before indexData(), which reads report::id from them
    // and may start scripts that get them.
    m_options = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    m_options->CopyFrom(report->GetData()->Params());
    m_isRatio = m_options->GetValue("ratio").toBool();
    m_options->SetValue("profile", "branding");
    if (m_options->GetValue("reports").toString().isEmpty())
        m_options->SetValue("reports", jxRenderer::ExpandReportMacros("%corepath%/Templates/jxReport.dat"));
    indexData();
    // The data is indexed before the transformation, so a transformation that reuses a ref_id of
    // the data ends in the duplicate error.
    m_document = storage->GetDocument(m_name);
    for (const TXmlNode transform : m_document->Select("transform"))
        indexTransformation(transform);
}

// Runs again at each GetTable() and TableExists(), so that tables added to the data in the
// meantime are found. Entries already there stay as they are: of two tables with the same ref_id
// the first counts, and a table built earlier is not replaced.
void TreportDataProcessor::indexData()
{
    const auto report = m_report.lock();
    const auto data = report ? report->GetData() : nullptr;
    const TXmlNode root = data ? query<jxFactory::IXmlObject>(data)->GetNode() : TXmlNode();
    for (const TXmlNode element : root.Elements()) {
        const bool compact = isNamed(element, "table");
        if (!compact && !isNamed(element, "rows"))
            continue;
        const QString refId = element.GetAttrValue("ref_id").toLower();
        if (!refId.isEmpty() && !m_index.contains(refId))
            m_index[refId].tree = compact ? convert(element) : std::make_shared<TreportTree>(element, data);
    }
    keepForDebugging(m_options->GetValue("report::id").toString(), root);
}

void TreportDataProcessor::indexTransformation(TXmlNode transform)
{
    // Goes in document order, so a script element must stand before the rows whose conditions or
    // ref_id use what it defines.
    for (TXmlNode element = transform.GetChildren(); element; element = element.GetNext()) {
        if (isNamed(element, "script")) {
            runScripts(element);
            continue;
        }
        const bool compact = isNamed(element, "table");
        if (!compact && !isNamed(element, "rows"))
            throw IllegalTag(element.GetName(), "transform");
        // A table that fails its condition gets no entry at all, so TableExists() denies it and
        // Tree() throws EBadRefID for it.
        if (!compact && !PassesCondition(*this, element))
            continue;
        const QString refId = Evaluate(element.GetAttrValue("ref_id"), true);
        if (refId.isEmpty())
            continue;
        if (m_index.contains(refId.toLower()))
            throw Exception(tr("Duplicate ref_id: \"%1\" occurred!").arg(refId));
        // A compact table is converted at once. For rows only the element is noted, and Tree()
        // transforms it on demand.
        m_index[refId.toLower()] = {compact ? convert(element) : nullptr, element};
    }
}

// <table><row a="1"/></table> becomes a table with the cell a.
std::shared_ptr<TreportTree> TreportDataProcessor::convert(TXmlNode table)
{
    // The document is made for this one table and goes to the tree together with its node, as
    // nothing else here holds on to it.
    const auto document = std::make_shared<TXmlDocument>(TXmlDocument::Create());
    document->SetRootNode(TXmlNode::Create("rows"));
    TXmlNode rows = document->GetRootNode();
    for (TXmlAttribute attribute = table.GetAttributes(); attribute; attribute = attribute.GetNext())
        rows.SetAttrValue(attribute.GetName(), attribute.GetValue());
    for (const TXmlNode source : table.Elements()) {
        if (!isNamed(source, "row"))
            continue;
        TXmlNode row = rows.AppendElement("row");
        for (TXmlAttribute attribute = source.GetAttributes(); attribute; attribute = attribute.GetNext()) {
            TXmlNode cell = row.AppendElement("object");
            cell.SetAttrValue("ref_id", attribute.GetName());
            // Only attributes marked as transform are evaluated. The others are taken literally,
            // even if they look like a script.
            cell.SetAttrValue("value", IsTransform(attribute) ? Evaluate(attribute.GetValue(), true) : attribute.GetValue());
        }
    }
    return std::make_shared<TreportTree>(rows, document);
}

// The file named by rref runs before the inline scripts, which can therefore use its functions.
// Inline code stands in XML comments, where characters such as < and & need no escaping; other
// children are skipped.
void TreportDataProcessor::runScripts(TXmlNode element)
{
    if (const QString name = element.GetAttrValue("rref"); !name.isEmpty())
        engine().Run(QString::fromUtf8(m_storage->GetDocument(name)->GetText()), name);
    for (TXmlNode child = element.GetChildren(); child; child = child.GetNext())
        if (child.GetElementType() == TXmlNode::Comment)
            engine().Run(child.GetContent());
}

// Makes the engine at its first use and then gives it the variables from the transform id.
ReportScript &TreportDataProcessor::engine()
{
    if (m_script)
        return *m_script;
    {
        // The lock covers only the making of the engine and the look at m_cancelled. Cancel() sets
        // the flag before it takes the lock, so either it finds the engine here or this code finds
        // the flag. While the variables are evaluated the lock is free again, and Cancel() can
        // stop them too.
        const std::lock_guard lock(m_scriptMutex);
        m_script = std::make_unique<ReportScript>(
            ScriptSurroundings{.locale = m_locale,
                               .translation = m_translation,
                               .ratio = m_isRatio,
                               .options = m_options,
                               .transformation = m_name,
                               .table = [this](const QString &refId) { return GetTable(refId); },
                               .tableExists = [this](const QString &refId) { return TableExists(refId); }});
        if (m_cancelled)
            m_script->stop();
    }
    // For "title=Links?filter=a=b" this sets title to Links and filter to a=b, as only the first
    // equals sign separates. Evaluate() may come back to engine() from here, which works because
    // m_script is already set. A later variable can use the earlier ones.
    for (const QString &variable : m_variables.split(u'?', Qt::SkipEmptyParts)) {
        const QString name = variable.section(u'=', 0, 0).trimmed();
        if (!name.isEmpty())
            m_script->set(name, Evaluate(variable.section(u'=', 1), true));
    }
    return *m_script;
}

// Text that is not a script comes back without an engine being started. TakeScript() gets the
// address of raw and so can change the caller's choice. Unless raw is set, a script's result is
// returned as a quoted script string.
QString TreportDataProcessor::Evaluate(const QString &text, bool raw)
{
    QString code = text;
    if (!TakeScript(code, &raw) || code.isEmpty())
        return code;
    const QString result = engine().Run(code);
    return raw ? result : jxRenderer::QuoteScriptString(result);
}

// Works on the index as it is, while GetTable() refreshes it first. When Transform() throws, the
// entry keeps its transformation and the next call tries again.
std::shared_ptr<TreportTree> TreportDataProcessor::Tree(const QString &refId)
{
    const QString key = refId.toLower();
    const auto entry = m_index.find(key);
    if (entry == m_index.end())
        throw EBadRefID(tr("ref_id \"%1\" not found in input data or transformation file").arg(refId));
    if (entry->tree)
        return entry->tree;
    // Suppose links is made from pages and pages from links: Tree("links") notes links, the
    // transformation asks for pages, and that asks for links again. It is found here, which ends
    // the recursion with an error. The guard below removes the note on exceptions too.
    if (m_building.contains(key))
        throw Exception(tr("Link to ref_id %1 as a source (transform:from or transform:join) in same-name transformation.").arg(refId));
    m_building.insert(key);
    const auto done = qScopeGuard([&] { m_building.remove(key); });
    const auto tree = Transform(*this, entry->transformation);
    tree->Header();
    keepForDebugging(m_options->GetValue("report::id").toString() + u'_' + refId, tree->GetNode());
    m_index[key].tree = tree; // the entry itself may have moved
    return tree;
}

Ref<IreportTree> TreportDataProcessor::GetTable(const QString &refId)
{
    indexData();
    return Tree(refId);
}

bool TreportDataProcessor::TableExists(const QString &refId)
{
    indexData();
    return m_index.contains(refId.toLower());
}

// May be called from another thread while a script runs, hence the atomic flag and the lock around
// m_script.
void TreportDataProcessor::Cancel()
{
    m_cancelled = true;
    const std::lock_guard lock(m_scriptMutex);
    if (m_script)
        m_script->stop();
}

// Each archive is made at the first request and then kept. Without a table report_images the
// result is null, and the next request looks again. Unknown names give null.
Ref<IInterface> TreportDataProcessor::GetObject(const QString &name)
{
    const bool isBranding = name.compare(QLatin1StringView("branding"), Qt::CaseInsensitive) == 0;
    if (!isBranding && name.compare(QLatin1StringView("report_images"), Qt::CaseInsensitive) != 0)
        return {};
    Ref<jxFactory::IzqArchive> &archive = isBranding ? m_branding : m_images;
    // The branding's html options are set here, once, so they are missing from the options until
    // somebody has asked for the branding.
    if (!archive && isBranding)
        useBranding(archive = NewBranding(m_options->GetValue("profile::archive").toString()));
    else if (!archive && TableExists(name))
        archive = NewReportImages(GetTable(name));
    return archive;
}

void TreportDataProcessor::useBranding(const Ref<jxFactory::IzqArchive> &branding)
{
    const auto logo = branding->FindObject("replogo");
    const std::pair<const char *, QString> options[] = {{"html_replogo", logo ? logo->GetAttrValue("filename") : QString()},
                                                        {"html_replogo_width", logo ? zqExport::LogoOf(logo->GetData()).Width : QString()},
                                                        {"html_css", branding->GetAttrValue("report_style")},
                                                        {"html_header", branding->GetAttrValue("report_header")},
                                                        {"html_footer", branding->GetAttrValue("report_footer")}};
    for (const auto &[name, value] : options)
        if (m_options->GetValue(name).isNull()) // a tool may have its own
            m_options->SetValue(name, value);
}

// Without an "if" attribute the answer is whether the definition exists. A filled one decides by
// its evaluated text, and an empty one counts as absent. The loop is there because the attribute's
// name may be in any case.
bool TreportDataProcessor::CheckRender(const QString &kind, const QString &refId)
{
    const TXmlNode definition = m_document->FindNode(QStringLiteral("render/") + kind, refId);
    for (TXmlAttribute attribute = definition.GetAttributes(); attribute; attribute = attribute.GetNext())
        if (attribute.GetName().compare(QLatin1StringView("if"), Qt::CaseInsensitive) == 0 && !attribute.GetValue().isEmpty())
            return !jxRenderer::IsFalseText(Evaluate(attribute.GetValue(), true));
    return bool(definition);
}

} // namespace jxReport

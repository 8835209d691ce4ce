/*
 * Turns a call of Render() into work on one definition: the element of that id below render/ and
 * the renderer's kind is looked up in the processor's storage, and the derived class builds the
 * result from it in DoRender(). The helpers give it tables, texts, archives and pictures. Render()
 * and CanRender() allow for a null processor, while the helpers count on having one. Results are
 * lists of files, which are deleted with the result when temporary, or named data in memory.
 */
#include "jxRenderer/jxRenderer.h"
#include "core/Coreinst.h"
#include "jxRenderer/Routines.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqFileUtils/uFilesUtils.h"
#include <QDir>

using zqxml::TXmlAttribute;
using zqxml::TXmlNode;

namespace jxRenderer {

// Of this computer's files a report, which may come from elsewhere, only gets the suite's.
static bool isSuites(const QString &fileName)
{
    return zqFileUtils::IsBelow(fileName, platform::programFolder());
}

ENoRenderInfo::~ENoRenderInfo() = default;

TjxCustomRenderer::TjxCustomRenderer(const QString &kind, const Ref<IreportDataProcessor> &processor)
    : m_kind(kind), m_processor(processor), m_report(processor ? processor->GetReport() : nullptr)
{
}

Ref<IrenderedReport> TjxCustomRenderer::Render(const QString &renderId)
{
    if (!m_processor)
        return {};
    const auto document = m_processor->GetStorage()->GetDocument(m_processor->GetRepID());
    // A missing document and a missing definition both end in ENoRenderInfo; only a null processor
    // gives an empty result.
    const TXmlNode definition = document ? document->FindNode(QStringLiteral("render/") + m_kind, renderId) : TXmlNode();
    if (!definition)
        throw ENoRenderInfo(tr("No render info [%1] available in report data transformation file [transform_id = %2].")
                                .arg(m_kind, m_processor->GetRepID()));
    return DoRender(definition);
}

bool TjxCustomRenderer::CanRender(const QString &renderId)
{
    return m_processor && m_processor->CheckRender(m_kind, renderId);
}

void TjxCustomRenderer::CheckCancelled() const
{
    if (m_processor->Cancelled())
        throw Abort();
}

bool TjxCustomRenderer::IsVisible(const QString &refId, const QString &name) const
{
    const QString part = name.isEmpty() ? m_kind : name;
    const QString hidden = (refId.isEmpty() ? part : part + u'_' + refId) + QStringLiteral("::hidden");
    // Either the options or the parameters of the report's data can hide a part. With kind "excel"
    // and no refId or name, both are asked for "excel::hidden".
    return !Option(hidden).toBool() && !m_report->GetData()->Params()->GetValue(hidden).toBool();
}

QString TjxCustomRenderer::EvaluateText(const QString &text) const
{
    // A script is passed on with its outer blanks; other text is trimmed first, as its quotes have
    // to stand at the ends.
    return text.trimmed().startsWith(u':') ? m_processor->Evaluate(text, true) : UnquoteScriptString(text.trimmed());
}

QString TjxCustomRenderer::GetAttr(TXmlNode node, QAnyStringView name, bool evaluate) const
{
    const QString value = node.GetAttrValue(name);
    return evaluate ? EvaluateText(value) : value;
}

bool TjxCustomRenderer::IsWanted(TXmlNode part) const
{
    for (TXmlAttribute attribute = part.GetAttributes(); attribute; attribute = attribute.GetNext()) {
        // Attributes with a prefix are skipped, so render:from, which QueryTree() reads, is no
        // condition here. A part with neither if nor from is wanted.
        if (!attribute.GetPrefix().isEmpty())
            continue;
        const QString name = attribute.GetName().toLower();
        if (name == QLatin1StringView("if") && IsFalseText(EvaluateText(attribute.GetValue())))
            return false;
        if (name == QLatin1StringView("from") && !m_processor->TableExists(EvaluateText(attribute.GetValue())))
            return false;
    }
    return true;
}

Ref<IreportTree> TjxCustomRenderer::QueryTree(TXmlNode node) const
{
    QString from, depth;
    for (TXmlAttribute attribute = node.GetAttributes(); attribute; attribute = attribute.GetNext()) {
        if (attribute.GetPrefix().compare(QLatin1StringView("render"), Qt::CaseInsensitive) != 0)
            continue;
        if (attribute.GetName().compare(QLatin1StringView("from"), Qt::CaseInsensitive) == 0)
            from = EvaluateText(attribute.GetValue());
        else if (attribute.GetName().compare(QLatin1StringView("depth"), Qt::CaseInsensitive) == 0)
            depth = EvaluateText(attribute.GetValue());
    }
    if (from.isEmpty())
        return {};
    const auto tree = m_processor->GetTable(from);
    CheckCancelled(); // then it has only some of its rows
    // A depth that is missing, zero or no number converts to 0 and leaves the table as it is,
    // nested ones included.
    return tree && depth.toInt() > 0 ? tree->SubTree(depth.toInt(), CancelCheck()) : tree;
}

Ref<jxFactory::IzqArchive> TjxCustomRenderer::OpenArchive(const QString &name)
{
    if (name.isEmpty())
        return {};
    // What the processor has under that name takes precedence over a file.
    if (const auto archive = query<jxFactory::IzqArchive>(m_processor->GetObject(name)))
        return archive;
    // Files are opened once per renderer and name. The entry is made even if nothing gets opened;
    // it then stays null, and a later call tries again.
    Ref<jxFactory::IzqArchive> &archive = m_archives[name];
    if (const QString fileName = ExpandReportMacros(name); !archive && isSuites(fileName))
        archive = core::manager<jxFactory::IzqArchiveFactory>("jxFactory")->OpenArchive(fileName, jxFactory::ReadOnly);
    return archive;
}

std::optional<QByteArray> TjxCustomRenderer::LoadStream(const QString &source, const QString &archiveName)
{
    // Without an archive, source is a file name with macros. With one, it is the id of an object
    // and is used unexpanded.
    if (const QString fileName = ExpandReportMacros(source); archiveName.isEmpty())
        return isSuites(fileName) ? std::optional(platform::readFile(fileName)) : std::nullopt;
    const auto archive = OpenArchive(archiveName);
    if (!archive)
        return {};
    if (const auto object = archive->FindObject(source))
        return object->GetData();
    // Unlike a missing archive, which gives nothing, a missing object in an existing archive is an
    // error.
    throw Exception(tr("Data id \"%1\" not found in the archive \"%2\"").arg(source, archiveName));
}

QByteArray TjxCustomRenderer::ChartPicture(const QString &renderId) const
{
    if (!IsVisible(renderId, "xChart"))
        return {};
    if (const QByteArray known = FindReportImage("chart_" + renderId); !known.isEmpty())
        return known;
    const auto renderer = m_report->Renderer<IreportRendererChartImage>();
    // The rendered result lives until the end of this expression, so a temporary file is still
    // there while it is read.
    return platform::readFile(query<IrenderedReportFiles>(renderer->Render(renderId))->GetFiles().value(0));
}

QByteArray TjxCustomRenderer::FindReportImage(const QString &name) const
{
    QByteArray image;
    if (!m_processor->TableExists("report_images"))
        return image;
    for (auto row = m_processor->GetTable("report_images")->FirstRow(); row; row = row->Next()) {
        const auto rowName = row->ObjectByRef("name"), data = row->ObjectByRef("image");
        // Rows of one name are joined in table order: "4142" and then "43" give the bytes of
        // "ABC".
        if (rowName && data && rowName->Value().compare(name, Qt::CaseInsensitive) == 0)
            image += QByteArray::fromHex(data->Value().toLatin1());
    }
    return image;
}

TjxRenderedFiles::~TjxRenderedFiles()
{
    // Other files belong to the caller and outlive this object.
    if (!m_temporary)
        return;
    // Files go before folders, because rmdir() only removes empty ones.
    for (const QString &file : m_files)
        QFile::remove(file);
    // The page's folder comes after the one for its pictures. A folder that holds anything else stays.
    QStringList folders;
    for (const QString &file : m_files)
        if (const QString folder = QFileInfo(file).absolutePath(); !folders.contains(folder) && folder != QDir::tempPath())
            folders << folder;
    // Descending order puts the longer path first: "/t/a/img" comes before "/t/a", which is empty
    // only once the inner folder is gone.
    std::sort(folders.begin(), folders.end(), std::greater());
    for (const QString &folder : folders)
        QDir().rmdir(folder);
}

void TjxRenderedFiles::AddFile(const QString &fileName)
{
    if (!m_files.contains(fileName))
        m_files << fileName;
}

void TjxRenderedData::AddData(const QString &name, const QByteArray &data)
{
    // Replaced data keeps its name's original place in the order.
    if (!m_data.contains(name))
        m_names << name;
    m_data[name] = data;
}

} // namespace jxRenderer

/*
 * Reads report definitions from the archive jxReport.dat. A storage opens the archive once and
 * hands out documents by name, which fetch their content on demand and parse it at the first
 * query. The list of reports takes another path: it is merged from two objects of the archive and
 * kept for the whole run, shared by all callers under a lock.
 */
#include "jxReport/Definitions.h"
#include "core/Coreinst.h"
#include "jxFactory/Archive.h"
#include "jxRenderer/Routines.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqxml/XmlUtils.h"
#include <QDateTime>
#include <QFileInfo>
#include <map>
#include <mutex>

using jxFactory::IzqArchive;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;
using zqxml::TXmlNodeSet;

namespace jxReport {
namespace {

QString archiveFile()
{
    return jxRenderer::ExpandReportMacros("%corepath%/Templates/jxReport.dat");
}

Ref<IzqArchive> openArchive()
{
    return core::manager<jxFactory::IzqArchiveFactory>("jxFactory")->OpenArchive(archiveFile(), jxFactory::ReadOnly);
}

class TreportDocument2 : public Object<IreportTransformDocument>
{
public:
    TreportDocument2(const Ref<IzqArchive> &archive, const QString &name)
        : m_archive(archive), m_name(QFileInfo(name).suffix().isEmpty() ? name + QStringLiteral(".rpt") : name)
    {
    }

    // Gives an empty node when nothing matches.
    TXmlNode FindNode(const QString &path, const QString &refId) override { return Select(path, refId).value(0); }
    TXmlNodeSet Select(const QString &path, const QString &refId) override
    {
        if (!m_document)
            m_document = TXmlDocument::CreateFromDoc(GetText());
        // The path render/csv with the ref_id links becomes render/csv[@ref_id="links"]. XPath
        // compares case-sensitively, unlike the index of the tables.
        const QString which = refId.isEmpty() ? QString() : zqxml::xmlfmt(u"[@ref_id=\"%s\"]", {refId});
        const auto found = m_document.GetRootNode().EvalExpression(path + which);
        // An expression may also yield a number, a text or a truth value; that counts as nothing
        // found.
        return found.GetObjectType() == zqxml::TXmlXPathObject::NodeSet ? found.GetAsNodeSet() : TXmlNodeSet();
    }
    QByteArray GetText() override
    {
        if (const auto object = m_archive->FindObject(m_name))
            return object->GetData();
        // The user's own report styles lie beside the definitions.
        if (const QFileInfo style(platform::programFile(QStringLiteral("Templates/") + QFileInfo(m_name).fileName()));
            m_name.endsWith(QLatin1StringView(".css"), Qt::CaseInsensitive) && style.isFile())
            return platform::readFile(style.filePath());
        throw Exception(tr("Report data transformation file [transform_id = %1] is corrupt.").arg(m_name));
    }

private:
    const Ref<IzqArchive> m_archive;
    const QString m_name;
    TXmlDocument m_document;
};

class TreportStorage2 : public Object<IreportTransformStorage>
{
public:
    TreportStorage2() : m_archive(openArchive()) {}
    Ref<IreportTransformDocument> GetDocument(const QString &name) override
    {
        return std::make_shared<TreportDocument2>(m_archive, name);
    }

private:
    const Ref<IzqArchive> m_archive;
};

// Adds the reports of the object "online" to those of "reports" and puts its groups before them.
// Without "reports" the result is an empty document, which GetReportNode() does not take as read,
// so it tries again at the next call.
TXmlDocument readList()
{
    TXmlDocument document;
    const auto archive = openArchive();
    if (const auto list = archive->FindObject("reports"))
        document = TXmlDocument::CreateFromDoc(list->GetData());
    TXmlNode reports = zqxml::xmlEvalFirstChild(document.GetRootNode(), u"reportmenu/reports");
    if (const auto list = archive->FindObject("online"); list && reports) {
        const TXmlDocument online = TXmlDocument::CreateFromDoc(list->GetData());
        for (const TXmlNode report : online.GetRootNode().FirstElement("reports").Elements("report"))
            reports.AppendChild(report.Clone());
        if (const TXmlNode groups = online.GetRootNode().FirstElement("groups"))
            reports.InsertPrevSibling(groups.Clone());
    }
    return document;
}

} // namespace

TXmlNode GetReportNode(const QString &reportId)
{
    // Reading it takes longer than a short report. What an update of the file has replaced may still be in use.
    static std::mutex guard;
    // The key is the file's time and size, so a changed file gets a new entry. Old entries are not
    // removed, because nodes handed out earlier belong to their documents.
    static std::map<std::pair<QDateTime, qint64>, TXmlDocument> lists;
    const std::lock_guard lock(guard);
    const QFileInfo file(archiveFile());
    TXmlDocument &list = lists[{file.lastModified(), file.size()}];
    if (!list)
        list = readList();
    const TXmlNode root = list.GetRootNode();
    if (reportId.isEmpty())
        return root;
    // The comparison is case-sensitive, so Links is looked for as Links, links and LINKS, in this
    // order. A report whose own id has mixed case is found only by its exact spelling.
    for (const QString &spelling : {reportId, reportId.toLower(), reportId.toUpper()})
        if (const TXmlNode report = root.EvalSingleNode(zqxml::xmlfmt(u"reportmenu/reports/report[@id=\"%s\"]", {spelling})))
            return report;
    throw Exception(tr("Unknown report id \"%1\"").arg(reportId));
}

Ref<IreportTransformStorage> OpenDefinitions()
{
    return std::make_shared<TreportStorage2>();
}

} // namespace jxReport

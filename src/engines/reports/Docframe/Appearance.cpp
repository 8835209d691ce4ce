/*
 * Keeps one XML document of view settings for a project and a group, and lets callers edit it in
 * place through the nodes it hands out. Choosing a project writes the former document to storage
 * before the next one is read, and destruction writes the last. Without a project or a group name
 * the document lives in memory only.
 */
#include "Docframe/Appearance.h"
#include "Sessionxml/xmlBlocks.h"
#include "platform/system/Application.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqxml/XmlUtils.h"
#include <QDir>

using zqxml::TXmlDocument, zqxml::TXmlNode;

namespace Docframe {

static const QString storageGroup = QStringLiteral("Docframe/Settings");

void TFrameAppearance::SetProjectId(int project)
{
    // store() files the document under the current m_project, so it has to run before the number
    // changes.
    store();
    m_project = project;
    load();
}

TXmlNode TFrameAppearance::Report(const QString &id)
{
    TXmlNode report = Root().EvalSingleNode(zqxml::xmlfmt(u"report[@id=\"%s\"]", {id}));
    if (!report) {
        report = Root().AppendElement("report");
        report.SetAttrValue("id", id);
    }
    return report;
}

void TFrameAppearance::load()
{
    try {
        // With nothing to read, or when reading throws, control falls through to a fresh document,
        // so Root() has an element to give.
        const bool kept = m_project >= 0 && !m_group.isEmpty();
        if (const auto stored = kept ? zqVaxoUtils::TZQStorage().ReadStream(m_project, storageGroup, m_group) : std::nullopt) {
            m_document = TXmlDocument::CreateFromDoc(*stored);
            return;
        }
    } catch (const Exception &) { // reports can be shown without their former look
    }
    m_document = TXmlDocument::Create();
    m_document.SetRootNode(TXmlNode::Create("appearance"));
    Root().SetAttrValue("project_id", QString::number(m_project));
}

void TFrameAppearance::store() const
{
    if (m_project < 0 || m_group.isEmpty())
        return;
    try {
        zqVaxoUtils::TZQStorage().WriteStream(m_project, storageGroup, m_group, Sessionxml::PackedXml(m_document));
        // For group "Monitoring" and project 7 the copy is named "Monitoring_7.xml".
        if (const QString folder = platform::programFolder() + "/Debug/Docframe"; platform::hasSwitch("debug") && QDir().mkpath(folder))
            m_document.SaveToFile(QString("%1/%2_%3.xml").arg(folder, m_group).arg(m_project));
    } catch (const Exception &) { // the project may be gone; only a look is lost
    }
}

TXmlNode Child(TXmlNode parent, const char *name)
{
    const TXmlNode child = parent.FirstElement(name);
    return child ? child : parent.AppendElement(name);
}

bool ReadFlag(TXmlNode element, const char *name, bool missing)
{
    const QString text = element.GetAttrValue(name);
    // "-1", "1" and "TRUE" are on; "0", "False" and other words are off. Only an absent or empty
    // attribute gives `missing`.
    return text.isEmpty() ? missing : text.toInt() || text.compare(u"true", Qt::CaseInsensitive) == 0;
}

void WriteFlag(TXmlNode element, const char *name, bool on)
{
    element.SetAttrValue(name, on ? "True" : "False");
}

} // namespace Docframe

/*
 * Translates between a contact's XML and the values that the dialog shows. The switches are
 * attributes of the child "service"; each text is a child "cntTemplate" whose ct_id is the kind,
 * an index into MessageKinds. TDefaultTemplates reads the supplied texts and tags, from which
 * NewLabel() fills a new contact.
 */
#include "monitoring/Contacts.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include <QRegularExpression>

using Watchmgr::FindChild, zqxml::TXmlDocument, zqxml::TXmlNode;

namespace monitoring {

static QString editionValue(const QString &name)
{
    return platform::IniFile(platform::programFile("BIN/edition.ini")).value("Service", name, {});
}

TmonObject NewLabel()
{
    TmonObject contact(TXmlDocument::CreateFromDoc("<label id_cntLabel='' cl_Label='' cl_Email='' cl_Name=''><service/></label>").GetRootNode());
    contact.SetValue("cl_EmailReplay", editionValue("AlertSender"));
    TXmlNode service = contact.GetNode().FirstElement("service");
    const TDefaultTemplates defaults;
    for (int kind = 0; kind < int(MessageKinds.size()); ++kind) {
        service.SetAttrValue(MessageKinds[kind].Switch, "1");
        WriteTemplate(contact, kind, defaults.Template(kind));
    }
    service.SetAttrValue("cl_noSorvane", "0");
    return contact;
}

// Without the ids of the contact and its templates the copy cannot be taken for the original;
// texts and switches stay.
TmonObject CopyOfLabel(const TmonObject &contact)
{
    TmonObject copy = contact;
    copy.SetValue("id_cntLabel", "");
    copy.GetNode().FreeAttribute("master_label");
    for (TXmlNode message : copy.GetNode().Elements("cntTemplate"))
        message.SetAttrValue("id_cntTemplate", "");
    return copy;
}

bool Receives(const TmonObject &contact, const char *messageSwitch)
{
    return contact.GetNode().FirstElement("service").GetAttrValue(messageSwitch) == u"1";
}

TMessageTemplate ReadTemplate(const TmonObject &contact, int kind)
{
    const TXmlNode message = FindChild(contact.GetNode(), "cntTemplate", "ct_id", QString::number(kind));
    // The editors work with \n alone, so the \r that WriteTemplate() puts in is taken out again.
    return {message.GetAttrValue("ct_Subject"), QString::fromUtf8(QByteArray::fromBase64(message.GetAttrValue("ct_Text").toLatin1())).remove(u'\r')};
}

void WriteTemplate(TmonObject &contact, int kind, const TMessageTemplate &message)
{
    TXmlNode element = FindChild(contact.GetNode(), "cntTemplate", "ct_id", QString::number(kind));
    if (!element) {
        element = contact.GetNode().AppendElement("cntTemplate");
        element.SetAttrValue("id_cntTemplate", "");
        element.SetAttrValue("ct_id", QString::number(kind));
    }
    element.SetAttrValue("ct_Subject", message.Subject);
    // Base64 of UTF-8 with \r\n: "A\nB" is stored as QQ0KQg==. The body must come with \n alone,
    // or its line ends would get a second \r.
    element.SetAttrValue("ct_Text", message.Body.toUtf8().replace("\n", "\r\n").toBase64());
}

QString WithoutMarkup(const QString &body)
{
    if (!body.contains(u'<') && !body.contains(u'&'))
        return body;
    // Addresses stand in such brackets too.
    static const QRegularExpression noElement(R"(<(?!!|/?[a-z][a-z0-9]*[\s/>]))", QRegularExpression::CaseInsensitiveOption);
    // A sign that cannot begin an element, as in "a < 5", is escaped and comes back from the
    // parser as text. Real elements stay as they are, and only their content is left.
    const QByteArray html = QString(body).replace(noElement, "&lt;").toUtf8();
    // The sign in front keeps empty lines at the beginning.
    return zqxml::THtmlDocument::CreateFromMemory("<pre>." + html, "utf-8").GetRootNode().GetContent().mid(1);
}

TDefaultTemplates::TDefaultTemplates() : m_document(TXmlDocument::CreateFromFile(platform::programFile("Templates/monitoring/templates.xml"))) {}

TXmlNode TDefaultTemplates::elementOf(int kind) const
{
    return m_document.GetRootNode().FirstElement("templates").FirstElement(MessageKinds[kind].Name);
}

TMessageTemplate TDefaultTemplates::Template(int kind) const
{
    const QString website = editionValue("Website");
    // The line break is replaced together with the placeholder, so without a website
    // "Bye\n%WEBSITE%" becomes "Bye", with no empty line after it.
    return {elementOf(kind).GetAttrValue("subject"), elementOf(kind).GetContent().replace("\n%WEBSITE%", website.isEmpty() ? website : u'\n' + website)};
}

QStringList TDefaultTemplates::Tags(int kind) const
{
    // Nothing is trimmed, so the list in the file must have no blanks after its commas.
    return elementOf(kind).GetAttrValue("keywords").split(u',');
}

QString TDefaultTemplates::Description(const QString &tag) const
{
    return FindChild(m_document.GetRootNode().FirstElement("keywords"), "keyword", "tag", tag).GetAttrValue("description");
}

} // namespace monitoring

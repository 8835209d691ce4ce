/*
 * Builds request packages and finds the parts of requests and answers by name. The builders start
 * from an empty package, reach its header and body through the same lookups that readers use, and
 * append below them. Nodes and documents act as handles, so what is appended through a node shows
 * in the const document it came from. Lookups are chained without checks between them, and an
 * absent part ends as a false node.
 */
#include "Sessionxml/xmlPackages.h"
#include "Sessionxml/Wire.h"

namespace Sessionxml {

using zqxml::TXmlDocument, zqxml::TXmlNode;

// A document whose root is not named "data" counts as having neither header nor body.
static TXmlNode belowRoot(const TXmlDocument &package, const char *name)
{
    const TXmlNode root = package.GetRootNode();
    return root.IsElement("data") ? root.FirstElement(name) : TXmlNode();
}

TXmlDocument NewPackage()
{
    TXmlDocument package = TXmlDocument::Create();
    package.SetRootNode(TXmlNode::Create("data"));
    package.GetRootNode().AppendElement("header");
    package.GetRootNode().AppendElement("body");
    return package;
}

static TXmlDocument newRequest(const QString &command, const char *versionAttribute)
{
    const TXmlDocument request = NewPackage();
    PackageHeader(request).SetAttrValue(versionAttribute, "2");
    PackageBody(request).AppendElement("command").SetAttrValue("name", command);
    return request;
}

TXmlDocument NewRequest(const QString &command)
{
    return newRequest(command, "version");
}

TXmlNode PackageHeader(const TXmlDocument &package)
{
    return belowRoot(package, "header");
}

TXmlNode PackageBody(const TXmlDocument &package)
{
    return belowRoot(package, "body");
}

TXmlNode PackageCommand(const TXmlDocument &request)
{
    return PackageBody(request).FirstElement("command");
}

TXmlNode PackageFault(const TXmlDocument &answer)
{
    const TXmlNode error = answer.GetRootNode().FirstElement("fault").FirstElement("error");
    // Spaces around the code do not matter, so " 0 " is success too. An "error" without a code is
    // a fault, as its code is not "0".
    return error.GetAttrValue("code").trimmed() == u"0" ? TXmlNode() : error;
}

TXmlNode ObjectData(TXmlNode object)
{
    const TXmlNode data = object.FirstElement("data");
    return data ? data : object.AppendElement("data");
}

void SetObjectData(TXmlNode data, const QByteArray &bytes)
{
    // The checksum covers the raw bytes, not their Base64: for "ab" the text is "YWI=" and the
    // checksum 9E83486D.
    data.setCDataBlock(bytes.toBase64());
    data.SetAttrValue("crc", CrcText(bytes));
}

TXmlDocument NewSetBinaryRequest(const TBinaryUpload &upload)
{
    const TXmlDocument request = newRequest("setBinary", "header"); // so the service wants it of this one
    TXmlNode object = PackageCommand(request).AppendElement("object");
    object.SetAttrValue("name", upload.name);
    object.SetAttrValue("profile", upload.profile);
    object.SetAttrValue("revalent", QString::number(upload.revalent));
    object.SetAttrValue("overwrite", upload.overwrite ? "1" : "0");
    // No list writes no "clients", while an empty list writes an empty one, so the two stay
    // distinct.
    if (upload.clients) {
        TXmlNode clients = object.AppendElement("clients");
        for (const QString &id : *upload.clients)
            clients.AppendElement("client").SetAttrValue("id", id);
    }
    if (upload.data)
        SetObjectData(ObjectData(object), *upload.data);
    return request;
}

TXmlDocument NewGetBinaryRequest(const QString &timestamp, const QString &queryType, const std::optional<QStringList> &ids)
{
    const TXmlDocument request = NewRequest("getBinary");
    TXmlNode objects = PackageCommand(request).AppendElement("objects");
    // Without ids the list holds one null string, so the loop runs once and leaves out "id". An
    // empty list gives no object.
    for (const QString &id : ids.value_or(QStringList(QString()))) {
        TXmlNode object = objects.AppendElement("object");
        object.SetAttrValue("name", "branding");
        object.SetAttrValue("source", "direct");
        object.SetAttrValue("ts", timestamp);
        object.SetAttrValue("queryType", queryType);
        if (ids)
            object.SetAttrValue("id", id);
    }
    return request;
}

} // namespace Sessionxml

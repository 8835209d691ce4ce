#pragma once
// The XML documents that client and service exchange:
//
//     <data><header version="2"/><body><command name="getBinary">…</command></body></data>
//     <data><fault><error code="0" message=""/></fault><body>…</body></data>
#include "zqxml/Xml.h"
#include <optional>

namespace Sessionxml {

zqxml::TXmlDocument NewPackage();
zqxml::TXmlDocument NewRequest(const QString &command);
zqxml::TXmlNode PackageHeader(const zqxml::TXmlDocument &package);
zqxml::TXmlNode PackageBody(const zqxml::TXmlDocument &package);
zqxml::TXmlNode PackageCommand(const zqxml::TXmlDocument &request);
zqxml::TXmlNode PackageFault(const zqxml::TXmlDocument &answer); // its "error" element; false when that tells of success

// Bytes travel in an element "object", as Base64 with their checksum.
zqxml::TXmlNode ObjectData(zqxml::TXmlNode object); // its child "data", made when missing
void SetObjectData(zqxml::TXmlNode data, const QByteArray &bytes);

struct TBinaryUpload
{
    QString name, profile; // the kind of object, "branding"; the profile's outer name
    int revalent = 0;
    bool overwrite = false;
    std::optional<QStringList> clients{}; // the service's ids
    std::optional<QByteArray> data{};
};
zqxml::TXmlDocument NewSetBinaryRequest(const TBinaryUpload &upload);
// An object for each id; without a list, one without id.
zqxml::TXmlDocument NewGetBinaryRequest(const QString &timestamp, const QString &queryType, const std::optional<QStringList> &ids = {});

} // namespace Sessionxml

/*
 * Decides whether a typed address can be used and words the refusal for the user. ValidateURL
 * returns at the first test that fails, so their order decides which text UrlProblem shows.
 */
#include "Allycore/PartnerValidateURL.h"
#include "Allycore/Database.h"
#include "Allycore/PartnerToolsUnit.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>

namespace Allycore {

TUrlCode ValidateURL(const QString &url)
{
    // The last label has to begin with a letter: "shop.123" fails, "intranet" alone passes. No
    // label may begin or end with a hyphen.
    static const QRegularExpression hostName(R"(^(?!.*\.(?i:[sx]?html?|php|aspx?|jsp)$))" // a page, such as "links.htm"
                                             R"(((?!-)[\w\p{M}-]+(?<!-)\.)*\p{L}[\w\p{M}-]*(?<!-)$)", QRegularExpression::UseUnicodePropertiesOption);
    static const QRegularExpression notInPaths(R"([\x00-\x20<>"\\])");
    const QString address = WithScheme(url.trimmed());
    if (!platform::isWebUrl(address))
        return ucScheme;
    const auto parts = platform::splitUrl(address);
    if (!parts || (address != url.trimmed() && !parts->user.isEmpty())) // "info@shop.test" is a mail address
        return ucHost;
    const bool number = platform::isIpv4(parts->host);
    if (number && parts->host.startsWith(u"127."))
        return ucLoopback;
    // An IPv4 address skips the pattern, which its last label of digits would fail.
    if (!number && (parts->host.size() > 243 || !hostName.match(parts->host.toString()).hasMatch()))
        return ucHost;
    if (parts->port < 1 || parts->port > 65535)
        return ucPort;
    if (address.size() > MaxAddress || parts->path.toString().contains(notInPaths))
        return ucPath;
    // "localhost" is classed with the numbers; both codes mean that the address is accepted.
    return number || parts->host.compare(u"localhost", Qt::CaseInsensitive) == 0 ? ucNumber : ucName;
}

QString UrlProblem(const QString &url)
{
    if (url.trimmed().isEmpty())
        return tr("Enter an address, such as www.example.com.");
    switch (ValidateURL(url)) {
    case ucScheme:
        return tr("Only addresses that begin with http:// or https:// can be used.");
    case ucLoopback:
        return tr("An address that begins with 127. is your own computer.");
    case ucHost:
        return tr("This is not a valid name of a site.");
    case ucPort:
        return tr("The port has to be a number from 1 to 65535.");
    case ucPath:
        return tr("The address is too long, or has a blank or another character that addresses can't have.");
    default:
        return {};
    }
}

} // namespace Allycore

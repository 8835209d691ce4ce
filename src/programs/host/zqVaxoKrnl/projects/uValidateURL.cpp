/*
 * Turns a typed address into its parts and into the one spelling under which a project is known.
 * CheckSiteURL() fills a TSiteAddress and judges it, NormalizeSiteURL() cuts it down to a folder,
 * and identity() makes of the result the string that is kept in a KnownSites set.
 * ValidateSiteURL() runs these steps in that order for one address; the set passed to it carries
 * what earlier calls accepted, so a list's own duplicates are found too.
 */
#include "zqVaxoKrnl/projects/uValidateURL.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include <QRegularExpression>
#include <QUrl>

namespace zqVaxoKrnl {

static QString addressOf(const TSiteAddress &site, const QString &path)
{
    return platform::joinUrl({.scheme = site.scheme, .host = site.host, .path = path, .port = site.port});
}

TUrlCheck CheckSiteURL(const QString &address, TSiteAddress &site)
{
    const auto parts = platform::splitUrl(address);
    if (!parts || (parts->scheme.isEmpty() && !parts->user.isEmpty())) // "info@shop.test" is a mail address
        return WrongHost;
    // What isn't ASCII gets the form in which it is sent; all else is checked as it was typed.
    const QByteArray host = QUrl::toAce(parts->host.toString());
    QByteArray path;
    // Bytes from 0x80 up are escaped, so "é" is sent as "%C3%A9"; a "%20" already typed stays as
    // it is.
    for (const char byte : parts->path.toUtf8())
        path += byte & 0x80 ? '%' + QByteArray(1, byte).toHex().toUpper() : QByteArray(1, byte);
    static const QRegularExpression slashes("/{2,}"), pathText(R"(^[0-9a-z/_.@~\-%+]*$)", QRegularExpression::CaseInsensitiveOption),
        hostText(R"(^((\w[\w\-]*\w|\w)\.)*([a-z][\w\-]*\w|[a-z])$)", QRegularExpression::CaseInsensitiveOption);
    site = {.scheme = parts->scheme.isEmpty() ? "http" : parts->scheme.toString().toLower(),
            .host = host.isEmpty() ? parts->host.toString() : QString::fromLatin1(host),
            .path = QString::fromLatin1(path).replace(slashes, "/"), .port = parts->port};
    if (site.host == u"[::1]")
        site.host = "localhost";
    if (addressOf(site, site.path).size() >= MaxSiteUrl) // there may come a slash
        return WrongHost;
    if (site.scheme != "http" && site.scheme != "https")
        return WrongScheme;
    const bool local = platform::isIpv4(site.host) || site.host.compare(u"localhost", Qt::CaseInsensitive) == 0;
    if (local && site.host.startsWith(u"127."))
        return Loopback;
    if (!local && !hostText.match(site.host).hasMatch())
        return WrongHost;
    if (site.port < 0)
        return WrongPort;
    if (!local && !pathText.match(site.path).hasMatch())
        return WrongPath;
    if (site.port == 0)
        site.port = site.scheme == "https" ? 443 : 80;
    if (site.path.isEmpty())
        site.path = "/";
    return local ? UrlLocal : UrlValid;
}

std::optional<QString> NormalizeSiteURL(TSiteAddress &site, const UrlChoice &choice)
{
    site.host = site.host.toLower();
    // Only a dot after the last slash marks a file: "/shop/index.html" is cut at 6 to "/shop/",
    // while "/v1.2/docs" becomes "/v1.2/docs/".
    const qsizetype name = site.path.lastIndexOf(u'/') + 1;
    if (site.path.indexOf(u'.', name) >= 0)
        site.path.truncate(name);
    if (!site.path.endsWith(u'/'))
        site.path += u'/';
    const QString folder = addressOf(site, site.path);
    // The root leaves nothing to choose. The site keeps the folder's path whatever the choice
    // returns.
    return site.path == "/" || !choice ? folder : choice(addressOf(site, "/"), folder);
}

static QString identity(const TSiteAddress &site)
{
    return site.scheme + "://" + site.host.toLower() + ':' + QString::number(site.port) + site.path;
}

KnownSites ReadKnownSites()
{
    KnownSites known;
    TSiteAddress site;
    for (const auto &project : core::SiteManager()->Projects()) {
        if (isValid(CheckSiteURL(project->GetUrl(), site)))
            known.insert(identity(site));
    }
    return known;
}

bool IsNewProjectURL(const TSiteAddress &site, const KnownSites &known)
{
    return !known.contains(identity(site));
}

TUrlCheck ValidateSiteURL(QString &address, KnownSites &known)
{
    TSiteAddress site;
    const TUrlCheck check = CheckSiteURL(address, site);
    if (!isValid(check))
        return check;
    // Without a choice there is always a value to dereference. The address is rewritten even if
    // the project then proves known.
    address = *NormalizeSiteURL(site);
    if (!IsNewProjectURL(site, known))
        return KnownProject;
    known.insert(identity(site));
    return check;
}

} // namespace zqVaxoKrnl

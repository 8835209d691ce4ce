/*
 * Brings stored or typed addresses into the form needed for display, for requests or for HTML.
 * Each function parses its text anew into a TUrlParse and has UrlToUnicode() or UrlToAnsi() write
 * the chosen parts.
 */
#include "zqScanUtils/UrlDecode.h"
#include "zqScanUtils/UrlParse.h"
#include <QStringBuilder>

namespace zqScanUtils {
namespace {

constexpr int withoutLogin = upAll & ~(upUser | upPassword);

TUrlParse parsed(const QString &url)
{
    TUrlParse record;
    UrlParse(record, url, uoAddress);
    return record;
}

} // namespace

QString UrlToWide(const QString &url)
{
    return UrlToUnicode(parsed(url), withoutLogin);
}

QString WUrlToAnsi(const QString &url)
{
    return UrlToAnsi(parsed(url), withoutLogin);
}

QString ShortUrl(const QString &url)
{
    const TUrlParse record = parsed(url);
    const bool isHome = record.Path == u'/' && record.Query.isEmpty();
    return UrlToUnicode(record, upPort | (isHome ? upHost : upPage));
}

bool WCheckDomainSymbols(const QString &host)
{
    const TUrlParse record = parsed(host);
    // A bare host is given the path "/" by the parser. The test for "/" in the text itself turns
    // away "example.com/" and anything with a scheme.
    return record.Flags == 0 && record.Path == u'/' && !host.contains(u'/') && record.User.isEmpty() && record.Port.isEmpty();
}

QString WRestoreUrlA(const QString &siteUrl, const QString &link)
{
    const bool isBelow = link.isEmpty() || link.startsWith(u'/');
    const QString site = !link.isEmpty() && siteUrl.endsWith(u'/') ? siteUrl.chopped(1) : siteUrl;
    TUrlParse record = parsed(isBelow ? QString(site % link) : link);
    if (record.Scheme.isEmpty())
        record.Scheme = parsed(siteUrl).Scheme == u"https" ? u"https"_qs : u"http"_qs;
    return UrlToAnsi(record, withoutLogin);
}

QString FormatUrlWW(const QString &url, const QString &caption)
{
    const TUrlParse record = parsed(url);
    // An address without a written scheme also gives only the caption.
    if (record.Flags || (record.Scheme != u"http" && record.Scheme != u"https"))
        return caption.toHtmlEscaped();
    return u"<a href=\"%1\" target=\"blank\">%2</a>"_qs.arg(UrlToAnsi(record, withoutLogin).toHtmlEscaped(), caption.toHtmlEscaped());
}

} // namespace zqScanUtils

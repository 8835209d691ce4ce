#pragma once
// An address as it is shown, as requests need it, and as a link. Escapes of "/", "?" and the like stay: without them it would be
// another address.
#include <QString>

namespace zqScanUtils {

// Both leave out user and password, and take "/path" and "host/path" as well.
QString UrlToWide(const QString &url); // host in lower case and Unicode, escapes decoded
QString WUrlToAnsi(const QString &url);

QString ShortUrl(const QString &url); // readable, without scheme and without a lone "/"
bool WCheckDomainSymbols(const QString &host);

// The whole address of a stored one: "/path" lies below the site, "host/path" gets the site's scheme, nothing is the site itself.
QString WRestoreUrlA(const QString &siteUrl, const QString &link);
// <a href=…>, both escaped. Only http and https make a link; of anything else the caption remains.
QString FormatUrlWW(const QString &url, const QString &caption);

} // namespace zqScanUtils

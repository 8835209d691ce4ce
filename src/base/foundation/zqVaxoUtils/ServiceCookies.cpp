/*
 * Reads and writes cookies in the jar of the suite's browser, under the address that GetHost()
 * gives at the time of the call.
 */
#include "zqVaxoUtils/ServiceCookies.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "zqUtils/uTools.h"
#include "zqVaxoUtils/uzqTools.h"

namespace zqVaxoUtils {

static QString site()
{
    return platform::serverUrl(GetHost()) + u'/';
}

QString ServiceCookie(const QString &name)
{
    return platform::CookieJar::browser()->value(site(), name);
}

void SetServiceCookie(const QString &name, const QString &value)
{
    // A semicolon ends a cookie's value, so a raw one would turn the rest of the text into
    // attributes.
    const QByteArray rest = zqUtils::URLEncode(value.toUtf8()).replace(';', "%3B") + "; path=/; expires="
        + platform::httpDate(QDateTime::currentDateTimeUtc().addYears(10));
    // A browser sends it along with the pages of other sites only so.
    platform::CookieJar::browser()->set(site(), name + u'=' + QString::fromLatin1(rest) + (site().startsWith(u"https:") ? "; Secure; SameSite=None" : ""));
}

} // namespace zqVaxoUtils

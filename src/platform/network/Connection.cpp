#include "platform/network/Connection.h"
#include "platform/network/HostLookup.h"
#include "platform/network/Proxies.h"
#include "platform/network/ProxyScript.h"
#include "platform/network/Urls.h"
#include "platform/system/Registry.h"
#include <QCoreApplication>
#include <QRegularExpression>
#include <QStringBuilder>
#include <QStringTokenizer>
#include <algorithm>

namespace platform {

// The address without scheme and slashes: "http://proxy.test/" with a port becomes "http://proxy.test/:3128".
static QString plainProxy(const QString &proxy)
{
    const QString address = proxy.sliced(proxy.indexOf(u"://") < 0 ? 0 : proxy.indexOf(u"://") + 3);
    const qsizetype host = address.lastIndexOf(u'@') + 1;
    return address.first(host) % address.sliced(host).remove(u'/');
}

Connection readConnection(const QString &profileKey)
{
    const auto value = [&](const char *name, const QVariant &missing = {}) {
        return Registry::value(profileKey, QLatin1String(name), missing);
    };
    Connection connection;
    connection.proxyMode = value("Proxy_Mode", Connection::Direct).toInt();
    if (connection.proxyMode == Connection::Manual) {
        connection.httpProxy = value("HTTP_Proxy").toString();
        connection.httpsProxy = value("HTTPS_Proxy").toString();
        connection.ftpProxy = value("FTP_Proxy").toString();
        connection.socksProxy = value("SOCKS_Proxy").toString();
        connection.bypass = value("Proxy_Exclude").toString();
    } else if (connection.proxyMode == Connection::Browser) {
        const QString defaultKey = profileKey.first(profileKey.lastIndexOf(u'\\') + 1) + QStringLiteral("default");
        readBrowser(connection, Registry::value(defaultKey, QStringLiteral("Proxy_Name")).toString());
    } else if (connection.proxyMode == Connection::Automatic) {
        connection.detect = value("Proxy_AutoDetect_Enabled", true).toBool();
        connection.useScript = value("Proxy_AutoScript_Enabled", false).toBool();
        connection.script = value("Proxy_AutoScript").toString();
    }
    for (QString *proxy : {&connection.httpProxy, &connection.httpsProxy, &connection.ftpProxy, &connection.socksProxy})
        *proxy = plainProxy(*proxy);
    if (const int seconds = value("Timeout", 60).toInt(); seconds > 0)
        connection.timeout = std::chrono::seconds(seconds);
    connection.retries = value("RetriesCount", 3).toInt();
    connection.userAgent = value("HTTP_UserAgent").toString();
    if (value("HTTP_UserAgent_Tag", false).toBool() && !connection.userAgent.isEmpty())
        connection.userAgent += u' ' + userAgent();
    return connection;
}

QString userAgent()
{
    return QStringLiteral("Sorvane/") + QCoreApplication::applicationVersion();
}

static bool matches(QStringView mask, QStringView text)
{
    while (!mask.isEmpty() && mask[0] != u'*') {
        if (text.isEmpty() || (mask[0] != u'?' && mask[0].toLower() != text[0].toLower()))
            return false;
        mask = mask.sliced(1);
        text = text.sliced(1);
    }
    if (mask.isEmpty())
        return text.isEmpty();
    for (qsizetype i = 0; i <= text.size(); ++i) {
        if (matches(mask.sliced(1), text.sliced(i)))
            return true;
    }
    return false;
}

// Entries are masks of hosts or their addresses, with a scheme and a port if they like.
static bool bypasses(const QString &list, const UrlParts &url, const std::function<bool()> &stopped)
{
    static const QRegularExpression beginning(R"((?:\.|(?<![^;])\d+(?:\.\d+){0,2}\K)(?=;|$))"), // "192.168.", "192.168"
        ending(R"((?<![^;])\.)"); // ".a.test", as in Firefox
    QString entries = list;
    entries.removeIf([](QChar c) { return c <= u' '; });
    entries.replace(u',', u';').replace(beginning, ".*").replace(ending, "*.");
    std::optional<QStringList> addresses;
    for (QStringView mask : QStringTokenizer(entries, u';', Qt::SkipEmptyParts)) {
        if (mask == u"<local>") {
            if (!url.host.contains(u'.'))
                return true;
            continue;
        }
        const qsizetype slash = mask.indexOf(u'/');
        if (const int bits = slash < 0 ? 0 : mask.sliced(slash + 1).toInt(); bits > 0 && isIpv4(mask.first(slash))) { // "10.0.0.0/8"
            if (isInNetwork(url.host.toString(), mask.first(slash).toString(), bits))
                return true;
            continue;
        }
        if (const qsizetype scheme = mask.indexOf(u"://"); scheme >= 0) {
            if (!matches(mask.first(scheme), url.scheme))
                continue;
            mask = mask.sliced(scheme + 3);
        }
        mask = mask.first(mask.indexOf(u'/') < 0 ? mask.size() : mask.indexOf(u'/'));
        if (const qsizetype port = mask.lastIndexOf(u':'); port >= 0 && !mask.endsWith(u']')) {
            if (!matches(mask.sliced(port + 1), QString::number(url.port)))
                continue;
            mask = mask.first(port);
        }
        if (matches(mask, url.host) || matches(mask, readableHost(url.host)))
            return true;
        const auto inAddress = [](QChar c) { return c.isDigit() || QStringView(u".*?").contains(c); };
        const bool isAddress = std::all_of(mask.begin(), mask.end(), inAddress);
        if (isAddress && !addresses && !isIpv4(url.host))
            addresses = lookUpHost(url.host.toString(), std::chrono::seconds(10), stopped).addresses;
        if (isAddress && addresses && std::ranges::any_of(*addresses, [&](const QString &address) { return matches(mask, address); }))
            return true;
    }
    return false;
}

// "PROXY a:8080; SOCKS b:1080; DIRECT"
static QList<QByteArray> readAnswer(const QString &answer)
{
    QList<QByteArray> proxies;
    for (const QString &entry : answer.split(u';', Qt::SkipEmptyParts)) {
        const QString kind = entry.simplified().section(u' ', 0, 0).toUpper();
        const QByteArray address = entry.simplified().section(u' ', 1, 1).toUtf8();
        if (kind == u"DIRECT")
            proxies.append(QByteArray());
        else if (!address.isEmpty())
            proxies.append(kind.startsWith(u"SOCKS") ? "socks5h://" + address : kind == u"HTTPS" ? "https://" + address : address);
    }
    if (!proxies.contains(QByteArray()))
        proxies.append(QByteArray());
    return proxies;
}

QList<QByteArray> proxiesFor(const QString &url, const Connection &connection, const std::function<bool()> &stopped, bool askLogin)
{
    const QList<QByteArray> direct{QByteArray()};
    if (connection.proxyMode == Connection::Direct)
        return direct;
    const bool isAutomatic = connection.proxyMode == Connection::Automatic; // then what else is set is from an earlier mode
    UrlParts parts = splitUrl(withoutFragment(url)).value_or(UrlParts());
    if (!isAutomatic && bypasses(connection.bypass, parts, stopped))
        return direct;
    if (connection.proxyMode != Connection::Manual && (connection.detect || connection.useScript)) {
        // The script may have come from anybody in the same network: it learns no more than in browsers.
        parts.user = parts.password = {};
        if (parts.scheme != u"http") {
            parts.path = u"/";
            parts.extra = {};
        }
        if (const std::optional<QString> answer = askProxyScript(connection, joinUrl(parts), parts.host.toString(), stopped, askLogin))
            return readAnswer(*answer);
    }
    if (isAutomatic)
        return direct;
    const QString own = parts.scheme == u"https" ? connection.httpsProxy
        : parts.scheme == u"ftp"                 ? connection.ftpProxy
                                                 : connection.httpProxy;
    if (!own.isEmpty())
        return {own.toUtf8()};
    const QByteArray socks = connection.socksProxy.toUtf8(); // "socks4://…" for an older kind
    return socks.isEmpty() ? direct : QList{socks.contains("://") ? socks : "socks5h://" + socks};
}

QString proxyFor(const QString &url, const Connection &connection, const std::function<bool()> &stopped)
{
    const QString proxy = QString::fromUtf8(proxiesFor(url, connection, stopped).first());
    const QString address = proxy.sliced(proxy.lastIndexOf(u'@') + 1);
    return proxy.startsWith(u"socks") ? u"socks5://" % plainProxy(address) : address;
}

} // namespace platform

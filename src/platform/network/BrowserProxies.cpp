/*
 * Finds the proxies that the user's browser goes through and writes them into a Connection.
 * readBrowser() first asks ownSettings(), which gives Firefox's settings if that browser is meant
 * and doesn't follow the desktop. Otherwise readDesktop() takes the environment variables and, if
 * these name no proxy, the settings of Plasma or GNOME. Whatever the source, the hosts to bypass
 * end up as masks parted by semicolons, and flags tell whether a script or detection is used.
 */
#include "platform/network/Proxies.h"
#include "platform/network/Urls.h"
#include "platform/objects/LateLibrary.h"
#include <QDir>
#include <QRegularExpression>
#include <QSettings>
#include <QStandardPaths>
#include <QStringBuilder>
#include <gio/gio.h>

namespace platform {

CALLED_LATE("libgio-2.0.so.0", g_app_info_get_default_for_uri_scheme)
CALLED_LATE("libgio-2.0.so.0", g_app_info_get_id)
CALLED_LATE("libgio-2.0.so.0", g_object_unref)
CALLED_LATE("libgio-2.0.so.0", g_settings_get_int)
CALLED_LATE("libgio-2.0.so.0", g_settings_get_string)
CALLED_LATE("libgio-2.0.so.0", g_settings_get_strv)
CALLED_LATE("libgio-2.0.so.0", g_settings_new)
CALLED_LATE("libgio-2.0.so.0", g_settings_schema_source_get_default)
CALLED_LATE("libgio-2.0.so.0", g_settings_schema_source_lookup)
CALLED_LATE("libgio-2.0.so.0", g_settings_schema_unref)

// "a.test, .b.test" means the hosts below them as well.
static QString withSubdomains(const QString &hosts)
{
    // The example gives "a.test;*.a.test;b.test;*.b.test". Entries with * or / and IPv4 addresses
    // get no second mask.
    QStringList masks;
    for (QString host : hosts.split(u',', Qt::SkipEmptyParts)) {
        host = host.trimmed();
        host = host.startsWith(u'.') ? host.sliced(1) : host;
        masks += host;
        if (!host.contains(u'*') && !host.contains(u'/') && !isIpv4(host))
            masks += u"*." % host;
    }
    return masks.join(u';');
}

static void readEnvironment(Connection &connection)
{
    const auto variable = [](const char *name) {
        const QString value = qEnvironmentVariable(name);
        // The lower-case name goes first; the upper-case one counts if that is unset or empty.
        return (value.isEmpty() ? qEnvironmentVariable(QByteArray(name).toUpper().constData()) : value).trimmed();
    };
    const auto read = [&](const char *name, std::initializer_list<QString *> fields) {
        const QString value = variable(name);
        const bool socks = value.startsWith(u"socks");
        if (socks)
            connection.socksProxy = value;
        // A SOCKS address clears the protocol's own field, as it has gone to socksProxy. An unset
        // variable changes nothing.
        for (QString *field : fields) {
            if (!value.isEmpty())
                *field = socks ? QString() : value;
        }
    };
    read("all_proxy", {&connection.httpProxy, &connection.httpsProxy, &connection.ftpProxy});
    read("http_proxy", {&connection.httpProxy});
    read("https_proxy", {&connection.httpsProxy});
    read("ftp_proxy", {&connection.ftpProxy});
    connection.bypass = withSubdomains(variable("no_proxy"));
}

// What is set in GNOME, and in the desktops that are akin to it.
static void readGnome(Connection &connection)
{
    const QByteArray name = "org.gnome.system.proxy";
    GSettingsSchemaSource *const known = g_settings_schema_source_get_default();
    GSettingsSchema *const schema = known ? g_settings_schema_source_lookup(known, name.constData(), true) : nullptr;
    if (!schema) // asking for its settings would end the program
        return;
    g_settings_schema_unref(schema);
    const auto settings = [&](const char *part) { return std::shared_ptr<GSettings>(g_settings_new((name + part).constData()), g_object_unref); };
    const auto text = [](const std::shared_ptr<GSettings> &from, const char *key) {
        // g_settings_get_string() hands over a string that the caller must free; QString has its
        // own copy by then.
        return QString::fromUtf8(std::unique_ptr<char, void (*)(void *)>(g_settings_get_string(from.get(), key), g_free).get());
    };
    const auto proxy = [&](const char *part) {
        const auto from = settings(part);
        const QString host = text(from, "host");
        return host.isEmpty() ? QString() : host % u':' % QString::number(g_settings_get_int(from.get(), "port"));
    };
    const auto general = settings("");
    const QString mode = text(general, "mode");
    // Automatic without a script's address means detection. In a mode other than these two, what
    // the environment gave, such as the bypass list, stays.
    if (mode == u"auto") {
        connection.script = text(general, "autoconfig-url");
        connection.useScript = !connection.script.isEmpty();
        connection.detect = !connection.useScript;
    } else if (mode == u"manual") {
        connection.httpProxy = proxy(".http");
        connection.httpsProxy = proxy(".https");
        connection.ftpProxy = proxy(".ftp");
        connection.socksProxy = proxy(".socks");
        const std::unique_ptr<char *, void (*)(char **)> hosts(g_settings_get_strv(general.get(), "ignore-hosts"), g_strfreev);
        QStringList ignored;
        for (char **host = hosts.get(); *host; ++host)
            ignored += QString::fromUtf8(*host);
        connection.bypass = withSubdomains(ignored.join(u','));
    }
}

static void readPlasma(Connection &connection)
{
    // The order gives the numbers of ProxyType in the file, 0 to 3. With another number no flag is
    // set and no proxy is read.
    enum Type { None, Manual, Script, Detect };
    const QSettings file(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + QStringLiteral("/kioslaverc"), QSettings::IniFormat);
    const auto value = [&](const char *name) { return file.value(QStringLiteral("Proxy Settings/") + QLatin1String(name)); };
    const auto proxy = [&](const char *name) { return value(name).toString().trimmed().replace(u' ', u':'); }; // "http://a.test 8080"
    const int type = value("ProxyType").toInt();
    connection.detect = type == Detect;
    connection.useScript = type == Script;
    connection.script = value("Proxy Config Script").toString();
    if (type == Manual) {
        connection.httpProxy = proxy("httpProxy");
        connection.httpsProxy = proxy("httpsProxy");
        connection.ftpProxy = proxy("ftpProxy");
        connection.socksProxy = proxy("socksProxy");
        // QSettings reads a value with commas as a list, so it is joined again for
        // withSubdomains().
        connection.bypass = withSubdomains(value("NoProxyFor").toStringList().join(u','));
    }
}

static void readDesktop(Connection &connection)
{
    readEnvironment(connection);
    // One proxy in the environment is enough to leave the desktop's settings unread. If there is
    // none, the list from no_proxy still remains unless the desktop's replaces it.
    if (!(connection.httpProxy + connection.httpsProxy + connection.ftpProxy + connection.socksProxy).isEmpty())
        return;
    qEnvironmentVariable("XDG_CURRENT_DESKTOP").contains(u"KDE") ? readPlasma(connection) : readGnome(connection);
}

static QString firefoxFolder()
{
    // The first folder with a profiles.ini is taken, so the order matters where Firefox is
    // installed in several ways.
    for (const char *folder : {"/.mozilla/firefox", "/.config/mozilla/firefox", "/snap/firefox/common/.mozilla/firefox",
                               "/.var/app/org.mozilla.firefox/.mozilla/firefox"}) {
        const QString path = QDir::homePath() + QLatin1String(folder);
        if (QFile::exists(path + QStringLiteral("/profiles.ini")))
            return path;
    }
    return {};
}

QString mozillaProfile(const QString &folder)
{
    const QSettings profiles(folder + QStringLiteral("/profiles.ini"), QSettings::IniFormat);
    // Each installation names its own profile, and the mark "Default" is mostly left on an empty one.
    QFileInfo used;
    // In an Install group, Default is the path of a profile; in a Profile group it is only a mark.
    // Of several installations, the one whose prefs.js was changed last is chosen.
    for (const QString &group : profiles.childGroups()) {
        const QFileInfo own(QDir(folder).filePath(profiles.value(group + QStringLiteral("/Default")).toString()), QStringLiteral("prefs.js"));
        if (group.startsWith(u"Install") && own.lastModified() > used.lastModified())
            used = own;
    }
    if (used.exists())
        return used.path();
    // If no installation names a profile with a prefs.js, the one marked as default is taken, or
    // else Profile0.
    QString chosen = QStringLiteral("Profile0");
    for (const QString &group : profiles.childGroups()) {
        if (group.contains(u"Profile") && profiles.value(group + QStringLiteral("/Default")).toBool()) {
            chosen = group;
            break;
        }
    }
    const QString path = profiles.value(chosen + QStringLiteral("/Path")).toString();
    // 1 means that the path is relative to the folder, 0 that it stands alone. Another number, or
    // none, gives an empty result.
    const int relative = profiles.value(chosen + QStringLiteral("/IsRelative"), -1).toInt();
    return path.isEmpty() || relative < 0 || relative > 1 ? QString() : relative ? QDir(folder).filePath(path) : path;
}

static bool isFirefoxDefault()
{
    const std::unique_ptr<GAppInfo, void (*)(void *)> browser(g_app_info_get_default_for_uri_scheme("https"), g_object_unref);
    // Part of the id is enough, as it differs between packages: firefox.desktop or
    // org.mozilla.firefox.desktop.
    return browser && QByteArrayView(g_app_info_get_id(browser.get())).contains("firefox");
}

// Firefox's, if it is that browser and has settings of its own.
static std::optional<QMap<QString, QString>> ownSettings(const QString &browser)
{
    // A name that isn't among the installed browsers is treated like "Default": the system's
    // handler for https decides.
    const bool isNamed = browser != u"Default" && installedBrowsers().contains(browser, Qt::CaseInsensitive);
    if (firefoxFolder().isEmpty() || !(isNamed ? browser.compare(u"Firefox", Qt::CaseInsensitive) == 0 : isFirefoxDefault()))
        return {};
    QFile file(mozillaProfile(firefoxFolder()) + QStringLiteral("/prefs.js"));
    QMap<QString, QString> values;
    // From user_pref("network.proxy.http", "a.test") it takes http and a.test. Numbers have no
    // quotes and come in the third group. One of the two value groups is empty, so they can simply
    // be joined.
    static const QRegularExpression setting(
        QStringLiteral("pref\\(\\s*\"network\\.proxy\\.([^\"]+)\"\\s*,\\s*(?:\"([^\"]*)\"|([^)]*))"));
    if (file.open(QIODevice::ReadOnly)) {
        for (auto it = setting.globalMatch(QString::fromUtf8(file.readAll())); it.hasNext();) {
            const QRegularExpressionMatch match = it.next();
            values[match.captured(1)] = match.captured(2) + match.captured(3).trimmed();
        }
    }
    // 5 stands for the desktop's settings, and a missing entry counts as 5. So a file that can't
    // be opened leads to the desktop as well.
    const bool isDesktops = values.value(QStringLiteral("type"), QStringLiteral("5")) == u"5";
    return isDesktops ? std::nullopt : std::optional(values);
}

// Type 0 is no proxy, 1 is set by hand, 2 is a script and 4 is detection. The bypass list is read
// for each of them but 0.
static void readFirefox(Connection &connection, const QMap<QString, QString> &values)
{
    const int type = values.value(QStringLiteral("type")).toInt();
    connection.script = values.value(QStringLiteral("autoconfig_url"));
    connection.useScript = type == 2;
    connection.detect = type == 4;
    if (type == 0)
        return;
    connection.bypass = withSubdomains(values.value(QStringLiteral("no_proxies_on")));
    if (type != 1) // those of an earlier choice stay in the file
        return;
    const auto proxy = [&](const QString &name) {
        const QString host = values.value(name);
        return host.isEmpty() ? QString() : host + u':' + values.value(name + QStringLiteral("_port"));
    };
    connection.httpProxy = proxy(QStringLiteral("http"));
    connection.httpsProxy = proxy(QStringLiteral("ssl"));
    connection.ftpProxy = proxy(QStringLiteral("ftp"));
    connection.socksProxy = proxy(QStringLiteral("socks"));
}

// ownSettings() compares with "Default" and "Firefox" as they are written here, so change them in
// both places.
QStringList installedBrowsers()
{
    QStringList browsers{QStringLiteral("Default")};
    if (!firefoxFolder().isEmpty())
        browsers += QStringLiteral("Firefox");
    if (!QStandardPaths::findExecutable(QStringLiteral("google-chrome")).isEmpty())
        browsers += QStringLiteral("Google Chrome");
    if (!QStandardPaths::findExecutable(QStringLiteral("opera")).isEmpty())
        browsers += QStringLiteral("Opera");
    return browsers;
}

// The files are read anew at each call, here and in readBrowser(), so a change in the browser
// shows at the next one.
bool followsDesktop(const QString &browser)
{
    return !ownSettings(browser);
}

void readBrowser(Connection &connection, const QString &browser)
{
    if (const auto own = ownSettings(browser))
        readFirefox(connection, *own);
    else
        readDesktop(connection);
}

} // namespace platform

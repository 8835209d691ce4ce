#include "WebServer.h"
#include "child.h"
#include "platform/network/HostLookup.h"
#include "platform/network/Http.h"
#include "platform/network/Logins.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "print.h"
#include <QDeadlineTimer>
#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QFile>
#include <QTemporaryDir>
#include <QTest>
#include <csignal>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <resolv.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace platform;

static const char *s_network = "office";

// The library gets it from here: the domain of the network that this computer is in.
extern "C" int __res_ninit(res_state state)
{
    const int result = reinterpret_cast<decltype(&__res_ninit)>(dlsym(RTLD_NEXT, "__res_ninit"))(state);
    qstrncpy(state->defdname, s_network, sizeof state->defdname);
    return result;
}

namespace {

const QString key = "Software\\Sorvane\\Profiles\\work";

void setProfile(const QVariantMap &values)
{
    Registry::removeKey(key);
    for (auto it = values.begin(); it != values.end(); ++it)
        Registry::setValue(key, it.key(), it.value());
}

TEST(Connections, AreReadFromTheProfile)
{
    setProfile({});
    Connection connection = readConnection(key);
    EXPECT_EQ(connection.proxyMode, Connection::Direct);
    EXPECT_EQ(connection.timeout, std::chrono::seconds(60));
    EXPECT_EQ(connection.retries, 3);
    EXPECT_EQ(connection.userAgent, QString());

    setProfile({{"Proxy_Mode", 2}, {"HTTP_Proxy", "http://a.test/:81"}, {"Proxy_Exclude", "*.b.test"}, {"Timeout", 5},
                {"HTTP_UserAgent", "Browser"}, {"HTTP_UserAgent_Tag", true}});
    connection = readConnection(key);
    EXPECT_EQ(connection.httpProxy, u"a.test:81");
    EXPECT_EQ(connection.bypass, u"*.b.test");
    EXPECT_EQ(connection.timeout, std::chrono::seconds(5));
    EXPECT_EQ(connection.userAgent, "Browser " + userAgent());
}

TEST(Connections, ShareABrowsersSettings)
{
    QTemporaryDir home;
    const QByteArray oldHome = qgetenv("HOME");
    qputenv("HOME", home.path().toUtf8());
    qputenv("http_proxy", "http://desktop.test:82/");
    qputenv("no_proxy", "localhost, .c.test");
    setProfile({{"Proxy_Mode", 3}});
    Connection connection = readConnection(key);
    EXPECT_EQ(connection.httpProxy, u"desktop.test:82");
    EXPECT_EQ(proxyFor("http://www.c.test/", connection), u"");
    EXPECT_EQ(installedBrowsers().contains("Firefox"), false);

    qputenv("http_proxy", "socks5://desktop.test:82/");
    EXPECT_EQ(proxyFor("http://a.test/", readConnection(key)), u"socks5://desktop.test:82");
    qputenv("http_proxy", "desktop.test:82");

    const QString folder = home.path() + "/.mozilla/firefox";
    const auto write = [](const QString &name, const QByteArray &text) {
        QFile file(name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
    };
    QDir().mkpath(folder + "/p1");
    write(folder + "/profiles.ini",
          "[General]\nVersion=2\n[Profile1]\nPath=p0\nIsRelative=1\n[Profile0]\nPath=p1\nIsRelative=1\nDefault=1\n");
    Registry::setValue("Software\\Sorvane\\Profiles\\default", "Proxy_Name", "Firefox");
    EXPECT_EQ(readConnection(key).httpProxy, u"desktop.test:82");
    write(folder + "/p1/prefs.js", "user_pref(\"network.proxy.type\", 1);\nuser_pref(\"network.proxy.http\", \"fox.test\");\n"
                                   "user_pref(\"network.proxy.http_port\", 83);\nuser_pref(\"network.proxy.no_proxies_on\", \"a, .b.test\");\n");
    connection = readConnection(key);
    EXPECT_EQ(connection.httpProxy, u"fox.test:83");
    EXPECT_EQ(proxyFor("http://www.b.test/", connection), u"");
    EXPECT_EQ(proxyFor("http://b.test.c/", connection), u"fox.test:83");
    EXPECT_EQ(installedBrowsers().contains("Firefox"), true);

    QDir().mkpath(folder + "/p2"); // as Firefox leaves it today
    write(folder + "/p2/prefs.js", "user_pref(\"network.proxy.type\", 1);\nuser_pref(\"network.proxy.http\", \"fox.test\");\n"
                                   "user_pref(\"network.proxy.http_port\", 84);\n");
    write(folder + "/profiles.ini", "[Profile1]\nName=default\nIsRelative=1\nPath=p1\nDefault=1\n[Install4F96]\nDefault=p2\nLocked=1\n"
                                    "[Profile0]\nName=default-release\nIsRelative=1\nPath=p2\n");
    EXPECT_EQ(readConnection(key).httpProxy, u"fox.test:84");
    qputenv("HOME", oldHome);
    qunsetenv("http_proxy");
    qunsetenv("no_proxy");
}

TEST(Child, DISABLED_FollowsTheDesktop)
{
    setProfile({{"Proxy_Mode", 3}});
    const Connection connection = readConnection(key);
    EXPECT_EQ(proxyFor("http://b.test/", connection), u"desk.test:82");
    EXPECT_EQ(proxyFor("https://b.test/", connection), u"socks5://s.test:1080");
    EXPECT_EQ(proxyFor("http://www.a.test/", connection), u"");
    EXPECT_EQ(proxyFor("http://10.1.2.3/", connection), u"");
    EXPECT_EQ(proxyFor("http://11.1.2.3/", connection), u"desk.test:82");
}

TEST(Connections, FollowTheDesktop)
{
    const struct { const char *desktop; QString file; QByteArray settings; } cases[] = {
        {"KDE", "kioslaverc", "[Proxy Settings]\nNoProxyFor=a.test,10.0.0.0/8\nProxyType=1\nhttpProxy=http://desk.test 82\nsocksProxy=socks://s.test 1080\n"},
        {"GNOME", "glib-2.0/settings/keyfile", "[system/proxy]\nmode='manual'\nignore-hosts=['a.test', '10.0.0.0/8']\n"
                                               "[system/proxy/http]\nhost='desk.test'\nport=82\n[system/proxy/socks]\nhost='s.test'\nport=1080\n"},
    };
    const QByteArray oldFolder = qgetenv("XDG_CONFIG_HOME"), oldDesktop = qgetenv("XDG_CURRENT_DESKTOP");
    qputenv("GSETTINGS_BACKEND", "keyfile");
    for (const auto &c : cases) {
        if (c.desktop == QByteArray("GNOME") && !QFile::exists("/usr/share/glib-2.0/schemas/org.gnome.system.proxy.gschema.xml"))
            continue;
        QTemporaryDir folder;
        QDir(folder.path()).mkpath(QFileInfo(c.file).path());
        QFile file(folder.filePath(c.file));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(c.settings);
        file.close();
        qputenv("XDG_CONFIG_HOME", folder.path().toUtf8());
        qputenv("XDG_CURRENT_DESKTOP", c.desktop);
        EXPECT_TRUE(succeeded(startChild("FollowsTheDesktop"))) << c.desktop;
    }
    qunsetenv("GSETTINGS_BACKEND");
    qputenv("XDG_CONFIG_HOME", oldFolder);
    oldDesktop.isNull() ? qunsetenv("XDG_CURRENT_DESKTOP") : qputenv("XDG_CURRENT_DESKTOP", oldDesktop);
}

TEST(Connections, ChooseAProxy)
{
    Connection connection{.proxyMode = Connection::Manual, .httpProxy = "me:x@h.test:81", .socksProxy = "s.test:1080"};
    const struct { QString bypass, url, proxy; } cases[] = {
        {"", "http://a.test/", "h.test:81"},
        {"", "https://a.test/", "socks5://s.test:1080"},
        {"<local>", "http://intranet/", ""},
        {"<local>", "http://a.test/", "h.test:81"},
        {" *.a.test ; b.test", "http://www.A.test/", ""},
        {"*.a.test, b.test", "http://b.test:8080/", ""},
        {"*.a.test", "http://a.test/", "h.test:81"},
        {"b.test, .a.test", "http://www.a.test/", ""},
        {"*.müller.test", "http://www.xn--mller-kva.test/", ""},
        {"https://a.test", "http://a.test/", "h.test:81"},
        {"a.test:8080", "http://a.test/", "h.test:81"},
        {"a.test:8080", "http://a.test:8080/", ""},
        {"10.*", "http://10.1.2.3/", ""},
        {"b.test;10.1.", "http://10.1.2.3/", ""},
        {"10.1.", "http://10.12.2.3/", "h.test:81"},
        {"10.1;b.test", "http://10.1.2.3/", ""},
        {"10.1.2.4", "http://10.1.2.40/", "h.test:81"},
        {"127.0.0.*", "http://localhost/", ""},
        {"10.*", "http://twofold.test/", ""},
    };
    for (const auto &c : cases) {
        connection.bypass = c.bypass;
        EXPECT_EQ(proxyFor(c.url, connection), c.proxy) << c.bypass << c.url;
    }
    for (const auto mode : {Connection::Direct, Connection::Automatic}) { // what was set for another mode doesn't count
        connection.proxyMode = mode;
        EXPECT_EQ(proxyFor("http://a.test/", connection), u"") << mode;
    }
}

TEST(Connections, GoThroughProxies)
{
    WebServer proxy;
    proxy.serve("http://nowhere.invalid/x", [](const WebRequest &request) {
        if (request.value("Proxy-Authorization") == "Basic " + QByteArray("me:x").toBase64())
            return WebAnswer{.body = "through"};
        return WebAnswer{.status = 407, .lines = {"Proxy-Authenticate: Basic realm=\"P\""}};
    });
    qputenv("no_proxy", "*"); // counts only where the desktop's settings are wanted
    HttpRequest request{.url = "http://nowhere.invalid/x"};
    request.connection = {.proxyMode = Connection::Manual, .httpProxy = proxy.address()};
    EXPECT_EQ(fetch(request).status, 407);
    request.connection.httpProxy = "me:x@" + proxy.address();
    EXPECT_EQ(fetch(request).body, "through");

    saveLogin({.proxy = true, .server = "http://" + proxy.address(), .realm = "P", .user = "me", .password = "x"});
    request.connection.httpProxy = proxy.address();
    EXPECT_EQ(fetch(request).body, "through");
    removeLogin(savedLogins().at(0));
    qunsetenv("no_proxy");

    int questions = 0;
    setLoginPrompt([&](SavedLogin &, bool &) {
        ++questions;
        return false;
    });
    request.askLogin = request.askProxyLogin = false;
    EXPECT_EQ(fetch(request).status, 407);
    EXPECT_EQ(questions, 0);
    request.askProxyLogin = true;
    EXPECT_EQ(fetch(request).status, 407);
    EXPECT_EQ(questions, 1);
    setLoginPrompt({});

    request.url = "https://nowhere.invalid/"; // which this proxy doesn't serve
    request.connection.httpsProxy = proxy.address();
    EXPECT_TRUE(fetch(request).text.contains("404"));
}

TEST(Connections, SpareTheProxysAccount)
{
    WebServer proxy;
    int refusals = 0;
    QByteArray password = "old";
    const auto serve = [&](const WebRequest &request) {
        const QByteArray login = request.value("Proxy-Authorization");
        if (login == "Basic " + ("me:" + password).toBase64() && !request.path.contains("games"))
            return WebAnswer{.body = "through"};
        refusals += !login.isEmpty();
        return WebAnswer{.status = 407, .lines = {"Proxy-Authenticate: Basic realm=\"P\""}};
    };
    proxy.serve("http://a.test/", serve);
    proxy.serve("http://games.test/", serve);
    const auto statusOf = [&](const char *url) {
        const Connection connection{.proxyMode = Connection::Manual, .httpProxy = proxy.address()};
        return fetch({.url = url, .connection = connection, .askLogin = false}).status;
    };
    const SavedLogin saved{.proxy = true, .server = "http://" + proxy.address(), .user = "me", .password = "old"};
    saveLogin(saved);
    EXPECT_EQ(statusOf("http://a.test/"), 200);
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(statusOf("http://games.test/"), 407);
    EXPECT_EQ(statusOf("http://a.test/"), 200) << "only one site is forbidden";

    saveLogin(saved);
    password = "new";
    refusals = 0;
    std::vector<std::jthread> scan;
    for (int i = 0; i < 10; ++i)
        scan.emplace_back([&] { EXPECT_EQ(statusOf("http://a.test/"), 407); });
    scan.clear();
    EXPECT_EQ(refusals, 3);
    password = "old"; // set back, and typed anew
    saveLogin(saved);
    EXPECT_EQ(statusOf("http://a.test/"), 200);
    removeLogin(saved);
}

TEST(Connections, WaitTogetherForASilentProxy)
{
    const HttpLogin login{HttpLogin::Basic, "me", "x"};
    const QDeadlineTimer end(900);
    for (int i = 0; i < 4; ++i)
        EXPECT_TRUE(mayTryProxyLogin("http://silent.test:1", login, [&] { return end.hasExpired(); }, std::chrono::milliseconds(500))) << i;
}

TEST(Connections, DontLeadInsideByASitesOtherName)
{
    EXPECT_EQ(fetch({.url = "http://twofold.test/", .total = std::chrono::seconds(5), .sentBy = "http://www.twofold.test/"}).error, 10013);
    WebServer inner;
    const QString jobs = inner.url().replace("127.0.0.1", "jobs.example.com");
    EXPECT_EQ(fetch({.url = jobs, .sentBy = "http://www.twofold.test/"}).error, 10049) << "all others may open it";
    EXPECT_TRUE(inner.requests().isEmpty());
}

TEST(Connections, BelieveNoNameServerThatLies)
{
    EXPECT_EQ(fetch({.url = "http://blocked.test/"}).error, 10049);
    EXPECT_TRUE(QTest::qWaitFor([] { return leadsNowhere("203.0.113.9"); }));
    EXPECT_EQ(fetch({.url = "http://gone.test/"}).error, 11001);
}

bool isInANetwork()
{
    ifaddrs *all = nullptr;
    getifaddrs(&all);
    bool found = false;
    for (const ifaddrs *one = all; one; one = one->ifa_next)
        found |= one->ifa_addr && one->ifa_addr->sa_family == AF_INET && !(one->ifa_flags & IFF_LOOPBACK);
    freeifaddrs(all);
    return found;
}

TEST(Connections, AskAScript)
{
    WebServer server, proxy;
    proxy.set("http://nowhere.invalid/", {.body = "through"});
    server.set("/proxy.pac", {.body = R"(
        const tests = {
            plain: () => isPlainHostName('a') && !isPlainHostName('a.b'),
            domain: () => dnsDomainIs('www.A.test', '.a.test') && !dnsDomainIs('a.test.b', 'a.test'),
            local: () => localHostOrDomainIs('www', 'www.a.test') && !localHostOrDomainIs('www.b.test', 'www.a.test'),
            net: () => isInNet('10.1.2.3', '10.1.0.0', '255.255.0.0') && !isInNet('10.2.2.3', '10.1.0.0', '255.255.0.0')
                && !isInNet('x.invalid', '0.0.0.0', '0.0.0.0'),
            levels: () => dnsDomainLevels('a.b.c') == 2,
            mask: () => shExpMatch('http://A.test/x', '*a.test/?') && shExpMatch('b1', '[!a][0-9]') && !shExpMatch('a+b', 'a.b'),
            malformed: () => { try { shExpMatch('a', '[a'); } catch (e) { return true; } },
            weekday: () => weekdayRange('SUN', 'SAT') && weekdayRange('MON', 'SUN', 'GMT') && !weekdayRange('mon'),
            date: () => dateRange(1, 31) && dateRange('JAN', 'DEC') && dateRange(2000, 9999) && dateRange(1, 'JAN', 2000, 31, 'DEC', 9999)
                && !dateRange('DEC', 'JAN') && !dateRange(1999) && !dateRange(0) && !dateRange('jan') && dateRange(new Date().getFullYear()),
            time: () => timeRange(new Date().getHours()) && timeRange(0, 0, 0, 23, 59, 59) && !timeRange(22, 0, 6, 0) && !timeRange(24),
            resolve: () => dnsResolve('localhost') == '127.0.0.1' && !isResolvable('nowhere.invalid'),
            own: () => myIpAddress().startsWith('127.') != )" + QByteArray(isInANetwork() ? "true" : "false") + R"(,
            number: () => { try { dnsDomainIs('a', 1); } catch (e) { return true; } },
        };
        function FindProxyForURL(url, host) {
            if (host == 'told.test') return 'PROXY ' + url + ':1';
            if (host == 'two.test') return 'PROXY 127.0.0.1:1; PROXY )" + proxy.address().toLatin1() + R"(';
            if (host == 'socks.test') return 'SOCKS s.test:1080';
            if (host == 'wrong.test') return missing();
            if (host == 'endless.test') for (;;) {}
            if (host == 'nowhere.invalid') return 'PROXY 127.0.0.1:1; PROXY )" + proxy.address().toLatin1() + R"(';
            return tests[host]() ? 'PROXY good:1' : 'PROXY bad:1';
        })"});
    HttpRequest request{.url = "http://nowhere.invalid/"};
    request.connection = {.proxyMode = Connection::Automatic, .useScript = true, .script = server.url("/proxy.pac")};
    EXPECT_EQ(fetch(request).body, "through");
    EXPECT_EQ(proxyFor("http://socks.test/", request.connection), u"socks5://s.test:1080");
    EXPECT_EQ(proxyFor("http://wrong.test/", request.connection), u"");
    for (const char *name : {"plain", "domain", "local", "net", "levels", "mask", "malformed", "weekday", "date", "time", "resolve",
                             "own", "number"})
        EXPECT_EQ(proxyFor(QStringLiteral("http://%1/").arg(name), request.connection), u"good:1") << name;
    EXPECT_EQ(proxyFor("http://me:secret@told.test/a?b#c", request.connection), u"http://told.test/a?b:1");
    EXPECT_EQ(proxyFor("https://me:secret@told.test/a?b#c", request.connection), u"https://told.test/:1");
    EXPECT_EQ(server.requests().size(), 1);

    server.set("/other.pac", {.body = "function FindProxyForURL() { return 'PROXY other:1'; }"});
    request.connection.script = server.url("/other.pac");
    EXPECT_EQ(proxyFor("http://a.test/", request.connection), u"other:1") << "changed in the settings";
}

TEST(Connections, AtNightNoScriptAsksForAPassword)
{
    WebServer server;
    server.set("/page", {.body = "page"});
    server.set("/locked.pac", {.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"S\""}});
    const auto load = [&](bool atNight) {
        QElapsedTimer timer;
        timer.start();
        HttpRequest request{.url = server.url("/page"), .askLogin = !atNight, .stopped = [&] { return timer.elapsed() > 10000; }};
        request.connection = {.proxyMode = Connection::Automatic, .useScript = true, .script = server.url("/locked.pac")};
        return fetch(request).body;
    };
    int questions = 0;
    setLoginPrompt([&](SavedLogin &, bool &) {
        ++questions;
        std::jthread([&] { EXPECT_EQ(load(true), "page") << "waits for the user's answer"; }).join();
        return false;
    });
    EXPECT_EQ(load(true), "page");
    EXPECT_EQ(questions, 0);
    EXPECT_EQ(load(false), "page");
    EXPECT_EQ(questions, 1);
    setLoginPrompt({});
}

TEST(Connections, AskAScriptAgainWhoseProcessWasKilled)
{
    WebServer server;
    server.set("/proxy.pac", {.body = "function FindProxyForURL() { return 'PROXY only:1'; }"});
    const Connection connection{.proxyMode = Connection::Automatic, .useScript = true, .script = server.url("/proxy.pac")};
    ASSERT_EQ(proxyFor("http://a.test/", connection), u"only:1");
    const QByteArray child = readFile(QStringLiteral("/proc/self/task/%1/children").arg(gettid())).trimmed().split(' ').last();
    ASSERT_GT(child.toInt(), 0);
    kill(child.toInt(), SIGKILL);
    siginfo_t ended;
    waitid(P_PID, id_t(child.toInt()), &ended, WEXITED | WNOWAIT);
    EXPECT_EQ(proxyFor("http://a.test/", connection), u"only:1");
}

TEST(Connections, AskForTheScriptAnewInAnotherNetwork)
{
    WebServer server;
    const Connection connection{.proxyMode = Connection::Automatic, .useScript = true, .script = server.url("/moving.pac")};
    for (const char *place : {"office", "home"}) {
        s_network = place;
        server.set("/moving.pac", {.body = QByteArray("function FindProxyForURL() { return 'PROXY ") + place + ":1'; }"});
        EXPECT_EQ(proxyFor("http://a.test/", connection), QString(place) + ":1");
    }
}

TEST(Connections, StopWhileAScriptIsOnItsWay)
{
    WebServer server;
    server.serve("/slow.pac", [](const WebRequest &) {
        std::this_thread::sleep_for(std::chrono::seconds(2));
        return WebAnswer{.body = "function FindProxyForURL() { return 'DIRECT'; }"};
    });
    server.set("/endless.pac", {.body = "function FindProxyForURL() { for (;;); }"});
    for (const char *script : {"/slow.pac", "/endless.pac"}) {
        QElapsedTimer timer;
        timer.start();
        HttpRequest request{.url = server.url("/page"), .stopped = [&] { return timer.elapsed() > 300; }};
        request.connection = {.proxyMode = Connection::Automatic, .useScript = true, .script = server.url(script)};
        EXPECT_EQ(fetch(request).outcome, HttpOutcome::Stopped) << script;
        EXPECT_LT(timer.elapsed(), 1500) << script;
    }
}

} // namespace

#include "Crawlcfg/uConfObjIntf.h"
#include "Fetchmgr/uFetchmgrIntf.h"
#include "WebServer.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QDir>
#include <QDirIterator>
#include <gmock/gmock.h>

using namespace Fetchmgr;

namespace {

std::shared_ptr<const TLoadOptions> cached(const QString &name, bool update = false)
{
    auto options = std::make_shared<TLoadOptions>();
    options->cache = name;
    options->update = update;
    options->connection.retries = 1;
    return options;
}

struct Counter : TBaseLoadContextHandler
{
    bool OnHeaderEnd(const TLoadRequest &, const TLoadResult &soFar) override
    {
        type = soFar.head.value("Content-Type");
        location = soFar.location;
        return type != "image/png";
    }
    bool OnHttpRetry(const TLoadRequest &, int attempts) override { return attempts < most; }
    void OnRequest_thDone(const TLoadRequest &, const TLoadResult &) override { ++done; }
    QByteArray type;
    QString location;
    int most = 100, done = 0;
};

} // namespace

TEST(Loader, LetsHandlersChangeTheRequestsHead)
{
    struct Signer : TBaseLoadContextHandler
    {
        void OnBeforeHeaderSend(const TLoadRequest &, HttpHead &head) override { head.set("X-Tool: after " + head.value("X-Tool")); }
    };
    WebServer server;
    const auto page = LoadManager()->Load({.url = server.url("/"), .lines = {"X-Tool: audit"}, .handlers = {std::make_shared<Signer>()}});
    EXPECT_TRUE(page.sent.contains("X-Tool: after audit")) << page.sent.toStdString();
    EXPECT_EQ(page.sent.count("X-Tool"), 1);
}

TEST(Loader, LoadsAPageInOneCall)
{
    WebServer server;
    server.set("/old", {.status = 302, .lines = {"Location: /new"}});
    server.set("/new", {.lines = {"Content-Type: text/html"}, .body = "<p>Hello</p>"});
    const auto page = LoadManager()->Load({.url = server.url("/old")});
    EXPECT_TRUE(page.ok());
    EXPECT_EQ(page.scheme, 3);
    EXPECT_EQ(page.body, "<p>Hello</p>");
    EXPECT_EQ(page.location, server.url("/new"));
    EXPECT_EQ(server.requests().first().value("Referer"), server.url("/old").toLatin1());

    const auto missing = LoadManager()->Load({.url = server.url("/nowhere")});
    EXPECT_EQ(missing.state, rsAnswered);
    EXPECT_EQ(missing.code, 404);
    EXPECT_EQ(LoadManager()->Load({.url = "mailto:a@b.test"}).state, rsNone);
}

TEST(Loader, AsksItsHandlers)
{
    WebServer server;
    server.set("/moved", {.status = 301, .lines = {"Location: /picture"}});
    server.set("/picture", {.lines = {"Content-Type: image/png"}, .body = QByteArray(100'000, 'x')});
    server.set("/broken", {.body = QByteArray(1000, 'x'), .breakAfter = 10});
    const auto counter = std::make_shared<Counter>();
    const auto picture = LoadManager()->Load({.url = server.url("/moved"), .options = cached({}), .handlers = {counter}});
    EXPECT_EQ(picture.state, rsAborted);
    EXPECT_EQ(counter->location, server.url("/picture"));

    const auto broken = LoadManager()->Load({.url = server.url("/broken"), .options = cached({}), .handlers = {counter}});
    EXPECT_EQ(broken.state, rsFailed);
    EXPECT_GT(broken.code, 10000);
    EXPECT_EQ(broken.body.size(), 10);
    counter->most = 1;
    EXPECT_EQ(LoadManager()->Load({.url = server.url("/broken"), .options = cached({}), .handlers = {counter}}).state, rsAborted);
    EXPECT_EQ(server.requests().size(), 2 + 2 + 1);
    EXPECT_EQ(counter->done, 3);
}

TEST(Loader, LoadsOnlyWhatHasChanged)
{
    WebServer server;
    const QByteArray modified = "Last-Modified: Tue, 06 Jan 2026 10:00:00 GMT";
    server.set("/", {.lines = {modified}, .body = "first"});
    const auto options = cached("site's \"cache\"");
    const auto load = [&] { return LoadManager()->Load({.url = server.url("/"), .options = options}); };
    EXPECT_EQ(load().body, "first");

    server.set("/", {.status = 304});
    const auto again = load();
    EXPECT_EQ(again.code, 200);
    EXPECT_EQ(again.body, "first");
    EXPECT_EQ(server.requests().last().value("If-Modified-Since"), modified.sliced(15));

    // A damaged entry is as good as none.
    QDirIterator files(platform::programFolder() + "/Cache/LoadManager/cache", {"*.respbody"}, QDir::Files, QDirIterator::Subdirectories);
    ASSERT_TRUE(files.hasNext());
    platform::writeFile(files.next(), "fir");
    server.set("/", {.lines = {modified}, .body = "second"});
    EXPECT_EQ(load().body, "second");
    EXPECT_EQ(server.requests().last().value("If-Modified-Since"), QByteArray());

    LoadManager()->ClearAllCaches();
    load();
    EXPECT_EQ(server.requests().last().value("If-Modified-Since"), QByteArray());
}

TEST(Loader, GoesOnWhereAnAnswerBrokeOff)
{
    const QByteArray body = QByteArray(5000, 'a') + QByteArray(5000, 'b');
    const struct
    {
        const char *what;
        WebAnswer rest;
        QByteArray expected;
    } cases[] = {
        {"the rest", {.status = 206, .lines = {"Content-Range: bytes 6000-9999/10000"}, .body = body.sliced(6000)}, body},
        {"changed meanwhile", {.body = "another page"}, "another page"},
        {"shorter meanwhile", {.status = 416}, ""},
    };
    for (const auto &c : cases) {
        WebServer server;
        server.set("/big", {.lines = {"ETag: \"1\""}, .body = body, .breakAfter = 6000});
        auto options = std::make_shared<TLoadOptions>(*cached("interrupted", true));
        const auto counter = std::make_shared<Counter>();
        counter->most = 1;
        const TLoadRequest request{.url = server.url("/big"), .options = options, .handlers = {counter}};
        LoadManager()->Load(request);
        server.set("/big", c.rest);
        const auto page = LoadManager()->Load(request);
        EXPECT_EQ(page.body, c.expected) << c.what;
        EXPECT_EQ(page.code, c.rest.status == 416 ? 416 : 200) << c.what;
        EXPECT_EQ(server.requests()[1].value("Range"), "bytes=6000-") << c.what;
        EXPECT_EQ(server.requests()[1].value("If-Range"), "\"1\"") << c.what;
    }
}

TEST(Loader, ServesASiteFromItsFolder)
{
    const QString folder = platform::programFolder() + "/site";
    QDir().mkpath(folder + "/Sub");
    platform::writeFile(folder + "/index.htm", "<p>Start");
    platform::writeFile(folder + "/Sub/Straße 1.js", "x()");
    platform::writeFile(folder + "/a.png", "picture");
    platform::writeFile(platform::programFolder() + "/secret.js", "secret");
    auto options = std::make_shared<TLoadOptions>();
    options->initialUrl = "http://a.test/";
    options->homePage = folder + "/index.htm";
    options->startDir = folder;
    options->startFile = "index.htm";

    struct Pages : TBaseLoadContextHandler
    {
        bool OnIsWebPage(const TLoadRequest &request) override { return request.url.endsWith(u".htm") || request.url.endsWith(u'/'); }
    };
    const std::vector<Ref<TBaseLoadContextHandler>> handlers{std::make_shared<Pages>()};
    const struct
    {
        const char *url;
        int code;
        const char *type, *body;
    } cases[] = {
        {"http://a.test/", 200, "text/html", "<p>Start"},
        {"http://a.test/a.png?x=1", 200, "image/png", ""},
        {"http://a.test/a.png", 200, "image/png", ""},
        {"http://a.test/Sub/Stra%C3%9Fe%201.js", 200, "application/x-javascript", "x()"},
        {"http://a.test/sub/Stra%C3%9Fe%201.js", 404, "", ""},
        {"http://a.test/Sub", 301, "", ""},
        {"http://a.test/Sub/", 403, "", ""},
        {"http://a.test/%2e%2e/secret.js", 403, "", ""},
        {"http://a.test/missing.htm", 404, "", ""},
    };
    for (const auto &c : cases) {
        const auto answer = LoadManager()->Load({.url = c.url, .options = options, .handlers = handlers, .scheme = 5});
        EXPECT_EQ(answer.code, c.code) << c.url;
        EXPECT_EQ(answer.head.value("Content-Type"), c.type) << c.url;
        EXPECT_EQ(answer.body, c.body) << c.url;
    }
    const auto file = LoadManager()->Load({.url = "file://" + folder + "/index.htm", .options = options, .handlers = handlers});
    EXPECT_EQ(file.body, "<p>Start");
    EXPECT_EQ(LoadManager()->Load({.url = "file:///etc/passwd", .options = options}).code, 403);

    options->browseDirs = true;
    const auto listing = LoadManager()->Load({.url = "http://a.test/Sub/", .options = options, .handlers = handlers, .scheme = 5});
    EXPECT_THAT(listing.body.toStdString(), testing::HasSubstr("<a href=\"./Stra%C3%9Fe%201.js\">"));
}

TEST(Loader, TakesItsOptionsFromTheTree)
{
    const auto manager = Crawlcfg::ConfigManager();
    const auto tree = manager->CreateLinkedParams(manager->GetRoot());
    tree->SetValue("Timeout", 7);
    tree->SetValue("http_AutoRedirect", false);
    tree->SetValue("DownLoadCache", "site");
    tree->SetValue("http_Accept", "text/*");
    TLoadOptions options = LoadManager()->ReadOptions(*tree);
    EXPECT_EQ(options.connection.timeout, std::chrono::seconds(7));
    EXPECT_EQ(options.connection.retries, 3) << "the profile's";
    EXPECT_EQ(options.redirects, 0);
    EXPECT_EQ(options.cache, "") << "the user has switched it off";
    EXPECT_EQ(options.lines, QList<QByteArray>{"Accept: text/*"});
    tree->SetValue("UseLoadManagerCache", true);
    EXPECT_EQ(LoadManager()->ReadOptions(*tree).cache, "site");
}

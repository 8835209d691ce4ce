/*
 * Drives the loader behind LoadManager() from end to end and checks the state, code, head and body
 * that come back, together with the requests that reached the server. A test builds a request from
 * options and handlers, loads it from a WebServer, the small SOCKS proxy below or a folder on
 * disk, and compares the outcome. The manager, its cache folder, the connection counters, the
 * online switch and the login prompt are shared by the whole process. That is why tests compare
 * counters with a starting value and undo a strategy, prompt or switch before they end.
 */
#include "Crawlcfg/uConfObjIntf.h"
#include "Fetchmgr/RetryPause.h"
#include "SilentShare.h"
#include "WebServer.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QDir>
#include <QDirIterator>
#include <arpa/inet.h>
#include <gmock/gmock.h>

using namespace Fetchmgr;

namespace {

// One retry means at most two requests for a page that keeps failing, and the request counts in
// the tests below rest on that. An empty name, as in cached({}), leaves the options without a
// named cache.
std::shared_ptr<const TLoadOptions> cached(const QString &name, bool update = false)
{
    auto options = std::make_shared<TLoadOptions>();
    options->cache = name;
    options->update = update;
    options->connection.retries = 1;
    return options;
}

// Notes what the loader tells its handlers. One object may serve several loads: type and location
// are overwritten by the latest head, while done goes on counting.
struct Counter : TBaseLoadContextHandler
{
    bool OnHeaderEnd(const TLoadRequest &, const TLoadResult &soFar) override
    {
        type = soFar.head.value("Content-Type");
        location = soFar.location;
        // False ends the load at the head, so a picture comes back as rsAborted.
        return type != "image/png";
    }
    // The first question comes with attempts at 1, so most = 1 refuses even the first retry, and
    // the default of 100 leaves the limit to the options.
    bool OnHttpRetry(const TLoadRequest &, int attempts) override { return attempts < most; }
    void OnRequest_thDone(const TLoadRequest &, const TLoadResult &) override { ++done; }
    QByteArray type;
    QString location;
    int most = 100, done = 0;
};

// A SOCKS 5 proxy that wants "me" and "p@ss:1". It answers by itself, with the host that was wanted and the caller's address.
class SocksProxy
{
public:
    SocksProxy()
    {
        // The port stays 0, which lets the system pick a free one. getsockname then reads it back
        // for the test to use.
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto *any = reinterpret_cast<sockaddr *>(&address);
        // The three calls return 0 on success, so each runs only if the one before it worked, and
        // the check holds only if all three did.
        EXPECT_FALSE(bind(m_socket, any, size) || listen(m_socket, 8) || getsockname(m_socket, any, &size));
        port = ntohs(address.sin_port);
        // Started last, when the socket is already listening and the port is known. Callers are
        // served one after another, and the loop ends when accept fails.
        m_thread = std::thread([this] {
            sockaddr_in from{};
            socklen_t length = sizeof from;
            for (int caller; (caller = accept(m_socket, reinterpret_cast<sockaddr *>(&from), &length)) >= 0; close(caller))
                serve(caller, inet_ntoa(from.sin_addr));
        });
    }
    // The order matters. The shutdown wakes the thread from its accept, the join waits until it
    // has left the loop, and only then is the descriptor closed, so that the thread can't accept
    // on a number that has been given to something else.
    ~SocksProxy()
    {
        shutdown(m_socket, SHUT_RDWR);
        m_thread.join();
        close(m_socket);
    }
    int port = 0;

private:
    static void serve(int caller, const QByteArray &from)
    {
        // Sends one message and waits for the next, which is taken to arrive in a single recv. The
        // result is empty when the caller has hung up or recv fails. MSG_NOSIGNAL keeps a closed
        // connection from killing the process with SIGPIPE.
        const auto answer = [&](const QByteArray &bytes) {
            QByteArray next(4096, 0);
            send(caller, bytes.data(), size_t(bytes.size()), MSG_NOSIGNAL);
            return next.first(std::max<ssize_t>(0, recv(caller, next.data(), size_t(next.size()), 0)));
        };
        // Sending nothing just receives the greeting: a version, a count and the methods on offer.
        // The first two bytes are skipped, because the count itself may be 2, the number of the
        // method with user and password. Without that method the answer is FF, none acceptable.
        if (!answer({}).mid(2).contains('\2'))
            return void(answer("\5\xff"));
        // The login has a length before each part: 2 for "me", 6 for "p@ss:1". The colon in the
        // password is therefore nothing special here. Any status but 0 refuses the login.
        if (answer("\5\2") != "\1\2me\6p@ss:1")
            return void(answer("\1\1"));
        // The length is given because the literal holds a zero byte, at which the string would
        // otherwise end. What comes back is the request to connect.
        const QByteArray wanted = answer(QByteArray("\1\0", 2));
        // Reports success with an empty IPv4 address and port. The caller now believes it is
        // connected and sends its HTTP request, which is read but not looked at.
        answer(QByteArray("\5\0\0\1\0\0\0\0\0\0", 10));
        // The wanted name follows four fixed bytes and its length, and two bytes of port come
        // after it. For far.test that makes 15 bytes, of which mid(5, 8) is the name. This works
        // only if the caller sends a name and not an address.
        const QByteArray body = wanted.mid(5, wanted.size() - 7) + " for " + from;
        // The last call also waits for the caller to read the page and hang up before the socket
        // is closed.
        answer("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + QByteArray::number(body.size()) + "\r\n\r\n" + body);
    }

    const int m_socket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::thread m_thread;
};

} // namespace

TEST(Loader, LogsInAtASocksProxyFromALocalAddress)
{
    SocksProxy proxy;
    // Each load gets its own branch below the root, so settings of one case don't reach the next.
    // The given values are set last and win over the common ones.
    const auto load = [&](const QVariantMap &values) {
        const auto tree = Crawlcfg::ConfigManager()->CreateLinkedParams(Crawlcfg::ConfigManager()->GetRoot());
        tree->SetValue("http_SocksServer", "127.0.0.1");
        tree->SetValue("http_SocksPort", proxy.port);
        tree->SetValue("http_SocksUsercode", "me");
        for (const auto &[name, value] : values.asKeyValueRange())
            tree->SetValue(name, value);
        return LoadManager()->Load({.url = "http://far.test/", .options = std::make_shared<TLoadOptions>(LoadManager()->ReadOptions(*tree))});
    };
    EXPECT_EQ(load({{"http_SocksPassword", "p@ss:1"}, {"http_LocalAddr", "127.0.0.7"}}).body, "far.test for 127.0.0.7");
    EXPECT_EQ(load({{"http_SocksPassword", "p@ss:1"}, {"http_LocalAddr", "192.0.2.1"}}).code, 10049);
    EXPECT_EQ(load({{"http_SocksPassword", "wrong"}}).code, 407);
    EXPECT_EQ(load({{"http_SocksAuthentication", 0}}).code, 407);

    int questions = 0;
    // Agrees only to the first question. The second load below has to get through although the
    // prompt would return false by then.
    platform::setLoginPrompt([&](platform::SavedLogin &login, bool &) {
        EXPECT_TRUE(login.proxy);
        login.user = "me";
        login.password = "p@ss:1";
        return ++questions == 1;
    });
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(load({{"http_SocksAuthentication", 0}}).body, "far.test for 127.0.0.1");
    // The prompt holds a reference to the local counter, so it must be gone before the test
    // returns.
    platform::setLoginPrompt({});
}

TEST(Loader, ReadsNoEndlessFile)
{
    WebServer server;
    // One MiB more than the 16 MiB that the result may hold. The load has to stop by itself and
    // say so with rsAborted.
    server.set("/robots.txt", {.body = QByteArray(17 << 20, '#')});
    const TLoadResult result = LoadManager()->Load({.url = server.url("/robots.txt")});
    EXPECT_EQ(result.state, rsAborted);
    EXPECT_LE(result.body.size(), 16 << 20);
}

TEST(Loader, LearnsAndForgetsSchemes)
{
    // Strategy 1 is the one asked for ftp addresses. It echoes the address, which proves that the
    // request came through it.
    LoadManager()->RegisterLoaderStrategy(1, [](const TLoadRequest &request, const TLoadOptions &) {
        return TLoadResult{.state = rsAnswered, .code = 200, .body = request.url.toUtf8()};
    });
    EXPECT_EQ(LoadManager()->Load({.url = "ftp://a.test/"}).body, "ftp://a.test/");
    // The manager outlives the test, so the strategy has to go. Without one the load ends as
    // rsNone, with no answer at all.
    LoadManager()->UnregisterLoaderStrategy(1);
    EXPECT_EQ(LoadManager()->Load({.url = "ftp://a.test/"}).state, rsNone);
}

TEST(Loader, AsksForTheHeadAlone)
{
    WebServer server;
    server.set("/old", {.status = 301, .lines = {"Location: /"}});
    // A HEAD gets the length of the page but no bytes of it, so a loader that waited for the four
    // announced bytes would not succeed.
    server.serve("/", [](const WebRequest &request) {
        return WebAnswer{.raw = "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 4\r\n\r\n" + QByteArray(request.method == "GET" ? "page" : "")};
    });
    const auto options = cached("heads");
    const auto head = LoadManager()->Load({.url = server.url("/old"), .options = options, .onlyHead = true});
    EXPECT_TRUE(head.ok()) << head.text.toStdString();
    EXPECT_EQ(head.head.value("Content-Length"), "4");
    // The method has to survive the redirect from /old to /.
    EXPECT_EQ(server.requests().last().method, "HEAD");
    // Uses the same cache as the load before. The empty body of the head must not be served as the
    // page.
    EXPECT_EQ(LoadManager()->Load({.url = server.url("/old"), .options = options}).body, "page");
}

TEST(Loader, PausesBetweenAttemptsUntilItIsStopped)
{
    using namespace std::chrono_literals;
    WebServer server;
    const auto endless = std::make_shared<TLoadContextHandler>(1h);
    // Stop() runs before the broken answer is handed back, so the second load finds its handler
    // stopped when it is about to pause, and doesn't wait out the hour.
    server.serve("/", [&](const WebRequest &) { return endless->Stop(), WebAnswer{.body = "broken", .breakAfter = 1}; });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(LoadManager()->Load({.url = server.url(), .options = cached({}), .handlers = {std::make_shared<TLoadContextHandler>(200ms)}}).state, rsFailed);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 200ms);
    EXPECT_EQ(LoadManager()->Load({.url = server.url(), .options = cached({}), .handlers = {endless}}).state, rsAborted);
    // The first load tries twice with 200 ms in between and fails. The stopped one leaves after a
    // single request.
    EXPECT_EQ(server.requests().size(), 2 + 1);
}

TEST(Loader, SendsNoFormAgainThatMayHaveArrived)
{
    WebServer server;
    server.set("/", {.body = "broken", .breakAfter = 1});
    // The options would allow one retry, but the server has begun to answer and may have acted on
    // the form, so the loader must not repeat it.
    EXPECT_EQ(LoadManager()->Load({.url = server.url(), .body = "tea=1", .options = cached({})}).state, rsFailed);
    EXPECT_EQ(server.requests().size(), 1);
}

TEST(Loader, CountsConnectionsAndCanGoOffline)
{
    // The counters run for the whole process, so only the difference counts.
    const int good = platform::GetCountSocketConnectGood(), failed = platform::GetCountSocketConnectFail();
    WebServer server;
    const auto load = [&](const QString &url) { return LoadManager()->Load({.url = url, .options = cached({})}).state; };
    load(server.url("/a"));
    load(server.url("/b"));
    load("http://127.0.0.1:1/");
    // Both pages travel over one kept connection. The refused port counts twice, for the first
    // attempt and its retry.
    EXPECT_EQ(platform::GetCountSocketConnectGood(), good + 1);
    EXPECT_EQ(platform::GetCountSocketConnectFail(), failed + 2);
    platform::SetHTTPEngineOnline(false);
    EXPECT_EQ(load(server.url()), rsAborted);
    // Every later test needs the network again. The last check shows that the offline load never
    // reached the server.
    platform::SetHTTPEngineOnline(true);
    EXPECT_EQ(server.requests().size(), 2);
}

TEST(Loader, LetsHandlersChangeTheRequestsHead)
{
    struct Signer : TBaseLoadContextHandler
    {
        // The head already holds the request's own lines at this point. Setting X-Tool replaces
        // "audit" with "after audit" and adds no second line.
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
    // A request without a referrer of its own names its own address as the referrer.
    EXPECT_EQ(server.requests().first().value("Referer"), server.url("/old").toLatin1());

    const auto missing = LoadManager()->Load({.url = server.url("/nowhere")});
    // A 404 is still an answer. Only an address that nothing can load, like the mailto below, ends
    // as rsNone.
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
    // Network errors have codes above 10000 and so can't be mistaken for an HTTP status.
    EXPECT_GT(broken.code, 10000);
    // Ten bytes and not twenty: the retry starts the body afresh, and what arrived last is kept.
    EXPECT_EQ(broken.body.size(), 10);
    counter->most = 1;
    EXPECT_EQ(LoadManager()->Load({.url = server.url("/broken"), .options = cached({}), .handlers = {counter}}).state, rsAborted);
    // The redirect and the picture make two, the broken page with its retry two more, and the
    // refused retry leaves one. OnRequest_thDone comes once per load, hence three.
    EXPECT_EQ(server.requests().size(), 2 + 2 + 1);
    EXPECT_EQ(counter->done, 3);
}

TEST(Loader, LoadsOnlyWhatHasChanged)
{
    WebServer server;
    const QByteArray modified = "Last-Modified: Tue, 06 Jan 2026 10:00:00 GMT";
    server.set("/", {.lines = {modified, "ETag: \"1-gzip\""}, .body = "first"});
    // Quotes, an apostrophe and a space in the name must not keep the cache from finding its entry
    // again.
    const auto options = cached("site's \"cache\"");
    const auto load = [&] { return LoadManager()->Load({.url = server.url("/"), .options = options}); };
    EXPECT_EQ(load().body, "first");

    server.set("/", {.status = 304});
    // The server sends only a 304 without a body. The caller is to see the kept page with code
    // 200, as if it had been loaded anew.
    const auto again = load();
    EXPECT_EQ(again.code, 200);
    EXPECT_EQ(again.body, "first");
    // Cuts off "Last-Modified: ", which is 15 characters long, and leaves the bare date.
    EXPECT_EQ(server.requests().last().value("If-Modified-Since"), modified.sliced(15));
    // A tag that ends in -gzip is sent both as it came and without the ending, so that either form
    // can match.
    EXPECT_EQ(server.requests().last().value("If-None-Match"), "\"1-gzip\", \"1\"");

    // A damaged entry is as good as none.
    QDirIterator files(platform::programFolder() + "/Cache/LoadManager/pages", {"*.respbody"}, QDir::Files, QDirIterator::Subdirectories);
    ASSERT_TRUE(files.hasNext());
    // Three bytes in place of the five of "first". The next load must ask without conditions,
    // since a 304 would leave it with nothing whole to show.
    platform::writeFile(files.next(), "fir");
    server.set("/", {.lines = {modified}, .body = "second"});
    EXPECT_EQ(load().body, "second");
    EXPECT_EQ(server.requests().last().value("If-Modified-Since"), QByteArray());

    // The second page was stored with its date, so a question without If-Modified-Since shows that
    // the entry is really gone.
    LoadManager()->ClearAllCaches();
    load();
    EXPECT_EQ(server.requests().last().value("If-Modified-Since"), QByteArray());
}

// The first load of the process finds what an earlier version has kept.
class OldCache : public testing::Environment
{
    // Runs before the first test. The leftover holds the word that KeepsNoSecretsInItsCache
    // searches for, so that test also fails if the old folder is still there.
    void SetUp() override
    {
        const QString folder = platform::programFolder() + "/Cache/LoadManager/cache/";
        QDir().mkpath(folder);
        platform::writeFile(folder + "1.reqvbody", "password=secret");
    }
};
// The variable exists only to make the call before the tests are run. GoogleTest owns the object
// and deletes it.
const auto *const oldCache = testing::AddGlobalTestEnvironment(new OldCache);

TEST(Loader, KeepsNoSecretsInItsCache)
{
    WebServer server;
    server.set("/login", {.lines = {"Set-Cookie: session=secret"}, .body = "welcome"});
    // The secret goes out in the form and the cookie, and comes back in Set-Cookie. None of the
    // three may reach the disk.
    LoadManager()->Load({.url = server.url("/login"), .body = "password=secret", .lines = {"Cookie: old=secret"}, .options = cached("log-ins")});
    int count = 0;
    for (QDirIterator files(platform::programFolder() + "/Cache/LoadManager", QDir::Files, QDirIterator::Subdirectories); files.hasNext(); ++count) {
        const QString file = files.next();
        EXPECT_FALSE(platform::readFile(file).contains("secret")) << file.toStdString();
    }
    // Without any file the loop above would check nothing and still pass.
    EXPECT_GT(count, 0);
}

TEST(Loader, GoesOnWhereAnAnswerBrokeOff)
{
    // The break at 6000 lies within the second half, so the missing rest is 4000 times b.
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
        // Refuses the retry, so that the first load ends with 6000 bytes and the second has to go
        // on from what was kept.
        counter->most = 1;
        const TLoadRequest request{.url = server.url("/big"), .options = options, .handlers = {counter}};
        LoadManager()->Load(request);
        server.set("/big", c.rest);
        const auto page = LoadManager()->Load(request);
        EXPECT_EQ(page.body, c.expected) << c.what;
        // A completed page counts as a whole one: 206 becomes 200. A 416 stays as it is.
        EXPECT_EQ(page.code, c.rest.status == 416 ? 416 : 200) << c.what;
        EXPECT_EQ(server.requests()[1].value("Range"), "bytes=6000-") << c.what;
        // With If-Range the server sends the rest only if the tag still fits, and otherwise the
        // whole new page, which then replaces the kept part.
        EXPECT_EQ(server.requests()[1].value("If-Range"), "\"1\"") << c.what;
    }
}

TEST(Loader, ServesASiteFromItsFolder)
{
    const QString folder = platform::programFolder() + "/site";
    QDir().mkpath(folder + "/Sub");
    QDir().mkpath(folder + "/blog");
    QDir().mkpath(folder + "/gallery");
    platform::writeFile(folder + "/gallery/index.html", "<p>Gallery");
    platform::writeFile(folder + "/index.htm", "<p>Start");
    platform::writeFile(folder + "/about.html", "<p>About");
    platform::writeFile(folder + "/blog.html", "<p>Blog");
    platform::writeFile(folder + "/Sub/Straße 1.js", "x()");
    platform::writeFile(folder + "/a.png", "picture");
    platform::writeFile(folder + "/clip.mp4", "film");
    platform::writeFile(folder + "/shop.php", "<p>Shop");
    // Lies beside the site's folder and really exists, so the 403 for it below comes from leaving
    // the folder and not from a missing file.
    platform::writeFile(platform::programFolder() + "/secret.js", "secret");
    auto options = std::make_shared<TLoadOptions>();
    options->initialUrl = "http://a.test/";
    options->homePage = folder + "/index.htm";
    options->startDir = folder;
    options->startFile = "index.htm";

    struct Pages : TBaseLoadContextHandler
    {
        bool OnIsWebPage(const TLoadRequest &request) override { return request.url.endsWith(u".htm") || request.url.endsWith(u'/'); }
        bool OnIsContTypeApplicable(const TLoadRequest &, const QString &sources) override { return sources.contains("/A.HREF/"); }
        // Changes the path before the file is looked up, so /alias.htm delivers index.htm.
        void OnGetFileNameFromURL(const TLoadRequest &, QString &path) override { path.replace("alias", "index"); }
    };
    const std::vector<Ref<TBaseLoadContextHandler>> handlers{std::make_shared<Pages>()};
    const struct
    {
        const char *url;
        int code;
        const char *type, *body;
    } cases[] = {
        {"http://a.test/", 200, "text/html", "<p>Start"},
        {"http://a.test/alias.htm", 200, "text/html", "<p>Start"},
        {"http://a.test/a.png?x=1", 200, "image/png", ""},
        {"http://a.test/a.png", 200, "image/png", ""},
        {"http://a.test/clip.mp4", 200, "video/mp4", ""},
        {"http://a.test/shop.php", 200, "text/html", "<p>Shop"},
        {"https://www.a.test/a.png", 200, "image/png", ""},
        {"http://a.test/Sub/Stra%C3%9Fe%201.js", 200, "application/x-javascript", "x()"},
        {"http://a.test/sub/Stra%C3%9Fe%201.js", 404, "", ""},
        {"http://a.test/Sub", 301, "", ""},
        {"http://a.test/about", 200, "text/html", "<p>About"},
        {"http://a.test/blog", 200, "text/html", "<p>Blog"},
        {"http://a.test/shop", 200, "text/html", "<p>Shop"},
        {"http://a.test/Sub/", 403, "", ""},
        {"http://a.test/gallery/", 200, "text/html", "<p>Gallery"}, // not named as the site's start page
        {"http://a.test/%2e%2e/secret.js", 403, "", ""},
        {"http://a.test/missing.htm", 404, "", ""},
    };
    for (const auto &c : cases) {
        // Scheme 5 takes the answer from the folder although the address says http.
        const auto answer = LoadManager()->Load({.url = c.url, .options = options, .handlers = handlers, .scheme = 5});
        EXPECT_EQ(answer.code, c.code) << c.url;
        EXPECT_EQ(answer.head.value("Content-Type"), c.type) << c.url;
        EXPECT_EQ(answer.body, c.body) << c.url;
    }
    const auto file = LoadManager()->Load({.url = "file://" + folder + "/index.htm", .options = options, .handlers = handlers});
    EXPECT_EQ(file.body, "<p>Start");
    // A file address is bound to the site's folder as well.
    EXPECT_EQ(LoadManager()->Load({.url = "file:///etc/passwd", .options = options}).code, 403);

    // The first mask doesn't fit a.png. The second does, whatever the case, and goes before the
    // built-in type. The options are shared with the loader, so they are changed only between
    // loads.
    options->contentTypes = {"b.*=text/plain", "*.PNG=image/apng"};
    EXPECT_EQ(LoadManager()->Load({.url = "http://a.test/a.png", .options = options, .scheme = 5}).head.value("Content-Type"), "image/apng");

    options->browseDirs = true;
    // The same address gave 403 above, while browsing was off. The link has to be encoded as
    // UTF-8, with ß as C3 9F.
    const auto listing = LoadManager()->Load({.url = "http://a.test/Sub/", .options = options, .handlers = handlers, .scheme = 5});
    EXPECT_THAT(listing.body.toStdString(), testing::HasSubstr("<a href=\"./Stra%C3%9Fe%201.js\">"));

    // Has to come last, since the loads above need the files. A missing folder is an error and not
    // a 404, which would claim that just this page is gone.
    QDir(folder).removeRecursively();
    EXPECT_EQ(LoadManager()->Load({.url = "http://a.test/a.png", .options = options, .scheme = 5}).state, rsException) << "as when its disk is out";
}

TEST(Loader, GivesUpACopyOnAShareThatIsAway)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    auto options = std::make_shared<TLoadOptions>();
    options->initialUrl = "http://a.test/";
    // No startDir is set, so only the home page tells where the copy lies.
    options->homePage = "/mnt/index.htm";
    const auto page = LoadManager()->Load({.url = "http://a.test/tea.htm", .options = options, .scheme = 5});
    EXPECT_EQ(page.state, rsException) << "not missing";
    EXPECT_THAT(page.text.toStdString(), testing::HasSubstr("doesn't answer"));
}

TEST(Loader, TakesItsOptionsFromTheTree)
{
    const auto manager = Crawlcfg::ConfigManager();
    const auto tree = manager->CreateLinkedParams(manager->GetRoot());
    tree->SetValue("Timeout", 7);
    tree->SetValue("http_AutoRedirect", false);
    tree->SetValue("DownLoadCache", "site");
    tree->SetValue("http_Accept", "text/*");
    // The options are a copy of the settings at this moment. Later changes to the tree need
    // another reading, as at the end of this test.
    TLoadOptions options = LoadManager()->ReadOptions(*tree);
    EXPECT_EQ(options.connection.timeout, std::chrono::seconds(7));
    EXPECT_EQ(options.connection.retries, 3) << "the profile's";
    EXPECT_EQ(options.redirects, 0);
    EXPECT_EQ(options.cache, "") << "the user has switched it off";
    EXPECT_EQ(options.lines, QList<QByteArray>{"Accept: text/*"});
    // The cache's name stayed in the tree all the time. The switch only decides whether it is
    // handed on.
    tree->SetValue("UseLoadManagerCache", true);
    EXPECT_EQ(LoadManager()->ReadOptions(*tree).cache, "site");
}

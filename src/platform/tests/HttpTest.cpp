#include "TlsServer.h"
#include "WebServer.h"
#include "platform/network/HostLookup.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Http.h"
#include "platform/network/Smtp.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"
#include "print.h"
#include <QTextDocument>
#include <QTimer>
#include <future>
#include <gtest/gtest.h>

using namespace platform;
using namespace std::chrono_literals;

namespace {

TEST(Http, LoadsPages)
{
    WebServer server;
    const QByteArray page = QByteArray("<p>Hello</p>").repeated(5000);
    const QByteArray zlib = qCompress(page).mid(4);
    server.set("/plain", {.lines = {"Content-Type: text/html; charset=\"windows-1251\""}, .body = page});
    server.set("/chunked", {.body = page, .chunked = true});
    server.set("/gzip", {.lines = {"Content-Encoding: gzip"}, .body = gzipped(page)});
    server.set("/gzip-pieces", {.lines = {"Content-Encoding: gzip"}, .body = gzipped(page), .chunked = true, .piece = 1});
    server.set("/deflate", {.lines = {"Content-Encoding: deflate"}, .body = zlib});
    server.set("/raw-deflate", {.lines = {"Content-Encoding: deflate"}, .body = zlib.mid(2, zlib.size() - 6)});
    server.set("/called-packed", {.lines = {"Content-Encoding: gzip"}, .body = page});
    server.set("/unknown-packing", {.lines = {"Content-Encoding: utf-8"}, .body = page});
    server.set("/brotli-anyway", {.lines = {"Content-Encoding: br"}, .body = QByteArray::fromHex("1b5feaf81da78df2fe539292e7052e7d90ca8aed2d0e8c05741007b0a606")});
    server.set("/zstd-anyway", {.lines = {"Content-Encoding: zstd"}, .body = QByteArray::fromHex("28b52ffd6060e9a50000603c703e48656c6c6f3c2f703e010051eaeb2509")});
    server.set("/until-close", {.raw = "HTTP/1.1 200 OK\r\n\r\n" + page});
    server.set("/hints", {.raw = "HTTP/1.1 103 Early Hints\r\nLink: x\r\n\r\nHTTP/1.1 200 OK\r\n\r\n" + page});
    server.set("/bare", {.raw = "<html>" + page});
    for (const char *path : {"/plain", "/chunked", "/gzip", "/gzip-pieces", "/deflate", "/raw-deflate", "/called-packed",
                             "/unknown-packing", "/brotli-anyway", "/zstd-anyway", "/until-close", "/hints", "/bare"}) {
        const HttpAnswer answer = fetch({.url = server.url(path)});
        EXPECT_EQ(answer.outcome, HttpOutcome::Answered) << path << answer.text.toStdString();
        EXPECT_EQ(answer.status, 200) << path;
        EXPECT_EQ(answer.text, u"OK") << path;
        EXPECT_TRUE(answer.body == (path == QByteArray("/bare") ? "<html>" + page : page)) << path << answer.body.size();
    }
    const HttpAnswer missing = fetch({.url = server.url("/plain?not")});
    EXPECT_EQ(missing.head.charset(), u"windows-1251");
    EXPECT_EQ(fetch({.url = server.url("/missing")}).text, u"Not Found");
    server.set("/hostile", {.raw = "HTTP/1.1 404 <img src=/dev/zero>\r\n\r\n"});
    EXPECT_FALSE(Qt::mightBeRichText(fetch({.url = server.url("/hostile")}).text));
    server.set("/trailers", {.raw = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nx\r\n0\r\n" + QByteArray("X-A: 1\r\n").repeated(1000) + "\r\n"});
    EXPECT_EQ(fetch({.url = server.url("/trailers")}).head.lines.size(), 2);
}

TEST(Http, KeepsItsConnection)
{
    WebServer server;
    server.set("/", {.body = "x"});
    for (int i = 0; i < 3; ++i)
        fetch({.url = server.url()});
    EXPECT_EQ(server.requests().last().connection, server.requests().first().connection);
}

TEST(Http, AsksAgainWhereAnIdleConnectionHasTimedOut)
{
    WebServer server;
    const QByteArray page(1000, 'x'), notice = "HTTP/1.1 408 Request Timeout\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";
    server.set("/", {.lines = {"Content-Length: 1000"}, .body = page + notice, .breakAfter = 2000, .pause = 50ms});
    server.set("/late", {.status = 408});
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(fetch({.url = server.url()}).status, 200);
    EXPECT_EQ(fetch({.url = server.url("/late")}).status, 408);
}

TEST(Http, SendsAFormOnce)
{
    WebServer server;
    server.set("/", {.body = "x"});
    server.set("/order", {.raw = "H"});
    fetch({.url = server.url()});
    EXPECT_EQ(fetch({.url = server.url("/order"), .body = "tea=1"}).outcome, HttpOutcome::NetworkError);
    EXPECT_EQ(server.requests().size(), 2);
}

TEST(Http, SendsWhatIsAskedFor)
{
    WebServer server;
    server.set("/", {});
    const HttpAnswer answer = fetch({
        .url = server.url("/ä b?q=<%20>#top"),
        .lines = {"Accept: text/html", "X-A: 1", "X-A: 2", "User-Agent:"},
        .body = "a=1",
        .onSend = [](HttpHead &head) { head.set("X-B: 3"); },
    });
    const WebRequest request = server.requests().first();
    EXPECT_EQ(request.method, "POST");
    EXPECT_EQ(request.path, "/%C3%A4%20b?q=%3C%20%3E");
    EXPECT_EQ(request.body, "a=1");
    EXPECT_EQ(request.value("Content-Type"), "application/x-www-form-urlencoded");
    EXPECT_EQ(request.value("Host"), server.address().toLatin1());
    EXPECT_EQ(request.lines.join().count("X-A"), 2);
    EXPECT_EQ(request.lines.join().count("Accept:"), 1);
    EXPECT_EQ(request.value("X-B"), "3");
    EXPECT_EQ(request.value("User-Agent"), "");
    EXPECT_TRUE(answer.sent.startsWith("POST /%C3%A4%20b?q=%3C%20%3E HTTP/1.1\r\n"));
    EXPECT_THROW(fetch({.url = server.url(), .lines = {"X: 1\r\nY: 2"}}), Exception);
    EXPECT_THROW(fetch({.url = "ftp://a.test/"}), Exception);

    fetch({.url = server.url(), .lines = {"Range: bytes=5-"}});
    EXPECT_EQ(server.requests().last().value("Accept-Encoding"), "");
}

TEST(Http, FollowsRedirects)
{
    WebServer server, other;
    server.set("/1", {.status = 302, .lines = {"Location: d/../2"}, .body = "moved"});
    server.set("/2", {.status = 307, .lines = {"Location: " + other.url("/3").toLatin1()}});
    other.set("/3", {.body = "here"});
    server.set("/loop", {.status = 301, .lines = {"Location: /loop"}});
    server.set("/mail", {.status = 301, .lines = {"Location: mailto:x@a.test"}});
    server.set("/bytes", {.status = 301, .lines = {"Location: /caf\xE9/%D0%B6?a b"}});
    EXPECT_EQ(fetch({.url = server.url("/bytes")}).url, server.url("/caf%E9/%D0%B6?a%20b"));
    server.forgetRequests();

    QStringList targets;
    QByteArray data;
    HttpRequest request{.url = server.url("/1"), .lines = {"Authorization: Basic x", "Referer: http://me:secret@a.test/?x"}, .body = "a=1"};
    request.onData = [&](QByteArrayView bytes) { data += bytes; return true; };
    request.onRedirect = [&](QString &target) { targets += target; return true; };
    HttpAnswer answer = fetch(request);
    EXPECT_EQ(answer.url, other.url("/3"));
    EXPECT_EQ(answer.body, "here");
    EXPECT_EQ(data, "here");
    EXPECT_EQ(targets, QStringList({server.url("/2"), other.url("/3")}));
    EXPECT_EQ(server.requests()[1].method, "GET");
    EXPECT_EQ(server.requests()[1].value("Authorization"), "Basic x");
    EXPECT_EQ(other.requests()[0].value("Authorization"), "");
    EXPECT_EQ(other.requests()[0].value("Referer"), "http://a.test/?x");
    EXPECT_EQ(answer.sent.count("\r\n\r\n"), 3);

    server.forgetRequests();
    EXPECT_EQ(fetch({.url = server.url("/loop")}).status, 301);
    EXPECT_EQ(server.requests().size(), 21);
    EXPECT_EQ(fetch({.url = server.url("/1"), .redirects = 0}).body, "moved");
    EXPECT_EQ(fetch({.url = server.url("/mail")}).status, 301);
    request.onRedirect = [](QString &) { return false; };
    EXPECT_EQ(fetch(request).outcome, HttpOutcome::Stopped);
    request.onRedirect = [&](QString &target) { target = other.url("/3?changed"); return true; };
    EXPECT_EQ(fetch(request).url, other.url("/3?changed"));
}

TEST(Http, Ends)
{
    WebServer server;
    const QByteArray page(20000, 'x');
    server.set("/", {.body = page});
    server.set("/slow", {.body = page, .pause = 50ms});
    server.set("/silent", {.delay = 10s});
    server.set("/gzip", {.lines = {"Content-Encoding: gzip"}, .body = gzipped(page)});
    server.set("/broken", {.body = page, .breakAfter = 5000});
    server.set("/packed-part", {.raw = "HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\n\r\n" + gzipped(page).chopped(20)});
    server.set("/nothing", {.raw = "\r"});
    server.set("/damaged", {.raw = "HTTP/1.1 200 OK\r\nServer: a\r\nno colon\r\n\r\nx"});
    Connection hasty;
    hasty.timeout = 800ms;
    int calls = 0;
    const auto never = [](const HttpHead &) { return false; };
    const struct { const char *what; HttpRequest request; HttpOutcome outcome; int status, error; qsizetype least, most; } cases[] = {
        {"after so many bytes", {.url = server.url(), .maxBody = 1000}, HttpOutcome::LimitReached, 200, 0, 1000, 1000},
        {"so many decoded bytes", {.url = server.url("/gzip"), .maxBody = 1000}, HttpOutcome::LimitReached, 200, 0, 1000, 1000},
        {"exactly at the limit", {.url = server.url(), .maxBody = 20000}, HttpOutcome::Answered, 200, 0, 20000, 20000},
        {"after the head", {.url = server.url(), .maxBody = 0}, HttpOutcome::LimitReached, 200, 0, 0, 0},
        {"by the head", {.url = server.url("/slow"), .onHead = never}, HttpOutcome::Stopped, 200, 0, 0, 2000},
        {"by a question", {.url = server.url("/slow"), .stopped = [&] { return ++calls == 3; }}, HttpOutcome::Stopped, 200, 0, 1000, 9000},
        {"by silence", {.url = server.url("/silent"), .connection = hasty}, HttpOutcome::TimedOut, 0, 10060, 0, 0},
        {"steady data is no silence", {.url = server.url("/slow"), .connection = hasty}, HttpOutcome::Answered, 200, 0, 20000, 20000},
        {"by the limit of the call", {.url = server.url("/slow"), .total = 300ms}, HttpOutcome::TimedOut, 200, 10060, 1000, 9000},
        {"broken off", {.url = server.url("/broken")}, HttpOutcome::NetworkError, 200, 10053, 5000, 5000},
        {"packed, without a length", {.url = server.url("/packed-part")}, HttpOutcome::NetworkError, 200, 10053, 0, 19999},
        {"no answer", {.url = server.url("/nothing")}, HttpOutcome::NetworkError, 0, 10053, 0, 1},
        {"with a damaged line", {.url = server.url("/damaged")}, HttpOutcome::NetworkError, 200, 10053, 0, 0},
        {"refused", {.url = "http://127.0.0.1:1/"}, HttpOutcome::NetworkError, 0, 10061, 0, 0},
        {"unknown host", {.url = "http://nowhere.invalid/"}, HttpOutcome::NetworkError, 0, 11001, 0, 0},
    };
    std::vector<std::future<HttpAnswer>> answers; // some take their time
    for (const auto &c : cases)
        answers.push_back(std::async(std::launch::async, [&] { return fetch(c.request); }));
    for (size_t i = 0; i < answers.size(); ++i) {
        const auto &c = cases[i];
        const HttpAnswer answer = answers[i].get();
        EXPECT_EQ(answer.outcome, c.outcome) << c.what;
        EXPECT_EQ(answer.status, c.status) << c.what;
        EXPECT_EQ(answer.error, c.error) << c.what << answer.text.toStdString();
        EXPECT_GE(answer.body.size(), c.least) << c.what;
        EXPECT_LE(answer.body.size(), c.most) << c.what;
        EXPECT_EQ(answer.text.isEmpty(), false) << c.what;
    }
    EXPECT_EQ(fetch({.url = "http://127.0.0.1:1/"}).text, u"can't connect: Connection refused (Error #10061)");
    EXPECT_EQ(fetch({.url = server.url("/damaged")}).text, u"The server breaks the rules of HTTP: Header without colon");
}

// The library would write where it has freed the head of the answer before.
TEST(Http, OutlivesAHeadThatBeginsWithABlank)
{
    WebServer server;
    server.set("/", {.body = "x"});
    const WebAnswer blank{.raw = "HTTP/1.1 200 OK\r\n a: b\r\n\r\nx"};
    server.set("/blank", blank);
    server.serve("/digest", [&](const WebRequest &request) {
        const bool isKnown = request.value("Authorization").startsWith("Digest");
        return isKnown ? blank : WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Digest realm=\"a\", nonce=\"1\""}};
    });
    const QString withLogin = server.url("/digest").replace("//", "//me:secret@"); // as a stranger's link may be
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(fetch({.url = server.url()}).body, "x");
        EXPECT_EQ(fetch({.url = server.url("/blank")}).error, 10053);
        fetch({.url = withLogin});
    }
}

TEST(Http, ServesMessagesAndNestedRequestsWhileItWaits)
{
    WebServer server;
    server.set("/slow", {.body = "slow", .delay = 200ms});
    server.set("/inner", {.body = "inner"});
    QByteArray inner;
    QTimer::singleShot(0, [&] { inner = fetch({.url = server.url("/inner")}).body; });
    EXPECT_EQ(fetch({.url = server.url("/slow")}).body, "slow");
    EXPECT_EQ(inner, "inner");

    bool called = false;
    HttpRequest request{.url = server.url("/slow")};
    request.onHead = [&](const HttpHead &) {
        inner = fetch({.url = server.url("/inner")}).body + '2';
        return true;
    };
    std::thread worker([&] { callMain([&] { called = true; }); });
    EXPECT_EQ(fetch(request).body, "slow");
    worker.join();
    EXPECT_TRUE(called);
    EXPECT_EQ(inner, "inner2");

    request.url = server.url("/inner");
    request.onHead = [](const HttpHead &) -> bool { throw Exception(QStringLiteral("Enough")); };
    EXPECT_THROW(fetch(request), Exception);
    EXPECT_EQ(fetch({.url = server.url("/inner")}).body, "inner");
}

TEST(Http, ChecksCertificates)
{
    TlsServer server;
    const auto serve = [&](const QStringList &options) { return ':' + QString::number(server.serve(options)); };
    QString port = serve({"-www"});
    EXPECT_EQ(fetch({.url = "https://localhost" + port}).status, 200);
    EXPECT_EQ(fetch({.url = "https://localhost" + port}, {.file = server.certificate()}).status, 200);
    EXPECT_EQ(fetch({.url = "https://localhost" + port}, {.folder = server.folder()}).error, 1002); // no hashed name there
    EXPECT_EQ(fetch({.url = "https://localhost" + port}).status, 200);
    const HttpAnswer refused = fetch({.url = "https://127.0.0.1" + port});
    EXPECT_EQ(refused.outcome, HttpOutcome::TlsError);
    EXPECT_EQ(refused.error, 1002);
    EXPECT_TRUE(refused.text.contains("127.0.0.1")) << refused.text.toStdString();
    EXPECT_EQ(fetch({.url = "https://127.0.0.1" + port, .checkCertificate = false}).status, 200);
    const QString expired = server.folder() + "/expired";
    QProcess::execute("openssl", {"x509", "-in", server.certificate(), "-signkey", server.folder() + "/key", "-days", "-1", "-out", expired});
    port = serve({"-www", "-cert", expired});
    const QString why = fetch({.url = "https://localhost" + port}, {.file = expired}).text;
    EXPECT_TRUE(why.contains("expired") && why.contains(QLocale().toString(QDate::currentDate()))) << why.toStdString();
    port = serve({"-www", "-tls1_1"});
    EXPECT_EQ(fetch({.url = "https://localhost" + port}).error, 1003);

    // An old server, which doesn't know how to renegotiate safely. It says hello, and hangs up.
    const int old = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    socklen_t size = sizeof address;
    ASSERT_TRUE(!listen(old, 2) && !getsockname(old, reinterpret_cast<sockaddr *>(&address), &size));
    const auto greeted = std::async(std::launch::async, [&] {
        const QByteArray hello = QByteArray::fromHex("160303002a020000260303") + QByteArray(32, 'r') + QByteArray::fromHex("00c03000");
        for (int i = 0; i < 2; ++i) {
            const int connection = accept(old, nullptr, nullptr);
            EXPECT_EQ(send(connection, hello.data(), hello.size(), 0), hello.size());
            shutdown(connection, SHUT_WR);
            char rest[4096];
            while (recv(connection, rest, sizeof rest, 0) > 0) {}
            close(connection);
        }
    });
    const QString url = "https://127.0.0.1:" + QString::number(ntohs(address.sin_port));
    EXPECT_FALSE(fetch({.url = url, .checkCertificate = false}).text.contains("renegotiation"));
    greeted.wait();
    close(old);

    // Whoever sits in the line gets nothing that he could use.
    port = serve({"-www"});
    const auto jar = std::make_shared<CookieJar>();
    jar->set("https://127.0.0.1/", "session=1; path=/");
    HttpRequest request{.url = "https://me:secret@127.0.0.1" + port, .cookies = jar, .checkCertificate = false};
    const HttpAnswer bare = fetch(request);
    EXPECT_EQ(bare.status, 200);
    EXPECT_FALSE(bare.sent.contains("Authorization") || bare.sent.contains("Cookie")) << bare.sent.toStdString();
    request.body = "password=secret";
    EXPECT_EQ(fetch(request).error, 1002);

    WebServer open;
    open.set("/", {.body = "sent in the clear"});
    port = serve({});
    server.write("HTTP/1.1 307 Moved\r\nContent-Length: 0\r\nLocation: " + open.url().toUtf8() + "\r\n\r\n");
    EXPECT_EQ(fetch({.url = "https://localhost" + port, .body = "password=secret"}).status, 307);
    EXPECT_TRUE(open.requests().isEmpty());
}

TEST(Http, FindsTheCertificateThatAServerLeavesOut)
{
    TlsServer server;
    WebServer authority;
    const QString folder = server.folder() + u'/';
    const auto openssl = [&](const QStringList &options) { EXPECT_EQ(QProcess::execute("openssl", options), 0) << options.join(' ').toStdString(); };
    const auto sign = [&](const QString &name, const QString &issuer, const QByteArray &told, const QString &extensions = "basicConstraints=CA:TRUE") {
        writeFile(folder + name + ".ext", extensions.toUtf8() + "\nauthorityInfoAccess=caIssuers;URI:" + authority.url(told).toUtf8());
        openssl({"req", "-new", "-key", folder + "key", "-subj", "/CN=" + name, "-out", folder + name + ".req"});
        openssl({"x509", "-req", "-in", folder + name + ".req", "-CA", issuer, "-CAkey", folder + "key", "-CAcreateserial", "-extfile", folder + name + ".ext",
                 "-outform", "DER", "-out", folder + name});
    };
    const auto serve = [&](const QString &issuer, const QByteArray &told) {
        sign("own", folder + issuer, told, "subjectAltName=DNS:localhost");
        return QString::number(server.serve({"-www", "-cert", folder + "own"}));
    };
    sign("1", server.certificate(), "/0");
    for (const char *name : {"2", "3", "4"})
        sign(name, folder + QString::number(*name - '1'), QByteArray("/") + char(*name - 1));
    openssl({"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-keyout", folder + "other", "-subj", "/CN=1", "-outform", "DER",
             "-out", folder + "false"});
    authority.set("/false", {.body = readFile(folder + "false")});
    QString port = serve("1", "/false");
    const auto load = [&] { return fetch({.url = "https://localhost:" + port}); };
    EXPECT_EQ(load().error, 1002) << "another authority of that name";
    port = serve("3", "/3");
    EXPECT_EQ(load().error, 1002) << "nobody has it";
    for (const char *name : {"1", "2", "3", "4"})
        authority.set(QByteArray("/") + name, {.body = readFile(folder + name)});
    EXPECT_EQ(fetch({.url = "https://localhost:" + port, .findsIssuer = false}).error, 1002);
    EXPECT_THROW(sendMail({.server = "localhost", .port = port.toInt(), .security = SmtpMail::Ssl, .timeout = 1s, .sender = "me@a.test", .recipients = {"you@b.test"}}),
                 SmtpUnreached) << "a mail server is asked, and this one keeps silent";
    EXPECT_EQ(load().status, 200) << "whatever other servers have named";
    EXPECT_EQ(fetch({.url = "https://127.0.0.1:" + port}).error, 1002) << "another name";
    port = serve("4", "/4");
    EXPECT_EQ(load().error, 1002) << "there may be no end";
}

TEST(Http, RefusesAddressesWithoutAServer)
{
    for (const char *url : {"http://", "http:///", "https://:80/", "http://a.test:99999/", "http://a.test:x/", "ftp://a.test/"})
        EXPECT_THROW(fetch({.url = url}), Exception) << url;
    const Connection broken{.proxyMode = Connection::Manual, .httpProxy = ":3128"};
    EXPECT_NE(fetch({.url = "http://a.test/", .connection = broken}).error, 0);
}

TEST(Http, LeadsNoPublicPageIntoThePrivateNetwork)
{
    for (const char *number : {"8.8.8.8", "172.32.0.1", "100.128.0.1", "2a00:1450::1", "64:ff9b::808:808"})
        EXPECT_TRUE(isPublicAddress(number)) << number;
    for (const char *number : {"0.0.0.0", "172.31.255.1", "169.254.169.254", "100.64.0.1", "255.255.255.255", "::1", "fd00::1", "fe80::1", "2002:a00:1::", ""})
        EXPECT_FALSE(isPublicAddress(number)) << number;

    WebServer router;
    router.set("/reset", {.body = "done"});
    const QString reset = router.url("/reset").replace("127.0.0.1", "localhost");
    EXPECT_EQ(fetch({.url = reset, .sentBy = "http://8.8.8.8/page"}).error, 10013);
    EXPECT_TRUE(router.requests().isEmpty());
    EXPECT_EQ(fetch({.url = reset, .sentBy = "http://10.0.0.1/page"}).body, "done");

    const Connection proxied{.proxyMode = Connection::Manual, .httpProxy = router.address()};
    router.forgetRequests();
    router.set("http://8.8.8.8/", {.status = 302, .lines = {"Location: " + reset.toLatin1()}});
    EXPECT_EQ(fetch({.url = "http://8.8.8.8/", .connection = proxied}).error, 10013);
    EXPECT_EQ(router.requests().size(), 1);
}

TEST(Http, CarriesCookies)
{
    WebServer server;
    server.set("/login", {.status = 302, .lines = {"Location: /a/b", "Set-Cookie: id=7; path=/", "Set-Cookie: gone=1; max-age=0"}});
    server.set("/a/b", {.lines = {"Set-Cookie: deep=1"}});
    server.set("/a/c", {});
    const auto jar = std::make_shared<CookieJar>();
    jar->set(server.url(), "kept=yes; expires=Wed, 01 Jan 2070 00:00:00 GMT");
    const HttpAnswer answer = fetch({.url = server.url("/login"), .cookies = jar});
    fetch({.url = server.url("/a/c"), .cookies = jar});
    EXPECT_EQ(server.requests()[0].value("Cookie"), "kept=yes");
    EXPECT_EQ(server.requests()[1].value("Cookie"), "kept=yes; id=7");
    EXPECT_EQ(server.requests()[2].value("Cookie"), "deep=1; kept=yes; id=7");
    EXPECT_FALSE(answer.sent.contains("id=7"));
    EXPECT_EQ(jar->value(server.url(), "id"), u"7");
    jar->enabled = false;
    EXPECT_EQ(jar->header(server.url()), "");
    fetch({.url = server.url("/login")});
    EXPECT_EQ(server.requests().last().value("Cookie"), "id=7") << "a call without a jar has its own";
}

TEST(Cookies, GoWhereTheyBelong)
{
    const struct { const char *what; QString from, cookie, to; bool sent; } cases[] = {
        {"same host", "http://www.a.test/x/y", "c=1", "http://www.a.test/x/z", true},
        {"other folder", "http://www.a.test/x/y", "c=1", "http://www.a.test/z", false},
        {"similar folder", "http://www.a.test/", "c=1; path=/x", "http://www.a.test/xy", false},
        {"other host", "http://www.a.test/", "c=1", "http://b.a.test/", false},
        {"whole domain", "http://www.a.test/", "c=1; domain=.a.test", "http://b.a.test/", true},
        {"foreign domain", "http://www.a.test/", "c=1; domain=b.test", "http://b.test/", false},
        {"top domain", "http://www.a.test/", "c=1; domain=test", "http://b.test/", false},
        {"secure", "https://www.a.test/", "c=1; secure", "http://www.a.test/", false},
        {"expired", "http://www.a.test/", "c=1; expires=Thu, 01-Jan-70 00:00:10 GMT", "http://www.a.test/", false},
    };
    for (const auto &c : cases) {
        CookieJar jar;
        jar.set(c.from, c.cookie);
        EXPECT_EQ(!jar.header(c.to).isEmpty(), c.sent) << c.what;
    }
}

// Counters of views set one for each page, or a few that grow.
TEST(Cookies, OfACrawlLeaveRoomForTheLogIn)
{
    for (const int size : {10, 100, 4000}) {
        WebServer server;
        server.serve("/", [](const WebRequest &request) {
            const QByteArray cookies = request.value("Cookie");
            return WebAnswer{.status = cookies.size() > 8180 ? 400 : cookies.startsWith("session=") ? 200 : 401};
        });
        const auto jar = std::make_shared<CookieJar>();
        jar->set(server.url(), "session=" + QString(400, 'x'));
        for (int page = 0; page < 1000; ++page)
            jar->set(server.url(), QString("seen%1=").arg(page) + QString(size, '1'));
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(fetch({.url = server.url(), .cookies = jar, .askLogin = false}).status, 200) << size;
        EXPECT_EQ(server.requests().size(), size > 10 ? 3 : 2) << "it is refused once";
    }
}

TEST(Cookies, AgeWhileTheProgramIsClosed)
{
    const QString key = "Software\\Sorvane\\Cookies";
    const auto keep = [&](const QString &name, const QDateTime &received) {
        const QString stored = QString("http://a.test/\n%1\n%2=1; max-age=3600").arg(received.toString(Qt::ISODate), name);
        Registry::setValue(key, name, protect(stored.toUtf8()));
    };
    const QDateTime now = QDateTime::currentDateTimeUtc();
    keep("old", now.addSecs(-7200));
    keep("young", now.addSecs(-1800));
    EXPECT_EQ(CookieJar::browser()->header("http://a.test/"), "young=1");
    CookieJar::browser()->clear();
}

TEST(Logins, AnswerServersThatAsk)
{
    WebServer server;
    server.serve("/", [](const WebRequest &request) {
        if (request.value("Authorization") == "Basic " + QByteArray("me:secret").toBase64())
            return WebAnswer{.body = "in"};
        return WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}, .body = "who?"};
    });
    EXPECT_EQ(fetch({.url = server.url()}).body, "who?");
    EXPECT_EQ(fetch({.url = "http://me:secret@" + server.address()}).body, "in");

    std::atomic<int> questions = 0;
    setLoginPrompt([&](SavedLogin &login, bool &save) {
        EXPECT_TRUE(isMainThread());
        EXPECT_EQ(login.realm, u"Staff");
        EXPECT_EQ(save, questions == 1) << "in place of the wrong one";
        login.user = "me "; // as copied
        login.password = ++questions == 1 ? "wrong" : "secret";
        save = true;
        return questions < 3;
    });
    std::vector<std::thread> threads;
    std::atomic<int> in = 0;
    Event done(Event::Manual);
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            if (fetch({.url = server.url()}).body == "in" && ++in == 4)
                done.set();
        });
    }
    EXPECT_TRUE(waitFor(done, 5s));
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(questions, 2);
    ASSERT_EQ(savedLogins().size(), 1);
    EXPECT_EQ(savedLogins()[0].password, u"secret");

    server.forgetRequests();
    fetch({.url = server.url()});
    EXPECT_EQ(server.requests().size(), 1);
    EXPECT_EQ(fetch({.url = server.url(), .sentBy = "http://10.0.0.1/"}).status, 401) << "a stranger's link";
    WebServer stranger;
    stranger.set("/", {.status = 302, .lines = {"Location: " + server.url().toLatin1()}});
    const QString link = stranger.url().replace("127.0.0.1", "localhost");
    EXPECT_EQ(fetch({.url = link, .sentBy = link}).status, 401) << "a link of a stranger's to himself, which leads on";
    EXPECT_EQ(fetch({.url = link}).body, "in") << "the user's own address may lead on";
    EXPECT_EQ(questions, 2);
    removeLogin(savedLogins()[0]);
    const Connection connection;
    EXPECT_EQ(fetch({.url = server.url(), .connection = connection}).status, 401);
    EXPECT_EQ(fetch({.url = server.url("/?2"), .connection = connection}).status, 401);
    EXPECT_EQ(questions, 3) << "was cancelled";
    EXPECT_EQ(fetch({.url = server.url()}).status, 401);
    EXPECT_EQ(questions, 4) << "the user tries anew";
    setLoginPrompt({});
}

TEST(Logins, AreAskedForOnlyWhereTheyHelp)
{
    WebServer server;
    int questions = 0;
    setLoginPrompt([&](SavedLogin &, bool &) { return ++questions < 0; });
    for (const QList<QByteArray> &lines : {QList<QByteArray>{}, {"WWW-Authenticate: Bearer realm=\"a, Basic\""}, {"WWW-Authenticate: Negotiate"}}) {
        server.set("/", {.status = 401, .lines = lines});
        EXPECT_EQ(fetch({.url = server.url()}).status, 401);
    }
    EXPECT_EQ(questions, 0);
    server.set("/", {.status = 401, .lines = {"WWW-Authenticate: Bearer, Basic realm=\"a\""}});
    EXPECT_EQ(fetch({.url = server.url()}).status, 401);
    EXPECT_EQ(questions, 1);
    setLoginPrompt({});
}

TEST(Logins, AnswerInTheSchemeThatIsAskedFor)
{
    WebServer server;
    for (const char *path : {"/", "http://a.test/"}) {
        server.serve(path, [](const WebRequest &request) {
            const QByteArray kind = request.path == "/" ? "WWW-" : "Proxy-";
            if (request.value(kind == "WWW-" ? "Authorization" : "Proxy-Authorization").startsWith("Digest username=\"me\""))
                return WebAnswer{.body = "in"};
            return WebAnswer{.status = kind == "WWW-" ? 401 : 407,
                             .lines = {kind + "Authenticate: Digest realm=\"a\", nonce=\"1\"", kind + "Authenticate: Basic realm=\"a\""}};
        });
    }
    EXPECT_EQ(fetch({.url = "http://me:secret@" + server.address()}).body, "in");
    EXPECT_EQ(fetch({.url = "http://you:secret@" + server.address()}).status, 401);
    const Connection proxied{.proxyMode = Connection::Manual, .httpProxy = "me:secret@" + server.address()};
    EXPECT_EQ(fetch({.url = "http://a.test/", .connection = proxied}).body, "in");

    // Of a tunnel's refusal only the library knows what was offered.
    server.serve("a.test:443", [](const WebRequest &request) {
        return request.value("Proxy-Authorization").startsWith("Basic ")
            ? WebAnswer{.status = 502} : WebAnswer{.status = 407, .lines = {"Proxy-Authenticate: Negotiate", "Proxy-Authenticate: Basic realm=\"a\""}};
    });
    const SavedLogin saved{.server = server.address(), .user = "me", .password = "secret"};
    saveLogin(saved);
    fetch({.url = "https://a.test/", .connection = {.proxyMode = Connection::Manual, .httpsProxy = server.address()}});
    EXPECT_TRUE(server.requests().last().value("Proxy-Authorization").startsWith("Basic "));
    removeLogin(saved);
}

TEST(Logins, AreFoundForTheirServer)
{
    WebServer server;
    const QString port = QString::number(server.port());
    for (const char *path : {"/", "http://a.test/"}) {
        server.serve(path, [](const WebRequest &request) {
            const bool proxy = request.path != "/";
            if (request.value(proxy ? "Proxy-Authorization" : "Authorization") == "Basic " + QByteArray("me:secret").toBase64())
                return WebAnswer{.body = "in"};
            return WebAnswer{.status = proxy ? 407 : 401, .lines = {QByteArray(proxy ? "Proxy" : "WWW") + "-Authenticate: Basic realm=\"Staff\""}};
        });
    }
    const struct
    {
        QString server, realm;
        bool site, proxy;
    } cases[] = {
        {"127.0.0.1:" + port, "", true, true},
        {"127.0.0.1:" + port, "staff", true, true},
        {"127.0.0.1:" + port, "Orders", false, false},
        {"http://127.0.0.1:" + port + "/", "", true, false},
        {"https://127.0.0.1:" + port, "", false, false},
        {"127.0.0.1:1", "", false, false},
        {"127.0.0.1", "", false, true}, // a site's port is the usual one, a proxy has any
        {"localhost:" + port, "", false, false},
    };
    for (const auto &c : cases) {
        const SavedLogin login{.server = c.server, .realm = c.realm, .user = "me", .password = "secret"};
        saveLogin(login);
        EXPECT_EQ(fetch({.url = server.url()}).body == "in", c.site) << c.server << c.realm;
        EXPECT_EQ(fetch({.url = "http://a.test/", .connection = {.proxyMode = Connection::Manual, .httpProxy = server.address()}}).body == "in", c.proxy)
            << c.server << c.realm;
        removeLogin(login);
    }
}

TEST(Logins, KnowHostsByTheirOwnLetters)
{
    WebServer proxy;
    proxy.serve("http://xn--mller-kva.test/", [](const WebRequest &request) {
        return request.value("Authorization").isEmpty() ? WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic"}} : WebAnswer{.body = "in"};
    });
    const SavedLogin login{.server = "Müller.test", .user = "me", .password = "secret"};
    saveLogin(login);
    EXPECT_EQ(fetch({.url = "http://müller.test/", .connection = {.proxyMode = Connection::Manual, .httpProxy = proxy.address()}}).body, "in");
    removeLogin(login);
}

} // namespace

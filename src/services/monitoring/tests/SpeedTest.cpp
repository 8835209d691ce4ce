/*
 * Measures the speed of pages from a local web server and checks the bytes, speed and error text
 * that come back, as well as the requests the server saw. Delays and pauses are chosen so that a
 * wrongly timed measurement falls outside the expected bounds. The last two cases need no server:
 * they check how results add up in a record and how a gauge picks its scale.
 */
#include "WebServer.h"
#include "monitoring/HTTPSpeed.h"
#include "monitoring/TwoGauge.h"
#include "platform/network/Connection.h"
#include "print.h"
#include <QScopeGuard>
#include <gmock/gmock.h>

using namespace monitoring;
using namespace std::chrono_literals;
using testing::HasSubstr, testing::StartsWith;

TEST(Speed, ReadsOnlyTheBeginningOfAPage)
{
    WebServer web;
    // The server ignores the range and sends 4096 bytes per 20 ms, at most about 205,000 a second.
    // The whole page would take over two seconds, so the client itself has to stop reading early.
    web.serve("/page", [](const WebRequest &) { return WebAnswer{.body = QByteArray(500'000, 'x'), .pause = 20ms, .piece = 4096}; });
    const TAnswerRec result = THTTPSpeed{web.url("/page?a=1#top")}.Run();
    EXPECT_EQ(result.Error, "");
    EXPECT_GT(result.Bytes, 20480);
    EXPECT_LT(result.Bytes, 500'000);
    EXPECT_GT(result.Speed, 0);
    EXPECT_LT(result.Speed, 300'000) << "the server sends no faster";
    EXPECT_THAT(web.requests()[0].path.toStdString(), StartsWith("/page?a=1&ts="));
    EXPECT_EQ(web.requests()[0].value("Range"), "bytes=0-20479");
}

TEST(Speed, CountsNoTimeBeforeTheRequest)
{
    WebServer web;
    web.set("/proxy.pac", {.body = "function FindProxyForURL() { return 'DIRECT'; }", .delay = 800ms});
    web.set("/", {.body = QByteArray(20'000, 'x')});
    const platform::Connection connection{.proxyMode = platform::Connection::Automatic, .useScript = true, .script = web.url("/proxy.pac")};
    // Had the 800 ms for the script been counted, 20,000 bytes could reach 25,000 a second at
    // most.
    EXPECT_GT((THTTPSpeed{web.url(), connection}.Run().Speed), 25'000);
    EXPECT_EQ(web.requests().size(), 2);
}

TEST(Speed, CountsNoTimeBeforeTheLogIn)
{
    WebServer web;
    web.serve("/", [](const WebRequest &request) {
        // The refusal takes the 800 ms, so the same bound of 25,000 shows that only the second,
        // authorised request is timed.
        return request.value("Authorization").isEmpty() ? WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}, .delay = 800ms}
                                                        : WebAnswer{.body = QByteArray(20'000, 'x')};
    });
    const platform::SavedLogin login{.server = "http://" + web.address(), .realm = "Staff", .user = "me", .password = "secret"};
    platform::saveLogin(login);
    const auto forget = qScopeGuard([&] { platform::removeLogin(login); });
    EXPECT_GT((THTTPSpeed{web.url()}.Run().Speed), 25'000);
    EXPECT_EQ(web.requests().size(), 2);

    WebServer competitor; // who leads there gets nothing done in the user's name
    competitor.set("/", {.status = 302, .lines = {"Location: " + web.url().toUtf8()}});
    web.forgetRequests();
    // Both names reach this computer, but as different hosts, so the redirect counts as coming
    // from another site. The saved login stays unused and the 401 is the result.
    EXPECT_THAT((THTTPSpeed{competitor.url().replace("127.0.0.1", "localhost")}.Run().Error.toStdString()), HasSubstr("401"));
    for (const WebRequest &request : web.requests())
        EXPECT_EQ(request.value("Authorization"), "");
}

TEST(Speed, IsMeasuredWhereOtherParametersFindNoPage)
{
    WebServer web;
    web.serve("/", [](const WebRequest &request) {
        // Any added parameter, such as the ts seen above, gets a 404 here, so the 2000 bytes can
        // only come from a request for the bare path.
        return request.path == "/" ? WebAnswer{.body = QByteArray(2000, 'x')} : WebAnswer{.status = 404, .body = "Not found"};
    });
    const TAnswerRec result = THTTPSpeed{web.url("/#top")}.Run();
    EXPECT_EQ(result.Error, "");
    EXPECT_EQ(result.Bytes, 2000);
}

TEST(Speed, TellsWhyThereIsNone)
{
    const struct { WebAnswer answer; const char *error; } cases[] = {
        {{.status = 404, .body = QByteArray(100'000, 'x')}, "Error 404. "},
        {{.body = "late", .delay = 60s}, "(Timeout)"},
        {{.body = QByteArray(9000, 'x'), .breakAfter = 100}, "Can't connect to"},
        {{}, "The page is empty"},
        {{.status = 301, .lines = {"Location: /"}, .body = "<h1>301 Moved Permanently</h1>"}, "one redirect to the next"}, // as https behind some CDNs
    };
    for (const auto &c : cases) {
        WebServer web;
        web.serve("/", [&](const WebRequest &) { return c.answer; });
        // Only the case with a delay gets the short timeout; the others have 20 s, so that a slow
        // computer doesn't turn their errors into timeouts.
        const TAnswerRec result = THTTPSpeed{.Address = web.url(), .Timeout = c.answer.delay.count() ? 200ms : 20s}.Run();
        EXPECT_THAT(result.Error.toStdString(), HasSubstr(c.error));
        EXPECT_EQ(result.Speed, 0);
    }
    WebServer site, hotel;
    // The login address carries the site's own address in its query, which tells a page that stops
    // visitors from a plain move to another host, as in the second redirect below.
    site.set("/", {.status = 302, .lines = {"Location: " + hotel.url("/login?url=").replace("127.0.0.1", "localhost").toUtf8() + site.url().toUtf8()}});
    hotel.set("/login", {.body = "Your room number?"});
    EXPECT_THAT(THTTPSpeed{site.url()}.Run().Error.toStdString(), HasSubstr("asks its visitors"));
    site.set("/", {.status = 302, .lines = {"Location: " + hotel.url("/login").replace("127.0.0.1", "localhost").toUtf8()}});
    EXPECT_EQ(THTTPSpeed{site.url()}.Run().Error, "The address leads to localhost, whose speed this is.");
    // The temporary server is destroyed at the end of this statement, so nothing listens at its
    // address any more.
    const QString closed = WebServer().url();
    EXPECT_THAT(THTTPSpeed{closed}.Run().Error.toStdString(), HasSubstr("refused"));
}

TEST(Speed, OfAnotherSiteLeavesNoPeak)
{
    TSpeedRecord record;
    record.Add(60);
    // A speed that comes with an error text must not count: the peak stays 60, not 900.
    record.Add(900, "The address leads to a hotel, whose speed this is.");
    record.Add(50);
    record.Add(40);
    EXPECT_EQ(record.Peak, 60);
    EXPECT_EQ(record.Minimum, 40);
}

TEST(Speed, HasAScaleThatHoldsThePeak)
{
    // A peak equal to a step takes the next one, so 50,000 gives 100,000 while 35,000 still fits
    // into 50,000.
    for (const auto &[peak, scale] : {std::pair(0, 1000), {999, 1000}, {1000, 2000}, {35'000, 50'000}, {50'000, 100'000}, {999'999'998, 1'000'000'000},
                                      {999'999'999, 2'000'000'000}})
        EXPECT_EQ(ScaleFor(peak), scale) << peak;
}

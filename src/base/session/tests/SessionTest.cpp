/*
 * Runs commands through TSessionport and Ask() against a service that the tests control, and
 * compares both the outcome and the requests that arrived. Failures are compared as text, number
 * first. Some tests send from worker threads; the main thread must go on handling events
 * meanwhile, because logging on happens there. Event handlers on the ports write down what they
 * hear, so that the order of events can be checked too.
 */
#include "Sessionxml/Commands.h"
#include "online/LoggedOn.h"
#include "platform/network/Connection.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <QTest>
#include <future>
#include <gmock/gmock.h>

using namespace Sessionxml;
using namespace zqVaxoCtrls;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

// "number: text"
std::string failureOf(const std::function<void()> &action)
{
    // An empty result means success. Exceptions of other types pass through and fail the test.
    try {
        action();
    } catch (const ESessionError &error) {
        return std::to_string(error.number()) + ": " + error.what();
    }
    return {};
}

void addEcho(OnlineService &service)
{
    service.on("echo", [](const OnlineRequest &request, OnlineReply &reply) { reply.add("Text", request["text"]); });
}

template<class T>
T result(std::future<T> &work)
{
    // Handles events while it waits. A plain get() would block the main thread, and a worker that
    // needs a log-on there would never finish.
    EXPECT_TRUE(QTest::qWaitFor([&] { return work.wait_for(0s) == std::future_status::ready; }, 30000));
    return work.get();
}

TEST(Session, WithoutAnAddressFailsAtOnce)
{
    TSessionport host;
    // With no address there is nothing to log on to, so being asked for it is already a failure.
    host.All.OnSessionClosed = [](const QString &, bool) { ADD_FAILURE() << "asked to log on"; };
    host.Connect();
    EXPECT_FALSE(TSessionport::IsAvailable());
    EXPECT_EQ(failureOf([] { Ask("sites"); }), "105: This edition of Sorvane has no online service.");
}

TEST(Session, CarriesAnyValue)
{
    LoggedOn service;
    addEcho(service);
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "HTTP_UserAgent", "Robot/1"); // for web sites only
    // Each piece could be taken for syntax: separators, an escape that must not turn into "A", a
    // plus that must not turn into a space, and the start of a block.
    const QString text = "a&b=c 100%41+ü#東京/---BEGIN_x";
    for (const char *command : {"echo", "echo /post"})
        EXPECT_EQ(Ask(command, TParams().Add("text", text)).Value("text"), text) << command;
    Ask("echo", "&text=5% of a+b/c:d");
    const auto sent = service.requests();
    EXPECT_EQ(sent[1].web.method, "POST");
    // Parameters given as text keep their "&", "=", "/" and ":", while "%", the space and "+" are
    // escaped. The leading "&" is kept, hence the two in a row.
    EXPECT_EQ(sent[2].web.path, "/?command=echo&client=soft&language=0809&&text=5%25%20of%20a%2Bb/c:d");
    EXPECT_EQ(sent[2].web.value("KTB_Timeout"), "60");
    EXPECT_EQ(sent[2].web.value("User-Agent"), platform::userAgent().toUtf8());
}

TEST(Session, TellsWhatWentWrong)
{
    LoggedOn service;
    addEcho(service);
    WebServer elsewhere;
    // Each row spoils one answer, and the expected text need only be a part of the failure. The
    // "huge" answer is small when it arrives and passes the limit only when unpacked. The error
    // with a password shows that messages are masked before they are thrown.
    const struct { const char *what; OnlineTrouble trouble; const char *expected; } cases[] = {
        {"error page", {.http = 503}, "1: Network error: Service Unavailable, 503. Sorvane encountered"},
        {"no status", {.body = "<html>"}, "1: Network error:  Server busy."},
        {"empty", {.body = ""}, "1: Network error:  Server busy."},
        {"cut", {.cutAfter = 20}, "105: "},
        {"huge", {.head = {"Content-Encoding: gzip"}, .body = gzipped(QByteArray(5'000'000, '\n'))}, "too large"},
        {"service's error", {.status = 99, .message = "Bad &password=abc"}, "99: Bad &password=***"},
        {"command's error", {.status = 2102, .message = "No plan"}, "2102: No plan"},
        {"refused", {.status = 44, .message = "Not today"}, "44: Not today"},
        {"moved", {.http = 307, .head = {"Location: http://localhost:" + QByteArray::number(elsewhere.port())}}, "where it may not go"},
    };
    for (const auto &c : cases) {
        service.next("echo", c.trouble);
        EXPECT_THAT(failureOf([] { Ask("echo"); }), HasSubstr(c.expected)) << c.what;
    }
    // The redirect must not be followed, so the other server may not see even one request.
    EXPECT_TRUE(elsewhere.requests().isEmpty());

    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Timeout", 1);
    // The answer would take 60 s, so the short limit in the registry has to end the wait.
    service.next("echo", {.delay = 60s});
    EXPECT_EQ(failureOf([] { Ask("echo"); }), "100: Timeout error. Try to repeat the operation.");
    platform::Registry::removeValue(zqBase::RegDefaultProfileKey(), "Timeout");
}

TEST(Session, SendsSecretsOnlyEncrypted)
{
    const InstalledService service;
    WebServer proxy;
    const Edition remote(service.edition("http://service.test/"));
    const QString profile = zqBase::RegDefaultProfileKey();
    platform::Registry::setValue(profile, "Proxy_Mode", 2);
    for (const char *kind : {"HTTP_Proxy", "HTTPS_Proxy"})
        platform::Registry::setValue(profile, kind, proxy.address());
    // The proxy itself answers what is sent unencrypted, and tries to plant a cookie.
    proxy.set("http://service.test/", {.lines = {"Set-Cookie: session=secret"}});
    // Failures are expected and dropped, as only the traffic counts. "nop" runs twice because a
    // cookie from the first answer could show up only in a later request.
    for (const char *command : {"echo /NOSES", "nop /NOSES", "nop /NOSES"})
        failureOf([&] { Ask(command, "&ids=1"); });
    const auto sent = proxy.requests();
    // Guards first() and last(), which need a list that is not empty.
    ASSERT_GE(sent.size(), 3);
    // CONNECT asks a proxy for a tunnel: "echo", which has parameters, goes for encryption
    // although the address starts with "http:".
    EXPECT_EQ(sent.first().method, "CONNECT");
    EXPECT_EQ(sent.last().method, "GET") << "only whether the service answers";
    EXPECT_FALSE(sent.last().value("Cookie").contains("secret"));
    platform::Registry::removeValue(profile, "Proxy_Mode");
}

TEST(Session, RefusesWhenNobodyLogsOn)
{
    InstalledService service;
    TSessionport host, caller;
    QStringList heard;
    // Only notes the question and does not log on, so the command that caused it cannot go ahead.
    host.All.OnSessionClosed = [&](const QString &command, bool unattended) { heard += command + (unattended ? " unattended" : ""); };
    host.Connect();
    caller.All.OnCommandAborted = [&](const QString &, const QStringList &answer) { heard += TAnswer(answer).Value("SessionStatus"); };
    caller.OnWrongLogin = [&] { heard += "wrong password"; };
    EXPECT_EQ(failureOf([&] { caller.Communicate("confirm"); }), "700: Operation Aborted");
    EXPECT_THAT(failureOf([] { Ask("confirm", {}, {.unattended = true}); }), HasSubstr("could not log on"));
    Ask("nop /NOSES");
    caller.OpenSession(service.user, "00");
    EXPECT_FALSE(caller.IsLogged());
    // The first "confirm" gives the question and then 104 at the caller. The unattended one comes
    // from another port, so the caller hears nothing of it. The wrong password gives 3 and its own
    // event.
    EXPECT_EQ(heard, QStringList({"confirm", "104", "confirm unattended", "3", "wrong password"}));
    // Neither "confirm" reached the service, while "nop /NOSES" needed no session.
    EXPECT_EQ(service.commands(), "nop open");
}

TEST(Session, LogsOnOnceForAllWorkersWhoseSessionHasExpired)
{
    LoggedOn service;
    addEcho(service);
    service.host.OnLogin = [] { EXPECT_TRUE(platform::isMainThread()); };
    service.endSession();
    std::vector<std::future<QString>> workers;
    // All four find the session expired at about the same time, but one log-on has to serve them
    // all.
    for (int i = 0; i < 4; ++i)
        workers.push_back(std::async(std::launch::async, [i] { return Ask("echo", TParams().Add("text", i)).Value("Text"); }));
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(result(workers[i]), QString::number(i));
    EXPECT_EQ(service.requests("open").size(), 1);

    service.forgetRequests();
    // Five spoiled answers are ready, yet the command is sent just twice: after the second refusal
    // it is given up, so there is no endless loop of log-ons.
    service.next("echo", {.status = 6, .times = 5});
    EXPECT_THROW(Ask("echo"), ESessionportCommandAbort);
    EXPECT_EQ(service.requests("echo").size(), 2);
}

TEST(Session, StaysLockedUntilUnlocked)
{
    LoggedOn service;
    service.next("confirm", {.status = 55, .message = "Maintenance", .sleep = 300});
    // The second round gets the same refusal without a request, as the commands counted at the end
    // show: one "confirm" before the unlocking, then a new log-on and the repeated "confirm".
    for (int i = 0; i < 2; ++i) {
        try {
            Ask("confirm");
            ADD_FAILURE();
        } catch (const ESessionportCommandAbort &refused) {
            EXPECT_EQ(refused.answer().Lines(), QStringList({"SessionStatus=103", "SessionMessage=Maintenance", "SessionSleep=300"}));
        }
    }
    service.host.Communicate("vs:unlock");
    Ask("confirm");
    EXPECT_EQ(service.commands(), "confirm open confirm");
}

TEST(Session, AnswersOfflineAndPassesNoticesOn)
{
    LoggedOn service;
    QStringList heard;
    service.host.All.OnDataChanged = [&](const QString &notices) { heard += notices; };
    service.host.All.OnCommandComplete = [&](const QString &command, const QStringList &answer) { heard += command + u' ' + answer.last(); };
    // The quotes hold "news=1 sites=2" together as one value. The broadcast is answered without
    // the service, and another port hears of it.
    TSessionport().Communicate("vs:broadcast", "SessionStatus=7,\"ServerMessage=news=1 sites=2\",CommandConfirm=alert");
    EXPECT_EQ(heard, QStringList({"alert OriginalCommad=vs:broadcast", "news=1 sites=2"}));
    EXPECT_EQ(service.commands(), "");

    // An exception from a handler must reach the caller as a session error, not escape as it is.
    service.host.All.OnDataChanged = [](const QString &) { throw Exception("broken"); };
    service.notify("sites=5");
    EXPECT_THAT(failureOf([] { Ask("nop"); }), HasSubstr("101: Client-side exception \"broken\"."));
}

TEST(Session, StopsWhatRunsAndWhatWaitsForItsTurn)
{
    LoggedOn service;
    service.next("nop", {.delay = 600s});
    std::stop_source first, second;
    const auto send = [](std::stop_token stop) { return failureOf([&] { Ask("nop", {}, {stop}); }); };
    auto running = std::async(std::launch::async, send, first.get_token());
    // Makes sure that the first command is at the service before the second starts; otherwise
    // either could be the one that waits.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !service.requests().isEmpty(); }, 30000));
    auto waiting = std::async(std::launch::async, send, second.get_token());
    EXPECT_EQ(waiting.wait_for(50ms), std::future_status::timeout);
    second.request_stop();
    EXPECT_EQ(result(waiting), "102: Request canceled by user");
    EXPECT_EQ(send(second.get_token()), "102: Request canceled by user") << "stopped before it began";
    first.request_stop();
    EXPECT_EQ(result(running), "102: Request canceled by user");
    EXPECT_EQ(send({}), "");
    // The two are the one stopped while running and the last. Those stopped in the queue or before
    // they began were never sent.
    EXPECT_EQ(service.commands(), "nop nop");
}

TEST(Session, TakesACommandFromAnEventOfTheWaitingThread)
{
    LoggedOn service;
    service.next("confirm", {.delay = 50ms});
    bool inner = false;
    // Queued now, it can run only while the "confirm" below waits, since nothing else handles
    // events here. The inner command must finish inside the outer one without a deadlock.
    platform::postMain([&] { inner = Ask("nop").Has("SessionStatus"); });
    Ask("confirm");
    EXPECT_TRUE(inner);
}

} // namespace

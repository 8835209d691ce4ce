/*
 * Runs the whole task against local servers and checks what the engines received, the exit code,
 * the log and the history left behind. The servers' answers play the engine's part: forms,
 * refusals, silence, broken connections. Several tests run the same shop repeatedly and age its
 * history in between, so the order of their steps matters. The last one goes through the scheduler
 * and reads the report from the mail it sends.
 */
#include "MailServer.h"
#include "Scheduling.h"
#include "SmallFiles.h"
#include "SubmittedShop.h"
#include "platform/network/Connection.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QTest>
#include <QUrlQuery>

using namespace Announcetask;
using namespace std::chrono_literals;

TEST(Submission, SendsAFormWithItsCookieAndToken)
{
    SubmittedShop shop;
    shop.engines.set("/form", {.lines = {"Set-Cookie: visit=7"}, .body = "<input name=t value='a b'><i>x</i>"});
    // Puts 32,000 bytes in 8,000 lines between "was" and "added", so the expression has to match
    // across lines and over a long text.
    const QByteArray added = "<p>Your site was " + QByteArray("now\n").repeated(8000) + "<b>added</b>";
    shop.engines.set("/add", {.body = added});
    // The first line of RegSkript finds "t" and "a b", which become #1 and #2. The second finds
    // nothing and takes no number, so the "x" of the third is #3. The text in RegConfirmStr isn't
    // in the answer; the match of DescrRegExp is what makes this a success.
    shop.setEngines({{{"SENAME", "Form"}, {"RegURL", shop.engines.url("/add")}, {"SubmDescrScr", shop.engines.url("/form")}, {"RegRules", "1,0,-1,0,0,0,0,0,0"},
                      {"RegSkript", "name=(\\w) value='(.*?)'\nabsent(.)\n<i>(.)"}, {"RegMask", R"(TMPOST"#1"="#2"&i="#3"&title="Title"&c="Organization")"},
                      {"RegConfirmStr", "never"}, {"DescrRegExp", "was(.|\\s)*added"}}});
    shop.fillIn({"Form"});
    EXPECT_EQ(shop.run().exitCode, core::Fine);

    const WebRequest sent = shop.engines.requests().last();
    EXPECT_EQ(sent.body, "t=a%20b&i=x&title=%D0%97%D0%B5%D0%BB%D1%91%D0%BD%D1%8B%D0%B9%20%D1%87%D0%B0%D0%B9&c=Tea%20%26%20Co");
    EXPECT_EQ(sent.value("Cookie"), "visit=7");
    EXPECT_EQ(sent.value("Referer"), shop.engines.url("/form").toUtf8());
    EXPECT_TRUE(shop.data().History().ReadStatistic("Form", shop.site.url("/")).Result);
    EXPECT_EQ(LoadAnswer(shop.project->GetId(), "Form", shop.site.url("/"))->Html, added);

    shop.letDaysPass(1000);
    const SubmittedShop::Run again = shop.run(); // it takes a page only once
    EXPECT_EQ(again.exitCode, core::Fine);
    EXPECT_TRUE(again.isQuiet) << "so it ends on most days";
    // Still the form and its sending from the first run: even after 1,000 days nothing more is
    // asked for.
    EXPECT_EQ(shop.engines.requests().size(), 2);

    RemoveProjectData(shop.project->GetId());
    EXPECT_TRUE(shop.data().History().All().isEmpty());
    EXPECT_FALSE(LoadAnswer(shop.project->GetId(), "Form", shop.site.url("/")));
}

TEST(Submission, ADirectoryThatLeadsToTheUsersSiteGetsNoLogInThere)
{
    SubmittedShop shop;
    auto directory = shop.plainEngine("Directory");
    // Gives the directory another host name than the site. Both servers are on this machine and
    // would otherwise differ only in their ports.
    directory["RegURL"] = directory["RegURL"].toString().replace("127.0.0.1", "localhost");
    shop.setEngines({directory});
    shop.fillIn({"Directory"});
    shop.engines.set("/Directory", {.status = 302, .lines = {"Location: " + shop.site.url("/delete").toUtf8()}});
    shop.site.set("/delete", {.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}});
    // Fits the site's server and the realm that /delete names, so a login is there that could be
    // sent. chopped(1) removes the last slash.
    const platform::SavedLogin login{.server = shop.site.url().chopped(1), .realm = "Staff", .user = "ann", .password = "tea"};
    platform::saveLogin(login);
    EXPECT_EQ(shop.run().exitCode, core::Failed);
    // Removed right after the run, since a saved login would otherwise be there for later tests.
    platform::removeLogin(login);
    const auto requests = shop.site.requests();
    // Makes sure that the redirect was followed; with no request at all the next check would pass
    // without showing anything.
    EXPECT_GT(std::ranges::count(requests, "/delete", &WebRequest::path), 0);
    EXPECT_TRUE(std::ranges::all_of(requests, [](const WebRequest &request) { return request.value("Authorization").isEmpty(); }));
}

TEST(Submission, ToIndexNowTellsWhyItFails)
{
    SubmittedShop shop;
    // With no entries added, the shipped ones remain, and IndexNow's leads to the local server.
    shop.setEngines({});
    shop.fillIn({"IndexNow"});
    // The file starts with a UTF-8 byte order mark and ends with a line break. The key sent
    // further down must have neither.
    const WebAnswer key{.body = "\xEF\xBB\xBFtea-key-123\r\n"};
    // Without a usable key nothing is sent. A 403 or 500 is tried once more, which makes 2
    // requests, and the 500 fails in spite of its "Thank you". The connection that breaks after 9
    // bytes has delivered just these words, and that isn't enough either. The success stands last,
    // because a page that was received wouldn't be due for another case.
    const struct { const char *what; WebAnswer key, answer; int requests; const char *summary; } cases[] = {
        {"no key", {.status = 404, .body = "not-found-page"}, {}, 0, "404"},
        {"a page in its place", {.body = "<html>Welcome</html>"}, {}, 0, "lacks what IndexNow looks for"},
        {"wrong key", key, {.status = 403}, 2, "403"},
        {"server's error", key, {.status = 500, .body = "Thank you"}, 2, "500"},
        {"broken off", key, {.body = "Thank you very much", .breakAfter = 9}, 1, "Network error"},
        {"a firewall's page", key, {.body = "\n<html>Blocked</html>"}, 1, "lacks the engine's confirmation"},
        {"received", key, {.status = 202}, 1, "HTTP/1.1 202"},
    };
    for (const auto &c : cases) {
        shop.site.set("/indexnow.txt", c.key);
        shop.engines.set("/indexnow", c.answer);
        shop.engines.forgetRequests();
        const bool succeeds = c.answer.status == 202;
        const SubmittedShop::Run run = shop.run();
        EXPECT_EQ(run.exitCode, succeeds ? core::Fine : core::Failed) << c.what;
        // The log gives the reason of a failure only, while the stored answer has its summary in
        // either case.
        EXPECT_EQ(run.log.contains(c.summary), !succeeds) << c.what << run.log.toStdString();
        EXPECT_EQ(shop.engines.requests().size(), c.requests) << c.what;
        EXPECT_EQ(shop.data().History().ReadStatistic("IndexNow", shop.site.url("/")).Result, succeeds) << c.what;
        EXPECT_TRUE(LoadAnswer(shop.project->GetId(), "IndexNow", shop.site.url("/"))->Summary.contains(c.summary)) << c.what;
    }
    const QUrlQuery sent(QUrl(shop.engines.requests().last().path));
    EXPECT_EQ(sent.queryItemValue("url", QUrl::FullyDecoded), shop.site.url("/"));
    EXPECT_EQ(sent.queryItemValue("key"), "tea-key-123");
    EXPECT_EQ(sent.queryItemValue("keyLocation", QUrl::FullyDecoded), shop.site.url("/indexnow.txt"));

    shop.letDaysPass(28);
    EXPECT_EQ(shop.run().exitCode, core::Fine) << "its report is due on each month's first Monday";
}

TEST(Submission, KeepsNoPartOfAnAnswerOnAFullDisk)
{
    SaveAnswer(7, "IndexNow", "/", {"HTTP/1.1 200 OK"});
    {
        // Holds only inside these braces, so the answer is looked for with the limit lifted.
        // Neither the older answer nor a part of the new one may be found.
        const SmallFiles fullDisk(5);
        EXPECT_THROW(SaveAnswer(7, "IndexNow", "/", {"HTTP/1.1 403 Forbidden"}), Exception);
    }
    EXPECT_FALSE(LoadAnswer(7, "IndexNow", "/"));
}

TEST(Submission, ReadsEachLivePageOnce)
{
    SubmittedShop shop;
    SubmittedShop::Entry first = shop.plainEngine("A"), second = shop.plainEngine("B");
    first["RegMask"] = second["RegMask"] = R"(?t="Title"&d="Description")";
    shop.setEngines({first, second});
    // "Gone" is chosen but isn't in the table, which is why the run ends with remarks though both
    // others succeed.
    shop.fillIn({"A", "B", "Gone"}, 1);
    // The byte D7 is "Ч" in windows-1251 and is sent as %D0%A7. The first description has a ">"
    // inside its quotes and its name after the content; the empty one that follows mustn't replace
    // it.
    shop.site.set("/p0", {.lines = {"Content-Type: text/html; charset=windows-1251"},
                          .body = "<title>\xD7&amp;</title><meta content='x > y' name=Description><meta name=description content=''>"});
    EXPECT_EQ(shop.run().exitCode, core::WithRemarks); // for the third
    // One request serves two engines, so what was read for the first is used again for the second.
    EXPECT_EQ(shop.site.requests().size(), 1);
    ASSERT_EQ(shop.engines.requests().size(), 2);
    // mid(2) leaves out "/A", the engine's own path.
    EXPECT_EQ(shop.engines.requests().first().path.mid(2), "?t=%D0%A7%26&d=x%20%3E%20y");
}

TEST(Submission, KeepsToTheRules)
{
    SubmittedShop shop;
    shop.setEngines({shop.plainEngine("A", "3,0,2,0,0,0,0,0,0"), shop.plainEngine("Free", "1,0,0,0,0,0,0,0,0")});
    shop.fillIn({"A"}, 5);
    const TEngineData engines;
    const auto ready = [&](const char *name) { return shop.data().GetEngineSubmitState(*engines.Find(name)).Ready.size(); };
    EXPECT_EQ(ready("Free"), 5);
    // The steps add up to 0, 0.5, 0.999, 1.998 and 2.798 days. Three pages go at first and the
    // other two at 0.999. At 1.998 the first three are due again, and at 2.798 the two, which were
    // sent 1.799 days before.
    for (const auto &[days, expected] : {std::pair{0.0, 3}, {0.5, 0}, {0.499, 2}, {0.999, 3}, {0.8, 2}}) { // as a daily task finds them, also after a late start
        shop.letDaysPass(days);
        shop.engines.forgetRequests();
        EXPECT_EQ(ready("A"), expected) << days;
        shop.run();
        EXPECT_EQ(shop.engines.requests().size(), expected) << days;
    }
    // Puts the records into the future. They mustn't hold the pages back until that date comes
    // round.
    shop.letDaysPass(-400);
    EXPECT_EQ(ready("A"), 3) << "the clock was ahead";
    shop.letDaysPass(400);
    // The user's 9 is more than the engine's rules allow, and the number ready stays 3.
    shop.data().WriteEngineSetting({"A"}, {.MaxVal = 9});
    shop.letDaysPass(1);
    EXPECT_EQ(ready("A"), 3);
    // Now the home page alone counts, whatever pages are listed.
    shop.data().WriteSiteSetting([](TSiteSettings &settings) { settings.OnlyMain = true; });
    EXPECT_EQ(ready("A"), 1);
}

TEST(Submission, ReachesEachPageInTheEnd)
{
    SubmittedShop shop;
    shop.setEngines({shop.plainEngine("A", "1,0,2,0,0,0,0,0,0")});
    shop.fillIn({"A"}, 4);
    // With these rules a page is due again after two days, so from the third run on old pages
    // compete with new ones. Four different pages in the history show that those never sent go
    // first.
    for (int day = 0; day < 4; ++day) {
        shop.run();
        shop.letDaysPass(1);
    }
    EXPECT_EQ(shop.data().History().All()["A"].size(), 4);
}

TEST(Submission, EndsWhereTheNetworkLetsNobodyOut)
{
    SubmittedShop shop;
    shop.setEngines({shop.plainEngine("A"), shop.plainEngine("B")});
    shop.fillIn({"A", "B"}, 20);
    // A bare line break is no HTTP answer, so each request to this engine fails.
    shop.engines.set("/A", {.raw = "\r\n"});
    const SubmittedShop::Run run = shop.run();
    EXPECT_EQ(run.exitCode, core::FailedOrCancelled);
    EXPECT_TRUE(run.log.contains("left for later: ") && !run.isQuiet) << run.log.toStdString();
    const auto history = shop.data().History().All();
    // The run gives up on A long before its 20 pages are through, and B still gets all of its own.
    EXPECT_LT(history["A"].size(), 10) << "each may take a minute";
    EXPECT_EQ(history["B"].size(), 20);
}

TEST(Submission, EndsWhenTheNetworkFallsSilentMeanwhile)
{
    SubmittedShop shop;
    shop.setEngines({shop.plainEngine("A")});
    shop.fillIn({"A"}, 30);
    // Once more than five requests have come in, an answer takes 30 seconds, far beyond the
    // time-out of 1 set below.
    shop.engines.serve("/A", [&](const WebRequest &) { return WebAnswer{.body = "Thank", .delay = shop.engines.requests().size() > 5 ? 30s : 0s}; });
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Timeout", 1);
    EXPECT_EQ(shop.run().exitCode, core::WithRemarks);
    // The setting outlives the shop, so it is removed before the checks.
    platform::Registry::removeValue(zqBase::RegDefaultProfileKey(), "Timeout");
    EXPECT_LT(shop.engines.requests().size(), 20) << "each takes its time-out";
}

TEST(Submission, EndsWhereTheEngineTakesNoMore)
{
    // Each status gets a new shop, so no page counts as sent from the round before.
    for (const int status : {403, 422, 429, 503}) {
        SubmittedShop shop;
        shop.setEngines({shop.plainEngine("A")});
        shop.fillIn({"A"}, 30);
        // The first requests succeed, so the run has results when the refusals begin. It must then
        // stop asking before the 30 pages are through.
        shop.engines.serve("/A", [&](const WebRequest &) { return WebAnswer{.status = shop.engines.requests().size() > 10 ? status : 200, .body = "Thank"}; });
        const SubmittedShop::Run run = shop.run();
        EXPECT_EQ(run.exitCode, core::WithRemarks) << "its report is due: some pages have arrived";
        EXPECT_TRUE(run.log.contains(QRegularExpression(QString("left for later: \\d+<br>The server answered: %1").arg(status)))) << run.log.toStdString();
        EXPECT_LT(shop.engines.requests().size(), 30) << status;
    }
}

TEST(Submission, StopsInTheMiddleAndGoesOnLater)
{
    SubmittedShop shop;
    shop.setEngines({shop.plainEngine("A")});
    shop.fillIn({"A"}, 8);
    // Only the address ending in "0", that of /p0, is answered at once; the others would take ten
    // minutes.
    shop.engines.serve("/A", [](const WebRequest &request) { return WebAnswer{.body = "Thank", .delay = request.path.endsWith('0') ? 0s : 600s}; });
    const SubmittedShop::Run stopped = shop.run([&](core::ITask &task) {
        // Five requests are /p0 and four that are still waiting, so the stop comes with work under
        // way.
        EXPECT_TRUE(QTest::qWaitFor([&] { return shop.engines.requests().size() == 5; }, 30'000));
        task.Stop();
    });
    EXPECT_EQ(stopped.exitCode, core::FailedOrCancelled);
    // Just /p0 is recorded. The requests that were broken off leave nothing, so their pages are
    // still due.
    EXPECT_EQ(shop.data().History().All()["A"].size(), 1);

    // Called for what it does to the server: /A answers promptly again. The run below then sends
    // the 7 of 8 pages that are left.
    shop.plainEngine("A");
    shop.engines.forgetRequests();
    EXPECT_EQ(shop.run().exitCode, core::Fine);
    EXPECT_EQ(shop.engines.requests().size(), 7);
}

TEST(Submission, VisitsTheHomePageAsAPersonWould)
{
    SubmittedShop shop;
    SubmittedShop::Entry engine = shop.plainEngine("A");
    engine["MainURL"] = shop.engines.url("/home");
    shop.setEngines({engine});
    shop.fillIn({"A"}, 3);
    // Written after the shop is built, because its constructor switches the emulation off.
    JXSECmn::THumanEmulation{JXSECmn::THumanEmulation::Custom, true, true, 0, 0}.Write();
    shop.run();
    QByteArray paths;
    // Two characters tell the requests apart, "/h" for the home page and "/A" for a submission.
    // The home page is asked for before each of the three pages.
    for (const WebRequest &request : shop.engines.requests())
        paths += request.path.left(2);
    EXPECT_EQ(paths, "/h/A/h/A/h/A");
}

class ScheduledSubmission : public Scheduling
{
protected:
    // GoogleTest calls this before it creates the fixture, so the storage is ready earlier than
    // the shop in the test's body could make it.
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
};

TEST_F(ScheduledSubmission, MailsItsReport)
{
    SubmittedShop shop;
    MailServer post;
    shop.setEngines({shop.plainEngine("A")});
    const Job job = m_jobs->NewTaskDefinition(core::PluginManager()->ByName("Submission"), shop.project);
    const auto validation = query<core::ITaskValidation>(job->Task());
    EXPECT_FALSE(validation->IsValid());
    EXPECT_EQ(validation->GetInvalidationMessage(), SENotSelected());
    shop.fillIn({"A"}, 2);
    // The same object now says yes, since IsValid reads the settings anew at each call.
    EXPECT_TRUE(validation->IsValid());
    shop.data().History().SaveComment("A", shop.site.url("/later"), "not yet");
    // The address is stored in its escaped form, and the mail must show it readably as
    // "/grüner-tee".
    shop.data().History().SaveStatistic({{"A", shop.site.url("/gr%C3%BCner-tee"), true, 1}});

    m_jobs->Add(job);
    Timetabstub::WriteJobMail(job->JobId(), {true, "client@a.test", {}, {}, "Submitted", {}, Timetabstub::HowToSend::Embedded, addAccount(post.port())});
    m_scheduler->RunNow(job, true);
    EXPECT_TRUE(QTest::qWaitFor([&] { return m_scheduler->State() == Timetabstub::IScheduler::OffIdle; }, 60'000));
    ASSERT_EQ(post.mails().size(), 1) << rows("SELECT ERROR_MESSAGE FROM JOBHISTORY").join('|').toStdString();
    // Takes what stands between the first base64 header's blank line and the next boundary.
    // Decoding skips the line breaks within it.
    const QByteArray text = QByteArray::fromBase64(QString(post.mails()[0].text).section("base64\r\n\r\n", 1).section("\r\n--", 0, 0).toLatin1());
    for (const QByteArray &part : {"Submission Report"_qba, "- successful"_qba, shop.site.url("/p1").toUtf8(), "/grüner-tee"_qba, ">OK<"_qba})
        EXPECT_TRUE(text.contains(part)) << part.toStdString();
    EXPECT_FALSE(text.contains("/later")) << "it has a note, but was never sent";
}

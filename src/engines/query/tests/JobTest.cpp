/*
 * Runs search jobs from start to finish against small web servers on this machine and checks what
 * reaches the tool that started them. Engines writes the rules of its test engines into the SEKB
 * database and plays their sites; phrases makes the order for a job; Tool starts the job, checks
 * the pages as they come and waits for the end. Tests then compare pages, states and messages with
 * the requests the servers counted. The databases and the page cache outlive a single test, so
 * phrases have to be new and changed rules or settings have to be put back.
 */
#include "JXSEJob/PageCache.h"
#include "JXSEJobCmn/Job.h"
#include "TlsServer.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "platform/database/Database.h"
#include "platform/network/Connection.h"
#include "platform/network/Logins.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"
#include "print.h"
#include <QFile>
#include <QRandomGenerator>
#include <QUrlQuery>
#include <gmock/gmock.h>
#include <set>

using namespace JXSEJobCmn;
using namespace std::chrono_literals;

namespace {

// Plain, Paged and Refusing need the ids -90003 to -90001, because answer() turns them into the
// indexes 3 to 1 of m_running. The other ids never get there: SameServer's requests reach the
// handler of Refusing, and the rest have no server in Engines.
enum Engine { Plain = -90003, Paged = -90002, Refusing = -90001, SameServer = -90007, Unreachable = -90004, Unknown = -90006, Unshown = -90008, Forged = -90009 };

// Three engines that live for one test, each with results that name phrase and page.
class Engines
{
public:
    // Sets up the handlers first, then stores the rules that carry the servers' addresses, so a
    // job must not start before an Engines exists. securePort matters to Forged alone.
    explicit Engines(int securePort = 1)
    {
        m_plain.serve("/plain", [this](const WebRequest &request) { return answer(Plain, request); });
        m_paged.serve("/paged", [this](const WebRequest &request) { return answer(Paged, request); });
        m_refusing.serve("/refusing", [this](const WebRequest &request) {
            // The count falls with each request, also after it has passed zero, so refuseAfter(61)
            // means 61 answers and then refusals until it is called again.
            if (m_answersLeft-- > 0)
                return answer(Refusing, request);
            // The text matches the "refused" rule in common, which is how the job can tell this
            // page from one without results.
            return WebAnswer{.body = "<h1>Are you a robot?</h1>"};
        });
        platform::Database knowledge = platform::openDatabase("SEKB");
        // Shared by the engines below. "result n" finds the two links that answer() writes and
        // "result a" its advertisement. "offtopic = 2" is the limit that the test with the green
        // phrases relies on.
        const QString common = "size = 2\nofftopic = 2\nresult n = <a href=\"(?<url>[^\"]+)\">(?<title>.*?)</a>\nresult a = <b id=\"(?<url>[^\"]+)\">(?<title>.*?)</b>\n"
                               "nothing = No results\nhidden = ^/goto\nrefused = Are you a robot\npause = 0\n";
        // The differences matter to the tests: Plain counts pages in its address and takes a
        // place, Paged goes on by a link in the page, and SameServer is a second engine at the
        // address of Refusing.
        const std::pair<int, QString> rules[] = {
            {Plain, "url = " + m_plain.url("/plain?q={phrase}&p={page}&near={location}") + "\nlocated = near {location}\ntotal = About (\\d+)"},
            {Paged, "url = " + m_paged.url("/paged?q={phrase}&p=1") + "\ntarget = [?&]to=([^&]+)\nnext = <i title=\"(?<url>[^\"]+)\""},
            {Refusing, "url = " + m_refusing.url("/refusing?q={phrase}&p={page}")},
            {SameServer, "url = " + m_refusing.url("/refusing?q={phrase}&p={page}&edition=2")},
            {Unreachable, "url = http://127.0.0.1:1/?q={phrase}"},
            {Unshown, "url = http://127.0.0.1:2/?q={phrase}\nrender = <a"},
            {Forged, QString("url = https://localhost:%1/?q={phrase}\nrender = <a").arg(securePort)}};
        // UPDATE OR INSERT also sets back what an earlier test did to the rules of these engines,
        // so tests may change them without cleaning up.
        for (const auto &[engine, rule] : rules) {
            // Both tools get the same rules. The first is what phrases() orders for; the second is
            // for tests about the number of pages an engine reports.
            for (const int tool : {-1659, -1662})
                execute(knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (:SE, :TOOL, -1, :RULES)",
                        {{"SE", engine}, {"TOOL", tool}, {"RULES", QString(common + rule)}});
            execute(knowledge, "UPDATE OR INSERT INTO SE (ID) VALUES (:SE)", {{"SE", engine}});
            execute(knowledge, "UPDATE OR INSERT INTO DESCRIPTION_NAME VALUES (:SE, :NAME)", {{"SE", engine}, {"NAME", QString("Engine %1").arg(engine)}});
        }
    }

    // Makes the pages kept so far look a day older, so that the next run has to ask the servers
    // again instead of being answered from the cache.
    void passDay()
    {
        m_cache->trim(1'000'000'000); // writes what waits
        platform::Database pages = platform::openDatabase("SECACHE");
        // Taking 1 from a timestamp moves it back by one day in this SQL dialect. Pages that were
        // still waiting to be written would miss this, hence the trim before it.
        platform::execute(pages, "UPDATE PAGES SET LOADED = LOADED - 1");
    }
    void refuseAfter(int answers) { m_answersLeft = answers; }
    int refusingRequests() const { return int(m_refusing.requests().size()); }
    int requests() const { return int(m_plain.requests().size() + m_paged.requests().size()) + refusingRequests(); }
    int mostAtOnce() const { return m_mostAtOnce; } // for any of them

    // Gets the first word on a request: what it returns is sent, and nullopt leaves the ordinary
    // answer. Refusing asks it only while it has answers left. It runs inside a server's handler,
    // so set it while no job is running.
    std::function<std::optional<WebAnswer>(const QString &phrase, int page)> special;

private:
    WebAnswer answer(Engine engine, const WebRequest &request)
    {
        // One counter for each engine, so three engines working side by side still give 1 in
        // mostAtOnce(), while two requests to the same one give 2. Refusing is -90001 and so uses
        // index 1.
        std::atomic<int> &running = m_running[-90000 - engine];
        m_mostAtOnce = std::max(m_mostAtOnce.load(), ++running);
        // Lowers the counter on each way out, also when special answers or throws.
        const auto left = qScopeGuard([&] { --running; });
        const QUrlQuery query(QString::fromUtf8(request.path).section('?', 1));
        const auto value = [&](const char *name) { return query.queryItemValue(name, QUrl::FullyDecoded); };
        if (special) {
            if (const auto other = special(value("q"), value("p").toInt()))
                return *other;
        }
        const QString place = "http://" + value("q") + ".test/" + value("p") + '/';
        // Paged wraps its links in a redirect, which its "target" rule has to undo before the
        // addresses match. "Nowhere" is the place this site doesn't know: the page then says "near
        // home" and the "located" rule finds no match.
        const QString before = engine == Paged ? "/go?a=1&amp;to=" : "", near = value("near");
        QString page = "<p>near " + (near == "Nowhere" ? "home" : near) + "</p><b id=\"http://ad.test/\">Buy</b>";
        for (const char *result : {"a", "b"})
            page += "<a href=\"" + before + place + result + "\">" + value("q") + "</a>";
        // Paged's rule asks for p=1 whatever the page, so later pages can be reached only through
        // this link. Page 1 points to p=2, page 2 to p=3, and so on without an end.
        if (engine == Paged)
            page += QString("<i title=\"/paged?q=%1&amp;p=%2\">").arg(value("q")).arg(value("p").toInt() + 1);
        return {.lines = {"Content-Type: text/html; charset=utf-8"}, .body = page.toUtf8()};
    }

    // Members are destroyed in reverse order, so the servers below go first and their handlers
    // don't outlive the counters or the cache.
    const std::shared_ptr<JXSEJob::PageCache> m_cache = JXSEJob::PageCache::open(); // stays open between the runs of a test
    std::atomic<int> m_running[4]{}, m_mostAtOnce = 0, m_answersLeft = 1'000'000;
    WebServer m_plain, m_paged, m_refusing;
};

// Orders three pages of natural results for each phrase and engine, so a count of 50 with the
// three usual engines makes 150 tasks and 450 pages. With a count of 0 the caller fills in the
// phrases.
TSEWorkStartData phrases(int count, const QList<int> &engines = {Plain, Paged, Refusing})
{
    // Counts on through the whole program: after phrases(3) gave tea1 to tea3, the next call
    // begins with tea4. Starting again at tea1 would let pages kept by another test answer, and
    // the request counts would be wrong.
    static int used = 0; // the cache knows no phrase yet
    TSEWorkStartData start;
    start.ToolId = -1659;
    start.SeIds = engines;
    start.Pages = 3;
    start.NaturalOnly = true;
    for (int i = 0; i < count; ++i)
        start.Phrases += QString("tea%1").arg(++used);
    return start;
}

// A tool that expects every page once and in order.
class Tool
{
public:
    Tool()
    {
        job.OnStart = [this](qintptr) { ++starts; };
        job.OnShowMsg = [this](qintptr, const QString &text) { messages += text; };
        job.OnReceivePage = [this](qintptr, int task, const TSEWorkProgressRecord &progress, const TSEDataRecord &page, bool &) {
            const TSEWorkProgressDetailRecord &detail = progress.Details[task];
            // The task number is an index into Details. The page carries the same ids itself, and
            // both have to agree.
            EXPECT_EQ(std::tuple(detail.SeId, detail.PhraseIndex, detail.LocationIndex), std::tuple(page.SeId, page.PhraseIndex, page.LocationIndex));
            // The count begins at 0 and pages at 1, so a page that is skipped, repeated or out of
            // order fails here. It is kept between runs of the same Tool: after page 1 in the
            // first run, a rescan has to go on with page 2.
            EXPECT_EQ(page.Page, ++pages[task]) << page.SeId;
            const QString address = QString("http://%1.test/%2/").arg(progress.Phrases[page.PhraseIndex]).arg(page.Page);
            // Leaves the handler if it fails, so the two lines below can't read past the end; such
            // a page isn't counted in arrived either.
            ASSERT_EQ(page.Results.size(), 2);
            EXPECT_EQ(page.Results[0].Url, address + 'a');
            EXPECT_EQ(page.Results[1].Url, address + 'b');
            EXPECT_FALSE(isOver);
            ++arrived;
        };
        job.OnProgress = [this](qintptr, int, const TSEWorkProgressRecord &) { EXPECT_FALSE(isOver); };
        job.OnTimeProgress = [this](qintptr, const TSEWorkProgressRecord &) { EXPECT_FALSE(isOver); };
        job.OnFinish = [this](qintptr) {
            // Set before the event, so that whoever is woken by it already sees isOver, and a page
            // that comes after the end is noticed.
            isOver = true;
            finished.set();
        };
    }

    // Runs a job to its end and returns its final progress. A job that hangs fails the test after
    // 60 seconds instead of blocking it for good.
    TSEWorkProgressRecord run(const TSEWorkStartData &start)
    {
        begin(start);
        EXPECT_TRUE(waitFor(finished, 60s));
        return job.GetJXSEJobInterface()->ReadProgress();
    }
    // The event is reset before the start, or run() would return at once on the signal of the
    // previous job. isOver is cleared before Resume, because the handlers fail the test when they
    // find it set.
    void begin(const TSEWorkStartData &start)
    {
        finished.reset();
        job.Start(start, true);
        isOver = false;
        job.Resume();
    }
    // Waits for this many further pages, counted from now. It also returns when the job ends,
    // since a job that is over would never bring the rest.
    void waitForPages(int count) const
    {
        for (const int enough = arrived + count; arrived < enough && !isOver;)
            std::this_thread::sleep_for(100us);
    }
    // Gives the tasks in the form that Retry takes. It relies on the order of the states: with
    // tsFailed only failed tasks are listed, with the default also those that a stop left waiting.
    // An empty list in Retry means the whole order, not nothing.
    QList<TSEWordSearch> open(TSETaskState least = tsWaiting) const // tasks that aren't done
    {
        QList<TSEWordSearch> tasks;
        for (const auto &task : job.GetJXSEJobInterface()->ReadProgress().Details) {
            if (task.State != tsDone && task.State >= least)
                tasks += {task.SeId, task.PhraseIndex, task.LocationIndex};
        }
        return tasks;
    }
    QMap<int, int> pages; // that came, by task
    QStringList messages;
    int starts = 0;
    // Atomic, as is isOver, because the test polls them while handlers change them.
    std::atomic<int> arrived = 0;
    std::atomic<bool> isOver = true;
    platform::Event finished{platform::Event::Manual};
    // Declared last and so destroyed first, while the fields that its handlers write to still
    // exist.
    TJXSEJobCmp job;
};

} // namespace

TEST(Job, DeliversEveryPageOnceAndInOrder)
{
    Engines engines;
    // Plain and Paged give 300 pages. Refusing gives 61, which is three pages for 20 phrases and
    // one for the next, so 361 arrive, and the refused request is its 62nd.
    engines.refuseAfter(61);
    TSEWorkStartData start = phrases(50);
    Tool tool;
    TSEWorkProgressRecord progress = tool.run(start);
    EXPECT_EQ(tool.messages, QStringList());
    EXPECT_EQ(progress.Tasks, 150);
    EXPECT_EQ(progress.TasksDone, 150);
    EXPECT_EQ(progress.Steps, 450);
    EXPECT_EQ(progress.StepsDone, 361);
    EXPECT_EQ(progress.SeNames.value(progress.Details[0].SeIndex), "Engine -90003");
    EXPECT_EQ(tool.arrived, 361);
    EXPECT_EQ(engines.refusingRequests(), 62) << "asked again after it had refused";
    EXPECT_EQ(engines.mostAtOnce(), 1);

    // The rescan goes on with the page that was refused.
    start.Retry = tool.open(tsFailed);
    // Of the 50 phrases 20 were complete, which leaves 30, one of them with its first page already
    // delivered.
    EXPECT_EQ(start.Retry.size(), 30);
    engines.refuseAfter(1000);
    progress = tool.run(start);
    EXPECT_EQ(progress.StepsDone, 450);
    EXPECT_EQ(progress.Percent, 100);
    EXPECT_EQ(tool.arrived, 450);
    EXPECT_EQ(tool.open().size(), 0);
    // The 361 answers, the one refusal and the 89 pages still open make 451: nothing that had
    // arrived was asked for twice.
    EXPECT_EQ(engines.requests(), 451);

    // Another tool of the same evening.
    start.Retry.clear();
    // A new Tool expects page 1 again for each task, and all 450 pages have to come from the cache
    // without another request.
    Tool second;
    progress = second.run(start);
    EXPECT_EQ(second.arrived, 450);
    EXPECT_EQ(engines.requests(), 451);
    EXPECT_EQ(progress.BytesInternet, 0);
    EXPECT_GT(progress.BytesCache, 0);
}

TEST(Job, LeavesAServerThatRefusesAlone)
{
    Engines engines;
    engines.refuseAfter(4);
    Tool tool;
    // The two engines share a server. Four pages are answered and the fifth request is refused;
    // after that neither engine may ask again, and they must not have asked at the same time
    // before.
    tool.run(phrases(3, {Refusing, SameServer}));
    EXPECT_EQ(tool.arrived, 4);
    EXPECT_EQ(engines.requests(), 5) << "asked for another country's edition after it had refused";
    EXPECT_EQ(engines.mostAtOnce(), 1);

    // An answer without even a status line. Five requests were made before, so 8 means that the
    // job gave up after three more, although nine phrases were waiting; all nine count as failed.
    engines.special = [](const QString &, int) { return WebAnswer{.raw = "\r\n"}; };
    tool.run(phrases(9, {Plain}));
    EXPECT_EQ(engines.requests(), 8) << "in a network that lets nobody out, each phrase may take minutes";
    EXPECT_EQ(tool.open(tsFailed).size(), 9);
}

TEST(Job, AsksInTheEndAlsoWhatARefusalKeptBack)
{
    Engines engines;
    const TSEWorkStartData start = phrases(4, {Refusing});
    // Six answers are enough for two of the four phrases. The first run completes 0 and 1, so 2 is
    // the first to fail; the next begins with the two kept back, so 0 fails; the third is like the
    // first again.
    for (const int firstLeft : {2, 0, 2}) {
        engines.refuseAfter(6);
        Tool tool;
        tool.run(start);
        EXPECT_EQ(tool.arrived, 6);
        EXPECT_EQ(tool.open(tsFailed).first().PhraseIndex, firstLeft);
        // Without this the next run would get the finished phrases from the cache and spend its
        // six answers on the others.
        engines.passDay();
    }
}

TEST(Job, AsksAgainLastWhatWasRefused)
{
    Engines engines;
    TSEWorkStartData start = phrases(3, {Plain});
    // Refuses page 2 of the first phrase each time and answers the rest. Asked first, that phrase
    // takes the other two down with it; asked last in the rescan, it fails alone. Hence 3 and then
    // 1.
    engines.special = [refused = start.Phrases[0]](const QString &phrase, int page) -> std::optional<WebAnswer> {
        return phrase == refused && page == 2 ? std::optional(WebAnswer{.body = "<h1>Are you a robot?</h1>"}) : std::nullopt;
    };
    Tool tool;
    tool.run(start);
    start.Retry = tool.open(tsFailed);
    EXPECT_EQ(start.Retry.size(), 3);
    tool.run(start);
    start.Retry = tool.open(tsFailed);
    EXPECT_EQ(start.Retry.size(), 1);
    tool.begin(start);
    // Stopped right after the start, the task may not have been asked at all, yet it has to keep
    // the reason from the run before.
    tool.job.Stop(true);
    EXPECT_NE(tool.job.GetJXSEJobInterface()->ReadProgress().Details[0].ErrorMessage, "") << "it is as missing as before";
}

TEST(Job, GoesOnAfterStopsAndPauses)
{
    Engines engines;
    TSEWorkStartData start = phrases(12);
    Tool tool;
    int stops = 0;
    // 12 phrases, three engines and three pages make 108. Each round starts with what the last one
    // left open and is stopped at a random moment; the limit of 1000 keeps a job that makes no
    // progress from looping for ever.
    for (; tool.arrived < 108 && stops < 1000; ++stops) {
        tool.begin(start);
        const auto moment = [] { std::this_thread::sleep_for(std::chrono::microseconds(QRandomGenerator::global()->bounded(2'000))); };
        tool.waitForPages(QRandomGenerator::global()->bounded(15));
        moment();
        tool.job.Suspend();
        moment();
        tool.job.Resume();
        tool.waitForPages(QRandomGenerator::global()->bounded(15));
        moment();
        // Has to return only after OnFinish, since the next lines expect isOver and an idle job,
        // and the next round starts one again.
        tool.job.Stop(true);
        EXPECT_TRUE(tool.isOver);
        EXPECT_EQ(tool.job.GetCurrentStatus(), jsIdle);
        start.Retry = tool.open();
    }
    EXPECT_EQ(tool.arrived, 108);
    EXPECT_EQ(tool.starts, stops);
    EXPECT_EQ(engines.mostAtOnce(), 1);
    EXPECT_EQ(start.Retry.size(), 0);
}

TEST(Job, TellsWhyAPageIsMissing)
{
    TlsServer secure;
    Engines engines(secure.serve({"-www"}));
    // Picks the trouble by the phrase, so one set of engines serves all cases. Phrases without an
    // entry get an ordinary page and fail later, in the handler or for want of a total.
    engines.special = [](const QString &phrase, int) -> std::optional<WebAnswer> {
        if (phrase == "failing")
            return WebAnswer{.status = 500, .body = "Sorry"};
        if (phrase == "strange")
            return WebAnswer{.body = "<p>A new layout</p>"};
        if (phrase == "veiled")
            return WebAnswer{.body = "<a href=\"/goto?x\">A</a>"};
        if (phrase == "many")
            return WebAnswer{.status = 429};
        if (phrase == "cancelled") { // by the user, in the list of jobs
            core::manager<core::IJobManager>("jobqueue")->Cancel(0);
            // The delay leaves the job waiting for this answer when the cancellation reaches it.
            return WebAnswer{.delay = 1s};
        }
        return {};
    };
    const struct
    {
        Engine engine;
        const char *phrase;
        int code;
        const char *message, *detail;
        int tool = -1659;
    } cases[] = {
        {Plain, "failing", 500, "500", "Sorry"},
        {Plain, "strange", 200, "wasn't understood", "A new layout"},
        {Plain, "veiled", 200, "hides the addresses", "goto"},
        {Plain, "many", 429, "refuses", "Proxy: none"},
        {Plain, "cancelled", 10053, "called off", ""},
        {Plain, "uncounted", 200, "how many pages", "", -1662},
        {Plain, "The disk is full", 200, "The disk is full", ""},
        {Plain, "", 200, "", ""},
        {Unreachable, "tea", 10061, "", "127.0.0.1:1"},
        {Unshown, "tea", 10061, "can't be shown: net::ERR_", "127.0.0.1:2"},
        {Forged, "tea", 1002, "Chromium needs its certificate", ""},
        {Unknown, "tea", 200, "doesn't answer such queries", ""},
    };
    for (const auto &c : cases) {
        Tool tool;
        // A page that does get through still makes its task fail, with the phrase as the message.
        // That is the point of "The disk is full": an error in the tool's own handler is reported
        // with the task.
        tool.job.OnReceivePage = [&](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &, bool &) { throw Exception(c.phrase); };
        TSEWorkStartData start = phrases(0, {c.engine});
        start.ToolId = c.tool;
        start.Phrases = {c.phrase};
        // value(0) gives an empty record when there are no details, so such a case fails in the
        // checks instead of reading past the end.
        const auto task = tool.run(start).Details.value(0);
        EXPECT_EQ(task.State, tsFailed) << c.phrase;
        EXPECT_EQ(task.ErrorCode, c.code) << c.phrase;
        EXPECT_THAT(task.ErrorMessage.toStdString(), testing::HasSubstr(c.message));
        EXPECT_THAT(task.ErrorDetail.toStdString(), testing::HasSubstr(c.detail));
    }
}

TEST(Job, ShowsPagesThroughAProxyThatWantsALogIn)
{
    Engines engines;
    WebServer proxy;
    int refusals = 0;
    // A proxy is asked with the full address, so the server is registered under that instead of a
    // path. No host of that name is needed.
    proxy.serve("http://shown.test/", [&](const WebRequest &request) {
        const QByteArray login = request.value("Proxy-Authorization");
        if (login == "Basic " + QByteArray("me:a:b").toBase64())
            return WebAnswer{.lines = {"Content-Type: text/html"}, .body = "<a href=\"http://a.test/\">A</a>"};
        // Counts wrong logins only. A browser may first ask without one to learn that a login is
        // wanted, and that does no harm to an account.
        refusals += !login.isEmpty();
        return WebAnswer{.status = 407, .lines = {"Proxy-Authenticate: Basic realm=\"P\""}};
    });
    platform::Database knowledge = platform::openDatabase("SEKB");
    // Points Unshown at the host behind the proxy, with a "render" rule so that a browser fetches
    // the page. The next Engines writes the usual rules back.
    execute(knowledge, "UPDATE SE_QUERY SET RULES = :RULES WHERE SE_ID = :SE",
            {{"SE", Unshown}, {"RULES", "url = http://shown.test/\nrender = <a\nresult n = <a href=\"(?<url>[^\"]+)\">(?<title>.*?)</a>\npause = 0"}});
    const QString profile = "Software\\Sorvane\\Profiles\\default";
    platform::Registry::setValue(profile, "Proxy_Mode", 2);
    const platform::SavedLogin login{.server = "127.0.0.1", .user = "me", .password = "a:b"};
    // Returns "shown" or the message of the failed task. Each call takes a new phrase, so a page
    // kept from an earlier call can't hide a failure.
    const auto run = [&](const QString &setting) {
        platform::Registry::setValue(profile, "HTTP_Proxy", setting);
        Tool tool;
        tool.job.OnReceivePage = [](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &, bool &) {};
        TSEWorkStartData start = phrases(1, {Unshown});
        start.Pages = 1;
        const auto task = tool.run(start).Details.value(0);
        return task.State == tsDone ? QString("shown") : task.ErrorMessage;
    };
    EXPECT_THAT(run(proxy.address()).toStdString(), testing::HasSubstr("The proxy server asks for a user name and password."));
    EXPECT_NE(run("me:old@" + proxy.address()), "shown");
    // Together with the run above this makes three refusals of the same login. The next run must
    // fail without sending it, which is why the proxy still counts one.
    for (int i = 0; i < 2; ++i) // by other requests; a browser takes its time to start
        platform::tellProxyAnswer("http://" + proxy.address(), {.user = "me", .password = "old"}, "other.test", platform::ProxyAnswer::Refused);
    EXPECT_NE(run("me:old@" + proxy.address()), "shown");
    EXPECT_EQ(refusals, 1) << "a fourth might lock the account";
    // The colon of the password is written as %3A in the setting, since a plain one separates user
    // and password; it has to be decoded before it is sent.
    EXPECT_EQ(run("me:a%3Ab@" + proxy.address()), "shown");
    platform::saveLogin(login);
    EXPECT_EQ(run(proxy.address()), "shown");
    // The login and the settings are shared with the tests that follow, whose requests would
    // otherwise go through a proxy that is gone.
    platform::removeLogin(login);
    platform::Registry::removeValue(profile, "Proxy_Mode");
    platform::Registry::removeValue(profile, "HTTP_Proxy");
}

TEST(Job, TellsWhatIsWrongWithTheQuestion)
{
    TSEWorkStartData nobody = phrases(1, {}), noPages = phrases(1);
    noPages.Pages = 0;
    for (const auto &[start, message] : {std::pair(nobody, "No search engines specified."),
                                         std::pair(noPages, "Invalid number of search engine results pages to scan: 0.")}) {
        // Even an order that can't be carried out has to start once, give one message and finish;
        // otherwise run() would wait out its 60 seconds.
        Tool tool;
        tool.run(start);
        EXPECT_EQ(tool.messages, QStringList(message));
        EXPECT_EQ(tool.starts, 1);
    }
}

TEST(Job, StopsAtTheDepth)
{
    Engines engines;
    // When results are counted, the last page is cut: 7 with advertisements come as 3, 3 and 1.
    // With natural results only, the advertisement is left out and 4 come as 2 and 2. No number at
    // all still brings one page.
    const struct
    {
        const char *what;
        bool byPages, naturalOnly;
        int pages, results;
        QList<int> expected; // results of each page; each has an advertisement and two others
    } cases[] = {
        {"pages", true, false, 2, 0, {3, 3}},
        {"results", false, false, 0, 7, {3, 3, 1}},
        {"natural results", false, true, 0, 4, {2, 2}},
        {"no number", false, true, 0, 0, {2}},
    };
    for (const auto &c : cases) {
        QList<int> sizes;
        Tool tool;
        tool.job.OnReceivePage = [&](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &) { sizes += int(page.Results.size()); };
        TSEWorkStartData start = phrases(1, {Paged});
        start.ByPages = c.byPages;
        start.NaturalOnly = c.naturalOnly;
        start.Pages = c.pages;
        start.Results = c.results;
        tool.run(start);
        EXPECT_EQ(sizes, c.expected) << c.what;
    }
}

TEST(Job, ExpectsAsManyPagesAsTheOthersHad)
{
    const Engines engines;
    Tool tool;
    std::chrono::seconds longest{};
    // Ends each task after its first page, although a million are allowed. An estimate made from
    // the limit would run far beyond the minute checked below, so it has to follow the pages that
    // finished tasks really had.
    tool.job.OnReceivePage = [](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &, bool &stop) { stop = true; };
    tool.job.OnTimeProgress = [&](qintptr, const TSEWorkProgressRecord &progress) { longest = std::max(longest, progress.TimeLeft); };
    TSEWorkStartData start = phrases(20, {Plain});
    start.Pages = 1'000'000;
    tool.run(start);
    EXPECT_GT(longest, 0s);
    EXPECT_LT(longest, 1min);
}

TEST(Job, LetsTheToolChangeOrSkipRequests)
{
    const Engines engines;
    WebServer other;
    other.set("/teas/list", {.body = "<a href=\"K%C3%A4se\">Cheese</a>"});
    TSEWorkStartData start = phrases(3, {Plain});
    start.Pages = 1;
    start.NormalizeUrls = true;
    Tool tool;
    // Three tasks, three outcomes: the first is skipped and counts as done, the second fails with
    // the message thrown here, and the third goes to another server with its own referrer and user
    // agent. The engine itself is never asked.
    tool.job.OnBeforeReqPage = [&](qintptr, int task, const TSEWorkProgressRecord &, THTTPReqRecord &request, bool &skip) {
        skip = task == 0;
        if (task == 1)
            throw Exception("No key");
        request = {other.url("/teas/list"), "http://from.test/", "Toolbar"};
    };
    QStringList urls;
    tool.job.OnReceivePage = [&](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &) { urls += page.Results[0].Url; };
    const TSEWorkProgressRecord progress = tool.run(start);
    EXPECT_EQ(progress.Details[0].State, tsDone);
    EXPECT_EQ(progress.Details[1].ErrorMessage, "No key");
    // The link is relative to /teas/list, so it becomes /teas/ plus the name, and NormalizeUrls
    // decodes %C3%A4 to the letter.
    EXPECT_EQ(urls, QStringList(other.url("/teas/Käse")));
    EXPECT_EQ(engines.requests(), 0);
    EXPECT_EQ(other.requests().value(0).value("Referer"), "http://from.test/");
    EXPECT_EQ(other.requests().value(0).value("User-Agent"), "Toolbar");
}

TEST(Job, AsksAsFromPlaces)
{
    Engines engines;
    QList<std::tuple<int, int, TSELocationState>> pages;
    Tool tool;
    tool.job.OnReceivePage = [&](qintptr, int task, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &stop) {
        pages += {task, page.LocationIndex, page.LocationState};
        // One page tells enough about a place, so each task ends here.
        stop = true;
    };
    TSEWorkStartData start = phrases(1, {Plain});
    // Paged isn't among the engines of the order and comes in through its place alone. The tasks
    // are Plain without a place, then Plain with its two places, then Paged, whose address has no
    // room for one.
    start.Locations = {{Paged, "Rome"}, {Plain, "Rome"}, {Plain, "Nowhere"}};
    const auto progress = tool.run(start);
    // Engines work side by side, so the order in which their pages arrive isn't fixed.
    std::ranges::sort(pages);
    EXPECT_EQ(pages, (QList<std::tuple<int, int, TSELocationState>>{{0, -1, lsApplied}, {1, 1, lsApplied}, {2, 2, lsNotAccepted}, {3, 0, lsNotOffered}}));
    EXPECT_EQ(progress.SeNames.value(progress.Details[1].SeIndex), progress.SeNames.value(progress.Details[0].SeIndex) + " (Rome)");
    EXPECT_EQ(QuickFindSEProgressDetail(Plain, 0, progress), 0);
    EXPECT_EQ(QuickFindSEProgressDetail(Paged, 0, progress), -1) << "was asked with a place only";
}

TEST(Job, CallsHandlersOnTheMainThread)
{
    Engines engines;
    int onMain = 0;
    Tool tool;
    TSEWorkStartData start = phrases(5);
    start.MainThreadEvents = true;
    tool.job.OnReceivePage = [&](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &, bool &) {
        onMain += platform::isMainThread();
        // The job is still running while its handler is called, so a second start has to be turned
        // down.
        EXPECT_THROW(tool.job.Start(start), Exception);
    };
    tool.run(start);
    // Five phrases, three engines and three pages, each delivered on the main thread.
    EXPECT_EQ(onMain, 45);
    tool.begin(phrases(5));
    tool.job.Stop(true); // while the run may be waiting for this thread
    EXPECT_TRUE(tool.isOver);
}

TEST(Job, KeepsCookiesAndTellsItsLanguageAlsoWhereScriptsWriteThePage)
{
    // Two ways to a second page: pressing a button in a form, and asking by number for a page that
    // a script fills in.
    for (const QString how : {"next = //button", "render = <a"}) {
        const bool written = how.startsWith("render");
        WebServer server;
        server.serve("/find", [=](const WebRequest &request) {
            // The server sends back what it was told as the title of the result, so the test can
            // read the cookie, the language and the posted body of each request.
            const QByteArray heard = request.value("Cookie") + '|' + request.value("Accept-Language") + '|' + request.body;
            const QByteArray link = "a href=http://a.test/>" + heard + "</a>";
            // The script joins '<' and the rest of the tag, so "<a" isn't in the page as it was
            // sent and appears only after 100 milliseconds. The "render" rule therefore can't be
            // satisfied too early. The form has no action and so posts to the address it came
            // from.
            return WebAnswer{.lines = {"Content-Type: text/html", "Set-Cookie: visit=1; HttpOnly"},
                             .body = written ? "<p id=late></p><script>setTimeout(() => late.innerHTML = '<' + '" + link + "', 100)</script>"
                                             : '<' + link + "<form method=post><button name=p value=2></form>"};
        });
        platform::Database knowledge = platform::openDatabase("SEKB");
        const QString rules = "size = 1\npause = 0\nheader = Accept-Language: de-DE\nresult n = //a\nlink = @href\ntitle = .\nurl = ";
        execute(knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (-90010, -1659, -1, :RULES)",
                {{"RULES", QString(rules + server.url("/find?q={phrase}&p={page}\n") + how)}});
        QStringList heard;
        Tool tool;
        tool.job.OnReceivePage = [&](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &) { heard += page.Results[0].Title; };
        TSEWorkStartData start = phrases(1, {-90010});
        start.Pages = 2;
        EXPECT_EQ(tool.run(start).Details[0].ErrorMessage, "") << how;
        // The first request has no cookie yet and the second returns it. Only the button posts a
        // body, p=2; the rendered page is asked for by its address.
        EXPECT_EQ(heard, QStringList({"|de-DE|", written ? "visit=1|de-DE|" : "visit=1|de-DE|p=2"})) << how;
    }
}

TEST(Job, AsksAgainForAPageThatRepeatedTheOneBefore)
{
    Engines engines;
    for (const bool normalizes : {false, true}) {
        TSEWorkStartData start = phrases(1, {Plain});
        start.NormalizeUrls = normalizes; // "%61" is an "a"
        // Sends the same two addresses whatever the page, so page 2 repeats page 1 and must not be
        // delivered. The comparison has to work with and without normalized addresses, where %61
        // stays or becomes "a".
        engines.special = [](const QString &phrase, int) {
            return WebAnswer{.body = QString("<a href=\"http://%1.test/1/%2\">A</a><a href=\"http://%1.test/1/b\">B</a>").arg(phrase, "%61").toUtf8()};
        };
        Tool tool;
        int arrived = 0;
        const auto checked = std::exchange(tool.job.OnReceivePage, [&](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &, bool &) { ++arrived; });
        EXPECT_THAT(tool.run(start).Details[0].ErrorMessage.toStdString(), testing::HasSubstr("page 1 again"));
        EXPECT_EQ(arrived, 1);
        start.Retry = tool.open(tsFailed);
        tool.run(start);
        EXPECT_EQ(arrived, 1) << "the rescan has forgotten the first page";
        engines.special = {};
        // The server is ordinary again and Retry still names the task, so pages 2 and 3 arrive
        // after the one delivered at first, which makes 3.
        tool.run(start);
        EXPECT_EQ(arrived, 3);
    }
}

TEST(Job, SaysNoToCookiesAndGoesOn)
{
    for (const QString how : {"", "render = <a|<form"}) {
        WebServer server;
        server.serve("/find", [](const WebRequest &request) {
            // Shows results only to those who have declined, and goes on asking the phrase
            // "stubborn" whatever the cookie says.
            const bool hasAnswered = request.value("Cookie").contains("cookies=none") && !request.path.contains("stubborn");
            return WebAnswer{.lines = {"Content-Type: text/html"},
                             .body = hasAnswered ? "<a href=http://a.test/>A</a>"
                                                 : "<form method=post action=/answer><input type=hidden name=token value='1&amp;2'>"
                                                   "<button name=agree value=yes></button><button name=reject value=yes></button></form>"};
        });
        server.serve("/answer", [](const WebRequest &request) {
            // The hidden field reads 1&2 once its HTML is decoded and 1%262 when it is posted. The
            // body matches only if the whole form was sent with the right button; otherwise the
            // cookie says "all" and the question comes again.
            const QByteArray given = request.body == "token=1%262&reject=yes" ? "none" : "all";
            // Leads to a page for another phrase, so the job has to ask its own question again
            // instead of taking this page for the answer.
            return WebAnswer{.status = 302, .lines = {"Set-Cookie: cookies=" + given, "Location: /find?q=welcome"}};
        });
        platform::Database knowledge = platform::openDatabase("SEKB");
        const QString rules = "pause = 0\nresult n = //a\nlink = @href\ntitle = .\ndecline = //button[@name=\"reject\"]\nurl = ";
        execute(knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (-90011, -1659, -1, :RULES)",
                {{"RULES", QString(rules + server.url("/find?q={phrase}\n") + how)}});
        QStringList heard;
        Tool tool;
        tool.job.OnReceivePage = [&](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &) { heard += page.Results[0].Url; };
        TSEWorkStartData start = phrases(1, {-90011});
        EXPECT_EQ(tool.run(start).Details[0].ErrorMessage, "") << how;
        EXPECT_EQ(heard, QStringList("http://a.test/")) << how;
        if (!how.isEmpty())
            continue; // a browser takes its time to start
        start = phrases(2, {-90011});
        start.Phrases += "stubborn";
        const qsizetype before = server.requests().size();
        EXPECT_THAT(tool.run(start).Details[2].ErrorMessage.toStdString(), testing::HasSubstr("asks about cookies"));
        // The first phrase takes the requests from before to before + 3: the question about
        // cookies, the reply, the welcome page and the phrase again. The second phrase follows at
        // once, without being asked about cookies.
        EXPECT_EQ(server.requests().value(before + 4).path, "/find?q=" + start.Phrases[1].toUtf8()) << "it is asked once a run";
    }
}

TEST(Job, DoubtsOneAnswerToAnotherQuestionAndGivesUpAfterTwo)
{
    Engines engines;
    engines.special = [](const QString &phrase, int) -> std::optional<WebAnswer> {
        return phrase.startsWith("tea") ? std::nullopt : std::optional(WebAnswer{.body = "<a href=\"http://a.test/\">Cars</a><a href=\"http://b.test/\">Cars</a>"});
    };
    // Phrases 0, 2 and 3 get pages about cars. After 0 comes a fitting answer for 1, which clears
    // the doubt; 2 and 3 follow each other and end the run, so 4 fails without being asked and the
    // server counts 4 requests.
    TSEWorkStartData start = phrases(5, {Plain});
    start.Pages = 1;
    start.Phrases[0] = "green one";
    start.Phrases[2] = "green two";
    start.Phrases[3] = "green three";
    Tool tool;
    QList<bool> failed;
    for (const auto &task : tool.run(start).Details) {
        failed += task.State == tsFailed;
        EXPECT_EQ(task.ErrorMessage.contains("something else"), task.State == tsFailed);
    }
    EXPECT_EQ(failed, QList<bool>({true, false, true, true, true}));
    EXPECT_EQ(engines.requests(), 4);

    // The rescan begins with the phrase that wasn't asked any more.
    start.Retry = tool.open(tsFailed);
    EXPECT_EQ(tool.run(start).Details[4].State, tsDone) << "always the same two keep it from being asked";
    // Phrase 4 is done now, and the three green ones fail as before.
    EXPECT_EQ(tool.open(tsFailed).size(), 3);
}

TEST(Job, LeavesOpenWhatAnEngineNeverTells)
{
    const Engines engines;
    // Refusing has no "total" rule, so the number can't be known and the task is simply done.
    // Plain has one that doesn't match its page, which is an error in TellsWhyAPageIsMissing.
    TSEWorkStartData start = phrases(1, {Refusing}); // without a rule for the total
    start.ToolId = -1662;
    Tool tool;
    EXPECT_EQ(tool.run(start).Details[0].State, tsDone);
    EXPECT_EQ(tool.arrived, 0) << "as 0 pages";
}

TEST(Job, RefusesAKeptPageThatNewerRulesSeeThrough)
{
    Engines engines;
    engines.special = [](const QString &, int) { return WebAnswer{.body = "No results"}; };
    const TSEWorkStartData start = phrases(1, {Refusing});
    const auto state = [&] {
        Tool tool;
        // Tool's own handler insists on two results, and this page has none.
        tool.job.OnReceivePage = {};
        return tool.run(start).Details[0].State;
    };
    EXPECT_EQ(state(), tsDone);
    platform::Database knowledge = platform::openDatabase("SEKB");
    // Rules are one to a line, hence the line feed. The same text that meant an empty result under
    // "nothing" now counts as a refusal, so the page kept by the first run must not be taken for
    // an answer.
    execute(knowledge, "UPDATE SE_QUERY SET RULES = RULES || ASCII_CHAR(10) || 'refused = No results' WHERE SE_ID = :SE", {{"SE", int(Refusing)}});
    EXPECT_EQ(state(), tsFailed) << "every site would be missing";
}

TEST(Job, AnswersWithoutItsCache)
{
    // There is no Engines here: it would hold the cache open, and this test replaces the file
    // beneath it.
    const QString file = platform::programFolder() + "/DB/secache.qdb", away = file + ".away";
    // Ends the test if the file can't be moved; going on would overwrite the real cache with the
    // damaged one.
    ASSERT_TRUE(QFile::rename(file, away));
    platform::writeFile(file, "damaged");
    WebServer server;
    server.set("/find", {.body = "<a href=\"http://a.test/\">A</a>"});
    platform::Database knowledge = platform::openDatabase("SEKB");
    execute(knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (-90012, -1659, -1, :RULES)",
            {{"RULES", "result n = <a href=\"(?<url>[^\"]+)\">\nurl = " + server.url("/find?q={phrase}")}});
    Tool tool;
    tool.job.OnReceivePage = {};
    EXPECT_EQ(tool.run(phrases(1, {-90012})).Details[0].ErrorMessage, "");
    EXPECT_EQ(tool.messages, QStringList()) << "trouble of the whole run";
    // The kept file is moved back only after the damaged one is gone, since QFile::rename doesn't
    // overwrite.
    EXPECT_TRUE(QFile::remove(file) && QFile::rename(away, file));
}

TEST(PageCache, KeepsTheLastPageOfADay)
{
    JXSEJob::PageCache cache;
    const JXSEJob::CachedQuestion question{-1, -1659, 0, "grüner Tee", "Rome", 2};
    // The same question twice: the later page replaces the earlier one, so the searches below must
    // find the second text.
    cache.store(question, "first", {"http://a.test/", "old"});
    cache.store(question, "first", {"http://a.test/", "Größe"});
    EXPECT_EQ(cache.findRecent(question, "first").value().html, "Größe");
    // findRecent also compares the request, while findOfDay goes by question and day alone.
    EXPECT_FALSE(cache.findRecent(question, "second")) << "another request";
    EXPECT_EQ(cache.findOfDay(question, QDate::currentDate()).value().address, "http://a.test/");
    EXPECT_FALSE(cache.findOfDay(question, QDate::currentDate().addDays(-1)));
    // Room enough for the page, so it stays; with room for 0 below it has to go.
    cache.trim(1'000'000);
    EXPECT_TRUE(cache.findOfDay(question, QDate::currentDate()));
    cache.trim(0);
    EXPECT_FALSE(cache.findOfDay(question, QDate::currentDate()));
}

TEST(PageCache, TrimsAsMuchAfterAConflict)
{
    JXSEJob::PageCache cache;
    // Empties the table, which other tests have filled, so that the counts below are exact.
    cache.trim(0);
    for (int page = 1; page <= 5; ++page) {
        QString html;
        for (int i = 0; i < 500; ++i)
            html += QString::number(QRandomGenerator::global()->generate(), 16);
        cache.store({-1, -1659, 0, "tea", "", page}, "request", {"http://a.test/", html});
        // Gives each page a load time of its own, so that it is clear which ones are the oldest.
        std::this_thread::sleep_for(5ms);
    }
    // Writes the waiting pages without removing one, so the second connection can see them.
    cache.trim(1'000'000);
    platform::Database other = platform::openDatabase("SECACHE");
    // Reads one number in a transaction of its own, so each call sees what has been committed by
    // then.
    const auto figure = [&](const char *sql) {
        platform::Transaction transaction(other, platform::Transaction::Read);
        platform::Query query(transaction, sql);
        query.next();
        return query.large(0);
    };
    ASSERT_EQ(figure("SELECT COUNT(*) FROM PAGES"), 5);
    // Exactly the size of the three newest pages, so a correct trim removes the two oldest and
    // nothing else.
    const qint64 room = figure("SELECT SUM(PACKED) FROM (SELECT FIRST 3 PACKED FROM PAGES ORDER BY LOADED DESC)");
    platform::Transaction writing(other);
    // Changes no value, but holds the oldest page until the commit. That is one of the pages the
    // trim has to remove, so it runs into this transaction.
    platform::Query(writing, "UPDATE PAGES SET PACKED = PACKED + 0 WHERE LOADED = (SELECT MIN(LOADED) FROM PAGES)").execute();
    std::thread trimming([&] { cache.trim(room); });
    // Time for the other thread to reach the held page before it is released.
    std::this_thread::sleep_for(300ms);
    writing.commit();
    trimming.join();
    // Three means that the trim took up its work again after the conflict and neither gave up nor
    // removed more to make up for it.
    EXPECT_EQ(figure("SELECT COUNT(*) FROM PAGES"), 3);
}

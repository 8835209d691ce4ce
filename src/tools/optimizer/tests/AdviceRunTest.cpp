/*
 * Runs the whole comparison against local web servers and fake search engines, then checks the
 * written report, the requests that the servers got and what is left in the cache. A test makes a
 * prepared run with job(), changes its fields, drives it to its end with finish() and looks for
 * phrases in text(). The cache is emptied before each test but not between the runs of one test,
 * so a second run there meets what the first has stored. Some of the later tests call the cache
 * functions directly, without a run.
 */
#include "FakeEngines.h"
#include "Gradecommon/ReportArchive.h"
#include "Gradecore/AdviceCompare.h"
#include "core/Coreinst.h"
#include "jobqueue/Queue.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqwtool/Grammarengine.h"
#include <QDirIterator>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>
#include <QTextDocumentFragment>
#include <gmock/gmock.h>

using namespace Gradecore;
using testing::HasSubstr;
using testing::Not;

namespace {

// The user's site is "mine", the competitors live on "others". The callbacks set by job() write to
// html and isDone through this, so no run may outlive the fixture; finish() sees to that by
// holding the run in a local TRunningJob.
class AdviceRun : public testing::Test
{
protected:
    AdviceRun()
    {
        // Without this, pages and results kept by an earlier test could answer for those set up
        // below, and the counts of requests would be wrong.
        Gradecommon::TAnCache(cacheFolder()).ClearCache();
        // Of these six links only two lead to pages that count for the theme of the site: /b#x and
        // /b are one page, /film is a video, /gone doesn't exist and / is the page itself.
        // LooksOffThePage relies on this when it expects "Pages read|2".
        mine.set("/", {.body = "<title>Green tea and black tea</title><h1>Green tea</h1><a href=/a>A</a><a href=/b#x>B</a><a href=/b>B</a>"
                               "<a href=/film>Film</a><a href=/gone>Gone</a><a href=/>Home</a>"});
        mine.set("/a", {.body = "<title>Green tea</title>"});
        mine.set("/b", {.body = "<title>Pots</title>"});
        mine.set("/film", {.lines = {"Content-Type: video/mp4"}, .body = "green tea"});
        others.set("/one", {.body = "<title>Green tea, and more green tea, black tea</title><a href='" + mine.url().toUtf8() + "?from=1'>green tea</a>"});
        others.set("/two", {.body = "<title>Black tea</title>"});
    }

    static QString cacheFolder() { return platform::programFolder() + '/' + Gradecommon::_AnCacheFolder; }

    // Each call forgets the last report and clears isDone, so make the run just before finish()
    // and read text() before the next call. The list holds "green tea" twice, with other spaces
    // and capitals, and the run is to make one keyword of them.
    std::unique_ptr<TAdviceCompareThread> job(const QList<int> &ranks = {})
    {
        auto job = std::make_unique<TAdviceCompareThread>();
        job->PageUrl = job->StoredPage = mine.url();
        job->KeywordList = {"green  tea", "black tea", "Green Tea"};
        job->Engine = LoadEngineList().first();
        job->Engine.Code = FakeEngines::Alpha;
        job->Ranks = ranks;
        job->ReportsFolder = reports.path() + '/';
        job->OnReportReady = [this](const QString &file) { html = QString::fromUtf8(platform::readFile(file)); };
        job->OnDestroy = [this] { isDone = true; };
        html.clear();
        isDone = false;
        return job;
    }

    // Waits at most a minute and handles events meanwhile, which the callbacks may need. A failed
    // ASSERT_TRUE leaves only this method, not the test that called it. It takes any TJobThread,
    // so the run must set isDone in its own OnDestroy.
    void finish(std::unique_ptr<TJobThread> job)
    {
        const TRunningJob running(std::move(job));
        ASSERT_TRUE(QTest::qWaitFor([&] { return isDone; }, 60000));
    }

    // The rows of its tables as "cell|cell", all else as its text.
    std::string text(int section = -1) const
    {
        // Splitting at the h2 headings makes section 0 the first keyword and 1 the second; -1
        // takes all behind the style sheet. A border between two cells becomes "|" and the end of
        // a row a space, so the rows "A, Yes, No" and "B, 1, 2" read "A|Yes|No B|1|2", and a test
        // can look for neighbouring rows in one phrase.
        QString part = section < 0 ? html.section("</style>", 1) : html.section("<h2", section + 1, section + 1).prepend("<h2");
        return QTextDocumentFragment::fromHtml(part.replace("</tr>", " ").replace("</td><td", "|<span").replace("</th><th", "|<span")
                                                   .remove(QRegularExpression("</?(table|thead|td|th|tr|small)\\b[^>]*>"))).toPlainText().toStdString();
    }

    FakeEngines engines;
    WebServer mine, others;
    QTemporaryDir reports;
    QString html;
    bool isDone = false;
};

} // namespace

TEST_F(AdviceRun, ComparesWithRankedPagesOnTheSmallestQueue)
{
    const auto usual = core::Core()->Obtain("jobqueue");
    // With a queue of size 1, a run that waited for another job behind it in the queue would never
    // end, and finish() would fail after its minute. The usual queue is put back below for the
    // other tests.
    core::Core()->Register("jobqueue", jobqueue::CreateQueue(1));
    // The ad takes no rank, so places 2 to 5 become ranks 1 to 4: /one, the user's page, an entry
    // that names only its site, and /dead, which gives error 404. Of the ranks asked for, 2 is the
    // user's own column and 3 has no page to read, which leaves the columns "Rank 1|Rank 4".
    engines.show(FakeEngines::Alpha, "green tea", {{1, "ad " + others.url("/two")}, {2, others.url("/one")}, {3, mine.url()},
                                                   {4, "site " + others.url()}, {5, others.url("/dead")}});
    engines.show(FakeEngines::Alpha, "black tea", {{1, others.url("/two")}, {2, others.url("/one")}, {3, "hidden"}, {4, "hidden"}, {7, mine.url()}});
    for (const char *from : {"the web", "the cache"}) {
        SCOPED_TRACE(from);
        finish(job({4, 1, 2, 3}));
        EXPECT_THAT(text(), HasSubstr("Compare to pages ranked 1,2,3,4 on Google and partners"));
        EXPECT_EQ(html.count("<h2"), 2);
        EXPECT_THAT(text(0), HasSubstr("Parameter|Your page, rank 2|Rank 1|Rank 4"));
        EXPECT_THAT(text(0), HasSubstr("Has stop words|Yes|Yes|Error 404 Keyword occurrences|1|2|Error 404"));
        EXPECT_THAT(text(0), HasSubstr("Rank 3:|The search engine names no page"));
        EXPECT_THAT(text(0), HasSubstr("first five"));
        EXPECT_THAT(text(1), HasSubstr("Has stop words|Yes|No|Yes Keyword occurrences|1|1|1"));
        EXPECT_THAT(text(1), HasSubstr("first ten"));
        EXPECT_THAT(text(1), HasSubstr("The H1 heading lacks words of the keyword: black."));
        EXPECT_THAT(text(0), Not(HasSubstr("The H1 heading lacks")));
        // Tokens of the template look like V_CELLS or VAR_NONE; in the latter "R_N" would match.
        EXPECT_FALSE(html.contains(QRegularExpression("[A-Z]_[A-Z]"))) << "a token is left";
    }
    core::Core()->Register("jobqueue", usual);
    // Both rounds and both keywords together fetch /one once, as a page that was read comes from
    // the cache. An error isn't kept, so /dead is asked for in each round, and the user's own site
    // is read afresh each time as well.
    EXPECT_EQ(std::ranges::count(others.requests(), "/one", &WebRequest::path), 1);
    EXPECT_EQ(std::ranges::count(others.requests(), "/dead", &WebRequest::path), 2);
    EXPECT_EQ(std::ranges::count(mine.requests(), "/robots.txt", &WebRequest::path), 2);

    Gradecommon::TWideRepArcManager archive;
    SetArcMProp(archive, "AnaliseReports", reports.path() + '/', "AnaliseReports.rpa");
    ASSERT_EQ(archive.ReportItems.size(), 2u);
    // The three entries "green  tea", "black tea" and "Green Tea" are stored as two, with single
    // spaces and in the first spelling.
    EXPECT_EQ(archive.ReportItems[1].KeyWords, "green tea, black tea");
    EXPECT_EQ(archive.ReportItems[1].PageUrl, mine.url());
}

TEST_F(AdviceRun, ShowsStrangersTextAsText)
{
    // Holds what the report could take for its own: tags, an action link, tokens of the template,
    // a placeholder and an entity. All of it must come out letter by letter.
    const QString title = "<script>alert(1)</script> <a href=\"action://acDelete\">x</a> VAR_NONE V_CELLS %LogoFile% &lt;";
    // Only the ampersand needs escaping: in a title element a parser takes tags for text but still
    // decodes entities. The page's title is thus exactly the string above, with its entity spelled
    // out.
    others.set("/", {.body = ("<title>" + QString(title).replace("&", "&amp;") + "</title>").toUtf8()});
    auto run = job();
    run->CompetitorUrl = others.url("/?\"><img src=x>");
    run->KeywordList = {"<i>TI2_YES"};
    finish(std::move(run));
    EXPECT_THAT(text(), HasSubstr(title.toStdString()));
    EXPECT_THAT(text(), HasSubstr("“<i>TI2_YES”"));
    for (const char *markup : {"<script", "href=\"action:", "<img", "<i>"})
        EXPECT_FALSE(html.contains(markup)) << markup;
}

TEST_F(AdviceRun, TakesMarkupInATitleForText)
{
    const QByteArray title = "Shop <script>x</script> <a href=\"action://acDelete\">y</a> VAR_NONE";
    others.set("/markup", {.body = "<title>" + title + "</title>"});
    auto run = job();
    run->CompetitorUrl = others.url("/markup");
    finish(std::move(run));
    EXPECT_THAT(text(), HasSubstr(title.toStdString()));
}

TEST_F(AdviceRun, TellsWhatFailed)
{
    // A refused query costs only the comparison: the section says so and still has the figures of
    // the user's page.
    engines.refuse(FakeEngines::Alpha, 1);
    finish(job({1}));
    EXPECT_THAT(text(1), HasSubstr("The search engine didn't give its results"));
    EXPECT_THAT(text(1), HasSubstr("Has a title|Yes"));

    mine.set("/ring", {.status = 302, .lines = {"Location: /ring"}});
    mine.set("/staging", {.status = 302, .lines = {"Location: /log-in?next=%2Fstaging"}});
    mine.set("/log-in?next=%2Fstaging", {.body = "<title>Log in</title><meta name=robots content=noindex><input type=password>"});
    // If the user's own page can't be read, the report gives the reason and no figures at all. The
    // endless redirect has an empty reason here, which any text contains, so for it only the
    // general sentence is checked. The log-in page behind /staging loads well but must not be
    // analyzed in place of the page asked for.
    const std::pair<QString, const char *> pages[] = {
        {mine.url("/gone"), "404 Not Found"}, {mine.url("/film"), "video/mp4"}, {mine.url("/ring"), ""},
        {mine.url("/staging"), "asks its visitors for something first"}, {"file:///etc/passwd", "no web address"}};
    for (const auto &[address, why] : pages) {
        auto run = job();
        run->PageUrl = address;
        finish(std::move(run));
        EXPECT_THAT(text(), testing::AllOf(HasSubstr("could not be analyzed"), HasSubstr(why), Not(HasSubstr("Figures"))));
    }
}

TEST_F(AdviceRun, ReadsALocalPageWithItsStyles)
{
    const QTemporaryDir site;
    platform::writeFile(site.filePath("my style.css"), "p { color: white }");
    // The "#" in the name must not be cut off as a fragment, and "%20" in the link must be decoded
    // to find "my style.css". The bytes F7 E0 E9 are "чай" in windows-1251. The advice below thus
    // appears only if the file, its charset and its style sheet were all read.
    platform::writeFile(site.filePath("a#1.html"), "<meta charset=windows-1251><link rel=stylesheet href='my%20style.css'><p>\xF7\xE0\xE9");
    auto run = job();
    run->PageUrl = site.filePath("a#1.html");
    // Off-page analysis is asked for to show that a local file gets none: no section on it, and no
    // request to the engine.
    run->LocalPage = run->OffPageAnalysis = true;
    finish(std::move(run));
    EXPECT_THAT(text(), HasSubstr("the color of its background: “чай” in <p>"));
    EXPECT_THAT(text(), testing::AllOf(Not(HasSubstr("robots.txt")), Not(HasSubstr("Address")), Not(HasSubstr("Off the page"))));
    EXPECT_EQ(engines.requests(FakeEngines::Alpha), 0);

    const char *added = "What the server adds to it is missing";
    EXPECT_THAT(text(), Not(HasSubstr(added)));
    platform::writeFile(site.filePath("shop.php"), "<?php include 'head.php' ?><h1>Green tea</h1>");
    run = job();
    run->PageUrl = site.filePath("shop.php");
    run->LocalPage = true;
    finish(std::move(run));
    EXPECT_THAT(text(), testing::AllOf(HasSubstr(added), HasSubstr("no title")));
}

TEST_F(AdviceRun, TellsOnceThatStyleSheetsAreMissing)
{
    // The first sheet fails at once with an error, the second by silence. Only the first is named
    // in the log, and the run still gives its figures.
    mine.set("/", {.body = "<title>Green tea</title><link rel=stylesheet href=/gone.css><link rel=stylesheet href=/lost.css>"});
    mine.set("/lost.css", {.delay = std::chrono::seconds(2)});
    // The server holds lost.css for two seconds, longer than this allows. The value goes into the
    // shared settings, so it is removed right after the run.
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Timeout", 1);
    finish(job());
    platform::Registry::removeValue(zqBase::RegDefaultProfileKey(), "Timeout");
    EXPECT_EQ(std::ranges::count(mine.requests(), "/lost.css", &WebRequest::path), 1) << "a silent server would hold it for minutes";
    QCoreApplication::processEvents();
    EXPECT_TRUE(core::LogManager()->Text().contains(mine.url("/gone.css")));
    EXPECT_FALSE(core::LogManager()->Text().contains(mine.url("/lost.css")));
    EXPECT_THAT(text(), HasSubstr("Figures"));
}

TEST_F(AdviceRun, AsksAgainForACompetitorsStyleSheet)
{
    others.set("/", {.body = "<title>Tea</title><link rel=stylesheet href=/busy.css><link rel=stylesheet href=/gone.css>"});
    others.set("/old", {.body = "<title>Tea</title><link rel=stylesheet href=/fine.css><link rel=stylesheet href=http://127.0.0.1:1/dead.css>"});
    others.set("/fine.css", {});
    const auto compare = [&](const char *page = "/") {
        auto run = job();
        run->CompetitorUrl = others.url(page);
        finish(std::move(run));
    };
    // A sheet on a server that can't be reached doesn't keep the page out of the cache: the second
    // run asks for nothing, not even fine.css.
    compare("/old");
    compare("/old");
    EXPECT_EQ(std::ranges::count(others.requests(), "/fine.css", &WebRequest::path), 1) << "nor is it waited for a dead server each time";
    others.set("/busy.css", {.status = 500});
    compare();
    others.set("/busy.css", {.body = "p { color: #222 }"});
    // Counts only the two runs that follow. The first asks for both sheets again, because the
    // server failed with 500 before; the second asks for neither, though gone.css is still
    // missing.
    others.forgetRequests();
    compare();
    compare();
    for (const char *sheet : {"/busy.css", "/gone.css"})
        EXPECT_EQ(std::ranges::count(others.requests(), sheet, &WebRequest::path), 1) << sheet;
}

TEST_F(AdviceRun, SaysThatAScriptFillsThePage)
{
    // What a script may add isn't reported as lacking: the number of H1 tags is "Unknown", and
    // nothing is said of missing text. The missing title is still told, and no other pages are
    // read for the theme.
    mine.set("/", {.body = "<div id=app></div><script src=app.js></script>"});
    auto run = job();
    run->OffPageAnalysis = run->ThemeAnalysis = true;
    finish(std::move(run));
    QCoreApplication::processEvents();
    const QString why = "Only what the server sends at first was analyzed. A script fills";
    EXPECT_TRUE(core::LogManager()->Text().contains(mine.url("/") + ": " + why));
    EXPECT_THAT(text(), testing::AllOf(HasSubstr(why.toStdString()), HasSubstr("no title"), HasSubstr("H1 tags|Unknown"), Not(HasSubstr("no H1")),
                                       Not(HasSubstr("text of the page lacks")), Not(HasSubstr("Pages read"))));
}

TEST_F(AdviceRun, LooksOffThePage)
{
    const auto offPage = [&] {
        auto run = job();
        run->OffPageAnalysis = run->ThemeAnalysis = true;
        finish(std::move(run));
        return text(0);
    };
    const QString settings = platform::programFolder() + "/DB/main.cfg";
    // Each run looks up in this file which engine to ask for links to the page. It is removed at
    // the end, or the tests after this one would find it.
    const auto ask = [&](int engine) { platform::writeFile(settings, "[Optimization]\nm_backlink=" + QByteArray::number(engine)); };
    ask(FakeEngines::Gamma);
    mine.set("/b", {.status = 500});
    EXPECT_THAT(offPage(), HasSubstr("Pages read|1 "));
    mine.set("/b", {.body = "<title>Pots</title>"}); // a share of half the pages isn't kept
    mine.forgetRequests();
    EXPECT_THAT(offPage(), HasSubstr("Pages that name the address|Not available"));
    EXPECT_THAT(text(0), HasSubstr("Pages read|2 With the keyword in title or body|50.0% In the title|50.0% In the description|0.0%"));
    EXPECT_EQ(engines.requests(FakeEngines::Gamma), 0);

    platform::Database knowledge = platform::openDatabase("SEKB");
    // Copies each engine's rules from its row under -1659 to one under -1658. Before this the
    // engine isn't asked at all and the report says "Not available"; from here on it is asked, and
    // a refusal gives "Unknown".
    for (const int engine : {FakeEngines::Gamma, FakeEngines::Beta})
        execute(knowledge, "INSERT INTO SE_QUERY SELECT SE_ID, -1658, -1, RULES FROM SE_QUERY WHERE SE_ID = :SE AND SEPLUGIN_ID = -1659",
                {{"SE", engine}});
    engines.refuse(FakeEngines::Gamma, 1, 1);
    EXPECT_THAT(offPage(), HasSubstr("Pages that name the address|Unknown"));

    FakeEngines::Results found;
    // These entries name only a site, so there is no page to read and no sense in fetching more
    // results: one request is enough. The total of 5000000000 is beyond 32 bits, whose highest
    // number is 4294967295.
    for (int place = 1; place <= 30; ++place)
        found[place] = QString("site http://site%1.test/").arg(place);
    engines.show(FakeEngines::Gamma, mine.address(), found);
    const auto before = engines.requests(FakeEngines::Gamma);
    EXPECT_THAT(offPage(), HasSubstr("Pages that name the address|5000000000"));
    EXPECT_EQ(engines.requests(FakeEngines::Gamma) - before, 1) << "results that tell only their site";

    // Place 1 is on the user's own site and is left out. The other 29 are on one host, so only the
    // first of them, /one, is read. Calling it localhost sets it apart from the user's site, which
    // runs on the same machine.
    for (int place = 1; place <= 30; ++place) // one page of each host counts, and none of its own
        found[place] = place == 1 ? mine.url("/a") : others.url(place == 2 ? "/one" : "/two").replace("127.0.0.1", "localhost");
    engines.show(FakeEngines::Gamma, mine.address(), found);
    for (int i = 0; i < 2; ++i) {
        EXPECT_THAT(offPage(), HasSubstr("Pages that name the address|5000000000"));
        EXPECT_THAT(text(0), testing::ContainsRegex("Pages read\\|1 .* In their links to the page\\|100.0%"));
    }
    // Two runs, one request: the page that was read is kept. It links to the user's page with
    // "?from=1" added, and the 100.0% above shows that such a link counts too.
    EXPECT_EQ(others.requests().size(), 1);
    EXPECT_EQ(std::ranges::count(mine.requests(), "/a", &WebRequest::path), 1);

    ask(FakeEngines::Beta); // which tells no total
    engines.show(FakeEngines::Beta, mine.address(), found);
    for (int i = 0; i < 2; ++i) {
        EXPECT_THAT(offPage(), HasSubstr("Pages that name the address|Unknown"));
        EXPECT_THAT(text(0), HasSubstr("Pages read|1 "));
    }
    // The 30 places take three result pages; the second run finds them in the cache.
    EXPECT_EQ(engines.requests(FakeEngines::Beta), 3) << "once each result page";
    QFile::remove(settings);
}

TEST_F(AdviceRun, LeavesNothingWhenStopped)
{
    others.set("/slow", {.delay = std::chrono::minutes(5)});
    engines.show(FakeEngines::Alpha, "green tea", {{1, others.url("/one")}, {2, others.url("/slow")}});
    engines.show(FakeEngines::Alpha, "black tea", {{1, others.url("/one")}, {2, others.url("/one")}});
    // The first round stops while the engine holds back its answer, the second while the
    // competitors' pages are being fetched. There /slow would take five minutes, so the run ends
    // within the minute only if Cancel() breaks off the wait.
    const std::function<bool()> moments[] = {[&] { return engines.isHolding(); },
                                             [&] { return std::ranges::count(others.requests(), "/robots.txt", &WebRequest::path) > 0; }};
    engines.hold("green tea", 1);
    for (const auto &hasCome : moments) {
        TRunningJob running(job({1, 2}));
        ASSERT_TRUE(QTest::qWaitFor(hasCome, 60000));
        running.Cancel();
        ASSERT_TRUE(QTest::qWaitFor([&] { return isDone; }, 60000));
        // Lets the queries of the second round through; they would otherwise be held as well, and
        // the competitors never be asked.
        engines.release();
        EXPECT_TRUE(QDir(reports.path()).isEmpty());
        EXPECT_TRUE(QDir(cacheFolder()).isEmpty(QDir::Dirs | QDir::NoDotAndDotDot));
    }
}

TEST_F(AdviceRun, TakesReadyResultsOnlyForWhatTheyWereMeasuredIn)
{
    Gradecommon::TAnCache cache(cacheFolder());
    const TPageSource user{.URL = "http://mine.test/"}, page{.URL = "http://a.test/", .Source = "<title>Tea</title>", .RobotsTxt = ""};
    const TPageCache google(cache, user, "Google", {}), general(cache, user, "General", {});
    const TReadyResults tea{{"tea", {{"TTL_KWFRQ", "1"}, {"EMPTY", ""}}}}, pot{{"pot", {{"TTL_KWFRQ", "0"}}}};
    // The second write must add to the first and not replace it: "tea" is still found afterwards.
    // Asking for "tea" and "cup" gives just "tea", as "cup" was never measured and "pot" isn't
    // asked for. Results of the user's own page aren't handed out.
    for (const TReadyResults &results : {tea, pot}) {
        google.WriteResults(page, cpSource, results);
        google.WriteResults(user, cpSource, results);
    }
    EXPECT_EQ(google.ReadResults(page, cpSource, {"tea", "cup"}), tea);
    EXPECT_TRUE(google.ReadResults(user, cpSource, {"tea"}).isEmpty());
    EXPECT_TRUE(general.ReadResults(page, cpSource, {"tea"}).isEmpty());
    // Each change alone must make the stored results useless. The page has an empty robots.txt,
    // and reset() turns that into none, which is not the same.
    const std::function<void(TPageSource &)> changes[] = {[](auto &changed) { changed.Source += "!"; },
                                                          [](auto &changed) { changed.RobotsTxt.reset(); },
                                                          [](auto &changed) { changed.ExternalCSS["a.css"] = "p {}"; }};
    for (const auto &change : changes) {
        TPageSource changed = page;
        change(changed);
        EXPECT_TRUE(google.ReadResults(changed, cpSource, {"tea"}).isEmpty());
    }
    // The setting is global, so it is switched back for the tests that follow, as is the version
    // below.
    zqwtool::SetUseMorphoGlobal(!zqwtool::gUseMorpho());
    EXPECT_TRUE(google.ReadResults(page, cpSource, {"tea"}).isEmpty());
    zqwtool::SetUseMorphoGlobal(!zqwtool::gUseMorpho());

    const QString version = QCoreApplication::applicationVersion();
    QCoreApplication::setApplicationVersion("99");
    EXPECT_TRUE(google.ReadResults(page, cpSource, {"tea"}).isEmpty()) << "an update may measure more";
    QCoreApplication::setApplicationVersion(version);
}

TEST_F(AdviceRun, MeasuresOnlyKeywordsWithoutReadyResults)
{
    const auto compare = [&](const QStringList &keywords) {
        auto run = job();
        run->CompetitorUrl = others.url("/one");
        run->KeywordList = keywords;
        finish(std::move(run));
    };
    compare({"green tea"});
    // Plants a false 77 in place of the 2 that the first run stored for "green tea". If the second
    // run shows 77, it took the number from the cache; "black tea" has no stored result and shows
    // its true 1.
    int marked = 0;
    for (QDirIterator lists(cacheFolder(), {"*.lst"}, QDir::Files, QDirIterator::Subdirectories); lists.hasNext();)
        if (QByteArray list = platform::readFile(lists.next()); list.contains("TTL_KWFRQ\n2\n") && ++marked)
            platform::writeFile(lists.filePath(), list.replace("TTL_KWFRQ\n2\n", "TTL_KWFRQ\n77\n"));
    EXPECT_EQ(marked, 1);
    compare({"black tea", "green tea"});
    EXPECT_THAT(text(0), HasSubstr("Has stop words|Yes|Yes Keyword occurrences|1|1"));
    EXPECT_THAT(text(1), HasSubstr("Has stop words|Yes|Yes Keyword occurrences|1|77"));
}

TEST_F(AdviceRun, KeepsOnlyDensitiesThatFit)
{
    Gradecommon::TAnCache cache(cacheFolder());
    TPageSource page{.URL = "http://a.test/", .Source = "<title>Green tea pot</title>"}, later{page.URL};
    const TDensitySettings settings{1, 3, 0.5};
    page.Density = *CountDensity(page, settings, {});
    WriteDensityCache(cache, page, settings);
    // Each of these differs from the stored settings in one value, and even a wider range or a
    // lower limit doesn't fit. The page being read needs only its address.
    for (const TDensitySettings other : {TDensitySettings{3, 3, 0.5}, {1, 7, 0.5}, {1, 3, 0.4}})
        EXPECT_FALSE(ReadDensityCache(cache, later, other));
    EXPECT_TRUE(ReadDensityCache(cache, later, settings));
    EXPECT_EQ(later.Density, page.Density);
}

TEST_F(AdviceRun, KeepsNoPageOfAnotherSite)
{
    Gradecommon::TAnCache cache(cacheFolder());
    const TPageSource user{.URL = "http://mine.test/"};
    const TPageCache google(cache, user, "Google", {});
    for (const auto &[loaded, isKept] : {std::pair("http://hotel.test/login", false), {"https://www.a.test/tea", true}}) {
        TPageSource page{.URL = "http://a.test/", .Source = "<title>Tea</title>"}, later{page.URL}, counted{page.URL};
        page.LoadedURL = loaded;
        google.Write(page, cpSource);
        google.Read(later, cpSource);
        EXPECT_EQ(later.SourceFromCache, isKept) << loaded;
        WriteDensityCache(cache, page, {});
        EXPECT_EQ(ReadDensityCache(cache, counted, {}), isKept) << loaded;
    }
}

TEST_F(AdviceRun, FindsThePagesOwnKeywords)
{
    mine.set("/k", {.body = "<meta name=KEYWORDS content=' tea, pots &amp; cups '>"});
    // The callback is called only if the page has the tag: without it, or without a page, "none"
    // stays. What is found comes with its outer spaces cut off and its entity decoded.
    for (const auto &[path, expected] : {std::pair("/k", "tea, pots & cups"), {"/a", "none"}, {"/gone", "none"}}) {
        QString keywords = "none";
        auto run = std::make_unique<TGetKeywordsFromPageThread>();
        run->PageAddress = mine.url(path);
        run->OnKeywords = [&](const QString &found) { keywords = found; };
        run->OnDestroy = [&] { isDone = true; };
        isDone = false;
        finish(std::move(run));
        EXPECT_EQ(keywords, expected);
    }
}

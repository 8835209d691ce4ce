/*
 * Runs whole analyses and searches against web servers of the test's own and compares what ends up
 * in the data. Fake engines answer the ranking queries, a small server answers the counting ones,
 * and rules written to the knowledge database direct queries there. Results are read back through
 * the views as lines of text, so a check covers the run, the storage and the reading at once. Much
 * of it concerns what must stay: a query that is stopped, refused or incomplete leaves the earlier
 * figures alone.
 */
#include "FakeEngines.h"
#include "JXSEJobCmn/Job.h"
#include "JXSEJobCmn/KBWork.h"
#include "JXSEPars/Rules.h"
#include "Shop.h"
#include "Termcore/Phases.h"
#include "errors.h"

using namespace Termcore;

namespace {

// Sets up two keywords, one with quotes, an ampersand and Japanese letters to try the encoding, on
// a fake engine asked for two pages. The rules for links are shared by all tests through the
// database, so they are put back at the end.
struct Analysis : testing::Test, Shop
{
    Analysis()
    {
        dat.AddPhrases({"green tea", "b&b \"茶\""});
        rankOn(vwSummary, FakeEngines::Alpha, 2);
        choose([](TOptions &options) { options.DetailsEngine = FakeEngines::Alpha; });
        // Dropping the four characters "/?q=" leaves the query, which is decoded before it is
        // counted: a.test/1 gives 8. Each figure thus shows what was asked.
        counter.serve("/", [](const WebRequest &request) { // as many as the query has bytes
            return WebAnswer{.body = "<p>About " + QByteArray::number(QByteArray::fromPercentEncoding(request.path.mid(4)).size()) + "</p><a href=x>"};
        });
        // Has to be read before the next line overwrites the rules.
        linkRules = *JXSEJobCmn::TJXSEKBWork().GetRules(seLinks, toolLinks, -1);
        setRules(seLinks, toolLinks, -1, countRules("{phrase}"));
    }
    ~Analysis() override
    {
        // Rules outlast a test in the database. Without the clean-up, modes added for the engine
        // in one test would offer more columns in the next.
        setRules(seLinks, toolLinks, -1, linkRules);
        execute(knowledge, "DELETE FROM SE_QUERY WHERE SE_ID = :SE AND MODE > 0", {{"SE", FakeEngines::Alpha}});
    }
    QString countRules(const QString &query) const
    {
        // The link matches the one in the counter's page, so that each answer holds a result
        // besides its total.
        return "pause = 0\ntotal = About (\\d+)\nresult n = <a href=(?<url>x)>\nurl = " + counter.url("/?q=") + query;
    }
    void setRules(int engine, int tool, int mode, const QString &rules)
    {
        execute(knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (:SE, :TOOL, :MODE, :RULES)", {{"SE", engine}, {"TOOL", tool}, {"MODE", mode}, {"RULES", rules}});
    }
    QStringList summary() const { return table(vwSummary, dat.Keywords(), {meRanking, mePages}); }
    // Gives a line for each competitor with its slot, address and links, where -1 stands for no
    // figure.
    QStringList competitors(const QString &phrase) const
    {
        const TViewData view(dat, vwDetails);
        QStringList lines;
        for (const TCompetitor &one : view.Competitors(id(phrase)))
            lines += QString("%1 %2 %3").arg(one.Slot).arg(view.Address(id(phrase), one.Position)).arg(view.Figure(meLinks, id(phrase), one.Position).value_or(-1));
        return lines;
    }

    FakeEngines engines;
    WebServer counter;
    platform::Database knowledge = platform::openDatabase("SEKB");
    QString linkRules;
};

} // namespace

TEST_F(Analysis, OffersOnlyWhatWorks)
{
    EXPECT_TRUE((TViewData(dat, vwSpy).Columns() == QList{meFrequency}));
    EXPECT_TRUE(TViewData(dat, vwSpy).BasketColumns().isEmpty());
    EXPECT_TRUE((TViewData(dat, vwSummary).Columns() == QList{meRanking, mePages}));
    EXPECT_TRUE((TViewData(dat, vwDetails).Columns() == QList{meLinks}));
    for (const int engine : {-1604, -2011, -1415, -1381}) {
        rankOn(vwSummary, engine, 1);
        EXPECT_TRUE(TViewData(dat, vwSummary).Shows(meTitles)) << engine;
    }
    const JXSEPars::TSERules bing(*JXSEJobCmn::TJXSEKBWork().GetRules(-1415, toolRankings, qmTitles));
    // Loose words get an intitle each, a phrase in quotes gets one for the whole.
    EXPECT_TRUE(bing.request({.phrase = "green tea"}).url.contains("q=intitle%3Agreen%20intitle%3Atea&"));
    EXPECT_TRUE(bing.request({.phrase = "\"green tea\""}).url.contains("q=intitle%3A%22green%20tea%22&"));
    const JXSEPars::TSERules german(*JXSEJobCmn::TJXSEKBWork().GetRules(-2011, toolRankings, qmExact));
    EXPECT_TRUE(german.request({.phrase = "\"tee\""}).url.contains("q=%22tee%22&start=0&hl=en&gl=de")) << "its rules know 'No results found for' in English";
    EXPECT_TRUE(ResultPageAddress(seGoogle, "b&b").startsWith("https://www.google.com/search?q=b%26b&"));
    // No keyword is checked yet, so the run refuses before it starts.
    EXPECT_EQ(errorOf([&] { run.Analyze(vwSummary); }), "Select at least one keyword to start advanced analysis!");
    EXPECT_FALSE(run.IsRunning());
}

TEST_F(Analysis, FindsTheOwnSiteAndNoLookAlike)
{
    // Place 14 becomes position 13, because the advertisement at place 1 isn't a natural result.
    // The hidden result at place 3 has no address but still counts. The look-alike at place 2 only
    // contains the site's name and gets no mark, while https and www make no difference.
    engines.show(FakeEngines::Alpha, "green tea",
                 {{1, "ad http://shop.test/offer"}, {2, "http://shop.test.evil.test/?http://shop.test/"}, {3, "hidden"}, {14, "https://www.shop.test/green"}});
    const TViewData view(dat, vwSummary);
    // A scan of another day, so that the new one has to keep it as the previous.
    dat.Store({{id("green tea"), view.Name(meRanking), TPositionValue{{QDateTime::currentDateTime().addDays(-2), "nnn!."}}.ToText()}});
    EXPECT_EQ(summary(), (QStringList{"green tea|3|", "b&b \"茶\"||"}));
    analyze(vwSummary);
    EXPECT_EQ(summary(), (QStringList{"green tea|13|5000000000", "b&b \"茶\"|0|5000000000"}));
    EXPECT_EQ(view.Position(id("green tea")).Last.Kinds, "a!nnnnnnnnn.nnnn!nnnnnn.");
    EXPECT_EQ(view.Position(id("green tea")).Previous.Kinds, "nnn!.");
    // Rows follow the order of the ids given, and a position of 0 is copied as a dash.
    EXPECT_EQ(ClipboardText(view, {id("b&b \"茶\""), id("green tea")}, true), "b&b \"茶\"\t-\t5000000000\r\ngreen tea\t13\t5000000000");
    EXPECT_FALSE(run.HasErrors());
    EXPECT_EQ(finishes, 1);
    EXPECT_EQ(log, QStringList());

    rankOn(vwSummary, FakeEngines::Beta, 1);
    analyze(vwSummary);
    EXPECT_EQ(summary(), (QStringList{"green tea|0|", "b&b \"茶\"|0|"})) << "it tells no total";
}

TEST_F(Analysis, CountsExactPhrasesAndTitlesApart)
{
    // The prefixes make the queries differ in length: "tgreen tea" is 10 bytes. With exact
    // matching the quotes add two, giving 12, and "exactly" with the quoted phrase gives 18.
    setRules(FakeEngines::Alpha, toolRankings, qmTitles, countRules("t{phrase}"));
    setRules(FakeEngines::Alpha, toolRankings, qmExact, countRules("exactly{phrase}"));
    engines.show(FakeEngines::Alpha, "green tea", {{4, "http://shop.test/"}});
    const auto counts = [&] { return table(vwSummary, dat.Keywords(), {meRanking, mePages, meTitles}).first(); };
    analyze(vwSummary);
    EXPECT_EQ(counts(), "green tea|4|5000000000|10");
    choose([](TOptions &options) { options.ExactMatch = true; });
    // Counts belong to the way they were asked, so they are empty until the next run; the ranking
    // is the same for both.
    EXPECT_EQ(counts(), "green tea|4||");
    analyze(vwSummary);
    EXPECT_EQ(counts(), "green tea|4|18|12") << "rankings are asked without quotes";
}

TEST_F(Analysis, KeepsTheLastResultUnlessAQueryIsComplete)
{
    engines.show(FakeEngines::Alpha, "green tea", {{14, "http://shop.test/"}});
    analyze(vwSummary);
    const QStringList before = summary();

    engines.show(FakeEngines::Alpha, "green tea", {});
    // The own site was on page 2. With that page held back, a result taken from page 1 alone would
    // wrongly lose it.
    engines.hold("green tea", 2);
    run.Analyze(vwSummary);
    // Waits for both, as a stop before the query is under way would prove nothing about a partial
    // answer.
    ASSERT_TRUE(QTest::qWaitFor([&] { return engines.isHolding() && run.State(meRanking, id("green tea")) == csScanning; }, 60'000));
    run.Stop();
    finish();
    EXPECT_TRUE(outcome.Stopped);
    EXPECT_EQ(run.State(meRanking, id("green tea")), csSettled);
    EXPECT_EQ(summary(), before);

    engines.release();
    engines.show(FakeEngines::Alpha, "green tea", {});
    engines.refuse(FakeEngines::Alpha, 2);
    analyze(vwSummary);
    EXPECT_EQ(summary(), before);
    EXPECT_TRUE(run.HasErrors());
    EXPECT_EQ(run.QueryJobs().at(0)->ReadProgress().Details.last().State, JXSEJobCmn::tsFailed);
}

TEST_F(Analysis, LooksAtTheChosenCompetitors)
{
    choose([](TOptions &options) { options.Slots = {true, true, true, true}; });
    const QString longPage = "long.test/" + QString(400, u'x');
    engines.show(FakeEngines::Alpha, "green tea",
                 {{1, "ad http://ad.test/"}, {2, "https://a.test/1"}, {3, "hidden"}, {4, "site https://b.test"}, {5, "http://" + longPage}});
    engines.show(FakeEngines::Alpha, "b&b \"茶\"", {{2, "https://a.test/1"}});
    analyze(vwDetails);
    // Slots count natural results, so the advertisement at place 1 moves the others up by one, and
    // the hidden one leaves slot 2 out. The long address has 10 + 400 = 410 bytes.
    EXPECT_EQ(competitors("green tea"), (QStringList{"1 a.test/1 8", "3 b.test -1", "4 " + longPage + " 410"}));
    EXPECT_EQ(competitors("b&b \"茶\"").value(1), "2 a.test/1 8");
    // Ten results give five queries: a.test/1 once for both keywords, the long address, and three
    // fillers of the second keyword. The site without a page, b.test, isn't asked.
    EXPECT_EQ(counter.requests().size(), 5) << "a shared address is asked once";
    EXPECT_EQ(engines.requests(FakeEngines::Alpha), 2);

    const QDate today = QDate::currentDate(), before = today.addDays(-40);
    platform::Database database = platform::openDatabase("Termhunter.dll");
    // Makes the stored values 40 days old, so that a figure that was kept can be told from a new
    // one by its day.
    execute(database, "UPDATE KW_ANALYZE SET PTIMESTAMP = :DAY", {{"DAY", before.startOfDay()}});
    // The counter's answer always contains "About", so under these rules each of its answers is a
    // refusal.
    setRules(seLinks, toolLinks, -1, "pause = 0\nrefused = About\nurl = " + counter.url("/?q=") + "{phrase}");
    engines.show(FakeEngines::Alpha, "green tea", {{1, "http://new.test/"}, {2, "hidden"}, {3, "https://a.test/1"}});
    analyze(vwDetails);
    EXPECT_TRUE(run.HasErrors());
    // The figure follows the address, not the slot: a.test/1 moved from slot 1 to 3 and still has
    // its 8.
    EXPECT_EQ(competitors("green tea"), (QStringList{"1 new.test/ -1", "3 a.test/1 8", "4 other4.test/ -1"})) << "what was refused keeps its figure";
    EXPECT_EQ(TViewData(dat, vwDetails).Days()({}), std::pair(before, today)) << "and its day";

    choose([](TOptions &options) { options.Links = false; });
    engines.show(FakeEngines::Alpha, "green tea", {{1, "hidden"}, {2, "http://new.test/"}, {3, "hidden"}, {4, "hidden"}});
    analyze(vwDetails);
    EXPECT_EQ(competitors("green tea"), QStringList("2 new.test/ -1"));
}

TEST_F(Analysis, ManyAnswersAtOnceLeaveTheWindowAlive)
{
    int results = 0, atOnce = 0;
    QTimer turn;
    // A timer of 0 ms fires once in a turn of the event loop, so atOnce counts the results
    // delivered within one turn.
    turn.callOnTimeout([&] { atOnce = 0; });
    turn.start(0);
    TPhases::TQuery query;
    query.Start.ToolId = toolRankings;
    query.Start.SeIds = {FakeEngines::Alpha};
    query.Start.ByPages = true;
    query.Start.Pages = 1;
    for (int i = 0; i < 30; ++i)
        query.Start.Phrases += QString("tea %1").arg(i);
    query.OnState = [](int, JXSEJobCmn::TSETaskState) {};
    query.OnResult = [&](int, const TQueryResult &) {
        ++results;
        EXPECT_LE(++atOnce, 3);
        // Slow handling lets the other answers pile up, which is when too many could be delivered
        // together.
        QThread::msleep(20);
    };
    TPhases phases;
    phases.Begin({[&] { phases.Query(query); }});
    ASSERT_TRUE(QTest::qWaitFor([&] { return results == 30 && !phases.HasJobs(); }, 60'000));
}

TEST_F(Analysis, StopEndsThePhaseAndCancelAll)
{
    // One keyword has its ranking and the other is held, so the run is stopped in the middle of
    // the first phase, before links are asked.
    const auto hasOnlyOneCome = [&] { return run.State(meRanking, id("b&b \"茶\"")) == csSettled && run.State(meRanking, id("green tea")) != csSettled; };
    // Cancelling comes first: a stop goes on to the links and stores 12, the length of
    // "other3.test/", and that figure would then hide that a cancelled run asks for none.
    for (const bool cancels : {true, false}) {
        engines.hold("green tea", 1);
        dat.SetAllChecked(vwDetails, true);
        run.Analyze(vwDetails);
        ASSERT_TRUE(QTest::qWaitFor(hasOnlyOneCome, 60'000));
        cancels ? run.Cancel() : run.Stop();
        finish();
        EXPECT_EQ(competitors("b&b \"茶\"").value(0), cancels ? "3 other3.test/ -1" : "3 other3.test/ 12");
    }

    auto closing = std::make_unique<TRun>(dat);
    closing->OnFinish = [](const TRunOutcome &) { FAIL(); };
    closing->Analyze(vwDetails);
    ASSERT_TRUE(QTest::qWaitFor([&] { return closing->State(meRanking, id("green tea")) == csScanning; }, 60'000));
    closing.reset();
    // Delivers what the destroyed run may have left in the event queue; a late call of OnFinish
    // would fail the test here.
    QCoreApplication::processEvents();
}

TEST(Spy, CountsThePagesThatNameAKeyword)
{
    Shop shop;
    WebServer one, two;
    // The word of 81 characters is too long and must not appear in the list. Tea is found on three
    // pages whatever its case and is listed as first spelled.
    one.set("/", {.body = "<meta name=keywords content='Tea, " + QByteArray(81, 'x') + ", B&amp;B'><a href=/more>more</a>"});
    one.set("/more", {.body = "<meta name=keywords content=tea>"});
    two.set("/", {.body = "<meta name=keywords content=tea>"});
    const auto list = [&] { return shop.table(vwSpy, shop.dat.Suggestions(), {meFrequency, meSearches}); };
    const QStringList found{"Tea|3|", "B&B|1|"};

    EXPECT_NE(errorOf([&] { shop.run.Search(vwSpy, " , "); }), "");
    // The second server is named twice, yet its page counts once: Tea has 3, not 4.
    const QString text = one.address() + "、" + two.address() + ";" + two.address(); // as a Japanese keyboard types commas
    shop.search(vwSpy, text);
    EXPECT_EQ(list(), found);
    CopyToBasket(shop.dat, {shop.dat, vwSpy}, {shop.dat.Suggestions().last().Id});
    EXPECT_EQ(shop.phrases(shop.dat.Keywords()), QStringList("B&B"));

    one.set("/", {.status = 500});
    two.set("/", {.status = 500});
    shop.search(vwSpy, ' ' + text);
    // -1 tells a search that failed from one that found nothing, which gives 0 further down. Only
    // the latter may empty the list.
    EXPECT_EQ(shop.outcome.Found, -1);
    EXPECT_EQ(list(), found);
    // The blank before the text doesn't make a second entry among the recent ones.
    EXPECT_EQ(shop.dat.Inputs().RecentDomains, QStringList(text));

    one.forgetRequests();
    one.set("/", {.delay = std::chrono::minutes(5)});
    shop.run.Search(vwSpy, text);
    // Stops while the first page is still awaited, so nothing at all has been read.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !one.requests().isEmpty(); }, 60'000));
    shop.run.Stop();
    shop.finish();
    EXPECT_EQ(list(), found);

    one.set("/", {.body = "<meta name=keywords content=tea><a href=/more>more</a>"});
    one.set("/more", {.delay = std::chrono::minutes(5)});
    one.forgetRequests();
    shop.run.Search(vwSpy, text);
    // A second request means that the first page has been read and its link followed, so the stop
    // falls on a partial count.
    ASSERT_TRUE(QTest::qWaitFor([&] { return one.requests().size() > 1; }, 60'000));
    shop.run.Stop();
    shop.finish();
    EXPECT_EQ(list(), found) << "a part replaced the whole";

    one.set("/", {.body = "<p>None"});
    // One site has no keywords, but the other still answers 500, so the empty result can't be
    // trusted and the log names the site that failed.
    shop.search(vwSpy, text);
    EXPECT_EQ(list(), found);
    EXPECT_THAT(shop.log.last().toStdString(), testing::AllOf(testing::HasSubstr("The earlier list stays"), testing::HasSubstr(two.url().toStdString())));
    two.set("/", {.body = "<p>None<a href=/members>Members</a>"});
    two.set("/members", {.status = 403}); // as in each scan
    // Comes with a normal status, so only the text shows that the site wasn't really seen.
    one.set("/", {.body = "Error establishing a database connection"});
    shop.search(vwSpy, text);
    EXPECT_EQ(list(), found);
    one.set("/", {.body = "<p>None<a href=/shop>Shop</a>"});
    shop.search(vwSpy, text);
    EXPECT_EQ(shop.outcome.Found, 0);
    EXPECT_EQ(list(), QStringList());

    one.set("/", {.body = "<meta name=keywords content='Own, b&b'><a href=/more>more</a>"});
    shop.dat.OpenProject(shop.project, one.url());
    shop.run.ImportOwnKeywords();
    shop.finish();
    // Both words count as found, but "b&b" is already in the basket in another case, so only "own"
    // is added and the earlier spelling stays.
    EXPECT_EQ(shop.outcome.Found, 2);
    EXPECT_EQ(shop.phrases(shop.dat.Keywords()), (QStringList{"B&B", "own"}));
}

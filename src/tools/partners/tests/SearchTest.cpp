/*
 * Runs the partner search, the report on its finds and the reading of site details against test
 * servers that play search engines, counting services and home pages. A typical test scripts the
 * answers with list, site or setRules, saves a profile, runs a worker to its end and compares what
 * is stored afterwards. The fixture inherits the servers and owns the project, so its helpers need
 * little more than a filter or a status. Scripted answers stay in force until replaced, so a later
 * step overwrites them before it runs a worker again.
 */
#include "Allycore/Database.h"
#include "Allycore/ReportBuilder.h"
#include "Allycore/ScanDetails.h"
#include "Allycore/ScanDetailsJob.h"
#include "Allycore/SearchEngine.h"
#include "PartnerEngines.h"
#include "PartnerProject.h"
#include "errors.h"
#include "print.h"
#include <gtest/gtest.h>

using namespace Allycore;
using namespace std::chrono_literals;

namespace {

// The engines are a base class, so they exist before the project is created and until after it is
// gone.
struct Search : testing::Test, PartnerEngines
{
    const PartnerProject project;

    // The profile is found by its name, so a test has to save one called "Teas" first. The
    // worker's finish code is returned unchecked, because some tests expect errors.
    int search() const { return run(*NewWorker<TSearchEngine>(project.Id, "Teas", false)); }
    // "a.test 199/2": its score and its competitors.
    QStringList listed(const QString &filter = "All sites", int status = ssNotReviewed) const
    {
        const auto builder = NewWorker<TReportBuilder>(status, project.Id, filter, "Teas");
        EXPECT_EQ(run(*builder), fcDone) << qPrintable(builder->Messages().join('\n'));
        // A missing number becomes a dash, which keeps it apart from a real 0, such as the score
        // of a site that has dropped out of the results.
        const auto text = [](std::optional<int> number) { return number ? QString::number(*number) : "-"; };
        QStringList rows;
        for (const TCandidate &row : builder->Result.Rows)
            rows += row.Domain + ' ' + text(row.Score) + '/' + text(row.Competitors);
        // Sorted as text, so the tests compare by domain and do not depend on the order in which
        // the report delivers its rows.
        rows.sort();
        return rows;
    }
    static QStringList numbered(int count)
    {
        QStringList urls;
        for (int i = 0; i < count; ++i)
            urls += QString("http://s%1.test/").arg(i, 3, 10, QChar('0'));
        return urls;
    }
};

TEST_F(Search, ScoresWhatIsNeitherMaskedNorIgnored)
{
    TSearchProfile teas = profile(project.Id, "Teas", {"green tea"});
    teas.Masks = "*.spam.test";
    SaveProfile(teas);
    list(Alpha, "green tea", {"https://www.a.test/1", "https://en.wikipedia.org/Tea", "http://x.spam.test/", "http://tea.test/mine", "http://shop.tea.test/mine", "http://A.test/2?x", "http://b.test/"});
    list(Beta, "green tea", {"http://b.test/"});
    ASSERT_EQ(search(), fcDone);
    EXPECT_EQ(listed(), QStringList({"a.test 199/-", "b.test 198/-"}));
    EXPECT_EQ(GetSeScoreReport(teas.Id, "a.test").first().Url, "www.a.test/1");
    EXPECT_TRUE(GetScanningDate(project.Id).isValid());
}

// A list that broke off may add finds but must not take old ones away; only a complete list
// replaces what the previous search stored.
TEST_F(Search, ReplacesOnlyWhatHasComeWhole)
{
    profile(project.Id, "Teas", {"tea"}, {"leaf.test"});
    list(Alpha, "tea", {"http://old.test/", "http://kept.test/"});
    list(Mentions, "leaf.test", {"http://fan.test/x"});
    ASSERT_EQ(search(), fcDone);
    ChangeStatus({"kept.test"}, ssTrash, project.Id);

    // Alpha now breaks off after ten of its fifteen results and Mentions gives nothing. The twelve
    // rows are s000 to s009 plus fan.test and old.test, which keep their earlier numbers. The
    // trashed kept.test is absent because the default status filter leaves it out.
    list(Alpha, "tea", numbered(15), 2);
    list(Mentions, "leaf.test", {}, 1);
    EXPECT_EQ(search(), fcErrors);
    const QStringList after = listed();
    EXPECT_EQ(after.mid(0, 3), QStringList({"fan.test -/1", "old.test 100/-", "s000.test 100/-"}));
    EXPECT_EQ(after.size(), 12);

    // Both lists are complete this time. So fan.test loses its mention and its row, and old.test
    // falls to 0. The eleventh result, s010, earns 100 - 10 = 90 and kept.test, the twelfth, 89.
    // That one is still in the trash, so a new search does not reset a status the user has chosen.
    list(Alpha, "tea", numbered(11) << "http://kept.test/");
    list(Mentions, "leaf.test", {});
    EXPECT_EQ(search(), fcDone);
    EXPECT_EQ(listed().first(), "old.test 0/-");
    EXPECT_EQ(listed().last(), "s010.test 90/-");
    EXPECT_EQ(listed("All sites", ssTrash), QStringList{"kept.test 89/-"});
}

TEST_F(Search, FailsWithoutWhatItNeeds)
{
    TSearchProfile teas = profile(project.Id, "Teas", {"tea"});
    // Saves the profile as it stands at the call, so the changes made between two calls add up.
    const auto message = [&] {
        SaveProfile(teas);
        const auto engine = NewWorker<TSearchEngine>(project.Id, "Teas", false);
        EXPECT_EQ(run(*engine), fcErrors);
        return engine->Messages().join('\n');
    };
    // Mentions answers for competitors, not for keywords, so on its own it counts as no engine
    // here.
    teas.Engines = {Mentions};
    EXPECT_EQ(message(), "Empty search engines list");
    // The engines are still wrong as well, yet the keywords alone are reported: they are checked
    // first and one message is enough. A search refused like this must not leave a scanning date
    // behind.
    teas.Keywords[0].Checked = false;
    EXPECT_EQ(message(), "Empty keywords list");
    EXPECT_FALSE(GetScanningDate(project.Id).isValid());
}

TEST_F(Search, PausesAndStopsAtASilentEngine)
{
    profile(project.Id, "Teas", {"tea"});
    // The answer would take an hour, so the run can end in time only if stopping abandons the
    // pending request.
    counts.set("/silent", {.delay = 1h});
    setRules(Alpha, tiKeywords, "nothing = Nothing\nurl = " + counts.url("/silent"));
    const auto engine = NewWorker<TSearchEngine>(project.Id, "Teas", false);
    // The first report about Alpha suspends the engine, and the report of the paused state that
    // follows stops it. This also covers stopping from a pause, without resuming first.
    QObject::connect(engine.get(), &TSearchEngine::OnDetails, [&](const QString &, const QString &name, JXSEJobCmn::TSETaskState state) {
        if (name == "Alpha")
            state == JXSEJobCmn::tsPaused ? engine->Stop() : engine->Suspend();
    });
    EXPECT_EQ(run(*engine), fcStopped);
}

TEST_F(Search, IsListedThroughFilters)
{
    profile(project.Id, "Teas", {"tea"}, {"leaf.test", "www.pot.test/shop/index.html#teas"});
    list(Alpha, "tea", {"http://both.test/", "http://word.org/"});
    // Two pages of both.test link to leaf.test but count as one competitor. Adding the project's
    // own site, tea.test, makes 2. The link from pot.test to itself does not count, so that site
    // has 1, from leaf.test.
    list(Mentions, "leaf.test", {"http://both.test/1", "http://both.test/2", "http://pot.test/friends"});
    list(Mentions, "www.pot.test/shop", {"http://pot.test/"});
    list(Mentions, "tea.test", {"http://both.test/1", "http://mine.test/"});
    ASSERT_EQ(search(), fcDone);
    project.add("manual.test");

    // The own site counts only where CountOwnSite is set: without it both.test drops to 1 and
    // mine.test vanishes. In "only" the exclusion mask "*" has no effect, because Exclude is off.
    // The site added by hand has neither number and passes only the filter without a search type.
    const struct { TViewFilter filter; QStringList rows; } cases[] = {
        {{.Name = "all", .CountOwnSite = true}, {"both.test 100/2", "manual.test -/-", "mine.test -/1", "pot.test -/1", "word.org 99/-"}},
        {{.Name = "keywords", .SearchType = stKeywords}, {"both.test 100/-", "word.org 99/-"}},
        {{.Name = "competitors", .SearchType = stCompetitors}, {"both.test -/1", "pot.test -/1"}},
        {{.Name = "two", .SearchType = stCompetitors, .LinksNumber = 2, .CountOwnSite = true}, {"both.test -/2"}},
        {{.Name = "only", .Include = true, .MaskInclude = "*.org\npot.test", .MaskExclude = "*"}, {"pot.test -/1", "word.org 99/-"}},
        {{.Name = "without", .Exclude = true, .MaskExclude = "*.test"}, {"word.org 99/-"}}};
    for (const auto &[filter, rows] : cases) {
        SaveFilter(project.Id, filter);
        EXPECT_EQ(listed(filter.Name), rows) << qPrintable(filter.Name);
    }
    EXPECT_EQ(errorOf([&] { LoadFilter(project.Id, QString(200, 'x')); }), "A name can have at most 150 characters.");
    EXPECT_EQ(GetLinkingReport(project.Id, "both.test")["both.test/1"], std::set<QString>({"leaf.test", "tea.test"}));
    // The four are both, word, pot and mine; manual.test was added by hand and belongs to no
    // profile.
    EXPECT_EQ(GetFindedDomainsForProfile(project.Id, "Teas").size(), 4);
}

// The report holds a hundred rows, chosen by score. Here z.test has 100 points and s000 to s098
// take the other 99 places, the last with 100 - 98 = 2. Once z.test gets another status, its place
// goes to s099 with 1 point.
TEST_F(Search, ListsTheBestAndThenTheNext)
{
    TSearchProfile teas = profile(project.Id, "Teas", {"tea"});
    teas.ScanDepth = teas.Filtering = 3;
    SaveProfile(teas);
    list(Alpha, "tea", numbered(120));
    list(Beta, "tea", {"http://z.test/"});
    ASSERT_EQ(search(), fcDone);
    EXPECT_EQ(listed().mid(98), QStringList({"s098.test 2/-", "z.test 100/-"}));
    ChangeStatus({"z.test"}, ssPersonal, project.Id);
    EXPECT_EQ(listed().mid(98), QStringList({"s098.test 2/-", "s099.test 1/-"}));
}

// A site that can't be read leaves the job done, with errors noted and the progress at 100, so one
// bad host does not spoil the whole run.
TEST_F(Search, ReadsHomePagesAndIsDoneThoughSomeFail)
{
    profile(project.Id, "Teas", {"tea"});
    // The redirect leads to another host that merely carries the site's own address in its query.
    // Its title must not be taken for that of "away".
    const QByteArray logIn = site("hotel", "Please log in").toUtf8() + "?url=http%3A%2F%2Faway.localhost%2F";
    sites.set("/password", {.body = "<title>Opening soon</title>"});
    // The second redirect stays on the same host but ends at a password page, whose title is not
    // accepted either. Both sites therefore remain without meta data, like the one that answers
    // 500.
    list(Alpha, "tea", {site("leaf", "Чай &amp; more") + "page", site("gone", {.status = 500}), site("away", {.status = 302, .lines = {"Location: " + logIn}}),
                        site("shut", {.status = 302, .lines = {"Location: /password"}})});
    ASSERT_EQ(search(), fcDone);
    setCount(-10299, tiLinks);
    const auto job = NewWorker<TScanDetailsJob>(project.Id, "Teas");
    EXPECT_EQ(run(*job), fcDone);
    EXPECT_TRUE(job->HasErrors());
    EXPECT_EQ(job->Percent(), 100);
    const TSiteInfo leaf = GetSiteInfo(project.Id, domain("leaf"));
    EXPECT_EQ(leaf.Title, "Чай & more");
    EXPECT_EQ(leaf.TrafficRank, QLocale().toString(10299));
    EXPECT_EQ(GetDomainsWithoutMeta(project.Id, "Teas"), QStringList({domain("gone"), domain("away"), domain("shut")}));
}

// Stored figures, and the knowledge that a page has none, must both prevent another request.
TEST_F(Search, DetailsFetchOnlyWhatIsMissing)
{
    project.add(site("leaf", "Leaf"));
    ASSERT_EQ(run(*NewWorker<TScanDetails>(domain("leaf"))), fcDone);
    const TSiteInfo info = GetSiteInfo(project.Id, domain("leaf"));
    const auto count = [](int number) { return QLocale().toString(number); };
    EXPECT_EQ(QStringList({info.Description, info.OutboundLinks, info.BacklinksGoogle, info.PagesIndexedYahoo, info.PagesIndexedMSN, info.TrafficRank}),
        QStringList({"All about Leaf", "1", count(11107), count(1415), count(1381), "-"}));

    EXPECT_EQ(std::ranges::count_if(counts.requests(), [](const WebRequest &request) { return request.path.endsWith("n=11107"); }), 1);

    // The page is built by a script, so having no links in its source proves nothing: the figure
    // stays a dash instead of becoming 0.
    project.add(site("app", {.body = "<title>App</title><div id=app></div><script src=app.js></script>"}));
    ASSERT_EQ(run(*NewWorker<TScanDetails>(domain("app"))), fcDone);
    EXPECT_EQ(GetSiteInfo(project.Id, domain("app")).OutboundLinks, "-") << "its links are unknown";

    project.add(site("lone", {.body = "<p>Neither title nor links"}));
    ASSERT_EQ(run(*NewWorker<TScanDetails>(domain("lone"))), fcDone);
    // The requests are summed over both servers and the cache is emptied, so an equal sum
    // afterwards means that nothing was asked, not that a cached answer was used.
    const auto requests = sites.requests().size() + counts.requests().size();
    list(Alpha, {}, {}); // empties the cache
    for (const char *name : {"leaf", "lone"})
        EXPECT_EQ(run(*NewWorker<TScanDetails>(domain(name))), fcDone);
    EXPECT_EQ(sites.requests().size() + counts.requests().size(), requests);

    const auto isOffered = [] { return std::ranges::count(OfferedFigures(), -1381, &TSiteFigure::Engine) > 0; };
    EXPECT_TRUE(isOffered());
    // The new rule has an address but no expression that finds a total, so the figure could not be
    // filled and is no longer offered.
    setRules(-1381, tiIndexed, "url = " + counts.url("/"));
    EXPECT_FALSE(isOffered()) << "it tells no number, and would be asked each time";
}

// With the second argument true, stored details are asked for again. Only an answer replaces a
// value: 2,000,000 gives way to the fetched 1415, while the title and the MSN figure survive their
// failed requests. The run still reports errors.
TEST_F(Search, RenewedDetailsKeepWhatIsNotToldAgain)
{
    project.add(site("leaf", "Leaf"));
    ASSERT_EQ(run(*NewWorker<TScanDetails>(domain("leaf"))), fcDone);
    SetPagesIndexedYahoo(domain("leaf"), 2'000'000);
    site("leaf", {.status = 500});
    setRules(-1381, tiIndexed, "total = About (\\d+)\nurl = " + counts.url("/gone"));
    list(Alpha, {}, {}); // empties the cache
    EXPECT_EQ(run(*NewWorker<TScanDetails>(domain("leaf"), true)), fcErrors);
    const TSiteInfo info = GetSiteInfo(project.Id, domain("leaf"));
    EXPECT_EQ(QStringList({info.Title, info.PagesIndexedYahoo, info.PagesIndexedMSN}), QStringList({"Leaf", QLocale().toString(1415), QLocale().toString(1381)}));
}

TEST_F(Search, ASiteMayBeReachedWithWwwOnly)
{
    project.add(site("bare", {.raw = "?"}));
    site("www", "Found");
    EXPECT_EQ(run(*NewWorker<TScanDetails>(domain("bare"))), fcDone);
    EXPECT_EQ(GetSiteInfo(project.Id, domain("bare")).Title, "Found");

    // When both addresses fail, the message has to give the status of the www one, as it is the
    // one that really answered.
    site("www", {.status = 503});
    const auto closed = NewWorker<TScanDetails>(domain("bare"), true);
    run(*closed);
    EXPECT_TRUE(closed->Messages().join('\n').contains("503")) << closed->Messages().join('\n').toStdString();
}

TEST_F(Search, DetailsComeFromServicesThoughTheHomePageFails)
{
    project.add(site("gone", {.status = 404}));
    EXPECT_FALSE(TScanContactInfo::IsOffered());
    // Markup is removed and runs of spaces are joined, so the first bracket yields "Ann Lee".
    counts.set("/owner", {.body = "<p>[<b>Ann</b>  Lee] [ann]"});
    setRules(-10380, tiSiteDetails, "value Name = <p>\\[(.*?)\\]\nurl = " + counts.url("/owner"));
    setRules(-10657, tiSiteDetails, "value SiteOwner = <p>\\[(.*?)\\]\nvalue EmailName = \\] \\[(.*?)\\]\nurl = " + counts.url("/owner"));
    const auto details = NewWorker<TScanDetails>(domain("gone"));
    EXPECT_EQ(run(*details), fcErrors);
    EXPECT_TRUE(details->Messages().join('\n').contains("Http error code: 404"));
    EXPECT_EQ(GetSiteInfo(project.Id, domain("gone")).Alexa.Name, "Ann Lee");

    // Reading the details does not fill in the contact, which has a worker of its own. The bare
    // EmailName "ann" makes no address, so the owner is all that is stored.
    EXPECT_FALSE(GetContactInfo(domain("gone")));
    EXPECT_EQ(run(*NewWorker<TScanContactInfo>(domain("gone"))), fcDone);
    EXPECT_EQ(GetContactInfo(domain("gone")), TContactInfo{.Owner = "Ann Lee"});
}

} // namespace

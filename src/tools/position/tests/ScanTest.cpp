/*
 * Runs rank scans against simulated search engines and checks what they leave in the store and
 * what the reports then tell. A test tells the fake engines which results to show, refuse or hold,
 * narrows or adds profiles in the shop's store, and lets a TScaner work through the queries. The
 * outcome is then read either raw, as the day's stored hits, or through the report classes, which
 * judge the same hits by the rules of one profile. Much of it is about days shared by profiles
 * that look to different depths or count different results. Tests that need to step into a running
 * scan hold a request, act, and release it again.
 */
#include "JXSECmn/Common.h"
#include "JXSECmn/Comparison.h"
#include "Posicore/history/HistoryTable.h"
#include "Posicore/reports/ScoreData.h"
#include "Posicore/scan/Scan.h"
#include "Posicore/scan/uZaraziCheckLocation.h"
#include "TeaShop.h"
#include "core/Coreinst.h"
#include "errors.h"
#include "platform/system/Application.h"
#include "print.h"
#include "zqDataStore/uIdStoreTools.h"
#include <QTest>
#include <gmock/gmock.h>

using namespace JXSEJobCmn;
using namespace Posicore;
using namespace std::chrono_literals;

namespace {

// The fake engines are constructed before the shop and destroyed after it, as members follow their
// order of declaration.
class Scans : public testing::Test
{
protected:
    // Changes engines and keywords and leaves the profile's other settings alone, so a FirstOnly
    // or Pages set earlier in a test still holds after another call.
    void only(int report, const QList<int> &engines, const QList<int> &keywords)
    {
        shop.changeProfile(report, [&](TNamedProfile &profile) {
            profile.Engines = engines;
            profile.Keywords = keywords;
        });
    }

    // Scans for the day that lies daysAgo before the shop's today, which lets a test build up
    // several days of history in one go. Without a profile id the choice is left to Select.
    TScanOutcome run(int report, std::optional<int> profile = {}, int daysAgo = 0)
    {
        TScaner scan(shop.store, shop.store.Select(report, profile), shop.today.addDays(-daysAgo));
        scan.Start();
        // EXPECT and not ASSERT, because ASSERT returns without a value and so compiles only in
        // functions that return void.
        EXPECT_TRUE(scan.Wait(60s));
        return scan.Outcome();
    }

    // What the profile's report tells; "-": not scanned, "3<5": it was at 5.
    QString shown(int report, int profile, bool isCompared = false) const
    {
        // An invalid day means that nobody looked, which differs from position 0: looked, and not
        // found.
        const auto text = [](const TPlace &place) { return place.Day.isValid() ? QString::number(place.Position) : "-"; };
        TRankData data(shop.store, shop.store.Select(report, profile));
        data.Load({});
        QStringList positions;
        for (const TCmpData &row : data.Rows())
            positions += text(row.Current) + (isCompared ? '<' + text(row.Compared) : QString());
        return positions.join(' ');
    }

    // The ids come back in the order of the profiles given, so ids[n] belongs to the nth profile
    // of the list.
    QList<int> add(int report, const QList<TNamedProfile> &profiles)
    {
        QList<int> ids;
        shop.store.ProfileChange([&](TProfileDocument &document) {
            for (const TNamedProfile &profile : profiles)
                ids += document.PutProfile(report, profile);
        });
        return ids;
    }

    // "number=position address" or "number=position #site" of each hit; queries apart by "|".
    QString stored(int report) const
    {
        QList<TQueryResult> queries = shop.store.Day(report, shop.today).Queries;
        // Sorted by engine and then keyword, so that the expected texts don't depend on the order
        // in which the queries were stored.
        std::ranges::sort(queries, {}, [](const TQueryResult &query) { return std::pair(query.Engine, query.Keyword); });
        QStringList texts;
        for (const TQueryResult &query : queries) {
            QStringList hits;
            // Number is the place among all results, the position leaves out the ads: behind one
            // ad at 1, the result at 14 has position 13, and the ad itself has 0.
            for (const THit &hit : query.Hits)
                hits += QString("%1=%2 ").arg(hit.Number).arg(hit.Position(1, true)) + (hit.Site ? QString("#%1").arg(hit.Site) : hit.Url);
            texts += hits.isEmpty() ? "nothing" : hits.join(", ");
        }
        return texts.join(" | ");
    }

    // Waits with the event loop running, for a minute at most, until the engines have a request in
    // hand that they don't answer. From then on a test can look at a scan that stands still.
    bool isHeld() { return QTest::qWaitFor([&] { return engines.isHolding(); }, 60'000); }

    FakeEngines engines;
    const TeaShop shop;
};

TEST_F(Scans, FindTheSiteItsMirrorsAndSubdomains)
{
    only(repMySite, {TeaShop::Alpha, TeaShop::Beta, TeaShop::InLeeds}, {TeaShop::Green});
    // Place 3 must not match, though its host ends in the same letters as the site. Places 14 and
    // 15 lie on the second page of ten, one on the site itself and one on a subdomain with a port.
    engines.show(TeaShop::Alpha, "green tea", {{1, "ad https://shop.test/offer"}, {2, "hidden"}, {3, "http://notshop.test/"},
                                               {14, "http://shop.test/gr%C3%BCn?a=1"}, {15, "https://blog.shop.test:8443/b"}});
    engines.show(TeaShop::Beta, "green tea", {{2, "http://www.shop-mirror.test/m"}});
    engines.show(TeaShop::Alpha, "green tea", {{30, "https://www.shop.test"}}, "Leeds");
    EXPECT_EQ(run(repMySite), soDone);
    // The ad at 1 is kept but doesn't end the search, which goes on to the first ordinary result
    // at 14. The subdomain at 15 is left out, as the first one is enough for this profile.
    EXPECT_EQ(stored(repMySite), "1=0 /offer, 14=13 /grün?a=1 | 2=2 shop-mirror.test/m | 30=30 /");
    // Without a location Alpha is asked for two pages, as 14 is on the second, and for Leeds
    // three, as 30 is on the third. Beta has its result on the first page.
    EXPECT_EQ(std::pair(engines.requests(TeaShop::Alpha), engines.requests(TeaShop::Beta)), std::pair(2 + 3, 1));
    for (const TQueryResult &query : shop.store.Day(repMySite, shop.today).Queries)
        EXPECT_EQ(query.Total, query.Engine == TeaShop::Beta ? 0 : FakeEngines::Total);
    EXPECT_TRUE(shop.store.ProfileLoad().Locations().first().HasResults);

    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green});
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.FirstOnly = false; });
    run(repMySite);
    // With FirstOnly off, 15 joins the others. The results of Beta and of Leeds stay in the day,
    // although the profile no longer asks for them.
    EXPECT_EQ(stored(repMySite), "1=0 /offer, 14=13 /grün?a=1, 15=14 blog.shop.test:8443/b | 2=2 shop-mirror.test/m | 30=30 /");
}

// Each profile keeps the figures that its own scan would have brought, whichever was the last to ask.
TEST_F(Scans, OfProfilesThatShareAKeywordLeaveEachOtherAlone)
{
    // Place 4 is on another host and counts just for the profiles that name it as a mirror, by
    // address or by mask.
    engines.show(TeaShop::Alpha, "green tea", {{4, "http://shop-mirror.test/m"}, {14, "http://shop.test/a"}, {15, "http://blog.shop.test/b"}, {25, "http://shop.test/c"}});
    const TNamedProfile all{.Name = "All", .Engines = {TeaShop::Alpha}, .Keywords = {TeaShop::Green}, .FirstOnly = false};
    TNamedProfile top10 = all, bare = all, first = all, mirror = all, mask = all;
    top10.Pages = 1;
    bare.Subdomains = false;
    first.FirstOnly = true;
    mirror.Mirrors = {"https://shop-mirror.test/index.html"};
    mask.Mirrors = {"*.shop-mirror.test"};
    // In the order of the ids below. The second profile reads one page, and 14 is beyond it, hence
    // "0". The third drops the subdomain at 15, and the fourth stops at 14.
    const char *const positions[] = {"14 15 25", "0", "14 25", "14", "4 14 15 25", "4 14 15 25"};
    const QList<int> ids = add(repMySite, {all, top10, bare, first, mirror, mask});
    // The shallow profile goes first on an empty day. Its scan proves nothing about places after
    // 10, so the deep profile must show "-" and not "0".
    run(repMySite, ids[1]);
    EXPECT_EQ(shown(repMySite, ids[1]), "0");
    EXPECT_EQ(shown(repMySite, ids[0]), "-") << "it looks further";
    // Up through the profiles and back down, so that wide scans follow narrow ones and narrow ones
    // follow wide ones, all on the same day.
    for (const int last : {0, 1, 2, 3, 4, 5, 3, 2, 1, 0}) {
        run(repMySite, ids[last]);
        EXPECT_EQ(shown(repMySite, ids[last]), positions[last]) << last;
        EXPECT_EQ(shown(repMySite, ids[0]), positions[0]) << "after " << last;
        EXPECT_EQ(shown(repMySite, ids[1]), "0") << "after " << last;
    }
    for (int profile = 0; profile < 6; ++profile)
        EXPECT_EQ(shown(repMySite, ids[profile]), positions[profile]) << profile;
}

TEST_F(Scans, ThatStopAtAPageCallNoOtherLost)
{
    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green});
    // Shows the results, sets FirstOnly and then scans. The setting stays in the profile
    // afterwards, so the last call also decides how the history is read.
    const auto scan = [&](int daysAgo, const FakeEngines::Results &results, bool firstOnly = true) {
        engines.show(TeaShop::Alpha, "green tea", results);
        shop.changeProfile(repMySite, [=](TNamedProfile &profile) { profile.FirstOnly = firstOnly; });
        run(repMySite, {}, daysAgo);
    };
    const FakeEngines::Results both{{2, "http://shop.test/b"}, {3, "http://shop.test/a"}};
    // On the first day only /a is there. On the second, /b at 2 ends the search before /a at 3 is
    // counted. The third day collects both, and the last finds neither.
    scan(3, {{3, "http://shop.test/a"}});
    scan(2, both);
    scan(1, both, false);
    scan(0, {});
    const TSelection selection = shop.store.Select(repMySite);
    const TRankHistory history = LoadHistory(shop.store, selection);
    THistoryOptions options{.Grouping = THistoryOptions::ByPageSe, .Period = 0};
    options.Offer(selection, history);
    const THistoryTable table(history, options);
    QStringList rows;
    for (const THistoryTable::THisInfo &row : table.Rows()) {
        rows += table.PageName(row);
        for (int day = 0; day < 4; ++day) {
            const auto values = table.Values(row, day);
            rows.last() += values ? QString("|%1").arg(values->Main) : QString("|");
        }
    }
    // A blank says that the scan stopped at the other page, a 0 that the page was looked for and
    // not found. The history is read with FirstOnly on again, so on the third day /a is blank too,
    // though that scan was asked for both.
    EXPECT_EQ(rows, QStringList({"/a|3|||0", "/b||2|2|0"}));
}

// The page drops from 8 to 12, and the scan of one page sees just that it is no longer among the
// first ten. For the shallow profile that is a 0. For the deep one the old 8 is wrong and the new
// place unknown, so it shows "-" until its own scan brings 12.
TEST_F(Scans, TellADeeperProfileNothingOfAPageThatHasLeftTheFirstResults)
{
    TNamedProfile deep{.Name = "Deep", .Engines = {TeaShop::Alpha}, .Keywords = {TeaShop::Green}, .Competitors = {TeaShop::Rival}}, top10 = deep;
    top10.Pages = 1;
    for (const int report : {repMySite, repCompetitors}) {
        const QString page = report == repMySite ? "http://shop.test/a" : "http://rival.test/";
        const QList<int> ids = add(report, {deep, top10});
        engines.show(TeaShop::Alpha, "green tea", {{8, page}});
        run(report, ids[0]);
        engines.show(TeaShop::Alpha, "green tea", {{12, page}});
        run(report, ids[1]);
        EXPECT_EQ(shown(report, ids[1]), "0");
        EXPECT_EQ(shown(report, ids[0]), "-");
        run(report, ids[0]);
        EXPECT_EQ(shown(report, ids[0]), "12");
    }
}

// Yesterday's scan read one page and can't tell where the page at 14 was. The deep profile
// therefore skips that day and compares 12 with the 14 of two days ago, while the shallow one has
// a 0 on either day.
TEST_F(Scans, AreComparedWithTheLastThatLookedAsFar)
{
    TNamedProfile deep{.Name = "Deep", .Engines = {TeaShop::Alpha}, .Keywords = {TeaShop::Green}}, top10 = deep;
    top10.Pages = 1;
    const QList<int> ids = add(repMySite, {deep, top10});
    engines.show(TeaShop::Alpha, "green tea", {{14, "http://shop.test/a"}});
    run(repMySite, ids[0], 2);
    run(repMySite, ids[1], 1);
    engines.show(TeaShop::Alpha, "green tea", {{12, "http://shop.test/a"}});
    run(repMySite, ids[0]);
    EXPECT_EQ(shown(repMySite, ids[0], true), "12<14");
    EXPECT_EQ(shown(repMySite, ids[1], true), "0<0");
}

// Yesterday has a deep scan and, after it, a shallow one that no longer finds green tea's page,
// now at 11. That gap in one query must not disqualify the whole day: black and white tea are
// compared with yesterday's 16, where falling back a day further would give 14<20.
TEST_F(Scans, AreComparedWithTheLastDayThoughAPageHadLeftTheFirstResultsThen)
{
    TNamedProfile deep{.Name = "Deep", .Engines = {TeaShop::Alpha}, .Keywords = {TeaShop::Green, TeaShop::Black, TeaShop::White}}, top10 = deep;
    top10.Pages = 1;
    const QList<int> ids = add(repMySite, {deep, top10});
    const auto show = [&](int green, int others) {
        engines.show(TeaShop::Alpha, "green tea", {{green, "http://shop.test/a"}});
        for (const char *keyword : {"black tea", "white tea"})
            engines.show(TeaShop::Alpha, keyword, {{others, "http://shop.test/a"}});
    };
    show(9, 20);
    run(repMySite, ids[0], 2);
    show(9, 16);
    run(repMySite, ids[0], 1);
    show(11, 16);
    run(repMySite, ids[1], 1);
    show(9, 14);
    run(repMySite, ids[0]);
    EXPECT_EQ(shown(repMySite, ids[0], true), "9<9 14<16 14<16");
}

// The results are the same on all three days, but yesterday's scan counted just the first page of
// the competitor, at 2, and the others count 4 as well. Equal scores show that like is compared
// with like.
TEST_F(Scans, CompareAScoreWithOneOfAsManyResults)
{
    engines.show(TeaShop::Alpha, "green tea", {{2, "http://rival.test/"}, {4, "http://rival.test/b"}});
    TNamedProfile all{.Name = "All", .Engines = {TeaShop::Alpha}, .Keywords = {TeaShop::Green}, .Competitors = {TeaShop::Rival}, .FirstOnly = false}, first = all;
    first.FirstOnly = true;
    const QList<int> ids = add(repScore, {all, first});
    run(repScore, ids[0], 2);
    run(repScore, ids[1], 1);
    run(repScore, ids[0]);
    TScoreData data(shop.store, shop.store.Select(repScore, ids[0]));
    data.Load({});
    EXPECT_EQ(data.Details()[0].Last.Score, data.Details()[0].Compared.Score);
}

TEST_F(Scans, FindCompetitorsForProfilesThatCountOtherResults)
{
    // For the profile of ordinary results, the ad at 2 drops out and 5 and 7 become 4 and 6. The
    // other profile takes the ad as the competitor's first result and keeps the places 2 and 7.
    engines.show(TeaShop::Alpha, "green tea", {{2, "ad http://rival.test/"}, {5, "http://rival.test/"}, {7, "http://leaf.test/"}, {9, "http://rival.test/b"}});
    TNamedProfile ordinary{.Name = "Ordinary", .Engines = {TeaShop::Alpha}, .Keywords = {TeaShop::Green}, .Competitors = {TeaShop::Rival, TeaShop::Leaf}}, all = ordinary;
    ordinary.SpecialResults = srOrdinaryOnly;
    all.SpecialResults = srWithOrdinary;
    const QList<int> ids = add(repCompetitors, {ordinary, all});
    // The number is both the profile that scans and the days back, so each pass starts on a day of
    // its own. Whichever profile asks, its scan has to serve both.
    for (const int asking : {1, 0}) {
        run(repCompetitors, ids[asking], asking);
        EXPECT_EQ(shown(repCompetitors, ids[0]), "4 6") << asking;
        EXPECT_EQ(shown(repCompetitors, ids[1]), "2 7") << asking;
    }
}

TEST_F(Scans, KeepBothPagesThatTwoProfilesHaveFoundInOnePlace)
{
    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green});
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.FirstOnly = false; });
    engines.show(TeaShop::Alpha, "green tea", {{5, "http://blog.shop.test/b"}, {6, "http://shop.test/a"}});
    run(repMySite);
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Subdomains = false; });
    engines.show(TeaShop::Alpha, "green tea", {{5, "http://shop.test/a"}, {6, "http://blog.shop.test/b"}});
    run(repMySite);
    // The second scan doesn't look for subdomains and so can't say that the blog has left place 5.
    // The site's own page was found again, so its new place 5 replaces the old 6, and two pages
    // share one place.
    EXPECT_EQ(stored(repMySite), "5=5 /a, 5=5 blog.shop.test/b");
}

// The second scan reads one page and can't see the result at 25. It must leave that hit in the day
// instead of taking it for lost.
TEST_F(Scans, OfCompetitorsKeepWhatADeeperScanHasFound)
{
    engines.show(TeaShop::Alpha, "green tea", {{3, "http://leaf.test/"}, {25, "http://rival.test/"}});
    for (const int report : {repCompetitors, repScore}) {
        only(report, {TeaShop::Alpha}, {TeaShop::Green});
        run(report);
        const QString before = stored(report);
        shop.changeProfile(report, [](TNamedProfile &profile) { profile.Pages = 1; });
        run(report);
        EXPECT_EQ(stored(report), before);
    }
}

TEST_F(Scans, CountResultsOfWhichOnlyTheSiteIsKnown)
{
    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green});
    only(repCompetitors, {TeaShop::Alpha}, {TeaShop::Green});
    // A hidden result still takes up its place, which is why the site at 4 keeps position 4. Where
    // just the site is known, the stored text has no path.
    engines.show(TeaShop::Alpha, "green tea", {{1, "hidden"}, {2, "site https://leaf.test"}, {4, "site https://www.shop.test"}});
    EXPECT_EQ(run(repMySite), soDone);
    EXPECT_EQ(stored(repMySite), "4=4 shop.test");
    EXPECT_EQ(run(repCompetitors), soDone);
    EXPECT_EQ(stored(repCompetitors), "2=2 #2");

    // The mirror is now a part of a site. The result at 2 tells the site and not the path, so the
    // query can be answered neither with yes nor with no.
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Mirrors = {"leaf.test/our-stall"}; });
    EXPECT_EQ(run(repMySite), soQueriesFailed) << "the second result may be ours, or another stall's";
}

TEST_F(Scans, GoOnUntilEveryCompetitorHasAResultThatCounts)
{
    // An ad at 1 and a subdomain at 4 don't settle the second competitor. Its first result that
    // counts is at 12, so a second page is needed, and the one at 25 is never reached.
    engines.show(TeaShop::Alpha, "green tea", {{1, "ad http://leaf.test/"}, {2, "http://rival-teas.test/"}, {3, "http://a.rival.test/"},
                                               {4, "http://a.leaf.test/"}, {12, "http://leaf.test/"}, {25, "http://rival.test/"}});
    for (const int report : {repCompetitors, repScore}) {
        only(report, {TeaShop::Alpha}, {TeaShop::Green});
        run(report);
    }
    EXPECT_EQ(engines.requests(TeaShop::Alpha), 2);
    EXPECT_EQ(stored(repCompetitors), "2=1 #1, 1=0 #2, 12=11 #2");
    // The score report also keeps the first competitor's further result at 3, which the report of
    // competitors leaves out.
    EXPECT_EQ(stored(repScore), "2=1 #1, 3=2 #1, 1=0 #2, 12=11 #2");
    // With FirstOnly off the scan no longer ends at 12 and so comes to the result at 25.
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.FirstOnly = false; });
    run(repScore);
    EXPECT_EQ(stored(repScore), "2=1 #1, 3=2 #1, 25=24 #1, 1=0 #2, 12=11 #2");
}

// A query that was answered without a hit is a result too and takes the place of the earlier hit.
// The text "nothing" stands for a stored query with no hits, not for a query that is absent.
TEST_F(Scans, ReplaceTheDaysResultAlsoByNothing)
{
    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green});
    shop.store.StoreResults(repMySite, shop.today, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {TeaShop::hit(5, "/")}}});
    run(repMySite);
    EXPECT_EQ(stored(repMySite), "nothing");
}

TEST_F(Scans, StoreNothingOfARefusedQueryUntilItIsMended)
{
    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green, TeaShop::Black});
    shop.store.StoreResults(repMySite, shop.today, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {TeaShop::hit(15, "/early")}}});
    // The site is on the second page, the one that gets refused, so the first page alone brings
    // nothing worth storing.
    engines.show(TeaShop::Alpha, "green tea", {{1, "ad http://ads.test/"}, {12, "http://shop.test/late"}});
    engines.refuse(TeaShop::Alpha, 2);
    TScaner scan(shop.store, shop.store.Select(repMySite), shop.today);
    QSet<QString> statuses;
    // A set, because the same status may be reported many times over.
    scan.OnProgress = [&](const TScanProgress &progress) { statuses += progress.Status; };
    scan.Start();
    ASSERT_TRUE(scan.Wait(60s));
    EXPECT_TRUE(std::ranges::any_of(statuses, [](const QString &status) { return status.startsWith("Asking again what failed (2 of 3). Started: "); }));
    EXPECT_EQ(scan.Outcome(), soQueriesFailed);
    // Finding nothing before the refusal doesn't mean that the site is gone, so the earlier hit
    // has to stay.
    EXPECT_EQ(stored(repMySite), "15=15 /early");
    // The two first pages are fetched once and not again in later rounds. With three rounds that
    // makes 2 + 3 = 5 requests.
    EXPECT_EQ(engines.requests(TeaShop::Alpha), 2 + std::max(1, JXSECmn::GetRetryConnect())) << "one refusal a round";
    // One error for each query, however many rounds were tried.
    ASSERT_EQ(scan.Errors().size(), 2);
    EXPECT_TRUE(scan.Errors()[0].Text().startsWith("Search engine: Alpha (-91005), Query: green tea, Error code: "));
    EXPECT_EQ(scan.States(), (QList{tsFailed, tsFailed}));

    // The 0 lifts the refusal, so the rescan can get the second pages.
    engines.refuse(TeaShop::Alpha, 2, 0);
    scan.RescanErrors();
    ASSERT_TRUE(scan.Wait(60s));
    EXPECT_EQ(scan.Outcome(), soDone);
    // Once the query is complete, its result replaces the early hit at 15.
    EXPECT_EQ(stored(repMySite), "12=11 /late | nothing");
    EXPECT_EQ(scan.Progress().Done, 2);
}

// Some engines refuse each page behind the first.
TEST_F(Scans, KeepWhatWasFoundBeforeARefusal)
{
    for (const char *phrase : {"green tea", "black tea"})
        engines.show(TeaShop::Alpha, phrase, {{2, "http://rival.test/"}, {3, "http://shop.test/"}, {12, "http://leaf.test/"}, {13, "http://shop.test/teas"}});
    // "2 -" has the first competitor from page one and the other unknown, not lost, since its
    // result is on the refused page. The site itself shows just its 3 until page two adds 13.
    for (const auto &[report, keyword, before, all] : {std::tuple(repCompetitors, TeaShop::Green, "2 -", "2 12"), {repMySite, TeaShop::Black, "3", "3 13"}}) {
        only(report, {TeaShop::Alpha}, {keyword});
        shop.changeProfile(report, [](TNamedProfile &profile) { profile.FirstOnly = false; });
        const TSelection selection = shop.store.Select(report);
        engines.refuse(TeaShop::Alpha, 2);
        TScaner scan(shop.store, selection, shop.today);
        scan.Start();
        ASSERT_TRUE(scan.Wait(60s));
        EXPECT_EQ(scan.Outcome(), soQueriesFailed);
        EXPECT_EQ(shown(report, selection.Profile.Id), before);
        TRankData data(shop.store, selection);
        data.Load({});
        // The query has hits in the store and still counts as absent, because it was not read to
        // its end. This is what marks it for another attempt.
        EXPECT_EQ(data.AbsentQueries(), QList{0});

        engines.refuse(TeaShop::Alpha, 2, 0);
        scan.RescanErrors();
        ASSERT_TRUE(scan.Wait(60s));
        EXPECT_EQ(shown(report, selection.Profile.Id), all);
    }
}

TEST_F(Scans, EndAtOnceWithAPlainReasonWhenNoHostIsFound)
{
    engines.unplug();
    TScaner scan(shop.store, shop.store.Select(repMySite), shop.today);
    // Atomic, so the count holds whichever thread the scan calls back on.
    std::atomic<int> failures = 0;
    scan.OnQueryFailed = [&](const auto &) { ++failures; };
    scan.Start();
    ASSERT_TRUE(scan.Wait(60s));
    EXPECT_EQ(failures, scan.Selection().QueryCount()) << "no query is asked again";
    TRankData data(shop.store, scan.Selection());
    // The reason for a failure comes from the scan, not from the stored days, so the report has to
    // be given the scan.
    data.Explain(scan);
    data.Load({});
    for (const TCmpData &row : data.Top())
        EXPECT_EQ(row.Failure, "nowhere.invalid was not found. Is this computer online?");
}

TEST_F(Scans, LeaveNoDayBehindWithoutAResult)
{
    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green});
    engines.refuse(TeaShop::Alpha, 2);
    run(repMySite);
    // The first page had no hit and the second was refused. Storing an empty day would look like a
    // scan that found nothing.
    EXPECT_TRUE(shop.store.Days(shop.store.Select(repMySite)).isEmpty());
    // Without an engine there are no queries at all, and that is raised as an error instead of
    // ending as a finished scan.
    only(repMySite, {}, {TeaShop::Green});
    EXPECT_TRUE(errorOf([&] { run(repMySite); }).contains("nothing to scan"));
}

TEST_F(Scans, AreFollowedByTheReportAndDropNothingWhenStopped)
{
    shop.storeThreeDays();
    only(repMySite, {TeaShop::InLeeds, TeaShop::Alpha}, {TeaShop::Green, TeaShop::Black});
    engines.show(TeaShop::Alpha, "green tea", {{1, "http://shop.test/green"}});
    engines.hold("black tea", 2);
    TScaner scan(shop.store, shop.store.Select(repMySite), shop.today);
    scan.Start();
    TRankData data(shop.store, scan.Selection());
    // Loaded for the day of the running scan, so that Follow can fill in its results as they come.
    data.Load({}, {}, scan.Day());
    ASSERT_TRUE(isHeld());
    EXPECT_TRUE(data.Follow(scan));
    // The scan is held and nothing has changed since the call before, so there is nothing new to
    // take over.
    EXPECT_FALSE(data.Follow(scan));
    EXPECT_EQ(data.Top()[0].Change(), chUp);
    EXPECT_EQ(std::pair(data.Top()[1].State, data.Top()[3].State), std::pair(tsScanning, tsWaiting));
    // The unfinished queries must not count as lost: one is found and up, and nothing is reported
    // as down.
    EXPECT_EQ(Summarize(data.Top()), (TRankSummary{.Found = 1, .Up = 1, .Kinds = {1}}));

    // The profiles change while the scan is under way. When it ends, it must not write back an
    // older copy of them, and the count of 4 below checks that the new keyword survives.
    shop.store.ProfileChange([](TProfileDocument &document) { document.PutKeyword({.Text = "added meanwhile"}); });
    scan.Stop(true);
    EXPECT_EQ(scan.Outcome(), soStopped);
    // Stop(true) comes back with the scan already ended, so no wait is needed here.
    EXPECT_FALSE(scan.IsScan());
    data.Load({});
    EXPECT_EQ(data.Top()[1].Change(), chUnknown);
    EXPECT_EQ(shop.store.ProfileLoad().Keywords().size(), 4);

    engines.release();
    // The two green tea queries were finished before the stop and stay stored. Passing just the
    // numbers 1 and 3 to Start makes up the day without asking the others again.
    ASSERT_EQ(data.AbsentQueries(), (QList{1, 3}));
    scan.Start(data.AbsentQueries());
    ASSERT_TRUE(scan.Wait(60s));
    EXPECT_EQ(stored(repMySite), "1=1 /green | nothing | nothing | nothing");
    EXPECT_EQ(scan.Outcome(), soDone);
}

TEST_F(Scans, PauseBetweenPages)
{
    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green});
    engines.hold("green tea", 1);
    TScaner scan(shop.store, shop.store.Select(repMySite), shop.today);
    scan.Start();
    ASSERT_TRUE(isHeld());
    scan.Pause();
    engines.release();
    // Waits for the bytes as well as for the state, so that the page held during the pause has
    // really come in. The count of 1 then shows that no second page was asked for.
    ASSERT_TRUE(QTest::qWaitFor([&] { return scan.States()[0] == tsPaused && scan.Progress().BytesInternet > 0; }, 60'000));
    EXPECT_EQ(engines.requests(TeaShop::Alpha), 1);
    scan.Resume();
    ASSERT_TRUE(scan.Wait(60s));
    EXPECT_EQ(stored(repMySite), "nothing");
}

TEST_F(Scans, TellOnceOfALocationThatIsNotTaken)
{
    shop.store.ProfileChange([](TProfileDocument &document) { document.PutLocation({.Id = 1, .Engine = TeaShop::Alpha, .Text = "Nowhere"}); });
    only(repMySite, {TeaShop::InLeeds}, {TeaShop::Green, TeaShop::Black});
    // Starts from a known state, as this knowledge is kept outside the shop's store and may hold
    // something from before.
    SeLocationInfo()->setState(TeaShop::Alpha, "Nowhere", lsApplied);
    std::atomic<int> notices = 0;
    // Called on the thread that posts the message, hence the atomic counter.
    const core::Subscription listener("log::messages", [&](const auto &, int, const QVariant &) { ++notices; }, core::PosterThread);
    run(repMySite);
    run(repMySite);
    // Two queries in two scans meet the refused location, yet the user is told once.
    EXPECT_EQ(notices, 1);
    EXPECT_EQ(SeLocationInfo()->getState(TeaShop::Alpha, "Nowhere"), lsNotAccepted);

    const QString file = platform::programFile("CACHE/selocation.qds");
    const auto kept = zqDataStore::IdStore_Create();
    ASSERT_TRUE(zqDataStore::IdStore_LoadFromFile(kept, file));
    // Moves the day kept with each of the engine's entries 400 days ahead of today, as if it had
    // been written while the clock was wrong. After the reload such an entry no longer counts.
    for (const auto &[id, slot] : kept->GetChild(TeaShop::Alpha)->slots())
        slot.child->SetValue(4, JXSECmn::DayNumber(QDate::currentDate()) + 400);
    zqDataStore::IdStore_SaveToFile(kept, file, {.tag = 6, .flags = 5});
    SeLocationInfo()->Load();
    EXPECT_EQ(SeLocationInfo()->getState(TeaShop::Alpha, "Nowhere"), lsApplied) << "the clock was ahead";
}

TEST_F(Scans, EndWithTheirSideWorkAndFailWhenTheyCannotSave)
{
    only(repMySite, {TeaShop::Alpha}, {TeaShop::Green});
    TScaner scan(shop.store, shop.store.Select(repMySite));
    QStringList messages;
    scan.OnMessage = [&](const QString &text) { messages += text; };
    platform::Event mayEnd(platform::Event::Manual);
    // The work waits for the event and then fails, so the test decides when it ends and can look
    // at the scan between the last position and the end.
    scan.AddSideWork([&](std::stop_token) {
        platform::waitFor(mayEnd, 60s, platform::Serve::Nothing);
        throw Exception("No visits");
    });
    scan.Start();
    // The positions are saved without waiting for the side work, while the scan as a whole goes on
    // until that is done too.
    EXPECT_TRUE(QTest::qWaitFor([&] { return stored(repMySite) == "nothing"; }, 60'000));
    EXPECT_TRUE(scan.IsScan());
    mayEnd.set();
    ASSERT_TRUE(scan.Wait(60s));
    EXPECT_EQ(messages, QStringList{"No visits"});
    EXPECT_EQ(scan.Outcome(), soQueriesFailed) << "the positions are good";

    // With the store removed, the next scan can get its results but not save them.
    shop.store.Remove();
    scan.Start();
    ASSERT_TRUE(scan.Wait(60s));
    EXPECT_EQ(scan.Outcome(), soFailed);
    // The first run did store its results, so this must tell of the latest run alone.
    EXPECT_FALSE(scan.HasStored()) << "a mailed report would show earlier positions as today's";
    EXPECT_TRUE(messages.last().startsWith("The results could not be saved"));
}

TEST_F(Scans, TellATaskOfNoMoreThanFiftyErrors)
{
    QList<int> keywords;
    shop.store.ProfileChange([&](TProfileDocument &document) {
        // The same text sixty times makes sixty queries, more than the limit. The markup in it
        // shows whether the messages are escaped.
        while (keywords.size() < 60)
            keywords += document.PutKeyword({.Text = "<b>"});
    });
    only(repMySite, {TeaShop::Alpha}, keywords);
    engines.refuse(TeaShop::Alpha, 1);
    // A bare object serves as the task. The listener is bound to it and hears just what is
    // reported to this task.
    const Ref<IInterface> task = std::make_shared<Object<IInterface>>();
    QStringList log;
    const auto note = [&](const auto &, int, const QVariant &item) { log += fromVariant<core::ILogItem>(item)->Record().text; };
    const core::Subscription listener("task::message", note, core::PosterThread, task);
    TScaner scan(shop.store, shop.store.Select(repMySite));
    ReportToTask(scan, task);
    scan.Start();
    ASSERT_TRUE(scan.Wait(60s));
    // The limit includes the closing note: 49 errors, the last of them at index 48, and then the
    // line that there are more.
    ASSERT_EQ(log.size(), 50);
    EXPECT_TRUE(log[48].contains("Query: &lt;b&gt;"));
    EXPECT_TRUE(log[49].contains("more than 50 errors"));

    // Held so that the rescan is still at work when it is stopped. The cancellation is told
    // although the limit was reached, and the 60 errors remain with the scan.
    engines.hold("<b>", 1);
    scan.RescanErrors();
    scan.Stop(true);
    EXPECT_EQ(log.last(), "Cancelled by user");
    EXPECT_EQ(scan.Errors().size(), 60);
}

} // namespace

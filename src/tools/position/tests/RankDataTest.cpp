/*
 * Checks how stored scans become rows that set the latest place of a query against an earlier one.
 * A test stores results in a shop of its own, changes the profile where needed and loads the data
 * anew; the rows then become one line of text, which checks order and places together. Position 0,
 * looked for but not found, must stay apart from "-", where nothing is known. The last two tests
 * check address ids and the history without a comparison.
 */
#include "Posicore/reports/RankData.h"
#include "TeaShop.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace JXSECmn;
using namespace Posicore;

namespace {

// "3<5": at 3, before at 5; "-": not scanned.
QString shown(const TCmpDataArr &rows, const TRankFilter &filter = DefaultFilters().first())
{
    // The day decides: without a valid one the place is "-", while 0 with a day is a scan that
    // found nothing.
    const auto place = [](const TPlace &at) { return at.Day.isValid() ? QString::number(at.Position) : "-"; };
    QStringList texts;
    for (const TCmpData &row : rows) {
        if (filter.Passes(row))
            texts += place(row.Current) + '<' + place(row.Compared);
    }
    return texts.join(' ');
}

// Selects anew on each call, so a changed profile or a newly stored scan shows up only after
// another call.
TRankData loaded(const TeaShop &shop, int report, const TComparison &comparison = {})
{
    TRankData data(shop.store, shop.store.Select(report));
    data.Load(comparison);
    return data;
}

TEST(RankData, ComparesTheLastScan)
{
    const TeaShop shop;
    EXPECT_EQ(shown(loaded(shop, repMySite).Top()), "-<- -<- -<- -<- -<- -<-");
    shop.storeThreeDays();
    // Green tea on Alpha was at 2, 5 and 3, so 5 is the previous place and 2 the best. A chosen
    // day without a scan gives way to the previous one. White tea stays 7<0 against the best, as
    // it was not found before.
    const struct { const char *what; TComparison comparison; const char *rows; } cases[] = {
        {"previous", {rcPrev}, "3<5 12<4 7<0 0<8 1<1 -<6"},
        {"none", {rcNone}, "3<- 12<- 7<- 0<- 1<- -<-"},
        {"chosen", {rcDate, 0, shop.first}, "3<2 12<4 7<0 0<9 1<1 -<6"},
        {"chosen and gone", {rcDate, 0, shop.first.addDays(-9)}, "3<5 12<4 7<0 0<8 1<1 -<6"},
        {"best", {rcBest}, "3<2 12<4 7<0 0<8 1<1 -<6"}};
    for (const auto &c : cases)
        EXPECT_EQ(shown(loaded(shop, repMySite, c.comparison).Top()), c.rows) << c.what;

    EXPECT_FALSE(loaded(shop, repMySite).Compared().HasEarlier);
    const TRankData data = loaded(shop, repMySite, {rcBest});
    EXPECT_EQ(data.Top()[1].Compared.Day, shop.second) << "the later of two equal days";
    EXPECT_EQ(data.Top()[1].Current, (TPlace{shop.third, 12, 2}));
    EXPECT_EQ(data.Urls().getWideById(data.Top()[3].Url), "/green") << "the page that has dropped";
    EXPECT_EQ(data.Top()[0].Competition, 1'000'000);
    // Counted from 0, query 5 is white tea on Beta, which has no answer on the last day.
    EXPECT_EQ(data.AbsentQueries(), QList{5});
}

TEST(RankData, ComparesWithTheLastAnswerOfAnEngineThatHadRefused)
{
    const TeaShop shop;
    shop.storeThreeDays(); // the last without Beta's "white tea"
    shop.store.StoreResults(repMySite, shop.today, {{TeaShop::Beta, TeaShop::White, 0, {}, {TeaShop::hit(14, "/white")}}});
    // The five queries not stored for today show the third day as compared. White tea on Beta has
    // nothing there and goes back to the 6 of the second.
    EXPECT_EQ(shown(loaded(shop, repMySite).Top()), "-<3 -<12 -<7 -<0 -<1 14<6");
    EXPECT_EQ(loaded(shop, repMySite).Top()[5].Compared.Day, shop.second);
    EXPECT_TRUE(loaded(shop, repMySite).Compared().HasEarlier) << "which the status line and reports tell";
    // A chosen day that has a scan is kept, even if this query has no answer in it.
    EXPECT_EQ(shown(loaded(shop, repMySite, {rcDate, 0, shop.third}).Top()), "-<3 -<12 -<7 -<0 -<1 14<-");
}

TEST(RankData, ComparesWithALastAnswerOfMonthsAgo)
{
    const TeaShop shop;
    const auto store = [&](int daysAgo, int engine, int position) {
        shop.store.StoreResults(repMySite, shop.today.addDays(-daysAgo), {{engine, TeaShop::Green, 0, {}, {TeaShop::hit(position, "/green")}}});
    };
    store(90, TeaShop::Beta, 5); // refused ever since
    // 61 daily scans now follow Beta's answer, so looking back over a few recent ones would miss
    // its 5.
    for (int daysAgo = 60; daysAgo >= 0; --daysAgo)
        store(daysAgo, TeaShop::Alpha, 3);
    EXPECT_EQ(shown(loaded(shop, repMySite).Top()), "3<3 -<- -<- -<5 -<- -<-");
    store(0, TeaShop::Beta, 7);
    EXPECT_EQ(shown(loaded(shop, repMySite).Top()), "3<3 -<- -<- 7<5 -<- -<-");
}

TEST(RankData, LeavesOutWhatAClockThatWasAheadHasStored)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const QString before = shown(loaded(shop, repMySite).Top());
    // Taken as the last scan, this one without hits would turn green tea's 3<5 into 0<3.
    shop.store.StoreResults(repMySite, shop.today.addYears(1), {{TeaShop::Alpha, TeaShop::Green}});
    EXPECT_EQ(shown(loaded(shop, repMySite).Top()), before);
    EXPECT_EQ(LoadHistory(shop.store, shop.store.Select(repMySite)).Scans.last().Day, shop.third);
}

TEST(RankData, LooksForTheBestOnlyInThePeriod)
{
    const TeaShop shop;
    const QDate start = GetMinPeriodDate(shop.today, 3);
    // Position 1 is a day too early for the period; 5 falls on its first day, which counts. A
    // period of 0 has no limit and so gives 1.
    for (const auto &[day, position] : {std::pair(start.addDays(-1), 1), {start, 5}, {shop.today, 9}})
        shop.store.StoreResults(repMySite, day, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {TeaShop::hit(position, "/")}}});
    EXPECT_EQ(loaded(shop, repMySite, {rcBest, 3}).Top()[0].Compared.Position, 5);
    EXPECT_EQ(loaded(shop, repMySite, {rcBest, 0}).Top()[0].Compared.Position, 1);
}

TEST(RankData, NamesTheDayOfACompetitionBesideTheBest)
{
    const TeaShop shop;
    for (const auto &[day, position, total] : {std::tuple(shop.first, 1, 500), {shop.second, 5, 900}})
        shop.store.StoreResults(repMySite, day, {{TeaShop::Alpha, TeaShop::Green, total, {}, {TeaShop::hit(position, "/")}}});
    shop.store.StoreResults(repMySite, shop.third, {{TeaShop::Beta, TeaShop::Green}}); // Alpha has refused
    // The total goes with the day of the best place, 500 on the first, not with the later 900.
    const TCmpData row = loaded(shop, repMySite, {rcBest}).Top()[0];
    EXPECT_EQ(std::pair(row.CompetitionDay, row.Competition), std::pair(shop.first, qint64(500)));
}

TEST(RankData, IsFilteredAndSummedUp)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const TCmpDataArr rows = loaded(shop, repMySite).Top();
    const QMap<QString, QString> expected{
        {"All results", "3<5 12<4 7<0 0<8 1<1 -<6"}, {"Added", "7<0"}, {"Changed", "3<5 12<4 7<0 0<8"}, {"Dropped", "0<8"},
        {"Moved up", "3<5"}, {"Moved down", "12<4"}, {"Ranked", "3<5 12<4 7<0 1<1"}, {"Not ranked", "0<8 -<6"},
        {"Only special results", ""}, {"In top-10", "3<5 7<0 1<1"}};
    // A filter without an entry above must show what Ranked shows.
    for (const TRankFilter &filter : DefaultFilters())
        EXPECT_EQ(shown(rows, filter), expected.value(filter.Name, expected["Ranked"])) << qPrintable(filter.Name);
    // One condition is enough: 1<1 passes as unchanged though it is on page 1, 12<4 by its page 2.
    EXPECT_EQ(shown(rows, {.Unchanged = true, .Page = {true, TNumberTest::Greater, 1}}), "12<4 1<1");
    // 0 is less than 259 too, but 0<8 stays out, since it has no rank to test.
    EXPECT_EQ(shown(rows, {.Position = {true, TNumberTest::Less, 259}}), "3<5 12<4 7<0 1<1");
    EXPECT_EQ(Summarize(rows).ReportValues(), (QList<std::pair<QString, int>>{{"found", 4}, {"up", 1}, {"down", 1}, {"add", 1}, {"drop", 1}}));
    EXPECT_EQ(Summarize(rows, {.Dropped = true}), TRankSummary{.Dropped = 1});
}

TEST(RankData, CountsTheKindsOfTheProfileAndListsEachPage)
{
    const TeaShop shop;
    // The two natural hits are at 4 and 9 overall, at 2 and 7 among natural ones; their addresses
    // differ only in how the space is written and mean one page.
    const THit ad{0, 1, 1, 1, {0, 1}, "/offer"}, page{0, 4, 1, 0, {2, 2}, "/a%20b"}, again{0, 9, 1, 0, {7, 2}, "/a b"};
    shop.store.StoreResults(repMySite, shop.first, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {TeaShop::hit(1, "/old"), TeaShop::hit(6, "/a b")}}});
    shop.store.StoreResults(repMySite, shop.second, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {ad, page, again}}});
    shop.changeProfile(repMySite, [](TNamedProfile &profile) {
        profile.Engines = {TeaShop::Alpha};
        profile.Keywords = {TeaShop::Green};
    });
    EXPECT_EQ(shown(loaded(shop, repMySite).Rows()), "2<1");
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.FirstOnly = false; });
    // Each page has its row: "/a b" went from 6 to 2, its hit at 7 adds none, and "/old" is lost.
    EXPECT_EQ(shown(loaded(shop, repMySite).Rows()), "2<6 0<1");

    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.SpecialResults = srWithOrdinary; });
    const TCmpDataArr rows = loaded(shop, repMySite).Rows();
    // Special results now count in the position, which puts the same page at 4.
    EXPECT_EQ(shown(rows), "1<0 4<6 0<1");
    EXPECT_EQ(shown(rows, {.SpecialOnly = true}), "1<0");
    EXPECT_EQ(shown(loaded(shop, repMySite, {rcBest}).Rows()), "1<0 4<6 0<1");
    EXPECT_EQ(Summarize(rows).Kinds[1], 1);
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.MarkedKinds = 0; });
    EXPECT_EQ(loaded(shop, repMySite).Top()[0].Kind, 0);
}

TEST(RankData, DoesNotCallAPageNewThatEarlierScansDidNotReach)
{
    const TeaShop shop;
    const THit first = TeaShop::hit(5, "/a"), deep = TeaShop::hit(25, "/b");
    // The last braces tell how deep the scan went, 10 results on 1 page, so it cannot say whether
    // "/b" was at 25 then.
    shop.store.StoreResults(repMySite, shop.first, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {first}, {}, {{"/", {10, 1}}}}});
    shop.store.StoreResults(repMySite, shop.second, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {first, deep}}});
    shop.changeProfile(repMySite, [](TNamedProfile &profile) {
        profile.Engines = {TeaShop::Alpha};
        profile.Keywords = {TeaShop::Green};
        profile.FirstOnly = false;
    });
    for (const TReportCmp mode : {rcPrev, rcBest})
        EXPECT_EQ(shown(loaded(shop, repMySite, {mode}).Rows()), "5<5 25<-") << mode;
}

TEST(RankData, CallsNoPageNewOrLostThatAnEngineMayHide)
{
    const TeaShop shop;
    const THit page = TeaShop::hit(5, "/a"), hidden = TeaShop::hit(3, "shop.test");
    shop.store.StoreResults(repMySite, shop.first, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {page}}, {TeaShop::Alpha, TeaShop::Black, 0, {}, {}}});
    shop.store.StoreResults(repMySite, shop.second, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {hidden}}, {TeaShop::Alpha, TeaShop::Black, 0, {}, {hidden}}});
    shop.changeProfile(repMySite, [](TNamedProfile &profile) {
        profile.Engines = {TeaShop::Alpha};
        profile.Keywords = {TeaShop::Green, TeaShop::Black};
        profile.FirstOnly = false;
    });
    // The hidden page at 3 may be "/a", so neither is "/a" lost nor the hidden one new. For black
    // tea the first scan found no page at all, so there it is new.
    EXPECT_EQ(shown(loaded(shop, repMySite).Rows()), "3<- -<5 3<0");
}

TEST(RankData, KnowsNothingOfACompetitorThatWasNotLookedFor)
{
    const TeaShop shop;
    shop.storeThreeDays();
    shop.store.ProfileChange([](TProfileDocument &document) { document.PutCompetitor({3, "new.test"}); });
    shop.changeProfile(repCompetitors, [](TNamedProfile &profile) {
        profile.Keywords = {TeaShop::Green};
        profile.Competitors += 3;
    });
    const TCmpDataArr rows = loaded(shop, repCompetitors).Rows();
    // Each engine has Rival, Leaf and the newcomer, who shows "-" and not 0.
    EXPECT_EQ(shown(rows), "3<5 20<20 -<- 0<8 20<20 -<-");
    // This is the best of all competitors for the query: 3 is Rival's on Alpha; on Beta its 0 does
    // not count, and Leaf's 20 remains.
    EXPECT_EQ(std::pair(rows[1].BestPosition, rows[3].BestPosition), std::pair(3, 20));
    const TCmpDataArr best = loaded(shop, repCompetitors, {rcBest}).Rows();
    EXPECT_EQ(shown(best), "3<2 20<20 -<- 0<8 20<20 -<-");
    EXPECT_EQ(best[1].Compared.Day, shop.third);
}

TEST(RankData, ACompetitorWithAnAdvertisementAloneWasLookedFor)
{
    const TeaShop shop;
    const THit ad{TeaShop::Rival, 1, 1, 1, {0, 1}};
    shop.store.StoreResults(repCompetitors, shop.today, {{TeaShop::Alpha, TeaShop::Green, 0, {TeaShop::Rival, TeaShop::Leaf}, {ad}, {}, {{"1", {30, 3}}, {"2", {30, 3}}}}});
    shop.changeProfile(repCompetitors, [](TNamedProfile &profile) {
        profile.Engines = {TeaShop::Alpha};
        profile.Keywords = {TeaShop::Green};
    });
    const TRankData data = loaded(shop, repCompetitors);
    EXPECT_EQ(shown(data.Rows()), "0<- 0<-");
    EXPECT_THAT(data.AbsentQueries(), testing::IsEmpty()) << "or the window would ask for another scan after each one";
}

TEST(UrlMap, GoesOnAfterAGivenId)
{
    TUrlMap urls;
    EXPECT_EQ(urls.SetUrl(10, "http://a.test/u"), 10);
    EXPECT_EQ(urls.Add("http://a.test/v"), 11);
    EXPECT_EQ(urls.SetUrl(5, "http://a.test/w"), 5);
    // %75 is an encoded u, so the known id 10 comes back and 20 stays unused: the next address
    // gets 12.
    EXPECT_EQ(urls.SetUrl(20, "http://a.test/%75"), 10);
    EXPECT_EQ(urls.Add("http://a.test/x"), 12);
    EXPECT_EQ(urls.getWideById(5), "http://a.test/w");
}

TEST(RankHistory, HasEveryScanOldestFirst)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const auto positions = [&](int report, QDate from) {
        TSelection selection = shop.store.Select(report);
        selection.Engines.removeFirst();
        // Leaves Beta with green and white tea, as the black tea at index 1 goes.
        selection.Keywords.remove(1);
        const TRankHistory history = LoadHistory(shop.store, selection, from);
        QString text;
        for (const auto &scan : history.Scans) {
            text += QString("[%1:").arg(shop.first.daysTo(scan.Day));
            for (const TRankHit &hit : history.HitsOf(scan))
                text += QString(" %1").arg(hit.Position);
            text += ']';
        }
        return text;
    };
    // Empty brackets are a scan without hits; white tea was not answered on the last day and has
    // none.
    EXPECT_EQ(positions(repMySite, {}), "[0: 9][0: 6][1: 8][1: 6][2:]");
    // Here a competitor looked for in vain is listed with 0, after the one found.
    EXPECT_EQ(positions(repCompetitors, shop.second), "[1: 8 20][1: 6 20][2: 20 0]");
}

} // namespace

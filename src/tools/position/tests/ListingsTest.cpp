// Indexed pages, competitors' indexation and snippets: from the engines' pages to tables, histories and mailed reports.
#include "JXSECmn/Tools.h"
#include "Posicore/scan/ResultReader.h"
#include "Posicore/listings/Listings.h"
#include "Posicore/scan/Scan.h"
#include "Posicore/reports/RankReports.h"
#include "TeaShop.h"
#include "ToolWindow.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "platform/system/Files.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqTreeTable/uTreeTable.h"
#include "shoot.h"
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QTemporaryDir>

using namespace JXSECmn;
using namespace Posicore;
using JXSEBaseDlg::TBaseDocframe;
using JXSEBaseDlg::TReportManagerFrame;
using testing::ElementsAre;
using testing::HasSubstr;
using zqStSkinTree::TTree;

// With C linkage the linker matches these by name alone and does not compare parameters, so the
// declarations have to be kept in step with the definitions by hand.
extern "C" TBaseDocframe *ZaraziIdxMySiteReport(TReportManagerFrame &);
extern "C" TBaseDocframe *ZaraziIdxCompReport(TReportManagerFrame &);
extern "C" TBaseDocframe *ZaraziSnippetsReport(TReportManagerFrame &);

namespace {

using Counts = std::array<int, 5>; // found, up, down, added, removed
constexpr int Alpha = TeaShop::Alpha, Beta = TeaShop::Beta;

// The tests depend on this order: some compare whole arrays, others read only [3] for added or [4]
// for removed. Values left out of a Counts literal are zero, so Counts{2} means two found and no
// changes.
Counts countsOf(const JXSEIntf::TChangeSummary &summary)
{
    return {summary.Found, summary.Up, summary.Down, summary.Added, summary.Removed};
}

// Uses the default locale, so the expected texts do not depend on the language of the machine that
// runs the tests.
QString shownDay(QDate day)
{
    return QLocale().toString(day, QLocale::ShortFormat);
}

// Tests either run a real scan against the fake engines or store a day's listings directly, then
// look at the loaded data, the summary or the tool window. Listings are removed before and after
// each test, as days left in the store would serve as earlier results to compare with.
class Listings : public testing::Test
{
protected:
    Listings() { RemoveListings(shop.store); }
    ~Listings() override { RemoveListings(shop.store); }

    // Takes the selection when called, so changes to the profile have to come first. The outcome
    // is read only after the wait. A scan that hangs is reported after a minute, with EXPECT
    // because ASSERT cannot be used in a function that returns a value.
    TScanOutcome scan(int report, QDate day)
    {
        TScaner scan(shop.store, shop.store.Select(report), day);
        scan.Start();
        EXPECT_TRUE(scan.Wait(std::chrono::minutes(1)));
        return scan.Outcome();
    }
    // Reads the store anew on each call and so sees what was stored since the last one. Without an
    // argument it uses the default comparison.
    TListingData load(int report, const TComparison &comparison = {})
    {
        TListingData data(shop.store, shop.store.Select(report));
        data.Load(comparison);
        return data;
    }
    Counts summary(int report, const TComparison &comparison = {}) { return countsOf(BuildListingTable(load(report, comparison)).Summary); }

    // Stores one engine's list for a day without a scan. A second call for the same day with
    // another engine adds to that day, which the history test relies on.
    void storePages(QDate day, int engine, const QStringList &paths)
    {
        TQueryResult result{engine};
        for (const QString &path : paths)
            result.Listed.append({"https://shop.test" + path});
        StoreListings(shop.store, repIndexed, day, {result});
    }
    // Alpha counts 900, 100 and 400 pages for the rival on three successive days, and 7 for the
    // leaf shop on each. Beta knows only the rival, with 5 on the second day and 0 on the third.
    // It is never asked about the leaf shop, so that "not scanned" can be told from "none".
    void storeCounts()
    {
        for (int day = 0; const qint64 rival : {900, 100, 400}) {
            StoreListings(shop.store, repCompetitorsIndexed, shop.first.addDays(day), {{Alpha, TeaShop::Rival, rival}, {Alpha, TeaShop::Leaf, 7}});
            ++day;
        }
        StoreListings(shop.store, repCompetitorsIndexed, shop.second, {{Beta, TeaShop::Rival, 5}});
        StoreListings(shop.store, repCompetitorsIndexed, shop.third, {{Beta, TeaShop::Rival, 0}});
        // The tables must still show the 400 of the third day and not this 1: a day in the future
        // is not taken for the latest.
        StoreListings(shop.store, repCompetitorsIndexed, QDate::currentDate().addDays(9), {{Alpha, TeaShop::Rival, 1}}); // the clock was ahead
    }
    // The callback is registered before the menu entry is triggered, so that it is ready when the
    // dialog opens. After the look, reject() closes the dialog.
    static void history(const ToolWindow &tool, const QString &title, const QString &entry, const std::function<void(QDialog &, TTree &)> &look)
    {
        inDialog(title, [&](QDialog &dialog) { look(dialog, *dialog.findChild<TTree *>()), dialog.reject(); });
        ToolWindow::entry(&tool.page().View().Menu(), entry)->trigger();
    }

    FakeEngines engines;
    const TeaShop shop;
};

} // namespace

TEST_F(Listings, OnlyAWholeListOfIndexedPagesCounts)
{
    // Places 2 and 3 are the same page without and with its scheme. Place 25 is found only if the
    // scan reads on beyond the first results, and the advertisement and the foreign site must not
    // get into the list.
    engines.show(Alpha, "www.shop.test", {{1, "ad http://ad.test/"}, {2, "shop.test/a"}, {3, "http://shop.test/a"}, {25, "http://shop.test/late"}, {30, "http://other.test/"}});
    ASSERT_EQ(scan(repIndexed, shop.first), soDone);
    const QStringList urls = ListedUrls(load(repIndexed));
    EXPECT_THAT(urls, testing::IsSupersetOf({"http://shop.test/a", "http://shop.test/late", "http://www.shop.test/5"}));
    EXPECT_THAT(urls.filter(QRegularExpression("//(ad|other)")), testing::IsEmpty());
    const Counts before = summary(repIndexed);
    // With no earlier day to compare with, the pages count as found and none as added.
    EXPECT_EQ(before, (Counts{int(urls.size())}));

    engines.show(Beta, "www.shop.test", {{12, "site https://shop.test"}});
    engines.refuse(Alpha, 2);
    EXPECT_EQ(scan(repIndexed, shop.second), soQueriesFailed);
    // The second day must not appear at all. If a list that was broken off were stored, the pages
    // it did not reach would look removed.
    EXPECT_EQ(load(repIndexed).Days(), QList{shop.first});
    EXPECT_EQ(summary(repIndexed), before);
}

TEST_F(Listings, ACountIsKeptWholeAndAMissingOneIsNoZero)
{
    shop.store.ProfileChange([](TProfileDocument &document) { document.PutCompetitor({TeaShop::Leaf, "leaf.test/index.html"}); }); // as it was pasted once
    // Atomic because the fake engines may call the function below from another thread than the one
    // that reads the flag.
    std::atomic<bool> asksForPage = false;
    engines.otherwise = [&](int, const QString &asked) {
        asksForPage = asksForPage || asked.contains(u'/');
        return FakeEngines::Results();
    };
    EXPECT_EQ(scan(repCompetitorsIndexed, shop.first), soQueriesFailed);
    // The competitor's address has a path, but the engines are to be asked about the domain only,
    // so no query may contain a slash.
    EXPECT_FALSE(asksForPage);
    const TListingData data = load(repCompetitorsIndexed);
    EXPECT_EQ(data.Last(data.Selection().QueryIndex(Alpha, TeaShop::Leaf)).Total, FakeEngines::Total);
    // -1 stands for a count that is not known, as opposed to 0, which is an answer.
    EXPECT_EQ(data.Last(data.Selection().QueryIndex(Beta, TeaShop::Leaf)).Total, -1);
    // One request for each of the two competitors: a count needs no further pages of results.
    EXPECT_EQ(engines.requests(Alpha), 2);
}

TEST_F(Listings, WhatAnEngineNeverTellsIsUnknownAndNotMissing)
{
    // This earlier count shows that Beta was able to answer once. The later scan without a total
    // must neither fail, nor be listed as absent, nor fall back on this 5.
    StoreListings(shop.store, repCompetitorsIndexed, shop.first, {{Beta, TeaShop::Rival, 5}});
    engines.tellNoTotal(Beta);
    ASSERT_EQ(scan(repCompetitorsIndexed, shop.today), soDone);
    EXPECT_THAT(load(repCompetitorsIndexed).AbsentQueries(), testing::IsEmpty());
    const ToolWindow tool(shop.url, {{"ZaraziIdxCompReport", ZaraziIdxCompReport}});
    const QString total = QLocale().toString(FakeEngines::Total);
    EXPECT_THAT(tool.rows(), ElementsAre("http://leaf.test/|" + total + "|Unknown", "Rival|" + total + "|Unknown"));
    EXPECT_TRUE(tool.control("pnAbsent").isHidden());
    history(tool, "Site indexation history", "Site indexation", [&](QDialog &dialog, TTree &tree) {
        control<QComboBox>(dialog, "cbSite").setCurrentIndex(1);
        // On the first day only Beta has a count, so Alpha's cell is empty. On the day of the scan
        // Beta did answer, but without a total, hence "Unknown" and not an empty cell.
        EXPECT_THAT(ToolWindow::rows(tree), ElementsAre(shownDay(shop.first) + "||5", shownDay(shop.today) + '|' + total + "|Unknown"));
    });
}

TEST_F(Listings, ADropShowsAlsoAfterADayWithoutTotal)
{
    for (const auto &[day, total] : {std::pair(shop.first, 900), {shop.second, -1}, {shop.third, 500}})
        StoreListings(shop.store, repCompetitorsIndexed, day, {{Alpha, TeaShop::Rival, total}});
    const TListingData data = load(repCompetitorsIndexed);
    // The day with -1 is passed over in the search for the value before, which makes it 900. The
    // change shown below is therefore 900 - 500 = 400.
    EXPECT_EQ(data.Before(data.Selection().QueryIndex(Alpha, TeaShop::Rival)).Total, 900);
    const ToolWindow tool(shop.url, {{"ZaraziIdxCompReport", ZaraziIdxCompReport}});
    history(tool, "Site indexation history", "Site indexation", [&](QDialog &dialog, TTree &tree) {
        control<QComboBox>(dialog, "cbSite").setCurrentIndex(1);
        const auto *newest = tree.Root()->shown().back();
        EXPECT_EQ(tree.Items().cell(*newest, 1).change.by, 400);
        const PlotwiseImpl::TXSeries &line = control<XSvxPack::TXSvxVisualChart>(dialog, "Chart").Chart().Series(0);
        ASSERT_EQ(line.points.size(), 3);
        // The unknown day keeps its point in the series, so that the dates stay aligned, but it is
        // not drawn as a fall to zero.
        EXPECT_FALSE(line.points[1].drawn());
        control<QCheckBox>(dialog, "cbChange").click();
        // Of the three days the one without a total is no change and drops out, leaving 900 and
        // 500.
        EXPECT_EQ(ToolWindow::rows(tree).size(), 2);
        control<QCheckBox>(dialog, "cbChange").click(); // it is kept
    });
}

TEST_F(Listings, PagesOfOtherSitesAnswerNothing)
{
    QString listed = "http://other.test/%1";
    // Captures the address by reference, so the assignment further down changes the answers
    // without a new function. The replacement works on a copy, which keeps the %1 for the next
    // place.
    engines.otherwise = [&](int, const QString &) {
        FakeEngines::Results others;
        for (int place = 1; place <= 30; ++place)
            others[place] = QString(listed).replace("%1", QString::number(place));
        return others;
    };
    for (const int report : {repIndexed, repCompetitorsIndexed}) {
        // Thirty results, none of them from the site asked for, mean that the engine ignored the
        // restriction. That counts as a failed query and no day is stored, as an empty day would
        // look like a loss of pages.
        EXPECT_EQ(scan(report, shop.today), soQueriesFailed) << report;
        EXPECT_THAT(load(report).Days(), testing::IsEmpty()) << report;
    }
    listed = "hidden"; // but how many there are is told
    engines.tellNoTotal(Beta);
    engines.show(Alpha, "green tea", {}); // empties the cache
    EXPECT_EQ(scan(repCompetitorsIndexed, shop.today), soDone);
}

TEST_F(Listings, CountsAreComparedAsAsked)
{
    storeCounts();
    // The latest values are 400 for the rival and 7 for the leaf shop, which makes two found,
    // while Beta's 0 is none. Against the day before, 100 to 400 is up and Beta's 5 to 0 is
    // removed. Against the first day, 900 to 400 is down and Beta has nothing to lose yet. Against
    // the best, 900 and 5 give one down and one removed.
    const struct { const char *what; TComparison comparison; Counts expected; } cases[] = {
        {"previous", {rcPrev}, {2, 1, 0, 0, 1}},
        {"none", {rcNone}, {2}},
        {"a day before Beta's first", {rcDate, 0, shop.first}, {2, 0, 1}},
        {"best", {rcBest}, {2, 0, 1, 0, 1}}};
    for (const auto &c : cases)
        EXPECT_EQ(summary(repCompetitorsIndexed, c.comparison), c.expected) << c.what;
}

TEST_F(Listings, IndexedPagesWithTheirHistory)
{
    storePages(shop.first, Alpha, {"/a", "/b"});
    storePages(shop.second, Alpha, {"/b", "/c"});
    storePages(shop.third, Alpha, {"/a", "/b"});
    storePages(shop.third, Beta, {"/a"}); // its first scan adds nothing
    const ToolWindow tool(shop.url, {{"ZaraziIdxMySiteReport", ZaraziIdxMySiteReport}});
    // The columns are the page, the number of engines that list it, Alpha and Beta. Alpha lists /a
    // again after a day without it, so it is added there, while Beta has no earlier list to
    // compare with.
    EXPECT_THAT(tool.rows(), ElementsAre("https://shop.test/a|2|Added|Found", "https://shop.test/b|1|Found", "https://shop.test/c|-|No longer found"));
    EXPECT_EQ(countsOf(tool.window->GetMainReportData().Summary), (Counts{2, 0, 0, 0, 1})) << "what Beta lists may not be new";

    history(tool, "Page indexation history", "Page indexation", [&](QDialog &dialog, TTree &tree) {
        control<QComboBox>(dialog, "cbPage").setCurrentIndex(2);
        // The third entry is /c, which Alpha listed on the second day only. Beta's column has a
        // "-" on the third day, the only one on which it was scanned.
        EXPECT_THAT(ToolWindow::rows(tree), ElementsAre(shownDay(shop.first) + "|-", shownDay(shop.second) + "|Added", shownDay(shop.third) + "|No longer found|-"));
    });

    // Column 3 is Beta. Without it /a is listed by one engine and counts as added after all, so
    // the summary turns from two found into one found and one added. Hidden columns thus take part
    // neither in the rows nor in the summary.
    tool.page().View().Tree().Header().hideSection(3);
    Q_EMIT tool.page().View().Tree().Header().Adjusted();
    EXPECT_TRUE(ToolWindow::waitFor([&] { return tool.rows().value(0).startsWith("https://shop.test/a|1"); }));
    EXPECT_EQ(countsOf(tool.window->GetMainReportData().Summary), (Counts{1, 0, 0, 1, 1}));
}

TEST_F(Listings, ASiteThatMovedToHttpsKeepsItsPages)
{
    StoreListings(shop.store, repIndexed, shop.first, {{.Engine = Alpha, .Listed = {{"http://www.shop.test/a"}, {"http://www.shop.test/gone"}}}});
    storePages(shop.second, Alpha, {"/a", "/new"});
    EXPECT_THAT(ListedUrls(load(repIndexed)), ElementsAre("http://www.shop.test/gone", "https://shop.test/a", "https://shop.test/new"));
    EXPECT_EQ(summary(repIndexed), (Counts{1, 0, 0, 1, 1}));
}

TEST_F(Listings, WhatMayStandBeyondTheEndOfAListIsNeitherRemovedNorAdded)
{
    storePages(shop.first, Alpha, {"/far"});
    const TResultReader reader(shop.url, shop.store.Select(repIndexed));
    TPartialQuery query = reader.Begin(Alpha, 0);
    JXSEJobCmn::TSEDataRecord page;
    // Fills the list up to the most pages that are read, so the reader has to take it for cut off.
    // The page /far may then stand beyond its end.
    page.Results.fill({.Url = "http://shop.test/near"}, mostIndexedPages);
    reader.Read(query, page);
    StoreListings(shop.store, repIndexed, shop.second, {query.Result});
    // Index 4 is what was removed: /far is missing from a list that was cut off, which proves
    // nothing. Index 3 below is what was added: its return on the third day is no news for the
    // same reason.
    EXPECT_EQ(summary(repIndexed)[4], 0);
    storePages(shop.third, Alpha, {"/far"});
    EXPECT_EQ(summary(repIndexed)[3], 0);

    const ToolWindow tool(shop.url, {{"ZaraziIdxMySiteReport", ZaraziIdxMySiteReport}});
    history(tool, "Page indexation history", "Page indexation", [&](QDialog &dialog, TTree &tree) {
        control<QComboBox>(dialog, "cbPage").setCurrentText("https://shop.test/far");
        // The day of the cut list shows a plain "-" and not "No longer found", and the day after
        // says "Found" and not "Added".
        EXPECT_THAT(ToolWindow::rows(tree), ElementsAre(shownDay(shop.first) + "|Found", shownDay(shop.second) + "|-", shownDay(shop.third) + "|Found"));
    });
}

TEST_F(Listings, IndexationWithBothHistories)
{
    storeCounts();
    const ToolWindow tool(shop.url, {{"ZaraziIdxCompReport", ZaraziIdxCompReport}});
    // Beta was never asked about the leaf shop, hence "Not scanned". For the rival it answered 0,
    // which is shown as "-".
    EXPECT_THAT(tool.rows(), ElementsAre("http://leaf.test/|7|Not scanned", "Rival|400|-"));
    TTree &sites = tool.page().View().Tree();
    EXPECT_TRUE(sites.Items().cell(*sites.Root()->shown().front(), 2).translate) << "a client reads it, too";
    history(tool, "Site indexation history", "Site indexation", [&](QDialog &dialog, TTree &tree) {
        EXPECT_EQ(ToolWindow::rows(tree).size(), 3);
        control<QCheckBox>(dialog, "cbChange").click();
        // The leaf shop has 7 pages on each day, so only the first day remains when unchanged days
        // are hidden. The rival's 900, 100 and 400 differ each time, so it keeps its three rows
        // under the same filter.
        EXPECT_THAT(ToolWindow::rows(tree), ElementsAre(shownDay(shop.first) + "|7"));
        control<QComboBox>(dialog, "cbSite").setCurrentIndex(1);
        EXPECT_EQ(ToolWindow::rows(tree).size(), 3);
    });
    history(tool, "All sites", "All sites", [&](QDialog &dialog, TTree &tree) {
        EXPECT_EQ(ToolWindow::rows(tree).value(1), " Rival|900");
        // Turns the nesting round: days now stand below a site and no longer sites below a day.
        // The leading blank in a row's text marks the lower level.
        control(dialog, "Grouping").findChildren<QAbstractButton *>().last()->click();
        EXPECT_THAT(ToolWindow::rows(tree), ElementsAre("Rival", ' ' + shownDay(shop.first) + "|900", ' ' + shownDay(shop.second) + "|100|5",
                                                        ' ' + shownDay(shop.third) + "|400|-"));
    });
}

TEST_F(Listings, ResultsOfAnEarlierScanNameTheirDay)
{
    storeCounts();
    StoreListings(shop.store, repCompetitorsIndexed, shop.third.addDays(1), {{Alpha, TeaShop::Rival, 500}});
    // The newest day has a result from Alpha only. Beta's cell falls back on the third day and
    // says so, as its "-" would otherwise pass for a result of the newest day.
    EXPECT_EQ(ToolWindow(shop.url, {{"ZaraziIdxCompReport", ZaraziIdxCompReport}}).rows().value(1), "Rival|500|- (" + shownDay(shop.third) + ')');

    const QList<TListedPage> pages{{.Url = "https://shop.test/", .Title = "Teas", .Number = 3, .Ordinary = 3, .Page = 1}};
    StoreListings(shop.store, repSnippets, shop.first, {{.Engine = Alpha, .Keyword = TeaShop::Green, .Listed = pages}});
    StoreListings(shop.store, repSnippets, shop.second, {{.Engine = Alpha, .Keyword = TeaShop::Black, .Listed = pages}});
    // The two keywords are columns here. Black tea was scanned on the latest day and shows its
    // bare place, while the place for green tea comes from the day before and names it.
    EXPECT_EQ(ToolWindow(shop.url, {{"ZaraziSnippetsReport", ZaraziSnippetsReport}}).rows().value(1), " /|3|3 (" + shownDay(shop.first) + ')');
}

TEST_F(Listings, ASiteOnANewDomainHasNotLostThePagesOfTheFormerOne)
{
    // An address on another domain than the shop's, as results look that were stored before the
    // site moved.
    const QList<TListedPage> former{{.Url = "https://former.test/a", .Number = 3, .Ordinary = 3, .Page = 1}};
    StoreListings(shop.store, repIndexed, shop.first, {{.Engine = Alpha, .Listed = former}});
    StoreListings(shop.store, repSnippets, shop.first, {{.Engine = Alpha, .Keyword = TeaShop::Green, .Listed = former}});
    EXPECT_EQ(summary(repIndexed), (Counts{1, 0, 0, 0, 0}));
    storePages(shop.second, Alpha, {"/a", "/b"});
    StoreListings(shop.store, repSnippets, shop.second, {{.Engine = Alpha, .Keyword = TeaShop::Green}});
    // Lists from different domains are not compared: /a and /b are found but not added, and the
    // former page is not removed. On the third day both lists come from the new domain again, so
    // the missing /b does count.
    EXPECT_EQ(summary(repIndexed), (Counts{2, 0, 0, 0, 0}));
    EXPECT_EQ(summary(repSnippets), Counts{});
    storePages(shop.third, Alpha, {"/a"});
    EXPECT_EQ(summary(repIndexed), (Counts{1, 0, 0, 0, 1}));
}

TEST_F(Listings, AnEngineThatRefusedKeepsItsIndexedPagesUnderTheirDay)
{
    storePages(shop.first, Alpha, {"/a"});
    storePages(shop.first, Beta, {"/a"});
    storePages(shop.second, Alpha, {"/a"});
    const TListingData data = load(repIndexed);
    const auto table = BuildListingTable(data).Table;
    // Locate() moves to the engine's column and Caption() then reads the column reached, so the
    // first call has to succeed before the second means anything.
    const auto caption = [&](int engine) { return table->Columns().Locate(engine) ? table->Columns().Caption() : QString(); };
    EXPECT_EQ(caption(Alpha), "Alpha");
    EXPECT_EQ(caption(Beta), "Beta on " + shownDay(shop.first));
}

TEST_F(Listings, SnippetsFromTheStartButtonOn)
{
    engines.show(Alpha, "green tea", {{7, "https://shop.test/green"}, {15, "https://shop.test/gone"}});
    ASSERT_EQ(scan(repSnippets, shop.first), soDone);
    // The advertisement at place 1 is not counted, so place 4 becomes 3 and place 12 becomes 11.
    // The page /green stands there twice, and the better place is the one shown.
    engines.show(Alpha, "green tea", {{1, "ad https://shop.test/offer"}, {4, "https://shop.test/green"}, {6, "https://shop.test/green"},
                                      {12, "https://blog.shop.test/x"}});
    engines.show(Beta, "black tea", {{2, "site https://shop.test"}});
    // Holds back one query, so that the table can be looked at in the middle of the scan: it has
    // to show finished keywords while others are still being scanned. Until release() the scan
    // cannot end.
    engines.hold("white tea", 2);

    const ToolWindow tool(shop.url, {{"ZaraziSnippetsReport", ZaraziSnippetsReport}});
    tool.click("StartStopTBXButton");
    EXPECT_TRUE(ToolWindow::waitFor([&] { return tool.rows().join(' ').contains("Scanning...") && tool.rows().contains(" /green||3"); }));
    engines.release();
    // Two waits, because the end of the scan does not yet mean that the table shows its last
    // results.
    EXPECT_TRUE(ToolWindow::waitFor([&] { return !tool.page().IsScanning(); }));
    tool.waitUntilIdle();
    EXPECT_THAT(tool.rows(), ElementsAre("Alpha", " blog.shop.test/x||11", " /gone||-", " /green||3", "Beta", " shop.test (page not disclosed)|2"));
    // Three snippets are found: /green, the blog's and the one whose page Beta does not disclose.
    // /green went up from 7 to 3, the other two are new, and /gone was removed.
    EXPECT_EQ(countsOf(tool.window->GetMainReportData().Summary), (Counts{3, 1, 0, 2, 1}));

    TTree &tree = tool.page().View().Tree();
    // The first group is Alpha, its third row /green, and column 2 the keyword green tea.
    const auto green = tree.Items().cell(*tree.Root()->shown()[0]->shown()[2], 2);
    EXPECT_THAT(green.toolTip.toStdString(), HasSubstr("position: 7"));
    EXPECT_THAT(green.toolTip.toStdString(), HasSubstr("snippet has changed"));
    shoot(*tool.window, "snippets");
    const QTemporaryDir folder;
    const auto report = tool.page().CreateJXReport();
    const auto file = report->Renderer<jxReport::IreportRendererCSV>();
    file->SetFileName(folder.filePath("snippets.csv"));
    file->Render();
    // 7 - 3 gives the rise of 4. The title says "Result 4" because the fake engine numbers its
    // results with the advertisement included.
    EXPECT_THAT(platform::readFile(folder.filePath("snippets.csv")).toStdString(), HasSubstr("3 (▲4) Result 4 What result 4 says"));
    history(tool, "Snippet history", "Changes history", [&](QDialog &dialog, TTree &tree) {
        EXPECT_THAT(ToolWindow::rows(tree), ElementsAre(shownDay(shop.today) + "|-|-|-", shownDay(shop.first) + "|-|-|-")); // black tea
        control<QComboBox>(dialog, "cbPhrase").setCurrentIndex(1);
        EXPECT_EQ(ToolWindow::rows(tree).size(), 5);
        control<QCheckBox>(dialog, "cbChange").click();
        EXPECT_TRUE(control<QLabel>(dialog, "StatusBar").text().contains("changes only"));
    });

    shop.changeProfile(repSnippets, [](TNamedProfile &profile) { profile.SnippetOption = true, profile.Subdomains = false, profile.Engines = {Alpha}; });
    control(*tool.window, "Tab").findChildren<QAbstractButton *>().last()->click();
    // The stored scan is only shown in another way: with advertisements counted, /offer appears at
    // 1 and /green stands at 4 instead of 3. The blog is gone with the subdomains, and the rows
    // are now grouped by keyword.
    EXPECT_TRUE(ToolWindow::waitFor([&] { return tool.rows() == QStringList{"black tea", "green tea", " /gone|-", " /green|4", " /offer|1", "white tea"}; }));
}

TEST_F(Listings, SnippetsThatMovedOrStandBeyondTheEndOfAScanAreNeitherNewNorGone)
{
    // Sets how many results are read before it scans, because the scan takes its selection from
    // the profile at its start. The summary then compares with the day scanned before.
    const auto scanTo = [this](int results, QDate day) {
        shop.changeProfile(repSnippets, [=](TNamedProfile &profile) { profile.ByPages = false, profile.Results = results, profile.Engines = {Alpha}; });
        EXPECT_EQ(scan(repSnippets, day), soDone);
        return summary(repSnippets);
    };
    engines.show(Alpha, "green tea", {{3, "http://shop.test/green"}, {5, "https://shop.test/old"}, {15, "https://shop.test/deep"}});
    scanTo(20, shop.first);
    engines.show(Alpha, "green tea", {{4, "https://www.shop.test/green"}, {15, "https://shop.test/deep"}});
    EXPECT_EQ(scanTo(10, shop.second), (Counts{1, 0, 1, 0, 1}));
    // Reading 20 results finds /deep again. It is not added, because the scan before could not
    // have seen it.
    EXPECT_EQ(scanTo(20, shop.third), (Counts{2, 0, 0, 0, 0}));
    engines.show(Alpha, "green tea", {{4, "site https://shop.test"}});
    EXPECT_EQ(scanTo(20, shop.today), (Counts{1, 0, 0, 0, 0})) << "the engine hides which page this is";
}

TEST_F(Listings, ASnippetThatDropsOffAPageIsGoneAlsoWhenThatHasFewerResults)
{
    shop.changeProfile(repSnippets, [](TNamedProfile &profile) { profile.Pages = 1, profile.Engines = {Alpha}; });
    const TResultReader reader(shop.url, shop.store.Select(repSnippets));
    // Feeds the reader directly with one page of results, so that this page can have any length,
    // here eleven results on one day and ten on the next.
    const auto scanOf = [&](QList<JXSEJobCmn::TSEResult> results, QDate day) {
        TPartialQuery query = reader.Begin(Alpha, TeaShop::Green);
        reader.Read(query, {.Results = results});
        StoreListings(shop.store, repSnippets, day, {query.Result});
        return summary(repSnippets);
    };
    const QList<JXSEJobCmn::TSEResult> others(10, {.Url = "http://other.test/"});
    const Counts before = scanOf(others + QList<JXSEJobCmn::TSEResult>{{.Url = "https://shop.test/green"}}, shop.first);
    EXPECT_EQ(before, (Counts{1, 0, 0, 0, 0}));
    // The shop stood at place 11 and the second list ends at 10, but both are the whole first
    // page. With scans measured in pages, the end of the list does not excuse the missing snippet,
    // so it is removed.
    EXPECT_EQ(scanOf(others, shop.second), (Counts{0, 0, 0, 0, 1}));
}

TEST_F(Listings, ReportsOnManyKeywordsHaveNoColumnForEach)
{
    shop.store.ProfileChange([](TProfileDocument &document) {
        // A copy of the profile: the added keywords take effect only through the PutProfile()
        // below.
        TNamedProfile profile = document.EnsureProfile(repSnippets);
        for (int i = 0; i < 100; ++i)
            profile.Keywords += document.PutKeyword({.Text = QString("tea %1").arg(i)});
        document.PutProfile(repSnippets, profile);
    });
    StoreListings(shop.store, repSnippets, shop.first,
                  {{.Engine = Alpha, .Keyword = TeaShop::Green, .Listed = {{.Url = "https://shop.test/green", .Title = "Green", .Number = 3, .Ordinary = 3, .Page = 1}}}});
    const ToolWindow tool(shop.url, {{"ZaraziSnippetsReport", ZaraziSnippetsReport}});
    const auto mailed = NewJXReport("RK06");
    FillReport(*mailed, shop.store, shop.store.Select(repSnippets), {}, 0);
    // The window's own report and the mailed one are built in different ways, and both have to do
    // without a column for each keyword.
    for (const auto &report : {tool.page().CreateJXReport(), mailed}) {
        const QTemporaryDir folder;
        const auto file = report->Renderer<jxReport::IreportRendererCSV>();
        file->SetFileName(folder.filePath("snippets.csv"));
        file->Render();
        const QString text = QString::fromUtf8(platform::readFile(folder.filePath("snippets.csv")));
        EXPECT_TRUE(text.contains("green tea") && text.contains("Green")) << text.left(300);
        // The first line of the CSV file is its heading. A keyword from the middle of the hundred
        // stands for the others that have no results and must not become columns.
        EXPECT_FALSE(text.section(u'\n', 0, 0).contains("tea 50")) << text.left(300);
    }
}

TEST_F(Listings, MailedReportsShowThePagesTables)
{
    // Goes the whole way from the stored listings to the HTML file, and reads the file before the
    // temporary folder is deleted at the end of the function.
    const auto mailed = [&](const char *id, int report) {
        const auto made = NewJXReport(id);
        FillReport(*made, shop.store, shop.store.Select(report), {}, 0);
        const QTemporaryDir folder;
        const auto renderer = made->Renderer<jxReport::IreportRendererHTML>();
        renderer->SetFileName(folder.filePath("report.html"));
        renderer->Render();
        return platform::readFile(folder.filePath("report.html")).toStdString();
    };
    // Has to come before anything is stored: a report without data throws and does not render an
    // empty page.
    EXPECT_THROW(mailed("RK02", repIndexed), Exception);
    storePages(shop.first, Alpha, {"/old", "/kept"});
    storePages(shop.second, Alpha, {"/kept", "/<b>new"});
    storeCounts();
    // The removed /old is still listed. The page with a tag in its address must not reach the HTML
    // unescaped.
    EXPECT_THAT(mailed("RK02", repIndexed), testing::AllOf(HasSubstr("shop.test/old"), testing::Not(HasSubstr("<b>new"))));
    // 400 is the rival's latest count, and 300 its change from the 100 of the day before.
    EXPECT_THAT(mailed("RK04", repCompetitorsIndexed), testing::AllOf(HasSubstr("Rival"), HasSubstr("400"), HasSubstr("300")));
}

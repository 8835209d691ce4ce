/*
 * Checks how link counts are stored, compared, charted, printed and scanned, from the class that
 * reads them up to the whole window. The fixture stores three days of counts for two engines and
 * three pages, and most expected numbers follow from that small table. Tests of the window read
 * its rows, summary and chart as plain strings. The last test needs no window and deals with
 * stored filters alone.
 */
#include "JXSEBaseDlg/ReportOutput.h"
#include "LinksWindow.h"
#include "PlotwiseImpl/Chart.h"
#include "Refcore/Counts.h"
#include "Refreports/BaseDezariDocframeUnit.h"
#include "Refreports/CountReport.h"
#include "platform/system/Files.h"
#include "shoot.h"
#include "zqStSkinCtrls/Blocks.h"

using namespace JXSECmn;
using namespace Refcore;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using zqStSkinTree::TChange;
using zqStSkinTree::TTree;

namespace {

//              day -9   day -5   day -1
// /      one      10       30       20
//        two       0        0        5
// /teas  one       4        4        -      (failed on the last day)
//        two       7   5,000,000,000 0
// /new   never scanned
class CountPages : public testing::Test
{
protected:
    CountPages()
    {
        // The counts line up with days from the oldest on. A shorter list leaves the last day
        // without a count, which differs from a count of 0: the table shows 0 as "-", but falls
        // back to an older count where there is none.
        const struct { int engine, page; QList<qint64> counts; } stored[] = {
            {one, pages[0], {10, 30, 20}}, {two, pages[0], {0, 0, 5}}, {one, pages[1], {4, 4}}, {two, pages[1], {7, 5'000'000'000, 0}}};
        for (const auto &[engine, page, counts] : stored) {
            for (int i = 0; i < counts.size(); ++i)
                TLinkStore(days[i]).StoreCount({engine, page}, counts[i]);
        }
    }

    // Gives the counts found, risen, fallen, new and dropped to nothing, in this order. From 30 to
    // 20 is a fall, from 0 to 5 is new, and from 7 to 0 is a drop.
    static QString summary(const QWidget &window)
    {
        QStringList counts;
        for (const char *kind : {"lblFound", "lblUp", "lblDn", "lblAdd", "lblDrop"})
            counts += control<QLabel>(window, kind).text();
        return counts.join(u' ');
    }
    static QStringList chart(const LinksWindow &tool)
    {
        QStringList lines;
        const PlotwiseImpl::TXChart &drawn = tool.page().View().Chart()->Chart();
        for (int i = 0; i < drawn.SeriesCount(); ++i) {
            lines += drawn.Series(i).title + u':';
            // A point without colour is a gap in the chart and becomes "-", so that it can't be
            // taken for a sum of 0.
            for (const auto &point : std::as_const(drawn.Series(i).points))
                lines.last() += u' ' + (point.color == PlotwiseImpl::NoColor ? QString("-") : QString::number(qint64(point.y)));
        }
        return lines;
    }
    static QString day(QDate date) { return QLocale().toString(date, QLocale::ShortFormat); }
    static QString number(qint64 count) { return QLocale().toString(count); }

    static constexpr int one = LinkEngines::Alpha, two = LinkEngines::Beta;
    const QList<int> engines{one, two};
    const QDate today = QDate::currentDate();
    const QList<QDate> days{today.addDays(-9), today.addDays(-5), today.addDays(-1)};
    const QString older = "/teas|4 (" + FormatDateShort(days[1]) + ")|-"; // the last scan got no answer
    LinksProject shop;
    // The third page carries markup in its name, which the printed report has to escape.
    const QList<int> pages = shop.addPhrases(ptOwnPage, {"/", "/teas", "/new<b>"});
    const int profile = shop.addProfile(scanMySite, engines, pages);
};

TEST_F(CountPages, ReaderChoosesTheCountToCompareWith)
{
    const TLinkCounts counts(ReadScanRecord(scanMySite, shop.id, shop.url, shop.profiles(scanMySite)[0].Lines));
    // The newest day comes first, the reverse of the order in which the fixture stores them.
    ASSERT_THAT(counts.Days(), ElementsAre(days[2], days[1], days[0]));
    // A count of -1 with a null day means that there is nothing to compare with. A date between
    // two scans takes the earlier scan: day -6 gives the 10 of day -9. A period includes its first
    // day.
    const struct { const char *what; TQueryKey query; TComparedDays compared; qint64 count; QDate day{}; } cases[] = {
        {"none", {one, pages[0]}, {.Mode = rcNone, .Compared = days[1]}, -1},
        {"previous", {one, pages[0]}, {.Mode = rcPrev, .Compared = days[1]}, 30, days[1]},
        {"beyond 32 bits", {two, pages[1]}, {.Mode = rcPrev, .Compared = days[1]}, 5'000'000'000, days[1]},
        {"between scans", {one, pages[0]}, {.Mode = rcDate, .Compared = days[1].addDays(-1)}, 10, days[0]},
        {"before all scans", {one, pages[0]}, {.Mode = rcDate, .Compared = days[0].addDays(-1)}, -1},
        {"best ever", {one, pages[0]}, {.Mode = rcBest}, 30, days[1]},
        {"the newer of two best", {one, pages[1]}, {.Mode = rcBest}, 4, days[1]},
        {"best of a period", {one, pages[0]}, {.Mode = rcBest, .PeriodStart = days[2]}, 20, days[2]},
        {"nothing in the period", {one, pages[1]}, {.Mode = rcBest, .PeriodStart = days[2]}, -1},
        {"never scanned", {one, pages[2]}, {.Mode = rcBest}, -1}};
    for (const auto &c : cases) {
        EXPECT_EQ(counts.Before(c.query, c.compared).Count, c.count) << c.what;
        EXPECT_EQ(counts.Before(c.query, c.compared).Day, c.day) << c.what;
    }
    // Three pages of 3,000,000,000 make 9,000,000,000, so the traffic rank adds nothing to a sum
    // of links; with it the result would be twice as much.
    EXPECT_EQ(TLinkCounts::Sum({one, seTrafficRank}, pages, [](TQueryKey) { return TDayCount{{}, 3'000'000'000}; }), 9'000'000'000);
}

TEST_F(CountPages, ChartNamesTheDayThatItComparesWith)
{
    const auto record = ReadScanRecord(scanMySite, shop.id, shop.url, shop.profiles(scanMySite)[0].Lines);
    PlotwiseImpl::TXChart chart;
    Refreports::TCountReport{.Record = record, .Counts = std::make_shared<TLinkCounts>(record), .Days = {.Mode = rcDate, .Compared = days[0]}}.BuildChart(chart);
    EXPECT_EQ(chart.Series(0).title, FormatDateShort(days[0]) + " scan");
    // The first engine had 10 and 4 links on the oldest day.
    EXPECT_EQ(chart.Series(0).points[0].y, 14);
}

TEST_F(CountPages, ShowCountsChangesAndSums)
{
    const LinksWindow tool(shop.url, scanMySite);
    TTree &tree = tool.page().View().Tree();
    // The rows are sorted by page, not by the order in which the pages were added.
    EXPECT_THAT(tool.rows(), ElementsAre("/|20|5", "/new<b>|Not scanned|Not scanned", older));
    const auto cell = [&](int row, int column) { return tree.Items().cell(*tree.Root()->shown()[row], column); };
    EXPECT_EQ(cell(2, 0).link, shop.url + "teas");
    // The size of the change has no sign; here the count fell from 30 to 20.
    EXPECT_EQ(cell(0, 1).change.by, 10);
    EXPECT_THAT(cell(2, 1).toolTip.toStdString(), HasSubstr("Last scan: " + FormatDateShort(days[1]).toStdString() + ", links: 4"));
    // Found are 20, 5 and the older 4. Against the scan before, 20 is a fall from 30, 5 is new
    // after 0, and the second engine's 5,000,000,000 for /teas have dropped to 0.
    EXPECT_EQ(summary(tool.page()), "3 0 1 1 1");
    // Each point is an engine's sum over the pages: 30 + 4 and 0 + 5,000,000,000 before, 20 + 4
    // and 5 + 0 now. The 4 of /teas counts in both, because the last scan got no newer one.
    EXPECT_THAT(chart(tool), ElementsAre("Previous scan: 34 5000000000", "Last scan: 24 5"));

    tool.click("btnChart");
    shoot(*tool.window, "links-counts");
    const QByteArray printed = platform::readFile(JXSEBaseDlg::TReportFiles(*tool.window, tool.window->GetMainReportData()).WritePage());
    EXPECT_THAT(printed.toStdString(), testing::AllOf(HasSubstr("/new&lt;b&gt;"), Not(HasSubstr("/new<b>")), HasSubstr("Links change summary:"), HasSubstr("Teas")));
    EXPECT_THAT(printed.toStdString(), HasSubstr(older.section(u'|', 1, 1).toStdString()));

    tool.click("btnBest");
    tool.waitUntilIdle();
    // The best is taken for each page and then added up, even from different days: 5 of day -1 and
    // 5,000,000,000 of day -5 for the second engine.
    EXPECT_THAT(chart(tool), ElementsAre("Best scan: 34 5000000005", "Last scan: 24 5"));
    tool.click("btnNone");
    tool.waitUntilIdle();
    // Without a day to compare with, the three counts found remain and all changes are 0.
    EXPECT_EQ(summary(tool.page()), "3 0 0 0 0");
    EXPECT_THAT(chart(tool), ElementsAre("Last scan: 24 5"));
    for (const auto order : {zqStSkinTree::stASC, zqStSkinTree::stDesc}) {
        tree.Sort(1, order);
        EXPECT_THAT(tool.rows().last().toStdString(), HasSubstr("Not scanned")) << "what nobody knows stays last";
    }
}

TEST_F(CountPages, StopBeingPrinted)
{
    const LinksWindow tool(shop.url, scanMySite);
    int pressed = 0;
    // The preview blocks until it is done, so the press is queued beforehand and happens once the
    // preview runs events. Only a visible Stop button of the splash form counts, not others in the
    // window.
    QTimer::singleShot(0, [&] {
        for (QPushButton *button : tool.window->findChildren<QPushButton *>()) {
            if (button->text() == "Stop" && button->isVisible() && button->parent()->objectName() == "SplashForm")
                button->click(), ++pressed;
        }
    });
    tool.window->DoPreviewReport();
    EXPECT_EQ(pressed, 1);
    EXPECT_FALSE(tool.window->IsBusy());
}

// Scans with one engine that answers and one that refuses, looks at the window halfway through,
// and then at what is kept.
TEST_F(CountPages, FollowAScanAndKeepWhatItCouldNotAsk)
{
    LinkEngines web;
    const QString host = QUrl(shop.url).host();
    // The engine reports a total of 25 although it lists a single page; the table shows the total.
    web.list(one, host, {"http://a.test/"}, 25);
    web.refuse(two, 1);
    web.hold(host + "/teas 1");
    const LinksWindow tool(shop.url, scanMySite);
    tool.click("StartStopTBXButton");
    // The held query makes this state last: "/" already has its new count while /teas is still
    // being scanned. Without the hold the scan could be over before anyone looks.
    ASSERT_TRUE(LinksWindow::waitFor([&] { return web.isHolding() && tool.rows().filter("/teas|Scanning...").size() && tool.rows().filter("/|25|").size(); }))
        << tool.rows().join(u'\n').toStdString();
    EXPECT_FALSE(tool.control("btnHistory").isEnabled());
    shoot(*tool.window, "links-scanning");
    web.release();
    tool.waitUntilIdle();
    const QString kept = " (" + FormatDateShort(days[2]) + ')';
    // The first engine was asked today and found nothing for the last two pages. The second one
    // keeps its counts of day -1, shown with that date, and still has none for the new page.
    EXPECT_THAT(tool.rows(), ElementsAre("/|25|5" + kept, "/new<b>|-|Not scanned", "/teas|-|-" + kept));
    // Found are 25 and 5. The 25 has risen from 20, and the first engine's /teas has dropped from
    // 4 to 0; the kept counts are no change.
    EXPECT_EQ(summary(tool.page()), "2 1 0 0 1") << "what the second engine had stays";
    EXPECT_TRUE(tool.control("ScanErrorTBXButton").isVisible());
    for (const int tab : {1, 0}) {
        tool.control<QTabBar>("ReportTBXPageControl").setCurrentIndex(tab);
        tool.waitUntilIdle();
        EXPECT_EQ(tool.control("ScanErrorTBXButton").isVisible(), tab == 0) << "each tab has its own";
    }
    const TTree &tree = tool.page().View().Tree();
    EXPECT_THAT(tree.Items().cell(*tree.Root()->shown()[1], 2).toolTip.toStdString(), HasSubstr("refuses to answer")) << "why it wasn't scanned";
}

// Here each point of the chart is a competitor, not an engine: a.test has 2 + 3 links, and
// b.test/shop, never scanned, is a gap.
TEST_F(CountPages, CompetitionAddsUpTheEnginesAndLeavesGaps)
{
    const QList<int> rivals = shop.addPhrases(ptLinkCompetitor, {"a.test", "b.test/shop"});
    shop.addProfile(scanCompetitors, engines, rivals);
    TLinkStore(today).StoreCount({one, rivals[0]}, 2);
    TLinkStore(today).StoreCount({two, rivals[0]}, 3);
    const LinksWindow tool(shop.url, scanCompetitors);
    EXPECT_THAT(tool.rows(), ElementsAre("a.test|2|3", "b.test/shop|Not scanned|Not scanned"));
    EXPECT_THAT(chart(tool), ElementsAre("Last scan: 5 -"));
}

TEST_F(CountPages, KeepTheirColumnsAcrossBuildsAndWindows)
{
    // Used twice: after the same window has rebuilt its table, and in a window opened later.
    // Hidden or moved columns don't change what rows() returns.
    const auto expectLayout = [this](const LinksWindow &tool) {
        TTree &tree = tool.page().View().Tree();
        EXPECT_EQ(tree.Header().sectionSize(0), 333);
        EXPECT_TRUE(tree.isColumnHidden(2));
        EXPECT_EQ(tree.Header().visualIndex(2), 1);
        EXPECT_THAT(tool.rows(), ElementsAre("/|20|5", older, testing::_));
    };
    {
        // The inner block closes this window before the next one opens and looks for the layout.
        const LinksWindow tool(shop.url, scanMySite);
        TTree &tree = tool.page().View().Tree();
        tree.Header().resizeSection(0, 333);
        tree.Header().moveSection(2, 1);
        tree.Sort(1, zqStSkinTree::stDesc);
        QMenu &columns = tool.control<QMenu>("ColumnsTBXSubmenuItem");
        // The column of pages can't be hidden, as the rows would lose their names.
        EXPECT_FALSE(LinksWindow::entry(&columns, "Web pages")->isEnabled());
        // The menu follows the order on screen: column 2 was moved to place 1, so entry 1 hides
        // it.
        columns.actions()[1]->trigger();
        tool.click("btnNone");
        tool.waitUntilIdle();
        expectLayout(tool);
    }
    expectLayout(LinksWindow(shop.url, scanMySite, LinksWindow::Kept));
}

TEST_F(CountPages, HistoriesListTheDaysAndTheChanges)
{
    const LinksWindow tool(shop.url, scanMySite);
    TTree &tree = tool.page().View().Tree();
    // The history opens for the focused row, here /teas.
    tree.SetNodeFocused(tree.Root()->shown()[2]);
    const auto rows = [](QDialog &dialog) { return LinksWindow::rows(control<TTree>(dialog, "Report")); };
    inDialog("Link popularity score", [&](QDialog &dialog) {
        // A day without an answer leaves its cell empty, while a count of 0 is shown as "-".
        EXPECT_THAT(rows(dialog), ElementsAre(day(days[0]) + "|4|7", day(days[1]) + "|4|" + number(5'000'000'000), day(days[2]) + "||-"));
        // The second engine rises from 7 to 5,000,000,000 and then drops to 0; the first engine's
        // missing last count is no drop.
        EXPECT_EQ(summary(dialog), "0 1 0 0 1");
        EXPECT_EQ(control<QLabel>(dialog, "StatusBar").text(), "History for '" + shop.url + "teas'.");
        control<QComboBox>(dialog, "cbSite").setCurrentText("/");
        shoot(dialog, "links-history");
        control<QComboBox>(dialog, "cbSite").setCurrentText("/new<b>");
        EXPECT_EQ(control<QLabel>(dialog, "StatusBar").text(), "History is not available because scanning was not performed.");
        dialog.reject();
    });
    tool.click("btnHistory");

    inDialog("Link popularity score changes", [&](QDialog &dialog) {
        control<zqStSkinCtrls::ViewSwitch>(dialog, "Grouping").button(1)->click();
        // Grouped by page, each page is followed by its days, indented by a space. The page that
        // was never scanned has no group.
        EXPECT_THAT(rows(dialog), ElementsAre("/", u' ' + day(days[0]) + "|10|-", u' ' + day(days[1]) + "|30|-", u' ' + day(days[2]) + "|20|5",
                                              "/teas", testing::_, testing::_, u' ' + day(days[2]) + "||-"));
        // Counts the steps between all days: 10 to 30 and 7 to 5,000,000,000 are rises, 30 to 20 a
        // fall, 0 to 5 new, and 5,000,000,000 to 0 a drop.
        EXPECT_EQ(summary(dialog), "0 2 1 1 1");
        shoot(dialog, "links-changes");
        dialog.reject();
    });
    LinksWindow::entry(&tool.page().View().Menu(), "Link popularity score changes")->trigger();
}

TEST_F(CountPages, ProfilesAreCopiedRenamedChosenAndDeleted)
{
    const int second = shop.addProfile(scanMySite, {one}, {pages[1]}, "Only teas");
    {
        const LinksWindow tool(shop.url, scanMySite);
        EXPECT_EQ(tool.page().ProfileId(), profile);
        tool.choose("btnProfile", "Only teas");
        tool.choose("btnProfile", "Save profile as", "Copy");
        tool.choose("btnProfile", "Rename", "Weekly");
        // The copy took over the engine and the page of "Only teas". The 4 stands without a date,
        // since this profile's own last scan is the one of day -5.
        EXPECT_THAT(tool.rows(), ElementsAre("/teas|4"));
        EXPECT_EQ(shop.profiles(scanMySite).last().Name, "Weekly");
    }
    const LinksWindow tool(shop.url, scanMySite);
    // The profile chosen last is remembered from the window before.
    EXPECT_EQ(tool.control<QAbstractButton>("btnProfile").text(), "Weekly");
    answer("Confirm", QDialogButtonBox::Yes);
    tool.choose("btnProfile", "Delete");
    EXPECT_EQ(shop.profiles(scanMySite).size(), 2);
    // After the deletion the profile that was copied becomes the active one.
    EXPECT_EQ(tool.page().ProfileId(), second);

    const auto wish = NewNamedValues(); // of the dashboard
    wish->SetValue("report::id", "dash_InboundLinks");
    wish->SetValue("profile::id", profile);
    tool.window->ApplyLayout(wish);
    tool.waitUntilIdle();
    EXPECT_EQ(tool.rows().size(), 3);

    shop.addProfile(scanMySite, engines, pages, "Made in the dashboard");
    // The profile was added behind the open window's back; activating the window makes its menu
    // read the list again.
    Q_EMIT tool.window->OnPluginFormActivate();
    EXPECT_NO_THROW(LinksWindow::entry(tool.control("btnProfile").findChild<QMenu *>(), "Made in the dashboard"));

    JXSEDlg::TMiniProfframe picker;
    picker.StartUp(Refcore::ProfileGroupOf(shop.id, scanMySite).Name(), second);
    EXPECT_EQ(picker.Active().Name, "Only teas");
    // The stored choice is still the one made through the dashboard's values, though the picker
    // was opened on another.
    EXPECT_EQ(db_GetActiveProfile(shop.fib, Refcore::ProfileGroupOf(shop.id, scanMySite)), profile) << "the picker only picks";
}

TEST_F(CountPages, WithdrawnEnginesKeepTheirResults)
{
    constexpr int withdrawn = -999999;
    TLinkStore(days[1]).StoreCount({withdrawn, pages[0]}, 7);
    // Leaves only the withdrawn engine checked, so its stored 7 is shown but no scan can be
    // started.
    db_ProfileSave(shop.fib, profile, {"SEsChecked=" + LinksProject::list({withdrawn}), "URLsChecked=" + LinksProject::list({pages[0]})});
    const LinksWindow tool(shop.url, scanMySite);
    EXPECT_THAT(tool.rows(), ElementsAre("/|7"));
    shoot(*tool.window, "links-withdrawn");
    EXPECT_TRUE(tool.control("pnWithdrawn").isVisible());
    EXPECT_EQ(tool.control<QAbstractButton>("StartStopTBXButton").text(), "Configure") << "nobody can be asked";
}

TEST(StoredFilters, BeginWithOneAndKeepOnlyWhatWasConfirmed)
{
    JXSEDlg::TProfframe filters(JXSEDlg::TProfframe::Filters);
    std::optional<QString> typed;
    QStringList applied;
    // Stands in for the filter's editor: an empty typed means that it was cancelled, otherwise the
    // data is put into the row before the row is stored.
    filters.OnEdit = [&](JXSEDlg::TProfileRow row) { return typed ? std::optional(filters.Store((row.Data = *typed, row))) : std::nullopt; };
    filters.OnAfterProfileChange = [&] { applied += filters.Active().Name + u'=' + filters.Active().Data; };
    // The id of a new project keeps the group's name apart from those of other filters.
    const QString group = QString("Test_Filter_%1").arg(LinksProject().id);
    filters.StartUp(group);
    QMenu *menu = filters.Control()->findChild<QMenu *>();
    const auto command = [&](const QString &entry, const QString &name, const std::optional<QString> &data) {
        typed = data;
        inDialog("Filter", [name](QDialog &dialog) {
            control<QLineEdit>(dialog, "edName").setText(name);
            control<QAbstractButton>(dialog, "btnUserImage02").click();
            dialog.accept();
        });
        LinksWindow::entry(menu, entry)->trigger();
    };
    command("New filter", "Cancelled", {});
    command("New filter", "Blogs", "*.blog.test");
    // Unlike a new filter, a copy stays when its editor is cancelled, with the data of the filter
    // it was made from.
    command("Save filter as", "Same", {});
    command("Save filter as", "Other", "*.test");
    LinksWindow::entry(menu, "Filter1")->trigger();
    LinksWindow::entry(menu, "Blogs")->trigger();
    // The cancelled filter changed nothing and isn't listed. Filter1 was there from the start,
    // with no data.
    EXPECT_THAT(applied, ElementsAre("Blogs=*.blog.test", "Same=*.blog.test", "Other=*.test", "Filter1=", "Blogs=*.blog.test"));
    EXPECT_THROW(LinksWindow::entry(menu, "Cancelled"), Exception);

    JXSEDlg::TProfframe later(JXSEDlg::TProfframe::Filters);
    later.StartUp(group);
    EXPECT_EQ(later.Active().Name, "Blogs");
    // The picture chosen in the naming dialog was stored with the filter.
    EXPECT_EQ(later.Active().Image, 258);
}

} // namespace

/*
 * Checks the history of positions from stored scans to what the user gets: rows of a tree,
 * documents, and the dialog with its filters and charts. Scans go into a store, LoadHistory()
 * reads them for a selection, and THistoryTable arranges them by the options given. For dialogs, a
 * handler is registered with inDialog() before the call that opens them; it works the controls by
 * object name and closes the dialog so that the call can return. Each test that opens the history
 * dialog passes a settings path of its own, which keeps remembered filters and widths apart.
 */
#include "JXSECmn/Tools.h"
#include "Posicore/history/AdvancedHistory.h"
#include "Posicore/history/HistoryFiles.h"
#include "Posicore/history/HistoryFilterDialogs.h"
#include "TeaShop.h"
#include "ToolWindow.h"
#include "platform/system/Files.h"
#include "shoot.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QDateEdit>

using namespace Posicore;
using testing::HasSubstr;
using zqStSkinTree::TTree;

namespace {

// Green tea on Alpha: "/green" at 2, then not found, then a page of a subdomain at 14, in another month.
struct History : TeaShop
{
    History()
    {
        // Each part of this text means something to one of the outputs: the leading = starts a
        // formula in a spreadsheet, quotes delimit CSV fields, angle brackets are HTML markup and
        // %period% looks like a placeholder.
        store.ProfileChange([](TProfileDocument &document) { document.PutKeyword({Black, "=1+1 \"<b>\" 茶 %period%"}); });
        store.StoreResults(repMySite, {2020, 1, 30}, {{Alpha, Green, 5000, {}, {hit(2, "/green")}}});
        store.StoreResults(repMySite, {2020, 1, 31}, {{Alpha, Green, 6000}, {Alpha, Black, 0}});
        store.StoreResults(repMySite, {2020, 2, 1}, {{Alpha, Green, 0, {}, {hit(14, "blog.shop.test/tea")}}});
        history = LoadHistory(store, selection = store.Select(repMySite));
    }
    std::shared_ptr<THistoryTable> table(THistoryOptions options) const
    {
        // Offer() fits the options to the selection and the history, so it must precede the table.
        options.Offer(selection, history);
        return std::make_shared<THistoryTable>(history, options);
    }
    TSelection selection;
    TRankHistory history;
};

} // namespace

TEST(AdvancedHistory, TellsNotFoundFromNotScanned)
{
    using O = THistoryOptions;
    const History shop;
    // Rows begin with a space for each level, and | parts the columns. By keyword, January shows
    // "-", as its last scan on the 31st found nothing, though the 30th had position 2; by page,
    // January shows that 2. The total of 0 on February 1 appears as "-" beside 6000. The last case
    // keeps the default period, which the days of 2020 are outside of.
    const struct { const char *what; O options; QStringList rows; } cases[] = {
        {"days", {.Period = 0}, {"Alpha", " green tea|2|-|14"}},
        {"a month's last scan", {O::ByKeyword, O::PositionAndPage, 1, 0}, {"green tea", " Alpha|-|14 (2)"}},
        {"no total", {O::BySe, O::Competition, 0, O::CustomPeriod, {2020, 1, 31}}, {"Alpha", " green tea|" + QLocale().toString(6000) + "|-"}},
        {"pages", {.Grouping = O::ByPageSe, .Period = 0}, {"/green", " Alpha", "  green tea|2|-|-", "blog.shop.test/tea", " Alpha", "  green tea|-|-|14"}},
        {"a month's first find", {O::ByPageKeyword, O::Position, 1, O::CustomPeriod, {}, {2020, 1, 31}}, {"/green", " green tea", "  Alpha|2"}},
        {"too long ago", {}, {}}};
    for (auto c : cases) {
        // Without this filter black tea, scanned on January 31, would add rows to some cases.
        c.options.Filters[hdKeywords].Chosen = TeaShop::Green;
        const auto table = shop.table(c.options);
        TTree tree;
        FillHistoryTree(tree, *table, {});
        EXPECT_EQ(ToolWindow::rows(tree), c.rows) << c.what;
    }
}

TEST(AdvancedHistory, DocumentsKeepTextAsTextAndLinkToSubdomains)
{
    const History shop;
    ToolWindow tool(shop.url);
    THistoryFiles files(*tool.window, {}, shop.table({.Period = 0}), {.Charts = true});
    const QString fileName = files.WritePage();
    const std::string page = platform::readFile(fileName).toStdString();
    for (const char *text : {"=1+1 &quot;&lt;b&gt;&quot; 茶 %period%", "Teas &lt;&amp;&gt; more", "<th>Jan 31</th>", "src=\"1.png\"", "default.css\">"}) // a style's text could end its element
        EXPECT_THAT(page, HasSubstr(text));
    EXPECT_FALSE(QImage(QFileInfo(fileName).dir().filePath("1.png")).isNull());
    files.WriteCsv(fileName + ".csv");
    // Each day takes two columns, the second empty here. An empty value means not scanned and "-"
    // not found: black tea has nothing on January 30 and "-" on the 31st. The apostrophe before =
    // makes a spreadsheet take the keyword as text, quotes are doubled, and the leading byte order
    // mark tells it that the file is UTF-8.
    EXPECT_EQ(platform::readFile(fileName + ".csv"), "\xEF\xBB\xBF\"Search engine / Keyword\",\"2020-01-30\",,\"2020-01-31\",,\"2020-02-01\",\r\n\"Alpha\"\r\n"
                                                     "\"'=1+1 \"\"<b>\"\" 茶 %period%\",,,\"-\",,,\r\n\"green tea\",\"2\",,\"-\",,\"14\",\r\n") << "as spreadsheets read it here";

    const std::string table = platform::readFile(files.WriteTable()).toStdString();
    EXPECT_THAT(table, testing::AllOf(HasSubstr("<td class=td1 colspan=4><b>Alpha</b></td>"), HasSubstr("<td class=td1>14</td>")));

    THistoryFiles byPage(*tool.window, {}, shop.table({THistoryOptions::ByPageSe, THistoryOptions::PositionAndPage, 0, 0}), {});
    // The page was found on a subdomain, so its link must have that host, not the project's.
    EXPECT_THAT(platform::readFile(byPage.WritePage()).toStdString(), HasSubstr("href=\"https://blog.shop.test/tea\""));
    byPage.WriteWorkbook(fileName + ".xls");
    EXPECT_TRUE(platform::readFile(fileName + ".xls").contains("blog.shop.test/tea"));
}

TEST(AdvancedHistory, PrintsNarrowTables)
{
    const TeaShop shop;
    // 31 scans give 31 columns, and the position equals the day of the month. The large total
    // makes the cells wide when competition is shown.
    for (QDate day(2020, 1, 1); day < QDate(2020, 2, 1); day = day.addDays(1))
        shop.store.StoreResults(repMySite, day, {{TeaShop::Alpha, TeaShop::Green, 20'000'000, {}, {shop.hit(day.day(), "/green")}}});
    const TSelection selection = shop.store.Select(repMySite);
    const TRankHistory history = LoadHistory(shop.store, selection);
    ToolWindow tool(shop.url);
    const struct { const char *what; int format; bool forPaper; int tables; } cases[] = {
        {"a browser scrolls", THistoryOptions::PositionAndCompetition, false, 1},
        {"positions", THistoryOptions::Position, true, 3},
        {"long figures", THistoryOptions::PositionAndCompetition, true, 7}};
    for (const auto &[what, format, forPaper, tables] : cases) {
        THistoryOptions options{.Format = format, .Period = 0};
        options.Offer(selection, history);
        THistoryFiles files(*tool.window, {}, std::make_shared<THistoryTable>(history, options), {});
        files.ForPaper = forPaper;
        const QString page = QString::fromUtf8(platform::readFile(files.WritePage()));
        EXPECT_EQ(page.count("<table class=resultstable>"), tables) << what;
        EXPECT_EQ(page.count("<th>Jan "), 31) << what;
        // However the days are split, each appears once, and each table repeats the row's name: 31
        // + 3 = 34 cells for positions, 31 + 7 = 38 for long figures.
        EXPECT_EQ(page.count("<td class=td1>"), 31 + tables) << what;
    }
}

TEST(AdvancedHistory, TellsTheYearOfADayThatComesAgain)
{
    History shop;
    shop.store.StoreResults(repMySite, {2021, 1, 31}, {{TeaShop::Alpha, TeaShop::Green, 7000}});
    // The constructor has already loaded the history, so the new day shows only after loading
    // again.
    shop.history = LoadHistory(shop.store, shop.selection);
    ToolWindow tool(shop.url);
    const auto table = shop.table({.Period = 0});
    EXPECT_EQ(table->Caption(0), "Jan 30 2020");
    const std::string page = platform::readFile(THistoryFiles(*tool.window, {}, table, {}).WritePage()).toStdString();
    // The newest day is January 31, 2021. January 30 and 31, 2020 lie a year or more before it and
    // get their year; February 1, 2020 lies within the year and needs none.
    EXPECT_THAT(page, HasSubstr("<th>Jan 30 2020</th><th>Jan 31 2020</th><th>Feb 1</th><th>Jan 31</th>"));
}

TEST(AdvancedHistory, KeepsItsCustomFilter)
{
    const TeaShop shop;
    shop.storeThreeDays();
    ToolWindow tool(shop.url);
    const TSelection selection = shop.store.Select(repMySite);
    const TRankHistory history = LoadHistory(shop.store, selection);
    QStringList expected{"Beta", " black tea|1|1|1", " green tea|9|8|-", " white tea|6|6"};
    // Opens the dialog at the same path each time, so it starts with what the last opening left.
    // `expected` is captured by reference and compared after `act`; rejecting the dialog doesn't
    // undo the filter or the column width.
    const auto open = [&](const std::function<void(QDialog &)> &act) {
        inDialog("Advanced position history", [&](QDialog &dialog) {
            act(dialog);
            EXPECT_EQ(ToolWindow::rows(control<TTree>(dialog, "Report")), expected);
            dialog.reject();
        });
        ShowAdvancedHistory(*tool.window, "Zarazi\\Test", selection, history);
    };
    open([](QDialog &dialog) {
        // The picker opens while setCurrentText() below is still running, so its handler has to be
        // registered first.
        inDialog("Edit custom filter", [](QDialog &picker) {
            auto &list = control<TTree>(picker, "Tree");
            list.SetNodeFocused(list.Root()->shown()[1]);
            QTest::keyClick(&list, Qt::Key_Space);
            control<QCheckBox>(picker, "cbCheckedOnly").click();
            EXPECT_EQ(ToolWindow::rows(list), QStringList{"Beta"});
            auto &tabs = control<zqStSkinCtrls::ViewSwitch>(picker, "Tab");
            tabs.button(hdKeywords)->click();
            control<QPushButton>(picker, "btnCheckAll").click();
            // Going to the keywords and back checks that the ticks of both tabs count when OK is
            // pressed.
            tabs.button(hdEngines)->click();
            press(picker, QDialogButtonBox::Ok);
        });
        control<QComboBox>(dialog, "cbSe").setCurrentText("Custom filter");
        auto &keywords = control<QComboBox>(dialog, "cbKey");
        EXPECT_EQ(keywords.currentText(), "Custom filter") << "was ticked too";
        keywords.setCurrentText("all");
        control<TTree>(dialog, "Report").setColumnWidth(0, 333);
    });
    open([](QDialog &dialog) {
        EXPECT_EQ(control<TTree>(dialog, "Report").columnWidth(0), 333);
        inDialog("Edit custom filter", [](QDialog &picker) {
            control<QPushButton>(picker, "btnUncheckAll").click();
            EXPECT_EQ(ToolWindow::rows(control<TTree>(picker, "Tree")), QStringList({"Alpha", "Beta"}));
            // Cancelling drops the unticking, so `expected` stays the same for this opening.
            press(picker, QDialogButtonBox::Cancel);
        });
        control<QPushButton>(dialog, "lnkCustomFilter").click();
    });
    expected = {"Beta", " green tea|9|8|-", " white tea|6|6"};
    open([](QDialog &dialog) { // what is changed applies at once
        inDialog("Edit custom filter", [](QDialog &picker) {
            control<zqStSkinCtrls::ViewSwitch>(picker, "Tab").button(hdKeywords)->click();
            auto &list = control<TTree>(picker, "Tree");
            // The first keyword is black tea, ticked since the first opening, so the space key
            // unticks it and its row goes.
            list.SetNodeFocused(list.Root()->shown()[0]);
            QTest::keyClick(&list, Qt::Key_Space);
            press(picker, QDialogButtonBox::Ok);
        });
        control<QPushButton>(dialog, "lnkCustomFilter").click();
    });
}

TEST(AdvancedHistory, ARangeUntilTodayGoesOnTomorrow)
{
    const QDate today = QDate::currentDate(), yesterday = today.addDays(-1);
    for (const QDate last : {today, yesterday}) {
        QDate from = yesterday, to;
        inDialog("Time range", [&](QDialog &range) {
            control<QDateEdit>(range, "edDate2").setDate(last);
            press(range, QDialogButtonBox::Ok);
        });
        EXPECT_TRUE(EditTimeRange(nullptr, yesterday.addDays(-1), from, to));
        // A range that ends today is kept with an empty end date, so it includes later days as
        // they come; an end of yesterday stays fixed.
        EXPECT_EQ(to, last == today ? QDate() : last);
    }
}

// A group's chart stands in its row, which the name opens and closes.
TEST(AdvancedHistory, ShowsEachGroupsChartInItsRow)
{
    const TeaShop shop;
    shop.storeThreeDays();
    ToolWindow tool(shop.url);
    const TSelection selection = shop.store.Select(repMySite);
    inDialog("Advanced position history", [](QDialog &dialog) {
        auto &tree = control<TTree>(dialog, "Report");
        // Tells for each group whether its chart is open: the chart is a widget set on the group's
        // row, and a closed one leaves none.
        const auto charts = [&] {
            QList<bool> open;
            for (const auto *group : tree.Root()->shown())
                open += tree.indexWidget(tree.Items().index(group)) != nullptr;
            return open;
        };
        EXPECT_EQ(charts(), QList({false, false}));
        control<QToolButton>(dialog, "btnChart").click();
        EXPECT_EQ(charts(), QList({true, false}));
        EXPECT_GT(tree.visualRect(tree.model()->index(0, 0)).height(), 190);
        // The offset from the row's corner hits the group's name.
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualRect(tree.model()->index(1, 0)).topLeft() + QPoint(44, 12));
        shoot(dialog, "history-charts");
        EXPECT_EQ(charts(), QList({true, true}));
        // Return on the focused group does the same as a click: it closes the open chart.
        tree.SetNodeFocused(tree.Root()->shown()[0]);
        QTest::keyClick(&tree, Qt::Key_Return);
        EXPECT_EQ(charts(), QList({false, true}));
        control<QToolButton>(dialog, "btnTable").click();
        EXPECT_EQ(ToolWindow::rows(tree), QStringList({"Alpha", "Beta"}));
        shoot(dialog, "history-only-charts");
        dialog.reject();
    });
    const TRankHistory history = LoadHistory(shop.store, selection);
    ShowAdvancedHistory(*tool.window, "Zarazi\\TestCharts", selection, history);
}

// It covers the last columns: at the first ones, where the table begins, there would be nothing to see.
TEST(AdvancedHistory, AChartOfManyDaysOpensWhereItIs)
{
    const TeaShop shop;
    for (int day = 0; day < 90; ++day)
        shop.store.StoreResults(repMySite, shop.today.addDays(-day), {{TeaShop::Alpha, TeaShop::Green, 1, {}, {shop.hit(3, "/green")}}});
    // The path must match the one the dialog reads, spelling included, and be written before it
    // opens. A period of 0 shows all 90 days.
    JXSECmn::reg_SetWide("Zarazi\\TestLongChart\\AdvansedHistory", "Params", "period=0"); // "3 month" is too short in January
    ToolWindow tool(shop.url);
    const TSelection selection = shop.store.Select(repMySite);
    inDialog("Advanced position history", [](QDialog &dialog) {
        auto &tree = control<TTree>(dialog, "Report");
        const auto isNewestShown = [&] { return tree.columnViewportPosition(tree.model()->columnCount() - 1) < tree.viewport()->width(); };
        // If the newest day were visible already, the check after opening the chart would prove
        // nothing.
        EXPECT_FALSE(isNewestShown());
        control<QToolButton>(dialog, "btnChart").click();
        EXPECT_TRUE(isNewestShown());
        dialog.resize(dialog.width() + 100, dialog.height());
        shoot(dialog, "history-long-chart");
        const QWidget *row = tree.indexWidget(tree.model()->index(0, 0));
        QTest::qWait(0);
        // Once scrolled, column 0 starts at a negative position, and the chart has to move with it
        // instead of staying at the window's edge.
        EXPECT_EQ(row->x(), tree.columnViewportPosition(0)) << "each value stands in the column of its day";
        tree.doItemsLayout(); // as another period does
        const QModelIndex chart = tree.model()->index(0, 0);
        // Measures from the top of the chart's row to the top of the next: if the new layout lost
        // the chart's height, the next row would start inside it.
        EXPECT_GE(tree.visualRect(tree.indexBelow(chart)).top() - tree.visualRect(chart).top(), row->minimumHeight()) << "no row lies below the chart";
        dialog.reject();
    });
    ShowAdvancedHistory(*tool.window, "Zarazi\\TestLongChart", selection, LoadHistory(shop.store, selection));
}

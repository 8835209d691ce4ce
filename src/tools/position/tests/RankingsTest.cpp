// "My rankings" and "Competitors' rankings", with their histories and the CSV file.
#include "Posicore/reports/CsvExport.h"
#include "Posicore/reports/RankTables.h"
#include "TeaShop.h"
#include "ToolWindow.h"
#include "platform/system/Files.h"
#include "zqExport/SaveDlgEx.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUtils/Csv.h"
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QRadioButton>
#include <QTabBar>
#include <QTemporaryDir>

using namespace Posicore;
using zqStSkinTree::TTree;

namespace {

// The rows as ToolWindow::rows() has them, with the changes: "3^2", "12v8", "7+", "-x".
QStringList rowsOf(TTree &tree, int firstColumn = 0, const zqStSkinTree::TNode *parent = nullptr)
{
    QStringList lines;
    // Without a parent the walk starts at the root. Each row is followed at once by its own
    // children, so the tree becomes a flat list in display order.
    for (const zqStSkinTree::TNode *row : (parent ? parent : tree.Root())->shown()) {
        QStringList cells;
        for (int column = firstColumn; column < tree.Header().count(); ++column) {
            const zqStSkinTree::TCell cell = tree.Items().cell(*row, column);
            // The kind picks the sign, and an amount of 0 is left out: a move from 5 to 3 reads
            // "3^2", a lost place "-x". Addresses get signs too, so "/white+" is "/white", newly
            // found.
            cells += cell.text + std::array{"", "^", "v", "+", "x"}[cell.change.kind] + (cell.change.by ? QString::number(cell.change.by) : "");
        }
        // Empty cells at the end go, and so do the separators of thousands, which depend on the
        // locale.
        lines << cells.join(u'|').remove(QRegularExpression("\\|+$")).remove(QLocale().groupSeparator()) << rowsOf(tree, firstColumn, row);
    }
    return lines;
}

// Gives each test a shop with three days of scans. Tests either build a table straight from the
// store with view(), or open a ToolWindow on the same shop and choose a cell with focus().
class Rankings : public testing::Test
{
protected:
    Rankings() { shop.storeThreeDays(); }

    // Shows one view under one filter in the tree, with the default comparison. Filter ids are
    // negative and count downwards, so -1 is entry 0 of the default filters. The table stays in
    // "built", because tests sort it or read its summary afterwards.
    QStringList view(int report, TRankView kind, int filter = TRankFilter::AllResults)
    {
        TRankData data(shop.store, shop.store.Select(report));
        data.Load({});
        built = BuildRankTable(data, kind, DefaultFilters()[-filter - 1]);
        built.Table->Bind(&tree);
        return rowsOf(tree);
    }

    // Counts visible rows from 0 at the top, children among them. The row must exist, or
    // indexBelow() runs off the end and gives an invalid index.
    static void focus(const ToolWindow &tool, int row, int column)
    {
        TTree &shown = tool.page().View().Tree();
        QModelIndex index = shown.model()->index(0, 0);
        while (row--)
            index = shown.indexBelow(index);
        shown.setCurrentIndex(index.siblingAtColumn(column));
    }

    const TeaShop shop;
    TTree tree;
    TRankTable built;
};

} // namespace

TEST_F(Rankings, HaveFiveViews)
{
    // Keywords are the rows and engines the columns here, the other way round in rvSumKey.
    EXPECT_EQ(view(repMySite, rvSumSe), QStringList({"black tea|12v8|1", "green tea|3^2|-x", "white tea|7+|Not scanned"}));
    // Found counts the places 3, 12, 7 and 1, all of kind 0. The query that was not scanned counts
    // nowhere.
    EXPECT_EQ(built.Summary, (TRankSummary{.Found = 4, .Up = 1, .Down = 1, .Added = 1, .Dropped = 1, .Kinds = {4}}));
    EXPECT_EQ(view(repMySite, rvSumKey), QStringList({"Alpha|12v8|3^2|7+", "Beta|1|-x|Not scanned"}));
    // Black tea on Beta is missing, as it stayed at 1. The last column is the page: 4 was on page
    // 1 and 12 is on page 2, hence "2v1".
    EXPECT_EQ(view(repMySite, rvBySe, TRankFilter::OnlyChanged), QStringList({"Alpha", "black tea|1000000|https://www.shop.test/black|12v8|2v1",
        "green tea|1000000|https://www.shop.test/green|3^2|1", "white tea|1000000|https://www.shop.test/white+|7|1", "Beta",
        "green tea|-|https://www.shop.test/greenx|-|-"}));
    EXPECT_EQ(view(repMySite, rvByKey, TRankFilter::OnlyUp), QStringList({"green tea", "Alpha|1000000|https://www.shop.test/green|3^2|1"}));
    EXPECT_EQ(view(repMySite, rvByUrl, TRankFilter::OnlyDropped), QStringList({"https://www.shop.test/green", "green tea|Beta|-|-x|-x"}));
    EXPECT_EQ(built.Summary, TRankSummary{.Dropped = 1});
}

TEST_F(Rankings, APageIsNotHeldAgainstTheOneThatStoodThereBefore)
{
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Engines = {TeaShop::Alpha}; });
    shop.store.StoreResults(repMySite, shop.today, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {TeaShop::hit(1, "/sale")}}, {TeaShop::Alpha, TeaShop::Black, 0, {}, {TeaShop::hit(5, "/black")}}, {TeaShop::Alpha, TeaShop::White}});
    // A row per keyword compares the site: 3 became 1, though by another page. Competition is "-"
    // because today's answer has no total, and the earlier one is not put in its place.
    EXPECT_EQ(view(repMySite, rvByKey).value(3), "Alpha|-|https://www.shop.test/sale|1^2|1") << "the site has moved up";
    // A row per page compares the page: "/sale" shows no change, for the 3 before it belonged to
    // another page, while "/black" rose from 12 to 5.
    EXPECT_EQ(view(repMySite, rvByUrl), QStringList({"https://www.shop.test/black", "black tea|Alpha|-|5^7|1^1", "https://www.shop.test/sale", "green tea|Alpha|-|1|1", "https://www.shop.test/white", "white tea|Alpha|-|-x|-x"}));
}

TEST_F(Rankings, APageThatTheEngineHidesIsNotTheHomePage)
{
    // One address is a bare host, the other the root path. They must stay apart in the table, the
    // history and the export.
    shop.store.StoreResults(repMySite, shop.today, {{TeaShop::Alpha, TeaShop::Green, 0, {}, {TeaShop::hit(3, "shop.test")}},
                                                    {TeaShop::Alpha, TeaShop::Black, 0, {}, {TeaShop::hit(4, "/")}}});
    const QStringList rows = view(repMySite, rvBySe);
    EXPECT_EQ(rows.value(1).section('|', 2, 2), "https://www.shop.test/");
    EXPECT_EQ(rows.value(2).section('|', 2, 2), "shop.test (page not disclosed)");
    const TRankHistory history = LoadHistory(shop.store, shop.store.Select(repMySite), shop.today);
    EXPECT_FALSE(history.Scans.value(0).IsWhole) << "nor has any page been lost";
    EXPECT_TRUE(history.Scans.value(1).IsWhole);
    QStringList exported;
    const TExportData data = LoadExportData(shop.store, shop.store.Select(repMySite));
    for (int id = 1; id <= data.Urls.getCount(); ++id)
        exported += data.Urls.getAnsiById(id);
    EXPECT_TRUE(exported.contains("shop.test") && exported.contains("https://www.shop.test/")) << exported.join(u' ').toStdString();
}

TEST_F(Rankings, ACompetitionOfAnEarlierScanNamesItsDay)
{
    shop.store.StoreResults(repMySite, shop.today, {{TeaShop::Beta, TeaShop::Green, 0, {}, {TeaShop::hit(3, "/green")}}});
    // Alpha has no answer for today, so its total is still that of the third day, and the date in
    // brackets says so.
    EXPECT_EQ(view(repMySite, rvBySe).value(1).section('|', 0, 1), "black tea|1000000 (" + QLocale().toString(shop.third, QLocale::ShortFormat) + ')');
}

TEST_F(Rankings, WhatIsNotRankedSortsLast)
{
    view(repMySite, rvSumSe);
    for (const bool descending : {false, true}) {
        // The id of the engine serves as its column number. Black tea is the one keyword ranked on
        // Beta, so it leads in both directions; a plain reversal would put it last.
        built.Table->Sort(TeaShop::Beta, descending);
        EXPECT_THAT(rowsOf(tree).first().toStdString(), testing::StartsWith("black tea"));
    }
    view(repMySite, rvByKey);
    // Beta has neither total nor address for white tea and must stay below Alpha whichever way the
    // rows are sorted.
    for (const int column : {colCompetition, colUrl}) {
        for (const bool descending : {false, true}) {
            built.Table->Sort(column, descending);
            const QStringList rows = rowsOf(tree);
            EXPECT_THAT(rows.value(rows.indexOf("white tea") + 1).toStdString(), testing::StartsWith("Alpha")) << column << descending;
            EXPECT_LT(rows.indexOf("black tea"), rows.indexOf("green tea")) << "groups go by name";
        }
    }
}

TEST_F(Rankings, CompetitorsStandSideBySide)
{
    EXPECT_EQ(view(repCompetitors, rvBySe), QStringList({"Alpha", "black tea|1000000|20|12v8", "green tea|1000000|20|3^2", "white tea|1000000|20|7+",
        "Beta", "black tea|-|20|1", "green tea|-|20|-x", "white tea|-|Not scanned|Not scanned"}));
    // Leaf stayed at 20 and does not pass the filter: its cell is blank, but the row remains for
    // Rival's sake.
    EXPECT_EQ(view(repCompetitors, rvByKey, TRankFilter::OnlyUp), QStringList({"green tea", "Alpha|1000000||3^2"}));
    // Rival's 12 is marked as the better of two places, Leaf being at 20.
    EXPECT_EQ(tree.Items().cell(*tree.Root()->shown().front()->shown().front(), 3).style, "green_bold");
}

TEST_F(Rankings, HiddenColumnsDontCount)
{
    const ToolWindow tool(shop.url);
    const auto found = [&] { return tool.window->GetMainReportData().Summary.Found; };
    EXPECT_EQ(found(), 4);
    auto &header = tool.page().View().Tree().Header();
    // Section 1 is Alpha, with three of the four places; Beta's black tea is left. The count may
    // follow the signal later, so the test waits for it.
    header.hideSection(1);
    Q_EMIT header.Adjusted();
    EXPECT_TRUE(QTest::qWaitFor([&] { return found() == 1; }, 20'000));
}

TEST_F(Rankings, AnExportedHistoryTellsThatItLeavesDaysOut)
{
    const ToolWindow tool(shop.url);
    const QTemporaryDir folder;
    focus(tool, 0, 1);
    // The steps for a modal dialog are set up before the action that opens it, so the save dialog
    // is prepared inside this one, ahead of the click on export. Each dialog is closed by its own
    // steps.
    inDialog("Position history for my site", [&](QDialog &dialog) {
        control<QCheckBox>(dialog, "cbChange").click();
        inDialog("Export report", [&](QDialog &save) {
            static_cast<zqExport::TSaveDialogEx &>(save).CheckBox().setChecked(false);
            save.findChild<QLineEdit *>("fileNameEdit")->setText(folder.filePath("history.htm"));
            save.accept();
        });
        dialog.findChild<QAbstractButton *>("ExportAction")->click();
        dialog.reject();
    });
    tool.control<QAction>("aHistory0").trigger();
    EXPECT_TRUE(platform::readFile(folder.filePath("history.htm")).contains("Changes only"));
}

TEST_F(Rankings, HistoryIsThatOfTheFocusedCell)
{
    const ToolWindow tool(shop.url);
    // Compares the rows without their first column, then turns on the changes and compares again.
    // The chart must keep a point for each scan even then.
    const auto expect = [&](const char *action, const QString &title, const QStringList &rows, const QStringList &changes) {
        inDialog(title, [&](QDialog &dialog) {
            EXPECT_EQ(rowsOf(control<TTree>(dialog, "Report"), 1), rows) << action;
            control<QCheckBox>(dialog, "cbChange").click();
            EXPECT_EQ(rowsOf(control<TTree>(dialog, "Report"), 1), changes) << action;
            EXPECT_EQ(dialog.findChild<XSvxPack::TXSvxVisualChart *>()->Chart().Series(0).points.size(), rows.size()) << "what stayed is no slope";
            dialog.reject();
        });
        tool.control<QAction>(action).trigger();
    };
    focus(tool, 1, 2); // green tea on Beta
    expect("aHistory0", "Position history for my site", {"1|9", "1|8^1", "-|-x"}, {"1|9", "1|8^1", "-|-x"});
    focus(tool, 0, 1); // black tea on Alpha
    // The second 4 is left out of the changes; 12v8 still counts from 4.
    expect("aHistory1", "Position history for Web page", {"1|4", "1|4", "2|12v8"}, {"1|4", "2|12v8"});
    expect("aHistory2", "Competition history", {"1000000", "1000000", "1000000"}, {"1000000"});

    tool.page().findChild<zqStSkinCtrls::ViewSwitch *>()->button(rvByUrl)->click();
    tool.waitUntilIdle();
    focus(tool, 3, 0); // "/green", for any keyword that finds it
    // The page has its best place of each day: 2, 5 and 3 on Alpha, where Beta had 9 and 8 on the
    // first two.
    expect("aHistory1", "Position history for Web page", {"1|2", "1|5v3", "1|3^2"}, {"1|2", "1|5v3", "1|3^2"});

    tool.control<QTabBar>("ReportTBXPageControl").setCurrentIndex(1);
    tool.waitUntilIdle();
    focus(tool, 3, 3); // Rival with white tea on Alpha
    // Rival was looked for in vain on the first two days; of these equal rows the first stays.
    expect("aHistory4", "Position history for competition", {"-|-", "-|-", "1|7+"}, {"-|-", "1|7+"});
}

TEST_F(Rankings, ACompetitionThatFellShowsItAlsoAfterADayWithoutTotal)
{
    for (const auto &[day, total] : {std::pair(shop.first, 900), {shop.second, 0}, {shop.third, 500}})
        shop.store.StoreResults(repMySite, day, {{TeaShop::Alpha, TeaShop::Black, total, {}, {TeaShop::hit(1, "/black")}}});
    const ToolWindow tool(shop.url);
    focus(tool, 0, 1);
    inDialog("Competition history", [&](QDialog &dialog) {
        // The total of 0 is passed over: 500 is held against the 900 of the first day, 400 less.
        // Among the changes the row without a total is gone.
        EXPECT_EQ(rowsOf(control<TTree>(dialog, "Report"), 1), QStringList({"900", "-", "500v400"}));
        control<QCheckBox>(dialog, "cbChange").click();
        EXPECT_EQ(rowsOf(control<TTree>(dialog, "Report"), 1), QStringList({"900", "500v400"}));
        control<QCheckBox>(dialog, "cbChange").click(); // it is kept
        dialog.reject();
    });
    tool.control<QAction>("aHistory2").trigger();
}

TEST_F(Rankings, CsvFollowsItsOptions)
{
    shop.store.ProfileChange([](TProfileDocument &document) { document.PutKeyword({TeaShop::Green, "=1+1 \"茶\";"}); });
    // The total does not fit into 32 bits. This day is older than the other three, so its records
    // come first.
    shop.store.StoreResults(repMySite, QDate(2010, 3, 5), {
        {TeaShop::Alpha, TeaShop::Green, 5'000'000'000, {}, {{.Number = 1, .Kind = 1, .Counts = {0, 1}, .Url = "/ad"},
                                                            {.Number = 4, .Counts = {2, 1, 1}, .Url = "blog.shop.test/a", .OnSubdomain = true}}},
        {TeaShop::Beta, TeaShop::Black}});
    const TExportData data = LoadExportData(shop.store, shop.store.Select(repMySite));
    const QTemporaryDir folder;
    const QString file = folder.filePath("all.csv");
    // The numbers choose records and their order: 0 and 1 are the two hits for green tea, 2 is
    // black tea on Beta.
    SaveCSV(file, data, {2, 0, 1}, {.Delimiter = ";", .Qualifier = "", .DateDelimiter = "-", .DateOrder = "ymd"});
    // The heading is dropped. The keyword is quoted even without a qualifier, as it holds quotes
    // and the delimiter; the apostrophe keeps a spreadsheet from reading it as a formula. The last
    // hit is 2nd among natural results and 3rd together with the ad.
    EXPECT_EQ(QString::fromUtf8(platform::readFile(file)).split("\r\n").mid(1), QStringList({"Beta;black tea;2010-3-5;;;;0;;;0",
        "Alpha;\"'=1+1 \"\"茶\"\";\";2010-3-5;1;;1;1;https://www.shop.test/ad;5000000000;0",
        "Alpha;\"'=1+1 \"\"茶\"\";\";2010-3-5;1;2;3;0;https://blog.shop.test/a;5000000000;1", ""}));

    // The bytes are a byte order mark and the opening quote of the heading: UTF-8 for the first
    // two, then UTF-16, little and big endian.
    const std::pair<TCsvEncoding, QByteArray> beginnings[] = {{csvAnsi, "efbbbf22"}, {csvUtf8, "efbbbf22"}, {csvWide, "fffe2200"}, {csvBig, "feff0022"}};
    for (const auto &[encoding, beginning] : beginnings) {
        SaveCSV(file, data, {}, {.Encoding = encoding});
        EXPECT_TRUE(platform::readFile(file).toHex().startsWith(beginning)) << encoding;
    }
    EXPECT_THROW(SaveCSV(folder.filePath("no/such.csv"), data, {}, {}), Exception);
    std::stop_source stop;
    stop.request_stop();
    const QByteArray before = platform::readFile(file);
    EXPECT_THROW(SaveCSV(file, data, {0}, {}, stop.get_token()), Abort);
    EXPECT_EQ(platform::readFile(file), before) << "a cancelled export leaves the older file";

    // Competitors have a row for the first natural or paid result that counts, and none when they were looked for in vain.
    shop.changeProfile(repCompetitors, [](TNamedProfile &profile) { profile.SpecialResults = srWithOrdinary, profile.CountedKinds = 0b101; });
    const THit ad{.Site = TeaShop::Rival, .Number = 1, .Kind = 1, .Counts = {0, 1}}, image{.Site = TeaShop::Rival, .Number = 2, .Kind = 2, .Counts = {0, 1, 1}},
        page{.Site = TeaShop::Rival, .Number = 5, .Counts = {3, 1, 1}};
    shop.store.StoreResults(repCompetitors, {2010, 3, 5}, {{TeaShop::Alpha, TeaShop::Green, 0, {TeaShop::Rival}}, {TeaShop::Alpha, TeaShop::Black},
                                                           {TeaShop::Alpha, TeaShop::White, 0, {TeaShop::Rival}, {ad, image, page}}});
    QStringList rows;
    for (const TExportRecord &record : LoadExportData(shop.store, shop.store.Select(repCompetitors)).Records) {
        if (record.Day == JXSECmn::DayNumber({2010, 3, 5}))
            rows += QString("%1: %2").arg(record.Keyword).arg(record.Organic);
    }
    // Keyword 1 was looked for in vain and has no row. Keyword 2 was stored without a competitor
    // looked for and has one with 0. Keyword 3 passes over the ad, whose kind the mask 0b101
    // leaves out, and the image, and takes the page, 3rd among natural results.
    EXPECT_EQ(rows, QStringList({"2: 0", "3: 3"}));
}

TEST_F(Rankings, ExportsHaveTheDelimitersOfTheCountry)
{
    // The default locale belongs to the whole process, so it is put back however the test ends.
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    // 25 cannot be a month, so the text shows the order of day and month. As the oldest scan this
    // is record 0.
    shop.store.StoreResults(repMySite, {2010, 3, 25}, {{TeaShop::Alpha, TeaShop::Green}});
    const TExportData data = LoadExportData(shop.store, shop.store.Select(repMySite));
    const QTemporaryDir folder;
    // Arabic dates have other digits, and begin the delimiter with an invisible mark.
    const struct { const char *language, *delimiter, *date; } cases[] = {{"ar_EG", "/", "25/3/2010"}, {"de_DE", ".", "25.03.10"}, {"sv_SE", "-", "2010-03-25"}};
    for (const auto &c : cases) {
        QLocale::setDefault(QLocale(c.language));
        EXPECT_EQ(GetCsvParam().DateDelimiter, c.delimiter) << c.language;
        EXPECT_EQ(GetCsvParam().Delimiter, zqUtils::CsvDelimiter()) << c.language;
        SaveCSV(folder.filePath("all.csv"), data, {0}, {.Qualifier = "'"});
        EXPECT_THAT(platform::readFile(folder.filePath("all.csv")).toStdString(), testing::HasSubstr(std::string("'") + c.date + "'")) << c.language;
    }
}

TEST_F(Rankings, ExportWindowHidesEmptyRowsAndKeepsOptions)
{
    const ToolWindow tool(shop.url);
    inDialog("Comprehensive rankings report", [](QDialog &dialog) {
        // Three days of six queries, less the one not answered, make 17 records. Three found
        // nothing, white tea on Alpha twice and green tea on Beta once, which leaves 14.
        EXPECT_EQ(rowsOf(control<TTree>(dialog, "Report")).size(), 17);
        control<QCheckBox>(dialog, "chEmpty").click();
        EXPECT_EQ(rowsOf(control<TTree>(dialog, "Report")).size(), 14);
        QTest::keyClick(&control<QWidget>(dialog, "boxDt1"), Qt::Key_Return);
        EXPECT_TRUE(dialog.isVisible()) << "Enter after a date closes nothing";
        inDialog("Export options", [](QDialog &options) {
            control<QComboBox>(options, "cb1").setCurrentIndex(1);
            control<QComboBox>(options, "cb2").setCurrentIndex(2);
            const auto delimiters = options.findChildren<QRadioButton *>();
            delimiters.last()->click();
            press(options, QDialogButtonBox::Ok);
            EXPECT_TRUE(options.isVisible()) << "Other needs a character";
            delimiters[2]->click();
            press(options, QDialogButtonBox::Ok);
        });
        control<QPushButton>(dialog, "btnOptions").click();

        const QTemporaryDir folder;
        const QString lastMonth = folder.filePath("ranks.csv");
        platform::writeFile(lastMonth, "last month");
        inDialog("Export", [&](QDialog &modal) {
            auto &save = dynamic_cast<zqExport::TSaveDialogEx &>(modal); // GNOME's own would replace the file unasked
            // The name is typed without its ending, yet the question must come for ranks.csv, so
            // the ending has to be added before the check. The answer is prepared ahead of
            // accept(), which asks.
            save.findChild<QLineEdit *>("fileNameEdit")->setText(folder.filePath("ranks"));
            answer("Export", QDialogButtonBox::No);
            modal.accept();
            EXPECT_EQ(platform::readFile(lastMonth), "last month");
            answer("Export", QDialogButtonBox::Yes);
            modal.accept();
        });
        control<QPushButton>(dialog, "btnExport").click();
        EXPECT_GT(platform::readFile(lastMonth).count('\n'), 14);
        dialog.reject();
    });
    tool.control<QAction>("aExportCsv").trigger();
    // Read back after the export dialog has closed: the choices were stored, not just used for one
    // file.
    EXPECT_EQ(GetCsvParam().Encoding, csvWide);
    EXPECT_EQ(GetCsvParam().Qualifier, "");
    EXPECT_EQ(GetCsvParam().Delimiter, ",");
}

/*
 * Stores made-up ranking results in a test shop, loads them as TScoreData and compares the sums,
 * and the tables, reports and tool page built from them, with scores worked out by hand. A profile
 * has to be changed before the data are loaded, because the selection is taken from the store at
 * that moment. The expected numbers rest on the weights of positions, such as 90 for second, 80
 * for third and 70 for fourth. A place worth 0, a competitor not ranked and a query not scanned
 * are different things throughout.
 */
#include "Posicore/reports/ScoreTables.h"
#include "JXSECmn/Tools.h"
#include "Posicore/reports/RankReports.h"
#include "TeaShop.h"
#include "ToolWindow.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "platform/system/Files.h"
#include "zqExport/SaveDlgEx.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QCheckBox>
#include <QLineEdit>
#include <QTemporaryDir>

using namespace Posicore;

extern "C" JXSEBaseDlg::TBaseDocframe *ZaraziScoreRateReport(JXSEBaseDlg::TReportManagerFrame &manager);

namespace {

// Selects anew on each call, so a profile changed in between takes effect. The mode chooses what
// the last scan is compared with: the previous one, the best of each query, or nothing.
TScoreData loaded(const TeaShop &shop, JXSECmn::TReportCmp mode = JXSECmn::rcPrev)
{
    TScoreData data(shop.store, shop.store.Select(repScore));
    data.Load({mode});
    return data;
}

// With Alpha's million results a find there scores its position's weight; Beta tells no total.
void storeWeighted(const TeaShop &shop)
{
    shop.storeThreeDays();
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.EngineWeights = {{TeaShop::Alpha, 100}}; });
}

} // namespace

TEST(Score, EqualsATableWorkedOutByHand)
{
    const TeaShop shop;
    storeWeighted(shop);
    const TScoreData data = loaded(shop);
    const TSumData &rival = data.Pub().Sum[0];
    // Third place is worth 80, twelfth 10, seventh 40, fifth 60 and fourth 70, so both scans give
    // 130. Beta's places add nothing to a score, yet still count in the ranges and changes. The
    // ranges are cumulative: the 4 of Other include the 3 of the top 10. Where only one number is
    // given, the compared one keeps its default.
    const struct { const char *what; TScorePair is, expected; } cases[] = {
        {"positions 3, 12, 7 against 5, 4", rival.Score, {80 + 10 + 40, 60 + 70}},
        {"always 20th", data.Pub().Sum[1].Score, {3, 3}},
        {"best", rival.Best, {1, 1}}, {"top 5", rival.Top5, {2, 3}}, {"top 10", rival.Top10, {3, 5}}, {"all", rival.Other, {4, 5}},
        {"what wasn't scanned isn't unranked", rival.NotRanked, {1, 1}},
        {"new", rival.New, {1}}, {"nor has it dropped", rival.Dropped, {1}}, {"up", rival.MovedUp, {1}}, {"down", rival.MovedDown, {1}},
        {"keywords", rival.VisibleKw, {3, 3}}, {"engines", rival.VisibleSe, {2, 2}},
        {"Rival for white tea", data.Pub().ByKey[4].NotRanked, {NotCounted, 1}},
        {"the best of each query", loaded(shop, JXSECmn::rcBest).Pub().Sum[0].Score, {130, 90 + 70 + 40}},
        {"dropped since its best day, though Beta's scores are all 0", loaded(shop, JXSECmn::rcBest).Pub().Sum[0].Dropped, {1}},
        {"no comparison", loaded(shop, JXSECmn::rcNone).Pub().Sum[0].Score, {130, NotCounted}}};
    for (const auto &c : cases)
        EXPECT_EQ(std::pair(c.is.Last, c.is.Compared), std::pair(c.expected.Last, c.expected.Compared)) << c.what;
    EXPECT_TRUE(data.WhyWithoutScore().startsWith("Positions on Beta score 0"));
}

TEST(Score, WhatWasNotScannedIsNoLoss)
{
    const TeaShop shop;
    shop.storeThreeDays(); // Leaf always stands at 20, but Beta wasn't asked for white tea the last time
    const TScoreData data = loaded(shop);
    zqStSkinTree::TTree tree;
    const auto table = BuildScoreTable(data, svSummary);
    table->Bind(&tree);
    QStringList changes;
    // Column 2 is Leaf. The texts of changed rows are gathered rather than counted, so that a
    // failure names them.
    for (const auto *group : tree.Root()->shown()) {
        for (const auto *row : group->shown()) {
            if (const auto change = tree.Items().cell(*row, 2).change; change.kind)
                changes += tree.Items().cell(*row, 0).text;
        }
    }
    EXPECT_EQ(changes, QStringList());
}

TEST(Score, IsComparedWhereTheEngineToldBothTotals)
{
    const TeaShop shop;
    const auto store = [&](QDate day, int position, qint64 total) {
        shop.store.StoreResults(repScore, day, {{TeaShop::Alpha, TeaShop::Green, total, {TeaShop::Rival}, {TeaShop::hit(3, {}, TeaShop::Rival)}},
                                                {TeaShop::Alpha, TeaShop::White, 1'000'000, {TeaShop::Rival}, {TeaShop::hit(position, {}, TeaShop::Rival)}}});
    };
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.EngineWeights = {{TeaShop::Alpha, 100}}; });
    // Green tea's 80 counts on one side only: plain sums would set 70 against 140, then 150
    // against 60. Leaving it out of both sides gives 70 against 60 either way. The second pass
    // writes the same days again, so it needs a stored total to be replaced, even by 0.
    for (const auto &[before, after] : {std::pair(1'000'000, 0), {0, 1'000'000}}) {
        store(shop.first, 5, before);
        store(shop.second, 4, after);
        const TScoreData data = loaded(shop);
        const TScorePair score = data.Pub().Sum[0].Score;
        EXPECT_EQ(std::pair(score.LastOfBoth, score.ComparedOfBoth), std::pair(qint64(70), qint64(60)));
        zqStSkinTree::TTree tree;
        const auto details = BuildScoreDetails(data, TeaShop::Rival);
        details->Bind(&tree);
        int changes = 0;
        for (const auto *row : tree.Root()->shown())
            changes += tree.Items().cell(*row, 1).change.kind != 0;
        EXPECT_EQ(changes, 1) << "white tea";
    }
}

TEST(Score, APlaceWorthNothingIsNoneLost)
{
    const TeaShop shop;
    // Both competitors are named as looked for on both days, so a missing Leaf means not ranked
    // rather than not scanned.
    const auto store = [&](QDate day, int rival, QList<THit> leaf) {
        shop.store.StoreResults(repScore, day, {{TeaShop::Alpha, TeaShop::Green, 1'000'000, {TeaShop::Rival, TeaShop::Leaf},
                                                 QList{TeaShop::hit(rival, {}, TeaShop::Rival)} + leaf}});
    };
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.EngineWeights = {{TeaShop::Alpha, 100}}; });
    store(shop.first, 4, {TeaShop::hit(5, {}, TeaShop::Leaf)});
    store(shop.second, 25, {});
    const TScoreData data = loaded(shop);
    zqStSkinTree::TTree tree;
    const auto table = BuildScoreTable(data, svByKey);
    table->Bind(&tree);
    const auto &green = *tree.Root()->shown().front();
    using Mark = zqTreeTable::TChange;
    // Rival fell from fourth to 25th, which is worth 0 but is still a place, so the mark is Down.
    // Leaf has no place left, which gives a dash and Removed.
    EXPECT_EQ(tree.Items().cell(green, 1).text, "0");
    EXPECT_EQ(tree.Items().cell(green, 1).change.kind, Mark::Down);
    EXPECT_EQ(tree.Items().cell(green, 2).text, "-");
    EXPECT_EQ(tree.Items().cell(green, 2).change.kind, Mark::Removed);
}

TEST(Score, FollowsTheProfile)
{
    const TeaShop shop;
    const auto store = [&](QDate day, const QList<int> &positions) {
        TQueryResult result{TeaShop::InLeeds, TeaShop::Green, 0, {TeaShop::Rival}};
        for (const int position : positions)
            result.Hits += TeaShop::hit(position, {}, TeaShop::Rival);
        shop.store.StoreResults(repScore, day, {result});
    };
    store(shop.first, {3, 5});
    store(shop.second, {2, 5, 31});
    shop.changeProfile(repScore, [](TNamedProfile &profile) {
        profile.Engines = {TeaShop::InLeeds};
        profile.EngineWeights = {{TeaShop::Alpha, 2}};
        profile.Formula = "se_weight * pos_weight";
    });
    // InLeeds takes the weight of its engine Alpha, so second place gives 2 * 90 = 180. The hits
    // at 5 and 31 are left out while FirstOnly holds.
    EXPECT_EQ(loaded(shop).Pub().Sum[0].Score.Last, 2 * 90) << "the first result only, weighted like its engine";
    EXPECT_EQ(loaded(shop).Pub().Sum[1].NotRanked.Last, NotCounted) << "nobody looked for Leaf";
    EXPECT_EQ(loaded(shop).WhyWithoutScore(), "");

    // Now further hits count too: 2 * (90 + 60) = 300, with nothing from place 31. The ranges no
    // longer overlap, so 2 and 5 fall in the top 5, none in the top 10 and 31 in Other. Against
    // the earlier scan, 3 to 2 is up, 5 is unchanged and 31 is new.
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.FirstOnly = profile.CumulativeRanges = false; });
    const TSumData all = loaded(shop).Pub().Sum[0];
    EXPECT_EQ(QList({all.Score.Last, all.Top5.Last, all.Top10.Last, all.Other.Last, all.MovedUp.Last, all.NotChanged.Last, all.New.Last}),
        QList<qint64>({2 * (90 + 60), 2, NotCounted, 1, 1, 1, 1}));

    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.Formula = "1 / Competition"; });
    // The stored total is 0, so the division fails while loading; the error must come out rather
    // than pass as a score.
    EXPECT_THROW(loaded(shop), Exception);
}

TEST(Score, MayBeLessThanNothing)
{
    const TeaShop shop;
    shop.storeThreeDays();
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.Formula = "10 - Position"; });
    const TScoreData data = loaded(shop);
    zqStSkinTree::TTree tree;
    const auto table = BuildScoreTable(data, svByKey);
    table->Bind(&tree);
    table->SortSaved();
    // Leaf is 20th everywhere, so each query gives 10 - 20 = -10: two for black and green tea, one
    // for white tea, which Beta wasn't asked about last, and -50 in all.
    EXPECT_EQ(ToolWindow::rows(tree), QStringList({"black tea|7|-20", "green tea|7|-20", "white tea|3|-10", "Total|17|-50"}));
}

TEST(Score, OfAllResultsIsNotKnownWhereAScanLookedLessFar)
{
    const TeaShop shop;
    const THit first = TeaShop::hit(3, {}, TeaShop::Rival), deep = TeaShop::hit(15, {}, TeaShop::Rival);
    const QString rival = QString::number(TeaShop::Rival);
    // The rival's depth is {30, 3} the first time but {10, 1} the second, so the later scan can't
    // tell whether the hit at 15 is still there.
    shop.store.StoreResults(repScore, shop.first, {{TeaShop::Alpha, TeaShop::Green, 0, {TeaShop::Rival}, {first, deep}, {}, {{rival, {30, 3}}}}});
    shop.store.StoreResults(repScore, shop.second, {{TeaShop::Alpha, TeaShop::Green, 0, {TeaShop::Rival}, {first}, {}, {{rival, {10, 1}}}}});
    const auto scores = [&](bool firstOnly) {
        shop.changeProfile(repScore, [=](TNamedProfile &profile) {
            profile.Engines = {TeaShop::Alpha};
            profile.Keywords = {TeaShop::Green};
            profile.Formula = "POS_WEIGHT";
            profile.FirstOnly = firstOnly;
        });
        const TScoreData data = loaded(shop);
        const TScorePair score = data.Pub().Sum[0].Score;
        return QList<qint64>{score.Last, score.Compared, data.AbsentQueries().size()};
    };
    // The hit at 3 was seen both times, which is enough when only first results count. With all
    // results the earlier scan has 80 + 6, while the later one is NotCounted and its query is
    // listed as absent.
    EXPECT_EQ(scores(true), QList<qint64>({80, 80, 0}));
    EXPECT_EQ(scores(false), QList<qint64>({NotCounted, 80 + 6, 1}));
}

TEST(Score, PageShowsItsViewsAndDetails)
{
    const TeaShop shop;
    storeWeighted(shop);
    ToolWindow tool(shop.url, {{"ZaraziScoreRateReport", ZaraziScoreRateReport}});
    const auto view = [&](int index) {
        tool.page().findChild<zqStSkinCtrls::ViewSwitch *>()->button(index)->click();
        tool.waitUntilIdle();
        return tool.rows();
    };
    EXPECT_EQ(tool.rows().mid(0, 3), QStringList({"Results", " The best (1)|1", " In top 5 (1..5)|2"}));
    EXPECT_EQ(tool.rows().last(), "Score|130|3");
    EXPECT_TRUE(tool.control("pnNoTotal").isVisible());
    EXPECT_EQ(view(svBySe), QStringList({"Alpha|130|3", "Beta|-|-", "Total|130|3"}));
    EXPECT_EQ(view(svByKey), QStringList({"black tea|10|1", "green tea|80|1", "white tea|40|1", "Total|130|3"}));
    tool.click("btnChart");
    const QTemporaryDir folder;
    const auto expect = [&](jxReport::IjxReport &report, std::initializer_list<const char *> texts) {
        const auto renderer = report.Renderer<jxReport::IreportRendererHTML>();
        renderer->SetFileName(folder.filePath("score.htm"));
        renderer->Render();
        for (const char *text : texts)
            EXPECT_TRUE(platform::readFile(folder.filePath("score.htm")).contains(text)) << text;
    };
    expect(*tool.page().CreateJXReport(), {"Ranking Score Overview", "Positions on Beta score 0", "Not scanned:", "green tea", "Total", ".png"});
    const auto mailed = JXSECmn::NewJXReport("RK14");
    FillReport(*mailed, shop.store, shop.store.Select(repScore), {}, svByKey);
    expect(*mailed, {"Positions on Beta score 0", "Not scanned:", "green tea"});
    // Hides the table and leaves the chart, to show that the CSV export doesn't depend on what is
    // visible. The next click on the same button brings the table back.
    tool.click("btnTable");
    const auto table = tool.page().CreateJXReport()->Renderer<jxReport::IreportRendererCSV>();
    table->SetFileName(folder.filePath("score.csv"));
    table->Render();
    EXPECT_TRUE(platform::readFile(folder.filePath("score.csv")).contains("green tea")) << "with the chart alone on the screen";
    tool.click("btnTable");
    // The handlers have to be in place before the menu entry is triggered, since the dialogs are
    // answered while they are open: first the details, then the export dialog that their button
    // opens.
    inDialog("Score details for competition", [&](QDialog &dialog) {
        inDialog("Export report", [&](QDialog &save) {
            static_cast<zqExport::TSaveDialogEx &>(save).CheckBox().setChecked(false);
            save.findChild<QLineEdit *>("fileNameEdit")->setText(folder.filePath("details.htm"));
            save.accept();
        });
        dialog.findChild<QAbstractButton *>("ExportAction")->click();
        dialog.close();
    });
    ToolWindow::entry(&tool.page().View().Menu(), "Score details")->trigger();
    for (const char *text : {"Positions on Beta score 0", "Last scanning on:"})
        EXPECT_TRUE(platform::readFile(folder.filePath("details.htm")).contains(text)) << text;
    EXPECT_EQ(view(svDetSe).size(), 6);
    EXPECT_EQ(view(svDetKey).size(), 8);

    const TScoreData data = loaded(shop);
    zqStSkinTree::TTree tree;
    const auto details = BuildScoreDetails(data, TeaShop::Rival);
    details->Bind(&tree);
    details->SortSaved();
    EXPECT_EQ(ToolWindow::rows(tree), QStringList({"black tea|10|0", "green tea|80|0", "white tea|40|Not scanned"}));
    for (const bool descending : {false, true}) {
        // White tea has no number for Beta, so it stays last in both directions instead of being
        // sorted as a 0.
        details->Sort(TeaShop::Beta, descending);
        EXPECT_EQ(ToolWindow::rows(tree).last(), "white tea|40|Not scanned");
    }
}

TEST(Score, PageFollowsItsScan)
{
    const TeaShop shop;
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.Engines = {TeaShop::Alpha}, profile.Formula = "POS_WEIGHT"; });
    FakeEngines engines;
    engines.show(FakeEngines::Alpha, "green tea", {{2, "http://rival.test/green"}});
    // Holding back white tea keeps the scan unfinished until release, so the page can be observed
    // halfway. This must be set before the start button is clicked.
    engines.hold("white tea", 1);
    ToolWindow tool(shop.url, {{"ZaraziScoreRateReport", ZaraziScoreRateReport}});
    auto &queries = tool.control<zqStSkinTree::TTree>("ScanRep");
    tool.click("StartStopTBXButton");
    EXPECT_TRUE(tool.waitFor([&] { return tool.rows().contains("Score|90|-") && ToolWindow::rows(queries).contains("white tea|Scanning..."); }));
    EXPECT_TRUE(queries.isVisible());
    engines.release();
    tool.waitUntilIdle();
    // Rival was found for green tea only, which leaves 2 of the 3 keywords; Leaf was found for
    // none.
    EXPECT_TRUE(tool.rows().contains(" Not ranked|2|3"));
    EXPECT_FALSE(queries.isVisible());
}

#include "JXSECmn/Tools.h"
#include "Shop.h"
#include "SmallFiles.h"
#include "Termcore/Export.h"
#include "errors.h"
#include "jxFactory/Data.h"
#include "platform/system/Files.h"
#include <QStringEncoder>
#include <QTemporaryDir>

using namespace Termcore;

namespace {

struct Baskets : testing::Test, Shop
{
    QStringList figures() const { return table(vwSpy, dat.Keywords(), {meSearches, meCompetition}); }
    QStringList names() const
    {
        QStringList texts;
        for (const TBasket &basket : dat.Baskets())
            texts += basket.Name;
        return texts;
    }
    const int general = dat.Basket().Id;
};

} // namespace

TEST_F(Baskets, AreMadeNamedAndRemembered)
{
    dat.Add({{{.Phrase = "Tea", .Searches = 7}}});
    dat.CreateBasket("b&b", true);
    EXPECT_EQ(figures(), QStringList("Tea|7|"));
    EXPECT_EQ(errorOf([&] { dat.CreateBasket("B&B", false); }), "Basket \"B&B\" already exists!");
    EXPECT_NE(errorOf([&] { dat.RenameBasket("general BASKET"); }), "");
    EXPECT_NE(errorOf([&] { dat.RenameBasket(QString(41, u'x')); }), "");
    EXPECT_EQ(errorOf([&] { dat.SwitchBasket(Shop().dat.Basket().Id); }), "basket not found");
    dat.RenameBasket("B&B");
    dat.SetInputs({"tea", "a.test", {"tea", "a, \"b\""}, {}});
    choose([](TOptions &options) { options.ExactMatch = true; });

    TDat again;
    again.OpenProject(project, {});
    EXPECT_EQ(again.Basket().Name, "B&B");
    EXPECT_EQ(again.Inputs().RecentKeywords, dat.Inputs().RecentKeywords);
    EXPECT_TRUE(again.Options().ExactMatch);
    EXPECT_EQ(names(), (QStringList{"B&B", "General basket"}));
    EXPECT_EQ(again.SelectedEstimatorEntries(egCountries).size(), 1) << "seeded once";

    const int gone = dat.Basket().Id;
    dat.DeleteBasket();
    EXPECT_EQ(dat.Basket().Id, general);
    EXPECT_TRUE(dat.KeywordsOf(gone).isEmpty());
    EXPECT_EQ(figures(), QStringList("Tea|7|"));
}

TEST_F(Baskets, KeepNobodyWaitingAfterAFailedWrite)
{
    dat.Add({{{.Phrase = "tea"}}});
    Shop other;
    {
        const SmallFiles full(20'000);
        EXPECT_THROW(dat.Add({{{.Phrase = "coffee"}}}), platform::DatabaseError);
    }
    other.dat.Add({{{.Phrase = "cup"}}}); // would have waited for ever
    dat.Add({{{.Phrase = "milk"}}});
    EXPECT_EQ(phrases(dat.KeywordsOf(dat.Basket().Id)), (QStringList{"tea", "milk"}));
}

TEST_F(Baskets, GoWithTheirProject)
{
    dat.Add({{{.Phrase = "kept"}, {{"vxs:-1:anywhwere", "12"}}}});
    const int kept = id("kept"), gone = kept + 1'000'000;
    auto database = platform::openDatabase("Termhunter.dll");
    platform::execute(database, QString("INSERT INTO KW_BASKET_LIST (ID, PHRASE) VALUES (%1, 'of another project')").arg(gone)); // has the number of this one
    dat.Store({{gone, "vxs:-1:anywhwere", "7"}});
    TDat other;
    other.OpenProject(gone, {});
    other.CreateBasket("Second", false);
    other.Add({{{.Phrase = "lost"}, {{"vxs:-1:anywhwere", "5"}}}});
    other.SetAllChecked(vwSummary, true);
    other.SetInputs({"tea", {}, {}, {}});
    other.Add({{{.Phrase = "deleted before"}, {{"vxs:-1:anywhwere", "6"}}}});
    const int deleted = other.Keywords().last().Id;
    other.Delete({deleted});
    const int lost = other.Keywords().first().Id, second = other.Basket().Id;

    dat.DeleteProject(gone);
    TDat after;
    after.OpenProject(gone, {});
    EXPECT_EQ(after.Baskets().size(), 1);
    EXPECT_TRUE(after.KeywordsOf(second).isEmpty());
    EXPECT_EQ(after.Inputs().LastKeywords, "");
    EXPECT_FALSE(after.IsChecked(vwSummary, lost) || after.Value(lost, "vxs:-1:anywhwere") || after.Value(deleted, "vxs:-1:anywhwere"));
    EXPECT_EQ(after.Value(gone, "vxs:-1:anywhwere"), "7");
    EXPECT_EQ(after.Value(kept, "vxs:-1:anywhwere"), "12");
    EXPECT_EQ(phrases(after.KeywordsOf(general)), QStringList("kept"));
}

TEST_F(Baskets, KeepAKeywordThatComesAgain)
{
    dat.Add({{{.Phrase = "Green Tea", .Searches = 900, .Competition = 5'000'000'000}, {{"vxs:-1:anywhwere", "12"}}}});
    const int green = id("Green Tea");
    dat.SetChecked(vwSummary, {green}, true);
    EXPECT_EQ(dat.AddPhrases({" GREEN  tea ", "", QString(81, u'x'), "<B>=1+1 \"茶\"", "<b>=1+1 \"茶\""}), 2);
    dat.Add({{{.Phrase = "green tea", .Searches = 950}}});
    EXPECT_EQ(figures(), (QStringList{"Green Tea|950|5000000000", "<b>=1+1 \"茶\"||"}));
    EXPECT_EQ(id("Green Tea"), green);
    EXPECT_EQ(dat.AddPhrases({"İSTANBUL", "istanbul"}), 1) << "Turkish capitals";
    EXPECT_EQ(dat.AddPhrases({"phở", "pho\u031B\u0309"}), 1) << "accents apart";

    dat.AddPhrases({"ΑΝΔΡΙΚΟΣ ΣΑΚΟΣ", "Işık IKEA IĞDIR"});
    EXPECT_TRUE(id("ανδρικος σακος")) << "Greek capitals";
    EXPECT_TRUE(id("ışık ikea ığdır")) << "Turkish capitals without dots";

    TDat again;
    again.OpenProject(project, {});
    EXPECT_EQ(phrases(again.CheckedKeywords(vwSummary)), QStringList("Green Tea"));
    EXPECT_TRUE(again.CheckedKeywords(vwDetails).isEmpty());
    EXPECT_TRUE(again.Value(green, "vxs:-1:anywhwere") == "12");
}

TEST_F(Baskets, MoveKeywordsWithTheirValues)
{
    dat.Add({{{.Phrase = "Twin", .Searches = 5}, {{"vxs:a", "target's"}}}});
    const int twin = id("Twin");
    dat.CreateBasket("Source", false);
    dat.Add({{{.Phrase = "twin", .Competition = 8}, {{"vxs:a", "source's"}, {"vxs:b", "source's"}, {"vxd:a", "source's"}}},
             {{.Phrase = "single"}, {{"vxs:a", "own"}}}, {{.Phrase = "stays"}}, {{.Phrase = "goes"}}});
    dat.SetAllChecked(vwSummary, true);
    const int single = id("single");
    const QDate before = QDate::currentDate().addDays(-40);
    platform::Database database = platform::openDatabase("Termhunter.dll");
    platform::execute(database, "UPDATE KW_ANALYZE SET PTIMESTAMP = :DAY WHERE PPARAM = 'vxd:a'", {{"DAY", before.startOfDay()}});
    dat.Move({id("twin"), single}, general);
    dat.Delete({id("goes"), single});
    EXPECT_EQ(figures(), QStringList("stays||"));

    CopyToBasket(dat, {dat, vwSpy}, {id("stays")}, general);
    dat.SwitchBasket(general);
    EXPECT_EQ(figures(), (QStringList{"Twin|5|8", "single||", "stays||"}));
    EXPECT_EQ(phrases(dat.CheckedKeywords(vwSummary)), (QStringList{"Twin", "single"}));
    EXPECT_TRUE(dat.Value(single, "vxs:a") == "own");
    EXPECT_TRUE(dat.Value(twin, "vxs:a") == "target's" && !dat.Value(twin, "vxs:b") && dat.Value(twin, "vxd:a") == "source's");
    EXPECT_EQ(dat.DaysOf({"vxd:a"})({}), std::pair(before, before));

    platform::execute(database, "UPDATE KW_ANALYZE SET PTIMESTAMP = :DAY WHERE BASKET_ID = :ID", {{"DAY", before.startOfDay()}, {"ID", twin}});
    dat.CreateBasket("Later", false);
    dat.Add({{{.Phrase = "twin"}, {{"vxs:b", "later"}}}});
    dat.Move({id("twin")}, general);
    EXPECT_TRUE(!dat.Value(twin, "vxs:a") && dat.Value(twin, "vxs:b") == "later" && dat.Value(twin, "vxd:a") == "source's");
}

TEST_F(Baskets, StayAsTheyWereWhenAWriteFails)
{
    dat.AddPhrases({"tea"});
    dat.Store({{id("tea"), "vxs:a", "old"}});
    ASSERT_TRUE(dat.Value(id("tea"), "vxs:a") == "old");
    const QString tooLong(300, u'n');
    EXPECT_NE(errorOf([&] { dat.Add({{{.Phrase = "tea", .Searches = 1}, {{"vxs:a", "new"}}}, {{.Phrase = "new"}, {{tooLong, "1"}}}}); }), "");
    EXPECT_TRUE(dat.Value(id("tea"), "vxs:a") == "old");
    dat.SwitchBasket(general);
    EXPECT_EQ(figures(), QStringList("tea||"));
}

TEST_F(Baskets, KeepValuesWholeHoweverTheyAreRead)
{
    QList<TNewKeyword> keywords;
    for (int i = 0; i < 400; ++i)
        keywords.append({{.Phrase = QString::number(i)}, {{"vxd:address", QString(i * 30, u'茶')}}});
    dat.Add(keywords);
    for (const TKeyword &keyword : dat.Keywords())
        ASSERT_TRUE(dat.Value(keyword.Id, "vxd:address") == QString(keyword.Phrase.toInt() * 30, u'茶')) << keyword.Id;
    dat.Store({{id("1"), "vxd:address", "new"}}, {{id("2"), "vxd:add", {}}});
    EXPECT_TRUE(dat.Value(id("1"), "vxd:address") == "new");
    EXPECT_FALSE(dat.Value(id("2"), "vxd:address"));

    TDat ahead;
    ahead.OpenProject(project, {});
    ahead.ReadAhead({"vxd:other", "vxd:address"});
    ahead.Store({{id("398"), "vxd:address", "meanwhile"}, {id("399"), "vxd:address", {}}});
    for (int i = 3; i < 398; ++i)
        ASSERT_TRUE(ahead.Value(id(QString::number(i)), "vxd:address") == QString(i * 30, u'茶')) << i;
    EXPECT_TRUE(ahead.Value(id("398"), "vxd:address") == "meanwhile");
    EXPECT_FALSE(ahead.Value(id("399"), "vxd:address"));
}

TEST_F(Baskets, AreFilledFromFilesOfAnyEncoding)
{
    const QTemporaryDir folder;
    const QString text = "Grüner Tee\r\nb&b";
    for (const QByteArray &bytes : {text.toUtf8(), "\xEF\xBB\xBF" + text.toUtf8(), text.toLatin1(),
                                    QByteArray(QStringEncoder(QStringEncoder::Utf16LE, QStringEncoder::Flag::WriteBom)(text))}) {
        platform::writeFile(folder.filePath("list.txt"), bytes);
        EXPECT_EQ(ReadKeywordFile(folder.filePath("list.txt")), (QStringList{"Grüner Tee", "b&b"}));
    }
    platform::writeFile(folder.filePath("exported.csv"), "\"Keywords\"\r\n\"tea, green\"\r\n\"oolong\"\r\n");
    EXPECT_EQ(ReadKeywordFile(folder.filePath("exported.csv")), (QStringList{"tea, green", "oolong"}));
    EXPECT_NE(errorOf([&] { ReadKeywordFile(folder.filePath("none.txt")); }), "");
    platform::writeFile(folder.filePath("list.xlsx"), QByteArray("PK\3\4\x14\0\6\0\xC3\n[Content_Types].xml", 30));
    EXPECT_TRUE(errorOf([&] { ReadKeywordFile(folder.filePath("list.xlsx")); }).contains("no text file"));
}

TEST_F(Baskets, GoToOtherToolsAndBack)
{
    const auto extension = query<core::IExportExtension>(NewExportExtension({}));
    const auto request = JXSECmn::NewNamedValues();
    EXPECT_EQ(errorOf([&] { extension->CreateExporter(request); }), "ProjectID is missing");
    request->SetValue("project_id", project);
    EXPECT_FALSE(extension->CreateExporter(request));

    for (const char *name : {"b", "a"}) {
        dat.CreateBasket(name, false);
        dat.Add({{{.Phrase = "B&B <茶>"}}, {{.Phrase = "tea", .Searches = 20, .Competition = 5'000'000'000}}});
    }
    const int filled = dat.Basket().Id;
    const auto first = extension->CreateExporter(request);
    EXPECT_EQ(first->GetCaption() + first->GetNext()->GetCaption(), "ab");
    EXPECT_EQ(first->GetName(), QString::number(filled));
    EXPECT_FALSE(first->GetNext()->GetNext());

    const QStringList expected{"tea|20|5000000000", "b&b <茶>|3|"};
    for (const bool isDirect : {false, true}) {
        dat.CreateBasket(isDirect ? "Direct" : "Imported", false);
        dat.Add({{{.Phrase = "b&b <茶>", .Searches = 3}}});
        isDirect ? ImportFromBasket(dat, filled) : void(ImportKeywords(dat, *query<jxFactory::IjxData>(first->GetData())));
        EXPECT_EQ(figures(), expected);
    }
}

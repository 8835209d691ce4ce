/*
 * Checks the helpers that the reports have in common, from choosing the scan to compare with,
 * through addresses, background jobs, logging, settings, pictures and imports, to what is kept in
 * the database. Many of them pass their state through a data store, which one call fills and a
 * later one reads, so the order of the calls matters. The SeData tests share one database but each
 * works in a project of its own.
 */
#include "JXSECmn/Debug.h"
#include "JXSECmn/ImportValues.h"
#include "JXSECmn/Pictures.h"
#include "JXSECmn/SeData.h"
#include "JXSECmn/ThreadPool.h"
#include "JXSECmn/Tools.h"
#include "core/Coreinst.h"
#include "errors.h"
#include "framework/contracts/Import.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqStSkins/uSkinManager.h"
#include <gmock/gmock.h>

using namespace JXSECmn;
using namespace std::chrono_literals;

namespace {

// today is nine months past the last scan, which shows that a period is counted from today and not
// from that scan.
const QDate may(2026, 5, 3), april(2026, 4, 1), march(2026, 3, 1), today(2027, 2, 10);

TEST(Comparison, ChoosesAmongTheStoredDays)
{
    // A chosen day that is gone or has become the last scan falls back to the previous scan.
    // Periods begin on the first of a month: with today in February 2027, 3 gives 1 December 2026
    // and -1 gives 1 January 2027.
    const struct { const char *what; QList<QDate> days; TComparison wanted; TComparedDays expected; } cases[] = {
        {"no scan", {}, {rcPrev}, {rcNone}},
        {"one scan", {may}, {rcBest}, {rcNone, 0, may}},
        {"previous", {may, april, march}, {rcPrev, 0, march}, {rcPrev, 0, may, april}},
        {"chosen", {may, april, march}, {rcDate, 0, march}, {rcDate, 0, may, march}},
        {"chosen and now the last", {may, april, march}, {rcDate, 0, may}, {rcPrev, 0, may, april}},
        {"chosen and gone", {may, april}, {rcDate, 0, march}, {rcPrev, 0, may, april}},
        {"this month", {may, april}, {rcBest, 1}, {rcBest, 1, may, april, {2027, 2, 1}}},
        {"three months", {may, april}, {rcBest, 3}, {rcBest, 3, may, april, {2026, 12, 1}}},
        {"this year", {may, april}, {rcBest, -1}, {rcBest, -1, may, april, {2027, 1, 1}}}};
    for (const auto &c : cases)
        EXPECT_EQ(DatesCheck(c.days, c.wanted, today), c.expected) << c.what;
    EXPECT_EQ(DayNumber({2000, 1, 1}), 36526);
}

TEST(Comparison, IsPutIntoWords)
{
    const QString last = FormatDateShort(may), before = FormatDateShort(april);
    const THintScan now{"L", "3", "1"}, then{"C", "12", "2"};
    const struct { TReportCmp mode; QString caption, status, head, hint; } cases[] = {
        {rcNone, "", "", "", ""},
        {rcPrev, "Previous scan", "Comparing to the scan of: " + before,
         "<br/>Comparing to the previous scanning<br/><strong>Previous scanning on:</strong> " + before, "Previous scan: C, position: 12, page: 2\n"},
        {rcDate, before, "Comparing to the scan of: " + before, "<br/><strong>Comparing to the scan of:</strong> " + before,
         "Scan of: C, position: 12, page: 2\n"},
        {rcBest, "Best scan of this year", "Comparing to the best scan of this year", "<br/><strong>Comparing to the best scan of this year</strong>",
         "Best scan of this year: C, position: 12, page: 2\n"}};
    for (const auto &c : cases) {
        const auto store = zqDataStore::CreateDataStore();
        // No compared day is given here. SetDates finds it in the list, so April is the one named.
        // For rcBest the words name the period instead of a day.
        SetComparedDays(store, {c.mode, -1, may});
        SetDates(store, {may, april, march});
        const TComparedDays days = GetComparedDays(store);
        EXPECT_EQ(GetShortCompareStr(days), c.caption);
        EXPECT_EQ(GetCompareRepStatus(days), "Last scan date: " + last + "      " + c.status);
        EXPECT_EQ(GetCompareRepHtml({}, "<b>", days), "<strong>Profile:</strong> &lt;b&gt;<br/><strong>Last scanning on:</strong> " + last + c.head);
        EXPECT_EQ(GetPosCompareHint(days, now, then), c.hint + "Last scan: L, position: 3, page: 1");
        // An earlier rank of - has nothing to tell, so its line is left out in each mode.
        EXPECT_EQ(GetRankCompareHint(days, now, {"-"}), "Last scan: L, rank: 3");
    }
    EXPECT_EQ(GetCompareRepStatus({}), "-");
    const auto store = zqDataStore::CreateDataStore();
    SetComparedDays(store, {.Mode = rcPrev, .Last = may, .Compared = april, .HasEarlier = true});
    for (const QString &text : {GetCompareRepStatus(GetComparedDays(store)), GetCompareRepHtml({}, {}, GetComparedDays(store))})
        EXPECT_TRUE(text.endsWith("Where it has no result, an earlier one is compared")) << qPrintable(text);
    const auto values = NewNamedValues();
    SetCompareRepInfo(*values, "a&b", {rcPrev, 0, may, april});
    EXPECT_EQ(values->GetValue("report::info_value_1"), "a&amp;b");
    EXPECT_EQ(values->GetValue("report::info_name_3"), "Comparing to the previous scanning");
    EXPECT_EQ(values->GetValue("report::info_value_4").toDate(), april);
    EXPECT_FALSE(values->GetValue("report::summary_nonzero").toBool());
    const auto alone = NewNamedValues();
    SetCompareRepInfo(*alone, "a&b", {.Last = may}, "In <top>");
    EXPECT_TRUE(alone->GetValue("report::summary_nonzero").toBool());
    EXPECT_EQ(alone->GetValue("report::info_value_3"), "In &lt;top&gt;");
    // The period begins on 1 April. Compared with the scan of March, from before it,
    // summary_nonzero is set, but with the period's own first scan it isn't.
    for (const QDate before : {march, april}) {
        const auto best = NewNamedValues();
        SetCompareRepInfo(*best, {}, {rcBest, 1, may, before, april});
        EXPECT_EQ(best->GetValue("report::summary_nonzero").toBool(), before == march) << "the period's first scan";
    }
}

TEST(Addresses, AreShownAndLinked)
{
    using namespace zqScanUtils;
    // %2F stays because a decoded slash would split the path differently, and %FF because it isn't
    // valid UTF-8. The user name and password are dropped.
    EXPECT_EQ(UrlToWide("http://me:pw@XN--bcher-kva.test/a%20b%2F%FF?q=%C3%BC"), "http://bücher.test/a b%2F%FF?q=ü");
    EXPECT_EQ(WUrlToAnsi("http://bücher.test/a b%2F"), "http://xn--bcher-kva.test/a%20b%2F");
    EXPECT_EQ(ShortUrl("https://a.test/"), "a.test");
    EXPECT_EQ(ShortUrl("https://a.test:81/b?c#d"), "a.test:81/b?c");
    EXPECT_TRUE(WCheckDomainSymbols("bücher.test"));
    EXPECT_FALSE(WCheckDomainSymbols("a!.test"));
    // A link beginning with a slash is added to the site's own path. One beginning with a host of
    // the same domain replaces the host but keeps https.
    const struct { const char *site, *link, *expected; } cases[] = {
        {"https://a.test/shop/", "/grün", "https://a.test/shop/gr%C3%BCn"},
        {"https://www.a.test/", "blog.a.test/b", "https://blog.a.test/b"},
        {"a.test", "", "http://a.test/"}};
    for (const auto &c : cases)
        EXPECT_EQ(WRestoreUrlA(c.site, c.link), c.expected);
    EXPECT_EQ(FormatUrlWW("http://a.test/\"?a&b", "<b>"), "<a href=\"http://a.test/%22?a&amp;b\" target=\"blank\">&lt;b&gt;</a>");
    EXPECT_EQ(FormatUrlWW("javascript://a.test/%0Aalert(1)", "<b>"), "&lt;b&gt;");
}

TEST(ThreadPool, WorksInOrderAndCancelsWhatIsLeft)
{
    // Manual events stay set, so a wait that begins late still returns. The pool is declared last
    // and so destroyed first, while what the jobs refer to still exists.
    platform::Event begun(platform::Event::Manual), cancelled(platform::Event::Manual);
    QString done, told;
    TThreadPool pool;
    pool.Async([&] { done += 'a'; }, [&] { told += 'a'; });
    pool.Async([&] {
        begun.set();
        platform::waitFor(cancelled, 60s);
        done += 'b';
    }, [&] { cancelled.set(); });
    pool.Async([&] { done += 'c'; }, [&] { told += 'c'; });
    // Clear may come only once b is running. The second function of b then frees it to finish, and
    // that of c tells of a job that never starts, while a was over before and tells nothing. The
    // thrown Exception must not keep d from running, which makes abd/c.
    ASSERT_TRUE(platform::waitFor(begun, 60s));
    pool.Clear();
    pool.Wait();
    pool.Async([] { throw Exception("Broken"); });
    pool.Wait();
    pool.Async([&] { done += 'd'; });
    pool.Wait();
    EXPECT_EQ(done + '/' + told, "abd/c");
}

TEST(DebugLog, BeginsAnewWhenItIsFull)
{
    const QString file = platform::programFolder() + "/Debug/zarazi.dbg.log";
    dbg("first");
    // 32 << 20 is 33,554,432 bytes, at which the next message moves the file to .old and begins a
    // new one. The pattern has to match the whole file, so the earlier message can't be in it, and
    // a message's second line is indented by 20 spaces.
    ASSERT_TRUE(QFile::resize(file, 32 << 20));
    dbg("two\nlines");
    EXPECT_THAT(platform::readFile(file).toStdString(), testing::MatchesRegex("\xEF\xBB\xBF---- .* -----\r\n\\[.*\\] two\r\n {20}lines\r\n"));
    EXPECT_TRUE(QFile::exists(file + ".old"));
    TDebug("Quiet").Debug("text");
    EXPECT_FALSE(QFile::exists(platform::programFolder() + "/Debug/Quiet.log"));
}

TEST(ViewSettings, HaveTheirPlaces)
{
    EXPECT_EQ(getUiParam("Zarazi\\Reports\\", 7, 2, "by_se"), "Zarazi\\Reports\\7\\2\\by_se\r\nZarazi\\Reports\\7\\by_se");
    QString text = "View=1,Filter=a";
    // A value is replaced where it stands, and a new one goes to the end. The comma within the
    // value puts the entire entry in quotes.
    ValueToCommaText(text, "Filter", "my, own");
    ValueToCommaText(text, "Sort", "2");
    EXPECT_EQ(text, "View=1,\"Filter=my, own\",Sort=2");
    EXPECT_EQ(ValueFromCommaText(text, "Filter"), "my, own");
}

TEST(Pictures, ExistForEveryKindStateAndMark)
{
    ASSERT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    for (int kind = 0; kind <= 12; ++kind)
        EXPECT_EQ(KindPicture(kind).pixmap(16).isNull(), kind == 0 || kind == 12) << kind;
    for (int state = dibAdd; state <= dibUpdate; ++state)
        EXPECT_FALSE(StatePicture(TStatePicture(state)).isNull()) << state;
    // The marks with a picture are probed at the ends of two runs, 0 to 15 and 256 to 271, and
    // those without one right beside them.
    for (const int mark : {-1, 0, 15, 16, 256, 271, 272})
        EXPECT_EQ(ImageToConfig(mark).isNull(), mark == -1 || mark == 16 || mark == 272) << mark;
}

TEST(Import, TakesThePhrasesOfAnotherTool)
{
    // Takes the place of the import service and writes the type and the excluded exporter into the
    // value, so the test can read back what was asked. The first row sets neither checked nor
    // visits, to show the defaults, and the second sets both.
    struct Importer : Object<jxImport::IImportManager>
    {
        Ref<jxFactory::IjxData> Import(const QString &type, const Ref<core::InamedValues> &params) override
        {
            const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
            data->Table("data")->AddRow()->SetValue("value", QString(type + " not of " + params->GetValue("exclude_exporter").toString()));
            const auto row = data->Table("data")->AddRow();
            row->SetValue("checked", false);
            row->SetValue("visits", 0);
            return data;
        }
    };
    core::Core()->Register("jxImport", std::make_shared<Importer>());
    const auto phrases = ImportPhrases("Zarazi_2", 7, ptLinkCompetitor);
    const ReportStore store = zqDataStore::CreateDataStore();
    SetPluginName(store, "Dezari");
    EXPECT_TRUE(ImportValues(store, "urls").value(0).startsWith("urls not of Dezari_"));
    // Importer is removed before the first ASSERT, which would otherwise leave the test with it
    // still registered for later ones.
    core::Core()->Register("jxImport", {});
    ASSERT_EQ(phrases.size(), 2);
    EXPECT_EQ(phrases[0].Text, "competitors not of Zarazi_2");
    EXPECT_TRUE(phrases[0].Checked && !phrases[0].Visits && phrases[0].Mark == -1);
    EXPECT_TRUE(!phrases[1].Checked && phrases[1].Visits == 0);
    EXPECT_EQ(errorOf([] { ImportPhrases("", 7, 5); }), "Unknown data type");
}

// The project's address is made from the running test's name, which keeps the phrases and profiles
// of one test out of another's. The TFibOpen in SetUp ends with it, so a test that sends its own
// SQL holds another one meanwhile.
class SeData : public testing::Test
{
protected:
    void SetUp() override
    {
        SetPluginName(store, "Test");
        SetProjectUrl(store, QString("http://%1.test/").arg(testing::UnitTest::GetInstance()->current_test_info()->name()));
        const TFibOpen open(fib);
        db_GetProjectId(fib, store);
        fib.Commit();
    }

    TFib fib{"SEDATA"};
    const ReportStore store = zqDataStore::CreateDataStore();
};

TEST_F(SeData, KeepsEachTextOnce)
{
    const TFibOpen open(fib);
    const QString longText = QString("日本の茶 ").repeated(5000);
    // The long text has 25,000 characters and gets the same number when it is added again. An
    // empty text gets 0, and 0 is passed over when texts are read.
    const int x = db_AddPackText(fib, "x"), other = db_AddPackText(fib, longText);
    EXPECT_EQ(db_AddPackText(fib, longText), other);
    EXPECT_EQ(db_AddPackText(fib, ""), 0);
    EXPECT_EQ(db_GetPackText(fib, {0, x, other}), (QMap<int, QString>{{x, "x"}, {other, longText}}));
}

TEST_F(SeData, KeepsVariables)
{
    db_SetVarList(fib, "List", {"ü", "a,b"});
    EXPECT_EQ(db_GetVarList(fib, "List"), (QStringList{"ü", "a,b"}));
    const auto value = db_GetVarIdStore(fib, "Store");
    value->GetChild(2)->SetValue(-6, "tea");
    db_SetVarIdStore(fib, "Store", value);
    EXPECT_EQ(db_GetVarIdStore(fib, "Store")->GetChild(2)->GetValue(-6), "tea");
    EXPECT_EQ(db_GetActiveZaraziReport(fib), -10111);
}

TEST_F(SeData, SavesPhrasesWhollyOrNotAtAll)
{
    // Saving also brings the list up to date: it has to equal what is loaded, and the Ids used
    // below come from it.
    TDescriptions phrases{{.Name = "a", .Description = "ü", .Image = 3, .State = TDescription::New}, {.Name = "b", .State = TDescription::New}};
    EXPECT_TRUE(db_SavePhrase(fib, store, ptOwnPage, phrases));
    EXPECT_EQ(db_LoadPhrases(fib, store, ptOwnPage), phrases);
    EXPECT_EQ(db_SelectDescription(fib, {phrases[1].Id}), phrases.mid(1));
    EXPECT_TRUE(db_LoadPhrases(fib, store, ptLinkCompetitor).isEmpty());
    {
        const TFibOpen open(fib);
        fib.QueryExec("INSERT INTO DESCRIPTION_MORE (ID, DEBUG_LEVEL) VALUES (:A, 1)", phrases[1].Id);
        EXPECT_EQ(db_SelectDescription(fib, {phrases[0].Id, phrases[1].Id}), phrases.first(1));
    }

    phrases[0] = {.Id = phrases[0].Id, .Name = "a", .Image = 256, .State = TDescription::Changed};
    phrases[1].State = TDescription::Deleted;
    // No phrase has the Id -77, so saving fails, and the valid change and deletion beside it must
    // not take effect either. broken keeps its 3 entries, and 2 phrases are still stored.
    TDescriptions broken = phrases + TDescriptions{{.Id = -77, .Image = 1, .State = TDescription::Changed}};
    EXPECT_NE(errorOf([&] { db_SavePhrase(fib, store, ptOwnPage, broken); }), "");
    EXPECT_EQ(std::pair(broken.size(), db_LoadPhrases(fib, store, ptOwnPage).size()), (std::pair<qsizetype, qsizetype>(3, 2)));
    EXPECT_TRUE(db_SavePhrase(fib, store, ptOwnPage, phrases));
    EXPECT_EQ(db_LoadPhrases(fib, store, ptOwnPage), phrases);
    EXPECT_EQ(phrases.size(), 1);
}

TEST_F(SeData, FindsTheActiveProfile)
{
    const TProfileGroup group = ProfileGroupOf(store);
    EXPECT_EQ(db_GetActiveProfile(fib, group), 0);
    const int first = db_ProfileSave(fib, group, "First", {}), second = db_ProfileSave(fib, group, "Second", {"Se=1,2"});
    // 999,999 belongs to no profile. db_GetActiveProfile then gives the group's first one, whereas
    // db_ProfileLoad fails. Further down, first as the third argument goes before the stored
    // choice.
    db_SetActiveProfile(fib, store, 999'999, {});
    EXPECT_EQ(db_GetActiveProfile(fib, group), first);
    EXPECT_EQ(errorOf([&] { db_ProfileLoad(fib, store); }), "The 999999 profile was not found in the database.");
    db_SetActiveProfile(fib, store, second, {});
    EXPECT_EQ(std::pair(db_GetActiveProfile(fib, group), db_GetActiveProfile(fib, group, first)), std::pair(second, first));
    EXPECT_EQ(db_ProfileLoad(fib, first), QStringList());
    db_ProfileSave(fib, first, {"A=ü"});
    EXPECT_EQ(db_GetProfiles(fib, group), (QList<TTextProfile>{{first, "First", {"A=ü"}}, {second, "Second", {"Se=1,2"}}}));
}

TEST_F(SeData, ListsTheReportsOfATool)
{
    const TFibOpen open(fib);
    // Only the first bar splits the name from the description, so the second stays in the text.
    // The 55 is the code that SetPluginCode sets below, which ties the report to the tool.
    for (const char *sql : {"DESCRIPTION VALUES (-9)", "DESCRIPTION_NAME VALUES (-9, 'Links|Who links|here')", "PACKAGES VALUES (-9, 'links', 1, 55, 0)"}) {
        fib.SetSql(QString("INSERT INTO ") + sql);
        fib.QueryExec();
    }
    SetPluginCode(store, 55);
    EXPECT_EQ(db_GetReportsInfo(fib, store), (TDescriptions{{-9, "Links", "Who links|here", "links"}}));
}

} // namespace

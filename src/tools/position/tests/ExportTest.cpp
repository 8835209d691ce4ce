/*
 * Checks what leaves a site's store and what enters it from older data. The fixture fills one site
 * with profiles, keywords, results and visits. Its tests read them back through the chain of
 * exporters that a plugin function makes, or as the JSON text of a project upload, so the expected
 * rows follow from what the fixture's constructor writes. The last test needs no fixture: it fills
 * an old database by SQL, converts it, first with a forced failure, and compares the store that
 * results.
 */
#include "JXSECmn/Fib.h"
#include "NewProject.h"
#include "Posiconvert/Convert811.h"
#include "Posicore/Garbage.h"
#include "Posicore/ProjectStore.h"
#include "Posiexport/ProjectExport.h"
#include "core/Extensions.h"
#include "errors.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include "plugin.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace Posicore;
using testing::ElementsAre;

namespace {

constexpr int google = -1604, yahoo = -1381;

Ref<core::InamedValues> namedValues(const QVariantMap &given)
{
    const auto values = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    for (const auto &[name, value] : given.asKeyValueRange())
        values->SetValue(name, value);
    return values;
}

class PositionExport : public testing::Test
{
protected:
    // The keywords are chosen to differ in one respect each: 1 is selected, 2 differs from it only
    // in case, 3 is selected but inactive, and 4 is active but not selected by the profile.
    PositionExport()
    {
        store.ProfileChange([](TProfileDocument &document) {
            for (const TPhrase &keyword : {TPhrase{.Id = 1, .Text = "Shop", .Mark = 3}, {.Id = 2, .Text = "shop"},
                                           {.Id = 3, .Text = "gone", .Active = false}, {.Id = 4, .Text = "緑茶"}})
                document.PutKeyword(keyword);
            document.PutProfile(repMySite, {.Name = "Main", .Engines = {google}, .Keywords = {1, 3}, .Mirrors = {"a.test", "b c"}});
            document.PutProfile(repScore, {.Name = "Score"});
        });
        const auto found = [](int engine, int keyword, const QString &url) {
            return TQueryResult{.Engine = engine, .Keyword = keyword, .Hits = {{.Number = 1, .Counts = {1}, .Url = url}}};
        };
        // Forty days back lies outside the 30 days that one of the upload cases asks for, so these
        // results count only when no such limit is set.
        store.StoreResults(repMySite, QDate::currentDate().addDays(-40), {found(google, 1, "/tea"), found(google, 4, "/unselected"), found(google, 3, "/gone")});
        store.StoreResults(repMySite, QDate::currentDate(), {found(google, 1, "/tea"), found(yahoo, 1, "/yahoo"), found(google, 4, "/x"), found(google, 3, "/gone")});
        store.StoreMetrics(TProjectStore::StatisticsVisits, {.Day = QDate::currentDate(), .Values = {{1, 12}}});
    }

    // Yields the first exporter of a chain, which callers follow with GetNext() and
    // GetFirstChild(), or null for a type that is not offered, such as "filenames".
    Ref<core::IExporter> exporters(const QString &type) const
    {
        using Maker = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
        const auto extension = platform::exported<Maker>("Posiexport", "CreateExportExtension")(std::make_shared<TestPlugin>("Zarazi"), {});
        return query<core::IExportExtension>(extension)->CreateExporter(namedValues({{"data_type", type}, {"project_id", site->GetId()}}));
    }
    // Follows the linked rows of the table "data" and joins the named columns in the order asked
    // for, whatever their order in the table. A table without rows gives an empty list.
    static QStringList rows(const Ref<core::IExporter> &exporter, const QStringList &names)
    {
        QStringList lines;
        for (auto row = query<jxFactory::IjxData>(exporter->GetData())->Table("data")->FirstRow(); row; row = row->NextRow()) {
            QStringList values;
            for (const QString &name : names)
                values += row->GetValue(name).toString();
            lines += values.join('|');
        }
        return lines;
    }

    // Must stay above the store: members are initialised in the order of declaration, and the
    // store is opened with this site's address.
    const Ref<core::ISiteGeneric> site = newProject();
    const TProjectStore store{site->GetUrl()};
};

TEST_F(PositionExport, OffersEachProfilesKeywordsAndPages)
{
    const auto first = exporters("keywords");
    EXPECT_EQ(first->GetName(), "-10111");
    EXPECT_EQ(first->GetNext()->GetFirstChild()->GetCaption(), "Score");
    EXPECT_NE(first->GetNext()->GetFirstChild()->GetName(), first->GetFirstChild()->GetName()); // both are the report's first
    EXPECT_FALSE(first->GetNext()->GetNext());
    // "Shop" has mark 3, is checked because profile Main selects keyword 1, and shows its 12
    // visits. The unselected keyword has neither mark nor visits, hence -1 and "-". There is no
    // row for "shop", which differs only in case, nor for the inactive "gone".
    EXPECT_THAT(rows(first->GetFirstChild(), {"value", "image", "checked", "visits"}), ElementsAre("Shop|3|true|12", "緑茶|-1|false|-"));
    const auto hit = [](const QString &url) { return THit{.Number = 1, .Counts = {1}, .Url = url}; };
    store.StoreResults(repMySite, QDate::currentDate().addDays(-1), {{.Engine = google, .Keyword = 1, .Hits = {hit("blog.shop.test/a"), hit("hidden.test")}}});
    // "/tea" was stored on two days but is listed once, completed with the site's address.
    // "/yahoo" is missing because Main selects only the other engine, "/x" because its keyword is
    // not selected, and "hidden.test" names no page.
    EXPECT_THAT(rows(exporters("urls")->GetFirstChild(), {"value"}), ElementsAre("http://blog.shop.test/a", site->GetUrl() + "tea"));
    EXPECT_FALSE(exporters("filenames"));
}

TEST_F(PositionExport, KeepsKeywordsThatALanguageSortsAlike)
{
    // The guard takes its copy of the default locale before the next line replaces it, and puts it
    // back however the test ends. Otherwise later tests in this process would run in Japanese.
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    QLocale::setDefault(QLocale("ja_JP"));
    store.ProfileChange([](TProfileDocument &document) {
        // The same word in hiragana and katakana. A Japanese collation may treat the two as equal,
        // so a list that took equal order for identity would lose one of them.
        for (const char *keyword : {"すし", "スシ"})
            document.PutKeyword({.Text = keyword});
    });
    EXPECT_THAT(rows(exporters("keywords")->GetFirstChild(), {"value"}), testing::IsSupersetOf({"すし", "スシ"}));
}

TEST_F(PositionExport, UploadsTheKeywordsThatWereCheckedOftenEnough)
{
    const auto manager = core::manager<Posiexport::IProjectExportManager>("expmgr");
    // The texts are compared byte for byte, so the order of the fields and the missing blanks
    // matter. The mirrors are those of profile Main, joined by a comma, with "b c" in quotes
    // because of its blank.
    const auto upload = [&](const QString &keywords) {
        return (R"([{"method":"import_project","data":{"domain":")" + site->GetUrl()
            + R"(","notes":"Tea \"shop\"","mirrors":"a.test,\"b c\"","keywords":[)" + keywords + "]}}]").toUtf8();
    };
    // The expected texts hold one entry at most, so the project in front has to be skipped and not
    // sent without keywords.
    const QList projects{newProject(), site};
    // Keyword 1 has three stored results and keyword 4 has two. Within 30 days these shrink to two
    // and one, so only "Shop" is left. Asking for four repeats leaves no keyword, and then the
    // project itself drops out of the text.
    const struct { const char *what; Posiexport::TExportOptions options; QByteArray text; } cases[] = {
        {"all days", {}, upload(R"("Shop","緑茶")")},
        {"last month", {.days = 30}, upload(R"("Shop")")},
        {"one at most", {.keywords = 1, .repeat = 1}, upload(R"("Shop")")},
        {"none so often", {.repeat = 4}, "[]"},
    };
    for (const auto &c : cases) {
        // The options stay in the manager for the calls that follow, which is why they are set
        // anew after the loop: its last case leaves a demand for four repeats behind.
        manager->Prepare(c.options);
        EXPECT_EQ(manager->GetExportText(projects), c.text) << c.what;
        EXPECT_EQ(manager->CheckProject(*site), c.text != "[]") << c.what;
    }
    RememberSite(site->GetId(), site->GetUrl());
    moveProject(site->GetId(), "https://uploaded.test/");
    manager->Prepare({});
    EXPECT_TRUE(manager->CheckProject(*core::SiteManager()->ById(site->GetId()))) << "nobody has looked at its rankings since";
}

TEST(OldData, IsConvertedWhollyOrNotAtAll)
{
    const auto old = JXSECmn::ToolDatabase("SEDATA");
    const auto describe = [&](int id, const QString &name) {
        execute(*old, "INSERT INTO DESCRIPTION VALUES (:ID)", {{"ID", id}});
        execute(*old, "INSERT INTO DESCRIPTION_NAME VALUES (:ID, :NAME)", {{"ID", id}, {"NAME", name}});
    };
    // The names get the ids 9000 to 9005 in this order: the project, a keyword, a competitor and
    // three profiles. The SQL below refers to them by these numbers.
    for (int id = 9000; const char *name : {"Zarazi_http://old.test/", "green tea", "rival.test", "First", "Second", "Broken"})
        describe(id++, name);
    // Mixes good data with broken data: keyword 77 does not exist, ResultsToScan is no number, one
    // engine weight belongs to "x", and the name of profile 9005 lacks its last part. The
    // DATASTORE row makes 9004 the active profile.
    old->executeScript(R"(
        INSERT INTO SEPHRASE VALUES (9001, 0); INSERT INTO SEPHRASE VALUES (9002, 1); INSERT INTO DESCRIPTION_IMAGE VALUES (9001, 5);
        INSERT INTO SEPHRASE_PROJECT VALUES (9001, 9001, 9000); INSERT INTO SEPHRASE_PROJECT VALUES (9002, 9002, 9000);
        INSERT INTO PROFILE (ID, PROFILENAME, PROFILEDATA) VALUES (9003, 'Profile-1659_9000_-10111', 'PagesToScan=2');
        INSERT INTO PROFILE (ID, PROFILENAME, PROFILEDATA) VALUES (9004, 'Profile-1659_9000_-10111',
            '"SEsChecked=-1604,-1381","PhrasesChecked=9001,77",ScanByPages=0,ResultsToScan=x,IgnoreSponsor=0,"ZaraziScore_SE=-1604=7,x=1"');
        INSERT INTO PROFILE (ID, PROFILENAME, PROFILEDATA) VALUES (9005, 'Profile-1659_9000', 'PagesToScan=2');
        INSERT INTO DATASTORE (NAME, DATATEXT) VALUES ('Profile-1659_9000_-10111Active', '9004');
        INSERT INTO URLCACHE VALUES (9000, 0, '/tea');
        INSERT INTO ZARAZIRESULTMYSITE1 VALUES (1, -1604, 9001, -2147483643, 4000); INSERT INTO ZARAZIRESULTMYSITE1 VALUES (2, -1381, 9001, 20, 4000);
        INSERT INTO ZARAZIRESULTMYSITE1 VALUES (3, -1604, 9001, 20, 4001); INSERT INTO ZARAZIRESULTMYSITE1 VALUES (4, -1604, 77, 20, 4002);
        INSERT INTO ZARAZIRESULTMYSITE2 VALUES (1, 0, 4, 6, 1, 0, 9000);
        INSERT INTO ZARAZIRESULTCOMPETITION1 VALUES (1, -1604, 9001, 9002, 20, 4000);
        INSERT INTO ZARAZIRESULTCOMPETITION2 VALUES (1, 0, 12, 12, 2, 0); INSERT INTO ZARAZIRESULTCOMPETITION2 VALUES (1, 0, 3, 3, 1, 1);
        INSERT INTO ZARAZIRESULTSCORE VALUES (1, -1604, 9001, 9002, 20, 4000, 1, 0, 1, 1, 0);)");
    const auto convert = [] { Convert811(namedValues({{"src", "SEDATA"}, {"dst", "zarazi"}})); };
    const TProjectStore present("http://present.test/");

    const auto target = JXSECmn::ToolDatabase("zarazi");
    // Makes the insertion of row 9000 fail, so that the conversion breaks off with an error. The
    // store that existed before must still be found afterwards, and the same conversion must
    // succeed once the constraint is dropped.
    target->executeScript("ALTER TABLE TAB_SCORE_RATE ADD CONSTRAINT FULL_DISK CHECK (ID <> 9000);");
    EXPECT_FALSE(errorOf(convert).isEmpty());
    EXPECT_TRUE(TProjectStore::Find("http://present.test/"));
    target->executeScript("ALTER TABLE TAB_SCORE_RATE DROP CONSTRAINT FULL_DISK;");

    convert();
    const auto store = TProjectStore::Find("http://old.test/");
    ASSERT_TRUE(store);
    // New ids have to start above those taken over, of which 9005 is the highest, or a new store
    // could collide with converted data.
    EXPECT_GT(TProjectStore("http://new.test/").Id(), 9005);
    EXPECT_EQ(store->ProfileLoad().Profiles(repMySite).size(), 2);
    const TSelection selection = store->Select(repMySite);
    // Keyword 77 and the weight for "x" are dropped, while the unreadable ResultsToScan leaves
    // that field at its default.
    EXPECT_TRUE(selection.Profile == (TNamedProfile{.Id = 9004, .Name = "Second", .Engines = {google, yahoo}, .Keywords = {9001}, .ByPages = false,
        .SpecialResults = srWithOrdinary, .EngineWeights = {{google, 7}}, .SnippetOption = true, .SnippetDrawing = true}));
    EXPECT_EQ(selection.Keywords.value(0).Mark, 5);

    // The old tables count days from 1 January 2000: 3653 days lead to the start of 2010, and 347
    // more make day 4000 the 14th of December. Day 4002 is not listed, as its only result belongs
    // to keyword 77.
    const QDate day(2010, 12, 14);
    EXPECT_THAT(store->Days(selection), ElementsAre(day.addDays(1), day));
    const auto own = store->Day(repMySite, day).Queries;
    ASSERT_EQ(own.size(), 2);
    // The old row holds the places 4 and 6. The hit gets the second as its number and splits it
    // into counts: 4, and the 2 that are left.
    EXPECT_TRUE(own[0] == (TQueryResult{.Engine = google, .Keyword = 9001, .Total = 5000, .Hits = {{.Number = 6, .Counts = {4, 2}, .Url = "/tea"}}}));
    // Result 2 has no row in the table of places. The query is kept with no hits, since it was
    // asked and found nothing.
    EXPECT_TRUE(own[1].Hits.isEmpty());
    // Two rows belong to this result, with places 12 and 3. Only the better one becomes a hit, and
    // it brings its subdomain flag along.
    EXPECT_TRUE(store->Day(repCompetitors, day).Queries.value(0).Hits == (QList<THit>{{.Site = 9002, .Number = 3, .Counts = {3}, .OnSubdomain = true}}));
    EXPECT_TRUE(store->Day(repScore, day).Queries.value(0).Hits == (QList<THit>{{.Site = 9002, .Number = 1, .Kind = 1, .Counts = {0, 1}}}));
}

} // namespace

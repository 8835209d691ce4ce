/*
 * Checks what projects keep in the database: profiles, results by day and metrics, and what
 * becomes of them when sites are removed or moved. Profiles are changed through ProfileChange,
 * which hands a document to a function and announces it only if that function returns and has
 * altered something. Results go through StoreResults, which merges a query into what the same day
 * already holds, and are read back with Day. Constructing a TProjectStore makes a project where
 * none exists, while Find only looks, so the tests of removed sites ask Find. Sites changed by
 * plain SQL need a post on projects::changed before CollectGarbage runs.
 */
#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/Projects.h"
#include "NewProject.h"
#include "Posicore/Garbage.h"
#include "Posicore/reports/ReportList.h"
#include "TeaShop.h"
#include "ToolWindow.h"
#include "core/Coreinst.h"
#include "errors.h"
#include "print.h"
#include "zqDataStore/uIdStoreTools.h"
#include <gmock/gmock.h>

using namespace Posicore;

namespace {

template<class Entry>
QList<int> idsOf(const QList<Entry> &entries)
{
    QList<int> ids;
    for (const Entry &entry : entries)
        ids += entry.Id;
    return ids;
}

// Reads the document straight from its table instead of through the store, so that a mistake made
// alike in writing and reading can't hide. The table's name becomes part of the SQL text, so pass
// constants only. The order of the && matters: there are no bytes to read until next has
// succeeded.
Ref<zqDataStore::IIdStore> storedDocument(const char *table, int project, int *tag)
{
    platform::Transaction transaction(*JXSECmn::ToolDatabase("zarazi"));
    platform::Query query(transaction, QString("SELECT DOC FROM %1 WHERE ID = %2").arg(table).arg(project));
    const auto document = zqDataStore::IdStore_Create();
    zqDataStore::TIdStoreInfo info;
    EXPECT_TRUE(query.next() && IdStore_LoadFromMem(document, query.bytes(0), &info));
    *tag = info.tag;
    return document;
}

TEST(ProfileStore, KeepsEveryValueAndWhatItDoesNotKnow)
{
    const TeaShop shop;
    TNamedProfile profile{1, "日本 <b>", {TeaShop::Alpha, 1}, {2}, {1}, false, 7, 70, false, false, {"a.test"}, srWithoutOrdinary, 6, 2,
                          {{TeaShop::Alpha, 0}}, {{0, 2}, {1, 100}}, "Page", false, true, true, true, true, true, true};
    TRankFilter filter{.Name = "Deep", .Dropped = true, .Position = {true, TNumberTest::AtLeast, 1000}};
    shop.store.ProfileChange([&](TProfileDocument &document) {
        // Puts a value that the profile doesn't know into the node of profile 1. PutProfile then
        // has to write into that node, as replacing it would drop the value.
        Profile_Init(document.Root(), repScore)->GetChild(1)->SetValue(-104, "foreign");
        document.PutProfile(repScore, profile);
        filter.Id = document.PutFilter(filter);
    });
    const TProfileDocument document = TProjectStore("https://WWW.Shop.test/").ProfileLoad();
    EXPECT_EQ(document.CurrentProfile(repScore), profile);
    EXPECT_EQ(Profile_Init(document.Root(), repScore)->GetChild(1)->GetValue(-104), "foreign");
    EXPECT_EQ(document.Filters(), DefaultFilters() << filter);
    EXPECT_EQ(document.Competitors().first(), (TPhrase{1, "http://rival.test/", -1, true, "Rival", true, {"rival-teas.test"}}));
    // The result is a mask whose lowest bit means ordinary results. Without ordinary ones the
    // counted kinds apply, 6 here, or all bits but the lowest if none are given. By default the
    // kinds are ignored and just 1 remains.
    EXPECT_EQ(profile.SpecShow(), 6u);
    EXPECT_EQ(TNamedProfile{.SpecialResults = srWithoutOrdinary}.SpecShow(), ~1u);
    EXPECT_EQ(TNamedProfile{.CountedKinds = 6}.SpecShow(), 1u);
}

TEST(ProfileStore, NeverUsesAnIdAgain)
{
    const TeaShop shop;
    shop.store.ProfileChange([](TProfileDocument &document) {
        document.RemoveKeyword(TeaShop::White);
        document.RemoveLocation(TeaShop::InLeeds);
        document.RemoveProfile(repScore, 1);
    });
    // The number freed by removing white tea isn't given out again. The loaded document is a copy,
    // so this keyword isn't stored.
    EXPECT_EQ(shop.store.ProfileLoad().PutKeyword({.Text = "red tea"}), 4);
    int keyword = 0;
    shop.store.ProfileChange([&](TProfileDocument &document) {
        EXPECT_EQ(document.CurrentProfile(repMySite)->Keywords, (QList<int>{TeaShop::Green, TeaShop::Black}));
        // Within ProfileChange the number may lie above 4, as the projects draw their keyword
        // numbers from one sequence; the other project below must get a higher one still.
        EXPECT_GE(keyword = document.PutKeyword({.Text = "red tea"}), 4);
        EXPECT_EQ(document.PutLocation({.Engine = TeaShop::Beta}), 2);
        EXPECT_EQ(document.EnsureProfile(repScore), (TNamedProfile{2, "Profile1"}));
    });
    const TeaShop other("http://other.test/");
    other.store.ProfileChange([&](TProfileDocument &document) { EXPECT_GT(document.PutKeyword({.Text = "red tea"}), keyword); });
}

TEST(ProfileStore, LosesNothingWhenManyWriteAtOnce)
{
    const TeaShop shop;
    std::vector<std::jthread> writers;
    for (int writer = 0; writer < 4; ++writer) {
        // Each thread opens a store of its own and does both kinds of writing in turn. The pairs
        // of engine and keyword differ, so no result may replace another.
        writers.emplace_back([&, writer] {
            const TProjectStore store(shop.url);
            for (int i = 0; i < 5; ++i) {
                store.ProfileChange([](TProfileDocument &document) { document.PutKeyword({.Text = "more"}); });
                store.StoreResults(repMySite, shop.today, {{writer, i}});
            }
        });
    }
    // Destroying the threads joins them, and the counts are right only after that. The shop's 3
    // keywords and 4 * 5 new ones make 23, as equal texts without an id are added separately.
    writers.clear();
    EXPECT_EQ(shop.store.ProfileLoad().Keywords().size(), 23);
    EXPECT_EQ(shop.store.Day(repMySite, shop.today).Queries.size(), 20);
}

TEST(ProfileStore, AnnouncesOnlyWhatItHasWritten)
{
    const TeaShop shop;
    QStringList heard;
    const core::Subscription listener(ProfileChannel, [&](const auto &, int, const QVariant &url) { heard += url.toString(); });
    shop.changeProfile(repMySite, [](TNamedProfile &) {});
    EXPECT_EQ(errorOf([&] {
        shop.store.ProfileChange([](TProfileDocument &document) {
            document.RemoveKeyword(TeaShop::Green);
            // The exception reaches the caller and undoes the removal, so 3 keywords remain and
            // nothing is announced.
            throw Exception("No");
        });
    }), "No");
    EXPECT_EQ(shop.store.ProfileLoad().Keywords().size(), 3);
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Pages = 1; });
    EXPECT_EQ(heard, QStringList{shop.url});
}

TEST(ProfileStore, WritesNothingOverWhatIsDamaged)
{
    const TeaShop shop;
    shop.storeThreeDays();
    for (const char *table : {"TAB_PROFILES", "TAB_MYSITE_RATE"})
        execute(*JXSECmn::ToolDatabase("zarazi"), QString("UPDATE %1 SET DOC = SUBSTRING(DOC FROM 1 FOR 60) WHERE ID = %2").arg(table).arg(shop.store.Id()));
    // Even a change that does nothing has to load the document first, and fails there. Taking an
    // unreadable one for empty would lose the rest with the next write.
    EXPECT_TRUE(errorOf([&] { shop.changeProfile(repMySite, [](TNamedProfile &) {}); }).contains("damaged"));
    EXPECT_TRUE(errorOf([&] { shop.store.StoreResults(repMySite, shop.third, {{-1, 1}}); }).contains("damaged"));
}

TEST(Selection, HoldsWhatCanBeAsked)
{
    const TeaShop shop;
    shop.store.ProfileChange([](TProfileDocument &document) {
        document.PutKeyword({.Id = TeaShop::Black, .Text = "black tea", .Active = false});
        document.PutLocation({.Engine = -5, .Text = "of an engine that is gone"});
    });
    // There is no engine -5, location 2 belongs to that missing engine and 9 is unknown, so Beta
    // and Leeds remain, in the profile's order.
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Engines = {-5, TeaShop::Beta, TeaShop::InLeeds, 2, 9}; });
    const TSelection selection = shop.store.Select(repMySite);
    EXPECT_EQ(selection.Engines, (QList<TEngine>{{TeaShop::Beta, TeaShop::Beta, "Beta"}, {1, TeaShop::Alpha, "Alpha Leeds", "Leeds"}}));
    EXPECT_EQ(idsOf(selection.Keywords), (QList<int>{TeaShop::Green, TeaShop::White}));
    // Two engines by two keywords make queries 0 to 3, and this is the last. Black tea is switched
    // off, so it has no query and gives -1.
    EXPECT_EQ(selection.QueryIndex(TeaShop::InLeeds, TeaShop::White), 3);
    EXPECT_EQ(selection.QueryIndex(TeaShop::InLeeds, TeaShop::Black), -1);
    EXPECT_FALSE(selection.EmptyProfile());
    EXPECT_TRUE(shop.store.Select(repMySite, 77).EmptyProfile());
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.Competitors = {}; });
    EXPECT_TRUE(shop.store.Select(repScore).EmptyProfile());
}

TEST(StoredDays, HaveTheirFormAndComeBack)
{
    const TeaShop shop;
    THit own{0, 13, 2, 1, {11, 2}, "/a b", true}, rival = TeaShop::hit(4, {}, 7);
    const TQueryResult mine{-3, 300, FakeEngines::Total, {}, {own}}, theirs{-3, 300, 0, {7, 8}, {rival}};
    for (const auto &[report, query] : {std::pair(repMySite, mine), {repCompetitors, theirs}, {repScore, theirs}}) {
        shop.store.StoreResults(report, QDate(2026, 12, 15), {query});
        EXPECT_EQ(shop.store.Day(report, QDate(2026, 12, 15)).Queries, QList{query}) << report;
    }
    int tag = 0;
    const auto full = storedDocument("TAB_MYSITE_RATE", shop.store.Id(), &tag);
    EXPECT_EQ(std::pair(tag, full->GetValue(-2).toInt()), std::pair(3, 46371));
    const auto hit = full->GetChild(-6)->GetChild(0)->GetChild(-4)->GetChild(13);
    // The hit holds an index into a list of addresses rather than the address itself.
    EXPECT_EQ(full->GetChild(-4)->GetValue(hit->GetValue(-11).toInt()), "/a b");
    EXPECT_EQ(storedDocument("TAB_MYSITE_RATE0", shop.store.Id(), &tag)->GetChild(0)->GetValue(-9), 300);
    // Under competitor 7 this report lists bare positions, while the score report below has a node
    // for the position, here 4.
    EXPECT_EQ(storedDocument("TAB_COMP_RATE", shop.store.Id(), &tag)->GetChild(-6)->GetChild(0)->GetChild(-19)->GetChild(7)->GetValue(0), 4);
    EXPECT_EQ(storedDocument("TAB_SCORE_RATE", shop.store.Id(), &tag)->GetChild(-6)->GetChild(0)->GetChild(-19)->GetChild(7)->GetChild(4)->GetValue(-14), 1);
}

TEST(StoredDays, KeepCompetitorsThatAnotherProfileHasLookedFor)
{
    const TeaShop shop;
    shop.store.StoreResults(repCompetitors, shop.today, {{-3, 1, 5, {1, 2}, {TeaShop::hit(4, {}, 1), TeaShop::hit(6, {}, 2)}}});
    shop.store.StoreResults(repCompetitors, shop.today, {{-3, 1, 9, {2, 3}}});
    // The competitors looked for are joined, and the newer total 9 replaces 5. Competitor 2 was
    // looked for again and not found, so its hit goes; 1 wasn't asked about the second time and
    // keeps its hit.
    EXPECT_EQ(shop.store.Day(repCompetitors, shop.today).Queries, (QList<TQueryResult>{{-3, 1, 9, {1, 2, 3}, {TeaShop::hit(4, {}, 1)}}}));
}

// Advertisements may fill a page as if it were two.
TEST(StoredDays, TellNothingOfPagesThatNobodyHasLookedAt)
{
    const TeaShop shop;
    const auto reach = [&](int pages) {
        shop.changeProfile(repMySite, [=](TNamedProfile &profile) { profile.Pages = pages; });
        return TReach(shop.url, shop.store.Select(repMySite));
    };
    // 36 results would be enough for three pages of ten, but they came from two, so the number of
    // results alone must not make the third page count as seen.
    shop.store.StoreResults(repMySite, shop.today, {{.Engine = TeaShop::Alpha, .Keyword = TeaShop::Green, .Depths = reach(2).Depths(36, false)}});
    const TQueryResult stored = shop.store.Day(repMySite, shop.today).Queries.value(0);
    EXPECT_TRUE(reach(2).Seen(stored));
    EXPECT_FALSE(reach(3).Seen(stored));

    // Yahoo's pages hold seven results.
    TQueryResult found{.Engine = TeaShop::Alpha, .Keyword = TeaShop::Black, .Hits{TeaShop::hit(8, "/a")}, .Depths = reach(2).Depths(14, false)};
    found.Hits[0].Page = 2;
    shop.store.StoreResults(repMySite, shop.today, {found});
    // This scan saw one page of 7 results and found nothing. The hit at 8 lies beyond that, so
    // both it and the deeper reach must survive.
    shop.store.StoreResults(repMySite, shop.today, {{.Engine = TeaShop::Alpha, .Keyword = TeaShop::Black, .Depths = reach(1).Depths(7, false)}});
    EXPECT_EQ(shop.store.Day(repMySite, shop.today).Queries.value(1), found);
}

TEST(StoredDays, AreThoseOfTheSelectionAndNotTheMetrics)
{
    const TeaShop shop;
    shop.storeThreeDays();
    shop.store.StoreMetrics(TProjectStore::MonthlySearches, {shop.today, {{1, 0}, {2, 900}}});
    shop.store.StoreMetrics(TProjectStore::AnalyticsVisits, {shop.first, {{1, 3}}});
    EXPECT_EQ(shop.store.Metrics(TProjectStore::MonthlySearches).Values, (QMap<int, qint64>{{1, 0}, {2, 900}}));
    EXPECT_FALSE(shop.store.Metrics(TProjectStore::StatisticsVisits).Day.isValid());
    for (const int report : {repMySite, repCompetitors, repScore}) {
        EXPECT_EQ(shop.store.Days(shop.store.Select(report)), (QList{shop.third, shop.second, shop.first}));
        shop.changeProfile(report, [](TNamedProfile &profile) {
            profile.Engines = {TeaShop::Beta};
            profile.Keywords = {TeaShop::White};
        });
        // Days come newest first. The third drops out because Beta wasn't asked for white tea
        // then, though other queries of that day are stored.
        EXPECT_EQ(shop.store.Days(shop.store.Select(report)), (QList{shop.second, shop.first}));
    }
}

TEST(Garbage, IsWhatNoProjectUsesAnyMore)
{
    const TeaShop shop, neighbour("http://neighbour.test/");
    shop.storeThreeDays();
    platform::Database projects(core::Storage()->File());
    execute(projects, "INSERT INTO FOLDERS VALUES (90, 'Agency', 0)");
    for (const int id : {901, 902})
        execute(projects, "INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL) VALUES (:ID, 90, 'Shop', :URL)", {{"ID", id}, {"URL", shop.url}});
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    for (const int id : {901, 902}) {
        // In the second round this shows that removing 901 left the data alone, as 902 still used
        // the same address.
        EXPECT_EQ(shop.store.Day(repScore, shop.first).Queries.size(), 6);
        // Once the row is deleted the address can't be looked up by id, so it has to be remembered
        // first.
        RememberSite(id, shop.url);
        execute(projects, "DELETE FROM SITES WHERE ID_SITE = :ID", {{"ID", id}});
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
        CollectGarbage(id);
    }
    EXPECT_FALSE(TProjectStore::Find(shop.url));
    EXPECT_TRUE(shop.store.Day(repScore, shop.first).Queries.isEmpty());
    // An old store object must not bring the deleted project back by writing to it.
    EXPECT_TRUE(errorOf([&] { shop.storeThreeDays(); }).contains("has been deleted"));
    EXPECT_EQ(TProjectStore::ById(neighbour.store.Id())->ProfileLoad().Keywords().size(), 3);
}

TEST(Garbage, LeavesTheProjectWhosePathHasOtherCapitals)
{
    platform::Database projects(core::Storage()->File());
    const QStringList urls{"http://two.test/Shop/", "http://two.test/shop/", "http://two.test/SHOP/"};
    const auto addSite = [&](int id) {
        execute(projects, "INSERT INTO SITES (ID_SITE, ID_FOLDER, URL) VALUES (:ID, (SELECT MIN(ID_FOLDER) FROM FOLDERS), :URL)", {{"ID", id}, {"URL", urls[id - 910]}});
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
    };
    const auto removeSite = [&](int id) {
        execute(projects, "DELETE FROM SITES WHERE ID_SITE = :ID", {{"ID", id}});
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
        CollectGarbage(id);
    };
    for (const int id : {910, 911})
        addSite(id);
    // Both sites exist before the stores are made, and each address gets data of its own although
    // only a capital differs.
    const TProjectStore first(urls[0]), second(urls[1]);
    EXPECT_NE(first.Id(), second.Id());
    RememberSite(910, urls[0]);
    RememberSite(911, urls[1]);
    removeSite(911);
    EXPECT_FALSE(TProjectStore::Find(urls[1]));
    EXPECT_EQ(TProjectStore::Find(urls[0])->Id(), first.Id());

    addSite(912);
    RememberSite(912, urls[2]);
    // No data are stored under exactly this spelling, so the new site joins those of the first.
    // Removing 910 must then spare them, and only the removal of 912, their last user, deletes
    // them.
    EXPECT_EQ(TProjectStore(urls[2]).Id(), first.Id()) << "they had their data together";
    removeSite(910);
    EXPECT_EQ(TProjectStore::Find(urls[2])->Id(), first.Id());
    removeSite(912);
    EXPECT_FALSE(TProjectStore::Find(urls[2]));
}

TEST(MovedSite, KeepsItsKeywordsAndResultsInAllTools)
{
    const int id = newProject()->GetId();
    const QString before = "http://moved.test/", after = "https://www.moved.test/", last = "https://moved.example/";
    moveProject(id, before);
    const int rankings = TProjectStore(before).Id(), links = JXSECmn::CheckProject("Dezari_" + before);
    RememberSite(id, before);
    // Both tools have to know the old address, or nothing would tell after the move where the data
    // were.
    JXSECmn::RememberSite("Dezari", id, before);
    // A window open on the site could bring the old address back when it fills its reports; the
    // loop rules that out after each move.
    const ToolWindow open(before, {}, id);
    open.window->SetProject(core::SiteManager()->ById(id));
    for (const QString &url : {after, last}) {
        moveProject(id, url);
        // Stops the test here if nothing is found, since the next line uses the result of Find
        // unasked.
        ASSERT_TRUE(TProjectStore::Find(url)) << url.toStdString();
        EXPECT_EQ(TProjectStore::Find(url)->Id(), rankings);
        EXPECT_EQ(TProjectStore::ById(rankings)->SiteUrl(), url);
        EXPECT_EQ(JXSECmn::CheckProject("Dezari_" + url), links);
        open.window->ReportManager().FillData();
        EXPECT_FALSE(TProjectStore::Find(before)) << "the window begins anew";
    }
    EXPECT_NE(TProjectStore(before).Id(), rankings);

    const auto neighbour = newProject();
    const TProjectStore shared(neighbour->GetUrl());
    // Makes the site look as if it had last been at the neighbour's address, written in capitals.
    // Moving it must not drag along data that the neighbour still uses.
    RememberSite(id, neighbour->GetUrl().toUpper());
    moveProject(id, "http://moved.example/");
    EXPECT_FALSE(TProjectStore::Find("http://moved.example/")) << "another project has them as well";
    EXPECT_EQ(TProjectStore::Find(neighbour->GetUrl())->Id(), shared.Id());
}

TEST(OpenReports, StayWhileAnybodyHasAValueThere)
{
    TReportList list;
    // An entry appears with the first change and stays while any value differs from its default.
    // Page goes back to 0 while IsEditing is still true, so the entry goes only with the last
    // change.
    list.Change(5, repMySite, [](TReportInfo &report) { report.Page = 77; });
    list.Change(5, repMySite, [](TReportInfo &report) { report.IsEditing = true; });
    list.Change(5, repMySite, [](TReportInfo &report) { report.Page = 0; });
    EXPECT_TRUE(list.Loc(5, repMySite)->IsEditing);
    EXPECT_FALSE(list.Loc(5, repScore));
    list.Change(5, repMySite, [](TReportInfo &report) { report.IsEditing = false; });
    EXPECT_FALSE(list.Loc(5, repMySite));
}

} // namespace

// What only the store on disk can do.
#include "Crawldbstore/uDBStorage.h"
#include "SmallFiles.h"
#include "child.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "print.h"
#include <QFileInfo>
#include <gmock/gmock.h>
#include <thread>

using namespace Crawlopsintf;
using Crawldbstore::CreateDBPageStorage;
using Crawldbstore::IInternalDBPageStorage;
using testing::ElementsAre;

namespace {

// The number is the last part of the address, so a test can find a page again from its number
// alone.
QString pageUrl(int number)
{
    return "http://a.test/" + QString::number(number);
}

// The caller need not create the target page: the store makes it from the URL when it does not
// know it, and the page counts below rely on that.
int addLink(IPageStorage &store, int parent, const QString &url, const QByteArray &source = "A.HREF")
{
    TLink link{.Parent = parent, .URL = url, .Source = source};
    return store.AddLink(link);
}

// Each page links to the next two.
void check(IPageStorage &store, int number)
{
    // The lock spans the whole visit, from finding the page to marking it checked, so others who
    // take it see no half-visited page. Visiting 0, 1 and 2 leaves pages 0 to 4 behind, three of
    // them checked, with two links per visit; the counts in the tests follow from this.
    const auto lock = store.Lock();
    const int id = store.InvokeUrlToScan(pageUrl(number));
    store.ChangePage(id, [](TPage &page) { page.CheckState = csChecking; });
    addLink(store, id, pageUrl(number + 1));
    addLink(store, id, pageUrl(number + 2));
    store.ChangePage(id, [&](TPage &page) {
        page.CheckState = csChecked;
        page.Title = QString::number(number);
    });
}

} // namespace

// Google Test passes over names that begin with DISABLED_, so this endless loop stays out of an
// ordinary run. The next test starts it in a process of its own and kills it.
TEST(Child, DISABLED_CrawlsUntilKilled)
{
    const auto store = CreateDBPageStorage("killed", 1, {});
    for (int number = 0;; ++number) {
        check(*store, number);
        // By now pages 0 to 2000 are checked, and 2001 and 2002 are known from links. Page 2001 is
        // queued before the save, so that the file holds a page that was waiting for its turn.
        if (number == 2000) {
            store->ChangePage(store->InvokeUrlToScan(pageUrl(2001)), [](TPage &page) { page.CheckState = csQueued; });
            store->SaveData();
        }
        if (number == 6000) { // much of it is written, nothing saved
            std::puts("on");
            // Output to a pipe is buffered in blocks, so without the flush the parent would wait
            // for the word in vain.
            std::fflush(stdout);
        }
    }
}

TEST(StoredCrawl, GoesOnFromTheLastSaveWhenTheProgramWasKilled)
{
    const auto child = startChild("CrawlsUntilKilled");
    // The kill has to wait for the word, or the save might not have happened yet. A child that
    // ends early or stays silent for five minutes fails the test here instead of hanging it.
    while (!child->readAllStandardOutput().endsWith("on\n"))
        ASSERT_TRUE(child->waitForReadyRead(300'000));
    child->kill();
    child->waitForFinished();
    const auto store = CreateDBPageStorage("killed", 1, {});
    // The save knew pages 0 to 2002, which makes 2003, and had checked 0 to 2000, which makes
    // 2001. The 4000 visits after it are gone.
    EXPECT_EQ(store->GetPageCount(), 2003);
    EXPECT_EQ(store->GetCheckedPageCount(), 2001);
    const QList<int> rest = store->GetUncheckedPageIDs();
    ASSERT_EQ(rest.size(), 2) << "the queued page too";
    EXPECT_EQ(store->Page(rest[0])->URL, pageUrl(2001));
    // The -1 tells a query that gave no row from a count of 0.
    int queued = -1;
    query<IInternalDBPageStorage>(store)->Select("SELECT COUNT(*) FROM WebPages WHERE CheckState = :state", {{"state", csQueued}},
                                                 [&](const platform::Query &row) { queued = row.integer(0); });
    EXPECT_EQ(queued, 0);

    // The crawl finds the pages that it knows, and neither pages nor links a second time.
    for (int number = 2001; number < 2010; ++number)
        check(*store, number);
    // Visits 2001 to 2009 link as far as page 2011, and 0 to 2011 are 2012 pages.
    EXPECT_EQ(store->GetPageCount(), 2012);
    // Page 2001 is linked from 1999 and 2000, both visited before the save.
    EXPECT_EQ(store->GetRecord(rest[0])->GetInLinkIDs().size(), 2);
    EXPECT_EQ(store->GetRecord(rest[0])->GetParentPageIDs().size(), 2);
    EXPECT_EQ(store->Page(store->InvokeUrlToScan(pageUrl(77)))->Title, "77");
}

TEST(StoredCrawl, DropsWhatWasNotSaved)
{
    // Several tests share this file and are kept apart by their site number, so a new test needs a
    // number of its own.
    const auto store = CreateDBPageStorage("radovoz", 7, {});
    check(*store, 1);
    store->SaveData();
    check(*store, 2);
    const QDateTime modified(QDate(2026, 1, 2), QTime(3, 4, 5), Qt::UTC);
    // This goes back to the save after the first visit: page 1 checked, 2 and 3 known from its
    // links. The visit to page 2 is dropped together with page 4, which it had added.
    store->DiscardData();
    EXPECT_EQ(store->GetCheckedPageCount(), 1);
    EXPECT_EQ(store->GetPageCount(), 3);

    const int id = store->GetAllPageIDs()[0];
    store->ChangePage(id, [&](TPage &page) {
        page.LastModified = modified;
        page.ETag = QString(5000, 'x'); // servers send what they like
        page.Meta = QString(100'000, u'ü');
    });
    store->SaveData();
    // A second store on the same file shows what was written, not what the first one holds in
    // memory.
    const auto again = CreateDBPageStorage("radovoz", 7, {})->Page(id);
    EXPECT_EQ(again->LastModified, modified);
    EXPECT_EQ(again->Meta.size(), 100'000);
    EXPECT_TRUE(again->Body.isNull());
}

TEST(StoredCrawl, IsSavedOnceAFullDiskHasRoomAgain)
{
    constexpr int pages = 12'000;
    const auto store = CreateDBPageStorage("full", 1, {});
    {
        // The limit is the size that the file already has, so it cannot grow while this object
        // lives. The end of the block lifts the limit before the second save.
        const SmallFiles fullDisk(QFileInfo(platform::programFile("DB/Scanner_full.qdb")).size());
        for (int number = 0; number < pages; ++number)
            check(*store, number);
        EXPECT_THROW(store->SaveData(), Exception);
    }
    store->SaveData();
    const auto again = CreateDBPageStorage("full", 1, {});
    EXPECT_EQ(again->GetCheckedPageCount(), pages);
    // 12,000 visits with two links each make 24,000, so the failed save may neither lose links nor
    // cause some to be written twice.
    int links = 0;
    query<IInternalDBPageStorage>(again)->ForEachLink([&](const TLink &) { ++links; });
    EXPECT_EQ(links, 2 * pages);
}

TEST(StoredCrawl, KeepsChangesOfSavedLinks)
{
    const auto store = CreateDBPageStorage("radovoz", 11, {});
    for (int number = 0; number < 700; ++number)
        check(*store, number);
    store->SaveData();
    // The numbers come in the order in which the pages were made, so pages[400] is page 400. It
    // links to 401 and 402, and the last link is the one to 402.
    const QList<int> pages = store->GetAllPageIDs();
    for (int number = 0; number < 300; ++number) // a whole pack and a part of the next
        store->GetRecord(pages[number])->DeleteChildLinks();
    const int changed = store->GetRecord(pages[400])->GetOutLinkIDs().last();
    // Setting pp_qp_002 sets the second lowest bit of QP, hence the 2 expected below.
    store->GetLinkContext(changed)->SetMultiProps({"CustomAttr", "pp_qp_002"}, {"A=ü", 1});
    store->SaveData();

    const auto again = CreateDBPageStorage("radovoz", 11, {});
    int links = 0;
    query<IInternalDBPageStorage>(again)->ForEachLink([&](const TLink &) { ++links; });
    // 700 visits make 1400 links, and 300 pages lose two each.
    EXPECT_EQ(links, 800);
    EXPECT_EQ(again->Link(changed)->CustomAttr, "A=ü");
    EXPECT_EQ(again->Link(changed)->QP, 2u);
    EXPECT_EQ(again->Link(changed)->URL, pageUrl(402));
}

TEST(StoredCrawl, IsWrittenWhileManyThreadsAddToItAndOneAsks)
{
    // Thread 3 visits pages 600 to 799, so no two threads share a page. The links lead to pages 0
    // to 199, which thread 0 visits anyway, so the total stays at 1600 pages however the threads
    // interleave.
    constexpr int threads = 8, pages = 200, links = 50;
    const auto store = CreateDBPageStorage("radovoz", 13, {});
    std::vector<std::thread> crawl;
    for (int thread = 0; thread < threads; ++thread) {
        crawl.emplace_back([&, thread] {
            for (int number = 0; number < pages; ++number) {
                const int id = store->InvokeUrlToScan(pageUrl(thread * pages + number));
                std::vector<TLink> found(links, {.Parent = id, .URL = pageUrl(number), .OrgURL = QString::number(number), .Source = "A.HREF"});
                // AddLinks writes the numbers of the new links into found, and the check below
                // looks one up by such a number.
                store->AddLinks(found, [&](const auto &) { store->ChangePage(id, [](TPage &page) { page.CheckState = csChecked; }); });
                if (number % 20 == 0) {
                    EXPECT_EQ(store->Link(found[7].ID)->OrgURL, QString::number(number));
                }
                // Four saves, at 0, 50, 100 and 150, fall among the additions of the other
                // threads.
                if (thread == 0 && number % 50 == 0)
                    store->SaveData();
            }
        });
    }
    for (std::thread &thread : crawl)
        thread.join();
    store->SaveData();
    const auto again = CreateDBPageStorage("radovoz", 13, {});
    EXPECT_EQ(again->GetCheckedPageCount(), threads * pages);
    const QList<int> found = again->GetRecord(again->GetAllPageIDs().last())->GetOutLinkIDs();
    ASSERT_EQ(found.size(), links);
    // Which page comes last depends on the threads. OrgURL holds the number that the URL was made
    // from, so the two can be compared without knowing the page.
    EXPECT_EQ(again->Link(found.last())->URL, pageUrl(again->Link(found.last())->OrgURL.toInt()));
    int stored = 0;
    query<IInternalDBPageStorage>(again)->ForEachLink([&](const TLink &) { ++stored; });
    EXPECT_EQ(stored, threads * pages * links);
}

TEST(StoredCrawl, GoesOnInMemoryWhileItsFileTakesNothing)
{
    const auto store = CreateDBPageStorage("radovoz", 14, {});
    const int id = store->InvokeUrlToScan(pageUrl(1));
    store->SaveData();
    platform::Database file(platform::programFolder() + "/DB/Scanner_radovoz.qdb");
    const QVariantMap next{{"id", id + 1}}; // of the first link
    // The foreign row takes the key under which the store wants to write its new links, so
    // SaveData fails until the row is deleted.
    execute(file, "INSERT INTO LINKPACKS (FIRSTID, SITE_ID) VALUES (:id, 99)", next);
    std::vector<TLink> found(6000, {.Parent = id, .URL = pageUrl(1), .OrgURL = "1"});
    store->AddLinks(found);
    EXPECT_THROW(store->SaveData(), Exception);
    execute(file, "DELETE FROM LINKPACKS WHERE FIRSTID = :id", next);
    store->SaveData();
    EXPECT_EQ(CreateDBPageStorage("radovoz", 14, {})->GetRecord(id)->GetOutLinkIDs().size(), 6000);
}

TEST(StoredCrawl, LeavesNumbersForManyYearsOfScans)
{
    const auto store = CreateDBPageStorage("radovoz", 15, {});
    const int first = store->InvokeUrlToScan(pageUrl(1));
    std::vector<TLink> found(30'000, {.Parent = first, .URL = pageUrl(1), .OrgURL = "1"});
    store->AddLinks(found);
    store->SaveData();
    // 30,000 links came between the two pages, yet the number may move on by less than 100: links
    // must not use up a page number each.
    EXPECT_LT(store->InvokeUrlToScan(pageUrl(2)), first + 100);
}

TEST(StoredCrawl, ReadsTheLinkRowsOfOlderFiles)
{
    const auto store = CreateDBPageStorage("radovoz", 12, {});
    const int page = store->InvokeUrlToScan(pageUrl(1)), link = page + 1;
    // The row names its target by page number and carries no URL, so the URL expected below has to
    // come from the page.
    query<IInternalDBPageStorage>(store)->Execute("INSERT INTO LINKS (MEMBERID, SITE_ID, ORGURL, SOURCE, PARENT, TARGET, QP) "
        "VALUES (:id, 12, '1', 'A.HREF', :page, :page, 4)", {{"id", link}, {"page", page}});
    store->SaveData();
    // The second round reads the file as the first opening left it.
    for (int opened = 0; opened < 2; ++opened) {
        const auto again = CreateDBPageStorage("radovoz", 12, {});
        ASSERT_THAT(again->GetRecord(page)->GetOutLinkIDs(), ElementsAre(link));
        EXPECT_EQ(again->Link(link)->URL, pageUrl(1));
        EXPECT_EQ(again->Link(link)->OrgURL, "1");
    }
}

TEST(StoredCrawl, SharesTheFileWithThoseOfOtherSites)
{
    const auto first = CreateDBPageStorage("radovoz", 8, {}), second = CreateDBPageStorage("radovoz", 9, {});
    check(*first, 1);
    check(*second, 1);
    first->SaveData();
    second->SaveData();
    // Both sites hold the same three addresses, but page numbers are not shared between sites in
    // one file.
    EXPECT_NE(first->GetAllPageIDs()[0], second->GetAllPageIDs()[0]);
    first->ClearPages();
    first->SaveData();
    EXPECT_EQ(CreateDBPageStorage("radovoz", 8, {})->GetPageCount(), 0);
    EXPECT_EQ(CreateDBPageStorage("radovoz", 9, {})->GetPageCount(), 3);
}

TEST(StoredCrawl, AnswersItsOwnersQuestions)
{
    const auto store = CreateDBPageStorage("radovoz", 10, {});
    const auto sql = query<IInternalDBPageStorage>(store);
    check(*store, 1);
    const int id = store->GetAllPageIDs()[0];
    store->GetRecord(id)->SetProp("pp_qp_015", 1);
    QList<int> broken;
    const auto collect = [&](const platform::Query &row) { broken += row.integer(0); };
    const QString question = "SELECT MemberID FROM WebPages WHERE Site_ID = :siteid AND PNScheme = 3 AND BIN_AND(QP, :qp) <> 0";
    // The property pp_qp_015 is bit 14 counted from 0, hence 1 << 14. Nothing has been saved yet,
    // so Select has to see changes that the store still holds.
    sql->Select(question, {{"siteid", 10}, {"qp", 1 << 14}}, collect);
    EXPECT_THAT(broken, ElementsAre(id));

    store->ChangePage(id, [](TPage &page) { page.CheckState = csQueued; });
    // The statement changes the row of a page that has an unsaved change: the new QP must show in
    // the store, and the state set just before must survive.
    sql->Execute("UPDATE WebPages SET QP = 0 WHERE Site_ID = :siteid", {{"siteid", 10}});
    EXPECT_EQ(store->Page(id)->QP, 0u);
    EXPECT_EQ(store->Page(id)->CheckState, csQueued) << "a crawl goes on meanwhile";
}

TEST(StoredCrawl, ThatCannotBeOpenedTellsWhy)
{
    QFile file(platform::programFolder() + "/DB/Scanner_damaged.qdb");
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("no database");
    file.close();
    try {
        CreateDBPageStorage("damaged", 1, {});
        // Reached when no exception came.
        FAIL();
    } catch (const Exception &error) {
        EXPECT_THAT(error.text().toStdString(), testing::HasSubstr("Unable to initialize the scanner database."));
    }
}

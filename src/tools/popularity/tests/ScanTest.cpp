// The five scans, by what they leave in the database.
#include "JXSECmn/Values.h"
#include "JXSEIntf/Connector.h"
#include "LinkShop.h"
#include "LinkSources.h"
#include "Refcore/DezariScanUnit.h"
#include "Refcore/LinkViews.h"
#include "errors.h"
#include "modal.h"
#include "print.h"
#include "shoot.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QTest>
#include <gmock/gmock.h>

using namespace Refcore;
using namespace JXSEJobCmn;
using testing::ElementsAre, testing::IsEmpty, testing::UnorderedElementsAre;

namespace {

// The table of weeks further down picks its letter by engine - Alpha, so Beta has to be Alpha + 1.
constexpr int Alpha = LinkEngines::Alpha, Beta = LinkEngines::Beta;

// Runs a scan against local servers and reads back its rows. choose sets the analysis and its
// settings, step runs one operation until the scan reports its end, and run does both, with the
// second phase if there is one. The readers below look at the day of the scan, so a second run on
// the same day is seen together with what it kept of the first.
struct LinkScan : testing::Test
{
    LinkScan()
    {
        // Reads code at the time of the call, so a test has to set code before it hands settings
        // to the scan.
        connector.OnGetProjectData = [this](JXSEIntf::TScanProjectData &project) { project = {7, shop.project, code, shop.url, {}}; };
        connector.OnFinish = [this] { ++finishes; };
        scan->Init(&connector);
    }

    // A failed ASSERT leaves just this function: after a minute without success the failure is
    // noted, but the calling test goes on.
    static void waitUntil(const std::function<bool()> &condition) { ASSERT_TRUE(QTest::qWaitFor(condition, 60'000)); }
    void step(void (TDezariScan::*operation)())
    {
        // Taken before the call, since an operation may finish before it returns; the wait then
        // ends at once instead of missing that report.
        const int before = finishes;
        (*scan.*operation)();
        waitUntil([&] { return finishes > before; });
    }
    void choose(TScanCode analysis, const QList<int> &engines = {Alpha, Beta}, const QString &filter = {})
    {
        code = analysis;
        ASSERT_TRUE(scan->CheckDataPresent(shop.lines(analysis, engines) << "DBDomainFilter=" + filter));
    }
    void run(TScanCode analysis, const QList<int> &engines = {Alpha, Beta}, const QString &filter = {})
    {
        choose(analysis, engines, filter);
        step(&TDezariScan::Start);
        // The reason is dropped here. If the second phase cannot start, run simply returns after
        // the first, and a test can ask for the error itself.
        if (QString reason; scan->HasNextPhase() && scan->CanStartNextPhase(reason))
            step(&TDezariScan::StartNextPhase);
    }

    // Today's rows, without what is alike in all local addresses.
    QStringList rows(const char *sql, int engine, int phrase) const
    {
        platform::Transaction transaction(*JXSECmn::ToolDatabase("SEDATA"), platform::Transaction::Read);
        // The condition is appended, so the statement passed in must end before its WHERE and give
        // the alias H to the table that holds engine, phrase and day.
        platform::Query query(transaction, QString(sql) + " WHERE H.SE_ID = :SE AND H.SEPHRASE_ID = :PHRASE AND H.DT = :DT");
        query.bind("SE", engine).bind("PHRASE", phrase).bind("DT", JXSECmn::DtToSmallDt(scan->Day()));
        QStringList found;
        while (query.next()) {
            QStringList values;
            // A null becomes a dash. With the left joins below, a result that holds nothing reads
            // "- -", whereas an empty list means that no result is stored at all.
            for (int i = 0; i < query.columnCount(); ++i)
                values += query.isNull(i) ? "-" : query.value(i).toString();
            found += values.join(' ').remove("http://").remove(QString(".localhost:%1").arg(web.sites.port()));
        }
        return found;
    }
    qint64 count(int engine, int phrase) const
    {
        // -1 tells a missing count from a stored zero. The column is read as a 32-bit number and
        // widened again, as a count of 5,000,000,000 does not fit into 32 bits.
        const QStringList stored = rows("SELECT CNT FROM DEZARIRESULTCOUNT H", engine, phrase);
        return stored.isEmpty() ? -1 : Int32to64(stored[0].toInt());
    }
    QStringList pages(int engine, int phrase) const
    {
        return rows("SELECT S.SITEDOMAIN, U.URL FROM DEZARIRESULTDATASCAN H LEFT JOIN SITEDOMAINCACHE S ON S.ID = H.SITEDOMAINCACHE_ID "
                    "LEFT JOIN URLCACHE U ON U.ID = H.URLCACHE_ID", engine, phrase);
    }
    QStringList sites(int engine, int phrase) const
    {
        // One header row per query and one detail row per address. The first column is the full
        // address, the second its path within the site.
        return rows("SELECT U.URL, P.URL FROM DEZARIADVAN H LEFT JOIN DEZARIADVAN_DETAIL D ON D.DEZARIADVAN_ID = H.ID "
                    "LEFT JOIN URLCACHE U ON U.ID = D.FULLURL_ID LEFT JOIN URLCACHE P ON P.ID = D.SMALLURL_ID", engine, phrase);
    }
    QStringList texts(int engine, int phrase) const
    {
        // The middle column is the type of the link: 0 text, 1 image, -1 a page that could not be
        // read, with the reason as its text. A page that was read but has no link to the phrase
        // shows dashes after its address.
        return rows("SELECT U.URL, D.LINKTYPE, T.TXT FROM DEZARIRESULTTEXT H LEFT JOIN DEZARIRESULTTEXT_DETAIL D ON D.DEZARIRESULTTEXT_ID = H.ID "
                    "LEFT JOIN URLCACHE U ON U.ID = D.URLCACHE_ID LEFT JOIN TEXTSTORE T ON T.ID = D.LINKTEXT_ID", engine, phrase);
    }

    static QStringList many(int count, const QString &host = "many.test")
    {
        QStringList urls;
        for (int i = 0; i < count; ++i)
            urls += QString("http://%1/%2").arg(host).arg(i);
        return urls;
    }
    // Puts a page with one link to the project on the local server and returns its address. A
    // second call with the same host and path changes that page, which is how tests let a link
    // appear or change between scans.
    QString linking(const QString &host, const QString &path, const QString &text, const QString &target = {})
    {
        return web.page(host, path, qPrintable(QString("<a href='%1%2'>%3</a>").arg(shop.url, target, text)));
    }

    // Members are destroyed in reverse order: the scan goes before the connector whose address it
    // got in Init, and that before the shop its callbacks read.
    LinkEngines web;
    const LinkShop shop;
    int code = 0, finishes = 0;
    JXSEIntf::TJXSEScanTaskConnectorCmp connector;
    const std::shared_ptr<TDezariScan> scan = std::make_shared<TDezariScan>(false);
};

TEST_F(LinkScan, CountsWhatEnginesTellAndNothingElse)
{
    web.offerRanks();
    // Alpha states a total, which counts although the list has just 25 entries. Beta states none:
    // three results can be counted, but 25 cannot without reading on, so that query fails and
    // stores no count.
    web.list(Alpha, shop.site, many(25), 5'000'000'000);
    web.list(Beta, shop.site, many(25), LinkEngines::NoTotal);
    web.list(Beta, shop.site + "/green", many(3), LinkEngines::NoTotal);
    run(scanMySite, {Alpha, Beta, sePageRank, seTrafficRank});
    EXPECT_EQ(count(Alpha, shop.home), 5'000'000'000);
    EXPECT_EQ(count(Alpha, shop.green), 0);
    EXPECT_EQ(count(Beta, shop.home), -1);
    EXPECT_EQ(count(Beta, shop.green), 3);
    EXPECT_EQ(count(sePageRank, shop.home), 7);
    // The test server answers with the length of the domain as traffic rank, as ranked.test gets
    // 11 further down. A page is thus ranked by its site.
    EXPECT_EQ(count(seTrafficRank, shop.green), shop.site.size());
    EXPECT_EQ(scan->QueryState(Beta, shop.home), tsFailed);
    EXPECT_EQ(scan->Errors().size(), 1);
    // One request for each of the two pages: the rest of a long list is not fetched just to count.
    EXPECT_EQ(web.requests(Alpha), 2);
    EXPECT_FALSE(scan->HasNextPhase());

    web.list(Alpha, "leaf.test", many(4));
    run(scanCompetitors, {Alpha});
    EXPECT_EQ(count(Alpha, shop.leaf), 4);
    // Errors belong to the latest scan; the failure of Beta above is gone.
    EXPECT_THAT(scan->Errors(), IsEmpty());
}

TEST_F(LinkScan, ListsPagesOnceADayAndNotesThatThereAreNone)
{
    web.list(Alpha, shop.site, many(12));
    web.list(Alpha, shop.site + "/green", {"http://a.test/old"});
    run(scanLinkingPages, {Alpha});
    EXPECT_EQ(pages(Alpha, shop.home).size(), 12);

    web.list(Alpha, shop.site, {"https://WWW.A.test/1?x", "http://ads.Spam.test/", "https://WWW.A.test/1?x", "http://b.test/" + QString(3000, 'x')});
    web.list(Alpha, shop.site + "/green", {});
    run(scanLinkingPages, {Alpha}, "*.spam.test\r\nother.*");
    EXPECT_THAT(pages(Alpha, shop.home), UnorderedElementsAre("a.test https://WWW.A.test/1?x", "ads.spam.test ads.Spam.test/", "b.test b.test/" + QString(1986, 'x')))
        << "other profiles share the result";
    // A complete answer without pages replaces the page found earlier in the day by a row that
    // says there are none.
    EXPECT_THAT(pages(Alpha, shop.green), ElementsAre("- -"));

    web.list(Alpha, "leaf.test", {"http://a.test/1?x", "http://b.test"});
    run(scanLinkingSites, {Alpha});
    EXPECT_THAT(sites(Alpha, shop.leaf), UnorderedElementsAre("a.test/1?x /1?x", "b.test /"));
    EXPECT_THAT(sites(Alpha, shop.pot), ElementsAre("- -"));
}

TEST_F(LinkScan, WhatHasMovedOrMayStandBeyondTheEndOfAListIsNeitherLostNorNew)
{
    // Returns how many links of the first phrase are new and how many are gone, as the views would
    // see them after all stored days have been read.
    const auto changes = [this](TScanCode analysis) {
        const TDezariScanRecord record = shop.record(analysis, {Alpha});
        const TLinks links(record, JXSECmn::DatesCheck(ScanDays(record), {}));
        const std::vector<TLink> &found = links.Queries.at({Alpha, record.PhraseIds[0]}).Links;
        return QList<int>{int(std::ranges::count(found, lpNew, &TLink::Presence)), int(std::ranges::count(found, lpGone, &TLink::Presence))};
    };
    const QDate today = QDate::currentDate();
    TLinkStore(today.addDays(-1)).StorePages(scanLinkingPages, {Alpha, shop.home}, {"http://many.test/0", "http://early.test/"});
    // The list is one longer than what is kept, so it counts as cut at 1000. many.test/0 is known
    // from yesterday, which leaves 999 new ones; early.test is not called gone, since it may stand
    // beyond the cut.
    web.list(Alpha, shop.site, many(1001));
    run(scanLinkingPages, {Alpha});
    EXPECT_EQ(changes(scanLinkingPages), QList<int>({999, 0}));
    // Three results are a complete list: two are new, and early.test is gone now.
    web.list(Alpha, shop.site, many(3));
    run(scanLinkingPages, {Alpha});
    EXPECT_EQ(changes(scanLinkingPages), QList<int>({2, 1}));

    for (const TScanCode analysis : {scanLinkingPages, scanLinkingSites, scanLinkTexts}) {
        const TQueryKey query{Alpha, shop.record(analysis).PhraseIds[0]};
        const auto store = [&](int day, const QString &page, bool isCut) {
            const TLinkStore results(today.addDays(day));
            if (analysis == scanLinkTexts)
                results.StoreLinks(query, {{page, ltText, "Tea"}}, isCut);
            else
                results.StorePages(analysis, query, {page}, isCut);
        };
        // Today's list is cut, so the page of yesterday may still be there: one new, none gone.
        // Then the cut is on yesterday's side, where today's page may have been all along: none
        // new, one gone.
        store(-1, "http://a.test/", false);
        store(0, "http://b.test/", true);
        EXPECT_EQ(changes(analysis), QList<int>({1, 0})) << analysis;
        store(-1, "http://a.test/", true);
        store(0, "http://b.test/", false);
        EXPECT_EQ(changes(analysis), QList<int>({0, 1})) << analysis;
    }

    // Scheme and www do not make another page, so moved.test/a is the same on both days and only
    // moved.test/b is gone. kept.test stands under both schemes today; one matches yesterday's,
    // the other is the new one.
    TLinkStore(today.addDays(-1)).StorePages(scanLinkingPages, {Alpha, shop.home}, {"http://moved.test/a", "http://moved.test/b", "http://kept.test/"});
    TLinkStore(today).StorePages(scanLinkingPages, {Alpha, shop.home}, {"https://www.moved.test/a", "http://kept.test/", "https://kept.test/"});
    EXPECT_EQ(changes(scanLinkingPages), QList<int>({1, 1})) << "a site has moved to https";
}

TEST_F(LinkScan, KeepsTheEarlierResultUntilAQueryIsComplete)
{
    web.list(Alpha, shop.site, {"http://a.test/early"});
    run(scanLinkingPages, {Alpha});
    web.list(Alpha, shop.site, many(25));
    // The second entry is no address that could be stored. Storing the first alone would make the
    // list look complete, so the query fails as a whole.
    web.list(Beta, shop.site, {"http://a.test/1", "site https://b.test"});
    web.refuse(Alpha, 2);
    run(scanLinkingPages);
    EXPECT_THAT(pages(Alpha, shop.home), ElementsAre("a.test a.test/early"));
    EXPECT_THAT(pages(Beta, shop.home), IsEmpty()) << "a hidden address would count as a lost link";
    // Alpha's first query was refused at its second page and its other query was called off; with
    // the failed one of Beta that makes three.
    EXPECT_EQ(scan->Errors().size(), 3);

    web.refuse(Alpha, 0, 0);
    const int before = web.requests(Alpha);
    // The first page that Alpha answered is still held and is not asked for again; the 25 results
    // come together from it and the two pages fetched now.
    step(&TDezariScan::RescanErrors);
    EXPECT_EQ(pages(Alpha, shop.home).size(), 25);
    EXPECT_EQ(web.requests(Alpha) - before, 3) << "pages 2 and 3, and the query that was called off";

    web.list(Alpha, shop.site, many(25, "other.test"));
    // Keeps the request for the third page waiting, so that the scan is stopped in the middle of a
    // query with two pages already received.
    web.hold(shop.site + " 3");
    choose(scanLinkingPages, {Alpha});
    // Started without step, which would wait for a report that a stopped scan does not give.
    scan->Start();
    waitUntil([this] { return web.isHolding(); });
    const int heard = finishes;
    scan->Stop(true);
    // Lets a report that is still queued arrive, so the comparison below would notice it.
    QCoreApplication::processEvents();
    EXPECT_EQ(finishes, heard);
    EXPECT_FALSE(scan->GetCurrentStatus());
    // None of the pages of other.test were stored, as their query was never complete.
    EXPECT_EQ(pages(Alpha, shop.home).filter("many.test").size(), 25);
}

TEST_F(LinkScan, AsksForTheRanksOfLinkingDomains)
{
    web.offerRanks();
    execute(*JXSECmn::ToolDatabase("SEDATA"), "DELETE FROM RANK_DOMAIN"); // all projects share them
    web.ranks.set("/traffic?url=http://b.test", {.status = 500});
    web.list(Alpha, "leaf.test", {"http://www.ranked.test/1", "http://ranked.test/2", "http://b.test/"});
    run(scanLinkingSites, {Alpha, sePageRank, seTrafficRank});
    // RANK_DOMAIN keeps its days 36526 higher than the scan tables do, so the join has to add
    // that. DISTINCT folds the two pages of ranked.test into one line.
    const char *const ranks = "SELECT DISTINCT S.SITEDOMAIN, R.SE, R.RANK FROM DEZARIADVAN H JOIN DEZARIADVAN_DETAIL D ON D.DEZARIADVAN_ID = H.ID "
        "JOIN SITEDOMAINCACHE S ON S.ID = D.SITEDOMAINCACHE_ID JOIN RANK_DOMAIN R ON R.ID = S.ID AND R.DT = H.DT + 36526";
    EXPECT_THAT(rows(ranks, Alpha, shop.leaf), UnorderedElementsAre("ranked.test -10240 7", "ranked.test -10299 11", "b.test -10240 7"));
    EXPECT_EQ(scan->RankState(seTrafficRank, "b.test"), tsFailed);
    EXPECT_FALSE(scan->HasNextPhase());
    for (const WebRequest &request : web.ranks.requests())
        EXPECT_EQ(request.value("User-Agent").contains("Toolbar"), request.path.startsWith("/page"));

    web.ranks.set("/traffic?url=http://b.test", {.body = "Rank 5"});
    web.ranks.forgetRequests();
    step(&TDezariScan::RescanErrors);
    // Just the failed rank is asked for again; the three that were answered are kept.
    EXPECT_EQ(web.ranks.requests().size(), 1);
    EXPECT_THAT(rows(ranks, Alpha, shop.leaf), testing::Contains("b.test -10299 5"));
    EXPECT_THAT(sites(sePageRank, shop.leaf), IsEmpty());

    web.ranks.forgetRequests();
    web.list(Alpha, shop.site, {"http://forum.test/", "http://c.test/"});
    // Pages that the filter hides are stored all the same, but no rank is asked for them: c.test
    // is the only request.
    run(scanLinkingPages, {Alpha, seTrafficRank}, "forum.*");
    EXPECT_EQ(web.ranks.requests().size(), 1) << "of no domain that is left out";
}

TEST_F(LinkScan, ReadsTheTextsOfLinks)
{
    const QString both = linking("a", "/both", "Green &amp; good", "green"), none = web.page("b", "/none", "<a href='/x'>x</a>");
    // The link is stored under the address that the engine named, not under the target of the
    // redirect, and its text of 300 letters is cut to 252.
    const QString moved = web.page("c", "/moved", {.status = 301, .lines = {"Location: " + linking("d", "/new", QString(300, 'y')).toUtf8()}});
    web.list(Alpha, shop.site, {both, none, moved, "ftp://a.test/file"});
    web.list(Alpha, shop.site + "/green", {both, moved});
    // Differs in the case of scheme and host alone; the path is put back, because there case
    // matters. It has to be recognised as the page that Alpha named.
    web.list(Beta, shop.site, {both.toUpper().replace("BOTH", "both")});
    run(scanLinkTexts);
    EXPECT_THAT(texts(Alpha, shop.home), UnorderedElementsAre("a/both 0 Green & good", "b/none - -", "c/moved 0 " + QString(252, 'y')));
    // The target of the redirect links to the home page and not to /green, so it is stored for
    // this phrase as a page without a link. The link to /green on the other page counts for both
    // phrases.
    EXPECT_THAT(texts(Alpha, shop.green), UnorderedElementsAre("a/both 0 Green & good", "c/moved - -"));
    EXPECT_THAT(texts(Beta, shop.home), ElementsAre("a/both 0 Green & good"));
    EXPECT_THAT(texts(Beta, shop.green), ElementsAre("- - -"));
    // Three pages and the target of the redirect, although two engines and two phrases ask for
    // some of them; the ftp address is not fetched.
    EXPECT_EQ(web.sites.requests().size(), 4) << "each page once";
    EXPECT_THAT(scan->Errors(), IsEmpty());
}

TEST_F(LinkScan, LooksAtPagesThatAnEngineNoLongerNamesBeforeTheirLinksCountAsLost)
{
    const QString named = linking("a", "/named", "Tea"), kept = linking("a", "/kept", "Tea"), moved = linking("d", "/moved", "Tea");
    const QString dropped = web.page("a", "/dropped", "<a href=/>No more</a>"), busy = web.page("c", "/busy", {.status = 503});
    const QString gone = web.page("b", "/gone", {.status = 404}), deleted = web.page("b", "/deleted", {.status = 410});
    QList<TStoredLink> before;
    // The moved page was stored with www and is named without it today, which must make it neither
    // new nor lost.
    for (const QString &url : {named, kept, dropped, gone, deleted, busy, QString(moved).replace("//d", "//www.d")})
        before.append({url, ltText, "Tea"});
    // Had no link last week, so there is nothing to lose and no reason to look at it again.
    before.append({web.url("e", "/without"), ltNoLink});
    const QString unread = linking("e", "/unread", "Tea"), older = linking("e", "/older", "Tea");
    // Both links were seen two weeks ago. Last week's result has the first as unreadable, so its
    // link is still in question and the page is read again; the second is not in that result at
    // all and is left alone.
    TLinkStore(QDate::currentDate().addDays(-14)).StoreLinks({Alpha, shop.home}, {{unread, ltText, "Tea"}, {older, ltText, "Tea"}});
    before.append({unread, ltUnread, "Timeout"});
    TLinkStore(QDate::currentDate().addDays(-7)).StoreLinks({Alpha, shop.home}, before);
    web.list(Alpha, shop.site, {named, moved, deleted});
    run(scanLinkTexts, {Alpha});
    // Pages read without a link, or not there any more, have a row only if the engine names them,
    // like b/deleted. The busy page gets two: why it could not be read, and the link it had
    // before, marked by type 10.
    EXPECT_THAT(texts(Alpha, shop.home), UnorderedElementsAre("a/named 0 Tea", "a/kept 0 Tea", "d/moved 0 Tea", "b/deleted - -", "e/unread 0 Tea",
        "c/busy -1 The server answered: 503 Service Unavailable", "c/busy 10 Tea"));
    const TDezariScanRecord record = shop.record(scanLinkTexts, {Alpha});
    const TLinks links(record, JXSECmn::DatesCheck(ScanDays(record), {}));
    QStringList lost;
    for (const TLink &link : links.Queries.at({Alpha, shop.home}).Links) {
        EXPECT_FALSE(link.Presence == lpNew && link.Type == ltText);
        if (link.Presence == lpGone && link.Type == ltText)
            lost += links.Urls[link.Url];
    }
    // The busy page is missing here: an error of the server says nothing about the link.
    EXPECT_THAT(lost, UnorderedElementsAre(dropped, gone, deleted));
}

TEST_F(LinkScan, KeepsTheLinksOfAnEarlierScanOfTheDay)
{
    web.list(Alpha, shop.site, {linking("a", "/morning", "Tea")});
    run(scanLinkTexts, {Alpha});
    web.list(Alpha, shop.site, {linking("b", "/noon", "Tea")});
    // The engine no longer names the morning's page, but its link still stands and must survive
    // the second result of the day.
    run(scanLinkTexts, {Alpha});
    EXPECT_THAT(texts(Alpha, shop.home), UnorderedElementsAre("a/morning 0 Tea", "b/noon 0 Tea"));
}

// A week is what Alpha and Beta do (a capital: name the page; x: refuse), and what the page then has: a link with the text Tea or Cup, 0 none.
TEST_F(LinkScan, TellsEachChangeOfAPageOnce)
{
    // The last column has "+new-lost" for each week after the first. In "one refuses meanwhile"
    // the link is gone in the second week, seen through Alpha alone: +0-1. When Beta answers again
    // a week later and misses it too, nothing is told a second time: +0-0.
    const struct { const char *what, *weeks, *told; } cases[] = {
        {"both see it", "ABT ABT AB0 AB0", "+0-0 +0-1 +0-0"},
        {"both leave the page out", "ABT abT ab0 ABT", "+0-0 +0-1 +1-0"},
        {"one refuses meanwhile", "ABT Ax0 AB0 AB0", "+0-1 +0-0 +0-0"},
        {"they refuse in turns", "ABT AxT xB0 AB0", "+0-0 +0-1 +0-0"},
        {"so they do when it is new", "ab0 AxT xBT ABT", "+1-0 +0-0 +0-0"},
        {"another text", "ABT AxC AxC ABC", "+1-1 +0-0 +0-0"},
        {"lost and back", "ABT Ax0 ABT ABT", "+0-1 +1-0 +0-0"},
        {"only the one that refuses knew it", "aBT ax0 aB0 aB0", "+0-0 +0-1 +0-0"},
        {"one refuses for good, and only it knew the page before", "AbT xBT xBT xB0 xB0", "+0-0 +0-0 +0-1 +0-0"},
        {"it does while a link is lost and back", "ABT xBT xB0 xBT xBT", "+0-0 +0-1 +1-0 +0-0"},
        {"one refuses for weeks", "ABT AxT ax0 ax0 AB0", "+0-0 +0-1 +0-0 +0-0"}};
    const auto database = JXSECmn::ToolDatabase("SEDATA");
    const TDezariScanRecord record = shop.record(scanLinkTexts);
    for (int number = 0; const auto &c : cases) {
        execute(*database, "DELETE FROM DEZARIRESULTTEXT");
        const QString path = QString("/%1").arg(++number);
        QStringList links, texts;
        for (const QString &week : QString(c.weeks).split(' ')) {
            // Makes every stored scan a week older, so that the next run on today's date is the
            // following week. The oldest goes first, so a row moves to a day whose own row has
            // already left.
            execute(*database, "UPDATE DEZARIRESULTTEXT SET DT = DT - 7 ORDER BY DT");
            const QString text = week.endsWith('T') ? "Tea" : "Cup", page = week.endsWith('0') ? web.page("a", path, "<a href=/>No more</a>") : linking("a", path, text);
            for (const int engine : {Alpha, Beta}) {
                const QChar does = week[engine - Alpha];
                // A limit of 0 lifts the refusal of an earlier week. An engine that refuses also
                // gets an empty list, as x is not a capital.
                web.refuse(engine, 1, does == 'x' ? INT_MAX : 0);
                web.list(engine, shop.site, does.isUpper() ? QStringList{page} : QStringList());
            }
            run(scanLinkTexts);
            const auto read = std::make_shared<TLinks>(record, JXSECmn::DatesCheck(ScanDays(record), {}));
            // The view by page and the view by text are read from the same links and have to tell
            // the same changes.
            for (const auto &[view, told] : {std::pair(rtByReferrer, &links), {rtSummaryByPhrase, &texts}}) {
                const JXSEIntf::TChangeSummary changes = TLinkView(read, view, {}).Summary;
                *told += QString("+%1-%2").arg(changes.Added).arg(changes.Removed);
            }
        }
        // The first week is left out, as there is nothing before it to compare with.
        EXPECT_EQ(links.mid(1).join(' '), c.told) << c.what;
        EXPECT_EQ(texts.mid(1).join(' '), c.told) << c.what;
    }
    // Works on the rows of the last case, which are still stored. Each day reads "pages with the
    // text<pages before", and -1 says that there was no earlier day: the link falls from 1 to 0 in
    // the third week and stays there.
    const TLinks last(record, JXSECmn::DatesCheck(ScanDays(record), {}));
    QString history;
    for (const TTextDay &day : TextHistory(record, last.TextIds[last.Texts.indexOf("Tea")], ltText))
        history += QString("%1<%2 ").arg(day.Counts[0].Pages).arg(day.Counts[0].Before);
    EXPECT_EQ(history, "1<-1 1<1 0<1 0<0 0<0 ");
}

TEST_F(LinkScan, ComparesWithALastAnswerOfMonthsAgo)
{
    const auto store = [this](int daysAgo, int engine, const TStoredLink &link) {
        TLinkStore(QDate::currentDate().addDays(-daysAgo)).StoreLinks({engine, shop.home}, {link});
    };
    store(90, Beta, {"http://b.test/", ltText, "Tea"}); // refused ever since
    // Alpha alone answers on 61 days in a row. The last answer of Beta lies beyond them all, and
    // its link counts as lost today only if the comparison reaches back that far.
    for (int daysAgo = 60; daysAgo >= 0; --daysAgo)
        store(daysAgo, Alpha, {"http://a.test/", ltText, "Tea"});
    store(0, Beta, {"http://b.test/", ltNoLink});
    const TDezariScanRecord record = shop.record(scanLinkTexts);
    const auto read = std::make_shared<TLinks>(record, JXSECmn::DatesCheck(ScanDays(record), {}));
    EXPECT_EQ(TLinkView(read, rtByReferrer, {}).Summary.Removed, 1);
}

TEST_F(LinkScan, RemembersTheLinksOfPagesThatCouldNotBeRead)
{
    const QString dropped = web.page("a", "/dropped", "<a href=/>No more</a>"), kept = linking("a", "/kept", "Tea"), changed = linking("a", "/changed", "Cup");
    const auto store = [this](int daysAgo, const QStringList &urls, const TStoredLink &like) {
        QList<TStoredLink> links;
        for (const QString &url : urls)
            links.append({url, like.Type, like.Text});
        TLinkStore(QDate::currentDate().addDays(-daysAgo)).StoreLinks({Alpha, shop.home}, links);
    };
    store(70, {dropped, kept, changed}, {.Type = ltText, .Text = "Tea"});
    // For nine weeks the pages are named but cannot be read, so the link texts of the first scan
    // are the last thing known about them.
    for (int daysAgo = 63; daysAgo > 0; daysAgo -= 7) // an engine still names them
        store(daysAgo, {dropped, kept, changed}, {.Type = ltUnread, .Text = "Timeout"});
    const TDezariScanRecord record = shop.record(scanLinkTexts, {Alpha});
    const auto changes = [&] {
        const TLinks links(record, JXSECmn::DatesCheck(ScanDays(record), {}));
        QStringList found;
        // The part after the host, the text and the presence as a number. The last comparison of
        // changes shows the numbers: 1 is new, 2 gone and 3 still there.
        for (const TLink &link : links.Queries.at({Alpha, shop.home}).Links)
            found += QString("%1 %2 %3").arg(links.Urls[link.Url].section('/', 3), links.Texts[link.Text]).arg(int(link.Presence));
        return found;
    };
    EXPECT_THAT(changes(), testing::Each(testing::ResultOf([](const QString &link) { return link.right(2); }, testing::AnyOf(" 3", " 7")))) << "nobody knows";
    const auto counts = [&] {
        const TLinks links(record, JXSECmn::DatesCheck(ScanDays(record), {}));
        const auto last = TextHistory(record, links.TextIds[links.Texts.indexOf("Tea")], ltText).last().Counts[0];
        // Pages with the text on the last day, and before it. Unread pages count with the text
        // they had, hence 3 and 3.
        return QList({last.Pages, last.Before});
    };
    EXPECT_EQ(counts(), QList({3, 3})) << "a line that fell would tell of lost links";
    // The engine names nothing now, so the scan looks at the three remembered pages on its own.
    // One still has its text, one lost its link and one has another text, which counts as one gone
    // and one new.
    web.list(Alpha, shop.site, {});
    run(scanLinkTexts, {Alpha});
    EXPECT_THAT(changes(), UnorderedElementsAre("dropped Tea 2", "kept Tea 3", "changed Tea 2", "changed Cup 1"));
    EXPECT_EQ(counts(), QList({1, 3}));
}

TEST_F(LinkScan, CountsAPageOnceThatHasMoved)
{
    const QString moved = linking("b", "/new", "Tea"), old = web.page("a", "/old", {.status = 301, .lines = {"Location: " + moved.toUtf8()}});
    const QString other = web.page("a", "/other", {.status = 301, .lines = {"Location: " + moved.toUtf8()}});
    // The address under which the link was already known wins, whichever the engine names now;
    // otherwise a redirect would look like one link lost and one gained. Without an earlier one
    // the first address named is kept, and the second that leads to the same page is left out.
    const struct { const char *what; QString before; QStringList named; const char *stored; } cases[] = {
        {"the engine names the new address", old, {moved}, "a/old 0 Tea"},
        {"it names both", old, {moved, old}, "a/old 0 Tea"},
        {"it goes back to the old one", moved, {old, moved}, "b/new 0 Tea"},
        {"all are new", {}, {old, other}, "a/old 0 Tea"}};
    for (const auto &c : cases) {
        TLinkStore(QDate::currentDate().addDays(-7)).StoreLinks({Alpha, shop.home}, c.before.isEmpty() ? QList<TStoredLink>() : QList<TStoredLink>{{c.before, ltText, "Tea"}});
        // Clears the links that the case before stored today, as a scan would keep them.
        TLinkStore(QDate::currentDate()).StoreLinks({Alpha, shop.home}, {});
        web.list(Alpha, shop.site, c.named);
        run(scanLinkTexts, {Alpha});
        EXPECT_THAT(texts(Alpha, shop.home), ElementsAre(c.stored)) << c.what;
    }
}

TEST_F(LinkScan, KeepsUnreadablePagesAsErrorsAndAsksForAllOfThemAgain)
{
    QStringList urls{linking("a", "/read", "Tea"), linking("a", "/later", "Earlier today")};
    web.list(Alpha, shop.site, urls);
    run(scanLinkTexts, {Alpha});
    // Fails after it was read earlier in the day; that link is kept, and the page is listed as an
    // error.
    web.page("a", "/later", {.status = 500});
    for (int i = 0; i < 60; ++i)
        urls += web.url("b", QString("/gone%1").arg(i));
    web.list(Alpha, shop.site, urls);
    run(scanLinkTexts, {Alpha});
    EXPECT_THAT(texts(Alpha, shop.home), testing::IsSupersetOf({"a/later 0 Earlier today", "b/gone7 - -"}));
    inDialog("Links", [](QDialog &dialog) {
        // The 60 pages the server does not have, and the one that answers with an error.
        EXPECT_EQ(control<zqStSkinTree::TTree>(dialog, "Errors").Root()->children().size(), 61u);
        shoot(dialog, "page-errors");
        dialog.reject();
    });
    scan->ShowErrors();

    for (int i = 0; i < 60; ++i)
        linking("b", QString("/gone%1").arg(i), "Back");
    web.sites.forgetRequests();
    step(&TDezariScan::RescanErrors);
    // One request for each of the 61 errors, and none for the page that was read. All but /later
    // answer now, so one error is left, and the result has 62 rows: 60 new links, the read page
    // and the link kept of /later.
    EXPECT_EQ(web.sites.requests().size(), 61);
    EXPECT_EQ(texts(Alpha, shop.home).size(), 62);
    EXPECT_EQ(texts(Alpha, shop.home).filter("0 Back").size(), 60);
    EXPECT_EQ(scan->Errors().size(), 1);
}

TEST_F(LinkScan, KeepsWhatWasReadBeforeAStop)
{
    web.list(Alpha, shop.site, {linking("a", "/1", "One"), linking("a", "/2", "Two")});
    web.list(Alpha, shop.site + "/green", {web.url("a", "/1")});
    web.list(Beta, shop.site, many(11));
    // Eleven results need a second page, and that is refused: the query fails, and the one for the
    // other phrase is called off. These are the two errors expected at the end.
    web.refuse(Beta, 2);
    choose(scanLinkTexts);
    step(&TDezariScan::Start);
    web.hold("/2");
    scan->StartNextPhase();
    // Stops at a known point: the first page has been read, the second waits at the server.
    waitUntil([this] { return web.isHolding() && scan->Items(TScanItem::Page)[0].State == tsDone; });
    scan->Stop(true);
    EXPECT_EQ(scan->Items(TScanItem::Page).size(), 2);
    // The page that was not reached is stored with the reason, so that its absence does not count
    // as a lost link.
    EXPECT_THAT(texts(Alpha, shop.home), UnorderedElementsAre("a/1 0 One", "a/2 -1 The scan ended before this page was read."));
    EXPECT_THAT(texts(Beta, shop.home), IsEmpty()) << "its query failed";
    EXPECT_THAT(texts(Alpha, shop.green), ElementsAre("a/1 - -"));
    EXPECT_EQ(scan->Errors().size(), 2) << "those of the first phase";
}

TEST_F(LinkScan, SaysWhyItCannotGoOn)
{
    // Set by hand, because choose expects the settings to be accepted.
    code = scanLinkingSites;
    EXPECT_FALSE(scan->CheckDataPresent(shop.lines(scanLinkingSites, {seTrafficRank, -1604})));
    EXPECT_EQ(errorOf([this] { scan->Start(); }), AbsentDataText());
    // No engine has a list, so the first phase finds no pages. The second phase still exists, but
    // starting it fails for want of anything to read.
    run(scanLinkTexts);
    EXPECT_TRUE(scan->HasNextPhase());
    EXPECT_TRUE(errorOf([this] { scan->StartNextPhase(); }).contains("Pages list could not be retrieved"));
}

TEST_F(LinkScan, TakesCountsAndLinksOfTheIndex)
{
    LinkSources sources;
    // Links are kept under the address of the linked page. The fresh index counts these two, the
    // historic one twice as many, and /green has none.
    sources.links[shop.url] = {{"http://a.test/1", zqScanUtils::lkImage, "Banner"}, {"http://spam.test/", zqScanUtils::lkText, "Buy"}};
    run(scanMySite, {seIndexHistoric, seIndexFresh});
    EXPECT_EQ(count(seIndexFresh, shop.home), 2);
    EXPECT_EQ(count(seIndexHistoric, shop.home), 4);
    EXPECT_EQ(count(seIndexFresh, shop.green), 0);
    run(scanLinkTexts, {seIndexFresh}, "spam.*");
    EXPECT_THAT(texts(seIndexFresh, shop.home), UnorderedElementsAre("a.test/1 1 Banner", "spam.test/ 0 Buy"));
    // The index delivers the texts with the links, so there are no pages to read in a second
    // phase. The filtered domain is stored nevertheless.
    EXPECT_FALSE(scan->HasNextPhase());

    run(scanLinkingPages, {seIndexFresh});
    // The links are gone and the next answer is a refusal: it must show as an error and leave the
    // two stored pages alone.
    sources.links.clear();
    sources.results = {zqScanUtils::urRefused};
    run(scanLinkingPages, {Alpha, seIndexFresh});
    EXPECT_EQ(pages(seIndexFresh, shop.home).size(), 2);
    EXPECT_EQ(scan->Errors().value(0).ErrorMessage, "Not today");
    const int asked = web.requests(Alpha);
    web.forgetPages();
    step(&TDezariScan::RescanErrors);
    // This time the index answered, so its empty list replaces the pages. The number of requests
    // shows that Alpha, which had not failed, was not asked again.
    EXPECT_THAT(pages(seIndexFresh, shop.home), ElementsAre("- -"));
    EXPECT_EQ(web.requests(Alpha), asked);
}

TEST_F(LinkScan, ReadsThePagesThatTheWebmasterToolsName)
{
    LinkSources sources;
    // The source names pages for the whole site without saying what they link to. Reading them
    // sorts them out: the first links to /green and counts for both phrases, the third links to
    // neither and is stored for none.
    sources.pages = {linking("a", "/green", "Green", "green"), linking("b", "/home", "Home"), web.page("c", "/none", "<a href=/>Nothing</a>")};
    run(scanLinkTexts, {seWebmasterTools});
    EXPECT_THAT(texts(seWebmasterTools, shop.home), UnorderedElementsAre("a/green 0 Green", "b/home 0 Home"));
    EXPECT_THAT(texts(seWebmasterTools, shop.green), ElementsAre("a/green 0 Green"));

    run(scanLinkingPages, {seWebmasterTools});
    // Fails in the second run of the day, so the page found by the first has to stay in the list.
    web.page("b", "/home", {.status = 500});
    run(scanLinkingPages, {seWebmasterTools});
    EXPECT_THAT(pages(seWebmasterTools, shop.home), UnorderedElementsAre("a.localhost a/green", "b.localhost b/home"));
    EXPECT_THAT(pages(seWebmasterTools, shop.green), ElementsAre("a.localhost a/green"));
}

TEST_F(LinkScan, FailsASourceWithoutProvider)
{
    EXPECT_FALSE(CanAskSource(seIndexFresh));
    run(scanCompetitors, {seIndexFresh});
    // One error for each of the two competitors, and no count: a stored zero would claim that
    // nobody links to them.
    EXPECT_EQ(scan->Errors().size(), 2);
    EXPECT_EQ(count(seIndexFresh, shop.leaf), -1);
}

} // namespace

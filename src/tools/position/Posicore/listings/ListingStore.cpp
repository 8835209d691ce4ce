/*
 * Stores, reads and removes scan results in the SEDATA database, with separate tables for indexed
 * pages, competitors' counts and snippets. The report number picks the tables. Reading takes two
 * steps: ReadListings gives days and totals, and the ids in them go to ReadListedPages for the
 * pages. Storing and removing each end with a single Commit.
 */
#include "Posicore/listings/ListingStore.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/SeData.h"
#include "JXSECmn/Values.h"
#include "platform/objects/Exception.h"

using namespace JXSECmn;

namespace Posicore {
namespace {

// The total isn't stored for the own site, and ReadListings() gives 0 for it.
void storeIndexed(TFib &fib, int project, QDate day, const TQueryResult &result)
{
    fib.QueryExec("EXECUTE PROCEDURE CLEARZARAZIIDXMYSITE_PROC(:A, :B, :C)", result.Engine, project, int(DtToSmallDt(day)));
    // The id under which the details below are stored; it is read before the next QueryExec() on
    // the same object.
    const int listing = fib.Field("ID").toInt();
    // Filled with the addresses as CorrectMaxVarCharLength() leaves them, so two that become equal
    // are stored once.
    QSet<QString> urls;
    for (const TListedPage &page : result.Listed)
        urls += CorrectMaxVarCharLength(page.Url);
    // The checksum goes in with the address because ListingsWithPage() searches for both.
    for (const QString &url : std::as_const(urls))
        fib.QueryExec("EXECUTE PROCEDURE ADDZARAZIIDXMYSITE_DETAIL_PROC(:A, :B, :C)", listing, qint64(CalcCRC32ForString(url)), url);
}

void storeSnippets(TFib &fib, QDate day, const QList<TQueryResult> &results)
{
    // Takes the ids in the order of the results, so listings[i] belongs to results[i] in the
    // second loop.
    QList<int> listings;
    for (const TQueryResult &result : results) {
        fib.QueryExec("EXECUTE PROCEDURE ZARAZISNIPPET1_ADD_PROC(:A, :B, :C, :D)", result.Engine, result.Keyword, DayNumber(day), result.Total);
        listings += fib.Field("ID").toInt();
    }
    for (int i = 0; i < results.size(); ++i) {
        for (const TListedPage &page : results[i].Listed) {
            fib.QueryExec("EXECUTE PROCEDURE ZARAZISNIPPET2_ADD_PROC(:A, :B, :C, :D, :E, :F, :G, :H, :I, NULL)",
                          listings[i], int(page.Sponsored), int(page.OnSubdomain), page.Number, page.Ordinary, page.Page, page.Url, page.Title, page.Text);
        }
    }
}

QHash<int, QList<TListedPage>> readSnippets(TFib &fib, const QSet<int> &listings)
{
    // A page along with the ids of its three texts, which are filled in once all rows are read.
    struct Row { int listing, url, title, text; TListedPage page; };
    QList<Row> rows;
    // Collects the ids so that one db_GetPackText() call serves all rows, and a text used in
    // several of them is requested once.
    QSet<int> textIds;
    for (const int listing : listings) {
        // Within a listing the pages keep the order of ADVPOS. A listing without pages gets no
        // entry in the result.
        for (fib.QueryBegin("SELECT * FROM ZARAZISNIPPET2 WHERE FKID = :A ORDER BY ADVPOS", listing); fib.Next();) {
            rows.append({listing, fib.Field("URL").toInt(), fib.Field("TITLE").toInt(), fib.Field("DESCR").toInt(),
                         {.Number = fib.Field("ADVPOS").toInt(), .Ordinary = fib.Field("NORPOS").toInt(), .Page = fib.Field("PAGENUM").toInt(),
                          .Sponsored = fib.Field("ADVER").toInt() != 0, .OnSubdomain = fib.Field("SUBDOMAIN").toInt() != 0}});
            textIds << rows.last().url << rows.last().title << rows.last().text;
        }
    }
    const QMap<int, QString> texts = db_GetPackText(fib, textIds.values());
    QHash<int, QList<TListedPage>> pages;
    for (Row &row : rows) {
        // The map is const, so an id that isn't in it gives an empty string and adds nothing.
        row.page.Url = texts[row.url];
        row.page.Title = texts[row.title];
        row.page.Text = texts[row.text];
        pages[row.listing] += row.page;
    }
    return pages;
}

} // namespace

void StoreListings(const TProjectStore &project, int report, QDate day, const QList<TQueryResult> &results)
{
    if (results.isEmpty())
        return;
    // Taken before the database is opened and, being declared first, released after `open` and
    // `fib` are gone.
    const std::lock_guard lock(SharedTexts());
    TFib fib("SEDATA");
    const TFibOpen open(fib);
    // Snippets are stored in one go here; the loop below then does nothing for them.
    if (report == repSnippets)
        storeSnippets(fib, day, results);
    for (const TQueryResult &result : results) {
        if (report == repIndexed)
            storeIndexed(fib, project.Id(), day, result);
        else if (report == repCompetitorsIndexed)
            fib.QueryExec("EXECUTE PROCEDURE ADDZARAZIRESULTIDXCOMP_PROC(:A, :B, :C, :D)",
                          result.Engine, result.Keyword, result.Total, int(DtToSmallDt(day)));
    }
    // The results are committed together; an exception on the way never gets here.
    fib.Commit();
}

void RemoveListings(const TProjectStore &project)
{
    // If loading throws, this stays as constructed and the removal goes on: the own site's
    // listings are found by the project's id alone.
    TProfileDocument document;
    try {
        document = project.ProfileLoad();
    } catch (const Exception &) { // a damaged one no longer tells which keywords and competitors were the project's
    }
    TFib fib("SEDATA");
    const TFibOpen open(fib);
    const auto removeOf = [&](const QList<TPhrase> &phrases, const char *sql) {
        QList<int> ids;
        std::ranges::transform(phrases, std::back_inserter(ids), &TPhrase::Id);
        // The ids go to CACHEID as a group, so the statement can select them there instead of
        // listing them. A group of 0 ends the removal; otherwise the group's rows are deleted
        // after use.
        const int group = db_SetCache(fib, ids);
        if (!group)
            return;
        fib.QueryExec(sql, group);
        fib.QueryExec("DELETE FROM CACHEID WHERE GROUP_ID = :A", group);
    };
    removeOf(document.Competitors(), "DELETE FROM ZARAZIIDXCOMPETITION WHERE SEPHRASE_ID IN (SELECT ID FROM CACHEID WHERE GROUP_ID = :A)");
    removeOf(document.Keywords(), "DELETE FROM ZARAZISNIPPET1 WHERE PHRASE IN (SELECT ID FROM CACHEID WHERE GROUP_ID = :A)");
    fib.QueryExec("DELETE FROM ZARAZIIDXMYSITE WHERE PROJECT_ID = :A", project.Id());
    fib.Commit();
}

QList<TStoredListings> ReadListings(const TProjectStore &project, const TSelection &selection, std::stop_token stop)
{
    const int report = selection.Report;
    // The three queries name their fields alike. Indexed pages have no total and competitors no
    // listing id, so these come as 0. The histories depend on the descending days.
    const char *const sql = report == repIndexed ? "SELECT ID, DT, 0 AS TOTAL FROM ZARAZIIDXMYSITE WHERE SE_ID = :A AND PROJECT_ID = :B ORDER BY DT DESC"
        : report == repSnippets                  ? "SELECT ID, DT, COMP AS TOTAL FROM ZARAZISNIPPET1 WHERE SE = :A AND PHRASE = :B ORDER BY DT DESC"
                                : "SELECT 0 AS ID, DT, CNT AS TOTAL FROM ZARAZIIDXCOMPETITION WHERE SE_ID = :A AND SEPHRASE_ID = :B ORDER BY DT DESC";
    TFib fib("SEDATA", [stop] { return stop.stop_requested(); });
    const TFibOpen open(fib);
    // Gets one list for each pair of engine and phrase, empty ones included, so a position can be
    // computed: with three phrases, the second engine's third phrase is list 1 * 3 + 2 = 5,
    // counted from 0.
    QList<TStoredListings> queries;
    for (const TEngine &engine : selection.Engines) {
        for (const TPhrase &phrase : selection.Phrases()) {
            TStoredListings &listings = queries.emplace_back();
            for (fib.QueryBegin(sql, engine.Id, report == repIndexed ? project.Id() : phrase.Id); fib.Next();) {
                const int number = fib.Field("DT").toInt();
                // Has to mirror StoreListings(): snippets are stored with DayNumber(), the others
                // as a small date read back in 16 bits.
                const QDate day = report == repSnippets ? DateOfDay(number) : SmallDtToDt(quint16(number));
                if (day <= QDate::currentDate()) // the clock may have been ahead
                    listings.append({fib.Field("ID").toInt(), day, fib.Field("TOTAL").toLongLong()});
            }
        }
    }
    return queries;
}

QHash<int, QList<TListedPage>> ReadListedPages(int report, const QSet<int> &listings, std::stop_token stop)
{
    TFib fib("SEDATA", [stop] { return stop.stop_requested(); });
    const TFibOpen open(fib);
    if (report == repSnippets)
        return readSnippets(fib, listings);
    QHash<int, QList<TListedPage>> pages;
    // Competitors have counts but no pages, so the empty set leaves their result empty.
    for (const int listing : report == repIndexed ? listings : QSet<int>()) {
        for (fib.QueryBegin("SELECT U.URL FROM ZARAZIIDXMYSITE_DETAIL D LEFT JOIN URLCACHE U ON U.ID = D.URLCACHE_ID WHERE D.ZARAZIIDXMYSITE_ID = :A",
                            listing); fib.Next();)
            pages[listing].append({fib.Field("URL").toString()});
    }
    return pages;
}

QSet<int> ListingsWithPage(const QString &url)
{
    TFib fib("SEDATA");
    const TFibOpen open(fib);
    QSet<int> listings; // with JOIN the database engine would read all that were ever stored
    // Compares the address as well, since different addresses may share a checksum. The project
    // isn't part of the condition, so the ids can belong to any project; callers should only ask
    // about ids they have read themselves.
    for (fib.QueryBegin("SELECT D.ZARAZIIDXMYSITE_ID AS ID FROM URLCACHE U LEFT JOIN ZARAZIIDXMYSITE_DETAIL D ON D.URLCACHE_ID = U.ID "
                        "WHERE U.CRC = :A AND U.URL = :B", qint64(CalcCRC32ForString(url)), url); fib.Next();)
        listings += fib.Field("ID").toInt();
    return listings;
}

} // namespace Posicore

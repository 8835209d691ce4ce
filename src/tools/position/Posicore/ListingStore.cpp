/*
 * Keeps the listings of scans in the database and reads them back for reports and histories. Each
 * of the three kinds of report has tables of its own, chosen by the report's number. Every
 * function opens its own TSeData, and those that write commit once at the end, so an exception on
 * the way leaves nothing committed. ReadListings gives the ids, days and totals; ReadListedPages
 * then takes such ids and gives the pages.
 */
#include "Posicore/ListingStore.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/SeData.h"
#include "JXSECmn/Values.h"
#include "platform/objects/Exception.h"

using namespace JXSECmn;

namespace Posicore {
namespace {

// A connection with one current statement. Because there is just one, the function passed to
// forRows must not run another statement on the same object while rows are being read.
class TSeData
{
public:
    explicit TSeData(std::stop_token stop = {}) : fib(u"SEDATA"_qs, [stop] { return stop.stop_requested(); }), m_open(fib) {}

    // The parameters are :A, :B and so on. A statement that is run again stays prepared.
    void run(const char *sql, const QVariantList &values)
    {
        bind(sql, values);
        fib.QueryExec();
    }
    void forRows(const char *sql, const QVariantList &values, const std::function<void()> &read)
    {
        bind(sql, values);
        for (fib.QueryBegin(); fib.Next();)
            read();
    }
    int number(const char *field) const { return fib.Field(QLatin1String(field)).toInt(); }

    TFib fib;

private:
    void bind(const char *sql, const QVariantList &values)
    {
        // The addresses are compared, not the texts, so pass string literals. A buffer refilled
        // with other SQL would be taken for the statement already set.
        if (std::exchange(m_sql, sql) != sql)
            fib.SetSql(QLatin1String(sql));
        // Values are matched by position: the first goes to :A, the second to :B, so their order
        // must follow the SQL.
        for (char name = 'A'; const QVariant &value : values)
            fib.Param(QString(QLatin1Char(name++)), value);
    }

    // Opened with fib and therefore declared after it; on destruction it goes first, while fib
    // still exists.
    const TFibOpen m_open;
    const char *m_sql = nullptr;
};

void storeIndexed(TSeData &data, int project, QDate day, const TQueryResult &result)
{
    data.run("EXECUTE PROCEDURE CLEARZARAZIIDXMYSITE_PROC(:A, :B, :C)", {result.Engine, project, int(DtToSmallDt(day))});
    // The id comes from the procedure just run and must be read before the next statement replaces
    // its result.
    const int listing = data.number("ID");
    QSet<QString> urls;
    // Addresses are cut to the column's length before they enter the set, so two that differ only
    // beyond the cut are stored once. The checksum is taken from the cut text too.
    for (const TListedPage &page : result.Listed)
        urls += CorrectMaxVarCharLength(page.Url);
    for (const QString &url : std::as_const(urls))
        data.run("EXECUTE PROCEDURE ADDZARAZIIDXMYSITE_DETAIL_PROC(:A, :B, :C)", {listing, qint64(CalcCRC32ForString(url)), url});
}

void storeSnippets(TSeData &data, QDate day, const QList<TQueryResult> &results)
{
    // Two passes, so that each statement is set only once: three results with pages cost two
    // SetSql calls, where alternating would cost six. The ids stay parallel to results.
    QList<int> listings;
    for (const TQueryResult &result : results) {
        data.run("EXECUTE PROCEDURE ZARAZISNIPPET1_ADD_PROC(:A, :B, :C, :D)", {result.Engine, result.Keyword, DayNumber(day), result.Total});
        listings += data.number("ID");
    }
    for (int i = 0; i < results.size(); ++i) {
        for (const TListedPage &page : results[i].Listed) {
            data.run("EXECUTE PROCEDURE ZARAZISNIPPET2_ADD_PROC(:A, :B, :C, :D, :E, :F, :G, :H, :I, NULL)",
                     {listings[i], int(page.Sponsored), int(page.OnSubdomain), page.Number, page.Ordinary, page.Page, page.Url, page.Title, page.Text});
        }
    }
}

QHash<int, QList<TListedPage>> readSnippets(TSeData &data, const QSet<int> &listings)
{
    // The rows hold numbers in place of texts. All numbers are gathered first and looked up in one
    // call, which also keeps that lookup out of the loop over the rows.
    struct Row { int listing, url, title, text; TListedPage page; };
    QList<Row> rows;
    QSet<int> textIds;
    for (const int listing : listings) {
        data.forRows("SELECT * FROM ZARAZISNIPPET2 WHERE FKID = :A ORDER BY ADVPOS", {listing}, [&] {
            rows.append({listing, data.number("URL"), data.number("TITLE"), data.number("DESCR"),
                         {.Number = data.number("ADVPOS"), .Ordinary = data.number("NORPOS"), .Page = data.number("PAGENUM"),
                          .Sponsored = data.number("ADVER") != 0, .OnSubdomain = data.number("SUBDOMAIN") != 0}});
            textIds << rows.last().url << rows.last().title << rows.last().text;
        });
    }
    const QMap<int, QString> texts = db_GetPackText(data.fib, textIds.values());
    QHash<int, QList<TListedPage>> pages;
    for (Row &row : rows) {
        // The map is const, so a number it lacks gives an empty string and adds nothing.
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
    // Taken before the database is opened and released after it is closed, so the commit falls
    // within the lock.
    const std::lock_guard lock(SharedTexts());
    TSeData data;
    if (report == repSnippets)
        storeSnippets(data, day, results);
    for (const TQueryResult &result : results) {
        if (report == repIndexed)
            storeIndexed(data, project.Id(), day, result);
        else if (report == repCompetitorsIndexed)
            data.run("EXECUTE PROCEDURE ADDZARAZIRESULTIDXCOMP_PROC(:A, :B, :C, :D)", {result.Engine, result.Keyword, result.Total, int(DtToSmallDt(day))});
    }
    data.fib.Commit();
}

void RemoveListings(const TProjectStore &project)
{
    // Stays as constructed if loading fails, and the removal goes on: the listings in
    // ZARAZIIDXMYSITE are found by the project's id and need no document.
    TProfileDocument document;
    try {
        document = project.ProfileLoad();
    } catch (const Exception &) { // a damaged one no longer tells which keywords and competitors were the project's
    }
    TSeData data;
    const auto removeOf = [&](const QList<TPhrase> &phrases, const char *sql) {
        QList<int> ids;
        std::ranges::transform(phrases, std::back_inserter(ids), &TPhrase::Id);
        // The ids are put in a table as a group, so that one DELETE can cover them all. A group of
        // 0 means there is nothing to delete by; otherwise the group is removed again after use.
        const int group = db_SetCache(data.fib, ids);
        if (!group)
            return;
        data.run(sql, {group});
        data.run("DELETE FROM CACHEID WHERE GROUP_ID = :A", {group});
    };
    removeOf(document.Competitors(), "DELETE FROM ZARAZIIDXCOMPETITION WHERE SEPHRASE_ID IN (SELECT ID FROM CACHEID WHERE GROUP_ID = :A)");
    removeOf(document.Keywords(), "DELETE FROM ZARAZISNIPPET1 WHERE PHRASE IN (SELECT ID FROM CACHEID WHERE GROUP_ID = :A)");
    data.run("DELETE FROM ZARAZIIDXMYSITE WHERE PROJECT_ID = :A", {project.Id()});
    data.fib.Commit();
}

QList<TStoredListings> ReadListings(const TProjectStore &project, const TSelection &selection, std::stop_token stop)
{
    const int report = selection.Report;
    // The three statements give the same columns, with 0 for what a table does not have: no total
    // for repIndexed, no id for competitors. The descending order is what the histories rely on.
    const char *const sql = report == repIndexed ? "SELECT ID, DT, 0 AS TOTAL FROM ZARAZIIDXMYSITE WHERE SE_ID = :A AND PROJECT_ID = :B ORDER BY DT DESC"
        : report == repSnippets                  ? "SELECT ID, DT, COMP AS TOTAL FROM ZARAZISNIPPET1 WHERE SE = :A AND PHRASE = :B ORDER BY DT DESC"
                                : "SELECT 0 AS ID, DT, CNT AS TOTAL FROM ZARAZIIDXCOMPETITION WHERE SE_ID = :A AND SEPHRASE_ID = :B ORDER BY DT DESC";
    TSeData data(stop);
    QList<TStoredListings> queries;
    for (const TEngine &engine : selection.Engines) {
        for (const TPhrase &phrase : selection.Phrases()) {
            // Added before the query runs, so that one without rows still keeps its place. Engines
            // form the outer loop: with three phrases, the third phrase of the second engine is at
            // 1 * 3 + 2 = 5.
            TStoredListings &listings = queries.emplace_back();
            data.forRows(sql, {engine.Id, report == repIndexed ? project.Id() : phrase.Id}, [&] {
                const int day = data.number("DT");
                // Snippets store the day as DayNumber, the others as DtToSmallDt, so each is read
                // with its counterpart.
                listings.append({data.number("ID"), report == repSnippets ? DateOfDay(day) : SmallDtToDt(quint16(day)),
                                 data.fib.Field(u"TOTAL"_qs).toLongLong()});
            });
        }
    }
    return queries;
}

QHash<int, QList<TListedPage>> ReadListedPages(int report, const QSet<int> &listings, std::stop_token stop)
{
    TSeData data(stop);
    if (report == repSnippets)
        return readSnippets(data, listings);
    QHash<int, QList<TListedPage>> pages;
    // Competitors have only counts, so their report gets an empty result. A listing without pages
    // has no entry in the hash.
    for (const int listing : report == repIndexed ? listings : QSet<int>()) {
        data.forRows("SELECT U.URL FROM ZARAZIIDXMYSITE_DETAIL D LEFT JOIN URLCACHE U ON U.ID = D.URLCACHE_ID WHERE D.ZARAZIIDXMYSITE_ID = :A",
                     {listing}, [&] { pages[listing].append({data.fib.Field(u"URL"_qs).toString()}); });
    }
    return pages;
}

// Finds the listings of any project that hold the page. The checksum narrows the search, and
// comparing the address as well rules out others with the same checksum. It has to be computed as
// in storeIndexed.
QSet<int> ListingsWithPage(const QString &url)
{
    TSeData data;
    QSet<int> listings;
    data.forRows("SELECT D.ZARAZIIDXMYSITE_ID AS ID FROM URLCACHE U JOIN ZARAZIIDXMYSITE_DETAIL D ON D.URLCACHE_ID = U.ID WHERE U.CRC = :A AND U.URL = :B",
                 {qint64(CalcCRC32ForString(url)), url}, [&] { listings += data.number("ID"); });
    return listings;
}

} // namespace Posicore

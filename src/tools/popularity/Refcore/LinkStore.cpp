/*
 * Stores in SEDATA what a scan has found for a query on one day, and reads back what this and
 * earlier scans left there. Stores go through write, one transaction each, while the public
 * readers open read transactions of their own. Pages and links are stored by running a clearing
 * procedure for the query and day and then adding row by row. StoreLinks also carries over what is
 * known of pages that couldn't be read, which ties it to the way knownLinks counts up link types.
 */
#include "Refcore/LinkStore.h"
#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/Values.h"
#include "zqScanUtils/UrlParse.h"

using namespace JXSECmn;
using platform::Query, platform::Transaction;

namespace Refcore {
namespace {

// The statement must contain :SE, :PHRASE and :DT. They are bound by name, so one that occurs
// twice, as in LastPages, is still bound once.
Query keyed(Transaction &transaction, const char *sql, TQueryKey key, QDate day)
{
    Query query(transaction, sql);
    query.bind("SE", key.SeId).bind("PHRASE", key.PhraseId).bind("DT", DtToSmallDt(day));
    return query;
}

int clearedHeader(Transaction &transaction, const char *sql, TQueryKey key, QDate day)
{
    Query clear = keyed(transaction, sql, key, day);
    clear.execute();
    // The procedure returns the id of the query's header row for the day, to which the detail rows
    // refer.
    return clear.integer(0);
}

Query &bindUrl(Query &query, const QString &url)
{
    // The CRC is taken of the shortened address, so that it belongs to the text that is bound with
    // it.
    const QString stored = CorrectMaxVarCharLength(url);
    return query.bind("CRC", CalcCRC32ForString(stored)).bind("URL", stored);
}

Query &bindPage(Query &query, const QString &url)
{
    // The domain comes from the full address. If it is too long, its end is kept, where the
    // top-level domain is.
    return bindUrl(query, url).bind("DOMAIN", zqScanUtils::GetSiteDomain(url).right(253));
}

void storeLinkingPages(Transaction &transaction, TQueryKey key, QDate day, const QStringList &urls, bool isCut)
{
    keyed(transaction, "EXECUTE PROCEDURE CLEARDEZARIRESULTDATASCAN_PROC (:SE, :PHRASE, :DT)", key, day).execute();
    // An empty result needs a row as well: without it, LastPages would find an older day as the
    // latest and return that day's pages. A cut list gets the FurtherPages mark instead of 0.
    if (urls.isEmpty() || isCut)
        keyed(transaction, "INSERT INTO DEZARIRESULTDATASCAN VALUES (:SE, :PHRASE, :DT, 0, :NONE)", key, day).bind("NONE", isCut ? FurtherPages : 0).execute();
    Query add = keyed(transaction, "EXECUTE PROCEDURE ADDDEZARIRESULTDATASCAN_PROC (:SE, :PHRASE, :DT, :DOMAIN, :CRC, :URL)", key, day);
    for (const QString &url : urls)
        bindPage(add, url).execute();
}

void storeLinkingSites(Transaction &transaction, TQueryKey key, QDate day, const QStringList &urls, bool isCut)
{
    const int header = clearedHeader(transaction, "EXECUTE PROCEDURE CLEARDEZARIADVAN_PROC (:SE, :PHRASE, :DT)", key, day);
    // Only a cut list needs a mark here, as an empty result already has its header.
    if (isCut)
        transaction.execute("INSERT INTO DEZARIADVAN_DETAIL VALUES (:ID, 0, 0, :FURTHER)", header, FurtherPages);
    Query add(transaction, "EXECUTE PROCEDURE ADDDEZARIADVAN_DETAIL_PROC (:ID, :DOMAIN, :PATHCRC, :PATH, :CRC, :URL)");
    add.bind("ID", header);
    for (const QString &url : urls) {
        const QString path = CorrectMaxVarCharLength(zqScanUtils::GetSiteUrlAfterDomain(url));
        bindPage(add, url).bind("PATHCRC", CalcCRC32ForString(path)).bind("PATH", path).execute();
    }
}

// What is known of the pages that can't be read now: from an earlier scan of this day, or remembered from the last one before.
QHash<QString, QList<TStoredLink>> knownLinks(Transaction &transaction, TQueryKey key, QDate day)
{
    // IS DISTINCT FROM leaves out type -1 but keeps NULL, the stored form of ltNoLink, which a
    // plain <> would lose. The subquery picks the latest scan up to and including this day.
    Query rows = keyed(transaction, "SELECT U.URL, D.LINKTYPE, T.TXT, H.DT FROM DEZARIRESULTTEXT H "
        "JOIN DEZARIRESULTTEXT_DETAIL D ON D.DEZARIRESULTTEXT_ID = H.ID LEFT JOIN URLCACHE U ON U.ID = D.URLCACHE_ID "
        "LEFT JOIN TEXTSTORE T ON T.ID = D.LINKTEXT_ID WHERE D.LINKTYPE IS DISTINCT FROM -1 AND H.ID = (SELECT FIRST 1 ID "
        "FROM DEZARIRESULTTEXT WHERE SE_ID = :SE AND SEPHRASE_ID = :PHRASE AND DT <= :DT ORDER BY DT DESC)", key, day);
    QHash<QString, QList<TStoredLink>> pages;
    while (rows.next()) {
        const bool isToday = rows.integer(3) == DtToSmallDt(day);
        // Each carrying over to a later day adds ltRemembered once: type 2 is read back as
        // ltRemembered + 2, and after the next such scan as 2 * ltRemembered + 2. Rows of this
        // same day keep their type, so scanning twice a day doesn't age them.
        const int type = rows.isNull(1) ? int(ltNoLink) : rows.integer(1) + (isToday ? 0 : ltRemembered);
        // From an earlier day only types from 0 up are taken over.
        if (isToday || type >= 0)
            pages[rows.text(0)].append({rows.text(0), TLinkType(type), rows.text(2)});
    }
    return pages;
}

} // namespace

TLinkStore::TLinkStore(QDate day) : m_day(day), m_database(ToolDatabase("SEDATA"))
{
}

void TLinkStore::write(const std::function<void(Transaction &)> &work) const
{
    // Declared before the transaction, so the lock is released only after the transaction is gone.
    const std::lock_guard lock(SharedTexts());
    Transaction transaction(*m_database);
    transaction.run([&] { work(transaction); });
}

void TLinkStore::StoreCount(TQueryKey query, qint64 count) const
{
    write([&](Transaction &transaction) {
        keyed(transaction, "EXECUTE PROCEDURE ADDDEZARIRESULTCOUNT_PROC (:SE, :PHRASE, :CNT, :DT)", query, m_day)
            .bind("CNT", Int64to32(count)).execute();
    });
}

void TLinkStore::StorePages(TScanCode scan, TQueryKey query, const QStringList &urls, bool isCut) const
{
    QStringList different = urls;
    // Equal addresses leave one entry, the first, and the order stays.
    different.removeDuplicates();
    write([&](Transaction &transaction) {
        (scan == scanLinkingSites ? storeLinkingSites : storeLinkingPages)(transaction, query, m_day, different, isCut);
    });
}

QStringList TLinkStore::LastPages(TScanCode scan, TQueryKey query) const
{
    Transaction transaction(*m_database, Transaction::Read);
    // A scan already stored for m_day itself comes before older ones.
    Query rows = keyed(transaction, scan == scanLinkingSites
        ? "SELECT U.URL FROM DEZARIADVAN_DETAIL D JOIN URLCACHE U ON U.ID = D.FULLURL_ID WHERE D.DEZARIADVAN_ID = "
          "(SELECT FIRST 1 ID FROM DEZARIADVAN WHERE SE_ID = :SE AND SEPHRASE_ID = :PHRASE AND DT <= :DT ORDER BY DT DESC)"
        : "SELECT U.URL FROM DEZARIRESULTDATASCAN D JOIN URLCACHE U ON U.ID = D.URLCACHE_ID WHERE D.SE_ID = :SE AND D.SEPHRASE_ID = :PHRASE "
          "AND D.DT = (SELECT MAX(DT) FROM DEZARIRESULTDATASCAN WHERE SE_ID = :SE AND SEPHRASE_ID = :PHRASE AND DT <= :DT)", query, m_day);
    QStringList urls;
    while (rows.next())
        urls += rows.text(0);
    return urls;
}

void TLinkStore::StoreLinks(TQueryKey query, const QList<TStoredLink> &links, bool isCut) const
{
    write([&](Transaction &transaction) {
        QHash<QString, QList<TStoredLink>> known;
        // Must run before the clearing below, because knownLinks also returns rows of this day. It
        // is skipped when no page is unread.
        if (std::ranges::count(links, ltUnread, &TStoredLink::Type))
            known = knownLinks(transaction, query, m_day);
        const int header = clearedHeader(transaction, "EXECUTE PROCEDURE CLEARDEZARIRESULTTEXT_PROC (:SE, :PHRASE, :DT)", query, m_day);
        if (isCut)
            transaction.execute("INSERT INTO DEZARIRESULTTEXT_DETAIL VALUES (:ID, 0, :FURTHER, :KIND, 0, NULL)", header, FurtherPages, int(ltUnread));
        Query add(transaction, "EXECUTE PROCEDURE ADDDEZARIRESULTTEXT_DETAIL_PROC (:ID, :DOMAIN, :CRC, :URL, :KIND, :TXT, NULL, NULL)");
        add.bind("ID", header);
        for (const TStoredLink &found : links) {
            // The keys are addresses as the database has them, so the found one is shortened in
            // the same way. Links that were read get an empty list here and are stored just as
            // found.
            QList<TStoredLink> stored = found.Type == ltUnread ? known.value(CorrectMaxVarCharLength(found.Url)) : QList<TStoredLink>();
            for (TStoredLink &link : stored) {
                // A named page starts its count anew: 3 * ltRemembered + 2 becomes ltRemembered +
                // 2.
                if (found.IsNamed && link.Type >= ltRemembered)
                    link.Type = TLinkType(ltRemembered + link.Type % ltRemembered);
            }
            // Ends the carrying over of links whose count has grown past the limit.
            stored.removeIf([](const TStoredLink &link) { return link.Type > MostRemembered + ltFrame; });
            // With nothing known, or with remembered links first, the found entry is stored too,
            // so that an unread page stays marked as unread beside its old links. If the page was
            // read earlier this day, those rows stand alone.
            if (stored.isEmpty() || stored[0].Type >= ltRemembered)
                stored += found;
            for (const TStoredLink &link : std::as_const(stored)) {
                // ltNoLink is written as NULL, which knownLinks turns back.
                bindPage(add, link.Url).bind("KIND", link.Type == ltNoLink ? QVariant() : int(link.Type));
                add.bind("TXT", link.Text.isEmpty() ? QVariant() : link.Text.left(4000)).execute();
            }
        }
    });
}

// Covers the latest scan before m_day and that of m_day itself: with scans on days 7, 10 and 14,
// day 14 gives the pages of 10 and 14. Without an earlier scan, COALESCE makes the lower bound 0.
// Remembered links count too, as their types are above 0.
QStringList TLinkStore::EarlierLinkingPages(TQueryKey query) const
{
    Transaction transaction(*m_database, Transaction::Read);
    // Without DISTINCT, for which the engine would hold the whole program until it has sorted all rows. It would also read those of all scans,
    // unless LEFT JOIN has it begin with the few that are asked for.
    Query rows = keyed(transaction, "SELECT U.URL FROM DEZARIRESULTTEXT H LEFT JOIN DEZARIRESULTTEXT_DETAIL D ON D.DEZARIRESULTTEXT_ID = H.ID "
        "LEFT JOIN URLCACHE U ON U.ID = D.URLCACHE_ID WHERE D.LINKTYPE + 0 >= 0 AND H.SE_ID = :SE AND H.SEPHRASE_ID = :PHRASE AND H.DT <= :DT "
        "AND H.DT >= COALESCE((SELECT MAX(DT) FROM DEZARIRESULTTEXT WHERE SE_ID = :SE AND SEPHRASE_ID = :PHRASE AND DT < :DT), 0)", query, m_day);
    QStringList urls;
    while (rows.next())
        urls += rows.text(0);
    // A page comes once per link and scan, so repeats are normal here.
    urls.removeDuplicates();
    return urls;
}

void TLinkStore::StoreDomainRank(int seId, const QString &domain, qint64 rank) const
{
    write([&](Transaction &transaction) {
        // Ranks belong to an engine and a domain, not to a phrase, and take their day as
        // DayNumber, unlike the results above with DtToSmallDt.
        transaction.execute("EXECUTE PROCEDURE ADD_RANK_DOMAIN_PROC (:DOMAIN, :SE, :DT, :R)", domain.right(253), seId, DayNumber(m_day), rank);
    });
}

void TLinkStore::StoreUrlRank(int seId, const QString &url, qint64 rank) const
{
    write([&](Transaction &transaction) {
        Query add(transaction, "EXECUTE PROCEDURE ADD_RANK_URL_PROC (:URL, :CRC, :SE, :DT, :R)");
        // bindUrl rather than bindPage, as this statement has no :DOMAIN.
        bindUrl(add, url).bind("SE", seId).bind("DT", DayNumber(m_day)).bind("R", rank).execute();
    });
}

} // namespace Refcore

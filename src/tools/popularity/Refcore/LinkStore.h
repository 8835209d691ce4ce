#pragma once
// How scans write their results into SEDATA.
//
// A query is one engine or source with one page or competitor on one day. It is stored when it is complete, in one transaction and
// in place of that day's earlier result. So a query without a row wasn't scanned that day, and says nothing about lost links.
//
//     counts          DEZARIRESULTCOUNT, packed: see Int32to64()
//     linking pages   DEZARIRESULTDATASCAN, a row a page; when there is none, one row with domain and address 0
//     linking sites   DEZARIADVAN, with a row of DEZARIADVAN_DETAIL a page
//     link texts      DEZARIRESULTTEXT, with a row of DEZARIRESULTTEXT_DETAIL a link: see TLinkType
//     ranks           RANK_DOMAIN and RANK_URL, whose DT is the DayNumber(); all others have DtToSmallDt()
#include "Refcore/DezariScanTypesUnit.h"

namespace Refcore {

constexpr int FurtherPages = -1; // in place of an address, after the last page of a list that was cut

// LINKTYPE. LINKTEXT_ID is -1 for a link without text.
enum TLinkType : int {
    ltNoLink = -2, // stored as NULL, without text: the page was read, and doesn't link there
    ltUnread = -1, // the page couldn't be read, so nobody knows its links; the text says why
    ltText, ltImage, ltMap, ltObject, ltFrame,
    ltRemembered = 10 // added to the type of a link that an unread page had when it was last read: once, and for each scan since that no engine named it
};
constexpr int MostRemembered = 5 * ltRemembered; // then a page that no engine names isn't asked for any more

struct TStoredLink
{
    QString Url; // of the linking page
    TLinkType Type = ltNoLink;
    QString Text{};
    bool IsNamed = true; // else the page is only known from earlier scans
    bool operator==(const TStoredLink &) const = default;
};

struct TQueryKey
{
    int SeId = 0, PhraseId = 0;
    auto operator<=>(const TQueryKey &) const = default;
};

// Any thread. When a call throws, it has changed nothing.
class TLinkStore
{
public:
    explicit TLinkStore(QDate day);

    void StoreCount(TQueryKey query, qint64 count) const;
    // For scanLinkingPages or scanLinkingSites. An address counts once.
    void StorePages(TScanCode scan, TQueryKey query, const QStringList &urls, bool isCut = false) const;
    QStringList LastPages(TScanCode scan, TQueryKey query) const; // as stored last, up to this day
    // A page that is ltUnread keeps what an earlier scan of this day has read there, and remembers the links of the last scan.
    void StoreLinks(TQueryKey query, const QList<TStoredLink> &links, bool isCut = false) const;
    QStringList EarlierLinkingPages(TQueryKey query) const; // that had a link, or a remembered one, earlier this day or in the last scan before it
    void StoreDomainRank(int seId, const QString &domain, qint64 rank) const;
    void StoreUrlRank(int seId, const QString &url, qint64 rank) const;

private:
    void write(const std::function<void(platform::Transaction &)> &work) const;

    QDate m_day;
    std::shared_ptr<platform::Database> m_database;
};

} // namespace Refcore

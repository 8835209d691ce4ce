#pragma once
// The stored linking pages or links of a profile on two days, for the window and for mailed reports. Any thread.
//
//     const TLinks links(record, DatesCheck(ScanDays(record), comparison));
//     for (const TLink &link : links.Queries.at(key).Links)
//         if (link.Presence == lpGone)
//             lost += links.Urls[link.Url];
#include "JXSECmn/Comparison.h"
#include "Refcore/LinkStore.h"
#include <map>
#include <stop_token>

namespace Refcore {

// When a link was there. Of several links together it is what Settled() makes of the sum of their bits.
enum TPresence : quint8 {
    lpNone = 0,
    lpNew = 1,  // on the last day
    lpGone = 2, // on the compared day
    lpKept = 3, // on both, or there is nothing to compare it with
    lpOpen = 4, // on the compared day, and the last scan hasn't found out whether it still is
    lpHeld = 7  // the same where its page couldn't be read: it counts as still there, but isn't listed
};
constexpr TPresence &operator|=(TPresence &sum, TPresence one) { return sum = TPresence(sum | one); }
constexpr TPresence Settled(TPresence sum) { return !(sum & lpOpen) ? sum : sum & lpNew ? lpKept : lpNone; }

constexpr int txNoLink = 0, txNoText = 1; // the first two of all texts

struct TLink // or, outside the link text analysis, a linking page
{
    int Site = 0, Url = 0, Text = txNoLink; // places in the lists of TLinks
    TLinkType Type = ltNoLink;
    TPresence Presence = lpKept, PagePresence = lpKept;
    auto Key() const { return std::tuple(Site, Url, Text, Type); }
};
struct TPageLinks : std::vector<TLink>
{
    bool IsCut = false; // the engine's list goes on
};
using TDayLinks = std::optional<TPageLinks>; // of a query; none: it wasn't scanned on that day

// Each link of both days once, with its presence, in the order of their keys. A page that couldn't be read,
// or may stand where the other day's list was cut, changes nothing.
std::vector<TLink> CompareLinks(TDayLinks last, TDayLinks before);

struct TQueryLinks
{
    bool IsScanned = false; // on the last day
    QDate Compared{};       // whose answer that day's is held against; none: there is only one of them
    std::vector<TLink> Links{};
};

bool ComesBefore(const QString &a, const QString &b); // alphabetically; letter case decides last
QList<QDate> ScanDays(const TDezariScanRecord &record, std::stop_token stop = {}); // with a result of any query, newest first

class TLinks
{
public:
    // The queries that are `pending` count as not scanned on the last day.
    TLinks(const TDezariScanRecord &record, const JXSECmn::TComparedDays &days, std::stop_token stop = {},
           const std::function<bool(TQueryKey)> &pending = {});

    const TDezariScanRecord Record;
    const JXSECmn::TComparedDays Days;
    std::map<TQueryKey, TQueryLinks> Queries; // all of the record's, but ranks
    QStringList Sites, Urls, Texts;           // in alphabetical order, so that their places sort alike
    QList<int> TextIds;                       // as stored

    bool HasLinks() const;
    bool IsScanned(const QList<int> &engines, const QList<int> &phrases) const; // any of their queries
    std::span<const TLink> OfSite(TQueryKey query, int site) const;
    qint64 Rank(int seId, int site, QDate day) const { return m_ranks.value({seId, site, JXSECmn::DayNumber(day)}, -1); }

private:
    void readRanks(platform::Transaction &transaction, const QHash<int, int> &sites);

    QMap<std::tuple<int, int, int>, qint64> m_ranks;
};

// How many pages have had a link of that text and type, a page once for each of the project's that it links to.
struct TTextDay
{
    struct TCount
    {
        int Pages = -1, Before = -1; // -1: not scanned. Before is the count of the scan day before, as far as the two days can be compared
    };
    QDate Day;
    QMap<int, TCount> Counts{}; // by engine; 0 is all together
};
QList<TTextDay> TextHistory(const TDezariScanRecord &record, int textId, TLinkType type, std::stop_token stop = {}); // oldest first

} // namespace Refcore

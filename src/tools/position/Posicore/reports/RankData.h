#pragma once
// The figures of "My rankings" and "Competitors' rankings", for the window, mailed reports and the dashboard alike.
//
//     const TProjectStore store(siteUrl);
//     TRankData data(store, store.Select(repMySite));
//     data.Load({.Mode = JXSECmn::rcPrev});
//     for (const TCmpData &row : data.Rows())
//         if (filter.Passes(row)) …
//
// A plain value without locks: load it on a worker, then hand it to the window.
#include "JXSECmn/Comparison.h"
#include "Posicore/ProjectStore.h"
#include "Posicore/UrlMap.h"

namespace Posicore {

class TScaner;

// What all reports have in common: the choice of days, reading them, and following a running scan.
class TComparedScans
{
public:
    virtual ~TComparedScans() = default;

    // With the day of a running scan, that is the last day, whether anything is stored for it yet or not. Once stopped, what it
    // holds is of no use. Throws what the database throws.
    void Load(const JXSECmn::TComparison &comparison, std::stop_token stop = {}, QDate scanDay = {});
    // Takes over what the scan has found since the last call, and the states of its queries; cheap enough for a timer. True:
    // something has changed. It must have been loaded with the scan's day, and is loaded anew when the scan is over.
    bool Follow(const TScaner &scan);

    const TProjectStore &Store() const { return m_store; }
    const TSelection &Selection() const { return m_selection; }
    const QList<QDate> &Days() const { return m_days; } // with results for the selection, newest first
    const JXSECmn::TComparedDays &Compared() const { return m_compared; }
    JXSEJobCmn::TSETaskState State(int query) const { return m_states.value(query, JXSEJobCmn::tsDone); }
    void Explain(const TScaner &scan); // why it couldn't answer some; before Load()
    QString Failure(int query) const { return m_failures.value(query); } // empty: not known
    QList<int> AbsentQueries() const; // that the last day has no result for; see TScaner::Start()

protected:
    TComparedScans(TProjectStore store, TSelection selection);
    void LoadDay(QDate day, std::stop_token stop = {}); // alone: reads no list of days
    TComparedScans(const TComparedScans &) = default;
    TComparedScans(TComparedScans &&) = default;
    TComparedScans &operator=(const TComparedScans &) = default;
    TComparedScans &operator=(TComparedScans &&) = default;

    // Only selected queries arrive, numbered as in TSelection.
    virtual void clear() = 0;
    virtual void setLast(int query, QDate day, const TQueryResult &result) = 0; // again when a scan has repeated the query
    virtual void setCompared(int query, QDate day, const TQueryResult &result) = 0;
    virtual void offerBest(int query, QDate day, const TQueryResult &result) = 0; // each day of the period, oldest first, the last too
    virtual void build() = 0;                                                     // all has arrived

    // Where the results come from; without them the project's day documents.
    virtual QList<QDate> readDays(std::stop_token stop) { return m_store.Days(m_selection, stop); }
    virtual void readResults(std::stop_token stop);
    void compare(int query, QDate day, const TQueryResult &result); // the compared day, or an earlier one
    void take(QDate day, const QList<TQueryResult> &results); // of the last day

private:
    void load(const JXSECmn::TComparison &comparison, std::stop_token stop);
    TDayResults previousDay(std::stop_token stop) const;

    TProjectStore m_store;
    TSelection m_selection;
    QList<QDate> m_days;
    JXSECmn::TComparedDays m_compared;
    QList<bool> m_isScanned;
    QList<JXSEJobCmn::TSETaskState> m_states;
    QMap<int, QString> m_failures; // by query
    int m_followed = 0; // results of the scan that have been taken over
};

struct TRankHit // one that counts
{
    int Subject = 0; // the own site's page (a URL id), or the competitor
    int Position = 0, Page = 0, Kind = 0;
};

class TRankData : public TComparedScans
{
public:
    TRankData(TProjectStore store, TSelection selection) : TComparedScans(std::move(store), std::move(selection)) {}
    using TComparedScans::LoadDay;

    // Own site: a row for each query, in their order, with its best page. Competitors: one for each query and competitor.
    const TCmpDataArr &Top() const { return m_top; }
    // Own site: a row for each query and page of either scan, and one without page for a query that found none or is under way.
    const TCmpDataArr &All() const { return Selection().Report == repMySite ? m_all : m_top; }
    const TCmpDataArr &Rows() const { return Selection().Profile.FirstOnly ? Top() : All(); } // of the detailed views
    // The same by page: each is held against itself, while another one may have stood there.
    TCmpDataArr PageRows() const;
    const TUrlMap &Urls() const { return m_urls; } // relative to the site: zqScanUtils::WRestoreUrlA() makes a link

private:
    struct Found : TRankHit
    {
        QDate Day;
    };
    struct Scanned
    {
        QDate day;
        qint64 total = 0;
        QList<int> sites;
        bool isWhole = true;
        QList<Found> hits;
        const Found *find(int subject) const;
        TPlace placeOf(const Found *hit, int site = 0) const;
    };

    void clear() override;
    void setLast(int query, QDate day, const TQueryResult &result) override;
    void setCompared(int query, QDate day, const TQueryResult &result) override;
    void offerBest(int query, QDate day, const TQueryResult &result) override;
    void build() override;
    bool isWhole(const TQueryResult &result) const; // further pages of the own site would have been found
    Scanned scanned(QDate day, const TQueryResult &result);
    void addOwnRows(TCmpData row, const Scanned &last, const Scanned &compared);
    void addCompetitorRows(TCmpData row, const Scanned &last, const Scanned &compared);

    QList<Scanned> m_last, m_before; // by query
    TUrlMap m_urls;
    TCmpDataArr m_top, m_all;
};

// Every stored result of the selected queries, oldest day first. For fewer queries, narrow the selection.
struct TRankHistory
{
    struct TScan // one query on one day; for the competitors' report, of those that were looked for
    {
        QDate Day;
        qint64 Total = 0;
        int Engine = 0, Keyword = 0;
        int First = 0, Count = 0; // in Hits
        bool IsWhole = true;      // further pages of the own site would have been found
    };
    QList<TScan> Scans;
    // Own site: the best one, or without FirstOnly the best of each page. Competitors: one for each that was looked for, with
    // position 0 when it wasn't found.
    QList<TRankHit> Hits;
    TUrlMap Urls;

    std::span<const TRankHit> HitsOf(const TScan &scan) const { return {Hits.constData() + scan.First, size_t(scan.Count)}; }
};
TRankHistory LoadHistory(const TProjectStore &store, const TSelection &selection, QDate from = {}, QDate to = {}, std::stop_token stop = {});

} // namespace Posicore

#pragma once
// The figures of "Ranking score", for the window, mailed reports and the dashboard alike.
//
//     TScoreData data(store, store.Select(repScore));
//     data.Load({.Mode = JXSECmn::rcPrev}); // throws also what the profile's formula throws
//     for (const TSumData &site : data.Pub().Sum)
//         show(site.Site, site.Score.Last, site.Score.Compared);
#include "Posicore/reports/RankData.h"

namespace Posicore {

class TScoreFormulaObject;

struct TPosScore
{
    int Position = 0, Page = 0, Score = 0;
    bool operator==(const TPosScore &) const = default;
};

struct TPosInfo // a site in one scan of one query
{
    QDate Day{}; // none: not scanned, or the site wasn't looked for
    qint64 Competition = 0, Score = 0;
    QList<TPosScore> Hits{}; // those that count, in the order of the results
    bool IsUnscored = false; // they are worth nothing only because the engine told no total
};

struct TDetail
{
    int Engine = 0, Keyword = 0, Site = 0;
    TPosInfo Last{}, Compared{};
    bool HasBothScores() const { return !Last.IsUnscored && !Compared.IsUnscored; }
};

constexpr qint64 NotCounted = std::numeric_limits<qint64>::min(); // a formula may give less than nothing

struct TScorePair
{
    qint64 Last = NotCounted, Compared = NotCounted;
    qint64 LastOfBoth = NotCounted, ComparedOfBoth = NotCounted; // of the queries that both scans have: others have neither won nor lost anything
    bool operator==(const TScorePair &) const = default;
};

struct TSumData
{
    int Site = 0;
    int Row = 0; // the engine or keyword; 0: all
    bool HasUnscored = false; // finds of the last scan
    TScorePair New{}, Dropped{}, MovedUp{}, MovedDown{}, NotChanged{}; // only Last
    TScorePair Score{}, Best{}, Top5{}, Top10{}, Top20{}, Top30{}, Other{}, Ranked{}, NotRanked{};
    TScorePair VisibleKw{}, InvisibleKw{}, VisibleSe{}, InvisibleSe{}; // only in the summary
};

struct TPubData
{
    QList<TSumData> Sum;         // for each site, in the order of the selection
    QList<TSumData> BySe, ByKey; // for each engine or keyword, and within it for each site
};

class TScoreData : public TComparedScans
{
public:
    TScoreData(TProjectStore store, TSelection selection) : TComparedScans(std::move(store), std::move(selection)) {}
    using TComparedScans::LoadDay;

    const QList<TDetail> &Details() const { return m_details; } // for each query, and within it for each site
    const TPubData &Pub() const { return m_pub; }               // without the queries that a running scan has yet to answer
    QString WhyWithoutScore() const; // a text when the last scan has unscored finds

private:
    void clear() override;
    void setLast(int query, QDate day, const TQueryResult &result) override;
    void setCompared(int query, QDate day, const TQueryResult &result) override;
    void offerBest(int query, QDate day, const TQueryResult &result) override;
    void build() override;
    std::span<TDetail> detailsOf(int query);
    TPosInfo rate(int query, int site, QDate day, const TQueryResult &result) const;
    int getScore(int query, const TPosScore &hit, qint64 competition) const;

    QList<TDetail> m_details;
    TPubData m_pub;
    std::shared_ptr<TScoreFormulaObject> m_formula; // each Load() makes its own
    QList<int> m_seWeights;                         // in the order of the selection
    QMap<int, int> m_posWeights;
};

} // namespace Posicore

#pragma once
// What the scans of one day found for one report: own site, competitors or score. Only complete queries are in it.
#include "Posicore/Selection.h"

namespace Posicore {

struct THit
{
    int Site = 0;   // the competitor; 0: the own site
    int Number = 0; // among all results of the query, from 1
    int Page = 1, Kind = 0;
    std::array<int, KindCount> Counts{}; // results of each kind up to this one, itself included
    QString Url{};                       // own site only: "/path" below the site's address, else "host/path"; "host": page unknown
    bool OnSubdomain = false;            // counts only for profiles that include subdomains

    int Position(TKindMask counted, bool subdomains) const; // among the results that count; 0: it doesn't count itself
    bool operator==(const THit &) const = default;
};

// Of the own site, as an engine presents it; of indexed pages only the address is kept. An empty one ends a list of indexed pages that was
// cut, and begins a list of snippets: its `Page` tells how many result pages were looked through.
struct TListedPage
{
    QString Url{}; // a bare host: the engine hides which page it is
    QString Title{}, Text{};
    int Number = 0, Ordinary = 0; // its place among all results, and among those that aren't sponsored
    int Page = 0;
    bool Sponsored = false, OnSubdomain = false;
    bool operator==(const TListedPage &) const = default;
};

struct TDepth
{
    int Results = 0, Pages = 0; // 0 pages: it stopped within one, or wasn't asked for pages
    bool operator==(const TDepth &) const = default;
};

struct TQueryResult
{
    int Engine = 0, Keyword = 0;
    qint64 Total = 0;   // 0: the engine doesn't tell
    QList<int> Sites{}; // the competitors that were looked for: of others nothing is known
    QList<THit> Hits{}; // by site, then in the order of the results; the competitors' report keeps the first of each kind
    QList<TListedPage> Listed{}; // indexed pages and snippets have these in place of hits
    QMap<QString, TDepth> Depths{}; // how much was looked through, see TReach; empty: as much as anybody wants
    bool operator==(const TQueryResult &) const = default;
};

struct TDayResults;

// How far a profile looks. All profiles share what is stored of a query, and none may take for "not found" what another's scan never
// reached. Depths are kept for each of the own site's addresses, "*" before it for its subdomains, or for each competitor's id.
class TReach
{
public:
    TReach(const QString &siteUrl, const TSelection &selection);

    QMap<QString, TDepth> Depths(int seen, bool hasStopped) const; // of a scan that has seen so many, and maybe needed no more
    // The result as the profile's own scan would have told it; none: it would have looked further. Depths stay when it would have done
    // so beside the hits that there are.
    std::optional<TQueryResult> Seen(const TQueryResult &result) const;
    // The share of the day's queries that tell it all, from 0 to 1. Of the others another profile has asked, and looked less far.
    double Measured(const TDayResults &day) const;
    bool IsAnswered(const TQueryResult &seen) const; // does what Seen() has given tell it all?

private:
    const QString m_siteUrl;
    const TSelection m_selection;
    const int m_depth;
    const QStringList m_targets;
};

struct TDayResults
{
    QDate Day{};
    QList<TQueryResult> Queries{};

    // The results of one scan take the place of earlier ones of the same engine and keyword; what it hasn't looked at again stays.
    void Merge(const QList<TQueryResult> &newer, const QString &siteUrl);
};

// The stored forms. Reading throws when the bytes are damaged.
QByteArray SaveDay(int report, int projectId, const TDayResults &results);
TDayResults LoadDay(int report, QDate day, QByteArrayView document);
QByteArray SaveReducedDay(int projectId, const TDayResults &results); // only which queries there are
// With `known`, by their index in the selection: any that isn't known yet. These are known from then on.
bool HasAnyQuery(QByteArrayView reducedDay, const TSelection &selection, QList<bool> *known = nullptr);

} // namespace Posicore

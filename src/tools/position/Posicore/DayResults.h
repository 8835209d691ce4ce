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

struct TListedPage // of the own site, as an engine presents it; of indexed pages only the address is kept
{
    QString Url{}; // a bare host: the engine hides which page it is
    QString Title{}, Text{};
    int Number = 0, Ordinary = 0; // its place among all results, and among those that aren't sponsored
    int Page = 0;
    bool Sponsored = false, OnSubdomain = false;
    bool operator==(const TListedPage &) const = default;
};

struct TQueryResult
{
    int Engine = 0, Keyword = 0;
    qint64 Total = 0;   // 0: the engine doesn't tell
    QList<int> Sites{}; // the competitors that were looked for: of others nothing is known
    QList<THit> Hits{}; // by site, then in the order of the results; the competitors' report keeps the first of each
    QList<TListedPage> Listed{}; // indexed pages and snippets have these in place of hits
    bool operator==(const TQueryResult &) const = default;
};

struct TDayResults
{
    QDate Day{};
    QList<TQueryResult> Queries{};

    // They take the place of earlier results of the same engine and keyword; competitors that weren't looked for again stay.
    void Merge(const QList<TQueryResult> &newer);
};

// The stored forms. Reading throws when the bytes are damaged.
QByteArray SaveDay(int report, int projectId, const TDayResults &results);
TDayResults LoadDay(int report, QDate day, QByteArrayView document);
QByteArray SaveReducedDay(int projectId, const TDayResults &results); // only which queries there are
bool HasAnyQuery(QByteArrayView reducedDay, const TSelection &selection);

} // namespace Posicore

#pragma once
// What a named profile asks for, looked up: the engines that are still offered, the keywords and competitors that are switched on.
#include "Posicore/Profile.h"

namespace JXSEJobCmn {
class TSEWorkStartData;
}

namespace Posicore {

struct TEngine
{
    int Id = 0;   // results are stored under it: the engine's, or its location's
    int SeId = 0; // the engine that is asked
    QString Name{}, Location{};
    int Image = -1; // in JXSECmn::getSesImages()
    bool HasLocation() const { return Id != SeId; }
    bool operator==(const TEngine &) const = default;
};

struct TSelection // the lists in the order of their ids
{
    int Report = repMySite;
    TNamedProfile Profile{};
    QList<TEngine> Engines{};
    QList<TPhrase> Keywords{};
    QList<TPhrase> Competitors{}; // of the reports that have any
    bool IsWithdrawn = false;     // none of its engines is offered any more: they stand here for their stored results

    // Places in the lists; -1: not selected.
    int EngineIndex(int id) const;
    int KeywordIndex(int id) const;
    int CompetitorIndex(int id) const;
    // What engines are asked for: the keywords, the competitors whose pages are counted, or with id 0 and no text the own site.
    const QList<TPhrase> &Phrases() const;
    // A query is one phrase on one engine. They are numbered from 0, engine by engine.
    int QueryCount() const { return int(Engines.size() * Phrases().size()); }
    int QueryIndex(int engine, int keyword) const; // by their ids; -1: not selected

    bool HasListings() const { return ReportToPluginId(Report) != toolRankings; } // and no ranks: see ListingStore.h
    bool HasReport() const;
    bool EmptyProfile() const { return IsWithdrawn || !HasReport(); } // nothing to scan
    bool operator==(const TSelection &) const = default;
};

// The selection of that profile; without an id, of the report's current one. When there is no such profile, Profile.Id is 0 and the
// lists are empty.
TSelection Select(const TProfileDocument &document, int report, std::optional<int> profileId = {});

// Tool id, engines, locations and depth. The location with index i is the i-th engine that HasLocation().
constexpr int mostIndexedPages = 1000; // that a scan takes from an engine
void SetDataStartSes(JXSEJobCmn::TSEWorkStartData &start, const TSelection &selection);

} // namespace Posicore

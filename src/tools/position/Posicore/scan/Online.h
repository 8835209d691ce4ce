#pragma once
// What the position checker asks of the online service. Nothing of it is offered without one.
#include "Posicore/ProjectStore.h"
#include "Sessionxml/Commands.h"

namespace Posicore {

class TScaner;

// The figures that a profile wants beside the positions; without a service none.
struct TExtraData
{
    explicit TExtraData(const TSelection &selection);
    bool IsCheckTermhunters = false, IsCheckPomvia = false, IsCheckGoogleAnal = false; // monthly searches; visits by their source
    bool IsCheckVisit = false;
    bool IsCheckVisitBlank() const; // visits without a source: an empty column, until the user declines the offer of one
};

// Both store what the service tells as that day's, and wait for it. A failure throws, Abort when there is nothing more to say, and
// leaves the former figures.
// Asks for the selected keywords. One that the service doesn't name keeps its number, or stays without one.
void FetchMonthlySearches(const TProjectStore &store, const TSelection &selection, QDate day, const Sessionxml::TCall &call = {});
// Asks for all the project's keywords, in the last 30 days. One that the service doesn't name has brought none.
void FetchVisits(const TProjectStore &store, TProjectStore::TMetric source, int hostProject, QDate day, const Sessionxml::TCall &call = {});
void SetKeysVisits(const TProjectStore &store, const QMap<QString, int> &visits); // that came with imported keywords, as today's

// Has the scan fetch, beside its own work, what its profile asks for. When it ends, OfferVisits() is due.
void AddMetricsWork(TScaner &scan, int hostProject, bool unattended);
void OfferVisits(const TSelection &selection, int hostProject);

// Sends a command of the account for IP rotation and gives its result. None: that has failed, which is in the message log.
std::optional<QString> call_sessionport(const QString &command);

void OpenServicePage(const QString &query); // in the user's browser

} // namespace Posicore

#pragma once
// The command "mntControl": what a request holds, and what its answer does to the store.
#include "Watchmgr/Watchmgr.h"
#include <QSet>

namespace Watchmgr {

// These give the root of a request. Its CRC, by which the service knows what else to tell us, is added when its turn comes.
TmonObject RequestFor(const ImonProject &project, const TmonRequest &request);
TmonObject RequestForChanges(const QString &changes); // "sync", or "[cntService=s12:1,s13:2][cntLabel=s12:5]"

struct TSyncResult
{
    TmonAnswer Answer;
    QSet<int> ChangedSites;
    bool CatalogueChanged = false;
};

// On a worker. Each answer is stored whole or not at all, and what it lacks is asked for again. Failures go into the log of that project.
TSyncResult RunRequest(const TmonObject &request, int project, std::stop_token stop);

} // namespace Watchmgr

#pragma once
// The visits that keywords have brought in the last 30 days, as the statistics tools tell them.
#include "Termcore/Options.h"
#include <QList>
#include <stop_token>

namespace Termcore {

struct TVisitsQuestion
{
    TVisitsSource Source = vsPomvia;
    int Project = 0;
    QString SiteUrl;
    int Most = 0; // keywords
    std::stop_token Stop{};
};

struct TVisits
{
    int Status = stFetched;
    QString Notice{}; // why there are none; plain text
    QList<std::pair<QString, int>> ByKeyword{};
};

// These wait for the online service. Other failures than those with a status throw.
TVisits FetchKeywords(const TVisitsQuestion &question);
TVisits FetchVisits(const TVisitsQuestion &question, const QStringList &keywords); // of those that it knows

} // namespace Termcore

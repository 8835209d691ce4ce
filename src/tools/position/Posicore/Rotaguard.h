#pragma once
// The dialogs of the service that asks engines from changing addresses, a unit a query. No page offers them while the query engine
// has no way to use that service.
#include <QString>

namespace Posicore {

struct TScanWeight
{
    int Keywords = 0, Engines = 0, Depth = 0;
    qint64 Units() const { return qint64(Keywords) * Engines * Depth; }
};

bool IsRotaguardOn(int hostProject);
void RotaguardOrder(); // opens the page where units are bought

// OK stores the project's switch. Without a balance it is unknown.
void ShowIPSecuritySettings(int hostProject, const TScanWeight &scan, std::optional<qint64> balance);
[[nodiscard]] bool ScanDespiteLowBalance(); // asks the user
void ShowIPSecurityDoNotRequire();

} // namespace Posicore

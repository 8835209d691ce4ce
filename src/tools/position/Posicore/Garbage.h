#pragma once
#include <QString>

namespace Posicore {

// The host tells of a deleted project only by its id, so whoever works on one notes its address.
void RememberSite(int hostProjectId, const QString &siteUrl);
// Drops the settings of the project's views, and the keywords and rankings of its site unless another project has the same address.
void CollectGarbage(int hostProjectId);

} // namespace Posicore

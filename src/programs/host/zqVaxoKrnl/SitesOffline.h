#pragma once
// New projects, from the wizard and the import. Nothing else makes one here.
#include <QString>
#include <QList>

namespace zqVaxoKrnl {

struct TNewSite
{
    QString url, description; // without a description the address is shown
};
struct TRegistration
{
    int project = -1, folder = -1; // of the last one that was added
};
// All or none. An address that is a project already is left alone; for a folder that is gone "Main" serves.
TRegistration ApplySitesOffline(const QList<TNewSite> &sites, int folder);

} // namespace zqVaxoKrnl

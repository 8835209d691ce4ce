#pragma once
// New projects, from the wizard and the import. Those of the online service come through ServerSites.h.
#include <QString>
#include <QList>

namespace platform {
class Transaction;
}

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

int ExistingFolder(platform::Transaction &transaction, int wanted);
QString SiteDescriptionFor(const QString &url, const QString &wanted);

} // namespace zqVaxoKrnl

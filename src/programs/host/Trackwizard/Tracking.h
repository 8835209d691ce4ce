#pragma once
// What the manager "Trackwizard" does for the host, which loads it only when tracking is set up or ends, or new scripts come.
#include "Sessionxml/Wire.h"
#include "core/Sites.h"

class QDialog;
namespace platform {
class Database;
}

namespace Trackwizard {

enum TDataKind { PageData = 1, GroupData, TransactionData }; // see also WM_REFRESHPGROUPS

inline const QString StorageGroup = QStringLiteral("KERNEL/Pomvia");

// All that the wizard gets from the host.
struct TWizardSetup
{
    Ref<core::ISiteGeneric> project;
    platform::Database &database;
    bool viewer = false; // not the owner of the statistics
    QString master, checkStamp;

    // Returns once the answer is stored. Throws; Abort when there is none and the user knows why.
    std::function<Sessionxml::TAnswer(const QString &command, const QString &data, const QString &waitText)> send;
    std::function<QString(TDataKind kind)> stamp; // as a parameter: "&stamp_pages=…"
    std::function<void(const QString &page)> gotoUrl;
    std::function<void(const QString &folder)> upload; // none without the uploader
};

class ITracking : public virtual IInterface
{
public:
    static constexpr Iid<ITracking> iid{"{3C0B7E52-6A41-4D0F-9B57-2E8D41C6F7A3}"};
    virtual std::unique_ptr<QDialog> CreateWizard(const TWizardSetup &setup) = 0; // done() closes it without a question
    virtual bool StoreScripts(const Sessionxml::TAnswer &answer, bool external) = 0; // true: the pages' code is outdated now
    // Gives the files that keep their code, each with the reason.
    virtual QStringList RemoveTrackingFromPages(platform::Database &database, int project, int serverSite) = 0;
};

} // namespace Trackwizard

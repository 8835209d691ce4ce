#pragma once
// Locations that engines don't take: what is known of them, the check that finds out, and the notices that tell the user.
#include "JXSEJobCmn/Job.h"
#include "zqDataStore/uIdStore.h"

namespace Posicore {

// What checks and scans have met in the last ten days; it outlives the program. Texts ignore letter case. Any thread.
class ISeLocationInfo : public virtual IInterface
{
public:
    static constexpr Iid<ISeLocationInfo> iid{"{4DDFF487-1F86-4E98-A17A-26CB4D0FF5EB}"};
    virtual void Load() = 0;
    virtual void Save() = 0; // when something has changed
    virtual JXSEJobCmn::TSELocationState getState(int engine, const QString &location) const = 0;
    virtual void setState(int engine, const QString &location, int state) = 0;
};
Ref<ISeLocationInfo> SeLocationInfo();

// Whose locations a notice's link opens.
struct TLocationOwner
{
    int project = 0; // the position checker's own id; 0: no stored profile, and so no link
    int report = 0, profile = 0;
};

// For scans, once for each location of a run: keeps the state of a result page, and tells the user when the location wasn't used.
// Any thread.
void MexLocationSetMode(const TLocationOwner &owner, int engine, int state, const QString &location);

// What a notice's link carries.
enum TNoticeField { nfState = 0, nfProject = 2, nfReport = 4, nfProfile = 5, nfEngine = 6, nfLocation = 7 };
void MexLocationContinue(const Ref<zqDataStore::IIdStore> &notice); // shows again one that can't be dealt with just now

// Asks each engine once from each of its locations. Main thread; the destructor stops it.
class TCheckSeLocation
{
public:
    void Start(const TLocationOwner &owner, const QList<JXSEJobCmn::TSELocation> &locations);
    void Stop() { m_job.Stop(false); }
    std::function<void()> OnFinish; // also after Stop()

    // One that nobody waits for.
    static void Run(const TLocationOwner &owner, const QList<JXSEJobCmn::TSELocation> &locations);

private:
    JXSEJobCmn::TJXSEJobCmp m_job;
};

} // namespace Posicore

#pragma once
// The manager "Watchmgr". The online service runs the checks and has the last word; we keep a copy, which changes only by its answers.
//
//     m_project = core::manager<ImonManager>("Watchmgr")->CreateProject(site);
//     m_project->Events().Reloaded = [this] { show(m_project->GetServices()); };
//     manager->SendRequest(*m_project, {.cntService = edited, .Done = [](const TmonAnswer &answer) { … }});
//
// Main thread; only ImonSynchronizer is for workers. Requests go out one after the other, in the background; failures are logged.
#include "Watchmgr/Objects.h"
#include "core/Sites.h"
#include "framework/contracts/Monitoring.h"
#include <QDateTime>
#include <functional>
#include <optional>
#include <stop_token>

namespace Watchmgr {

struct TmonProjectEvents
{
    std::function<void()> SyncChanged; // see ImonManager::IsSyncActive()
    std::function<void()> Reloaded;
};

class ImonProject : public virtual IInterface
{
public:
    static constexpr Iid<ImonProject> iid{"{DC61C50A-FA58-4001-AD08-B57497610309}"};
    virtual Ref<core::ISiteGeneric> GetSite() const = 0;
    virtual TmonProjectEvents &Events() = 0;
    virtual bool HasData() const = 0;                // both its services and its contacts have been fetched
    virtual TClientServices GetServices() const = 0; // one for each kind that the online service offers
    virtual TClientLabels GetLabels() const = 0;
    virtual int GetServicesStatus() const = 0; // not 0: the online service still works on earlier changes, and takes no others
    virtual QDateTime GetMinServiceTimeStart() const = 0; // now, when none has started
};

struct TmonAnswer
{
    bool Succeeded = false;                            // the exchange itself
    bool ServicesApplied = false, LabelsApplied = false; // the project has them by now
    std::optional<TmonObject> mnSpeed{};               // <host id speed/>…
    std::optional<TmonObject> mnFill{};                // <port value/>… for those that answered
};

struct TmonRequest
{
    QStringList mnSpeed{}; // the hosts that are to test the site's speed
    bool mnFill = false;   // which ports of the services answer?
    // An empty list only fetches the present state. Of the contacts those are sent that are marked as modified.
    std::optional<TClientServices> cntService{};
    std::optional<TClientLabels> cntLabel{};
    QString mnAlert{}; // the id of the contact who gets a simulated failure
    std::stop_token stop{};
    std::function<void(const TmonAnswer &)> Done{}; // once, after the project was reloaded; not after the project has gone
};

class ImonManager : public virtual IInterface
{
public:
    static constexpr Iid<ImonManager> iid{"{0BC5BBB6-B882-4859-878A-869D4937C71A}"};
    virtual Ref<ImonProject> CreateProject(const Ref<core::ISiteGeneric> &site) = 0; // throws while that site has one
    virtual Ref<ImonProject> FindProject(int serverId) const = 0;
    virtual void SendRequest(const ImonProject &project, const TmonRequest &request) = 0;
    virtual bool IsSyncActive() const = 0;
    virtual void CheckAnswer(const QStringList &lines) = 0; // of any command: synchronises when they carry a new stamp
};

} // namespace Watchmgr

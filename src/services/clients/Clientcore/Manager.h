#pragma once
// The manager "clients". Any thread.
//
//     const auto engine = ClientManager()->GetEngine();          // what is stored now
//     TClientViewer edited = *engine->ClientById(id);
//     edited.notes = "Pays late";
//     ClientManager()->SendClientChanges(RegisterClientChange(*engine, TEditState::Edit, *engine->ClientById(id), edited));
//
// What talks to the service waits, serving messages, also for another such call that is under way. It stores only what the service
// has accepted, and throws as Exchanges.h says.
#include "Clientcore/Exchanges.h"
#include "core/Corebase.h"
#include "core/Events.h"
#include "framework/contracts/Clients.h"
#include "platform/threads/Sync.h"

namespace Clientcore {

// Posted whenever GetEngine() has something new to give.
inline const QString RecreatedChannel = "clients::recreated";

class TClientManagerProxy : public core::TBaseManager<clients::IClientManager>
{
public:
    TClientManagerProxy();
    ~TClientManagerProxy() override;

    Ref<clients::IClientViewer> GetClient(int index) const override;
    int GetClientCount() const override;
    Ref<clients::IClientViewer> FindClient(const QString &serverId) const override;
    bool Synchronize(QString &stamps) override; // false while another one runs; failures go into the log

    std::shared_ptr<const TViewerManager> GetEngine() const;
    bool IsSyncIncomplete() const { return m_syncIncomplete; } // the service may have what isn't stored here

    // A profile that can't be read doesn't fail it, but is `notValid`. EProfilesRefused: the clients themselves are up to date.
    void RunFullSync(const TCall &call = {});
    void RefreshLanguages(const TCall &call = {});
    int SendClientChanges(const TClientChange &change, const TCall &call = {}); // gives the client's id

    int UploadProfile(TProfile loaded, const TCall &call = {}); // gives its id, which for a new one the service chooses
    void RenameProfile(int id, const QString &name);            // the service hears of it with the next upload
    void DeleteProfile(int id, const TCall &call = {});         // its clients get the default one

private:
    using Work = std::function<void(const TViewerManager &stored, QStringList &changes)>;
    void inTurn(const TCall &call, const Work &work);
    void write(const std::function<void(TViewerDb &)> &work);
    platform::Database &database() const;
    bool isSyncNeeded(const QString &stamps) const;
    QString syncClientList(const TViewerManager &stored, QStringList &changes, const TCall &call);
    void syncProfiles(const TViewerManager &stored, const TCall &call);
    void storeProfile(const TViewerManager &stored, const TProfile &profile, const QByteArray &archive);
    void forgetProfile(const TProfile &profile);

    mutable std::recursive_mutex m_mutex; // of the next two
    mutable std::unique_ptr<platform::Database> m_database;
    mutable std::shared_ptr<const TViewerManager> m_engine;
    mutable std::atomic<bool> m_outdated = true;
    std::atomic<bool> m_synchronizing = false, m_syncIncomplete = false;
    std::atomic<int> m_writes = 0;
    platform::Semaphore m_turn{1};
    std::stop_source m_quitting;
    core::Subscription m_projects;
};

Ref<TClientManagerProxy> ClientManager();

void LogFailure(const Exception &error); // in the way that suits it; not what the user has cancelled

} // namespace Clientcore

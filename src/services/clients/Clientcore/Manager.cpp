/*
 * Hands out the stored clients as read-only snapshots and brings the database in line with what
 * the service answers. Readers get the current snapshot from GetEngine(), which loads a new one
 * once m_outdated is set. Operations that change something run inside inTurn(), with the snapshot
 * from before them, and store through write(), which commits, sets m_outdated and counts in
 * m_writes. By that count inTurn() knows on leaving whether to post events. A full synchronisation
 * stores the client list, then the profiles, then the routes together with the overall stamp "x".
 */
#include "Clientcore/Manager.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqBase/OnlineService.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QCoreApplication>
#include <QDir>

namespace Clientcore {

namespace {

// Holds a copy of the client, so it outlives the snapshot it came from and goes on showing the old
// values after a later change.
class TClientView : public Object<clients::IClientViewer>
{
public:
    explicit TClientView(const TClientViewer &client) : m_client(client) {}
    QString GetName() const override { return m_client.name; }
    QString GetServerId() const override { return m_client.serverId; }
    bool HasPermission(int project, const QString &plugin) const override { return m_client.HasPermission(project, plugin); }
    bool IsActive() const override { return m_client.IsActive(); }

private:
    const TClientViewer m_client;
};

// "+12;-7;*5": the added ones first, then the deleted ones.
QString ChangeText(QStringList changes)
{
    // The sort key is the place of the first character in "+-*": "*5", "+12", "-7" get 2, 0, 1 and
    // come out as "+12;-7;*5". No entry may be empty.
    std::ranges::stable_sort(changes, {}, [](const QString &change) { return QStringView(u"+-*").indexOf(change[0]); });
    return changes.join(u';');
}

void removeArchive(const QString &outerName)
{
    if (const QString file = ProfileFile(outerName); !file.isEmpty())
        QFile::remove(file);
}

} // namespace

Ref<TClientManagerProxy> ClientManager()
{
    const auto manager = std::dynamic_pointer_cast<TClientManagerProxy>(core::manager<clients::IClientManager>("clients"));
    if (!manager)
        throw Exception(tr("Cannot create manager [%1]").arg("clients"));
    return manager;
}

void LogFailure(const Exception &error)
{
    const QString source = "Client Manager";
    if (const auto session = dynamic_cast<const Sessionxml::ESessionError *>(&error))
        Sessionxml::LogSessionError(source, 0, *session);
    else if (!dynamic_cast<const Abort *>(&error))
        zqVaxoUtils::MessageToMeX(source, 0, error.text(), core::LogError);
}

// The snapshot is loaded for the set of project ids, so it is outdated when a project comes or
// goes, but not when one merely changes.
TClientManagerProxy::TClientManagerProxy()
    : m_projects("projects::overpatched", [this](const auto &, int, const QVariant &value) {
          for (const core::ProjectChange &project : value.value<core::ProjectChanges>()) {
              if (project.change != core::ProjectChange::Changed)
                  m_outdated = true;
          }
      }, core::PosterThread)
{
    // The lambda has its own copy of the stop source, which shares its state with m_quitting, so
    // it doesn't need the manager to be alive.
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, qApp, [quitting = m_quitting] { quitting.request_stop(); });
}

TClientManagerProxy::~TClientManagerProxy() = default;

platform::Database &TClientManagerProxy::database() const
{
    // GetEngine() calls this with the mutex already held, which is why the mutex is recursive.
    const std::lock_guard lock(m_mutex);
    if (!m_database)
        m_database.reset(new platform::Database(platform::openDatabase("clients.dll")));
    return *m_database;
}

std::shared_ptr<const TViewerManager> TClientManagerProxy::GetEngine() const
{
    const std::lock_guard lock(m_mutex);
    // The flag is cleared before loading: a write that commits meanwhile sets it again, and the
    // next call loads once more. If LoadClients() throws, the flag is already cleared, and only
    // the empty m_engine makes the next call try again.
    if (m_outdated.exchange(false) || !m_engine) {
        m_engine.reset();
        QSet<int> projects;
        for (const auto &project : core::SiteManager()->Projects())
            projects += project->GetId();
        m_engine = std::make_shared<TViewerManager>(LoadClients(database(), projects));
    }
    return m_engine;
}

int TClientManagerProxy::GetClientCount() const
{
    try {
        return zqBase::HasOnlineService() ? int(GetEngine()->clients.size()) : 0;
    } catch (const Exception &error) { // the scheduler and the reports work without clients
        LogFailure(error);
        return 0;
    }
}

Ref<clients::IClientViewer> TClientManagerProxy::GetClient(int index) const
{
    const auto engine = GetEngine();
    return index >= 0 && index < engine->clients.size() ? std::make_shared<TClientView>(engine->clients[index]) : nullptr;
}

Ref<clients::IClientViewer> TClientManagerProxy::FindClient(const QString &serverId) const
{
    const auto engine = GetEngine();
    const TClientViewer *client = engine->ClientByServerId(serverId);
    return client ? std::make_shared<TClientView>(*client) : nullptr;
}

// One at a time, so that an older answer is never stored over a newer one. What was stored is told also after a failure.
void TClientManagerProxy::inTurn(const TCall &call, const Work &work)
{
    // A manual event stays set, and a stop requested earlier runs the callback at once, so no
    // request is missed. Result 0 is the turn; anything else throws before the guard below exists,
    // so a turn that wasn't had is never released. Work must not call another method that takes a
    // turn: it would wait for itself.
    platform::Event stopped(platform::Event::Manual);
    const std::stop_callback onStop(call.stop, [&] { stopped.set(); });
    platform::Waitable *const either[] = {&m_turn, &stopped};
    if (platform::waitFor(either, {}, platform::isMainThread() ? platform::Serve::Messages : platform::Serve::Calls) != 0)
        throw Abort();
    QStringList changes;
    // Runs on leaving, by return or by exception. The writes are compared before the release, so
    // those of the next turn don't count. The release comes before the posting, so that whoever
    // reacts with a new operation needn't wait for this one.
    const auto tell = qScopeGuard([&, writes = m_writes.load()] {
        const bool written = m_writes != writes;
        m_turn.release();
        if (const auto events = written ? core::EventManager() : nullptr) {
            events->Channel(RecreatedChannel)->Post({}, 0);
            if (!changes.isEmpty())
                events->Channel("clients::client_changes")->Post({}, 0, ChangeText(changes));
        }
    });
    const auto stored = GetEngine();
    try {
        work(*stored, changes);
    } catch (const Sessionxml::ESessionError &) {
        // Makes isSyncNeeded() say yes next time, whatever the stamps are. An EViewerRefused
        // passes without it, as there the service did answer.
        m_syncIncomplete = true; // it may have done what it was asked, and only the answer is lost
        throw;
    }
    GetEngine(); // after a synchronisation that is the worker's time, not a window's
}

void TClientManagerProxy::write(const std::function<void(TViewerDb &)> &work)
{
    // The flag is set after the commit. Set earlier, it could be cleared by a GetEngine() on
    // another thread that still loads the old rows. When the work or the commit throws, neither
    // flag nor count is touched.
    TViewerDb db(database());
    work(db);
    db.Commit();
    m_outdated = true;
    ++m_writes;
}

// "ux:AB12;p:77,b:5": entries of pairs, each to be compared with the stamp of its key.
bool TClientManagerProxy::isSyncNeeded(const QString &stamps) const
{
    if (stamps.isEmpty() || stamps == u"sync" || m_syncIncomplete)
        return true;
    const auto engine = GetEngine();
    // Cuts a list before its first empty part; without one, indexOf() gives -1 and mid() takes
    // everything.
    const auto untilEmpty = [](const QStringList &parts) { return parts.mid(0, parts.indexOf(QString())); };
    for (const QString &entry : untilEmpty(stamps.split(u','))) {
        // startsWith() counts as 1 or 0, so mid() drops a leading "u". "ux:AB12;p:77,b:5" thus
        // compares AB12 with the stored "x", 77 with "p" and 5 with "b", and one difference is
        // enough. A key that isn't stored counts as an empty stamp.
        for (const QString &pair : untilEmpty(entry.mid(entry.startsWith(u'u')).split(u';'))) {
            if (pair.contains(u':') && NormalizeStamp(pair.section(u':', 1)) != engine->stamps.value(pair.section(u':', 0, 0)))
                return true;
        }
    }
    return false;
}

bool TClientManagerProxy::Synchronize(QString &stamps)
{
    // The exchange asks and claims in one step. The guard comes after it, because a call that is
    // turned away must not clear the flag of the one that runs.
    if (!zqBase::HasOnlineService() || m_synchronizing.exchange(true))
        return false;
    const auto done = qScopeGuard([this] { m_synchronizing = false; });
    try {
        if (isSyncNeeded(stamps))
            RunFullSync({.stop = m_quitting.get_token()});
        stamps = GetEngine()->stamps.value("x");
        return true;
    } catch (const Exception &error) {
        LogFailure(error);
        return false;
    }
}

void TClientManagerProxy::RunFullSync(const TCall &call)
{
    inTurn(call, [&](const TViewerManager &stored, QStringList &changes) {
        // Set first and settled last, so an exception anywhere between leaves it set and the next
        // check asks for another run.
        m_syncIncomplete = true;
        const QString stamp = syncClientList(stored, changes, call); // the first: what changes from here on is fetched next time
        QHash<QString, int> routes;
        try {
            syncProfiles(stored, call);
            routes = RequestProfileRoutes(call);
        } catch (const EViewerRefused &refused) {
            throw EProfilesRefused(refused);
        }
        // Stored sooner, "x" would make a half-done synchronisation look complete. It shares a
        // commit with the routes, the last thing to arrive.
        write([&](TViewerDb &db) {
            db.RouteProfiles(routes);
            db.StoreStamp("x", stamp);
        });
        // syncProfiles() doesn't throw for a profile that can't be read, so the reloaded snapshot
        // is asked; a fault keeps the flag set and brings another try.
        m_syncIncomplete = GetEngine()->HasProfileFault();
    });
}

QString TClientManagerProxy::syncClientList(const TViewerManager &stored, QStringList &changes, const TCall &call)
{
    const TClientList list = RequestClientList(stored.clients, call);
    if (list.changed.isEmpty() && list.gone.isEmpty())
        return list.stamp;
    // Added to `changes` only after the write has returned, so a failed commit announces none of
    // these.
    QStringList done;
    write([&](TViewerDb &db) {
        for (const QString &id : list.gone) {
            if (const TClientViewer *known = stored.ClientByServerId(id)) {
                db.Delete(known->id);
                done += u'-' + id;
            }
        }
        for (TClientViewer client : list.changed) {
            const TClientViewer *known = stored.ClientByServerId(client.serverId);
            if (!known) {
                db.Insert(client);
            } else {
                // The answer carries neither id nor profile. Without the stored ones the
                // comparison below could find a difference where there is none.
                client.id = known->id;
                client.profileId = known->profileId; // until the routes have come
                // An equal stamp marks an answer that brings sites alone. With sites A and B
                // stored and C in the answer, the client keeps its stored fields and gets A, B and
                // C, as the two values given to WithChanges() differ only in their sites.
                if (!client.stamp.isEmpty() && client.stamp == known->stamp) { // only sites that it lacks
                    client.sites.insert(known->sites);
                    client = WithChanges(*known, {.sites = known->sites}, {.sites = client.sites});
                }
                if (client == *known)
                    continue;
                db.Update(*known, client);
            }
            done += (known ? u'*' : u'+') + client.serverId;
        }
        db.StoreStamp("p", list.lastStamp);
    });
    changes += done;
    return list.stamp;
}

void TClientManagerProxy::syncProfiles(const TViewerManager &stored, const TCall &call)
{
    // The default profile is kept whether or not the service lists it. What the list calls
    // deleted, or leaves out, stays out of this set and is forgotten below.
    QSet<int> kept{DefaultProfileId};
    QStringList wanted;
    for (const TRemoteProfile &remote : RequestProfileList(call)) {
        if (remote.deleted)
            continue;
        kept += remote.id;
        // A profile stored with stamp 5 is left alone while the list says 5, and fetched when it
        // says 6, or when it was damaged last time.
        if (const auto own = stored.profiles.find(remote.id); own == stored.profiles.end() || own->stamp != remote.stamp || own->notValid)
            wanted += QString::number(remote.id);
    }
    // Both requests are done before anything is deleted, so a failed one leaves the stored
    // profiles as they were.
    const QList<TRemoteProfile> fetched = wanted.isEmpty() ? QList<TRemoteProfile>() : RequestProfileData(wanted, call);
    for (const TProfile &own : stored.profiles) {
        if (!kept.contains(own.id))
            forgetProfile(own);
    }
    for (const TRemoteProfile &remote : fetched) {
        try {
            TProfile profile{.id = remote.id, .outerName = remote.outerName, .stamp = remote.stamp};
            ReadProfileArchive(profile, remote.archive);
            storeProfile(stored, profile, remote.archive);
        } catch (const Exception &) { // the Client Manager tells of it, and offers another try
            // Starts from the stored row, so that known names survive, or from a placeholder. The
            // outer name in the answer is taken only if the row has none and it can be a file
            // name. notValid makes the next synchronisation fetch the profile again.
            TProfile damaged = stored.profiles.value(remote.id, {.id = remote.id, .innerName = "<corrupted profile>"});
            if (!ProfileFile(remote.outerName).isEmpty() && damaged.outerName.isEmpty())
                damaged.outerName = remote.outerName;
            damaged.stamp = "0";
            damaged.notValid = true;
            write([&](TViewerDb &db) { db.StoreProfileRow(damaged); });
            removeArchive(damaged.outerName);
        }
    }
}

// The file first: a row never promises what isn't there.
void TClientManagerProxy::storeProfile(const TViewerManager &stored, const TProfile &profile, const QByteArray &archive)
{
    const QString file = ProfileFile(profile.outerName);
    if (file.isEmpty() || archive.isEmpty())
        throw Exception(tr("The customization profile \"%1\" cannot be stored.").arg(profile.innerName));
    QDir().mkpath(QFileInfo(file).path());
    platform::writeFile(file, archive);
    write([&](TViewerDb &db) {
        db.StoreProfileRow(profile);
        db.StoreStamp("b", profile.stamp);
    });
    // The former archive goes last, when the row already names the new file.
    if (const QString former = stored.profiles.value(profile.id).outerName; former != profile.outerName)
        removeArchive(former);
}

void TClientManagerProxy::forgetProfile(const TProfile &profile)
{
    // The reverse of storing: the row goes before the file it points to.
    write([&](TViewerDb &db) { db.DeleteProfileRow(profile.id); });
    removeArchive(profile.outerName);
}

void TClientManagerProxy::RefreshLanguages(const TCall &call)
{
    // Before its turn: the log-on that it may bring about starts a synchronisation, which is then waited for.
    const TLanguages languages = RequestLanguages(call);
    inTurn(call, [&](const TViewerManager &stored, QStringList &) {
        // The first stored entry is left out of the comparison. An empty or equal answer writes
        // nothing, so no event is posted.
        if (!languages.isEmpty() && languages != stored.languages.mid(1))
            write([&](TViewerDb &db) { db.StoreLanguages(languages); });
    });
}

int TClientManagerProxy::SendClientChanges(const TClientChange &change, const TCall &call)
{
    int id = change.client.id;
    inTurn(call, [&](const TViewerManager &stored, QStringList &changes) {
        // A synchronisation may have removed the client while this call waited for its turn, so
        // the present state is asked before the service hears anything.
        if (change.state != TEditState::New && !stored.ClientById(id))
            throw Exception(tr("The Client Account %1 has been removed from the server.").arg(change.client.name));
        if (change.state == TEditState::Edit && change.client.profileId != change.before.profileId)
            SetProfileClients(stored.Profile(change.client.profileId).outerName, {change.client.serverId}, call);
        // Without an upload the receipt is made from the server id the client already has; its
        // empty stamp is not stored.
        const TReceipt receipt = change.uploadNeeded ? SendClientPackage(change, call) : TReceipt{change.client.serverId, {}};
        const TClientViewer *known = stored.ClientByServerId(receipt.id);
        // Only what differs between `before` and `client` goes onto the stored client. If the
        // notes were edited while a synchronisation brought a new name, both are kept.
        TClientViewer client = known ? WithChanges(*known, change.before, change.client) : change.client;
        client.serverId = receipt.id;
        if (change.uploadNeeded && (!known || !known->stamp.isEmpty()))
            client.stamp = receipt.stamp;
        write([&](TViewerDb &db) {
            if (change.state == TEditState::Delete)
                db.Delete(id);
            else if (known)
                db.Update(*known, client);
            id = known ? known->id : db.Insert(client);
            if (change.uploadNeeded)
                db.StoreStamp("p", receipt.stamp);
        });
        changes += (change.state == TEditState::Delete ? u'-' : known ? u'*' : u'+') + receipt.id;
    });
    return id;
}

int TClientManagerProxy::UploadProfile(TProfile profile, const TCall &call)
{
    inTurn(call, [&](const TViewerManager &stored, QStringList &) {
        const QByteArray archive = WriteProfileArchive(profile);
        const TRemoteProfile remote = SendProfile(profile.outerName, archive, call);
        const int former = std::exchange(profile.id, remote.id);
        profile.stamp = remote.stamp;
        profile.notValid = false;
        storeProfile(stored, profile, archive);
        if (former == profile.id || !stored.profiles.contains(former))
            return;
        // The profile has changed its id, say from 1000 to 77: clients with 1000 get 77, the
        // others keep theirs. Row and routes share a commit, so no client is left with a profile
        // that is gone. The archive isn't removed, since under an unchanged outer name it is the
        // one just stored.
        QHash<QString, int> routes;
        for (const TClientViewer &client : stored.clients)
            routes.insert(client.serverId, client.profileId == former ? profile.id : client.profileId);
        write([&](TViewerDb &db) {
            db.DeleteProfileRow(former);
            db.RouteProfiles(routes);
        });
    });
    return profile.id;
}

void TClientManagerProxy::RenameProfile(int id, const QString &name)
{
    inTurn({}, [&](const TViewerManager &stored, QStringList &) {
        // Only the row changes. The archive keeps the former name until the next upload, and
        // LoadContents() puts the row's name over it.
        TProfile profile = stored.Profile(id);
        profile.innerName = name;
        if (profile.id != DefaultProfileId)
            write([&](TViewerDb &db) { db.StoreProfileRow(profile); });
    });
}

void TClientManagerProxy::DeleteProfile(int id, const TCall &call)
{
    inTurn(call, [&](const TViewerManager &stored, QStringList &) {
        const TProfile profile = stored.Profile(id);
        if (profile.id == DefaultProfileId)
            return;
        // Both requests come before any local change, so if either fails, row and archive stay.
        // The stamp stored is that of the last request made.
        QString stamp = WithdrawProfile(profile.outerName, call);
        if (const QStringList users = stored.ProfileClients(id); !users.isEmpty())
            stamp = SetProfileClients(stored.Profile(DefaultProfileId).outerName, users, call);
        forgetProfile(profile);
        write([&](TViewerDb &db) { db.StoreStamp("b", stamp); });
    });
}

} // namespace Clientcore

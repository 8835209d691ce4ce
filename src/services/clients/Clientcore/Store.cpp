#include "Clientcore/Store.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include <QFileInfo>

namespace Clientcore {

using platform::Query, platform::Transaction;

namespace {

const QByteArray ProtectedMark = "protected:";

// None: it was protected for another user or computer, as in a backup from there.
std::optional<QString> passwordOf(const QByteArray &stored)
{
    if (!stored.startsWith(ProtectedMark))
        return QString::fromUtf8(stored);
    const auto clear = platform::unprotect(QByteArray::fromBase64(stored.sliced(ProtectedMark.size())));
    return clear ? std::optional(QString::fromUtf8(*clear)) : std::nullopt;
}

QMap<int, TProfile> LoadBrandingProfiles(Transaction &transaction)
{
    QMap<int, TProfile> profiles;
    for (Query row(transaction, "SELECT ID, INNER_NAME, OUTER_NAME, STAMP, NOT_VALID, HEADER_MODE, HEADER_PATH, FOOTER_MODE, FOOTER_PATH FROM PROFILES"); row.next();) {
        const int id = row.integer(0);
        const bool missing = id != DefaultProfileId && !QFileInfo::exists(ProfileFile(row.text(2)));
        profiles.insert(id, {.id = id, .innerName = row.text(1), .outerName = row.text(2), .stamp = row.text(3), .notValid = row.boolean(4) || missing,
                             .header = {.mode = row.integer(5), .path = row.text(6)}, .footer = {.mode = row.integer(7), .path = row.text(8)}});
    }
    return profiles;
}

} // namespace

const TClientViewer *TViewerManager::ClientById(int id) const
{
    const auto found = std::ranges::lower_bound(clients, id, {}, &TClientViewer::id);
    return found != clients.end() && found->id == id ? &*found : nullptr;
}

const TClientViewer *TViewerManager::ClientByServerId(const QString &serverId) const
{
    const auto found = std::ranges::find(clients, serverId, &TClientViewer::serverId);
    return found != clients.end() ? &*found : nullptr;
}

QStringList TViewerManager::ProfileClients(int profile) const
{
    QStringList ids;
    for (const TClientViewer &client : clients) {
        if (client.profileId == profile)
            ids += client.serverId;
    }
    return ids;
}

bool TViewerManager::HasProfileFault() const
{
    return std::ranges::any_of(profiles, &TProfile::notValid);
}

TViewerManager LoadClients(platform::Database &database, const QSet<int> &projects)
{
    Transaction transaction(database);
    TViewerManager all{.clients = {}, .profiles = LoadBrandingProfiles(transaction), .languages = {{DefaultLanguage, tr("User default")}}, .stamps = {}};
    for (Query row(transaction, "SELECT ID, SERVER_ID, NAME, LOGIN, PASSW, NOTES, STATE, STAMP, PROFILE_ID FROM CLIENTS ORDER BY ID"); row.next();) {
        const auto password = passwordOf(row.bytes(4));
        all.lacksPassword |= !password;
        all.clients.append({.id = row.integer(0), .serverId = row.text(1), .name = row.text(2), .login = row.text(3), .password = password.value_or(QString()),
                            .notes = row.text(5), .state = row.text(6), .stamp = password ? row.text(7) : QString(),
                            .profileId = all.profiles.contains(row.integer(8)) ? row.integer(8) : DefaultProfileId});
    }
    QHash<int, TClientViewer *> byId;
    for (TClientViewer &client : all.clients)
        byId.insert(client.id, &client);
    for (Query row(transaction, "SELECT CLIENT_ID, SITE_ID FROM CLIENT_SITES"); row.next();) {
        if (TClientViewer *client = byId.value(row.integer(0)); client && projects.contains(row.integer(1)))
            client->sites.insert(row.integer(1), {});
    }
    for (Query row(transaction, "SELECT CLIENT_ID, CLIENT_SITE_ID, SERVICE, STATUS, REPORTS FROM PROJECTS"); row.next();) {
        if (TClientViewer *client = byId.value(row.integer(0)); client && client->sites.contains(row.integer(1)))
            client->sites[row.integer(1)].SetAccess(row.text(2), {row.text(3), QString::fromUtf8(row.bytes(4))});
    }
    for (Query row(transaction, "SELECT NAME, STAMP FROM STAMPS"); row.next();)
        all.stamps.insert(row.text(0), row.text(1));
    for (Query row(transaction, "SELECT ID, NAME FROM LANGUAGES ORDER BY PLACE"); row.next();)
        all.languages.append({row.text(0), row.text(1)});
    transaction.commit();
    return all;
}

QString NormalizeStamp(const QString &stamp)
{
    return stamp.size() < 9 ? stamp : QString::asprintf("%08X", uint(stamp.toInt()));
}

int TViewerDb::Insert(const TClientViewer &client)
{
    const int id = m_transaction.execute("INSERT INTO CLIENTS (ID, SERVER_ID) VALUES (GEN_ID(GEN_CLIENTS_ID, 1), :SERVER) RETURNING ID",
                                         client.serverId).integer(0);
    Update({.id = id}, client);
    return id;
}

void TViewerDb::Update(const TClientViewer &stored, const TClientViewer &client)
{
    m_transaction.execute("UPDATE CLIENTS SET NAME = :NAME, LOGIN = :LOGIN, PASSW = :PASSW, NOTES = :NOTES, STATE = :STATE, STAMP = :STAMP,"
                          " PROFILE_ID = :PROFILE WHERE ID = :ID",
                          client.name, client.login, QByteArray(ProtectedMark + platform::protect(client.password.toUtf8()).toBase64()),
                          client.notes, client.state, client.stamp, client.profileId, stored.id);
    for (const auto &[project, site] : stored.sites.asKeyValueRange()) {
        if (!client.sites.contains(project))
            m_transaction.execute("DELETE FROM CLIENT_SITES WHERE CLIENT_ID = :CLIENT AND SITE_ID = :SITE", stored.id, project);
        if (client.sites.value(project) != site)
            m_transaction.execute("DELETE FROM PROJECTS WHERE CLIENT_ID = :CLIENT AND CLIENT_SITE_ID = :SITE", stored.id, project);
    }
    for (const auto &[project, site] : client.sites.asKeyValueRange()) {
        if (!stored.sites.contains(project))
            m_transaction.execute("INSERT INTO CLIENT_SITES (CLIENT_ID, SITE_ID, ID) VALUES (:CLIENT, :SITE, GEN_ID(GEN_SITES_ID, 1))",
                                  stored.id, project);
        if (stored.sites.value(project) == site)
            continue;
        for (const auto &[service, access] : site.All().asKeyValueRange()) {
            m_transaction.execute("INSERT INTO PROJECTS (CLIENT_ID, CLIENT_SITE_ID, SERVICE, STATUS, REPORTS)"
                                  " VALUES (:CLIENT, :SITE, :SERVICE, :STATUS, :REPORTS)",
                                  stored.id, project, service, access.status, access.reports.toUtf8());
        }
    }
}

void TViewerDb::Delete(int client)
{
    for (const char *sql : {"DELETE FROM CLIENTS WHERE ID = :ID", "DELETE FROM CLIENT_SITES WHERE CLIENT_ID = :ID", "DELETE FROM PROJECTS WHERE CLIENT_ID = :ID"})
        m_transaction.execute(sql, client);
}

void TViewerDb::StoreProfileRow(const TProfile &profile)
{
    m_transaction.execute("UPDATE OR INSERT INTO PROFILES (ID, INNER_NAME, OUTER_NAME, STAMP, HEADER_MODE, FOOTER_MODE, HEADER_PATH, FOOTER_PATH, NOT_VALID)"
                          " VALUES (:ID, :INNER_NAME, :OUTER_NAME, :STAMP, :HEADER_MODE, :FOOTER_MODE, :HEADER_PATH, :FOOTER_PATH, :NOT_VALID)",
                          profile.id, profile.innerName, profile.outerName, profile.stamp, profile.header.mode, profile.footer.mode,
                          profile.header.path, profile.footer.path, int(profile.notValid));
}

void TViewerDb::DeleteProfileRow(int profile)
{
    m_transaction.execute("UPDATE CLIENTS SET PROFILE_ID = 0 WHERE PROFILE_ID = :ID", profile);
    m_transaction.execute("DELETE FROM PROFILES WHERE ID = :ID", profile);
}

void TViewerDb::RouteProfiles(const QHash<QString, int> &profiles)
{
    m_transaction.execute("UPDATE CLIENTS SET PROFILE_ID = 0 WHERE PROFILE_ID <> 0");
    for (const auto &[client, profile] : profiles.asKeyValueRange())
        m_transaction.execute("UPDATE CLIENTS SET PROFILE_ID = :PROFILE WHERE SERVER_ID = :CLIENT", profile, client);
}

void TViewerDb::StoreStamp(const QString &key, const QString &stamp)
{
    m_transaction.execute("UPDATE OR INSERT INTO STAMPS (NAME, STAMP) VALUES (:NAME, :STAMP)", key, NormalizeStamp(stamp));
}

void TViewerDb::StoreLanguages(const TLanguages &languages)
{
    m_transaction.execute("DELETE FROM LANGUAGES");
    for (int place = 0; const auto &[id, name] : languages)
        m_transaction.execute("INSERT INTO LANGUAGES (PLACE, ID, NAME) VALUES (:PLACE, :ID, :NAME)", place++, id, name);
}

} // namespace Clientcore

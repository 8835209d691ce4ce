#pragma once
// The client database: read whole, and changed in transactions.
#include "Clientcore/Client.h"
#include "Clientcore/Profile.h"
#include "platform/database/Database.h"
#include <QSet>

namespace Clientcore {

using TLanguages = QList<std::pair<QString, QString>>; // ids and names

// All that was stored at one moment. It never changes, so any thread may hold it for as long as it likes.
struct TViewerManager
{
    QList<TClientViewer> clients;  // by ascending id; without the sites whose projects are gone
    QMap<int, TProfile> profiles;  // without their contents; the default one is always there
    TLanguages languages;          // of the Docviewer, "User default" first
    QMap<QString, QString> stamps;
    bool lacksPassword = false; // protected on another computer; the next synchronisation fetches it

    const TClientViewer *ClientById(int id) const;
    const TClientViewer *ClientByServerId(const QString &serverId) const;
    TProfile Profile(int id) const { return profiles.value(id, profiles[DefaultProfileId]); }
    QStringList ProfileClients(int profile) const; // server ids
    bool HasProfileFault() const;
};

TViewerManager LoadClients(platform::Database &database, const QSet<int> &projects);

// Nine and more characters are a number, which becomes eight hexadecimal digits.
QString NormalizeStamp(const QString &stamp);

// One transaction, of which nothing stays without Commit().
class TViewerDb
{
public:
    explicit TViewerDb(platform::Database &database) : m_transaction(database) {}
    void Commit() { m_transaction.commit(); }

    int Insert(const TClientViewer &client); // gives its id
    void Update(const TClientViewer &stored, const TClientViewer &client);
    void Delete(int client);

    void StoreProfileRow(const TProfile &profile);
    void DeleteProfileRow(int profile); // its clients get the default one
    void RouteProfiles(const QHash<QString, int> &profiles); // by the clients' server ids; all others get the default one

    void StoreStamp(const QString &key, const QString &stamp);
    void StoreLanguages(const TLanguages &languages);

private:
    platform::Transaction m_transaction;
};

} // namespace Clientcore

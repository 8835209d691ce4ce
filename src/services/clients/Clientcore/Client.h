#pragma once
// A client account: a plain value. Editors change a copy.
#include <QMap>
#include <QStringList>

namespace Clientcore {

inline const QString Active = "active", Inactive = "inactive";

// The keys of the services that a client can be given: names of plug-ins.
inline const QStringList Services{"Dezari", "Monitoring", "Pomvia", "Radovoz", "Submission", "Zarazi"};
QString ServiceCaption(const QString &service); // the tool's, or the key where that isn't installed

struct TServiceAccess
{
    QString status = Inactive;
    QString reports{};       // "{V002},{V003}"; "offline" for a tool whose reports are published one by one
    bool allReports = false; // for the report of changes; neither stored nor sent

    bool operator==(const TServiceAccess &other) const { return status == other.status && reports == other.reports; }
};

// What a client may see of one project.
class TSitesClient
{
public:
    TServiceAccess Access(const QString &service) const { return m_services.value(service); }
    void SetAccess(const QString &service, const TServiceAccess &access);
    bool IsServiceActive(const QString &service) const { return Access(service).status == Active; }
    bool HasActiveService() const;
    const QMap<QString, TServiceAccess> &All() const { return m_services; } // but the inactive ones

    bool operator==(const TSitesClient &) const = default;

private:
    QMap<QString, TServiceAccess> m_services;
};

struct TClientViewer
{
    int id = 0;         // 0 until it is stored
    QString serverId{}; // empty until the service has made the account
    QString name{}, login{}, password{}, notes{};
    QString state = Active;
    QString stamp{}; // empty: the next synchronisation fetches the account again
    int profileId = 0;
    QMap<int, TSitesClient> sites{}; // by local project id

    bool IsActive() const { return state == Active; }
    bool HasPermission(int project, const QString &service) const { return IsActive() && sites.value(project).IsServiceActive(service); }
    bool operator==(const TClientViewer &) const = default;
};

// `current` with what has been changed from `before` to `edited`: a synchronisation may have come while the editor was open.
TClientViewer WithChanges(TClientViewer current, const TClientViewer &before, const TClientViewer &edited);

} // namespace Clientcore

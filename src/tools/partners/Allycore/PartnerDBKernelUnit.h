#pragma once
// Projects, settings, engines, user agents, and the sites of a project. Any thread; each routine is one transaction, and its
// failure an exception (Database.h). A project id is the tool's own; a domain is what NormalizeUrl(url, true) gives.
#include <QDateTime>
#include <QStringList>

namespace Allycore {

// ---- projects

int GetProjectID(const QString &projectUrl); // 0: unknown
// Finds it by the host's id, which survives a change of address; else by the address, if no other project of the host has taken that row.
int FindProject(int globalId, const QString &projectUrl);
bool AddProject(int globalId, const QString &projectUrl); // true when it is new; else id and address are brought up to date
int OpenProject(int globalId, const QString &projectUrl); // the same, and gives its id
void DeleteProject(int globalId);                         // with the sites that no other project has
int GetProjectGlobalId(int projectId);
QString GetProjectUrl(int projectId);

void SetActiveFilter(int projectId, const QString &name);
QString GetActiveFilter(int projectId);
void SetActiveProfile(int projectId, const QString &name);
QString GetActiveProfile(int projectId);
void SetScanningDate(int projectId);
QDateTime GetScanningDate(int projectId); // invalid: never

// ---- the window's settings

QString GetParameter(const QString &key);
void SetParameter(const QString &key, const QString &value);

// ---- engines

// The knowledge base's lists of engines, and kinds of queries.
enum TToolId { tiLinks = -1658, tiKeywords = -1659, tiSearch = -1661, tiIndexed = -1662, tiSiteDetails = -1663, tiAgreementIndex = -1665 };

void CheckSEList();      // adds to SE what tiSearch offers
void CheckSeIndexList(); // and to INDEXSE what tiAgreementIndex does
QString GetSeName(int engineId); // empty when unknown
bool CanAsk(int engineId, int toolId, int mode); // what has no rules isn't asked, offered or shown

// ---- user agents

struct TUserAgent
{
    int Id = 0; // 0: that of the connection settings, GetDefaultUserAgent()
    QString Name{}, PrettyName{};
    bool UserCreated = false;
};
QList<TUserAgent> GetUserAgents(); // by id
void AddUserAgent(int id, const QString &name, const QString &prettyName);
void UpdateUserAgent(int id, const QString &name, const QString &prettyName);
void DelUserAgent(int id);
int GetAgentIdByName(const QString &name); // 0 when there is none

// ---- sites

enum TSiteStatus { ssNotReviewed, ssPersonal, ssAutomatic, ssTrash, ssPartner, ssPostponed };

// What every list knows of a site; the rows of the lists derive from it.
struct TSiteRow
{
    int SiteId = 0;
    QString Domain{};
    int Status = ssNotReviewed;
    QString Notes{};
};

// Takes any address of the site, and gives the site's id.
int AddSite(int projectId, const QString &url, int status, bool manually, bool updateStatus);
void DeleteSite(int projectId, int siteId);
void SetSiteStatus(int projectId, const QString &domain, int status);
void SetSiteNotes(int projectId, const QString &domain, const QString &notes);
void ChangeStatus(const QStringList &domains, int status, int projectId); // ends their being active partners
int GetSiteStatus(int projectId, const QString &domain);                  // -1: the project doesn't have it
int GetSiteId(const QString &domain);                                     // throws when there is none
QString GetSiteDomainById(int siteId);
QHash<int, QString> GetSiteNotes(int projectId, int status);              // of all sites with that status, by their ids

} // namespace Allycore

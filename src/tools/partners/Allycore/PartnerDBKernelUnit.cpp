/*
 * Keeps projects, settings, engines, user agents and sites in the database. A SITE row is shared
 * by projects, while PROJECT_SITE holds what one project thinks of it, such as status and notes; a
 * site that no project names any more is deleted. Projects have an ID of their own here besides
 * the GLOBAL_ID by which the host knows them, and most functions want the former, which
 * OpenProject gives. Lookups that find nothing answer with 0, -1 or an empty value, but GetSiteId
 * and the setters of a site's standing throw.
 */
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/Database.h"
#include "Allycore/KernelMail.h"
#include "Allycore/KernelPartners.h"
#include "Allycore/PartnerToolsUnit.h"
#include "JXSEJobCmn/KBWork.h"
#include "platform/objects/Text.h"

using JXSEJobCmn::TJXSEKBWork;

namespace Allycore {

// ---- projects

static QVariant projectValue(int projectId, const QString &column)
{
    // A column can't be bound as a parameter, so its name goes into the statement as it is;
    // callers pass fixed names.
    return SelectValue("SELECT " + column + " FROM PROJECT WHERE ID = :ID", {{"ID", projectId}});
}

static void setProjectValue(int projectId, const QString &column, const QVariant &value)
{
    ExecSql("UPDATE PROJECT SET " + column + " = :V WHERE ID = :ID", {{"V", value}, {"ID", projectId}});
}

int GetProjectID(const QString &projectUrl)
{
    // Several projects may have the same address; the one with the lowest ID is taken.
    return SelectValue("SELECT ID FROM PROJECT WHERE URL = :URL ORDER BY ID", {{"URL", projectUrl}}).toInt();
}

// Finds the row of a host project, or one that it can take over. Without a global id the address
// alone decides.
int FindProject(int globalId, const QString &projectUrl)
{
    if (globalId == 0)
        return GetProjectID(projectUrl);
    if (const int id = SelectValue("SELECT ID FROM PROJECT WHERE GLOBAL_ID = :ID", {{"ID", globalId}}).toInt())
        return id;
    // A row with the same address counts only if the host has no project for its stored global id.
    // A row that belongs to another present project is passed over, so two projects with one
    // address stay apart.
    for (const int id : SelectIds("SELECT ID FROM PROJECT WHERE URL = :URL ORDER BY ID", {{"URL", projectUrl}})) {
        if (!HostHasProject(GetProjectGlobalId(id)))
            return id;
    }
    return 0;
}

// Makes the row of a project, or brings its global id and address up to date. Gives true only for
// a new row, as id keeps the 0 of the search even after the insertion.
bool AddProject(int globalId, const QString &projectUrl)
{
    const int id = FindProject(globalId, projectUrl);
    // Read before the update, which overwrites it; the warning below needs both addresses.
    const QString former = GetProjectUrl(id);
    if (id == 0)
        SetBackupChecked(InsertRow("INSERT INTO PROJECT (GLOBAL_ID, URL) VALUES (:G, :URL) RETURNING ID", {{"G", globalId}, {"URL", projectUrl}}));
    else if (GetProjectGlobalId(id) != globalId || former != projectUrl) // else a window or a task would wait for searches that write
        ExecSql("UPDATE PROJECT SET GLOBAL_ID = :G, URL = :URL WHERE ID = :ID", {{"G", globalId}, {"URL", projectUrl}, {"ID", id}});
    // Compared in normalized form, so that two spellings of one site don't count as a move.
    const QString from = NormalizeUrl(former, true), to = NormalizeUrl(projectUrl, true);
    if (from != to && PartnerIs(id)) {
        LogWarning(tr("The site has moved from %1 to %2. Agreements on any page of your site now want links to the new address: please ask your "
                      "partners to change theirs.").arg(from, to), globalId);
    }
    return id == 0;
}

int OpenProject(int globalId, const QString &projectUrl)
{
    // Held until the return, so that both calls run while it is open. The second search is needed
    // because AddProject tells only whether the row is new.
    const auto connection = OpenConnection();
    AddProject(globalId, projectUrl);
    return FindProject(globalId, projectUrl);
}

void DeleteProject(int globalId)
{
    Write([&] {
        // Sites are looked through only if a project was deleted. One that another project still
        // names in PROJECT_SITE stays.
        if (ExecSql("DELETE FROM PROJECT WHERE GLOBAL_ID = :ID", {{"ID", globalId}}))
            ExecSql("DELETE FROM SITE WHERE NOT EXISTS (SELECT 1 FROM PROJECT_SITE WHERE ID_SITE = SITE.ID)");
    });
}

int GetProjectGlobalId(int projectId)
{
    return projectValue(projectId, "GLOBAL_ID").toInt();
}

QString GetProjectUrl(int projectId)
{
    return projectValue(projectId, "URL").toString();
}

void SetActiveFilter(int projectId, const QString &name)
{
    setProjectValue(projectId, "ACTIVE_FILTER", name);
}

QString GetActiveFilter(int projectId)
{
    return projectValue(projectId, "ACTIVE_FILTER").toString();
}

void SetActiveProfile(int projectId, const QString &name)
{
    setProjectValue(projectId, "ACTIVE_PROFILE", name);
}

QString GetActiveProfile(int projectId)
{
    return projectValue(projectId, "ACTIVE_PROFILE").toString();
}

void SetScanningDate(int projectId)
{
    setProjectValue(projectId, "LAST_SCAN", QDateTime::currentDateTime());
}

QDateTime GetScanningDate(int projectId)
{
    return projectValue(projectId, "LAST_SCAN").toDateTime();
}

// ---- settings

QString GetParameter(const QString &key)
{
    // A missing parameter reads as empty text, the same as one stored empty.
    return SelectValue("SELECT DETAILS FROM CONFIGURE WHERE PARAM = :P", {{"P", key}}).toString();
}

void SetParameter(const QString &key, const QString &value)
{
    // Without a MATCHING clause the primary key decides whether a row is changed or added, so a
    // key that is there gets the new text.
    ExecSql("UPDATE OR INSERT INTO CONFIGURE (PARAM, DETAILS) VALUES (:P, :V)", {{"P", key}, {"V", value}});
}

// ---- engines

// What the knowledge base lacks for a while keeps its place in profiles and agreements, and what it has found.
static void followKnowledgeBase(const QString &table, int toolId)
{
    // Asked before the Write begins, so the knowledge base isn't read within it.
    const QList<int> offered = TJXSEKBWork().GetSEIdsForPlugin(toolId);
    Write([&] {
        const QList<int> stored = SelectIds("SELECT ID FROM " + table);
        Query insert = Prepare("INSERT INTO " + table + " (ID) VALUES (:ID)");
        // Only adds: with 3, 5 and 8 offered and 3 and 9 stored, 5 and 8 are inserted and 9 stays.
        for (const int id : offered) {
            if (!stored.contains(id))
                insert.bind(0, id).execute();
        }
    });
}

// Search engines and those for the index of agreements have a table each, filled from what the
// knowledge base offers for the tool.
void CheckSEList()
{
    followKnowledgeBase("SE", tiSearch);
}

void CheckSeIndexList()
{
    followKnowledgeBase("INDEXSE", tiAgreementIndex);
}

QString GetSeName(int engineId)
{
    // An engine that the knowledge base doesn't know gets an empty name.
    return TJXSEKBWork().GetDescriptionsForSEId(engineId).value_or(JXSEJobCmn::TSEInfo()).Name;
}

bool CanAsk(int engineId, int toolId, int mode)
{
    // An engine can be asked if there are rules for this very tool and mode; being stored in a
    // table isn't enough.
    return TJXSEKBWork().GetRules(engineId, toolId, mode).has_value();
}

// ---- user agents

QList<TUserAgent> GetUserAgents()
{
    QList<TUserAgent> agents;
    Select("SELECT ID, NAME, PRETTY_NAME, USER_CREATED FROM AGENT ORDER BY ID", {},
        [&](const Query &row) { agents += TUserAgent{row.integer(0), row.text(1), row.text(2), row.boolean(3)}; });
    return agents;
}

void AddUserAgent(int id, const QString &name, const QString &prettyName)
{
    // The caller chooses the id. The mark USER_CREATED is set here and left alone by
    // UpdateUserAgent.
    ExecSql("INSERT INTO AGENT (ID, NAME, PRETTY_NAME, USER_CREATED) VALUES (:ID, :N, :P, 1)", {{"ID", id}, {"N", name}, {"P", prettyName}});
}

void UpdateUserAgent(int id, const QString &name, const QString &prettyName)
{
    ExecSql("UPDATE AGENT SET NAME = :N, PRETTY_NAME = :P WHERE ID = :ID", {{"ID", id}, {"N", name}, {"P", prettyName}});
}

void DelUserAgent(int id)
{
    ExecSql("DELETE FROM AGENT WHERE ID = :ID", {{"ID", id}});
}

// Gives 0 for an empty or unknown name. Case doesn't matter, and of equal names the lowest ID
// wins, as the list is ordered by it.
int GetAgentIdByName(const QString &name)
{
    if (name.isEmpty())
        return 0;
    for (const TUserAgent &agent : GetUserAgents()) {
        if (agent.Name.compare(name, Qt::CaseInsensitive) == 0)
            return agent.Id;
    }
    return 0;
}

// ---- sites

static int findSite(const QString &domain)
{
    // The domain has to be written as AddSite stored it, that is normalized; nothing is adapted
    // here.
    return SelectValue("SELECT ID FROM SITE WHERE SITE_DOMAIN = :D", {{"D", domain}}).toInt();
}

// Changes one or more columns of the project's row for each domain. The assignment is SQL with :V
// in it for the value. A domain that the project doesn't have ends the run with an exception, and
// those after it aren't reached.
static void setStanding(int projectId, const QStringList &domains, const QString &assignment, const QVariant &value)
{
    Write([&] {
        Query update = Prepare("UPDATE PROJECT_SITE SET " + assignment + " WHERE ID_PROJECT = :P AND ID_SITE = (SELECT ID FROM SITE WHERE SITE_DOMAIN = :D)");
        for (const QString &domain : domains) {
            update.bind("V", value).bind("P", projectId).bind("D", domain).execute();
            if (update.affected() == 0)
                throw Exception(tr("The project has no site %1.").arg(domain));
        }
    });
}

int GetSiteId(const QString &domain)
{
    const int id = findSite(domain);
    if (id == 0)
        throw Exception(tr("No site with domain %1").arg(domain));
    return id;
}

// Adds a site to the project, making the shared SITE row if needed, and gives its ID. An address
// that normalizes to nothing throws before anything is written.
int AddSite(int projectId, const QString &url, int status, bool manually, bool updateStatus)
{
    const QString domain = NormalizeUrl(url, true);
    if (domain.isEmpty())
        throw Exception(tr("\"%1\" is not the address of a site.").arg(url));
    int id = 0;
    Write([&] {
        id = findSite(domain);
        // The mark for a site added by hand is only ever set here: a later automatic find doesn't
        // clear it.
        if (id == 0)
            id = InsertRow("INSERT INTO SITE (SITE_DOMAIN, ADD_MANUALLY) VALUES (:D, :M) RETURNING ID", {{"D", domain}, {"M", manually}});
        else if (manually)
            ExecSql("UPDATE SITE SET ADD_MANUALLY = 1 WHERE ID = :ID", {{"ID", id}});
        // A site that the project already has keeps its status unless updateStatus is set;
        // GetSiteStatus gives -1 for one that it doesn't have. The statement names only STATUS, so
        // notes of an existing row stay.
        if (updateStatus || GetSiteStatus(projectId, domain) < 0) {
            ExecSql("UPDATE OR INSERT INTO PROJECT_SITE (ID_PROJECT, ID_SITE, STATUS) VALUES (:P, :S, :STATUS)",
                {{"P", projectId}, {"S", id}, {"STATUS", status}});
        }
    });
    return id;
}

void DeleteSite(int projectId, int siteId)
{
    Write([&] {
        // The site itself may stay, for another project. The sum keeps the database from going through all rows of this one.
        for (const QString table : {"LETTER", "AGREEMENT", "PROJECT_SITE"})
            ExecSql("DELETE FROM " + table + " WHERE ID_PROJECT + 0 = :P AND ID_SITE = :S", {{"P", projectId}, {"S", siteId}});
        // Has to come after the loop: this project's own row in PROJECT_SITE would otherwise keep
        // the site.
        ExecSql("DELETE FROM SITE WHERE ID = :S AND NOT EXISTS (SELECT 1 FROM PROJECT_SITE WHERE ID_SITE = :S)", {{"S", siteId}});
    });
}

void SetSiteStatus(int projectId, const QString &domain, int status)
{
    setStanding(projectId, {domain}, "STATUS = :V", status);
}

void SetSiteNotes(int projectId, const QString &domain, const QString &notes)
{
    setStanding(projectId, {domain}, "NOTES = :V", notes);
}

// Unlike SetSiteStatus it also clears ACTIVE_PARTNER, and it takes many domains in one Write.
void ChangeStatus(const QStringList &domains, int status, int projectId)
{
    setStanding(projectId, domains, "STATUS = :V, ACTIVE_PARTNER = 0", status);
}

int GetSiteStatus(int projectId, const QString &domain)
{
    const QVariant status = SelectValue("SELECT STATUS FROM SITE JOIN PROJECT_SITE ON ID_SITE = ID WHERE SITE_DOMAIN = :D AND ID_PROJECT = :P",
        {{"D", domain}, {"P", projectId}});
    // -1 means that the project doesn't have the site, or has no status for it; this keeps 0 apart
    // as a status of its own.
    return status.isNull() ? -1 : status.toInt();
}

QString GetSiteDomainById(int siteId)
{
    return SelectValue("SELECT SITE_DOMAIN FROM SITE WHERE ID = :ID", {{"ID", siteId}}).toString();
}

// By ID of the site, and for one status at a time. Sites without notes are in it too, with empty
// text.
QHash<int, QString> GetSiteNotes(int projectId, int status)
{
    QHash<int, QString> notes;
    Select("SELECT ID_SITE, NOTES FROM PROJECT_SITE WHERE ID_PROJECT = :P AND STATUS = :S", {{"P", projectId}, {"S", status}},
        [&](const Query &row) { notes[row.integer(0)] = row.text(1); });
    return notes;
}

} // namespace Allycore

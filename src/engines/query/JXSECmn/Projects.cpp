#include "JXSECmn/Projects.h"
#include "JXSECmn/DeletedSites.h"
#include "JXSEJobCmn/KBWork.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"

namespace JXSECmn {
namespace {

// The column ID of the first row; 0: there is none.
int firstId(TFib &fib, const QString &sql, const auto &...values)
{
    fib.QueryBegin(sql, values...);
    const int id = fib.Next() ? fib.Field(u"ID"_qs).toInt() : 0;
    fib.QueryEnd();
    return id;
}

// Where a tool keeps the names of its projects ("Tool_address").
struct TNames
{
    QString alias, select, update;
};
const TNames positionNames{u"zarazi"_qs, u"SELECT ID, NAME FROM TAB_PROJECTS WHERE LOWER(NAME) = LOWER(:NAME)"_qs,
                           u"UPDATE TAB_PROJECTS SET NAME = :NAME WHERE ID = :ID"_qs};
const TNames sharedNames{u"SEDATA"_qs, u"SELECT P.ID, N.NAME FROM PROJECT P JOIN DESCRIPTION_NAME N ON N.ID = P.ID WHERE LOWER(N.NAME) = LOWER(:NAME)"_qs,
                         u"UPDATE DESCRIPTION_NAME SET NAME = :NAME WHERE ID = :ID"_qs};

// By its name, or by one in other capitals. Most servers have another site there, but such projects once shared their data: who has used them
// still does.
int findProject(TFib &fib, const TNames &names, const QString &name, const QString &tool, const QString &url)
{
    QMap<QString, int> found;
    for (fib.QueryBegin(names.select, name); fib.Next();)
        found[fib.Field(u"NAME"_qs).toString()] = fib.Field(u"ID"_qs).toInt();
    fib.QueryEnd();
    const QString prefix = name.first(name.size() - url.size());
    if (found.isEmpty()) {
        int moved = 0;
        FollowMovedSite(tool, url, [&](const QString &former) {
            moved = findProject(fib, names, prefix + NormalizeDomain(former), tool, NormalizeDomain(former));
            if (moved)
                execute(*ToolDatabase(names.alias), names.update, {{u"NAME"_qs, name}, {u"ID"_qs, moved}});
            return moved != 0;
        });
        return moved;
    }
    if (found.contains(name) || IsRemembered(tool, url))
        return found.value(name, found.first());
    const auto sites = core::SiteManager();
    for (const auto &site : sites ? sites->Projects() : QList<Ref<core::ISiteGeneric>>())
        found.remove(prefix + NormalizeDomain(site->GetUrl()));
    return found.isEmpty() ? 0 : found.first();
}

} // namespace

QString NormalizeDomain(const QString &url)
{
    const qsizetype scheme = url.indexOf(u"://");
    if (scheme < 0)
        return url;
    const qsizetype slash = url.indexOf(u'/', scheme + 3);
    const qsizetype end = slash < 0 ? url.size() : slash;
    return url.first(scheme + 3) + url.sliced(scheme + 3, end - scheme - 3).toLower() + url.sliced(end);
}

int CheckProject_new(TFib &fib, const QString &url, bool create)
{
    const TFibOpen open(fib);
    const QString name = NormalizeDomain(url).left(256);
    int id = findProject(fib, positionNames, name, u"Zarazi"_qs, name);
    if (id || !create)
        return id;
    id = firstId(fib, u"SELECT GEN_ID(GEN_PROJECT, 1) AS ID FROM RDB$DATABASE"_qs);
    fib.QueryExec(u"INSERT INTO TAB_PROJECTS (ID, NAME) VALUES (:ID, :NAME)"_qs, id, name);
    fib.CommitNow();
    return id;
}

int CheckProject_new(const QString &alias, const QString &url, bool create)
{
    TFib fib(alias);
    return CheckProject_new(fib, url, create);
}

int CheckProject(const QString &name)
{
    static std::mutex adding; // a window, its task and the dashboard may meet a new site together
    const std::lock_guard lock(adding);
    TFib fib(u"SEDATA"_qs);
    return doCheckProject(fib, name, true);
}

int doCheckProject(TFib &fib, const QString &given, bool create)
{
    const bool own = !fib.IsOpen();
    const TFibOpen open(fib);
    const QString name = NormalizeDomain(given).left(252);
    int id = findProject(fib, sharedNames, name, name.section(u'_', 0, 0), name.section(u'_', 1));
    if (id || !create)
        return id;
    id = firstId(fib, u"SELECT GEN_ID(DESCRIPTION_GEN, 1) AS ID FROM RDB$DATABASE"_qs);
    fib.QueryExec(u"INSERT INTO DESCRIPTION (ID) VALUES (:ID)"_qs, id);
    fib.QueryExec(u"INSERT INTO DESCRIPTION_NAME (ID, NAME) VALUES (:ID, :NAME)"_qs, id, name);
    fib.QueryExec(u"INSERT INTO PROJECT (ID) VALUES (:ID)"_qs, id);
    if (own)
        fib.Commit();
    return id;
}

QString ReadDataStoreStr(const QString &name)
{
    TFib fib(u"SEDATA"_qs);
    const TFibOpen open(fib);
    fib.QueryBegin(u"SELECT DATATEXT FROM DATASTORE WHERE NAME = :NAME"_qs, name);
    return fib.Next() ? fib.Field(u"DATATEXT"_qs).toString() : QString();
}

void WriteDataStoreStr(const QString &name, const QString &text)
{
    execute(*ToolDatabase(u"SEDATA"_qs), u"UPDATE OR INSERT INTO DATASTORE (NAME, DATATEXT) VALUES (:NAME, :DATATEXT)"_qs,
        {{u"NAME"_qs, name}, {u"DATATEXT"_qs, text}});
}

QString GetKBValue(const QString &name)
{
    return JXSEJobCmn::TJXSEKBWork().GetVarValue(name);
}

bool CheckSEDataDBRevision(int revision)
{
    return GetKBValue(u"DBRevision"_qs).toInt() >= revision;
}

} // namespace JXSECmn

#pragma once
// What the query tools keep in "SEDATA" besides results: phrases, profiles as texts, addresses and texts by number, variables.
//
// Each routine opens the cursor, so it works alone and inside a caller's transaction. Those that save ask for the commit; what the
// others add (groups, packed texts, a new project) lasts only when the caller commits. A stopped cursor gives what it has so far.
#include "JXSECmn/Engines.h"
#include "JXSECmn/Fib.h"
#include "JXSECmn/ReportStore.h"

namespace JXSECmn {

int db_GetGenValue(TFib &fib, const QString &generator, int step = 1);
int db_SetCache(TFib &fib, const QList<int> &ids); // a new group in CACHEID, to join with; 0 without ids

// Ids that name nothing are left out.
QMap<int, QString> db_GetUrls(TFib &fib, const QList<int> &ids);
QMap<int, QString> db_GetSites(TFib &fib, const QList<int> &ids);
QMap<int, QString> db_GetPackText(TFib &fib, const QList<int> &ids);
inline QString db_GetPackText(TFib &fib, int id) { return db_GetPackText(fib, QList{id}).value(id); }
int db_AddPackText(TFib &fib, const QString &text); // the same text has one id; 0 for none

QString db_GetDataStore(TFib &fib, const QString &name);
void db_SetDataStore(TFib &fib, const QString &name, const QString &text);
QString db_GetVarValue(TFib &fib, const QString &name);
void db_SetVarValue(TFib &fib, const QString &name, const QString &text);
QStringList db_GetVarList(TFib &fib, const QString &name);
void db_SetVarList(TFib &fib, const QString &name, const QStringList &lines);
Ref<zqDataStore::IIdStore> db_GetVarIdStore(TFib &fib, const QString &name); // empty when there is none
void db_SetVarIdStore(TFib &fib, const QString &name, const Ref<zqDataStore::IIdStore> &value);
int db_GetActiveZaraziReport(TFib &fib);

int db_GetProjectId(TFib &fib, const QString &pluginName, const QString &projectUrl); // adds a new one
int db_GetProjectId(TFib &fib, const ReportStore &store);                             // and keeps it as ProjectLocalId

struct TDescription // of a project, phrase, profile or report
{
    int Id = 0;
    QString Name{}, Hint{}, Description{};
    int Image = -1; // its mark
    int Color = -1; // see GetColorIndex()
    QByteArray Picture{};
    bool Checked = false;
    enum TState { Stored, New, Changed, Deleted } State = Stored; // for db_SavePhrase()

    int SortKey() const; // pictures first, then colours, then those without a mark
    bool operator==(const TDescription &) const = default;
};
using TDescriptions = QList<TDescription>;

TDescriptions db_LoadDescription(TFib &fib, int group);               // by id
TDescriptions db_SelectDescription(TFib &fib, const QList<int> &ids); // the same, but only what users may see
TDescriptions db_LoadPhrases(TFib &fib, const ReportStore &store, int phraseType);
// On an open cursor. The first drops from the group what is no phrase of that project and type. The second gives them by id, and adds
// the pictures of their marks to the list, in the order in which marks are sorted.
void CheckDescriptionsIds(TFib &fib, int group, int project, int phraseType);
QList<TJXSEDescription> GetDescriptionsForCacheIdGroup(TFib &fib, int group, QList<QIcon> &images, QHash<int, int> *marks = nullptr);
// Writes what is new, changed or deleted; the list then holds what is stored. When it fails nothing has changed. False: nothing to do.
bool db_SavePhrase(TFib &fib, const ReportStore &store, int phraseType, TDescriptions &phrases);
TDescriptions db_GetReportsInfo(TFib &fib, const ReportStore &store); // the tool's reports in their order; Description is the file

// Profiles as lines of name=value. A report of a project has a group of them, one of which is active.
struct TProfileGroup
{
    int PluginCode = 0, ProjectLocalId = 0, ReportCode = 0;
    QString Name() const; // "Profile-1659_12_-10101"
};
TProfileGroup ProfileGroupOf(const ReportStore &store);

struct TTextProfile
{
    int Id = 0;
    QString Name{};
    QStringList Lines{};
    int Image = -1; // its mark
    bool operator==(const TTextProfile &) const = default;
};
QList<TTextProfile> db_GetProfiles(TFib &fib, const TProfileGroup &group);
std::optional<QStringList> db_ProfileLoad(TFib &fib, int profileId);
QStringList db_ProfileLoad(TFib &fib, const ReportStore &store); // its ProfileId, which has to exist; kept as its Profile
int db_ProfileSave(TFib &fib, const TProfileGroup &group, const QString &name, const QStringList &lines, int image = -1); // a new one
void db_ProfileSave(TFib &fib, int profileId, const QStringList &lines);
// The wanted one if it exists, else the active one, else the first; 0 without any.
int db_GetActiveProfile(TFib &fib, const TProfileGroup &group, int wantedId = 0);
void db_SetActiveProfile(TFib &fib, const ReportStore &store, int profileId, const QStringList &lines);

} // namespace JXSECmn

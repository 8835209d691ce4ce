#pragma once
// The projects database. Whoever changes folders or projects there does it through ChangeProjects(), so that everybody who shows
// them hears of it:
//
//     ChangeProjects(zqBase::pufSites, [&](platform::Transaction &transaction) {
//         platform::Query(transaction, "DELETE FROM SITES WHERE ID_SITE = :SITE").bind("SITE", site).execute();
//     });
//
// Main thread only, but for the history stamps.
#include "platform/database/Database.h"
#include "zqBase/uHandlesList.h"

namespace zqVaxoKrnl {

void OpenProjects(); // first of all; mends what is inconsistent
platform::Database &ProjectsDatabase();

void ChangeProjects(zqBase::TProjectsUpdateFlags what, const std::function<void(platform::Transaction &)> &work);

struct TFolder
{
    int id = 0;
    QString name;
    bool isMain = false;
};
QList<TFolder> ReadFolders(); // "Main" first
constexpr int MaxFolderName = 100, MaxSiteDescription = 255, MaxSiteUrl = 2000;

// For one project, of the settings that tools share.
QVariant ReadProjectValue(int project, const QString &name, const QVariant &missing = {}); // project 0: for all
void WriteProjectValue(int project, const QString &name, const QVariant &value);

// Guards the project's statistics. Protected for this user; an empty one is forgotten.
QString ProjectPassword(int project);
void SetProjectPassword(int project, const QString &password);

// When a synchronised table last changed here, and the service's stamp of it.
QDateTime GetHistoryDate(const QString &table);
QString GetHistoryStamp(const QString &table);
void SetHistoryStamp(const QString &table, const QVariant &stamp, platform::Transaction &transaction); // Null clears it

// The service's stamps of a project's data, in the service's scrambled form when there is a key.
enum StampKind { PageStamp = 1, GroupStamp = 2, TransactionStamp = 3, DeletedHere = 4 };
QString ReadStamp(int serverSite, StampKind kind, const QByteArray &key = {});
void WriteStamp(int serverSite, StampKind kind, const QString &value, const QByteArray &key = {});
void DeleteStamps(StampKind kind);

} // namespace zqVaxoKrnl

/*
 * Gives access to the projects database and to what is kept for a project beside it. Changes of
 * folders and sites run as work inside ChangeProjects(), which afterwards tells the event channel
 * and the registered windows; the reads here open read transactions of their own. Project values
 * go through the shared storage, passwords into the registry in protected form, and stamps into a
 * table by site and kind.
 */
#include "zqVaxoKrnl/projects/Resources.h"
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "core/StoredSettings.h"
#include "framework/contracts/HostMessages.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/uTools.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqVaxoUtils/uStorage.h"

namespace zqVaxoKrnl {

using platform::Query, platform::Transaction;

void OpenProjects()
{
    const platform::Database found = platform::openDatabase("zqVaxoKrnl.dll"); // while it is open, opening it again takes no time
    core::Storage()->Configure(found.file());
    platform::execute(ProjectsDatabase(), "EXECUTE PROCEDURE CHECK_N_REPAIR");
}

platform::Database &ProjectsDatabase()
{
    return *core::projectsDatabase();
}

void ChangeProjects(zqBase::TProjectsUpdateFlags what, const std::function<void(Transaction &)> &work)
{
    Transaction transaction(ProjectsDatabase());
    transaction.run([&] { work(transaction); });
    // Comes after run(), so that listeners who read again find the finished change. The channel
    // gets 1 for pufFolders and 0 for other kinds, while the windows get the flag itself.
    core::EventManager()->Channel("projects::changed")->Post({}, what == zqBase::pufFolders ? 1 : 0);
    zqBase::ProjectsHandlesList().ForEach([what](platform::Handle window) { platform::postMessage(window, WM_PROJECTSCHANGED, what); });
}

QList<TFolder> ReadFolders()
{
    Transaction transaction(ProjectsDatabase(), Transaction::Read);
    QList<TFolder> folders;
    for (Query query(transaction, "SELECT ID_FOLDER, DESCRIPTION, FOLDERTYPE FROM FOLDERS ORDER BY ID_FOLDER"); query.next();)
        folders.append({query.integer(0), query.text(1), query.integer(2) == 1});
    // Main folders go first whatever their names. The sort is stable, so names that compare equal
    // keep their order by ID_FOLDER.
    std::ranges::stable_sort(folders, [](const TFolder &a, const TFolder &b) { // the database has "Ç" behind "Z"
        return a.isMain != b.isMain ? a.isMain : a.name.toCaseFolded().localeAwareCompare(b.name.toCaseFolded()) < 0;
    });
    return folders;
}

QVariant ReadProjectValue(int project, const QString &name, const QVariant &missing)
{
    return zqVaxoUtils::TZQStorage().ReadVariant(project, "KERNEL", name, missing);
}

void WriteProjectValue(int project, const QString &name, const QVariant &value)
{
    core::WriteGroups(project, {{"KERNEL", {{name, value}}}});
}

static QString passwordKey(int project)
{
    return QString("%1\\%2\\Core").arg(zqBase::RegProjectsKey()).arg(project);
}

QString ProjectPassword(int project)
{
    const QByteArray stored = platform::Registry::value(passwordKey(project), "Password1", QByteArray()).toByteArray();
    // A stored value that can't be unprotected gives an empty text, just like no password.
    return stored.isEmpty() ? QString() : QString::fromUtf8(platform::unprotect(stored).value_or(QByteArray()));
}

void SetProjectPassword(int project, const QString &password)
{
    if (password.isEmpty())
        platform::Registry::removeValue(passwordKey(project), "Password1");
    else
        platform::Registry::setValue(passwordKey(project), "Password1", platform::protect(password.toUtf8()));
}

static QVariant readHistory(const QString &table, int column)
{
    Transaction transaction(ProjectsDatabase(), Transaction::Read);
    Query query(transaction, "SELECT DATE_TIME, SRV_STAMP FROM GET_HIST(:TABLE_NAME)", table);
    // Without a row the null variant becomes an invalid date or an empty stamp in the two callers.
    return query.next() ? query.value(column) : QVariant();
}

QDateTime GetHistoryDate(const QString &table)
{
    return readHistory(table, 0).toDateTime();
}

QString GetHistoryStamp(const QString &table)
{
    return readHistory(table, 1).toString();
}

void SetHistoryStamp(const QString &table, const QVariant &stamp, Transaction &transaction)
{
    transaction.execute("EXECUTE PROCEDURE SET_HIST(:TABLE_NAME, :STAMP)", table, stamp);
}

QString ReadStamp(int serverSite, StampKind kind, const QByteArray &key)
{
    Transaction transaction(ProjectsDatabase(), Transaction::Read);
    Query query(transaction, "SELECT DATA FROM STAMPS WHERE SRV_ID_SITE = :SITE AND DTYPE = :KIND", serverSite, kind);
    if (!query.next())
        return {};
    // Undoes what WriteStamp() did, so both need the same key: the row doesn't tell whether its
    // data is encoded.
    return key.isEmpty() ? query.text(0) : QString::fromUtf8(zqUtils::XorDecode(key, query.bytes(0)));
}

void WriteStamp(int serverSite, StampKind kind, const QString &value, const QByteArray &key)
{
    const QString stored = key.isEmpty() ? value : QString::fromLatin1(zqUtils::XorEncode(key, value.toUtf8()));
    // With no MATCHING clause Firebird looks for the row to update by the table's primary key.
    platform::execute(ProjectsDatabase(), "UPDATE OR INSERT INTO STAMPS (SRV_ID_SITE, DTYPE, DATA) VALUES (:SITE, :KIND, :DATA)",
                      {{"SITE", serverSite}, {"KIND", int(kind)}, {"DATA", stored}});
}

void DeleteStamps(StampKind kind)
{
    // Goes by kind alone, so the stamps of all sites go.
    platform::execute(ProjectsDatabase(), "DELETE FROM STAMPS WHERE DTYPE = :KIND", {{"KIND", int(kind)}});
}

} // namespace zqVaxoKrnl

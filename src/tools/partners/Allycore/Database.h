#pragma once
// How every routine reaches the tool's database, from any thread. Failures are exceptions.
//
//     void DeleteNote(int project, int site)
//     {
//         Write([&] { // all or nothing; routines that are called in here join in
//             ExecSql("UPDATE PROJECT_SITE SET NOTES = NULL WHERE ID_PROJECT = :P AND ID_SITE = :S", {{"P", project}, {"S", site}});
//             Select("SELECT ID, URL FROM PROJECT", {}, [&](const Query &row) { … });
//         });
//     }
#include "platform/database/Database.h"

namespace Allycore {

using platform::Query;

// The one connection, which stays open while anybody holds it. Connecting is slow: windows and workers keep it.
std::shared_ptr<platform::Database> OpenConnection();

// One transaction, and one writer at a time: never wait for a user or a server in there. After a conflict with another process
// `work` runs again from its start.
void Write(const std::function<void()> &work);
void Read(const std::function<void()> &work); // several statements in one transaction, which is faster

// Outside Write() and Read() each of these has a transaction of its own. An invalid variant is NULL.
qint64 ExecSql(const QString &sql, const QVariantMap &parameters = {}); // how many rows it has changed
int InsertRow(const QString &sql, const QVariantMap &parameters);       // ends in "RETURNING ID"
void Select(const QString &sql, const QVariantMap &parameters, const std::function<void(const Query &row)> &each);
QVariant SelectValue(const QString &sql, const QVariantMap &parameters = {}); // isNull() without a row, and for NULL
QList<int> SelectIds(const QString &sql, const QVariantMap &parameters = {});
QStringList SelectTexts(const QString &sql, const QVariantMap &parameters = {});

Query Prepare(const QString &sql); // to be run many times; only inside Write() or Read()

// A longer text is an error: what comes from the web is cut to these.
constexpr int MaxAddress = 2048, MaxLine = 1000, MaxName = 150;

} // namespace Allycore

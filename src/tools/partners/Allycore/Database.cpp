/*
 * Runs the tool's SQL in transactions that are tracked for each thread. Write() and Read() open a
 * transaction and note it in a thread-local record, and the statement helpers go through one of
 * them, so they join what is already open on their thread or get a short transaction of their own.
 * Writers of this process queue at one mutex; readers don't.
 */
#include "Allycore/Database.h"
#include "JXSECmn/Fib.h"
#include <QScopedValueRollback>
#include <mutex>

using platform::Transaction;

namespace Allycore {
namespace {

struct Running
{
    Transaction *transaction = nullptr;
    bool writes = false;
};
thread_local Running running;

} // namespace

std::shared_ptr<platform::Database> OpenConnection()
{
    return JXSECmn::ToolDatabase("Allyscout");
}

void Write(const std::function<void()> &work)
{
    // A nested call joins the outer transaction and shares its outcome. It must also not reach the
    // mutex, which a thread can't lock twice.
    if (running.writes)
        return work();
    static std::mutex writer;
    const auto database = OpenConnection();
    const std::lock_guard lock(writer);
    Transaction transaction(*database);
    // Puts the earlier record back when the work ends, also by an exception, so no pointer to a
    // finished transaction stays behind.
    const QScopedValueRollback inside(running, Running{&transaction, true});
    transaction.run(work);
}

void Read(const std::function<void()> &work)
{
    // Either kind of transaction will do for reading; inside Write() the reader shares the
    // writer's.
    if (running.transaction)
        return work();
    const auto database = OpenConnection();
    Transaction transaction(*database, Transaction::Read);
    const QScopedValueRollback inside(running, Running{&transaction, false});
    work();
}

Query Prepare(const QString &sql)
{
    if (!running.transaction)
        throw Exception("A statement needs Read() or Write() around it: " + sql);
    return Query(*running.transaction, sql);
}

qint64 ExecSql(const QString &sql, const QVariantMap &parameters)
{
    qint64 changed = 0;
    Write([&] { changed = running.transaction->execute(sql, parameters).affected(); });
    return changed;
}

int InsertRow(const QString &sql, const QVariantMap &parameters)
{
    int id = 0;
    Write([&] { id = running.transaction->execute(sql, parameters).integer(0); });
    return id;
}

void Select(const QString &sql, const QVariantMap &parameters, const std::function<void(const Query &)> &each)
{
    Read([&] {
        for (Query query(*running.transaction, sql, parameters); query.next();)
            each(query);
    });
}

QVariant SelectValue(const QString &sql, const QVariantMap &parameters)
{
    QVariant value;
    Read([&] {
        // No row and a NULL both leave the variant invalid.
        if (Query query(*running.transaction, sql, parameters); query.next() && !query.isNull(0))
            value = query.value(0);
    });
    return value;
}

QList<int> SelectIds(const QString &sql, const QVariantMap &parameters)
{
    QList<int> ids;
    Select(sql, parameters, [&](const Query &row) { ids += row.integer(0); });
    return ids;
}

QStringList SelectTexts(const QString &sql, const QVariantMap &parameters)
{
    QStringList texts;
    Select(sql, parameters, [&](const Query &row) { texts += row.text(0); });
    return texts;
}

} // namespace Allycore

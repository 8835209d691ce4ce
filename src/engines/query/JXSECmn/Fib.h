#pragma once
// A cursor over one of the query tools' databases: "zarazi", "SEDATA" or "SEKB", in any letter case.
//
//     TFib fib("zarazi");
//     const TFibOpen open(fib);
//     for (fib.QueryBegin("SELECT DOC FROM TAB_PROFILES WHERE ID = :ID", id); fib.Next();)
//         read(fib.Field("DOC").toByteArray());
//
// One thread at a time; Terminate() from any.
#include "platform/database/Database.h"
#include "zqDataStore/uData.h"
#include <atomic>

namespace JXSECmn {

class TFib
{
public:
    explicit TFib(const QString &alias, std::function<bool()> ownerStopped = {}); // throws without the database's file
    ~TFib();
    TFib(const TFib &) = delete;
    TFib &operator=(const TFib &) = delete;

    // Counted. The first Open() clears the stop flag and begins a transaction; the last Close() ends it as asked for last, else
    // rolls it back.
    void Open();
    void Close();
    bool IsOpen() const { return m_opened > 0; }
    void Commit() { m_commit = true; }
    void Rollback() { m_commit = false; }
    void CommitNow(); // and goes on in a new transaction

    // Parameters are :name or ?name. With the values in their order a statement runs at once, and stays prepared while it is repeated.
    template<class... Values>
    void QueryBegin(const QString &sql, const Values &...values)
    {
        take(sql, values...);
        QueryBegin();
    }
    template<class... Values>
    void QueryExec(const QString &sql, const Values &...values)
    {
        take(sql, values...);
        QueryExec();
    }
    void SetSql(const QString &sql);
    void Prepare();
    template<class T>
    void Param(const QString &name, const T &value)
    {
        if (!CheckStop())
            prepared().bind(name, value);
    }
    void QueryBegin();
    bool Next(); // the first call gives the first row; false at the end and when stopped
    QVariant Field(const QString &name) const; // of the current row, or of the answer to QueryExec()
    void QueryEnd();
    void QueryExec(); // what gives no rows, or one of a procedure

    // Once stopped, also by the owner's thread, every call does nothing until the next first Open().
    void Terminate() { m_stopped = true; }
    bool CheckStop() const;

private:
    template<class... Values>
    void take(const QString &sql, const Values &...values)
    {
        if (m_sql != sql)
            SetSql(sql);
        if (!CheckStop())
            prepared().bindAll(values...);
    }
    platform::Query &prepared();

    const std::function<bool()> m_ownerStopped;
    std::shared_ptr<platform::Database> m_database;
    std::optional<platform::Transaction> m_transaction;
    std::optional<platform::Query> m_query;
    QString m_sql;
    int m_opened = 0;
    bool m_commit = false;
    std::atomic<bool> m_stopped = false;
};

// Opens it for a block; an exception in there rolls back.
class TFibOpen
{
public:
    explicit TFibOpen(TFib &fib) : m_fib(fib) { fib.Open(); }
    ~TFibOpen() noexcept(false);
    TFibOpen(const TFibOpen &) = delete;
    TFibOpen &operator=(const TFibOpen &) = delete;

private:
    TFib &m_fib;
    const int m_exceptions = std::uncaught_exceptions();
};

// The one that a report's data store carries as "fib".
std::shared_ptr<TFib> GetFib(const Ref<zqDataStore::IDataStore> &store);
void SetFib(const Ref<zqDataStore::IDataStore> &store, const std::shared_ptr<TFib> &fib);

// The connection that all users of the alias share while any of them lives.
std::shared_ptr<platform::Database> ToolDatabase(const QString &alias);

} // namespace JXSECmn

#pragma once
// Firebird databases, embedded.
//
//     Database database(file);
//     Transaction transaction(database);
//     for (Query page(transaction, "SELECT ID, URL FROM PAGES WHERE SITE = :SITE", site); page.next();)
//         list.append({page.integer(0), page.text(1)});
//     transaction.execute("UPDATE SITES SET PAGES = :COUNT WHERE ID = :SITE", list.size(), site);
//     transaction.commit();
//
// Threads may share a connection, not a transaction or query. One writing connection a file serves best.
#include "platform/objects/Exception.h"
#include <QDateTime>
#include <QString>
#include <QStringList>
#include <QVariant>
#include <functional>
#include <memory>

namespace platform {

class DatabaseError : public Exception
{
public:
    DatabaseError(const QString &text, int code, int sqlCode = 0); // 0: the one that goes with the code
    ~DatabaseError() override;
    int code() const { return m_code; } // the engine's number
    int sqlCode() const;                // the coarser one that SQL knows: -607 for a refused change of the schema
    bool isConflict() const;            // another transaction was in the way: roll back and try again
    bool isDamage() const;

private:
    int m_code, m_sqlCode;
};

class Database
{
public:
    Database();
    // Opens it. The parameters are those of a connection to a server ("server:/path"): user_name=…, password=…; and for much data
    // at once num_buffers=… (pages in memory) and forced_writes=0: all goes to the disk together with each commit, not page by
    // page. That survives a crash of the program, but a power failure in such a moment can damage the file.
    explicit Database(const QString &file, const QStringList &parameters = {});
    ~Database(); // rolls back what is still open
    Database(const Database &) = delete;
    Database &operator=(const Database &) = delete;
    void open(const QString &file, const QStringList &parameters = {});
    void close();
    bool isOpen() const;
    QString file() const;
    void executeScript(const QString &sql); // with SET TERM; each statement commits

    // The kernel may break off the write of a killed process every 4 KB: a longer page can end half old, half new. Indexes of
    // texts beyond 250 characters need one.
    enum PageSize { SafePage = 4096, LongPage = 16384 };
    // Nothing that exists is overwritten here.
    static void create(const QString &file, PageSize size = SafePage); // new and empty
    static void backup(const QString &file, const QString &archive);
    // RowsAlone is for a stranger's archive: its indexes, checks and shadows, which would run or write as the user, stay out.
    enum Contents { Whole, RowsAlone };
    static void restore(const QString &archive, const QString &file, Contents contents = Whole);
    static QStringList check(const QString &file, bool mend = false); // what is wrong with it

private:
    friend class Transaction;
    friend class Query;
    class Private;
    std::shared_ptr<Private> d;
};

class Query;

class Transaction
{
public:
    enum Mode {
        Write, // sees the data of its start; a row that somebody else has changed since then is a conflict
        Read   // sees what others commit meanwhile, and may stay open for long
    };
    explicit Transaction(Database &database, Mode mode = Write); // starts
    ~Transaction();                                              // rolls back what was not committed
    void start();                                                // again, after its end
    void run(const std::function<void()> &work);                 // starts it anew for this and commits; after a conflict once more
    // With the values in the order of the parameters. What RETURNING or a procedure gives is read from the result at once. The
    // statement stays prepared for the next time.
    template<class... Values>
    Query &execute(const QString &sql, const Values &...values);
    void commit();
    void rollback();
    void commitRetaining(); // commits and goes on; open queries stay
    bool isActive() const;
    Database &database() const;

private:
    friend class Database;
    friend class Query;
    class Private;
    Query &prepared(const QString &sql);
    std::shared_ptr<Private> d;
    class Prepared;
    std::unique_ptr<Prepared> m_prepared;
};

// Prepared once, run as often as wanted. Parameters are :name, found without regard to case; one name may stand several times.
// Columns and different parameters count from 0. Dates and times are stored as they read, without a zone.
class Query
{
public:
    Query(Transaction &transaction, const QString &sql);
    template<class... Values>
    Query(Transaction &transaction, const QString &sql, const Values &...values) : Query(transaction, sql) { bindAll(values...); }
    ~Query();
    Query(Query &&) noexcept;
    Query &operator=(Query &&) noexcept;

    // Numbers, texts, bytes (for text columns UTF-8), dates, times, variants; NULL for Null and an invalid variant.
    template<class T>
    Query &bind(int parameter, const T &value)
    {
        if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
            bindInteger(parameter, qint64(value));
        else if constexpr (std::is_floating_point_v<T>)
            bindReal(parameter, value);
        else if constexpr (std::is_convertible_v<T, QStringView>)
            bindText(parameter, value);
        else if constexpr (std::is_convertible_v<T, QByteArrayView>)
            bindBytes(parameter, value);
        else
            bindVariant(parameter, value);
        return *this;
    }
    template<class T>
    Query &bind(const QString &name, const T &value) { return bind(parameter(name), value); }
    Query &bindNull(int parameter);
    Query &bindAll(const QVariantMap &values);  // by name
    Query &bindAll(const QVariantList &values); // in their order
    template<class... Values>
    Query &bindAll(const Values &...values)
    {
        [[maybe_unused]] int parameter = 0;
        (bind(parameter++, values), ...);
        return *this;
    }

    void execute(); // what returns no rows, or one row of RETURNING or a procedure (then read it at once, without next())
    bool next();    // runs it on the first call
    void close();   // ends reading; the next next() starts anew
    qint64 affected() const;
    void insertRowOf(Query &other); // executes with its present row, all columns as they are stored; that row is used up

    int columnCount() const;
    QString columnName(int column) const;
    int column(const QString &name) const; // throws when there is none
    bool isNull(int column) const;
    int integer(int column) const { return int(large(column)); }
    qint64 large(int column) const; // 0 for NULL
    double real(int column) const;
    bool boolean(int column) const { return large(column) != 0; }
    QString text(int column) const;     // a blob's too
    QByteArray bytes(int column) const; // of texts and blobs, as stored
    QDateTime dateTime(int column) const;
    QVariant value(int column) const; // Null for NULL; int, qint64, double, QString, QByteArray, QDate, QTime, QDateTime, bool
    QVariant value(const QString &name) const { return value(column(name)); }

private:
    int parameter(const QString &name) const;
    void bindInteger(int parameter, qint64 value);
    void bindReal(int parameter, double value);
    void bindText(int parameter, QStringView value);
    void bindBytes(int parameter, QByteArrayView value);
    void bindVariant(int parameter, const QVariant &value);

    class Private;
    std::unique_ptr<Private> d;
};

template<class... Values>
Query &Transaction::execute(const QString &sql, const Values &...values)
{
    Query &query = prepared(sql).bindAll(values...);
    query.execute();
    return query;
}

// One statement in a transaction of its own; after a conflict it tries again.
void execute(Database &database, const QString &sql, const QVariantMap &parameters = {});

// The database that BIN/qdb.ini names for a module or a purpose: "zqVaxoKrnl.dll" (the projects), "SEKB", "journal" …
Database openDatabase(const QString &module);

// Called by Application before any thread starts: where the engine finds its settings and locks.
void prepareDatabaseEngine();

} // namespace platform

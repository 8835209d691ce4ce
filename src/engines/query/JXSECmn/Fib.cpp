/*
 * Gives the tools cursors over connections that are shared by alias. A TFib counts its openings,
 * and within the outermost one it holds one transaction and at most one statement, which is
 * prepared when first needed. Calls that touch the database ask CheckStop() first, so a stopped
 * cursor runs idle and its last Close() rolls back. TFibOpen pairs Open() with Close() and turns
 * an exception into a rollback.
 */
#include "JXSECmn/Fib.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include <QFileInfo>

namespace JXSECmn {
namespace {

void checkFile(const QString &alias)
{
    QString file = platform::IniFile(platform::programFile(u"BIN/qdb.ini"_qs)).value(alias, u"DBName"_qs);
    file = platform::programFile(file.replace(u"%COREPATH%"_qs, platform::programFolder(), Qt::CaseInsensitive));
    if (!QFileInfo::exists(file)) {
        throw Exception(tr("%1\r\nfile hasn't been found.\r\n\r\nPlease contact Sorvane support.")
                            .arg(file.isEmpty() ? alias.toUpper() : QFileInfo(file).fileName().toUpper()));
    }
}

// The statements that the tools keep name parameters in both ways; what stands in quotes is text.
QString withColons(QString sql)
{
    bool quoted = false;
    for (qsizetype i = 0; i + 1 < sql.size(); ++i) {
        // A doubled quote inside a text switches twice and so changes nothing. "A = ?ID AND B =
        // '?x'" becomes "A = :ID AND B = '?x'".
        if (sql[i] == u'\'')
            quoted = !quoted;
        else if (sql[i] == u'?' && !quoted && (sql[i + 1].isLetter() || sql[i + 1] == u'_'))
            sql[i] = u':';
    }
    return sql;
}

} // namespace

std::shared_ptr<platform::Database> ToolDatabase(const QString &alias)
{
    static std::mutex guard;
    static std::map<QString, std::weak_ptr<platform::Database>> opened;
    static bool cleared = false;
    // Held while opening too, so that two threads can't both open a connection for one alias. The
    // map holds weak pointers: the connection closes with its last user.
    const std::lock_guard lock(guard);
    std::weak_ptr<platform::Database> &known = opened[alias.toLower()];
    if (auto database = known.lock())
        return database;
    std::shared_ptr<platform::Database> database;
    try {
        database.reset(new platform::Database(platform::openDatabase(alias)));
    } catch (const platform::DatabaseError &) { // the file is there, or it is on a server
        throw;
    } catch (const Exception &) {
        // Returns quietly if the file exists, and then the first error is passed on.
        checkFile(alias); // tells users of a missing file
        throw;
    }
    // Done once a process. `known` is set after it, so if the procedure fails, the next call opens
    // the database and tries again.
    if (!cleared && alias.compare(u"SEDATA", Qt::CaseInsensitive) == 0) {
        execute(*database, u"EXECUTE PROCEDURE CLEARCACHE_PROC"_qs);
        cleared = true;
    }
    known = database;
    return database;
}

TFib::TFib(const QString &alias, std::function<bool()> ownerStopped)
    : m_ownerStopped(std::move(ownerStopped)), m_database(ToolDatabase(alias))
{
}

TFib::~TFib() = default;

void TFib::Open()
{
    if (m_opened == 0) {
        // Before the count is raised: if no transaction can be begun, the cursor still counts as
        // closed.
        m_transaction.emplace(*m_database);
        m_stopped = m_commit = false;
    }
    ++m_opened;
}

void TFib::Close()
{
    if (m_opened == 0 || --m_opened > 0)
        return;
    const bool commit = m_commit && !CheckStop();
    // The statement belongs to the transaction and must go before it. The guard below drops the
    // transaction even when the commit throws.
    m_query.reset();
    const auto end = qScopeGuard([&] { m_transaction.reset(); });
    if (commit)
        m_transaction->commit();
}

void TFib::CommitNow()
{
    if (CheckStop() || !m_transaction)
        return;
    // The next use prepares the statement again from m_sql; its values have to be bound anew.
    m_query.reset();
    m_transaction->commit();
    m_transaction->start();
}

void TFib::SetSql(const QString &sql)
{
    m_query.reset();
    m_sql = sql;
}

platform::Query &TFib::prepared()
{
    if (!m_transaction)
        throw Exception(tr("The database is not open."));
    if (!m_query)
        m_query.emplace(*m_transaction, withColons(m_sql));
    return *m_query;
}

void TFib::Prepare()
{
    if (!CheckStop())
        prepared();
}

void TFib::QueryBegin()
{
    // Just closes the former result; the statement runs at the first Next(), with the values bound
    // by then.
    if (!CheckStop())
        prepared().close();
}

bool TFib::Next()
{
    return !CheckStop() && prepared().next();
}

QVariant TFib::Field(const QString &name) const
{
    return m_query && !CheckStop() ? m_query->value(name) : QVariant();
}

void TFib::QueryEnd()
{
    if (m_query)
        m_query->close();
}

void TFib::QueryExec()
{
    if (!CheckStop())
        prepared().execute();
}

bool TFib::CheckStop() const
{
    return m_stopped || (m_ownerStopped && m_ownerStopped());
}

TFibOpen::~TFibOpen() noexcept(false)
{
    // Compared with the count at the start, so that a block run during the cleanup after another
    // exception can still commit: 1 then and 1 now is no new exception. The rollback also keeps
    // Close() from committing, and perhaps throwing, while an exception is under way.
    if (std::uncaught_exceptions() > m_exceptions)
        m_fib.Rollback();
    m_fib.Close();
}

std::shared_ptr<TFib> GetFib(const Ref<zqDataStore::IDataStore> &store)
{
    return store->GetObject<TFib>(u"fib"_qs);
}

void SetFib(const Ref<zqDataStore::IDataStore> &store, const std::shared_ptr<TFib> &fib)
{
    store->SetObject(u"fib"_qs, fib);
}

} // namespace JXSECmn

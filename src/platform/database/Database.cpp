/*
 * Wraps the Firebird client API: connections, transactions, and the creation, backup, restoring
 * and checking of files. Engine errors pass through Status::raise(), which makes DatabaseErrors
 * that tell conflicts and damage apart. Transactions share their connection's Private and enter
 * themselves there, so closing can roll them back. Connections opened with "linger" outlive
 * close() for some seconds, and open() may take them over. Writing transactions first make sure of
 * disk room; after a failed write the connection is dropped once its last transaction ends, and
 * the next start() attaches again. prepareDatabaseEngine() must run before the first use.
 */
#include "platform/database/Database.h"
#include "platform/database/Engine.h"
#include "platform/database/EngineLocks.h"
#include "platform/database/Sql.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/IniFile.h"
#include "platform/threads/Messages.h"
#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QThread>
#include <QTimer>
#include <QtEndian>
#include <cerrno>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

// Transaction::run() tries again after these, and only these.
bool isConflictCode(ISC_STATUS code)
{
    return code == isc_deadlock || code == isc_lock_conflict || code == isc_update_conflict || code == isc_lock_timeout;
}

bool isDamageCode(ISC_STATUS code)
{
    return code == isc_bad_db_format || code == isc_db_corrupt || code == isc_metadata_corrupt || code == isc_corrupt
        || code == isc_badpage || code == isc_bad_checksum || code == isc_page_type_err || code == isc_bug_check
        || code == isc_decrypt_error    // ours aren't encrypted
        || code == isc_bad_dpb_content; // the tables of the character sets can't be read
}

// Builds the tagged parameters for attaching and for services. The Status must outlive it, and
// data() points into the builder, so it is good only while the block lives and isn't changed. A
// copy would dispose of the builder twice.
class ParameterBlock
{
public:
    ParameterBlock(Status &status, unsigned kind)
        : m_status(status), m_builder(master()->getUtilInterface()->getXpbBuilder(&status, kind, nullptr, 0))
    {
    }
    ~ParameterBlock() { m_builder->dispose(); }
    ParameterBlock(const ParameterBlock &) = delete;
    void text(uchar tag, const QString &value) { m_builder->insertString(&m_status, tag, value.toUtf8().constData()); }
    void number(uchar tag, int value) { m_builder->insertInt(&m_status, tag, value); }
    void tag(uchar tag) { m_builder->insertTag(&m_status, tag); }
    unsigned size() const { return m_builder->getBufferLength(&m_status); }
    const uchar *data() const { return m_builder->getBuffer(&m_status); }

private:
    Status &m_status;
    fb::IXpbBuilder *m_builder;
};

// An engine that nobody holds for a minute is shut down for unloading. Ours stays loaded, and would refuse every connection then.
void holdEngine()
{
    Status status(QString{});
    // The reference got here is what holds the engine. letGo gives it back before the providers
    // shut down.
    fb::IPluginSet *engine = master()->getPluginManager()->getPlugins(&status, fb::IPluginManager::TYPE_PROVIDER, "Engine12", nullptr);
    const auto letGo = [](int, int, void *held) { // the program's end waits for this
        static_cast<fb::IPluginSet *>(held)->release();
        return 0;
    };
    ISC_STATUS_ARRAY ignored;
    fb_shutdown_callback(ignored, letGo, fb_shut_preproviders, engine);
    // A service's thread may outlive its work. The engine, loaded just now, would free its memory at the program's end without waiting.
    const auto shutDown = [] { fb_shutdown(0, fb_shutrsn_exit_called); };
    // Exit handlers run in reverse order, so this one comes before those registered while the
    // engine was loaded. quick_exit() has a list of its own, hence the second entry.
    std::atexit(shutDown);
    std::at_quick_exit(shutDown);
}

// The first call does the setup, and other threads wait for it; if it throws, the next call tries
// again. Leftovers of earlier processes are cleared before holdEngine() loads the engine.
// FIREBIRD_LOCK must be set by then.
fb::IProvider *provider()
{
    static fb::IProvider *const instance = [] {
        removeLeftLockFiles(qEnvironmentVariable("FIREBIRD_LOCK"));
        freeLocksOfKilledProcesses();
        holdEngine();
        return master()->getDispatcher();
    }();
    return instance;
}

// A server's name stands before a colon, as in "host:/data/x.qdb", where it is at 4. At position 1
// it would follow a single letter, as in "C:/x.qdb", and doesn't count.
bool isOnServer(const QString &file)
{
    const qsizetype colon = file.indexOf(u':');
    return colon > 1 && !file.startsWith(u'/');
}

// Turns "name=value" entries into engine parameters. Names it doesn't know, such as "linger", are
// skipped without an error.
void attachmentParameters(ParameterBlock &block, const QString &file, const QStringList &parameters)
{
    QString user = "SYSDBA";
    for (const QString &parameter : parameters) {
        // Everything after the first equals sign belongs to the value: "user_name=a=b" gives
        // "a=b".
        const QString value = parameter.section(u'=', 1).trimmed();
        const QString name = parameter.section(u'=', 0, 0).trimmed();
        if (name.compare(u"user_name", Qt::CaseInsensitive) == 0)
            user = value;
        else if (name.compare(u"password", Qt::CaseInsensitive) == 0 && isOnServer(file))
            block.text(isc_dpb_password, value);
        else if (name.compare(u"num_buffers", Qt::CaseInsensitive) == 0)
            block.number(isc_dpb_num_buffers, value.toInt());
        else if (name.compare(u"forced_writes", Qt::CaseInsensitive) == 0)
            block.number(isc_dpb_force_write, value.toInt());
    }
    // Added after the loop, so that it goes in once: the last name given, or else the default.
    block.text(isc_dpb_user_name, user);
    block.text(isc_dpb_lc_ctype, "UTF8");
    // Tells the engine that the file name is UTF-8, as attach() and the others pass it.
    block.tag(isc_dpb_utf8_filename);
    if (!isOnServer(file)) {
        block.text(isc_dpb_config, "Providers=Engine12\nDeadlockTimeout=1");
        block.number(isc_dpb_no_db_triggers, 1); // none of ours has such, and in a file from elsewhere they would run as the user
    }
}

// The absolute path is also the key under which a lingering connection is found again.
QString existing(const QString &file)
{
    const QString path = QFileInfo(file).absoluteFilePath();
    if (!QFileInfo::exists(path))
        throw Exception(tr("%1 is missing.").arg(path));
    return path;
}

// Keeps create(), backup() and restore() from overwriting anything. It is also why runService()
// may delete its target after an error: nothing was there before.
QString notYetThere(const QString &file)
{
    const QString path = QFileInfo(file).absoluteFilePath();
    if (QFileInfo::exists(path))
        throw Exception(tr("%1 exists already.").arg(path));
    return path;
}

// Runs one of the engine's services to its end. It leaves no unfinished file.
void runService(const QString &from, const QString &to, const std::function<void(ParameterBlock &)> &fill)
{
    // Any exception from here on removes the target. The guard is dismissed only when both
    // questions below have been answered to the end.
    auto removal = qScopeGuard([&] { QFile::remove(to); });
    Status status(from);
    ParameterBlock attach(status, fb::IXpbBuilder::SPB_ATTACH);
    attach.text(isc_spb_user_name, "SYSDBA");
    attach.text(isc_spb_config, "Providers=Engine12");
    fb::IService *service = provider()->attachServiceManager(&status, "service_mgr", attach.size(), attach.data());
    const auto release = qScopeGuard([&] { service->release(); });
    ParameterBlock start(status, fb::IXpbBuilder::SPB_START);
    fill(start);
    // Returns once the service has started; the work goes on beside us, so its end has to be
    // waited for.
    service->start(&status, start.size(), start.data());
    // What it prints ends before it does, and only a question after its end is sure to bring its error.
    for (const uchar wanted : {isc_info_svc_line, isc_info_svc_running}) {
        // An answer begins with its tag. Behind it a line has a two-byte length, and the running
        // state a number with its low byte first. Two zero bytes thus mean no more lines, or that
        // the service has ended.
        uchar answer[4096];
        do
            service->query(&status, 0, nullptr, 1, &wanted, sizeof answer, answer);
        while (answer[0] == wanted && (answer[1] || answer[2]));
    }
    removal.dismiss();
}

} // namespace

fb::IMaster *master()
{
    static fb::IMaster *const instance = fb::fb_get_master_interface();
    return instance;
}

// Makes one message and one code out of the engine's list of errors, and always throws.
void Status::raise()
{
    char buffer[4096];
    master()->getUtilInterface()->formatStatus(buffer, sizeof buffer, status);
    QString reason = QString::fromUtf8(buffer).replace("\n-", "; ");
    reason.replace(m_file, QFileInfo(m_file).fileName());
    // The first code is often a general one, so it is only the fallback. A failed read of the file
    // counts as damage.
    ISC_STATUS code = reason.contains("\"read\" operation") ? isc_db_corrupt : status->getErrors()[1];
    // Entries are a tag and a value, except isc_arg_cstring, which has a length and a pointer and
    // so takes three places. The last conflict or damage code in the list wins.
    for (const ISC_STATUS *item = status->getErrors(); *item != isc_arg_end; item += *item == isc_arg_cstring ? 3 : 2)
        if (*item == isc_arg_gds && (isConflictCode(item[1]) || isDamageCode(item[1])))
            code = item[1];
    // Only who passed the flag hears of the failed write. For transactions it is the connection's
    // diskFailed, which ended() and start() act on.
    if (hasFailedToWrite() && m_diskFailed)
        *m_diskFailed = true;
    const QString text = isDamageCode(code) ? tr("The database %1 is damaged: %2") : tr("Database %1: %2");
    throw DatabaseError(text.arg(m_file, reason), int(code), isc_sqlcode(status->getErrors()));
}

// Each rollback takes its transaction out of the set by ended(), so the loop asks for the first
// one anew instead of keeping an iterator.
void Database::Private::rollback()
{
    while (!transactions.empty())
        (*transactions.begin())->rollback();
}

// Needs nothing but the stored file and parameters, so start() can call it again after a failed
// write.
void Database::Private::attach()
{
    Status status(file);
    openedDatabase(); // that was another
    attachment = provider()->attachDatabase(&status, file.toUtf8().constData(), unsigned(parameters.size()), parameters.data());
    engineFile = openedDatabase();
    diskFailed = false;
}

void Database::Private::detach()
{
    if (!attachment)
        return;
    // The member is cleared first, so that it doesn't point to a closed attachment whichever way
    // this ends.
    fb::IAttachment *const closing = std::exchange(attachment, nullptr);
    try {
        Status status(file);
        closing->detach(&status); // releases it
    } catch (const DatabaseError &) {
        closing->release(); // the connection had broken
    }
}

// Transactions go first, since the attachment can't be detached properly under them. diskFailed is
// cleared at the end; otherwise isOpen() would still say yes and start() would attach again.
void Database::Private::close()
{
    rollback();
    detach();
    diskFailed = false;
    if (synced >= 0)
        ::close(std::exchange(synced, -1));
}

// Connections are closed and opened on any thread, so `kept` is touched only under this lock.
static std::mutex keptGuard;
static std::map<QString, std::weak_ptr<void>> kept; // by file; the event loop holds them

// Keeps one connection for a file at most. A second one, or one without an application whose event
// loop could hold it, is closed at once.
void Database::Private::keep(const std::shared_ptr<Private> &connection)
{
    connection->rollback();
    const std::lock_guard lock(keptGuard);
    if (!QCoreApplication::instance() || !kept[connection->file].expired())
        return connection->close();
    kept[connection->file] = connection;
    // The timer needs the main thread's event loop. Its empty function does its work by owning the
    // pointer: after five seconds it goes, and with it the connection, unless somebody has taken
    // that over.
    postMain([connection] { QTimer::singleShot(std::chrono::seconds(5), qApp, [connection] {}); });
}

// The entry is emptied in any case, so no two callers get the same connection. One with another
// purpose, or that no longer answers, is closed. An empty purpose matches no kept connection and
// so just clears the file.
std::shared_ptr<Database::Private> Database::Private::takeKept(const QString &file, const QString &purpose)
{
    const std::lock_guard lock(keptGuard);
    auto connection = std::static_pointer_cast<Private>(std::exchange(kept[file], {}).lock());
    if (connection && (connection->purpose != purpose || !connection->works())) {
        connection->close();
        connection.reset();
    }
    return connection;
}

bool Database::Private::works()
{
    if (!attachment)
        return false;
    try {
        Status status(file);
        attachment->ping(&status);
        return true;
    } catch (const DatabaseError &) {
        return false;
    }
}

// `synced` is open only with "forced_writes=0", when the engine leaves its pages to the system's
// cache. Syncing through this descriptor also covers what the engine wrote through its own.
void Database::Private::flush()
{
    if (synced >= 0)
        fdatasync(synced);
}

// Does nothing when the transaction has ended. If requireRoom() or the engine throws, the handle
// stays, and the caller can try again or roll back.
void Transaction::Private::commit()
{
    if (!handle)
        return;
    requireRoom();
    Status status(connection->file, &connection->diskFailed);
    handle->commit(&status); // releases it; after an error it goes on
    ended();
    connection->flush();
}

// Lets no DatabaseError out, as destructors and scope guards call it. The transaction has ended
// afterwards, whatever the engine said.
void Transaction::Private::rollback()
{
    if (!handle)
        return;
    try {
        Status status(connection->file, &connection->diskFailed);
        handle->rollback(&status);
    } catch (const DatabaseError &) {
        handle->release(); // the connection had broken, and what was not committed is gone with it
    }
    ended();
}

// Every end comes through here, also that of a failed start(). After a failed disk write the
// attachment is given up, but only with its last transaction, as the others still have handles on
// it.
void Transaction::Private::ended()
{
    handle = nullptr;
    neededRoom = 0;
    writes = false;
    const std::lock_guard lock(connection->mutex);
    connection->transactions.erase(this);
    if (connection->diskFailed && connection->transactions.empty())
        connection->detach();
}

fb::ITransaction *Transaction::Private::running() const
{
    if (!handle)
        throw Exception(tr("Database %1: the transaction has ended.").arg(connection->file));
    return handle;
}

// A statement that takes the last room has been carried out, and isn't told as failed: who tries it again would have it twice. What comes
// after it, also the commit, has to wait until there is room. A rollback finds its own in the reserve.
void Transaction::Private::requireRoom()
{
    // Zero asks for nothing. When this throws, neededRoom stays, so the next statement or commit
    // asks again and goes on once there is room.
    if (neededRoom && !makeReserve(connection->engineFile, neededRoom))
        throw DatabaseError(tr("Database %1: %2").arg(connection->file, QString::fromLocal8Bit(std::strerror(ENOSPC))), int(isc_io_error));
    neededRoom = 0;
    hasLostReserve(); // that was other work
}

// After a write that failed halfway, other connections may wait for ever, and pages that never came to the disk be missing. So no work
// that writes begins without room. Half of the reserve is enough: after an import that took from it, small changes go on.
void Transaction::Private::beginToWrite()
{
    // Only the first write of a transaction sets the amount; later ones just settle what
    // noteRoom() has left.
    if (!std::exchange(writes, true))
        neededRoom = databaseReserve / 2;
    requireRoom();
}

// Called after work that may have used up the reserve. It doesn't throw but leaves the full amount
// for the next requireRoom() to restore.
void Transaction::Private::noteRoom()
{
    if (hasLostReserve())
        neededRoom = databaseReserve;
}

DatabaseError::DatabaseError(const QString &text, int code, int sqlCode) : Exception(text), m_code(code), m_sqlCode(sqlCode) {}

DatabaseError::~DatabaseError() = default;

int DatabaseError::sqlCode() const
{
    // Without a code from the engine's full list, the smallest valid list around m_code is enough
    // to derive one.
    const ISC_STATUS errors[] = {isc_arg_gds, m_code, isc_arg_end};
    return m_sqlCode ? m_sqlCode : isc_sqlcode(errors);
}

bool DatabaseError::isConflict() const
{
    return isConflictCode(m_code);
}

bool DatabaseError::isDamage() const
{
    return isDamageCode(m_code);
}

// `d` is never null: a closed database has an empty Private, so the other methods needn't check.
Database::Database() : d(std::make_shared<Private>()) {}

Database::Database(const QString &file, const QStringList &parameters) : Database()
{
    open(file, parameters);
}

Database::~Database()
{
    close();
}

void Database::open(const QString &file, const QStringList &parameters)
{
    close();
    const QString path = isOnServer(file) ? file : existing(file);
    struct stat now = {};
    stat(QFile::encodeName(path).constData(), &now); // it may have been replaced
    // Device and inode tell a replaced file from the one a kept connection still has open. The
    // text is like "num_buffers=500,linger 2049 131"; on a server, where stat() finds nothing, the
    // numbers are 0. Without "linger" it stays empty, and close() really closes.
    const QString purpose = parameters.contains("linger") ? parameters.join(u',') + QString::asprintf(" %lu %lu", now.st_dev, now.st_ino) : QString();
    if (const auto connection = Private::takeKept(path, purpose)) {
        d = connection;
        return;
    }
    d->file = path;
    Status status(path);
    ParameterBlock block(status, fb::IXpbBuilder::DPB);
    attachmentParameters(block, file, parameters);
    // Copied because the block dies here, while attach() may need them again later.
    d->parameters.assign(block.data(), block.data() + block.size());
    d->attach();
    // Set only after attaching has worked; otherwise close() would keep a connection that never
    // came about.
    d->purpose = purpose;
    if (parameters.contains("forced_writes=0"))
        d->synced = ::open(path.toUtf8().constData(), O_RDONLY | O_CLOEXEC);
}

// A lingering connection moves on with its Private, and this object gets a new one that knows just
// the file name, so file() still answers.
void Database::close()
{
    if (d->purpose.isEmpty())
        return d->close();
    const auto closed = std::exchange(d, std::make_shared<Private>());
    d->file = closed->file;
    Private::keep(closed);
}

bool Database::isOpen() const
{
    // After a failed write the attachment may be gone, but the next start() brings it back, so
    // this still counts as open.
    return d->attachment || d->diskFailed;
}

QString Database::file() const
{
    return d->file;
}

// Each statement runs in a transaction of its own, so what came before a failing one stays. The
// error keeps its codes and gains the first 200 characters of the statement.
void Database::executeScript(const QString &sql)
{
    for (const QString &statement : scriptStatements(sql)) {
        try {
            execute(*this, statement);
        } catch (const DatabaseError &error) {
            throw DatabaseError(error.text() + "\n" + statement.left(200), error.code(), error.sqlCode());
        }
    }
}

void Database::create(const QString &file, PageSize size)
{
    const QString path = notYetThere(file);
    Status status(path);
    ParameterBlock block(status, fb::IXpbBuilder::DPB);
    attachmentParameters(block, path, {});
    block.text(isc_dpb_set_db_charset, "UTF8");
    block.number(isc_dpb_page_size, size);
    block.number(isc_dpb_sql_dialect, 3);
    // The engine hands back an open attachment, which is given up at once; open() makes its own.
    provider()->createDatabase(&status, path.toUtf8().constData(), block.size(), block.data())->detach(&status);
}

void Database::backup(const QString &file, const QString &archive)
{
    const QString from = existing(file), to = notYetThere(archive);
    runService(from, to, [&](ParameterBlock &block) {
        block.tag(isc_action_svc_backup);
        block.text(isc_spb_dbname, from);
        block.text(isc_spb_bkp_file, to);
        // Pages with a wrong checksum don't stop the backup, and old row versions are left alone.
        block.number(isc_spb_options, isc_spb_bkp_ignore_checksums | isc_spb_bkp_no_garbage_collect);
    });
}

void Database::restore(const QString &archive, const QString &file, Contents contents)
{
    const QString from = existing(archive), to = notYetThere(file);
    runService(from, to, [&](ParameterBlock &block) {
        block.tag(isc_action_svc_restore);
        block.text(isc_spb_bkp_file, from);
        block.text(isc_spb_dbname, to);
        // For RowsAlone: indexes stay inactive and constraints unchecked, so rows that break them
        // can still be restored.
        const int without = isc_spb_res_deactivate_idx | isc_spb_res_no_validity | isc_spb_res_no_shadow;
        block.number(isc_spb_options, isc_spb_res_create | (contents == RowsAlone ? without : 0));
    });
}

// Gives a line for each kind of damage, or an empty list when nothing was found. After mending it
// still lists what was found before.
QStringList Database::check(const QString &file, bool mend)
{
    const QString path = existing(file);
    Private::takeKept(path, {}); // the check has to be alone
    Status status(path);
    // The engine checks while it opens, and counts what it finds.
    const auto errors = [&](int options) {
        static const std::pair<uchar, const char *> kinds[] = {
            {isc_info_page_errors, "%1 damaged pages"},
            {isc_info_record_errors, "%1 damaged records"},
            {isc_info_bpage_errors, "%1 damaged blob pages"},
            {isc_info_dpage_errors, "%1 damaged data pages"},
            {isc_info_ipage_errors, "%1 damaged index pages"},
            {isc_info_ppage_errors, "%1 damaged pointer pages"},
            {isc_info_tpage_errors, "%1 damaged transaction pages"},
        };
        ParameterBlock block(status, fb::IXpbBuilder::DPB);
        attachmentParameters(block, path, {});
        // `options` decides whether this opening only looks or also repairs.
        block.number(isc_dpb_verify, isc_dpb_pages | isc_dpb_records | options);
        fb::IAttachment *attachment = provider()->attachDatabase(&status, path.toUtf8().constData(), block.size(), block.data());
        QStringList found;
        for (const auto &[kind, text] : kinds) {
            uchar answer[16] = {};
            attachment->getInfo(&status, 1, &kind, sizeof answer, answer);
            // The answer is the tag, a two-byte length and the number from the fourth byte on: a
            // length of 4 and then 2, 0, 0, 0 means 2 errors. No length or a count of 0 adds no
            // line.
            if (answer[0] == kind && answer[1])
                if (const auto count = qFromLittleEndian<qint32>(answer + 3))
                    found.append(tr(text).arg(count));
        }
        attachment->detach(&status);
        return found;
    };
    try {
        // The first pass changes nothing. Only if it finds something is the file opened a second
        // time, for the repair.
        const QStringList found = errors(isc_dpb_no_update);
        if (mend && !found.isEmpty())
            errors(isc_dpb_repair);
        return found;
    } catch (const DatabaseError &error) {
        if (!error.isDamage())
            throw;
        // Damage that keeps the file from opening ends here after the first pass, so no repair is
        // tried then.
        return {error.text()}; // too much to look further
    }
}

// Begins at once. It shares the connection but only points to the Database, which therefore has to
// outlive it for database() to work.
Transaction::Transaction(Database &database, Mode mode) : d(std::make_shared<Private>())
{
    d->database = &database;
    d->mode = mode;
    d->connection = database.d;
    start();
}

class Transaction::Prepared : public std::map<QString, Query>
{
};

// Prepares a statement on its first use and finds it by its exact text after that. Entries of a
// map don't move, so the reference stays good when others are added.
Query &Transaction::prepared(const QString &sql)
{
    if (!m_prepared)
        m_prepared = std::make_unique<Prepared>();
    return m_prepared->try_emplace(sql, *this, sql).first->second;
}

Transaction::~Transaction()
{
    rollback();
}

void Transaction::start()
{
    if (d->handle)
        return;
    // A row that another transaction is changing is a conflict at once. The engine could wait for it, but that would mostly end
    // in a conflict too, and it may sleep on when the other one is of this connection.
    static const uchar write[] = {isc_tpb_version3, isc_tpb_write, isc_tpb_concurrency, isc_tpb_nowait};
    // A reading transaction sees what others commit while it runs, and the last committed version
    // of a row that is being changed. A writing one keeps to the state at its start.
    static const uchar read[] = {isc_tpb_version3, isc_tpb_read, isc_tpb_read_committed, isc_tpb_rec_version, isc_tpb_nowait};
    const std::span<const uchar> block = d->mode == Write ? std::span<const uchar>(write) : std::span<const uchar>(read);
    Status status(d->connection->file, &d->connection->diskFailed);
    // ended() locks the connection's mutex too. Being declared before the lock, this guard runs
    // after its release.
    auto end = qScopeGuard([&] { d->ended(); });
    const std::lock_guard lock(d->connection->mutex);
    // The attachment was dropped after a failed write, not closed by anybody, so it is made again
    // from the stored parameters.
    if (!d->connection->attachment && d->connection->diskFailed) {
        d->connection->attach();
        ++d->connection->renewals;
    }
    if (!d->connection->attachment)
        throw Exception(tr("The database %1 is not open.").arg(d->connection->file));
    d->handle = d->connection->attachment->startTransaction(&status, unsigned(block.size()), block.data());
    d->connection->transactions.insert(d.get());
    end.dismiss();
}

// Repeats `work` after conflicts until it is committed. So `work` must bear being run several
// times, and its effects outside the database aren't undone. The patience counts only when an
// attempt has failed; a long one isn't cut short.
void Transaction::run(const std::function<void()> &work)
{
    constexpr qint64 patience = 10'000; // ms
    QElapsedTimer timer;
    timer.start();
    // The limit doubles from 1 to 32 ms, and the sleep is a random part of it: with 4 it takes 1
    // to 4 ms. Chance keeps two rivals from meeting in step again.
    for (int pause = 1;; pause = std::min(2 * pause, 32)) {
        // Whatever was done in this transaction before run() is dropped here.
        rollback();
        start();
        // For exceptions that aren't DatabaseErrors. After a commit it finds no handle and does
        // nothing.
        const auto end = qScopeGuard([&] { rollback(); });
        try {
            work();
            commit();
            return;
        } catch (const DatabaseError &error) {
            if (!error.isConflict() || timer.hasExpired(patience))
                throw;
        }
        rollback(); // nobody waits for us while we sleep
        QThread::msleep(QRandomGenerator::global()->bounded(pause) + 1);
    }
}

void Transaction::commit()
{
    d->commit();
}

void Transaction::rollback()
{
    d->rollback();
}

// Makes the changes lasting but keeps the transaction running. Unlike commit(), it throws when the
// transaction has already ended.
void Transaction::commitRetaining()
{
    Status status(d->connection->file, &d->connection->diskFailed);
    fb::ITransaction *const running = d->running();
    d->requireRoom();
    running->commitRetaining(&status);
    d->connection->flush();
}

bool Transaction::isActive() const
{
    return d->handle;
}

Database &Transaction::database() const
{
    return *d->database;
}

// For a single statement: it gets its own transaction and is tried again after conflicts.
void execute(Database &database, const QString &sql, const QVariantMap &parameters)
{
    Transaction transaction(database);
    transaction.run([&] { transaction.execute(sql, parameters); });
}

Database openDatabase(const QString &module)
{
    // Checked first, so that a missing drive isn't told as a missing connection file or database.
    if (!QFileInfo::exists(programFolder()))
        throw Exception(tr("The folder %1 is gone. Perhaps its drive was removed, or its network isn't connected.").arg(programFolder()));
    const QString fileName = programFile("BIN/qdb.ini");
    const IniFile ini(fileName);
    QString file = ini.value(module, "DBName").trimmed();
    if (file.isEmpty())
        throw Exception(tr("The connection file %1 names no database for %2. If you delete it, the next start brings a new one.").arg(fileName, module));
    file.replace("%COREPATH%", programFolder(), Qt::CaseInsensitive);
    if (!isOnServer(file)) {
        file = programFile(file);
        if (!QFileInfo::exists(file))
            throw Exception(tr("The database %1, which the connection file %2 names for %3, is missing.")
                                .arg(file, fileName, module));
    }
    // A module without parameters of its own gets those of "Default". "linger" is always added, so
    // that opening again soon after closing can reuse the connection.
    return Database(file, ini.value(module, "DBParams", ini.value("Default", "DBParams")).split(u',', Qt::SkipEmptyParts) << "linger");
}

// All processes that share a file must share this folder, whatever their program folder and environment: updates get lost otherwise.
// So it lies in the home that the system knows. Only who has none, or none that can hold them, has to hope that nobody else took the other.
static QByteArray lockFolder()
{
    const passwd *user = getpwuid(getuid());
    const QByteArray home = user ? user->pw_dir : "", other = "/tmp/sorvane-" + QByteArray::number(getuid());
    for (const QByteArray &folder : {home + "/.local/state/sorvane", other}) {
        QDir().mkpath(QFileInfo(QFile::decodeName(folder)).path());
        // The result isn't looked at, since the folder mostly exists already; the checks below
        // decide.
        mkdir(folder.constData(), 0700);
        struct stat found;
        // lstat() doesn't follow links, so a link in the folder's place is refused. The owner is
        // checked because anybody can make a folder of that name in /tmp.
        if (!lstat(folder.constData(), &found) && S_ISDIR(found.st_mode) && found.st_uid == getuid() && !access(folder.constData(), W_OK)
            && !isOnWindowsShare(QFile::decodeName(folder)))
            return folder;
    }
    throw Exception(tr("Cannot use the folder %1 for the databases' locks.").arg(QString::fromLocal8Bit(other)));
}

// Has to come before the first provider() call, which reads FIREBIRD_LOCK and loads the engine.
// Locale and environment belong to the whole process, so it is best called before other threads
// start.
void prepareDatabaseEngine()
{
    std::setlocale(LC_CTYPE, "C.UTF-8"); // it takes file names in the locale's encoding, which no program has by itself
    qputenv("FIREBIRD_LOCK", lockFolder());
    qputenv("FIREBIRD", (libraryFolder() + "/firebird").toLocal8Bit());
}

} // namespace platform

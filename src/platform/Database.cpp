/*
 * Puts connections, transactions and queries on top of Firebird's object interface, with Qt types
 * on the outside and DatabaseError for what the engine refuses. A Database holds the attachment, a
 * Transaction runs on it, and a Query prepares its statement inside the Transaction; they share
 * their private parts by shared_ptr, so a Query can still be destroyed after the other two are
 * gone. Values travel through two message buffers: binding writes the input one, running or
 * fetching fills the output one, and the column readers decode that. prepareDatabaseEngine() has
 * to run before the first connection, because Firebird takes its folders from the environment when
 * it starts.
 */
#include "platform/Database.h"
#include "platform/Application.h"
#include "platform/EngineLocks.h"
#include "platform/IniFile.h"
#include "platform/Sql.h"
#include "platform/Text.h"
#include <QFileInfo>
#include <QStringEncoder>
#include <QtEndian>
#include <csignal>
#include <cstring>
#include <firebird/Interface.h>
#include <mutex>
#include <optional>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

namespace fb = Firebird;

// Firebird's own character set numbers. Field::charset is compared with them, and OCTETS marks
// binary columns.
constexpr unsigned Utf8 = 4, Octets = 1;

fb::IMaster *master()
{
    static fb::IMaster *const instance = fb::fb_get_master_interface();
    return instance;
}

// Transaction::run() repeats its work on these codes, with isc_lock_timeout as the exception that
// it gives up on. Adding a code here therefore also makes it a reason to try again.
bool isConflictCode(ISC_STATUS code)
{
    return code == isc_deadlock || code == isc_lock_conflict || code == isc_update_conflict || code == isc_lock_timeout;
}

// These codes change the wording of the error and let Database::check() return it as a finding
// instead of throwing it.
bool isDamageCode(ISC_STATUS code)
{
    return code == isc_bad_db_format || code == isc_db_corrupt || code == isc_metadata_corrupt || code == isc_corrupt
        || code == isc_badpage || code == isc_bad_checksum || code == isc_page_type_err || code == isc_bug_check;
}

// Makes exceptions of the engine's errors, with the database's name in them.
class Status : public fb::BaseStatusWrapper<Status>
{
public:
    explicit Status(const QString &file) : BaseStatusWrapper(master()->getStatus()), m_file(file) {}
    ~Status() { status->dispose(); }
    Status(const Status &) = delete;
    // Firebird's C++ wrappers call this after an engine call that was given a Status, which is why
    // the engine calls here have no error checks of their own. A mere warning passes without an
    // exception.
    static void checkException(Status *status)
    {
        if (status->dirty && status->getState() & IStatus::STATE_ERRORS)
            status->raise();
    }
    const QString &file() const { return m_file; }

private:
    // Picks one code out of the engine's status vector, which usually holds several. With
    // isc_deadlock, isc_update_conflict and a transaction number in it, the code starts as
    // isc_deadlock and ends as isc_update_conflict, since the last known conflict or damage code
    // wins. Without such a code the first one stays.
    [[noreturn]] void raise()
    {
        char buffer[4096];
        master()->getUtilInterface()->formatStatus(buffer, sizeof buffer, status);
        QString reason = QString::fromUtf8(buffer).replace("\n-", "; ");
        // The message names the full path already, so the engine's own text gets by with the file
        // name.
        reason.replace(m_file, QFileInfo(m_file).fileName());
        // A failed read comes with a general input/output code, so the text has to tell it from
        // other failures. It then counts as damage, as with a file that was cut short.
        ISC_STATUS code = reason.contains("\"read\" operation") ? isc_db_corrupt : status->getErrors()[1];
        // Entries are pairs of a kind and a value, except isc_arg_cstring, which has a length and
        // a pointer after its kind. A wrong step would take values for kinds and run past the end.
        for (const ISC_STATUS *item = status->getErrors(); *item != isc_arg_end; item += *item == isc_arg_cstring ? 3 : 2)
            if (*item == isc_arg_gds && (isConflictCode(item[1]) || isDamageCode(item[1])))
                code = item[1];
        // The two-argument arg() fills both places at once, so a "%2" inside a path stays as it
        // is.
        throw DatabaseError((isDamageCode(code) ? tr("The database %1 is damaged: %2") : tr("Database %1: %2")).arg(m_file, reason), int(code));
    }

    QString m_file;
};

// The engine takes over these signals when it starts; they stay the program's.
class KeepSignals
{
public:
    KeepSignals()
    {
        // Without a new action sigaction() just reports the present one.
        sigaction(SIGINT, nullptr, &m_interrupt);
        sigaction(SIGTERM, nullptr, &m_terminate);
    }
    // Runs on an exception too, so a failed connection doesn't leave the engine's handlers in
    // place.
    ~KeepSignals()
    {
        sigaction(SIGINT, &m_interrupt, nullptr);
        sigaction(SIGTERM, &m_terminate, nullptr);
    }

private:
    struct sigaction m_interrupt, m_terminate;
};

// Builds the tagged byte lists in which the engine takes its options. It keeps a reference to the
// Status, so that has to be declared first and outlive it.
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
    // Points into the builder's own memory: use it while the block lives, and after the last
    // option was added.
    const uchar *data() const { return m_builder->getBuffer(&m_status); }

private:
    Status &m_status;
    fb::IXpbBuilder *m_builder;
};

fb::IProvider *provider()
{
    // Runs once, before anything can reach the engine, because open files and services come from
    // this provider. If the initialiser throws, the next call tries it again.
    static fb::IProvider *const instance = [] {
        freeLocksOfKilledProcesses();
        return master()->getDispatcher();
    }();
    return instance;
}

// Tells "host:/data/a.fdb" (colon at 4) from a local path. A colon at 1 is a drive letter, as in
// "C:/a.fdb", and a path that begins with a slash is local even with a colon further on.
bool isOnServer(const QString &file)
{
    const qsizetype colon = file.indexOf(u':');
    return colon > 1 && !file.startsWith(u'/');
}

// Takes entries of the form name=value and passes over names it doesn't know. A password goes to
// servers alone; a local file is opened by the engine inside this process, which asks for none.
void attachmentParameters(ParameterBlock &block, const QString &file, const QStringList &parameters)
{
    QString user = "SYSDBA";
    for (const QString &parameter : parameters) {
        // Everything after the first equals sign belongs to the value, so "user_name=a=b" gives
        // "a=b".
        const QString value = parameter.section(u'=', 1).trimmed();
        const QString name = parameter.section(u'=', 0, 0).trimmed();
        if (name.compare(u"user_name", Qt::CaseInsensitive) == 0)
            user = value;
        else if (name.compare(u"password", Qt::CaseInsensitive) == 0 && isOnServer(file))
            block.text(isc_dpb_password, value);
    }
    block.text(isc_dpb_user_name, user);
    // Makes texts travel as UTF-8 in both directions, which Query relies on when it stores and
    // reads them.
    block.text(isc_dpb_lc_ctype, "UTF8");
    block.tag(isc_dpb_utf8_filename);
    // Keeps a local file with the embedded engine, so that no server is tried for it, and makes a
    // waiting transaction look for a deadlock after one second.
    if (!isOnServer(file))
        block.text(isc_dpb_config, "Providers=Engine12\nDeadlockTimeout=1");
}

// The engine gets an absolute path, so the current folder has no say in which file is opened, and
// a missing file is reported in plain words.
QString existing(const QString &file)
{
    const QString path = QFileInfo(file).absoluteFilePath();
    if (!QFileInfo::exists(path))
        throw Exception(tr("%1 is missing.").arg(path));
    return path;
}

// More than a courtesy: runService() removes its target when it fails, so a file that was there
// before must be refused first.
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
    // Declared first and thus destroyed last: the service is released before the unfinished file
    // is removed. Whatever throws before dismiss() triggers the removal.
    auto removal = qScopeGuard([&] { QFile::remove(to); });
    const KeepSignals signalsKept;
    Status status(from);
    ParameterBlock attach(status, fb::IXpbBuilder::SPB_ATTACH);
    attach.text(isc_spb_user_name, "SYSDBA");
    attach.text(isc_spb_config, "Providers=Engine12");
    fb::IService *service = provider()->attachServiceManager(&status, "service_mgr", attach.size(), attach.data());
    const auto release = qScopeGuard([&] { service->release(); });
    ParameterBlock start(status, fb::IXpbBuilder::SPB_START);
    fill(start);
    service->start(&status, start.size(), start.data());
    // What it prints ends before it does, and only a question after its end is sure to bring its error.
    for (const uchar wanted : {isc_info_svc_line, isc_info_svc_running}) {
        // The answer repeats the item's tag, and the two bytes after it are both zero once there
        // is nothing more to wait for. An empty line of output can't be confused with a running
        // service, as the two items are asked for one after the other.
        uchar answer[4096];
        do
            service->query(&status, 0, nullptr, 1, &wanted, sizeof answer, answer);
        while (answer[0] == wanted && (answer[1] || answer[2]));
    }
    removal.dismiss();
}

// Where one column or parameter lies in a Message's buffer. The null flag is a short of its own at
// nullOffset. The scale is zero or a negative power of ten: NUMERIC(9,2) has -2 and keeps 12.34 as
// 1234.
struct Field
{
    unsigned type, length, charset, offset, nullOffset;
    int subType, scale;
};

// One row of values, in or out, as the engine lays it out in memory.
class Message
{
public:
    ~Message()
    {
        if (metadata)
            metadata->release();
    }

    void describe(Status &status, fb::IMessageMetadata *described) // takes it
    {
        if (metadata)
            metadata->release();
        metadata = described;
        // The engine packs the character set and the collation into one number; the low byte is
        // the character set.
        fields.resize(metadata->getCount(&status));
        for (unsigned i = 0; i < fields.size(); ++i)
            fields[i] = {metadata->getType(&status, i),   metadata->getLength(&status, i), metadata->getCharSet(&status, i) & 0xFF,
                         metadata->getOffset(&status, i), metadata->getNullOffset(&status, i), metadata->getSubType(&status, i),
                         metadata->getScale(&status, i)};
        // Zeroed flags mean "not null", so whoever wants empty fields has to call setAllNull()
        // afterwards.
        buffer.assign(metadata->getMessageLength(&status), 0);
    }

    // Another type for one field: the engine converts it from there.
    void retype(Status &status, unsigned index, unsigned type, unsigned length, unsigned charset = 0)
    {
        // The new layout may move every field, so the old layout and bytes are kept to carry the
        // values across. The retyped field itself keeps just its null flag; its old bytes would
        // make no sense in the new type. A Field reference taken before this call describes the
        // new layout afterwards.
        const auto oldFields = fields;
        const auto oldBuffer = buffer;
        fb::IMetadataBuilder *builder = metadata->getBuilder(&status);
        const auto release = qScopeGuard([&] { builder->release(); });
        builder->setType(&status, index, type);
        builder->setSubType(&status, index, 0);
        builder->setLength(&status, index, length);
        builder->setScale(&status, index, 0);
        builder->setCharSet(&status, index, charset);
        // Releases the old metadata, which is fine here because the builder has its own copy.
        describe(status, builder->getMetadata(&status));
        for (unsigned i = 0; i < fields.size(); ++i) {
            std::memcpy(&buffer[fields[i].nullOffset], &oldBuffer[oldFields[i].nullOffset], sizeof(short));
            // A varying text has its two length bytes in front: VARCHAR(10) in UTF-8 has a length
            // of 40 and takes 42 bytes.
            const unsigned size = fields[i].length + (fields[i].type == SQL_VARYING ? sizeof(short) : 0);
            if (i != index)
                std::memcpy(&buffer[fields[i].offset], &oldBuffer[oldFields[i].offset], size);
        }
    }

    // Fixed-length texts come padded with spaces to more than their length in UTF-8; varying ones don't.
    void varyTexts(Status &status)
    {
        // No SQL_TEXT is left after this, so the code that stores and reads texts has to deal with
        // SQL_VARYING alone.
        for (unsigned i = 0; i < fields.size(); ++i)
            if (fields[i].type == SQL_TEXT)
                retype(status, i, SQL_VARYING, fields[i].length, fields[i].charset);
    }

    // Copies instead of casting, because bytes in a plain buffer may not be read through a pointer
    // to another type. T must have the size that the field's type has in the engine.
    template<class T>
    T get(unsigned offset) const
    {
        T value;
        std::memcpy(&value, buffer.data() + offset, sizeof value);
        return value;
    }
    // Also clears the null flag; without that the engine would ignore the new value.
    template<class T>
    void set(const Field &field, T value)
    {
        std::memcpy(buffer.data() + field.offset, &value, sizeof value);
        setNull(field, false);
    }
    bool isNull(const Field &field) const { return get<short>(field.nullOffset) != 0; }
    void setNull(const Field &field, bool null)
    {
        const short value = null ? -1 : 0;
        std::memcpy(buffer.data() + field.nullOffset, &value, sizeof value);
    }
    void setAllNull()
    {
        for (const Field &field : fields)
            setNull(field, true);
    }

    fb::IMessageMetadata *metadata = nullptr;
    std::vector<Field> fields;
    std::vector<uchar> buffer;
};

// Indexed by the negated scale. Eighteen decimals are the most that a 64-bit NUMERIC can have.
constexpr double powersOfTen[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18};

// The engine counts days from 1858-11-17 and ten-thousandths of a second.
constexpr qint64 FirstDay = 2400001;

QDate dateOf(ISC_DATE days)
{
    return QDate::fromJulianDay(days + FirstDay);
}

QTime timeOf(ISC_TIME fractions)
{
    // Drops the last digit, a tenth of a millisecond, which QTime can't hold: 12:00:00.1234 is
    // 432001234 and becomes 43200123 ms.
    return QTime::fromMSecsSinceStartOfDay(int(fractions / 10));
}

ISC_DATE daysOf(QDate date)
{
    // 2000-01-01 is Julian day 2451545 and gives 51544. Earlier dates than the engine's first day
    // come out negative, which ISC_DATE can hold.
    return ISC_DATE(date.toJulianDay() - FirstDay);
}

ISC_TIME fractionsOf(QTime time)
{
    // 13:45:30.250 is 49530250 ms and gives 495302500. A whole day is 864000000, so 32 bits are
    // enough.
    return ISC_TIME(time.msecsSinceStartOfDay()) * 10;
}

} // namespace

DatabaseError::DatabaseError(const QString &text, int code) : Exception(text), m_code(code) {}

DatabaseError::~DatabaseError() = default;

bool DatabaseError::isConflict() const
{
    return isConflictCode(m_code);
}

bool DatabaseError::isDamage() const
{
    return isDamageCode(m_code);
}

// Shared by the Database and its transactions, so a Transaction that outlives its Database still
// finds the file name, the mutex and an attachment that is null after closing.
class Database::Private
{
public:
    ~Private() { close(); }
    void close();

    QString file;
    fb::IAttachment *attachment = nullptr;
    std::mutex mutex;
    std::set<Transaction::Private *> transactions; // those that run
};

// Shared by the Transaction and its queries. The handle is null whenever nothing runs, and a
// running transaction is listed in its connection, so that closing can end it.
class Transaction::Private
{
public:
    ~Private() { end(&fb::ITransaction::rollback<Status>); }

    // Ends the transaction by commit or rollback, and does nothing if it has ended already, so a
    // rollback after a commit is harmless. If the engine refuses, the exception leaves the handle
    // and the listing untouched, and a failed commit can still be rolled back.
    void end(void (fb::ITransaction::*how)(Status *))
    {
        if (!handle)
            return;
        Status status(connection->file);
        (handle->*how)(&status); // releases it
        handle = nullptr;
        const std::lock_guard lock(connection->mutex);
        connection->transactions.erase(this);
    }
    // Queries get the handle through here, so using one after its transaction ended gives a clear
    // error instead of a null pointer.
    fb::ITransaction *running() const
    {
        if (!handle)
            throw Exception(tr("Database %1: the transaction has ended.").arg(connection->file));
        return handle;
    }

    // Not owned, and handed out by Transaction::database(): it is good as long as that very
    // Database object exists, whereas the connection below keeps itself alive.
    Database *database;
    Mode mode;
    std::shared_ptr<Database::Private> connection;
    fb::ITransaction *handle = nullptr;
};

void Database::Private::close()
{
    if (!attachment)
        return;
    // The attachment can't be detached properly while transactions run on it. end() takes the
    // transaction out of the set, so the loop asks for the first one anew; an iterator kept across
    // the call would be invalid.
    while (!transactions.empty())
        (*transactions.begin())->end(&fb::ITransaction::rollback<Status>);
    Status status(file);
    attachment->detach(&status); // releases it
    attachment = nullptr;
}

Database::Database() : d(std::make_shared<Private>()) {}

// The delegated constructor has finished by the time open() runs, so the destructor still runs if
// open() throws.
Database::Database(const QString &file, const QStringList &parameters) : Database()
{
    open(file, parameters);
}

Database::~Database()
{
    try {
        close();
    } catch (const DatabaseError &) {
        // The connection is gone, so there is nothing left to close.
    }
}

// Closes the former connection first, so a failure to open the new file leaves the object closed
// and not on the old file.
void Database::open(const QString &file, const QStringList &parameters)
{
    close();
    // A file on a server can't be looked for from here; the engine reports it if it is missing.
    d->file = isOnServer(file) ? file : existing(file);
    const KeepSignals signalsKept;
    Status status(d->file);
    ParameterBlock block(status, fb::IXpbBuilder::DPB);
    attachmentParameters(block, file, parameters);
    d->attachment = provider()->attachDatabase(&status, d->file.toUtf8().constData(), block.size(), block.data());
}

void Database::close()
{
    d->close();
}

bool Database::isOpen() const
{
    return d->attachment;
}

QString Database::file() const
{
    return d->file;
}

// Gives each statement a transaction of its own, because Firebird lets a new table be used after
// its creation was committed. An error therefore leaves the statements before it in effect.
void Database::executeScript(const QString &sql)
{
    for (const QString &statement : scriptStatements(sql)) {
        try {
            execute(*this, statement);
        } catch (const DatabaseError &error) {
            // Adds the beginning of the failing statement but keeps the code, so isConflict() and
            // isDamage() still answer correctly.
            throw DatabaseError(error.text() + "\n" + statement.left(200), error.code());
        }
    }
}

// Makes an empty database and detaches from it at once; use open() to work with it. Dialect 3 is
// also what Query::Private::prepare() asks for.
void Database::create(const QString &file)
{
    const QString path = notYetThere(file);
    const KeepSignals signalsKept;
    Status status(path);
    ParameterBlock block(status, fb::IXpbBuilder::DPB);
    attachmentParameters(block, path, {});
    block.text(isc_dpb_set_db_charset, "UTF8");
    block.number(isc_dpb_page_size, 16384);
    block.number(isc_dpb_sql_dialect, 3);
    provider()->createDatabase(&status, path.toUtf8().constData(), block.size(), block.data())->detach(&status);
}

void Database::backup(const QString &file, const QString &archive)
{
    const QString from = existing(file), to = notYetThere(archive);
    runService(from, to, [&](ParameterBlock &block) {
        // The action has to come first in a service's start block; the options after it are read
        // as belonging to it.
        block.tag(isc_action_svc_backup);
        block.text(isc_spb_dbname, from);
        block.text(isc_spb_bkp_file, to);
    });
}

void Database::restore(const QString &archive, const QString &file)
{
    const QString from = existing(archive), to = notYetThere(file);
    runService(from, to, [&](ParameterBlock &block) {
        block.tag(isc_action_svc_restore);
        block.text(isc_spb_bkp_file, from);
        block.text(isc_spb_dbname, to);
        // Creates a new database and doesn't replace one, in keeping with notYetThere().
        block.number(isc_spb_options, isc_spb_res_create);
    });
}

// Looks first without changing anything, then opens the file again for repair if mend is set and
// something was found. The list returned tells what the first look found, not what is left after
// mending. Damage that stops the engine from opening the file becomes the single entry of the
// list; other errors, such as a file in use, are thrown.
QStringList Database::check(const QString &file, bool mend)
{
    const QString path = existing(file);
    const KeepSignals signalsKept;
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
        block.number(isc_dpb_verify, isc_dpb_pages | isc_dpb_records | options);
        fb::IAttachment *attachment = provider()->attachDatabase(&status, path.toUtf8().constData(), block.size(), block.data());
        QStringList found;
        for (const auto &[kind, text] : kinds) {
            // The answer is the tag, a two-byte length and the count from byte 3 on. A length of 4
            // followed by 2, 0, 0, 0 gives "2 damaged pages". Another tag or an empty answer adds
            // nothing.
            uchar answer[16] = {};
            attachment->getInfo(&status, 1, &kind, sizeof answer, answer);
            if (answer[0] == kind && answer[1])
                if (const auto count = qFromLittleEndian<qint32>(answer + 3))
                    found.append(tr(text).arg(count));
        }
        attachment->detach(&status);
        return found;
    };
    try {
        const QStringList found = errors(isc_dpb_no_update);
        if (mend && !found.isEmpty())
            errors(isc_dpb_repair);
        return found;
    } catch (const DatabaseError &error) {
        if (!error.isDamage())
            throw;
        return {error.text()}; // too much to look further
    }
}

// Begins at once, so the database has to be open already.
Transaction::Transaction(Database &database, Mode mode) : d(std::make_shared<Private>())
{
    d->database = &database;
    d->mode = mode;
    d->connection = database.d;
    start();
}

Transaction::~Transaction()
{
    try {
        rollback();
    } catch (const DatabaseError &) {
        // The connection is gone, and what was not committed with it.
    }
}

void Transaction::start()
{
    if (d->handle)
        return;
    if (!d->connection->attachment)
        throw Exception(tr("The database %1 is not open.").arg(d->connection->file));
    // The time limit ends a wait for ourselves: two transactions of one thread on the same row.
    static const uchar write[] = {isc_tpb_version3, isc_tpb_write, isc_tpb_concurrency, isc_tpb_wait, isc_tpb_lock_timeout, 4, 10, 0, 0, 0};
    // Sees what others have committed by the time of each statement, and reads the last committed
    // version of a row that is being changed instead of waiting for it.
    static const uchar read[] = {isc_tpb_version3, isc_tpb_read, isc_tpb_read_committed, isc_tpb_rec_version, isc_tpb_nowait};
    const std::span<const uchar> block = d->mode == Write ? std::span<const uchar>(write) : std::span<const uchar>(read);
    Status status(d->connection->file);
    // Listed below after the engine has started it, so a failed start leaves neither a handle nor
    // an entry in the set.
    d->handle = d->connection->attachment->startTransaction(&status, unsigned(block.size()), block.data());
    const std::lock_guard lock(d->connection->mutex);
    d->connection->transactions.insert(d.get());
}

// Repeats the work after a conflict, up to 100 times, so the work must bear being run again and
// should keep its effects inside the database. A new start brings a new snapshot: if two runs
// raise a counter from 5, the slower one fails, begins again, reads 6 and writes 7. What this
// transaction had open before the call is rolled back.
void Transaction::run(const std::function<void()> &work)
{
    for (int attempt = 1;; ++attempt) {
        rollback();
        start();
        try {
            work();
            // Stands inside the try, because a conflict may also show up at the commit.
            commit();
            return;
        } catch (const DatabaseError &error) {
            // Somebody else was faster. Who still holds the row after the time limit may do so for ever.
            if (!error.isConflict() || error.code() == isc_lock_timeout || attempt == 100) {
                rollback();
                throw;
            }
        } catch (...) {
            // Errors that don't come from the database are passed on at once, without another
            // attempt.
            rollback();
            throw;
        }
    }
}

void Transaction::commit()
{
    d->end(&fb::ITransaction::commit<Status>);
}

void Transaction::rollback()
{
    d->end(&fb::ITransaction::rollback<Status>);
}

// Makes the changes permanent while the transaction and its open cursors go on, so a loop over a
// result can commit on its way.
void Transaction::commitRetaining()
{
    Status status(d->connection->file);
    d->running()->commitRetaining(&status);
}

bool Transaction::isActive() const
{
    return d->handle;
}

Database &Transaction::database() const
{
    return *d->database;
}

class Query::Private
{
public:
    // Takes the file name from the member, as the argument has been moved from. This needs
    // transaction to be declared before status.
    Private(std::shared_ptr<Transaction::Private> inside) : transaction(std::move(inside)), status(transaction->connection->file) {}
    ~Private();
    void prepare(const QString &sql);
    void run();
    void openCursor();
    void closeCursor();
    void makeBlobs();
    QByteArray blob(const Field &field) const;
    // An index outside the columns throws std::out_of_range.
    const Field &field(int column) const { return out.fields.at(size_t(column)); }
    double scaled(const Field &field) const;
    std::optional<qint64> integer(const Field &field) const;
    // A view into the output buffer, which the next fetch overwrites; copy what has to last.
    QByteArrayView varying(const Field &field) const
    {
        return {reinterpret_cast<const char *>(out.buffer.data()) + field.offset + sizeof(short), out.get<ushort>(field.offset)};
    }

    template<class Set>
    void bind(int parameter, Set set); // for each place where its name stands
    void store(unsigned place, qint64 value);
    void store(unsigned place, double value);
    void store(unsigned place, QByteArrayView value, unsigned charset);
    template<class T>
    void store(unsigned place, unsigned type, T value);

    std::shared_ptr<Transaction::Private> transaction;
    // Mutable because the const readers make engine calls too, for blobs and column names.
    mutable Status status;
    fb::IStatement *statement = nullptr;
    fb::IResultSet *cursor = nullptr;
    // ranOnce serves statements without a cursor: it lets next() give their single row once.
    bool hasCursor = false, ranOnce = false;
    QStringList names;                        // of the parameters, each once
    std::vector<std::vector<unsigned>> places; // where each of them stands
    std::map<unsigned, QByteArray> blobs;     // made in the transaction that runs the statement
    Message in, out;
};

// The cursor goes before the statement it belongs to. free() also releases the statement when it
// succeeds; if it fails, the reference is still ours to drop.
Query::Private::~Private()
{
    closeCursor();
    if (!statement)
        return;
    try {
        statement->free(&status);
    } catch (const DatabaseError &) {
        statement->release(); // the connection went first
    }
}

// Maps names to places, since the engine knows parameters by position alone. The names A, none, A
// give two parameters: A at places 0 and 2, the unnamed one at place 1. Unnamed ones are kept
// apart, however many there are.
void Query::Private::prepare(const QString &sql)
{
    QStringList all;
    const QByteArray text = positionalSql(sql, all).toUtf8();
    for (unsigned i = 0; i < unsigned(all.size()); ++i) {
        qsizetype known = all[i].isEmpty() ? -1 : names.indexOf(all[i]);
        if (known < 0) {
            known = names.size();
            names.append(all[i]);
            places.emplace_back();
        }
        places[size_t(known)].push_back(i);
    }
    statement = transaction->connection->attachment->prepare(&status, transaction->running(), unsigned(text.size()), text.constData(), 3,
                                                            fb::IStatement::PREPARE_PREFETCH_METADATA);
    hasCursor = statement->getFlags(&status) & fb::IStatement::FLAG_HAS_CURSOR;
    in.describe(status, statement->getInputMetadata(&status));
    in.varyTexts(status);
    // Has to follow varyTexts() and describe(), which lay out the buffer. A parameter that was not
    // bound is thus sent as NULL.
    in.setAllNull();
    out.describe(status, statement->getOutputMetadata(&status));
    out.varyTexts(status);
    out.setAllNull();
}

// Writes the kept bytes as new blobs before each run, because a blob's id is of use in the
// transaction that made it and for one row. Empty bytes make an empty blob, not NULL.
void Query::Private::makeBlobs()
{
    for (const auto &[place, bytes] : blobs) {
        ISC_QUAD id{};
        fb::IBlob *blob = transaction->connection->attachment->createBlob(&status, transaction->running(), &id, 0, nullptr);
        // The longest segment Firebird takes. 150000 bytes go in three: 65535, 65535 and 18930.
        constexpr qsizetype segment = 65535;
        for (qsizetype at = 0; at < bytes.size(); at += segment)
            blob->putSegment(&status, unsigned(std::min(segment, bytes.size() - at)), bytes.constData() + at);
        blob->close(&status);
        in.set(in.fields[place], id);
    }
}

// For statements that give at most one row, such as an INSERT with RETURNING; that row lands
// directly in the output buffer.
void Query::Private::run()
{
    closeCursor();
    makeBlobs();
    statement->execute(&status, transaction->running(), in.metadata, in.buffer.data(), out.fields.empty() ? nullptr : out.metadata,
                       out.buffer.data());
}

void Query::Private::openCursor()
{
    makeBlobs();
    cursor = statement->openCursor(&status, transaction->running(), in.metadata, in.buffer.data(), out.metadata, 0);
}

// Also forgets that a statement without a cursor has run, so the next call of next() runs it
// again.
void Query::Private::closeCursor()
{
    ranOnce = false;
    if (!cursor)
        return;
    // The member is null before the engine is asked, so a failure can't lead to a second closing.
    fb::IResultSet *const closing = std::exchange(cursor, nullptr);
    try {
        closing->close(&status);
    } catch (const DatabaseError &) {
        closing->release(); // it ended with its transaction
    }
}

// Needs the running transaction, so blob columns have to be read before it ends, unlike the values
// in the buffer. A segment longer than the buffer arrives in several pieces, and the loop goes on
// until there is no data.
QByteArray Query::Private::blob(const Field &field) const
{
    ISC_QUAD id = out.get<ISC_QUAD>(field.offset);
    fb::IBlob *blob = transaction->connection->attachment->openBlob(&status, transaction->running(), &id, 0, nullptr);
    QByteArray bytes;
    char segment[32768];
    unsigned length = 0;
    while (blob->getSegment(&status, sizeof segment, segment, &length) != fb::IStatus::RESULT_NO_DATA)
        bytes.append(segment, length);
    blob->close(&status);
    return bytes;
}

// Gives the stored number without applying the scale, 1234 for a NUMERIC(9,2) of 12.34, and
// nothing for types that aren't integers.
std::optional<qint64> Query::Private::integer(const Field &field) const
{
    switch (field.type) {
    case SQL_SHORT:
        return out.get<short>(field.offset);
    case SQL_LONG:
        return out.get<int>(field.offset);
    case SQL_INT64:
        return out.get<qint64>(field.offset);
    case SQL_BOOLEAN:
        return out.get<uchar>(field.offset);
    default:
        return {};
    }
}

// Closes the cursor first, so the next fetch runs the query with the new values. Other parameters
// keep theirs.
template<class Set>
void Query::Private::bind(int parameter, Set set)
{
    closeCursor();
    for (const unsigned place : places.at(size_t(parameter)))
        set(place);
}

// Sends the value in its own type and leaves the conversion to the engine. A scaled field is
// retyped even if the type fits: a plain 7 in a NUMERIC with two decimals would mean 0.07.
template<class T>
void Query::Private::store(unsigned place, unsigned type, T value)
{
    if (in.fields[place].type != type || in.fields[place].scale)
        in.retype(status, place, type, sizeof value);
    in.set(in.fields[place], value);
}

void Query::Private::store(unsigned place, qint64 value)
{
    const Field &field = in.fields[place];
    // Keeps the declared type where the value fits. 70000 for a SMALLINT doesn't, as short(70000)
    // is 4464, so it goes as 64 bits and the engine decides about it instead of getting a wrong
    // number.
    if (field.type == SQL_LONG && !field.scale && value == int(value))
        in.set(field, int(value));
    else if (field.type == SQL_SHORT && !field.scale && value == short(value))
        in.set(field, short(value));
    else if (field.type == SQL_BOOLEAN)
        in.set(field, uchar(value != 0));
    else if (field.type == SQL_BLOB)
        store(place, QByteArray::number(value), Utf8);
    else
        store(place, SQL_INT64, value);
}

void Query::Private::store(unsigned place, double value)
{
    // The shortest digits that read back as the same double.
    if (in.fields[place].type == SQL_BLOB)
        store(place, QByteArray::number(value, 'g', QLocale::FloatingPointShortest), Utf8);
    else
        store(place, SQL_DOUBLE, value);
}

void Query::Private::store(unsigned place, QByteArrayView value, unsigned charset)
{
    if (in.fields[place].type == SQL_BLOB) {
        // Copied, because the blob is made when the statement runs and the caller's bytes may be
        // gone by then.
        blobs[place] = value.toByteArray();
        in.setNull(in.fields[place], false);
        return;
    }
    // A text for a number or date parameter is sent as a text of up to 255 bytes, and the engine
    // converts it.
    if (in.fields[place].type != SQL_VARYING)
        in.retype(status, place, SQL_VARYING, 255, charset);
    // Looked up after the retyping, since the length and offset may have changed.
    const Field &field = in.fields[place];
    // The length counts bytes: VARCHAR(10) in UTF-8 takes 40. Checking here keeps the copy below
    // inside the field, and the code is the one the engine uses for the same mistake.
    if (value.size() > qsizetype(field.length))
        throw DatabaseError(tr("Database %1: a text of %2 bytes is too long; its column takes %3.")
                                .arg(status.file()).arg(value.size()).arg(field.length), isc_string_truncation);
    in.set(field, ushort(value.size()));
    std::memcpy(in.buffer.data() + field.offset + sizeof(short), value.data(), size_t(value.size()));
}

Query::Query(Transaction &transaction, const QString &sql) : d(std::make_unique<Private>(transaction.d))
{
    d->prepare(sql);
}

// Defined here and not in the class, because unique_ptr needs the complete Private to destroy it.
Query::~Query() = default;
Query::Query(Query &&) noexcept = default;
Query &Query::operator=(Query &&) noexcept = default;

// Gives the index for the bind functions, which may stand for several places in the statement. The
// name is searched in upper case.
int Query::parameter(const QString &name) const
{
    const qsizetype found = d->names.indexOf(name.toUpper());
    if (found < 0)
        throw Exception(tr("Database %1: the query has no parameter %2.").arg(d->status.file(), name));
    return int(found);
}

// An empty variant becomes NULL, but in Qt 6 a null QString inside a variant doesn't count as null
// and is bound as an empty text. Types without a case of their own go as text for the engine to
// convert.
void Query::bindVariant(int parameter, const QVariant &value)
{
    if (value.isNull()) {
        bindNull(parameter);
        return;
    }
    switch (value.typeId()) {
    case QMetaType::Bool:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
        return bindInteger(parameter, value.toLongLong());
    case QMetaType::Double:
    case QMetaType::Float:
        return bindReal(parameter, value.toDouble());
    case QMetaType::QByteArray:
        return bindBytes(parameter, value.toByteArray());
    case QMetaType::QDate:
        return d->bind(parameter, [&](unsigned place) { d->store(place, SQL_TYPE_DATE, daysOf(value.toDate())); });
    case QMetaType::QTime:
        return d->bind(parameter, [&](unsigned place) { d->store(place, SQL_TYPE_TIME, fractionsOf(value.toTime())); });
    case QMetaType::QDateTime: {
        const QDateTime moment = value.toDateTime();
        // Takes date and time as the clock shows them, without converting the time zone.
        const ISC_TIMESTAMP stamp{daysOf(moment.date()), fractionsOf(moment.time())};
        return d->bind(parameter, [&](unsigned place) { d->store(place, SQL_TIMESTAMP, stamp); });
    }
    default:
        return bindText(parameter, value.toString());
    }
}

void Query::bindInteger(int parameter, qint64 value)
{
    d->bind(parameter, [&](unsigned place) { d->store(place, value); });
}

void Query::bindReal(int parameter, double value)
{
    d->bind(parameter, [&](unsigned place) { d->store(place, value); });
}

void Query::bindText(int parameter, QStringView value)
{
    const QByteArray utf8 = value.toUtf8();
    d->bind(parameter, [&](unsigned place) { d->store(place, utf8, Utf8); });
}

void Query::bindBytes(int parameter, QByteArrayView value)
{
    d->bind(parameter, [&](unsigned place) { d->store(place, value, Octets); });
}

Query &Query::bindNull(int parameter)
{
    d->bind(parameter, [&](unsigned place) {
        // Otherwise makeBlobs() would write the former bytes again and clear the null flag.
        d->blobs.erase(place);
        d->in.setNull(d->in.fields[place], true);
    });
    return *this;
}

// A query with a cursor starts over and has its first row read, so the column readers work right
// afterwards. Finding no row is no error here; the columns are NULL then.
void Query::execute()
{
    if (d->hasCursor) {
        close();
        next();
    } else {
        d->run();
    }
}

// Starts the query when needed and moves to the next row. A statement without a cursor runs at the
// first call, which returns true if it has columns; the second call returns false and the one
// after that runs it again.
bool Query::next()
{
    if (!d->hasCursor) {
        const bool first = !d->ranOnce;
        if (first)
            d->run();
        // Has to come after run(), which resets the flag through closeCursor().
        d->ranOnce = first;
        return first && !d->out.fields.empty();
    }
    if (!d->cursor)
        d->openCursor();
    if (d->cursor->fetchNext(&d->status, d->out.buffer.data()) == fb::IStatus::RESULT_OK)
        return true;
    // After the last row the columns read as NULL, and another call starts the query from the
    // beginning.
    close();
    d->out.setAllNull();
    return false;
}

void Query::close()
{
    d->closeCursor();
}

qint64 Query::affected() const
{
    return qint64(d->statement->getAffectedRecords(&d->status));
}

int Query::columnCount() const
{
    return int(d->out.fields.size());
}

QString Query::columnName(int column) const
{
    return QString::fromUtf8(d->out.metadata->getAlias(&d->status, unsigned(column)));
}

// Asks the engine for the names one by one, so look a column up once before a loop over rows. If
// two columns share a name, the first is found.
int Query::column(const QString &name) const
{
    for (int i = 0; i < columnCount(); ++i)
        if (columnName(i).compare(name, Qt::CaseInsensitive) == 0)
            return i;
    throw Exception(tr("Database %1: the query has no column %2.").arg(d->status.file(), name));
}

bool Query::isNull(int column) const
{
    return d->out.isNull(d->field(column));
}

// NULL reads as 0; ask isNull() to tell them apart. Plain integers are taken from the buffer, and
// anything else, such as decimals or texts, is converted by QVariant.
qint64 Query::large(int column) const
{
    const Field &field = d->field(column);
    if (d->out.isNull(field))
        return 0;
    if (!field.scale)
        if (const auto value = d->integer(field))
            return *value;
    return value(column).toLongLong();
}

double Query::real(int column) const
{
    const Field &field = d->field(column);
    if (d->out.isNull(field))
        return 0;
    if (field.type == SQL_DOUBLE)
        return d->out.get<double>(field.offset);
    // 1234 with a scale of -2 is divided by powersOfTen[2] and gives 12.34.
    if (const auto value = d->integer(field))
        return double(*value) / powersOfTen[-field.scale];
    return value(column).toDouble();
}

// Handles texts and blobs by itself because value() relies on it for these types; sending them
// back there would never end. bytes() follows the same rule.
QString Query::text(int column) const
{
    const Field &field = d->field(column);
    if (d->out.isNull(field))
        return {};
    if (field.type == SQL_VARYING)
        return QString::fromUtf8(d->varying(field));
    if (field.type == SQL_BLOB)
        return QString::fromUtf8(d->blob(field));
    return value(column).toString();
}

QByteArray Query::bytes(int column) const
{
    const Field &field = d->field(column);
    if (d->out.isNull(field))
        return {};
    if (field.type == SQL_VARYING)
        return d->varying(field).toByteArray();
    if (field.type == SQL_BLOB)
        return d->blob(field);
    return value(column).toByteArray();
}

QDateTime Query::dateTime(int column) const
{
    return value(column).toDateTime();
}

QVariant Query::value(int column) const
{
    const Field &field = d->field(column);
    // A null pointer inside makes isNull() true, so bindVariant() turns the value into NULL again
    // when it is passed on.
    if (d->out.isNull(field))
        return QVariant::fromValue(nullptr);
    // Comes before the types, because a scaled number is stored as an integer and would otherwise
    // come out as 1234 instead of 12.34.
    if (field.scale)
        return real(column);
    switch (field.type) {
    case SQL_SHORT:
    case SQL_LONG:
        return int(*d->integer(field));
    case SQL_INT64:
        return *d->integer(field);
    case SQL_BOOLEAN:
        return *d->integer(field) != 0;
    case SQL_FLOAT:
        return double(d->out.get<float>(field.offset));
    case SQL_DOUBLE:
        return d->out.get<double>(field.offset);
    case SQL_TYPE_DATE:
        return dateOf(d->out.get<ISC_DATE>(field.offset));
    case SQL_TYPE_TIME:
        return timeOf(d->out.get<ISC_TIME>(field.offset));
    case SQL_TIMESTAMP: {
        const auto stamp = d->out.get<ISC_TIMESTAMP>(field.offset);
        return QDateTime(dateOf(stamp.timestamp_date), timeOf(stamp.timestamp_time));
    }
    case SQL_VARYING:
        return field.charset == Octets ? QVariant(bytes(column)) : QVariant(text(column));
    case SQL_BLOB:
        // Subtype 1 is Firebird's text blob; the others are given as bytes.
        return field.subType == 1 ? QVariant(text(column)) : QVariant(bytes(column));
    default:
        throw Exception(tr("Database %1: the column %2 has an unknown type.").arg(d->status.file(), columnName(column)));
    }
}

// Runs one statement in a transaction of its own, with the retries of run(). The Query is made
// inside the work, so each attempt prepares it afresh, and it is gone before the commit.
void execute(Database &database, const QString &sql, const QVariantMap &parameters)
{
    Transaction transaction(database);
    transaction.run([&] {
        Query query(transaction, sql);
        for (auto parameter = parameters.begin(); parameter != parameters.end(); ++parameter)
            query.bind(parameter.key(), parameter.value());
        query.execute();
    });
}

Database openDatabase(const QString &module)
{
    const QString fileName = programFile("BIN/qdb.ini");
    const IniFile ini(fileName);
    QString file = ini.value(module, "DBName").trimmed();
    if (file.isEmpty())
        throw Exception(tr("The connection file %1 names no database for %2.").arg(fileName, module));
    // Done before the test for a server, which looks at how the path begins.
    file.replace("%COREPATH%", programFolder(), Qt::CaseInsensitive);
    if (!isOnServer(file)) {
        file = programFile(file);
        if (!QFileInfo::exists(file))
            throw Exception(tr("The database %1, which the connection file %2 names for %3, is missing.").arg(file, fileName, module));
    }
    // A module without parameters of its own uses those of the Default section. The entries are
    // separated by commas, so a value can't contain one.
    return Database(file, ini.value(module, "DBParams", ini.value("Default", "DBParams")).split(u',', Qt::SkipEmptyParts));
}

void prepareDatabaseEngine()
{
    // All processes that share a file must share this folder, whatever their program folder: updates get lost otherwise.
    const QByteArray locks = "/tmp/sorvane-" + QByteArray::number(getuid());
    struct stat found;
    // A folder left by an earlier start is accepted. lstat() doesn't follow links, so a link in
    // its place fails the test for a folder, and so does a folder of another user fail the test
    // for its owner.
    if ((mkdir(locks.constData(), 0700) && errno != EEXIST) || lstat(locks.constData(), &found) || !S_ISDIR(found.st_mode) || found.st_uid != getuid())
        throw Exception(tr("Cannot use the folder %1 for the databases' locks.").arg(QString::fromLocal8Bit(locks)));
    // Both have to be set before the engine is first used. FIREBIRD_LOCK moves its lock files to
    // this folder, and FIREBIRD names the root under which it finds its own files.
    qputenv("FIREBIRD_LOCK", locks);
    qputenv("FIREBIRD", (libraryFolder() + "/firebird").toLocal8Bit());
}

} // namespace platform

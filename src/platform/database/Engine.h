#pragma once
// Inside the platform layer: what connections and queries share of the database engine's client.
#include "platform/database/Database.h"
#include <atomic>
#include <firebird/Interface.h>
#include <mutex>
#include <set>

namespace platform {

namespace fb = Firebird;

fb::IMaster *master();

// Makes exceptions of the engine's errors, with the database's name in them.
class Status : public fb::BaseStatusWrapper<Status>
{
public:
    explicit Status(const QString &file, std::atomic_bool *diskFailed = nullptr)
        : BaseStatusWrapper(master()->getStatus()), m_file(file), m_diskFailed(diskFailed)
    {
    }
    ~Status() { status->dispose(); }
    Status(const Status &) = delete;
    static void checkException(Status *status)
    {
        if (status->dirty && status->getState() & IStatus::STATE_ERRORS)
            status->raise();
    }
    const QString &file() const { return m_file; }

private:
    [[noreturn]] void raise();

    QString m_file;
    std::atomic_bool *m_diskFailed;
};

class Database::Private
{
public:
    ~Private() { close(); }
    void close();
    void rollback(); // what still runs
    void flush();    // after each commit
    void attach();
    void detach();

    // Opening a database and reading its tables takes longer than much of the work on it, and tools come and go. So the connection of
    // one that was opened with the parameter "linger" stays for some seconds, unless somebody else opens the file without it.
    static void keep(const std::shared_ptr<Private> &connection);
    static std::shared_ptr<Private> takeKept(const QString &file, const QString &purpose);

    QString file;
    QString purpose; // who may have it next
    int synced = -1; // the file, when commits bring it to the disk; closing it frees the engine's locks, so it goes last
    std::vector<uchar> parameters; // of the connection
    fb::IAttachment *attachment = nullptr;
    // When a page can't be written, the engine keeps it, or the one that should have taken its place, locked as long as the connection
    // lasts, and everybody who needs it would wait for ever, also when there is room again. So the last transaction to end takes the
    // connection along, and the next one brings a new one, for which queries are prepared anew.
    std::atomic_bool diskFailed = false;
    int renewals = 0;
    int engineFile = -1; // the engine's, where the database isn't on a server
    std::mutex mutex;
    std::set<Transaction::Private *> transactions; // those that run

private:
    bool works();
};

class Transaction::Private
{
public:
    ~Private() { rollback(); }
    void commit();
    void rollback();
    void ended();
    fb::ITransaction *running() const; // throws when it has ended
    void requireRoom();
    void beginToWrite();
    void noteRoom();

    Database *database;
    Mode mode;
    std::shared_ptr<Database::Private> connection;
    fb::ITransaction *handle = nullptr;
    bool writes = false;
    int neededRoom = 0; // before it goes on
};

} // namespace platform

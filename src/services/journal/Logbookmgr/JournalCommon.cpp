/*
 * Opens and shares the journal's database, draws record numbers from its generators, loads and
 * stores the settings, and rounds times to seconds.
 */
#include "Logbookmgr/JournalCommon.h"
#include "core/Coreinst.h"
#include "core/StoredSettings.h"
#include <mutex>

namespace Logbookmgr {

std::shared_ptr<platform::Database> JournalDatabase()
{
    static std::mutex opening;
    // Weak, so that the last holder closes the database. The lock keeps two threads from opening
    // it at once.
    static std::weak_ptr<platform::Database> shared;
    const std::lock_guard lock(opening);
    auto database = shared.lock();
    if (!database)
        shared = database = std::shared_ptr<platform::Database>(new platform::Database(platform::openDatabase("journal")));
    return database;
}

int nextId(const char *generator)
{
    const auto database = JournalDatabase();
    platform::Transaction transaction(*database);
    return transaction.execute(QString("SELECT GEN_ID(%1, 1) FROM RDB$DATABASE").arg(generator)).integer(0);
}

JournalConfig JournalConfig::read()
{
    JournalConfig config;
    core::loadSettings(config, 0, ConfigChannel);
    return config;
}

void JournalConfig::write() const
{
    core::saveSettings(*this, 0, ConfigChannel);
    core::EventManager()->Channel(ConfigChannel)->Post({}, ConfigChanged);
}

// In the default rounding mode 2500 gives 2, and 3500 gives 4.
qint64 wholeSeconds(qint64 milliseconds)
{
    return std::llrint(double(milliseconds) / 1000);
}

} // namespace Logbookmgr

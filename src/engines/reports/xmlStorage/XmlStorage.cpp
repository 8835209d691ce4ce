/*
 * Keeps report blocks in a database and finds them again by a digest of the key map they were made
 * for. Loading, storing and removing go by that digest, while cleaning goes by the project and
 * plugin that are stored beside it. They all reach the database through database(), which opens it
 * on first use and drops blocks older than a year.
 */
#include "framework/contracts/XmlStorage.h"
#include "core/Corebase.h"
#include "platform/database/Database.h"
#include <QCryptographicHash>

namespace xmlStorage {
namespace {

// The map iterates in the order of its names, so equal keys give one digest however they were
// filled. The byte 0xFF can't occur in UTF-8 and so marks the ends: "ab" with "c" differs from "a"
// with "bc". Values count as text, so the number 5 equals "5".
QString digestOf(const QVariantMap &key)
{
    QCryptographicHash digest(QCryptographicHash::Sha1);
    for (const auto &[name, value] : key.asKeyValueRange())
        digest.addData(name.toUtf8() + '\xFF' + value.toString().toUtf8() + '\xFF');
    return QString::fromLatin1(digest.result().toHex());
}

class TXmlStorage : public core::TBaseManager<IXmlStorage, IXmlStorageCleaner>
{
public:
    std::optional<TStoredBlock> Load(const QVariantMap &key) override
    {
        platform::Transaction transaction(database(), platform::Transaction::Read);
        // What a clock that was ahead has stored would stay the newest until that day comes.
        platform::Query block(transaction, "SELECT DATA, CREATED FROM BLOCKS WHERE DIGEST = ? AND CREATED <= ?",
                              digestOf(key), QDateTime::currentDateTime());
        if (!block.next())
            return {};
        return TStoredBlock{block.bytes(0), block.dateTime(1)};
    }
    void Store(const QVariantMap &key, const QByteArray &data) override
    {
        // Project and plugin get columns of their own because Clean can't read them back from the
        // digest. A key without them is stored under project 0 and an empty plugin.
        platform::execute(database(), "UPDATE OR INSERT INTO BLOCKS VALUES (:DIGEST, :PROJECT, :PLUGIN, :CREATED, :DATA)",
                          {{"DIGEST", digestOf(key)}, {"PROJECT", key.value("project::localid").toInt()},
                           {"PLUGIN", key.value("report::plugin").toString()}, {"CREATED", QDateTime::currentDateTime()}, {"DATA", data}});
    }
    void Remove(const QVariantMap &key) override
    {
        platform::execute(database(), "DELETE FROM BLOCKS WHERE DIGEST = :DIGEST", {{"DIGEST", digestOf(key)}});
    }
    void Clean(int project, const QString &plugin) override
    {
        // An empty plugin means the blocks of the whole project.
        if (plugin.isEmpty())
            return platform::execute(database(), "DELETE FROM BLOCKS WHERE PROJECT = :PROJECT", {{"PROJECT", project}});
        platform::execute(database(), "DELETE FROM BLOCKS WHERE PROJECT = :PROJECT AND PLUGIN = :PLUGIN", {{"PROJECT", project}, {"PLUGIN", plugin}});
    }

private:
    platform::Database &database()
    {
        // Guards the opening alone. The reference stays good after the lock is gone, as the
        // pointer isn't replaced once it is set. If opening throws, the pointer stays empty and
        // the next call tries again.
        const std::lock_guard lock(m_opening);
        if (!m_database) {
            m_database.reset(new platform::Database(platform::openDatabase("xmlStorage")));
            // Nobody removes what was stored under options that have changed since.
            platform::execute(*m_database, "DELETE FROM BLOCKS WHERE CREATED < :OLD", {{"OLD", QDateTime::currentDateTime().addYears(-1)}});
        }
        return *m_database;
    }

    std::mutex m_opening;
    std::unique_ptr<platform::Database> m_database;
};

} // namespace
} // namespace xmlStorage

extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<xmlStorage::TXmlStorage>());
}

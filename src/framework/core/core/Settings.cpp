#include "core/Settings.h"
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "platform/database/Database.h"
#include "platform/objects/Text.h"
#include "zqUtils/ValueFormat.h"

namespace core {

namespace {

class DbSection : public Object<IDbParams>
{
public:
    DbSection(const std::shared_ptr<platform::Database> &database, const QString &name) : m_database(database), m_name(name) {}

    QVariant Read(const QString &key, const QVariant &missing) const override
    {
        platform::Transaction transaction(*m_database, platform::Transaction::Read);
        platform::Query query(transaction, "SELECT DATA, DATA_TYPE FROM STORAGE"
                                           " WHERE ID_SITE IS NULL AND GRP_NAME = :SECTION AND VALUE_NAME = :KEY");
        query.bind("SECTION", m_name).bind("KEY", key);
        if (!query.next())
            return missing;
        const QVariant value = zqUtils::StreamToVariant(query.bytes(0), query.integer(1));
        return value.isValid() ? value : missing;
    }

    void Write(const QString &key, const QVariant &value) override
    {
        platform::execute(*m_database,
                          "UPDATE OR INSERT INTO STORAGE (ID_SITE, GRP_NAME, VALUE_NAME, DATA, DATA_TYPE)"
                          " VALUES (NULL, :SECTION, :KEY, :DATA, :TYPE) MATCHING (ID_SITE, GRP_NAME, VALUE_NAME)",
                          {{"SECTION", m_name}, {"KEY", key}, {"DATA", zqUtils::VariantToStream(value)}, {"TYPE", zqUtils::StoredTypeOf(value)}});
    }

private:
    const std::shared_ptr<platform::Database> m_database;
    const QString m_name;
};

class DbStorage : public Object<IDbStorage>
{
public:
    void Configure(const QString &databaseFile) override
    {
        const std::lock_guard lock(m_mutex);
        m_file = databaseFile;
        m_database.reset();
    }

    QString File() const override
    {
        const std::lock_guard lock(m_mutex);
        return m_file;
    }

    Ref<IDbParams> Section(const QString &name) override { return std::make_shared<DbSection>(database(), name); }

    std::shared_ptr<platform::Database> database()
    {
        const std::lock_guard lock(m_mutex);
        if (!m_database) {
            if (m_file.isEmpty())
                throw Exception(tr("The projects database is not configured"));
            m_database = std::make_shared<platform::Database>(m_file);
        }
        return m_database;
    }

private:
    mutable std::mutex m_mutex;
    QString m_file;
    std::shared_ptr<platform::Database> m_database;
};

} // namespace

Ref<IInterface> makeDbStorage()
{
    return std::make_shared<DbStorage>();
}

std::shared_ptr<platform::Database> projectsDatabase()
{
    const auto storage = std::dynamic_pointer_cast<DbStorage>(Storage());
    if (!storage)
        throw Exception(tr("The projects database is not configured"));
    return storage->database();
}

} // namespace core

#pragma once
// Single values in the projects database: for one project, or global (project 0). For settings see core/StoredSettings.h.
#include "platform/database/Database.h"
#include "zqUtils/ValueFormat.h"
#include <optional>

namespace core {

struct StoredValue
{
    int id = 0, parent = 0, site = 0;
    QString group, name;
    int type = zqUtils::NullValue;
    QByteArray data;

    QVariant value() const { return zqUtils::StreamToVariant(data, type); }
};

// Every call is a transaction of its own, unless the caller has started the storage's transaction; then the caller ends it.
// When the database refuses, writing and deleting say so by their result, and reading gives what it gives for a missing value. Only a
// conflict in the caller's transaction is thrown: its run() tries again.
class TZQStorage
{
public:
    TZQStorage(); // with a transaction of its own
    explicit TZQStorage(platform::Transaction &transaction) : m_transaction(&transaction) {}
    platform::Transaction &GetTransaction() { return *m_transaction; }

    // `missing` also for an empty value. With a type the stored bytes are read as that type.
    QVariant ReadVariant(int site, const QString &group, const QString &name, const QVariant &missing = {},
                         int type = zqUtils::NullValue);
    QVariant ReadVariant(const QString &group, const QString &name, const QVariant &missing = {}, int type = zqUtils::NullValue)
    {
        return ReadVariant(0, group, name, missing, type);
    }
    std::optional<QByteArray> ReadStream(int site, const QString &group, const QString &name);
    std::optional<QByteArray> ReadStream(const QString &group, const QString &name) { return ReadStream(0, group, name); }

    // The value's id, which it keeps when it is written again; 0 when it was not written.
    int WriteVariant(int site, const QString &group, const QString &name, const QVariant &value, int parent = 0);
    int WriteVariant(const QString &group, const QString &name, const QVariant &value)
    {
        return WriteVariant(0, group, name, value);
    }
    int WriteStream(int site, const QString &group, const QString &name, const QByteArray &bytes, int parent = 0)
    {
        return WriteVariant(site, group, name, bytes, parent);
    }
    int WriteStream(const QString &group, const QString &name, const QByteArray &bytes)
    {
        return WriteStream(0, group, name, bytes);
    }

    std::optional<StoredValue> Find(int site, const QString &group, const QString &name);
    std::optional<StoredValue> FindByID(int id);
    QList<int> GetChildrenIDs(int parent);

    // What matches all that is given: an invalid variant is no condition, Null matches nothing. Without any condition it refuses.
    struct Match
    {
        QVariant id{}, parent{}, site{}, group{}, name{};
    };
    bool Delete(const Match &match);

private:
    bool perform(const std::function<void()> &work);
    QList<StoredValue> stored(const QString &condition, const QVariantMap &parameters);

    std::shared_ptr<platform::Database> m_database;
    std::unique_ptr<platform::Transaction> m_own;
    platform::Transaction *m_transaction;
};

} // namespace core

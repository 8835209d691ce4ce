/*
 * Keeps typed values in the STORAGE table, each under a site, a group and a name, where site 0 is
 * stored as NULL. Three kinds of access share the helpers read, write and remove: sections of the
 * database storage, which use site 0; ReadGroups and WriteGroups, which handle many groups in one
 * transaction; and TZQStorage, which joins a transaction that is already active or runs its own
 * for the call. The latter two use the projects database once its file is configured and another
 * one until then, while sections throw without that file.
 */
#include "core/Settings.h"
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "core/StoredSettings.h"
#include "core/uStorage.h"
#include "platform/objects/Text.h"

namespace core {

using platform::Database, platform::Query, platform::Transaction;

namespace {

// A plain "=" is never true for NULL and would miss the values of site 0; IS NOT DISTINCT FROM
// lets NULL match NULL.
constexpr char OfGroup[] = "ID_SITE IS NOT DISTINCT FROM :SITE AND GRP_NAME = :GRP";
constexpr char OfName[] = "ID_SITE IS NOT DISTINCT FROM :SITE AND GRP_NAME = :GRP AND VALUE_NAME = :NAME";

QVariant siteOrNull(int site)
{
    return site ? QVariant(site) : QVariant();
}

QVariantMap keyOf(int site, const QString &group, const QString &name)
{
    // The keys are the parameter names of OfName and have to change together with it.
    return {{"SITE", siteOrNull(site)}, {"GRP", group}, {"NAME", name}};
}

QList<StoredValue> read(Transaction &transaction, const QString &condition, const QVariantMap &parameters)
{
    // The condition becomes part of the SQL, so it must be fixed text with values passed as
    // parameters. The column order is bound to the indices 0 to 6 below.
    const QString sql = "SELECT ID, ID_PARENT, ID_SITE, GRP_NAME, VALUE_NAME, DATA_TYPE, DATA FROM STORAGE WHERE " + condition;
    QList<StoredValue> values;
    for (Query row(transaction, sql, parameters); row.next();)
        values.append({.id = row.integer(0), .parent = row.integer(1), .site = row.integer(2), .group = row.text(3), .name = row.text(4),
                       .type = row.integer(5), .data = row.bytes(6)});
    return values;
}

int write(Transaction &transaction, int site, const QString &group, const QString &name, const QVariant &value, int parent = 0)
{
    // MATCHING treats NULLs as equal, so a value of site 0 is updated and not inserted twice. An
    // update sets ID_PARENT too: writing an existing value without a parent puts 0 there. The ID
    // comes back in both cases.
    return transaction.execute("UPDATE OR INSERT INTO STORAGE (ID_PARENT, ID_SITE, GRP_NAME, VALUE_NAME, DATA, DATA_TYPE)"
                               " VALUES (:PARENT, :SITE, :GRP, :NAME, :DATA, :TYPE) MATCHING (ID_SITE, GRP_NAME, VALUE_NAME) RETURNING ID",
                               parent, siteOrNull(site), group, name, zqUtils::VariantToStream(value), zqUtils::StoredTypeOf(value)).integer(0);
}

void remove(Transaction &transaction, const QString &condition, const QVariantMap &parameters)
{
    transaction.execute("DELETE FROM STORAGE WHERE " + condition, parameters);
}

bool isText(int type)
{
    return type == zqUtils::WideText || type == zqUtils::NarrowText;
}

class DbSection : public Object<IDbParams>
{
public:
    DbSection(const std::shared_ptr<Database> &database, const QString &name) : m_database(database), m_name(name) {}

    QVariant Read(const QString &key, const QVariant &missing) const override
    {
        Transaction transaction(*m_database, Transaction::Read);
        const QList<StoredValue> found = read(transaction, OfName, keyOf(0, m_name, key));
        // A row whose data yields no valid value counts as missing, just like an absent row.
        const QVariant value = found.isEmpty() ? QVariant() : found[0].value();
        return value.isValid() ? value : missing;
    }

    void Write(const QString &key, const QVariant &value) override
    {
        Transaction transaction(*m_database);
        // An invalid value is written like others and doesn't delete the row, as it would in
        // WriteGroups.
        transaction.run([&] { write(transaction, 0, m_name, key, value); });
    }

private:
    const std::shared_ptr<Database> m_database;
    const QString m_name;
};

class DbStorage : public Object<IDbStorage>
{
public:
    void Configure(const QString &databaseFile) override
    {
        const std::lock_guard lock(m_mutex);
        m_file = databaseFile;
        // The next use opens the new file. Sections handed out before share ownership of the old
        // database and go on using it.
        m_database.reset();
    }

    QString File() const override
    {
        const std::lock_guard lock(m_mutex);
        return m_file;
    }

    // Opens the database if need be, so it throws before Configure has named a file.
    Ref<IDbParams> Section(const QString &name) override { return std::make_shared<DbSection>(database(), name); }

    std::shared_ptr<Database> database()
    {
        const std::lock_guard lock(m_mutex);
        // Opened at first use and under the lock, so that threads arriving together get the same
        // object.
        if (!m_database) {
            if (m_file.isEmpty())
                throw Exception(tr("The projects database is not configured"));
            m_database = std::make_shared<Database>(m_file);
        }
        return m_database;
    }

private:
    mutable std::mutex m_mutex;
    QString m_file;
    std::shared_ptr<Database> m_database;
};

} // namespace

Ref<IInterface> makeDbStorage()
{
    return std::make_shared<DbStorage>();
}

static std::shared_ptr<Database> settingsDatabase()
{
    const auto storage = Storage(); // none while the program ends
    // With a configured file all callers share one database; otherwise each call opens one that
    // lives as long as the returned pointer.
    return storage && !storage->File().isEmpty() ? projectsDatabase() : std::shared_ptr<Database>(new Database(platform::openDatabase("zqVaxoKrnl.dll")));
}

std::shared_ptr<Database> projectsDatabase()
{
    // The cast is needed because the public interface doesn't offer database(); it also gives null
    // when there is no storage.
    const auto storage = std::dynamic_pointer_cast<DbStorage>(Storage());
    if (!storage)
        throw Exception(tr("The projects database is not configured"));
    return storage->database();
}

QList<QVariantMap> ReadGroups(const QList<std::pair<int, QString>> &projectsAndGroups)
{
    const auto database = settingsDatabase();
    Transaction transaction(*database, Transaction::Read);
    QList<QVariantMap> groups;
    for (const auto &[project, group] : projectsAndGroups) {
        // One map per request, in the same order, so a group without values yields an empty map
        // and the positions still match.
        QVariantMap &values = groups.emplaceBack();
        for (const StoredValue &stored : read(transaction, OfGroup, {{"SITE", siteOrNull(project)}, {"GRP", group}})) {
            // Empty data of another type, say a number, is left out, so the caller sees no entry
            // for it.
            if (!stored.data.isEmpty() || isText(stored.type)) // a list that the user has cleared stays so
                values[stored.name] = stored.value();
        }
    }
    return groups;
}

void WriteGroups(int project, const QMap<QString, QVariantMap> &groups)
{
    const auto database = settingsDatabase();
    Transaction transaction(*database);
    // All groups go into one transaction, so they are stored together or not at all.
    transaction.run([&] {
        for (const auto &[group, values] : groups.asKeyValueRange()) {
            // An invalid value removes the row, which is how a setting returns to its default. The
            // cast to void gives both branches the same type.
            for (const auto &[name, value] : values.asKeyValueRange())
                value.isValid() ? void(write(transaction, project, group, name, value)) : remove(transaction, OfName, keyOf(project, group, name));
        }
    });
}

TZQStorage::TZQStorage()
    : m_database(settingsDatabase()), m_own(std::make_unique<Transaction>(*m_database)), m_transaction(m_own.get())
{
    // Leaves the own transaction inactive between calls; perform relies on this to tell it from
    // one that a caller has started.
    m_own->rollback(); // runs only during calls
}

// Runs the work in the active transaction, leaving its end to the owner, or else in the own one.
// Database errors become false, with one exception: a conflict in a caller's transaction is passed
// on, since only its owner can deal with the whole of it. Exceptions of other kinds pass through.
bool TZQStorage::perform(const std::function<void()> &work)
{
    const bool isCallers = m_transaction->isActive();
    try {
        isCallers ? work() : m_transaction->run(work);
        return true;
    } catch (const platform::DatabaseError &error) {
        if (isCallers && error.isConflict())
            throw;
        return false;
    }
}

QList<StoredValue> TZQStorage::stored(const QString &condition, const QVariantMap &parameters)
{
    QList<StoredValue> found;
    // A failed read leaves the list empty, so callers can't tell it from finding nothing.
    perform([&] { found = read(*m_transaction, condition, parameters); });
    return found;
}

std::optional<StoredValue> TZQStorage::Find(int site, const QString &group, const QString &name)
{
    const QList<StoredValue> found = stored(OfName, keyOf(site, group, name));
    return found.isEmpty() ? std::nullopt : std::optional(found[0]);
}

std::optional<StoredValue> TZQStorage::FindByID(int id)
{
    const QList<StoredValue> found = stored("ID = :ID", {{"ID", id}});
    return found.isEmpty() ? std::nullopt : std::optional(found[0]);
}

QVariant TZQStorage::ReadVariant(int site, const QString &group, const QString &name, const QVariant &missing, int type)
{
    auto found = Find(site, group, name);
    // Empty data gives the default even for text, unlike in ReadGroups.
    if (!found || found->data.isEmpty())
        return missing;
    // Callers ask for either kind of text and get the text that was written.
    if (type != zqUtils::NullValue && !(isText(type) && isText(found->type)))
        found->type = type;
    return found->value();
}

std::optional<QByteArray> TZQStorage::ReadStream(int site, const QString &group, const QString &name)
{
    const auto found = Find(site, group, name);
    // No row gives nullopt; a row without data gives an empty array.
    return found ? std::optional(found->data) : std::nullopt;
}

int TZQStorage::WriteVariant(int site, const QString &group, const QString &name, const QVariant &value, int parent)
{
    int id = 0;
    // 0 stands for a failed write.
    return perform([&] { id = write(*m_transaction, site, group, name, value, parent); }) ? id : 0;
}

QList<int> TZQStorage::GetChildrenIDs(int parent)
{
    QList<int> ids;
    // Finds direct children only; a caller that wants the whole tree has to repeat this for each
    // ID.
    for (const StoredValue &child : stored("ID_PARENT = :PARENT", {{"PARENT", parent}}))
        ids.append(child.id);
    return ids;
}

bool TZQStorage::Delete(const Match &match)
{
    QVariantMap columns{{"ID", match.id}, {"ID_PARENT", match.parent}, {"ID_SITE", match.site}, {"GRP_NAME", match.group}, {"VALUE_NAME", match.name}};
    // Fields left invalid put no condition on the row. With group and name set, what remains is
    // "GRP_NAME = :GRP_NAME AND VALUE_NAME = :VALUE_NAME".
    columns.removeIf([](const auto &column) { return !column.value().isValid(); });
    QStringList conditions;
    for (const QString &column : columns.keys())
        conditions.append(column + " = :" + column);
    // Without a condition nothing is deleted and the answer is false. True means that the
    // statement ran, even if no row matched.
    return !columns.isEmpty() && perform([&] { remove(*m_transaction, conditions.join(" AND "), columns); });
}

} // namespace core

/*
 * Reads and writes single rows of the STORAGE table, in which a value is known by site, group and
 * name and can hang below a parent row. Database access goes through perform(), which joins a
 * transaction that is already running or runs one for this call alone. Database errors end there:
 * callers get a missing value, an id of 0, false or the ids read so far. For finding and writing,
 * site 0 means the global values, stored with a null ID_SITE.
 */
#include "zqVaxoUtils/uStorage.h"

namespace zqVaxoUtils {

using platform::Query;

namespace {

QVariant siteOrNull(int site)
{
    return site ? QVariant(site) : QVariant();
}

bool isText(int type)
{
    return type == zqUtils::WideText || type == zqUtils::NarrowText;
}

} // namespace

// Leaves no transaction open, so perform() gives each call its own, unless the caller has begun
// one through GetTransaction().
TZQStorage::TZQStorage()
    : m_database(new platform::Database(platform::openDatabase("zqVaxoKrnl.dll"))),
      m_own(std::make_unique<platform::Transaction>(*m_database)), m_transaction(m_own.get())
{
    m_own->rollback(); // runs only during calls
}

// An active transaction is neither committed nor rolled back here, not even after an error: that
// is up to whoever began it. Exceptions other than DatabaseError pass through.
bool TZQStorage::perform(const std::function<void()> &work)
{
    try {
        if (m_transaction->isActive())
            work();
        else
            m_transaction->run(work);
        return true;
    } catch (const platform::DatabaseError &) {
        return false;
    }
}

// The condition becomes part of the SQL as it is, so values go into the parameters, under the
// names that the condition uses.
std::optional<StoredValue> TZQStorage::first(const QString &condition, const QVariantMap &parameters)
{
    std::optional<StoredValue> found;
    perform([&] {
        Query query(*m_transaction, "SELECT ID, ID_PARENT, ID_SITE, GRP_NAME, VALUE_NAME, DATA_TYPE, DATA FROM STORAGE"
                                    " WHERE " + condition);
        for (auto parameter = parameters.begin(); parameter != parameters.end(); ++parameter)
            query.bind(parameter.key(), parameter.value());
        if (query.next())
            found = {.id = query.integer(0), .parent = query.integer(1), .site = query.integer(2), .group = query.text(3),
                     .name = query.text(4), .type = query.integer(5), .data = query.bytes(6)};
    });
    return found;
}

std::optional<StoredValue> TZQStorage::Find(int site, const QString &group, const QString &name)
{
    // ID_SITE = NULL is never true in SQL. The global case has no :SITE in its text, so nothing is
    // bound for it.
    const QString condition = site ? "ID_SITE = :SITE" : "ID_SITE IS NULL";
    QVariantMap parameters{{"GRP", group}, {"NAME", name}};
    if (site)
        parameters["SITE"] = site;
    return first(condition + " AND GRP_NAME = :GRP AND VALUE_NAME = :NAME", parameters);
}

std::optional<StoredValue> TZQStorage::FindByID(int id)
{
    return first("ID = :ID", {{"ID", id}});
}

// A row without data counts as missing, and so does a failed read. A type other than NullValue
// overrides the stored one when the bytes are decoded; with NullValue they are read as they were
// written.
QVariant TZQStorage::ReadVariant(int site, const QString &group, const QString &name, const QVariant &missing, int type)
{
    auto found = Find(site, group, name);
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
    return found ? std::optional(found->data) : std::nullopt;
}

int TZQStorage::WriteVariant(int site, const QString &group, const QString &name, const QVariant &value, int parent)
{
    int id = 0;
    const QByteArray bytes = zqUtils::VariantToStream(value);
    const bool written = perform([&] {
        // MATCHING takes two nulls as equal, so a global value is updated, too, and not inserted
        // again. The update also sets ID_PARENT: whoever rewrites a child must pass its parent
        // again.
        Query query(*m_transaction, "UPDATE OR INSERT INTO STORAGE (ID_PARENT, ID_SITE, GRP_NAME, VALUE_NAME, DATA, DATA_TYPE)"
                                    " VALUES (:PARENT, :SITE, :GRP, :NAME, :DATA, :TYPE)"
                                    " MATCHING (ID_SITE, GRP_NAME, VALUE_NAME) RETURNING ID");
        query.bind("PARENT", parent).bind("SITE", siteOrNull(site)).bind("GRP", group).bind("NAME", name);
        query.bind("DATA", bytes).bind("TYPE", zqUtils::StoredTypeOf(value)).execute();
        id = query.integer(0);
    });
    // The id may have been set before the transaction failed at its end; then it must not get out.
    return written ? id : 0;
}

int TZQStorage::WriteStream(int site, const QString &group, const QString &name, const QByteArray &bytes, int parent)
{
    return WriteVariant(site, group, name, bytes, parent);
}

QList<int> TZQStorage::GetChildrenIDs(int parent)
{
    QList<int> ids;
    perform([&] {
        ids.clear();
        Query query(*m_transaction, "SELECT ID FROM STORAGE WHERE ID_PARENT = :PARENT");
        query.bind("PARENT", parent);
        while (query.next())
            ids.append(query.integer(0));
    });
    return ids;
}

// Deletes the rows that meet every field set in the match: site 7 and group "FTP" make "GRP_NAME =
// :GRP_NAME AND ID_SITE = :ID_SITE". True also if no row was there.
bool TZQStorage::Delete(const Match &match)
{
    QVariantMap parameters{{"ID", match.id}, {"ID_PARENT", match.parent}, {"ID_SITE", match.site},
                           {"GRP_NAME", match.group}, {"VALUE_NAME", match.name}};
    parameters.removeIf([](const auto &parameter) { return !parameter.value().isValid(); });
    // Without a condition the statement would have nothing after WHERE; an empty match deletes
    // nothing.
    if (parameters.isEmpty())
        return false;
    QStringList conditions;
    for (auto parameter = parameters.keyBegin(); parameter != parameters.keyEnd(); ++parameter)
        conditions.append(*parameter + " = :" + *parameter);
    return perform([&] {
        Query query(*m_transaction, "DELETE FROM STORAGE WHERE " + conditions.join(" AND "));
        for (auto parameter = parameters.begin(); parameter != parameters.end(); ++parameter)
            query.bind(parameter.key(), parameter.value());
        query.execute();
    });
}

} // namespace zqVaxoUtils

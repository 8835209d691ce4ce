/*
 * Merges lists of tracking data from the service into the projects database and removes rows that
 * its notices name as deleted. An answer is first read and checked as a whole, then written site
 * by site in one transaction, and only after that are the sites' stamps stored and the open
 * windows told. Rows are matched by the service's ids, but pages refer to their groups and types
 * by local keys, so the ids are translated on the way.
 */
#include "zqVaxoKrnl/online/TrackingData.h"
#include "Trackwizard/Tracking.h"
#include "framework/contracts/HostMessages.h"
#include "framework/contracts/Session.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/uTools.h"
#include <QRegularExpression>
#include <map>

namespace zqVaxoKrnl {

using platform::Query, platform::Transaction, Sessionxml::TAnswer;

namespace {

using Rows = std::map<int, QVariantList>; // by the service's id: the values of a table's columns

// One site's rows of a table.
class Merge
{
public:
    Merge(Transaction &transaction, const TTrackingTable &table, int site) : m_transaction(transaction), m_table(table), m_site(site)
    {
        // The local key and the service's id come first, then the values in the order of
        // columns(). They are kept as text, the form in which write() compares them.
        for (Query stored(transaction, sql("SELECT ID, {id}, " + columns().join(", ") + " FROM {table} WHERE SRV_ID_SITE = :SITE"),
                          site); stored.next();) {
            Stored &row = m_stored[stored.integer(1)] = {stored.integer(0), {}};
            for (int column = 2; column < stored.columnCount(); ++column)
                row.values += stored.value(column).toString();
        }
    }

    void write(int id, const QVariantList &values)
    {
        Stored &row = m_stored[id];
        // Marked before the comparison, so that dropUnlisted() spares unchanged rows too.
        row.listed = true;
        // An unchanged row costs no update.
        if (row.key && std::ranges::equal(row.values, values, {}, {}, &QVariant::toString))
            return;
        Query &query = row.key ? m_change : m_add;
        // Bound by position: in both statements the placeholders of columns() come first, so the
        // values must have the same order.
        for (int column = 0; column < values.size(); ++column)
            query.bind(column, values[column]);
        if (row.key)
            return query.bind("ROW_KEY", row.key).execute();
        query.bind("SERVICE_ID", id).bind("SITE", m_site).execute();
        // Keeps the new key, so keyOf() can return it for the pages that follow.
        row.key = query.integer(0);
    }

    // A group or type that hasn't come yet gets its name later.
    QVariant keyOf(int id)
    {
        // The placeholder row keeps its key when the real name arrives, so pages that already
        // refer to it stay right. An id of 0 means none and becomes NULL.
        if (id && !m_stored.contains(id))
            write(id, {"noname"});
        return id ? m_stored[id].key : QVariant();
    }

    void dropUnlisted()
    {
        // If 5, 6 and 7 are stored and the answer listed 5 and 7, then 6 is deleted.
        Query drop(m_transaction, sql("DELETE FROM {table} WHERE SRV_ID_SITE = :SITE AND {id} = :SERVICE_ID"));
        for (const auto &[id, row] : m_stored.asKeyValueRange()) {
            if (!row.listed)
                drop.bind(0, m_site).bind(1, id).execute();
        }
    }

private:
    struct Stored
    {
        // 0 until the row is in the database, which is how write() chooses between insert and
        // update.
        int key = 0;
        QStringList values;
        bool listed = false;
    };

    QStringList columns() const
    {
        return m_table.kind == PageStamp ? QStringList{"ALIAS", "GROUP_ID", "TRANS_ID", "TRANSAMOUNT", "OWNER_TAG", "SAVED"} : QStringList{"NAME"};
    }
    // Applies the pattern to each column name: "\\1 = :\\1" gives "ALIAS = :ALIAS, GROUP_ID =
    // :GROUP_ID" and so on.
    QString each(const QString &pattern) const { return columns().replaceInStrings(QRegularExpression("^(.+)$"), pattern).join(", "); }
    QString sql(QString text) const
    {
        // In the order of StampKind, whose values have to start at 1 for this index.
        const char *const generators[] = {"GEN_REMOTE_ID", "GEN_PGRP_ID", "GEN_PTR_ID"};
        return text.replace("{table}", m_table.table).replace("{id}", m_table.id).replace("{generator}", generators[m_table.kind - 1]);
    }

    Transaction &m_transaction;
    const TTrackingTable &m_table;
    const int m_site;
    QHash<int, Stored> m_stored; // by the service's id
    // Both statements are built from m_table and m_transaction, which therefore have to be
    // declared above them.
    Query m_change{m_transaction, sql("UPDATE {table} SET " + each("\\1 = :\\1") + " WHERE ID = :ROW_KEY")};
    Query m_add{m_transaction, sql("INSERT INTO {table} (" + each("\\1") + ", {id}, SRV_ID_SITE, ID) VALUES (" + each(":\\1")
                                   + ", :SERVICE_ID, :SITE, GEN_ID({generator}, 1)) RETURNING ID")};
};

// The rows by site. A page's group and transaction type are still the service's ids.
std::map<int, Rows> readRows(const TTrackingTable &table, const TAnswer &answer)
{
    const QByteArray key = zqBase::ServiceKey(zqBase::TextKey);
    const auto name = [&](const QString &hex) { return QString::fromUtf8(zqUtils::XorDecode(key, hex.toLatin1())); };
    // A page record may leave out its site; the answer's default then applies.
    const int count = answer.RecordCount(), usualSite = table.kind == PageStamp ? answer.Number("id_site_def").value_or(0) : 0;
    // Taken for the whole list, a part of it would delete the rest.
    if (answer.Number("RECC").value_or(0) != count || (count && !answer.Has((table.kind == PageStamp ? "pg_" : "id_") + QString::number(count))))
        throw zqVaxoCtrls::ESessionError(zqVaxoCtrls::ssNetworkError, tr("The Datacenter's tracking data are not complete. Nothing has been changed."));
    std::map<int, Rows> sites;
    for (int record = 1; record <= count; ++record) {
        const int site = answer.Number("id_site", record).value_or(usualSite);
        // Field 1 is the page's id, 2 its name, 3 the group, 4 the transaction type, 5 the amount
        // in hundredths and 6 a flag: 1999 in field 5 becomes 19.99.
        const QStringList fields = answer.Value("pg", record).split(u',');
        const auto number = [&](int field) { return fields.value(field).toInt(); };
        const int id = table.kind == PageStamp ? number(1) : answer.Number("id", record).value_or(0);
        const QVariantList values = table.kind == PageStamp
            ? QVariantList{name(fields.value(2)).left(100), number(3), number(4), double(fields.value(5).toLongLong()) / 100, int(number(6) != 0), 1}
            : QVariantList{name(answer.Value("name", record)).left(60)};
        // Records without a site, id or name are passed over. If an id comes twice for a site, the
        // later one counts.
        if (site && id && !values[0].toString().isEmpty())
            sites[site][id] = values;
    }
    return sites;
}

void NotifyDataChanged(StampKind kind)
{
    zqBase::GroupsHandlesList().ForEach([kind](platform::Handle window) { platform::postMessage(window, WM_REFRESHPGROUPS, kind); });
}

} // namespace

void MergeTrackingData(const TTrackingTable &table, const TAnswer &answer)
{
    // Read before the transaction starts, so an incomplete answer throws while nothing has been
    // touched.
    std::map<int, Rows> sites = readRows(table, answer);
    QHash<int, QString> stamps;
    for (int number = 1; number <= answer.Number("RECC_stamp").value_or(0) && answer.Has("stamp_" + QString::number(number)); ++number) {
        const QString stamp = answer.Value("stamp", number);
        const int site = stamp.section(u':', 0, 0).toInt();
        if (!site)
            throw Exception(tr("The Datacenter has sent a stamp that names no site: %1").arg(stamp));
        stamps.insert(site, stamp);
        // A site can have a stamp and no rows. It still needs an entry, or a full list that is
        // empty would not clear its old rows.
        sites.try_emplace(site);
    }
    Transaction transaction(ProjectsDatabase());
    transaction.run([&] {
        for (const auto &[site, rows] : sites) {
            Merge merge(transaction, table, site);
            std::optional<Merge> groups, types;
            // The array's order matters: entry 1 is the groups, entry 2 the types.
            if (table.kind == PageStamp)
                groups.emplace(transaction, TrackingTables[1], site), types.emplace(transaction, TrackingTables[2], site);
            for (auto [id, values] : rows) {
                // Translated before write(), which compares with the stored local keys. The loop
                // works on a copy of the values, so they can be replaced.
                if (groups)
                    values[1] = groups->keyOf(values[1].toInt()), values[2] = types->keyOf(values[2].toInt());
                merge.write(id, values);
            }
            // Only a site whose answer is marked as a full list loses what it doesn't name; a
            // partial one just adds and changes.
            if (stamps.contains(site) && answer.Value("sync", site) == u"yes")
                merge.dropUnlisted();
        }
    });
    // Stamps follow the finished transaction: if it fails, they stay old and don't claim data that
    // were never written.
    for (const auto &[site, stamp] : stamps.asKeyValueRange())
        WriteStamp(site, table.kind, stamp, zqBase::ServiceKey(zqBase::UserKey));
    NotifyDataChanged(table.kind);
}

void DeleteServerRows(const TTrackingTable &table, const QStringList &deletions)
{
    Transaction transaction(ProjectsDatabase());
    transaction.run([&] {
        Query drop(transaction, QString("DELETE FROM %1 WHERE SRV_ID_SITE = :SITE AND %2 = :SERVICE_ID").arg(table.table, table.id));
        // Local pages that have a file name stay; only those without one go with the service's
        // page.
        Query dropLocal(transaction, "DELETE FROM LOCALPAGES WHERE SRV_ID_SITE = :SITE AND ID_PAGE = :PAGE AND FILENAME IS NULL");
        for (const QString &deletion : deletions) {
            // "d101:5;6" gives site 101 here and the ids 5 and 6 below.
            const int site = deletion.mid(1).section(u':', 0, 0).toInt();
            for (const QString &id : deletion.section(u':', 1).split(u';', Qt::SkipEmptyParts)) {
                drop.bind(0, site).bind(1, id.toInt()).execute();
                if (table.kind == PageStamp)
                    dropLocal.bind(0, site).bind(1, id.toInt()).execute();
            }
        }
    });
    NotifyDataChanged(table.kind);
}

} // namespace zqVaxoKrnl

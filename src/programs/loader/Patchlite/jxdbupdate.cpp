/*
 * Makes the tables of one Firebird database match those of another within a single writing
 * transaction. DoDBSync runs the scripts, deletes surplus rows with removeOthers if asked to, then
 * copies rows with merge. Both steps find rows by the primary key that the installed database
 * declares. The commit comes last, so an exception on the way leaves before it.
 */
#include "Patchlite/jxdbupdate.h"
#include "platform/database/Sql.h"
#include "platform/objects/Text.h"
#include <QSet>

using platform::Query, platform::Transaction;

namespace Patchlite {
namespace {

QString quoted(const QString &name)
{
    // A quote inside the name is doubled: A"B becomes "A""B".
    return u'"' + QString(name).replace(u'"', "\"\"") + u'"';
}

QStringList primaryKeyOf(Transaction &transaction, const QString &table)
{
    // TRIM is needed because Firebird pads the names in its system tables with blanks.
    Query rows(transaction, "SELECT TRIM(S.RDB$FIELD_NAME) FROM RDB$RELATION_CONSTRAINTS C JOIN RDB$INDEX_SEGMENTS S ON S.RDB$INDEX_NAME = C.RDB$INDEX_NAME"
                            " WHERE C.RDB$RELATION_NAME = :NAME AND C.RDB$CONSTRAINT_TYPE = 'PRIMARY KEY'");
    QStringList columns;
    for (rows.bind("NAME", table); rows.next();)
        columns += quoted(rows.text(0));
    if (columns.isEmpty())
        throw Exception(tr("there is no table %1 with a primary key").arg(table));
    return columns;
}

// Collects the source's keys as texts, then deletes each installed row whose key is not among
// them. An empty source table therefore empties the installed one.
void removeOthers(Transaction &source, Transaction &installed, const QString &table)
{
    const QStringList key = primaryKeyOf(installed, table);
    const QString select = QString("SELECT %1 FROM %2").arg(key.join(", "), quoted(table));
    const auto keyOf = [](const Query &row) {
        QStringList values;
        for (int i = 0; i < row.columnCount(); ++i)
            values += row.text(i);
        return values;
    };
    QSet<QStringList> kept;
    for (Query rows(source, select); rows.next();)
        kept += keyOf(rows);
    QStringList conditions;
    for (const QString &column : key)
        conditions += QString("%1 = :P%2").arg(column).arg(conditions.size());
    // With the key columns A and B the condition reads "A" = :P0 AND "B" = :P1, in the order in
    // which the loop below binds them.
    Query remove(installed, QString("DELETE FROM %1 WHERE %2").arg(quoted(table), conditions.join(" AND ")));
    for (Query rows(installed, select); rows.next();) {
        if (kept.contains(keyOf(rows)))
            continue;
        for (int i = 0; i < rows.columnCount(); ++i)
            remove.bind(i, rows.value(i));
        remove.execute();
    }
}

// The columns are those of the source. One that only the installed table has keeps its value when
// a row is updated.
void merge(Transaction &source, Transaction &installed, const QString &table)
{
    Query rows(source, "SELECT * FROM " + quoted(table));
    QStringList columns, values;
    for (int i = 0; i < rows.columnCount(); ++i) {
        columns += quoted(rows.columnName(i));
        values += ":P" + QString::number(i);
    }
    Query store(installed, QString("UPDATE OR INSERT INTO %1 (%2) VALUES (%3) MATCHING (%4)")
                               .arg(quoted(table), columns.join(", "), values.join(", "), primaryKeyOf(installed, table).join(", ")));
    while (rows.next()) {
        for (int i = 0; i < rows.columnCount(); ++i)
            store.bind(i, rows.value(i));
        store.execute();
    }
}

} // namespace

void TDBUpdate::DoDBSync(platform::Database &source, platform::Database &installed) const
{
    Transaction reading(source), writing(installed);
    const auto run = [&](const QString &script) {
        for (const QString &statement : platform::scriptStatements(script))
            Query(writing, statement).execute();
    };
    run(SQLsBeforeUpdate);
    run(SQLsDeleteConstraint);
    // Backwards through Tables, so that referring rows go before the rows they refer to. The merge
    // runs forwards for the same reason.
    for (auto table = Tables.crbegin(); IsFullSynchronize && table != Tables.crend(); ++table)
        removeOthers(reading, writing, table->toUpper());
    for (const QString &table : Tables)
        merge(reading, writing, table.toUpper());
    // The checks read through the writing transaction, so they see the merged rows before anything
    // is committed.
    for (const QString &check : platform::scriptStatements(SQLsVerifyConstraint)) {
        if (Query(writing, check).next())
            throw Exception(tr("the new data fail the check %1").arg(check));
    }
    run(SQLsCreateConstraint);
    run(SQLsAfterUpdate);
    writing.commit();
}

} // namespace Patchlite

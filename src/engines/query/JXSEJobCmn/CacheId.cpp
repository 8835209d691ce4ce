/*
 * Stores a list of ids as rows under one group number, so that other statements can join with
 * them. The number that AddCacheGroup() returns is the key for reading and deleting; the rows stay
 * until they are deleted.
 */
#include "JXSEJobCmn/CacheId.h"

using platform::Query, platform::Transaction;

namespace JXSEJobCmn {

int AddCacheGroup(platform::Database &database, const QList<int> &ids)
{
    int group = 0;
    Transaction transaction(database);
    transaction.run([&] {
        // The generator gives callers at the same time different numbers, as it stands outside
        // transactions. RDB$DATABASE has exactly one row, so one number is drawn. An empty list
        // still gets a number, but no rows.
        group = transaction.execute(u"SELECT GEN_ID(CACHEID_GEN, 1) FROM RDB$DATABASE"_qs).integer(0);
        Query row(transaction, u"INSERT INTO CACHEID VALUES (:GROUP_ID, :ID)"_qs);
        for (const int id : ids)
            row.bind(0, group).bind(1, id).execute();
    });
    return group;
}

QList<int> ReadCacheGroup(platform::Database &database, int group)
{
    QList<int> ids;
    Transaction transaction(database, Transaction::Read);
    for (Query row(transaction, u"SELECT ID FROM CACHEID WHERE GROUP_ID = :GROUP_ID ORDER BY ID"_qs, group); row.next();)
        ids += row.integer(0);
    return ids;
}

void DeleteCacheGroup(platform::Database &database, int group)
{
    execute(database, u"DELETE FROM CACHEID WHERE GROUP_ID = :GROUP_ID"_qs, {{u"GROUP_ID"_qs, group}});
}

} // namespace JXSEJobCmn

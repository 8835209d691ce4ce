#pragma once
// Sets of ids for joins: groups in the table CACHEID, which the databases of the query tools have.
#include "platform/database/Database.h"

namespace JXSEJobCmn {

int AddCacheGroup(platform::Database &database, const QList<int> &ids); // the number of a new group
QList<int> ReadCacheGroup(platform::Database &database, int group);     // ascending
void DeleteCacheGroup(platform::Database &database, int group);

} // namespace JXSEJobCmn

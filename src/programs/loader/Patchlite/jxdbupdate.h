#pragma once
// Brings the rows of one database into another, by their primary keys: all of them, or after a failure none.
#include "platform/database/Database.h"

namespace Patchlite {

struct TDBUpdate
{
    QStringList Tables{};           // those that others refer to first
    bool IsFullSynchronize = false; // rows that the source lacks are deleted
    // Scripts, in the order of their running. The merge lies in the middle.
    QString SQLsBeforeUpdate{}, SQLsDeleteConstraint{};
    QString SQLsVerifyConstraint{}; // queries, none of which may find a row
    QString SQLsCreateConstraint{}, SQLsAfterUpdate{};

    void DoDBSync(platform::Database &source, platform::Database &installed) const;
};

} // namespace Patchlite

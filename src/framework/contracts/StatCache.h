#pragma once
#include "platform/objects/Interface.h"

namespace Pomvia {

// Offered by the garbage collector of the statistics tool.
class IStatCacheCleaner : public virtual IInterface
{
public:
    static constexpr Iid<IStatCacheCleaner> iid{"{FBE15277-7225-402D-ACEF-3561BB070C53}"};
    virtual void ClearCache(const QString &project) = 0; // drops the reports that are kept for it
};

} // namespace Pomvia

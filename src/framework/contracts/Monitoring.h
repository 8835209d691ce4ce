#pragma once
// What the host asks of the manager "Watchmgr", which may be missing.
#include "platform/objects/Interface.h"

namespace Watchmgr {

class ImonSynchronizer : public virtual IInterface
{
public:
    static constexpr Iid<ImonSynchronizer> iid{"{B8D0974B-95FE-495A-9700-4EBD453455E9}"};
    // On a worker. The text is "sync" or the service's list of changes; with success it becomes the service's stamp.
    virtual bool Synchronize(QString &text) = 0;
};

} // namespace Watchmgr

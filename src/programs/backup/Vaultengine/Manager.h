#pragma once
// The backup tool for those who have no front end of their own: core::manager<IVaultryManager>("Vaultengine").
#include "core/NamedValues.h"

namespace Vaultengine {

// `actions` are those of Vaultcommon/Vaultry.h. Each call first ends what a killed run has left; a failure is rolled back and thrown.
class IVaultryManager : public virtual IInterface
{
public:
    static constexpr Iid<IVaultryManager> iid{"{15EDCB62-D768-4E77-B0B7-AAC1CCB2AA63}"};
    virtual void Run(int actions) = 0; // with windows on the main thread, else without
    // Runs without windows, on the entities that have all values of `filter`, after they have been given `values`. Both may be none.
    virtual void RunSelected(int actions, const Ref<core::InamedValues> &filter, const Ref<core::InamedValues> &values) = 0;
    // Called at a program's start, before it opens a database: brings the schemas up to this build's. That takes minutes with large
    // ones, so `beforeUpdate` can tell the user.
    virtual void PrepareData(const std::function<void()> &beforeUpdate) = 0;
};

} // namespace Vaultengine

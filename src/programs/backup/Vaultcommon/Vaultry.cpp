#include "Vaultcommon/Vaultry.h"
#include "platform/system/Application.h"

namespace Vaultcommon {

Ref<IdbmEventHandler> MakeEventHandler(std::function<void(InamedValues &)> handle)
{
    struct Handler : Object<IdbmEventHandler>
    {
        void Handle(const Ref<InamedValues> &values) override { handle(*values); }
        std::function<void(InamedValues &)> handle;
    };
    const auto handler = std::make_shared<Handler>();
    handler->handle = std::move(handle);
    return handler;
}

Ref<Ivaultry> NewVaultryEngine()
{
    return platform::exported<Ref<Ivaultry>()>("Vaultengine", "CreateEngine")();
}

} // namespace Vaultcommon

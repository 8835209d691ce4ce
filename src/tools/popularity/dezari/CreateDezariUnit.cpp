#include "Coreforms/Plugformbase.h"
#include "Refreports/DezariMainFormUnit.h"
#include "platform/system/Application.h"

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Refreports::TDezariMainForm>(helper, context);
}

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return platform::exported<decltype(CreateExportExtension)>("Refexport", "CreateExportExtension")(helper, context);
}

#include "Coreforms/Plugformbase.h"
#include "Posicore/MainForm.h"

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Posicore::TZaraziMainForm>(helper, context);
}

#include "Coreforms/Plugformbase.h"
#include "Posicore/Garbage.h"
#include "Posicore/reports/MainForm.h"
#include "Posicore/scan/Task.h"
#include "Posicore/scan/uVisitorAct.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "platform/system/Application.h"

namespace {

class TGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override { Posicore::CollectGarbage(project.toInt()); }
};

} // namespace

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    Posicore::ZaraziChannelInit();
    return Coreforms::CreatePluginFormExtension<Posicore::TZaraziMainForm>(helper, context);
}

extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Posicore::CreateZaraziTask(helper, query<core::ISiteGeneric>(context));
}

extern "C" Ref<core::IPluginExtension> CreateTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return JXSEBaseDlg::CreateScanTaskForm(helper, query<core::ITask>(context), helper->Info().shortCaption);
}

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return platform::exported<decltype(CreateExportExtension)>("Posiexport", "CreateExportExtension")(helper, context);
}

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<TGarbageCollector>(helper);
}

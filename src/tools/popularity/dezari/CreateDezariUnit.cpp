/*
 * Exports the functions by which a host creates the plugin's form, task, task form, export
 * extension and garbage collector. Each takes the host's helper and a context, which the collector
 * ignores. Filling reports and exporting are left to Refviews and Refexport, whose functions are
 * looked up by name when they are called.
 */
#include "Coreforms/Plugformbase.h"
#include "Refcore/Garbage.h"
#include "Refcore/Task.h"
#include "Refreports/DezariMainFormUnit.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "platform/system/Application.h"

namespace {

class TGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    // A project that isn't a number becomes 0 here.
    void CollectGarbage(const QString &project) override { Refcore::CollectGarbage(project.toInt()); }
};

} // namespace

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Refreports::TDezariMainForm>(helper, context);
}

extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    // Looked up per report, so creating the task doesn't touch Refviews yet.
    return Refcore::CreateDezariTask(helper, query<core::ISiteGeneric>(context), [](jxReport::IjxReport &report, const Refcore::TReportRequest &request) {
        platform::exported<void(jxReport::IjxReport &, const Refcore::TReportRequest &)>("Refviews", "FillReport")(report, request);
    });
}

extern "C" Ref<core::IPluginExtension> CreateTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Refcore::CreateDezariTaskForm(helper, query<core::ITask>(context));
}

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    // The type is taken from this very function, so both signatures have to change together.
    return platform::exported<decltype(CreateExportExtension)>("Refexport", "CreateExportExtension")(helper, context);
}

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<TGarbageCollector>(helper);
}

/*
 * Gives the host its two C entry points, one for the extension that makes the monitoring window
 * and one for the collector that clears a project's stored data.
 */
#include "Coreforms/Plugformbase.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "framework/contracts/XmlStorage.h"
#include "monitoring/fmMonitoring.h"

namespace monitoring {
namespace {

class TMonitoringGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override
    {
        // The number comes as text, and toInt() makes 0 of anything else, so "abc" cleans nothing.
        // Neither does a call without the storage manager.
        if (const auto cache = core::manager<xmlStorage::IXmlStorageCleaner>("xmlStorage"); cache && project.toInt() > 0)
            cache->Clean(project.toInt(), PluginName);
    }
};

} // namespace
} // namespace monitoring

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<monitoring::TfmMonitoring>(helper, context);
}

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<monitoring::TMonitoringGarbageCollector>(helper);
}

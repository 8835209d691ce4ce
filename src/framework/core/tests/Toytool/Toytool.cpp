#include "core/Corebase.h"
#include "core/Extensions.h"

namespace Toytool {

class Collector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override
    {
        if (project.toInt() <= 0)
            throw std::runtime_error("no such project");
    }
};

} // namespace Toytool

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Toytool::Collector>(helper);
}

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<core::TBaseManager<>>();
}

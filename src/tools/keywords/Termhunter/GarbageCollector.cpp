/*
 * Deletes the keyword data of a project when the host collects garbage, through an extension
 * object that CreateGarbageCollector makes.
 */
#include "Termcore/Dat.h"
#include "core/Corebase.h"
#include "core/Extensions.h"

namespace Termhunter {
namespace {

class TKWGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;

    void CollectGarbage(const QString &project) override
    {
        // `toInt` gives 0 for text that is no number or doesn't fit, so such a project deletes
        // nothing.
        if (const int id = project.toInt(); id > 0)
            Termcore::TDat().DeleteProject(id);
    }
};

} // namespace
} // namespace Termhunter

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Termhunter::TKWGarbageCollector>(helper);
}

/*
 * Functions with C linkage, so that they can be found by their plain names: they create the tool's
 * window and its garbage collector, and tell whether a domain is ignored. The work itself is done
 * by TPartnerForm and Allycore.
 */
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allyscout/PartnerForm.h"
#include "Coreforms/Plugformbase.h"
#include "core/Corebase.h"
#include "core/Extensions.h"

namespace Allyscout {
namespace {

class TGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    // The project comes as text; toInt makes 0 of anything that is no number.
    void CollectGarbage(const QString &project) override { Allycore::DeleteProject(project.toInt()); }
};

} // namespace
} // namespace Allyscout

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Allyscout::TPartnerForm>(helper, context);
}

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Allyscout::TGarbageCollector>(helper);
}

extern "C" bool IsDomainInAllyscoutIgnoredList(const QString &domain)
{
    return Allycore::IsIgnoredDomain(domain);
}

// What the tool offers besides its window.
#include "Statcore/StatDataModule.h"
#include "Statexport/KeywordExport.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "framework/contracts/StatCache.h"

namespace Pomvia {
namespace {

// Drops what is kept of a deleted project, or only the reports of one whose statistics are reset.
class TPomviaGarbageCollector : public core::TPluginExtension<core::IGarbageCollector, IStatCacheCleaner>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override { Statcore::TStatDataModule().DeleteProject(project.toInt()); }
    void ClearCache(const QString &project) override { Statcore::TStatDataModule().ClearCache(project.toInt()); }
};

} // namespace
} // namespace Pomvia

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Pomvia::TPomviaGarbageCollector>(helper);
}

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return Statexport::NewKeywordExport(helper, jxReportOnline::KeywordSource::Pomvia);
}

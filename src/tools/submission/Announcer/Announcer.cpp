/*
 * Gives the host four C entry points, each of which makes one extension object. The form and the
 * task get the context of the call. The garbage collector and the exporter ignore it, and learn
 * the project only later, from the id passed to CollectGarbage or CreateExporter.
 */
#include "Announcer/Submit1.h"
#include "Coreforms/Plugformbase.h"
#include "core/Coreinst.h"

using namespace Announcetask;

namespace Announcer {
namespace {

class TSubmissionGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override
    {
        // toInt gives 0 for a text that is no number, so such a name removes nothing.
        if (const int id = project.toInt())
            RemoveProjectData(id);
    }
};

class TSMExporter : public Pagelists::TListExporter
{
public:
    TSMExporter(const QString &type, const TSite &site) : TListExporter(type, site.Id), m_site(site) {}

private:
    Pagelists::PageList read() override { return {TProjectData(m_site).ReadPageList()}; }

    // A copy, because the TSite passed to the constructor is a temporary that is gone by the time
    // read() runs.
    const TSite m_site;
};

class TSMExportExtension : public core::TPluginExtension<core::IExportExtension>
{
public:
    using TPluginExtension::TPluginExtension;
    Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &values) override
    {
        const auto project = core::SiteManager()->ById(values->GetValue("project_id").toInt());
        // An id that no project has gives a null exporter.
        return project ? std::make_shared<TSMExporter>(values->GetValue("data_type").toString(), TSite(*project)) : nullptr;
    }
};

} // namespace
} // namespace Announcer

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Announcer::TSubmit>(helper, context);
}

extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::makeOnMain<TSubTask>(helper, query<core::ISiteGeneric>(context));
}

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Announcer::TSubmissionGarbageCollector>(helper);
}

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Announcer::TSMExportExtension>(helper);
}

#include "zqVaxoKrnl/CoreUse.h"
#include "core/Coreinst.h"

namespace zqVaxoKrnl {

bool SiteLockHolder(int project, const Ref<core::IPluginHelper> &plugin)
{
    const auto sites = core::SiteManager();
    const auto site = sites && plugin ? sites->ById(project) : nullptr;
    return site && sites->Locks()->Held(site, plugin);
}

bool IsSiteLocked(int project)
{
    const auto plugins = core::PluginManager()->Extensions(core::IPluginExtension::iid);
    return std::any_of(plugins.begin(), plugins.end(), [&](const auto &plugin) { return SiteLockHolder(project, plugin); });
}

void ReleaseManagers()
{
    for (const char *name : {"jxReportOnline", "expmgr", "Timetabler", "sitemgr", "jobqueue", "configmgr", "Fetchmgr", "Logbookmgr",
                             "ntfmgr", "plugmgr", "jxFactory", "jxReport", "SessionxmlFactory", "logmgr", "evntmgr"})
        core::Core()->Register(name, {});
}

} // namespace zqVaxoKrnl

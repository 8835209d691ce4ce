#include "zqVaxoKrnl/CoreUse.h"
#include "core/Coreinst.h"
#include "zqVaxoCtrls/uProjectTree.h"

namespace zqVaxoKrnl {

bool IsSiteLocked(int project)
{
    const auto plugins = core::PluginManager()->Extensions(core::IPluginExtension::iid);
    return std::any_of(plugins.begin(), plugins.end(), [&](const auto &plugin) { return zqVaxoCtrls::IsSiteLockedByPlugin(project, plugin); });
}

bool OwnsTracking(const core::ISiteGeneric &project)
{
    const QString viewer = project.Value("STAT_USER").toString(); // a number, or a name
    return viewer.isEmpty() || viewer == "0";
}

void ReleaseManagers()
{
    for (const char *name : {"jxReportOnline", "expmgr", "Timetabler", "sitemgr", "jobqueue", "configmgr", "Fetchmgr", "Logbookmgr",
                             "ntfmgr", "plugmgr", "jxFactory", "jxReport", "SessionxmlFactory", "Sessionport", "logmgr", "evntmgr"})
        core::Core()->Register(name, {});
}

} // namespace zqVaxoKrnl

#include "zqVaxoKrnl/CoreUse.h"
#include "core/Coreinst.h"
#include "zqVaxoCtrls/uProjectTree.h"

namespace zqVaxoKrnl {

QStringList ToolsAtWork(int project)
{
    QStringList names;
    for (const auto &plugin : core::PluginManager()->Extensions(core::IPluginExtension::iid)) {
        if (zqVaxoCtrls::IsSiteLockedByPlugin(project, plugin))
            names += plugin->Info().shortCaption;
    }
    return names;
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

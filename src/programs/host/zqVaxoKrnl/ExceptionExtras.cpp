#include "zqBase/Ulogout.h"
#include "zqVaxoKrnl/ExceptionExtras.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "core/Tasks.h"
#include "zqVaxoKrnl/updates/Revisions.h"

namespace zqVaxoKrnl {

static QString coreInfo()
{
    const Revisions revisions = ReadRevisions();
    return QStringLiteral("  <Core Revision=\"%1\" DBRevision=\"%2\" Revision_History=\"%3\" />")
        .arg(revisions.program)
        .arg(revisions.database)
        .arg(revisions.history.toHtmlEscaped());
}

static QString item(const char *interface, const core::IPluginExtension &extension, const QString &more = {})
{
    return QStringLiteral("    <Item Name=\"%1\" Plugin=\"%2\"%3/>")
        .arg(interface, extension.GetPluginHelper()->Info().name.toHtmlEscaped(), more);
}

static QString site(const Ref<core::ISiteGeneric> &project)
{
    return QStringLiteral(" Site=\"%1\" SID=\"%2\" SSID=\"%3\"")
        .arg(project ? project->GetDescription().toHtmlEscaped() : QString(), QString::number(project ? project->GetId() : -1),
             QString::number(project ? project->GetServerId() : -1));
}

template<class I>
static bool describe(const Ref<core::IPluginExtension> &extension, const char *name, QString &line)
{
    const auto found = query<I>(extension);
    if (!found)
        return false;
    line = item(name, *extension);
    try {
        if constexpr (std::is_same_v<I, core::ITask>) {
            static const char *const states[] = {"Stopped", "Start pending", "Stop pending", "Running", "Continue pending",
                                                 "Pause pending", "Paused"};
            const int state = found->Status();
            line = item(name, *extension,
                        site(found->GetSite())
                            + QStringLiteral(" AddInfo=\"Task status: %1\"").arg(state >= 0 && state < 7 ? states[state] : ""));
        } else if constexpr (std::is_same_v<I, core::IPluginForm>) {
            line = item(name, *extension, site(found->GetSite()));
        }
    } catch (...) {
        line = item(name, *extension, QStringLiteral(" State=\"dead\" "));
    }
    return true;
}

static QString extensionsInfo()
{
    QStringList lines("  <Extensions>");
    if (const auto instances = core::InstanceManager()) {
        for (const auto &extension : instances->Instances()) {
            QString line;
            describe<core::ITask>(extension, "ITask", line) || describe<core::IMultiTask>(extension, "IMultiTask", line)
                || describe<core::IDashboardExtension>(extension, "IDashboardExtension", line)
                || describe<core::IForm>(extension, "IForm", line)
                || describe<core::IExportExtension>(extension, "IExportExtension", line)
                || describe<core::IPluginConfigurator>(extension, "IPluginConfigurator", line)
                || describe<core::INotifyForm>(extension, "INotifyForm", line)
                || describe<core::INotifyHistory>(extension, "INotifyHistory", line)
                || describe<core::INotifyMeX>(extension, "INotifyMeX", line)
                || describe<core::IPluginForm>(extension, "IPluginForm", line)
                || describe<core::ITaskForm>(extension, "ITaskForm", line)
                || describe<core::IGarbageCollector>(extension, "IGarbageCollector", line);
            lines.append(line);
        }
    }
    lines.append("  </Extensions>");
    return lines.join("\r\n");
}

static QList<int> s_registered;

void RegisterExceptionExtras()
{
    if (s_registered.isEmpty())
        s_registered = {zqBase::RegisterExternalInfo(coreInfo), zqBase::RegisterExternalInfo(extensionsInfo)};
}

void UnregisterExceptionExtras()
{
    for (const int id : std::exchange(s_registered, {}))
        zqBase::UnregisterExternalInfo(id);
}

} // namespace zqVaxoKrnl

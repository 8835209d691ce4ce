/*
 * Finds the reports that a task offers and the clients who may see them. A task can offer reports
 * through either of two interfaces, and IReportableTask goes first where it has both.
 * permittedClients narrows down allClients by project and tool, and namesOf turns such a list into
 * text.
 */
#include "Timetabstub/TaskReports.h"
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include "zqBase/OnlineService.h"
#include <QRegularExpression>

namespace Timetabstub {

bool hasReports(const Ref<core::ITask> &task)
{
    return (query<core::IReportableTask>(task) || query<core::IReportable>(task)) && task->GetCanPublish();
}

QStringList reportIds(const Ref<core::ITask> &task)
{
    QString listed;
    if (const auto reports = query<core::IReportableTask>(task))
        listed = reports->getAvailReports();
    else if (const auto others = query<core::IReportable>(task))
        listed = others->getAvailReports();
    // An id is either quoted or a run without separators: RK12;nothing, "RK13" gives RK12, nothing
    // and RK13.
    static const QRegularExpression item(QStringLiteral(R"re("([^"]+)"|([^,;"\s]+))re"));
    QStringList ids;
    // Just one of the two groups takes part in a match and the other is empty, so their sum is the
    // id.
    for (const auto &found : item.globalMatch(listed))
        ids << found.captured(1) + found.captured(2);
    return ids;
}

bool isPublishingInstalled()
{
    const auto has = [](const QString &manager) { return core::Core()->Find(manager) || !platform::libraryFile(manager).isEmpty(); };
    return zqBase::HasOnlineService() && has("clients") && has("sendmgr2");
}

Clients allClients()
{
    Clients all;
    if (const auto manager = core::manager<clients::IClientManager>("clients")) {
        for (int i = 0; i < manager->GetClientCount(); ++i)
            all << manager->GetClient(i);
    }
    // The other functions here use the clients without a check for null.
    all.removeAll(nullptr);
    return all;
}

Clients permittedClients(const ITaskDefinition &definition)
{
    const auto site = definition.Site();
    Clients permitted = allClients();
    permitted.removeIf([&](const auto &client) {
        // Permission is given for a project, so without a site nobody is left.
        return !site || !client->HasPermission(site->GetId(), definition.PluginHelper()->Info().name);
    });
    return permitted;
}

QString namesOf(const Clients &clients)
{
    QStringList names;
    for (const auto &client : clients)
        names << client->GetName();
    return names.join(", ");
}

} // namespace Timetabstub

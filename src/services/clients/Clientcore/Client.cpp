/*
 * Keeps a client's access to the services of a project and merges an edit into an account that may
 * have changed meanwhile. Inactive services are removed from the map instead of stored, so a
 * missing service and an inactive one compare as equal.
 */
#include "Clientcore/Client.h"
#include "core/Coreinst.h"

namespace Clientcore {

QString ServiceCaption(const QString &service)
{
    const auto tool = core::PluginManager()->ByName(service);
    return tool ? tool->Info().shortCaption : service;
}

void TSitesClient::SetAccess(const QString &service, const TServiceAccess &access)
{
    if (access.status == Inactive)
        m_services.remove(service);
    else
        m_services.insert(service, access);
}

bool TSitesClient::HasActiveService() const
{
    return std::ranges::any_of(m_services, [](const TServiceAccess &access) { return access.status == Active; });
}

TClientViewer WithChanges(TClientViewer current, const TClientViewer &before, const TClientViewer &edited)
{
    for (const auto field : {&TClientViewer::name, &TClientViewer::login, &TClientViewer::password, &TClientViewer::notes, &TClientViewer::state}) {
        if (edited.*field != before.*field)
            current.*field = edited.*field;
    }
    if (edited.profileId != before.profileId)
        current.profileId = edited.profileId;
    for (const int project : before.sites.keys()) {
        if (!edited.sites.contains(project))
            current.sites.remove(project);
    }
    for (const auto &[project, site] : edited.sites.asKeyValueRange()) {
        if (!before.sites.contains(project) && !current.sites.contains(project))
            current.sites.insert(project, {});
        for (const QString &service : Services) {
            // Only what the editor changed is carried over: if he switched Zarazi and a
            // synchronisation switched Radovoz, both changes stay. A site that was removed
            // meanwhile comes back if its access was edited.
            if (site.Access(service) != before.sites.value(project).Access(service))
                current.sites[project].SetAccess(service, site.Access(service));
        }
    }
    return current;
}

} // namespace Clientcore

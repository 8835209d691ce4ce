/*
 * Holds a site's services and contacts in memory, so that the getters needn't read the database.
 * Only Reload replaces the lists.
 */
#pragma once
#include "Watchmgr/Watchmgr.h"

namespace Watchmgr {

// A site's stored services and contacts, completed from the catalogue.
class TmonProject : public Object<ImonProject>
{
public:
    explicit TmonProject(const Ref<core::ISiteGeneric> &site);
    void Reload();

    Ref<core::ISiteGeneric> GetSite() const override { return m_site; }
    TmonProjectEvents &Events() override { return m_events; }
    bool HasData() const override { return m_hasData; }
    TClientServices GetServices() const override { return m_services; }
    TClientLabels GetLabels() const override { return m_labels; }
    int GetServicesStatus() const override;
    QDateTime GetMinServiceTimeStart() const override;

private:
    const Ref<core::ISiteGeneric> m_site;
    // Taken once, so every reload reads the rows of the same site.
    const int m_serverId;
    TmonProjectEvents m_events;
    TClientServices m_services;
    TClientLabels m_labels;
    // False until a reload has found the catalogue, the services and the contacts.
    bool m_hasData = false;
};

} // namespace Watchmgr

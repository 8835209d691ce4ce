/*
 * Turns the stored XML of a site into lists of services and contacts. Reload reads the catalogue
 * and the site's two blocks, servicesOf and labelsOf make the lists, and the listener is told
 * last, when everything is in place. The status and the earliest start are worked out from the
 * services at each call.
 */
#include "Watchmgr/Project.h"
#include "Watchmgr/Store.h"

using zqxml::TXmlNode;

namespace Watchmgr {

// Each entry of the catalogue gives one service, whether the site uses it or not. The site's
// attributes overwrite those of the catalogue, and stored items that the catalogue lacks are left
// out. A port that is empty or "0" becomes the default one, while a stored "8080" stays.
static TClientServices servicesOf(TXmlNode catalogue, TXmlNode stored)
{
    TClientServices services;
    for (const TXmlNode kind : catalogue.Elements("item")) {
        TmonObject service(kind);
        const TXmlNode item = FindChild(stored, "item", "sv_id", kind.GetAttrValue("sv_id"));
        for (auto attribute = item.GetAttributes(); attribute; attribute = attribute.GetNext())
            service.SetValue(attribute.GetName(), attribute.GetValue());
        // Set after the copying, so it depends on whether an item is stored and not on what the
        // item says.
        service.SetValue("active", item ? "1" : "0");
        if (service.GetValue("cs_port").isEmpty() || service.GetValue("cs_port") == u"0")
            service.SetValue("cs_port", service.GetValue("sv_DefPort"));
        services += service;
    }
    return services;
}

// The oldest is the primary contact.
static TClientLabels labelsOf(TXmlNode stored)
{
    TClientLabels labels;
    for (const TXmlNode element : stored.Elements("label")) {
        TmonObject label(element);
        label.GetNode().FreeAttribute("modified"); // the service may send our marks back
        label.GetNode().FreeAttribute("master_label");
        if (!label.IsOn("deleted"))
            labels += label;
    }
    // Compared as numbers, since as text "10" would come before "9". Deleted contacts are already
    // gone, so the next oldest takes their place.
    const auto master = std::ranges::min_element(labels, {}, [](const TmonObject &label) { return label.GetValue("id_cntLabel").toLongLong(); });
    if (master != labels.end())
        master->SetValue("master_label", "1");
    return labels;
}

TmonProject::TmonProject(const Ref<core::ISiteGeneric> &site) : m_site(site), m_serverId(site->GetServerId())
{
    Reload();
}

void TmonProject::Reload()
{
    TmonStore store;
    const auto catalogue = store.ReadManual("mnService"), services = store.ReadSite(ServicesBlock, m_serverId), labels = store.ReadSite(LabelsBlock, m_serverId);
    const auto node = [](const std::optional<TmonObject> &stored) { return stored ? stored->GetNode() : TXmlNode(); };
    m_services = servicesOf(node(catalogue), node(services));
    m_labels = labelsOf(node(labels));
    // All three must have been stored. A catalogue alone already gives services, but they say
    // nothing about the site.
    m_hasData = catalogue && services && labels;
    if (services)
        KeepForDebugging(QString("project_services_%1").arg(m_serverId), services->GetNode());
    if (labels)
        KeepForDebugging(QString("project_labels_%1").arg(m_serverId), labels->GetNode());
    if (m_events.Reloaded)
        m_events.Reloaded();
}

// The highest status among the services wins: flags "0" and "3" give 2. An unknown flag counts as
// 0 but isn't settled, so "9" alone gives -1, unless another service has a known status.
int TmonProject::GetServicesStatus() const
{
    static const QHash<QString, int> known{{"1", 1}, {"2", 1}, {"3", 2}, {"6", 2}, {"4", 3}, {"7", 3}, {"5", 4}, {"8", 4}};
    int status = 0;
    bool isSettled = true;
    for (const TmonObject &service : m_services) {
        const QString flag = service.GetValue("cs_flag");
        status = std::max(status, known.value(flag));
        isSettled = isSettled && (flag.isEmpty() || flag == u"0");
    }
    return status || isSettled ? status : -1;
}

QDateTime TmonProject::GetMinServiceTimeStart() const
{
    // Starts with the present, so this is also the result if no service has a valid time, and
    // later times are never returned.
    QDateTime earliest = QDateTime::currentDateTime();
    for (const TmonObject &service : m_services) {
        if (const QDateTime start = QDateTime::fromString(service.GetValue("cs_TimeStart"), "yyyy-MM-dd hh:mm:ss"); start.isValid())
            earliest = std::min(earliest, start);
    }
    return earliest;
}

} // namespace Watchmgr

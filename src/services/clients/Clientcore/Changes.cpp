/*
 * Turns the difference between two states of a client account into a package for the service and
 * into lines of text for the user. RegisterClientChange makes an empty package and lets a
 * TChangeWriter fill it: with the whole account if it is new, with the differences after an edit,
 * or with just a state. Sites stand in one list of the package and the client's permissions refer
 * to them by id, so a site is entered before its permission. UpdateParameters reads that list back
 * from the finished package when it is sent.
 */
#include "Clientcore/Changes.h"
#include "Sessionxml/Wire.h"
#include "Sessionxml/xmlPackages.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/uTools.h"

namespace Clientcore {

using Sessionxml::PackageBody, zqxml::TXmlDocument, zqxml::TXmlNode;

namespace {

// Serves one change and keeps references to it, so the TClientChange has to outlive the writer.
// The XML and uploadNeeded are written as differences are found, while the texts about sites are
// first collected in lists and told at the end.
class TChangeWriter
{
public:
    // The client's element is added at once. An edit without differences therefore still has a
    // package with a client in it, and only uploadNeeded tells whether it is worth sending.
    TChangeWriter(const TViewerManager &engine, TClientChange &change)
        : m_engine(engine), m_change(change), m_before(change.before), m_client(change.client),
          m_element(PackageBody(change.package).FirstElement("clients").AppendElement("client"))
    {
        m_element.SetAttrValue("id", m_client.serverId);
    }

    void writeState(const QString &state) { set("state", state); }

    // Nothing is compared here and no texts are made. Every service is written for each site, the
    // inactive ones too.
    void writeNew()
    {
        set("companyName", m_client.name);
        set("login", m_client.login);
        set("password", m_client.password);
        set("state", m_client.state);
        set("notes", m_client.notes);
        set("profile", m_engine.Profile(m_client.profileId).outerName);
        for (const auto &[id, site] : m_client.sites.asKeyValueRange()) {
            // A project that has been deleted locally may still be in the account's list. It is
            // passed over, as there is no address or description to send.
            if (const auto project = core::SiteManager()->ById(id)) {
                for (const QString &service : Services)
                    addProjectPermission(addSiteElement(*project, "add"), service, site.Access(service));
            }
        }
    }

    void writeEdit()
    {
        compare(&TClientViewer::login, "login", tr("Login changed"), true);
        compare(&TClientViewer::name, "companyName", tr("Client name changed"), true);
        // With false the text says only that the value has changed, so neither the old nor the new
        // password is shown.
        compare(&TClientViewer::password, "password", tr("Password changed"), false);
        compare(&TClientViewer::notes, "notes", tr("Notes changed"), false);
        if (m_client.profileId != m_before.profileId) {
            const TProfile profile = m_engine.Profile(m_client.profileId);
            set("profile", profile.outerName);
            tell(tr("Customization profile changed"), fromTo(ProfileCaption(m_engine.Profile(m_before.profileId)), ProfileCaption(profile)));
        }
        for (const auto &[id, site] : m_before.sites.asKeyValueRange()) {
            if (const auto project = core::SiteManager()->ById(id); project && !m_client.sites.contains(id)) {
                // The site is listed without a state of its own, and the permission without a
                // service carries the "delete". The access that is lost decides in which list the
                // user reads of it, since only active services call for the warning.
                addProjectPermission(addSiteElement(*project, {}), {}, {"delete"});
                (site.HasActiveService() ? m_deletedActive : m_deleted) += platform::readableUrl(project->GetUrl());
            }
        }
        for (const int id : m_client.sites.keys()) {
            if (const auto project = core::SiteManager()->ById(id))
                compareSite(*project);
        }
        // This comes last because both loops above fill the lists that it tells.
        tellSites();
    }

private:
    void set(const char *attribute, const QString &value)
    {
        m_element.SetAttrValue(attribute, value);
        m_change.uploadNeeded = true;
    }

    static QStringList fromTo(const QString &from, const QString &to) { return {tr("from ") + from, tr("to   ") + to}; }

    void compare(QString TClientViewer::*field, const char *attribute, const QString &text, bool showValues)
    {
        if (m_client.*field == m_before.*field)
            return;
        set(attribute, m_client.*field);
        tell(text, showValues ? fromTo(m_before.*field, m_client.*field) : QStringList());
    }

    void compareSite(const core::ISiteGeneric &project)
    {
        const bool added = !m_before.sites.contains(project.GetId());
        const QString url = platform::readableUrl(project.GetUrl());
        // The user is told of the new site even if it has no service yet. The package gets it only
        // when the loop below finds one that differs.
        if (added)
            m_added += url;
        for (const QString &service : Services) {
            // A newly added site isn't in m_before. value() then gives an empty site whose
            // services are all inactive, so the same comparison serves for both cases.
            const TServiceAccess was = m_before.sites.value(project.GetId()).Access(service), is = m_client.sites[project.GetId()].Access(service);
            // Reports matter only while the service stays active. From "{V002}" to "{V002},{V003}"
            // is a change of permissions, but an empty new list is not taken as one, and neither
            // are other reports of an inactive service.
            if (is.status == was.status && (is.status != Active || is.reports == was.reports || is.reports.isEmpty()))
                continue;
            addProjectPermission(addSiteElement(project, added ? "add" : "update"), service, is);
            if (is.status == was.status)
                m_permissions[url] += ServiceCaption(service);
            else if (is.status == Active)
                m_activated[service] += url + tr("; permissions granted to view %1").arg(is.allReports ? tr("all reports") : tr("custom reports"));
            else
                m_deactivated[service] += url;
        }
    }

    // Adds it once for a project. Gives the id by which the package knows it: a negative one where the service doesn't yet.
    QString addSiteElement(const core::ISiteGeneric &project, const QString &state)
    {
        // The reference points into the hash and is filled below, so nothing may be inserted into
        // m_siteIds before that. Later calls for the project return here, which means that the
        // state given first is the one that stays.
        QString &id = m_siteIds[project.GetId()];
        if (!id.isEmpty())
            return id;
        // The counter moves only when it is used. Projects with the server ids 0, 57 and 0 get
        // "-1", "57" and "-2".
        id = QString::number(project.GetServerId() ? project.GetServerId() : m_nextTemporaryId--);
        TXmlNode site = PackageBody(m_change.package).FirstElement("sites").AppendElement("site");
        site.SetAttrValue("id", id);
        site.SetAttrValue("url", project.GetUrl());
        site.SetAttrValue("description", project.GetDescription());
        if (!state.isEmpty())
            site.SetAttrValue("state", state);
        m_change.uploadNeeded = true;
        return id;
    }

    void addProjectPermission(const QString &site, const QString &service, const TServiceAccess &access)
    {
        // The list is made with its first permission, so a client without changed permissions has
        // none in the package.
        if (!m_element.FirstElement("permitions"))
            m_element.AppendElement("permitions");
        TXmlNode project = m_element.FirstElement("permitions").AppendElement("project");
        project.SetAttrValue("site", site);
        if (!service.isEmpty())
            project.SetAttrValue("service", service);
        project.SetAttrValue("state", access.status);
        if (access.status != Inactive)
            project.SetAttrValue("permition", access.reports);
    }

    void tell(const QString &heading, const QStringList &items, const QString &warning = {})
    {
        // An empty line parts the messages from each other, but none comes before the first. An
        // empty list of texts thus keeps its meaning that nothing has changed.
        if (!m_change.texts.isEmpty())
            m_change.texts += QString();
        m_change.texts += heading;
        for (const QString &item : items)
            m_change.texts += u'\t' + item;
        if (!warning.isEmpty())
            m_change.texts += warning;
    }

    void tellSites()
    {
        // The sites are taken by value, so sorting leaves the collected list as it was. An empty
        // list gives no heading either.
        const auto tellSorted = [this](const QString &heading, QStringList sites, const QString &warning = {}) {
            sites.sort();
            if (!sites.isEmpty())
                tell(heading, sites, warning);
        };
        tellSorted(tr("Sites added to the Client Sites list:"), m_added);
        const QString deleted = tr("Sites deleted from the Client Sites list:");
        tellSorted(deleted, m_deleted);
        tellSorted(deleted, m_deletedActive, tr("Important! Access to all reports for this site(s) will be deactivated!"));
        // An entry comes into being only when a site is added to it, so no empty list can turn up
        // here. The services follow in the order of their keys.
        for (const auto &[service, sites] : m_activated.asKeyValueRange())
            tell(tr("%1 service activated for the sites:").arg(ServiceCaption(service)), sites);
        for (const auto &[service, sites] : m_deactivated.asKeyValueRange()) {
            tell(tr("%1 service deactivated for:").arg(ServiceCaption(service)), sites,
                 tr("Important! Access to the reports of this service will be deactivated for this site(s)."));
        }
        for (const auto &[site, services] : m_permissions.asKeyValueRange())
            tell(tr("Site %1 : permissions have changed\r\nto view reports of the following services :").arg(site), services);
    }

    const TViewerManager &m_engine;
    TClientChange &m_change;
    const TClientViewer &m_before, &m_client;
    TXmlNode m_element;
    QHash<int, QString> m_siteIds;
    int m_nextTemporaryId = -1;
    QStringList m_added, m_deleted, m_deletedActive;
    QMap<QString, QStringList> m_activated, m_deactivated; // by service
    QMap<QString, QStringList> m_permissions;              // by site
};

} // namespace

// The writer and RequestClientList look up "sites" and "clients" and append to them without making
// them first, so both have to be here from the start.
TXmlDocument NewClientPackage()
{
    const TXmlDocument package = Sessionxml::NewPackage();
    Sessionxml::PackageHeader(package).SetAttrValue("version", "2");
    PackageBody(package).AppendElement("sites");
    PackageBody(package).AppendElement("clients");
    package.GetRootNode().AppendElement("fault");
    return package;
}

// The account's own state is sent for a StateChange, so the caller sets it in `client` beforehand.
// `before` matters only for an edit.
TClientChange RegisterClientChange(const TViewerManager &engine, TEditState state, const TClientViewer &before, const TClientViewer &client)
{
    TClientChange change{state, before, client, NewClientPackage()};
    TChangeWriter writer(engine, change);
    if (state == TEditState::New)
        writer.writeNew();
    else if (state == TEditState::Edit)
        writer.writeEdit();
    else
        writer.writeState(state == TEditState::Delete ? "delete" : client.state);
    return change;
}

QString UpdateParameters(const TXmlDocument &package)
{
    Sessionxml::TParams params;
    int count = 0;
    for (const TXmlNode site : PackageBody(package).FirstElement("sites").Elements("site")) {
        // The address is encoded as UTF-8 bytes, and fromLatin1 then carries each encoded byte
        // over as one character.
        const QByteArray url = zqUtils::XorEncode(zqBase::ServiceKey(zqBase::ClientsKey), site.GetAttrValue("url").toUtf8());
        params.Add(QString("s_%1").arg(++count), QString("a,%1,%2").arg(site.GetAttrValue("id"), QString::fromLatin1(url)));
    }
    // Two sites give s_1, s_2, RECC=2 and pr=0. A package without sites, such as the request for
    // the client list, gives pr=1 alone.
    return count ? params.Add("RECC", count).Add("pr", 0) : params.Add("pr", 1);
}

} // namespace Clientcore

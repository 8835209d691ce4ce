// The stand-in's client accounts and branding profiles: all of `viewer`. Add it after the projects' and the reports' commands.
#pragma once
#include "online/Projects.h"
#include "online/Reports.h"

// The state that a test and the handlers share. One counter, stamp, dates changes to clients and
// profiles alike, so a viewer can ask for what is newer than its own copy. Both also draw their
// ids from lastId, so the first one made gets 11.
struct OnlineClients
{
    struct Access
    {
        QString state, reports;
    };
    struct Client
    {
        QMap<QString, QString> fields;             // companyName, login, password, notes, state, profile (its outer name)
        QMap<int, QMap<QString, Access>> sites{};  // by the service's id of the site, and by service
        int stamp = 0;
    };
    struct Profile
    {
        QString name;
        QByteArray archive;
        int stamp = 0;
    };
    QMap<int, Client> clients;
    QMap<int, Profile> profiles;
    QMap<QString, QString> languages{{"de", "Deutsch"}, {"en", "English"}, {"fr", "Français"}};
    int stamp = 1, lastId = 10;
    // For the kinds "sync", "update", "setBinary", "getLanguageList", "queued", "data", "routed", "route": the next answer's XML.
    QMap<QString, QByteArray> nextAnswer;
    QStringList asked; // their kinds

    // The client's own stamp is the raised common one, so the next sync() reports it. Without a
    // state it becomes active.
    int add(Client client)
    {
        client.stamp = ++stamp;
        client.fields["state"] = client.fields.value("state", "active");
        clients[++lastId] = client;
        return lastId;
    }
    // The id must exist, because the map would make an empty client for an unknown one.
    Client &change(int id) // as another computer would
    {
        clients[id].stamp = ++stamp;
        return clients[id];
    }
};

// Answers one request. The constructor sorts the XML of the block "data" into lists of attributes
// by element name, kind() tells from them what is asked, and answer() runs the matching method on
// the shared data. It holds references to the request and the data, so it must not outlive them.
class OnlineViewerCommand
{
public:
    OnlineViewerCommand(OnlineService &service, OnlineClients &data, OnlineProjects &projects, const OnlineRequest &request)
        : m_service(service), m_data(data), m_projects(projects), m_request(request)
    {
        // Nesting is dropped: elements of one name stand in one list, in the order of the
        // document. The reader moves on in the loop's head, so continue skips nothing. Each CDATA
        // section is decoded from Base64 by itself and appended to the bytes.
        for (QXmlStreamReader xml(request.block("data")); !xml.atEnd(); xml.readNext()) {
            if (xml.isCDATA())
                m_bytes += QByteArray::fromBase64(xml.text().toLatin1());
            if (!xml.isStartElement())
                continue;
            Element element;
            for (const QXmlStreamAttribute &attribute : xml.attributes())
                element[attribute.name().toString()] = attribute.value().toString();
            m_elements[xml.name().toString()] += element;
        }
    }

    QString kind() const
    {
        // A "getBinary" is told apart by the queryType of its first object. Without a named
        // command the header decides, and without that it is an update.
        const QString command = first("command")["name"];
        return command == "getBinary" ? first("object")["queryType"] : !command.isEmpty() ? command : first("header").value("command", "update");
    }

    QByteArray answer()
    {
        // Kinds not named here go to getBinary(), which gives an empty list for those it doesn't
        // know.
        const QString what = kind();
        return (what == "sync" ? sync() : what == "update" ? update() : what == "setBinary" ? setBinary() : what == "getOffline" ? publish()
                : what == "getLanguageList" ? languageList() : getBinary(what)).toUtf8();
    }

private:
    using Element = QMap<QString, QString>;
    // A missing element gives an empty map, so looking up its attributes gives empty texts.
    Element first(const QString &name) const { return m_elements.value(name).value(0); }
    static QString number(qint64 value) { return QString::number(value); }
    static QString tag(const QString &name, const Element &attributes, const QString &content = {})
    {
        QString text = u'<' + name;
        // Line breaks are written as character references, since an XML reader turns raw ones in
        // attributes into spaces. They are replaced after the escaping, which would otherwise
        // spoil their ampersand. The content is inserted as it is and must be XML already.
        for (const auto &[key, value] : attributes.asKeyValueRange())
            text += u' ' + key + "=\"" + value.toHtmlEscaped().replace(u'\n', "&#10;") + u'"';
        return text + u'>' + content + "</" + name + u'>';
    }
    static QString status(int code, const QString &message, const QString &clients = {})
    {
        // Both texts go into one arg() call, so a percent sign with a digit in a client's data
        // isn't taken for a placeholder.
        return QString("<data><body><clients>%1</clients></body>%2</data>").arg(clients, tag("fault", {{"status", number(code)}, {"message", message}}));
    }
    QString outcome(const QString &body, int code = 0, const QString &message = {}) const
    {
        return tag("data", {}, tag("fault", {}, tag("error", {{"code", number(code)}, {"message", message}, {"ts", number(m_data.stamp)}})) + tag("body", {}, body));
    }

    QString sync() const
    {
        QString list;
        QHash<int, QString> known;
        for (const Element &client : m_elements.value("client")) {
            // What the viewer has, by id. Clients that no longer exist here are returned as blank,
            // so that it can drop them.
            known.insert(client["id"].toInt(), client["timestamp"]);
            if (!m_data.clients.contains(client["id"].toInt()))
                list += tag("client", {{"id", client["id"]}, {"state", "blank"}, {"timestamp", number(m_data.stamp)}});
        }
        for (const auto &[id, client] : m_data.clients.asKeyValueRange()) {
            // A client at stamp 5 is left out if the viewer sent "5", and sent whole if it sent
            // "4" or didn't list the client.
            if (known.value(id) == number(client.stamp))
                continue;
            QString permissions;
            for (const auto &[site, services] : client.sites.asKeyValueRange()) {
                const QString url = m_projects.sites.value(site)["site_url"];
                if (services.isEmpty())
                    permissions += tag("project", {{"id", number(site)}, {"site", url}, {"state", "empty"}});
                for (const auto &[service, access] : services.asKeyValueRange())
                    permissions += tag("project", {{"id", number(site)}, {"site", url}, {"service", service}, {"state", access.state}, {"permition", access.reports}});
            }
            Element fields = client.fields;
            fields.insert({{"id", number(id)}, {"timestamp", number(client.stamp)}});
            list += tag("client", fields, tag("permitions", {}, permissions));
        }
        return status(0, {}, list);
    }

    // All checks come before the first change, so a refused request leaves the data as it was.
    QString update()
    {
        Element sent = first("client");
        const QList<Element> sites = m_elements.value("site");
        // The parameters must repeat the sites of the XML in the same order: s_1 is "a,", the id,
        // a comma and the address, XORed and in hex; RECC is their number.
        for (int n = 1; const Element &site : sites) {
            const QByteArray url = onlineXor(OnlineService::clientsKey, site["url"].toUtf8()).toHex();
            if (m_request["s_" + number(n++)] != "a," + site["id"] + u',' + QString::fromLatin1(url) || m_request["RECC"] != number(sites.size()))
                return status(2, "The sites are not listed.");
        }
        if (m_request["pr"] != (sites.isEmpty() ? "1" : "0"))
            return status(2, "The parameter pr is wrong.");
        // Taken out so that it isn't stored among the fields. A missing id counts as 0 and means a
        // new client.
        int id = sent.take("id").toInt();
        if (id && !m_data.clients.contains(id))
            return status(3, "There is no such client.");
        for (const auto &[other, client] : m_data.clients.asKeyValueRange()) {
            // The client itself is left out of the comparison, so it may send its own login again.
            if (other != id && sent.contains("login") && client.fields.value("login") == sent["login"])
                return status(1, "This login is taken.");
        }
        if (!id)
            id = m_data.add({});
        // A new client is stamped twice, by add() and here; from stamp 1 it ends at 3, which is
        // also what the reply carries. Fields that weren't sent keep their values.
        OnlineClients::Client &client = m_data.change(id);
        client.fields.insert(sent);
        // Maps the ids as sent, which may be negative for new sites, to the real ones. The
        // projects below name their site by the sent id.
        QHash<QString, int> siteIds;
        for (const Element &site : sites)
            siteIds[site["id"]] = siteOf(site);
        for (const Element &project : m_elements.value("project")) {
            // Removes the whole site from the client, with all its services.
            if (project["state"] == "delete")
                client.sites.remove(siteIds[project["site"]]);
            else
                client.sites[siteIds[project["site"]]][project["service"]] = {project["state"], project["permition"]};
        }
        if (sent["state"] == "delete")
            m_data.clients.remove(id);
        // Has to follow the removal, so that sites only this client had lose their mark.
        markSharedSites();
        return status(0, {}, tag("client", {{"id", number(id)}, {"timestamp", number(m_data.stamp)}}));
    }

    int siteOf(const Element &site) // one that comes with a negative id is made
    {
        if (site["id"].toInt() > 0)
            return site["id"].toInt();
        // An address that is known already gives its existing site instead of a second one.
        for (const auto &[id, fields] : m_projects.sites.asKeyValueRange()) {
            if (fields.value("site_url") == site["url"])
                return id;
        }
        if (!site.contains("state"))
            return 0;
        // The map is sorted, so the last key is the highest: after 103 comes 104.
        const int id = m_projects.sites.isEmpty() ? 101 : m_projects.sites.lastKey() + 1;
        m_projects.sites[id] = {{"site_url", site["url"]}, {"description", site["description"]}};
        return id;
    }

    // Sets "Clients" to 1 on the sites that at least one client has, and to 0 on those that have
    // lost their last one. A site without the field counts as unmarked and is left alone.
    void markSharedSites()
    {
        QStringList changed;
        for (auto site = m_projects.sites.begin(); site != m_projects.sites.end(); ++site) {
            const bool shared = std::ranges::any_of(m_data.clients, [&](const auto &client) { return client.sites.contains(site.key()); });
            if (shared != (site->value("Clients") == "1")) {
                site->insert("Clients", number(shared));
                changed += number(site.key());
            }
        }
        // However many sites changed, the projects' stamp rises once and one message names them
        // all, such as "sites=101,104".
        if (!changed.isEmpty()) {
            ++m_projects.stamp;
            m_service.notify("\"sites=" + changed.join(u',') + u'"');
        }
    }

    QString object(int id, const Element &more = {}, const QString &content = {}) const
    {
        const OnlineClients::Profile profile = m_data.profiles.value(id);
        Element attributes{{"id", number(id)}, {"profile", profile.name}, {"ts", number(profile.stamp)}, {"size", number(profile.archive.size())}};
        // Attributes in more replace those of the same name.
        attributes.insert(more);
        return tag("object", attributes, content);
    }

    // Serves three requests: with a data element inside the root it stores an archive, with
    // revalent -1 it removes the profile, and otherwise it only assigns it to the listed clients.
    QString setBinary()
    {
        const QString name = first("object")["profile"];
        const auto found = std::ranges::find(m_data.profiles, name, &OnlineClients::Profile::name);
        int id = found == m_data.profiles.end() ? 0 : found.key();
        const Element data = m_elements.value("data").value(1); // the first is the root
        if (!data.isEmpty()) {
            // The checksum is taken over the decoded bytes, and a mismatch returns before anything
            // is stored.
            if (data["crc"].toLatin1() != onlineCrc(m_bytes))
                return outcome({}, 5, "The profile is damaged.");
            // A profile of the same name is replaced under its old id.
            id = id ? id : ++m_data.lastId;
            m_data.profiles[id] = {name, m_bytes, ++m_data.stamp};
            return outcome(tag("objects", {}, object(id)));
        }
        // Removing an unknown name does nothing, as its id is 0. The name "default" may be
        // assigned without a stored profile.
        if (first("object")["revalent"] == "-1")
            m_data.profiles.remove(id);
        else if (!id && name != "default")
            return outcome({}, 4, "There is no such profile.");
        for (const Element &client : m_elements.value("client")) {
            if (const auto account = m_data.clients.find(client["id"].toInt()); account != m_data.clients.end())
                account->fields["profile"] = name;
        }
        ++m_data.stamp;
        return outcome({});
    }

    QString getBinary(const QString &type) const
    {
        QList<int> wanted;
        for (const Element &asked : m_elements.value("object"))
            wanted += asked["id"].toInt();
        QString list;
        for (const auto &[id, profile] : m_data.profiles.asKeyValueRange()) {
            // One object for each client that uses the profile, matched by name. "routed" needs to
            // know only whether there are any, "route" returns them, "queued" lists every profile,
            // and "data" adds the archive of those asked for.
            QString routes;
            for (const auto &[viewer, client] : m_data.clients.asKeyValueRange()) {
                if (client.fields.value("profile") == profile.name)
                    routes += object(id, {{"viewer", number(viewer)}});
            }
            if (type == "queued" || (type == "routed" && !routes.isEmpty()))
                list += object(id);
            else if (type == "route" && wanted.contains(id))
                list += routes;
            else if (type == "data" && wanted.contains(id))
                list += object(id, {}, tag("data", {{"crc", QString::fromLatin1(onlineCrc(profile.archive))}}, "<![CDATA[" + QString::fromLatin1(profile.archive.toBase64()) + "]]>"));
        }
        return outcome(tag("objects", {}, list));
    }

    QString languageList() const
    {
        QString list;
        for (const auto &[id, name] : m_data.languages.asKeyValueRange())
            list += tag("lang", {{"id", id}, {"name", name}});
        return outcome(list);
    }

    QString publish() const
    {
        QString list;
        for (const auto &[id, client] : m_data.clients.asKeyValueRange()) {
            // A client without access to this site or service gives an empty state and is left
            // out.
            if (client.sites.value(first("command")["id_site"].toInt()).value(m_request["plugin"]).state == "active")
                list += tag("client", {{"id", number(id)}});
        }
        return outcome(tag("clients", {}, list));
    }

    OnlineService &m_service;
    OnlineClients &m_data;
    OnlineProjects &m_projects;
    const OnlineRequest &m_request;
    QHash<QString, QList<Element>> m_elements; // by name
    QByteArray m_bytes;
};

inline std::shared_ptr<OnlineClients> addClientCommands(OnlineService &service, const std::shared_ptr<OnlineProjects> &projects,
                                                        const std::shared_ptr<OnlineReports> &reports = {})
{
    // Handlers and test share this object, so a test can change clients between two requests and
    // see what a request has done.
    const auto clients = std::make_shared<OnlineClients>();
    service.onLogOn([clients](OnlineReply &reply) { reply.add("s_clients_crc", clients->stamp); });
    service.on("viewer", [=, &service](const OnlineRequest &request, OnlineReply &reply) {
        OnlineViewerCommand command(service, *clients, *projects, request);
        const QString kind = command.kind();
        clients->asked += kind;
        if (kind == "getOffline" && reports)
            reports->published += request.block("data");
        // A prepared answer is used once and takes the place of the command, which then changes
        // nothing. The stamp is added afterwards because the command may have raised it.
        reply.addXml("data", clients->nextAnswer.contains(kind) ? clients->nextAnswer.take(kind) : command.answer());
        reply.add("s_clients_crc", clients->stamp);
    });
    return clients;
}

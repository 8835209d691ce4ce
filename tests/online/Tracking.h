// The stand-in's visitor tracking and the subscription to monitoring: a site's activation, settings, pages, groups and transaction
// types; a set of scripts; and the counter at /hit, to which these report.
#pragma once
#include "online/Projects.h"
#include <QUrlQuery>

// Keeps what is known of each tracked site, answers the commands that read or change it, and hands
// out the scripts that count visits. addTrackingCommands() makes one object that the handlers
// share, while the sites' settings live in the projects' object. save() changes rows, raises their
// version and sends a notice; deliver() reads ids in the form of such notices and gives the rows
// with their stamp. The page script sets variables, the external script sends them to /hit, and
// there they become a Hit.
struct OnlineTracking
{
    using Rows = QMap<int, QString>; // by id: a name, or of a page "name,group,transaction,amount"; names as they travel
    struct Site
    {
        QString master;
        QMap<QString, Rows> data; // "pages", "pgroups", "ptrans"
        // Counts the saves of each kind of data. Clearing the data doesn't reset it.
        QMap<QString, int> versions;
        int monitor = 0;
    };
    struct Hit
    {
        int site, page;
        QString name;
    };
    QMap<int, Site> sites;
    QList<Hit> hits;
    // One counter serves all sites and kinds, so new ids don't collide between them.
    int nextId = 501;                 // of pages, groups and types
    int codeVersion = 12, minVersion = 10;
    QString counter;                  // the address that the scripts report to

    // XOR undoes itself, so plain() with the same key gives the text back. Hex turns the bytes
    // into characters that fit in a line.
    static QString scrambled(const QString &text, const QByteArray &key = OnlineService::textKey) { return QString::fromLatin1(onlineXor(key, text.toUtf8()).toHex()); }
    static QString plain(const QString &hex, const QByteArray &key = OnlineService::textKey) { return QString::fromUtf8(onlineXor(key, QByteArray::fromHex(hex.toLatin1()))); }
    // After three saves of its pages, site 101 gives "101:3"; a kind never saved gives 0. This
    // isn't const, because the lookups add what is missing.
    QString stamp(int site, const QString &kind) { return QString("%1:%2").arg(site).arg(sites[site].versions[kind]); }

    // The marks between dollar signs are left for the receiver to fill in. A frameset sets
    // sv_frameset in place of a page, which keeps the external script from counting it. The masks
    // in addScripts() search for this text, so the variable names, the comma after the site and
    // the form of the version must change in both places.
    QByteArray pageScript(bool frameset) const
    {
        return "<!--SORVANEDESK:BEGIN:{764EEF2E-BC11-45CF-8627-300CE1BA2219} version 0301." + QByteArray::number(codeVersion) + " -->\r\n"
            "<script type=\"text/javascript\">var sv_site = $SITE_ID$" + (frameset ? ", sv_frameset = 1" : ", sv_page = $PAGE_ID$, sv_name = \"$FILE_NAME$\"") + ";</script>\r\n"
            "<script type=\"text/javascript\" src=\"/sorvane.js\"></script>\r\n"
            "<!-- SORVANEDESK:END:{764EEF2E-BC11-45CF-8627-300CE1BA2219}-->\r\n";
    }
    // Needs the variables that pageScript() sets in the script element before it. The name is
    // encoded, so that an ampersand in it doesn't cut the query that /hit reads.
    QByteArray externalScript() const
    {
        return "function sv_count(site, page, name) {\n  new Image().src = '" + counter.toUtf8() + "?site=' + site + '&page=' + page + '&name=' + encodeURIComponent(name);\n}\n"
               "if (!window.sv_frameset)\n  sv_count(sv_site, sv_page, sv_name);\n";
    }
    void addScripts(OnlineReply &reply) const
    {
        reply.add("script", "EMBEDDED"), reply.add("Data_Crc", reply.addBlock("EMBEDDED", pageScript(false)));
        reply.add("frameset", "FRAMESET"), reply.add("frameset_crc", reply.addBlock("FRAMESET", pageScript(true)));
        reply.add("script_name_mask", R"re((?img)sv_name = "([^"]*)")re");
        reply.add("script_siteid_mask", R"((?im-g)sv_site = (.+),)");
        reply.add("script_pageid_mask", R"((?img)sv_page = (\d+))");
        reply.add("script_version_mask", R"((?img)version (\d+)\.(\d+))");
        // Downloads report as page 0, with the link's address in place of a file name.
        for (const QString scheme : {"http", "ftp", "https"})
            reply.add("download_" + scheme, "<a href=\"" + scheme + "://your.site/file.zip\" onclick=\"sv_count($SITE_ID$, 0, this.href)\">Download</a>");
        reply.add("data_encoding", "mime"), reply.add("min_script_ver", minVersion);
    }
};

namespace online_tracking {

using Tracking = std::shared_ptr<OnlineTracking>;
using Projects = std::shared_ptr<OnlineProjects>;

// Changes only what the request contains. Secrets come under the user key: the passwords and the
// master are kept as plain text, and the main page is scrambled again with the text key. The two
// passwords are read only along with locked_stat.
inline void takeSettings(const OnlineRequest &request, OnlineTracking::Site &site, OnlineProjects::Fields &fields)
{
    const auto secret = [&](const char *name) { return OnlineTracking::plain(request[name], OnlineService::userKey); };
    for (const char *name : {"locked_stat", "ip_filter", "stat_plan", "tz_bias", "w_day"}) {
        if (request.fields.contains(name))
            fields[name] = request[name];
    }
    if (request.fields.contains("locked_stat"))
        fields["guest_password"] = secret("guest_password"), fields["commerce_pass"] = secret("commerce_pass");
    if (request.fields.contains("main_page"))
        fields["main_page"] = OnlineTracking::scrambled(secret("main_page"));
    if (request.fields.contains("new_master"))
        site.master = secret("new_master");
}

inline void addSiteCommands(OnlineService &service, const Tracking &tracking, const Projects &projects)
{
    // Each of them names a site that exists, or makes it by its address; and each answer tells how the site stands.
    using Handler = std::function<void(int id, const OnlineRequest &, OnlineReply &)>;
    const auto on = [&](const char *command, bool changes, Handler handler) {
        service.on(command, [=, &service](const OnlineRequest &request, OnlineReply &reply) {
            // A known address wins over the id sent with it. An unknown id without an address
            // fails; a new address gets the id after the highest, or 101 for the first site.
            int id = request["id_site"].toInt();
            for (const auto &[known, fields] : projects->sites.asKeyValueRange())
                id = fields.value("site_url") == request["site_url"] ? known : id;
            if (!projects->sites.contains(id) && request["site_url"].isEmpty())
                return reply.fail(2104, "This site is not tracked.");
            if (!projects->sites.contains(id))
                projects->sites[id = projects->sites.isEmpty() ? 101 : projects->sites.lastKey() + 1] = {{"site_url", request["site_url"]}};
            handler(id, request, reply);
            // Read after the handler has run, so the answer shows what it has just changed.
            const OnlineProjects::Fields fields = projects->sites[id];
            reply.add("id_site", id), reply.add("id_local", request["id_local"]), reply.add("monitor", tracking->sites[id].monitor);
            for (const char *name : {"stat_action", "stat_plan", "tz_bias", "w_day", "locked_stat", "stat_active_date"})
                reply.add(name, fields.value(name, "0"));
            reply.add("clients", fields.value("Clients", "0"));
            // `changes` counts as 1 or 0, so the stamp moves only for commands that are marked as
            // changing a site.
            reply.add("s_sites_crc", projects->stamp += changes);
            if (changes)
                service.notify("sites=" + QString::number(id));
        });
    };
    on("check_site", false, [projects, &service](int id, const OnlineRequest &, OnlineReply &reply) {
        reply.add("check_stamp", "checked-" + QString::number(id));
        if (projects->sites[id].value("stat_action").toInt())
            service.notify("sites=" + QString::number(id));
    });
    const auto settings = [tracking, projects](int id, const OnlineRequest &request, OnlineReply &reply) {
        if (request.command == "active_stat")
            projects->sites[id].insert({{"stat_action", "1"}, {"stat_user", "0"}, {"stat_active_date", QString::number(QDate(1899, 12, 30).daysTo(QDate::currentDate()))}});
        takeSettings(request, tracking->sites[id], projects->sites[id]);
        reply.add("master", OnlineTracking::scrambled(tracking->sites[id].master, OnlineService::userKey));
    };
    on("active_stat", true, settings);
    on("update_stat", true, settings);
    on("set_urls", true, [projects](int id, const OnlineRequest &request, OnlineReply &) { projects->sites[id]["url_masks"] = request["url_masks"]; });
    on("deactive_stat", false, [tracking, projects](int id, const OnlineRequest &, OnlineReply &reply) {
        OnlineProjects::Fields &fields = projects->sites[id];
        // The new map is built from the old one before it replaces it, and only the address and
        // `Clients` survive. Master password, monitoring and versions stay as they are in the
        // tracking.
        fields = {{"site_url", fields["site_url"]}, {"Clients", fields.value("Clients", "0")}};
        tracking->sites[id].data.clear();
        reply.add("RECC", 1), reply.add("site_1", QString("%1,%2,%3").arg(id).arg(tracking->sites[id].monitor).arg(int(fields["Clients"] != "0")));
    });
    on("reset_stats", false, [tracking](int id, const OnlineRequest &, OnlineReply &) { tracking->hits.removeIf([id](const auto &hit) { return hit.site == id; }); });
    on("cntSubscribe", false, [tracking](int id, const OnlineRequest &request, OnlineReply &reply) {
        // The old value is needed below: `activated` is true only when monitoring goes from 0 to
        // something else, not from one value to another.
        const int before = std::exchange(tracking->sites[id].monitor, request["monitor"].toInt());
        reply.add("activated", !before && tracking->sites[id].monitor);
    });
    on("pre_pages", false, [tracking](int, const OnlineRequest &request, OnlineReply &reply) {
        // Sets ids aside for the client: with 501 next, a count of 3 gives 501 to 503, and 504 is
        // next.
        reply.add("first_id", tracking->nextId);
        reply.add("last_id", (tracking->nextId += request["count"].toInt()) - 1);
    });
    on("check_master", false, [tracking, &service](int id, const OnlineRequest &request, OnlineReply &reply) {
        if (OnlineTracking::plain(request["master"], OnlineService::userKey) != tracking->sites[id].master)
            return reply.fail(2100, "The master password is wrong.");
        // A kind whose stamp is out of date gets a notice such as pages=u101:all, and deliver()
        // takes "u101:all" as `ids`.
        for (const QString kind : {"pgroups", "ptrans", "pages"}) {
            if (request["stamp_" + kind] != tracking->stamp(id, kind))
                service.notify(QString("%1=u%2:all").arg(kind).arg(id));
        }
    });
}

// Takes the changes, and tells of them in notices.
inline void save(OnlineService &service, OnlineTracking &tracking, const QString &kind, const OnlineRequest &request, OnlineReply &reply)
{
    const int site = request["id_site"].toInt();
    QStringList changed, deleted, notices;
    for (int record = 1; record <= request["RECC"].toInt(); ++record) {
        // A change is "letter,id,values". With i a fresh id replaces the one sent, d removes the
        // row, and any other letter sets it. Commas after the second stay in the values, so a
        // page's row is kept in one piece.
        const QString change = request[(kind == "pages" ? "pg_" : "ids_") + QString::number(record)];
        const int id = change.startsWith("i,") ? tracking.nextId++ : change.section(u',', 1, 1).toInt();
        if (change.startsWith("d,"))
            tracking.sites[site].data[kind].remove(id), deleted += QString::number(id);
        else
            tracking.sites[site].data[kind][id] = change.section(u',', 2), changed += QString::number(id);
    }
    // Up to 50 ids are listed; with more, the notice says "all", which covers the deletions too.
    // Deleting 501 and 502 and changing 503 at site 101 gives d101:501;502,u101:503.
    if (!deleted.isEmpty() && deleted.size() <= 50)
        notices += QString("d%1:%2").arg(site).arg(deleted.join(u';'));
    if (!changed.isEmpty() || deleted.size() > 50)
        notices += QString("u%1:%2").arg(site).arg(changed.size() > 50 || deleted.size() > 50 ? "all" : changed.join(u';'));
    // Raised before the stamp is made, so the sender gets the new one and check_master finds it up
    // to date.
    ++tracking.sites[site].versions[kind];
    reply.add("id_site", site), reply.add("stamp", tracking.stamp(site, kind));
    service.notify(u'"' + kind + u'=' + notices.join(u',') + u'"');
}

// Takes ids like "u101:501;502,u102:all", one entry for each site. Records are numbered through
// all the sites, so each names its own, and an id that no longer exists gives no record.
inline void deliver(OnlineTracking &tracking, const QString &kind, const OnlineRequest &request, OnlineReply &reply)
{
    const QStringList changes = request["default"] == "1" ? QStringList{"u" + request["id_site"] + ":all"} : request["ids"].split(u',');
    int records = 0, stamps = 0;
    for (const QString &change : changes) {
        const int site = change.mid(1).section(u':', 0, 0).toInt();
        const QStringList ids = change.section(u':', 1).split(u';');
        OnlineTracking::Rows &rows = tracking.sites[site].data[kind];
        // An empty site gets two rows to begin with, but only if the request asks for the default.
        if (request["default"] == "1" && rows.isEmpty())
            rows = {{tracking.nextId, OnlineTracking::scrambled("Sale")}, {tracking.nextId + 1, OnlineTracking::scrambled("Subscription")}}, tracking.nextId += 2;
        reply.add("stamp_" + QString::number(++stamps), tracking.stamp(site, kind));
        reply.add("sync_" + QString::number(site), ids.contains("all") ? "yes" : "no");
        for (const auto &[id, values] : rows.asKeyValueRange()) {
            if (!ids.contains("all") && !ids.contains(QString::number(id)))
                continue;
            const QString number = QString::number(++records);
            reply.add("id_site_" + number, site);
            if (kind == "pages")
                reply.add("pg_" + number, QString("u,%1,%2,0").arg(id).arg(values));
            else
                reply.add("id_" + number, id), reply.add("name_" + number, values);
        }
    }
    reply.add("RECC_stamp", stamps), reply.add("RECC", records), reply.add("IDsConfirm", request["ids"]);
}

} // namespace online_tracking

// The handlers keep `service` by reference, so it must outlive them. The tracking is shared with
// the caller, who can read the hits and change the sites.
inline std::shared_ptr<OnlineTracking> addTrackingCommands(OnlineService &service, const std::shared_ptr<OnlineProjects> &projects)
{
    const auto tracking = std::make_shared<OnlineTracking>();
    tracking->counter = service.web().url("/hit");
    online_tracking::addSiteCommands(service, tracking, projects);
    for (const QString kind : {"pages", "pgroups", "ptrans"}) {
        service.on(kind, [=](const OnlineRequest &request, OnlineReply &reply) { online_tracking::deliver(*tracking, kind, request, reply); });
        service.on("save_" + kind, [=, &service](const OnlineRequest &request, OnlineReply &reply) { online_tracking::save(service, *tracking, kind, request, reply); });
    }
    service.on("get_script", [tracking](const OnlineRequest &request, OnlineReply &reply) { tracking->addScripts(reply), reply.add("IDsConfirm", request["ids"]); });
    service.on("get_script_ext", [tracking](const OnlineRequest &request, OnlineReply &reply) {
        reply.add("script", "EXTERNAL"), reply.add("Data_Crc", reply.addBlock("EXTERNAL", tracking->externalScript()));
        reply.add("data_encoding", "mime"), reply.add("min_script_ver", tracking->minVersion), reply.add("IDsConfirm", request["ids"]);
    });
    service.web().serve("/hit", [tracking, &service](const WebRequest &request) {
        const QUrlQuery values(QString::fromUtf8(request.path.mid(request.path.indexOf('?') + 1)));
        // The cookie can name sites that aren't to be counted: "101,102" between its marker and
        // the next semicolon leaves out visits to both.
        const QString site = values.queryItemValue("site"), excluded = QString::fromUtf8(request.value("Cookie")).section("vaxo=yoke&", 1).section(u';', 0, 0);
        // The lock lasts to the end of the if statement and so covers the change to `hits`, which
        // reset_stats also changes. An excluded visit gets the same empty answer.
        if (const auto locked = service.lock(); !excluded.split(u',').contains(site))
            tracking->hits += {site.toInt(), values.queryItemValue("page").toInt(), values.queryItemValue("name", QUrl::FullyDecoded)};
        return WebAnswer{.status = 204};
    });
    return tracking;
}

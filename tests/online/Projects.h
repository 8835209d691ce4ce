// The stand-in's projects: `sites` and `delete_res`.
#pragma once
#include "OnlineService.h"
#include <memory>

struct OnlineProjects
{
    using Fields = QMap<QString, QString>; // of a record, without its number: "site_url", "stat_action"
    QMap<int, Fields> sites;               // by the service's id
    int stamp = 1;
};

inline std::shared_ptr<OnlineProjects> addProjectCommands(OnlineService &service)
{
    const auto projects = std::make_shared<OnlineProjects>();
    service.onLogOn([projects](OnlineReply &reply) { reply.add("s_sites_crc", projects->stamp); });
    service.on("sites", [projects](const OnlineRequest &request, OnlineReply &reply) {
        QList<int> ids;
        for (const QString &id : request["ids"].split(u',', Qt::SkipEmptyParts))
            ids += id.mid(id[0].isLetter()).toInt();
        if (ids.isEmpty()) {
            ids = projects->sites.keys();
            reply.add("sync", "yes");
        }
        for (int record = 1; const int id : std::as_const(ids)) {
            const QString number = u'_' + QString::number(record++);
            reply.add("id_site" + number, id);
            const auto fields = projects->sites.value(id, {{"deleted", "1"}});
            for (const auto &[name, value] : fields.asKeyValueRange())
                reply.add(name + number, value);
        }
        reply.add("RECC", ids.size());
        reply.add("IDsConfirm", request["ids"]);
        reply.add("s_sites_crc", projects->stamp);
    });
    service.on("delete_res", [projects, &service](const OnlineRequest &request, OnlineReply &reply) {
        if (!projects->sites.remove(request["id_site"].toInt()))
            return reply.fail(5, "There is no such site.");
        ++projects->stamp;
        service.notify("sites=d" + request["id_site"]);
    });
    return projects;
}

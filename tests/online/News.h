// What the stand-in hands over when it has announced it: `news`, `get_countries`, and its thanks for `dump_journal`.
#pragma once
#include "OnlineService.h"

struct OnlineMessage
{
    QString subject, date; // "2026.12.24.18.30.00", in UTC
    QByteArray html;
};

inline void addNewsCommands(OnlineService &service, const QList<OnlineMessage> &news) // their ids count from 1
{
    service.on("news", [news](const OnlineRequest &request, OnlineReply &reply) {
        int record = 0;
        for (const QString &id : request["ids"].split(u',')) {
            const OnlineMessage message = news.value(id.toInt() - 1);
            const QString number = u'_' + QString::number(++record);
            reply.add("message" + number, "body" + number);
            reply.add("description" + number, message.subject);
            reply.add("post_date" + number, message.date);
            reply.add("data_encoding" + number, "mime");
            reply.add("data_crc" + number, reply.addBlock("body" + number, message.html));
        }
        reply.add("RECC", record);
        reply.add("IDsConfirm", request["ids"]);
    });
    service.on("get_countries", [](const OnlineRequest &request, OnlineReply &reply) {
        reply.add("country_list", "countries");
        reply.add("data_encoding", "mime");
        reply.add("Data_Crc", reply.addBlock("countries", "de=Germany\nfr=France\n").toLower());
        reply.add("IDsConfirm", request["ids"]);
    });
    service.on("dump_journal", [](const OnlineRequest &request, OnlineReply &reply) {
        reply.add("dump_breakpoint", request["dump_breakpoint"]);
        reply.add("IDsConfirm", request["ids"]);
    });
}

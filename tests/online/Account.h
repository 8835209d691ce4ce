// The stand-in's commands that change the account, and what a log-on tells of its owner.
#pragma once
#include "OnlineService.h"

// The handlers work directly on the user and password of the service, so a test can read there
// what a command has changed. Name and company are sent XORed with the user key and as hex digits,
// the time zone as it is.
inline void addAccountCommands(OnlineService &service)
{
    service.onLogOn([](OnlineReply &reply) {
        const auto scrambled = [](const QString &text) { return QString::fromLatin1(onlineXor(OnlineService::userKey, text.toUtf8()).toHex()); };
        reply.add("user", scrambled("Ann Müller"));
        reply.add("company", scrambled("Tea & Co"));
        reply.add("timezone", "+01:00");
    });
    service.on("save_pass", [&service](const OnlineRequest &request, OnlineReply &) { service.password = request["password"]; });
    service.on("save_user_email", [&service](const OnlineRequest &request, OnlineReply &reply) { reply.add("email", service.user = request["email"]); });
    // The right address gets a reply without additions.
    service.on("forgot", [&service](const OnlineRequest &request, OnlineReply &reply) {
        if (request["email"] != service.user)
            reply.fail(5, "No account has this address.");
    }, OnlineService::Anybody);
}

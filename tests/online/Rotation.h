// The stand-in's account for IP rotation: `myProxy`.
#pragma once
#include "OnlineService.h"
#include <memory>

// Gives the balance, as it is sent.
inline std::shared_ptr<QByteArray> addRotationCommands(OnlineService &service)
{
    const auto balance = std::make_shared<QByteArray>("500");
    service.on("myProxy", [balance](const OnlineRequest &request, OnlineReply &reply) {
        if (!request.block("treData").contains("<command>get_balance</command>"))
            return reply.fail(99, "Unknown command of the rotation account");
        reply.addXml("myProxy", "<data><CRC/><result>" + *balance + "</result></data>");
    });
    return balance;
}

// Messages to support, which come in chunks.
#pragma once
#include "OnlineService.h"

// `received` gets each whole one, packed with gzip.
inline void addSupportCommands(OnlineService &service, std::function<void(const QByteArray &packed)> received)
{
    service.on("supReport", [received, text = std::make_shared<QByteArray>()](const OnlineRequest &request, OnlineReply &reply) {
        const int chunk = request["CHUNK"].toInt();
        // Chunk 1 starts afresh, so the rest of a message that broke off is dropped.
        if (chunk == 1)
            text->clear();
        // Each chunk must bring the code from the answer to the one before: chunk 3 needs
        // "code-2", chunk 1 none.
        const bool fits = request.blocks.contains("gzbody") && request["CHUNK_CODE"] == (chunk == 1 ? "" : "code-" + QString::number(chunk - 1));
        reply.add("CHUNK_STATUS", fits ? "OK" : "ERROR");
        reply.add("CHUNK_CODE", fits ? "code-" + QString::number(chunk) : request["CHUNK_CODE"]);
        reply.add("CHUNK_TRY", fits ? 0 : request["CHUNK_TRY"].toInt() + 1);
        if (!fits)
            return;
        *text += request.blocks["gzbody"];
        // Decoded only when complete, because a chunk may end inside a base64 group.
        if (chunk == request["CHUNKS"].toInt())
            received(QByteArray::fromBase64(*text));
    });
}

#pragma once
// Files of any size. What has arrived of one waits in Updates/Partials, also over a restart, and only the rest is asked for.
#include "platform/network/Http.h"

namespace Patchnet {

void WriteUpdateLog(const QString &text, int level = 99); // 0: nothing

// Loads over the user's connection as it is set now, past all caches, and noted in the update log.
platform::HttpAnswer Get(platform::HttpRequest request);
bool IsComplete(const platform::HttpAnswer &answer);
QString FailureText(const platform::HttpAnswer &answer); // "Not Found (#404)"

struct TWantedFile
{
    QString url, message{}, target;
    QByteArray sha256;
    std::optional<quint32> crc{};
    qint64 size = 0; // 0: not told
    bool keepsRejected = false; // as <target>.bad
};

// Whom a download works for. Called on its thread.
class IDownloadWatcher
{
public:
    virtual bool IsStopped() const = 0;
    virtual void ShowCaption(const QString &text) = 0;
    virtual void ShowBytes(qint64 ofFile, qint64 fileSize, qint64 arrived) = 0; // `arrived` since the last call; size 0: unknown
    virtual bool AskRetry(const QString &error) = 0;

protected:
    ~IDownloadWatcher() = default;
};

// True: the target is there, and is the file that was wanted. False: stopped, or the user gave up. Throws when the disk fails.
bool DownloadFile(const TWantedFile &file, IDownloadWatcher &watcher);

} // namespace Patchnet

#pragma once
// Inside the platform layer: a file whose lock one holder has at a time, among threads and processes. The system frees it
// when its holder dies.
#include "platform/threads/Sync.h"

namespace platform {

class LockFile
{
public:
    explicit LockFile(const QString &path); // makes it, with its folder
    ~LockFile();
    LockFile(const LockFile &) = delete;
    LockFile &operator=(const LockFile &) = delete;

    bool lock(Timeout = {});
    void unlock();
    static bool isLocked(const QString &path);

private:
    int m_file;
};

} // namespace platform

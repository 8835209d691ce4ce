#include "platform/system/Application.h"
#include "platform/system/LockFile.h"
#include <QHash>
#include <QUrl>
#include <mutex>

namespace platform {

namespace {

// One for each name in the process, so that a thread which holds the mutex gets it again through another object.
struct Shared
{
    std::recursive_timed_mutex threads;
    int depth = 0; // guarded by `threads`
    LockFile processes;
    explicit Shared(const QString &path) : processes(path) {}
};

QString lockPath(const QString &name)
{
    return programFolder() + QStringLiteral("/locks/") + QString::fromLatin1(QUrl::toPercentEncoding(name));
}

std::shared_ptr<Shared> sharedMutex(const QString &name)
{
    static std::mutex guard;
    static QHash<QString, std::weak_ptr<Shared>> all;
    const std::lock_guard lock(guard);
    std::weak_ptr<Shared> &known = all[name];
    auto shared = known.lock();
    if (!shared)
        known = shared = std::make_shared<Shared>(lockPath(name));
    return shared;
}

} // namespace

class NamedMutex::Private
{
public:
    std::shared_ptr<Shared> shared;
    int depth = 0; // what this object still has to give back; guarded by `shared->threads`
};

NamedMutex::NamedMutex(const QString &name) : d(std::make_unique<Private>())
{
    d->shared = sharedMutex(name);
}

NamedMutex::~NamedMutex()
{
    while (d->depth)
        unlock();
}

bool NamedMutex::tryLock()
{
    return lock(std::chrono::milliseconds(0));
}

bool NamedMutex::lock(Timeout timeout)
{
    using std::chrono::steady_clock;
    Shared &shared = *d->shared;
    const auto start = steady_clock::now();
    std::unique_lock threads(shared.threads, std::defer_lock);
    if (!timeout)
        threads.lock();
    else if (!threads.try_lock_for(*timeout))
        return false;
    if (timeout)
        *timeout -= std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start);
    if (!shared.depth && !shared.processes.lock(timeout))
        return false;
    threads.release();
    ++shared.depth;
    ++d->depth;
    return true;
}

void NamedMutex::unlock()
{
    Shared &shared = *d->shared;
    --d->depth;
    if (!--shared.depth)
        shared.processes.unlock();
    shared.threads.unlock();
}

bool NamedMutex::exists(const QString &name)
{
    return LockFile::isLocked(lockPath(name));
}

} // namespace platform

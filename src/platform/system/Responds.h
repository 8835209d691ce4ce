#pragma once
#include <QString>
#include <atomic>
#include <chrono>
#include <future>
#include <thread>

namespace platform {

// False: the path lies on a share whose server is away, and to touch it would hold a thread until that is back; or on a disk of /etc/fstab that
// isn't there.
bool responds(const QString &path, std::chrono::milliseconds patience = std::chrono::seconds(5));
extern std::atomic<std::chrono::milliseconds> longestPatience; // tests shorten it
QString noAnswer(const QString &path); // what to tell then
void requireAnswer(const QString &path, std::chrono::milliseconds patience = std::chrono::seconds(5)); // throws it

// For a file dialog that begins at `path`, or without one where the last dialog was: the same, or the home folder when that share is
// away. Qt would wait for it.
QString dialogStart(const QString &path = {});
QString documentsStart(); // the folder of the user's documents, or the home folder when there is none, or its share is away

// To be called before `model` goes: its end would wait for the thread that reads its folders, and that for a share that is away.
void leaveHeldReader(QObject *model);

bool isOnDisk(const QString &path); // with a device of its own, which may fail but doesn't fall silent

// What `read` returns. From a share it runs on a thread of its own: when that falls silent, this throws and leaves the thread behind, so
// `read` has copies.
template<class Read>
auto readFrom(const QString &folder, Read read)
{
    requireAnswer(folder);
    if (isOnDisk(folder))
        return read();
    std::packaged_task<std::invoke_result_t<Read>()> task(std::move(read));
    auto result = task.get_future();
    std::thread(std::move(task)).detach();
    while (result.wait_for(std::chrono::seconds(1)) == std::future_status::timeout)
        requireAnswer(folder);
    return result.get();
}

} // namespace platform

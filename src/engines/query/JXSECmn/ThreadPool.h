#pragma once
// Work beside the main thread: one piece after the other, or a single one that is waited for.
#include "platform/threads/Sync.h"
#include <condition_variable>
#include <deque>
#include <functional>
#include <thread>

namespace JXSECmn {

// One worker. What a piece of work throws goes to the host's log, and those that wait behind it are cancelled.
class TThreadPool
{
public:
    TThreadPool() = default;
    ~TThreadPool(); // clears and waits

    // `cancel` asks the work to end, or tells that it will never begin; it runs on the thread that clears.
    void Async(std::function<void()> work, std::function<void()> cancel = {});
    void Clear(); // cancels all; doesn't wait for the one that runs
    void Wait();  // until nothing is left to do, serving the worker's calls meanwhile

private:
    struct Item
    {
        std::function<void()> work, cancel;
    };
    void serve();

    std::mutex m_guard;
    std::condition_variable m_changed;
    std::deque<Item> m_waiting;
    std::function<void()> m_cancelRunning;
    bool m_isEnding = false;
    platform::Event m_idle{platform::Event::Manual, true};
    std::thread m_thread;
};

TThreadPool &ThrdPool(); // the process's own, for what goes on beside a scan

// Runs the work at once. Destroying it asks the work to stop and waits for that.
class TThread
{
public:
    explicit TThread(std::function<void(std::stop_token)> work);
    ~TThread();

    // False: timed out. With Serve::Messages the windows stay alive meanwhile.
    bool Wait(platform::Timeout limit = {}, platform::Serve serve = platform::Serve::Calls);
    bool IsDone() const { return m_done.isSet(); }
    QString Error() const { return IsDone() ? m_error : QString(); } // what the work threw

private:
    platform::Event m_done{platform::Event::Manual};
    QString m_error;
    std::jthread m_thread;
};

inline std::unique_ptr<TThread> ThreadRun(std::function<void(std::stop_token)> work)
{
    return std::make_unique<TThread>(std::move(work));
}

} // namespace JXSECmn

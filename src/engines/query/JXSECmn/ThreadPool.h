#pragma once
// Work beside the main thread, one piece after the other.
#include "platform/threads/Worker.h"
#include <deque>

namespace JXSECmn {

// One worker. What a piece of work throws goes to the host's log, and those that wait behind it are cancelled.
class TThreadPool
{
public:
    TThreadPool();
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
    void serve(const std::stop_token &stop);

    std::mutex m_guard;
    std::condition_variable_any m_changed;
    std::deque<Item> m_waiting;
    std::function<void()> m_cancelRunning;
    platform::Event m_idle{platform::Event::Manual, true};
    platform::Worker m_worker;
};

TThreadPool &ThrdPool(); // the process's own, for what goes on beside a scan

} // namespace JXSECmn

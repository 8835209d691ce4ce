/*
 * Runs queued work on one worker thread, in the order in which it was added. Async() queues a
 * piece and wakes serve(), which takes the front one and runs it without the lock; Clear() empties
 * the queue and calls the cancel functions on its own caller's thread. m_guard covers the queue
 * and m_cancelRunning, and m_idle, which Wait() waits for, is set and reset under it too.
 */
#include "JXSECmn/ThreadPool.h"
#include "JXSECmn/Common.h"
#include "platform/objects/Exception.h"

namespace JXSECmn {

TThreadPool::TThreadPool() : m_worker([this](platform::Worker &worker) { serve(worker.stopToken()); }) {}

TThreadPool::~TThreadPool()
{
    Clear();
}

void TThreadPool::Async(std::function<void()> work, std::function<void()> cancel)
{
    const std::lock_guard lock(m_guard);
    m_waiting.push_back({std::move(work), std::move(cancel)});
    m_idle.reset();
    m_changed.notify_one();
}

void TThreadPool::Clear()
{
    std::unique_lock lock(m_guard);
    std::deque<Item> dropped = std::exchange(m_waiting, {});
    dropped.push_front({{}, std::exchange(m_cancelRunning, {})});
    // Unlocked first, so that a cancel function may itself call Async() or Clear().
    lock.unlock();
    for (const Item &item : dropped) {
        try {
            if (item.cancel)
                item.cancel();
        } catch (...) {
            qWarning("Work could not be cancelled: %s", qPrintable(platform::currentExceptionText()));
        }
    }
}

void TThreadPool::Wait()
{
    platform::waitFor(m_idle, {}, platform::Serve::Calls);
}

void TThreadPool::serve(const std::stop_token &stop)
{
    const auto hasWork = [this] {
        if (m_waiting.empty())
            m_idle.set();
        return !m_waiting.empty();
    };
    std::unique_lock lock(m_guard);
    while (m_changed.wait(lock, stop, hasWork)) {
        std::function<void()> work = std::move(m_waiting.front().work);
        m_cancelRunning = std::move(m_waiting.front().cancel);
        m_waiting.pop_front();
        lock.unlock();
        try {
            // The function is moved into a temporary, so what it captured is gone before m_idle
            // can be set.
            std::exchange(work, {})();
        } catch (...) {
            MexError(platform::currentExceptionText());
            Clear();
        }
        lock.lock();
        m_cancelRunning = {};
    }
}

TThreadPool &ThrdPool()
{
    static TThreadPool pool;
    return pool;
}

} // namespace JXSECmn

/*
 * Keeps one list of the locks held, guarded by a mutex, and lets lock() sleep on a condition
 * variable until no other thread's entry for the key conflicts. unlock() and mayWrite() look up
 * the calling thread's newest entry, so a lock has to be given back by the thread that took it.
 */
#pragma once
#include "framework/contracts/Hubcfg.h"
#include <condition_variable>
#include <thread>

namespace Hubcfg {

// A lock for many readers or one writer on each registry key. A thread never waits for its own locks.
class ProfileLocks
{
public:
    void lock(const QString &key, LockMode mode)
    {
        std::unique_lock guard(m_mutex);
        const Held wanted{key.toLower(), std::this_thread::get_id(), mode};
        // Two locks conflict when at least one of them is for writing: two readers pass together,
        // a reader and a writer don't.
        m_released.wait(guard, [&] {
            return std::ranges::none_of(m_held, [&](const Held &held) {
                return held.key == wanted.key && held.thread != wanted.thread && (held.mode == lmWrite || mode == lmWrite);
            });
        });
        m_held.insert(m_held.begin(), wanted);
    }

    void unlock(const QString &key)
    {
        const std::lock_guard guard(m_mutex);
        if (const auto held = newest(key); held != m_held.end())
            m_held.erase(held);
        m_released.notify_all();
    }

    bool mayWrite(const QString &key)
    {
        const std::lock_guard guard(m_mutex);
        // After a write lock and then a read lock on one key the newest is the read lock, so the
        // answer is false until that one is unlocked.
        const auto held = newest(key);
        return held != m_held.end() && held->mode == lmWrite;
    }

private:
    struct Held
    {
        QString key;
        std::thread::id thread;
        LockMode mode;
    };

    std::vector<Held>::iterator newest(const QString &key) // of this thread
    {
        return std::ranges::find_if(m_held, [&](const Held &held) {
            return held.key == key.toLower() && held.thread == std::this_thread::get_id();
        });
    }

    std::mutex m_mutex;
    std::condition_variable m_released;
    std::vector<Held> m_held; // the newest first
};

} // namespace Hubcfg

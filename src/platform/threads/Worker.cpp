/*
 * Runs a function on a thread of its own, which others can pause, stop or wait for. Nothing is
 * forced: the work heeds them only where it calls proceed() or sleep(), or looks at the token.
 */
#include "platform/threads/Worker.h"

namespace platform {

Worker::~Worker()
{
    stop();
    wait();
}

void Worker::start(std::function<void(Worker &)> work)
{
    m_work = std::move(work);
    m_thread = std::jthread([this] {
        try {
            m_work(*this);
        } catch (...) {
            m_error = std::current_exception();
        }
        // Set after m_error, which is read only once this is set.
        m_done.set();
    });
}

void Worker::pause(bool paused)
{
    const std::lock_guard lock(m_guard);
    m_paused = paused;
    m_changed.notify_all();
}

bool Worker::wait(Timeout limit, Serve serve)
{
    return !m_thread.joinable() || isDone() || waitFor(m_done, limit, serve);
}

void Worker::finish(Serve serve)
{
    wait({}, serve);
    if (serve == Serve::Messages && isMainThread()) {
        Event heard(Event::Manual);
        // Queued behind what the work has posted, so once it is heard, that has been handled.
        postMain([&] { heard.set(); });
        waitFor(heard, {}, serve);
    }
    if (m_error)
        std::rethrow_exception(m_error);
}

QString Worker::error() const
{
    try {
        if (isDone() && m_error)
            std::rethrow_exception(m_error);
    } catch (...) {
        return currentExceptionText();
    }
    return {};
}

bool Worker::proceed()
{
    std::unique_lock lock(m_guard);
    m_changed.wait(lock, stopToken(), [this] { return !m_paused; });
    return !m_stop.stop_requested();
}

bool Worker::sleep(std::chrono::milliseconds time)
{
    std::unique_lock lock(m_guard);
    // The condition is never true, so a change of pause doesn't cut the sleep short; a stop does.
    m_changed.wait_for(lock, stopToken(), time, [] { return false; });
    lock.unlock();
    return proceed();
}

} // namespace platform

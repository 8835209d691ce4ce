/*
 * Carries calls and messages from one thread to another. The sender puts its entry into the
 * receiver's queue under the lock and sets `wake`; a call then waits for its `done`, while a post
 * returns at once. Entries leave through the waits of the owning thread or, on the main thread,
 * also through Qt's event loop; whichever comes first removes the entry, so it runs once. Neither
 * calls nor handlers run under the lock, so they may use the same queue again.
 */
#include "platform/threads/ThreadQueue.h"
#include <QCoreApplication>
#include <QHash>
#include <algorithm>
#include <unistd.h>

namespace platform {

namespace {

constexpr ThreadId MainThread = 1;

struct Queues
{
    std::mutex guard;
    // Raised before use: the first worker gets 2, and 1 stays with the main thread, whose queue
    // isn't in `all`.
    ThreadId last = MainThread;
    QHash<ThreadId, std::shared_ptr<ThreadQueue>> all;
};

// Never destroyed: threads and static objects may outlive anything that ends with the program.
Queues &queues()
{
    static Queues &queues = *new Queues;
    return queues;
}

// Makes the queue of a worker, and takes it away when the thread ends.
struct Owner
{
    std::shared_ptr<ThreadQueue> queue;
    Owner()
    {
        const std::lock_guard lock(queues().guard);
        queue = std::make_shared<ThreadQueue>(++queues().last);
        queues().all.insert(queue->id, queue);
    }
    // Out of the map first, so that nobody finds it any more. A sender that already has the
    // pointer still holds a live queue, and close() lets its call go.
    ~Owner()
    {
        {
            const std::lock_guard lock(queues().guard);
            queues().all.remove(queue->id);
        }
        queue->close();
    }
};

template<class Work>
void inMainLoop(Work work)
{
    if (QObject *application = QCoreApplication::instance())
        QMetaObject::invokeMethod(application, std::move(work), Qt::QueuedConnection);
}

} // namespace

bool isMainThread()
{
    thread_local const bool main = gettid() == getpid();
    return main;
}

const std::shared_ptr<ThreadQueue> &ThreadQueue::main()
{
    static const auto &queue = *new std::shared_ptr<ThreadQueue>(std::make_shared<ThreadQueue>(MainThread));
    return queue;
}

ThreadQueue &ThreadQueue::own()
{
    if (isMainThread())
        return *main();
    thread_local const Owner owner;
    return *owner.queue;
}

std::shared_ptr<ThreadQueue> ThreadQueue::find(ThreadId id)
{
    if (id == MainThread)
        return main();
    const std::lock_guard lock(queues().guard);
    return queues().all.value(id);
}

// A timeout doesn't withdraw the call: it stays queued and may still run after this has returned
// false.
bool ThreadQueue::call(const std::shared_ptr<Call> &call, Timeout timeout)
{
    {
        const std::lock_guard lock(m_guard);
        if (m_closed)
            return false;
        m_calls.push_back(call);
    }
    wake.set();
    // Holding the call keeps its address from being used again, so callFromLoop() can't take
    // another call for it.
    if (id == MainThread)
        inMainLoop([this, call] { callFromLoop(call.get()); });
    if (!waitFor(call->done, timeout, Serve::Calls))
        return false;
    if (call->error)
        std::rethrow_exception(std::exchange(call->error, {}));
    // close() sets `done` too, but leaves this false.
    return call->answered;
}

bool ThreadQueue::post(const Message &message)
{
    {
        const std::lock_guard lock(m_guard);
        if (m_closed)
            return false;
        m_messages.push_back(message);
    }
    wake.set();
    // Messages without a window stay queued for takeMessage().
    if (id == MainThread && message.window)
        inMainLoop([this] { deliverFirst(); });
    return true;
}

void ThreadQueue::close()
{
    // With flag and list under one lock, a call is either refused or released here, and none waits
    // for a thread that has ended.
    const std::lock_guard lock(m_guard);
    m_closed = true;
    for (const auto &call : m_calls)
        call->done.set();
    m_calls.clear();
}

// While an in-turn call A runs a nested event loop, an in-turn call B is passed over and stays
// queued; when A ends, the last lines run B. A call C that isn't in turn runs inside A at once,
// and m_inTurn stays true after it.
void ThreadQueue::run(Call &call)
{
    const bool inTurn = std::exchange(m_inTurn, m_inTurn || call.inTurn);
    try {
        call.run();
    } catch (...) {
        call.error = std::current_exception();
    }
    // What the function holds is dropped before `done` lets the caller go on.
    call.run = nullptr;
    m_inTurn = inTurn;
    call.answered = true;
    call.done.set();
    if (call.inTurn && !inTurn)
        serveCalls(PassedOver);
}

void ThreadQueue::callFromLoop(const Call *wanted)
{
    std::shared_ptr<Call> call;
    {
        const std::lock_guard lock(m_guard);
        const auto found = std::find_if(m_calls.begin(), m_calls.end(), [&](const auto &c) { return c.get() == wanted; });
        if (found == m_calls.end())
            return; // served by a wait
        call = *found;
        call->passedOver = call->inTurn && m_inTurn;
        if (call->passedOver)
            return;
        m_calls.erase(found);
    }
    run(*call);
}

void ThreadQueue::serveCalls(Which which)
{
    for (;;) {
        std::shared_ptr<Call> call;
        {
            const std::lock_guard lock(m_guard);
            // Searched anew each time, since the call just run may have changed the queue.
            const auto found = std::find_if(m_calls.begin(), m_calls.end(), [&](const auto &c) { return which == All || c->passedOver; });
            if (found == m_calls.end())
                return;
            call = *found;
            m_calls.erase(found);
        }
        run(*call);
    }
}

void ThreadQueue::deliverFirst()
{
    Message message;
    {
        const std::lock_guard lock(m_guard);
        const auto found = std::find_if(m_messages.begin(), m_messages.end(), [](const Message &m) { return m.window; });
        if (found == m_messages.end())
            return;
        message = *found;
        m_messages.erase(found);
    }
    deliver(message);
}

// Window, thread, window: delivers the first and third, then returns true for the second.
bool ThreadQueue::serveMessages()
{
    for (;;) {
        {
            const std::lock_guard lock(m_guard);
            if (std::none_of(m_messages.begin(), m_messages.end(), [](const Message &m) { return m.window; }))
                return !m_messages.empty();
        }
        deliverFirst();
    }
}

std::optional<Message> ThreadQueue::takeMessage()
{
    const std::lock_guard lock(m_guard);
    const auto found = std::find_if(m_messages.begin(), m_messages.end(), [](const Message &m) { return !m.window; });
    if (found == m_messages.end())
        return {};
    const Message message = *found;
    m_messages.erase(found);
    return message;
}

} // namespace platform

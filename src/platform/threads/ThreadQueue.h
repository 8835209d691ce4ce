#pragma once
// Inside the platform layer: what other threads have for a thread.
#include "platform/threads/Messages.h"
#include <deque>
#include <exception>
#include <mutex>

namespace platform {

struct Call
{
    std::function<void()> run;
    bool inTurn = false;
    bool passedOver = false; // its turn hadn't come when the event loop reached it
    bool answered = false;
    std::exception_ptr error;
    Event done{Event::Manual};
};

class ThreadQueue
{
public:
    explicit ThreadQueue(ThreadId id) : id(id) {}
    static ThreadQueue &own();
    static std::shared_ptr<ThreadQueue> find(ThreadId); // none: has ended, or never asked for messages
    static const std::shared_ptr<ThreadQueue> &main();

    const ThreadId id;
    Event wake{Event::Automatic}; // set whenever something comes in

    bool call(const std::shared_ptr<Call> &call, Timeout = {}); // waits; false: no answer in time, or the thread has ended
    bool post(const Message &message);
    void close();

    enum Which { All, PassedOver };
    void serveCalls(Which);
    bool serveMessages(); // hands its windows theirs; true: one for the thread itself waits
    std::optional<Message> takeMessage();

private:
    void run(Call &call);
    void callFromLoop(const Call *wanted);
    void deliverFirst();

    std::mutex m_guard;
    bool m_closed = false;
    bool m_inTurn = false; // of the thread alone
    std::deque<std::shared_ptr<Call>> m_calls;
    std::deque<Message> m_messages;
};

qintptr deliver(const Message &message); // to the handlers of its window

} // namespace platform

#pragma once
// Events, semaphores, mutexes by name, and waiting for several things at once.
#include <QString>
#include <chrono>
#include <memory>
#include <optional>
#include <span>

namespace platform {

using Timeout = std::optional<std::chrono::milliseconds>; // none: without limit

// Something that a thread can wait for.
class Waitable
{
public:
    virtual ~Waitable() = default;
    // Takes it if it is ready: an automatic event is reset, a semaphore counted down.
    virtual bool take() = 0;
};

class Event : public Waitable
{
public:
    enum Reset { Automatic, Manual };
    explicit Event(Reset reset, bool set = false, const QString &name = {}); // a name that exists opens that event
    ~Event() override;
    static std::shared_ptr<Event> open(const QString &name); // none when nobody has made it
    void set();
    void reset();
    bool isSet() const;
    bool take() override;

private:
    explicit Event(std::shared_ptr<class EventState>);
    std::shared_ptr<EventState> m_state;
};

class Semaphore : public Waitable
{
public:
    explicit Semaphore(int count, const QString &name = {});
    ~Semaphore() override;
    void release(int count = 1);
    bool take() override;

private:
    std::shared_ptr<class SemaphoreState> m_state;
};

// A mutex that all our processes of this program folder see; a process that dies lets go of it.
class NamedMutex
{
public:
    explicit NamedMutex(const QString &name);
    ~NamedMutex();
    bool tryLock();
    bool lock(Timeout = {});
    void unlock();
    static bool exists(const QString &name); // somebody holds it

private:
    class Private;
    std::unique_ptr<Private> d;
};

enum class Serve {
    Nothing,
    Calls,   // calls and sent messages of other threads
    Messages // those and posted ones; on the main thread the windows stay alive, mouse and keyboard included
};
constexpr int MessageWaits = -1, TimedOut = -2;
// The index of the first of them that is ready, taken; TimedOut; or, on a worker with Serve::Messages, MessageWaits when its
// queue holds a message (takeThreadMessage() gets it).
int waitFor(std::span<Waitable *const> objects, Timeout = {}, Serve = Serve::Messages);
bool waitFor(Waitable &object, Timeout = {}, Serve = Serve::Messages); // false: timed out

} // namespace platform

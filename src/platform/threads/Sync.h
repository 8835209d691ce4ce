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
    virtual int descriptor() const = 0; // poll() finds it ready when take() may succeed
    virtual int pollEvents() const;     // POLLIN
};

class Event : public Waitable
{
public:
    enum Reset { Automatic, Manual };
    enum Scope { Process, Folder }; // who shares the name: this process, or all processes of the program folder
    explicit Event(Reset reset, bool set = false, const QString &name = {}, Scope = Process); // a name that exists opens that event
    ~Event() override;
    static std::shared_ptr<Event> open(const QString &name); // one of this process; none when nobody has made it
    void set();
    void reset();
    bool isSet() const;
    bool take() override;
    int descriptor() const override;

private:
    explicit Event(std::shared_ptr<class EventState>);
    std::shared_ptr<EventState> m_state;
};

// Within the process. Across processes a NamedMutex serves better: it survives the death of its holder.
class Semaphore : public Waitable
{
public:
    explicit Semaphore(int count);
    ~Semaphore() override;
    void release(int count = 1);
    bool take() override;
    int descriptor() const override { return m_descriptor; }

private:
    int m_descriptor;
};

// A socket or other descriptor of a library: ready when it can be read or written (POLLIN, POLLOUT). Stays the library's.
class Descriptor : public Waitable
{
public:
    Descriptor(int descriptor, int pollEvents) : m_descriptor(descriptor), m_pollEvents(pollEvents) {}
    bool take() override;
    int descriptor() const override { return m_descriptor; }
    int pollEvents() const override { return m_pollEvents; }

private:
    int m_descriptor, m_pollEvents;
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
// queue holds a message (takeThreadMessage() gets it). Without objects it serves until the time is over.
int waitFor(std::span<Waitable *const> objects, Timeout = {}, Serve = Serve::Messages);
bool waitFor(Waitable &object, Timeout = {}, Serve = Serve::Messages); // false: timed out

} // namespace platform

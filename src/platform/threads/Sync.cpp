#include "platform/threads/Sync.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/ProgramFolder.h"
#include "platform/threads/ServeWindows.h"
#include "platform/threads/ThreadQueue.h"
#include <QBasicTimer>
#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QHash>
#include <QSocketNotifier>
#include <QUrl>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

int checked(int descriptor)
{
    if (descriptor < 0)
        throw Exception(tr("The system has no more events: %1").arg(QString::fromLocal8Bit(std::strerror(errno))));
    return descriptor;
}

bool ready(const Waitable &object)
{
    pollfd state = {object.descriptor(), short(object.pollEvents()), 0};
    return poll(&state, 1, 0) > 0;
}

// What another process writes into a named pipe, this one sees; the contents go with the last that has it open.
int openPipe(const QString &name, bool set)
{
    const QDir folder(pipesFolder() + QStringLiteral("/.events"));
    folder.mkpath(QStringLiteral("."));
    const QByteArray path = QFile::encodeName(folder.filePath(QString::fromLatin1(QUrl::toPercentEncoding(name))));
    mkfifo(path.constData(), 0600);
    const int other = open(path.constData(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
    const int descriptor = open(path.constData(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (other >= 0)
        close(other);
    else if (set)
        eventfd_write(descriptor, 1);
    return descriptor;
}

} // namespace

int Waitable::pollEvents() const
{
    return POLLIN;
}

bool Descriptor::take()
{
    return ready(*this);
}

class EventState
{
public:
    EventState(Event::Reset reset, int descriptor) : reset(reset), descriptor(checked(descriptor)) {}
    ~EventState() { close(descriptor); }
    bool clear()
    {
        char all[PIPE_BUF];
        return read(descriptor, all, sizeof(all)) > 0;
    }

    const Event::Reset reset;
    const int descriptor;
    std::mutex guard; // who sees it set may destroy it at once, so set() has to be through
};

static std::shared_ptr<EventState> namedEvent(const QString &name, const std::function<std::shared_ptr<EventState>()> &make)
{
    static std::mutex guard;
    static QHash<QString, std::weak_ptr<EventState>> all;
    const std::lock_guard lock(guard);
    std::shared_ptr<EventState> state = all.value(name).lock();
    if (!state && make) {
        all.removeIf([](auto entry) { return entry.value().expired(); });
        all[name] = state = make();
    }
    return state;
}

Event::Event(Reset reset, bool set, const QString &name, Scope scope)
{
    const auto make = [&] {
        return std::make_shared<EventState>(reset, scope == Folder ? openPipe(name, set) : eventfd(set, EFD_NONBLOCK | EFD_CLOEXEC));
    };
    m_state = name.isEmpty() ? make() : namedEvent(name, make);
}

Event::Event(std::shared_ptr<EventState> state) : m_state(std::move(state)) {}
Event::~Event() = default;

std::shared_ptr<Event> Event::open(const QString &name)
{
    auto state = namedEvent(name, {});
    return state ? std::shared_ptr<Event>(new Event(std::move(state))) : nullptr;
}

void Event::set()
{
    const std::lock_guard lock(m_state->guard);
    eventfd_write(m_state->descriptor, 1);
}

void Event::reset()
{
    m_state->clear();
}

bool Event::isSet() const
{
    const std::lock_guard lock(m_state->guard);
    return ready(*this);
}

bool Event::take()
{
    const std::lock_guard lock(m_state->guard);
    return m_state->reset == Manual ? ready(*this) : m_state->clear();
}

int Event::descriptor() const
{
    return m_state->descriptor;
}

Semaphore::Semaphore(int count) : m_descriptor(checked(eventfd(count, EFD_SEMAPHORE | EFD_NONBLOCK | EFD_CLOEXEC))) {}

Semaphore::~Semaphore()
{
    close(m_descriptor);
}

void Semaphore::release(int count)
{
    eventfd_write(m_descriptor, count);
}

bool Semaphore::take()
{
    eventfd_t one;
    return eventfd_read(m_descriptor, &one) == 0;
}

namespace {

// Lets the event loop of the main thread wake up for the objects. One descriptor for them all, since nested waits may want the
// same object and Qt watches a descriptor once.
class LoopWaker
{
public:
    explicit LoopWaker(std::span<Waitable *const> objects)
        : m_descriptor(checked(epoll_create1(EPOLL_CLOEXEC))), m_notifier(m_descriptor, QSocketNotifier::Read)
    {
        // What is ready stays so until the wait has gone on, and a dialog may stand above it.
        QObject::connect(&m_notifier, &QSocketNotifier::activated, &m_notifier, [this] { m_notifier.setEnabled(false); });
        for (const Waitable *object : objects) {
            epoll_event wanted = {uint32_t(object->pollEvents()), {}};
            epoll_ctl(m_descriptor, EPOLL_CTL_ADD, object->descriptor(), &wanted);
        }
    }
    ~LoopWaker()
    {
        m_notifier.setEnabled(false);
        close(m_descriptor);
    }
    void wait(const QDeadlineTimer &deadline)
    {
        m_notifier.setEnabled(true);
        if (!deadline.isForever())
            m_timer.start(int(std::min<qint64>(deadline.remainingTime(), INT_MAX)), Qt::PreciseTimer, &m_notifier);
        serveWindows(QEventLoop::WaitForMoreEvents);
    }

private:
    int m_descriptor;
    QSocketNotifier m_notifier;
    QBasicTimer m_timer;
};

} // namespace

void serveWindows(QEventLoop::ProcessEventsFlags flags)
{
    struct Turn : QObject
    {
        explicit Turn(QEventLoop::ProcessEventsFlags wanted) : flags(wanted) {}
        bool event(QEvent *) override { return QCoreApplication::processEvents(flags), true; }
        QEventLoop::ProcessEventsFlags flags;
    } turn(flags);
    QEvent event(QEvent::User); // one level deeper in events than the click, as Qt counts
    QCoreApplication::sendEvent(&turn, &event);
}

static int wait(std::span<Waitable *const> objects, Timeout timeout, Serve serve, bool threadMessages)
{
    const QDeadlineTimer deadline = timeout ? QDeadlineTimer(*timeout) : QDeadlineTimer(QDeadlineTimer::Forever);
    ThreadQueue &queue = ThreadQueue::own();
    const bool windows = serve == Serve::Messages && isMainThread() && QCoreApplication::instance();
    std::optional<LoopWaker> waker;
    std::vector<pollfd> states;
    // What is ready again and again, as the socket of a fast download, must not freeze the windows.
    static QDeadlineTimer serveAgain(0);
    if (windows && serveAgain.hasExpired()) {
        serveAgain.setRemainingTime(50);
        serveWindows();
    }
    for (bool last = false;;) {
        if (serve != Serve::Nothing) {
            if (!states.empty() && states.back().revents) // else it may stay set, which costs a turn when there was something
                queue.wake.take();
            queue.serveCalls(windows ? ThreadQueue::PassedOver : ThreadQueue::All);
        }
        for (size_t i = 0; i < objects.size(); ++i)
            if (objects[i]->take())
                return int(i);
        if (last)
            return TimedOut;
        if (serve == Serve::Messages && !windows && queue.serveMessages() && threadMessages)
            return MessageWaits;
        last = deadline.hasExpired();
        if (windows && last) {
            serveWindows();
        } else if (windows) {
            if (!waker)
                waker.emplace(objects);
            waker->wait(deadline);
        } else {
            if (states.empty()) {
                for (const Waitable *object : objects)
                    states.push_back({object->descriptor(), short(object->pollEvents()), 0});
                if (serve != Serve::Nothing)
                    states.push_back({queue.wake.descriptor(), POLLIN, 0});
            }
            poll(states.data(), states.size(), int(std::min<qint64>(deadline.remainingTime(), INT_MAX)));
        }
    }
}

int waitFor(std::span<Waitable *const> objects, Timeout timeout, Serve serve)
{
    return wait(objects, timeout, serve, true);
}

bool waitFor(Waitable &object, Timeout timeout, Serve serve)
{
    Waitable *const objects[] = {&object};
    return wait(objects, timeout, serve, false) == 0;
}

} // namespace platform

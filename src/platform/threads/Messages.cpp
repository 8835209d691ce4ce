#include "platform/threads/Messages.h"
#include "platform/objects/Interface.h"
#include "platform/system/ProgramFolder.h"
#include "platform/threads/Listeners.h"
#include "platform/threads/ThreadQueue.h"
#include <QCoreApplication>
#include <QDataStream>
#include <QPointer>
#include <QSocketNotifier>
#include <QThread>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

using Handlers = std::vector<MessageHandler>;

struct Window
{
    QObject *object = nullptr;
    std::shared_ptr<ThreadQueue> queue;
    std::shared_ptr<const Handlers> handlers = std::make_shared<Handlers>();
};

struct Windows
{
    std::mutex guard;
    Handle last = 0xFFFF; // above any number that a caller may have chosen for itself, such as a job group
    QHash<Handle, Window> all;
    QHash<const QObject *, Handle> handles;
};

// Never destroyed: static objects may have handles.
Windows &windows()
{
    static Windows &windows = *new Windows;
    return windows;
}

Window find(Handle handle)
{
    const std::lock_guard lock(windows().guard);
    return windows().all.value(handle);
}

void forget(Handle handle)
{
    Window window; // its handlers go when the lock is free
    const std::lock_guard lock(windows().guard);
    window = windows().all.take(handle);
    windows().handles.remove(window.object);
}

std::shared_ptr<ThreadQueue> queueOf(const QObject *object)
{
    const QCoreApplication *application = QCoreApplication::instance();
    const bool main = application && object->thread() == application->thread();
    return main ? ThreadQueue::main() : ThreadQueue::find(currentThreadId());
}

} // namespace

Handle handleOf(const QObject *object)
{
    if (!object)
        return 0;
    const std::lock_guard lock(windows().guard);
    Handle &handle = windows().handles[object];
    if (!handle) {
        handle = ++windows().last;
        auto *window = const_cast<QObject *>(object);
        windows().all.insert(handle, {window, queueOf(object)});
        QObject::connect(window, &QObject::destroyed, [gone = handle] { forget(gone); });
    }
    return handle;
}

QObject *objectOf(Handle handle)
{
    return find(handle).object;
}

void handleMessages(QObject *object, MessageHandler handler)
{
    const Handle handle = handleOf(object);
    const std::lock_guard lock(windows().guard);
    auto &handlers = windows().all[handle].handlers;
    auto more = std::make_shared<Handlers>(*handlers);
    more->push_back(std::move(handler));
    handlers = std::move(more);
}

qintptr deliver(const Message &message)
{
    const auto handlers = find(message.window).handlers;
    for (auto handler = handlers->rbegin(); handler != handlers->rend() && objectOf(message.window); ++handler)
        if (const auto answer = (*handler)(message))
            return *answer;
    return 0;
}

bool postMessage(Handle handle, int id, qintptr wParam, qintptr lParam)
{
    const Window window = find(handle);
    return window.queue && window.queue->post({id, wParam, lParam, handle});
}

qintptr sendMessage(Handle handle, int id, qintptr wParam, qintptr lParam)
{
    const Message message = {id, wParam, lParam, handle};
    const auto queue = find(handle).queue;
    if (!queue)
        return 0;
    if (queue->id == currentThreadId())
        return deliver(message);
    qintptr answer = 0;
    const auto call = std::make_shared<Call>();
    call->run = [&] { answer = deliver(message); };
    queue->call(call);
    return answer;
}

ThreadId currentThreadId()
{
    return ThreadQueue::own().id;
}

bool postThreadMessage(ThreadId thread, int id, qintptr wParam, qintptr lParam)
{
    const auto queue = ThreadQueue::find(thread);
    return queue && queue->post({id, wParam, lParam});
}

std::optional<Message> takeThreadMessage()
{
    return ThreadQueue::own().takeMessage();
}

static bool callMain(std::function<void()> work, Timeout timeout, bool inTurn)
{
    if (isMainThread()) {
        work();
        return true;
    }
    const auto call = std::make_shared<Call>();
    call->run = std::move(work);
    call->inTurn = inTurn;
    return ThreadQueue::main()->call(call, timeout);
}

bool callMain(std::function<void()> work, Timeout timeout)
{
    return callMain(std::move(work), timeout, false);
}

bool callMainInTurn(std::function<void()> work, Timeout timeout)
{
    return callMain(std::move(work), timeout, true);
}

void postMain(std::function<void()> work)
{
    QMetaObject::invokeMethod(QCoreApplication::instance(), std::move(work), Qt::QueuedConnection);
}

namespace {

// Each process that listens has a named pipe in this folder. Computers that share the program folder don't see who reads each other's.
QString listenersFolder()
{
    return pipesFolder() + QStringLiteral("/.listeners/") + QSysInfo::machineHostName();
}

class Listener : public QObject
{
public:
    Listener()
    {
        // It gets its final name when it is open, since senders remove a pipe that nobody reads.
        const QByteArray unfinished = QFile::encodeName(pipesFolder() + QStringLiteral("/.listener") + m_name);
        QDir().mkpath(listenersFolder());
        mkfifo(unfinished.constData(), 0600);
        m_pipe = open(unfinished.constData(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
        if (m_pipe < 0 || rename(unfinished.constData(), QFile::encodeName(path()).constData()) < 0) {
            qWarning("No messages from other programs: %s", std::strerror(errno));
            return;
        }
        auto *notifier = new QSocketNotifier(m_pipe, QSocketNotifier::Read, this);
        connect(notifier, &QSocketNotifier::activated, this, [this] { read(); });
    }
    ~Listener() override
    {
        QFile::remove(path());
        close(m_pipe);
    }

    static QPointer<Listener> instance;
    QMultiHash<QString, std::pair<QPointer<QObject>, std::function<void(qintptr, qintptr)>>> handlers;
    QString path() const { return listenersFolder() + u'/' + m_name; }

private:
    void read()
    {
        QByteArray received; // whole messages, since a pipe takes each at once
        char bytes[PIPE_BUF];
        for (ssize_t count; (count = ::read(m_pipe, bytes, sizeof(bytes))) > 0;)
            received.append(bytes, count);
        QDataStream stream(received);
        while (!stream.atEnd()) {
            QString name;
            qint64 wParam, lParam;
            stream >> name >> wParam >> lParam;
            for (const auto &[object, handler] : handlers.values(name))
                if (object)
                    handler(wParam, lParam);
        }
    }

    const QString m_name = Guid::create().toString();
    int m_pipe = -1;
};
QPointer<Listener> Listener::instance;

// Gives the open pipe of each other process that listens.
void toListeners(const std::function<void(int pipe)> &give)
{
    const QDir folder(listenersFolder());
    for (const QString &other : folder.entryList(QDir::System)) {
        const QString path = folder.filePath(other);
        if (Listener::instance && path == Listener::instance->path())
            continue;
        const int pipe = open(QFile::encodeName(path).constData(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
        if (pipe >= 0) {
            give(pipe);
            close(pipe);
        } else if (errno == ENXIO) {
            QFile::remove(path); // its process is gone
        }
    }
}

} // namespace

void broadcast(const QString &name, qintptr wParam, qintptr lParam)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << name << qint64(wParam) << qint64(lParam);
    Q_ASSERT(bytes.size() <= PIPE_BUF);
    toListeners([&](int pipe) { [[maybe_unused]] const auto written = write(pipe, bytes.constData(), bytes.size()); });
}

bool hasListeners()
{
    bool found = false;
    toListeners([&](int) { found = true; });
    return found;
}

void listen(QObject *object, const QString &name, std::function<void(qintptr, qintptr)> handler)
{
    if (!Listener::instance) {
        Listener::instance = new Listener;
        Listener::instance->setParent(QCoreApplication::instance());
    }
    Listener::instance->handlers.insert(name, {object, std::move(handler)});
}

} // namespace platform

#pragma once
// Messages to windows and threads: a number and two integers. Any QObject has a handle; a dead one's handle reaches nobody.
#include <QObject>
#include <functional>
#include <optional>

namespace platform {

using Handle = qintptr; // 0: none
using ThreadId = qintptr;

struct Message
{
    int id = 0;
    qintptr wParam = 0, lParam = 0;
    Handle window = 0; // 0: for the thread
};

Handle handleOf(const QObject *); // any thread, while the object lives
QObject *objectOf(Handle);        // on the object's thread only

// Called on the object's thread; none: not mine, the next handler is asked. Handlers go with the object.
using MessageHandler = std::function<std::optional<qintptr>(const Message &)>;
void handleMessages(QObject *object, MessageHandler handler);

bool postMessage(Handle, int id, qintptr wParam = 0, qintptr lParam = 0);    // false: no such window
qintptr sendMessage(Handle, int id, qintptr wParam = 0, qintptr lParam = 0); // waits, also across threads; 0: nobody answered
// The first message of those numbers that still waits for the window, without taking it; on the window's thread.
std::optional<Message> peekMessage(Handle, int first, int last);

// To every process of this program folder that listens to the name.
void broadcast(const QString &name, qintptr wParam = 0, qintptr lParam = 0);
void listen(QObject *object, const QString &name, std::function<void(qintptr wParam, qintptr lParam)>);

ThreadId currentThreadId();
bool postThreadMessage(ThreadId, int id, qintptr wParam = 0, qintptr lParam = 0); // false: the thread has ended or has no queue yet
std::optional<Message> takeThreadMessage();                                       // of the calling thread; makes its queue

// Runs on the main thread. `call` waits (a worker's exception comes back to it), `post` returns at once and keeps the order.
void callMain(const std::function<void()> &);
void postMain(std::function<void()>);
bool isMainThread();

} // namespace platform

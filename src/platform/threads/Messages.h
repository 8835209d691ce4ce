#pragma once
// Messages to windows and threads: a number and two integers. Any QObject of the main thread has a handle, also any of a worker
// that asked for it there; a dead one's handle reaches nobody. The main thread gets its messages in the event loop, a worker
// in waitFor().
#include "platform/threads/Sync.h"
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

// Called on the object's thread; none: not mine, the next handler is asked, from the last added to the first. Handlers go with
// the object.
using MessageHandler = std::function<std::optional<qintptr>(const Message &)>;
void handleMessages(QObject *object, MessageHandler handler);

bool postMessage(Handle, int id, qintptr wParam = 0, qintptr lParam = 0);    // false: no such window
qintptr sendMessage(Handle, int id, qintptr wParam = 0, qintptr lParam = 0); // waits, also across threads; 0: nobody answered

// Tells every other process of this program folder that listens to the name. Handlers run on the main thread.
void broadcast(const QString &name, qintptr wParam = 0, qintptr lParam = 0);
void listen(QObject *object, const QString &name, std::function<void(qintptr wParam, qintptr lParam)>);

ThreadId currentThreadId();
bool postThreadMessage(ThreadId, int id, qintptr wParam = 0, qintptr lParam = 0); // false: the thread has ended or has no queue yet
std::optional<Message> takeThreadMessage();                                       // of the calling thread; makes its queue

// Runs on the main thread. `call` waits (a worker's exception comes back to it), `post` returns at once and keeps the order.
// False: timed out; the call still runs later, and what it throws is dropped.
bool callMain(std::function<void()>, Timeout = {});
// The same, but not while another such call is running (that one may show a dialog), unless the main thread is in waitFor().
bool callMainInTurn(std::function<void()>, Timeout = {});
void postMain(std::function<void()>);
bool isMainThread();

} // namespace platform

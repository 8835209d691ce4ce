/*
 * Carries events from posters to listeners over named channels. Post() sends an event to each
 * living listener of its channel, which drops it if it comes from another source, and otherwise
 * calls its handler at once or queues the call for the main thread. A Subscription owns its
 * listener, while channels hold listeners only weakly. Ending it detaches the handler and waits
 * for runs on other threads, so that what the handler uses can be destroyed afterwards.
 */
#include "core/Events.h"
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "platform/objects/Exception.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"

namespace core {

namespace {

class Listener : public Object<IEventChannelListener>
{
public:
    // The flag is kept apart from the weak pointer, which is empty both without a source and after
    // the source has gone. In the second case the listener must not begin to hear everyone.
    Listener(ListenerKind kind, const Ref<IInterface> &source)
        : m_kind(kind), m_ofOneSource(source), m_source(query<IInterface>(source))
    {
    }

    void SetHandler(EventHandler handler) override { exchange(std::make_shared<EventHandler>(std::move(handler))); }

    void DetachHandler() override
    {
        // The handler goes first, so that no new run can begin while the loop waits for those
        // under way.
        exchange({});
        std::unique_lock lock(m_mutex);
        // Runs on this thread don't count, since a handler may detach itself and would wait for
        // its own end. With runs on threads A and B, a call on A compares 1 with 2 and waits; with
        // A alone, 1 with 1, and it goes on.
        while (m_running.count(platform::currentThreadId()) < m_running.size()) {
            if (!m_ended)
                m_ended = std::make_shared<platform::Event>(platform::Event::Manual);
            // Reset under the mutex under which call() sets it: a run that ends between the unlock
            // and the wait leaves the event set, and the wait returns.
            m_ended->reset();
            const auto ended = m_ended;
            lock.unlock();
            // The handler on the other thread may itself need the main thread.
            platform::waitFor(*ended, {}, platform::Serve::Calls);
            lock.lock();
        }
    }

    static void deliver(const std::shared_ptr<Listener> &listener, const Ref<IInterface> &sender, int code, const QVariant &value)
    {
        if (listener->m_ofOneSource && (!sender || listener->m_source.lock() != sender))
            return;
        // On the main thread the handler has run before Post() returns, whatever the kind.
        if (listener->m_kind == PosterThread || platform::isMainThread()) {
            listener->call(sender, code, value);
            return;
        }
        // The queued call keeps the sender alive but not the listener. call() reads the handler
        // only on arrival, so an event still queued at a detach is dropped.
        platform::postMain([weak = std::weak_ptr(listener), sender, code, value] {
            if (const auto listener = weak.lock())
                listener->call(sender, code, value);
        });
    }

private:
    void exchange(std::shared_ptr<EventHandler> handler) // the old one goes after the lock
    {
        const std::lock_guard lock(m_mutex);
        m_handler.swap(handler);
    }

    void call(const Ref<IInterface> &sender, int code, const QVariant &value)
    {
        std::unique_lock lock(m_mutex);
        // This reference keeps the handler alive while it runs, even if it is replaced or detached
        // meanwhile.
        std::shared_ptr<EventHandler> handler = m_handler;
        if (!handler || !*handler)
            return;
        // Noted under the same lock as the handler was read, so DetachHandler() either sees this
        // run or has kept it from starting.
        m_running.append(platform::currentThreadId());
        lock.unlock();
        // No exception gets out, so the channel's other listeners still receive the event.
        try {
            (*handler)(sender, code, value);
        } catch (const Abort &) {
        } catch (...) {
            logError("Events", platform::currentExceptionText());
        }
        // Let go before the run is struck off, so that whatever the handler has captured isn't
        // still held here when DetachHandler() returns.
        handler.reset();
        lock.lock();
        // Removes one entry only: a handler that posts to its own channel can have several runs on
        // one thread.
        m_running.removeOne(platform::currentThreadId());
        if (m_ended)
            m_ended->set();
    }

    const ListenerKind m_kind;
    const bool m_ofOneSource;
    const std::weak_ptr<IInterface> m_source;
    std::mutex m_mutex;
    std::shared_ptr<EventHandler> m_handler;
    QList<platform::ThreadId> m_running;
    std::shared_ptr<platform::Event> m_ended;
};

class EventChannel : public Object<IEventChannel>
{
public:
    void Subscribe(const Ref<IEventChannelListener> &listener) override { change(listener, true); }
    void Unsubscribe(const Ref<IEventChannelListener> &listener) override { change(listener, false); }

    void Post(const Ref<IInterface> &sender, int code, const QVariant &value) override
    {
        const auto object = query<IInterface>(sender); // of a window what outlives it
        std::unique_lock lock(m_mutex);
        // Handlers run without the lock, so they may subscribe or post here. A listener that is
        // added meanwhile misses this event.
        const auto listeners = m_listeners;
        lock.unlock();
        for (const auto &weak : listeners) {
            if (const auto listener = weak.lock())
                Listener::deliver(listener, object, code, value);
        }
    }

private:
    void change(const Ref<IEventChannelListener> &listener, bool add)
    {
        const auto changed = std::dynamic_pointer_cast<Listener>(listener);
        const std::lock_guard lock(m_mutex);
        // Removing the listener before it is added keeps a double Subscribe() from delivering
        // twice.
        m_listeners.removeIf([&](const auto &other) { return other.expired() || other.lock() == changed; });
        if (add)
            m_listeners.append(changed);
    }

    std::mutex m_mutex;
    QList<std::weak_ptr<Listener>> m_listeners;
};

class Manager : public Object<IEventManager>
{
public:
    Ref<IEventChannel> Channel(const QString &name) override
    {
        const std::lock_guard lock(m_mutex);
        // Letter case counts here, unlike in the registry. A channel stays as long as the manager,
        // so subscribers and posters may come in any order.
        Ref<IEventChannel> &channel = m_channels[name];
        if (!channel)
            channel = std::make_shared<EventChannel>();
        return channel;
    }

    Ref<IEventChannelListener> CreateListener(ListenerKind kind, const Ref<IInterface> &source) override
    {
        return std::make_shared<Listener>(kind, source);
    }

private:
    std::mutex m_mutex;
    QHash<QString, Ref<IEventChannel>> m_channels;
};

} // namespace

Ref<IInterface> makeEventManager()
{
    return std::make_shared<Manager>();
}

Subscription::Subscription(const QString &channel, EventHandler handler, ListenerKind kind, const Ref<IInterface> &source)
{
    if (const auto events = EventManager()) { // none while the process ends
        m_listener = events->CreateListener(kind, source);
        // Set before subscribing, or an early event would find no handler and be lost.
        m_listener->SetHandler(std::move(handler));
        events->Channel(channel)->Subscribe(m_listener);
    }
}

Subscription &Subscription::operator=(Subscription &&other)
{
    // May wait for a handler of the old subscription that runs on another thread.
    end();
    m_listener = std::move(other.m_listener);
    return *this;
}

void Subscription::end()
{
    // No Unsubscribe() is needed: the channel skips expired listeners and drops them at its next
    // change.
    if (m_listener)
        m_listener->DetachHandler();
    m_listener.reset();
}

} // namespace core

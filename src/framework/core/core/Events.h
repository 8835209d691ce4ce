#pragma once
// Events between deliverables, over channels known by their names.
//
//     core::Subscription m_projects{"projects::overpatched", [this](const auto &, int, const QVariant &value) { … }};
#include "platform/objects/Interface.h"
#include <functional>

namespace core {

using EventHandler = std::function<void(const Ref<IInterface> &sender, int code, const QVariant &value)>;

enum ListenerKind {
    PosterThread = 1, // called before Post() returns
    MainThread = 2    // at once when posted there, else queued in order
};

class IEventChannelListener : public virtual IInterface
{
public:
    static constexpr Iid<IEventChannelListener> iid{"{DE336A6F-6675-4ED9-91A3-22ADDA7F28A3}"};
    virtual void SetHandler(EventHandler handler) = 0;
    virtual void DetachHandler() = 0; // when it has returned, no handler runs on another thread and none will start
};

class IEventChannel : public virtual IInterface
{
public:
    static constexpr Iid<IEventChannel> iid{"{F635B28D-AD5B-4A37-97BB-4EB132AF2651}"};
    virtual void Subscribe(const Ref<IEventChannelListener> &listener) = 0; // held weakly
    virtual void Unsubscribe(const Ref<IEventChannelListener> &listener) = 0;
    // Waits for no other thread. Sender and value live until the last handler has run; what a handler throws is logged.
    virtual void Post(const Ref<IInterface> &sender, int code, const QVariant &value = {}) = 0;
};

class IEventManager : public virtual IInterface
{
public:
    static constexpr Iid<IEventManager> iid{"{14ACD955-65A6-47B6-81DA-0C42DF41C9C6}"};
    virtual Ref<IEventChannel> Channel(const QString &name) = 0; // made on first use and kept
    // With a source it hears of that sender's events only.
    virtual Ref<IEventChannelListener> CreateListener(ListenerKind kind, const Ref<IInterface> &source = {}) = 0;
};

// Listens as long as it lives.
class Subscription
{
public:
    Subscription() = default;
    Subscription(const QString &channel, EventHandler handler, ListenerKind kind = MainThread,
                 const Ref<IInterface> &source = {});
    ~Subscription() { end(); }
    Subscription(Subscription &&) = default;
    Subscription &operator=(Subscription &&other);
    void end();

private:
    Ref<IEventChannelListener> m_listener;
};

} // namespace core

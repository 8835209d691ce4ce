#pragma once
// What the crawler's working objects share: options below those of their maker, and handlers that answer their events,
// registered and switched on by name.
//
//     struct PageCounter : Crawlopsintf::TBaseScannerHandler
//     {
//         std::atomic<int> pages = 0;
//         void OnFinishJob(IScanner &, const Ref<IRecordContext> &, TBaseThread *) override { ++pages; }
//     };
//     scanner->RegisterHandler("PageCounter", std::make_shared<PageCounter>());
//     scanner->SwitchHandler("PageCounter", true);
//
// Handlers run on the thread that fires the event, several at once, in the order in which they were switched on. What one
// throws goes to who fired the event.
#include "platform/Interface.h"
#include <mutex>
#include <unordered_map>
#include <vector>

namespace Crawlcfg {
class ILinkedParams;
}

namespace Crawlobjects {

using Crawlcfg::ILinkedParams;

// The base of every set of events.
class THandler
{
public:
    virtual ~THandler() = default;
};

class IHandledObject : public virtual IInterface
{
public:
    static constexpr Iid<IHandledObject> iid{"{1544E751-8C05-4F4B-8743-68BF1EB416E6}"};
    virtual Ref<ILinkedParams> GetOptions() = 0;
    // Replaces the handler of that name for later switching.
    virtual void RegisterHandler(const QString &name, const Ref<THandler> &handler) = 0;
    virtual void SwitchHandler(const QString &name, bool on) = 0; // does nothing for an unknown name
};

// The registered handlers; several objects may share one list. Any thread.
class THandlerList
{
public:
    void RegisterHandler(const QString &name, const Ref<THandler> &handler);
    Ref<THandler> Locate(const QString &name) const;

private:
    mutable std::mutex m_guard;
    std::unordered_map<QString, Ref<THandler>> m_handlers;
};

class THandledObject : public Object<IHandledObject>
{
public:
    explicit THandledObject(const Ref<ILinkedParams> &parentOptions, const Ref<THandlerList> &handlers = std::make_shared<THandlerList>());

    Ref<ILinkedParams> GetOptions() override; // made when first asked for: many objects never need their own
    void RegisterHandler(const QString &name, const Ref<THandler> &handler) override;
    void SwitchHandler(const QString &name, bool on) override;
    const Ref<THandlerList> &GetHandlers() const { return m_handlers; }

    // Fire(&TBaseScannerHandler::OnStart, *this)
    template<class Events, class... Parameters, class... Arguments>
    void Fire(void (Events::*event)(Parameters...), Arguments &&...arguments) const
    {
        if (const auto active = activeHandlers()) {
            for (const Ref<THandler> &handler : *active) {
                if (auto *events = dynamic_cast<Events *>(handler.get()))
                    (events->*event)(arguments...);
            }
        }
    }

private:
    using Active = std::vector<Ref<THandler>>;
    std::shared_ptr<const Active> activeHandlers() const;

    const Ref<ILinkedParams> m_parentOptions;
    const Ref<THandlerList> m_handlers;
    mutable std::mutex m_guard; // of the next two
    Ref<ILinkedParams> m_options;
    std::shared_ptr<const Active> m_active; // replaced, never changed: events go on while handlers are switched; null: none
};

// The file of a page in a local copy of the site whose `root` is the file `homePage`.
QString URL2File(const QString &url, const QString &root, const QString &homePage);

} // namespace Crawlobjects

using Crawlobjects::IHandledObject;

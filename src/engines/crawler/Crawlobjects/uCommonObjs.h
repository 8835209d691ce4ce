#pragma once
// What the crawler's working objects share: options, and handlers that answer their events, registered and switched on by name.
//
//     struct PageCounter : Crawlopsintf::TBaseScannerHandler
//     {
//         std::atomic<int> pages = 0;
//         void OnFinishJob(IScanner &, int, TBaseThread &) override { ++pages; }
//     };
//     scanner->RegisterHandler("PageCounter", std::make_shared<PageCounter>());
//     scanner->SwitchHandler("PageCounter", true);
//
// Handlers run on the thread that fires the event, several at once, in the order in which they were switched on. What one
// throws goes to who fired the event.
#include "platform/objects/Interface.h"
#include <QHash>
#include <mutex>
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

class THandledObject : public Object<IHandledObject>
{
public:
    explicit THandledObject(const Ref<ILinkedParams> &options) : m_options(options) {}

    Ref<ILinkedParams> GetOptions() override { return m_options; }
    void RegisterHandler(const QString &name, const Ref<THandler> &handler) override;
    void SwitchHandler(const QString &name, bool on) override;

    bool HasActiveHandlers() const { return bool(activeHandlers()); }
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

    const Ref<ILinkedParams> m_options;
    mutable std::mutex m_guard;
    QHash<QString, Ref<THandler>> m_handlers;
    std::shared_ptr<const Active> m_active; // replaced, never changed: events go on while handlers are switched; null: none
};

// The file of a page in a local copy of the site whose `root` is the file `homePage`.
QString URL2File(const QString &url, const QString &root, const QString &homePage);
// What a server sends for a folder: the page named as the site's start page, or as most are. Empty: the folder has none.
QString IndexPageIn(const QString &folder, const QString &startFile);
// Many servers send "about.html" or "about.php" for /about, and site builders link their pages so.
QString ServedFile(const QString &path, const QString &startFile);

} // namespace Crawlobjects

using Crawlobjects::IHandledObject;

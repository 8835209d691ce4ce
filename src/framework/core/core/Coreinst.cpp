/*
 * Holds the process's named objects and makes missing managers from their libraries on demand. The
 * constructor enters the built-in ones; Find() only looks, while Obtain() also loads, with one
 * thread making a manager and others that want the same name waiting for it. One mutex guards both
 * tables but is never held while a library creates its manager. The typed functions at the end go
 * through Find(), so they load nothing.
 */
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "platform/system/Application.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"
#include <QCoreApplication>

namespace core {

namespace {

Ref<IInterface> createManager(const QString &name)
{
    // These names differ from that of their library; any other name is the library's own.
    const struct
    {
        const char *name, *library, *create;
    } others[] = {{"configmgr", "Crawlcfg", "CreateConfigManager"}, {"expmgr", "Posiexport", "CreateManager"}};
    QString library = name;
    const char *create = "CreateManager";
    for (const auto &other : others) {
        if (name.compare(QLatin1String(other.name), Qt::CaseInsensitive) == 0) {
            library = QString::fromLatin1(other.library);
            create = other.create;
        }
    }
    // Obtain() registers nothing then, so a later call looks for the library again.
    if (platform::libraryFile(library).isEmpty())
        return {};
    return platform::exported<Ref<IInterface>()>(library, create)();
}

class Registry : public Object<ICore>
{
public:
    Registry()
    {
        // Made first, since the site manager is given the same object that is registered as
        // "evntmgr".
        const auto events = makeEventManager();
        m_objects = {{"storage", makeDbStorage()},      {"evntmgr", events},
                     {"logmgr", makeLogManager()},      {"plugmgr", makePluginManager()},
                     {"glilmgr", makeGlobalImageLists()}, {"instmgr", makeInstanceManager()},
                     {"sitemgr", makeSiteManager(events)}};
    }

    Ref<IInterface> Find(const QString &name) const override
    {
        const std::lock_guard lock(m_mutex);
        return m_objects.value(name.toLower());
    }

    void Register(const QString &name, const Ref<IInterface> &object) override
    {
        // After the swap this holds the replaced object. Being declared before the guard, it is
        // destroyed after it, so a destructor that uses the registry doesn't meet a locked mutex.
        Ref<IInterface> old = object; // released after the lock
        const std::lock_guard lock(m_mutex);
        if (object)
            m_objects[name.toLower()].swap(old);
        else
            old = m_objects.take(name.toLower());
    }

    Ref<IInterface> Obtain(const QString &name) override
    {
        const QString key = name.toLower();
        std::unique_lock lock(m_mutex);
        // Each wait is followed by a new look: if the other thread has failed, there is neither an
        // object nor an entry, and this thread makes the manager itself.
        for (;;) {
            if (auto found = m_objects.value(key))
                return found;
            const auto making = m_making.constFind(key);
            if (making == m_making.constEnd())
                break;
            // Waiting here would never end, as this very thread has to set the event.
            if (making->thread == platform::currentThreadId())
                return {}; // a manager that asks for itself while it is being made
            // The copy keeps the event alive once the maker has removed its entry; the iterator
            // must not be used after the unlock.
            const auto made = making->made;
            lock.unlock();
            platform::waitFor(*made, {}, platform::Serve::Calls);
            lock.lock();
        }
        const Making making{platform::currentThreadId(), std::make_shared<platform::Event>(platform::Event::Manual)};
        // Entered under the same lock as the look above, so no second thread can begin to make the
        // same manager.
        m_making.insert(key, making);
        // Creating a manager may obtain others, which needs the mutex.
        lock.unlock();

        const auto finish = [&](const Ref<IInterface> &manager) {
            // The object is in place and the entry gone before the waiting threads can look again.
            // The mutex stays locked until Obtain() returns or throws.
            lock.lock();
            if (manager)
                m_objects.insert(key, manager);
            m_making.remove(key);
            making.made->set();
        };
        Ref<IInterface> manager;
        try {
            manager = createManager(name);
        } catch (...) {
            // A failure must also remove the entry and set the event, or those who wait would
            // hang.
            finish({});
            throw;
        }
        finish(manager);
        return manager;
    }

    void clear()
    {
        QHash<QString, Ref<IInterface>> objects; // released after the lock
        const std::lock_guard lock(m_mutex);
        m_objects.swap(objects);
    }

private:
    struct Making
    {
        platform::ThreadId thread;
        std::shared_ptr<platform::Event> made;
    };
    mutable std::mutex m_mutex;
    QHash<QString, Ref<IInterface>> m_objects;
    QHash<QString, Making> m_making;
};

const std::shared_ptr<Registry> &registry()
{
    // The lambda has to write core::registry(), since the static that is being initialised hides
    // the function.
    static const auto registry = [] {
        // Managers own databases and threads, which must end while there is an application.
        qAddPostRoutine([] { core::registry()->clear(); });
        return std::make_shared<Registry>();
    }();
    return registry;
}

template<class I>
Ref<I> registered(const char *name)
{
    return query<I>(registry()->Find(QString::fromLatin1(name)));
}

} // namespace

Ref<ICore> Core()
{
    return registry();
}

Ref<IPluginManager> PluginManager()
{
    return registered<IPluginManager>("plugmgr");
}

Ref<ISiteManager> SiteManager()
{
    return registered<ISiteManager>("sitemgr");
}

Ref<IEventManager> EventManager()
{
    return registered<IEventManager>("evntmgr");
}

Ref<ILogManager> LogManager()
{
    return registered<ILogManager>("logmgr");
}

Ref<IDbStorage> Storage()
{
    return registered<IDbStorage>("storage");
}

Ref<IGlobalImageLists> GlobalImageLists()
{
    return registered<IGlobalImageLists>("glilmgr");
}

Ref<IInstanceManager> InstanceManager()
{
    return registered<IInstanceManager>("instmgr");
}

// Not built in, so there is none until something has registered it.
Ref<IPluginFormManager> PluginFormManager()
{
    return registered<IPluginFormManager>("formmgr");
}

Ref<IInterface> SchedulerManager()
{
    return registered<IInterface>("Timetabler");
}

} // namespace core

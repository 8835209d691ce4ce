#pragma once
// The registry that joins all deliverables of a process, and what it has built in.
//
//     if (auto factory = core::manager<IzqArchiveFactory>("jxFactory")) …
//
// A manager library exports `extern "C" Ref<IInterface> CreateManager()`; its class is a core::TBaseManager<IFirst, ISecond…>.
#include "core/Events.h"
#include "core/Forms.h"
#include "core/Images.h"
#include "core/Log.h"
#include "core/Plugins.h"
#include "core/Settings.h"
#include "core/Sites.h"

namespace core {

// Names ignore letter case. Any thread.
class ICore : public virtual IInterface
{
public:
    static constexpr Iid<ICore> iid{"{2ACC7942-939F-4174-BFDE-A3F420D4736D}"};
    virtual Ref<IInterface> Find(const QString &name) const = 0; // loads nothing
    virtual void Register(const QString &name, const Ref<IInterface> &object) = 0; // none removes the name
    // The registered object, else the manager of the library of that name, registered from now on; none without such a library.
    virtual Ref<IInterface> Obtain(const QString &name) = 0;
};
Ref<ICore> Core();

template<class I>
Ref<I> manager(const QString &name)
{
    return query<I>(Core()->Obtain(name));
}

// These give none while the name isn't registered, also during shut-down.
Ref<IPluginManager> PluginManager();         // plugmgr
Ref<ISiteManager> SiteManager();             // sitemgr
Ref<IEventManager> EventManager();           // evntmgr
Ref<ILogManager> LogManager();               // logmgr
Ref<IDbStorage> Storage();                   // storage
Ref<IGlobalImageLists> GlobalImageLists();   // glilmgr
Ref<IInstanceManager> InstanceManager();     // instmgr
Ref<IPluginFormManager> PluginFormManager(); // formmgr
Ref<IInterface> SchedulerManager();          // Timetabler: query<Timetabstub::IScheduler>() it

} // namespace core

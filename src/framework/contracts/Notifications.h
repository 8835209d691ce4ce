#pragma once
// The manager "ntfmgr": makes the windows that show log messages, keeps the messages, and joins the windows with their callers.
//
//     const auto notifications = core::manager<ntfmgr::INotifyManager>("ntfmgr");
//     notifications->SetValue("option://form.timeout", 30);
//     notifications->Apply();
//     notifications->RunEvent("events://history.show");
//
// Options: mex.parent (handle of the dock for the message window), form.timeout and form.losstime (seconds until a message fades,
// and for fading), form.def_width, form.def_height, keep.olders (days) and messages.limit of the history, -1: no limit.
// Main thread only.
#include "core/NamedValues.h"
#include <functional>

namespace platform {
class Database;
}

namespace ntfmgr {

class INotifyManager : public virtual core::INamedParams
{
public:
    static constexpr Iid<INotifyManager> iid{"{200DB6D5-E731-40F0-AAA3-9DB548FE86A3}"};
    virtual void Apply() = 0; // the options count from now on; the first time the windows are made
    virtual void SetEvent(const QString &link, std::function<void()> handler) = 0;
    virtual bool HasEvent(const QString &link) const = 0;
    virtual void RunEvent(const QString &link) = 0;
    virtual platform::Database &History() = 0; // with all messages until now; throws when it can't be used
    virtual void Shutdown() = 0;               // the windows go
};

} // namespace ntfmgr

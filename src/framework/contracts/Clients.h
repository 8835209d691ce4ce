#pragma once
// The agency's clients, and reports that the online service shows them. The manager "clients" may be missing: then whatever
// concerns clients is hidden.
//
// Changes are posted on "clients::client_changes": a text of server ids, added, removed and changed ones: "+12;-7;*5".
#include "platform/objects/Interface.h"
#include <stop_token>

namespace clients {

class IClientViewer : public virtual IInterface
{
public:
    static constexpr Iid<IClientViewer> iid{"{57D7215B-43AC-4150-92D5-86CD3116A8C4}"};
    virtual QString GetName() const = 0;
    virtual QString GetServerId() const = 0; // empty until the online service knows the client
    virtual bool HasPermission(int project, const QString &plugin) const = 0; // to see that tool's reports
    virtual bool IsActive() const = 0;                                        // not suspended
};

// Any thread. A client that it has given never changes, so nothing has to be locked.
class IClientManager : public virtual IInterface
{
public:
    static constexpr Iid<IClientManager> iid{"{AE69A95D-F861-4B58-AA61-1C2FC1612E06}"};
    virtual Ref<IClientViewer> GetClient(int index) const = 0; // none, should the list have shrunk meanwhile
    virtual int GetClientCount() const = 0;
    virtual Ref<IClientViewer> FindClient(const QString &serverId) const = 0; // none when it is unknown
    // On a worker. The text is "sync" or the service's list of changes; with success it becomes the service's stamp.
    virtual bool Synchronize(QString &text) = 0;
};

// Offered by the report engine's reports where the online service's manager "sendmgr2" is installed.
class IPublishableReport : public virtual IInterface
{
public:
    static constexpr Iid<IPublishableReport> iid{"{6F0C1F0E-52B7-4C0B-8E43-9A7D35C2B611}"};
    virtual QString Publish(bool ask, std::stop_token stop = {}) = 0; // the names of the clients who got it; failures throw, and a stop is one
};

} // namespace clients

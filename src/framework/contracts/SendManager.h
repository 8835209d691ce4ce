#pragma once
// The manager "sendmgr" takes the user's messages to support.
#include "platform/objects/Interface.h"

namespace sendmgr {

enum RequestKind { FeatureRequest, SupportRequest, ProblemsReport };

struct TRequest
{
    RequestKind kind = SupportRequest;
    int logs = 0; // a bit for each program log that is offered
    int options = 112;
    QString text{};
};

// Main thread.
class ISendManager : public virtual IInterface
{
public:
    static constexpr Iid<ISendManager> iid{"{AECF8ACA-A73F-4ADF-88EA-6A752B0B52B3}"};
    virtual bool CanSend() = 0; // there is a service, or a support address
    virtual void SendRequest(const TRequest &request) = 0;
};

} // namespace sendmgr

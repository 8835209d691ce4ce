#pragma once
// The manager "sendmgr" takes the user's messages to support.
#include "platform/objects/Interface.h"

namespace sendmgr {

enum RequestKind { FeatureRequest, SupportRequest, ProblemsReport };
enum Log { log_DBM = 1, log_Sorvane = 2, log_Kernel = 4, log_Update = 8, AllLogs = 255 };
enum Option { ShowDlg = 16, ShowSplash = 32, AddMeXData = 64, CompressAttach = 65536 }; // MeX: the message log, with a problem

struct TRequest
{
    RequestKind kind = SupportRequest;
    int logs = 0; // those that are attached at first
    int options = ShowDlg | ShowSplash | AddMeXData;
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

#pragma once
// The windows that test the connection to the Internet, and a mail account. Main thread only.
//
//     core::manager<INetworkCheckMgr>("zqConnect")->CreateChecker(MailTest, {.AccountID = id})->ShowModal();
#include "platform/objects/Interface.h"

namespace zqConnect {

enum TCheckKind { ConnectionTest = 1, MailTest };

struct TCheckParams
{
    bool ShowLink = false; // to the settings
    bool StartTest = true; // as soon as the window shows
    int AccountID = -1;
};

class INetworkChecker : public virtual IInterface
{
public:
    static constexpr Iid<INetworkChecker> iid{"{8E2469EA-33BD-4762-A4B8-B434DA97136D}"};
    virtual void Show() = 0;
    virtual int ShowModal() = 0;
    virtual void Hide() = 0;
    virtual void Close() = 0; // refused while a test runs
};

class INetworkCheckMgr : public virtual IInterface
{
public:
    static constexpr Iid<INetworkCheckMgr> iid{"{F9F17B7A-C428-47EE-BB9A-0B0FF926C02C}"};
    virtual Ref<INetworkChecker> CreateChecker(TCheckKind kind, const TCheckParams &params = {}) = 0; // throws for an unknown account
};

} // namespace zqConnect

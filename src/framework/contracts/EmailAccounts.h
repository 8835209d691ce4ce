#pragma once
// The user's mail accounts, for all that send mail.
//
//     auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
//     if (auto account = accounts->GetDefault()) …
//
// Whoever has saved changes posts on the channel "accounts::accounts_changes" (no sender, code 0, value 1).
#include "platform/objects/Interface.h"

namespace jxEMailAccounts {

enum AuthFlags { ServerNeedsLogin = 1, SecurePasswordAuthentication = 2 };
enum Security { Plain, StartTls, Ssl };

struct EmailAccount
{
    QString Name, SenderName, Address;
    QString Server;
    int Port = 25;
    int Timeout = 60; // seconds
    int Security = Plain;
    int AuthFlags = 0;
    QString UserName, Password;
};

class IjxEmailAccount : public virtual IInterface
{
public:
    static constexpr Iid<IjxEmailAccount> iid{"{74904F1C-9ADC-46A1-98F2-1FA69E9433E4}"};
    virtual int ID() const = 0;
    virtual EmailAccount Get() const = 0;
    virtual void Set(const EmailAccount &account) = 0;
    virtual void Delete() = 0; // takes it off the list
};

// Any thread. All see a change at once; it is kept by Save().
class IjxEmailAccountManager : public virtual IInterface
{
public:
    static constexpr Iid<IjxEmailAccountManager> iid{"{E6ADEEBD-0178-4454-92AC-57DA346E72E4}"};
    virtual Ref<IjxEmailAccount> GetDefault() const = 0; // none when no account is the default
    virtual void SetDefault(const Ref<IjxEmailAccount> &account) = 0;
    virtual Ref<IjxEmailAccount> NewAccount() = 0; // listed at once; whoever doesn't keep it deletes it
    virtual void Save() = 0;
    virtual void Restore() = 0; // all are as they were last saved
    virtual int Count() const = 0;
    virtual Ref<IjxEmailAccount> Item(int index) const = 0;
    virtual Ref<IjxEmailAccount> ById(int id) const = 0; // none when unknown
};

} // namespace jxEMailAccounts

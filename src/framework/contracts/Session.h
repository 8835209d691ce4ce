#pragma once
// What the manager "Sessionport" offers: the suite's one session with the online service.
#include "platform/objects/Interface.h"
#include <QStringList>

namespace zqVaxoCtrls {

class ISessionportEvents : public virtual IInterface
{
public:
    static constexpr Iid<ISessionportEvents> iid{"{21507A5F-2B70-49E1-BB37-EC73B801308C}"};
    virtual void SessionClosed(const QString &command) = 0;
    virtual void DataChanged(const QString &command) = 0;
    virtual void CommandComplete(const QString &command, const QStringList &answer) = 0; // lines "key=value"
    virtual void CommandAborted(const QString &command, const QStringList &answer) = 0;
    virtual void Login() = 0;
    virtual void Logoff() = 0;
    virtual void WrongLogin() = 0;
    virtual void WrongUser() = 0;
};

// A command may carry options: "sites /OFFLINE", "viewer /POST". Its events come before the call returns; what the network refuses
// is thrown.
class ISessionport : public virtual IInterface
{
public:
    static constexpr Iid<ISessionport> iid{"{EEAAC0C8-F947-4D54-9C58-22E546389558}"};
    virtual void OpenSession(const QString &user, const QString &password, const Ref<ISessionportEvents> &events) = 0;
    virtual void CloseSession(const Ref<ISessionportEvents> &events) = 0;
    virtual void Communicate(const QString &command, const QString &data, const Ref<ISessionportEvents> &events, bool secure) = 0;
    virtual void Abort(const Ref<ISessionportEvents> &events) = 0;
    virtual bool Logged() const = 0;
};

} // namespace zqVaxoCtrls

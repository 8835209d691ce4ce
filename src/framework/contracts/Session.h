#pragma once
// What the manager "Sessionport" offers: the suite's one session with the online service.
#include "platform/objects/Exception.h"
#include "platform/objects/Interface.h"
#include <QStringList>

namespace zqVaxoCtrls {

// The "SessionStatus" of an answer, or the number of an ESessionError. From 2000 to 2999: failures of single commands.
enum SessionStatus {
    ssDone = 0,
    ssNetworkError = 1,
    ssWrongUser = 2,
    ssWrongLogin = 3,
    ssServiceError = 5,
    ssSessionClosed = 6,
    ssDataChanged = 7, // done, and "ServerMessage" tells what else has changed
    ssRejected = 8,    // no such account any more, or nobody there to log on
    ssSilentError = 9,
    ssServiceLocked = 55,
    ssDoneToo = 91,
    ssGeneralError = 99,
    ssTimeout = 100, // from here on the client's own
    ssClientError = 101,
    ssCanceled = 102,
    ssLocked = 103,
    ssRefused = 104,
    ssNoConnection = 105,
    ssAborted = 700, // the user didn't log on
};

// A command has failed. Its text is plain, whatever the service has written.
class ESessionError : public Exception
{
public:
    ESessionError(int number, const QString &text) : Exception(text), m_number(number) {}
    int number() const { return m_number; }

private:
    int m_number;
};

class ISessionportEvents : public virtual IInterface
{
public:
    static constexpr Iid<ISessionportEvents> iid{"{21507A5F-2B70-49E1-BB37-EC73B801308C}"};
    virtual void SessionClosed(const QString &command, bool unattended) = 0; // the time to log on; unattended: without a dialog
    virtual void DataChanged(const QString &command) = 0;
    virtual void CommandComplete(const QString &command, const QStringList &answer) = 0; // lines "key=value"
    virtual void CommandAborted(const QString &command, const QStringList &answer) = 0;
    virtual void Login() = 0;
    virtual void Logoff() = 0;
    virtual void WrongLogin() = 0;
    virtual void WrongUser() = 0;
    virtual bool IsStopped() const = 0; // asked once a command can be aborted: an Abort() that came before is not lost
};

// Any thread. A command may carry switches: /POST, /NOSES (needs no log-on), /UNATTENDED (nobody is there to answer a dialog),
// /OFFLINE (the data are the answer, as comma text). Its events come before the call returns; failures are ESessionError.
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

// Those who are connected hear of the session as a whole: SessionClosed, DataChanged, Login, Logoff.
class ISessionportConnections : public virtual IInterface
{
public:
    static constexpr Iid<ISessionportConnections> iid{"{6B0C53E1-7D42-4F9A-8A35-1C9E4D27F0B8}"};
    virtual void Connect(const Ref<ISessionportEvents> &events) = 0; // held weakly
    virtual bool Locked() const = 0;                                  // no command goes out until "vs:unlock"
};

} // namespace zqVaxoCtrls

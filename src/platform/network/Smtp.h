#pragma once
// Mail over SMTP.
//
//     sendMail({.server = "mail.a.test", .security = SmtpMail::StartTls, .login = SmtpLogin{user, password},
//               .sender = "me@a.test", .recipients = {"you@b.test"}, .message = headAndBody});
#include "platform/objects/Exception.h"
#include <QStringList>
#include <chrono>
#include <functional>
#include <optional>

namespace platform {

struct SmtpLogin
{
    QString user, password;
};

struct SmtpMail
{
    enum Security { Plain, StartTls, Ssl }; // with the latter two nothing is said without a checked certificate

    QString server;
    int port = 25;
    Security security = Plain;
    std::chrono::seconds timeout{60}; // for each answer but the last, which has ten minutes at least
    std::optional<SmtpLogin> login{};
    bool hidesPassword = false; // over a Plain connection it travels only in ways that nobody can read
    bool askLogin = false; // may open the password window when the server refuses the login
    bool sparesAccount = false; // fails at once for some hours after a refused login, until that login succeeds
    QString sender{};      // addresses alone
    QStringList recipients{};
    QByteArray message{};  // as it travels, lines end with \r\n

    enum Step { Login, Sender, Recipient, Message };
    // Both on any thread: a step begins, as the one before it has succeeded; true ends the exchange with an Abort.
    std::function<void(Step)> onStep{};
    std::function<bool()> stopped{};
    std::function<void()> onGiven{}; // on any thread: the whole message is on its way, so from now on it may arrive
    std::function<void(const QString &why)> onRefused{}; // a recipient; with it the others get the mail all the same
};

// The connection stood, and broke: another attempt may do.
class SmtpConnectionLost : public Exception
{
public:
    using Exception::Exception;
};

// There was no connection to it, as soon after the computer has woken.
class SmtpUnreached : public Exception
{
public:
    using Exception::Exception;
};

// The server has said no to this mail, or would.
class SmtpRefusal : public Exception
{
public:
    using Exception::Exception;
};

// It takes no log-in that was offered. Whoever tries it again for further mails has the account locked, or this address barred.
class SmtpLoginRefused : public Exception
{
public:
    using Exception::Exception;
};

// Any thread; serves messages while it waits. Gives the login that the server took, if it asked for one. Throws the server's or the network's reason;
// then nobody got the mail, unless onGiven() had come and it is no SmtpRefusal: only the server's last word may be missing.
std::optional<SmtpLogin> sendMail(const SmtpMail &mail);

} // namespace platform

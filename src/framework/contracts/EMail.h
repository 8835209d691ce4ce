#pragma once
// Mail in the user's name. The manager "jxEMail" may be missing: then whatever sends is hidden.
//
//     const auto mail = core::manager<jxEMail::IjxEMailManager>("jxEMail")->NewEMail();
//     mail->GetParams()->SetValue("email::to", address);
//     mail->AddAttachment(fileName);
//     mail->Send();
#include "core/NamedValues.h"
#include "platform/objects/Exception.h"
#include <functional>
#include <stop_token>

namespace jxEMail {

class EEMailException : public Exception
{
public:
    using Exception::Exception;
};
class EEMailSendException : public EEMailException
{
public:
    using EEMailException::EEMailException;
};
class EEMailUnreached : public EEMailSendException // there was no connection to the server, so nothing was sent
{
public:
    using EEMailSendException::EEMailSendException;
};
class EEMailRefused : public EEMailSendException // the server said no to this mail, and may take others
{
public:
    using EEMailSendException::EEMailSendException;
};
class EEMailLoginRefused : public EEMailSendException // to send more with this account would have it locked
{
public:
    using EEMailSendException::EEMailSendException;
};
class EEMailPartlySent : public EEMailSendException // of several mails, or to some recipients; the text names the others
{
public:
    using EEMailSendException::EEMailSendException;
};
class EEMailUnconfirmed : public EEMailPartlySent // the server hasn't said whether it took the mail, which may arrive
{
public:
    using EEMailPartlySent::EEMailPartlySent;
};
class EEMailMapiException : public EEMailException // of the user's own mail program
{
public:
    using EEMailException::EEMailException;
};
class EEMailAccountException : public Exception
{
public:
    using Exception::Exception;
};

class EEMailInvalidAccount : public EEMailAccountException
{
public:
    using EEMailAccountException::EEMailAccountException;
};

class IjxEMail : public virtual IInterface
{
public:
    static constexpr Iid<IjxEMail> iid{"{3430387E-06F9-44DC-B150-0B602FB897CE}"};
    // "email::to", cc, bcc, replyto, replytoname, subject, body, account_id (-1: the default one), callerplugin, projectid, SendViaMapi; Embedded: the
    // attached web archive is the mail itself; JXReport: the dialog also offers Excel and CSV.
    virtual Ref<core::InamedValues> GetParams() = 0;
    virtual void AddAttachment(const QString &fileName) = 0; // once, however often it is added
    virtual void RemoveAttachment(const QString &fileName) = 0;
    // Sends by the account, or the user's mail program, which shows the mail first. Failures throw, and a stop is an Abort.
    virtual bool Send(std::stop_token stop = {}) = 0;
    // The user edits the mail. Each time another format is chosen, a worker thread asks for the files, by the report engine's
    // renderer. False: cancelled. What the user chose is in the mail then, which still has to be sent. Main thread.
    using Attachments = std::function<QStringList(const Guid &format)>;
    virtual bool ShowDialog(const Attachments &attachments) = 0;
    virtual bool OfferSettings() = 0;            // is there any account? If not, the user is asked to add one. Main thread
    virtual bool CheckSettings(bool silent) = 0; // is there any account? If not, the log tells the user, unless silent
};

// What the dialog remembers for a tool and a project: "emailstorage::" AccountID, SenderEMail, SenderName, ReceiverEMail,
// ReceiverName, CC, SubjectList (lists of recent ones), LastReceiverEMail, LastCC, LastBCC, Subject, Body…
class IjxEMailStorage : public virtual IInterface
{
public:
    static constexpr Iid<IjxEMailStorage> iid{"{5D390317-EE13-4191-88DA-3EC660F7B24D}"};
    virtual void LoadFields(core::InamedValues &fields) = 0;
    virtual void SaveFields(const core::InamedValues &fields) = 0; // all or, when the database refuses, none
};

class IjxEMailManager : public virtual IInterface
{
public:
    static constexpr Iid<IjxEMailManager> iid{"{BED6E7BD-F58B-4549-89A5-D44F1BA1B78F}"};
    virtual Ref<IjxEMail> NewEMail() = 0;
    virtual Ref<IjxEMailStorage> CreateStorage(const QString &plugin, int project) = 0;
};

} // namespace jxEMail

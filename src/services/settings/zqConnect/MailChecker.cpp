// Sends the user a message through one of his accounts, and tells each step.
#include "core/Coreinst.h"
#include "framework/contracts/EmailAccounts.h"
#include "platform/network/Mime.h"
#include "platform/network/Smtp.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/OnlineService.h"
#include "zqConnect/CheckerForm.h"
#include <QCoreApplication>

using jxEMailAccounts::EmailAccount, platform::SmtpMail;

namespace zqConnect {
namespace {

TCheckerTexts texts()
{
    return {tr("Check the Mail transfer settings"), tr("Testing the settings for current Account..."), tr("Press \"Start test\" to check the account settings"),
            tr("Please wait while Sorvane is testing your account settings..."), tr("Cancelling account settings check... Please wait."),
            tr("Account settings check was completed successfully"), tr("An error occurred while checking Account settings. See log for details"),
            tr("The account settings check was cancelled by user"), tr("Email account test was cancelled by user."), tr("Learn more on SMTP settings..."),
            "mail transfer", 25104};
}

SmtpMail testMail(const EmailAccount &account)
{
    const QString user = zqBase::HasOnlineService() ? platform::Registry::value(zqBase::RegUserKey(), "Username").toString() : QString();
    const QString recipient = user.contains(u'@') ? user : account.Address;
    const QByteArray name = account.SenderName.toUtf8().toBase64(); // whatever signs it holds
    const QByteArrayList lines{"From: =?UTF-8?B?" + name + "?= <" + platform::asciiMailAddress(account.Address).toUtf8() + '>', "To: <" + platform::asciiMailAddress(recipient).toUtf8() + '>',
        "Subject: " + platform::mimeText(tr("Sorvane Test Message")), "Date: " + QDateTime::currentDateTime().toString(Qt::RFC2822Date).toLatin1(),
        "Message-ID: " + platform::newMessageId(account.Address), "MIME-Version: 1.0", "Content-Type: text/plain; charset=utf-8", "",
        tr("This automatic message was sent by Sorvane in order to check your SMTP settings in Sorvane.").toUtf8(), ""};
    return {.server = account.Server, .port = account.Port, .security = SmtpMail::Security(account.Security), .timeout = std::chrono::seconds(account.Timeout),
            .login = account.AuthFlags & jxEMailAccounts::ServerNeedsLogin ? std::optional(platform::SmtpLogin{account.UserName, account.Password}) : std::nullopt,
            .hidesPassword = bool(account.AuthFlags & jxEMailAccounts::SecurePasswordAuthentication), .sender = account.Address, .recipients = {recipient}, .message = lines.join("\r\n")};
}

class TFrmMailChecker : public TCheckerForm
{
public:
    TFrmMailChecker(const TCheckParams &params, const EmailAccount &account) : TCheckerForm(texts(), params), m_mail(testMail(account))
    {
        Success = tr("E-mail account test was completed successfully. ") + "<br>"
            + tr("The test message was sent to %1. From now on, Sorvane can stand for your mail client when you send e-mails to your partners. It is "
                 "strongly recommended that you do not modify the account settings. ").arg(m_mail.recipients[0].toHtmlEscaped())
            + tr("Otherwise it may affect the proper functioning of Sorvane while sending emails under this account.");
        m_mail.onStep = [this](SmtpMail::Step step) { QMetaObject::invokeMethod(this, [=, this] { begin(step); }, Qt::QueuedConnection); };
    }

private:
    void Test(std::stop_token stop) override
    {
        m_mail.stopped = [stop] { return stop.stop_requested(); };
        for (int attempt = 1; !send(attempt) && attempt < 3; ++attempt) {}
    }

    // False: another attempt may do.
    bool send(int attempt)
    {
        m_step.reset();
        SetProgress(0);
        BeginStep(m_mail.security == SmtpMail::Plain ? tr("Connecting to SMTP server") : tr("Establishing secure connection with SMTP server"), attempt);
        try {
            const auto login = [this] {
                const auto showSteps = qScopeGuard([this] { QCoreApplication::sendPostedEvents(this, QEvent::MetaCall); });
                return platform::sendMail(m_mail);
            }();
            if (m_mail.login && !login) { // as from a stranger, who may write only to the server's own people
                m_step.reset();
                throw Exception(tr("The mail server took this message without a log-in, and will hardly take mails to others. Please enter a user name and "
                                   "choose StartTls or SSL, or switch the authentication off if the server needs none."));
            }
        } catch (const Abort &) {
            throw;
        } catch (const Exception &error) {
            StepFailed(tr("The account settings check failed: %1").arg(error.text()));
            Advice = m_step == SmtpMail::Message
                ? tr("E-mail account test was completed successfully however the test message was not sent to %1. Please ensure that you are connected to "
                     "the Internet and your firewall or other software does not block Sorvane from accessing the Internet.").arg(m_mail.recipients[0])
                : tr("Account settings test has failed. Please check your Mail Transfer account settings, ensure that you are connected to the Internet, "
                     "your SMTP server is accessible and your firewall or other software does not block Sorvane from accessing the Internet.");
            return !dynamic_cast<const platform::SmtpConnectionLost *>(&error);
        }
        StepSucceeded();
        SetProgress(3);
        Advice.clear();
        return true;
    }

    void begin(SmtpMail::Step step)
    {
        if (std::exchange(m_step, step) == step) // a log-in may be tried in several ways
            return;
        StepSucceeded();
        SetProgress(std::min<int>(step, 2));
        BeginStep(std::array{tr("SMTP server authorization"), tr("Sender email account authorization"), tr("Checking the recipient"),
                             tr("Transferring e-mail")}[step]);
    }

    SmtpMail m_mail;
    std::optional<SmtpMail::Step> m_step; // none: connecting
};

} // namespace

TCheckerForm *NewMailChecker(const TCheckParams &params)
{
    const auto account = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")->ById(params.AccountID);
    if (!account)
        throw Exception(tr("There is no such e-mail account."));
    return new TFrmMailChecker(params, account->Get());
}

} // namespace zqConnect

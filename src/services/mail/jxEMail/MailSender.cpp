/*
 * Composes a mail as MIME text from named values, attachments and an account, and sends it by
 * SMTP. SendBySmtp finds the account, lets ComposeMail write the headers and addBody the content,
 * gathers the recipients and passes all of it to deliver. That function translates the errors of
 * the SMTP layer into exceptions that tell a refused mail, a refused login, an unreached server
 * and an unconfirmed delivery apart. A login that comes back from a successful delivery is stored
 * for the next mail. ReadAddresses and AddOnce also serve callers outside.
 */
#include "jxEMail/MailSender.h"
#include "core/Coreinst.h"
#include "platform/network/Mime.h"
#include "platform/network/Smtp.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/system/Responds.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QBuffer>
#include <QDateTime>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <QRegularExpression>
#include <QUrl>
#include <QUuid>
#include <mutex>

using jxEMailAccounts::EmailAccount;
using jxEMailAccounts::IjxEmailAccount;
using jxEMailAccounts::IjxEmailAccountManager;
using platform::mimeText;
using platform::SmtpMail;

namespace jxEMail {
namespace {

QString param(const core::InamedValues &params, const char *name)
{
    return params.GetValue(QStringLiteral("email::") + QLatin1StringView(name)).toString();
}

bool isAscii(const QString &text)
{
    // Control characters fail the test as well, so a name with a line break can't reach a header
    // as it is.
    return std::all_of(text.begin(), text.end(), [](QChar c) { return c >= u' ' && c < u'\x7F'; });
}

QByteArray headerAddresses(const QList<MailAddress> &addresses)
{
    QByteArrayList texts;
    for (const auto &[name, typed] : addresses) {
        const QByteArray address = platform::asciiMailAddress(typed).toUtf8();
        texts << (name.isEmpty() ? address : mimeText(name) + " <" + address + '>');
    }
    // A line break followed by a space continues the header, so a long list stays one header with
    // an address on each line.
    return texts.join(",\r\n ");
}

// A name in any script, the old way and the standard's.
QByteArray namedFile(const QString &name)
{
    // A quote or a backslash would need escaping within the quotes, so such names go the encoded
    // way below.
    if (isAscii(name) && !name.contains(u'"') && !name.contains(u'\\'))
        return "; name=\"" + name.toLatin1() + "\"\r\nContent-Disposition: attachment; filename=\"" + name.toLatin1() + '"';
    return ";\r\n name=\"" + mimeText(name) + "\"\r\nContent-Disposition: attachment;\r\n filename*=utf-8''"
           + QUrl::toPercentEncoding(name);
}

QByteArray withMailLines(QByteArray text)
{
    // Line ends are first brought down to one character; otherwise a line break that is already
    // complete would get a second carriage return.
    return text.replace("\r\n", "\n").replace('\n', "\r\n");
}

// A web archive becomes the mail's own body when its type, with the boundary of its parts, moves into the mail's head.
std::optional<QByteArray> archiveAsBody(const QString &fileName)
{
    const QByteArray archive = withMailLines(platform::readFile(fileName));
    const qsizetype end = archive.indexOf("\r\n\r\n");
    static const QRegularExpression content(QStringLiteral("^Content-[-\\w]+:.*(?:\\r\\n[ \\t].*)*\\r\\n"),
        QRegularExpression::MultilineOption | QRegularExpression::CaseInsensitiveOption);
    QByteArray headers;
    // The cut at end + 2 keeps the line break of the last header, which the pattern needs for a
    // match. Without a blank line nothing is searched, and the missing type below makes the result
    // empty.
    for (const auto &header : content.globalMatch(QString::fromLatin1(archive.first(end < 0 ? 0 : end + 2))))
        headers += header.captured().toLatin1();
    if (!headers.toLower().contains("content-type:"))
        return {};
    // What follows end + 2 begins with the blank line that ends the head. The archive's other
    // headers, such as its subject, are dropped, since ComposeMail has written the mail's own.
    return headers + archive.sliced(end + 2);
}

bool isPlainText(const QByteArray &bytes)
{
    return std::all_of(bytes.begin(), bytes.end(), [](uchar c) { return c > 0 && c < 0x80; });
}

// The type may bring further header lines with it, as namedFile's disposition does, because the
// blank line that ends the part's head comes after it.
void addPart(QIODevice &mail, const QByteArray &type, const QByteArray &data)
{
    mail.write("Content-Type: " + type + "\r\nContent-Transfer-Encoding: base64\r\n\r\n");
    platform::writeBase64(mail, data);
}

void addFile(QIODevice &mail, const Attachment &file, const QByteArray &from)
{
    const QFileInfo path(file.fileName);
    const QByteArray data = platform::readFrom(path.path(), [name = file.fileName] { return platform::readFile(name); });
    const QByteArray name = namedFile(path.fileName());
    // Mail programs show such a part like a mail; as a file, only some browsers open it. It may not be encoded.
    if (!file.isReport || !file.fileName.endsWith(QStringLiteral(".mht"), Qt::CaseInsensitive) || !isPlainText(data))
        return addPart(mail, "application/octet-stream" + name, data);
    QByteArray page = withMailLines(data);
    // Only a From in the very first line is exchanged, up to its line break, which stays.
    if (page.startsWith("From:")) // it names a program, to which nobody can answer
        page.replace(0, page.indexOf("\r\n"), "From: " + from);
    mail.write("Content-Type: message/rfc822" + name + "\r\n\r\n" + page + "\r\n");
}

// Finishes the mail's head as well as writing its content, since the content type depends on the
// shape: an embedded archive, a single text, or a text followed by files. It must therefore be the
// last thing written to the mail.
void addBody(QIODevice &mail, const core::InamedValues &params, const AttachmentList &attachments, const QByteArray &from)
{
    const bool embedded = params.GetValue("email::Embedded").toBool();
    // An archive without a content type isn't lost: the code goes on and attaches it like another
    // file.
    if (embedded && attachments.size() == 1 && attachments.first().isReport)
        if (const auto body = archiveAsBody(attachments.first().fileName)) {
            mail.write(*body);
            return;
        }
    const QByteArray text = withMailLines(param(params, "body").toUtf8());
    if (attachments.isEmpty())
        return addPart(mail, "text/plain; charset=\"utf-8\"", text);
    // The random id keeps the boundary from turning up inside a report that addFile writes
    // unencoded.
    const QByteArray boundary = "=_NextPart_" + QUuid::createUuid().toByteArray(QUuid::Id128);
    mail.write("Content-Type: multipart/mixed;\r\n\tboundary=\"" + boundary + "\"\r\n\r\n--" + boundary + "\r\n");
    addPart(mail, "text/plain; charset=\"utf-8\"", text);
    for (const Attachment &file : attachments) {
        mail.write("--" + boundary + "\r\n");
        addFile(mail, file, from);
    }
    // The two dashes at the end mark the last boundary; the ones between parts lack them.
    mail.write("--" + boundary + "--\r\n");
}

Ref<IjxEmailAccount> accountOf(const core::InamedValues &params, const IjxEmailAccountManager &accounts)
{
    // An id of -1 stands for the default account; another id has to exist.
    const int id = params.GetValue("email::account_id").toInt();
    const auto account = id == -1 ? accounts.GetDefault() : accounts.ById(id);
    if (!account)
        throw EEMailInvalidAccount(tr("Invalid Account ID (%1)").arg(id));
    return account;
}

// The account has sent as many mails as its provider allows for now. A recipient's full or too busy mailbox (4.2.2, 5.2.1, 5.2.121) is another matter.
bool isAtItsLimit(const QString &refusal)
{
    static const QString sending = QStringLiteral("(daily|hourly|per (hour|day)|send(ing)?|submission|outgoing|outbound)"),
                         limit = QStringLiteral("(limit|quota|exceeded|too many)");
    // The lookahead first rules out texts about a mailbox or a size. "Daily limit reached" matches
    // by its period and its limit, "Too many messages per hour" by the same two in the other
    // order, while "4.2.2 daily quota exceeded" is ruled out by its code.
    static const QRegularExpression told(QStringLiteral("^(?!.*\\b(size|[45]\\.2\\.(1|2|12\\d))\\b).*\\b(5\\.4\\.5|%1\\b.*\\b%2|%2\\b.*\\b%1)\\b").arg(sending, limit),
                                         QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    return refusal.contains(told);
}

// What it throws tells whether the mail may have arrived all the same.
std::optional<platform::SmtpLogin> deliver(SmtpMail mail, const std::stop_token &stop)
{
    std::mutex guard;
    std::optional<QDeadlineTimer> handedOver; // from then on a stop waits a moment for the server's word
    const auto unconfirmed = [](const QString &why) {
        return EEMailUnconfirmed(tr("%1. It may have arrived all the same.").arg(why.endsWith(u'.') ? why.chopped(1) : why));
    };
    mail.onGiven = [&] {
        const std::lock_guard lock(guard);
        handedOver.emplace(std::chrono::milliseconds(600));
    };
    mail.stopped = [&] {
        const std::lock_guard lock(guard);
        // Before the handover a stop takes effect at once. The 600 ms count from the handover, not
        // from the stop: a stop after 200 ms leaves 400 ms for the answer, one after a second
        // leaves none.
        return stop.stop_requested() && (!handedOver || handedOver->hasExpired());
    };
    try {
        return platform::sendMail(mail);
    } catch (const platform::SmtpRefusal &error) {
        // An account at its limit is reported like a refused login, as in both cases the account
        // stands in the way and not the mail.
        if (isAtItsLimit(error.text()) || error.text().contains(QStringLiteral(": 530 "))) // it wants a login first
            throw EEMailLoginRefused(error.text());
        if (error.text().contains(QStringLiteral(": 421 "))) // the server hangs up, whatever the mail
            throw EEMailSendException(error.text());
        throw EEMailRefused(error.text());
    } catch (const platform::SmtpLoginRefused &error) {
        throw EEMailLoginRefused(error.text());
    } catch (const platform::SmtpUnreached &error) {
        throw EEMailUnreached(error.text());
    } catch (const Abort &) {
        // Without a handover the mail can't have arrived, so the abort passes on unchanged.
        if (handedOver)
            throw unconfirmed(tr("Sending was stopped before the mail server answered."));
        throw;
    } catch (const Exception &error) {
        if (handedOver)
            throw unconfirmed(error.text());
        throw EEMailSendException(error.text());
    }
}

// Where the profile keeps them.
void storeSmtpLogin(const platform::SmtpLogin &login)
{
    const QString profile = zqBase::RegProfilesKey() + QStringLiteral("\\default");
    // Name and password are written in one transaction, so that a failure between them doesn't
    // leave a new name beside an old password.
    platform::Registry::Transaction transaction;
    if (!platform::Registry::exists(profile))
        return;
    platform::Registry::setValue(profile, "SMTP_UserName", login.user);
    platform::Registry::setValue(profile, "SMTP_Password", platform::protect(login.password.toUtf8()));
    transaction.commit();
}

void keepLogin(IjxEmailAccountManager &accounts, IjxEmailAccount &account, const EmailAccount &used, const platform::SmtpLogin &login)
{
    try {
        if (login.user != used.UserName || login.password != used.Password) {
            // The account is read afresh and only its login fields are changed, so other settings
            // saved during the sending survive.
            EmailAccount own = account.Get(); // the user may have changed it meanwhile
            own.UserName = login.user;
            own.Password = login.password;
            // With this flag SendBySmtp passes the login along from the start next time.
            own.AuthFlags |= jxEMailAccounts::ServerNeedsLogin;
            account.Set(own);
            accounts.Save();
        }
        storeSmtpLogin(login);
    } catch (const Exception &error) { // the mail is sent: it may not look as if it weren't
        zqVaxoUtils::MessageToMeX("Mailto", -1, error.text(), core::LogWarning);
    }
}

} // namespace

// Compares whole paths without regard to case. The entry that is already there stays as it is,
// with its isReport mark.
bool AddOnce(AttachmentList &list, const Attachment &attachment)
{
    const auto isSame = [&](const Attachment &one) {
        return one.fileName.compare(attachment.fileName, Qt::CaseInsensitive) == 0;
    };
    if (std::any_of(list.begin(), list.end(), isSame))
        return false;
    list << attachment;
    return true;
}

QList<MailAddress> ReadAddresses(const QString &text)
{
    static const QString address = QStringLiteral(R"re(([^\s<>,;"]+@[^\s<>,;"]+))re");
    static const QRegularExpression entry(QStringLiteral(R"re((?:(?|"([^"]*)"|'([^'<>]*)')|((?:[-' \pL]+,)?[^<>,;"@]*))\s*<\s*%1\s*>|%1)re").arg(address),
                                          QRegularExpression::UseUnicodePropertiesOption);
    QList<MailAddress> addresses;
    // Of groups 1 and 2, and of 3 and 4, at most one is filled, so joining them picks the one that
    // matched. Text that fits no entry is skipped.
    for (const auto &found : entry.globalMatch(text))
        addresses << MailAddress{(found.captured(1) + found.captured(2)).simplified(), found.captured(3) + found.captured(4)};
    return addresses;
}

// Blind copies get no header here, which would show them to everyone; SendBySmtp adds them to the
// recipients instead.
QByteArray ComposeMail(const core::InamedValues &params, const AttachmentList &attachments, const EmailAccount &sender)
{
    const QByteArray from = headerAddresses({{sender.SenderName, sender.Address}});
    QList<MailAddress> to = ReadAddresses(param(params, "to"));
    // One name can't belong to several receivers, so it is used for a single one only.
    if (const QString name = param(params, "toname"); to.size() == 1 && !name.isEmpty())
        to.first().name = name;
    const QByteArray cc = headerAddresses(ReadAddresses(param(params, "cc")));

    QByteArray bytes;
    QBuffer mail(&bytes);
    mail.open(QIODevice::WriteOnly);
    mail.write("From: " + from + "\r\nSender: " + from + "\r\n");
    if (!to.isEmpty())
        mail.write("To: " + headerAddresses(to) + "\r\n");
    if (const QList<MailAddress> answered = ReadAddresses(param(params, "replyto")); !answered.isEmpty())
        mail.write("Reply-To: " + headerAddresses({{param(params, "replytoname"), answered.first().address}}) + "\r\n");
    if (!cc.isEmpty())
        mail.write("Cc: " + cc + "\r\n");
    // The C locale gives the English day and month names that the header demands in whatever
    // language the user works. The time is UTC, to agree with the +0000 below.
    const QString date = QLocale::c().toString(QDateTime::currentDateTimeUtc(), "ddd, dd MMM yyyy hh:mm:ss");
    mail.write("Subject: " + mimeText(param(params, "subject")) + "\r\n");
    mail.write("Date: " + date.toLatin1() + " +0000\r\n");
    mail.write("Message-ID: " + platform::newMessageId(sender.Address) + "\r\n");
    // Simplifying turns line breaks into spaces, so the value can't begin another header.
    const QByteArray mailer = param(params, "mailer").simplified().toLatin1();
    mail.write("MIME-Version: 1.0\r\nX-Mailer: " + (mailer.isEmpty() ? "Sorvane" : mailer) + "\r\n");
    addBody(mail, params, attachments, from);
    return bytes;
}

void SendBySmtp(const core::InamedValues &params, const AttachmentList &attachments, const std::stop_token &stop)
{
    const auto accounts = core::manager<IjxEmailAccountManager>("jxEMailAccounts");
    if (!accounts)
        throw EEMailAccountException(tr("There are no mail accounts."));
    const auto account = accountOf(params, *accounts);
    // This copy is what the mail is sent with; keepLogin later compares it with the login that
    // worked.
    const EmailAccount own = account->Get();
    const bool interactive = params.GetValue("email::AutoAuthenticateUI").toBool();
    SmtpMail mail{.server = own.Server, .port = own.Port, .security = SmtpMail::Security(own.Security),
                  .timeout = std::chrono::seconds(own.Timeout), .hidesPassword = bool(own.AuthFlags & jxEMailAccounts::SecurePasswordAuthentication),
                  .askLogin = interactive, .sparesAccount = !interactive,
                  .sender = own.Address, .message = ComposeMail(params, attachments, own)};
    if (own.AuthFlags & jxEMailAccounts::ServerNeedsLogin)
        mail.login = platform::SmtpLogin{own.UserName, own.Password};
    for (const char *name : {"to", "cc", "bcc"})
        for (const MailAddress &recipient : ReadAddresses(param(params, name)))
            if (!mail.recipients.contains(recipient.address, Qt::CaseInsensitive))
                mail.recipients << recipient.address;

    QStringList refused;
    // Has to be set before deliver, which takes its own copy of the mail; the copied function
    // still fills this list.
    mail.onRefused = [&](const QString &why) { refused << why; };
    if (const auto login = deliver(mail, stop))
        keepLogin(*accounts, *account, own, *login);
    // Thrown after the login is kept, as the mail did go out to the others.
    if (!refused.isEmpty())
        throw EEMailPartlySent(tr("The mail was sent, but not to everybody. %1").arg(refused.join(u' ')));
}

} // namespace jxEMail

/*
 * Sends mails through the mail manager to a MailServer on this machine and checks what arrived
 * there, which commands came, or which exception was thrown. In most tests a server is started
 * with its options, an Account takes the server's port, newMail fills in the parameters, and
 * Send() is called directly or through failureOf when the words of a failure matter. The server
 * has to exist before the account, because the port is read from it. Accounts, environment
 * variables, the login prompt and the settings file are shared by the whole process, so the tests
 * put back or clear what they change.
 */
#include "MailServer.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "framework/contracts/EmailAccounts.h"
#include "platform/network/Connection.h"
#include "platform/network/Smtp.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QTemporaryDir>
#include <QTest>
#include <gmock/gmock.h>

using namespace jxEMail;
using testing::HasSubstr;
using testing::Not;

namespace {

// An account that exists as long as this object does. The destructor deletes it because the
// accounts outlive a test, and the last test here expects to start without one.
struct Account
{
    // It always logs in with the password "secret", so a test chooses success or refusal by the
    // password it gives to the server.
    explicit Account(const MailServer &server, int security = jxEMailAccounts::Plain)
        : accounts(core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")), account(accounts->NewAccount())
    {
        account->Set({.Name = "Test",
            .SenderName = "Jörg",
            .Address = "me@a.test",
            .Server = "127.0.0.1",
            .Port = server.port(),
            .Timeout = 5,
            .Security = security,
            .AuthFlags = jxEMailAccounts::ServerNeedsLogin,
            .UserName = "me@a.test",
            .Password = "secret"});
    }
    ~Account() { account->Delete(); }

    // Declared before the account, as members are initialised in this order and the account is
    // made by the manager.
    const Ref<jxEMailAccounts::IjxEmailAccountManager> accounts;
    const Ref<jxEMailAccounts::IjxEmailAccount> account;
};

// Keys in params come without their prefix: "cc" is stored as "email::cc". They are set after the
// receiver, so a test can also give another "to". The mail gets only the account's ID, not the
// account, and so it can outlive it.
Ref<IjxEMail> newMail(const Account &from, const QVariantMap &params = {})
{
    const auto mail = core::manager<IjxEMailManager>("jxEMail")->NewEMail();
    mail->GetParams()->SetValue("email::account_id", from.account->ID());
    mail->GetParams()->SetValue("email::to", "you@b.test");
    for (auto param = params.begin(); param != params.end(); ++param)
        mail->GetParams()->SetValue("email::" + param.key(), param.value());
    return mail;
}

std::string failureOf(const Ref<IjxEMail> &mail)
{
    // Only the exceptions that tell of a failed sending become text. Others pass through and fail
    // the test, and what Send() returns isn't looked at.
    try {
        mail->Send();
    } catch (const EEMailSendException &error) {
        return error.text().toStdString();
    }
    return "sent";
}

QByteArray base64(const char *text)
{
    // Encodes the bytes of the literal up to its terminating null: "Ann" becomes "QW5u".
    return QByteArray(text).toBase64();
}

} // namespace

TEST(Mail, ReachesAllReceivers)
{
    const MailServer server({.password = "secret"});
    const Account me(server);
    const QString subject = QStringLiteral("Отчёт 報告 تقرير 😀 and a longer text after it");
    EXPECT_TRUE(newMail(me, {{"toname", "Ann"}, {"cc", "\"Müller, Bob\" <bob+news@c.test>; carl@müller.de, Lee, Eva <eva@c.test>"}, {"bcc", "'dora@e.test' <dora@e.test>\u00A0, You@B.test"},
                             {"subject", subject}, {"body", "Grüße\n.\nEnd"}})->Send());
    // Stops the test here if nothing came, since the next line would read from an empty list.
    ASSERT_EQ(server.mails().size(), 1);
    const ReceivedMail mail = server.mails()[0];
    EXPECT_EQ(server.commands()[0], "EHLO [127.0.0.1]");
    EXPECT_EQ(mail.sender, "me@a.test");
    // The order is that of to, cc and bcc. The domain with an umlaut travels in its ASCII form,
    // which a server without SMTPUTF8 can take too.
    EXPECT_EQ(mail.recipients, QByteArrayList({"you@b.test", "bob+news@c.test", "carl@xn--mller-kva.de", "eva@c.test", "dora@e.test"}));
    EXPECT_FALSE(server.commands().join().contains("SMTPUTF8")) << "old servers on its way would send it back";
    const std::string text = mail.text.toStdString();
    EXPECT_THAT(text, HasSubstr("To: =?UTF-8?B?" + base64("Ann").toStdString() + "?= <you@b.test>\r\n"));
    // A long list is folded behind a comma, and the space at the start of the next line marks it
    // as part of the same header. An address without a name stays bare.
    EXPECT_THAT(text, HasSubstr("<bob+news@c.test>,\r\n carl@xn--mller-kva.de,\r\n =?UTF-8?B?" + base64("Lee, Eva").toStdString() + "?= <eva@c.test>\r\n"));
    // Line ends become CRLF before the encoding. The line with a single dot would end the text in
    // SMTP, but in Base64 it can't be mistaken for the end.
    EXPECT_THAT(text, HasSubstr(base64("Grüße\r\n.\r\nEnd").toStdString()));
    EXPECT_THAT(text, Not(HasSubstr("dora"))) << "blind copies stay unseen";
}

TEST(Mail, CarriesFilesOrIsThePage)
{
    const MailServer server;
    const Account me(server);
    const QTemporaryDir folder;
    // The ending in capitals checks that a page is recognised whatever the case of its ending.
    const QString page = folder.filePath("report.MHT"), sheet = folder.filePath("Отчёт.xls");
    // The page has headers of its own and bare line feeds. Its From must not replace the sender,
    // and the line ends must arrive as CRLF.
    platform::writeFile(page,
        "From: <x>\nSubject: x\nContent-Type: multipart/related; type=\"text/html\";\n\tboundary=\"=_1\"\n\n"
        "--=_1\nContent-Type: text/html\n\n<p>Page</p>\n--=_1--\n");
    platform::writeFile(sheet, "cells");

    const auto embedded = newMail(me, {{"Embedded", true}, {"body", "unused"}});
    embedded->AddAttachment(page);
    // The same path in lower case has to count as the same attachment. Were it a second one, the
    // mail could no longer be the page itself.
    embedded->AddAttachment(page.toLower());
    EXPECT_TRUE(embedded->Send());
    const std::string text = server.mails().last().text.toStdString();
    // The page's Content-Type follows directly on the mail's own headers, so its parts become the
    // mail and the body text has no place in it.
    EXPECT_THAT(text,
        HasSubstr(
            "X-Mailer: Sorvane\r\nContent-Type: multipart/related; type=\"text/html\";\r\n\tboundary=\"=_1\"\r\n\r\n--=_1\r\n"));
    EXPECT_THAT(text, testing::EndsWith("<p>Page</p>\r\n--=_1--\r\n"));

    // With a second file the page can't be the whole mail any more. It becomes an enclosed
    // message, though "Embedded" is still set.
    embedded->AddAttachment(sheet);
    EXPECT_TRUE(embedded->Send());
    EXPECT_THAT(server.mails().last().text.toStdString(), HasSubstr("Content-Type: message/rfc822; name=\"report.MHT\""));

    // The same mail is sent again: its form is chosen anew from the attachments at each Send(), so
    // without the sheet it is the page once more.
    embedded->RemoveAttachment(sheet);
    EXPECT_TRUE(embedded->Send());
    EXPECT_THAT(server.mails().last().text.toStdString(), testing::EndsWith("<p>Page</p>\r\n--=_1--\r\n"));

    const auto attached = newMail(me);
    attached->AddAttachment(page);
    attached->AddAttachment(sheet);
    EXPECT_TRUE(attached->Send());
    const std::string files = server.mails().last().text.toStdString();
    EXPECT_THAT(files, HasSubstr("Content-Type: message/rfc822; name=\"report.MHT\"")) << "Firefox, Safari and phones open no archives";
    // The enclosed page keeps its subject, but the "<x>" in its From has given way to the
    // account's address.
    EXPECT_THAT(files, HasSubstr("\r\n\r\nFrom: =?UTF-8?B?SsO2cmc=?= <me@a.test>\r\nSubject: x\r\n"));
    // A name beyond ASCII is written as percent-encoded UTF-8.
    EXPECT_THAT(files, HasSubstr("filename*=utf-8''%D0%9E%D1%82%D1%87%D1%91%D1%82.xls"));
    EXPECT_THAT(files, HasSubstr(base64("cells").toStdString()));
}

TEST(Mail, TellsWhyItFailed)
{
    // Each row is a server, the security that the account asks for, and words that the failure
    // must contain. The two that hang up differ in what the sender can know: after "DATA" no text
    // was handed over, after "." all of it was.
    const struct
    {
        const char *what;
        MailServerOptions server;
        int security;
        const char *reason;
    } cases[] = {
        {"wrong password", {.password = "other"}, jxEMailAccounts::Plain, "535 Wrong password"},
        {"breaks before the text", {.hangsUpAfter = "DATA"}, jxEMailAccounts::Plain, "The server has closed the connection."},
        {"breaks behind the text", {.hangsUpAfter = "."}, jxEMailAccounts::Plain, "The server has closed the connection."},
        {"no TLS there", {.password = "secret"}, jxEMailAccounts::StartTls, "STARTTLS"},
    };
    for (const auto &c : cases) {
        const MailServer server(c.server);
        const Account me(server, c.security);
        const std::string told = failureOf(newMail(me, {{"cc", "carl@d.test"}}));
        EXPECT_THAT(told, HasSubstr(c.reason)) << c.what;
        // Only the row with "." may say this. There the server had the whole text and only its
        // answer is missing, so sending again could deliver the mail twice.
        EXPECT_EQ(told.ends_with("It may have arrived all the same."), c.server.hangsUpAfter == ".") << c.what;
        // The text is shown to users, so it must not contain the password.
        EXPECT_THAT(told, Not(HasSubstr("secret"))) << c.what;
        EXPECT_TRUE(server.mails().isEmpty()) << c.what;
        // Expected for the first row alone. The rows that hang up have no password on the server,
        // and with StartTls the login must not go out before the connection is encrypted, which
        // this server can't do.
        EXPECT_EQ(server.commands().join().contains("AUTH"), c.security == jxEMailAccounts::Plain && !c.server.password.isEmpty())
            << c.what;
    }
    const MailServer server({.password = "secret"});
    const Account me(server);
    jxEMailAccounts::EmailAccount careful = me.account->Get();
    // On a plain connection this flag forbids sending a password in readable form, so the sender
    // has to give up before any AUTH.
    careful.AuthFlags |= jxEMailAccounts::SecurePasswordAuthentication;
    me.account->Set(careful);
    EXPECT_THAT(failureOf(newMail(me)), HasSubstr("could read"));
    EXPECT_FALSE(server.commands().join().contains("AUTH"));
    const WebServer silent; // it waits for a request, and the mail for a greeting
    careful.Timeout = 1;
    // Three ways not to reach a server: a name that doesn't resolve, a port where nobody listens,
    // and a connection on which no greeting comes. The explicit std::pair gives the list its type,
    // which the braces behind it can't do.
    for (const auto &[host, port] : {std::pair("nowhere.invalid", 25), {"127.0.0.1", 1}, {"127.0.0.1", silent.port()}}) {
        careful.Server = host;
        careful.Port = port;
        me.account->Set(careful);
        EXPECT_THROW(newMail(me)->Send(), EEMailUnreached) << host;
    }
    // The account still points to the silent server, the last one of the loop.
    EXPECT_THAT(failureOf(newMail(me)), HasSubstr("587 with StartTls")) << "what the settings begin with is blocked in most homes";
    // The temporary account is deleted at the end of this statement, so the mail is left with the
    // ID of an account that is gone.
    const auto unknown = newMail(Account(server));
    EXPECT_THROW(unknown->Send(), EEMailInvalidAccount);
}

TEST(Mail, TellsTheSendersLimitFromOtherRefusals)
{
    // The reply code doesn't decide, as 550 stands on both sides. What counts is whose limit it
    // is: the sender's would stop the next mail too, while a full mailbox, the size of the mail or
    // its contents concern this one only.
    const struct
    {
        const char *words;
        bool endsRun;
    } cases[] = {
        {"550 5.4.5 Daily user sending limit exceeded.", true},
        {"550 5.1.90 Your message can't be sent because you've reached your daily limit for message recipients", true},
        {"554 5.2.0 Submission.Exception:SubmissionQuotaExceededException; the sender's submission quota was exceeded", true},
        {"450 Requested mail action not taken: mailbox unavailable. Mail send limit exceeded.", true},
        {"550 Domain a.test has exceeded the max emails per hour (101/100 (101%)) allowed. Message discarded.", true},
        {"530 5.7.57 Client not authenticated to send mail.", true},
        {"452 4.2.2 The mailbox is over quota. Please try sending again later", false},
        {"552 5.2.2 <you@b.test>: user has exceeded his quota, send the mail again later", false},
        {"550 5.2.122 The recipient has exceeded their limit for the number of messages they can receive per hour", false},
        {"552 5.3.4 Your message exceeded our message size limits. Please send a smaller one", false},
        {"550 5.7.1 Our system has detected that this message is likely unsolicited mail.", false},
        {"451 4.7.1 Greylisting in action, please come back in 00:05:00", false},
    };
    for (const auto &c : cases) {
        const MailServer server({.putsOff = 1, .withWords = c.words});
        const Account me(server);
        // A limit of the sender is reported with the same exception as a refused login, all other
        // refusals with EEMailRefused.
        if (c.endsRun)
            EXPECT_THROW(newMail(me)->Send(), EEMailLoginRefused) << c.words;
        else
            EXPECT_THROW(newMail(me)->Send(), EEMailRefused) << c.words;
    }
}

TEST(Mail, ReachesTheOthersIfAReceiverIsRefused)
{
    const MailServer server({.refuses = "you@b.test"});
    const Account me(server);
    const std::string refusal = "recipient you@b.test: 550 5.1.1 Nobody has this name. See http://help.test/";
    // With a second receiver the mail goes out and Send() throws all the same, to name the one
    // left out. With an empty cc the refused receiver is the only one and nothing is sent. Hence
    // one mail after two rounds.
    for (const char *copies : {"carl@d.test", ""}) {
        const std::string told = failureOf(newMail(me, {{"cc", copies}}));
        // The account wants to log in but the server offers no login, so the text mentions this as
        // a possible reason.
        EXPECT_THAT(told, HasSubstr(refusal + " (It offers no log-in"));
        EXPECT_EQ(told.starts_with("The mail was sent, but not to everybody."), *copies != 0) << told;
    }
    ASSERT_EQ(server.mails().size(), 1);
    EXPECT_EQ(server.mails()[0].recipients, QByteArrayList{"carl@d.test"});
}

TEST(Mail, TriesARefusedLoginOnceForAllTasks)
{
    MailServer server({.password = "new"});
    const Account me(server);
    const auto logins = [&] { return server.commands().join().count("AUTH"); };
    EXPECT_THAT(failureOf(newMail(me)), HasSubstr("535 Wrong password"));
    // One refused mail may take more than one AUTH, so the test only demands that the number
    // doesn't grow with the second mail.
    const auto tries = logins();
    EXPECT_GT(tries, 0);
    // The refusal is remembered outside the mail: a new one with the same login fails without
    // asking the server.
    EXPECT_THAT(failureOf(newMail(me)), HasSubstr("isn't asked again"));
    EXPECT_EQ(logins(), tries);
    jxEMailAccounts::EmailAccount account = me.account->Get();
    // Another password is another login, so the remembered refusal doesn't hold for it.
    account.Password = "new";
    me.account->Set(account);
    EXPECT_EQ(failureOf(newMail(me)), "sent");

    account.Password = "secret";
    me.account->Set(account);
    // Now the server would take "secret", but that login was refused above and is still
    // remembered, so the next mail fails unasked.
    server.setPassword("secret");
    EXPECT_THAT(failureOf(newMail(me)), HasSubstr("isn't asked again"));
    // Sent past the mail manager with the same login. Its success removes the remembered refusal.
    platform::sendMail({.server = account.Server, .port = account.Port, .login = platform::SmtpLogin{account.UserName, account.Password},
                        .sender = account.Address, .recipients = {account.Address}, .message = "Subject: Test\r\n\r\n"});
    EXPECT_EQ(failureOf(newMail(me)), "sent") << "since the account's check has succeeded";

    // A 454 is only temporary and must not be remembered, so both rounds below have to bring the
    // server's own words.
    const MailServer busy({.password = "secret", .wrongLogin = "454 4.7.0 Temporary failure"});
    const Account other(busy);
    account = other.account->Get();
    account.Password = "new";
    other.account->Set(account);
    for (const char *what : {"asked once", "asked again"})
        EXPECT_THAT(failureOf(newMail(other)), HasSubstr("454 4.7.0")) << what;
}

TEST(Mail, WaitsWhileTheServerLooksForViruses)
{
    // The server takes longer than the Timeout of 1 set below, so that timeout must not limit the
    // wait for this answer.
    const MailServer server({.thinks = std::chrono::milliseconds(1500)});
    const Account me(server);
    jxEMailAccounts::EmailAccount impatient = me.account->Get();
    impatient.Timeout = 1;
    me.account->Set(impatient);
    EXPECT_EQ(failureOf(newMail(me)), "sent");
}

TEST(Mail, TakesAPasswordThatWasCopiedFromAPage)
{
    const MailServer server({.password = "abcd efgh"});
    const Account me(server);
    jxEMailAccounts::EmailAccount copied = me.account->Get();
    // Pages often have no-break spaces where the password has plain ones. The server knows only
    // the plain space, so it must be replaced before the login.
    copied.Password = "abcd\u00A0efgh";
    me.account->Set(copied);
    EXPECT_EQ(failureOf(newMail(me)), "sent");
}

TEST(Mail, GoesOutThroughItsOwnMailbox)
{
    const MailServer server({.password = "new"});
    // Both have the old password and the same server. Only the user name set below tells the
    // prompt which of them it is asked for.
    const Account first(server), second(server);
    jxEMailAccounts::EmailAccount other = second.account->Get();
    other.UserName = "other client";
    second.account->Set(other);
    QStringList asked;
    // The prompt gives a new password both times but returns false for the first account. That
    // counts as declined, and the password must then be neither tried nor kept.
    platform::setLoginPrompt([&](platform::SavedLogin &login, bool &) {
        asked += login.user;
        EXPECT_EQ(login.refusal, "535 Wrong password");
        login.password = "new";
        return login.user != "me@a.test";
    });
    EXPECT_EQ(failureOf(newMail(second, {{"AutoAuthenticateUI", true}})), "sent");
    // By hand the user is asked again each time, in spite of the remembered refusal, so this name
    // stands twice in the list below.
    for (const char *what : {"declined", "sent anew by hand"})
        EXPECT_THROW(newMail(first, {{"AutoAuthenticateUI", true}})->Send(), EEMailLoginRefused) << what;
    EXPECT_EQ(asked, QStringList({"other client", "me@a.test", "me@a.test"}));
    // The prompt refers to a local list and must be gone before the test ends.
    platform::setLoginPrompt({});
    // An accepted password is stored in the account it was asked for, and the other account stays
    // as it was.
    EXPECT_EQ(second.account->Get().Password, "new");
    EXPECT_EQ(first.account->Get().UserName, "me@a.test");
    EXPECT_EQ(server.mails().size(), 1);
}

TEST(Mail, IsSentThoughTheLoginCannotBeKept)
{
    const MailServer server({.password = "secret"});
    const Account me(server);
    const QString settings = platform::programFile("registry.json");
    // Kept to be written back at the end, or an empty object if there was no file yet.
    const QByteArray sound = QFile::exists(settings) ? platform::readFile(settings) : "{}";
    platform::writeFile(settings, "damaged");
    EXPECT_EQ(failureOf(newMail(me)), "sent");
    platform::writeFile(settings, sound);
    EXPECT_EQ(server.mails().size(), 1);
}

TEST(Mail, OpensInTheUsersMailProgram)
{
    const QTemporaryDir folder, copies;
    const QByteArray temporary = qgetenv("TMPDIR");
    // Copies of attachments go to a folder of their own, so that they can be counted at the end.
    qputenv("TMPDIR", QFile::encodeName(copies.path()));
    const QString program = folder.filePath("program"), file = folder.filePath("a's b, c.csv");
    // Writes its argument to one file and renames it when complete, so the wait below never finds
    // a half-written one.
    platform::writeFile(program, "#!/bin/sh\necho \"$1\" > $0.part; mv $0.part $0.got\n");
    QFile::setPermissions(program, QFile::ReadOwner | QFile::ExeOwner);
    platform::writeFile(file, "cells");
    qputenv("MAILER", QFile::encodeName(program));

    const auto mail = core::manager<IjxEMailManager>("jxEMail")->NewEMail();
    for (const auto &[name, value] :
        {std::pair{"SendViaMapi", QVariant(true)}, {"to", "you@b.test"}, {"subject", "Grüße & more"}, {"body", "-a\nb"}})
        mail->GetParams()->SetValue(QString("email::") + name, value);
    mail->AddAttachment(file);
    EXPECT_TRUE(mail->Send());
    // Send() doesn't wait until the program has done its work, so its result may come later.
    ASSERT_TRUE(QTest::qWaitFor([&] { return QFile::exists(program + ".got"); }, 60'000));
    const std::string got = platform::readFile(program + ".got").toStdString();
    EXPECT_THAT(got, HasSubstr("to=you@b.test&subject=Gr%C3%BC%C3%9Fe%20%26%20more&body=-a%0D%0Ab&attach="));
    // The quote and the comma of the name have become underscores in the copy: "a's b, c.csv" is
    // "a_s b_ c.csv", here percent-encoded.
    EXPECT_THAT(got, HasSubstr("a%5Fs%20b%5F%20c.csv"));
    EXPECT_THAT(got, Not(HasSubstr(folder.path().toStdString()))) << "the program gets a copy";

    const QString starter = folder.filePath("xdg-email"); // the real one may take longer than Send() waits
    platform::writeFile(starter, "#!/bin/sh\nexit 4\n");
    QFile::setPermissions(starter, QFile::ReadOwner | QFile::ExeOwner);
    const QByteArray path = qgetenv("PATH");
    // The folder comes first, so this failing starter is found before the system's own.
    qputenv("PATH", QFile::encodeName(folder.path()) + ':' + path);
    EXPECT_THROW(mail->Send(), EEMailMapiException);
    QFile::remove(file);
    EXPECT_THROW(mail->Send(), EEMailMapiException);
    qputenv("PATH", path);
    // The one folder belongs to the mail that was sent. Both failures have removed theirs.
    EXPECT_EQ(QDir(copies.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), 1) << "what wasn't sent leaves no copy";
    qunsetenv("MAILER");
    qputenv("TMPDIR", temporary);
}

TEST(Mail, SaysWhenThereIsNoAccount)
{
    const auto mail = core::manager<IjxEMailManager>("jxEMail")->NewEMail();
    // Has to come before the Account below is made. Afterwards the same mail finds that account,
    // though it doesn't name one.
    EXPECT_FALSE(mail->CheckSettings(true));
    const MailServer server;
    const Account me(server);
    EXPECT_TRUE(mail->CheckSettings(false));
}

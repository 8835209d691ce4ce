#include "MailServer.h"
#include "NewProject.h"
#include "StandIn.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "framework/contracts/EmailAccounts.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/NetworkCheck.h"
#include "modal.h"
#include "online/LoggedOn.h"
#include "platform/network/Connection.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/Autobackup.h"
#include "zqBase/uKernelConsts.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDir>
#include <QLineEdit>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>
#include <gmock/gmock.h>

using namespace jxEMailAccounts;
using testing::HasSubstr, testing::Not;

namespace {

struct Checks : testing::Test
{
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    ~Checks() override
    {
        while (accounts->Count())
            accounts->Item(0)->Delete();
    }

    // The log without its times and markup.
    static std::string run(zqConnect::TCheckKind kind, int account = -1, const std::function<bool()> &stopWhen = {})
    {
        const auto checker = core::manager<zqConnect::INetworkCheckMgr>("zqConnect")->CreateChecker(kind, {.StartTest = false, .AccountID = account});
        QString log;
        inDialog("C", [&](QDialog &dialog) {
            QTimer watch;
            QObject::connect(&watch, &QTimer::timeout, [&] {
                if (stopWhen && stopWhen())
                    control<QPushButton>(dialog, "btnStop").click();
            });
            watch.start(5);
            control<QPushButton>(dialog, "btnStart").click();
            log = control<zqHtmlPreview::HtmlView>(dialog, "LogViewer").html();
            dialog.reject();
        });
        checker->ShowModal();
        return log.replace("<br>", "|").remove(QRegularExpression(R"(<[^>]*>|\d\d:\d\d:\d\d )")).toStdString();
    }

    int account(int port, const QString &password)
    {
        const auto made = accounts->NewAccount();
        made->Set({"Test", "Änn", "ann@a.test", "127.0.0.1", port, 600, Plain, ServerNeedsLogin, "ann", password});
        return made->ID();
    }

    const Ref<IjxEmailAccountManager> accounts = core::manager<IjxEmailAccountManager>("jxEMailAccounts");
};

} // namespace

TEST_F(Checks, TellWhereAMailFails)
{
    const struct { MailServerOptions server; const char *password, *log; int mails; } cases[] = {
        {{.password = "secret"}, "secret", "Transferring e-mail... OK|Done||E-mail account test was completed successfully. |The test message was sent to ann@a.test", 1},
        {{.password = "secret"}, "wrong", "server... OK|SMTP server authorization... failed|", 0},
        {{}, "secret", "Transferring e-mail... failed|The account settings check failed: The mail server took this message without a log-in", 1},
        {{.refuses = "ann@a.test"}, "", "Sender email account authorization... OK|Checking the recipient... failed|", 0},
        {{.hangsUpAfter = "MAIL"}, "", "attempt 3... OK|Sender email account authorization... failed|", 0},
    };
    for (const auto &c : cases) {
        const MailServer server(c.server);
        EXPECT_THAT(run(zqConnect::MailTest, account(server.port(), c.password)), HasSubstr(c.log));
        EXPECT_EQ(server.mails().size(), c.mails) << c.log;
        for (const ReceivedMail &mail : server.mails())
            EXPECT_THAT(mail.text.toStdString(), HasSubstr("@a.test>\r\nMIME-Version")); // its id
    }
    const WebServer silent; // it waits for a request, not a greeting
    EXPECT_THAT(run(zqConnect::MailTest, account(silent.port(), {}), [] { return true; }), HasSubstr("cancelled by user"));
}

TEST_F(Checks, TellAWorkingProxyFromADeadOne)
{
    struct MainWindow : Object<core::IHost>
    {
        int currentProject() override { return nearby->GetId(); }
        const Ref<core::ISiteGeneric> nearby = newProject(); // which tells nothing of the Internet
    };
    const StandIn<MainWindow> host("host");
    const auto useProxy = [](int mode, const QString &address) {
        platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Proxy_Mode", mode);
        for (const char *name : {"HTTP_Proxy", "HTTPS_Proxy"})
            platform::Registry::setValue(zqBase::RegDefaultProfileKey(), name, address);
    };
    WebServer proxy;
    useProxy(platform::Connection::Manual, proxy.address());
    EXPECT_THAT(run(zqConnect::ConnectionTest), AllOf(HasSubstr("www.example.com|Testing HTTP queries to the server... OK|"),
                HasSubstr("The site answers over HTTP only"), HasSubstr("working fine")));
    proxy.set("http://www.example.com/", {.status = 302, .lines = {"Location: http://login.hotel.test/"}});
    EXPECT_THAT(run(zqConnect::ConnectionTest), AllOf(HasSubstr("one is sent to login.hotel.test"), Not(HasSubstr("working fine"))));
    useProxy(platform::Connection::Manual, "127.0.0.1:1");
    const std::string dead = run(zqConnect::ConnectionTest);
    EXPECT_THAT(dead, HasSubstr("Testing HTTP queries to the server, attempt 3... failed|HTTP test failed. Connection error:"));
    EXPECT_THAT(dead, Not(HasSubstr("working fine")));
    useProxy(platform::Connection::Direct, {});
}

TEST_F(Checks, AskTheServiceWhenThereIsOne)
{
    const LoggedOn service;
    EXPECT_THAT(run(zqConnect::ConnectionTest), HasSubstr("Your Internet connection is working fine."));
}

TEST_F(Checks, ImportTakesThunderbirdsAccounts)
{
    const QTemporaryDir home;
    const QByteArray realHome = qgetenv("HOME");
    qputenv("HOME", home.path().toUtf8());
    QDir(home.path()).mkpath(".thunderbird/new");
    platform::writeFile(home.filePath(".thunderbird/profiles.ini"), "[Profile0]\nIsRelative=1\nPath=old\nDefault=1\n[InstallFDC3]\nDefault=new\n");
    platform::writeFile(home.filePath(".thunderbird/new/prefs.js"), R"js(
user_pref("mail.account.account1.identities", "id1,id2");
user_pref("mail.account.account1.server", "server1");
user_pref("mail.account.account2.server", "server2");
user_pref("mail.accountmanager.accounts", "account1,account2");
user_pref("mail.accountmanager.defaultaccount", "account1");
user_pref("mail.identity.id1.fullName", "Änn \"Tea\" (Lee)");
user_pref("mail.identity.id1.smtpServer", "smtp1");
user_pref("mail.identity.id1.useremail", "ann@a.test");
user_pref("mail.identity.id2.useremail", "shop@a.test");
user_pref("mail.server.server1.type", "imap");
user_pref("mail.server.server2.type", "none");
user_pref("mail.smtp.defaultserver", "smtp2");
user_pref("mail.smtpserver.smtp1.authMethod", 4);
user_pref("mail.smtpserver.smtp1.hostname", "smtp.a.test");
user_pref("mail.smtpserver.smtp1.try_ssl", 3);
user_pref("mail.smtpserver.smtp1.username", "ann");
user_pref("mail.smtpserver.smtp2.authMethod", 1);
user_pref("mail.smtpserver.smtp2.hostname", "relay.a.test");
)js");
    const auto settings = core::manager<core::IPluginConfigurator>("Settingshub");
    const std::unique_ptr<QWidget> page(settings->CreatePage(nullptr));
    settings->Load();
    const auto import = [&](int steps) {
        inDialog("Import E-mail account", [steps](QDialog &dialog) {
            for (int step = 0; step < steps; ++step) {
                control<QLineEdit>(dialog, "edPassword").setText("secret");
                control<QPushButton>(dialog, "btnNext").click();
            }
        });
        control<QPushButton>(*page, "btnImport").click();
    };
    import(3);
    answer("Information", QDialogButtonBox::Ok);
    import(2); // both are there
    qputenv("HOME", realHome);

    ASSERT_EQ(accounts->Count(), 2);
    const EmailAccount first = accounts->GetDefault()->Get(), second = accounts->Item(1)->Get();
    EXPECT_EQ(QStringList({first.Name, first.SenderName, first.UserName, first.Password}).join(u'|'), "ann@a.test (smtp.a.test:465)|Änn \"Tea\" (Lee)|ann|secret");
    EXPECT_EQ(std::pair(first.Security, first.AuthFlags), std::pair(int(Ssl), ServerNeedsLogin | SecurePasswordAuthentication));
    EXPECT_EQ(second.Name, "shop@a.test (relay.a.test:25)");
    EXPECT_EQ(std::pair(second.Security, second.AuthFlags), std::pair(int(Plain), 0));

    control<QAbstractButton>(*page, "cbAutoBackup").click();
    control<QAbstractButton>(*page, "rbBackup").click();
    settings->Save();
    EXPECT_EQ(zqBase::TAutobackup::Read().Command(), QStringList({"v", "b"}));
}

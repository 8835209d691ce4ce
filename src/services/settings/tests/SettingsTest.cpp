#include "framework/contracts/Hubcfg.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "framework/contracts/EmailAccounts.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <QDirIterator>
#include <future>
#include <gmock/gmock.h>

using platform::Registry;

namespace {

// The manager as it is after a new start of the program.
template<class I>
Ref<I> restarted(const QString &name)
{
    core::Core()->Register(name, {});
    return core::manager<I>(name);
}

bool isReadableSomewhere(const QByteArray &secret)
{
    QDirIterator files(platform::programFolder(), QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        QFile file(files.next());
        if (file.open(QIODevice::ReadOnly)) {
            const QByteArray bytes = file.readAll();
            if (bytes.contains(secret) || bytes.contains(secret.toHex()) || bytes.contains(secret.toBase64()))
                return true;
        }
    }
    return false;
}

class HostSettings : public testing::Test
{
protected:
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    static Ref<Hubcfg::IHubcfgProvider> provider() { return restarted<Hubcfg::IHubcfgProvider>("Hubcfg"); }
};

} // namespace

TEST_F(HostSettings, KeepTheUser)
{
    EXPECT_TRUE(provider()->ReadUser().Autologon);
    int change = 0;
    const core::Subscription listener("hubcfg::changes", [&](const auto &, int code, const QVariant &) { change = code; });
    provider()->WriteUser({"anna@shop.test", "open sesame", true, "Europe/Berlin"});
    EXPECT_EQ(change, Hubcfg::UserChange);
    auto user = provider()->ReadUser();
    EXPECT_EQ(user.Name, "anna@shop.test");
    EXPECT_EQ(user.Password, "open sesame");
    EXPECT_EQ(user.Timezone, "Europe/Berlin");
    EXPECT_TRUE(isReadableSomewhere("anna@shop.test"));
    EXPECT_FALSE(isReadableSomewhere("open sesame"));

    const auto settings = provider();
    settings->WriteUser({"anna@shop.test", "open sesame", false, {}});
    EXPECT_EQ(settings->ReadUser().Password, "");
    EXPECT_FALSE(Registry::valueNames(zqBase::RegUserKey()).contains("Password"));
}

TEST_F(HostSettings, FollowTheUserOfTheDatabase)
{
    provider()->WriteUser({"anna@shop.test", "open sesame", false, {}});
    core::Storage()->Section("KERNEL/User")->Write("Username", "ben@shop.test");
    const auto user = provider()->ReadUser();
    EXPECT_EQ(user.Name, "ben@shop.test");
    EXPECT_EQ(user.Password, "");
    EXPECT_TRUE(user.Autologon);
    EXPECT_EQ(Registry::value(zqBase::RegUserKey(), "Username").toString(), "ben@shop.test");
}

TEST_F(HostSettings, ReadAProfile)
{
    const auto settings = provider();
    EXPECT_EQ(settings->LastProfile(), "default");
    const auto fresh = settings->ReadPomviaProfile("default");
    EXPECT_EQ(fresh.Profile_Name, "default");
    EXPECT_EQ(fresh.MaxConnections, 60);
    EXPECT_EQ(fresh.Language, 2057);
    EXPECT_TRUE(fresh.Autoupdate_soft && fresh.Autoupdate_db);
    EXPECT_EQ(fresh.Host, zqBase::ServiceAddress());

    const QString key = zqBase::RegProfilesKey() + "\\office";
    Registry::setValue(key, "", "At work");
    Registry::setValue(key, "Proxy_Mode", 2);
    Registry::setValue(key, "HTTP_Proxy", "http://proxy.test:8080");
    Registry::setValue(key, "Autoupdate_DB", false);
    Registry::setValue(zqBase::RegHostKey(), zqBase::REG_Host, "https://service.test");
    const auto office = settings->ReadPomviaProfile("office");
    EXPECT_EQ(office.Profile_Description, "At work");
    EXPECT_EQ(office.connection.httpProxy, "proxy.test:8080");
    EXPECT_TRUE(office.Autoupdate_soft);
    EXPECT_FALSE(office.Autoupdate_db);
    EXPECT_EQ(office.Host, "https://service.test");
}

TEST_F(HostSettings, WriteAProfile)
{
    const auto settings = provider();
    Hubcfg::THostConfiguration profile = settings->ReadPomviaProfile("office");
    profile.MaxConnections = 7;
    profile.connection = {.proxyMode = platform::Connection::Manual, .httpProxy = "http://proxy.test:3128", .timeout = std::chrono::seconds(9)};
    settings->WritePomviaProfile("office", profile);
    profile = provider()->ReadPomviaProfile("office");
    EXPECT_EQ(profile.MaxConnections, 7);
    EXPECT_EQ(profile.connection.httpProxy, "proxy.test:3128");
    EXPECT_EQ(profile.connection.timeout, std::chrono::seconds(9));
    settings->SetLastProfile({});
    EXPECT_EQ(settings->LastProfile(), "default");
}

TEST_F(HostSettings, ShareTheBrandingWithTheReports)
{
    const auto options = Crawlcfg::ConfigManager()->GetRoot();
    options->Load();
    provider()->WriteReportsProfile("default", {.Rpt_Header_Enabled = true, .Rpt_Header = "Fennick & Söhne"});
    EXPECT_EQ(options->GetValue("Rpt_Header").toString(), "Fennick & Söhne");
    const auto read = provider()->ReadReportsProfile("default");
    EXPECT_TRUE(read.Rpt_Header_Enabled && !read.Rpt_Footer_Enabled);
    EXPECT_EQ(read.Rpt_Header, "Fennick & Söhne");
    EXPECT_EQ(provider()->ReadReportsProfile("other").Rpt_Header, "");
    provider()->WriteReportsProfile("default", {});
}

TEST_F(HostSettings, AddProfilesOnlyUnderTheWritersLock)
{
    const auto settings = provider();
    const QString key = settings->RegPomviaRoot() + "\\Tool";
    for (const char *id : {"default", "second"})
        Registry::setValue(key + "\\Profiles\\" + id, "Depth", 1);
    EXPECT_EQ(settings->LockProfilesList(key, Hubcfg::lmRead), QStringList({"default=<default>", "second=Profile1"}));
    EXPECT_EQ(settings->AddProfile(key, "Deep"), "");
    settings->LockProfilesList(key, Hubcfg::lmWrite);
    auto reader = std::async(std::launch::async, [&] {
        const QStringList lines = settings->LockProfilesList(key, Hubcfg::lmRead);
        settings->UnLockProfilesList(key);
        return lines;
    });
    EXPECT_EQ(reader.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    const QString id = settings->AddProfile(key, "Deep");
    settings->UnLockProfilesList(key);
    EXPECT_TRUE(reader.get().contains(id + "=Deep"));
    settings->UnLockProfilesList(key);
}

TEST_F(HostSettings, MakeAnAccountOfAnOldMailServerOnce)
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    ASSERT_EQ(accounts->Count(), 0);
    Registry::setValue(zqBase::RegProfilesKey() + "\\old", "SMTP_Server", "smtp://mail.test");
    const QString inTheWay = platform::programFolder() + "/registry.json.new";
    ASSERT_TRUE(QDir().mkdir(inTheWay)); // nothing can be saved
    provider()->ReadPomviaProfile("old");
    EXPECT_EQ(accounts->Count(), 0);
    ASSERT_TRUE(QDir().rmdir(inTheWay));
    provider()->ReadPomviaProfile("old");
    ASSERT_TRUE(accounts->GetDefault());
    EXPECT_EQ(accounts->GetDefault()->Get().Server, "mail.test");
    accounts->GetDefault()->Delete();
    accounts->Save();
    provider()->ReadPomviaProfile("old");
    EXPECT_EQ(accounts->Count(), 0);
}

TEST(MailAccounts, AreKept)
{
    const auto start = [] { return restarted<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts"); };
    auto accounts = start();
    EXPECT_FALSE(accounts->GetDefault());
    const auto shop = accounts->NewAccount(), dropped = accounts->NewAccount(), private_ = accounts->NewAccount();
    shop->Set({.Name = "Shop", .SenderName = "Anna", .Address = "anna@shop.test", .Server = "mail.shop.test", .Port = 465,
               .Security = jxEMailAccounts::Ssl, .AuthFlags = jxEMailAccounts::ServerNeedsLogin, .UserName = "anna-login",
               .Password = "swordfish!"});
    accounts->SetDefault(dropped);
    dropped->Delete();
    EXPECT_FALSE(accounts->GetDefault());
    accounts->SetDefault(shop);
    accounts->Save();
    accounts->NewAccount(); // not saved

    accounts = start();
    EXPECT_EQ(accounts->Count(), 2);
    EXPECT_EQ(accounts->Item(1)->ID(), private_->ID());
    EXPECT_FALSE(accounts->Item(2));
    EXPECT_FALSE(accounts->ById(dropped->ID()));
    ASSERT_TRUE(accounts->GetDefault());
    EXPECT_EQ(accounts->GetDefault()->ID(), shop->ID());
    const auto read = accounts->ById(shop->ID())->Get();
    EXPECT_EQ(read.Address, "anna@shop.test");
    EXPECT_EQ(read.Port, 465);
    EXPECT_EQ(read.Security, jxEMailAccounts::Ssl);
    EXPECT_EQ(read.Password, "swordfish!");
    EXPECT_EQ(read.UserName, "anna-login");
    EXPECT_FALSE(isReadableSomewhere("swordfish!") || isReadableSomewhere("anna-login"));
    EXPECT_GT(accounts->NewAccount()->ID(), private_->ID());
}

TEST(MailAccounts, KeepTheLoginOfAnotherMachine)
{
    const auto start = [] { return restarted<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts"); };
    auto accounts = start();
    const auto account = accounts->NewAccount();
    account->Set({.UserName = "anna", .Password = "swordfish!"});
    accounts->Save();
    const QString key = zqBase::RegSorvaneRoot() + "\\MailAccounts\\" + QString::number(account->ID());
    const QByteArray elsewhere = "protected elsewhere";
    Registry::setValue(key, "Password", elsewhere);

    accounts = start();
    accounts->Save();
    EXPECT_EQ(Registry::value(key, "Password"), elsewhere);
    EXPECT_EQ(start()->ById(account->ID())->Get().UserName, "anna");
    accounts = start();
    accounts->ById(account->ID())->Set({.Password = "typed here"});
    accounts->Save();
    const auto read = start()->ById(account->ID())->Get();
    EXPECT_EQ(read.Password, "typed here");
    EXPECT_EQ(read.UserName, "");
}

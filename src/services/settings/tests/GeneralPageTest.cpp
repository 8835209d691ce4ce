#include "Crawlcfg/uConfObjIntf.h"
#include "SilentShare.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "framework/contracts/SettingsPages.h"
#include "platform/system/Application.h"
#include "framework/contracts/EmailAccounts.h"
#include "platform/network/Http.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/system/Responds.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/OwnFiles.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QImage>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTableWidget>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QTreeWidget>

namespace {

class GeneralPage : public testing::Test
{
protected:
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    GeneralPage() { reopen(); }
    void reopen()
    {
        m_page.reset(m_settings->CreatePage(nullptr));
        m_settings->Load();
    }
    template<class Widget = QLineEdit>
    Widget *find(const char *page, const char *name) const
    {
        return m_page->findChild<QWidget *>(page)->findChild<Widget *>(name);
    }

    const Ref<core::IPluginConfigurator> m_settings = core::manager<core::IPluginConfigurator>("Settingshub");
    std::unique_ptr<QWidget> m_page;
};

} // namespace

TEST_F(GeneralPage, OffersTheHelpOfThePageThatIsShown)
{
    const auto tree = m_page->findChild<QTreeWidget *>("NavTree");
    for (const auto &[page, context] : {std::pair{"Mail transfer", 25102}, {"Connections", 0}}) {
        tree->setCurrentItem(tree->findItems(page, Qt::MatchRecursive).value(0));
        EXPECT_EQ(tree->property("helpContext").toInt(), context) << page;
    }
}

TEST_F(GeneralPage, KeepsHowReportsLook)
{
    const QString templates = platform::programFile("Templates") + u'/';
    platform::writeFile(templates + "blue sky.css",
                        "/* SORVANE:STYLE:BEGIN\r\nName=Blue sky\r\nPreview=none.html\r\nSORVANE:STYLE:END */");
    platform::writeFile(templates + "another.css", "body { color: red }");
    reopen();
    find<QCheckBox>("logo", "cbLogo")->setChecked(true);
    find("logo", "edLogo")->setText("/home/anna/logo.png");
    find<QCheckBox>("header", "cbUse")->setChecked(true);
    find("header", "edFile")->setText("/home/anna/header.html");
    find("header", "edText")->setText("<b>Anna</b>");
    find("footer", "edText")->setText("Fennick & Co");
    find("footer", "edFile")->setText("/home/anna/footer.html");
    m_page->findChild<QWidget *>("footer")->findChildren<QRadioButton *>().last()->click();
    auto *scheme = find<QComboBox>("color_scheme", "cbScheme");
    ASSERT_EQ(scheme->count(), 2);
    EXPECT_EQ(scheme->currentText(), "Default");
    scheme->setCurrentIndex(1);
    find<QCheckBox>("language", "cbLocalize")->setChecked(true);
    m_settings->Save();

    const auto options = Crawlcfg::ConfigManager()->GetRoot();
    options->Load();
    const std::pair<const char *, QVariant> kept[] = {
        {"Rpt_Logo_Enabled", true}, {"Rpt_Logo", "/home/anna/logo.png"}, {"Rpt_Header_Enabled", true}, {"Rpt_Header_File", false},
        {"Rpt_Header", "<b>Anna</b>"}, {"Rpt_Footer_Enabled", false}, {"Rpt_Footer_File", true},
        {"Rpt_Footer", "/home/anna/footer.html"}};
    for (const auto &[name, value] : kept)
        EXPECT_EQ(options->GetValue(name), value) << name;
    EXPECT_EQ(zqVaxoUtils::GetCSSFilename(), templates + "blue sky.css");
    EXPECT_EQ(zqVaxoUtils::TZQStorage().ReadVariant("KERNEL", "reports.localization"), true);

    reopen();
    EXPECT_EQ(find("footer", "edFile")->text(), "/home/anna/footer.html");
    EXPECT_EQ(find("footer", "edText")->text(), "Fennick & Co"); // though the file is used
    EXPECT_EQ(find<QComboBox>("color_scheme", "cbScheme")->currentText(), "Blue sky");
    EXPECT_TRUE(find<QCheckBox>("language", "cbLocalize")->isChecked());

    const QTemporaryDir folder;
    const QString logo = folder.filePath("our logo.png");
    ASSERT_TRUE(QImage(4, 4, QImage::Format_RGB32).save(logo));
    const QByteArray picture = platform::readFile(logo);
    const QString footer = folder.filePath("footer.html"), page = "<img src='our logo.png'><img src='/etc/passwd'><img src='today.webp'>";
    platform::writeFile(folder.filePath("today.webp"), "RIFF    WEBPVP8 ");
    platform::writeFile(footer, page.toUtf8());
    find("footer", "edFile")->setText(footer);
    m_settings->Save();
    QFile::remove(footer);
    QFile::remove(logo);
    options->Load();
    const auto pictures = zqVaxoUtils::ReportPictures(page, QFileInfo(options->GetValue("Rpt_Footer").toString()).dir());
    ASSERT_EQ(pictures.size(), 2);
    EXPECT_EQ(platform::readFile(pictures[0].File), picture);
    EXPECT_TRUE(zqVaxoUtils::ReportPictures("<!-- nothing yet -->", folder.path()).isEmpty());

    platform::writeFile(logo, "picture");
    find("logo", "edLogo")->setText(logo);
    m_settings->Save();
    QFile::remove(logo);
    options->Load();
    EXPECT_EQ(platform::readFile(options->GetValue("Rpt_Logo").toString()), "picture") << "of the copy that backups have";

    const QString copies = platform::programFile("Reports/Own");
    for (const char *now : {"painted anew", "as chosen before there were copies"}) {
        platform::writeFile(logo, now);
        EXPECT_EQ(options->GetValue("Rpt_Logo"), logo);
        QFile::remove(logo);
        EXPECT_EQ(platform::readFile(options->GetValue("Rpt_Logo").toString()), now);
        QDir(copies).removeRecursively();
    }
    platform::writeFile(copies, "in the way");
    platform::writeFile(logo, "picture");
    find("logo", "edLogo")->setText(logo);
    EXPECT_NO_THROW(m_settings->Save()) << "the other pages must be saved, too";
    QFile::remove(copies);
}

TEST_F(GeneralPage, ALogoOnAShareThatIsAwayHoldsNobody)
{
    const auto options = Crawlcfg::ConfigManager()->GetRoot();
    const QString logo = "/mnt/logo.png", copy = platform::programFile("Reports/Own/mnt/logo.png");
    QDir().mkpath(QFileInfo(copy).path());
    platform::writeFile(copy, "picture");
    options->SetValue("Rpt_Logo", logo);
    options->Flush();
    std::optional<SilentShare> share(std::in_place);
    if (!share->isMounted)
        GTEST_SKIP() << "only root can mount";
    options->Load();
    const QString used = options->GetValue("Rpt_Logo").toString();
    EXPECT_EQ(platform::readFile(used), "picture");
    options->SetValue("Rpt_Logo", used); // as the settings do when they are closed
    options->Flush();
    EXPECT_FALSE(QFileInfo::exists(zqVaxoUtils::ReportFile("/mnt/without a copy.png")));
    share.reset();
    ASSERT_TRUE(QTest::qWaitFor([&] { return platform::responds(logo); }, 60'000)) << "who asked the silent share still takes in its end";
    QFile::remove(copy);
    options->Load();
    EXPECT_EQ(options->GetValue("Rpt_Logo"), logo) << "what the user has chosen stays";
}

TEST_F(GeneralPage, KeepsHowTheProgramConnects)
{
    const auto proxy = [] { return platform::readConnection(zqBase::RegDefaultProfileKey()); };
    WebServer shop;
    shop.serve("/", [](const WebRequest &request) {
        const bool isBen = request.value("Authorization") == "Basic " + QByteArray("ben:1").toBase64();
        return isBen ? WebAnswer{} : WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Orders\""}};
    });
    platform::saveLogin({.server = "old.test", .realm = "Shop", .user = "anna", .password = "1"});
    platform::saveLogin({.server = shop.address(), .realm = "Shop", .user = "anna", .password = "1"});
    platform::writeFile(platform::programFile("BIN/useragents.txt"), "Browser/1\r\nRobot/1.5\r\n");
    reopen();
    find<QSpinBox>("general", "edTimeout")->setValue(25);
    auto *agent = find<QComboBox>("http", "cbUserAgent");
    agent->setEditText("Robot/1");
    auto *logins = find<QTableWidget>("http", "tblLogins");
    ASSERT_EQ(logins->rowCount(), 2);
    const int old = logins->item(0, 0)->text() == "old.test" ? 0 : 1;
    logins->setCurrentCell(old, 0);
    find<QPushButton>("http", "btnDeleteLogin")->click();
    logins->item(1 - old, 1)->setText(""); // who knows it?
    logins->item(1 - old, 2)->setText("ben");
    find<QPushButton>("http", "btnAddLogin")->click();
    logins->item(2, 2)->setText("carl"); // where?
    QTimer::singleShot(0, [] { dynamic_cast<QMessageBox &>(*QApplication::activeModalWidget()).accept(); });
    EXPECT_THROW(m_settings->Save(), Abort);
    logins->item(2, 2)->setText("");
    m_page->findChild<QWidget *>("proxy")->findChildren<QRadioButton *>()[1]->click();
    for (const char *withoutPort : {" ", "http://anna:secret@proxy.test/"}) {
        find("proxy", "edProxyHTTP")->setText(withoutPort);
        QTimer::singleShot(0, [] { dynamic_cast<QMessageBox &>(*QApplication::activeModalWidget()).accept(); });
        EXPECT_THROW(m_settings->Save(), Abort) << withoutPort;
    }
    for (const auto &[typed, port] : {std::pair("fd00::a:1", ""), {"http://anna:secret@proxy.test:8080/", "8080"}}) { // the second as it is copied
        find("proxy", "edProxyHTTP")->setText(typed);
        Q_EMIT find("proxy", "edProxyHTTP")->editingFinished();
        EXPECT_EQ(find("proxy", "edPortHTTP")->text(), port) << typed;
    }
    find("proxy", "edExclude")->setText("intern.test");
    find<QCheckBox>("proxy", "cbLocal")->setChecked(true);
    m_settings->Save();

    EXPECT_EQ(proxy().timeout, std::chrono::seconds(25));
    EXPECT_EQ(proxy().userAgent, "Robot/1");
    EXPECT_EQ(proxy().httpProxy, "proxy.test:8080");
    EXPECT_EQ(proxy().socksProxy, proxy().httpProxy);
    EXPECT_EQ(proxy().bypass, "intern.test;<local>");
    EXPECT_EQ(Crawlcfg::ConfigManager()->GetRoot()->GetValue("Timeout"), 25);
    EXPECT_EQ(platform::readFile(platform::programFile("BIN/useragents.txt")), "Browser/1\nRobot/1\nRobot/1.5\n");
    ASSERT_EQ(platform::savedLogins().size(), 2);
    EXPECT_EQ(platform::savedLogins()[0].server + platform::savedLogins()[0].user, shop.address() + "ben");
    EXPECT_EQ(platform::savedLogins()[1].server + platform::savedLogins()[1].password, "http://proxy.test:8080secret");
    EXPECT_EQ(platform::fetch({.url = shop.url()}).status, 200);

    reopen();
    EXPECT_EQ(find("proxy", "edProxyHTTP")->text(), "http://proxy.test");
    EXPECT_EQ(find("proxy", "edPortHTTP")->text(), "8080");
    EXPECT_EQ(find("proxy", "edExclude")->text(), "intern.test");
    EXPECT_TRUE(find<QCheckBox>("proxy", "cbSame")->isChecked());
    EXPECT_TRUE(find<QCheckBox>("proxy", "cbLocal")->isChecked());
    m_page->findChild<QWidget *>("proxy")->findChildren<QRadioButton *>()[0]->click();
    platform::saveLogin({.server = shop.address(), .user = "ben", .password = "2"}); // typed for a page load
    m_settings->Save();
    EXPECT_EQ(platform::savedLogins()[0].password, "2");
    reopen();
    EXPECT_EQ(proxy().httpProxy, "");
    EXPECT_EQ(find("proxy", "edPortHTTP")->text(), "8080"); // for the next time

    m_page->findChild<QWidget *>("proxy")->findChildren<QRadioButton *>()[2]->click();
    find<QCheckBox>("proxy", "cbDetect")->setChecked(false);
    find<QCheckBox>("proxy", "cbScript")->setChecked(true);
    QTimer::singleShot(0, [] { dynamic_cast<QMessageBox &>(*QApplication::activeModalWidget()).accept(); });
    EXPECT_THROW(m_settings->Save(), Abort) << "it would connect directly";
}

TEST_F(GeneralPage, EditsMailAccounts)
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    const int before = accounts->Count();
    const auto inDialog = [&](const char *button, const std::function<void(QDialog &)> &work) {
        QTimer::singleShot(0, [work] { work(dynamic_cast<QDialog &>(*QApplication::activeModalWidget())); });
        find<QPushButton>("mail_transfer", button)->click();
    };
    const auto fill = [](QDialog &dialog, const QString &name, const QString &address) {
        dialog.findChild<QLineEdit *>("edName")->setText(name);
        dialog.findChild<QLineEdit *>("edSender")->setText("Anna");
        dialog.findChild<QLineEdit *>("edServer")->setText("mail.test");
        dialog.findChild<QLineEdit *>("edAddress")->setText(address);
    };
    inDialog("btnAdd", [](QDialog &dialog) {
        EXPECT_LT(dialog.minimumSizeHint().height(), 500) << "on a notebook its buttons lie below the screen";
        dialog.reject();
    });
    EXPECT_EQ(accounts->Count(), before);
    inDialog("btnAdd", [&](QDialog &dialog) {
        fill(dialog, "", "nonsense");
        dialog.accept();
        EXPECT_TRUE(dialog.isVisible());
        fill(dialog, "", "anna@shop.test");
        auto *port = dialog.findChild<QSpinBox *>("edPort");
        auto *security = dialog.findChild<QComboBox *>("cbSecurity");
        security->setCurrentIndex(jxEMailAccounts::Ssl);
        EXPECT_EQ(port->value(), 465);
        auto *server = dialog.findChild<QLineEdit *>("edServer");
        server->setText("mail.test:2525"); // as it is copied
        Q_EMIT server->editingFinished();
        security->setCurrentIndex(jxEMailAccounts::Plain);
        EXPECT_EQ(port->value(), 25);
        security->setCurrentIndex(jxEMailAccounts::StartTls);
        EXPECT_EQ(port->value(), 587);
        security->setCurrentIndex(jxEMailAccounts::Ssl);
        dialog.findChild<QCheckBox *>("cbLogin")->click();
        dialog.findChild<QLineEdit *>("edPassword")->setText("swordfish");
        dialog.accept();
        EXPECT_TRUE(dialog.isVisible()) << "every mail would be refused";
        dialog.findChild<QLineEdit *>("edUser")->setText("anna");
        dialog.accept();
    });
    ASSERT_EQ(accounts->Count(), before + 1);
    const auto added = accounts->Item(before);
    EXPECT_EQ(added->Get().Name, "anna@shop.test (mail.test:2525)");
    EXPECT_EQ(added->Get().Security, jxEMailAccounts::Ssl);
    ASSERT_TRUE(accounts->GetDefault());

    accounts->SetDefault(added);
    inDialog("btnAdd", [&](QDialog &dialog) {
        fill(dialog, "Zebra", "zoe@shop.test");
        dialog.accept();
    });
    find<QPushButton>("mail_transfer", "btnDefault")->click();
    EXPECT_EQ(accounts->GetDefault()->Get().Name, "Zebra");
    inDialog("btnRemove", [](QDialog &dialog) { dynamic_cast<QMessageBox &>(dialog).button(QMessageBox::Ok)->click(); });
    EXPECT_EQ(accounts->Count(), before + 1);
    EXPECT_TRUE(accounts->GetDefault());
    while (accounts->Count())
        accounts->Item(0)->Delete();
}

TEST_F(GeneralPage, CancelGivesBackTheMailAccounts)
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    const auto shop = accounts->NewAccount();
    shop->Set({.Name = "Shop", .Server = "mail.test", .Password = "swordfish"});
    accounts->SetDefault(shop);
    accounts->Save();
    const int before = accounts->Count();
    reopen();
    QTimer::singleShot(0, [] { dynamic_cast<QMessageBox &>(*QApplication::activeModalWidget()).button(QMessageBox::Ok)->click(); });
    find<QPushButton>("mail_transfer", "btnRemove")->click();
    EXPECT_EQ(accounts->Count(), before - 1);

    m_page.reset(); // cancelled
    ASSERT_TRUE(accounts->GetDefault());
    EXPECT_EQ(accounts->GetDefault()->Get().Password, "swordfish");
    while (accounts->Count())
        accounts->Item(0)->Delete();
    accounts->Save();
}

TEST_F(GeneralPage, KeepsWhatElseTheProgramDoes)
{
    find<QCheckBox>("notification_history", "notify.clear_msg")->setChecked(false);
    find<QSpinBox>("notification_history", "notify.keep_olders_days")->setValue(70);
    find<QCheckBox>("other", "cbTray")->setChecked(true);
    find<QCheckBox>("other", "cbRestore")->setChecked(false);
    m_settings->Save();
    const auto notifications = core::Storage()->Section("notify.config");
    EXPECT_EQ(notifications->Read("notify.clear_msg"), false);
    EXPECT_EQ(notifications->Read("notify.keep_olders_days"), 70);
    EXPECT_EQ(core::Storage()->Section("KERNEL")->Read("Resume Last Session"), false);
    EXPECT_EQ(platform::Registry::value(zqBase::RegDefaultProfileKey(), "MinimizeOnClose"), true);
    EXPECT_FALSE(platform::Registry::value(zqBase::RegDefaultProfileKey(), "OpenExportedReport").isValid()) << "nobody has chosen it";
}

TEST_F(GeneralPage, OpensWhereMessagesLead)
{
    dynamic_cast<core::ISettingsPages &>(*m_page).open("color SCHEME");
    EXPECT_EQ(m_page->findChild<QTreeWidget *>("NavTree")->currentItem()->text(0), "Color scheme");
}

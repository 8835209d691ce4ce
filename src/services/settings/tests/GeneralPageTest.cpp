#include "Crawlcfg/uConfObjIntf.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "platform/Application.h"
#include "platform/Files.h"
#include "platform/Messages.h"
#include "print.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QRadioButton>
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

TEST_F(GeneralPage, KeepsHowReportsLook)
{
    const QString templates = platform::programFile("Templates") + u'/';
    platform::writeFile(templates + "blue sky.css", "/* SORVANE:STYLE:BEGIN\r\nName=Blue sky\r\nPreview=none.html\r\nSORVANE:STYLE:END */");
    platform::writeFile(templates + "another.css", "body { color: red }");
    reopen();
    find<QCheckBox>("logo", "cbLogo")->setChecked(true);
    find("logo", "edLogo")->setText("/home/anna/logo.png");
    find<QCheckBox>("header", "cbUse")->setChecked(true);
    find("header", "edFile")->setText("/home/anna/header.html");
    find("header", "edText")->setText("<b>Anna</b>");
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
        {"Rpt_Header", "<b>Anna</b>"}, {"Rpt_Footer_Enabled", false}, {"Rpt_Footer_File", true}, {"Rpt_Footer", "/home/anna/footer.html"}};
    for (const auto &[name, value] : kept)
        EXPECT_EQ(options->GetValue(name), value) << name;
    EXPECT_EQ(zqVaxoUtils::GetCSSFilename(), templates + "blue sky.css");
    EXPECT_EQ(zqVaxoUtils::TZQStorage().ReadVariant("KERNEL", "reports.localization"), true);

    reopen();
    EXPECT_EQ(find("footer", "edFile")->text(), "/home/anna/footer.html");
    EXPECT_EQ(find<QComboBox>("color_scheme", "cbScheme")->currentText(), "Blue sky");
    EXPECT_TRUE(find<QCheckBox>("language", "cbLocalize")->isChecked());
}

TEST_F(GeneralPage, OpensWhereMessagesLead)
{
    const QString page = "color SCHEME";
    platform::sendMessage(platform::handleOf(m_page.get()), 3013, 0, qintptr(&page));
    EXPECT_EQ(m_page->findChild<QTreeWidget *>("NavTree")->currentItem()->text(0), "Color scheme");
}

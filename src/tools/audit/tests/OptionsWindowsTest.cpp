// The options dialog of a project, and the audit's page of the settings dialog.
#include "Audit.h"
#include "radovoz/window/uInspectcfgFrm.h"
#include "zqVaxoNav/SettingsPages.h"
#include <QApplication>
#include <QClipboard>
#include <QListWidget>
#include <QMessageBox>
#include <QTimer>

using namespace radovoz;
using Inspectcfg::Registry2Record;

namespace {

// The widget on its page, which is shown.
template<class Widget>
Widget *control(QWidget &window, const char *name)
{
    auto *found = window.findChild<Widget *>(name);
    if (!found)
        qFatal("There is no %s", name);
    for (QWidget *above = found; above; above = above->parentWidget()) {
        if (auto *pages = dynamic_cast<zqVaxoNav::TSettingsPages *>(above))
            pages->openPageOf(found);
    }
    return found;
}

void click(QWidget &window, const char *name)
{
    control<QAbstractButton>(window, name)->click();
}

void show(QWidget &window)
{
    window.show();
    window.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
}

struct SettingsPage
{
    SettingsPage()
    {
        page = configurator->CreatePage(&window);
        window.setLayout(zqStSkinCtrls::column({page}));
        configurator->Load();
        show(window);
    }
    ~SettingsPage() { Inspectcfg::Record2Registry({}); }

    const Ref<core::IPluginConfigurator> configurator = core::create<core::IPluginConfigurator>(core::PluginManager()->ByName("Radovoz"));
    QWidget window, *page;
};

} // namespace

TEST(OptionsDialog, SavesWhatIsStillBeingTyped)
{
    Audit audit("http://a.test/");
    TInspectcfgFrm dialog(*audit, "Sample");
    show(dialog);
    EXPECT_EQ(dialog.windowTitle(), "Radovoz :: Options :: Sample (http://a.test/)");
    click(dialog, "ScanCheckAnch");
    EXPECT_FALSE(control<QLineEdit>(dialog, "OFftpServer")->isVisible());
    click(dialog, "OFrbFTP");
    EXPECT_TRUE(control<QLineEdit>(dialog, "OFftpServer")->isVisible());
    control<QLineEdit>(dialog, "OFftpServer")->setText(" ftp://files.a.test:2121");
    Q_EMIT control<QLineEdit>(dialog, "OFftpServer")->editingFinished();
    control<QLineEdit>(dialog, "OFftpStartDir")->setText("/pub/ ");

    auto *list = control<QListWidget>(dialog, "SiteInclude");
    QTest::mouseClick(list->viewport(), Qt::LeftButton);
    QTest::keyClicks(QApplication::focusWidget(), " *a,b c* ");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    QCoreApplication::processEvents();
    QTest::keyClick(list, Qt::Key_Return);
    ASSERT_TRUE(dialog.isVisible());
    click(dialog, "siAdd"); // stays empty
    click(dialog, "siAdd");
    QTest::keyClicks(QApplication::focusWidget(), "*.pdf");
    EXPECT_TRUE(audit->Config().Options()->ScanAnch);
    click(dialog, "btSave");
    EXPECT_FALSE(dialog.isVisible());

    audit.open();
    const auto options = audit->Config().Options();
    EXPECT_FALSE(options->ScanAnch);
    EXPECT_EQ(options->CheckOrphaned, osFtp);
    EXPECT_EQ(options->Host_Name, "files.a.test");
    EXPECT_EQ(options->Host_Port, "2121");
    EXPECT_EQ(options->FTPStartDir, "/pub");
    EXPECT_EQ(options->Include, (QStringList{"*a,b c*", "*.pdf"}));

    dialog.show();
    QTest::keyClick(&dialog, Qt::Key_Escape);
    EXPECT_FALSE(dialog.isVisible());
}

TEST(OptionsDialog, SharesTheServerWithTheUploaderButNotTheFolder)
{
    Audit audit("http://a.test/");
    audit.change([](TAuditOptions &options) { options.FTPStartDir = "/www"; });
    const zqVaxoUtils::TFtpOptions uploaders{.Host_Name = "new.a.test", .Pass = "fresh", .FTPStartDir = "/www/img/"}; // where it was last
    core::WriteGroups(audit->SiteID, {{zqVaxoUtils::FtpGroup, zqVaxoUtils::StoredValuesOf(uploaders)}});
    TInspectcfgFrm dialog(*audit, "Sample");
    show(dialog);
    click(dialog, "btSave");
    audit.open();
    EXPECT_EQ(audit->Config().Options()->Host_Name, "new.a.test");
    EXPECT_EQ(audit->Config().Options()->Pass, "fresh");
    EXPECT_EQ(audit->Config().Options()->FTPStartDir, "/www");
    EXPECT_EQ(core::ReadGroup(audit->SiteID, zqVaxoUtils::FtpGroup)["FTPStartDir"], "/www/img/");

    core::WriteGroups(audit->SiteID, {{zqVaxoUtils::FtpGroup, {{"FTPStartDir", {}}}}}); // it stays at the top, and has stored no folder
    show(dialog);
    click(dialog, "btSave");
    EXPECT_EQ(core::ReadGroup(audit->SiteID, zqVaxoUtils::FtpGroup).value("FTPStartDir", "/").toString(), "/");
}

TEST(OptionsDialog, EditsListsAndRefusesWrongMasks)
{
    Audit audit("http://a.test/");
    TInspectcfgFrm dialog(*audit, "Sample");
    show(dialog);
    const auto applied = [&] {
        click(dialog, "btApply");
        return audit->Config().Options()->Exclude;
    };
    auto *list = control<QListWidget>(dialog, "SiteExclude");
    list->setCurrentRow(0);
    QTest::keyClick(list, Qt::Key_Delete);
    EXPECT_EQ(applied(), DefaultExclusions().sliced(1));
    for (const auto answer : {QMessageBox::No, QMessageBox::Yes}) {
        QTimer::singleShot(0, [&] { dialog.findChild<QMessageBox *>()->button(answer)->click(); });
        click(dialog, "seClear");
        EXPECT_EQ(applied().isEmpty(), answer == QMessageBox::Yes);
    }
    click(dialog, "seDefault");
    EXPECT_EQ(applied(), DefaultExclusions());
    list->selectAll();
    QTest::keyClick(list, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), DefaultExclusions().join(u'\n'));

    show(dialog); // without a window manager the question keeps the focus
    click(dialog, "seAdd");
    QGuiApplication::clipboard()->setText("*/old\n*/sold, *.pdf;*.zip\n");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(applied(), DefaultExclusions() + QStringList({"*/old", "*/sold", "*.pdf", "*.zip"}));
    for (const auto answer : {QMessageBox::No, QMessageBox::Yes}) {
        QTimer::singleShot(0, [&] { dialog.findChild<QMessageBox *>()->button(answer)->click(); });
        click(dialog, "seDefault");
        EXPECT_EQ(applied().size() == DefaultExclusions().size(), answer == QMessageBox::Yes);
    }
    show(dialog);
    click(dialog, "seAdd");
    QTest::keyClicks(QApplication::focusWidget(), "*[a");
    click(dialog, "ScanCheckExt");
    click(dialog, "btSave");
    EXPECT_TRUE(list->isVisible());
    EXPECT_EQ(audit->Config().Options()->Exclude, DefaultExclusions());
}

TEST(SettingsPage, ReachesAnOpenSite)
{
    Audit audit("http://a.test/");
    SettingsPage settings;
    QWidget &page = *settings.page;
    settings.configurator->Save();
    EXPECT_TRUE(Registry2Record() == Inspectcfg::TAuditGenReg()) << "the defaults survive the page";

    EXPECT_EQ(control<QLabel>(page, "SlowPageTime")->text(), "00:00:08");
    control<QComboBox>(page, "SlowPageSpeed")->setCurrentText("56K");
    EXPECT_EQ(control<QLabel>(page, "SlowPageTime")->text(), "00:04:52");
    control<QSpinBox>(page, "ScanLinks")->setValue(250);
    click(page, "frmSave");
    EXPECT_FALSE(control<QCheckBox>(page, "frmUseExist")->isEnabled());
    click(page, "wpAdd");
    QTest::keyClicks(QApplication::focusWidget(), "*.aspx");
    settings.configurator->Save();

    const auto options = audit->Config().Options();
    EXPECT_EQ(options->ScanLimit, Inspectcfg::slPages);
    EXPECT_EQ(options->ScanLinks, 250);
    EXPECT_EQ(qRound(options->SlowPageTime * 86400), 292);
    EXPECT_TRUE(options->ch_frmUseExist && !options->frmUseExist);
    EXPECT_EQ(options->WebPagesExt.last(), ".aspx");
    settings.configurator->Load();
    EXPECT_TRUE(control<QRadioButton>(page, "rbPages")->isChecked());
}

TEST(SettingsPage, RefusesAWrongExpression)
{
    SettingsPage settings;
    click(*settings.page, "AllowScanScript");
    click(*settings.page, "ScriptAdvanced");
    click(*settings.page, "saAdd");
    QTest::keyClicks(QApplication::focusWidget(), "(open");
    EXPECT_THROW(settings.configurator->Save(), Abort);
    EXPECT_FALSE(Registry2Record().AllowScanScript);
}

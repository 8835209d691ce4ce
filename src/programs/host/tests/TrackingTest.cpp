/*
 * Drives the visitor tracking wizard and related dialogs through their widgets, against a test
 * service that can be told how to answer the next request of a kind. The fixture creates an
 * offline project, starts the host and records what it tells the user, so that tests can compare
 * requests, database rows, page files and messages. Handlers and answers for modal dialogs are set
 * up before the click or command that opens them, because that call returns only when the dialog
 * has closed.
 */
#include "OnlineHost.h"
#include "StandIn.h"
#include "Trackpages/Exclusions.h"
#include "framework/contracts/Host.h"
#include "online/Tracking.h"
#include "print.h"
#include "shoot.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoKrnl/online/ServerSites.h"
#include "zqVaxoKrnl/projects/SitesOffline.h"
#include "zqVaxoKrnl/projects/uSiteAddFrm.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QListView>
#include <QMenu>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QRadioButton>
#include <QTabWidget>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace zqVaxoKrnl;
using platform::readFile, platform::writeFile, zqStSkinTree::TTree;

namespace {

const QString wizardTitle = "Pomvia Configuration Wizard";

void click(const QObject &window, const char *name)
{
    auto &button = control<QAbstractButton>(window, name);
    // Qt ignores click() on a disabled button, so without this check the test would fail later,
    // far from the cause.
    EXPECT_TRUE(button.isEnabled()) << name;
    button.click();
}

void goTo(QDialog &wizard, const char *page)
{
    control<QTabWidget>(wizard, "Notebook").setCurrentWidget(&control(wizard, page));
}

// "a|b;c|d"
std::string cells(const QDialog &dialog, const char *grid)
{
    // Top-level rows only. An empty cell keeps its separator: "|/menu.php|Body tag missing" is a
    // row whose first column is empty.
    const QAbstractItemModel &model = *control<TTree>(dialog, grid).model();
    QStringList all;
    for (int row = 0; row < model.rowCount(); ++row) {
        QStringList texts;
        for (int column = 0; column < model.columnCount(); ++column)
            texts += model.index(row, column).data().toString();
        all += texts.join(u'|');
    }
    return all.join(u';').toStdString();
}

// Types into the editor that is open in the view.
void enter(QAbstractItemView &view, const QString &text)
{
    QWidget *editor = view.indexWidget(view.currentIndex());
    ASSERT_TRUE(editor) << text.toStdString();
    editor->setFocus();
    // Ctrl+A lets the typed text replace what a line editor holds; a combo box gets just the keys.
    if (!qobject_cast<QComboBox *>(editor))
        QTest::keyClick(editor, Qt::Key_A, Qt::ControlModifier);
    QTest::keyClicks(editor, text);
    QTest::keyClick(editor, Qt::Key_Return);
    // Qt's standard delegate commits on Return through a queued call, so the model has the text
    // only after events have run.
    QCoreApplication::processEvents();
}

void editCell(QAbstractItemView &view, int row, int column, const QString &text)
{
    view.setCurrentIndex(view.model()->index(row, column));
    view.edit(view.currentIndex());
    if (const auto *line = qobject_cast<QLineEdit *>(view.indexWidget(view.currentIndex())))
        EXPECT_EQ(line->selectedText(), line->text()); // or what is typed would be added
    enter(view, text);
}

class Tracking : public Online
{
protected:
    Tracking()
    {
        if (qEnvironmentVariableIsSet("SCREENSHOTS")) {
            EXPECT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
        }
        project = ApplySitesOffline({{"http://www.tea.test/", "Tea shop"}}, 0).project;
        start();
        // Installed after start(), so what is told during the start is not recorded.
        m_listener.emplace("host");
    }
    ~Tracking() override { platform::Registry::removeKey(zqBase::RegProjectsKey() + '\\' + QString::number(project)); }

    void activatedElsewhere(const QString &user)
    {
        // Held to the end of the function, so that the service cannot meet the site before its
        // master password is set.
        const auto locked = service.lock();
        projects->sites[101] = {{"site_url", "http://www.tea.test/"}, {"stat_action", "1"}, {"stat_plan", "1"}, {"stat_user", user}};
        tracking->sites[101].master = "right";
    }
    void inWizard(const std::function<void(QDialog &)> &act)
    {
        // Without this flag a wizard that does not open would pass unnoticed, since none of the
        // checks in act would run.
        bool opened = false;
        inDialog(wizardTitle, [&](QDialog &wizard) {
            opened = true;
            EXPECT_TRUE(soon([&] { return control(wizard, "Notebook").isEnabled(); }));
            act(wizard);
        });
        form->RunCommand("acStatWizard", QString::number(project));
        EXPECT_TRUE(opened);
    }
    void withScripts()
    {
        announce("get_script=1");
        announce("get_script_ext=2");
        told();
    }
    QString told()
    {
        // Two rounds, because events handled in the first may post others.
        QCoreApplication::processEvents(), QCoreApplication::processEvents();
        // Hands over the text and empties it, so a call returns just what was told since the call
        // before.
        return std::exchange((*m_listener)->told, {});
    }
    // With no such request the index is -1, for which value() gives an empty one: the comparison
    // fails, but nothing crashes.
    OnlineRequest last(const char *command) const { return service.requests(command).value(service.requests(command).size() - 1); }

    // Initialised before the constructor body, so the tracking commands are added before start()
    // runs.
    const std::shared_ptr<OnlineTracking> tracking = addTrackingCommands(service, projects);
    int project = 0;

private:
    struct Listener : Object<core::IHost>
    {
        // Texts are joined without a separator, and the function passed along is not run.
        void tell(const QString &text, const QString &, core::LogKind, std::function<void()>) override { told += text; }
        QString told;
    };
    std::optional<StandIn<Listener>> m_listener;
};

// The first visit to the wizard activates tracking, changes the pages and fills in each step; the
// second changes the master password and deactivates. Afterwards the page files must have their
// old bytes again.
TEST_F(Tracking, IsActivatedSetUpAndEndedWithoutATraceInThePages)
{
    const QTemporaryDir copy;
    // The mix matters: CRLF and LF line ends, bytes that are not valid UTF-8, a closing body tag
    // inside a script string, a frameset, and a page without a body. The literal is split after
    // \xDF because the e that follows would be read as another hex digit.
    const QMap<QString, QByteArray> files{
        {"index.html", "<html><body>\r\nTea\r\n</body></html>"}, {"frames.html", "<html>\n<frameset></frameset></html>"},
        {"menu.php", "<ul></ul>"}, {"shop/thanks.htm", "<body>Gr\xF6\xDF" "e<script>'</body>'</script>\n</body>"}};
    QDir(copy.path()).mkdir("shop");
    for (const auto &[name, bytes] : files.asKeyValueRange())
        writeFile(copy.filePath(name), bytes);
    withScripts();

    inWizard([&](QDialog &wizard) {
        EXPECT_FALSE(control(wizard, "btnNext").isEnabled());
        click(wizard, "rbEcommerce");
        shoot(wizard, "tracking-plan");
        click(wizard, "btnNext");
        type(wizard, "edNewMaster", " ");
        EXPECT_FALSE(control(wizard, "btnNext").isEnabled());
        type(wizard, "edNewMaster", "m&ster");
        click(wizard, "cbShare"), click(wizard, "cbGuestPass"), click(wizard, "cbCommercePass");
        type(wizard, "edGuestPass", "guest");
        EXPECT_FALSE(control(wizard, "btnNext").isEnabled());
        type(wizard, "edCommercePass", "not wanted");
        // A detour through another plan clears the commerce tick, and coming back must restore it.
        click(wizard, "btnBack"), click(wizard, "rbPower"), click(wizard, "btnNext");
        EXPECT_FALSE(control<QCheckBox>(wizard, "cbCommercePass").isChecked());
        click(wizard, "btnBack"), click(wizard, "rbEcommerce"), click(wizard, "btnNext");
        EXPECT_TRUE(control<QCheckBox>(wizard, "cbCommercePass").isChecked());
        click(wizard, "cbCommercePass");
        shoot(wizard, "tracking-password");
        // The refusal is for one request: the first click ends in an error box with the password
        // page still shown, the second sends active_stat again and gets through.
        service.next("active_stat", {.status = 5, .message = "Not now"});
        answer("Error", QDialogButtonBox::Ok);
        click(wizard, "btnNext");
        EXPECT_TRUE(control(wizard, "pgPass").isVisible());
        click(wizard, "btnNext");
        EXPECT_EQ(service.requests("active_stat").size(), 2);
        // Two fields in one comparison: commerce_pass must be empty, as its box was cleared after
        // "not wanted" had been typed, so just the stamp remains.
        EXPECT_EQ(last("active_stat")["commerce_pass"] + last("active_stat")["check_stamp"], "checked-101");
        EXPECT_EQ(ProjectPassword(project), "m&ster");

        answer("Folders for scanning", QDialogButtonBox::Ok);
        control<QLineEdit>(wizard, "edHomePage").setText(copy.filePath("index.html"));
        QCoreApplication::processEvents();
        EXPECT_EQ(cells(wizard, "GridPages"), "|/frames.html|Recommended to enable!;|/index.html|;|/menu.php|Body tag missing;|/shop/thanks.htm|");
        // Of the four files, index.html and shop/thanks.htm have no remark. They make up this
        // count and are numbered 501 and 502 once the code is inserted.
        EXPECT_EQ(last("pre_pages")["count"], "2");
        click(wizard, "acSelectAll"), click(wizard, "acInsert");
        EXPECT_EQ(cells(wizard, "GridPages"), "|/frames.html|enabled (frameset);501|/index.html|tracking code inserted;|/menu.php|Body tag missing;"
                                              "502|/shop/thanks.htm|tracking code inserted");
        EXPECT_EQ(readFile(copy.filePath("sorvane.js")), tracking->externalScript());
        control<TTree>(wizard, "GridPages").clearSelection();
        shoot(wizard, "tracking-pages");
        inDialog("Tracking JavaScript", [](QDialog &view) { shoot(view, "tracking-script"), view.reject(); });
        click(wizard, "acViewCode");
        control<TTree>(wizard, "GridPages").SetNodeFocused(control<TTree>(wizard, "GridPages").Root()->shown()[1]);
        inDialog("Tracking JavaScript", [&](QDialog &view) {
            const QString code = control<QPlainTextEdit>(view, "Memo").toPlainText();
            // The memo has plain line feeds while the file keeps CRLF, hence the replacement. 501
            // is the number of index.html, the focused row 1.
            EXPECT_TRUE(code.contains("501") && readFile(copy.filePath("index.html")).replace("\r\n", "\n").contains(code.toUtf8())) << code;
            view.reject();
        });
        click(wizard, "acViewCode");

        const auto addName = [&](const char *manager, const char *title, const QString &name) {
            inDialog(title, [&](QDialog &editor) {
                QAbstractItemModel &model = *control<QListView>(editor, "Grid").model();
                model.insertRow(0), model.setData(model.index(0, 0), name);
                editor.accept();
            });
            click(wizard, manager);
        };
        click(wizard, "btnNext");
        editCell(control<TTree>(wizard, "GridNames"), 0, 2, "Start");
        addName("btnGroups", "Content Group Manager", "Tea & more");
        control<TTree>(wizard, "GridNames").selectAll();
        control<QMenu>(control(wizard, "pgNames"), "miAssign").actions().at(0)->trigger();
        EXPECT_EQ(cells(wizard, "GridNames"), "501|/index.html|Start|Tea & more;502|/shop/thanks.htm||Tea & more");
        shoot(wizard, "tracking-names");

        click(wizard, "btnNext");
        addName("btnTransactions", "Transaction Manager", "Sale");
        editCell(control<TTree>(wizard, "GridTrans"), 1, 3, "Sale");
        // Typed as the current locale writes it, for example 129,95 with a decimal comma; the
        // database must still give 129.95 below.
        editCell(control<TTree>(wizard, "GridTrans"), 1, 4, QLocale().toString(129.95));
        shoot(wizard, "tracking-commerce");

        click(wizard, "btnNext");
        click(wizard, "acAddIP");
        // 256 is too large for an octet, so the editor must still be open for the next enter(),
        // which does not start a new edit. The doubled dot there must do no harm either: the
        // address ends up as 10.0.0.1.
        enter(control<TTree>(wizard, "GridIP"), "10.0.0.256");
        shoot(wizard, "tracking-exclusions");
        enter(control<TTree>(wizard, "GridIP"), "10..0.0.1");
        click(wizard, "btnCookie");
        EXPECT_EQ(control<QPushButton>(wizard, "btnCookie").text(), "Remove cookie");
        click(wizard, "btnCookie");
        EXPECT_FALSE(Trackpages::HasExclusionCookie(101));
        click(wizard, "btnNext");
        EXPECT_TRUE(control<QLineEdit>(wizard, "edDownloadFTP").text().contains("sv_count(101, 0"));
        shoot(wizard, "tracking-custom");

        click(wizard, "lnkAdvanced");
        shoot(wizard, "tracking-advanced");
        inDialog("Pomvia Settings", [&](QDialog &editor) {
            click(editor, "acAdd");
            enter(control<TTree>(editor, "GridMasks"), "https://Tea.test/Admin/*");
            editCell(control<TTree>(editor, "GridMasks"), 3, 1, "exclude");
            control(editor, "acMoveUp").setFocus();
            // The keys go to whatever has the focus. Qt passes the focus on when its widget is
            // disabled, so the third press may land elsewhere and must not change the order.
            for (int pressed = 0; pressed < 3; ++pressed) // once too often
                QTest::keyClick(editor.focusWidget(), Qt::Key_Space);
            EXPECT_FALSE(control(editor, "acMoveUp").isEnabled());
            click(editor, "acAdd");
            enter(control<TTree>(editor, "GridMasks"), "https://new-tea.test/");
            editCell(control<TTree>(editor, "GridMasks"), 4, 1, "include");
            shoot(editor, "tracking-masks");
            press(editor, QDialogButtonBox::Ok);
        });
        // A refused save must not lose the edited masks: the reopened dialog just gets OK, and the
        // table then holds all five.
        service.next("set_urls", {.status = 5, .message = "Not now"});
        answer("Error", QDialogButtonBox::Ok);
        click(wizard, "btnURLMasks");
        inDialog("Pomvia Settings", [](QDialog &editor) { press(editor, QDialogButtonBox::Ok); }); // with what could not be sent
        click(wizard, "btnURLMasks");
        EXPECT_EQ(rows("SELECT RULE, MASK FROM URLMASKS ORDER BY POS"), "1|www.tea.test/*;-1|tea.test/admin/*;1|tea.test/*;1|*.tea.test/*;1|new-tea.test/*");
        inDialog("Pomvia Settings", [&](QDialog &dialog) {
            type(dialog, "edLocation", QString(500, 'x'));
            EXPECT_LT(dialog.minimumSizeHint().width(), 800);
            type(dialog, "edLocation", "js/Sorvane.js");
            shoot(dialog, "tracking-location");
            press(dialog, QDialogButtonBox::Ok);
        });
        click(wizard, "btnJSLocation");
        goTo(wizard, "pgPages");
        // Repairing brings the new script location into the pages, with a leading slash and in
        // lower case, though it was typed otherwise.
        click(wizard, "acSelectAll"), click(wizard, "acRepair");
        EXPECT_TRUE(readFile(copy.filePath("index.html")).contains("src=\"/js/sorvane.js\""));

        click(wizard, "btnApply");
        shoot(wizard, "tracking-finish");
        EXPECT_EQ(rows("SELECT MAIN_PAGE, IP_FILTER, STAT_PLAN, STAT_LOCK FROM SITES"), "Start|167772161|2|0");
        EXPECT_FALSE(last("update_stat").fields.contains("locked_stat"));
        EXPECT_EQ(rows("SELECT ID_PAGE, ALIAS, GROUPNAME, TRANSNAME, TRANSAMOUNT FROM GET_PAGES(101) WHERE SAVED = 1 ORDER BY 1"),
                  "501|Start|Tea & more||0;502|/shop/thanks.htm|Tea & more|Sale|129.95");
        wizard.reject();
    });

    inWizard([&](QDialog &wizard) {
        goTo(wizard, "pgNames");
        // Entering the name that is already there must not count as a change: btnApply is still
        // disabled below.
        editCell(control<TTree>(wizard, "GridNames"), 0, 2, "Start");
        goTo(wizard, "pgPass");
        click(wizard, "btnChangeMaster");
        type(wizard, "edNewMaster", "dropped");
        // The second click withdraws the change, so "dropped" leaves nothing to apply.
        click(wizard, "btnChangeMaster");
        EXPECT_FALSE(control(wizard, "btnApply").isEnabled());
        click(wizard, "btnChangeMaster");
        type(wizard, "edNewMaster", "second");
        click(wizard, "btnApply");
        EXPECT_EQ(ProjectPassword(project), "second");
        goTo(wizard, "pgPlan");
        EXPECT_EQ(control<QLineEdit>(wizard, "edGuestPass").text(), "guest");
        EXPECT_EQ(cells(wizard, "GridIP"), "10.0.0.1");
        answer("Confirmation", QDialogButtonBox::Yes);
        click(wizard, "btnDeactivate");
    });
    EXPECT_TRUE(told().startsWith("Visitor tracking has been deactivated.\r\nTracking code is removed"));
    for (const auto &[name, bytes] : files.asKeyValueRange())
        EXPECT_EQ(readFile(copy.filePath(name)), bytes);
    // The three pages of the top folder; thanks.htm is in shop. The script file that was written
    // beside them must be gone.
    EXPECT_EQ(QDir(copy.path()).entryList(QDir::Files | QDir::Hidden).size(), 3);
    EXPECT_EQ(rows("SELECT STAT_ACTIVATED, (SELECT COUNT(*) FROM SERVERSITES), (SELECT COUNT(*) FROM LOCALPAGES) FROM SITES"), "0|0|0");
    EXPECT_THAT(log(), testing::IsEmpty());
}

TEST_F(Tracking, AsksForTheMasterPasswordAndRepeatsNothingElse)
{
    activatedElsewhere("0");
    withScripts();
    SetProjectPassword(project, "stale");
    const auto typeMaster = [](const QString &password, const std::function<void()> &then = {}) {
        // Captured by value, as the handler runs after typeMaster() has returned.
        inDialog("Enter your Master Password", [=](QDialog &dialog) {
            type(dialog, "edMaster", password);
            control<QCheckBox>(dialog, "chbSavePass").setChecked(false);
            shoot(dialog, "tracking-master");
            press(dialog, QDialogButtonBox::Ok);
            then ? then() : void();
        });
    };
    typeMaster("wrong", [&] { answer("Master-Password", QDialogButtonBox::Retry), typeMaster("right"); });
    inWizard([&](QDialog &wizard) {
        // One check each for the stored "stale", then "wrong", then "right".
        EXPECT_EQ(service.requests("check_master").size(), 3);
        EXPECT_EQ(ProjectPassword(project), "");
        answer("Confirmation", QDialogButtonBox::Ok);
        click(wizard, "rbEcommerce");
        EXPECT_EQ(rows("SELECT NAME FROM PTRANS ORDER BY 1"), "Sale;Subscription");

        // A reply cut short and a refusal: each click sends update_stat once, so the count is 2,
        // and the finish page stays hidden.
        service.next("update_stat", {.cutAfter = 10});
        answer("Error", QDialogButtonBox::Ok);
        click(wizard, "btnApply");
        service.next("update_stat", {.status = 60, .message = "Refused"});
        click(wizard, "btnApply");
        EXPECT_EQ(service.requests("update_stat").size(), 2);
        EXPECT_FALSE(control(wizard, "pgFinish").isVisible());

        // Closing with unsaved changes asks first. Yes sends the update, status 2102 brings up the
        // password dialog, and after "right" the update gets through, as plan 2 shows below.
        service.next("update_stat", {.status = 2102});
        typeMaster("right");
        answer("Confirmation", QDialogButtonBox::Yes);
        wizard.reject();
    });
    EXPECT_EQ(rows("SELECT STAT_PLAN FROM SITES"), "2");

    SetProjectPassword(project, "right");
    inWizard([&](QDialog &wizard) {
        click(wizard, "lnkAdvanced");
        service.next("reset_stats", {.status = 2104, .message = "Ended by its owner"});
        answer("Confirmation", QDialogButtonBox::Yes), answer("Error", QDialogButtonBox::Ok);
        click(wizard, "btnResetStats");
    });
}

TEST_F(Tracking, OfAnotherUserIsOnlyLookedAt)
{
    activatedElsewhere("Ann");
    withScripts();
    inDialog("Pomvia already activated", [&](QDialog &prompt) {
        click(prompt, "cbMaster");
        EXPECT_FALSE(prompt.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->isEnabled());
        type(prompt, "edMaster", "right");
        shoot(prompt, "tracking-guest");
        press(prompt, QDialogButtonBox::Ok);
    });
    service.next("check_master", {.status = 2103, .message = "pgroups=u101:all"});
    inWizard([&](QDialog &wizard) {
        EXPECT_EQ(last("pgroups")["RECC_stamp"], "1");
        // A viewer does not get these widgets at all, while the two buttons checked below exist
        // but are disabled.
        EXPECT_FALSE(wizard.findChild<QWidget *>("btnDeactivate") || wizard.findChild<QWidget *>("GridIP"));
        shoot(wizard, "tracking-viewer");
        click(wizard, "lnkAdvanced");
        EXPECT_FALSE(control(wizard, "btnURLMasks").isEnabled() || control(wizard, "btnResetStats").isEnabled());
        wizard.reject();
    });

    QString texts;
    inDialog("Website Properties", [&](QDialog &dialog) {
        for (const QLabel *label : dialog.findChildren<QLabel *>())
            texts += label->text();
        shoot(dialog, "site-services");
        dialog.reject();
    });
    ShowSiteProperties(project);
    EXPECT_THAT(texts.toStdString(), testing::ContainsRegex("Plan: [a-zA-Z]+ reporting<br>Pomvia Access Mode: non-owner"));
}

TEST_F(Tracking, AdvisesToUpdateWhenANewScriptOutdatesTheOld)
{
    withScripts();
    // The temporary lock lives until the end of the full expression, so the comma keeps both
    // assignments under it. A separate statement would run unlocked.
    service.lock(), tracking->minVersion = ++tracking->codeVersion;
    // The delivery with wrong checksums is logged but not told to the user; the advice comes with
    // version 4.
    service.next("get_script", {.wrongChecksums = true});
    announce("get_script=3");
    EXPECT_THAT(log(), testing::Contains(testing::HasSubstr("cannot get your Pomvia tracking code")));
    EXPECT_EQ(told(), "");
    announce("get_script=4");
    EXPECT_EQ(confirmed(), "get_script 4");
    EXPECT_TRUE(told().startsWith("We have made improvements"));
}

TEST_F(Tracking, MonitoringIsSwitchedOnAndOff)
{
    const auto choose = [&](const char *choice) {
        inDialog("Monitoring plan", [=](QDialog &dialog) {
            if (choice)
                click(dialog, choice);
            shoot(dialog, "tracking-monitor");
            press(dialog, QDialogButtonBox::Ok);
        });
        form->RunCommand("acMonitor", "site_id=" + QString::number(project));
    };
    const auto state = [] { return rows("SELECT MONITOR, (SELECT COUNT(*) FROM SERVERSITES) FROM SITES"); };
    service.on("mntControl", [](const OnlineRequest &request, OnlineReply &reply) {
        EXPECT_EQ(request.block("monData").count("<port "), 9);
        reply.addXml("monData", "<data><mnFill><port value='80'/></mnFill></data>");
    });
    service.next("mntControl", {.status = 2200});
    answer("Confirmation", QDialogButtonBox::No);
    // Status 2200 leads to a question. After No, nothing is sent beyond the two commands listed
    // below.
    choose("rbActive");
    EXPECT_EQ(service.commands(), "check_site mntControl");
    choose(nullptr); // what "activate monitoring" has opened activates it
    EXPECT_EQ(last("cntSubscribe")["check_stamp"], "checked-101");
    EXPECT_EQ(state(), "1|1");
    told();

    service.lock(), projects->sites[101]["Clients"] = "1";
    choose("rbNotActive");
    EXPECT_EQ(state(), "0|1") << "its clients need the link";
    EXPECT_EQ(told(), "You have successfully unsubscribed from Sorvane Monitoring service.");
    // Without clients the same choice also removes the link, so 0|1 becomes 0|0. Monitoring was
    // off already, hence no message.
    service.lock(), projects->sites[101]["Clients"] = "0";
    choose("rbNotActive");
    EXPECT_EQ(state(), "0|0");
    EXPECT_EQ(told(), "") << "nothing has ended";
}

} // namespace

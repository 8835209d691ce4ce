/*
 * Drives the monitoring window through its own controls and checks both what it shows and what
 * reached the service. A case scripts an answer or changes the service's data, acts on the window,
 * waits until it has settled, then reads labels, tables, exported HTML and recorded requests.
 * Window holds the form and the helpers for this; one fixture joins it to the logged-on
 * surroundings, the other to a web server alone. With SCREENSHOTS set, a skin is loaded and the
 * exported reports are kept in that folder.
 */
#include "Monitored.h"
#include "core/Corebase.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "jxReportOnline/Online.h"
#include "jxReportTree/Sources.h"
#include "modal.h"
#include "monitoring/Contacts.h"
#include "monitoring/ReportPages.h"
#include "monitoring/ServiceControls.h"
#include "monitoring/fmMonitoring.h"
#include "platform/system/Files.h"
#include "plugin.h"
#include "shoot.h"
#include "XSvxPack/SvxCharts.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include <QInputDialog>
#include <QMessageBox>
#include <QTemporaryDir>

using namespace monitoring;
using namespace std::chrono_literals;
using testing::HasSubstr, testing::Not, zqSTDateFrame::Tfrm_MonDate, zqStSkinTree::TNode, zqStSkinTree::TTree;

namespace {

struct Window
{
    // The values are passed to the tab control as indexes, so their order must match the tabs of a
    // window with all four pages.
    enum Tab { Settings, Status, Reports, Speed };

    // Pass false for loads when the first answer is scripted to fail: the tabs must then stay
    // hidden. A failed ASSERT leaves only this function, so the caller goes on, without a window
    // if the skin was at fault.
    void open(const Ref<core::ISiteGeneric> &project, bool loads = true)
    {
        if (qEnvironmentVariableIsSet("SCREENSHOTS") && zqStSkins::SkinManager().getSkinPath().isEmpty()) {
            ASSERT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
        }
        // Assigning alone would build the new form while the old one still lives. Cases that open
        // the window twice need the old one gone first, so that the new one starts from what was
        // saved.
        window.reset();
        window = std::make_unique<TfmMonitoring>(std::make_shared<TestPlugin>("Monitoring"), project);
        window->show();
        window->StartUp();
        window->resize(1200, 700);
        QCoreApplication::processEvents();
        settle();
        EXPECT_EQ(the<QTabWidget>("PageControl").isVisible(), loads);
    }
    // An empty gauge text is taken as the sign that no work is under way. If it is empty already,
    // this returns at once without handling events, so work that is only queued needs
    // processEvents() first, as in open() and follow().
    void settle() const { EXPECT_TRUE(soon([this] { return the<QLabel>("lbGaugeInfo").text().isEmpty(); })); }
    template<class Control = QAbstractButton>
    Control &the(const char *name) const { return control<Control>(*window, name); }
    // Waits for the work to end, up to the 30 seconds of soon(). Cases that must act while a
    // request is still running call click() on the control itself instead.
    void click(const char *name) const
    {
        ASSERT_TRUE(the(name).isEnabled()) << name;
        the(name).click();
        settle();
    }
    void turnTo(Tab tab) const { the<QTabWidget>("PageControl").setCurrentIndex(tab); }
    // The cast is unchecked, so the name must be that of a TmonPage.
    TmonPage &page(const char *name) const { return static_cast<TmonPage &>(the<QWidget>(name)); }
    // Puts a tree into one line to compare: semicolons between cells, bars between rows, as in
    // "HTTP;OK|Host ping;OK". Only shown rows count, and asking for more columns than the tree has
    // is harmless, as the number is capped.
    static std::string cells(const TTree &tree, int columns)
    {
        QStringList rows;
        for (const TNode *row : tree.Root()->shown()) {
            QStringList texts;
            for (int column = 0; column < std::min(columns, int(tree.Items().columns().size())); ++column)
                texts += tree.Items().cell(*row, column).text;
            rows += texts.join(u';');
        }
        return rows.join(u'|').toStdString();
    }
    std::string table(const char *name, int columns = 9) const { return cells(control<TTree>(page(name), "ReportTree"), columns); }
    // The temporary folder goes when this returns, so the file is read before that and its text
    // handed back.
    static std::string exported(const Ref<jxReport::IjxReport> &report, const QString &name)
    {
        const QTemporaryDir folder;
        const QString file = qEnvironmentVariable("SCREENSHOTS", folder.path()) + u'/' + name + ".htm";
        const auto renderer = report->Renderer<jxReport::IreportRendererHTML>();
        renderer->SetFileName(file);
        renderer->Render();
        return platform::readFile(file).toStdString();
    }

    std::unique_ptr<TfmMonitoring> window;
};

struct MonitoringAlone : testing::Test, Window
{
    WebServer web;
};

// Window is the second base and so is destroyed first: the form is gone before Monitored waits for
// the synchronisation to end and before the servers close.
struct MonitoringWindow : Monitored, Window
{
    std::string contacts() const { return cells(the<TTree>("ContactsTree"), 2); }
    void focusContact(int row) const { the<TTree>("ContactsTree").SetNodeFocused(the<TTree>("ContactsTree").Root()->shown()[row]); }
    static void fillIn(QDialog &dialog, const QString &name)
    {
        control<QLineEdit>(dialog, "edLabel").setText(name);
        control<QLineEdit>(dialog, "edName").setText(name + " Smith");
        control<QLineEdit>(dialog, "edEmail").setText(name.toLower() + "@host.example");
        control<QLineEdit>(dialog, "edReplyEmail").setText("alerts@host.example");
    }
    void addContact(const QString &name)
    {
        // What to do in the dialog is laid down before the click that opens it, because the click
        // doesn't return while the modal dialog is open.
        inDialog("Contact preferences", [name](QDialog &dialog) {
            fillIn(dialog, name);
            press(dialog, QDialogButtonBox::Ok);
        });
        click("acNewContact");
    }
    // Flattens the groups, so an index counts reports across all of them. It holds only for one
    // set of services: the default set gives nine rows, the one applied in AppliesServices eight.
    QList<TNode *> menu() const
    {
        QList<TNode *> rows;
        for (const TNode *group : the<TTree>("NavigationTree").Root()->shown())
            rows += QList<TNode *>(group->shown().begin(), group->shown().end());
        return rows;
    }
    void choose(int report) const { the<TTree>("NavigationTree").SetNodeFocused(menu()[report]); }
    void showPeriod(zqSTDateFrame::TDateTypePeriod kind, QDate date) const
    {
        the<Tfrm_MonDate>("Calendar").SetTypePeriod(kind);
        the<Tfrm_MonDate>("Calendar").SetDateStart(date);
        the<Tfrm_MonDate>("Calendar").Change();
    }
    void openReports()
    {
        open(site);
        turnTo(Reports);
        // Even at zero the timer fires only from the event loop, so several choices in a row
        // without a wait still end in one request. The list of requests is cleared last, because
        // opening the window asks for reports too.
        the<QTimer>("ReportTimer").setInterval(0);
        reports->asked.clear();
    }
    void follow(const char *name, int row) const
    {
        TTree &tree = control<TTree>(page(name), "ReportTree");
        // Emits the tree's signal as a click on the row would. The events are handled before
        // settle(), which might otherwise find the gauge still empty and return too early.
        Q_EMIT tree.OnNodeClick(tree.Root()->shown()[row], 0);
        QCoreApplication::processEvents();
        settle();
    }

    // Goes back by yesterday's day of the month, then by one month. On 10 March that is 9 days to
    // 1 March, then 1 February. On 1 March it is 28 days to 1 February, then 1 January, as
    // February ended only at midnight. The second value uses the first, so their order matters.
    const QDate today = QDate::currentDate(), lastMonth = today.addDays(-today.addDays(-1).day()).addMonths(-1); // whole since a day at least
};

} // namespace

TEST_F(MonitoringAlone, MeasuresFromThisComputerAndExportsIt)
{
    WebAnswer answer{.status = 206, .body = QByteArray(20480, 'x'), .pause = 5ms, .piece = 4096};
    // The handler holds a reference, so each later assignment to answer changes what the server
    // sends next.
    web.serve("/", [&](const WebRequest &) { return answer; });
    open(projectAt(web.url(), true));
    EXPECT_EQ(the<QTabWidget>("PageControl").count(), 1);
    // Without a logged-on service there is just the speed page, with no box for measuring from
    // elsewhere and no report before the first run.
    EXPECT_FALSE(window->findChild<QWidget *>("cbUSA") || page("pgSpeedTest").HasReport());
    click("acSpeedTest");
    const QString speed = the<QLabel>("lbSpeedLocal").text();
    EXPECT_THAT(speed.toStdString(), HasSubstr("bytes/sec"));
    const std::string report = exported(page("pgSpeedTest").GetReport(), "speed");
    // The label's first word is the number, which is looked for in the report without its unit.
    EXPECT_THAT(report, HasSubstr(speed.section(u' ', 0, 0).toStdString()));
    EXPECT_THAT(report, testing::AllOf(HasSubstr("Max speed, bytes/sec"), HasSubstr("chart_"), HasSubstr("Refreshed on:"), Not(HasSubstr("USA"))));

    answer = {.status = 404};
    click("acSpeedTest");
    EXPECT_THAT(the<QLabel>("lbErrorLocal").text().toStdString(), HasSubstr("Error 404."));
    EXPECT_EQ(the<QLabel>("lbSpeedLocal").text(), "No speed measured");
    // A failure doesn't wipe out the earlier result: the report shows the error and still has the
    // speed of the first run.
    EXPECT_THAT(exported(page("pgSpeedTest").GetReport(), "failed"), testing::AllOf(HasSubstr("No result"), HasSubstr("Error 404."), HasSubstr(speed.section(u' ', 0, 0).toStdString())));
    shoot(*window, "alone");

    answer = {.delay = 600s};
    // The answer would take ten minutes, so settle() can't be used here. The third request at the
    // server proves that the measurement is running; closing must be allowed even so, and the form
    // is then destroyed in the middle of it.
    the("acSpeedTest").click();
    ASSERT_TRUE(soon([&] { return web.requests().size() == 3; }));
    EXPECT_TRUE(window->CloseQuery());
    window.reset();
}

TEST_F(MonitoringWindow, LoadsAgainAfterAFailure)
{
    service.next("mntView", {.status = 5, .message = "Later"});
    open(site, false);
    auto &viewer = the<zqHtmlPreview::HtmlView>("pgHtmlViewer");
    EXPECT_THAT(viewer.html().toStdString(), HasSubstr("_loaderror.html"));
    shoot(*window, "error");
    window->activateWindow();
    viewer.setFocus();
    // Shortcuts of a window work only while it is active, so the key has to wait for the
    // activation. The scripted failure held for one answer, and the reload finds the service in
    // order.
    ASSERT_TRUE(QTest::qWaitForWindowActive(window.get()));
    QTest::keyClick(&viewer, Qt::Key_F5);
    settle();
    EXPECT_EQ(contacts(), "Ann Miller;Owner");
    EXPECT_EQ(table("pgStatus", 2), "HTTP;OK|Host ping;OK|DNS lookup;OK|Download time;OK");
}

TEST(ServiceControls, KnowAnUmlautDomainAsPeopleWriteIt)
{
    TServiceControls controls("http://xn--mller-kva.test/");
    // No window listens here, so the callback gets an empty body before the field is edited.
    controls.OnEdited = [] {};
    EXPECT_EQ(controls.findChild<QAbstractButton *>("lbProjectURL")->text(), "http://müller.test/");
    auto *page = controls.findChild<QLineEdit *>("edPage");
    // Both spellings name the same host, xn--mller-kva being the ASCII form of müller, so either
    // must be cut off and leave the page alone.
    for (const QString address : {"http://müller.test/Tee.html", "http://xn--mller-kva.test/Tee.html"}) {
        page->setText(address);
        Q_EMIT page->editingFinished();
        EXPECT_EQ(page->text(), "Tee.html");
    }
}

TEST_F(MonitoringWindow, AppliesServices)
{
    open(site);
    EXPECT_FALSE(the("acApplyServices").isEnabled());
    click("acHighlight");
    EXPECT_EQ(the("cbSMTP").property("style"), "highlight_orange");
    EXPECT_EQ(the("cbPOP3").property("style"), "text");
    // The DNS box is ticked at first and goes off, the others go on. Once applied, that takes key
    // 2 away from 0 to 3 and adds 4, 8 and 16.
    for (const char *box : {"cbDNS", "cbWeb", "cbAdditionalPort", "cbFTP", "cbUSERPORT2"})
        click(box);
    auto &page = the<QLineEdit>("edPage");
    // A leading slash, a space at the end and the site's whole address must all come down to the
    // same page name.
    for (const QString &typed : {QString("/shop.html"), QString("shop.html "), site->GetUrl() + "shop.html"}) {
        page.setText(typed);
        Q_EMIT page.editingFinished();
        EXPECT_EQ(page.text(), "shop.html") << typed.toStdString();
    }
    page.setText("https://new-shop.example/shop.html"); // to which the site has moved
    click("acApplyServices");
    // A page on another host stops the whole change, so the service still has its first set.
    EXPECT_EQ(atService().services.keys(), (QList{0, 1, 2, 3}));
    page.setText("shop.html");
    the<QLineEdit>("edKeyOn").setText("Grüner Tee "); // as copied
    // Line breaks and commas both part the phrases, and empty ones are dropped: this becomes "Not
    // found, Database error, Closed".
    the<QLineEdit>("edKeyOff").setText("Not found\nDatabase error,\nClosed,,\n");
    shoot(*window, "setup");
    // Ports run from 1 to 65535. Anything else puts the field back to 8080 and sends nothing, as
    // the unchanged keys after the loop show.
    for (const char *port : {"0", "65536", "x"}) {
        the<QLineEdit>("edUSERPORT2").setText(port);
        click("acApplyServices");
        EXPECT_EQ(the<QLineEdit>("edUSERPORT2").text(), "8080");
    }
    EXPECT_EQ(atService().services.keys(), (QList{0, 1, 2, 3}));
    the<QLineEdit>("edUSERPORT2").setText("65535");
    // Applying disables this button, and Qt then moves the focus on from a disabled control. It
    // has to land on the page itself, as a control further down would make the page scroll.
    the("acApplyServices").setFocus();
    click("acApplyServices");
    EXPECT_EQ(window->focusWidget(), &the<QWidget>("pgSettings")) << "in a low window it scrolled to the contacts";
    EXPECT_EQ(atService().services.keys(), (QList{0, 1, 3, 4, 8, 16}));
    EXPECT_EQ(atService().services[16]["cs_port"], "65535");
    // The parameter is Base64 text of three lines: the page, the phrase that must be there, and
    // those that must not.
    EXPECT_EQ(QByteArray::fromBase64(atService().services[4]["cs_param"].toLatin1()), "shop.html\nGrüner Tee\nNot found, Database error, Closed");
    EXPECT_FALSE(the("acApplyServices").isEnabled());
    EXPECT_EQ(menu().size(), 8) << "none for the DNS";
    turnTo(Status);
    click("acGetCurrentStatus");
    EXPECT_THAT(table("pgStatus", 2), HasSubstr("FTP;Down"));
    shoot(*window, "status");
    turnTo(Settings);

    // The first two boxes go off without a question. Only the third click brings the warning,
    // after which the box is still ticked.
    click("cbHTTP");
    click("cbHostPing");
    answer("Monitoring service warning", QDialogButtonBox::Ok);
    click("cbDownload");
    EXPECT_TRUE(the("cbDownload").isChecked()) << "the weekly report needs one";
    click("acCancelServices");
    EXPECT_TRUE(the("cbHTTP").isChecked());

    // With this flag on its items the service counts as busy with the change: the window shows a
    // notice and locks the boxes and the button for new contacts.
    monitoring->flag = "4";
    // Unticking this one box takes both 8 and 16 away.
    click("cbAdditionalPort");
    click("acApplyServices");
    EXPECT_EQ(atService().services.keys(), (QList{0, 1, 3, 4}));
    EXPECT_TRUE(the<QWidget>("lbServiceInfo").isVisible() && !the("cbHTTP").isEnabled() && !the("acNewContact").isEnabled());
    window->resize(800, 550);
    shoot(*window, "applying");
    // Clearing the flags at the service isn't enough; the window unlocks when it fetches the
    // services again.
    for (OnlineElement &item : atService().services)
        item.values["cs_flag"] = "0";
    click("acGetServices");
    EXPECT_TRUE(the("cbHTTP").isEnabled() && !the<QWidget>("lbServiceInfo").isVisible());
}

TEST_F(MonitoringWindow, KeepsEditsUntilTheServiceHasThem)
{
    open(site);
    click("cbPOP3");
    // The service turns the new contact down, so Bob exists only in the window, next to the ticked
    // box that hasn't been sent either.
    service.next("mntControl", {.status = 5, .message = "Later"});
    addContact("Bob");
    EXPECT_TRUE(the<QWidget>("lbUnsent").isVisible());

    atService().labels.first().values["cl_Name"] = "Ann Other";
    // A changed checksum in an answer starts a synchronisation. It must bring in Ann's new name
    // without losing Bob or the box, so the service's data and the unsent edits are merged.
    manager->CheckAnswer({"s_mntControl_crc=1"});
    ASSERT_TRUE(soon([&] { return contacts() == "Ann Other;Owner|Bob Smith;Bob"; }));
    EXPECT_TRUE(the("cbPOP3").isChecked());
    // Closing and saving each ask their own question, hence an answer laid down before each call.
    // Only Yes lets them go on.
    for (const auto button : {QDialogButtonBox::No, QDialogButtonBox::Yes}) {
        answer("Confirm", button);
        EXPECT_EQ(window->CloseQuery(), button == QDialogButtonBox::Yes);
        answer("Confirm", button);
        EXPECT_EQ(window->SaveQuery([] { return true; }), button == QDialogButtonBox::Yes) << "before a log-out";
    }
    struct LoggingOut : Object<core::IHost>
    {
        bool sessionEnds() override { return true; }
    };
    core::Core()->Register("host", query<IInterface>(std::make_shared<LoggingOut>()));
    EXPECT_TRUE(window->CloseQuery()) << "a question would keep the other tools from saving";
    // The host is registered for the whole program, so it is taken out again before the other
    // steps and cases.
    core::Core()->Register("host", {});

    service.next("mntControl", {.status = 5, .delay = 100ms});
    // Clicked directly, so that closing is tried while the request runs. It is refused then, and
    // the window must still be there after the request has failed.
    the("acApplyServices").click();
    EXPECT_FALSE(window->CloseQuery());
    settle();
    QCoreApplication::processEvents();
    EXPECT_TRUE(window->isVisible());
    click("acApplyServices");
    EXPECT_TRUE(atService().services.contains(14));
    // Two contacts, not three: the failed attempts left no copy of Bob at the service.
    EXPECT_EQ(atService().labels.size(), 2);
    EXPECT_EQ(contacts(), "Ann Other;Owner|Bob Smith;Bob");
    EXPECT_FALSE(the<QWidget>("lbUnsent").isVisible() || the("acApplyServices").isEnabled());
}

TEST_F(MonitoringWindow, MakesAContactOnceThoughTheAnswerWasLost)
{
    open(site);
    // The service carries out the request, but its answer fails the check, so the window has to
    // treat the contact as unsent. Applying again then repeats a request that has already worked,
    // and must not make a second Bob.
    service.next("mntControl", {.wrongChecksums = true});
    addContact("Bob");
    click("acApplyServices");
    EXPECT_EQ(atService().labels.size(), 2);
    EXPECT_EQ(contacts(), "Ann Miller;Owner|Bob Smith;Bob");
    EXPECT_FALSE(the<QWidget>("lbUnsent").isVisible());
}

TEST_F(MonitoringWindow, StopsWaitingForASilentService)
{
    open(site);
    click("cbPOP3");
    service.next("mntControl", {.status = 5, .delay = 600s});
    // The answer takes ten minutes, far beyond the wait in settle(), so only the cancel button can
    // end this. The edit must survive it and be ready to send again.
    the("acApplyServices").click();
    auto *cancel = the<QWidget>("SplashForm").findChild<QPushButton *>();
    ASSERT_TRUE(cancel->isEnabled());
    cancel->click();
    settle();
    EXPECT_TRUE(the("cbPOP3").isChecked() && the("acApplyServices").isEnabled());
}

TEST_F(MonitoringWindow, EditsContacts)
{
    open(site);
    EXPECT_FALSE(the("acDeleteContact").isEnabled()) << "the primary one";
    inDialog("Contact preferences", [](QDialog &dialog) {
        // The fields are still empty, so OK must not close the dialog.
        press(dialog, QDialogButtonBox::Ok);
        ASSERT_TRUE(dialog.isVisible());
        fillIn(dialog, "Bob");
        QTest::keyClick(&control<QLineEdit>(dialog, "edLabel"), Qt::Key_End);
        shoot(dialog, "contact");
        control<QTabWidget>(dialog, "pcTemplates").setCurrentIndex(3);
        EXPECT_EQ(cells(control<TTree>(dialog, "KeywordsTree"), 1), "NAME|DOMAIN");
        // REPORTS doesn't pass for the keyword REPORT, so OK brings an error and the dialog stays
        // open. Restoring the default asks first: No keeps the text, Yes replaces it with the one
        // that has REPORT on a line of its own.
        control<QPlainTextEdit>(dialog, "edBody4").setPlainText("REPORTS");
        answer("Error", QDialogButtonBox::Ok);
        press(dialog, QDialogButtonBox::Ok);
        for (const auto wish : {QDialogButtonBox::No, QDialogButtonBox::Yes}) {
            answer("Confirmation", wish);
            control<QPushButton>(dialog, "btnRestoreDefault").click();
            EXPECT_EQ(control<QPlainTextEdit>(dialog, "edBody4").toPlainText() == "REPORTS", wish == QDialogButtonBox::No);
        }
        control<QPlainTextEdit>(dialog, "edBody0").setPlainText("\n<b>NAME</b> &amp; Söhne <NAME> <ann@host.example>\n1 < 2");
        control<QPushButton>(dialog, "btnApllyAll").click();
        press(dialog, QDialogButtonBox::Ok);
    });
    click("acNewContact");
    ASSERT_EQ(atService().labels.size(), 2);
    // The button for all contacts was pressed, so the first contact must have the same texts as
    // the new one. Body 0 arrives as child 1 and body 4 as child 5.
    for (const OnlineElement &label : std::as_const(atService().labels)) {
        EXPECT_EQ(QByteArray::fromBase64(label.children[1]["ct_Text"].toLatin1()), "\r\nNAME & Söhne NAME <ann@host.example>\r\n1 < 2");
        EXPECT_EQ(QByteArray::fromBase64(label.children[5]["ct_Text"].toLatin1()), "\r\nREPORT\r\n");
    }

    inDialog("Sorvane Monitoring", [](QDialog &dialog) {
        // The new contact is the focused one, so the question names Bob alone, and the alert goes
        // only to the last label's key.
        EXPECT_THAT(static_cast<QMessageBox &>(dialog).text().toStdString(), testing::AllOf(HasSubstr("bob@"), Not(HasSubstr("ann@"))));
        press(dialog, QDialogButtonBox::Yes);
    });
    click("acSimulateFailure");
    EXPECT_EQ(monitoring->alerted, QList{atService().labels.lastKey()});

    focusContact(0);
    inDialog("Enter contact name", [](QDialog &dialog) {
        static_cast<QInputDialog &>(dialog).setTextValue(" Night ");
        // The name is followed by a second dialog, so its answer must be laid down before this one
        // is accepted. The spaces around the name are trimmed.
        answer("Contact preferences", QDialogButtonBox::Ok);
        dialog.accept();
    });
    click("acSaveContactAs");
    EXPECT_EQ(atService().labels.last()["cl_Label"], "Night");
    answer("Confirm", QDialogButtonBox::Yes);
    click("acDeleteContact");
    EXPECT_EQ(contacts(), "Ann Miller;Owner|Bob Smith;Bob");
    EXPECT_EQ(the<TTree>("ContactsTree").currentIndex().row(), 1) << "a further click must not delete the first one";

    // While the dialog is open, the service loses its services and the first contact's texts, and
    // a synchronisation is forced and waited for. OK then meets data loaded after the dialog was
    // opened, and the new name must still go to Bob.
    inDialog("Contact preferences", [this](QDialog &dialog) {
        atService().services.clear();
        atService().labels.first().children.clear();
        manager->CheckAnswer({"s_mntControl_crc=1"});
        soon([this] { return !manager->IsSyncActive(); });
        control<QLineEdit>(dialog, "edName").setText("Robert");
        press(dialog, QDialogButtonBox::Ok);
    });
    click("acEditContact");
    EXPECT_EQ(contacts(), "Ann Miller;Owner|Robert;Bob") << "a synchronisation has come between";

    inDialog("Contact preferences", [](QDialog &dialog) {
        // The service has no services left by now, so saving a contact brings the warning. Yes
        // restores the default set, 0 to 3, and leaves nothing to apply.
        answer("Monitoring service warning", QDialogButtonBox::Yes);
        press(dialog, QDialogButtonBox::Ok);
    });
    click("acEditContact");
    EXPECT_EQ(atService().services.keys(), (QList{0, 1, 2, 3}));
    EXPECT_FALSE(the("acApplyServices").isEnabled());
}

TEST_F(MonitoringWindow, ShowsEveryReport)
{
    openReports();
    showPeriod(zqSTDateFrame::tdMonth, lastMonth);
    ASSERT_EQ(menu().size(), 9);
    // Runs from the last report to the first, so the table of report 0 is on show for the step
    // into a single day below.
    for (int report = 8; report >= 0; --report) {
        choose(report);
        settle();
        const QString id = reports->asked.last()["report"];
        ASSERT_TRUE(page("pgReports").HasReport()) << control<zqHtmlPreview::HtmlView>(page("pgReports"), "viewError").html().toStdString();
        EXPECT_THAT(table("pgReports"), Not(testing::ContainsRegex("NaN|undefined|Not monitored"))) << id.toStdString();
        EXPECT_THAT(exported(page("pgReports").GetReport(), id), HasSubstr(lastMonth.toString("MMM yyyy").toStdString()));
        shoot(*window, id);
    }
    EXPECT_EQ(reports->asked.size(), 9);
    // The period ends with the last second of the month: for 1 February, a month on and a day back
    // gives 28 February, 23:59:59, or the 29th in a leap year.
    EXPECT_EQ(reports->asked[0]["date_to"], lastMonth.addMonths(1).addDays(-1).toString(Qt::ISODate) + " 23:59:59");
    EXPECT_THAT(the<QLabel>("lbStatusText").text().toStdString(), HasSubstr("does not need any update"));

    // Row 2 is the third day of the month, and following it asks for that day alone. The button in
    // the history then leads back to the month.
    follow("pgReports", 2);
    EXPECT_EQ(reports->asked.last()["date_from"], lastMonth.addDays(2).toString(Qt::ISODate) + " 00:00:00");
    EXPECT_EQ(reports->asked.last()["period"], "day");
    shoot(*window, "day");
    the<QWidget>("pgReports").findChild<QWidget *>("pnHistory")->findChild<QToolButton *>()->click();
    ASSERT_TRUE(soon([&] { return the<Tfrm_MonDate>("Calendar").GetTypePeriod() == zqSTDateFrame::tdMonth; }));

    choose(6);
    open(site);
    EXPECT_EQ(the<QGroupBox>("gbReports").title(), "Downtime");
    EXPECT_TRUE(the<QWidget>("pgReports").isVisible() && page("pgReports").HasReport());
    // Nine months and one day make ten requests. Going back, choosing report 6 again and reopening
    // the window add just one more between them.
    EXPECT_EQ(reports->asked.size(), 11) << "a finished period is asked for once";
    follow("pgStatus", 1);
    EXPECT_EQ(the<QGroupBox>("gbReports").title(), "Host Ping");
    EXPECT_THAT(the<QLabel>("lbStatusText").text().toStdString(), HasSubstr("press F5"));
    showPeriod(zqSTDateFrame::tdDay, today.addDays(-1));
    settle();
    EXPECT_THAT(the<QLabel>("lbStatusText").text().toStdString(), HasSubstr("press F5")) << "the service may still count yesterday's last hours";
}

TEST_F(MonitoringWindow, TheStatusIsOfNow)
{
    open(site);
    turnTo(Status);
    const auto asked = reports->asked.size();
    turnTo(Reports);
    // Makes the status on the hidden page an hour old, so that turning to it has to ask again. The
    // port is closed in between, as otherwise an old table couldn't be told from a new one.
    static_cast<TStatusPage &>(page("pgStatus")).Frame().GetReportInfo()->Params->SetValue("report::created_date", QDateTime::currentDateTime().addSecs(-3600));
    monitoring->openPorts.removeOne("80");
    turnTo(Status);
    settle();
    EXPECT_EQ(reports->asked.size(), asked + 1);
    EXPECT_THAT(table("pgStatus"), HasSubstr("HTTP;Down"));
}

TEST_F(MonitoringWindow, WorksOutUptime)
{
    reports->data["mup"] = [](const auto &) {
        // A day without figures reads "Not monitored" if it is past, but stays empty if it is yet
        // to come, hence the row in the year 9000. In the last row 6048 of 86,400 seconds were
        // down, which leaves 80,352, or 22 h 19 min 12 s.
        return "<data><table ref_id='main'><row date='2026-03-02 00:00:00' down='1' total='86400'/><row date='2026-03-03 00:00:00' down='' total=''/>"
               "<row date='9000-03-03 00:00:00' down='' total=''/><row date='2026-03-04 00:00:00' down='6048' total='86400'/></table></data>";
    };
    openReports();
    choose(8);
    settle();
    EXPECT_EQ(table("pgReports"), "00:00;23 h 59 min 59 sec;24 h|00:00;Not monitored;|00:00;;|00:00;22 h 19 min 12 sec;24 h");
    control<QWidget>(page("pgReports"), "RatioToolbar").findChild<QRadioButton *>()->click();
    // One second down in a day is 99.9988 percent up. Rounded it would read 100.00 and hide the
    // failure, so it is cut to 99.99. The last row is exactly 93.
    EXPECT_TRUE(soon([&] { return table("pgReports") == "00:00;99.99;24 h|00:00;Not monitored;|00:00;;|00:00;93.00;24 h"; })) << table("pgReports");
}

TEST_F(MonitoringWindow, KeptReportsTellNothingOfWhatCameLater)
{
    const auto row = [](QDate date) { return "<row date='" + date.toString(Qt::ISODate).toUtf8() + " 00:00:00' down='' total=''/>"; };
    reports->data["mup"] = [=](const auto &) { return "<data><table ref_id='main'>" + row(today.addDays(-9)) + row(today.addDays(-3)) + "</table></data>"; };
    reports->data["malert"] = [](const auto &) { return QByteArray("<data><table ref_id='main'/></data>"); };
    openReports();
    showPeriod(zqSTDateFrame::tdYear, today);
    for (const int report : {7, 8}) {
        choose(report);
        settle();
    }
    // The dot in the middle matches the bar between the rows, which in a pattern would mean "or".
    EXPECT_THAT(table("pgReports"), testing::MatchesRegex("[^;]*;Not monitored;.[^;]*;Not monitored;"));
    platform::Database kept = platform::openDatabase("xmlStorage");
    // Makes the kept reports five days old. The empty day nine days ago was past when they were
    // made, but the one three days ago lay ahead, so they can't say that it wasn't monitored.
    platform::execute(kept, "UPDATE BLOCKS SET CREATED = DATEADD(-5 DAY TO CREATED)");

    reports->asked.clear();
    // The answer fails its check, so the window falls back on the kept report and says up to which
    // day it goes.
    service.next("mntView", {.wrongChecksums = true});
    choose(7);
    settle();
    EXPECT_THAT(table("pgReports"), HasSubstr("up to " + QLocale::c().toString(today.addDays(-5), "d MMM yyyy").toStdString()));
    service.next("mntView", {.wrongChecksums = true});
    choose(8);
    settle();
    // The later day is now blank. After the next two answers, which are good, it reads "Not
    // monitored" again.
    EXPECT_THAT(table("pgReports"), testing::MatchesRegex("[^;]*;Not monitored;.[^;]*;;"));
    choose(7);
    settle();
    choose(8);
    settle();
    EXPECT_THAT(table("pgReports"), testing::MatchesRegex("[^;]*;Not monitored;.[^;]*;Not monitored;"));
    // Two failed requests and two good ones: an old report of a period that isn't over is asked
    // for anew each time.
    EXPECT_EQ(reports->asked.size(), 4);
}

TEST_F(MonitoringWindow, AsksOnlyForTheReportAtWhichTheUserStays)
{
    openReports();
    choose(1);
    // Cancelled before any events are handled, so the first choice never becomes a request. The
    // single one counted below is that for report 5, the last of the three.
    the("acCancelRequest").click();
    EXPECT_THAT(control<zqHtmlPreview::HtmlView>(page("pgReports"), "viewError").html().toStdString(), HasSubstr("Aborted by user"));
    for (const int report : {2, 3, 5})
        choose(report);
    settle();
    ASSERT_EQ(reports->asked.size(), 1);
    EXPECT_EQ(reports->asked[0]["report"], "mwarn");

    service.next("mntView", {.wrongChecksums = true});
    click("acRefreshReport");
    EXPECT_FALSE(page("pgReports").HasReport());
    const auto layout = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    layout->SetValue("report::id", "mwarn");
    layout->SetValue("date::from", today.startOfDay());
    turnTo(Settings);
    // The failed refresh had emptied the page. The check follows without a wait, so the layout
    // must bring the report up at once and turn from the settings to the reports.
    window->ApplyLayout(layout);
    EXPECT_TRUE(the<QWidget>("pgReports").isVisible() && page("pgReports").HasReport());
    layout->SetValue("date::from", lastMonth.startOfDay());
    window->ApplyLayout(layout);
    settle();
    EXPECT_TRUE(page("pgReports").HasReport()) << "the dashboard has it, but this window hasn't shown it yet";
}

TEST_F(MonitoringWindow, MeasuresFromThreePlaces)
{
    web.serve("/", [](const WebRequest &) { return WebAnswer{.body = QByteArray(20480, 'x'), .pause = 15ms, .piece = 4096}; });
    open(site);
    turnTo(Speed);
    click("acSpeedTest");
    // A minus at the start marks a failure, and the rest is its text, shown as it came, tags
    // included. These figures replace those of the first run, which gave 184,320 for the USA: that
    // stays the peak, while 93,000 becomes both the lowest and the current speed.
    monitoring->speeds = {{"0", "93000"}, {"1", "-Host <b>not</b> found"}};
    click("acSpeedTest");
    EXPECT_EQ(the<QWidget>("SpeedUSA").accessibleDescription(), "Max speed 184320 bytes/sec, Min speed 93000 bytes/sec, Current speed 93000 bytes/sec");
    EXPECT_EQ(the<QLabel>("lbErrorUK").text(), "Host <b>not</b> found");
    // This figure isn't among those of the second run, so the report must have kept it from the
    // first.
    EXPECT_THAT(exported(page("pgSpeedTest").GetReport(), "speeds"), HasSubstr(QLocale().toString(402115).toStdString()));
    shoot(*window, "speed");

    click("cbUSA");
    click("cbLocal");
    // The choice of places must outlast the window. After reopening, the web server sees no third
    // request, and the service is asked for one place only. With that one off too, there is
    // nothing left to measure.
    open(site);
    click("acSpeedTest");
    EXPECT_EQ(web.requests().size(), 2);
    EXPECT_EQ(lastRequest().child("mnSpeed").children.size(), 1u);
    click("cbUK");
    EXPECT_FALSE(the("acSpeedTest").isEnabled());
}

TEST_F(MonitoringWindow, FollowsTheProjectsActivation)
{
    const auto project = projectAt(web.url(), false);
    // The project isn't monitored, so opening its window must send nothing to the service.
    open(project);
    EXPECT_EQ(service.commands(), "");
    platform::Database projects(core::Storage()->File());
    platform::execute(projects, "UPDATE SITES SET MONITOR = 1 WHERE ID_SITE = :ID", {{"ID", project->GetId()}});
    // The row was changed directly in the database, so the window learns of it only through this
    // event, and must then show all four tabs without being reopened.
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    EXPECT_TRUE(soon([&] { return the<QTabWidget>("PageControl").count() == 4; }));
}

TEST_F(MonitoringWindow, ItsReportsDrawForTheDashboard)
{
    const auto engine = core::manager<jxReport::IreportManager>("jxReport");
    for (const char *id : {"mstat1", "mstat5", "mwarn", "mdown", "mup"}) {
        const auto report = engine->CreateReport(id);
        report->GetData()->Params()->SetValue("project::localid", site->GetId());
        report->GetData()->Params()->SetValue("period::origin", 1);
        // The project and the period have to be set before the data is filled in, and the data
        // before the chart is drawn. No window takes part.
        engine->DataSource<jxReportOnline::IreportDataSourceOnline>()->Fill(report->GetData());
        XSvxPack::TXSvxChart chart;
        const auto renderer = report->Renderer<jxReportTree::IreportRendererChart>();
        renderer->SetChart(chart);
        renderer->Render();
        // The second letter tells the kinds apart: mstat1 and mstat5 draw two series, the other
        // three reports one.
        EXPECT_EQ(chart.Chart().SeriesCount(), id[1] == 's' ? 2 : 1) << id;
        EXPECT_EQ(chart.Chart().Series(0).points.size(), 7) << id;
    }
}

/*
 * Goes through the window's features as a user would, with the real database, the real browser and
 * the local provider. open() closes the window and makes a new one, so whatever a test finds after
 * it has been stored and read again. Dialogs hold up the click that opens them, so a test first
 * says with inDialog() or answer() what shall happen in the next one and only then clicks.
 */
#include "Pickframe/Pickframe.h"
#include "Provider.h"
#include "modal.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include "shoot.h"
#include "zqHtmlPreview/HtmlView.h"
#include <QCheckBox>
#include <QComboBox>
#include <QDirIterator>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QPlainTextEdit>

using namespace Adcampaigns;
using zqStSkinTree::TNode;

namespace {

class Campaigns : public testing::Test
{
protected:
    void open()
    {
        // Closing may be refused, for instance when a note can't be saved, and replacing the
        // window regardless would hide that.
        if (window) {
            EXPECT_TRUE(window->close());
        }
        window.emplace();
    }
    void openWithAccounts()
    {
        provider.addAccounts();
        open();
    }
    template<class Control = QAbstractButton>
    Control &the(const char *name) { return control<Control>(*window, name); }
    QString infoPage() { return the<zqHtmlPreview::HtmlView>("InfoPage").html(); }
    // Accounts stand in brackets, bold ones with a star.
    QString rows(const TNode *parent = nullptr)
    {
        QStringList texts;
        // Begins at the root and calls itself for the children. With only anna logged in, the
        // result is "Google Ads(anna*|boris)".
        for (const TNode *row : (parent ? parent : window->tree().Root())->shown()) {
            const zqStSkinTree::TCell cell = window->tree().Items().cell(*row, 0);
            texts += cell.text + (cell.style == u"bold" ? "*" : "") + (row->children().empty() ? QString() : u'(' + rows(row) + u')');
        }
        return texts.join(u'|');
    }
    void choose(const QStringList &ids)
    {
        inDialog("SE List Manager", [&](QDialog &dialog) {
            static_cast<Pickframe::IPickframe &>(control(dialog, "pnMain")).SetChecked(ids);
            shoot(dialog, "engines" + QString::number(ids.size()));
            press(dialog, QDialogButtonBox::Ok);
        });
        the("btnSEManager").click();
    }
    // The dialog stays open when its input is refused, so this can be called several times for the
    // same one.
    static void type(QDialog &dialog, const QString &name, const QString &password)
    {
        control<QLineEdit>(dialog, "edAccountName").setText(name);
        control<QLineEdit>(dialog, "edLogin").setText("anna "); // as copied
        control<QLineEdit>(dialog, "edPassword").setText(password);
        shoot(dialog, "dataset");
        press(dialog, QDialogButtonBox::Ok);
    }
    // That nothing is filled shows only after some rounds of the form watch.
    QString fieldsAfterWatching()
    {
        QTest::qWait(600);
        // All values are joined, so an empty result means that not one field was filled.
        return window->script("[...document.querySelectorAll('input')].map(field => field.value).join('')");
    }

    // Stands before the window, so that the window is destroyed first, while its server and
    // database are still there.
    Provider provider;
    std::optional<PpcWindow> window;
};

TEST_F(Campaigns, EnginesAreChosenAndKeepTheirAccounts)
{
    // Nothing is chosen yet, so there is no tree row to focus and no place for notes.
    open();
    EXPECT_EQ(the<QLabel>("lbZone").text(), "Start page");
    EXPECT_FALSE(the<QWidget>("gbNotes").isVisible());
    shoot(*window, "start");

    openWithAccounts();
    window->focus("boris");
    // The ids are given out of order on purpose. The four preferred engines must come first by
    // rank, which isn't alphabetical, and then Baidu, Naver and Seznam by name.
    choose({"-102", "-24", "-21", "-101", "0", "-23", "-22"});
    const QString all = "Google Ads(anna|boris)|Microsoft Advertising|Amazon Ads|Yandex Direct|Baidu Marketing|Naver Search Ads|Seznam Sklik";
    EXPECT_EQ(rows(), all);
    // The tree was built anew, but the focus is still on the same account.
    EXPECT_TRUE(infoPage().contains("boris"));
    shoot(*window, "account");
    open();
    EXPECT_EQ(rows(), all);
    shoot(*window, "engine");

    choose({});
    EXPECT_EQ(the<QLabel>("lbZone").text(), "Start page");
    choose({"0"});
    // The accounts outlived the time in which their engine wasn't chosen.
    EXPECT_EQ(rows(), "Google Ads(anna|boris)");
    // Looking at info pages alone must not start a browser.
    EXPECT_FALSE(window->findChild<TConsole *>());
}

TEST_F(Campaigns, AccountsAreAddedEditedAndDeleted)
{
    openWithAccounts();
    // One dialog takes all three attempts: the first two leave it open, the third closes it.
    inDialog("Google Ads", [](QDialog &dialog) {
        type(dialog, "Tea", "");
        EXPECT_TRUE(dialog.isVisible()) << "no password";
        type(dialog, "boris", "x");
        EXPECT_TRUE(dialog.isVisible()) << "the name is taken";
        type(dialog, "c <b>%SE_NAME%", "first");
    });
    the("go").click();
    // The name has to arrive as text, with its tag escaped and the placeholder in it left
    // unfilled.
    EXPECT_TRUE(infoPage().contains("c &lt;b&gt;%SE_NAME%"));
    // Stands for the last log-in, which a new account doesn't have.
    EXPECT_TRUE(infoPage().contains("n/a"));

    inDialog("Google Ads", [](QDialog &dialog) {
        // The stored password is decoded for the dialog again.
        EXPECT_EQ(control<QLineEdit>(dialog, "edPassword").text(), "first");
        type(dialog, "alma", "second");
    });
    the("btnEdit").click();
    // The new name has moved the account to the front, as rows are sorted by name.
    EXPECT_EQ(rows(), "Google Ads(alma|anna|boris)");

    window->focus("anna");
    the<QPlainTextEdit>("memNotes").setPlainText("goes with it");
    answer("Confirm", QDialogButtonBox::Ok);
    the("btnDelete").click();
    EXPECT_EQ(rows(), "Google Ads(alma|boris)");
    // The focus has passed to the engine; an account would show "Account Dataset".
    EXPECT_EQ(the<QLabel>("lbZone").text(), "Info page");
    open();
    EXPECT_EQ(rows(), "Google Ads(alma|boris)");
    platform::Transaction reading(provider.database);
    // Neither the deletion nor the closing of the window after it may leave the account's note
    // behind.
    EXPECT_FALSE(platform::Query(reading, "SELECT ID FROM NOTES").next());
}

TEST_F(Campaigns, NotesAreKeptAlsoWhenSavingFailsAtFirst)
{
    openWithAccounts();
    // Nothing was focused by the test, so this is the note of the engine, as the check after the
    // next opening shows.
    the<QPlainTextEdit>("memNotes").setPlainText("Бюджет");
    window->focus("anna");
    EXPECT_EQ(the<QPlainTextEdit>("memNotes").toPlainText(), "");

    open();
    window->focus("anna");
    the<QPlainTextEdit>("memNotes").setPlainText("refused");
    // From here on each new note fails in the database. SET TERM changes the end mark, so that the
    // semicolon within the trigger's body doesn't cut the statement.
    provider.database.executeScript("CREATE EXCEPTION FULL_DISK 'The disk is full'; SET TERM ^ ; CREATE TRIGGER REFUSE FOR NOTES BEFORE INSERT AS "
                                    "BEGIN EXCEPTION FULL_DISK; END^");
    // Leaving an account saves its note. The failure is shown in the window, and the text stays
    // marked as changed.
    window->focus("boris");
    EXPECT_TRUE(the<QWidget>("stFailure").isVisible());
    // Closing tries to save once more and asks whether to go on without it; after "No" the window
    // stays.
    answer("Confirm", QDialogButtonBox::No);
    EXPECT_FALSE(window->close());
    provider.database.executeScript("ALTER TRIGGER REFUSE INACTIVE;");

    // The trigger is off now, so this closing saves the note that was refused before.
    open();
    EXPECT_EQ(the<QPlainTextEdit>("memNotes").toPlainText(), "Бюджет");
    window->focus("anna");
    EXPECT_EQ(the<QPlainTextEdit>("memNotes").toPlainText(), "refused");

    // Pending events are handled first, so that the height is that of the finished layout.
    const int height = (QCoreApplication::processEvents(), the<QWidget>("gbNotes").height());
    the("cbShowHideNotes").click();
    shoot(*window, "rolled");
    // The new height doesn't come at once, so it is waited for.
    EXPECT_TRUE(QTest::qWaitFor([&] { return the<QWidget>("gbNotes").height() < 40; }));
    the("cbShowHideNotes").click();
    EXPECT_TRUE(QTest::qWaitFor([&] { return the<QWidget>("gbNotes").height() == height; }));
}

TEST_F(Campaigns, NotesStayShortEnoughToBeShown)
{
    openWithAccounts();
    window->focus("anna");
    auto &notes = the<QPlainTextEdit>("memNotes");
    notes.insertPlainText("Budget " + QString(60'000, u'x'));
    // "Budget " has 7 characters, so 60,007 come in and 49,993 of the x stay.
    EXPECT_EQ(notes.toPlainText().size(), 50'000);
    window->focus("boris");
    EXPECT_EQ(notes.toPlainText(), "");
    window->focus("anna");
    notes.moveCursor(QTextCursor::End);
    // The note is full, so the new character is the one that goes and the text before it stays
    // whole.
    notes.insertPlainText("y");
    EXPECT_EQ(notes.toPlainText(), "Budget " + QString(49'993, u'x')) << "only what is too much goes";
}

TEST_F(Campaigns, TwoAccountsAreLoggedInAtOnceEachAsItself)
{
    openWithAccounts();
    ASSERT_TRUE(window->logIn("anna"));
    ASSERT_TRUE(window->logIn("boris"));
    // After a log-in the form watch must not fill the password into fields of the provider's own
    // pages.
    EXPECT_EQ(fieldsAfterWatching(), "") << "the console's own password field";
    EXPECT_EQ(rows(), "Google Ads(anna*|boris*)");
    // An account that is logged in can't be deleted.
    EXPECT_FALSE(window->action("acDeleteAccount").isEnabled());
    shoot(*window, "console");

    window->focus("anna");
    window->browser()->load(provider.door.url("/help"));
    ASSERT_TRUE(window->shows("Help"));
    window->browser()->History->GoBack();
    EXPECT_TRUE(window->shows("Campaigns of anna"));
    // The answer to this post is a page that can't be loaded again without sending the form again.
    window->script("document.forms[0].Headline.value = 'Best teas'; document.forms[0].submit()");
    ASSERT_TRUE(window->shows("Refused"));
    provider.server.forgetRequests();
    // Reloading has to ask first, and after "No" not a single request may reach the server.
    answer("Confirmation", QDialogButtonBox::No);
    window->browser()->action(TConsole::Reload)->trigger();
    QTest::qWait(200);
    EXPECT_TRUE(provider.server.requests().isEmpty()) << "the advertisement would be there twice";
    window->script("document.onclick = () => location = '/help'; document.onclick()");
    ASSERT_TRUE(window->shows("Help"));
    window->browser()->History->GoBack();
    ASSERT_TRUE(window->shows("Refused"));
    // Two steps back from the help page lead to the console, where the headline typed before must
    // still stand.
    window->browser()->History->GoBack();
    EXPECT_TRUE(window->comesTrue("document.forms[0]?.Headline.value === 'Best teas'"));

    the("btnLogOut").click();
    EXPECT_EQ(rows(), "Google Ads(anna|boris*)");
    // The log-in has stamped the account, so its last log-in is no longer "n/a".
    EXPECT_FALSE(infoPage().contains("n/a"));
    the("login").click();
    ASSERT_TRUE(window->shows("Log in"));
    // The cookie isn't HttpOnly, so the script would see it if logging out had left it.
    EXPECT_EQ(window->script("document.cookie"), "");

    // The window goes first, so that the files are searched as it leaves them.
    window.reset();
    int databases = 0;
    for (QDirIterator files(platform::programFolder(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories); files.hasNext();) {
        const QByteArray bytes = platform::readFile(files.next());
        databases += files.fileName() == u"adcampaigns.qdb";
        // Looks for the password's beginning in UTF-8 and in UTF-16, where a zero byte stands
        // between the letters: six letters and five zeros make 11 bytes. "\000" is written out in
        // full because the digit 3 follows.
        EXPECT_FALSE(bytes.contains("s3cret") || bytes.contains(QByteArrayView("s\0003\0c\0r\0e\0t", 11))) << files.filePath().toStdString();
    }
    // Proves that the search has come past the database, without which finding nothing would mean
    // little.
    EXPECT_EQ(databases, 1);
}

TEST_F(Campaigns, OnlyTheLogInsOwnHostGetsThePassword)
{
    provider.addAccounts();
    // The host name is the right one here, so only the missing https is left as a reason not to
    // fill the form.
    const QString plain = provider.server.url("/both").replace("127.0.0.1", "ads.localhost");
    const struct { const char *what; QString login, target; } cases[] = {
        {"another host", provider.door.url("/away"), provider.door.url("/both", "other.localhost")},
        {"a host below it", provider.door.url("/away"), provider.door.url("/both", "x.ads.localhost")},
        {"no https", plain, {}},
    };
    for (const auto &c : cases) {
        provider.setPage(0, c.login);
        // In the last case the log-in is the page itself, so this redirect isn't visited.
        provider.server.set("/away", {.status = 302, .lines = {"Location: " + c.target.toUtf8()}});
        open();
        window->focus("anna");
        the("login").click();
        ASSERT_TRUE(window->shows("Both")) << c.what;
        EXPECT_EQ(fieldsAfterWatching(), "") << c.what;
    }

    // The right host name, but a key that the browser's flag doesn't excuse, so the connection
    // must fail before any page is asked for.
    const SecureDoor impostor(provider.server, SecureDoor::newCertificate());
    provider.server.forgetRequests();
    bool hasEnded = false;
    // Only the end of loading counts, as it isn't expected to succeed.
    QObject::connect(window->browser(), &TConsole::loaded, [&] { hasEnded = true; });
    window->browser()->load(impostor.url("/both"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return hasEnded; }, 30'000));
    for (const WebRequest &request : provider.server.requests())
        EXPECT_EQ(request.path, "/favicon.ico") << "the page before may ask for its picture late";
    // The window is a member and would outlive `hasEnded`, to which the handler above writes.
    window.reset();
}

TEST_F(Campaigns, APasswordOfAnotherMachineIsAskedForAndACodeIsLeftToTheUser)
{
    provider.addAccounts();
    provider.setPage(0, provider.door.url("/both"));
    // Stands for data that unprotect() can't open, so DecodePassword() gives none.
    platform::execute(provider.database, "UPDATE ACCOUNTS SET PASSWORD_DATA = 'AAAA'");
    platform::execute(provider.database, "UPDATE SE_LOGININFO SET NEED_CODE = 1, SECURITY_CODE_FIELD = 'code' WHERE SE_ID = 0");
    open();
    // The window has read the log-in data by now. The row is set back at once because Provider
    // doesn't do so, and later tests would be asked for a code.
    platform::execute(provider.database, "UPDATE SE_LOGININFO SET NEED_CODE = 0 WHERE SE_ID = 0");
    window->focus("anna");
    // Two dialogs are expected in this order: the message, then the account's data with room for a
    // new password.
    answer("Error", QDialogButtonBox::Ok);
    inDialog("Google Ads", [](QDialog &dialog) { type(dialog, "anna", "anew"); });
    the("login").click();
    // The password is filled in, but the focus waits in the empty code field. The stored name
    // "code" matches the page's "Code", as case doesn't count.
    EXPECT_TRUE(window->comesTrue("document.activeElement?.name === 'Code' && document.getElementsByName('Passwd')[0].value === 'anew'"));
}

TEST_F(Campaigns, AnEnginesLastPageIsItsSession)
{
    openWithAccounts();
    EXPECT_FALSE(the("rbLastSession").isEnabled());
    the("rbGoToPage").click();
    the("go").click();
    ASSERT_TRUE(window->shows("Sign up & save"));
    // In a group box's title a single "&" would mark a shortcut, so it has to be doubled.
    EXPECT_EQ(the<QGroupBox>("gbNavigate").title(), "Sign up && save");
    the("btnMaxMin").click();
    EXPECT_FALSE(window->tree().isVisible());
    the("btnMaxMin").click();
    // A change that only the living page knows, by which a reload would show below.
    window->script("document.body.append('half-written')");
    the("btnBackInfoPage").click();
    EXPECT_EQ(the<QLabel>("lbLastSession").text(), "\"Sign up & save\"");

    the("rbLastSession").click();
    the("go").click();
    ASSERT_TRUE(window->comesTrue("document.links.length") && window->shows("Sign up & save"));
    // Opening the last session has brought the same page back instead of loading it anew, so it
    // added no step to the history either.
    EXPECT_TRUE(window->script("document.body.innerText").contains("half-written"));
    EXPECT_FALSE(window->browser()->History->CanGoBack());
    window->script("document.links[0].click()");
    ASSERT_TRUE(window->shows("Help"));
    // The part after "#" alone has 1024 characters, so RecordNavigation() ignores this page and
    // the session stays at the help page.
    window->browser()->load(provider.door.url("/both#" + QString(1024, u'x')));
    ASSERT_TRUE(window->shows("Both"));

    open();
    window->action("acOpenLastSession").trigger();
    EXPECT_TRUE(window->shows("Help"));
}

TEST_F(Campaigns, AnEngineGoesWithAHalfWrittenPageOnlyIfTheUserWants)
{
    // The browser asks before leaving only if the user has done something in the page, hence the
    // title that tells of a click.
    provider.server.set("/signup", {.lines = {Provider::Html}, .body = "<script>onbeforeunload = () => 'typed'; onclick = () => document.title = 'Typed'</script>"});
    openWithAccounts();
    the("rbGoToPage").click();
    the("go").click();
    ASSERT_TRUE(QTest::qWaitFor([&] {
        // Clicks go to the inner widget that takes the browser's input, not to the browser itself.
        if (window->browser())
            QTest::mouseClick(window->browser()->focusProxy()->focusProxy(), Qt::LeftButton, {}, {50, 50});
        QTest::qWait(100); // a page that isn't drawn yet takes no clicks
        return window->browser() && window->browser()->title() == "Typed";
    }, 30'000));
    // "No" keeps the engine chosen with its accounts; "Yes" lets it go together with the page.
    for (const auto wish : {QDialogButtonBox::No, QDialogButtonBox::Yes}) {
        answer("Confirmation", wish);
        choose({});
        EXPECT_EQ(rows(), wish == QDialogButtonBox::No ? "Google Ads(anna|boris)" : "");
    }
}

TEST_F(Campaigns, AScriptErrorWaitsForTheUserWhoIsInAnotherTool)
{
    provider.server.set("/signup", {.lines = {Provider::Html}, .body = "<script>first()</script><script>document.title = 'Went on'</script>"});
    openWithAccounts();
    QMdiArea area;
    QMdiSubWindow *campaigns = area.addSubWindow(&*window), *other = area.addSubWindow(new QWidget);
    // The subwindow would delete the window, which belongs to the fixture. The guard is declared
    // after the area and so runs before the area is destroyed.
    const auto giveBack = qScopeGuard([&] { campaigns->setWidget(nullptr); });
    campaigns->show();
    other->show();
    area.show();
    area.setActiveSubWindow(other);
    the("rbGoToPage").click();
    the("go").click();
    ASSERT_TRUE(window->shows("Went on"));
    // Time in which a prompt would have come up if it didn't wait for its own tool to be active.
    QTest::qWait(100);
    EXPECT_FALSE(QApplication::activeModalWidget());
    area.setActiveSubWindow(campaigns);
    ASSERT_TRUE(QTest::qWaitFor([] { return QApplication::activeModalWidget() != nullptr; }));
    press(*qobject_cast<QDialog *>(QApplication::activeModalWidget()), QDialogButtonBox::Ok);
}

TEST_F(Campaigns, AScriptErrorIsToldOnceAPageUntilTheUserHasEnough)
{
    provider.server.set("/signup", {.lines = {Provider::Html}, .body = "<script>first()</script><script>document.title = 'Went on'</script>"});
    openWithAccounts();
    the("rbGoToPage").click();
    the("go").click();
    const auto failAgain = [&] {
        // The timeout makes the error one of the page instead of one of the injected script. The
        // title follows 20 ms later and tells that the error has happened.
        window->script("document.title = ''; setTimeout(() => second()); setTimeout(() => document.title = 'Failed', 20)");
        EXPECT_TRUE(window->shows("Failed"));
        return QApplication::activeModalWidget();
    };
    for (const bool wantsMore : {true, false}) {
        ASSERT_TRUE(QTest::qWaitFor([] { return QApplication::activeModalWidget() != nullptr; }, 30'000));
        QDialog &prompt = *qobject_cast<QDialog *>(QApplication::activeModalWidget());
        // The page goes on loading while the prompt is open.
        EXPECT_TRUE(window->shows("Went on"));
        EXPECT_EQ(control<QLineEdit>(prompt, "edError").text(), "first is not defined");
        shoot(prompt, "script");
        // Checked, the error is told again after the next loading; unchecked, no further one is
        // told.
        control<QCheckBox>(prompt, "cbDontShow").setChecked(wantsMore);
        press(prompt, QDialogButtonBox::Ok);
        // Removes a closed prompt that still waits for its deletion before the next error is
        // provoked.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        // A second error in the same page brings no prompt, even if the user wants more of them.
        EXPECT_FALSE(failAgain());
        window->action("acRefresh").trigger();
    }
    // The last refresh has loaded the page and its error again, this time without a prompt.
    EXPECT_TRUE(window->shows("Went on"));
    EXPECT_FALSE(QApplication::activeModalWidget());
}

} // namespace

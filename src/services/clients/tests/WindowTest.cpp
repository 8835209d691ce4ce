/*
 * Drives the client manager's window, account editor and permissions dialog through their real
 * widgets, then compares what they show with the local store and with the accounts held by a
 * scripted service. A test usually prepares the service, opens the window, and sets up the reply
 * to a modal dialog before the click that raises it, because that click returns after the dialog
 * has ended. Faults are likewise armed just before the request meant to meet them. The fixture
 * shares the form, its window and one client's id among these steps.
 */
#include "Agency.h"
#include "clients/u_AccessReports.h"
#include "core/Extensions.h"
#include "modal.h"
#include "print.h"
#include "shoot.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkins/uSkinManager.h"
#include <QMessageBox>
#include <gmock/gmock.h>

using namespace Clientcore;
using namespace std::chrono_literals;
using testing::HasSubstr, zqStSkinTree::TNode, zqStSkinTree::TTree;

// Declared by hand because the form is reached through its C name. Such a name carries no
// parameter types, so the linker won't notice if this signature and the definition drift apart.
extern "C" Ref<core::IPluginExtension> CreateClientMgrForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &);

namespace {

const QString Wizard = "Client Account Management";

// Qt ignores click() on a disabled button. The check names the button, so that a click without
// effect isn't first noticed as a puzzling failure further on.
void click(QWidget &window, const char *name)
{
    auto &button = control<QPushButton>(window, name);
    EXPECT_TRUE(button.isEnabled()) << name;
    button.click();
}

// Replaces the whole text, even in a disabled field. Qt emits textChanged for this but not
// textEdited, so the dialogs have to react to the former.
void type(QWidget &window, const char *name, const QString &text)
{
    control<QLineEdit>(window, name).setText(text);
}

// The key press goes to the tree and names no row, so the row must have the focus first.
void toggle(TTree &tree, TNode *row)
{
    tree.SetNodeFocused(row);
    QTest::keyClick(&tree, Qt::Key_Space);
}

// Writes the shown rows depth first: each cell is followed by a bar, each row by a line break, and
// children come right after their parent without indentation. A group with one child in a
// one-column tree gives "Traffic|\nVisitors|\n". Without a parent it starts below the root, which
// isn't written itself.
QString rowsOf(const TTree &tree, const TNode *parent = nullptr)
{
    QString text;
    for (const TNode *row : (parent ? parent : tree.Root())->shown()) {
        for (int column = 0; column < tree.Items().columnCount(); ++column)
            text += tree.Items().cell(*row, column).text + u'|';
        text += u'\n' + rowsOf(tree, row);
    }
    return text;
}

// Joins the visible labels without separators, so look for a phrase from a single label. A label
// on a hidden page counts as invisible and adds nothing.
std::string wordsOf(const QWidget &widget)
{
    QString words;
    for (const QLabel *label : widget.findChildren<QLabel *>())
        words += label->isVisible() ? label->text() : QString();
    return words.toStdString();
}

struct ClientWindow : Agency, testing::Test
{
    static void SetUpTestSuite() { ASSERT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), ""); }

    // Without a page text it waits for the Add button to be enabled; with one it waits for that
    // text, for openings after which Add stays disabled. A failed ASSERT here leaves just this
    // helper, and the calling test runs on.
    void open(const QString &page = {})
    {
        form = query<core::IForm>(CreateClientMgrForm(std::make_shared<TestPlugin>("clients"), {}));
        form->Show();
        // The window is recognised by its title, and the last match wins. Other top-level widgets
        // leave the pointer as it was.
        for (QWidget *each : QApplication::topLevelWidgets())
            window = each->windowTitle() == "Client Manager" ? each : window;
        ASSERT_TRUE(QTest::qWaitFor([&] { return page.isEmpty() ? control(*window, "btnAdd").isEnabled() : shownPage().contains(page); }, 20000));
    }
    // The synchronisation comes before the opening, so the window starts with a filled local
    // store. Clients that a test added at the service beforehand arrive with Ann.
    void openWithAnn()
    {
        ann = addAtService("Ann");
        manager()->RunFullSync();
        open();
    }
    // Gives empty text while the view is hidden, so a page left over from earlier can't pass for
    // the one on screen.
    QString shownPage() const
    {
        const auto &view = static_cast<zqHtmlPreview::HtmlView &>(control(*window, "HTMLViewer"));
        return view.isVisible() ? view.html() : QString();
    }
    TTree &list() const { return control<TTree>(*window, "TreeMgr"); }
    // The handler must be in place before the click, which opens the editor. It has to see to it
    // that the editor ends, as the checks after this call rely on that.
    void inEditor(const std::function<void(QDialog &)> &act, const char *button = "btnEdit")
    {
        inDialog(Wizard, act);
        click(*window, button);
    }
    void addWithLostAnswer(QDialog &editor, const char *button)
    {
        type(editor, "NameEdit", "Ann");
        type(editor, "LoginEdit", "ann");
        click(editor, "stBtnGenerate");
        // Armed last, so that it spoils the answer to the button's own request. The service has
        // carried out the request by then, but the editor can't accept the reply: the account
        // exists remotely and not locally.
        service.next("viewer", {.wrongChecksums = true});
        click(editor, button);
    }

    Ref<core::IForm> form;
    QWidget *window = nullptr;
    // Key of the client in the service's map and in the local store; 0 until a test adds her.
    int ann = 0;
};

// Holds the cases a menu has to sort out: a group without reports (t3), a report without a group
// (V9), an offline group (m4) and a report listed after one of another group (V2). Of these,
// "Empty", "Keywords" and "Speed" must not be offered as permissions.
const char Catalogue[] = R"(<menu><groups><group id="pomvia" name="Web Analytics"/><group id="t1" name="Traffic" group="pomvia"/>
    <group id="t2" name="Pages" group="pomvia"/><group id="t3" name="Empty" group="pomvia"/><group id="m1" name="Errors" group="monitoring"/>
    <group id="m4" name="Offline" group="monitoring" offline="yes"/></groups><reports><report id="V1" name="Visitors" group="t1"/>
    <report id="V3" name="Entry pages" group="t2"/><report id="V2" name="Visits" group="t1"/><report id="V9" name="Keywords"/>
    <report id="mdown" name="Downtime" group="m1"/><report id="speedtest" name="Speed" group="m4"/></reports></menu>)";

TViewerMenu menu()
{
    return ReadViewerMenu(zqxml::TXmlDocument::CreateFromDoc(Catalogue).GetRootNode());
}

} // namespace

TEST_F(ClientWindow, MakesAClientAndGivesItASite)
{
    open();
    EXPECT_TRUE(shownPage().contains("no client accounts"));
    shoot(*window, "start");
    inEditor([&](QDialog &editor) {
        auto &pages = control<QTabWidget>(editor, "PagesSettings");
        // The sites page stays closed until the account exists; the first Next creates it.
        EXPECT_FALSE(pages.isTabEnabled(1));
        type(editor, "NameEdit", " Tea & Co ");
        type(editor, "LoginEdit", "tea");
        // Blanks at the ends don't count. Six spaces are an empty password, and " 12345 " has
        // seven characters but only five after trimming, one short of the minimum.
        for (const auto &[password, fault] : {std::pair("      ", "Please enter a password"), std::pair(" 12345 ", "at least 6 characters")}) {
            type(editor, "PasswordEdit", password);
            EXPECT_THAT(wordsOf(editor), HasSubstr(fault));
            EXPECT_FALSE(control(editor, "btnNext").isEnabled());
        }
        shoot(editor, "new");
        click(editor, "stBtnGenerate");
        click(editor, "btnNext");
        ASSERT_EQ(pages.currentIndex(), 1);
        EXPECT_THAT(remote->clients.first().fields["password"].toStdString(), testing::MatchesRegex("[0-9A-Za-z]{8}"));

        auto &sites = control<TTree>(editor, "TreeSites");
        // Rows are picked by their shown position: the second site of the first group, which is
        // the tea site expected below.
        toggle(sites, sites.Root()->shown()[0]->shown()[1]);
        shoot(editor, "sites");
        click(editor, "btnNext");
        inDialog("Set permissions", [](QDialog &dialog) {
            auto &services = control<TTree>(dialog, "ServicesTree");
            // Row 1 is Dezari, in the order Zarazi, Dezari, Pomvia, Monitoring.
            toggle(services, services.Root()->shown()[1]);
            shoot(dialog, "offline");
            press(dialog, QDialogButtonBox::Ok);
        });
        click(editor, "btnAccessReports");
        // Five cells: the address, an empty one, the state and two more empty ones.
        EXPECT_EQ(rowsOf(control<TTree>(editor, "TreeSrv")), tea->GetUrl() + "||Enabled|||\n");
        shoot(editor, "services");
        inDialog("Confirmation", [](QDialog &dialog) {
            EXPECT_TRUE(control<QPlainTextEdit>(dialog, "memChanges").toPlainText().contains("Dezari service activated"));
            shoot(dialog, "confirm");
            press(dialog, QDialogButtonBox::Yes);
        });
        click(editor, "btnApply");
        // Nothing is left to save, so the Cancel that follows raises no question and needs no
        // prepared answer.
        EXPECT_FALSE(control(editor, "btnApply").isEnabled());
        click(editor, "btnCancel");
    }, "btnAdd");
    EXPECT_EQ(remote->clients.first().sites[tea->GetServerId()]["Dezari"].reports, "offline");
    EXPECT_EQ(rowsOf(list()), "Tea & Co|||||\n" + tea->GetUrl() + "||Enabled|||\n");
}

TEST_F(ClientWindow, SuspendsAndDeletes)
{
    addAtService("Zoe");
    openWithAnn();
    list().SetNodeFocused(list().Root()->shown()[0]->shown()[0]); // a site stands for its client
    auto &state = control<QPushButton>(*window, "btnStateAccount");
    // The answer breaks off midway. The client must stay active locally and the button must keep
    // its caption, so that the same click can be tried again.
    service.next("viewer", {.cutAfter = 60});
    answer("Confirm", QDialogButtonBox::Ok);
    state.click();
    EXPECT_TRUE(stored(ann).IsActive());
    EXPECT_EQ(state.text(), "&Suspend Account");
    EXPECT_THAT(wordsOf(*window), HasSubstr("Could not complete your request"));
    shoot(*window, "failed");

    answer("Confirm", QDialogButtonBox::Ok);
    state.click();
    EXPECT_EQ(remote->clients[ann].fields["state"], "inactive");
    EXPECT_EQ(state.text(), "&Reactivate Account");
    shoot(*window, "list");

    answer("Confirm", QDialogButtonBox::Cancel);
    click(*window, "btnDelete");
    EXPECT_EQ(remote->clients.size(), 2);
    // The first pass removes Ann. The second relies on the focus having moved to Zoe, and the
    // empty page after the loop proves that she went too.
    for (int i = 0; i < 2; ++i) {
        answer("Confirm", QDialogButtonBox::Ok);
        click(*window, "btnDelete");
        EXPECT_FALSE(remote->clients.contains(ann));
    }
    EXPECT_TRUE(shownPage().contains("no client accounts"));
    EXPECT_FALSE(control(*window, "btnEdit").isEnabled());
}

TEST_F(ClientWindow, StaysInItsPlaceAfterADeletion)
{
    addAtService("Bob");
    addAtService("Cid");
    openWithAnn();
    const auto name = [&](const TNode &row) { return list().Items().cell(row, 0).text; };
    ASSERT_EQ(list().Root()->shown().size(), 3);
    // Taken as text before the deletion, so the comparison doesn't depend on a row of the old
    // list. Of rows 0, 1 and 2 the middle one goes, and the former row 2 must get the focus.
    const QString next = name(*list().Root()->shown()[2]);
    list().SetNodeFocused(list().Root()->shown()[1]);
    answer("Confirm", QDialogButtonBox::Ok);
    click(*window, "btnDelete");
    ASSERT_EQ(list().Root()->shown().size(), 2);
    EXPECT_EQ(name(*list().GetNodeFocused()), next);
}

TEST_F(ClientWindow, KeepsEditsThatWereNotSaved)
{
    addAtService("Bob");
    openWithAnn();
    // Added after the synchronisation, so the local store doesn't know this login. "bob" is
    // refused without a request, while "eve" has to be refused by the service.
    remote->add({{{"login", "eve"}}}); // on another computer
    inEditor([&](QDialog &editor) {
        EXPECT_FALSE(control(editor, "LoginEdit").isEnabled());
        click(editor, "btnChangePassword");
        // Trimmed, this equals the saved login, so there is no change to apply.
        type(editor, "LoginEdit", " ann ");
        EXPECT_FALSE(control(editor, "btnApply").isEnabled());
        type(editor, "LoginEdit", "bob");
        service.forgetRequests();
        click(editor, "btnApply");
        EXPECT_TRUE(service.requests().isEmpty());

        type(editor, "LoginEdit", "eve");
        // Longer than the notes may be: of the 3000 characters 2048 reach the service, as checked
        // at the end.
        control<QPlainTextEdit>(editor, "NotesMemo").insertPlainText(QString(3000, u'x'));
        answer("Confirmation", QDialogButtonBox::No);
        click(editor, "btnApply");
        answer("Confirmation", QDialogButtonBox::Yes);
        click(editor, "btnApply");
        EXPECT_THAT(wordsOf(editor), HasSubstr("This login is taken."));
        shoot(editor, "refused");

        type(editor, "LoginEdit", "anna");
        service.next("viewer", {.status = 5, .delay = 20s});
        service.forgetRequests();
        // The click on Apply doesn't return while the request is pending, so a timer has to press
        // the splash's button from within. It waits for a recorded request, which is why the
        // earlier ones are forgotten first; otherwise it could cancel before anything was sent.
        QTimer impatient;
        impatient.callOnTimeout([&] {
            if (const auto *splash = editor.findChild<QWidget *>("SplashForm"); splash && !service.requests().isEmpty())
                splash->findChild<QPushButton *>()->click();
        });
        impatient.start(10);
        answer("Confirmation", QDialogButtonBox::Yes);
        click(editor, "btnApply");
        // Left running, it would also cancel the later Apply, which has to succeed.
        impatient.stop();
        EXPECT_EQ(stored(ann).login, "ann");
        EXPECT_FALSE(control(editor, "ntcFailure").isVisible()) << "the silent server was cancelled";

        // Answering No keeps the editor open with its edits, so "anna" can be saved below without
        // being typed again.
        answer("Confirm", QDialogButtonBox::No);
        editor.close();
        answer("Confirmation", QDialogButtonBox::Yes);
        click(editor, "btnApply");
        editor.close();
    });
    EXPECT_EQ(remote->clients[ann].fields["login"], "anna");
    EXPECT_EQ(remote->clients[ann].fields["notes"].size(), 2048);
    // The password fields were opened for change but no password was typed, so the old one stays.
    EXPECT_EQ(stored(ann).password, "secret-Ann");
}

TEST_F(ClientWindow, FiltersSitesAndGivesBackWhatWasUnchecked)
{
    remote->change(addAtService("Bob")).sites = {{bikes->GetServerId(), {}}};
    openWithAnn();
    inEditor([&](QDialog &editor) {
        click(editor, "btnNext");
        auto &sites = control<TTree>(editor, "TreeSites");
        auto &filter = control<QComboBox>(editor, "dbSites");
        const auto listed = [&] { return rowsOf(sites).count("http:"); };
        EXPECT_EQ(filter.currentText(), "This client's sites only");
        click(editor, "btnDeselectAll");
        EXPECT_TRUE(control(editor, "btnApply").isEnabled());
        // Unticking without applying doesn't move sites between the filters: index 1 lists just
        // the local site, and index 0 still lists this client's three.
        filter.setCurrentIndex(1);
        EXPECT_TRUE(listed() == 1 && rowsOf(sites).contains(local->GetUrl()));
        filter.setCurrentIndex(0);
        EXPECT_EQ(listed(), 3);
        filter.setCurrentIndex(2);
        EXPECT_EQ(listed(), 1);
        click(editor, "btnNext");
        EXPECT_TRUE(control(editor, "HTMLViewerServices").isVisible());
        click(editor, "btnBack");
        // The ticks are back to what is saved, so Apply is disabled and closing asks nothing.
        click(editor, "btnSelectAll");
        EXPECT_FALSE(control(editor, "btnApply").isEnabled());
        editor.close();
    });
}

TEST_F(ClientWindow, ClosesTheEditorOfAClientThatIsGone)
{
    openWithAnn();
    inEditor([&](QDialog &editor) {
        remote->clients.clear();
        // Prepared before the synchronisation, which discovers the loss and raises the message.
        // The handler doesn't close the editor itself; it waits for it to go.
        answer("Information", QDialogButtonBox::Ok);
        manager()->RunFullSync();
        EXPECT_TRUE(QTest::qWaitFor([&] { return !editor.isVisible(); }, 20000));
    });
    EXPECT_TRUE(shownPage().contains("no client accounts"));
}

TEST_F(ClientWindow, OpensAClientWithEnter)
{
    openWithAnn();
    window->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(window));
    QString edited;
    inDialog(Wizard, [&](QDialog &editor) {
        edited = control<QLineEdit>(editor, "NameEdit").text();
        editor.close();
    });
    QTest::keyClick(&list(), Qt::Key_Return);
    // The editor may open after the key press has returned, hence the wait. The main window must
    // survive both the key and the closing of the editor.
    EXPECT_TRUE(QTest::qWaitFor([&] { return edited == "Ann"; }, 20000));
    EXPECT_TRUE(window->isVisible());
}

TEST_F(ClientWindow, TriesAgainWithF5)
{
    service.next("viewer", {.http = 503});
    open("could not be reached");
    EXPECT_FALSE(control(*window, "btnAdd").isEnabled());
    shoot(*window, "unreached");
    window->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(window));
    QTest::keyClick(window, Qt::Key_F5);
    EXPECT_TRUE(control(*window, "btnAdd").isEnabled());
    // Exactly one call is recorded: the attempt answered with 503 isn't among them, and F5 asks
    // once.
    EXPECT_EQ(remote->asked, QStringList{"getLanguageList"});
}

TEST_F(ClientWindow, RepeatsASynchronisationThatFailed)
{
    addAtService("Ann");
    service.next("viewer", {.http = 503});
    // Uses up the 503, so the opening meets a working service and has to make up for the failed
    // synchronisation itself.
    EXPECT_THROW(manager()->RunFullSync(), Exception);
    open();
    EXPECT_THAT(rowsOf(list()).toStdString(), HasSubstr("Ann"));
}

TEST_F(ClientWindow, ListsTheClientsThoughTheServiceGivesNoProfiles)
{
    addAtService("Ann");
    remote->nextAnswer["routed"] = OnlineReports::fault(4, "No");
    EXPECT_THROW(manager()->RunFullSync(), EProfilesRefused);
    // Set for the synchronisation that the opening makes, after the one above has met its own
    // refusal. The angle brackets must arrive escaped, or a rich-text label would swallow the word
    // as a tag.
    remote->nextAnswer["queued"] = OnlineReports::fault(4, "No <branding>");
    open();
    EXPECT_THAT(rowsOf(list()).toStdString(), HasSubstr("Ann"));
    EXPECT_THAT(wordsOf(*window), HasSubstr("No &lt;branding&gt;"));
    shoot(*window, "no-profiles");
}

TEST_F(ClientWindow, FetchesPasswordsThatAnotherComputerHasProtected)
{
    ann = addAtService("Ann");
    manager()->RunFullSync();
    platform::Database database = platform::openDatabase("clients.dll");
    // Changes the table behind the manager's back. The order matters: synchronise, overwrite,
    // clear the registration, then open, so that the window starts from the changed rows.
    platform::execute(database, "UPDATE CLIENTS SET PASSW = 'protected:b3RoZXJz'");
    core::Core()->Register("clients", {});
    open();
    EXPECT_EQ(stored(ann).password, "secret-Ann");
}

TEST_F(ClientWindow, ListsAnAccountWhoseAnswerWasLost)
{
    open();
    inEditor([&](QDialog &editor) {
        addWithLostAnswer(editor, "btnApply");
        EXPECT_EQ(manager()->GetClientCount(), 0);
        editor.done(QDialog::Rejected);
    }, "btnAdd");
    EXPECT_THAT(rowsOf(list()).toStdString(), HasSubstr("Ann"));
}

TEST_F(ClientWindow, GoesOnWithAnAccountWhoseAnswerWasLost)
{
    open();
    inEditor([&](QDialog &editor) {
        addWithLostAnswer(editor, "btnNext");
        EXPECT_EQ(remote->clients.size(), 1);
        EXPECT_EQ(control<QTabWidget>(editor, "PagesSettings").currentIndex(), 0);
        control<QPlainTextEdit>(editor, "NotesMemo").setPlainText("Pays late");
        answer("Confirmation", QDialogButtonBox::Yes);
        // The second Next must carry on with the account already created. It saves the notes
        // there, hence the confirmation, and the number of accounts stays at one.
        click(editor, "btnNext");
        EXPECT_EQ(control<QTabWidget>(editor, "PagesSettings").currentIndex(), 1) << wordsOf(editor);
        editor.close();
    }, "btnAdd");
    ASSERT_EQ(remote->clients.size(), 1);
    EXPECT_EQ(remote->clients.first().fields["notes"], "Pays late");
}

TEST_F(ClientWindow, FetchesDamagedProfilesAgain)
{
    remote->profiles = {{1, {"torn", "no archive", 1}}};
    manager()->RunFullSync();
    inDialog("Error", [&](QDialog &box) {
        // Mended at the service before Retry is pressed, so the repeated download finds a readable
        // archive.
        remote->profiles[1].archive = WriteProfileArchive(NewProfile("Whole"));
        shoot(box, "profile-fault");
        click(box, "btnRetry");
    });
    open();
    EXPECT_EQ(manager()->GetEngine()->profiles[1].innerName, "Whole");
}

TEST_F(ClientWindow, SetsPermissionsToReports)
{
    TSitesClient site;
    // Out of order, with an unknown report and an empty entry. A dialog accepted without changes
    // must return this text as it is, not a tidied one.
    site.SetAccess("Pomvia", {Active, "{V2},{V77},,{V1}"});
    site.SetAccess("Radovoz", {Active, "offline"}); // whose tool isn't installed
    clients::TFrmAccessReports untouched("http://tea.test/", site, menu());
    untouched.accept();
    EXPECT_EQ(untouched.Site(), site);

    clients::TFrmAccessReports dialog("http://tea.test/", site, menu());
    dialog.show();
    auto &services = control<TTree>(dialog, "ServicesTree"), &reports = control<TTree>(dialog, "ReportsTreePomvia");
    EXPECT_EQ(rowsOf(services), "Zarazi|\nDezari|\nPomvia|\nMonitoring|\n");
    services.SetNodeFocused(services.Root()->shown()[2]);
    EXPECT_EQ(rowsOf(reports), "Traffic|\nVisitors|\nVisits|\nPages|\nEntry pages|\n");
    EXPECT_EQ(reports.Root()->shown()[0]->check(), Qt::PartiallyChecked);
    shoot(dialog, "permissions");
    click(dialog, "btnUncheck");
    dialog.accept();
    // A service that is switched on needs at least one report. The dialog stays open and Site()
    // still gives the original permissions.
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_EQ(dialog.Site(), site);

    toggle(reports, reports.Root()->shown()[0]);
    toggle(services, services.Root()->shown()[3]);
    dialog.accept();
    // Ticking the Traffic group writes its reports in menu order and drops the unknown {V77}.
    // Monitoring gets {mdown}, its one report outside the offline group, and so counts as
    // complete; Pomvia doesn't, as V3 is unticked. Radovoz has no row in the tree but must be
    // carried over.
    EXPECT_EQ(dialog.Site().All(), (QMap<QString, TServiceAccess>{
        {"Pomvia", {Active, "{V1},{V2}"}}, {"Monitoring", {Active, "{mdown}"}}, {"Radovoz", {Active, "offline"}}}));
    EXPECT_TRUE(dialog.Site().Access("Monitoring").allReports);
    EXPECT_FALSE(dialog.Site().Access("Pomvia").allReports);
}

TEST(ViewerMenu, ComesFromTheCatalogue)
{
    QStringList ids;
    // Reads the menu through LoadViewerMenu, not from the sample above. Joining the ids checks
    // their order as well as their presence.
    for (const TMenuGroup &group : LoadViewerMenu().value("Monitoring")) {
        for (const TMenuReport &report : group.reports)
            ids += report.id;
    }
    EXPECT_EQ(ids.join(u' '), "mstat1 mstat2 mstat3 mstat4 mstat5 mwarn mdown mlast malert mup");
}

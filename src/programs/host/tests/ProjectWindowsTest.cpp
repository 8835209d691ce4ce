/*
 * Drives the host's main window and its project dialogs with key presses and clicks, then checks
 * the lists, locks, databases and messages that result. A modal dialog holds up the call that
 * opens it, so each test first queues its steps in a Person, whose timer plays them while the
 * dialog's own event loop runs. The fixture sets up the registry, the core and a settings page
 * once, and before each test it empties the project table and adds two known projects. The
 * settings page and the core live on from test to test, so what one test leaves there the next one
 * finds. The last test kills a second process in the middle of its work and compares what it
 * reported with what was stored.
 */
#include "Logbookmgr/Journal.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "Coreforms/DSAMsg.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "core/Tasks.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "child.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoCtrls/uTreeFrame.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/tools/ProjectSelector.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/projects/SitesOffline.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqVaxoKrnl/projects/uProjectsMgr.h"
#include "zqVaxoKrnl/projects/uSiteImport.h"
#include <QApplication>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPointer>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTest>
#include <QTimer>
#include <QTreeWidget>
#include <gmock/gmock.h>

using namespace zqVaxoKrnl;
using testing::ElementsAre;

namespace {

// What a person does, step by step, in the window that is open then.
class Person
{
public:
    using Step = std::function<void(QWidget &window)>;
    // Must be built before the call that opens the window, since that call doesn't return until
    // the window is closed.
    explicit Person(QList<Step> steps) : m_steps(std::move(steps)) { goOn(); }
    // Tests put a Person in a block of its own so that this check comes right after the window
    // closes, and no steps are left over for the next one.
    ~Person() { EXPECT_TRUE(m_steps.isEmpty()) << m_steps.size() << " steps were not taken"; }

private:
    // Plays at most one step per tick of 10 ms. The timer is tied to m_life, so a tick still
    // pending when the Person ends is dropped and never touches a dead object.
    void goOn()
    {
        QTimer::singleShot(10, &m_life, [this] {
            goOn(); // first: a step may open a window and end with it
            QWidget *window = QApplication::activeModalWidget();
            // With no modal window the step stays queued until one opens. Steps go to whichever
            // modal window is active, so an unexpected message box takes the step meant for the
            // next dialog.
            if (window && !m_steps.isEmpty()) {
                // The step leaves the queue before it runs: if it opens a dialog itself, the ticks
                // inside that dialog go on with the next step and don't repeat this one.
                m_steps.takeFirst()(*window);
            } else if (window && ++m_waited > 100) {
                // Reached at the 101st tick with a window open and no steps left, about a second.
                // Closing the window lets the blocked call return, so the test fails instead of
                // hanging. The qualified call goes past any override of done() that might ask a
                // question.
                ADD_FAILURE() << "still open: " << window->windowTitle();
                static_cast<QDialog *>(window)->QDialog::done(0);
            }
        });
    }

    QList<Step> m_steps;
    // Context object of the timers. It is declared after m_steps and so destroyed before it.
    QObject m_life;
    // Counts only ticks with a window open after the last step. It isn't reset, so once the limit
    // is passed a further window is closed at the next tick.
    int m_waited = 0;
};

// Sends the key to the widget that has the focus, as a keyboard would, or to the window itself if
// none has it. What the key does therefore depends on where earlier steps left the focus.
Person::Step press(int key)
{
    return [key](QWidget &window) { QTest::keyClick(window.focusWidget() ? window.focusWidget() : &window, Qt::Key(key)); };
}
// Finds the field by its object name and replaces its text. The text goes in as single key events,
// so the field treats it as edited by the user, which setText() wouldn't do.
Person::Step type(const char *field, const QString &text)
{
    return [field, text](QWidget &window) {
        auto *edit = window.findChild<QLineEdit *>(field);
        // ASSERT leaves only this step, not the test; the steps after it are still played.
        ASSERT_TRUE(edit) << window.windowTitle();
        edit->setFocus();
        edit->selectAll();
        QTest::keyClicks(edit, text);
    };
}
// Fails if the active window isn't a message box. The box must have the given button, since
// button() returns null for one that it lacks.
Person::Step click(QMessageBox::StandardButton button)
{
    return [button](QWidget &window) {
        auto *box = qobject_cast<QMessageBox *>(&window);
        ASSERT_TRUE(box) << window.windowTitle();
        box->button(button)->click();
    };
}
// Compares the first column of the top-level rows, in order, with the expected ones; an empty list
// means that there must be no rows. Rows that are merely hidden would still be counted, so a
// filter has to take them out of the tree.
Person::Step expectIn(const char *list, const QStringList &rows)
{
    return [list, rows](QWidget &window) {
        QStringList found;
        const auto *tree = window.findChild<QTreeWidget *>(list);
        ASSERT_TRUE(tree) << window.windowTitle();
        for (int i = 0; i < tree->topLevelItemCount(); ++i)
            found += tree->topLevelItem(i)->text(0);
        EXPECT_EQ(found, rows);
    };
}

class Page : public core::TPluginExtension<core::IPluginConfigurator>
{
public:
    using TPluginExtension::TPluginExtension;
    QWidget *CreatePage(QWidget *owner) override { return new QLineEdit(owner); }
    // Fails at the first call and works from the second on. The count goes up before the throw, so
    // failed attempts are counted too.
    void Save() override
    {
        if (++saves == 1)
            throw Exception("The disk is full");
    }
    void Load(const QString &) override {}
    int saves = 0;
};

class ProjectWindows : public testing::Test
{
protected:
    // Runs once, before the first test of this fixture; what it sets holds for all of them.
    static void SetUpTestSuite()
    {
        platform::Registry::setValue(zqBase::RegPluginsKey(), "testtool.so", platform::libraryFolder() + "/../test-tools/Testtool.so");
        for (const char *window : {"QuickLaunchMode", "miShowTips"})
            platform::Registry::setValue(UiKey(), window, false);
        Coreforms::DSAIdentsSetState("DesktopResolution", false);
        core::Core()->Register("Settingshub", m_settings);
        OpenProjects();
        core::Storage()->Section("KERNEL")->Write("Resume Last Session", false);
    }
    static QStringList names()
    {
        QStringList found;
        for (const auto &project : core::SiteManager()->Projects())
            found += project->GetDescription();
        return found;
    }

    void SetUp() override
    {
        // Earlier tests leave their projects behind, so the table is emptied first. The form is a
        // member and already exists by now.
        ChangeProjects(zqBase::pufSites, [](platform::Transaction &transaction) { transaction.execute("DELETE FROM SITES"); });
        ApplySitesOffline({{"http://fennick.test/", "Fennick"}}, 1);
        // Added by a call of its own so that the returned id is Alder's. Tests use this id rather
        // than a fixed number.
        m_alder = ApplySitesOffline({{"http://alder.test/", "Alder"}}, 1).project;
        m_form.show();
    }

    // One page for the whole suite, as it is registered with the core only once. Its count of
    // saves runs on across tests.
    inline static const auto m_settings = std::make_shared<Page>(nullptr);
    int m_alder;
    // Built anew for each test, so tools opened in one test aren't open in the next.
    THostForm m_form;
};

} // namespace

// Goes through the wizard four ways: a project made after corrections, an address that exists
// already, a wizard opened again after it was given up, and a second database that refuses the
// project.
TEST_F(ProjectWindows, WizardMakesAProject)
{
    {
        Person person({type("edAddress", "http://127.0.0.1/"), press(Qt::Key_Return), // the description is missing: on to it
                       [](QWidget &window) { EXPECT_TRUE(window.findChild<QLabel *>("lblMissing")->text().contains("description")); },
                       type("edDescription", "My shop"), press(Qt::Key_Return),
                       [](QWidget &window) { EXPECT_EQ(window.findChild<QLabel *>("lblHeader")->text(), "Step 1"); },
                       type("edAddress", "Xn--mller-kva.test/a/index.html?x=1"), press(Qt::Key_Return),
                       [](QWidget &window) { EXPECT_EQ(window.findChild<QLineEdit *>("edDescription")->selectedText(), "My shop") << "another may be typed"; },
                       press(Qt::Key_Return),
                       [](QWidget &window) {
                           // From "Xn--mller-kva.test/a/index.html?x=1" the page and the query are
                           // cut off, which leaves the folder /a/. The host is shown decoded, as
                           // müller.
                           EXPECT_EQ(window.findChild<QRadioButton *>("rbDomainPath")->text(), "http://müller.test/a/");
                           window.findChild<QRadioButton *>("rbDomainPath")->click();
                       },
                       press(Qt::Key_Return),
                       [](QWidget &window) { EXPECT_EQ(window.findChild<QLabel *>("lblHeader")->text(), "Step 2"); },
                       press(Qt::Key_Down), press(Qt::Key_Space), press(Qt::Key_Return), // an engine
                       [](QWidget &window) { window.findChild<QPushButton *>("btnKeyAdd")->click(); },
                       [](QWidget &window) {
                           // This runs in the dialog that btnKeyAdd opened, on top of the wizard.
                           // After accept() the next Return goes to the wizard again.
                           window.findChild<QPlainTextEdit *>()->setPlainText("green tea");
                           static_cast<QDialog &>(window).accept();
                       },
                       press(Qt::Key_Return),
                       [](QWidget &window) {
                           // isVisible() is true only if the parents are shown too, so this also
                           // tells that the wizard has reached the page with this box.
                           EXPECT_TRUE(window.findChild<QAbstractButton *>("cbRunReport")->isVisible());
                           window.findChild<QAbstractButton *>("cbRunReport")->setChecked(false);
                       },
                       press(Qt::Key_Return)});
        m_form.RunCommand("acSiteAdd");
    }
    // Fennick was stored before Alder, so the list isn't in order of creation. The lines below
    // rely on "My shop" being last.
    EXPECT_THAT(names(), ElementsAre("Alder", "Fennick", "My shop"));
    // Stored with the encoded host, in lower case, though the wizard showed müller.
    EXPECT_EQ(core::SiteManager()->Projects().last()->GetUrl(), "http://xn--mller-kva.test/a/");
    platform::Database rankings = platform::openDatabase("zarazi");
    platform::Transaction reading(rankings);
    // The wizard writes to this second database as well. The join finds a row only if both tables
    // got one with the same ID.
    EXPECT_TRUE(platform::Query(reading, "SELECT 1 FROM TAB_PROFILES JOIN TAB_PROJECTS USING (ID) WHERE NAME = 'http://xn--mller-kva.test/a/'").next());
    {
        // The tool's project selector must offer the project just made, without any choice by the
        // user.
        Person person({[](QWidget &window) {
                           EXPECT_TRUE(window.findChild<QRadioButton *>("rbList")->isChecked());
                           EXPECT_EQ(window.findChild<zqVaxoCtrls::TTreeFrame *>()->Project(), core::SiteManager()->Projects().last()->GetId());
                       },
                       press(Qt::Key_Escape)});
        StartToolWithProject(core::PluginManager()->ByName("Testtool"));
    }
    {
        // The same address as that of "My shop" keeps the wizard at step 1. Escape then asks
        // before the input is dropped.
        Person person({type("edAddress", "http://xn--mller-kva.test/a/"), type("edDescription", "Again"), press(Qt::Key_Return),
                       [](QWidget &window) { window.findChild<QRadioButton *>("rbDomainPath")->click(); }, press(Qt::Key_Return),
                       [](QWidget &window) { EXPECT_EQ(window.findChild<QLabel *>("lblHeader")->text(), "Step 1"); }, press(Qt::Key_Escape),
                       click(QMessageBox::Yes)});
        m_form.RunCommand("acSiteAdd");
    }
    {
        // The description typed into the abandoned wizard is offered again. Escape must close it
        // without a question this time: a box would stay open with no step for it, and Person
        // would report that.
        Person person({[](QWidget &window) { EXPECT_EQ(window.findChild<QLineEdit *>("edDescription")->text(), "Again"); }, press(Qt::Key_Escape)});
        m_form.RunCommand("acSiteAdd");
    }
    EXPECT_EQ(names().size(), 3);

    // The division by zero makes every insert into TAB_PROJECTS fail, so the second database
    // refuses the project after the first one has taken it.
    platform::execute(rankings, "CREATE TRIGGER FULL_DISK FOR TAB_PROJECTS BEFORE INSERT AS BEGIN NEW.ID = 1 / 0; END");
    {
        Person person({type("edAddress", "http://full.test/"), press(Qt::Key_Return), press(Qt::Key_Return), // to the engines
                       press(Qt::Key_Down), press(Qt::Key_Space), press(Qt::Key_Return), press(Qt::Key_Return), press(Qt::Key_Return),
                       [](QWidget &box) {
                           EXPECT_TRUE(static_cast<QMessageBox &>(box).text().startsWith("The project was added, but not all"));
                           click(QMessageBox::Ok)(box);
                       }});
        m_form.RunCommand("acSiteAdd");
    }
    // The new project stays in the list although the second database failed; it isn't rolled back.
    EXPECT_EQ(names().size(), 4);
    // The trigger is stored in the database and would break later tests. The checks above are
    // EXPECT, not ASSERT, so this line is reached even if they fail.
    platform::execute(rankings, "DROP TRIGGER FULL_DISK");
}

// Deleting is refused while a task holds the project, and folder names are checked on the way.
// They are trimmed and compared without regard to case: "main" clashes with "Main" and the dialog
// stays open for another name, " Shops " becomes "Shops", and "Teas" may be renamed to "teas"
// because it clashes only with itself.
TEST_F(ProjectWindows, ManagerKeepsWhatIsInUse)
{
    const auto plugin = core::PluginManager()->ByName("Testtool");
    // Declared before the Person because the steps refer to it; it must outlive them.
    Ref<core::ICapturedSiteLock> lock;
    // Commands are posted with a zero timer: the step returns first, then the command opens its
    // box, and the next step finds that box as the active window.
    Person person({
        expectIn("grProjects", {"Alder", "Fennick"}),
        [&](QWidget &) { QTimer::singleShot(0, [&] { m_form.RunCommand("acSiteDel"); }); },
        [&](QWidget &question) { // a task starts while the question is open
            // The lock is taken after the question has appeared, so a check made only before
            // asking would miss it. The project must be checked again after Yes.
            lock = core::SiteManager()->Locks()->Capture(core::SiteManager()->ById(m_alder), plugin, core::ITask::iid);
            click(QMessageBox::Yes)(question);
        },
        [&](QWidget &refusal) { // "Exit all active tasks …"
            EXPECT_TRUE(static_cast<QMessageBox &>(refusal).text().endsWith("In use by: " + plugin->Info().shortCaption));
            click(QMessageBox::Ok)(refusal);
        },
        expectIn("grProjects", {"Alder", "Fennick"}),
        [&](QWidget &) {
            // Gives up the task's lock; from here on the same command may delete the project.
            lock.reset();
            QTimer::singleShot(0, [&] { m_form.RunCommand("acSiteDel"); });
        },
        press(Qt::Key_Return), // nobody loses a project by one key too many
        expectIn("grProjects", {"Alder", "Fennick"}),
        [&](QWidget &) { QTimer::singleShot(0, [&] { m_form.RunCommand("acSiteDel"); }); },
        click(QMessageBox::Yes),
        expectIn("grProjects", {"Fennick"}),
        [&](QWidget &) { EXPECT_EQ(qApp->property("collected").toString(), QString::number(m_alder) + " is gone"); },
        [&](QWidget &) { QTimer::singleShot(0, [&] { m_form.RunCommand("acFolderDel"); }); },
        click(QMessageBox::Ok), // it isn't empty
        [&](QWidget &) { QTimer::singleShot(0, [&] { m_form.RunCommand("acFolderAdd"); }); },
        type("edName", "main"), press(Qt::Key_Return), // there is one
        type("edName", " Shops "), press(Qt::Key_Return),
        expectIn("grFolders", {"Main", "Shops"}), expectIn("grProjects", {}),
        type("edSearch", "FENN"), press(Qt::Key_Return),
        expectIn("grFolders", {"Main"}), expectIn("grProjects", {"Fennick"}),
        [&](QWidget &) { QTimer::singleShot(0, [&] { m_form.RunCommand("acFolderAdd"); }); },
        type("edName", "Teas"), press(Qt::Key_Return),
        expectIn("grFolders", {"Main", "Shops", "Teas"}), // the filter would hide it
        [&](QWidget &) { QTimer::singleShot(0, [&] { m_form.RunCommand("acFolderEdit"); }); },
        type("edName", "shops"), press(Qt::Key_Return), // there is one
        type("edName", "teas"), press(Qt::Key_Return),
        expectIn("grFolders", {"Main", "Shops", "teas"}),
        press(Qt::Key_Escape),
    });
    // Opens the manager and returns after the last step, Escape, has closed it.
    m_form.RunCommand("acShowRes");
}

TEST_F(ProjectWindows, ManagerStaysWhereAProjectWasDeleted)
{
    ApplySitesOffline({{"http://oak1.test/", "Oak 1"}, {"http://oak2.test/", "Oak 2"}, {"http://oak3.test/", "Oak 3"}}, 1);
    const auto sites = [](const QWidget &window) { return window.findChild<QTreeWidget *>("grProjects"); };
    Person person({
        [&](QWidget &manager) {
            auto *folders = manager.findChild<QTreeWidget *>("grFolders");
            // The folder is chosen first because the list of projects shows the content of the
            // current folder.
            folders->setCurrentItem(folders->topLevelItem(0));
            // Oak 2 is the middle one of three, so afterwards the selection can be told from one
            // that jumped to the start or the end of the list.
            sites(manager)->setCurrentItem(sites(manager)->findItems("Oak 2", Qt::MatchExactly).value(0));
            QTimer::singleShot(0, [&] { m_form.RunCommand("acSiteDel"); });
        },
        click(QMessageBox::Yes),
        [&](QWidget &manager) { EXPECT_EQ(sites(manager)->currentItem()->text(0), "Oak 3"); },
        press(Qt::Key_Escape),
    });
    m_form.RunCommand("acShowRes");
}

TEST_F(ProjectWindows, ListsOfSitesAreImported)
{
    // Reads the text and stores the accepted sites at once, so that a test can look at both the
    // returned list and the projects.
    const auto import = [](const QString &text, QChar delimiter) {
        const TSiteList list = ReadSiteList(text, delimiter);
        ApplySitesOffline(list.sites, 1);
        return list;
    };
    // Four rows count: list.test and list2.test are taken, the second list2.test and the ftp
    // address are refused. The blank line and " ; " aren't counted. The quotes keep the delimiter
    // inside "One; two", and list2.test, having no caption, is named by its address.
    const TSiteList result = import("http://list.test/a.html;\"One; two\"\r\n\r\nlist2.test\r\nlist2.test;Twice\nftp://x.test\n ; \n", u';');
    EXPECT_EQ(result.found, 4);
    EXPECT_EQ(result.sites.size(), 2);
    ASSERT_EQ(result.refused.size(), 2);
    // The first list2.test wasn't stored yet when this was decided, so a repetition within one
    // text is refused for the same reason as a project that exists.
    EXPECT_EQ(result.refused[0].reason, "This website is already in your Projects");
    EXPECT_TRUE(names().contains("One; two"));
    EXPECT_TRUE(names().contains("list2.test"));
    // A comma is passed as the delimiter though semicolons part the fields, and one caption
    // contains a comma; two sites must still come out, one of them a host without a dot.
    const TSiteList captioned = import("Clients;\nAddress;Client\nlist3.test;Three, ours\nintranet;Ours\n", u',');
    EXPECT_EQ(captioned.sites.size(), 2);
    // value(0) gives an empty entry if nothing was refused, so the check fails without reading
    // past the end.
    EXPECT_EQ(captioned.refused.value(0).url, "Clients");
    // Here the name stands in the first column and the address in the third. Two of the four rows
    // become sites; that leaves the header and "Six", which has no address, as the refused ones.
    const TSiteList named = import("Client;Town;Website\nSt. Four;York;list4.test\nFive;;https://list5.test/\nSix;;\n", u';');
    EXPECT_EQ(named.sites.size(), 2);
    EXPECT_EQ(named.refused.size(), 2);
    EXPECT_TRUE(names().contains("St. Four"));

    const QString links = platform::programFile("links.txt");
    QByteArray addresses;
    for (int i = 1; i <= 11; ++i)
        addresses += "http://link" + QByteArray::number(i) + ".test/\n";
    // Eleven bare addresses without captions, which the host is to question before it imports
    // them.
    platform::writeFile(links, addresses);
    Coreforms::DSAIdentsSetState("CSVInformation", false);
    // fileNameEdit belongs to Qt's own file dialog, so this step needs that one and not the
    // platform's. The No answers the question that follows.
    const Person person({[&](QWidget &files) {
        files.findChild<QLineEdit *>("fileNameEdit")->setText(links); // selectFile() would leave a field with the focus alone
        static_cast<QDialog &>(files).accept();
    }, click(QMessageBox::No)});
    m_form.RunCommand("acSiteImport");
    EXPECT_FALSE(names().contains("http://link1.test/")) << "a list of links was taken by mistake";
}

TEST_F(ProjectWindows, ToolsStartOnTheProjectThatIsChosen)
{
    const auto plugin = core::PluginManager()->ByName("Testtool");
    // Makes the project with 255 letters in its name the remembered one, so the selector opens
    // with it.
    platform::remember(zqBase::RegProjectsKey(), {}, ApplySitesOffline({{"http://wordy.test/", QString(255, 'W')}}, 1).project);
    {
        Person person({[](QWidget &window) {
            EXPECT_LT(window.minimumSizeHint().width(), 1000) << "the last one's name may be long";
            window.findChild<QRadioButton *>("rbList")->click();
        }, press(Qt::Key_Return)});
        StartToolWithProject(plugin);
    }
    const int first = ReadToolLastProject(plugin);
    // The tool's lock shows that it really started on the project, not only that the choice was
    // written down.
    EXPECT_TRUE(zqVaxoCtrls::IsSiteLockedByPlugin(first, plugin));
    {
        // The steps pass from the selector to the wizard behind btNewSite; the tool must then
        // start on the project made there.
        Person person({[](QWidget &window) { window.findChild<QPushButton *>("btNewSite")->click(); },
                       type("edAddress", "http://added.test/"), type("edDescription", "Added meanwhile"), press(Qt::Key_Return), press(Qt::Key_Return),
                       press(Qt::Key_Return), press(Qt::Key_Return), press(Qt::Key_Return)});
        StartToolWithProject(plugin);
    }
    EXPECT_EQ(core::SiteManager()->ById(ReadToolLastProject(plugin))->GetDescription(), "Added meanwhile");
    ApplySitesOffline({{"http://typed.test/", "Typed at once"}}, 1);
    {
        // The keys go to the window itself, with no field chosen first: typing the start of a name
        // is enough to find the project.
        Person person({[](QWidget &window) { QTest::keyClicks(&window, "typed"); }, press(Qt::Key_Return)});
        StartToolWithProject(plugin);
    }
    EXPECT_EQ(core::SiteManager()->ById(ReadToolLastProject(plugin))->GetDescription(), "Typed at once");
    // The manager opens on the project that the tool used last.
    Person person({[](QWidget &manager) { EXPECT_EQ(manager.findChild<QTreeWidget *>("grProjects")->currentItem()->text(0), "Typed at once"); }, press(Qt::Key_Escape)});
    m_form.RunCommand("acShowRes");
}

TEST_F(ProjectWindows, OpenToolsComeForwardWithTheKeyboard)
{
    const auto plugin = core::PluginManager()->ByName("Testtool");
    // Starts the tool, or brings it forward if it already works on that project, and returns its
    // window.
    const auto start = [&](int project) {
        StartTool(plugin, core::SiteManager()->ById(project));
        return core::PluginFormManager()->FindByProjectAndPlugin(project, plugin)->GetForm()->GetWindow();
    };
    const QWidget *alder = start(m_alder);
    // Leaves Alder's window without a remembered focus, so it can't simply get the keyboard back
    // that way.
    if (QWidget *first = alder->focusWidget())
        first->clearFocus();
    alder->findChild<QTabBar *>()->hide(); // Qt gives the keyboard to the first field, also when it is hidden
    // The other tool now has the focus within the main window, and must lose it below.
    start(ApplySitesOffline({{"http://added.test/", {}}}, 1).project)->findChild<QTabBar *>()->setFocus();
    QDialog selector;
    selector.show();
    // Another window has to be active, as when a tool is started from the selector. The main
    // window then only remembers which widget gets the keyboard when it becomes active again.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&selector));
    start(m_alder);
    // That remembered widget must lie in Alder's place or be the place itself; isAncestorOf() is
    // false for the widget itself, hence the second test.
    EXPECT_TRUE(alder->parentWidget()->isAncestorOf(m_form.focusWidget()) || alder->parentWidget() == m_form.focusWidget())
        << "the other tool would come back with the main window";
}

TEST_F(ProjectWindows, ToolsChangeTheirProjectInTheBox)
{
    const auto plugin = core::PluginManager()->ByName("Testtool");
    const int one = ApplySitesOffline({{"http://one.test/", {}}}, 1).project, two = ApplySitesOffline({{"http://two.test/", {}}}, 1).project;
    const int three = ApplySitesOffline({{"http://three.test/", {}}}, 1).project;
    StartTool(plugin, core::SiteManager()->ById(one));
    ProposeProject(two); // as when it has just been added
    StartTool(plugin, core::SiteManager()->ById(two));
    // The last frame belongs to the tool started last, the one on project two.
    const auto list = m_form.findChildren<zqVaxoCtrls::TTreeFrame *>().last();
    // Stands for a choice by the user. The tool must move its lock from two to three and remember
    // three.
    Q_EMIT list->Chosen(three);
    EXPECT_FALSE(zqVaxoCtrls::IsSiteLockedByPlugin(two, plugin));
    EXPECT_TRUE(zqVaxoCtrls::IsSiteLockedByPlugin(three, plugin));
    EXPECT_EQ(ReadToolLastProject(plugin), three);
    {
        // Project two was proposed above, but the tool has since moved to three, so the old
        // proposal must no longer count.
        Person person({[&](QWidget &window) {
            EXPECT_NE(window.findChild<zqVaxoCtrls::TTreeFrame *>()->Project(), two) << "the user has gone on to another";
        }, press(Qt::Key_Escape)});
        StartToolWithProject(plugin);
    }
    {
        // Project one is open in the first tool window, so the box asks. After No this tool stays
        // on three.
        Person person({click(QMessageBox::No)}); // the tool works there already: switch?
        Q_EMIT list->Chosen(one);
    }
    EXPECT_TRUE(zqVaxoCtrls::IsSiteLockedByPlugin(three, plugin));

    core::PluginFormManager()->FindByProjectAndPlugin(three, plugin)->GetForm()->GetWindow()->setProperty("fails", true);
    // The slots run directly within the emit, so the exception of the tool's window comes out
    // here.
    EXPECT_THROW(Q_EMIT list->Chosen(two), Exception);
    EXPECT_TRUE(zqVaxoCtrls::IsSiteLockedByPlugin(two, plugin)) << "it has gone over before it failed";
    const QPointer box = m_form.findChildren<zqVaxoCtrls::TProjectsBox *>().last();
    // The box must name the project that the tool now holds, also after the failure.
    EXPECT_EQ(box->currentText(), core::SiteManager()->ById(two)->GetDescription());

    QWidget *place = core::PluginFormManager()->FindByProjectAndPlugin(two, plugin)->GetForm()->GetWindow()->parentWidget();
    place->close();
    box->show();
    // Carries out the pending deletion now; otherwise it would wait for the event loop and the
    // checks below would find the window still there.
    QCoreApplication::sendPostedEvents(place, QEvent::DeferredDelete);
    // The QPointer would be null if the box had been deleted with the place. It must live on, but
    // hidden, although it was shown after the close.
    ASSERT_TRUE(box && box->isHidden()) << "nothing paints it without its window";
    // A text that no project has: if the changed list made the box look up its project again, the
    // text would be replaced.
    box->SetText("gone", {});
    Q_EMIT list->Changed();
    EXPECT_EQ(box->currentText(), "gone") << "nor does a changed list of projects ask for it";
}

TEST_F(ProjectWindows, ProjectsOfOneNameAreToldApart)
{
    const auto plugin = core::PluginManager()->ByName("Testtool");
    const int one = ApplySitesOffline({{"http://one.test/", "Shop"}}, 1).project;
    StartTool(plugin, core::SiteManager()->ById(one));
    const auto window = core::PluginFormManager()->FindByProjectAndPlugin(one, plugin);
    // As long as the name is unique, the address is left out.
    EXPECT_FALSE(window->GetButton()->toolTip().contains("one.test"));
    ApplySitesOffline({{"http://two.test/", "Shop"}}, 1);
    // The button gets its new text only once events are handled.
    QCoreApplication::processEvents();
    EXPECT_THAT(window->GetButton()->toolTip().toStdString(), testing::HasSubstr("Shop (one.test)"));
    zqVaxoCtrls::TProjectTree tree;
    tree.Reload();
    // Both are named "Shop", so the host is added in brackets; Alder, checked next, keeps its
    // plain name.
    EXPECT_EQ(tree.IndexOf(one).data().toString(), "Shop (one.test)");
    EXPECT_EQ(tree.IndexOf(m_alder).data().toString(), core::SiteManager()->ById(m_alder)->GetDescription());
    // Qt shows tool tips that look like markup as rich text, so a name must be escaped there or
    // its tags would be carried out.
    const int marked = ApplySitesOffline({{"http://three.test/", "<img src='/dev/zero'>"}}, 1).project; // in a list that somebody has sent
    // The tree shows the projects as they were at its last Reload(), so the new one needs another.
    tree.Reload();
    EXPECT_THAT(tree.IndexOf(marked).data(Qt::ToolTipRole).toString().toStdString(), testing::HasSubstr("&lt;img"));
}

TEST_F(ProjectWindows, TheJournalFollowsAToolAndTakesItsNotes)
{
    const auto plugin = core::PluginManager()->ByName("Testtool");
    const int one = m_alder, two = ApplySitesOffline({{"http://birch.test/", {}}}, 1).project;
    // Counts the journal's tasks for a project; zero stands for no. The journal must follow the
    // tool, so after a change the old project has no task left.
    const auto isRecorded = [](int project) {
        return std::ranges::count(core::manager<Logbookmgr::IJournal>("Logbookmgr")->GetTaskManager()->GetTasks(), project,
                                  &Logbookmgr::IJournalTask::GetProjectId);
    };
    m_form.show();
    m_form.UpdateCommands();
    // No tool is open yet, so there is nothing to write a note for.
    EXPECT_FALSE(m_form.Command("acCreateNote")->isEnabled());
    StartTool(plugin, core::SiteManager()->ById(one));
    const auto list = m_form.findChildren<zqVaxoCtrls::TTreeFrame *>().last();
    Q_EMIT list->Chosen(two);
    EXPECT_TRUE(!isRecorded(one) && isRecorded(two));

    Ref<core::ICapturedSiteLock> task; // takes the project at the last moment
    // The handler takes project one while the change to it is under way, so the change can't
    // succeed. The journal must then stay with two.
    QObject::connect(m_form.findChildren<zqVaxoCtrls::TProjectsBox *>().last(), &zqVaxoCtrls::TProjectsBox::OnChangingProject,
                     [&] { task = core::SiteManager()->Locks()->Capture(core::SiteManager()->ById(one), plugin, core::ITask::iid); });
    Q_EMIT list->Chosen(one);
    EXPECT_TRUE(!isRecorded(one) && isRecorded(two));

    QString asked;
    // The text is copied before the dialog closes, since the dialog may be gone when the check
    // runs.
    Person person({[&](QWidget &dialog) {
        asked = dialog.findChild<QLabel *>("lblHeader")->text();
        dialog.close();
    }});
    // One step for two clicks: exactly one of them may open the dialog. None would leave the step
    // untaken, and a second dialog would be reported as still open.
    for (int click = 0; click < 2; ++click)
        m_form.findChild<QAbstractButton *>("miJournalState")->click();
    EXPECT_EQ(asked, "Create Note for Ranking task");
}

TEST_F(ProjectWindows, SettingsStayOpenUntilTheyAreSaved)
{
    {
        // The first Return fails to save, and after the message the dialog is still there with
        // "kept" in it. Escape after a further change asks, No returns to the dialog, and the last
        // Return saves and closes.
        Person person({[](QWidget &dialog) { dialog.findChild<QLineEdit *>()->setText("kept"); }, press(Qt::Key_Return), click(QMessageBox::Ok),
                       [](QWidget &dialog) { EXPECT_EQ(dialog.findChild<QLineEdit *>()->text(), "kept"); },
                       [](QWidget &dialog) { QTest::keyClicks(dialog.findChild<QLineEdit *>(), QString(60, u'x')); }, press(Qt::Key_Escape),
                       click(QMessageBox::No), press(Qt::Key_Return)});
        m_form.RunCommand("acSettings");
    }
    // One failed and one successful attempt. The page is shared by the suite, so this holds only
    // while no other test saves the settings.
    EXPECT_EQ(m_settings->saves, 2);
}

// The DISABLED_ prefix keeps this endless loop out of normal runs; the test below starts it in a
// process of its own. It doesn't use the fixture, whose SetUp() would empty the table.
TEST(Child, DISABLED_AddsProjectsUntilKilled)
{
    OpenProjects();
    for (int i = 0;; ++i) {
        const QString url = QString("http://child%1.test/").arg(i);
        ASSERT_GT(ApplySitesOffline({{url, {}}}, 1).project, 0);
        // Printed only after the project was stored, so each address told is one that must survive
        // the kill.
        std::puts(qPrintable(url));
        // Output to a pipe is buffered, and a killed process would lose what is still in the
        // buffer.
        std::fflush(stdout);
    }
}

TEST_F(ProjectWindows, SurviveAKilledHost)
{
    const auto child = startChild("AddsProjectsUntilKilled");
    QByteArray told;
    // Ends after twenty addresses, or earlier if the child stops talking, so that a child which
    // fails to start can't hang the test.
    while (told.count("http://child") < 20 && child->waitForReadyRead())
        told += child->readAllStandardOutput();
    child->kill();
    child->waitForFinished();
    // The child may have written more between the last read and its end; those projects count as
    // well.
    told += child->readAllStandardOutput();
    OpenProjects();
    platform::Transaction transaction(ProjectsDatabase());
    platform::Query query(transaction, "SELECT URL FROM SITES");
    QStringList urls;
    while (query.next())
        urls += query.text(0);
    // Keeps whole lines only, which drops the test runner's own output and a last line cut short
    // by the kill.
    const QStringList added = QString(told).split('\n').filter(QRegularExpression("^http://child\\d+\\.test/$"));
    EXPECT_GE(added.size(), 20);
    // Checked in this direction only: the child may have been killed after storing a project but
    // before printing it, so the table may hold one more.
    for (const QString &url : added)
        EXPECT_TRUE(urls.contains(url)) << url;
}

/*
 * Tests the host's main window with one test tool and at least two projects, through real windows,
 * key presses and messages. The registry and the database are prepared once for the suite, while
 * each test gets a new main window; settings that a test changes therefore last into the next
 * unless it puts them back. Most effects arrive through the event loop, so tests let it settle
 * before they check. Modal dialogs block their caller, so whatever answers them is armed before
 * the call that opens them. Two disabled tests need a process of their own and are started by
 * enabled ones.
 */
#include "Coreforms/DSAMsg.h"
#include "Coreforms/Plugform.h"
#include "zqBase/Autobackup.h"
#include "zqBase/Ulogout.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "Timetabstub/Scheduler.h"
#include "ToyTasks.h"
#include "framework/contracts/Host.h"
#include "modal.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/ExceptionExtras.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/window/Help.h"
#include "zqVaxoKrnl/window/HostMessages.h"
#include "zqVaxoKrnl/tools/LastSession.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoKrnl/window/Tray.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/LoginDialog.h"
#include <QAbstractButton>
#include <QApplication>
#include <QDesktopServices>
#include <QDockWidget>
#include <QFile>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenuBar>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QTextEdit>
#include <QProcess>
#include <QScopeGuard>
#include <QSignalSpy>
#include <QTabWidget>
#include <QTemporaryDir>
#include <QTest>
#include <QTextBrowser>
#include <QTimer>
#include <QToolButton>
#include <QWindow>
#include <gmock/gmock.h>
#include <thread>

using namespace zqVaxoKrnl;
using testing::ElementsAre;

namespace {

// A host with one tool and two projects.
class Host : public testing::Test
{
protected:
    // Runs once, before the first main window: the tool has to be registered and the projects have
    // to exist by then. Quick Launch, tips, the resolution notice and the last session are
    // switched off, so that no test meets a window it didn't ask for.
    static void SetUpTestSuite()
    {
        platform::Registry::setValue(zqBase::RegPluginsKey(), "testtool.so",
                                     platform::libraryFolder() + "/../test-tools/Testtool.so");
        platform::Database projects = platform::openDatabase("zqVaxoKrnl.dll");
        for (const char *name : {"Fennick", "Alder"})
            platform::execute(projects,
                              "INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL) VALUES"
                              " (NEXT VALUE FOR GEN_SITE_ID, (SELECT FIRST 1 ID_FOLDER FROM FOLDERS), :NAME, 'www.a.test')",
                              {{"NAME", name}});
        core::Storage()->Configure(projects.file());
        for (const char *window : {"QuickLaunchMode", "miShowTips"})
            platform::Registry::setValue(UiKey(), window, false);
        Coreforms::DSAIdentsSetState("DesktopResolution", false);
        core::Storage()->Section("KERNEL")->Write("Resume Last Session", false);
    }
    // A failed assertion here keeps the test's body from running, so tests can use the tool and
    // the first two projects without checking them.
    void SetUp() override
    {
        RegisterExceptionExtras();
        m_form = std::make_unique<THostForm>();
        m_tool = core::PluginManager()->ByName("Testtool");
        m_projects = core::SiteManager()->Projects();
        ASSERT_TRUE(m_tool);
        ASSERT_GE(m_projects.size(), 2);
    }

    // Handling an event may post others, hence several rounds. Deferred deletions are sent
    // explicitly, because processEvents() alone may leave them waiting for the outer event loop.
    static void settle()
    {
        for (int i = 0; i < 5; ++i) {
            QCoreApplication::processEvents();
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
    }
    // Takes positions in m_projects, not project ids. It returns all open tools, including those
    // that were open before the call.
    QList<Ref<core::IPluginFormHelper>> open(const QList<int> &projects)
    {
        for (const int project : projects)
            StartTool(m_tool, m_projects[project]);
        settle();
        return core::PluginFormManager()->Helpers();
    }
    // The timer fires inside the question's own event loop and presses the button there. When no
    // question comes, the answer goes unused, so a test can tell from the result whether it was
    // asked.
    bool close(QMessageBox::StandardButton answer)
    {
        const QObject meanwhile; // else it answers a later test's question
        QTimer::singleShot(0, &meanwhile, [answer] {
            if (auto *question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget()))
                question->button(answer)->click();
        });
        return m_form->close();
    }
    QWidget *active() const
    {
        const auto *place = m_form->WindowArea()->currentSubWindow();
        return place ? place->widget() : nullptr;
    }

    std::unique_ptr<THostForm> m_form;
    Ref<core::IPluginHelper> m_tool;
    QList<Ref<core::ISiteGeneric>> m_projects;
};

// Keys typed in the first moment may have been meant for another window: neither the text nor
// Return may have an effect. After 800 ms the field takes keys as usual.
TEST(LoginDialog, AsksForWhatIsMissing)
{
    // The realm comes from a server. Its markup must be shown as plain text, and its 10,000
    // letters mustn't widen the dialog to 800 pixels or more.
    platform::SavedLogin login{.server = "http://www.shop.test", .realm = "<b>Orders</b>" + QString(10000, 'x'), .user = "anna", .refusal = "534 App password required"};
    bool save = false;
    QTimer::singleShot(0, [] {
        QWidget *dialog = QApplication::activeModalWidget();
        EXPECT_EQ(dialog->focusWidget(), dialog->findChild<QWidget *>("edPassword"));
        QTest::keyClicks(dialog->focusWidget(), "meant for another window");
        QTest::keyClick(dialog->focusWidget(), Qt::Key_Return);
        EXPECT_EQ(dialog->findChild<QLineEdit *>("edPassword")->text(), "");
        QTest::qWait(800);
        QTest::keyClicks(dialog->focusWidget(), "ok");
        EXPECT_EQ(dialog->findChild<QLineEdit *>("edPassword")->text(), "ok");
        EXPECT_LT(dialog->sizeHint().width(), 800);
        const auto labels = dialog->findChildren<QLabel *>();
        EXPECT_TRUE(std::ranges::any_of(labels, [](QLabel *label) { return label->text().startsWith("<b>Orders") && label->textFormat() == Qt::PlainText; }));
        EXPECT_TRUE(std::ranges::any_of(labels, [](QLabel *label) {
            return label->text() == "http://www.shop.test" && label->width() >= label->fontMetrics().horizontalAdvance(label->text());
        })) << "in one line";
        EXPECT_TRUE(std::ranges::any_of(labels, [](QLabel *label) { return label->text() == "534 App password required"; }));
        dialog->findChild<QLineEdit *>("edPassword")->setText("secret");
        dialog->findChild<QAbstractButton *>("cbSave")->click();
        dynamic_cast<QDialog &>(*dialog).accept();
    });
    // The call blocks until the timer's function has accepted the dialog; only then are the
    // password and the choice to save filled in.
    EXPECT_TRUE(AskLogin(login, save));
    EXPECT_EQ(login.password, "secret");
    EXPECT_TRUE(save);
}

} // namespace

// A tool has one window for a project, so opening the first project again brings its window
// forward. A project in use by one window can't be opened in another until that one has closed.
TEST_F(Host, ToolsOpenOncePerProject)
{
    core::Host()->openTool(m_tool->Info().name, m_projects[0]->GetId()); // as the scheduler does
    EXPECT_EQ(core::PluginFormManager()->Helpers().size(), 1);
    const auto windows = open({0, 1, 0});
    ASSERT_EQ(windows.size(), 2);
    EXPECT_EQ(windows[0]->GetButton()->text(), "Ranking :: " + m_projects[0]->GetDescription());
    EXPECT_EQ(active(), windows[0]->GetForm()->GetWindow()); // it came forward again
    EXPECT_TRUE(windows[0]->GetButton()->isChecked());
    EXPECT_FALSE(windows[1]->GetButton()->isChecked());
    EXPECT_TRUE(zqVaxoCtrls::IsSiteLockedByPlugin(m_projects[0]->GetId(), m_tool));
    // Bringing a window forward doesn't count as opening: the second project was the last to get a
    // new window.
    EXPECT_EQ(ReadToolLastProject(m_tool), m_projects[1]->GetId());

    EXPECT_FALSE(windows[0]->OpenProject(m_projects[1]));
    // The tool's widget sits in an MDI subwindow, and closing that frame is what a user does.
    windows[1]->GetForm()->GetWindow()->parentWidget()->close();
    settle();
    EXPECT_FALSE(IsSiteLocked(m_projects[1]->GetId()));
    EXPECT_TRUE(windows[0]->OpenProject(m_projects[1]));
    EXPECT_EQ(core::PluginFormManager()->Helpers().size(), 1);
}

// Changing the project may throw halfway. Afterwards the old project must still be locked and the
// new one free, or the new one couldn't be opened anywhere.
TEST_F(Host, AToolThatRefusesAProjectKeepsItsOwn)
{
    const auto windows = open({0});
    windows[0]->GetForm()->GetWindow()->setProperty("refuses", true);
    EXPECT_THROW(windows[0]->OpenProject(m_projects[1]), Exception);
    EXPECT_TRUE(IsSiteLocked(m_projects[0]->GetId()));
    EXPECT_FALSE(IsSiteLocked(m_projects[1]->GetId()));
}

TEST_F(Host, CloseAllPassesAWindowThatHasGoneMeanwhile)
{
    struct Question : QObject // of the first window; while it waits for its answer, the second one goes
    {
        QMdiSubWindow *other;
        bool eventFilter(QObject *, QEvent *event) override
        {
            // The exchange leaves a null pointer behind, so a second close event deletes nothing.
            // The other window is destroyed directly, without a close event, while the command is
            // still going through its windows.
            if (event->type() == QEvent::Close)
                delete std::exchange(other, nullptr);
            return false;
        }
    } question;
    open({0, 1});
    const auto places = m_form->WindowArea()->subWindowList();
    question.other = places[1];
    places[0]->installEventFilter(&question);
    m_form->RunCommand("acCloseAll");
    settle();
    EXPECT_TRUE(m_form->WindowArea()->subWindowList().isEmpty());
}

// A click on the button of the window in front minimises it, and the next window takes its place
// and its maximised state. A second click brings the first one back.
TEST_F(Host, TaskButtonsMinimiseAndBringBack)
{
    m_form->show();
    const auto windows = open({0, 1});
    const auto *first = windows[0]->GetForm()->GetWindow(), *second = windows[1]->GetForm()->GetWindow();
    EXPECT_EQ(active(), second);
    windows[1]->GetButton()->click();
    settle();
    EXPECT_EQ(active(), first);
    EXPECT_TRUE(first->parentWidget()->isMaximized()) << "as the other was";
    EXPECT_FALSE(second->isVisible());
    EXPECT_FALSE(windows[1]->GetButton()->isChecked());
    windows[1]->GetButton()->click();
    settle();
    EXPECT_EQ(active(), second);
    EXPECT_TRUE(second->isVisible());
    m_form->hide();
}

// Captions shrink in steps as the 700 pixels fill up. Two buttons show tool and project; with
// four, the project is dropped and "Ranking" stays; with six, not even that would help, so the
// full texts return and the long buttons are cut to one width, while a short one keeps its full
// size.
TEST_F(Host, TaskButtonsShowWhatFits)
{
    m_form->show();
    m_form->resize(1200, 700);
    TTaskBar bar;
    bar.resize(700, 30);
    bar.show();
    QList<TTaskButton *> buttons;
    const auto add = [&](const QString &tool, const QString &project) {
        buttons += bar.AddWindow({});
        buttons.last()->SetCaption(tool, project);
        settle();
    };
    // A button is whole when it is at least as wide as its caption wants.
    const auto isWhole = [](const TTaskButton *button) { return button->width() >= button->sizeHint().width(); };
    add("Ranking", "The Python documentation");
    add("Audit", "The Python documentation");
    EXPECT_EQ(buttons[0]->text(), "Ranking :: The Python documentation");
    EXPECT_TRUE(std::ranges::all_of(buttons, isWhole));
    add("Keywords", "The Python documentation");
    add("Scheduler", {});
    EXPECT_EQ(buttons[0]->text(), "Ranking");
    EXPECT_TRUE(std::ranges::all_of(buttons, isWhole));
    add("Popularity", "Another project with a very long name indeed");
    add("Popularity", "Another project with a very long name indeed");
    EXPECT_EQ(buttons[0]->text(), "Ranking :: The Python documentation");
    EXPECT_TRUE(isWhole(buttons[3])) << "short ones stay";
    EXPECT_EQ(buttons[0]->width(), buttons[5]->width());
    EXPECT_LE(buttons[5]->geometry().right(), 700);
}

TEST_F(Host, QuickLaunchGivesWayToTheMainWindow)
{
    m_form->show();
    settle();
    const auto quickLaunch = [&]() -> QWidget * {
        const auto dialogs = m_form->findChildren<QDialog *>();
        const auto found = std::ranges::find_if(dialogs, [](const QDialog *dialog) { return dialog->windowTitle() == "Quick Launch" && dialog->isVisible(); });
        return found == dialogs.end() ? nullptr : *found;
    };
    m_form->RunCommand("acQuickLaunch");
    settle();
    ASSERT_TRUE(quickLaunch());
    bool pressed = false;
    QObject::connect(m_form->Command("acCascade"), &QAction::triggered, [&] { pressed = true; });
    m_form->Command("acCascade")->setShortcut(QKeySequence("Ctrl+F9"));
    open({0});
    // A shortcut of the main window has to work while Quick Launch has the keyboard, and using it
    // closes Quick Launch.
    QTest::keyClick(quickLaunch()->windowHandle(), Qt::Key_F9, Qt::ControlModifier);
    settle();
    EXPECT_TRUE(pressed);
    EXPECT_FALSE(quickLaunch());

    m_form->RunCommand("acQuickLaunch");
    settle();
    ASSERT_TRUE(quickLaunch());
    // A click on its own surface must not close it; only work in the main window does.
    QTest::mouseClick(quickLaunch(), Qt::LeftButton, {}, {300, 20});
    EXPECT_TRUE(quickLaunch());
    QPointer closed = quickLaunch();
    // This dialog lives on the stack but is a child of Quick Launch. Qt deletes children with
    // their parent, so it has to be released before Quick Launch is destroyed, which the null
    // pointer below proves has happened.
    const QDialog waiting(quickLaunch()); // closed already, while its caller still waits for the network
    QTest::mouseClick(core::PluginFormManager()->Helpers()[0]->GetButton(), Qt::LeftButton);
    settle();
    EXPECT_FALSE(closed);
    // The click that closed Quick Launch also reached the task button, which minimised the tool in
    // front.
    EXPECT_FALSE(core::PluginFormManager()->Helpers()[0]->GetForm()->GetWindow()->isVisible());

    ASSERT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), ""); // it has Enter press buttons
    m_form->RunCommand("acQuickLaunch");
    auto *cross = quickLaunch()->findChild<QToolButton *>("btClose");
    int clicks = 0;
    QObject::connect(cross, &QToolButton::clicked, [&] { ++clicks; });
    // Qt and the skin could both react to Return; the button may be pressed only once.
    QTest::keyClick(cross, Qt::Key_Return);
    EXPECT_EQ(clicks, 1);
    // The skin applies to the whole application and would change the sizes and keys of later
    // tests.
    zqStSkins::SkinManager().Clear();
    m_form->hide();
}

// A maximised tool puts its close button in the corner of the menu bar, where other buttons stand
// too. They mustn't overlap, neither at first nor after the tool has been minimised and brought
// back.
TEST_F(Host, AToolsCrossStandsBesideTheFullScreenButton)
{
    m_form->show();
    const auto windows = open({0});
    static_cast<QWidget *>(active()->parent())->showMaximized();
    for (const char *when : {"opened", "brought back"}) {
        settle();
        const QWidget *cross = m_form->menuBar()->cornerWidget();
        ASSERT_TRUE(cross && cross->isVisible()) << when;
        for (const QToolButton *button : m_form->menuBar()->findChildren<QToolButton *>())
            EXPECT_FALSE(button->isVisible() && button->geometry().intersects(cross->geometry())) << when;
        windows[0]->GetButton()->click();
        settle();
        windows[0]->GetButton()->click();
    }
    m_form->hide();
}

TEST_F(Host, AHeldKeyClosesOneToolNotAll)
{
    m_form->show();
    open({0, 1});
    const auto hold = [&](Qt::Key key) {
        // One real key press followed by two automatic repeats, as from a key that is held down.
        // They go through Qt's shortcut handling, which a plain key event to a widget might
        // bypass.
        for (const bool again : {false, true, true}) {
            qt_sendShortcutOverrideEvent(m_form->windowHandle(), 0, key, Qt::ControlModifier, {}, again);
            settle();
        }
    };
    int cascaded = 0;
    QObject::connect(m_form->Command("acCascade"), &QAction::triggered, [&] { ++cascaded; });
    m_form->Command("acCascade")->setShortcut(QKeySequence("Ctrl+F9"));
    hold(Qt::Key_F9);
    EXPECT_EQ(cascaded, 1);
    // Ctrl+W held down closes one of the two tools; the repeats must leave the other. Ctrl+F4 then
    // closes that one.
    hold(Qt::Key_W);
    EXPECT_EQ(core::PluginFormManager()->Helpers().size(), 1);
    hold(Qt::Key_F4);
    EXPECT_EQ(core::PluginFormManager()->Helpers().size(), 0);
    m_form->hide();
}

// The window is closed while the menu of its task button is open, and then a command of that menu
// is chosen. The command must cope with a window that no longer exists.
TEST_F(Host, AToolMayGoWhileItsMenuIsOpen)
{
    m_form->show();
    open({0});
    auto *place = m_form->WindowArea()->currentSubWindow();
    QWidget *button = nullptr;
    for (QToolButton *each : m_form->findChildren<QToolButton *>()) {
        // The button is recognised by its tooltip, which contains the project's description.
        if (each->toolTip().contains(m_projects[0]->GetDescription()))
            button = each;
    }
    ASSERT_TRUE(button);
    // Armed before the signal is sent, because the function has to run while the menu is open.
    QTimer::singleShot(0, [&] {
        auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        place->close();
        settle();
        menu->actions().first()->trigger();
        menu->close();
    });
    Q_EMIT button->customContextMenuRequested({});
    m_form->hide();
}

// Ctrl+Tab usually changes between tools, but within a dialog it belongs to the dialog's tabs. It
// works from a page and from a field beside the tabs, so two presses lead from the first page to
// the third.
TEST_F(Host, CtrlTabTurnsThePagesOfAToolsDialog)
{
    m_form->show();
    open({0, 1});
    QWidget *const tool = active();
    QDialog dialog(tool);
    QTabWidget tabs(&dialog);
    QLineEdit outside(&dialog);
    for (const char *page : {"One", "Two", "Three"})
        tabs.addTab(new QLineEdit, page);
    dialog.show();
    QTest::keyClick(tabs.currentWidget(), Qt::Key_Tab, Qt::ControlModifier);
    QTest::keyClick(&outside, Qt::Key_Tab, Qt::ControlModifier);
    EXPECT_EQ(tabs.currentIndex(), 2);
    EXPECT_EQ(active(), tool);
    m_form->hide();
}

// The list is saved as one line per tool with its project's id. One of the two starts fails, and
// the other must still take place.
TEST_F(Host, OpensTheToolsOfTheLastSession)
{
    open({0, 1});
    SaveLastSession();
    EXPECT_EQ(core::Storage()->Section("KERNEL")->Read("Last Session").toString(),
              QStringLiteral("\r\nTesttool=%1\r\nTesttool=%2").arg(m_projects[0]->GetId()).arg(m_projects[1]->GetId()));
    // The old window has to go before the new one is made, as both would use the same managers.
    m_form.reset();
    m_form = std::make_unique<THostForm>();
    Coreforms::DSAIdentsSetState("confirmation_last_session", false);
    qApp->setProperty("fails", true);
    ResumeLastSession();
    settle();
    const auto opened = core::PluginFormManager()->Helpers();
    ASSERT_EQ(opened.size(), 1) << "one fails";
    EXPECT_EQ(opened[0]->GetLock()->GetSite(), m_projects[1]);
}

// Of the two saved entries, the one with the missing project isn't offered, so the question lists
// a single tool. Even with tips switched on, none may follow the question.
TEST_F(Host, ShowsNoTipAfterItsQuestionAboutTheLastSession)
{
    open({0});
    SaveLastSession();
    m_form.reset();
    m_form = std::make_unique<THostForm>();
    const auto kept = core::Storage()->Section("KERNEL");
    kept->Write("Last Session", kept->Read("Last Session").toString() + "\r\nTesttool=99999"); // its project has been deleted
    Coreforms::DSAIdentsSetState("confirmation_last_session", true);
    QAction *tips = m_form->Command("miShowTips");
    tips->setChecked(true);
    inDialog("Confirmation", [](QDialog &question) {
        EXPECT_EQ(control<QListWidget>(question, "clBox").count(), 1);
        question.reject();
    });
    inDialog("Did you know", [](QDialog &tip) { ADD_FAILURE(), tip.reject(); });
    m_form->RunCommand("acResumeLastSession");
    // Switched off again, or the next tests would meet a tip.
    tips->setChecked(false);
}

// The click brings the first window to the front after the second was opened. Restoring opens them
// in order, which alone would leave the second in front.
TEST_F(Host, HasTheToolInFrontThatWasThereInTheLastSession)
{
    open({0, 1})[0]->GetButton()->click();
    settle();
    SaveLastSession();
    m_form.reset();
    m_form = std::make_unique<THostForm>();
    Coreforms::DSAIdentsSetState("confirmation_last_session", false);
    ResumeLastSession();
    settle();
    const auto opened = core::PluginFormManager()->Helpers();
    ASSERT_EQ(opened.size(), 2);
    EXPECT_EQ(active(), opened[0]->GetForm()->GetWindow());
    // Counts the project boxes that aren't hidden: just one of them may be shown, not one for each
    // tool.
    EXPECT_EQ(std::ranges::count(m_form->findChildren<zqVaxoCtrls::TProjectsBox *>(), false, &QWidget::isHidden), 1);
}

// Goes through the four combinations of maximised and full screen, ending and rebuilding the
// window each time. Only the maximised state comes back, and the normal place must survive all of
// them, so it can't be taken from the size of a maximised window.
TEST_F(Host, ComesBackWhereItWas)
{
    const QRect place(30, 60, 740, 700);
    m_form->showNormal();
    m_form->setGeometry(place);
    for (const bool maximized : {false, true}) {
        for (const bool fullScreen : {false, true}) {
            if (maximized)
                m_form->showMaximized();
            if (fullScreen) {
                m_form->RunCommand("acFullScreen");
                m_form->setWindowState(Qt::WindowFullScreen); // desktops don't tell that it is maximised as well
            }
            m_form.reset();
            m_form = std::make_unique<THostForm>();
            EXPECT_EQ(m_form->isMaximized(), maximized) << fullScreen;
            EXPECT_EQ(m_form->normalGeometry(), place);
        }
    }
}

// Blocks are counted: the end of the inner one releases nothing while the outer one lasts. Then
// the commands run in the order in which they were posted.
TEST_F(Host, CommandsWaitWhileTheyAreBlocked)
{
    QStringList ran;
    bool enabled = true;
    const auto note = [&](const QString &parameter) { ran.append(parameter); };
    m_form->AddCommand("acNote", {.enabled = [&] { return enabled; }}, note);
    {
        const ActionBlock outer;
        {
            const ActionBlock inner;
            PostAction("acNote", "1");
            // The scheme is matched without regard to case, and only the part up to the second
            // question mark is the parameter, so this runs with "2".
            OpenHostLink("ACTION://HostForm/acNote?2?3");
        }
        PostAction("acNote");
        settle();
        EXPECT_TRUE(ran.isEmpty());
    }
    settle();
    EXPECT_THAT(ran, ElementsAre("1", "2", ""));
    // A disabled command is dropped, and a link to a name that is no command does nothing; the
    // count stays at three.
    enabled = false;
    PostAction("acNote");
    OpenHostLink("action://HostForm/objectName");
    settle();
    EXPECT_EQ(ran.size(), 3);
}

// The window is built hidden, as in the tray. A link posted on the channel must show it, whoever
// sent it.
TEST_F(Host, ComesOutOfTheTrayForAMessagesLink)
{
    ASSERT_TRUE(m_form->isHidden());
    core::EventManager()->Channel("ui.notify.forms")->Post(std::make_shared<Object<core::IHostLinkWindow>>(), 10, "scheduler://task-run-error/7");
    EXPECT_TRUE(m_form->isVisible());
    m_form->hide();
}

TEST_F(Host, AQuestionFollowsItOutOfTheTray)
{
    QMessageBox question(QMessageBox::Question, "Radovoz", "Save changes?", QMessageBox::Yes | QMessageBox::No, m_form.get());
    inDialog("Radovoz", [&](QDialog &) {
        // Two changes of visibility mean that the question was hidden and shown again, which puts
        // it above the window that has just appeared.
        const QSignalSpy shown(question.windowHandle(), &QWindow::visibleChanged);
        ShowFromTray();
        EXPECT_TRUE(question.isVisible());
        EXPECT_EQ(shown.size(), 2) << "the main window, which is new, lies on it";
        question.button(QMessageBox::Yes)->click();
    });
    EXPECT_EQ(question.exec(), QMessageBox::Yes);
    m_form->hide();
}

// The report is XML, so the angle brackets of the message have to be escaped, and each open tool
// is listed with its project.
TEST_F(Host, ReportsTellWhatWasOpen)
{
    open({0});
    zqBase::CreateReport("It <broke>");
    const QString report = QString::fromUtf8(platform::readFile(zqBase::ExceptionLogFile()));
    EXPECT_TRUE(report.contains("<Text>It &lt;broke&gt;</Text>"));
    EXPECT_TRUE(
        report.contains(QStringLiteral("    <Item Name=\"IPluginForm\" Plugin=\"Testtool\" Site=\"%1\" SID=\"%2\" SSID=\"0\"/>")
                            .arg(m_projects[0]->GetDescription())
                            .arg(m_projects[0]->GetId())))
        << report;
}

TEST_F(Host, ReportCommandsFollowTheFrontTool)
{
    const auto states = [&] {
        QList<bool> enabled;
        for (const char *name : {"acPrint", "acPrintPreview", "acExport", "acMailTo", "acPublish"})
            enabled.append(m_form->Command(name)->isEnabled());
        return enabled;
    };
    const auto send = [&](int action, int bits) {
        platform::sendMessage(platform::handleOf(m_form.get()), WM_REPORTACTIONS, action, bits);
    };
    // With -1 as the action, the bits set all commands at once: 5 is binary 101, the first and the
    // third. Otherwise the action names one command and the second value switches it; 2 is the
    // preview, and 7 names none and changes nothing.
    send(-1, 5);
    EXPECT_THAT(states(), ElementsAre(true, false, true, false, false));
    send(2, 1);
    send(7, 0);
    EXPECT_THAT(states(), ElementsAre(true, true, true, false, false));
    send(-1, -1); // no tool is open
    EXPECT_THAT(states(), ElementsAre(false, false, false, false, false));

    m_form->show();
    const auto windows = open({0, 1});
    // The first tool answers the host's query with 3, binary 11, so print and preview are on
    // whenever it is in front. The second gives no answer, and all commands go off for it.
    platform::handleMessages(windows[0]->GetForm()->GetWindow(), [](const platform::Message &message) {
        return message.id == WM_QUERYREPORTACTIONS ? std::optional<qintptr>(3) : std::nullopt;
    });
    m_form->RunCommand("acTileVertical"); // both stay visible
    for (const int front : {0, 1, 0}) {
        m_form->WindowArea()->setActiveSubWindow(qobject_cast<QMdiSubWindow *>(windows[front]->GetForm()->GetWindow()->parentWidget()));
        settle();
        EXPECT_THAT(states(), ElementsAre(front == 0, front == 0, false, false, false));
    }
}

// While a message waits, an equal one isn't added; case doesn't matter, but the kind does.
// Messages with a function to call are all kept, since each has its own answer. Of five calls,
// four boxes remain.
TEST_F(Host, TellsAMessageOnceWhileItWaits)
{
    m_form->show();
    QStringList told;
    int accepted = 0;
    const auto tell = [&](const char *text, core::LogKind kind, const std::function<void()> &then = {}) {
        zqVaxoUtils::ShowMessageAsync(text, "Title", kind, then);
    };
    // Told from another thread and joined at once, so it surely comes before the others.
    std::jthread([&] { tell("Done", core::LogInformation); }).join();
    tell("DONE", core::LogInformation);
    tell("Done", core::LogWarning);
    tell("Go on?", core::LogInformation, [&] { ++accepted; });
    tell("Go on?", core::LogInformation, [&] { ++accepted; });
    for (int i = 0; i < 4; ++i) {
        inDialog("Title", [&](QDialog &box) {
            told += dynamic_cast<QMessageBox &>(box).text();
            // The second "Go on?" is cancelled, so only one of the two functions may be called.
            press(box, told.last() == "Go on?" && told.count("Go on?") == 2 ? QDialogButtonBox::Cancel : QDialogButtonBox::Ok);
        });
    }
    settle();
    EXPECT_THAT(told, testing::UnorderedElementsAre("Done", "Done", "Go on?", "Go on?"));
    EXPECT_EQ(accepted, 1);
}

TEST_F(Host, ClosesWhenItsToolsAgree)
{
    const auto windows = open({0, 1});
    QWidget *busy = windows[0]->GetForm()->GetWindow();
    busy->setProperty("refuses", true);
    busy->setProperty("busy", true);
    // The message that lets a waiting close go on must do nothing when no close has begun.
    platform::sendMessage(platform::handleOf(m_form.get()), WM_CLOSECONTINUE); // nobody closes yet
    EXPECT_FALSE(m_form->IsClosing());
    inDialog("Confirmation", [&](QDialog &question) {
        EXPECT_EQ(dynamic_cast<QMessageBox &>(question).text(), "Still at work: " + busy->windowTitle() + "\nDo you want to close Sorvane?");
        question.reject();
    });
    EXPECT_FALSE(m_form->close());
    EXPECT_FALSE(m_form->IsClosing());
    // Closing has begun but isn't finished: the refusing tool makes close() return false, while
    // the window goes on waiting for it.
    EXPECT_FALSE(close(QMessageBox::Yes));
    EXPECT_TRUE(m_form->IsClosing());
    EXPECT_EQ(core::PluginFormManager()->Helpers().size(), 1); // the other one has agreed

    // Giving up the close must also open again the tool that had agreed and gone, with its
    // project.
    platform::sendMessage(platform::handleOf(m_form.get()), WM_CLOSEABORT);
    EXPECT_FALSE(m_form->IsClosing());
    EXPECT_EQ(core::PluginFormManager()->Helpers().size(), 2) << "all is as it was";
    busy->setProperty("refuses", false);
    EXPECT_TRUE(close(QMessageBox::Yes));
    EXPECT_TRUE(core::PluginFormManager()->Helpers().isEmpty());
    EXPECT_EQ(ReadToolLastProject({}), m_projects[1]->GetId()) << "opened last, and offered at the next start";
}

// The desktop waits for the answer, and later for nothing.
TEST_F(Host, AsksBeforeALogOutAboutWhatIsTyped)
{
    struct Letter : QDialog
    {
        using QDialog::QDialog;
        bool mayDrop = false;
        std::vector<std::unique_ptr<QWidget>> notices{}; // they go while it asks
        void reject() override
        {
            // Destroys widgets while MayLogOut() is still going through the windows, so a list
            // made beforehand would hold dangling pointers.
            notices.clear();
            mayDrop ? QDialog::reject() : void();
        }
    };
    // Runs once for each kind of text field. Untouched, nothing is asked; with typed text the
    // question comes, and the log-out is refused while the letter stays open. The settings dialog,
    // where nothing was typed, must stay as it is.
    const auto test = [this](auto text) {
        Letter letter(m_form.get());
        QDialog settings(m_form.get());
        text->setParent(&letter);
        letter.show();
        settings.show();
        int questions = 0;
        // Counts the calls and allows each, so the totals show when a question was about to be
        // asked.
        const auto mayAsk = [&] { return ++questions > 0; };
        EXPECT_TRUE(m_form->MayLogOut(mayAsk));
        EXPECT_EQ(questions, 0);
        QTest::keyClicks(text, QString(60, u'x'));
        EXPECT_FALSE(m_form->MayLogOut(mayAsk)) << "the user stays with it";
        letter.mayDrop = true;
        // Made after the letter, so they follow it among the windows and vanish as soon as it is
        // asked to close.
        for (int i = 0; i < 20; ++i)
            letter.notices.push_back(std::make_unique<QWidget>());
        EXPECT_TRUE(m_form->MayLogOut(mayAsk));
        EXPECT_EQ(questions, 2);
        EXPECT_TRUE(letter.isHidden() && settings.isVisible());
    };
    test(new QPlainTextEdit);
    test(new QTextEdit); // a partner's letter may have bold text and links
    test(new QLineEdit); // the header of all reports
}

// A signal, or a log-out while it is in the tray.
TEST_F(Host, EndsWhenItsToolsHaveSaved)
{
    auto *tool = dynamic_cast<Coreforms::TPluginForm *>(open({0})[0]->GetForm()->GetWindow());
    tool->setProperty("saves", true);
    bool hasSaved = false;
    // Keeps the plain pointer, because reset() empties m_form before it destroys the window;
    // asking m_form inside the handler would find null.
    QObject::connect(tool, &Coreforms::TPluginForm::OnPluginFormTerminate, [&, form = m_form.get()] { hasSaved = form->IsClosing(); });
    core::Host()->toolRefused(); // another one, whose question got no answer any more
    m_form.reset();
    EXPECT_TRUE(hasSaved);
}

// Closing is put off, not refused: when the mail is done, the window closes its tools without a
// second call to close().
TEST_F(Host, ClosesAfterAMailThatIsOnItsWay)
{
    open({0});
    auto mail = std::make_unique<zqDialogUtils::MailSplash>(m_form.get());
    EXPECT_FALSE(close(QMessageBox::Yes));
    settle();
    EXPECT_EQ(core::PluginFormManager()->Helpers().size(), 1);
    mail.reset();
    settle();
    EXPECT_TRUE(core::PluginFormManager()->Helpers().isEmpty());
}

TEST_F(Host, ClosesAlsoWhenItsSettingsCantBeWritten)
{
    open({0});
    // A folder under the name of the temporary file makes writing the registry fail. The guard
    // removes it at the end, even after a failed assertion, or later tests couldn't save either.
    const QString inTheWay = platform::programFolder() + "/registry.json.new";
    ASSERT_TRUE(QDir().mkdir(inTheWay));
    const auto free = qScopeGuard([&] { QDir().rmdir(inTheWay); });
    bool closed = false;
    QObject::connect(m_form.get(), &THostForm::Closed, [&closed] { closed = true; });
    // Answers No if a question should come, so success also proves that there was none.
    EXPECT_TRUE(close(QMessageBox::No)) << "nobody asks where nothing is at work";
    EXPECT_TRUE(closed);
}

TEST_F(Host, TellsOfScheduledTasksThatItsEndWouldStop)
{
    core::Core()->Register("Timetabler", {}); // that of an earlier host has shut down
    const auto scheduler = core::manager<Timetabstub::IScheduler>("Timetabler");
    const auto task = scheduler->ScheduleManager()->NewTaskDefinition(std::make_shared<toys::Helper>("Toy"), nullptr);
    task->SetTransient(true);
    const auto next = scheduler->ScheduleManager()->NewTaskDefinition(std::make_shared<toys::Helper>("Toy"), nullptr);
    next->SetTransient(true);
    scheduler->RunNow(task, true);
    inDialog("Confirmation", [&](QDialog &question) {
        EXPECT_EQ(dynamic_cast<QMessageBox &>(question).text(), "Scheduled tasks are still running or waiting.\nDo you want to close Sorvane?");
        // A question doesn't stop the scheduler: a task started while it is open runs at once
        // instead of waiting for the answer.
        scheduler->RunNow(next, false);
        settle();
        EXPECT_FALSE(next->IsQueued()) << "the question may stand there all night";
        question.reject();
    });
    EXPECT_FALSE(m_form->close());
    // Once nothing runs or waits any more, the close needs no confirmation.
    scheduler->StopRunningTasks();
    settle();
    EXPECT_TRUE(close(QMessageBox::No)) << "nobody asks";
}

// The tool saves before it goes, so close() returns false and the end comes later. A task started
// in between has to stay in the queue, or the end would interrupt it.
TEST_F(Host, StartsNoWaitingTaskWhileItCloses)
{
    core::Core()->Register("Timetabler", {}); // that of an earlier host has shut down
    const auto scheduler = core::manager<Timetabstub::IScheduler>("Timetabler");
    const auto task = scheduler->ScheduleManager()->NewTaskDefinition(std::make_shared<toys::Helper>("Toy"), nullptr);
    task->SetTransient(true);
    open({0})[0]->GetForm()->GetWindow()->setProperty("saves", true);
    bool closed = false;
    QObject::connect(m_form.get(), &THostForm::Closed, [&closed] { closed = true; });
    EXPECT_FALSE(m_form->close());
    scheduler->RunNow(task, false);
    settle();
    EXPECT_TRUE(task->IsQueued());
    // Waits for the real end, so that the closing doesn't run on into the next test.
    EXPECT_TRUE(QTest::qWaitFor([&] { return closed; }, 20'000));
}

// Its delayed start may switch it on while a tool asks whether to save.
TEST_F(Host, ClosesAlsoWhenTheSchedulerIsSwitchedOnMeanwhile)
{
    const auto scheduler = core::manager<Timetabstub::IScheduler>("Timetabler");
    QWidget *busy = open({0})[0]->GetForm()->GetWindow();
    busy->setProperty("refuses", true);
    EXPECT_FALSE(close(QMessageBox::Yes));
    scheduler->SetActive(true);
    bool closed = false;
    QObject::connect(m_form.get(), &THostForm::Closed, [&closed] { closed = true; });
    busy->setProperty("refuses", false);
    busy->close();
    settle();
    EXPECT_TRUE(closed);
}

// "Exit" of the tray, or an update that waits for the end, while a function of a tool has a dialog open.
TEST_F(Host, DISABLED_ClosesWhileAToolAsks)
{
    // The only window is hidden, so Qt could end the loop as soon as the dialog closes. Here the
    // loop must end through Closed alone.
    QApplication::setQuitOnLastWindowClosed(false);
    QObject::connect(m_form.get(), &THostForm::Closed, [] { QCoreApplication::exit(); });
    QWidget *tool = open({0})[0]->GetForm()->GetWindow();
    m_form->show();
    m_form->hide(); // as in the tray
    qsizetype openAfterTheDialog = 0;
    QTimer::singleShot(0, [&] {
        // The dialog stands on the stack of a function of the tool. If the tool were destroyed
        // first, it would take the dialog with it while exec() is still running.
        QDialog dialog(tool);
        QTimer::singleShot(0, m_form.get(), &QWidget::close);
        dialog.exec();
        openAfterTheDialog = core::PluginFormManager()->Helpers().size();
    });
    platform::Application::run();
    // The tool was still there when its dialog returned, and it had gone by the end of the loop.
    EXPECT_EQ(openAfterTheDialog, 1);
    EXPECT_TRUE(core::PluginFormManager()->Helpers().isEmpty());
}

TEST_F(Host, EndsDialogsBeforeTheToolsThatAsk)
{
    // The exit code is 0 when the test passes, and a crash gives another value. GoogleTest also
    // returns 0 when the filter matches nothing, so the name here must follow any renaming of the
    // test.
    EXPECT_EQ(QProcess::execute(QCoreApplication::applicationFilePath(),
                                {"--gtest_also_run_disabled_tests", "--gtest_filter=Host.DISABLED_ClosesWhileAToolAsks"}),
              0);
}

TEST_F(Host, DISABLED_HasNoFeatures)
{
    EXPECT_FALSE(m_form->findChild<QAction *>("PluginForm_Testtool"));
}

TEST_F(Host, StartsWithoutItsTools)
{
    // Checked first in this process, where tools are loaded; otherwise the absence in the other
    // process would prove nothing.
    EXPECT_TRUE(m_form->findChild<QAction *>("PluginForm_Testtool"));
    EXPECT_EQ(QProcess::execute(QCoreApplication::applicationFilePath(),
                                {"--gtest_also_run_disabled_tests", "--gtest_filter=Host.DISABLED_HasNoFeatures", "-noplugins"}),
              0);
}

// The log stays hidden until the first message for it arrives, and the message gets a tab named
// after its tool.
TEST_F(Host, ShowsMessages)
{
    const auto *log = m_form->findChild<QDockWidget *>("ToolMessenger");
    EXPECT_TRUE(log->isHidden());
    zqVaxoUtils::MessageToMeX("Testtool", m_projects[0]->GetId(), "It is done.", core::MessageWindow);
    EXPECT_FALSE(log->isHidden());
    EXPECT_EQ(log->findChild<QTabWidget *>()->tabText(0), "Testtool");
    m_form->UpdateCommands();
    EXPECT_TRUE(m_form->Command("acNotificationHistory")->isEnabled());
}

TEST_F(Host, TellsOfADueBackupWhileItStaysOpen)
{
    int told = 0;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &) { ++told; });
    const QByteArray zone = qgetenv("TZ");
    // The time zone belongs to the whole process. Where none was set it has to be removed again,
    // as an empty value isn't the same.
    const auto restore = qScopeGuard([&] { zone.isNull() ? qunsetenv("TZ") : qputenv("TZ", zone); });
    auto *timer = m_form->findChild<QTimer *>("TimerBackups");
    EXPECT_LE(timer->intervalAsDuration(), std::chrono::hours(1)) << "it stands still while a notebook sleeps, so it can't count a day";
    // Moves the local date by changing the zone, has the timer fire at once, and returns how many
    // messages came since the last call. The sign in "Etc/GMT+12" is reversed: it lies 12 hours
    // behind UTC, Kiritimati 14 ahead, which makes the 26 hours.
    const auto toldIn = [&](const char *otherZone) {
        qputenv("TZ", otherZone);
        timer->start(0);
        settle();
        return std::exchange(told, 0);
    };
    EXPECT_EQ(toldIn("Pacific/Kiritimati"), 0) << "nobody wants any";
    platform::Registry::setValue(zqBase::AutobackupKey(), "AutoBackup", true);
    EXPECT_EQ(toldIn("Etc/GMT+12"), 1) << "26 hours away it is always another day";
    EXPECT_EQ(toldIn("Etc/GMT+12"), 0) << "once a day";
    platform::Registry::removeKey(zqBase::AutobackupKey());

    zqBase::TellAtStart("The disk was full.");
    // The failure is told by the first start of the services and then forgotten, so the second
    // tells nothing.
    for (const int expected : {1, 0}) {
        m_form->StartServices();
        EXPECT_EQ(std::exchange(told, 0), expected) << "of what failed before the start, once";
    }
}

TEST_F(Host, ShowsWhatItsServicesTellWhileItStarts)
{
    const auto forgetJournal = [] { core::Core()->Register("Logbookmgr", {}); };
    const QString file = platform::programFile("DB/journal.qdb");
    m_form.reset();
    // Makes the next use create the journal's manager anew, so that it opens the damaged file. It
    // is done again after the file has been restored, so that later tests get a working journal.
    forgetJournal();
    const QByteArray sound = platform::readFile(file);
    platform::writeFile(file, "damaged");
    m_form = std::make_unique<THostForm>();
    platform::writeFile(file, sound);
    forgetJournal();
    const auto *log = m_form->findChild<QDockWidget *>("ToolMessenger");
    ASSERT_FALSE(log->isHidden());
    EXPECT_EQ(log->findChild<QTabWidget *>()->tabText(0), "Journal");
}

// The log can't be seen or used behind a modal dialog, so the error comes in a box of its own. Of
// two errors in a row, the first is the one shown.
TEST_F(Host, TellsErrorsOverADialogThatHidesTheLog)
{
    QDialog dialog;
    QString told;
    inDialog("Sorvane", [&](QDialog &box) {
        told = static_cast<QMessageBox &>(box).text();
        box.accept();
        // Ends the outer dialog too, or exec() below wouldn't return.
        dialog.accept();
    });
    QTimer::singleShot(0, &dialog, [] {
        for (const char *error : {"This is no text file.", "another"})
            AppException(Exception(error));
    });
    dialog.exec();
    EXPECT_EQ(told, "This is no text file.");
}

// The log is hidden when the window goes, yet its side and width must be kept and used when a
// message shows it again.
TEST_F(Host, KeepsThePlaceOfItsMessages)
{
    const auto shownLog = [this] {
        m_form->show();
        settle();
        zqVaxoUtils::MessageToMeX("Testtool", -1, "It is done.", core::MessageWindow);
        settle();
        return m_form->findChild<QDockWidget *>("ToolMessenger");
    };
    QDockWidget *log = shownLog();
    m_form->addDockWidget(Qt::RightDockWidgetArea, log);
    m_form->resizeDocks({log}, {333}, Qt::Horizontal);
    settle();
    log->hide();
    m_form.reset();
    m_form = std::make_unique<THostForm>();
    log = shownLog();
    EXPECT_EQ(m_form->dockWidgetArea(log), Qt::RightDockWidgetArea);
    EXPECT_EQ(log->width(), 333);
    // Back to the bottom, since the place is remembered and later tests would find it on the
    // right.
    m_form->addDockWidget(Qt::BottomDockWidgetArea, log);
}

// An empty topic opens the index, and a place within a page is passed on. A page that doesn't
// exist opens nothing and gives false, even with a place in it.
TEST(Help, OpensPlacesInAPage)
{
    const QTemporaryDir book;
    for (const char *page : {"index.htm", "codes.htm"})
        ASSERT_TRUE(QFile(book.filePath(page)).open(QIODevice::WriteOnly));
    const struct { const char *topic, *opened; } cases[] = {
        {"", "index.htm"},
        {"codes.htm", "codes.htm"},
        {"codes.htm#P12", "codes.htm#P12"},
        {"missing.htm#P12", ""},
    };
    for (const auto &c : cases) {
        QTextBrowser browser;
        // Sends file links to this browser instead of a program of the desktop. The handler has to
        // be removed before the browser is destroyed at the end of each round.
        QDesktopServices::setUrlHandler("file", &browser, "setSource");
        EXPECT_EQ(OpenHelp(book.path(), c.topic), *c.opened != 0) << c.topic;
        EXPECT_EQ(browser.source().toString().section(u'/', -1), c.opened) << c.topic;
        QDesktopServices::unsetUrlHandler("file");
    }
}

// The number is set on the window but asked for the field in it, so the search has to go up
// through the parents. A number without a topic falls back to the index of its book, as 2999 does;
// 19999 belongs to no book and opens nothing.
TEST_F(Host, FindsTheHelpTopicOfAWidget)
{
    const struct { int context; const char *opened, *popUp; } cases[] = {
        {20016, "main.chm/projects.htm#20016", "folder"},
        {25200, "main.chm/import.htm#25200", "other tools"}, // the lists' import
        {2009, "03editor.chm/robots.htm#2009", "robots.txt"},
        {2001, "03editor.chm/robots.htm#2001", "robots.txt"}, // its spider list
        {2999, "03editor.chm/index.htm", ""},
        {19999, "", ""},
    };
    for (const auto &c : cases) {
        QWidget window;
        const QLineEdit field(&window);
        window.setProperty("helpContext", c.context);
        QTextBrowser browser;
        QDesktopServices::setUrlHandler("file", &browser, "setSource");
        EXPECT_EQ(OpenHelpContext(HelpContextOf(&field)), *c.opened != 0) << c.context;
        QDesktopServices::unsetUrlHandler("file");
        EXPECT_EQ(browser.source().toString().section(u'/', -2), c.opened);
        // The check for emptiness is needed beside the next one, because every text contains an
        // empty string.
        EXPECT_EQ(WhatsThis(&field).isEmpty(), !*c.popUp) << c.context;
        EXPECT_TRUE(WhatsThis(&field).contains(c.popUp)) << WhatsThis(&field);
    }
}

// With the focus on the main window or on the tool's frame, F1 still has to find the number that
// is set on the tool's own widget.
TEST_F(Host, F1OpensTheHelpOfTheToolInFront)
{
    open({0})[0]->GetForm()->GetWindow()->setProperty("helpContext", 2009);
    for (QWidget *focused : {static_cast<QWidget *>(m_form.get()), active()->parentWidget()}) { // nothing in the tool
        QTextBrowser browser;
        QDesktopServices::setUrlHandler("file", &browser, "setSource");
        QTest::keyClick(focused, Qt::Key_F1);
        QDesktopServices::unsetUrlHandler("file");
        EXPECT_EQ(browser.source().fileName(), "robots.htm");
    }
}

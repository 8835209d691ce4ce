// Preloaded into the real host by SuiteTest.cpp, it does what a curious new user does: makes a project, opens every tool on it and
// every settings page, looks at all their tabs, cancels what is asked, and leaves. It prints a line for each step and each fault.
//
// With BUSY_PROJECT=<description> it opens every tool on that project of the program folder instead, presses their start buttons,
// and closes the host after BUSY_SECONDS. That is for runs by hand, see src/programs/suite/tests/BusyTest.cpp.
#include "core/Extensions.h"
#include "core/Forms.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Exception.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QAccessible>
#include <QAction>
#include <QApplication>
#include <QLineEdit>
#include <QMdiArea>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QRegularExpression>
#include <QTabBar>
#include <QTimer>
#include <QTreeWidget>
#include <cstdio>

namespace Hostdriver {
namespace {

// simplified() folds line breaks and runs of blanks, so a message of several lines still prints as
// one. The flush matters because output that is still buffered is lost when the process crashes.
void tell(const QString &line)
{
    std::puts(qUtf8Printable(line.simplified()));
    std::fflush(stdout);
}

// Replaces Qt's own output: debug and info messages vanish, and so do those that match the
// pattern, while the rest become fault lines.
void noteWarning(QtMsgType type, const QMessageLogContext &, const QString &text)
{
    static const QRegularExpression withoutDisplay("This plugin does not support|OpenGL|QRhi|RHI|Vulkan|XDG_RUNTIME_DIR");
    if (type != QtDebugMsg && type != QtInfoMsg && !text.contains(withoutDisplay))
        tell("FAULT: Qt warns: " + text);
}

// Runs a nested event loop for 20 ms, so that posted work, paints and timers get their turn.
// Windows may be deleted meanwhile, hence the QPointers of the callers.
void settle()
{
    QEventLoop loop;
    QTimer::singleShot(20, &loop, &QEventLoop::quit);
    loop.exec();
}

// visibleRegion() is clipped by the parents, so a button 24 high of which 10 pixels show gives 10
// < 24. The width isn't looked at.
bool isCutOff(const QWidget &button)
{
    for (const QWidget *place = button.parentWidget(); place; place = place->parentWidget()) {
        // QMdiArea derives from QAbstractScrollArea too. Without the exception, buttons in its
        // subwindows would pass as reachable by scrolling.
        if (qobject_cast<const QAbstractScrollArea *>(place) && !qobject_cast<const QMdiArea *>(place))
            return false; // one scrolls there
    }
    return button.visibleRegion().boundingRect().height() < button.height();
}

// What somebody without a mouse, a good eye or a large screen would stumble over.
void checkAccess(const QWidget &window)
{
    constexpr QSize smallScreen(1024, 620); // also full HD at 150 %, less a panel and a title bar
    const QSize least = window.window()->minimumSizeHint().expandedTo(window.window()->minimumSize());
    if (least.width() > smallScreen.width() || least.height() > smallScreen.height())
        tell(QString("FAULT: needs %1 x %2").arg(least.width()).arg(least.height()));
    for (QWidget *control : window.findChildren<QWidget *>()) {
        if (!(control->focusPolicy() & Qt::TabFocus) || control->focusProxy() || !control->isVisible())
            continue;
        if (qobject_cast<QAbstractButton *>(control) && isCutOff(*control))
            tell("FAULT: a low window cuts off " + control->objectName());
        const QAccessibleInterface *told = QAccessible::queryAccessibleInterface(control);
        if (!told || (told->text(QAccessible::Name) + told->text(QAccessible::Description)).isEmpty())
            tell(QString("FAULT: a nameless %1 '%2' in %3 '%4'").arg(control->metaObject()->className(), control->objectName(),
                control->parentWidget()->metaObject()->className(), control->parentWidget()->objectName()));
    }
}

// The window may be gone after settle(), hence the test. The picture from grab() is thrown away:
// rendering it runs the paint code even where other windows cover this one.
void lookAt(const QPointer<QWidget> &window)
{
    settle();
    if (window) {
        window->grab();
        checkAccess(*window);
    }
}

// Looks at all tabs, also those that come with another tab.
void lookAtTabs(const QPointer<QWidget> &window, QList<QPointer<QWidget>> seen = {})
{
    lookAt(window);
    QList<QPointer<QWidget>> found;
    for (QWidget *each : window ? window->findChildren<QWidget *>() : QWidgetList()) {
        const bool hasPages = qobject_cast<QTabBar *>(each) || each->objectName() == u"NavTree";
        if (hasPages && each->isVisible() && each->isEnabled() && !seen.contains(each))
            found += each;
    }
    // Added before the loops, so that the calls below skip the bars of this level, which ends the
    // recursion. If the second tab of bar A brings bar B, the call made there finds just B. The
    // list is passed by value: this level doesn't learn of B and goes through it again under
    // another tab that shows it.
    seen += found;
    for (const QPointer<QWidget> &each : std::as_const(found)) {
        if (auto *tree = qobject_cast<QTreeWidget *>(each)) {
            for (QTreeWidgetItemIterator item(tree); *item; ++item) {
                tree->setCurrentItem(*item);
                lookAtTabs(window, seen);
            }
        }
        const QPointer<QTabBar> tabs = qobject_cast<QTabBar *>(each);
        for (int i = 0; tabs && i < tabs->count(); ++i) {
            if (!tabs->isTabEnabled(i) || !tabs->isTabVisible(i))
                continue;
            tell("tab " + tabs->tabText(i));
            tabs->setCurrentIndex(i);
            lookAtTabs(window, seen);
        }
    }
}

// Drives the host from its own event loop. The timer starts the work once the host is visible, and
// from then on hands each dialog that appears to answer(). The work can therefore wait in nested
// loops, through inDialogOf() or settle(), while its dialogs are dealt with. The application owns
// the object.
class User : public QObject
{
public:
    User() : QObject(qApp) { startTimer(20); }

private:
    using DialogUse = std::function<void(QDialog &)>;

    // It only posts the work: a timer that is being served doesn't fire in the event loops of dialogs.
    void timerEvent(QTimerEvent *) override
    {
        if (!host() || !host()->isVisible())
            return;
        if (!std::exchange(m_begun, true))
            QTimer::singleShot(0, this, [this] { qEnvironmentVariableIsSet("BUSY_PROJECT") ? keepAllBusy() : tryEverything(); });
        for (QWidget *window : QApplication::topLevelWidgets()) {
            auto *dialog = qobject_cast<QDialog *>(window);
            if (dialog && dialog->isVisible() && !m_inUse.contains(dialog)) {
                // The timer comes again while answer() is still busy in a dialog's own event loop;
                // this entry keeps the dialog from being handed over twice.
                m_inUse += dialog;
                QTimer::singleShot(0, this, [this, dialog = QPointer(dialog)] { answer(dialog); });
            }
        }
    }

    // A message box gets a Yes if m_saysYes is set and it has that button; another dialog takes
    // the waiting m_nextDialog. What is still visible then is rejected. A box doesn't use up
    // m_nextDialog, so a question that comes before the expected dialog leaves it waiting.
    void answer(const QPointer<QDialog> &dialog)
    {
        auto *box = qobject_cast<QMessageBox *>(dialog);
        if (box && (box->icon() == QMessageBox::Critical || box->icon() == QMessageBox::Warning))
            tell("FAULT: a box says: " + box->text());
        if (box && m_saysYes && box->button(QMessageBox::Yes))
            box->button(QMessageBox::Yes)->click();
        else if (dialog && !box && m_nextDialog)
            std::exchange(m_nextDialog, {})(*dialog);
        if (dialog && dialog->isVisible())
            dialog->reject();
        // Lets the same dialog object be answered again when it is shown once more. If it was
        // deleted, the null pointer equals the null entries and removes those.
        m_inUse.removeAll(dialog);
    }

    static QWidget *host() { return core::Host()->window(); }

    // Opens a dialog by a command and has answer() apply use to it. trigger() may return before
    // that has happened, so the loop at the end waits for it; the lambda refers to local variables
    // and must have run before this method returns.
    void inDialogOf(const char *command, const DialogUse &use)
    {
        for (settle(); QApplication::activeModalWidget();)
            settle();
        bool used = false;
        m_nextDialog = [&](QDialog &dialog) {
            use(dialog);
            used = true;
        };
        host()->findChild<QAction *>(command)->trigger();
        while (!used)
            settle();
    }

    // Fills the wizard and presses on until it closes, at most five times; answer() rejects it if
    // it is still open then. The project is found by its description, and if there is none, the
    // exception is reported by step().
    Ref<core::ISiteGeneric> makeProject()
    {
        inDialogOf("acSiteAdd", [](QDialog &wizard) {
            wizard.findChild<QLineEdit *>("edAddress")->setText("http://www.fennick.test/");
            wizard.findChild<QLineEdit *>("edDescription")->setText("Fennick");
            for (int page = 0; page < 5 && wizard.isVisible(); ++page)
                wizard.findChild<QPushButton *>("btnNext")->click();
        });
        for (const auto &project : core::SiteManager()->Projects()) {
            if (project->GetDescription() == u"Fennick")
                return project;
        }
        throw Exception("The wizard has made no project");
    }

    static QWidget *openWindow(const Ref<core::IPluginHelper> &plugin, const Ref<core::ISiteGeneric> &project)
    {
        const auto &site = plugin->Info().site;
        const auto lock = site && site->siteDepended ? core::SiteManager()->Locks()->Capture(project, plugin, core::IPluginForm::iid) : nullptr;
        QWidget *window = core::PluginFormManager()->OpenForm(plugin, lock);
        if (!window)
            throw Exception("No window has opened");
        return window;
    }

    // Tells the name first, so that the faults below belong to it. An exception ends this step
    // alone and the run goes on with the next.
    static void step(const QString &name, const std::function<void()> &work)
    {
        tell(name);
        try {
            work();
        } catch (const Abort &) { // its first question was cancelled
        } catch (...) {
            tell("FAULT: " + platform::currentExceptionText());
        }
    }

    void tryEverything()
    {
        const core::Subscription log("log::messages", [](const auto &, int, const QVariant &value) {
            const auto item = fromVariant<core::ILogItem>(value);
            if (const int kind = item ? item->Record().kind & 0xFFFF : 0; kind == core::LogError || kind == core::LogWarning)
                tell("FAULT: the log says: " + item->Record().text);
        });
        host()->setWindowState(Qt::WindowNoState);
        host()->resize(1024, 558); // a notebook of 1366 x 768 with letters of 125 %
        Ref<core::ISiteGeneric> project;
        step("project", [&] { project = makeProject(); });
        for (const auto &plugin : core::PluginManager()->Extensions(core::IPluginForm::iid))
            step("window " + plugin->Info().name, [&] { lookAtTabs(openWindow(plugin, project)); });
        for (const auto &plugin : core::PluginManager()->Extensions(core::IForm::iid)) {
            step("window " + plugin->Info().name, [&] {
                const auto form = core::create<core::IForm>(plugin);
                form->Show();
                settle();
                form->Close();
            });
        }
        step("settings", [&] {
            inDialogOf("acSettings", [](QDialog &settings) {
                lookAtTabs(&settings);
                // What fails while a page is made is shown in its place.
                for (const QWidget *failure : settings.findChildren<QWidget *>("lblPageFailed"))
                    tell("FAULT: a settings page failed: " + failure->accessibleDescription());
            });
        });
        leave();
    }

    // The button on the first tab that has one, as shown or behind others.
    static QPushButton *starterIn(const QPointer<QWidget> &window, int depth = 2)
    {
        static const QRegularExpression starters("^(StartStopTBXButton|tbbRun|btnStart|btnAnalyze|acSubmit|acSpeedTest|btn_Connect|btnGenerate|btnSmartRescan|btnRefresh)$");
        settle();
        // isVisibleTo() asks whether the button would show if the window did, so a window behind
        // others counts, but a button on a tab that isn't current doesn't.
        for (QPushButton *button : window ? window->findChildren<QPushButton *>(starters) : QList<QPushButton *>()) {
            if (button->isVisibleTo(window) && button->isEnabled())
                return button;
        }
        // With depth 2 this searches the tabs and the tabs within them; at depth 0 the list is
        // empty and the recursion ends. The tab on which a button is found stays current, so that
        // it can be pressed.
        for (const QPointer<QTabBar> tabs : window && depth ? window->findChildren<QTabBar *>() : QList<QTabBar *>()) {
            for (int i = 0; tabs && tabs->isVisibleTo(window) && i < tabs->count(); ++i) {
                if (i == tabs->currentIndex() || !tabs->isTabEnabled(i) || !tabs->isTabVisible(i))
                    continue;
                tabs->setCurrentIndex(i);
                if (QPushButton *button = starterIn(window, depth - 1))
                    return button;
            }
        }
        return nullptr;
    }

    void keepAllBusy()
    {
        const auto projects = core::SiteManager()->Projects();
        const auto project = std::ranges::find(projects, qEnvironmentVariable("BUSY_PROJECT"), &core::ISiteGeneric::GetDescription);
        if (project == projects.end())
            return tell("FAULT: no such project"), leave();
        m_saysYes = true;
        QList<QPointer<QWidget>> windows;
        for (const auto &plugin : core::PluginManager()->Extensions(core::IPluginForm::iid))
            step("window " + plugin->Info().name, [&] { lookAt(windows.emplaceBack(openWindow(plugin, *project))); });
        struct Started
        {
            QPointer<QWidget> window;
            QPointer<QPushButton> button;
            QString text;
        };
        QList<Started> started;
        for (const QPointer<QWidget> &window : std::as_const(windows)) {
            if (QPushButton *button = starterIn(window)) {
                tell("press " + button->text() + " in " + window->windowTitle());
                started.append({window, button, button->text()});
                QTimer::singleShot(0, button, &QPushButton::click);
            }
            settle();
        }
        tell("busy");
        // An unset or unreadable BUSY_SECONDS counts as 0, so the report comes at once. started is
        // copied, since this method has returned by then.
        QTimer::singleShot(std::chrono::seconds(qEnvironmentVariableIntValue("BUSY_SECONDS")), this, [this, started] {
            for (const auto &[window, button, text] : started) {
                // A button that is gone counts as idle, and so does one that can be pressed and
                // bears its old text. A disabled, hidden or renamed one, as when Start turns into
                // Stop, means work.
                const bool isIdle = !button || (button->isVisibleTo(window) && button->isEnabled() && button->text() == text);
                tell((isIdle ? "idle: " : "at work: ") + (window ? window->windowTitle() : QString("a closed window")));
            }
            leave();
        });
    }

    // Says Yes from now on, for what the host may ask when it closes. The closing is posted, so
    // the caller returns first.
    void leave()
    {
        tell("exit");
        m_saysYes = true;
        QTimer::singleShot(0, host(), &QWidget::close);
    }

    bool m_begun = false, m_saysYes = false;
    DialogUse m_nextDialog;
    QList<QPointer<QDialog>> m_inUse;
};

// Called from the constructor of the QCoreApplication. The queued call waits for the event loop,
// when the QApplication is complete and User may ask for its windows.
void begin()
{
    qunsetenv("LD_PRELOAD"); // for the programs that the host starts
    qInstallMessageHandler(noteWarning);
    QMetaObject::invokeMethod(QCoreApplication::instance(), [] { new User; }, Qt::QueuedConnection);
}

} // namespace
} // namespace Hostdriver

using Hostdriver::begin;
Q_COREAPP_STARTUP_FUNCTION(begin)

#include "platform/system/Application.h"
#include "platform/database/Database.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/EndInOrder.h"
#include "platform/system/HomeFolder.h"
#include "platform/system/Links.h"
#include "platform/system/ProgramFolder.h"
#include "platform/system/Registry.h"
#include "platform/system/Responds.h"
#include "platform/threads/Messages.h"
#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMessageBox>
#include <QPointer>
#include <QSocketNotifier>
#include <QThread>
#include <QTimer>
#include <QTranslator>
#include <QWindow>
#include <clocale>
#include <csignal>
#include <cstdio>
#include <langinfo.h>
#include <malloc.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <unistd.h>

// Qt's, for its tests: types a key.
Q_GUI_EXPORT void qt_handleKeyEvent(QWindow *window, QEvent::Type type, int key, Qt::KeyboardModifiers modifiers, const QString &text, bool repeated,
                                    ushort count);

namespace platform {

namespace {

// Names, errors and answers of servers stand in messages: they stay text, and bring no links and pictures.
void showAsText(QObject *receiver)
{
    if (auto box = qobject_cast<QMessageBox *>(receiver); box && box->textFormat() == Qt::AutoText)
        box->setTextFormat(Qt::PlainText);
}

// When work ends while its Stop is pressed, the release would still click it, and what it stops is gone.
void unpress(QObject *receiver)
{
    if (auto *button = qobject_cast<QAbstractButton *>(receiver))
        button->setDown(false);
}

// A text that leaves its field with the first move of a drag leaves that field's scrolling on, which would drag it again and again: the button's
// release went to the drag.
bool endDrag(QObject *receiver)
{
    auto *field = qobject_cast<QAbstractScrollArea *>(receiver);
    if (!field || QGuiApplication::mouseButtons() || !(field->inherits("QPlainTextEdit") || field->inherits("QTextEdit")))
        return false;
    const QPoint place = QCursor::pos();
    QMouseEvent release(QEvent::MouseButtonRelease, field->viewport()->mapFromGlobal(place), place, Qt::LeftButton, Qt::NoButton, Qt::NoModifier);
    QCoreApplication::sendEvent(field->viewport(), &release);
    return true;
}

// A click elsewhere ends the typing in a list's cell or a field; a command's key has to as well, or it would work without what was typed last.
void endTyping()
{
    QWidget *typed = QApplication::focusWidget(), *place = typed ? typed->parentWidget() : nullptr;
    if (auto *list = place ? qobject_cast<QAbstractItemView *>(place->parentWidget()) : nullptr; list && list->viewport() == place)
        return list->setFocus();
    if (auto *number = qobject_cast<QAbstractSpinBox *>(typed))
        number->interpretText();
    else if (auto *line = qobject_cast<QLineEdit *>(typed); line && line->isModified() && line->hasAcceptableInput())
        Q_EMIT line->editingFinished();
}

// Qt looks for a command's letter in the user's other keyboard layouts, too. Whose only one is Russian or Greek has it at the same place.
bool typeLatin(QObject *receiver, const QKeyEvent &typed)
{
    constexpr std::pair<quint32, QStringView> rows[] = {{24, u"QWERTYUIOP"}, {38, u"ASDFGHJKL"}, {52, u"ZXCVBNM"}};
    const bool isLetter = typed.key() > 0xFF && typed.key() < Qt::Key_Escape;
    if (!isLetter || !receiver->isWindowType() || !(typed.modifiers() & (Qt::ControlModifier | Qt::AltModifier)))
        return false;
    for (const auto &[first, letters] : rows) {
        if (const quint32 place = typed.nativeScanCode() - first; place < letters.size()) {
            qt_handleKeyEvent(static_cast<QWindow *>(receiver), typed.type(), letters[place].unicode(), typed.modifiers(), {}, typed.isAutoRepeat(), 1);
            return true;
        }
    }
    return false;
}

// A signal that asks the program to end becomes an event of the main thread.
int signalled = -1;
std::unique_ptr<QSocketNotifier> notifier;

void onSignal(int)
{
    const eventfd_t one = 1;
    [[maybe_unused]] const auto written = write(signalled, &one, sizeof one);
}

std::atomic<bool> ending = false;

// GTK's dialogs for files and colours have an event loop of their own, and their windows are none of Qt's.
QWidget *nativeDialog()
{
    QWidget *modal = qobject_cast<QApplication *>(qApp) ? QApplication::activeModalWidget() : nullptr;
    return modal && modal->testAttribute(Qt::WA_DontShowOnScreen) ? modal : nullptr;
}

bool closeDialogs() // and menus, the latest first; false: one stays
{
    if (QWidget *native = nativeDialog())
        native->close();
    const QWindowList windows = QGuiApplication::topLevelWindows();
    const QList<QPointer<QWindow>> latest(windows.rbegin(), windows.rend());
    return std::all_of(latest.begin(), latest.end(), [](const auto &each) {
        return !each || (each->type() != Qt::Dialog && each->type() != Qt::Popup) || !each->isVisible() || each->close();
    });
}

void endProgram()
{
    ending = true;
    // First, so that no window that closes can ask a question and wait for its answer.
    QCoreApplication::exit();
    if (!qobject_cast<QApplication *>(qApp))
        return;
    if (!runsDialog())
        return QApplication::closeAllWindows();
    // Below a dialog's loop its caller is still at work, and would return into a window that has gone. So only the dialogs close now; but
    // what a caller waits for afterwards, perhaps nothing stops but the end of its window.
    closeDialogs();
    QTimer::singleShot(50, notifier.get(), [] {
        if (notifier->isEnabled())
            endProgram();
    });
}

// A dialog that follows another, or comes while another program is in front, finds no active window to belong to. On Wayland a click
// beside it would then hide it, and the whole program seem dead. X11 keeps it in front by itself.
void keepInFront(QObject *receiver)
{
    auto *widget = qobject_cast<QWidget *>(receiver);
    QWindow *const dialog = widget && widget->isModal() ? widget->windowHandle() : nullptr;
    if (!dialog || dialog->transientParent() || QGuiApplication::platformName() == u"xcb")
        return;
    QWindow *owner = QGuiApplication::modalWindow();
    for (QWindow *window : QGuiApplication::topLevelWindows()) {
        if (!owner && window->isVisible() && window->type() == Qt::Window)
            owner = window;
    }
    if (owner && owner != dialog && !dialog->isAncestorOf(owner))
        dialog->setTransientParent(owner);
}

void letClose(QObject *fileDialog)
{
    if (auto *model = fileDialog->findChild<QObject *>("qt_filesystem_model", Qt::FindDirectChildrenOnly))
        QObject::connect(fileDialog, &QObject::destroyed, model, [model] { leaveHeldReader(model); });
}

// Event handlers may throw; the event loop goes on.
template<class Base>
class Program : public Base
{
public:
    Program(int &argc, char **argv, const Application *owner) : Base(argc, argv), m_owner(owner) {}
    bool notify(QObject *receiver, QEvent *event) override
    {
        try {
            if (event->type() == QEvent::Polish) {
                showAsText(receiver);
                if (receiver->inherits("QFileDialog"))
                    letClose(receiver);
            } else if (event->type() == QEvent::Show)
                keepInFront(receiver);
            else if (event->type() == QEvent::Hide)
                unpress(receiver);
            else if (event->type() == QEvent::Shortcut)
                endTyping();
            else if (event->type() == QEvent::Timer && endDrag(receiver))
                return true;
            else if (event->type() == QEvent::Quit && notifier && runsDialog()) // of the desktop's session, which has let us ask before
                return endProgram(), true;
            else if (event->type() == QEvent::KeyPress && typeLatin(receiver, *static_cast<QKeyEvent *>(event)))
                return true;
            return Base::notify(receiver, event);
        } catch (const Abort &) {
        } catch (...) {
            const auto report = [owner = m_owner, text = currentExceptionText()] {
                if (owner->notify)
                    owner->notify(text);
                else
                    std::fprintf(stderr, "%s\n", qPrintable(text));
            };
            if (isMainThread())
                report();
            else
                postMain(report);
        }
        return true;
    }

private:
    const Application *m_owner;
};

// Gives Qt's own tr() the texts of ours; what we don't have stays Qt's.
class Translator : public QTranslator
{
public:
    using QTranslator::QTranslator;
    bool isEmpty() const override { return false; }
    QString translate(const char *, const char *source, const char *, int) const override
    {
        const QString text = platform::tr(source);
        return text == QString::fromUtf8(source) ? QString() : text;
    }
};

// Nothing of ours draws with it, not even the browser, and its driver would cost 50 MB and a third of the start. Qt decides once,
// while it starts; the programs that we start are left their choice.
class WithoutOpenGL
{
public:
    WithoutOpenGL()
    {
        if (m_isOurChoice)
            qputenv(Variable, "none");
        s_handler = qInstallMessageHandler([](QtMsgType type, const QMessageLogContext &context, const QString &text) {
            if (!text.contains(u"neither GLX nor EGL are enabled"))
                s_handler(type, context, text);
        });
    }
    ~WithoutOpenGL()
    {
        qInstallMessageHandler(s_handler);
        if (m_isOurChoice)
            qunsetenv(Variable);
    }

private:
    static constexpr char Variable[] = "QT_XCB_GL_INTEGRATION";
    static inline QtMessageHandler s_handler;
    const bool m_isOurChoice = !qEnvironmentVariableIsSet(Variable);
};

void tell(const QString &text)
{
    std::fprintf(stderr, "%s\n", qPrintable(text));
    if (qobject_cast<QApplication *>(qApp) && QGuiApplication::platformName() != QLatin1String("offscreen"))
        QMessageBox::critical(nullptr, QCoreApplication::applicationName(), text);
}

// Who doesn't ask may have 1,024 open. Our threads take several each, for their events and connections.
void allowManyFiles()
{
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = std::max(files.rlim_cur, std::min<rlim_t>(files.rlim_max, 65536));
    setrlimit(RLIMIT_NOFILE, &files);
}

[[noreturn]] void refuse(const QString &text)
{
    tell(text);
    std::_Exit(1);
}

} // namespace

Application::Application(int &argc, char **argv, Kind kind)
{
    allowManyFiles();
    std::signal(SIGPIPE, SIG_IGN); // who reads what it prints may go first, as `| head` does in the midst of a restore
    if (const char *home = missingHomeFolder())
        qputenv("HOME", home); // setenv() may be the JavaScript engine's own, which crashes
    // Log-in scripts name folders that are gone by now, and without one no page and no report can be shown.
    if (access(qgetenv("TMPDIR").constData(), W_OK | X_OK))
        qunsetenv("TMPDIR");
    // The database engine and Qt take file names in the locale's encoding; a machine without one has ASCII.
    std::setlocale(LC_ALL, "");
    if (qstrcmp(nl_langinfo(CODESET), "UTF-8") != 0)
        qputenv("LC_ALL", "C.UTF-8");
    // Work on many pages takes and frees some hundred KB for each: without a reserve every thread asks the system each time.
    mallopt(M_TOP_PAD, 256 << 10);
    // That also ends the C library's own learning: larger blocks, as pictures and documents need, would come from the system each time.
    for (const int limit : {M_MMAP_THRESHOLD, M_TRIM_THRESHOLD})
        mallopt(limit, 4 << 20);
    QString trouble;
    try {
        prepareDatabaseEngine();
    } catch (...) {
        trouble = currentExceptionText();
    }
    // Without a log-in session Qt would complain; the folder of the databases' locks is this user's alone as well.
    if (qEnvironmentVariableIsEmpty("XDG_RUNTIME_DIR"))
        qputenv("XDG_RUNTIME_DIR", qgetenv("FIREBIRD_LOCK"));
    // A new variable moves all others, and a thread that reads one in that moment crashes. The browser, which some tool may load later,
    // sets these.
    for (const char *variable : {"QTWEBENGINE_CHROMIUM_FLAGS", "force_s3tc_enable"})
        if (!qEnvironmentVariableIsSet(variable))
            qputenv(variable, "");
    // Some desktops ask all programs for Wayland, though Qt's part for it isn't installed: there X11 serves as well.
    if (qgetenv("QT_QPA_PLATFORM") == "wayland")
        qputenv("QT_QPA_PLATFORM", "wayland;xcb");
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts); // for the browser, too
    QCoreApplication::setAttribute(Qt::AA_DontUseNativeMenuBar); // a desktop's has no room for the buttons of a maximized tool
    if (kind == Console) {
        m_program = std::make_unique<Program<QCoreApplication>>(argc, argv, this);
    } else {
        const WithoutOpenGL starting;
        m_program = std::make_unique<Program<QApplication>>(argc, argv, this);
    }
    if (QGuiApplication::platformName() == QLatin1String("xcb")) // on Wayland only Qt can bring the browser to the front
        watchLinks(m_program.get());
    QCoreApplication::setApplicationName(QStringLiteral("Sorvane"));
    QCoreApplication::setApplicationVersion(QStringLiteral(SORVANE_VERSION));
    QCoreApplication::installTranslator(new Translator(m_program.get()));
    if (!trouble.isEmpty())
        refuse(trouble);
    try {
        const QStringList lost = updateProgramFolder(libraryFolder() + QStringLiteral("/../share/sorvane"));
        for (const QString &database : lost)
            passUsedNumbers(database);
        if (!lost.isEmpty())
            tell(tr("These files were missing, with all that you had stored in them:\n%1\n\nEmpty ones have taken their places. To get your "
                    "data back, restore a backup.").arg(lost.join(u'\n')));
        Registry::exists({}); // a damaged file is reported here, once
    } catch (...) {
        refuse(currentExceptionText());
    }
}

Application::~Application() = default;

int Application::run()
{
    const EndInOrder inOrder;
    const int result = ending ? 0 : QCoreApplication::exec(); // a dialog's loop may have been asked before
    notifier->setEnabled(false); // what comes now asks for nothing new
    if (ending)
        QCoreApplication::exit(); // the end of the loop has forgotten it, and the windows that are left have questions, too
    return result;
}

static QtMessageHandler s_log;
static std::function<void()> s_desktopGone;

EndInOrder::EndInOrder(std::function<void()> desktopGone) : m_isFirst(signalled < 0)
{
    if (!m_isFirst)
        return;
    s_desktopGone = std::move(desktopGone);
    s_log = qInstallMessageHandler([](QtMsgType type, const QMessageLogContext &context, const QString &text) {
        s_log(type, context, text);
        if (!text.startsWith(u"The X11 connection broke") && !text.startsWith(u"The Wayland connection broke"))
            return;
        if (s_desktopGone)
            std::exchange(s_desktopGone, {})();
        std::quick_exit(1); // Qt's exit() would destroy what threads still use
    });
    signalled = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    notifier = std::make_unique<QSocketNotifier>(signalled, QSocketNotifier::Read);
    QObject::connect(notifier.get(), &QSocketNotifier::activated, [] {
        eventfd_t count;
        eventfd_read(signalled, &count);
        endProgram();
    });
    std::signal(SIGINT, onSignal);
    std::signal(SIGTERM, onSignal);
    if (std::signal(SIGHUP, onSignal) == SIG_IGN) // started with nohup
        std::signal(SIGHUP, SIG_IGN);
}

EndInOrder::~EndInOrder()
{
    if (!m_isFirst)
        return;
    qInstallMessageHandler(s_log);
    std::signal(SIGINT, SIG_DFL);
    std::signal(SIGTERM, SIG_DFL);
    std::signal(SIGHUP, SIG_IGN); // a terminal that closes may send two
    notifier.reset();
    close(std::exchange(signalled, -1));
}

bool isEnding()
{
    return ending;
}

bool runsDialog()
{
    return QThread::currentThread()->loopLevel() > 1 || nativeDialog();
}

void quitAfterDialogs()
{
    if (!runsDialog())
        QCoreApplication::quit();
    else if (closeDialogs())
        QTimer::singleShot(50, qApp, quitAfterDialogs);
}

bool hasSwitch(const QString &name)
{
    const QStringList arguments = QCoreApplication::arguments().mid(1);
    return std::any_of(arguments.begin(), arguments.end(), [&](QStringView argument) {
        return (argument.startsWith(u'-') || argument.startsWith(u'/')) && argument.mid(1).compare(name, Qt::CaseInsensitive) == 0;
    });
}

} // namespace platform

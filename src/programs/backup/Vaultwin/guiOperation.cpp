// The window in which the engine works, on a thread of its own.
#include "Vaultcommon/Config.h"
#include "Vaultcommon/Signatures.h"
#include "Vaultcommon/TextLog.h"
#include "Vaultwin/Vaultwin.h"
#include "Vaultwin/Windows.h"
#include "platform/system/Application.h"
#include "platform/threads/Worker.h"
#include "zqBase/Autobackup.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/Dialogs.h"
#include <QApplication>
#include <QProgressBar>
#include <atomic>

using namespace Vaultcommon;
using namespace zqStSkinCtrls;

namespace Vaultwin {
namespace {

// Runs the backup engine on a worker thread behind a modal window and turns its outcome into a
// result page and a bool. Each operation is first put into a Work record with its texts, flags and
// the function to run, which the window then keeps unchanged. The engine's events reach the window
// as queued calls, or as calls the engine waits for when somebody has to answer. A cancel goes the
// other way: the window sets one atomic flag, and the event handlers hand it to the engine with
// the next event. RunOperation rolls back a pending transaction before it begins anything new.
class TfrmPasswordRequest : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmPasswordRequest(bool again) : TdlgSimple3(tr("Restore from backup"), tr("Input password for protected backup file"))
    {
        setWindowTitle(Title());
        const auto edit = named("edPassword", editor(password));
        edit->setEchoMode(QLineEdit::Password);
        const auto wrong = named("lblWrong", text(tr("Invalid password."), "red"));
        setContent(column({form({{tr("Password"), edit}}), wrong}));
        wrong->setVisible(again);
    }

    QString password;
};

// Nullopt means that the dialog was cancelled; an empty string means that it was accepted with
// nothing typed. The password handler needs the difference, because only the former cancels the
// run.
std::optional<QString> AskPassword(bool again)
{
    TfrmPasswordRequest dialog(again);
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.password) : std::nullopt;
}

// An aggregate: describe() fills the first five strings by position, and endTransaction() names
// its members, which C++ accepts only in the order of declaration. Moving a member can therefore
// put a text in the wrong place without an error.
struct Work
{
    QString caption; // follows "Please wait while Vaultry "
    // The default errorTitle serves work that names none, such as a commit or a rollback.
    QString successTitle{}, successText{}, errorTitle = tr("An error occurred, see the log for details."), errorText{};
    // Called on the worker thread. It may throw: work() turns that into a Failed outcome.
    std::function<Outcome(Ivaultry &engine)> run{};
    // When empty, the user is asked as soon as the engine wants a password.
    QString password{};
    bool checkSignature = false, autoClose = false;
    bool unattended = false; // as before a start at night: asks nothing, and the host tells of an error
    bool installing = false; // nobody may cancel, and nobody is there to read of an error
};

// Several actions can be set at once, and the first match in the order below gives the texts:
// Validate | Backup speaks of the backup, Restore | Update of the restore.
Work describe(int actions, const QString &file)
{
    const QString validating = tr("is validating Sorvane data");
    if (actions & Backup)
        return {tr("is creating a backup copy of Sorvane data"), tr("Data backup finished"),
            tr("Backup file %1 was successfully created. In the future, you will be able to restore your information from this file if "
               "you have to reinstall Sorvane or encounter errors working with the program.").arg(file),
            tr("Backup creation error"), tr("An error occurred while trying to backup your data files. The backup file has not been created.")};
    if (actions & Optimize)
        return {validating, tr("Database maintenance finished"), tr("Sorvane database structure is checked and optimized."),
            tr("Database maintenance error"), tr("An error occurred while Vaultry was validating the database.")};
    if (actions & Restore)
        return {tr("is restoring data from the backup"), tr("Data files successfully restored"),
            tr("Data files are successfully restored from the backup file \"%1\". If it comes from another machine, type user name and password "
               "of your mail accounts again, set how often Sorvane makes backups here, and close Sorvane there, or your clients get each scheduled report twice.\n\n"
               "Partners no longer knows whom it has written to since: its automatic letters wait until you have looked at them there.").arg(file), tr("Data files restoring error"),
            tr("Vaultry could not restore the data from the backup file %1.").arg(file)};
    if (actions & Validate)
        return {validating, tr("Database integrity check finished"), tr("Sorvane database is not damaged."), tr("Database validation failed"),
            tr("Errors have been found while checking database integrity.")};
    // For actions with none of the four bits above. The error title stays the default one of Work.
    const QString close = tr("Press \"Close\" to return to the main menu.");
    return {.caption = tr("is working..."), .successTitle = tr("Task complete"), .successText = close, .errorText = close};
}

// The leading space joins this to the error text before it. Without an address the result is
// empty, so the sentence is left out as a whole.
QString supportText()
{
    const QString address = zqBase::SupportAddress();
    return address.isEmpty() ? address
                             : tr(" To solve the problem, please contact Sorvane support service %1 indicating the error details which you "
                                  "can find by pressing the “Details” button below.").arg(address);
}

// The widgets belong to the main thread. What runs on the worker reaches them through invokeMethod
// or callMain, never directly. One button serves as Cancel and later as Close, and m_done decides
// which of the two it is.
class TfrmOperation : public QDialog
{
public:
    explicit TfrmOperation(Work work) : QDialog(QApplication::activeModalWidget()), m_work(std::move(work))
    {
        setObjectName("frmOperation");
        setWindowTitle(Title());
        // File names and error texts end up in these labels, and plain text keeps Qt from reading
        // a "<" in them as markup.
        for (QLabel *label : {lblOperation, lblAction}) {
            label->setTextFormat(Qt::PlainText);
            label->setAlignment(Qt::AlignTop);
        }
        lblOperation->setText(tr("Please wait while Vaultry %1").arg(m_work.caption));
        lblAction->setFixedWidth(Width);
        // Room for two lines from the start, so that the window doesn't change its height when an
        // action needs the second one.
        lblAction->setMinimumHeight(2 * fontMetrics().lineSpacing());
        ProgressBar->setRange(0, 0); // moves until the engine tells how far it is
        redLog->setReadOnly(true);
        redLog->setLineWrapMode(QPlainTextEdit::NoWrap);
        redLog->setTabChangesFocus(true);
        redLog->setFixedHeight(186);
        m_picture->hide();
        btnCancel->setEnabled(!m_work.installing);
        // Otherwise Enter could press this button while it has the focus.
        btnShowLog->setAutoDefault(false);
        ignoreTyping(this); // the Enter that began the work doesn't stop it
        setLayout(dialogLayout(nullptr, column({row({m_picture, grow(lblOperation)}), lblAction, ProgressBar, redLog}, 12),
            {btnShowLog, stretch, btnCancel}));
        // The window follows the size its layout asks for: it grows when the log is shown and
        // shrinks when it is hidden.
        layout()->setSizeConstraint(QLayout::SetFixedSize);
        showDetails(false);
    }

    // Returns when the window is closed and the worker has ended, with true for Succeeded alone.
    // Failed and Cancelled both give false; LastExitCode keeps them apart.
    bool Execute()
    {
        // Declared before the worker, since the worker writes to it and the queued actionDone
        // reads it by reference.
        Outcome outcome;
        // The work may end before exec() begins. Its call to actionDone is queued for this thread
        // then, and runs as soon as the dialog's event loop does.
        platform::Worker worker([&](platform::Worker &) {
            outcome = work();
            QMetaObject::invokeMethod(this, [&] { actionDone(outcome); });
        });
        exec();
        m_cancelled = true; // the program may be told to end while the engine works
        // A handler may be waiting in callMain for this very thread, so messages are served during
        // the wait; otherwise the two could wait for each other.
        worker.wait({}, platform::Serve::Messages);
        LastExitCode = outcome.exitCode;
        return outcome.exitCode == Succeeded;
    }

    // Escape, the window's close button and btnCancel all come here. During the work this only
    // asks for a cancel, and the window stays open until actionDone shows how it ended.
    void reject() override
    {
        if (m_done)
            return QDialog::reject();
        if (m_work.installing)
            return;
        m_cancelled = true;
        lblOperation->setText(tr("Task aborted by user"));
        lblAction->setText(tr("Cancelling the action..."));
    }

private:
    static constexpr int Width = 440;

    // On the action thread, as are the next two.
    Outcome work()
    try {
        // A wrong signature is thrown, so it takes the same way to the log and the result page as
        // an error of the engine.
        if (m_work.checkSignature) {
            addLogText(tr("Checking database signature..."));
            if (!CheckDbSignature())
                throw Exception(tr("Invalid DB signature. Operation aborted."));
            addLogText("ok\n");
        }
        // No line end here: the "ok" that follows is to land on the same line of the log.
        addLogText(tr("Initializing Vaultry engine..."));
        auto engine = NewVaultryEngine();
        addLogText("ok\n");
        addHandlers(*engine);
        const Outcome outcome = m_work.run(*engine);
        addLogText(tr("Uninitializing Vaultry engine..."));
        // Ended by hand, so that the log can tell of it before the outcome is returned. After an
        // exception the engine is gone before the catch block begins.
        engine.reset();
        addLogText("ok\n");
        return outcome;
    } catch (...) {
        // No exception may leave the thread's function, so whatever was thrown becomes a Failed
        // outcome with its text.
        const QString text = platform::currentExceptionText();
        addLogText(tr("error\r\n%1").arg(text) + u'\n', true);
        return {Failed, text};
    }

    void addHandlers(Ivaultry &engine)
    {
        // Wraps a handler so that a cancel is written into the values after it has run. The engine
        // therefore learns of a cancel with its next event, not at the moment of the click.
        const auto on = [&](const QString &event, std::function<void(InamedValues &)> handle) {
            engine.AddEventHandler(event, MakeEventHandler([this, handle](InamedValues &values) {
                handle(values);
                if (m_cancelled)
                    values.SetValue(CancelValue, true);
            }));
        };
        const auto message = [](InamedValues &values) { return values.GetValue("message").toString(); };
        on(ProgressEvent, [this](InamedValues &values) {
            // The position is copied before the call is queued, because the values needn't exist
            // any more when it runs.
            QMetaObject::invokeMethod(this, [this, position = values.GetValue("position").toInt()] {
                // Ends the endless movement that the range 0 to 0 stands for; from here on the
                // position counts as percent.
                ProgressBar->setRange(0, 100);
                ProgressBar->setValue(position);
            });
        });
        // A second handler for the same event, beside the window's: this one writes the text log
        // and carries no cancel.
        engine.AddEventHandler(LogTextEvent, std::make_shared<TdbmTextLogEventHandler>());
        on(LogTextEvent, [=, this](InamedValues &values) { addLogText(message(values), values.GetValue("iserror").toBool()); });
        on(DisplayMsgEvent, [=](InamedValues &values) { platform::callMain([&] { Ask(QMessageBox::Information, Title(), message(values)); }); });
        if (!m_work.unattended) {
            on(AskForRetryEvent, [=, this](InamedValues &values) {
                // Stays Cancel when the user has cancelled already, and then no question is shown.
                auto answer = QMessageBox::Cancel;
                if (!m_cancelled)
                    platform::callMain([&] { answer = Ask(QMessageBox::Question, Title(), message(values), QMessageBox::Retry | QMessageBox::Cancel); });
                // Retry writes false here, but on() still changes it to true if a cancel came
                // while the question was open.
                values.SetValue(CancelValue, answer != QMessageBox::Retry);
            });
        }
        on(AskForPasswordEvent, [this](InamedValues &values) {
            // A password given with the options is used without asking. The exchange returns false
            // for the first request and true later, so "Invalid password." appears from the second
            // one on.
            std::optional password = m_work.password;
            if (password->isEmpty() && !m_cancelled)
                platform::callMain([&] { password = AskPassword(std::exchange(m_askedForPassword, true)); });
            values.SetValue("password", password.value_or(QString()));
            // Set before on() looks at the flag, so the same event already tells the engine to
            // stop.
            if (!password)
                m_cancelled = true;
        });
    }

    // The text is copied into the queued call, and the queue keeps the order of the messages.
    // Carriage returns go, since appendLog splits at line feeds alone.
    void addLogText(const QString &text, bool isError = false)
    {
        QMetaObject::invokeMethod(this, [=, this] { appendLog(QString(text).remove(u'\r'), isError); });
    }

    // Texts come in pieces, and only a line feed starts a new line. "Checking database
    // signature..." and then "ok\n" make one line with one time; the empty piece after the line
    // feed only opens the next line.
    void appendLog(const QString &text, bool isError)
    {
        QTextCharFormat format;
        if (isError)
            format.setForeground(Qt::red);
        QTextCursor end(redLog->document());
        end.movePosition(QTextCursor::End);
        const QStringList pieces = text.split(u'\n');
        for (qsizetype i = 0; i < pieces.size(); ++i) {
            if (i > 0)
                end.insertBlock();
            if (pieces[i].isEmpty())
                continue;
            // The empty format keeps the time from turning red before an error.
            if (end.atBlockStart())
                end.insertText(QTime::currentTime().toString("hh:mm:ss "), {});
            end.insertText(pieces[i], format);
            // An "ok" confirms the action the label already shows, so it doesn't replace it. After
            // a cancel the label keeps "Cancelling the action...".
            if (const QString action = pieces[i].trimmed(); !m_cancelled && action.compare(u"ok", Qt::CaseInsensitive) != 0)
                lblAction->setText(action.left(1).toUpper() + action.mid(1));
        }
        // The log doesn't wrap, so a cursor at the end of a long line would scroll the view
        // sideways.
        end.movePosition(QTextCursor::StartOfBlock);
        redLog->setTextCursor(end);
    }

    // A cancel that came too late has changed nothing: the outcome alone tells what happened.
    void actionDone(const Outcome &outcome)
    {
        // From now on reject() closes the window instead of asking for a cancel.
        m_done = true;
        const bool succeeded = outcome.exitCode == Succeeded;
        if (m_work.unattended && outcome.exitCode == Failed)
            zqBase::TellAtStart(m_work.errorText + u'\n' + outcome.error);
        // accept() only ends exec(); success is read from the exit code. With autoClose alone, an
        // error stays on the screen until somebody closes it.
        if (m_work.installing || m_work.unattended || (succeeded && m_work.autoClose))
            return accept();
        if (succeeded)
            showResult("main/dialog/ok", m_work.successTitle, m_work.successText);
        else if (outcome.exitCode == Cancelled)
            showResult("main/large/cancel", tr("Task aborted by user"), {});
        else
            showResult("main/large/cancel", m_work.errorTitle, (outcome.error + "\n\n" + m_work.errorText + supportText()).trimmed());
    }

    // Turns the same window into the result page and folds the log, which "Show details" can still
    // open.
    void showResult(const char *picture, const QString &title, const QString &text)
    {
        m_picture->setPixmap(zqStSkins::icon(picture).pixmap(32));
        m_picture->show();
        lblOperation->setText(title);
        lblOperation->setAlignment(Qt::AlignVCenter);
        lblAction->setText(text);
        ProgressBar->hide();
        showDetails(false);
        btnCancel->setText(tr("Close"));
        btnCancel->setDefault(true);
        btnCancel->setFocus();
    }

    void showDetails(bool visible)
    {
        btnShowLog->setText(visible ? tr("Hide details") : tr("Show details"));
        redLog->setVisible(visible);
        if (visible)
            redLog->setFocus();
    }

    const Work m_work;
    // Written by the main thread, and by the worker when the password dialog is cancelled; the
    // worker reads it after each wrapped event.
    std::atomic<bool> m_cancelled = false;
    // Both are used on the main thread alone, so they need no atomic.
    bool m_done = false, m_askedForPassword = false;
    // These widgets are made without a parent. The layout set in the constructor hands them to the
    // window, which then deletes them.
    QLabel *m_picture = new QLabel;
    QLabel *lblOperation = named("lblOperation", text({}, "sorvane_blue"));
    QLabel *lblAction = named("lblAction", text({}));
    QProgressBar *ProgressBar = named("ProgressBar", new QProgressBar);
    QPlainTextEdit *redLog = named("redLog", new QPlainTextEdit);
    // isHidden() tells what showDetails() last set, even while the window itself isn't shown.
    QPushButton *btnShowLog = named("btnShowLog", button({}, [this] { showDetails(redLog->isHidden()); }));
    QPushButton *btnCancel = named("btnCancel", button(tr("Cancel"), [this] { reject(); }));
};

// The given member function returns nothing, so a failure can only show as an exception, which
// work() turns into Failed.
bool endTransaction(const QString &caption, void (Ivaultry::*end)(const Config &), const QString &logFileName)
{
    const Config config = std::make_shared<TdbmConfig>();
    config->GetOptions()->SetValue("transaction_log", logFileName);
    const auto run = [&](Ivaultry &engine) {
        (engine.*end)(config);
        return Outcome();
    };
    return TfrmOperation({.caption = caption, .run = run, .autoClose = true}).Execute();
}

} // namespace

bool RollbackWithWindow(const QString &logFileName)
{
    return endTransaction(tr("is rolling back the previous transaction"), &Ivaultry::Rollback, logFileName);
}

bool CommitWithWindow(const QString &logFileName)
{
    return endTransaction(tr("is committing transaction"), &Ivaultry::Commit, logFileName);
}

// True when nothing was pending or the rollback succeeded. Without a pending transaction no window
// opens.
bool RollbackPending(const Config &config)
{
    return !HasPendingTransaction(config) || RollbackWithWindow(ExpandPathMacros(config->GetOptions()->GetValue("transaction_log").toString()));
}

void RunOperation(int actions, const Config &config)
{
    const auto options = config->GetOptions();
    // Clears the password on every way out, the early returns included.
    const auto forget = qScopeGuard([&] { options->SetValue("password", QString()); });
    if (!RollbackPending(config))
        return;
    if (actions & Backup && options->GetValue("storage_backup").toString().isEmpty() && !ShowMakeBackupDialog(config))
        return;
    // Read after the dialog, which is where the name may have been chosen.
    const QString file = options->GetValue("storage_backup").toString();
    // Whatever the run leaves in this option, the name chosen before it is put back at the end.
    const auto keep = qScopeGuard([&] { options->SetValue("storage_backup", file); });

    Work work = describe(actions, file);
    // Capturing by reference is enough, because Execute() doesn't return before the worker has
    // ended.
    work.run = [&](Ivaultry &engine) { return engine.Run(actions, config); };
    work.password = options->GetValue("password").toString();
    work.installing = IsYes(options->GetValue("installation_mode"));
    work.autoClose = IsYes(options->GetValue("splash::autoclose"));
    work.unattended = work.autoClose && !platform::hasSwitch("mu"); // somebody has just agreed to an update
    // Restore or Validate alone go without this check, as does all work during an installation.
    work.checkSignature = actions & (Backup | Optimize) && !work.installing;
    if (TfrmOperation(work).Execute())
        std::ignore = zqBase::TakeToldAtStart(); // what has failed before is over, as damage after a restore
}

} // namespace Vaultwin

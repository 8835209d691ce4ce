// How the main window closes.
#include "Coreforms/Plugform.h"
#include "Timetabstub/Schedulerutils.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/EndInOrder.h"
#include "platform/system/Remember.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/ExceptionExtras.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/tools/LastSession.h"
#include "zqVaxoKrnl/window/Tray.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QCloseEvent>
#include <QLineEdit>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPointer>
#include <QTextEdit>

namespace zqVaxoKrnl {

using Timetabstub::IScheduler;

static Ref<IScheduler> scheduler()
{
    return query<IScheduler>(core::SchedulerManager());
}

void THostForm::closeEvent(QCloseEvent *event)
{
    event->ignore();
    m_sessionEnds = (m_sessionEnds && !event->spontaneous()) || platform::isEnding(); // a desktop session may go on after all
    if (event->spontaneous() && !m_sessionEnds && IsMinimizeOnClose())
        return HideToTray();
    if (m_closeStage == NotClosing && QApplication::activeModalWidget() && platform::runsDialog())
        return platform::quitAfterDialogs(); // first: below them a tool's function may wait, and go on in its window
    if (m_closeStage == NotClosing) {
        m_closeStage = Confirming;
        m_closeStage = confirmClosing() ? AskingTools : NotClosing;
        if (m_closeStage == NotClosing)
            return abortClosing();
        platform::attempt(SaveLastSession);
        zqVaxoUtils::GetJobManager()->Cancel(HostJobs);
        if (const auto running = scheduler()) {
            m_resumeScheduler |= running->GetActive();
            running->SetActive(false);
        }
    }
    event->setAccepted(goOnClosing());
    if (!event->isAccepted())
        return UpdateCommands();
    saveLayout();
    Q_EMIT Closed();
}

static bool areTasksLeft()
{
    const auto running = scheduler();
    return running && running->State() != IScheduler::OnIdle && running->State() != IScheduler::OffIdle;
}

// What its end would cut off, a line each. What isn't saved yet the tools ask about themselves.
static QString whatIsAtWork()
{
    QString lines = areTasksLeft() ? THostForm::tr("Scheduled tasks are still running or waiting.") + u'\n' : QString();
    for (const auto &window : core::PluginFormManager()->Helpers()) {
        const auto *tool = qobject_cast<Coreforms::TPluginForm *>(window->GetForm()->GetWindow());
        if (tool && tool->IsBusy())
            lines += THostForm::tr("Still at work: %1").arg(tool->windowTitle()) + u'\n';
    }
    return lines;
}

// A letter, a note, a file of the server: it is nowhere else yet, and the dialog asks when it closes.
static bool holdsTyped(const QDialog &dialog)
{
    const auto isTyped = [](const auto *text) { return text->document()->isModified(); };
    return dialog.isVisible()
        && (std::ranges::any_of(dialog.findChildren<QPlainTextEdit *>(), isTyped) || std::ranges::any_of(dialog.findChildren<QTextEdit *>(), isTyped)
            || std::ranges::any_of(dialog.findChildren<QLineEdit *>(), zqdlgs::IsLongLine));
}

bool THostForm::MayLogOut(const std::function<bool()> &mayAsk)
{
    const QWidgetList all = QApplication::topLevelWidgets();
    for (const QPointer<QWidget> &window : QList<QPointer<QWidget>>(all.begin(), all.end())) { // some go while another one asks
        if (auto *dialog = qobject_cast<QDialog *>(window); dialog && holdsTyped(*dialog) && mayAsk() && !dialog->close())
            return false;
    }
    const auto windows = core::PluginFormManager()->Helpers();
    return std::ranges::all_of(windows, [&](const auto &window) {
        auto *tool = qobject_cast<Coreforms::TPluginForm *>(window->GetForm()->GetWindow());
        return !tool || tool->SaveQuery(mayAsk);
    });
}

bool THostForm::confirmClosing()
{
    const QString atWork = m_sessionEnds ? QString() : whatIsAtWork();
    return atWork.isEmpty() || QMessageBox::question(this, tr("Confirmation"), atWork + tr("Do you want to close Sorvane?")) == QMessageBox::Yes;
}

bool THostForm::goOnClosing()
{
    const bool isMailing = zqDialogUtils::MailSplash::isShown();
    if (isMailing && m_sessionEnds) // else only who sends it may cancel it
        m_mailIsSlow.start(std::chrono::seconds(10));
    if (m_closeStage == AskingTools && isMailing && !platform::isEnding()) { // below us its tool is still at work
        m_closeStage = ToolDeferred;
        return false;
    }
    if (m_closeStage == AskingTools) {
        UnregisterExceptionExtras();
        const auto windows = core::PluginFormManager()->Helpers();
        m_closeStage =
            std::all_of(windows.rbegin(), windows.rend(), [](const auto &window) { return window->GetForm()->CanClose(); })
            ? WaitingForScheduler
            : ToolDeferred;
    }
    if (m_closeStage == WaitingForScheduler) {
        const auto running = scheduler();
        if (running) {
            running->SetActive(false); // its delayed start may have come while a tool was asking
            running->StopRunningTasks(true);
        }
        if (!running || running->State() == IScheduler::OffIdle)
            m_closeStage = ReadyToClose;
        else if (m_sessionEnds)
            m_mailIsSlow.start(std::chrono::seconds(10)); // anew for each task whose reports are sent
        else
            tellMailing(*running);
    }
    if (m_closeStage == ReadyToClose)
        m_mailing.reset();
    return m_closeStage == ReadyToClose;
}

// The audits of a Monday may have hundreds of reports to send.
void THostForm::tellMailing(IScheduler &running)
{
    const auto tasks = Timetabstub::definitions(*running.ScheduleManager());
    const auto left = std::ranges::count_if(tasks, [](const auto &task) { return task->IsQueued(); });
    if (left && !m_mailing)
        m_mailing.emplace(QString(), tr("Close Now"), [&running] { running.StopSending(); }, this);
    if (m_mailing)
        m_mailing->setText(tr("Reports are mailed before Sorvane closes. Tasks left: %1").arg(left));
}

// What it waited for has ended.
void THostForm::continueClosing()
{
    if (m_closeStage == ToolDeferred)
        m_closeStage = AskingTools;
    else if (m_closeStage != WaitingForScheduler)
        return;
    close();
}

void THostForm::abortClosing()
{
    if (m_closeStage == ReadyToClose) // nothing calls that off: the program has been told to end
        return;
    const bool hasToolRefused = m_closeStage.exchange(NotClosing) == ToolDeferred;
    m_mailIsSlow.stop();
    m_mailing.reset();
    RegisterExceptionExtras();
    if (hasToolRefused)
        ReopenClosedTools();
    if (m_resumeScheduler) // only now: a task that waits for one of these tools would keep it closed
        ResumeScheduler();
    UpdateCommands();
}

void THostForm::ResumeScheduler()
{
    m_resumeScheduler = IsClosing();
    if (const auto running = scheduler(); running && !m_resumeScheduler)
        running->SetActive(true);
}

} // namespace zqVaxoKrnl

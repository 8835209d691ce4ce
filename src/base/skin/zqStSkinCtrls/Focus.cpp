/*
 * Keeps questions and dialogs that open by themselves from taking keys meant for something else.
 * askInFront() asks at once or puts the question off until its tool is activated, and
 * askFromWorker() lets a worker wait for that moment. Both ask through askUnhurried(), which has
 * the first dialog that opens ignore typing until the keyboard has rested or the mouse is pressed
 * in it.
 */
#include "zqStSkinCtrls/Focus.h"
#include "Coreforms/Plugform.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "platform/threads/StoppableWait.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QDeadlineTimer>
#include <QDialog>

namespace zqStSkinCtrls {

namespace {

class TypingFilter : public QObject
{
public:
    explicit TypingFilter(QWidget *dialog) : QObject(dialog) { qApp->installEventFilter(this); }
    bool eventFilter(QObject *target, QEvent *event) override
    {
        const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::Shortcut;
        const auto *widget = isKey || event->type() == QEvent::MouseButtonPress ? qobject_cast<QWidget *>(target) : nullptr;
        const auto *dialog = static_cast<QWidget *>(parent()); // it may be a sheet in another window
        if (!widget || (widget != dialog && !dialog->isAncestorOf(widget)))
            return false;
        // A key that comes too early is dropped and starts the rest anew. With keys 0.3, 0.9 and
        // 1.7 seconds after the start, the first two are dropped; the third comes 0.8 seconds
        // after the second, gets through and removes the filter. A mouse press does so at once.
        const bool isForOthers = isKey && !m_rest.hasExpired();
        if (isForOthers)
            m_rest = QDeadlineTimer(Rest);
        else
            qApp->removeEventFilter(this);
        return isForOthers;
    }

private:
    static constexpr std::chrono::milliseconds Rest{700};
    QDeadlineTimer m_rest{Rest};
};

// Whatever function opens it
class FirstDialog : public QObject
{
public:
    FirstDialog() { qApp->installEventFilter(this); }
    bool eventFilter(QObject *target, QEvent *event) override
    {
        auto *dialog = event->type() == QEvent::Show ? qobject_cast<QDialog *>(target) : nullptr;
        if (dialog) {
            qApp->removeEventFilter(this);
            ignoreTyping(dialog);
        }
        return false;
    }
};

void askUnhurried(const std::function<void()> &ask)
{
    // Must live until ask() returns, as its filter goes with it.
    const FirstDialog dialog;
    ask();
}

} // namespace

void ignoreTyping(QWidget *dialog)
{
    new TypingFilter(dialog);
}

void askInFront(QWidget *asker, const std::function<void()> &ask)
{
    QMdiSubWindow *const tool = toolBehindOthers(asker);
    if (!tool)
        return askUnhurried(ask);
    const auto back = [tool, ask] {
        if (tool->isVisible()) // not closed at once
            askUnhurried(ask);
    };
    // Queued, so that the tool is in front before the dialog opens; once, or each later activation
    // would ask again. With `asker` as the context the question goes when that is deleted.
    QObject::connect(tool, &QMdiSubWindow::aboutToActivate, asker, back, Qt::ConnectionType(Qt::QueuedConnection | Qt::SingleShotConnection));
}

static void tellOfQuestion(QWidget *asker)
{
    const QMdiSubWindow *place = toolBehindOthers(asker);
    if (const auto *tool = place ? qobject_cast<Coreforms::TPluginForm *>(place->widget()) : nullptr) {
        const auto &info = tool->GetPluginHelper()->Info();
        zqVaxoUtils::MessageToMeX(info.name, -1, tr("%1 has a question, and waits for you.").arg(info.shortCaption),
                                  core::LogInformation | core::HidesByItself);
    }
}

void askFromWorker(const QPointer<QWidget> &asker, const std::function<void()> &question, const std::function<bool()> &stopped)
{
    const auto mayAsk = [&] { return asker && !(stopped && stopped()); };
    const auto isBack = std::make_shared<platform::Event>(platform::Event::Manual);
    platform::callMain([&] {
        // A shared_ptr calls its deleter even for null. So the worker wakes when the last copy
        // goes: at the end of this block if nothing has to wait, else after the activation or with
        // the asker. `isBack` is shared because a stopped worker may leave before that.
        const std::shared_ptr<void> back(nullptr, [isBack](void *) { isBack->set(); }); // also when the asker goes
        if (!mayAsk())
            return;
        askInFront(asker, [back] {});
        tellOfQuestion(asker);
    });
    platform::waitUnlessStopped(*isBack, stopped);
    platform::callMain([&] {
        // Looked at again, since the asker may have gone or the work been stopped during the wait.
        if (mayAsk())
            askUnhurried(question);
    });
}

} // namespace zqStSkinCtrls

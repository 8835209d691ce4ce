/*
 * Shows a dialog for which one window waits, and can end it when a thread's work is over. The
 * thread is polled every 50 ms while the dialog is open; if the user answers first, the thread is
 * told to stop and the dialog comes back until it rests.
 */
#include "Coreforms/STWindowProc.h"
#include "Coreforms/Plugform.h"
#include "zqBase/BaseThread.h"
#include <QDialog>
#include <QTimer>

namespace Coreforms {

int ShowModalOnlyForm(QDialog *dialog, QWidget *owner)
{
    if (!dialog || !owner)
        return QDialog::Rejected;
    for (QWidget *widget = owner; widget; widget = widget->isWindow() ? nullptr : widget->parentWidget()) {
        if (const auto tool = qobject_cast<TPluginForm *>(widget))
            return tool->ShowModalOnlyForm(dialog);
    }
    dialog->setParent(owner->window(), dialog->windowFlags());
    dialog->setWindowModality(Qt::WindowModal);
    return dialog->exec();
}

int STShowModal(QDialog *dialog, QWidget *owner, zqBase::TBaseThread *thread)
{
    if (!thread || !dialog)
        return ShowModalOnlyForm(dialog, owner);
    const auto rests = [thread] { return thread->GetFinished() || thread->GetSuspended(); };
    const QPointer<QDialog> alive = dialog;
    QTimer watch;
    // done() is called by its qualified name, so that an override in the dialog can't refuse or
    // ask.
    QObject::connect(&watch, &QTimer::timeout, dialog, [&] {
        if (rests())
            dialog->QDialog::done(QDialog::Accepted);
    });
    thread->Start();
    // After an exception too, the thread has ended before the caller goes on.
    const auto ended = qScopeGuard([thread] {
        thread->Stop();
        thread->WaitFor();
    });
    watch.start(50);
    const int result = ShowModalOnlyForm(dialog, owner);
    thread->Stop();
    while (alive && owner && !rests()) // the window stays closed to the user until the work has let go of it
        ShowModalOnlyForm(dialog, owner);
    return result;
}

} // namespace Coreforms

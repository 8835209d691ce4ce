#pragma once
// Dialogs for which one tool window waits while the rest of the program goes on.
class QDialog;
class QWidget;

namespace zqBase {
class TBaseThread;
}

namespace Coreforms {

// Like dialog->exec(). `owner` is a tool's window or lies in one; of any other widget its window waits.
int ShowModalOnlyForm(QDialog *dialog, QWidget *owner);

// The same while a thread works, which it starts and which has ended when it returns. Accepted: the work ended by itself. Else
// what the user closed the dialog with, which stops the thread.
int STShowModal(QDialog *dialog, QWidget *owner, zqBase::TBaseThread *thread = nullptr);

} // namespace Coreforms

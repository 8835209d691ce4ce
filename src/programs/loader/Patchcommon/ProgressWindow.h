#pragma once
// The window of a download or an installation, and the updater's message boxes.
#include <QMessageBox>
#include <functional>

class QLabel;
class QProgressBar;
class QSystemTrayIcon;

namespace Patchcommon {

// Minimised, it goes to the tray where the desktop has one.
class TProgressWindow : public QWidget
{
public:
    // `details` lies below the bar, `buttons` before Cancel. The tray's menu has Show and `abortText`.
    TProgressWindow(const QString &title, const QString &abortText, QLayout *details = nullptr, const QList<QWidget *> &buttons = {});

    // Does the work on a thread of its own and returns when it has ended, with what it has thrown. Posted calls have run by then.
    void Run(const std::function<void()> &work, bool startsHidden = false);
    void SetPercent(int percent); // -1: unknown
    void Minimize();

    std::function<void()> OnCancel; // the button while it is enabled; so do Esc, closing the window and the tray's menu

    QLabel *const Heading, *const StepLabel, *const lbUpdateMsg; // plain texts: beside the picture, bold, and below that
    QProgressBar *const ProgressBar;
    QPushButton *const CancelButton;
    QSystemTrayIcon *const CoolTrayIcon;

protected:
    void closeEvent(QCloseEvent *event) override;
    void changeEvent(QEvent *event) override;

private:
    bool hideToTray();
};

void LoadSkin(); // before a window is made; most starts show none, and need none

// Shows it from any thread, over the progress window while that is shown.
void ShowBox(const std::function<void(QMessageBox &box)> &setUpAndExec);
// `unanswered` is pressed after a minute: nobody may be there at night, and the scheduled tasks wait for the start's end.
QMessageBox::StandardButton Say(QMessageBox::Icon icon, const QString &caption, const QString &text, QMessageBox::StandardButtons buttons = QMessageBox::Ok,
                                QMessageBox::StandardButton unanswered = QMessageBox::NoButton);

} // namespace Patchcommon

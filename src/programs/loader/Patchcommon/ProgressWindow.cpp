/*
 * Runs long work on a worker thread while a small window shows its progress, and shows message
 * boxes for whichever thread asks. Run notes its window in a shared pointer until the work ends;
 * closeEvent goes by it to turn closing into Cancel, and ShowBox to find a parent. Esc, closing
 * and the tray's menu all end in a click on CancelButton, so disabling that button blocks them
 * together.
 */
#include "Patchcommon/ProgressWindow.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/threads/Worker.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QCloseEvent>
#include <QMenu>
#include <QPointer>
#include <QProgressBar>
#include <QScreen>
#include <QShortcut>
#include <QSystemTrayIcon>
#include <QTimer>

using namespace zqStSkinCtrls;

namespace Patchcommon {
namespace {

// The window whose Run is under way, otherwise null; QPointer also clears it if the window is
// destroyed.
QPointer<TProgressWindow> running;

// Its text never changes the window's size.
QLabel *line(const char *name, const char *style)
{
    QLabel *label = named(name, styled(style, new QLabel));
    label->setTextFormat(Qt::PlainText);
    label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    return label;
}

} // namespace

// The button looks up OnCancel at the click, so it may be set after construction, but must be set
// before anyone can click: calling an empty std::function throws.
TProgressWindow::TProgressWindow(const QString &title, const QString &abortText, QLayout *details, const QList<QWidget *> &buttons)
    : Heading(line("Heading", "")), StepLabel(line("StepLabel", "bold")), lbUpdateMsg(line("lbUpdateMsg", "")),
      ProgressBar(named("ProgressBar", new QProgressBar)),
      CancelButton(named("CancelButton", button(tr("Cancel"), [this] { OnCancel(); }))), CoolTrayIcon(new QSystemTrayIcon(this))
{
    setWindowTitle(title);
    setWindowIcon(zqStSkins::icon("main/program"));
    setWindowFlag(Qt::WindowMaximizeButtonHint, false);
    const auto picture = new QLabel;
    picture->setPixmap(windowIcon().pixmap(40));
    SetPercent(0);

    QList<LayoutItem> items{row({picture, space(4), grow(Heading)}), space(4), StepLabel, lbUpdateMsg, ProgressBar}, bottom{stretch};
    if (details)
        items += details;
    std::ranges::copy(buttons, std::back_inserter(bottom));
    setLayout(column(items << space(4) << row(bottom << CancelButton)));
    layout()->setContentsMargins(16, 16, 16, 16);
    setFixedSize(std::max(460, sizeHint().width()), sizeHint().height());
    move(screen()->availableGeometry().center() - rect().center());
    new QShortcut(QKeySequence::Cancel, this, CancelButton, &QPushButton::click);

    const auto comeBack = [this] {
        showNormal();
        activateWindow();
        CoolTrayIcon->hide();
    };
    const auto menu = named("PopupMenu", new QMenu(this));
    menu->setDefaultAction(menu->addAction(tr("Show"), this, comeBack));
    menu->addSeparator();
    QAction *abort = menu->addAction(abortText, CancelButton, &QPushButton::click);
    // Checked at each opening, as the button may have been disabled since the last one.
    connect(menu, &QMenu::aboutToShow, this, [=, this] { abort->setEnabled(CancelButton->isEnabled()); });
    CoolTrayIcon->setContextMenu(menu);
    CoolTrayIcon->setIcon(windowIcon());
    CoolTrayIcon->setToolTip(title);
    connect(CoolTrayIcon, &QSystemTrayIcon::activated, this, [=](QSystemTrayIcon::ActivationReason reason) {
        // Context is the click that opens the menu, which must not bring the window back as well.
        if (reason != QSystemTrayIcon::Context)
            comeBack();
    });
}

void TProgressWindow::Run(const std::function<void()> &work, bool startsHidden)
{
    running = this;
    if (startsHidden)
        Minimize();
    else
        show();
    // A guard, so that the window and the tray icon also go when finish() throws what the work has
    // thrown.
    const auto ended = qScopeGuard([this] {
        running = nullptr;
        CoolTrayIcon->hide();
        hide();
    });
    // The work is not on the main thread and must not touch the widgets directly; it has to post
    // its calls or use ShowBox.
    platform::Worker([&](platform::Worker &) { work(); }).finish(platform::Serve::Messages);
}

void TProgressWindow::SetPercent(int percent)
{
    // With a maximum of 0 the bar shows that it is busy instead of a share, which is what -1 leads
    // to.
    ProgressBar->setMaximum(percent < 0 ? 0 : 100);
    ProgressBar->setValue(percent);
}

void TProgressWindow::Minimize()
{
    if (!hideToTray())
        showMinimized();
}

bool TProgressWindow::hideToTray()
{
    if (!QSystemTrayIcon::isSystemTrayAvailable())
        return false;
    // The icon comes before the window goes, so there is a way back at each moment.
    CoolTrayIcon->show();
    hide();
    return true;
}

void TProgressWindow::closeEvent(QCloseEvent *event)
{
    // While the work runs the window stays open and the close counts as Cancel; Run hides it once
    // the work has ended.
    event->setAccepted(running != this);
    if (running == this)
        CancelButton->click();
}

void TProgressWindow::changeEvent(QEvent *event)
{
    QWidget::changeEvent(event);
    // Queued, so that the window is hidden after the change of state has been dealt with and not
    // in the middle of it. Without a tray it simply stays minimised.
    if (event->type() == QEvent::WindowStateChange && isMinimized())
        QMetaObject::invokeMethod(this, [this] { hideToTray(); }, Qt::QueuedConnection);
}

void LoadSkin()
{
    // A skin that is already loaded is kept, so repeated calls cost little. A failure to load is
    // ignored.
    if (zqStSkins::SkinManager().getSkinPath().isEmpty())
        std::ignore = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
}

void ShowBox(const std::function<void(QMessageBox &box)> &setUpAndExec)
{
    platform::callMain([&] {
        LoadSkin();
        // A box over a hidden or minimised window might not be seen, so it then gets no parent.
        QMessageBox box(running && running->isVisible() && !running->isMinimized() ? running.data() : nullptr);
        box.setWindowIcon(zqStSkins::icon("main/program"));
        setUpAndExec(box);
    });
}

QMessageBox::StandardButton Say(QMessageBox::Icon icon, const QString &caption, const QString &text, QMessageBox::StandardButtons buttons,
                                QMessageBox::StandardButton unanswered)
{
    int pressed = QMessageBox::NoButton;
    ShowBox([&](QMessageBox &box) {
        box.setWindowFlag(Qt::WindowStaysOnTopHint, icon == QMessageBox::Question); // or a host that is starting covers it
        box.setIcon(icon);
        box.setWindowTitle(caption);
        box.setText(text);
        box.setStandardButtons(buttons);
        // With NoButton there is no such button, and the box waits without limit. Otherwise the
        // timer's click ends exec() just as a person's would, and `pressed` becomes `unanswered`.
        // The timer belongs to the box and goes with it.
        if (QAbstractButton *button = box.button(unanswered)) {
            const auto minute = new QTimer(&box);
            minute->callOnTimeout(button, &QAbstractButton::click);
            minute->start(std::chrono::minutes(1));
            box.setInformativeText(tr("Without an answer, Sorvane takes \"%1\" in a minute.").arg(button->text().remove(u'&')));
        }
        pressed = box.exec();
    });
    return QMessageBox::StandardButton(pressed);
}

} // namespace Patchcommon

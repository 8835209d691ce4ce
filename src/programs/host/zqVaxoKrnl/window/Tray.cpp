#include "zqVaxoKrnl/window/Tray.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/window/Menus.h"
#include "zqVaxoKrnl/window/QuickLaunch.h"
#include <QApplication>
#include <QMenu>
#include <QPointer>
#include <QSystemTrayIcon>
#include <QTimer>
#include <QWindow>

namespace zqVaxoKrnl {

static QPointer<QSystemTrayIcon> s_icon;

bool IsMinimizeOnClose()
{
    return platform::Registry::value(zqBase::RegDefaultProfileKey(), "MinimizeOnClose", false).toBool();
}

static void openSorvane()
{
    const bool wasThere = HostForm()->windowHandle(); // else it shows all that with its first painting
    ShowFromTray();
    if (wasThere)
        ShowQuickLaunchAgain();
}

static QSystemTrayIcon *makeIcon()
{
    auto *icon = new QSystemTrayIcon(HostForm()->windowIcon(), HostForm());
    icon->setToolTip("Sorvane");
    auto *menu = new QMenu(HostForm());
    menu->setDefaultAction(menu->addAction(tr("Open Sorvane"), openSorvane));
    Fill(*menu, "TrayMenu", *HostForm());
    icon->setContextMenu(menu);
    QObject::connect(icon, &QSystemTrayIcon::activated, icon, [](QSystemTrayIcon::ActivationReason reason) {
        if (reason != QSystemTrayIcon::Context)
            openSorvane();
    });
    return icon;
}

void HideToTray()
{
    if (!QSystemTrayIcon::isSystemTrayAvailable())
        return HostForm()->showMinimized();
    if (!s_icon)
        s_icon = makeIcon();
    s_icon->show();
    HostForm()->hide();
    if (platform::Registry::value(UiKey(), "ShowBalloonInTray", true).toBool()) {
        platform::remember(UiKey(), "ShowBalloonInTray", false);
        QTimer::singleShot(1000, s_icon, [] { // when the icon has its place, to which it points
            if (HostForm()->isHidden())
                ShowBalloon("Sorvane", tr("Double click this icon to open Sorvane"), QMessageBox::Information);
        });
    }
}

// On Wayland a new window lies on the dialogs that are there, and a question below the main one would make the program seem dead. X11 keeps
// them in front by itself.
static void showDialogsAgain()
{
    if (QGuiApplication::platformName() == u"xcb")
        return;
    for (QWindow *dialog : QGuiApplication::topLevelWindows()) { // the oldest first
        if (dialog->type() == Qt::Dialog && dialog->isVisible()) {
            dialog->hide(); // the window alone: who has asked goes on waiting for the answer
            dialog->show();
        }
    }
}

void ShowFromTray()
{
    if (s_icon) { // a double click's second half would else fall on the icon that takes its place
        QTimer::singleShot(QApplication::doubleClickInterval(), s_icon, [] {
            if (!HostForm()->isHidden())
                s_icon->hide();
        });
    }
    // On Wayland nobody but the user brings a window to the front, except a new one.
    if (QGuiApplication::platformName().startsWith(u"wayland") && !QApplication::activeWindow())
        HostForm()->hide();
    if (HostForm()->isHidden()) {
        HostForm()->show();
        showDialogsAgain();
    }
    HostForm()->setWindowState(HostForm()->windowState() & ~Qt::WindowMinimized);
    HostForm()->raise();
    HostForm()->activateWindow();
}

void ShowBalloon(const QString &caption, const QString &text, QMessageBox::Icon icon)
{
    const QMap<QMessageBox::Icon, QSystemTrayIcon::MessageIcon> icons{{QMessageBox::Information, QSystemTrayIcon::Information},
                                                                     {QMessageBox::Warning, QSystemTrayIcon::Warning},
                                                                     {QMessageBox::Critical, QSystemTrayIcon::Critical}};
    if (s_icon)
        s_icon->showMessage(caption, text, icons.value(icon, QSystemTrayIcon::NoIcon), 30000);
}

} // namespace zqVaxoKrnl

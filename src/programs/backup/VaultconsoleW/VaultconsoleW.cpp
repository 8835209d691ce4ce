// The backup tool with windows. It takes the console's commands; without one it shows its main window.
#include "Vaultcommon/CmdLine.h"
#include "Vaultwin/Vaultwin.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/threads/Messages.h"
#include "zqBase/Ulogout.h"
#include "zqBase/uPrograms.h"
#include "zqStSkins/Pictures.h"
#include <QApplication>
#include <QMessageBox>

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    application.notify = [](const QString &text) {
        zqBase::CreateReport(text);
        QMessageBox::critical(nullptr, tr("Sorvane Vaultry"), text);
    };
    Vaultwin::EnsureSkinLoaded();
    QApplication::setWindowIcon(zqStSkins::icon("main/program"));
    platform::listen(qApp, zqBase::VaultrySignature, [](auto, auto) { // the loader asks the user to close it
        if (QWidget *window = QApplication::activeModalWidget()) {
            window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
            window->raise();
            window->activateWindow();
        }
    });
    platform::NamedMutex vaultry(zqBase::VaultrySignature);
    while (const auto other = Vaultcommon::TryExclusiveUse(vaultry)) {
        const QString text = tr("%1 is running. Please close it and try again.").arg(*other);
        if (QMessageBox::warning(nullptr, tr("Sorvane Vaultry"), text, QMessageBox::Retry | QMessageBox::Cancel) != QMessageBox::Retry)
            return Vaultcommon::Cancelled;
    }
    zqBase::RotateLog();
    VAULTRY(0, true);
    return Vaultwin::LastExitCode;
}

// The backup tool with windows. It takes the console's commands; without one it shows its main window.
#include "Vaultcommon/CmdLine.h"
#include "Vaultwin/Vaultwin.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/Ulogout.h"
#include "zqBase/uPrograms.h"
#include "zqStSkins/Pictures.h"
#include <QGuiApplication>
#include <QMessageBox>

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    application.notify = [](const QString &text) {
        zqBase::CreateReport(text);
        QMessageBox::critical(nullptr, tr("Sorvane Vaultry"), text);
    };
    Vaultwin::EnsureSkinLoaded();
    QGuiApplication::setWindowIcon(zqStSkins::icon("main/program"));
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

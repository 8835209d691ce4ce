#include "Loader/Loader.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"
#include "zqBase/Autobackup.h"
#include "zqBase/Ulogout.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QApplication>
#include <QFile>
#include <QMessageBox>
#include <QProcess>

using platform::hasSwitch, platform::NamedMutex, platform::Registry;
using namespace zqBase;

namespace Loader {
namespace {

// Most starts show nothing, and so need no skin.
QMessageBox::StandardButton say(QMessageBox::Icon icon, const QString &text, QMessageBox::StandardButtons buttons)
{
    if (zqStSkins::SkinManager().getSkinPath().isEmpty())
        std::ignore = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
    QMessageBox box(icon, icon == QMessageBox::Critical ? tr("Error") : "Sorvane", text, buttons);
    box.setWindowIcon(zqStSkins::icon("main/program"));
    box.setTextFormat(Qt::PlainText);
    return QMessageBox::StandardButton(box.exec());
}

bool confirms(const QString &question)
{
    return say(QMessageBox::Question, question, QMessageBox::Yes | QMessageBox::No) == QMessageBox::Yes;
}

// False: the user doesn't want to.
bool waitForEndOf(const QString &program, const QString &request)
{
    while (NamedMutex::exists(program)) {
        if (say(QMessageBox::Warning, request, QMessageBox::Ok | QMessageBox::Cancel) != QMessageBox::Ok)
            return false;
    }
    return true;
}

bool RunBackupTool(const QStringList &arguments)
{
    if (!waitForEndOf(HostSignature, tr("Vaultry cannot function when Sorvane is running\r\n\r\nPlease close Sorvane now, then press OK to continue or "
                                        "Cancel to exit.")))
        return false;
    QProcess tool;
    tool.setProcessChannelMode(QProcess::ForwardedChannels);
    tool.start(QCoreApplication::applicationDirPath() + "/VaultconsoleW", arguments);
    if (!tool.waitForStarted(-1))
        throw Exception(tr("Cannot start %1: %2").arg(tool.program(), tool.errorString()));
    tool.waitForFinished(-1);
    return tool.exitStatus() == QProcess::NormalExit && tool.exitCode() == 0;
}

// Whether the data files are still as a crash has left them.
bool EmergencyCheck()
{
    if (Registry::value(RegEmergencyKey(), "Dirty").toString() != u"true")
        return false;
    if (EmergencyAction() == NoCheck)
        return true;
    if (EmergencyAction() == CheckAutomatically
        || confirms(tr("Sorvane didn't close correctly the last time. For normal program operation, it is strongly recommended to check and repair the "
                       "data files now.\r\nDo you want to perform an emergency check of the data files?")))
        RunBackupTool({"v", "o"});
    return false;
}

void CheckAutoBackup(bool dirty)
{
    const QString dateKey = "yyyyMMdd";
    const TAutobackup settings = TAutobackup::Read();
    const QDate today = QDate::currentDate(), last = QDate::fromString(Registry::value(AutobackupKey(), "LastOperation").toString(), dateKey);
    if (!settings.AutoBackup || !settings.OnStart || !settings.IsDue(last, today) || (dirty && settings.Operation == TAutobackup::CheckAndOptimize))
        return;
    if (settings.Operation == TAutobackup::Prompt
        && !confirms(tr("You have chosen to remind you about the necessity to create a backup of your datafiles.\r\nDo you want to run Vaultry now before "
                        "starting Sorvane?")))
        return;
    if (RunBackupTool(settings.Command() << "-auto"))
        Registry::setValue(AutobackupKey(), "LastOperation", today.toString(dateKey));
}

void RollbackPendingTransaction()
{
    if (QFile::exists(platform::programFile("DB/Vaultry/Vaultconsole.tl")))
        RunBackupTool({"rollback"});
}

// What a setup program would have written.
void registerInstallation()
{
    const platform::IniFile shipped(platform::programFile("BIN/revisions.ini"));
    const int updated = Registry::value(RegCoreKey(), "DBRevision", 0).toInt();
    const QVariantMap values{{"", platform::programFolder()}, {"Revision", shipped.value("Core", "Revision").toInt()},
                             {"DBRevision", std::max(updated, shipped.value("Core", "DBRevision").toInt())}};
    for (const auto &[name, value] : values.asKeyValueRange()) {
        if (Registry::value(RegCoreKey(), name) != value)
            Registry::setValue(RegCoreKey(), name, value);
    }
}

Outcome startUp()
{
    if (hasSwitch("uninst")) {
        Registry::removeKey(RegSorvaneRoot());
        return Ended;
    }
    if (NamedMutex::exists(HostSignature))
        return StartHost; // which brings the one that runs to the front
    if (NamedMutex::exists(VaultrySignature))
        platform::broadcast(VaultrySignature);
    if (!waitForEndOf(VaultrySignature, tr("Sorvane cannot function when Vaultry is running\r\n\r\nPlease close Vaultry now, then press OK to continue or "
                                           "Cancel to exit.")))
        return Ended;
    // Of two loaders the second leaves it to the first.
    NamedMutex loading("SORVANEDESK:LOADER");
    if (!loading.tryLock())
        return Ended;
    registerInstallation();
    if (!hasSwitch("skipdbm"))
        RollbackPendingTransaction(); // before anything is checked or saved
    const bool dirty = !hasSwitch("skipemergency") && EmergencyCheck();
    if (!hasSwitch("skipdbm"))
        CheckAutoBackup(dirty);
    if (platform::isEnding())
        return Ended;
    const bool checksIdentity = !hasSwitch("skipdbident") && !platform::libraryFile("Dbprobe").isEmpty();
    return !checksIdentity || platform::exported<bool(bool)>("Dbprobe", "CheckDbIdent")(hasSwitch("signdb")) ? StartHost : WrongDatabases;
}

} // namespace
} // namespace Loader

extern "C" int RunLoader(int argc, char **argv)
{
    const platform::Application application(argc, argv);
    try {
        return Loader::startUp();
    } catch (...) {
        const QString text = platform::currentExceptionText();
        CreateReport(text);
        Loader::say(QMessageBox::Critical, text, QMessageBox::Ok);
        return 1;
    }
}

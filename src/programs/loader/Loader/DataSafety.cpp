/*
 * Keeps the data files whole before the host starts or an update goes in, by running the separate
 * tool VaultconsoleW and waiting for its end. The check after a crash and the automatic backup
 * both go through maintainData, which runs the tool and then rolls back what it left unfinished.
 * The start calls these steps in a fixed order: rollback, check for a crash, backup. The result of
 * the crash check decides whether an optimizing run is skipped.
 */
#include "Loader/Steps.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "zqBase/Autobackup.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include <QCoreApplication>
#include <QFile>
#include <QProcess>

using platform::Registry;
using namespace zqBase;

namespace Loader {

// True only when the tool ended by itself with exit code 0. A user who cancels, a crash and any
// other code give false, while a tool that can't be started throws.
static bool runBackupTool(const QStringList &arguments)
{
    if (!WaitForEndOf(HostSignature, "Sorvane", tr("Vaultry cannot function when Sorvane is running\r\n\r\nPlease close Sorvane now, then press OK to "
                                                   "continue or Cancel to exit.")))
        return false;
    QProcess tool;
    tool.setProcessChannelMode(QProcess::ForwardedChannels);
    tool.start(QCoreApplication::applicationDirPath() + "/VaultconsoleW", arguments);
    if (!tool.waitForStarted(-1))
        throw Exception(tr("Cannot start %1: %2").arg(tool.program(), tool.errorString()));
    tool.waitForFinished(-1);
    // A tool that dies while this process is being ended as well is not reported.
    if (tool.exitStatus() == QProcess::CrashExit && !platform::isEnding())
        TellAtStart(tr("Vaultry has ended before it was done, perhaps because the memory was full.\nYour data files stay as they were, and no backup "
                       "was made. You can start Vaultry again when Sorvane is closed."));
    return tool.exitStatus() == QProcess::NormalExit && tool.exitCode() == 0;
}

// What it leaves unfinished ends before the host starts: the next start would put earlier files over the work done till then.
static bool maintainData(const QStringList &arguments, const QStringList &switches = {})
{
    const bool isDone = runBackupTool(arguments);
    RollbackPendingTransaction(switches);
    return isDone;
}

bool EmergencyCheck()
{
    // The host writes "true" when it starts and removes it at an orderly end. The start gets here
    // only when no host holds its mutex, so a value still there was left by one that didn't
    // finish.
    if (Registry::value(RegEmergencyKey(), "Dirty").toString() != u"true")
        return false;
    if (EmergencyAction() == NoCheck)
        return true;
    if (EmergencyAction() == CheckAutomatically
        || Confirms("Sorvane", tr("Sorvane didn't close correctly the last time. For normal program operation, it is strongly recommended to check and repair the "
                       "data files now.\r\nDo you want to perform an emergency check of the data files?"), QMessageBox::Yes))
        maintainData({"v", "o", "-auto"});
    return false;
}

void CheckAutoBackup(TBackupTrigger trigger, bool dirty)
{
    const TAutobackup settings = TAutobackup::Read();
    const QDate today = QDate::currentDate();
    const bool isDue = trigger == OnUpdate ? settings.AutoBackup && settings.OnUpdate : settings.IsDueAtStart();
    // After a crash that wasn't checked, only the optimizing run is left out: a due backup or
    // reminder still goes on.
    if (!isDue || (dirty && settings.Operation == TAutobackup::CheckAndOptimize))
        return;
    if (settings.Operation == TAutobackup::Prompt
        && !Confirms("Sorvane", tr("You have chosen to be reminded to create a backup of your data files.\r\nDo you want to run Vaultry now before "
                        "starting Sorvane?"), QMessageBox::No))
        return;
    if (settings.Operation == TAutobackup::CheckAndBackup && !platform::responds(BackupHome()))
        return TellAtStart(tr("The folder of your backups, %1, doesn't answer, so no backup was made. The next start will try again.").arg(BackupHome()));
    const QStringList switches = trigger == OnUpdate ? QStringList{"-mu", "-md"} : QStringList(); // the tool may run beside our own update
    // The date is stored only after success, so a failed or cancelled run stays due. It was taken
    // before the run: one that begins on the 3rd and ends after midnight counts for the 3rd.
    if (maintainData(settings.Command() + switches << "-auto", switches))
        platform::remember(AutobackupKey(), "LastOperation", today.toString("yyyyMMdd"));
}

void RollbackPendingTransaction(const QStringList &switches)
{
    // This file is the sign of an unfinished transaction. Without it the tool isn't started at
    // all.
    if (QFile::exists(platform::programFile("DB/Vaultry/Vaultconsole.tl")))
        runBackupTool(QStringList("rollback") + switches);
}

} // namespace Loader

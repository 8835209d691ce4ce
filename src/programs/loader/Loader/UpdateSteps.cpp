/*
 * Carries out the loader's update steps: downloading, installing, replacing the updater's own
 * files and reporting a failure. The libraries Patchnet and Patchengine do the main work and
 * return a code; the code here takes the mutexes, asks the user and turns that code into the
 * stored loader mode. This mode links one start to the next: a finished download stores lmUpdate,
 * and DoUpdate replaces it according to the result. Each mutex is released before a step or
 * process that needs it, or before a question that others shouldn't wait for.
 */
#include "Loader/Steps.h"
#include "Patchcommon/Components.h"
#include "Patchcommon/Installing.h"
#include "Patchcommon/ProgressWindow.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchnet/Patchnet.h"
#include "framework/contracts/UpdaterTest.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/threads/Sync.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include <QCoreApplication>
#include <QFile>
#include <QProcess>

using namespace Patchcommon;
using namespace std::chrono_literals;
using platform::NamedMutex;

namespace Loader {
namespace {

QString caption()
{
    return tr("Sorvane Updater");
}

// What is not the signed and newer file is only removed.
void putInPlace(TComponentKind kind)
{
    if (!QFile::exists(WaitingFile(kind)))
        return;
    // Set up before the kept answer is read, so the waiting file goes even if Put throws. Put
    // copies and leaves its source where it is.
    const auto remove = qScopeGuard([=] { QFile::remove(WaitingFile(kind)); });
    if (const TComponent component = TComponent::Kept(kind); component.IsNewer() && component.IsWaiting())
        component.Put(component.Target, component.Installed);
}

} // namespace

void StartDownloader(const QStringList &switches)
{
    QStringList arguments = QCoreApplication::arguments().mid(1) << switches << "/downloadonly";
    // The first character is ignored, so "-selfupd" and "/SELFUPD" are both dropped. A child that
    // kept the switch would run DoSelfUpdate again instead of downloading, because run tests it
    // first.
    arguments.removeIf([](const QString &argument) { return !argument.mid(1).compare(u"selfupd", Qt::CaseInsensitive); });
    if (const QString loader = InstallationFolder() + "/bin/Sorvane"; !QProcess::startDetached(loader, arguments))
        throw Exception(tr("Cannot start %1.").arg(loader));
}

TAfterwards DoDownload(bool ask)
{
    NamedMutex downloading(zqBase::DownloadSignature);
    // The mutex is tried before the question, so nobody is asked about a download that another
    // process is already making.
    if (!downloading.tryLock() || (ask && !Confirms(caption(), tr("The previous attempt to download the Update Pack was interrupted.\r\nDo you want to continue?"))))
        return TAfterwards::End;
    // Has to come before the next line loads Patchnet, or this process would work with the earlier
    // library.
    putInPlace(PATCHNET);
    const int code = platform::exported<decltype(InitUpdateNet)>("Patchnet", "InitUpdateNet")();
    // Other codes leave the stored mode alone, so an interrupted download is still pending at the
    // next start.
    if (code == Patchnet::Downloaded || code == Patchnet::UpToDate)
        SetLoaderMode(code == Patchnet::Downloaded ? lmUpdate : lmNormal);
    if (code == Patchnet::Again) { // a library stays in its process for good
        // The new process takes the same mutex and would end at once if it were still held here.
        downloading.unlock();
        StartDownloader({"/quiet"});
    }
    if (code != Patchnet::Downloaded)
        return TAfterwards::End;
    // lmUpdate is stored already, so a No only puts the installation off.
    if (!Confirms(caption(), tr("Sorvane has downloaded update files.\r\nDo you want to install them now?"))) {
        Say(QMessageBox::Information, caption(), tr("You will be able to update Sorvane at the next launch."));
        return TAfterwards::End;
    }
    downloading.unlock();
    // Another start may have installed it during the question.
    return GetLoaderMode() == lmUpdate ? DoUpdate(false) : TAfterwards::End;
}

TAfterwards DoUpdate(bool ask)
{
    NamedMutex updating(zqBase::UpdateSignature);
    // End and not GoOn: the host must not start while another process replaces its files.
    if (!updating.tryLock())
        return TAfterwards::End;
    const bool isUnderWay = GetLoaderMode() == lmUpdating; // Patchengine asks whether to go on or back, as nothing else can start
    if (ask && !isUnderWay
        && !Confirms(caption(), tr("Sorvane has detected update files. Do you want to update to the latest version?\r\nIf you press No, you will be "
                                   "prompted to install updates at the next launch."), QMessageBox::No))
        return TAfterwards::GoOn;
    // Cancelling either wait leaves the mode as it is, and the update is offered again.
    if (!WaitForEndOf(zqBase::HostSignature, caption(), tr("Updater has detected that Sorvane is running.\r\n\r\nPlease close Sorvane now, then press OK to "
            "continue updating or Cancel to exit.\r\n\r\nYou will be able to run Sorvane after the update is complete")) || !WaitForVaultry(caption()))
        return TAfterwards::End;
    // Only before the first file changes: an installation that is being resumed gets no new
    // backup.
    if (!isUnderWay && !platform::hasSwitch("skipdbm"))
        CheckAutoBackup(OnUpdate, false);

    // The mode is read again after the engine has run, as it may have changed meanwhile. A failure
    // with lmUpdating stored keeps that mode; a failure with lmUpdate stored becomes lmCritical.
    const int code = platform::exported<int()>("Patchengine", "InitUpdateEngine")();
    // After a failure in mid-way the next start can still finish the installation or roll it back.
    if (code == UpdateInstalled || code == UpdateRolledBack || (code == UpdateFailed && GetLoaderMode() != lmUpdating))
        SetLoaderMode(code == UpdateInstalled ? lmNormal : code == UpdateRolledBack ? lmRolledBack : lmCritical);
    // Released before the question, since other starts take this mutex as a sign that an update is
    // still running.
    updating.unlock();
    const bool starts = code == UpdateRolledBack || (code == UpdateInstalled && Confirms(caption(), tr("Update is complete.\r\nDo you want to run Sorvane?")));
    return starts ? TAfterwards::StartAnew : TAfterwards::End;
}

// This is the new program, and the old one is ending.
void DoSelfUpdate()
{
    // Waits up to a minute for a download that still runs. The mutex lives only as long as this
    // if, so the downloader started below can take it.
    if (NamedMutex downloading(zqBase::DownloadSignature); downloading.lock(60s))
        putInPlace(SORVANE);
    else
        return ReportCriticalError();
    StartDownloader({"/quiet"});
}

int DoCheckConnection()
{
    // Without the library the answer is a code too, and no load is attempted.
    return platform::libraryFile("Patchnet").isEmpty() ? Patchnet::WrongAnswer : platform::exported<decltype(CheckNet)>("Patchnet", "CheckNet")();
}

void ReportCriticalError()
{
    const QString address = zqBase::SupportAddress();
    Say(QMessageBox::NoIcon, caption(), address.isEmpty()
        ? tr("This update generated a critical error in Sorvane.")
        : tr("This update generated a critical error in Sorvane. Please contact our Support Helpwing at %1.").arg(address));
}

} // namespace Loader

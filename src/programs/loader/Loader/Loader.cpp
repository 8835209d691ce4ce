/*
 * Decides what a start of the program leads to and hands it back as an exit code. RunLoader sets
 * up the application and turns an exception into a message; run picks out the switches that have a
 * job of their own, and everything else goes to startUp. There the order matters: the stored
 * update mode is read first, then mutexes keep a second loader, the host and Vaultry apart, and
 * only after that are the data files rolled back, checked and backed up.
 */
#include "Loader/Loader.h"
#include "Loader/Steps.h"
#include "Patchcommon/Installing.h"
#include "Patchcommon/ProgressWindow.h"
#include "Patchcommon/UpdateServer.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "zqBase/Ulogout.h"
#include "zqBase/Updates.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include "zqdlgs/LoginDialog.h"
#include <QApplication>
#include <QDeadlineTimer>
#include <QThread>
#include <QTimer>

using platform::hasSwitch, platform::NamedMutex, platform::Registry;
using namespace Patchcommon;
using namespace zqBase;

namespace Loader {

bool Confirms(const QString &caption, const QString &question, QMessageBox::StandardButton unanswered)
{
    return Say(QMessageBox::Question, caption, question, QMessageBox::Yes | QMessageBox::No, unanswered) == QMessageBox::Yes;
}

bool WaitForEndOf(const QString &mutex, const QString &caption, const QString &request)
{
    // OK alone doesn't let the start go on: the mutex is looked up again, and the question returns
    // while the other program still holds it. If nobody holds it, nothing is asked.
    while (NamedMutex::exists(mutex)) {
        if (Say(QMessageBox::Warning, caption, request, QMessageBox::Ok | QMessageBox::Cancel) != QMessageBox::Ok)
            return false;
    }
    return true;
}

bool WaitForVaultry(const QString &caption)
{
    if (NamedMutex::exists(VaultrySignature))
        platform::broadcast(VaultrySignature);
    return WaitForEndOf(VaultrySignature, caption, tr("Sorvane cannot function when Vaultry is running\r\n\r\nPlease close Vaultry now, then press OK to "
                                                      "continue or Cancel to exit."));
}

namespace {

// What a setup program would have written.
void registerInstallation()
{
    const platform::IniFile shipped(platform::programFile("BIN/revisions.ini"));
    const int updated = Registry::value(RegCoreKey(), "DBRevision", 0).toInt();
    // The larger database revision wins, so one that is ahead of the shipped file isn't lowered:
    // 12 in the registry and 10 in the file give 12. "Revision" is taken from the file as it
    // stands.
    const QVariantMap values{{"", platform::programFolder()}, {"Revision", shipped.value("Core", "Revision").toInt()},
                             {"DBRevision", std::max(updated, shipped.value("Core", "DBRevision").toInt())}};
    for (const auto &[name, value] : values.asKeyValueRange()) {
        if (Registry::value(RegCoreKey(), name) != value)
            Registry::setValue(RegCoreKey(), name, value);
    }
}

// An installation that is under way is always finished. An update that waits stays so where none can be made.
TLoaderMode pendingWork()
{
    const TLoaderMode mode = GetLoaderMode();
    // Only the returned mode becomes lmNormal. The stored one isn't touched, so an update that
    // waits is found again by a later start.
    if (mode == lmRolledBack || ((mode == lmDownload || mode == lmUpdate) && !TakesProgramUpdates()))
        return lmNormal;
    // A missing "Autoupdate" counts as switched on.
    if (mode == lmCritical && !Registry::value(RegDefaultProfileKey(), "Autoupdate", true).toBool())
        return lmNormal;
    if (mode == lmDownload || mode == lmUpdate || mode == lmUpdating)
        Registry::removeValue(RegCoreKey(), "UpdateReminder");
    return mode;
}

Outcome outcomeOf(TAfterwards next)
{
    // GoOn would become an end here, so startUp tests for it itself where the user may put off a
    // waiting update.
    return next == TAfterwards::StartAnew ? StartAnew : Ended;
}

Outcome DoNormal(bool dirty)
{
    if (!hasSwitch("skipdbm"))
        CheckAutoBackup(OnStart, dirty);
    // The backup may have taken long, and the session may be ending by now. Then no host is
    // started.
    if (platform::isEnding())
        return Ended;
    // The library is asked only once it is known to be there. "signdb" forces the check even if
    // the databases count as checked, while "skipdbident" wins over both.
    const bool checksIdentity = !hasSwitch("skipdbident") && !platform::libraryFile("Dbprobe").isEmpty()
        && (hasSwitch("signdb") || !platform::exported<bool()>("Dbprobe", "IsDbIdentChecked")());
    if (!checksIdentity)
        return StartHost;
    const auto check = platform::exported<bool(bool)>("Dbprobe", "CheckDbIdent");
    try {
        return check(hasSwitch("signdb")) ? StartHost : WrongDatabases;
    } catch (const Exception &error) { // the user has been told
        CreateReport(error.text());
        return WrongDatabases;
    }
}

// The locks of some network drives reach no further than the computer that takes them.
bool mayRunElsewhere()
{
    // True means that the start has to stop. The question comes last, so it appears only if
    // "Dirty" is set and the noted computer is another one. Noted A and running on B asks; noted A
    // and running on A doesn't, and the emergency check deals with that.
    const QString computer = Registry::value(RegEmergencyKey(), "Computer").toString();
    return Registry::value(RegEmergencyKey(), "Dirty").toString() == u"true" && !computer.isEmpty() && computer != QSysInfo::machineHostName()
        && !Confirms("Sorvane", tr("Sorvane was started on the computer %1, which uses the same folder, and wasn't closed there:\n%2\n\nTwo at once "
                                   "would damage your data. Is it closed now?").arg(computer, platform::programFolder()));
}

// The one that starts may be at work on another desktop, or ask something behind other windows.
void tellIsStarting(const QString &loading)
{
    // Within five seconds the other loader may finish, and then nothing is shown. After that a
    // message explains the wait.
    const QDeadlineTimer patience(std::chrono::seconds(5));
    const auto isStarting = [&] { return NamedMutex::exists(UpdateSignature) || NamedMutex::exists(loading); };
    while (isStarting()) {
        if (patience.hasExpired()) {
            QTimer watch;
            QObject::connect(&watch, &QTimer::timeout, [&] {
                if (!isStarting())
                    QApplication::closeAllWindows();
            });
            // Looks once a second whether the other loader is done and then closes the message,
            // which would no longer be true.
            watch.start(1000);
            Say(QMessageBox::Information, "Sorvane", tr("Sorvane is being started already. It may still make a backup or install an update, or wait for "
                                                        "an answer: in a window behind others, or at another screen where you have logged in."));
            return;
        }
        QThread::msleep(100);
    }
}

Outcome startUp()
{
    const TLoaderMode mode = pendingWork();
    const bool ask = !hasSwitch("quiet");
    // Comes before the loader's mutex is taken, so a download in the background doesn't keep the
    // user from starting the program. DoDownload has a mutex of its own.
    if (mode == lmDownload && hasSwitch("downloadonly") && !RunsFromLibraryCopy())
        return outcomeOf(DoDownload(ask && !IsDownloadPromptOff()));
    // Of two loaders the second leaves it to the first.
    const QString signature = "SORVANEDESK:LOADER";
    NamedMutex loading(signature);
    // The update mutex is tested as well, because a process that only downloads can go on to
    // install without ever holding the loader's mutex.
    if (NamedMutex::exists(UpdateSignature) || !loading.tryLock()) {
        if (ask && !hasSwitch("hidetotray"))
            tellIsStarting(signature);
        return Ended;
    }
    // An installation in mid-way goes first, before the library copy is removed or a data file is
    // touched.
    if (mode == lmUpdating)
        return outcomeOf(DoUpdate(ask));
    if (RunsFromLibraryCopy())
        return RemoveLibraryCopy(), StartAnew;
    // Relies on the order of TLoaderMode: lmCritical and whatever follows it are treated as a
    // failed update.
    if (mode >= lmCritical) { // before any change, so the next start may go on without the update
        SetLoaderMode(lmNormal);
        ReportCriticalError();
        return Ended;
    }
    if (NamedMutex::exists(HostSignature))
        return StartHost; // which brings the one that runs to the front
    if (mayRunElsewhere() || !WaitForVaultry("Sorvane"))
        return Ended;
    registerInstallation();
    if (!hasSwitch("skipdbm"))
        RollbackPendingTransaction(); // before anything is checked or saved
    const bool dirty = !hasSwitch("skipemergency") && EmergencyCheck();
    // Without a waiting update, or when the user declines it, the start goes on to DoNormal.
    // Otherwise it ends here, so the backup on update and the one at start don't both run.
    if (const TAfterwards next = mode == lmUpdate ? DoUpdate(ask) : TAfterwards::GoOn; next != TAfterwards::GoOn)
        return outcomeOf(next);
    const Outcome outcome = DoNormal(dirty);
    // The interrupted download continues in its own process beside the host, and only if the host
    // is really going to start.
    if (mode == lmDownload && outcome == StartHost)
        StartDownloader();
    return outcome;
}

int run()
{
    if (hasSwitch("checkconnection"))
        return DoCheckConnection();
    if (hasSwitch("uninst"))
        return Registry::removeKey(RegSorvaneRoot()), Ended;
    if (hasSwitch("selfupd"))
        return DoSelfUpdate(), Ended;
    return startUp();
}

} // namespace
} // namespace Loader

extern "C" int RunLoader(int argc, char **argv)
{
    const platform::Application application(argc, argv);
    // The loader shows one message after another, so closing one must not quit the application.
    QApplication::setQuitOnLastWindowClosed(false);
    // Skin and dialog library are loaded only when a login is really asked for, so other starts
    // don't wait for them.
    platform::setLoginPrompt([](platform::SavedLogin &login, bool &save) {
        LoadSkin();
        return platform::exported<decltype(AskLogin)>("zqdlgs", "AskLogin")(login, save);
    });
    try {
        return Loader::run();
    } catch (...) {
        const QString text = platform::currentExceptionText();
        CreateReport(text);
        Say(QMessageBox::Critical, tr("Error"), text);
        // 1 is none of the Outcome values, so a failure can't be taken for a request to start the
        // host.
        return 1;
    }
}

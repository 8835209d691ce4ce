// The program that people start:
//     zqVaxoKrnl [-mi] [-debug] [-hidetotray] [-noplugins] [-setdefaultui] [-trafflog] [-logex]
// -mi: also beside one that runs; -noplugins: without the tools; -setdefaultui: windows and bars as on the first day;
// -debug: without the logo; -trafflog: what goes over the net is kept in DEBUG; -logex: every exception is logged, and that log grows without end.
#include "Patchcommon/Installing.h"
#include "Vaultengine/Manager.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/EndInOrder.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Listeners.h"
#include "platform/threads/Messages.h"
#include "zqBase/Ulogout.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include "zqDialogUtils/uSplashForm.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/ExceptionExtras.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/tools/LastSession.h"
#include "zqVaxoKrnl/window/Tray.h"
#include "zqdlgs/LoginDialog.h"
#include "zqie/Browser.h"
#include <QApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QLabel>
#include <QMessageBox>
#include <QRegularExpression>
#include <QThread>
#include <QTimer>
#include <csignal>
#include <unistd.h>

using namespace zqVaxoKrnl;

static bool loadSkin()
{
    const QString skin = platform::programFile("Themes/Le5.stSkin");
    const QString problem = zqStSkins::SkinManager().LoadSkin(skin);
    if (!problem.isEmpty())
        QMessageBox::critical(nullptr, tr("Error"),
                              tr("Unable to load skin %1. Application will be terminated.").arg(skin) + "\n\n" + problem + '\n'
                                  + tr("If you delete that file, the next start brings a new one."));
    return problem.isEmpty();
}

// Called before anything opens a database or writes a setting.
static bool prepareData(QLabel *logo)
{
    try {
        const auto vaultry = core::manager<Vaultengine::IVaultryManager>("Vaultengine");
        if (!vaultry)
            throw Exception(tr("Cannot load module %1").arg("Vaultengine"));
        vaultry->PrepareData([logo] {
            if (!logo)
                return;
            logo->setText(tr("Preparing your data for this version...\nWith years of scans this may take minutes."));
            logo->repaint();
            QGuiApplication::sync();
        });
        return true;
    } catch (...) {
        const QString text = tr("Sorvane can't prepare its data files and will end.") + "\n\n" + platform::currentExceptionText();
        zqBase::CreateReport(text);
        QMessageBox::critical(nullptr, "Sorvane", text);
        return false;
    }
}

static void logException(const QString &text)
{
    try {
        if (std::current_exception()) // one of the main thread, whose kind is still known
            throw;
    } catch (const Exception &error) {
        if (error.text() == text)
            return AppException(error);
    } catch (...) {
    }
    AppException(Exception(text));
}

// Only the loader can finish an update that was cut off, or take it back. It starts the host afterwards.
static int becomeLoader(char **argv)
{
    QByteArray loader = QFile::encodeName(QCoreApplication::applicationDirPath() + "/Sorvane");
    argv[0] = loader.data();
    execv(argv[0], argv);
    std::perror(argv[0]);
    return 1;
}

// The databases stay whole, so the next start has nothing to check.
static void endWithDesktop()
{
    if (HostForm() && !HostForm()->IsClosing())
        platform::attempt(SaveLastSession);
    platform::attempt([] { platform::Registry::removeValue(zqBase::RegEmergencyKey(), "Dirty"); });
}

// Called while no other host and no backup can run.
static void prepareNextStart()
{
    using platform::hasSwitch;
    if (hasSwitch("slave") && !hasSwitch("mi") && !hasSwitch("skipdbident") && !platform::libraryFile("Dbprobe").isEmpty())
        platform::exported<void()>("Dbprobe", "CheckDbIdentAhead")();
}

static QString desktop()
{
    return qEnvironmentVariable("DISPLAY").remove(QRegularExpression("\\.\\d+$")); // without the screen
}

// On another desktop of the same user, as over remote desktop, the one that runs can't come forward.
static bool runsOnOtherDesktop()
{
    const QString other = platform::Registry::value(zqBase::RegEmergencyKey(), "Desktop", desktop()).toString();
    return other != desktop() && platform::hasListeners();
}

static bool endsOther(platform::NamedMutex &running)
{
    if (platform::hasSwitch("hidetotray") // nobody asked for it
        || QMessageBox::question(nullptr, "Sorvane",
                                 tr("Sorvane is running already where you have logged in before, as at the computer's own screen.\n\nDo you want to "
                                    "close it there and go on here? Tasks that run there stop, and what isn't saved in its windows is lost."),
                                 QMessageBox::Yes | QMessageBox::No, QMessageBox::No)
               != QMessageBox::Yes)
        return false;
    platform::broadcast(zqBase::HostSignature, zqBase::EndForDesktop);
    if (running.lock(std::chrono::minutes(1)))
        return true;
    QMessageBox::warning(nullptr, "Sorvane", tr("Sorvane hasn't ended there yet. Please start it again in a minute."));
    return false;
}

// The one that runs comes forward, as soon as it can if it still starts.
static void showRunning()
{
    const QDeadlineTimer patience(std::chrono::seconds(10));
    while (!platform::hasListeners() && !patience.hasExpired())
        QThread::msleep(100);
    platform::broadcast(zqBase::HostSignature);
    QApplication::beep();
    if (patience.hasExpired())
        QMessageBox::warning(nullptr, "Sorvane",
                             tr("Sorvane is running already, but doesn't answer. After an update it may still prepare your data: please wait.\n\n"
                                "Or it runs on another computer that uses the same folder. Then close it there first:\n%1")
                                 .arg(platform::programFolder()));
}

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    if (Patchcommon::GetLoaderMode() == Patchcommon::lmUpdating)
        return becomeLoader(argv);
    // In the tray there is no last window: a dialog that closes must not end the program, and "Exit" has to.
    QApplication::setQuitOnLastWindowClosed(false);
    // Held from the window's end to the program's. Who starts the suite anew in that time gets it, and not the silence of one that ends.
    const QString endSignature = zqBase::HostSignature + " ends";
    platform::NamedMutex running(zqBase::HostSignature), ending(endSignature);
    if (!platform::hasSwitch("mi") && !running.tryLock()
        && !(platform::NamedMutex::exists(endSignature) && running.lock(std::chrono::seconds(30)))) {
        if (!runsOnOtherDesktop())
            return showRunning(), 0;
        if (!endsOther(running))
            return 0;
    }
    if (!loadSkin())
        return 1;
    QLabel *logo = nullptr;
    if (!platform::hasSwitch("debug") && !platform::hasSwitch("hidetotray"))
        logo = zqDialogUtils::ShowLogoSplashForm(zqStSkins::icon("LOGO_SPLASH"), {480, 280});
    if (!prepareData(logo))
        return 1;
    const platform::EndInOrder inOrder(endWithDesktop); // whoever is killed while "Dirty" stands there has crashed
    try {
        if (platform::hasSwitch("setdefaultui"))
            platform::Registry::removeKey(UiKey());
        if (const QString name = platform::Registry::value(UiKey(), "DefFontName").toString().trimmed(); !name.isEmpty()) {
            QFont font = QApplication::font();
            font.setFamily(name);
            QApplication::setFont(font);
        }
        platform::Registry::setValue(zqBase::RegEmergencyKey(), "Computer", QSysInfo::machineHostName());
        platform::Registry::setValue(zqBase::RegEmergencyKey(), "Desktop", desktop());
        platform::Registry::setValue(zqBase::RegEmergencyKey(), "Dirty", "true");
        RegisterExceptionExtras();
        if (platform::hasSwitch("trafflog"))
            QDir().mkpath(platform::programFolder() + "/DEBUG");
        zqBase::RotateLog();
        platform::setLoginPrompt(AskLogin);
        OpenProjects();
        application.notify = logException;
        THostForm form;
        QObject::connect(&form, &THostForm::Closed, [] { QCoreApplication::exit(); });
        platform::listen(&form, zqBase::HostSignature, [&](qintptr request, qintptr) {
            if (request == zqBase::EndForDesktop)
                return void(std::raise(SIGTERM)); // as when the user logs off here
            ShowFromTray();
            if (request == zqBase::EndForUpdate)
                form.close();
        });
        if (platform::hasSwitch("hidetotray")) {
            HideToTray();
            QTimer::singleShot(0, &form, &THostForm::StartServices);
        } else {
            form.show();
        }
        application.run();
        ending.tryLock();
    } catch (...) {
        const QString text = platform::currentExceptionText();
        zqBase::CreateReport(text);
        QMessageBox::critical(nullptr, "Sorvane", text);
        return 1;
    }
    zqie::BrowserView::finishPrinting();
    ReleaseManagers();
    platform::attempt([] { platform::Registry::removeValue(zqBase::RegEmergencyKey(), "Dirty"); });
    prepareNextStart();
    return 0;
}

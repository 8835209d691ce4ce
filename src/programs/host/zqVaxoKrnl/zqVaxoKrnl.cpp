// The program that people start:
//     zqVaxoKrnl [-mi] [-hidetotray] [-noplugins] [-setdefaultui] [-trafflog] [-logex]
// -mi: also beside one that runs; -noplugins: without the tools; -setdefaultui: windows and bars as on the first day;
// -trafflog: what goes over the net is kept in DEBUG; -logex: the exception log grows without end.
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/ExceptionExtras.h"
#include "zqVaxoKrnl/LoginDialog.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/Resources.h"
#include "zqVaxoKrnl/Tray.h"
#include "zqVaxoKrnl/Ulogout.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QMessageBox>

using namespace zqVaxoKrnl;

static const QString Signature = QStringLiteral("SORVANEDESK:{2E47E6B0-A760-11D5-9A71-00C0DFF6C7D5}");

static bool loadSkin()
{
    const QString skin = platform::programFile("Themes/Le5.stSkin");
    const QString problem = zqStSkins::SkinManager().LoadSkin(skin);
    if (!problem.isEmpty())
        QMessageBox::critical(nullptr, tr("Error"),
                              tr("Unable to load skin %1. Application will be terminated.").arg(skin) + "\n\n" + problem);
    return problem.isEmpty();
}

static void logException(const QString &text)
{
    CreateReport(text);
    zqVaxoUtils::MessageToMeX("Main", -1, text.toHtmlEscaped(), core::MessageWindow);
}

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    platform::NamedMutex running(Signature);
    if (!platform::hasSwitch("mi") && !running.tryLock()) {
        platform::broadcast(Signature); // the one that runs comes forward
        QApplication::beep();
        return 0;
    }
    if (!loadSkin())
        return 1;
    if (platform::hasSwitch("setdefaultui"))
        platform::Registry::removeKey(UiKey());
    if (const QString name = platform::Registry::value(UiKey(), "DefFontName").toString().trimmed(); !name.isEmpty()) {
        QFont font = QApplication::font();
        font.setFamily(name);
        QApplication::setFont(font);
    }
    platform::Registry::setValue(zqBase::RegEmergencyKey(), "Dirty", "true");
    RegisterExceptionExtras();
    if (platform::hasSwitch("trafflog"))
        QDir().mkpath(platform::programFolder() + "/DEBUG");
    if (!platform::hasSwitch("logex") && QFileInfo(ExceptionLogFile()).size() > 1024 * 1024)
        RotateLog();
    platform::setLoginPrompt(AskLogin);
    try {
        OpenProjects();
        application.notify = logException;
        THostForm form;
        platform::listen(&form, Signature, [](qintptr, qintptr) { ShowFromTray(); });
        if (platform::hasSwitch("hidetotray")) {
            HideToTray();
            form.StartServices();
        } else {
            form.show();
        }
        application.run();
    } catch (...) {
        const QString text = platform::currentExceptionText();
        CreateReport(text);
        QMessageBox::critical(nullptr, "Sorvane", text);
        return 1;
    }
    ReleaseManagers();
    platform::Registry::removeValue(zqBase::RegEmergencyKey(), "Dirty");
    return 0;
}

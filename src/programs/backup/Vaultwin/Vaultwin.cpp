#include "Vaultwin/Vaultwin.h"
#include "Vaultcommon/CmdLine.h"
#include "Vaultcommon/Config.h"
#include "Vaultwin/Windows.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/Ulogout.h"
#include "zqStSkins/uSkinManager.h"
#include <QApplication>
#include <cstdio>

using namespace Vaultcommon;

namespace Vaultwin {

void EnsureSkinLoaded()
{
    if (zqStSkins::SkinManager().getSkinPath().isEmpty())
        std::ignore = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
}

QMessageBox::StandardButton Ask(QMessageBox::Icon icon, const QString &caption, const QString &text, QMessageBox::StandardButtons buttons,
    QMessageBox::StandardButton first)
{
    QMessageBox box(icon, caption, text, buttons, QApplication::activeModalWidget());
    box.setDefaultButton(first);
    return QMessageBox::StandardButton(box.exec());
}

static CommandLine standardRun(int actions)
{
    const auto config = CreateStandardConfig();
    config->GetOptions()->SetValue("splash::autoclose", true);
    if (actions & Backup)
        config->GetOptions()->SetValue("storage_backup", DefaultBackupFileName());
    return {0, config};
}

static bool run(int actions, bool commandLine, const Ref<InamedValues> &values)
{
    const auto [commands, config] = commandLine ? ParseCommandLine(QCoreApplication::arguments().mid(1)) : standardRun(actions);
    actions |= commands;
    const auto options = config->GetOptions();
    if (!IsYes(options->GetValue("continious_transaction")) && !RollbackPending(config))
        return false;
    for (int i = 0; values && i < values->GetCount(); ++i)
        options->SetValue(values->GetName(i), values->GetItem(i));

    if (const int termination = options->GetValue("terminate_transaction").toInt()) {
        const QString log = ExpandPathMacros(options->GetValue("transaction_log").toString());
        termination < 0 ? RollbackWithWindow(log) : CommitWithWindow(log);
        return false;
    }
    if (actions)
        RunOperation(actions, config);
    else if (commandLine)
        ShowMainWindow(config);
    else
        throw Exception(tr("Invalid parameters: no Vaultry action requested"));
    return true;
}

static bool runVaultry(int actions, bool commandLine, const Ref<InamedValues> &values)
{
    EnsureSkinLoaded();
    try {
        return run(actions, commandLine, values);
    } catch (const EBadCommandLine &error) {
        Ask(QMessageBox::Information, Title(), error.text());
        LastExitCode = Refused;
    } catch (...) {
        if (!commandLine)
            throw;
        const QString text = platform::currentExceptionText();
        zqBase::CreateReport(text);
        std::fprintf(stderr, "%s\n", qUtf8Printable(text));
        LastExitCode = Failed;
    }
    return false;
}

} // namespace Vaultwin

extern "C" bool VAULTRY(int actions, bool commandLine)
{
    return Vaultwin::runVaultry(actions, commandLine, {});
}

extern "C" bool VAULTRYEX(int actions, const Ref<core::InamedValues> &values)
{
    return Vaultwin::runVaultry(actions, false, values);
}

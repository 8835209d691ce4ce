// The backup tool for the command line; `Vaultconsole -?` tells its commands. It ends with 0, with 100 when the run failed and was
// rolled back, with 255 when it couldn't begin.
#include "Vaultcommon/BackupList.h"
#include "Vaultcommon/CmdLine.h"
#include "Vaultcommon/Config.h"
#include "Vaultcommon/Signatures.h"
#include "Vaultcommon/TextLog.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/Ulogout.h"
#include "zqBase/uPrograms.h"
#include <QCoreApplication>
#include <QCryptographicHash>
#include <QFileInfo>
#include <QThread>
#include <cstdio>

using namespace Vaultcommon;

namespace {

void ConsoleWrite(QString text)
{
    std::fputs(text.remove(u'\r').toUtf8().constData(), stdout);
    std::fflush(stdout);
}

void ConsoleWriteLn(const QString &text)
{
    ConsoleWrite(text + u'\n');
}

class TconsoleWriteHandler : public TdbmTextLogEventHandler
{
public:
    void Handle(const Ref<InamedValues> &values) override
    {
        ConsoleWrite(values->GetValue("message").toString());
        TdbmTextLogEventHandler::Handle(values);
    }
};

Ref<Ivaultry> newEngine()
{
    const auto engine = NewVaultryEngine();
    engine->AddEventHandler(LogTextEvent, std::make_shared<TconsoleWriteHandler>());
    return engine;
}

// Of a nightly backup's calls only the first waits. When Sorvane closes after days, all of them would follow each other, and their copies of
// one moment take the place of the earlier days'. Those on another disk are others.
void waitForOthers(platform::NamedMutex &vaultry, const CommandLine &asked)
{
    const QString folder = QFileInfo(asked.config->GetOptions()->GetValue("storage_backup").toString()).path();
    platform::NamedMutex waiting(zqBase::VaultrySignature + ":WAITING:" + QCryptographicHash::hash(folder.toUtf8(), QCryptographicHash::Md5).toHex());
    QString told;
    while (const auto other = TryExclusiveUse(vaultry)) {
        if (told.isEmpty() && asked.actions & Backup && !waiting.tryLock())
            throw Exception(tr("%1 is running, and an earlier call already waits to make a backup in this folder.").arg(*other));
        if (std::exchange(told, *other) != *other)
            ConsoleWriteLn(tr("%1 is running. Please close it and then continue or press Ctrl+C to exit").arg(*other));
        QThread::msleep(200);
    }
}

ExitCode tellFailure()
{
    const QString text = platform::currentExceptionText();
    ConsoleWriteLn(tr("error\r\n%1").arg(text));
    if (platform::hasSwitch("logex"))
        zqBase::CreateReport(text);
    return Refused;
}

ExitCode operate(Ivaultry &engine, const CommandLine &command, int termination)
try {
    if (termination < 0) {
        engine.Rollback(command.config);
    } else if (termination > 0) {
        engine.Commit(command.config);
        if (command.actions & Backup)
            AddBackupToList(command.config->GetOptions());
    } else {
        return engine.Run(command.actions, command.config).exitCode;
    }
    return Succeeded;
} catch (...) {
    return tellFailure();
}

ExitCode run()
{
    const auto readCommand = [] { return ParseCommandLine(QCoreApplication::arguments().mid(1)); };
    // Whoever asks for help, or mistypes, needn't wait.
    const CommandLine asked = readCommand();
    if (!asked.actions && asked.config->GetOptions()->GetValue("terminate_transaction").isNull())
        throw EBadCommandLine(EUsage().text());
    platform::NamedMutex vaultry(zqBase::VaultrySignature);
    waitForOthers(vaultry, asked);
    const CommandLine command = readCommand(); // a backup's free name may have been taken meanwhile
    const auto options = command.config->GetOptions();
    const int termination = options->GetValue("terminate_transaction").toInt();

    // First, since the signatures of half-restored data say nothing.
    if (command.actions && !IsYes(options->GetValue("continious_transaction")) && HasPendingTransaction(command.config))
        newEngine()->Rollback(command.config);
    if (command.actions & Backup && options->GetValue("storage_backup").toString().isEmpty())
        options->SetValue("storage_backup", DefaultBackupFileName(options));
    if (command.actions & (Backup | Optimize) && !termination && !IsYes(options->GetValue("installation_mode"))) {
        ConsoleWrite(tr("Checking database signature..."));
        if (!CheckDbSignature())
            throw Exception(tr("Invalid DB signature. Operation aborted."));
        ConsoleWriteLn("ok");
    }

    ConsoleWrite(tr("Initializing Vaultry engine..."));
    auto engine = newEngine();
    ConsoleWriteLn("ok");
    const ExitCode result = operate(*engine, command, termination);
    ConsoleWrite(tr("Deinitializing Vaultry engine..."));
    engine.reset();
    ConsoleWriteLn("ok");
    return result;
}

} // namespace

int main(int argc, char **argv)
{
    const platform::Application application(argc, argv, platform::Application::Console);
    zqBase::RotateLog();
    try {
        return run();
    } catch (const EUsage &usage) {
        ConsoleWriteLn(usage.text());
        return Refused;
    } catch (...) {
        return tellFailure();
    }
}

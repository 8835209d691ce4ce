#include "Patchengine/Actions.h"
#include "Patchengine/Commands.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/system/Application.h"
#include <QFile>
#include <QProcess>

using namespace Patchservice;

namespace Patchengine {
namespace {

void ExecProg(const TUPActionExec &action)
{
    enum ExitCode { Cancelled = 253, NeedsRestart = 254 };
    const auto spelt = [](const QString &path) { return path.startsWith(u'/') ? platform::programFile(path) : path; };
    const QString file = spelt(action.FileName);
    if (file.startsWith(GetUnpackDir() + u'/')) // a download has no mode
        QFile::setPermissions(file, QFile::permissions(file) | QFile::ExeOwner);

    QProcess program;
    program.setProcessChannelMode(QProcess::ForwardedChannels);
    program.setStandardInputFile(QProcess::nullDevice());
    program.setWorkingDirectory(spelt(action.Dir));
    {
        Trace trace("Patchengine", "ExecProg", action.FileName, action.Params, action.Dir, action.State);
        program.start(file, QProcess::splitCommand(action.Params));
        if (!program.waitForStarted(-1))
            RaiseUpdateError(tr("Cannot execute '%1'.").arg(QString(action.FileName + u' ' + action.Params).trimmed()), EUpdateError::Program);
        program.waitForFinished(-1);
        trace.Result(program.exitCode());
    }
    const int code = program.exitStatus() == QProcess::NormalExit ? program.exitCode() : -1;
    if (code == Cancelled)
        throw Abort();
    if (code == NeedsRestart)
        RaiseUpdateError(tr("To continue updating, you have to restart your computer."), EUpdateError::NeedsRestart);
    if (code)
        RaiseUpdateError(tr("Errors occurred when '%1' was running.").arg(action.FileName + u' ' + action.Params), EUpdateError::Program);
}

struct TPerformer
{
    void operator()(const TUPActionReReg &) const {} // these are in lists of their own
    void operator()(const TUPActionReg &) const {}
    void operator()(const TUPActionExec &action) const { ExecProg(action); }
    void operator()(const TUPActionCopyFile &action) const
    {
        call(&IUFile::CopyFile, &IUFile::CopyFileLogged, action.SourceFileName, action.DestFileName, action.CopyMode);
        if (isLogged)
            Service<IUInno>()->AddFile(platform::programFile(action.DestFileName));
    }
    void operator()(const TUPActionDeleteFiles &action) const { call(&IUFile::DeleteFiles, &IUFile::DeleteFilesLogged, action); }
    void operator()(const TUPActionDeleteRegKey &action) const { call(&IURegistry::DeleteRegKey, &IURegistry::DeleteRegKeyLogged, action.Root, action.KeyName); }
    void operator()(const TUPActionDeleteRegKeyValue &action) const
    {
        call(&IURegistry::DeleteRegKeyValue, &IURegistry::DeleteRegKeyValueLogged, action.Root, action.KeyName, action.ValueName);
    }
    void operator()(const TUPActionRegSetStringValue &action) const { set(&IURegistry::SetStringValue, &IURegistry::SetStringValueLogged, action); }
    void operator()(const TUPActionRegSetDwordValue &action) const { set(&IURegistry::SetDwordValue, &IURegistry::SetDwordValueLogged, action); }
    void operator()(const TUPActionRegSetBinaryValue &action) const { set(&IURegistry::SetBinaryValue, &IURegistry::SetBinaryValueLogged, action); }

    template<class I, class Method>
    void call(Method I::*plain, Method I::*logged, const auto &...arguments) const
    {
        std::invoke(isLogged ? logged : plain, Service<I>(), arguments...);
    }
    void set(auto plain, auto logged, const auto &action) const { call(plain, logged, action.Root, action.KeyName, action.ValueName, action.Value); }

    bool isLogged;
};

std::optional<QList<TUPAction>> restoreActions;

// A command that can never succeed must not keep the installation half updated for good.
void restore(const TUPAction &action)
{
    try {
        DoAction(action);
    } catch (const EUpdateError &error) {
        if (error.Code() == EUpdateError::Damaged || error.AsksForRestart())
            throw;
        const QString question = tr("Do you want to go on rolling back without this step? If you press No, it will be tried again at the next launch.");
        if (Service<IUDialog>()->ShowMsgBox(error.text() + "\r\n\r\n" + question, tr("Warning"), IUDialog::Warning | IUDialog::YesNo) != IUDialog::Yes)
            throw Abort();
    }
}

void RunRestoreStep(int step)
{
    if (!restoreActions)
        throw Exception(tr("The list of update tasks is not available."));
    for (const TUPAction &action : *restoreActions) {
        if (action.Step == step)
            restore(action);
    }
}

class TUMain : public Object<IUCanRollback>
{
public:
    void Rollback(int step, const Guid &) override { RunRestoreStep(step); }
};

const auto entry = Serves<TRestoreSteps, TUMain>();

} // namespace

void DoAction(const TUPAction &action)
{
    const Trace trace("Patchengine", "DoAction");
    std::visit(TPerformer{action.Logged}, action.Data);
}

TRestoreSteps::TRestoreSteps(const QList<TUPAction> &actions)
{
    restoreActions = actions;
}

TRestoreSteps::~TRestoreSteps()
{
    restoreActions.reset();
}

} // namespace Patchengine

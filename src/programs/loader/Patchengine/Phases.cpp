#include "Patchengine/Phases.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchengine/Actions.h"
#include "Patchengine/Commands.h"
#include "Patchengine/Progress.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/IniFile.h"
#include "platform/system/Sha256.h"
#include <QFileInfo>

using namespace Patchservice;

namespace Patchengine {
namespace {

// These are stored.
const Guid ActionProgressGroup = Guid::parse(u"{B10F657D-A716-4C51-8DEB-28491009BADC}"), // the code is the action's index
    ActionStartedMark = Guid::parse(u"{93039627-BA82-40CD-8BE8-49199FA9B2FF}"), ActionDoneMark = Guid::parse(u"{FC3A6506-9DBF-4F31-9BD7-2EDD67812672}"),
           StepCheckPoint = Guid::parse(u"{426FD2F6-34F8-453F-B723-FC04EF84066B}");

struct TPhase
{
    void Do(const std::function<void()> &work) const
    {
        const auto history = Service<IUHistory>();
        if (history->Get(DoneGroup))
            return;
        history->Put(StartedGroup, 0, StartedGroup);
        work();
        history->Put(DoneGroup, 0, DoneGroup);
    }
    void Undo(const std::function<void()> &work) const
    {
        const auto history = Service<IUHistory>();
        if (!history->Get(StartedGroup))
            return;
        work();
        history->ClearAll(StartedGroup);
    }

    Guid StartedGroup, DoneGroup;
};
const TPhase Unregistering{Guid::parse(u"{449F6FAC-A371-457D-B84D-B0AFC8DFE965}"), Guid::parse(u"{EC9A24A5-4AC3-4041-A809-F1CDCF44AE21}")};
const TPhase Updating{Guid::parse(u"{F577184F-DACB-4944-9ED4-EA721F82B808}"), Guid::parse(u"{3996B655-5820-48F9-86E8-77FA04564665}")};
const TPhase Registering{Guid::parse(u"{89579AB2-E760-43A0-B3EF-76B8AE5C9F01}"), Guid::parse(u"{17107B2F-4939-4F80-BA91-8ED9870D311C}")};

void setPhase(const QString &phase)
{
    Service<IUMacro>()->SetMacro("{cur_phase}", phase, false);
}

// The step of an action that was cut off is undone and begun again.
qsizetype firstToDo(const QList<TUPAction> &actions, TProgress &progress)
{
    const auto last = Service<IUHistory>()->Get(ActionProgressGroup);
    if (!last)
        return 0;
    if (last->code < 0 || last->code >= actions.size())
        RaiseUpdateError(tr("A record of the update is damaged."), EUpdateError::Damaged);
    if (last->DataID == ActionDoneMark)
        return last->code + 1;
    progress.Step(tr("Preparing for update resume..."), 25);
    setPhase("restore");
    Service<IUTransactionLog>()->Rollback(true);
    setPhase("update");
    qsizetype first = last->code;
    while (first > 0 && actions[first - 1].Step == actions[first].Step)
        --first;
    return first;
}

void DoUpdateList(const QList<TUPAction> &actions, TProgress &progress)
{
    const Trace trace("Patchengine", "DoUpdateList");
    const auto history = Service<IUHistory>();
    const auto journal = Service<IUTransactionLog>();
    const qsizetype first = firstToDo(actions, progress);
    progress.AllowCancel(true);
    const auto forbidsCancel = qScopeGuard([&] { progress.AllowCancel(false); });
    for (int index = int(first); index < actions.size(); ++index) {
        const TUPAction &action = actions[index];
        const bool beginsStep = index == 0 || action.Step != actions[index - 1].Step;
        if (beginsStep)
            journal->PutCheckPoint(StepCheckPoint);
        history->Put(ActionProgressGroup, index, ActionStartedMark);
        if (beginsStep)
            journal->Put(ClassOf<TRestoreSteps>, action.Step, ClassOf<TRestoreSteps>);
        progress.Step(tr("Updating..."), 30 + qRound((index + 1) * 50.0 / double(actions.size())), action.ProgressMsg);
        DoAction(action);
        history->Put(ActionProgressGroup, index, ActionDoneMark);
        if (progress.IsCancelled()) {
            if (Service<IUDialog>()->ShowMsgBox(tr("Do you want to cancel this update?"), tr("Confirmation"), IUDialog::Question | IUDialog::YesNo) == IUDialog::Yes)
                throw Abort();
            progress.AllowCancel(true);
        }
    }
}

// Each start takes the revision from the installation, and brings the data whose sums have changed into the program folder.
void stampInstallation(int revision)
{
    const QString share = Patchcommon::InstallationFolder() + "/share/sorvane/";
    const auto replace = [&](const QString &name, const QByteArray &content) {
        const QString fresh = GetUnpackDir() + "/.stamp";
        platform::writeFile(fresh, content);
        Service<IUFile>()->CopyFileLogged(fresh, share + name, IUFile::Always);
    };
    platform::IniFile revisions(share + "BIN/revisions.ini");
    revisions.setValue("Core", "Revision", QString::number(revision));
    replace("BIN/revisions.ini", revisions.toText().toUtf8());

    QStringList names{"BIN/revisions.ini"};
    if (QFile::exists(share + ".shipped")) {
        for (const QString &line : QString::fromUtf8(platform::readFile(share + ".shipped")).split(u'\n', Qt::SkipEmptyParts))
            names += line.section("  ", 1);
    }
    for (const QString &file : Service<IUInno>()->GetFileList()) {
        if (file.startsWith(share) && file != share + ".shipped")
            names += file.sliced(share.size());
    }
    names.removeDuplicates();
    QByteArray sums;
    for (const QString &name : names) {
        if (QFileInfo(share + name).isFile())
            sums += platform::Sha256::sha1OfFile(share + name).toHex() + "  " + name.toUtf8() + '\n';
    }
    replace(".shipped", sums);
}

} // namespace

void InstallPhases(const TTaskLists &tasks, int revision, TProgress &progress)
{
    const TRestoreSteps restoreSteps(tasks.Restore);
    const auto com = Service<IUCom>();
    setPhase("update");
    Unregistering.Do([&] {
        const Trace trace("Patchengine", "DoUnRegList");
        progress.Step(tr("Unregistering files..."), 25);
        for (const QString &file : tasks.Unregister) {
            progress.Message(tr("Unregistering %1").arg(file));
            com->UnReg(file);
        }
    });
    Updating.Do([&] { DoUpdateList(tasks.Update, progress); });
    Registering.Do([&] {
        const Trace trace("Patchengine", "DoRegList");
        progress.Step(tr("Registering files..."), 85);
        for (const QString &file : tasks.Register) {
            progress.Message(tr("Registering %1").arg(file));
            com->Reg(file);
            Service<IUInno>()->AddCOM(platform::programFile(file));
        }
    });
    stampInstallation(revision);
    Service<IUInno>()->ProcessInno();
}

void RollBackPhases(const TTaskLists &tasks, TProgress &progress)
{
    const TRestoreSteps restoreSteps(tasks.Restore);
    const auto com = Service<IUCom>();
    setPhase("restore");
    progress.Step(tr("Please wait while the update is being rolled back..."), 25);
    Registering.Undo([&] {
        const Trace trace("Patchengine", "DoRegListRollback");
        for (auto file = tasks.Register.crbegin(); file != tasks.Register.crend(); ++file)
            com->UnReg(*file);
    });
    Updating.Undo([&] { Service<IUTransactionLog>()->Rollback(false); });
    Unregistering.Undo([&] {
        const Trace trace("Patchengine", "DoUnRegListRollback");
        for (auto file = tasks.Unregister.crbegin(); file != tasks.Unregister.crend(); ++file) {
            if (QFile::exists(platform::programFile(*file))) // else it came with the update
                com->Reg(*file);
        }
    });
}

} // namespace Patchengine

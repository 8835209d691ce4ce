// Where a run stands is told by LoaderMode, then by the two values of finishing, then by the history's work mode:
//
//     lmUpdate ── checked, unpacked ──> lmUpdating ── Installing ──> finishing the update ──> lmNormal
//         │                                               └── RollingBack ──> finishing the rollback ──> lmRolledBack
//         └── refused: nothing has changed ───────────────────────────────────────────────────────────> lmRolledBack
#include "Patchengine/UpdateRun.h"
#include "Patchcommon/ProgressWindow.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchcommon/UpdateLog.h"
#include "Patchcommon/UpdateServer.h"
#include "Patchengine/Commands.h"
#include "Patchengine/Phases.h"
#include "Patchengine/Progress.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/RetryRegistry.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "zqBase/Ulogout.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include "zqUtils/CommaText.h"
#include <QDir>

using namespace Patchcommon;
using namespace Patchservice;
using namespace std::chrono_literals;
using platform::Registry, zqBase::RegCoreKey;

namespace Patchengine {
namespace {

// These are stored.
const Guid WorkModeGroup = Guid::parse(u"{7DA97BD0-95D8-49A5-9988-D5757714ED92}");
const Guid RestartFlagGroup = Guid::parse(u"{B6B97E3F-F230-4778-88B4-16E7C265896B}"); // 1: the next run was asked for, and asks nothing
// Its entry is put with code 0; what counts is the DataID, under which the backup service holds
// the task lists.
const Guid TaskDataGroup = Guid::parse(u"{7F4B738D-4C4A-4CC0-AB64-340CF6558DF1}");
const QString FinishUpdateState = "PatchengineFinishUpdateState", FinishRollbackState = "PatchengineFinishRollbackState";
enum WorkMode { Installing = 1, RollingBack };

// Records a bare number. The third argument of Put is the DataID, and as there is no data here the
// group's own id fills its place.
void put(const Guid &group, int code)
{
    Service<IUHistory>()->Put(group, code, group);
}

// Gives the code of the group's last entry, or 0 if it has none. As the work modes start at 1, 0
// is neither of them, and doUpdates takes whatever isn't Installing for a rollback.
int codeOf(const Guid &group)
{
    const auto last = Service<IUHistory>()->Get(group);
    return last ? last->code : 0;
}

// Reading the flag uses it up: a second call gives false. So if this run is cut off, the next one
// finds 0 and asks the user how to go on.
bool HasRestarted()
{
    const bool wasAskedFor = codeOf(RestartFlagGroup) == 1;
    if (wasAskedFor)
        put(RestartFlagGroup, 0);
    return wasAskedFor;
}

// The changes are made at one moment, and are on the disk before anything that follows.
void changeRegistry(const std::function<void()> &changes)
{
    // If changes() throws, commit() isn't reached and the exception goes on to the caller.
    Registry::Transaction transaction;
    changes();
    transaction.commit();
    RetryRegFlush();
}

// Clears both finishing values together with the change of mode. One left over while lmUpdating is
// entered would make the next run skip the phases and go straight to finishing.
void enterMode(TLoaderMode mode)
{
    changeRegistry([&] {
        Registry::removeValue(RegCoreKey(), FinishUpdateState);
        Registry::removeValue(RegCoreKey(), FinishRollbackState);
        SetLoaderMode(mode);
    });
}

void deleteWorkFolders()
{
    DeleteDirTree(GetUnpackDir());
    DeleteDirTree(GetServiceDir());
}

void inform(const QString &text)
{
    Say(QMessageBox::Information, tr("Information"), text);
}

// 0 stands for an exception that isn't an EUpdateError and so carries no code.
int errorCode(const Exception &error)
{
    const auto coded = dynamic_cast<const EUpdateError *>(&error);
    return coded ? coded->Code() : 0;
}

// Doesn't go through the services, whose log may be what has failed.
void tellFailure(const Exception &error, const QString &consequence)
{
    const auto coded = dynamic_cast<const EUpdateError *>(&error);
    const QString heading = errorCode(error) == EUpdateError::Damaged ? tr("Fatal error in processing the log file.") : tr("Error in the update progress.");
    zqBase::CreateReport(heading + u' ' + error.text());
    Say(QMessageBox::Critical, tr("Error"), heading + "\r\n\r\n" + ErrorLine(error.text(), coded ? coded->HResult() : 0) + "\r\n\r\n" + consequence);
}

// True tells the caller to end with UpdatePending and to leave the stored state as it is. The flag
// is put before the message, so the next run goes on without asking even if this process ends
// while the message is open.
bool waitsForRestart(const Exception &error)
{
    if (const auto coded = dynamic_cast<const EUpdateError *>(&error); !coded || !coded->AsksForRestart())
        return false;
    put(RestartFlagGroup, 1);
    Say(QMessageBox::Information, tr("Confirmation"), tr("To continue updating, you have to restart your computer."));
    return true;
}

// Both a first and a resumed run come through here before they unpack anything, so files are
// checked in the process that uses them.
TUpdateList ParseUpdateList()
{
    const Trace trace("Patchengine", "ParseUpdateList");
    const TUpdateList list = TUpdateList::Kept();
    list.CheckDownload();
    return list;
}

// Works out every action beforehand, for installing and for undoing, and stores both in one piece
// of data. doUpdates reads them back from there even in the run that built them, so a first and a
// resumed run follow the same path.
void BuildTaskLists(const TUpdateList &list)
{
    const Trace trace("Patchengine", "BuildTaskLists");
    const TMacros macros = MacrosOf(list.Revision);
    TTaskLists tasks;
    // The entries are gone through once for each kind, and step starts again at 0. So the third
    // entry's actions have Step 2 in both lists, which ties what restores to what it undoes.
    for (const auto &[kind, dump] : {std::pair{ListKind::Update, "update.tsk"}, {ListKind::Restore, "restore.tsk"}}) {
        QList<TUPAction> actions;
        for (int step = 0; const TUPBasicAction &entry : list.Entries())
            actions += ProcessUPActionList(entry, kind, step++, macros);
        if (list.Debug)
            TFile(QFileInfo(UpdateLogFile()).dir().filePath(dump), TFile::Append).Write(TaskDump(actions).toUtf8());
        tasks.ArrToList(actions);
    }
    // The backup service keeps the bytes and gives back their id; the history keeps that id under
    // TaskDataGroup.
    Service<IUHistory>()->Put(TaskDataGroup, 0, Service<IUBackup>()->BackupData(TaskListsToData(tasks)));
}

// Runs only when an update is finished, and may run again if that was cut off: a file that is
// already gone makes QFile::remove return false and is passed over.
void deleteDownload()
{
    try {
        const TUpdateList list = TUpdateList::Kept();
        // Leaves the whole function, so a debug list keeps both its files and itself.
        if (list.Debug)
            return;
        const QDir updates(GetUpdatesDir());
        // Entries without a URL have no downloaded file. After a file a/b/x, rmpath removes a/b
        // and then a, each only if it is empty by now.
        for (const TUPBasicAction &entry : list.Entries()) {
            if (!entry.URL.isEmpty() && QFile::remove(entry.File))
                updates.rmpath(updates.relativeFilePath(QFileInfo(entry.File).path()));
        }
    } catch (const Exception &) { // the list has gone already, and its files before it
    }
    // The list goes last because it names the files: without it, a repeated run couldn't find the
    // ones still left.
    TUpdateList::Discard();
}

// One run from the stored state to a result. Execute chooses where to enter; firstRun and
// resumedRun meet in doUpdates, which ends in finishUpdate or finishRollBack. An empty m_list
// means that the downloaded files haven't been checked by this process and mustn't be used.
class TUpdateRun
{
public:
    explicit TUpdateRun(TProgress &progress) : m_progress(progress) {}

    TEngineResult Execute()
    {
        const TLoaderMode mode = GetLoaderMode();
        // A finishing value counts by being there, whatever it holds, and only while the mode is
        // still lmUpdating.
        const auto wasFinishing = [&](const QString &state) { return mode == lmUpdating && Registry::value(RegCoreKey(), state).isValid(); };
        // The finishing values are looked at before the plain lmUpdating below, because the mode
        // is the same in both cases. Otherwise phases that are already complete would be run
        // again.
        if (wasFinishing(FinishUpdateState)) {
            inform(tr("Sorvane encountered an error finishing the update. Press 'Ok' to install this update."));
            return finishUpdate();
        }
        if (wasFinishing(FinishRollbackState)) {
            inform(tr("Sorvane encountered an error cancelling the update. Press 'Ok' to finally cancel this update."));
            return finishRollBack();
        }
        if (mode == lmUpdating)
            return resumedRun(); // which can roll back without a list
        // From here the mode isn't lmUpdating, so no installation is half done and the work
        // folders can go.
        if (!QFile::exists(GetUpdateListPath())) {
            inform(tr("File update.lst not found. There is nothing to update."));
            deleteWorkFolders();
            return UpdateInstalled;
        }
        if (mode == lmUpdate)
            return firstRun();
        Say(QMessageBox::Critical, tr("Error"), tr("Cannot update Sorvane.") + "\r\n" + SupportLine());
        return UpdateFailed;
    }

private:
    // Everything in the try block only prepares. Until enterMode(lmUpdating) the stored mode
    // remains lmUpdate, so a run that is cut off here begins again from the top, with emptied work
    // folders.
    TEngineResult firstRun()
    {
        try {
            m_progress.Step(tr("Preparing to update..."), 5);
            deleteWorkFolders();
            const TUpdateList list = ParseUpdateList();
            BuildTaskLists(list);
            extractAllFiles(list);
            MakeLibraryCopy();
            put(WorkModeGroup, Installing);
            // Nobody has interrupted anything yet: with the flag at 1, doUpdates goes on without
            // its question. It clears the flag, so only a later run will ask.
            put(RestartFlagGroup, 1);
            m_list = list;
        } catch (const Exception &error) {
            // The mode is still lmUpdate, so after the restart this method starts over and deletes
            // whatever was unpacked by now.
            if (waitsForRestart(error))
                return UpdatePending;
            deleteWorkFolders();
            RemoveLibraryCopy();
            enterMode(lmRolledBack);
            tellFailure(error, tr("Nothing has been changed."));
            return UpdateRolledBack;
        }
        // From this point a cut-off run is resumed, not begun anew. The task lists and the work
        // mode must therefore be stored before it.
        enterMode(lmUpdating);
        return doUpdates();
    }

    // The library copy tells which installation the interrupted update belongs to. If that is
    // another folder, nothing is touched and the update stays pending; if no folder is given, the
    // run goes on here.
    TEngineResult resumedRun()
    {
        const Trace trace("Patchengine", "WorkMode=3");
        if (const QString other = InstallationOfLibraryCopy(); !other.isEmpty() && other != InstallationFolder()) {
            inform(tr("The update that was interrupted belongs to Sorvane in '%1'. Please start it from there.").arg(other));
            return UpdatePending;
        }
        return doUpdates();
    }

    // The flag and the work mode decide together. Flag 1 goes on silently with the stored mode.
    // Flag 0 with Installing asks whether to continue or roll back, and flag 0 with anything else
    // warns and then rolls back. Installing can turn into a rollback, in this run or a later one,
    // but a rollback never turns back into installing.
    TEngineResult doUpdates()
    {
        const auto stored = Service<IUHistory>()->Get(TaskDataGroup);
        // Without the stored lists it is unknown what to do or to undo, so the run ends here and
        // the mode stays lmUpdating.
        if (!stored) {
            Say(QMessageBox::Critical, tr("Error"), tr("The list of update tasks is not available.") + "\r\n\r\n" + SupportLine());
            return UpdateFailed;
        }
        TTaskLists tasks = DataToTaskLists(Service<IUBackup>()->RestoreData(stored->DataID));
        const bool wasInterrupted = !HasRestarted();
        bool installs = codeOf(WorkModeGroup) == Installing;
        if (wasInterrupted && installs) {
            const QString goOn = tr("Continue");
            const QString answer = Service<IUDialog>()->ShowCustomMsgBox(tr("The update process was interrupted. Do you want to continue updating or roll back?"),
                                                                         tr("Confirmation"), IUDialog::QuestionIcon,
                                                                         zqUtils::CommaText({goOn, tr("Rollback")}), goOn);
            // Any answer but the text of the Continue button means a rollback.
            installs = answer == goOn;
        } else if (wasInterrupted) {
            const QString address = zqBase::SupportAddress();
            const QString text = address.isEmpty()
                ? tr("The rollback process was interrupted. Click 'OK' to resume rolling back.")
                : tr("The rollback process was interrupted. Click 'OK' to resume rolling back. If this message appears again, contact Sorvane Support at %1.").arg(address);
            Service<IUDialog>()->ShowMsgBox(text, tr("Warning"), IUDialog::Warning);
        }
        // Stored before any file is touched, so that a rollback which is cut off is resumed as
        // one.
        if (!installs)
            put(WorkModeGroup, RollingBack);

        // A rollback prepares the files too, as what it restores may copy or run something from
        // the unpack folder. If that fails, the rollback goes on without them.
        try {
            prepareFiles();
            if (installs)
                InstallPhases(tasks, m_list->Revision, m_progress);
        } catch (const Abort &) {
            // The work mode stays as it is, but the flag has been used up, so the next run asks
            // before it goes on.
            return UpdatePending;
        } catch (const Exception &error) {
            // Ends the run without a rollback. The exception leaves this method and RunUpdate
            // reports it.
            if (errorCode(error) == EUpdateError::Damaged)
                throw;
            if (waitsForRestart(error))
                return UpdatePending;
            put(WorkModeGroup, RollingBack);
            // Only a failed installation is announced. If this was a rollback already, installs is
            // false, and the failure of prepareFiles passes without a message.
            if (std::exchange(installs, false))
                tellFailure(error, tr("Sorvane will roll back to the previous state."));
        }
        if (installs) {
            writeRevision(*m_list);
            return finishUpdate();
        }
        if (!m_list) // what may not be the publisher's is neither run nor installed
            tasks.Restore.removeIf([](const TUPAction &action) { return usesDownload(action.Data); });
        RollBackPhases(tasks, m_progress);
        // The restoring is complete and only cleaning up remains. If that is cut off, Execute goes
        // straight to finishRollBack and doesn't restore again.
        changeRegistry([] { Registry::setValue(RegCoreKey(), FinishRollbackState, QString("")); });
        return finishRollBack();
    }

    // Between two runs anything may have happened to them.
    void prepareFiles()
    {
        // firstRun has set m_list already, so only a resumed run checks and unpacks here.
        if (!m_list) {
            m_progress.Step(tr("Preparing for update resume..."), 5);
            const TUpdateList list = ParseUpdateList();
            extractAllFiles(list);
            // Set after the unpacking has succeeded, and not before: doUpdates takes a filled
            // m_list as leave to use the unpacked files.
            m_list = list;
        }
        WriteTrace("Patchengine", "DoUpdates params",
                   QString("revision_name=%1, Revision=%2, Debug=%3").arg(m_list->RevisionName, QString::number(m_list->Revision), QString::number(m_list->Debug)));
        for (const auto &[name, value] : MacrosOf(m_list->Revision))
            Service<IUMacro>()->SetMacro(name, value, false);
    }

    // Looks only at programs to run and files to copy; other actions give an empty text and so
    // false. Paths in the .tmp subfolder are cut out first and don't count. With U for the unpack
    // folder, U\b.exe gives true and U\.tmp\b.exe gives false.
    static bool usesDownload(const TActionData &data)
    {
        const auto exec = std::get_if<TUPActionExec>(&data);
        const auto copy = std::get_if<TUPActionCopyFile>(&data);
        QString named = exec ? exec->FileName + exec->Params + exec->Dir : copy ? copy->SourceFileName : QString();
        return named.replace(u'\\', u'/').remove(GetUnpackDir() + "/.tmp").contains(GetUnpackDir());
    }

    // Fills the unpack folder from the downloaded files, which stay where they are. So a resumed
    // run can unpack them once more.
    void extractAllFiles(const TUpdateList &list)
    {
        const Trace trace("Patchengine", "ExtractAllFiles");
        m_progress.Step(tr("Copying files required for update..."), 20);
        const QString folder = GetUnpackDir();
        RetryForceDirectories(folder + "/.tmp");
        for (const TUPBasicAction &entry : list.Entries()) {
            if (entry.URL.isEmpty())
                continue;
            const QString target = FileInside(folder, entry.Name);
            RetryForceDirectories(QFileInfo(target).path());
            // 0 is a plain copy and 1 a compressed file. Any other value throws, which refuses the
            // update in a first run and turns a resumed one into a rollback.
            if (entry.PACK == 0) {
                m_progress.Message(tr("Copying %1").arg(entry.Name));
                Service<IUFile>()->CopyFile(entry.File, target, IUFile::Always);
            } else if (entry.PACK == 1) {
                m_progress.Message(tr("Unpacking %1").arg(entry.Name));
                RetryDecompressFile(entry.File, target);
            } else {
                throw Exception(tr("unknown packaging method"));
            }
            // Done after the content is written, since writing would change the time again. 0
            // leaves the time as it is.
            if (entry.TIMESTAMP)
                RetrySetFileTime(target, entry.TIMESTAMP);
        }
        m_progress.Message({});
    }

    // From here on the update counts as installed, and what is left needs no list.
    static void writeRevision(const TUpdateList &list)
    {
        changeRegistry([&] {
            const QString earlier = Registry::value(RegCoreKey(), "old_revision").toString();
            // Adds the revision being replaced, before the new one is written. With "100,105"
            // stored and 110 installed it becomes "100,105,110"; with nothing stored, just "110"
            // and no comma.
            Registry::setValue(RegCoreKey(), "old_revision", QString((earlier.isEmpty() ? earlier : earlier + u',') + QString::number(InstalledRevision())));
            Registry::setValue(RegCoreKey(), "Revision", list.Revision);
            if (!list.RevisionName.isEmpty())
                Registry::setValue(RegCoreKey(), "revision_name", list.RevisionName);
            // 0 is NothingWaits in Patchlite, so a Knowledge Base update that was waiting is no
            // longer offered.
            Registry::setValue(RegCoreKey(), "DBLoaderMode", 0);
            // Written in the same transaction as the revision, so the new revision is never there
            // without the sign that finishing is due.
            Registry::setValue(RegCoreKey(), FinishUpdateState, QString(""));
        });
    }

    // The finishing value stands until enterMode(lmNormal), so a run that is cut off before that
    // repeats these steps from the top. The library copy goes after the mode has changed, when no
    // run will look to it for resuming.
    TEngineResult finishUpdate()
    {
        clearGarbage();
        deleteDownload();
        const QFileInfo log(UpdateLogFile());
        QFile::rename(log.filePath(), log.dir().filePath(QDateTime::currentDateTime().toString("yyyy.MM.dd.hh.mm.ss") + ".log"));
        enterMode(lmNormal);
        RemoveLibraryCopy();
        m_progress.End(tr("Update complete."));
        return UpdateInstalled;
    }

    // Neither deletes the download nor renames the log, unlike finishUpdate. Here too the
    // finishing value stands until the mode changes, so the steps before it can be repeated.
    TEngineResult finishRollBack()
    {
        clearGarbage();
        enterMode(lmRolledBack);
        RemoveLibraryCopy();
        m_progress.End(tr("Update rolled back."));
        inform(tr("The update has been rolled back."));
        return UpdateRolledBack;
    }

    void clearGarbage()
    {
        m_progress.Step(tr("Removing temporary files..."), 90);
        Service<IUGarbage>()->Garbage();
        deleteWorkFolders();
    }

    TProgress &m_progress;
    std::optional<TUpdateList> m_list; // once this process has checked and unpacked its files
};

// The mutex is ours afterwards, so that no host starts in the middle.
bool hostHasEnded(platform::NamedMutex &host)
{
    // Asks twice and waits up to five seconds each time. With attempts at 2 and then at 1 a failed
    // tryLock leads to a broadcast and a wait; at 0 it gives up, after about ten seconds in all.
    for (int attempts = 2; !host.tryLock(); --attempts) {
        if (!attempts)
            return false;
        platform::broadcast(zqBase::HostSignature, zqBase::EndForUpdate);
        if (host.lock(5s))
            break;
    }
    return true;
}

} // namespace

// Turns whatever is thrown into a result. The stored mode isn't changed here, so the next run
// starts from where this one stood.
TEngineResult RunUpdate(TProgress &progress)
{
    try {
        // Lives as long as Execute runs. When an exception leaves the block, it is destroyed
        // before a handler shows its message.
        platform::NamedMutex host(zqBase::HostSignature);
        if (hostHasEnded(host))
            return TUpdateRun(progress).Execute();
        Say(QMessageBox::Information, tr("Confirmation"), tr("To start updating, you have to close Sorvane."));
        return UpdatePending;
    } catch (const Abort &) {
        return UpdatePending;
    } catch (const Exception &error) {
        if (waitsForRestart(error))
            return UpdatePending;
        tellFailure(error, SupportLine());
    } catch (...) {
        tellFailure(Exception(platform::currentExceptionText()), SupportLine());
    }
    return UpdateFailed;
}

} // namespace Patchengine

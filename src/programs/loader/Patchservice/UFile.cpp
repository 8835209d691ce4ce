#include "Patchcommon/FileVersion.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/system/Application.h"
#include <QDateTime>
#include <QFileInfo>
#include <QLocale>

using namespace Patchcommon;

namespace Patchservice {
namespace {

enum Change { Replaced = 1, Deleted, Created };

QString dateOf(const TFileInfo &file)
{
    const QDateTime time = QDate(1601, 1, 1).startOfDay(Qt::UTC).addMSecs(file.lastWrite / 10'000);
    return QLocale().toString(time.toLocalTime(), QLocale::ShortFormat);
}

bool confirms(const QString &question)
{
    return Service<IUDialog>()->ShowMsgBox(question, tr("Confirmation"), IUDialog::Question | IUDialog::YesNo) == IUDialog::Yes;
}

bool replaces(int copyMode, const QString &source, const TFileInfo &offered, const QString &destination, const TFileInfo &there)
{
    if (copyMode == IUFile::HigherVersion || copyMode == IUFile::HigherVersionOrAsk) {
        const TVersion newVersion = FileVersionOf(source), oldVersion = FileVersionOf(destination);
        return newVersion > oldVersion
            || (copyMode == IUFile::HigherVersionOrAsk
                && confirms(tr("Overwrite '%1'\r\n       version %2\r\n       date %3\r\n\r\nWith file '%4'\r\n       version %5\r\n       date %6?")
                                .arg(destination, VersionToStr(oldVersion), dateOf(there), source, VersionToStr(newVersion), dateOf(offered))));
    }
    if (copyMode == IUFile::Later || copyMode == IUFile::LaterOrAsk) {
        return offered.lastWrite > there.lastWrite
            || (copyMode == IUFile::LaterOrAsk
                && confirms(tr("Overwrite '%1'\r\n       size %2 byte(s)\r\n       date %3\r\n\r\nWith file '%4'\r\n       size %5 byte(s)\r\n       date %6?")
                                .arg(destination, QString::number(there.size), dateOf(there), source, QString::number(offered.size), dateOf(offered))));
    }
    return copyMode != IUFile::Never;
}

void DeleteSomeFiles(const TSearch &search, const TFileMask &mask)
{
    for (const QString &file : search.Files())
        RetryDeleteFile(file);
    for (const QString &folder : mask.RecurseSubDir ? search.Folders() : QStringList()) {
        DeleteSomeFiles(TSearch(folder + u'/' + search.pattern), mask);
        if (mask.DeleteEmptyDir)
            RetryDeleteDirectory(folder);
    }
}

class TUFile : public Object<IUFile, IUCanRollback>
{
public:
    void DeleteFiles(const TFileMask &mask) override
    {
        const Trace trace("UFile", "DeleteFiles", mask);
        const TSearch search(mask.FileNameMask);
        DeleteSomeFiles(search, mask);
        if (mask.DeleteUpperDir)
            RetryDeleteDirectory(search.folder);
    }
    void DeleteFilesLogged(const TFileMask &mask) override
    {
        Trace trace("UFile", "DeleteFilesLogged", mask);
        m_journal->Put(ClassOf<IUFile>, Deleted, trace.Result(m_backup->BackupFiles(mask)));
        DeleteFiles(mask);
    }

    void CopyFile(const QString &source, const QString &destination, int copyMode) override
    {
        const Trace trace("UFile", "CopyFile", source, destination);
        copySomeFile(platform::programFile(source), ChangeablePath(destination), copyMode, false);
    }
    void CopyFileLogged(const QString &source, const QString &destination, int copyMode) override
    {
        const Trace trace("UFile", "CopyFileLogged", source, destination);
        copySomeFile(platform::programFile(source), ChangeablePath(destination), copyMode, true);
    }

    void Rollback(int code, const Guid &dataId) override
    {
        const Trace trace("UFile", "Rollback", code, dataId);
        if (code == Replaced || code == Deleted)
            m_backup->RestoreFiles(dataId);
        else if (code == Created)
            RetryDeleteFile(ChangeablePath(m_backup->RestoreString(dataId)));
    }

private:
    void copySomeFile(const QString &source, const QString &destination, int copyMode, bool logged)
    {
        const std::optional<TFileInfo> there = FindFile(destination);
        if (there && copyMode == Never)
            return;
        TFile from(source, TFile::Read);
        const TFileInfo offered = from.Info();
        if (there && !replaces(copyMode, source, offered, destination, *there))
            return;
        if (logged) {
            m_journal->Put(ClassOf<IUFile>, there ? Replaced : Created, there ? m_backup->BackupFiles({destination}) : m_backup->BackupString(destination));
            RetryForceDirectories(QFileInfo(destination).path());
        }
        const bool isProgram = destination.startsWith(InstallationFolder() + "/bin/");
        TFile to(destination, TFile::Replace);
        to.WriteRestOf(from);
        to.SetMode(there ? there->mode : offered.mode | (isProgram ? (offered.mode & 0444) >> 2 : 0));
        to.SetTimes(offered.lastAccess, offered.lastWrite);
        to.Commit();
    }

    const Ref<IUBackup> m_backup = Service<IUBackup>();
    const Ref<IUTransactionLog> m_journal = Service<IUTransactionLog>();
};

const auto entry = Serves<IUFile, TUFile>();

} // namespace
} // namespace Patchservice

/*
 * Runs one update download from the server's answer to the last file, and returns a TResult as its
 * exit value. InitUpdateNet opens the window and lets it run TLoaderThread::Execute, which fetches
 * the list, renews the updater's own components and then loads the listed files. Execute reports
 * to the window and reads from it whether to stop. Endings travel as exceptions: Abort for a stop
 * by the user, others with a text that is shown, logged and reported.
 */
#include "Patchnet/Patchnet.h"
#include "Patchcommon/Components.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchcommon/UpdateList.h"
#include "Patchcommon/UpdateServer.h"
#include "Patchnet/DownloadWindow.h"
#include "platform/objects/Text.h"
#include "zqBase/Ulogout.h"
#include "zqUtils/CRC32.h"
#include "zqUtils/uCompileTime.h"
#include <QCoreApplication>
#include <QFileInfo>
#include <QProcess>

using namespace Patchcommon;

namespace Patchnet {
namespace {

// What it throws is for the user; an Abort needs no word.
class TLoaderThread
{
public:
    explicit TLoaderThread(TfrmProgress &window) : m_window(window) {}

    // The order matters: the revision is compared before the list is read, and the updater's own
    // components come before the files. If one of those asks for a new start or a handover, the
    // files are left to the next run.
    TResult Execute()
    {
        WriteUpdateLog(QString("+++ Start (Patchnet ver %1)").arg(zqUtils::FileVersionString()), 1);
        if (!QFileInfo(GetUpdatesDir()).isDir())
            throw Exception(tr("Sorvane couldn't create a folder for update files"));
        const TUpdateAnswer answer = fetchAnswer();
        const int revision = answer.Number("revision", -1);
        WriteUpdateLog(QString("SERVER: revision=%1; CLIENT: revision=%2").arg(revision).arg(InstalledRevision()));
        // A missing revision reads as -1 and must not pass for "up to date"; it fails in the next
        // check.
        if (revision >= 0 && revision <= InstalledRevision())
            return UpToDate;
        if (revision < 0 || answer.Value("revision_crc").isEmpty())
            throw Exception(tr("Sorvane Data Center didn't return the list of update files"));
        const TUpdateList list = checked(answer);
        // The list has a revision of its own, which must be newer too, not just the number in the
        // answer around it.
        if (list.Revision <= InstalledRevision())
            throw Exception(tr("Sorvane cannot find update files"));
        list.Keep();
        // Set before the first download, which uses it as log level and to decide whether rejected
        // files are kept. At 0 neither happens.
        m_detail = answer.Number("DEBUG");
        if (const std::optional<TResult> result = updateSelf(answer))
            return *result;
        downloadFiles(list);
        return Downloaded;
    }

private:
    TUpdateAnswer fetchAnswer()
    {
        m_window.ShowCaption(tr("Downloading configuration script"));
        // The checksum tells the server which list this installation holds, besides its revision.
        const QString url = UpdateUrl(QString::asprintf("type=soft&revision=%d&revision_crc=%08X", InstalledRevision(), zqUtils::CalcCRC32ForFile(GetUpdateListPath())));
        for (int attempt = 1;; ++attempt) {
            const platform::HttpAnswer answer = Get({.url = url, .maxBody = 64 << 20, .stopped = [this] { return m_window.IsStopped(); }});
            if (IsComplete(answer))
                return TUpdateAnswer(answer.body);
            // Only timeouts are repeated without a question. With 3 retries the third timeout asks
            // the user; other failures ask at once.
            if (answer.outcome == platform::HttpOutcome::TimedOut && attempt < UpdateConnection().retries)
                continue;
            if (m_window.IsStopped() || !m_window.AskRetry(tr("Sorvane cannot download the list of update files") + u'\n' + FailureText(answer)))
                throw Abort();
            // The loop raises it to 1 again, so a retry by the user starts a full new round.
            attempt = 0;
        }
    }

    static TUpdateList checked(const TUpdateAnswer &answer)
    {
        try {
            return TUpdateList(answer);
        } catch (const Exception &error) {
            throw Exception(tr("There was an error in update files: %1").arg(error.text()));
        }
    }

    // Turns the false of a stopped or given-up download into Abort, so that callers go on only
    // with a file in place.
    void download(TWantedFile file)
    {
        WriteUpdateLog(QString("download file=%1 msg=%2 SIZE=%3").arg(file.target, file.message).arg(file.size), m_detail);
        file.keepsRejected = m_detail > 0;
        if (!DownloadFile(file, m_window))
            throw Abort();
    }

    // None: this run goes on.
    std::optional<TResult> updateSelf(const TUpdateAnswer &answer)
    {
        // Indexed by the component's kind, so the order must follow the values of TComponentKind.
        const QString captions[] = {tr("Downloading Update Service Library"), tr("Downloading Updater Setup Engine"), tr("Downloading Updater Core"),
                                    tr("Downloading Sorvane Loader")};
        std::optional<TResult> result;
        WriteUpdateLog("self update check");
        // SORVANE comes last: by the time the new loader is started the other components have been
        // put in place, and its Left overrides an Again from PATCHNET.
        for (const TComponentKind kind : {PATCHSERVICE, PATCHENGINE, PATCHNET, SORVANE}) {
            const TComponent component(kind, answer);
            if (!component.IsNewer())
                continue;
            // A component that already waits is neither loaded nor put again, but still determines
            // the result.
            if (!component.IsWaiting()) {
                const QString downloaded = GetUpdatesDir() + "/Partials/" + component.Name;
                // Removes the finished file also when Put throws. An interrupted download lies
                // beside it under the name with .part, and stays for the next run.
                const auto remove = qScopeGuard([&] { QFile::remove(downloaded); });
                m_window.ResetTotals(0, component.SIZE);
                download({component.URL, captions[kind], downloaded, component.SHA256, component.CRC, component.SIZE});
                component.Put(downloaded, component.Target);
            }
            if (kind == PATCHNET)
                result = Again;
            if (kind == SORVANE) {
                // The new process gets this one's arguments, without the program name, after
                // /selfupd.
                if (!QProcess::startDetached(component.Target, QStringList("/selfupd") + QCoreApplication::arguments().mid(1)))
                    throw Exception(tr("Cannot start %1.").arg(component.Target));
                result = Left;
            }
        }
        return result;
    }

    void downloadFiles(const TUpdateList &list)
    {
        QList<TUPBasicAction> files = list.Entries();
        // Entries without a URL have nothing to load and must not count in the totals.
        files.removeIf([](const TUPBasicAction &entry) { return entry.URL.isEmpty(); });
        // The start value is a qint64, so the sum is kept in 64 bits.
        const qint64 size = std::accumulate(files.begin(), files.end(), qint64(), [](qint64 sum, const TUPBasicAction &file) { return sum + file.SIZE; });
        WriteUpdateLog(QString("files count=%1 size=%2").arg(files.size()).arg(size));
        m_window.ResetTotals(int(files.size()), size);
        for (const TUPBasicAction &file : std::as_const(files)) {
            if (m_window.IsStopped())
                throw Abort();
            if (!file.IsDownloaded())
                download({file.URL, file.Msg.isEmpty() ? tr("Downloading miscellaneous files") : file.Msg, file.File, file.SHA256, file.CRC, file.SIZE});
            // Files that were already there count as well, otherwise the display would not reach
            // the total.
            m_window.FileDone(file.SIZE);
        }
    }

    TfrmProgress &m_window;
    int m_detail = 0;
};

} // namespace
} // namespace Patchnet

int InitUpdateNet()
{
    using namespace Patchnet;
    LoadSkin();
    TfrmProgress window;
    // Stays Failed if an exception other than Abort ends the run.
    TResult result = Failed;
    try {
        window.Run([&] { result = TLoaderThread(window).Execute(); }, Patchcommon::IsDownloadPromptOff());
        if (result == UpToDate)
            Say(QMessageBox::Information, window.windowTitle(), tr("You have the latest version of Sorvane and it doesn't need any updates."));
    } catch (const Abort &) {
        result = Left;
    } catch (...) {
        const QString text = platform::currentExceptionText();
        WriteUpdateLog(text);
        zqBase::CreateReport(text);
        Say(QMessageBox::Critical, window.windowTitle(),
            text + "\n\n" + tr("Sorvane encountered a critical error downloading updates. Please contact Support."));
    }
    WriteUpdateLog(QString::asprintf("*** Done ReturnValue=%04x", int(result)), 1);
    return result;
}

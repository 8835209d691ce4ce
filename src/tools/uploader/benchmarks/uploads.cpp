// uploads [MEGABYTES]: the uploader's operations against `lftp mirror` (package lftp), a large file (5,000 MB) cancelled and resumed
// both ways, a large folder, an idle connection. It starts vsftpd (package vsftpd), for which it has to be root; or name any
// server of this machine: FTP_PORT, FTP_USER, FTP_PASSWORD, and FTP_FOLDER, its empty home. FTP_ACTIVE=1 for active connections.
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqSTFilesCommon/uFTPFilesClasses.h"
#include "zqSTFilesCommon/uFilesWorks.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>
#include <cstdio>
#include <sys/resource.h>

using namespace std::chrono_literals;
using namespace zqSTFilesCommon;

static double seconds(const std::function<void()> &work)
{
    QElapsedTimer timer;
    timer.start();
    work();
    return double(timer.nsecsElapsed()) / 1e9;
}

static void require(bool done, const QString &what)
{
    if (!done)
        throw Exception("Failed: " + what);
}

// With -e the first failing command ends the chain, so a failed cd doesn't let the rest run
// elsewhere.
static void shell(const QString &command)
{
    require(QProcess::execute("bash", {"-ec", command}) == 0, command);
}

static rusage usage()
{
    // Counts all threads of this process but no children, so lftp and the server stay out of the
    // figures.
    rusage used;
    getrusage(RUSAGE_SELF, &used);
    return used;
}

// Copies go between the focused folders of two trees, one of the disk and one of the server.
// remote is the server's home as seen on this disk, so files can be made and checked there without
// FTP. The trees stand before disk and ftp, whose initializers use them.
struct Bench
{
    QString local, remote;
    TFilesVirtualTree localTree{}, remoteTree{};
    TRootFiles *disk = localTree.CreateRoot<TRootFiles>();
    TRootFTPFiles *ftp = remoteTree.CreateRoot<TRootFTPFiles>();
    QWidget form{};

    std::unique_ptr<TFWVirtualTree> selected(bool uploads, const QString &name)
    {
        TVNode *const folder = (uploads ? localTree : remoteTree).GetFocusedNode();
        // The shell makes and removes files behind the tree's back, so the folder is listed anew
        // before the search.
        RefreshFolder(folder);
        auto VT = CreateVTListCopy({FindFromThisNode(folder, name)});
        require(bool(VT), "finding " + name);
        return VT;
    }
    TPlace target(bool uploads) { return PlaceOf((uploads ? remoteTree : localTree).GetFocusedNode()); }

    void manyFiles()
    {
        // Makes 200 folders under 20 parents, 25 files in each, many names differing only in case.
        // For i = 1234 the folder is /site/3/50% #стр 34 and, as 1234 / 200 = 6 is even, the file
        // "a 3.htm". Spaces, % and # try the quoting of names.
        for (int i = 0; i < 5000; ++i) {
            const QString folder = local + QString("/site/%1/50% #стр %2").arg(i % 200 / 10).arg(i % 200);
            QDir().mkpath(folder);
            QFile page(folder + QString(i / 200 % 2 ? "/A %1.htm" : "/a %1.htm").arg(i / 400));
            require(page.open(QIODevice::WriteOnly) && page.write(QByteArray::number(i).repeated(2000)), "writing pages");
        }
        const TFTPSettings &s = ftp->FTPSettings;
        // The quote after -e stays open here; each use below ends it with quit'.
        const QString lftp = QString("cd '%1'; lftp -p %2 -u '%3,%4' 127.0.0.1 -e 'set ftp:passive-mode %5; set cmd:fail-exit 1; cd %6; mirror --no-perms ")
                                 .arg(local, s.Host_Port, s.User_Name, s.Pass, s.PassiveMode ? "1" : "0", target(true).Path);
        // Each run leaves thousands of ports blocked for a minute, which would slow the next.
        const auto rested = [](const std::function<void()> &work) {
            QThread::sleep(61);
            return seconds(work);
        };
        const double theirsUp = seconds([&] { shell(lftp + "-R site theirs; quit' >/dev/null"); });
        const double theirsDown = rested([&] { shell(lftp + "theirs back; quit' >/dev/null"); });
        const double up = rested([&] { require(CopyFiles(*selected(true, "site"), target(true), &form), "upload"); });
        shell(QString("cd '%1'; mv site sent").arg(local)); // after deleting, some file systems are slow to make files
        const double down = rested([&] { require(CopyFiles(*selected(false, "site"), target(false), &form), "download"); });
        // back went up and down by lftp, site by this program, so a fault in either direction
        // shows as a difference.
        shell(QString("cd '%1'; diff -r site back").arg(local));
        const auto all = selected(false, "site");
        // Answered beforehand, as nobody is there to be asked.
        all->DeleteNotEmptyAnswer = {QMessageBox::Yes, true};
        ShowProgress(&form, *all, "Removal", false, [&] { _DeleteFiles(*all, {}, {}); });
        require(all->Succeeded() && !QFile::exists(remote + "/site"), "deleting");
        std::printf("5,000 files up:   %.2f s, lftp %.2f s\n5,000 files down: %.2f s, lftp %.2f s\n", up, theirsUp, down, theirsDown);
    }

    void largeFile(qint64 megabytes)
    {
        // truncate makes a file of zeros that takes hardly any disk; the date at its end shows
        // whether the last bytes arrived. cksum reads from standard input so that its output bears
        // no name and can be compared.
        shell(QString("cd '%1'; truncate -s %2M large; date >> large; cksum < large > sum").arg(local).arg(megabytes));
        // The peak so far, in kilobytes on Linux, so only growth beyond it is seen at the end.
        const long before = usage().ru_maxrss;
        for (const bool uploads : {true, false}) {
            auto VT = selected(uploads, "large");
            QElapsedTimer cancelled;
            QTimer watch;
            // Runs in the event loop while the copy shows its progress. It cancels once at 88
            // percent or later, trying again at each tick until that is accepted. The timer then
            // stays valid, so the resumed copy isn't cancelled.
            watch.callOnTimeout([&] {
                if (VT->GetProgress().TotalPercent >= 88 && !cancelled.isValid() && CancelProgress(&form))
                    cancelled.start();
            });
            watch.start(5ms);
            // Used twice with the same list, so the second run knows what the first has left
            // behind.
            const auto copy = [&] { ShowProgress(&form, *VT, "Large", true, [&] { _CopyFiles(*VT, target(uploads), {}); }); };
            const double first = seconds(copy);
            require(cancelled.isValid() && VT->CutOff.size() == 1, "cancelling");
            std::printf("large file %s: %.1f s until \"%s\", cancelled in %lld ms, ", uploads ? "up" : "down", first,
                        qPrintable(VT->GetProgress().FileLine), cancelled.elapsed());
            QThread::sleep(1); // the server writes what is still on its way
            VT->ResumeAnswer = VT->ChangedAnswer = {zqSTDialogs::so_Resume, true};
            std::printf("resumed in %.1f s\n", seconds(copy));
            require(VT->Succeeded(), VT->Failures().join(u'\n'));
            // Checks the file where it arrived, then removes the local one, so the download after
            // the upload starts from nothing.
            shell(QString("cd '%1'; cksum < '%2/large' | cmp - sum; rm large").arg(local, uploads ? remote : local));
        }
        std::printf("large file: %ld MB more memory\n", (usage().ru_maxrss - before) / 1024);
    }

    void largeFolder()
    {
        // Made straight in the server's home on disk, as sending 50,000 files would take far
        // longer than what is measured.
        shell(QString("mkdir '%1/wide'; cd '%1/wide'; seq -f page-%g.htm 50000 | xargs touch").arg(remote));
        std::printf("50,000 entries: local %.2f s\n", seconds([&] { require(GoNodeFromPath(disk, remote + "/wide"), "local folder"); }));
        remoteTree.SetShowError(false);
        // Success isn't required here; the number of rows printed shows how many entries came.
        const double time = seconds([&] { GoNodeFromPath(remoteTree.GetFocusedNode(), "wide"); });
        std::printf("50,000 entries: server %.2f s, %d rows\n", time, remoteTree.GetFocusedNode()->GetChildCount());
    }

    void idle()
    {
        // Lets the work of the earlier tests settle. Then each voluntary switch means that a
        // thread went to wait again, so a quiet connection should add few.
        platform::waitFor({}, 1s);
        const long before = usage().ru_nvcsw;
        platform::waitFor({}, 3s);
        std::printf("idle for 3 s: woken %ld times\n", usage().ru_nvcsw - before);
    }
};

int main(int argc, char **argv)
try {
    // Declared first, so the folder is removed last, after the server and all that uses it.
    const QTemporaryDir work;
    // Both are set before the application is made; Qt chooses its platform then, and offscreen
    // needs no display.
    qputenv("SORVANE_HOME", work.filePath("home").toUtf8());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const platform::Application application(argc, argv);
    Bench bench{work.filePath("local"), qEnvironmentVariable("FTP_FOLDER", work.filePath("root/www"))};
    TFTPSettings &settings = bench.ftp->FTPSettings;
    // The cast assigns only the connection's part and leaves the other settings alone. FTP_ACTIVE
    // counts by being set, whatever its value.
    static_cast<zqVaxoUtils::TFtpOptions &>(settings) = {
        "127.0.0.1", qEnvironmentVariable("FTP_PORT", "21621"), qEnvironmentVariable("FTP_USER", "anonymous"), qEnvironmentVariable("FTP_PASSWORD", "x"),
        "/", !qEnvironmentVariableIsSet("FTP_ACTIVE")};
    shell(QString("cd '%1'; mkdir -p local root/{www,empty}; chmod 755 . root; chmod 777 root/www").arg(work.path()));

    QProcess server;
    if (!qEnvironmentVariableIsSet("FTP_PORT")) {
        platform::writeFile(work.filePath("conf"), QString("listen=YES\nlisten_address=127.0.0.1\nlisten_port=%1\nanonymous_enable=YES\nanon_root=%2\n"
            "write_enable=YES\nanon_upload_enable=YES\nanon_mkdir_write_enable=YES\nanon_other_write_enable=YES\nanon_umask=022\n"
            "secure_chroot_dir=%2/empty\nseccomp_sandbox=NO\n").arg(settings.Host_Port, work.filePath("root")).toUtf8());
        server.start("/usr/sbin/vsftpd", {work.filePath("conf")});
        // Gives the server time to listen before Connect() below.
        QThread::sleep(1);
        settings.FTPStartDir = "/www";
    }
    // Runs after an exception too, and before server itself is destroyed. Without a started server
    // it does nothing.
    const auto stop = qScopeGuard([&] {
        server.terminate();
        server.waitForFinished();
    });
    bench.disk->AddLocalRoots();
    // Both trees need a focused folder from here on, as selected() and target() start from it.
    if (!bench.ftp->Connect(true) || !GoNodeFromPath(bench.disk, bench.local))
        throw Exception(bench.ftp->GetError_string() + server.readAllStandardError());
    // largeFolder() moves both trees to other folders, so the copying tests come before it.
    bench.largeFile(argc > 1 ? atoi(argv[1]) : 5000);
    bench.manyFiles();
    bench.largeFolder();
    bench.idle();
} catch (const Exception &error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}

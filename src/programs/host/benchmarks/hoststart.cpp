// How soon the host paints its main window, and what memory it takes, with so many tools:
//     xvfb-run -a -s "-screen 0 1440x900x24" build/bin/hoststart 30 [another program with a window…]
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QDir>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QPixmap>
#include <QProcess>
#include <QScreen>
#include <QTemporaryDir>
#include <QThread>
#include <algorithm>
#include <cstdio>

namespace {

// Name, icon and group that the copies take in turn. With 30 tools the thirteenth, tool12, is
// "Keywords" again.
constexpr struct { const char *name, *icon; int group; } looks[] = {
    {"Keywords", "tag", 1},
    {"Optimization", "speedometer", 1},
    {"Editor", "document-edit", 1},
    {"Submission", "document-send", 2},
    {"Partners", "document-swap", 2},
    {"PPC Campaigns", "view-financial-account", 2},
    {"Ranking", "games-highscores", 3},
    {"Links", "edit-link", 3},
    {"Pomvia", "office-chart-area", 3},
    {"Uploader", "cloud-upload", 4},
    {"Radovoz", "view-task", 4},
    {"Monitoring", "network-server", 4},
};

// Copies of the tests' tool under other names, in a program folder of their own.
void installTools(const QString &home, int count)
{
    const QString tool = platform::libraryFolder() + "/../test-tools/Testtool";
    const QString descriptor = QString::fromUtf8(platform::readFile(tool + ".plugin.xml"));
    QDir().mkpath(home + "/tools/images");
    for (int i = 0; i < count; ++i) {
        const auto &look = looks[i % std::size(looks)];
        const QString name = QStringLiteral("tool%1").arg(i), file = home + "/tools/" + name;
        QFile::copy(tool + ".so", file + ".so");
        // QFile::copy doesn't overwrite, so when a look comes round again its icon simply stays.
        QFile::copy(QStringLiteral("/usr/share/icons/breeze/actions/16/%1.svg").arg(look.icon),
                    home + "/tools/images/" + look.icon + ".svg");
        // The group has to be replaced before the position. The other way round, tool3 would first
        // get "3" as its position, and the replacement of "3" would then turn that into its group,
        // "2".
        platform::writeFile(file + ".plugin.xml", QString(descriptor)
                                                      .replace("Testtool", name)
                                                      .replace("\"3\"", QStringLiteral("\"%1\"").arg(look.group))
                                                      .replace("\"20\"", QStringLiteral("\"%1\"").arg(i))
                                                      .replace("\"Ranking\"", QStringLiteral("\"%1\"").arg(look.name))
                                                      .replace("games-highscores", look.icon)
                                                      .toUtf8());
        platform::Registry::setValue(zqBase::RegPluginsKey(), name + ".so", file + ".so");
    }
}

// Looks at one pixel of the whole screen, at 480, 60 on a screen 1440 wide. It takes a light pixel
// for the window, so the screen behind has to be dark there and the window has to cover that
// point.
bool isPainted()
{
    const QImage screen = qApp->primaryScreen()->grabWindow(0).toImage();
    return screen.pixelColor(screen.width() / 3, 60).lightness() > 100;
}

// Starts the program six times. The first run is dropped and the other five are sorted, so
// times[2] is the median; the memory printed is that of the last run.
void measure(const QString &program, const QStringList &arguments)
{
    QList<double> times, memory;
    for (int run = 0; run < 6; ++run) {
        QElapsedTimer timer;
        timer.start();
        QProcess process;
        process.start(program, arguments);
        // Polls every 5 ms and gives up after 20 seconds, so a time near 20 means that nothing was
        // seen.
        while (!isPainted() && timer.elapsed() < 20000)
            QThread::msleep(5);
        times.append(double(timer.elapsed()) / 1000);
        // Memory is read a while after the first paint, when more of the start is done.
        QThread::msleep(1500);
        const QByteArray use = platform::readFile(QStringLiteral("/proc/%1/status").arg(process.processId()));
        // The kernel gives this value in kB: "VmRSS: 204800 kB" becomes 200 MB.
        memory.append(use.mid(use.indexOf("VmRSS:") + 6).trimmed().split(' ').first().toDouble() / 1024);
        process.terminate();
        if (!process.waitForFinished(5000))
            process.kill();
        // The next run must begin with a dark screen, or it would take the old window for its own.
        while (isPainted())
            QThread::msleep(50);
    }
    times.removeFirst(); // it may have had to fill the program folder
    std::sort(times.begin(), times.end());
    std::printf("%-40s painted after %.2f s (%.2f to %.2f), %.0f MB\n", qPrintable(program), times[2], times.first(),
                times.last(), memory.last());
    std::fflush(stdout);
}

} // namespace

int main(int argc, char **argv)
{
    QTemporaryDir home;
    // Set before the application object exists, and inherited by the programs that measure()
    // starts, so they find the tools installed here.
    qputenv("SORVANE_HOME", home.path().toUtf8());
    platform::Application application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments();
    // The count defaults to 30. It has to be given when other programs are named, as these are
    // taken from the second argument on.
    installTools(home.path(), arguments.value(1, "30").toInt());
    measure(QCoreApplication::applicationDirPath() + "/zqVaxoKrnl", {});
    for (const QString &other : arguments.mid(2))
        measure(other, {});
}

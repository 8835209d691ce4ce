// Every test program runs in a program folder of its own, so they run side by side and never touch a user's.
#include "platform/system/Application.h"
#include <QAbstractEventDispatcher>
#include <QFontDatabase>
#include <QStorageInfo>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <cstdio>
#include <gmock/gmock.h>
#include <optional>

// Replaces Qt's, by which QTest::qWaitFor() looks at its condition every 10 ms only. Our threads hand their work to and fro, and
// each time would cost that long: the next event ends the pause.
void QTest::qSleep(int ms)
{
    if (!QAbstractEventDispatcher::instance())
        return QThread::msleep(ms);
    QTimer timer;
    timer.start(ms);
    QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

int main(int argc, char **argv)
{
    // Databases and settings write each change through to the disk, which is slow where others use it too.
    if (qEnvironmentVariableIsEmpty("TMPDIR") && QStorageInfo(QStringLiteral("/dev/shm")).bytesAvailable() > 1 << 30)
        qputenv("TMPDIR", "/dev/shm");
    std::optional<QTemporaryDir> home;
    if (!qEnvironmentVariableIsSet("SORVANE_CHILD")) { // see child.h
        home.emplace();
        qputenv("SORVANE_HOME", home->path().toUtf8());
        qputenv("XDG_CONFIG_HOME", home->path().toUtf8());
    } else {
        for (const char *name : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) // the child's one test belongs to its parent's part
            qunsetenv(name);
    }
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    if (!QFontDatabase::hasFamily(QStringLiteral("Open Sans"))) {
        std::fputs("Open Sans is missing (see packages.txt): every letter would be drawn as a box\n", stderr);
        return 1;
    }
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}

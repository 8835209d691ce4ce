// Every test program runs in a program folder of its own, so they run side by side and never touch a user's.
#include "platform/system/Application.h"
#include <QAbstractEventDispatcher>
#include <QFontDatabase>
#include <QStorageInfo>
#include <QTemporaryDir>
#include <QTest>
#include <QTimeZone>
#include <QTimer>
#include <cstdio>
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <map>
#include <netdb.h>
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

// The libraries get it from here. No test asks a name server, which may take seconds: but for this machine only twofold.test exists, a host
// with addresses of both kinds, and a public one of that name. It lies as others do: of what is blocked, of one kind of missing hosts,
// and, as a company's, of a host that has another address for the world. Of offline.test the name server says nothing.
extern "C" int getaddrinfo(const char *name, const char *service, const addrinfo *wanted, addrinfo **found)
{
    static const auto ask = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (!name || qstrcmp(name, "localhost") == 0)
        return ask(name, service, wanted, found);
    if (qstrcmp(name, "offline.test") == 0)
        return EAI_AGAIN;
    addrinfo number = wanted ? *wanted : addrinfo{};
    number.ai_flags |= AI_NUMERICHOST;
    static const std::map<QByteArray, const char *> known{{"www.twofold.test", "8.8.8.8"}, {"blocked.test", "0.0.0.0"},
                                                          {"gone.test", "203.0.113.9"}, {"jobs.example.com", "127.0.0.1"},
                                                          {"www.no-such-site.example.com.", "203.0.113.9"}};
    if (const auto host = known.find(name); host != known.end())
        name = host->second;
    if (qstrcmp(name, "twofold.test") != 0)
        return ask(name, service, &number, found);
    ask("fd00::1", service, &number, found);
    return ask("10.1.2.3", service, &number, &(*found)->ai_next);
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
    qputenv("LC_ALL", "C.UTF-8"); // the system's own messages are compared
    if (!qEnvironmentVariableIsSet("TZ")) // some tests change it, and the environment can't grow while other threads read it
        qputenv("TZ", QTimeZone::systemTimeZoneId());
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

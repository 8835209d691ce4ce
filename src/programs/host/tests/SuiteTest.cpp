// The suite as it ships, with whatever tools are installed: a new one is tested here without a line being added.
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/threads/Listeners.h"
#include "platform/threads/Sync.h"
#include "print.h"
#include "zqBase/uPrograms.h"
#include <QCoreApplication>
#include <QDirIterator>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>
#include <QtEndian>
#include <gmock/gmock.h>

using platform::readFile;

TEST(Suite, OpensEveryWindowAndSettingsPage)
{
    const QTemporaryDir home;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("SORVANE_HOME", home.path());
    environment.insert("LD_PRELOAD", platform::libraryFolder() + "/../test-tools/Hostdriver.so");
    environment.insert("ASAN_OPTIONS", environment.value("ASAN_OPTIONS") + ":verify_asan_link_order=0");
    QProcess host;
    host.setProcessEnvironment(environment);
    host.start(QCoreApplication::applicationDirPath() + "/zqVaxoKrnl", {"-mi"});
    const bool ended = host.waitForFinished(240'000);
    const QString told = QString::fromUtf8(host.readAllStandardOutput());
    SCOPED_TRACE(told.toStdString() + host.readAllStandardError().toStdString());
    ASSERT_TRUE(ended) << "It hangs after the last step";
    EXPECT_EQ(host.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(host.exitCode(), 0);

    const QStringList steps = told.split('\n');
    EXPECT_EQ(steps.filter("FAULT"), QStringList());
    if (const QString exceptions = home.filePath("LOG/exceptions.log"); QFile::exists(exceptions))
        ADD_FAILURE() << readFile(exceptions).toStdString();
    EXPECT_GT(steps.filter("window ").size(), 1);
    EXPECT_TRUE(steps.contains("tab General") && steps.contains("exit"));
}

TEST(Suite, StartsOnceTheOneThatEndsIsGone)
{
    platform::NamedMutex running(zqBase::HostSignature), ending(zqBase::HostSignature + " ends");
    ASSERT_TRUE(running.tryLock() && ending.tryLock());
    QProcess host;
    host.start(QCoreApplication::applicationDirPath() + "/zqVaxoKrnl", {"-debug"});
    EXPECT_FALSE(host.waitForFinished(1500)) << "a start that nobody answers";
    ending.unlock();
    running.unlock();
    EXPECT_TRUE(QTest::qWaitFor([&] { return platform::NamedMutex::exists(zqBase::HostSignature); }, 20000));
    host.kill();
    host.waitForFinished();
}

TEST(Suite, MovesToTheDesktopOfALaterLogIn)
{
    const auto start = [](QProcess &host, const QString &desktop, const QStringList &more = {}) {
        host.setEnvironment(QProcess::systemEnvironment() + more << "DISPLAY=" + desktop);
        host.start(QCoreApplication::applicationDirPath() + "/zqVaxoKrnl", {"-debug"});
    };
    QProcess first, later;
    start(first, ":5101");
    ASSERT_TRUE(QTest::qWaitFor(platform::hasListeners, 60'000));
    start(later, ":5102", {"LD_PRELOAD=" + platform::libraryFolder() + "/../test-tools/Updatedriver.so", "UPDATE_ANSWERS=Yes"});
    EXPECT_TRUE(first.waitForFinished(60'000) && first.exitStatus() == QProcess::NormalExit && first.exitCode() == 0);
    EXPECT_TRUE(QTest::qWaitFor([&] { return platform::hasListeners() || later.state() == QProcess::NotRunning; }, 60'000));
    EXPECT_NE(later.state(), QProcess::NotRunning);
    later.kill();
    later.waitForFinished();
}

// A longer page is torn when the program is killed while it writes.
TEST(Suite, ShipsDatabasesWithShortPages)
{
    const QFileInfoList databases = QDir(platform::libraryFolder() + "/../share/sorvane/DB").entryInfoList({"*.qdb"});
    ASSERT_FALSE(databases.isEmpty());
    for (const QFileInfo &database : databases) {
        constexpr int pageSizeAt = 16;
        EXPECT_EQ(qFromUnaligned<quint16>(readFile(database.filePath()).constData() + pageSizeAt), 4096) << database.fileName();
    }
}

TEST(Suite, HasHelpWithoutDeadLinks)
{
    int pages = 0;
    for (QDirIterator files(platform::programFile("Help"), {"*.htm"}, QDir::Files, QDirIterator::Subdirectories); files.hasNext(); ++pages) {
        const QFileInfo page(files.next());
        for (const auto &link : QRegularExpression("<(?:a|img|link)\\b[^>]*\\b(?:href|src)=\"([^\"#:]+)[\"#]").globalMatch(QString::fromUtf8(readFile(page.filePath()))))
            EXPECT_TRUE(page.dir().exists(link.captured(1))) << page.filePath() << ": " << link.captured(1);
    }
    EXPECT_GT(pages, 1);
}

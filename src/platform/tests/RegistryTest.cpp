#include "SmallFiles.h"
#include "child.h"
#include "errors.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Sync.h"
#include "print.h"
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QScopeGuard>
#include <cstdarg>
#include <fcntl.h>
#include <future>
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

using platform::NamedMutex;
using platform::Registry;

namespace {

const QString Root = QStringLiteral("Software\\Test");

const QString Counter = QStringLiteral("Counter");
constexpr int Rounds = 60;

void count(const QString &writer)
{
    for (int i = 0; i < Rounds; ++i) {
        Registry::setValue(Root + QStringLiteral("\\Own"), writer + QString::number(i), i);
        Registry::Transaction transaction;
        Registry::setValue(Root, Counter, Registry::value(Root, Counter, 0).toInt() + 1);
        transaction.commit();
    }
}

} // namespace

TEST(Registry, GivesBackWhatWasWrittenAlsoToOthers)
{
    const QVariant values[] = {
        QStringLiteral("Grüße\n\"x\""), 42, -1, true, 2.0, 0.1, Q_INT64_C(1) << 60, QByteArray("\0\xff", 2),
        QStringList{QStringLiteral("a"), QString()}, QDateTime::fromMSecsSinceEpoch(1700000000123, Qt::UTC), QDate(2024, 2, 29),
    };
    for (const QVariant &value : values) {
        Registry::setValue(Root + QStringLiteral("\\Types"), QStringLiteral("Value"), value);
        const auto sees = [&] { return Registry::value(QStringLiteral("SOFTWARE\\test\\types"), QStringLiteral("VALUE")); };
        EXPECT_EQ(sees(), value) << value.typeName();
        // A file with another date is read anew.
        QFile file(platform::programFolder() + QStringLiteral("/registry.json"));
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.setFileTime(QDateTime::currentDateTime(), QFile::FileModificationTime));
        EXPECT_EQ(sees(), value) << value.typeName() << " from the file";
        EXPECT_EQ(sees().typeId(), value.typeId());
    }
    EXPECT_THROW(Registry::setValue(Root, QStringLiteral("Value"), QVariant()), Exception);
}

TEST(Registry, RemembersForThisProgramWhatItCannotWrite)
{
    const auto place = [] { return Registry::value(Root, QStringLiteral("Place")); };
    const auto isWritten = [] {
        QFile file(platform::programFolder() + QStringLiteral("/registry.json"));
        return file.open(QIODevice::ReadOnly) && file.readAll().contains("\"Place\": 3");
    };
    const QString inTheWay = platform::programFolder() + QStringLiteral("/registry.json.new");
    ASSERT_TRUE(QDir().mkdir(inTheWay));
    EXPECT_THROW(Registry::setValue(Root, QStringLiteral("Place"), 1), Exception);
    EXPECT_FALSE(place().isValid());
    platform::remember(Root, QStringLiteral("Place"), 2);
    EXPECT_EQ(place(), 2);
    platform::remember([] { Registry::setValue(Root, QStringLiteral("Place"), 3); });
    EXPECT_EQ(place(), 3);
    EXPECT_FALSE(isWritten());
    ASSERT_TRUE(QDir().rmdir(inTheWay));
    Registry::setValue(Root, QStringLiteral("Other"), 4);
    EXPECT_TRUE(isWritten());

    const SmallFiles full(5000);
    const QString error = errorOf([] { Registry::setValue(Root, QStringLiteral("Long"), QString(10'000, u'x')); });
    EXPECT_EQ(error.section(QStringLiteral(": "), -1), "File too large");
}

TEST(Registry, ReadsWithTheTypeOfTheDefault)
{
    const struct { QVariant stored, missing, expected; } cases[] = {
        {1, false, true},
        {2.0, 7, 2},
        {QStringLiteral("12"), 7, 7},
        {12, QStringLiteral("none"), QStringLiteral("none")},
        {QByteArray("\5\0\0\0", 4), 7, 5},
    };
    for (const auto &c : cases) {
        Registry::setValue(Root, QStringLiteral("Typed"), c.stored);
        const QVariant value = Registry::value(Root, QStringLiteral("Typed"), c.missing);
        EXPECT_EQ(value, c.expected) << c.stored.typeName() << " as " << c.missing.typeName();
        EXPECT_EQ(value.typeId(), c.missing.typeId());
    }
}

TEST(Registry, ListsAndRemovesKeysWithoutRegardToCase)
{
    const QString keys = Root + QStringLiteral("\\Keys");
    for (const char *key : {"\\One\\Deep", "\\one", "\\One x", "\\Two"})
        Registry::setValue(keys + QLatin1String(key), QStringLiteral("Name"), 1);
    EXPECT_EQ(Registry::subkeys(keys), (QStringList{QStringLiteral("One"), QStringLiteral("One x"), QStringLiteral("Two")}));
    EXPECT_EQ(Registry::valueNames(keys + QStringLiteral("\\ONE")), QStringList{QStringLiteral("Name")});
    Registry::removeValue(keys + QStringLiteral("\\two"), QStringLiteral("NAME"));
    EXPECT_TRUE(Registry::exists(keys + QStringLiteral("\\Two")));
    EXPECT_TRUE(Registry::valueNames(keys + QStringLiteral("\\Two")).isEmpty());
    Registry::removeKey(keys + QStringLiteral("\\one"));
    EXPECT_FALSE(Registry::exists(keys + QStringLiteral("\\One\\Deep")));
    EXPECT_TRUE(Registry::exists(keys + QStringLiteral("\\One x")));
}

TEST(Registry, TransactionsAreAllOrNothing)
{
    const auto value = [](const char *name) { return Registry::value(Root, QLatin1String(name)); };
    const auto set = [](const char *name) { Registry::setValue(Root, QLatin1String(name), 1); };
    {
        Registry::Transaction transaction;
        set("Dropped");
        EXPECT_EQ(value("Dropped"), 1);
        std::thread([&] { EXPECT_FALSE(value("Dropped").isValid()); }).join();
    }
    EXPECT_FALSE(value("Dropped").isValid());
    {
        Registry::Transaction transaction;
        set("Kept");
        {
            Registry::Transaction inner;
            set("InnerDropped");
        }
        {
            Registry::Transaction inner;
            set("InnerKept");
            inner.commit();
        }
        transaction.commit();
    }
    EXPECT_EQ(value("Kept"), 1);
    EXPECT_EQ(value("InnerKept"), 1);
    EXPECT_FALSE(value("InnerDropped").isValid());
}

TEST(Child, DISABLED_Counts)
{
    count(childArgument());
}

TEST(Registry, WritersAtOnceLoseNothing)
{
    const auto first = startChild(QStringLiteral("Counts"), QStringLiteral("a")), second = startChild(QStringLiteral("Counts"), QStringLiteral("b"));
    std::thread thread(count, QStringLiteral("c"));
    count(QStringLiteral("d"));
    thread.join();
    EXPECT_TRUE(succeeded(first) && succeeded(second));
    EXPECT_EQ(Registry::value(Root, Counter), Rounds * 4);
    EXPECT_EQ(Registry::valueNames(Root + QStringLiteral("\\Own")).size(), Rounds * 4);
}

TEST(Child, DISABLED_WritesUntilKilled)
{
    for (int i = 1;; ++i)
        Registry::setValue(Root, childArgument(), i);
}

TEST(Registry, SurvivesKilledWriters)
{
    const auto name = [](int round) { return QStringLiteral("Round%1").arg(round); };
    std::vector<std::unique_ptr<QProcess>> writers;
    for (int round = 0; round < 8; ++round)
        writers.push_back(startChild(QStringLiteral("WritesUntilKilled"), name(round)));
    for (int round = 0; round < 8; ++round) {
        while (Registry::value(Root, name(round), 0).toInt() < 3)
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        std::this_thread::sleep_for(std::chrono::microseconds(71 * round));
        writers[size_t(round)]->kill();
        writers[size_t(round)]->waitForFinished();
        Registry::setValue(Root, name(round), 0); // readable, and the lock is free
        EXPECT_EQ(Registry::value(Root, name(round)), 0);
    }
}

TEST(Registry, KeepsADamagedFile)
{
    const QString path = platform::programFolder() + QStringLiteral("/registry.json");
    Registry::setValue(Root, QStringLiteral("Known"), 1);
    const QByteArray good = platform::readFile(path), damaged = good.left(good.size() / 2);
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(damaged) == damaged.size());
    file.close();
    EXPECT_EQ(Registry::value(Root, QStringLiteral("Known")), 1) << "who has read it goes on";
    try {
        Registry::setValue(Root, QStringLiteral("Known"), 2);
        FAIL() << "written over a damaged file";
    } catch (const Exception &error) {
        EXPECT_TRUE(error.text().contains(path)) << error.what();
    }
    EXPECT_EQ(platform::readFile(path), damaged);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(good) == good.size());
    file.close();
    Registry::setValue(Root, QStringLiteral("Known"), 2);
    EXPECT_EQ(Registry::value(Root, QStringLiteral("Known")), 2);
}

TEST(Protect, GivesSecretsBackUnlessTheyWereTouched)
{
    const QByteArray secret("pass\0word", 9);
    QByteArray stored = platform::protect(secret);
    EXPECT_NE(stored, platform::protect(secret));
    EXPECT_FALSE(stored.contains("word"));
    EXPECT_EQ(platform::unprotect(stored), secret);
    EXPECT_EQ(platform::unprotect(platform::protect({})), QByteArray(""));
    stored.back() = char(stored.back() ^ 1);
    EXPECT_FALSE(platform::unprotect(stored));
    EXPECT_FALSE(platform::unprotect("short"));
}

const QString MutexName = QStringLiteral("UPDATE:{6D9E31F0} a/b");

TEST(Child, DISABLED_HoldsMutex)
{
    NamedMutex mutex(MutexName);
    mutex.lock();
    std::this_thread::sleep_for(std::chrono::hours(1));
}

TEST(NamedMutex, HasOneHolderAmongThreadsAndProcesses)
{
    const auto free = [] { return NamedMutex(MutexName).tryLock(); };
    const auto freeForOthers = [&] { return std::async(std::launch::async, free).get(); };
    EXPECT_FALSE(NamedMutex::exists(MutexName));
    {
        NamedMutex mutex(MutexName);
        EXPECT_TRUE(mutex.lock());
        EXPECT_TRUE(free()) << "its own thread gets it again";
        EXPECT_TRUE(NamedMutex::exists(MutexName));
        EXPECT_FALSE(freeForOthers());
    }
    EXPECT_FALSE(NamedMutex::exists(MutexName));
    EXPECT_TRUE(freeForOthers());

    const auto holder = startChild(QStringLiteral("HoldsMutex"));
    while (!NamedMutex::exists(MutexName))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_FALSE(free());
    holder->kill();
    EXPECT_TRUE(NamedMutex(MutexName).lock(std::chrono::seconds(5))) << "a killed process lets go";
    holder->waitForFinished();
}

// The libraries lock files by this call, which they get from here.
static bool s_diskHasLocks = true;

extern "C" int fcntl64(int file, int command, ...)
{
    va_list more;
    va_start(more, command);
    void *const argument = va_arg(more, void *);
    va_end(more);
    if (!s_diskHasLocks && (command == F_OFD_SETLK || command == F_OFD_GETLK)) {
        errno = ENOLCK;
        return -1;
    }
    return int(syscall(SYS_fcntl, file, command, argument));
}

// Else each start would leave it to another that isn't there.
TEST(NamedMutex, FailsOnADiskWithoutLocks)
{
    const auto back = qScopeGuard([] { s_diskHasLocks = true; });
    s_diskHasLocks = false;
    EXPECT_FALSE(NamedMutex::exists(MutexName));
    EXPECT_THROW(std::ignore = NamedMutex(MutexName).tryLock(), platform::Exception);
}

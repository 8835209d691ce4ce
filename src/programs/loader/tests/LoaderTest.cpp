/*
 * Starts the loader and reads from its output which programs it has run, in what order and with
 * which switches. Starting makes a folder with a copy of the real loader and scripts in place of
 * the host and of VaultconsoleW; start() runs it to the end and joins their lines into one text,
 * such as "VaultconsoleW v o -auto; zqVaxoKrnl /slave". The registry and the DB folder are common
 * to the tests and the started process, and this is how a test sets the scene. A few tests call
 * the functions for questions and backups directly.
 */
#include "Loader/Steps.h"
#include "SilentShare.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/threads/Sync.h"
#include "print.h"
#include "zqBase/Autobackup.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include <QCoreApplication>
#include <QDir>
#include <QApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <QTimer>
#include <gmock/gmock.h>
#include <thread>

using platform::Registry, zqBase::TAutobackup;

namespace {

// The real loader, beside programs that only tell how they were started.
class Starting : public testing::Test
{
protected:
    // Clears the backup and emergency settings of earlier tests, so that a plain start leads
    // straight to the host. The identity of the database is left alone.
    Starting()
    {
        QDir(m_folder.path()).mkdir("bin");
        QFile::link(platform::libraryFolder(), m_folder.filePath("lib"));
        QFile::copy(QCoreApplication::applicationDirPath() + "/Sorvane", m_folder.filePath("bin/Sorvane"));
        install("zqVaxoKrnl", 0);
        install("VaultconsoleW", 0);
        Registry::removeKey(zqBase::AutobackupKey());
        Registry::removeKey(zqBase::RegEmergencyKey());
    }
    void install(const QString &program, int exitCode) { install(program, QString("exit %1").arg(exitCode)); }
    // Writes a script that tells its name and switches and then runs the command, whose exit code
    // the loader sees. Both arguments are filled in at one go, so a %1 inside the command would
    // stay as it is. Calling it again replaces the program.
    void install(const QString &program, const QString &command)
    {
        const QString file = m_folder.filePath("bin/" + program);
        platform::writeFile(file, QString("#!/bin/sh\necho %1 \"$@\"\n%2\n").arg(program, command).toUtf8());
        QFile::setPermissions(file, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    // Takes the switch that skips the identity check out of the text, so that tests needn't repeat
    // it. The loader has to end with 0 even where it has only shown a message.
    QString start(const QStringList &switches = {"-skipdbident"}, const QStringList &environment = {})
    {
        QProcess loader;
        loader.setEnvironment(QProcess::systemEnvironment() + environment);
        loader.start(m_folder.filePath("bin/Sorvane"), switches);
        EXPECT_TRUE(loader.waitForFinished(120'000));
        EXPECT_EQ(loader.exitCode(), 0) << loader.readAllStandardError().toStdString();
        return QString(loader.readAllStandardOutput()).remove(" -skipdbident").trimmed().replace(u'\n', "; ");
    }

private:
    QTemporaryDir m_folder;
};

} // namespace

TEST_F(Starting, EndsInTheHostWithItsSwitches)
{
    // The loader puts /slave first and passes its own switches on.
    EXPECT_EQ(start({"-hidetotray"}), "zqVaxoKrnl /slave -hidetotray");
    EXPECT_EQ(start({}), "zqVaxoKrnl /slave"); // with the identity that the first has given
}

TEST_F(Starting, ReliesOnACheckMadeAheadOnlyWhileNoDatabaseIsTouched)
{
    const auto identity = [] { return Registry::value(zqBase::RegCoreKey(), "DBIDENT"); };
    const auto checkAhead = platform::exported<void()>("Dbprobe", "CheckDbIdentAhead");
    const auto isChecked = platform::exported<bool()>("Dbprobe", "IsDbIdentChecked");
    const QString database = platform::programFile("DB/journal.qdb");
    checkAhead();
    // Contents from before the second check, to be put back later as the files of an older state.
    const QByteArray earlier = platform::readFile(database), earlierScans = platform::readFile(platform::programFile("DB/Scanner_radovoz.qdb"));
    checkAhead();
    const QVariant given = identity();
    EXPECT_EQ(start({}), "zqVaxoKrnl /slave");
    // No database has changed since the check, so the start relies on it and gives no new
    // identity.
    EXPECT_EQ(identity(), given);

    const QByteArray own = platform::readFile(database);
    platform::writeFile(database, earlier);
    // The older journal takes the place of the current one, and the check made ahead no longer
    // counts.
    EXPECT_FALSE(isChecked());
    checkAhead(); // doesn't make it ours
    EXPECT_FALSE(isChecked());

    platform::writeFile(database, own);
    EXPECT_EQ(start({}), "zqVaxoKrnl /slave");
    // Even with the right content back, the files were touched after the last good check. The
    // start therefore checks for itself and gives a new identity.
    EXPECT_NE(identity(), given);

    const QString conflict = platform::programFile("DB/Scanner_radovoz (conflicted copy).qdb"); // of a synchronised folder
    // Its name begins like that of a scanner database and its content is an older one, but it
    // isn't taken for one and doesn't spoil the check.
    platform::writeFile(conflict, earlierScans);
    checkAhead();
    EXPECT_TRUE(isChecked());
    QFile::remove(conflict);
}

TEST_F(Starting, MakesOneBackupADayThatHasSucceeded)
{
    TAutobackup{.AutoBackup = true, .Operation = TAutobackup::CheckAndBackup, .DelFiles = true, .DelPeriods = true, .DelTypePeriod = TAutobackup::Weeks}.Write();
    const QString backup = "VaultconsoleW v b /delc 10 /delw 30 -auto; zqVaxoKrnl /slave";
    // Exit code 100 is a failure. The host starts nevertheless, and the day doesn't count as done,
    // so the next start tries again. Only after the 0 does the third start make no backup.
    install("VaultconsoleW", 100);
    EXPECT_EQ(start(), backup);
    install("VaultconsoleW", 0);
    EXPECT_EQ(start(), backup);
    EXPECT_EQ(start(), "zqVaxoKrnl /slave");
}

TEST_F(Starting, TellsThatTheBackupsFolderIsSilent)
{
    const SilentShare share;
    // Mounting needs rights that a usual test run doesn't have.
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    TAutobackup{.AutoBackup = true, .Operation = TAutobackup::CheckAndBackup}.Write();
    Registry::setValue(zqBase::AutobackupKey(), "BackupHome", "/mnt/backups");
    // Called directly and not through start(), since the message is left for the host to show and
    // is fetched here with TakeToldAtStart().
    Loader::CheckAutoBackup(Loader::OnStart, false);
    EXPECT_EQ(zqBase::TakeToldAtStart(), "The folder of your backups, /mnt/backups, doesn't answer, so no backup was made. The next start will try again.");
}

TEST(Questions, AnswerThemselvesWhenNobodyIsThere)
{
    for (const auto answer : {QMessageBox::Yes, QMessageBox::No}) {
        // Runs inside the event loop of the box, when that is the active window. The only timer
        // directly below it is its countdown, and starting it with 0 lets it run out at once, so
        // the box gives the answer it was made with.
        QTimer::singleShot(0, [] { QApplication::activeModalWidget()->findChild<QTimer *>(QString(), Qt::FindDirectChildrenOnly)->start(0); });
        EXPECT_EQ(Loader::Confirms("Sorvane", "Check the data?", answer), answer == QMessageBox::Yes);
    }
}

TEST_F(Starting, ChecksTheDataAfterACrash)
{
    Registry::setValue(zqBase::RegEmergencyKey(), "Dirty", "true");
    Registry::setValue(zqBase::RegEmergencyKey(), "Action", int(zqBase::CheckAutomatically));
    EXPECT_EQ(start(), "VaultconsoleW v o -auto; zqVaxoKrnl /slave");

    // As long as this is held, a host counts as running. Then "Dirty" only means that it is at
    // work, and no check is made.
    platform::NamedMutex host(zqBase::HostSignature);
    ASSERT_TRUE(host.tryLock());
    EXPECT_EQ(start(), "zqVaxoKrnl /slave"); // it hasn't crashed
}

TEST_F(Starting, AsksBeforeItTakesAFolderThatAnotherComputerUses)
{
    Registry::setValue(zqBase::RegEmergencyKey(), "Dirty", "true");
    Registry::setValue(zqBase::RegEmergencyKey(), "Action", int(zqBase::CheckAutomatically));
    // The name of this computer is no reason to ask: the check after a crash goes ahead as usual.
    Registry::setValue(zqBase::RegEmergencyKey(), "Computer", QSysInfo::machineHostName());
    EXPECT_EQ(start(), "VaultconsoleW v o -auto; zqVaxoKrnl /slave");
    Registry::setValue(zqBase::RegEmergencyKey(), "Computer", "another");
    // The preloaded library prints each box as "box: ..." and answers it, since nobody could press
    // a button in the started process.
    const QString told = start({"-skipdbident"}, {"LD_PRELOAD=" + platform::libraryFolder() + "/../test-tools/Updatedriver.so"});
    EXPECT_TRUE(told.startsWith("box: Sorvane was started on the computer another")) << told.toStdString();
    EXPECT_FALSE(told.contains("zqVaxoKrnl"));
}

TEST_F(Starting, TellsThatAnotherStartIsStillAtWork)
{
    // The loader holds this lock while it works, so holding it here plays a start that hasn't
    // finished.
    platform::NamedMutex loading("SORVANEDESK:LOADER");
    ASSERT_TRUE(loading.tryLock());
    const QStringList user{"LD_PRELOAD=" + platform::libraryFolder() + "/../test-tools/Updatedriver.so"};
    const QString told = start({}, user);
    EXPECT_TRUE(told.startsWith("box: Sorvane is being started already.")) << told.toStdString();
    EXPECT_FALSE(told.contains("zqVaxoKrnl"));
    EXPECT_FALSE(start({"-hidetotray"}, user).contains("box")) << "nobody has asked for that one";
    // Without the preloaded library nobody answers the box, so start() can only come back if the
    // message closes by itself when the lock is free. The thread is declared after the lock and
    // joined before it goes.
    std::jthread other([&] { std::this_thread::sleep_for(std::chrono::seconds(6)), loading.unlock(); });
    EXPECT_EQ(start(), "") << "the message goes when that one has started";
}

TEST_F(Starting, RollsBackWhatACheckHasLeftBeforeTheHostStarts)
{
    const QString log = platform::programFile("DB/Vaultry/Vaultconsole.tl");
    QDir().mkpath(QFileInfo(log).path());
    // The check leaves its log behind and fails; "rollback" removes the log and succeeds. The log
    // is what tells the loader that something is left to undo.
    install("VaultconsoleW", QString("[ $1 = rollback ] && rm '%1' || { touch '%1'; exit 1; }").arg(log));
    Registry::setValue(zqBase::RegEmergencyKey(), "Dirty", "true");
    Registry::setValue(zqBase::RegEmergencyKey(), "Action", int(zqBase::CheckAutomatically));
    EXPECT_EQ(start(), "VaultconsoleW v o -auto; VaultconsoleW rollback; zqVaxoKrnl /slave");
}

TEST(Backups, AreDueByTheirPeriod)
{
    // The first of the seven days is Sunday. The length has to be given, or the text would end at
    // the first zero.
    const TAutobackup weekly{.Period = TAutobackup::Weekly, .PeriodDOW = QByteArray("\1\0\0\0\0\0\0", 7)};
    // Each case gives the last backup and the first day on which one is due again. Seven days from
    // 28 February 2024 lead to 6 March because of the leap day, and the 31st falls on the 28th in
    // a February that has no more days.
    const struct { const char *what; TAutobackup settings; QDate last, firstDue; } cases[] = {
        {"daily", {}, {2023, 2, 28}, {2023, 3, 1}},
        {"every 7 days", {.Period = TAutobackup::EveryDays}, {2024, 2, 28}, {2024, 3, 6}},
        {"Sundays", weekly, {2024, 3, 3}, {2024, 3, 10}},
        {"from the 15th", {.Period = TAutobackup::Monthly, .PeriodDOM = 15}, {2023, 12, 20}, {2024, 1, 15}},
        {"from the 31st", {.Period = TAutobackup::Monthly, .PeriodDOM = 31}, {2023, 1, 31}, {2023, 2, 28}},
    };
    for (const auto &c : cases) {
        QDate day = c.last;
        // Begins on the day of the last backup itself, so one that were due again at once would be
        // noticed. The limit of a year turns a period that never comes due into a failure and not
        // an endless loop.
        while (!c.settings.IsDue(c.last, day) && day < c.last.addYears(1))
            day = day.addDays(1);
        EXPECT_EQ(day, c.firstDue) << c.what;
    }
    // A last backup in the future would otherwise put off the next one until then.
    EXPECT_TRUE(TAutobackup{}.IsDue({2999, 1, 1}, {2024, 3, 1})) << "made while the clock was ahead";
    EXPECT_TRUE(weekly.IsDue({2024, 3, 3}, {2024, 3, 11})) << "not started on the Sunday";
    EXPECT_TRUE(weekly.IsDue({}, {2024, 3, 11})) << "never started on a Sunday";
    const TAutobackup monthly{.Period = TAutobackup::Monthly, .PeriodDOM = 28};
    // The day that was missed lies in the year before, so comparing only the day of the month, 4
    // with 28, would not be enough. The backup made late on 4 January doesn't shift the period:
    // the next is due on the 28th again.
    EXPECT_TRUE(monthly.IsDue({2026, 11, 28}, {2027, 1, 4})) << "not started from the 28th to the end of December";
    EXPECT_FALSE(monthly.IsDue({2027, 1, 4}, {2027, 1, 27}));
    EXPECT_TRUE(monthly.IsDue({2027, 1, 4}, {2027, 1, 28}));
}
